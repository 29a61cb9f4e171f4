// What the classes of boxes have in common: jbox_initclass, and the messages that all boxes answer.

#include "kernel/attributes/attributes.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/boxes/box_attributes.h"
#include "patcher/boxes/changedsettings.h"
#include "patcher/boxes/jboxview.h"
#include "patcher/editedmark.h"
#include "patcher/editing/editorlog.h"
#include "patcher/functions.h"
#include "system/mainthread.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/legacy.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstddef>

// Sets up what classes of boxes share and answers the messages sent to any box. jbox_initclass
// puts the rows of the two tables into a class, with its flags choosing the optional parts. The
// handlers defined here mostly pass a message on: to the object that the box holds, or to the
// patcher around it. Changes come back through jbox_notify, which turns a changed attribute of the
// box into announcements to the patcher, updates of the view and a redraw.
static const messagerow s_messages[] = {
    {"message", (method)jbox_message, {ATYPE_GIMME}},
    {"help", (method)MainThread<jbox_help>::call, {ATYPE_GIMME}},
    {"reference", (method)jbox_reference, {ATYPE_GIMME}},
    {"openquery", (method)jbox_openquery, {ATYPE_GIMME}},
    {"subpatcher", (method)jbox_subpatcher, {ATYPE_GIMMEBACK}},
    {"understands", (method)jbox_understands, {ATYPE_GIMMEBACK}},
    {"bpupdate", (method)jbox_bpupdate},
    {"contentschanged", (method)jbox_contentschanged},
    {"editedbyhand", (method)jbox_editedbyhand},
    {"storedbyhand", (method)jbox_storedbyhand},
    {"valuechanged", (method)editorlog_lookat},
    {"appendtodictionary", (method)jbox_appendtodictionary},
    {"orderafter", (method)jbox_orderafter},
    {"orderbefore", (method)jbox_orderbefore},
    {"orderincrement", (method)jbox_orderincrement},
    {"orderdecrement", (method)jbox_orderdecrement},
    {"bringtofront", (method)jbox_bringtofront},
    {"bringforward", (method)jbox_bringforward},
    {"sendtoback", (method)jbox_sendtoback},
    {"sendbackward", (method)jbox_sendbackward},
    {"canmoveforward", (method)jbox_canmoveforward},
    {"canmovebackward", (method)jbox_canmovebackward},
    {"boxdump", (method)jbox_dump},
    {"boxcontextmenu", (method)jbox_boxcontextmenu},
    {"iosetup", (method)jbox_iosetup},
    {"dynlet_begin", (method)jbox_dynlet_begin},
    {"dynlet_end", (method)jbox_dynlet_end},
    {"dynlet_update", (method)jbox_dynlet_update},
    {"notify", (method)jbox_notify},
    {"startprogress", (method)jbox_startprogress},
    {"stopprogress", (method)jbox_stopprogress},
    {"acceptsdrag", (method)jbox_acceptsdrag},
    {"dragenter", (method)jbox_dragenter},
    {"dragexit", (method)jbox_dragexit},
    {"dragmove", (method)jbox_dragmove},
    {"dragdrop", (method)jbox_dragdrop},
    {"drag_attr_connectmessage", (method)jbox_drag_attr_connectmessage},
    {"drag_connectmessage", (method)jbox_drag_connectmessage},
    {"drag_generic_connectmessage", (method)jbox_drag_generic_connectmessage},
    {"drag_applyprototype", (method)jbox_drag_applyprototype},
    {"drag_jbox_message", (method)jbox_drag_jbox_message},
    {"drag_jbox_connect", (method)jbox_drag_jbox_connect},
    {"drag_applycolor", (method)jbox_drag_applycolor},
};

static const messagerow s_textmessages[] = {
    {"reline", (method)jbox_reline},
    {"settext", (method)jbox_settext},
    {"bfont", (method)jbox_bfont},
    {"fontchanged", (method)jbox_fontchanged},
    {"measuretext", (method)jbox_measuretext},
    {"fontfixwidth", (method)jbox_fontfixwidth},
};

// Call it once per class, before boxes are made. The flags only add: text messages, multitouch and
// the view's own messages stay out of a class that does not ask for them.
void jbox_initclass(zubclass* c, long flags) {
    class_set_ui(c);
    if (flags & boxflag_multitouch)
        class_set_multitouch(c);
    // The offset counts from the start of the object, so the struct of each class set up here has
    // to begin with a _jbox.
    class_obexoffset_set(c, offsetof(_jbox, obex));
    jbox_addattributes(c, flags);
    class_addmessages(c, s_messages);
    if (flags & boxflag_textfield)
        class_addmessages(c, s_textmessages);
    // One message name, two handlers: with boxflag_textfield as well, "bfixwidth" calls
    // jbox_bfixwidth, without it the box goes back to its default size.
    if (flags & boxflag_fixwidth)
        class_addmethod(
            c, flags & boxflag_textfield ? (method)jbox_bfixwidth : (method)jbox_set_to_defaultsize,
            "bfixwidth", ATYPE_GIMME, 0);
    jboxview_init();
    if (flags & boxflag_containedview)
        jboxview_addmessages(c);
}

// A box that is its own object has firstin pointing at its own header. It gives null here, so that
// callers do not forward a message to the box itself.
void* jbox_getheldobject(_jbox* x) {
    return x->firstin == &x->header ? nullptr : x->firstin;
}

