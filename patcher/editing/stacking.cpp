// Edits of what lies on what, and of groups.

#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/boxsets/boxgroups.h"
#include "patcher/editing/boxset.h"
#include "patcher/editing/newobjects.h"
#include "patcher/patcher.h"
#include "patcher/views/eachview.h"
#include "zub/atom.h"
#include "zub/linklist.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <vector>

// The stack. Its old order is recorded as pairs: "setzorder" box, the box above it...

static _jbox* above(const jpatchercontroller* x, _jbox* box) {
    void* next = nullptr;
    linklist_next(x->patcher->boxes, box, &next);
    return (_jbox*)next;
}

void save_stacking(jpatchercontroller* x, long count, const atom* boxes) {
    // From the front to the rear, so that one pass restores the order.
    const BoxSet moved(x->patcher, count, boxes);
    Arguments order;
    const _jbox* next = nullptr;
    for (const linklistelem* e = x->patcher->boxes->tail;
         e && order.count() < 2 * (long)moved.size(); e = e->prev)
        if (auto* const box = (_jbox*)e->thing) {
            if (moved.has(box))
                order.add(box->id).add(next ? next->id : ps_);
            next = box;
        }
    append_undo(x, "setzorder"_sym, std::move(order));
}

static long modify_order(jpatchercontroller* x, symbol* message, symbol* command, long count,
                         atom* boxes, symbol* attribute = nullptr) {
    const Transaction step(x, jpatchercontroller_begintransaction_command, command);
    if (step) {
        save_stacking(x, count, boxes);
        append_do(x, message, Arguments().add_monikers(x, count, boxes));
        if (attribute)
            jpatchercontroller_saveattr(x, 0, count, boxes, attribute);
    }
    object_method_typed(x->patcher, message, count, boxes, nullptr);
    return KERR_NONE;
}

static long bringtofront(jpatchercontroller* x, symbol* message, long count, atom* boxes) {
    return modify_order(x, message, "bfront"_sym, count, boxes);
}

static long sendtoback(jpatchercontroller* x, symbol* message, long count, atom* boxes) {
    return modify_order(x, message, "back"_sym, count, boxes);
}

static long bringforward(jpatchercontroller* x, symbol* message, long count, atom* boxes) {
    return modify_order(x, message, "forward"_sym, count, boxes);
}

static long sendbackward(jpatchercontroller* x, symbol* message, long count, atom* boxes) {
    return modify_order(x, message, "backward"_sym, count, boxes);
}

static long change_background(jpatchercontroller* x, symbol* message, long count, atom* boxes) {
    return modify_order(x, message, message, count, boxes, "background"_sym);
}

// Moving a box changes who is above others, so passes go on until one changes nothing. Pairs from a
// file may contradict each other.
static long setzorder(jpatchercontroller* x, symbol*, long count, atom* pairs) {
    if (count % 2)
        return KERR_GENERIC;
    bool changed = count > 0;
    for (long pass = 0; changed && pass < count / 2; ++pass) {
        changed = false;
        for (long i = 0; i < count; i += 2) {
            _jbox* const box = jpatcher_boxfromatom(x->patcher, pairs + i);
            _jbox* const wanted = jpatcher_boxfromatom(x->patcher, pairs + i + 1);
            if (!box || above(x, box) == wanted)
                continue;
            if (wanted) // the background counts for neither
                jbox_orderbefore(box, wanted);
            else
                jbox_orderafter(box, (_jbox*)x->patcher->boxes->tail->thing);
            changed = true;
        }
    }
    return KERR_NONE;
}

// Groups. Undo makes all groups again that the edit could touch.

static std::vector<atom> members_of(const boxgroups& groups) {
    std::vector<atom> all;
    for (const std::vector<atom>& group : groups)
        all.insert(all.end(), group.begin(), group.end());
    return all;
}

static Arguments monikers(const jpatchercontroller* x, const std::vector<atom>& boxes) {
    return Arguments().add_monikers(x, (long)boxes.size(), boxes.data());
}

