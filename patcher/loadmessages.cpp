// What a patcher's boxes are told when it has been loaded, and when it is saved, closed and freed.

#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/parameters.h"
#include "patcher/boxes/openingmessages.h"
#include "patcher/boxes/passage.h"
#include "patcher/eachbox.h"
#include "patcher/loadbangs.h"
#include "patcher/patcher.h"
#include "patcher/plugdevice.h"
#include "patcher/records.h"
#include "patcher/saving/laststates.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/snapshots/snapshotlist.h"
#include "zub/class.h"
#include "zub/eventcontext.h"
#include "zub/jpatcher.h"
#include "zub/legacy.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/typedmess.h"

static void send(_jbox* box, symbol* selector, void* argument = nullptr) {
    for (void* receiver : {(void*)box, jbox_get_object(box)})
        if (method answer = zgetfn(receiver, selector)) {
            answer(receiver, argument);
            return;
        }
}

void jpatcher_aftersnapshotrestorefun(_jbox* box) {
    send(box, "aftersnapshotrestore"_sym);
}

void jpatcher_aftersnapshotrestore(_jpatcher* x) {
    main_thread_only();
    const WalkedPatcher walked(x);
    object_notify(x, "aftersnapshotrestore"_sym, nullptr);
    if (walked.there())
        each_box(x, [](_jbox* box, auto) -> long {
            jpatcher_aftersnapshotrestorefun(box);
            return 0;
        });
}

static long loadbang_phase(_jbox* box) {
    symbol* name = object_classname(jbox_get_object(box));
    if (name == "preset"_sym)
        return 0;
    if (name == "jpatcher"_sym)
        return -1; // gets its own
    return name == "loadbang"_sym || name == "loadmess"_sym || name == "patcherargs"_sym ? 2 : 1;
}

bool loadbang_iscontrol(_jbox* box) {
    return jbox_get_object(box) == box && loadbang_phase(box) == 1 && zgetfn(box, "loadbang"_sym);
}

// It plays once the edits are done again that tell of it.
static bool waits_for_edits(_jpatcher* x, _jbox* box) {
    LastStates* const states = LastStates::current();
    return states && loadbang_iscontrol(box) && states->holdsBack(x, box);
}

// A control that an edit makes anew has played what it shows before: a clock that it started would
// lose its beat. On a quiet road only those hear it that look for what they refer to.
static bool goes_on(_jbox* box) {
    void* const held = jbox_get_object(box);
    return passage_isquiet()
               ? object_classname(held) != "preset"_sym && object_classname(held) != "pvar"_sym
               : Passage::road() >= Road::reread && held == box && !passage_isnew(box);
}

// A control gets its value with the snapshot that is restored in a moment, and plays that one
// alone.
static bool waits_for_snapshot(_jpatcher* x, _jbox* box) {
    symbol* const name = jbox_get_object(box) == box ? parameter_api_getparamname(x, box) : nullptr;
    if (!name || name == ps_)
        return false;
    for (_jpatcher* around = x; around; around = jpatcher_getparentpatcher(around)) {
        _snapshotlist* const list = jpatcher_get_snapshotlist(around);
        if (list && (around == x || !list->data->opened) && snapshotlist_awaits(list, name))
            return true;
    }
    return false;
}

static void loadbang_boxes(_jpatcher* x, long phase) {
    each_box(x, [=](_jbox* box, auto) -> long {
        if (loadbang_phase(box) == phase && !goes_on(box) &&
            !(phase == 1 && (waits_for_edits(x, box) || waits_for_snapshot(x, box))))
            send(box, "loadbang"_sym);
        return 0;
    });
}

namespace {
struct Forgone {
    bool loadbang = false;
};
} // namespace

void loadbang_forgo(void* patcher) {
    const auto forgo = +[](_jpatcher* each) -> long {
        loadbang_deleteobject(each);
        record_of<Forgone>(each).loadbang = true;
        return 0;
    };
    jpatcher_traverse(patcher, (method)forgo, nullptr, nullptr);
}

static bool has_forgone(const void* patcher) {
    return peek_record<Forgone>((const _jpatcher*)patcher).loadbang;
}

