// The messages of a patcher that make its views, show them and reach them.

#include "kernel/messaging/debugger.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxpath.h"
#include "patcher/boxes/jboxview.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/saving/movedfiles.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/views/eachview.h"
#include "patcher/views/obtrusiveerrors.h"
#include "patcher/views/openwindows.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/format.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/stringutil.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <cstdio>
#include <utility>

// Null for a negative index or a patcher without views, so callers test just the result.
static void* view_at(_jpatcher* x, long index) {
    return x->views && index >= 0 ? linklist_getindex(x->views, index) : nullptr;
}

// The patcher is the first argument of the new view. The second, when given, is either a window
// object or a symbol.
static void* make_view(_jpatcher* x, const atom* second) {
    atom arguments[2];
    atom_setobj(arguments, x);
    // Without a second argument the count below is 1, which keeps the unset atom from being read.
    if (second)
        arguments[1] = *second;
    return object_new_typed("nobox"_sym, "patcherview"_sym, second ? 2 : 1, arguments);
}

// Its contents, into a new document.
static void copy_to_new(_jpatcher* x) {
    _dictionary* const contents = new_record();
    if (!contents)
        return;
    // The patcher writes itself as it would for saving, and the new one takes that in as a paste.
    // The dictionary is freed here whether or not a new patcher could be made.
    object_method(x, "appendtodictionary"_sym, contents);
    files_stayfindable(files_beside(x, contents), 0);
    if (_jpatcher* const made = jpatcher_newdefault())
        jpatchercontroller_pastefromdictionary(made->controller, contents, 0);
    object_free(contents);
}