template <class Change>
static long change_groups(jpatchercontroller* x, symbol* message, long count, atom* boxes,
                          Change change) {
    void* const view = first_view(x->patcher);
    if (!view)
        return KERR_GENERIC;
    Transaction step(x, jpatchercontroller_begintransaction_localized, message);
    const boxgroups before = step ? boxgroups_around(x->patcher, count, boxes) : boxgroups();
    const long result = change(view);
    if (!step)
        return result;
    if (result) {
        step.drop();
        return result;
    }
    std::vector<atom> touched = members_of(before);
    touched.insert(touched.end(), boxes, boxes + count);
    const std::vector<atom> now =
        members_of(boxgroups_around(x->patcher, (long)touched.size(), touched.data()));
    if (before.empty() && now.empty()) {
        step.drop();
        return KERR_NONE;
    }
    append_do(x, message, Arguments().add_monikers(x, count, boxes));
    for (auto group = before.rbegin(); group != before.rend(); ++group)
        append_undo(x, "boxgroup_create"_sym, monikers(x, *group));
    if (!now.empty())
        append_undo(x, "boxgroup_delete"_sym, monikers(x, now));
    return KERR_NONE;
}

static long boxgroup_create(jpatchercontroller* x, symbol* message, long count, atom* boxes) {
    std::vector<atom> members;
    for (long i = 0; i < count; ++i) {
        _jbox* const box = jpatcher_boxfromatom(x->patcher, boxes + i);
        if (box && std::none_of(members.begin(), members.end(),
                                [box](const atom& a) { return a.value.as_obj == box; }))
            atom_setobj(&members.emplace_back(), box);
    }
    if (members.size() < 2 && !is_replaying(x)) // a file may have groups of one
        return KERR_GENERIC;
    return change_groups(x, message, count, boxes, [&](void* view) {
        return patcherview_creategroup_withboxes(view, (long)members.size(), members.data());
    });
}

// Of all boxes of a group, or of some of them.
static long boxgroup_remove(jpatchercontroller* x, symbol* message, long count, atom* boxes) {
    if (count < 1)
        return KERR_GENERIC;
    return change_groups(x, message, count, boxes, [=](void* view) {
        return patcherview_removefromgroup_withboxes(view, count, boxes, nullptr, nullptr);
    });
}

static long boxgroup_append(jpatchercontroller* x, symbol* message, long count, atom* boxes) {
    if (count < 2)
        return KERR_GENERIC;
    return change_groups(x, message, count, boxes, [=](void* view) {
        return patcherview_appendtogroup_withboxes(view, count, boxes, nullptr, nullptr);
    });
}

long jpatchercontroller_jboxgroup_create(void* controller, long count, const atom* boxes) {
    return boxgroup_create((jpatchercontroller*)controller, "boxgroup_create"_sym, count,
                           (atom*)boxes);
}

long jpatchercontroller_jboxgroup_append(void* controller, long count, const atom* boxes) {
    return boxgroup_append((jpatchercontroller*)controller, "boxgroup_append"_sym, count,
                           (atom*)boxes);
}

long jpatchercontroller_jboxgroup_remove(void* controller, long count, const atom* boxes) {
    return boxgroup_remove((jpatchercontroller*)controller, "boxgroup_remove"_sym, count,
                           (atom*)boxes);
}

long jpatchercontroller_jboxgroup_delete(void* controller, long count, const atom* boxes) {
    return boxgroup_remove((jpatchercontroller*)controller, "boxgroup_delete"_sym, count,
                           (atom*)boxes);
}

const editmessage stacking_edits[] = {
    {"setzorder", setzorder},
    {"bringtofront", bringtofront},
    {"sendtoback", sendtoback},
    {"bringforward", bringforward},
    {"sendbackward", sendbackward},
    {"includebg", change_background},
    {"excludebg", change_background},
    {"boxgroup_create", boxgroup_create},
    {"boxgroup_delete", boxgroup_remove},
    {"boxgroup_append", boxgroup_append},
    {"boxgroup_remove", boxgroup_remove},
    {},
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