void jpatcher_loadbang(void* patcher) {
    auto* x = (_jpatcher*)patcher;
    if (has_forgone(x))
        record_of<Forgone>(x).loadbang = false;
    const WalkedPatcher walked(x);
    const BeginningPatcher beginning(x);
    object_notify(x, "loadbang_start"_sym, nullptr);
    object_notify(x, "loadbang_pattr"_sym, nullptr);
    symbol* const announced[] = {"loadbang_internal"_sym, "loadbang_loadbang"_sym,
                                 "loadbang_end"_sym};
    for (long phase = 0; phase < 3; ++phase) {
        loadbang_boxes(x, phase);
        if (!walked.there())
            return;
        object_notify(x, announced[phase], nullptr);
    }
    if (passage_isquiet() || !snapshotlist_initial_restore(jpatcher_get_snapshotlist(x)))
        jpatcher_aftersnapshotrestore(x);
}

void jpatcher_loadbang_parameter(void* patcher) {
    const WalkedPatcher walked((_jpatcher*)patcher);
    parameter_enablekept(patcher);
    if (!walked.there())
        return;
    jpatcher_traverse_flags(
        patcher,
        (method) + [](_jpatcher* x) -> long {
            const LoadingParameters loading(x);
            const BeginningPatcher beginning(x);
            object_notify(x, "loadbang_parameter"_sym, nullptr);
            return 0;
        },
        nullptr, nullptr, PT_POSTORDER);
    if (!walked.there() || jpatcher_is_in_zubtilde(patcher) || jpatcher_is_in_rondo(patcher) ||
        !jpatcher_in_toplevel_load(patcher))
        return;
    void* hub = parameter_get_hub_for_patcher(jpatcher_get_toppatcher(patcher), 0);
    if (hub && !object_method(hub, "has_gathered"_sym))
        object_method(hub, "quicksetup"_sym);
}

// What lies in a patcher inside has closed when that one's own window has. A "bpatcher" is seen in
// this one.
void jpatcher_closebang(void* patcher) {
    if (has_forgone(patcher))
        return;
    each_box((_jpatcher*)patcher, [](_jbox* box, auto) -> long {
        if (!box->firstin ||
            (jpatcher_is_patcher(box->firstin) &&
             (!isbpatcher(box) || object_attr_getlong(box->firstin, "numwindowviews"_sym))))
            return 0;
        if (const method close = zgetfn(box->firstin, "closebang"_sym))
            close(box->firstin, "closebang"_sym);
        return 0;
    });
}

static long savebang_boxes(_jpatcher* x) {
    return each_box(x, [](_jbox* box, auto) -> long {
        if (method bang = box->firstin ? zgetfn(box->firstin, "savebang"_sym) : nullptr)
            bang(box->firstin);
        return 0;
    });
}

void jpatcher_savebang(void* patcher) {
    jpatcher_traverse_flags(patcher, (method)savebang_boxes, nullptr, nullptr,
                            PT_POSTORDER | PT_SKIPFILES);
}

static long freebang_boxes(_jpatcher* x) {
    if (loadbang_awaits(x) || has_forgone(x)) // it never began
        return 0;
    return each_box(x, [](_jbox* box, auto) -> long {
        if (method bang = box->firstin ? zgetfn(box->firstin, "freebang"_sym) : nullptr)
            bang(box->firstin);
        return 0;
    });
}

static long hold_boxes(_jpatcher* x) {
    return each_box(x, [](_jbox* box, auto) -> long {
        void* const held = jbox_get_object(box);
        if (const method hold = held ? zgetfn(held, "holdshared"_sym) : nullptr)
            hold(held, 3L);
        return 0;
    });
}

void jpatcher_freebang(void* patcher) {
    if (((const _jpatcher*)patcher)->freeing || passage_isquiet())
        return; // it goes as quietly as it came
    for (_jpatcher* around = jpatcher_getparentpatcher(patcher); around;
         around = jpatcher_getparentpatcher(around))
        if (around->freeing)
            return; // its own pass came here, too
    // The next one from the same file goes on: this one ends nothing that others share.
    const bool goeson = Passage::road() == Road::reread;
    if (goeson) {
        for (int i = 0; i < 2; ++i) // the second time they know who else goes
            jpatcher_traverse_flags(patcher, (method)hold_boxes, nullptr, nullptr, PT_POSTORDER);
        eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_NONE, nullptr, patcher);
    }
    jpatcher_traverse_flags(patcher, (method)freebang_boxes, nullptr, nullptr, PT_POSTORDER);
    if (goeson)
        eventcontext_end();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