// The first atom is the name of the message and the rest are its arguments: "set 5" arrives with
// argc 2 and calls "set" with one atom. A box that holds nothing answers 0, a list that does not
// begin with a symbol -1.
long jbox_message(_jbox* x, symbol*, long argc, atom* argv) {
    void* const held = jbox_getheldobject(x);
    if (!held)
        return 0;
    if (argc < 1 || argv->type != ATYPE_SYM)
        return -1;
    return object_method_typed(held, argv->value.as_sym, argc - 1, argv + 1, nullptr);
}

void jbox_help(_jbox* x, symbol*, long, atom*) {
    object_openhelp(jbox_get_object(x));
}

void jbox_reference(_jbox* x, symbol*, long, atom*) {
    object_openrefpage(jbox_get_object(x));
}

void jbox_openquery(_jbox* x, symbol*, long, atom*) {
    object_openquery(jbox_get_object(x));
}

// Without an argument the index is 0. The result is set in either case, to null when the box holds
// nothing.
long jbox_subpatcher(_jbox* x, symbol*, long argc, atom* argv, atom* result) {
    long index = argc > 0 ? atom_getlong(argv) : 0;
    void* const held = jbox_getheldobject(x);
    atom_setobj(result, held ? object_subpatcher(held, &index, nullptr) : nullptr);
    return 0;
}

long jbox_understands(_jbox* x, symbol*, long argc, atom* argv, atom* result) {
    const bool known =
        argc > 0 && argv->type == ATYPE_SYM && zgetfn(jbox_get_object(x), argv->value.as_sym);
    atom_setlong(result, known);
    return 0;
}

void* jbox_bpupdate(_jbox* x, void* argument) {
    void* const shown = jbox_get_object(x);
    const method update = zgetfn(shown, "pupdate"_sym);
    return update ? update(shown, argument, nullptr) : nullptr;
}

void jbox_dump(_jbox* x) {
    post("jbox: varname=[%s] zubclass=[%s] background=[%d]", x->varname->name,
         object_classname(jbox_get_object(x))->name, x->background);
}

void jbox_startprogress(_jbox* x, void* argument) {
    object_method(x->patcher, "startprogress"_sym, x, argument);
}

void jbox_stopprogress(_jbox* x) {
    object_method(x->patcher, "stopprogress"_sym, x);
}

// The order of the arguments counts: first the replacement, then the box that goes.
void jbox_swapme(_jbox* x, void* replacement) {
    if (!x || !replacement || !x->patcher)
        return;
    atom arguments[2];
    atom_setobj(arguments, replacement);
    atom_setobj(arguments + 1, x);
    object_method_typed(x->patcher, "replace"_sym, 2, arguments, nullptr);
}

// One number picks from the palette: it is clamped to 0 to 15 and raised by one, so 0 gives 1 and
// 20 gives 16. Three or more are red, green, blue and perhaps alpha; none or two change nothing.
void jbox_legacycolormessage(_jbox* x, symbol*, long argc, atom* argv) {
    _jrgba color;
    if (argc == 1) {
        set_jrgba_from_boxcolor_index(std::clamp(atom_getlong(argv), 0L, 15L) + 1, &color);
    } else if (argc >= 3) {
        // Accepts both scales, component by component: 255 becomes 1 and 51 becomes 0.2, while 1
        // counts as full and not as 1/255. Alpha does not come through here and is taken as it is.
        const auto component = [argv](long i) {
            const double value = atom_getfloat(argv + i);
            return value > 1 ? value / 255 : value;
        };
        color = {component(0), component(1), component(2), argc > 3 ? atom_getfloat(argv + 3) : 1};
    } else {
        return;
    }
    jbox_set_color(x, &color);
}

// Changes of the box's own attributes.

void* jbox_notify(_jbox* x, symbol*, symbol* message, void* sender, void* data) {
    // Notifications from other senders end here; what follows is about the box's own attributes.
    if (sender != x)
        return nullptr;
    const auto announce = [x](symbol* what) { jpatcher_boxnotify(x->patcher, x, what); };
    if (message != "attr_modified"_sym) {
        if (message == "free"_sym || message == "freecontainedview"_sym ||
            message == "rebuildcontainedview"_sym)
            announce(message);
        return nullptr;
    }
    auto* const name = (symbol*)object_method(data, "getname"_sym);
    // Has to come before the branches, since some of them return early.
    changedsettings_note(x, name);
    if (name == "viewvisibility"_sym) {
        announce("viewvisibilitychanged"_sym);
    } else if (name == "locked_bgcolor"_sym || name == "bgmode"_sym) {
        jboxview_notifybgcolor(x);
        jbox_redraw(x);
        // Returning here keeps the test of "paint" below from asking for a second redraw.
        return nullptr;
    } else if (name == "border"_sym) {
        announce("inletoutlet"_sym);
        jbox_redraw(x);
        return nullptr;
    } else if (name == "offset"_sym) {
        announce(name);
    } else if (name == "enablehscroll"_sym || name == "enablevscroll"_sym) {
        jboxview_updatescrollbars(x);
    } else if (name == "textcolor"_sym) {
        if (x->textfield && object_attr_getchar(x->textfield, "isediting"_sym))
            announce("textchanged"_sym);
    }
    if (object_attr_getlong(data, "paint"_sym))
        jbox_redraw(x);
    return nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