extern "C" {

void* jpatcher_makeview(_jpatcher* x, void* window) {
    if (!window)
        return make_view(x, nullptr);
    atom argument;
    atom_setobj(&argument, window);
    return make_view(x, &argument);
}

// A symbol stands where jpatcher_makeview would pass the window.
void* jpatcher_getboxview(_jpatcher* x) {
    atom none;
    atom_setsym(&none, ps_);
    return make_view(x, &none);
}

long jpatcher_candisplayview(_jpatcher* x) {
    return x->box && jbox_containsbpatcher(x->box);
}

// How the box shows the patcher. Old files say it inside the patcher.

void jpatcher_offset(_jpatcher* x, long left, long top) {
    // Boxes of some kinds lack this attribute, so it is looked up before it is set; a patcher
    // outside a box ignores the message.
    const double offset[] = {(double)left, (double)top};
    if (x->box && object_attr_get(x->box, "offset"_sym))
        object_attr_setdouble_array(x->box, "offset"_sym, 2, offset);
}

void jpatcher_border(_jpatcher* x, long on) {
    if (x->box && object_attr_get(x->box, "border"_sym))
        object_attr_setlong(x->box, "border"_sym, on);
}

void jpatcher_vis(_jpatcher* x) {
    jpatcher_vis_imp(x, 1);
}

void jpatcher_ownervis(_jpatcher* x, void* owner) {
    // An existing first view is handed to the new owner; a second view is not made for it. Only a
    // patcher without views gets one, with the owner as its window.
    if (void* const view = view_at(x, 0))
        object_attr_setobj(view, "owner"_sym, owner);
    else if (!jpatcher_makeview(x, owner))
        return; // a box in it may have freed the patcher
    jpatcher_vis_imp(x, 1);
}

// Queued, not run at once, so the window opens after the present message has finished. This one
// also moves views back that lie off the display, which jpatcher_frontnocheck leaves out.
void jpatcher_front(_jpatcher* x) {
    defer_low(x, (method)jpatcher_dofront, nullptr, 0, nullptr);
}

void jpatcher_frontnocheck(_jpatcher* x) {
    defer_low(x, (method)jpatcher_dofrontnocheck, nullptr, 0, nullptr);
}

void jpatcher_select(_jpatcher* x) {
    defer_low(x, (method)jpatcher_doselect, nullptr, 0, nullptr);
}

void* jpatcher_getnthview(_jpatcher* x, long index) {
    return view_at(x, index);
}

// Without arguments the answer is the number of views. "1 redraw" sends "redraw" to the view at
// index 1 alone, while "redraw" sends it to all views. What follows the selector goes along as its
// arguments.
void* jpatcher_view(_jpatcher* x, symbol*, long count, atom* atoms) {
    if (count < 1)
        return (void*)(x->views ? linklist_getsize(x->views) : 0);
    long index = -1;
    const bool one = atoms->type == ATYPE_LONG;
    if (one) {
        index = atom_getlong(atoms++);
        --count;
    }
    // An index with nothing after it ends here too, since the count has dropped to 0.
    if (count < 1 || atoms->type != ATYPE_SYM)
        return nullptr;
    // Starts as zero, so the result is null when no view takes the message. All views write to
    // this one atom, so with several of them a later answer replaces an earlier one.
    atom answer{};
    const auto send = [&](void* view) {
        object_method_typed(view, atoms->value.as_sym, count - 1, atoms + 1, &answer);
    };
    if (!one)
        each_view(x, send);
    else if (void* const view = view_at(x, index))
        send(view);
    return (void*)answer.value.as_long;
}

void jpatcher_selectbox(_jpatcher* x, symbol*, long count, atom* atoms) {
    _jbox* const box = count > 0 ? jpatcher_boxfromatom(x, atoms) : nullptr;
    if (!box)
        return;
    // With a view, editing starts at once. Without one, the same message is queued, and
    // jpatcher_vis_imp sends it after it has made a view, so the second call comes through this
    // branch.
    if (void* const view = view_at(x, 0)) {
        object_method(view, "begineditbox"_sym, box);
        object_method(view, "seteditboxhighlightedregion"_sym, 0L, -1L);
        return;
    }
    atom moniker;
    // The queued message holds a moniker and no pointer to the box, as it may wait for long.
    atom_setobj(&moniker, jpatcher_monikerforobject(x, box));
    jpatcher_appendvismessage(x, "selectbox"_sym, 1, &moniker);
}

void jpatcher_startprogress_forbox(_jpatcher* x, void* box, void* value) {
    each_view(x, [=](void* view) { object_method(view, "startprogress"_sym, box, value); });
}

void jpatcher_stopprogress_forbox(_jpatcher* x, void* box) {
    each_view(x, [=](void* view) { object_method(view, "stopprogress"_sym, box); });
}

void jpatcher_openparent(_jpatcher* x) {
    if (_jpatcher* const around = jpatcher_getparentpatcher(x))
        object_method(around, "vis"_sym);
}

void jpatcher_opentoppatcher(_jpatcher* x) {
    object_method(jpatcher_get_toppatcher(x), "vis"_sym);
}

// The file that the patcher came from, without what was changed since. Two of it side by side would
// overwrite each other.
long jpatcher_openoriginal(_jpatcher* x) {
    // Climbs to the nearest patcher that has a path. For a subpatcher inside an abstraction that
    // is the abstraction, not the outermost patcher. When none has a path, the patcher itself is
    // kept, and its names decide below.
    for (_jpatcher* around = x; around; around = jpatcher_getparentpatcher(around))
        if (around->path) { // whose subpatchers are in its file
            x = around;
            break;
        }
    const auto given = [](const symbol* name) { return name && *name->name; };
    symbol* const name = given(x->filename) ? x->filename : x->displayname;
    if (!given(name))
        return -1;
    // The result 0 says only that a name was found and the opening was asked for, not that it
    // worked.
    patcher_openfile((object*)x, name, (short)x->path, jpatcher_filetype(x), x->box != nullptr);
    return 0;
}

// What a box offers for the patcher in it.
void jpatcher_contextmenu(_jpatcher* x, long* count, symbol** items) {
    // Those inside an abstraction are in its file.
    const bool original = x->path && x->abstraction && !x->editedabstraction;
    // The count goes both ways: on entry it is the number of the chosen item, from 1, or 0 to ask
    // for the menu; on return it is how many items were added. It is cleared first, so a choice,
    // or a patcher without a box, leaves 0.
    const long chosen = std::exchange(*count, 0);
    if (!x->box)
        return;
    // The numbers follow the order in which the items are added below: 1 is the new patcher and 2
    // the new view. An original has a single item, so its number isn't looked at. A change of that
    // order must be made in both places.
    if (chosen > 0) {
        if (original)
            jpatcher_openoriginal(x);
        else if (chosen == 1)
            copy_to_new(x);
        else if (void* const view = make_view(x, nullptr))
            object_method(view, "vis"_sym);
        return;
    }
    // Each format must take exactly one string. Long names are cut to fit the buffer, and the text
    // becomes a symbol, so it outlives this call. The caller's array needs room for two items.
    const auto add = [=](const char* format) {
        char name[512], text[600];
        strncpy_zero(name, jpatcher_get_name(x)->name, sizeof(name));
        debracket(name);
        snprintf(text, sizeof(text), format, name);
        items[(*count)++] = gensym(text);
    };
    if (original) {
        add(format_tr("Open Original \"%s\""));
    } else if (jboxview_display_containingview(x->box)) {
        add(format_tr("New Patcher With Contents of %s"));
        add(format_tr("New View of %s"));
    }
}

static long s_dontshowsubpatcher;

long jpatcher_get_dontshowsubpatcher() {
    return s_dontshowsubpatcher;
}

// One flag for all patchers; the patcher that is passed makes no difference.
void jpatcher_set_dontshowsubpatcher(_jpatcher*, long on) {
    s_dontshowsubpatcher = on;
}

// An object that waits in the middle of a message, while somebody looks at it in the debugger.
void* jpatcher_forbidclose(_jpatcher* x) {
    // With no message under way nothing can be waiting, so the boxes needn't be searched.
    if (!msg_stack_objectcount() || !x->boxes)
        return nullptr;
    for (const linklistelem* e = x->boxes->head; e; e = e->next) {
        void* const held = e->thing ? jbox_get_object(e->thing) : nullptr;
        if (!held || !msg_stack_contains_object(held))
            continue;
        object_error_obtrusive(
            held, "%s", str_tr("patcher cannot be closed because objects are in use by debugger"));
        // The first object found is enough to keep the patcher open; null means that it may close.
        return held;
    }
    return nullptr;
}

symbol* jpatcher_get_windowtitle(_jpatcher* x, long* hastitle) {
    const bool titled = x->title && x->title != ps_;
    // The caller may pass null. The flag tells a title that was set from the patcher's name, which
    // is returned in its place.
    if (hastitle)
        *hastitle = titled;
    if (titled)
        return x->title;
    return x->name ? x->name : ps_;
}
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
