// What happens to things that are dropped onto a box.

#include "kernel/attributes/attributevalue.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/defaults/prototypes.h"
#include "patcher/dragging/jdrag.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/eventcontext.h"
#include "zub/jpatchercontroller.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <vector>

// What is offered.

static symbol* first_missing(void* x, const std::vector<symbol*>& names) {
    // Null means that every name is an attribute of x. An empty list would give null as well,
    // which is why offer_message turns it away first.
    for (symbol* name : names)
        if (!object_attr_get(x, name))
            return name;
    return nullptr;
}

// All names must be attributes of one and the same object: first the target is tried, then the box
// itself when it is another object. If both lack one, the first name that the box lacks is looked
// up among the target's messages, and without such a message nothing is offered.
static long offer_message(_jbox* x, _jdrag* drag, void* target) {
    const std::vector<symbol*> names = jdrag_getnames(drag);
    if (names.empty())
        return 0;
    symbol* missing = first_missing(target, names);
    if (missing && target != x)
        missing = first_missing(x, names);
    if (missing && !zgetfn(target, missing))
        return 0;
    // By now a null here means that all names are attributes, so the message chosen leads to
    // jbox_drag_attr_connectmessage's kind of box and otherwise to a plain message.
    jdrag_add(drag, x, missing ? "drag_connectmessage"_sym : "drag_attr_connectmessage"_sym,
              str_tr("Connect a message box to this object"), target);
    return 1;
}

// Goes by the first item alone. jdrag_getitemsymbol has cut folder and suffix off its name, and
// the prototype is looked for under the target's class, which need not be the box's.
static long offer_prototype(_jbox* x, _jdrag* drag, void* target) {
    symbol* const name = jdrag_getitemsymbol(drag, 0);
    if (!prototype_exists(object_classname(target), name))
        return 0;
    jdrag_add(drag, x, "drag_applyprototype"_sym,
              with_names(str_tr("Apply the %s prototype to this object"), {name->name}).c_str(),
              nullptr);
    return 1;
}

// An alias would offer the same colour a second time under another name, so it is left out along
// with the invisible ones.
static bool shows_color(_jbox* x, symbol* name) {
    return object_attr_attr_getsym(x, name, "style"_sym) == "rgba"_sym &&
           !object_attr_attr_getlong(x, name, "invisible"_sym) &&
           !object_attr_attr_get(x, name, "alias"_sym);
}

// All colours of the box by their names, first the one that is named like the dragged one.
static long offer_colors(_jbox* x, _jdrag* drag) {
    long count = 0, offered = 0;
    symbol** found = nullptr;
    object_attr_getnames(x, &count, &found);
    // Copied so that the array can be freed at once, whatever follows. With no attributes both
    // pointers are null and the copy is empty.
    std::vector<symbol*> names(found, found + count);
    if (found)
        sysmem_freeptr(found);
    std::sort(names.begin(), names.end(),
              [](const symbol* a, const symbol* b) { return strcmp(a->name, b->name) < 0; });
    void* const item = jdrag_getobject(drag, 0);
    // Stays null when the item has gone or has no label. Then no name matches below and the menu
    // is forced.
    symbol* const label = item && object_attr_get(item, "label"_sym)
                              ? object_attr_getsym(item, "label"_sym)
                              : nullptr;
    const auto named = std::find(names.begin(), names.end(), label);
    // Moves the one name to the front and keeps the rest sorted: of bgcolor, bordercolor,
    // textcolor with the label textcolor comes textcolor, bgcolor, bordercolor. The first action
    // is the one that jdrag_process_drop takes without a menu. With no match there is no good
    // first choice, so the menu is asked for.
    if (named != names.end())
        std::rotate(names.begin(), named, named + 1);
    else
        drag->forcemenu |= MENU_FOR_THESE;
    for (symbol* name : names)
        if (shows_color(x, name)) {
            // The user reads the label, if there is one, but the attribute's own name travels as
            // the argument, since jbox_drag_applycolor sets the attribute by it.
            symbol* const shown = object_attr_attr_getsym(x, name, "label"_sym);
            jdrag_add(drag, x, "drag_applycolor"_sym,
                      with_names(str_tr("Set %s"), {(shown && shown != ps_ ? shown : name)->name})
                          .c_str(),
                      name);
            offered = 1;
        }
    return offered;
}

// A missing target or one without such a method counts as a refusal.
static long ask(void* target, symbol* selector, _jdrag* drag, void* view) {
    const method accepts = target ? zgetfn(target, selector) : nullptr;
    return accepts ? (long)accepts(target, drag, view) : 0;
}

// Returns whether there is something to offer. In a locked patcher the target alone decides. In an
// unlocked one the known roles come first, and other drags are passed to the target. With 0 as the
// last argument a role must fit all items, so a mixture of attributes and messages fits neither
// test. Without a view the patcher's own lock counts.
long jbox_acceptsdrag(_jbox* x, _jdrag* drag, void* view) {
    const bool locked = view ? patcherview_get_locked(view) : jpatcher_get_locked(x->patcher);
    void* const target = jbox_get_dragtarget(x, locked);
    if (locked)
        return ask(target, "acceptsdrag_locked"_sym, drag, view);
    if (jdrag_matchdragrole(drag, "attribute"_sym, 0) ||
        jdrag_matchdragrole(drag, "message"_sym, 0))
        return offer_message(x, drag, target);
    if (jdrag_matchdragrole(drag, "prototype"_sym, 0))
        return offer_prototype(x, drag, target);
    if (jdrag_matchdragrole(drag, "color"_sym, 0))
        return offer_colors(x, drag);
    return ask(target, "acceptsdrag_unlocked"_sym, drag, view);
}

// The drag.

void jbox_dragenter(_jbox* x) {
    x->draghover = 1;
    jbox_redraw(x);
}

void jbox_dragexit(_jbox* x) {
    x->draghover = 0;
    jbox_redraw(x);
}

// All of the box is lit, wherever in it the mouse is.
void jbox_dragmove(_jbox*) {
}

// The kernel clears the context's object when the drop frees the box.
void jbox_dragdrop(_jbox* x, _jdrag* drag, void* view, void*, long left, long top) {
    // The new context takes over class and variant of the one that is running, so that the actions
    // still see what kind of event led to them.
    const eventcontext* const now = eventcontext_get();
    x->droprole = (object*)view;
    eventcontext* const context =
        eventcontext_begin(now ? now->eventclass : 0, now ? now->variant : 0, nullptr, x);
    jdrag_process_drop(drag, x, view, "dropaction"_sym, (double)left, (double)top);
    // Must be read before the context ends. After the drop x may be touched only if this is true.
    const bool there = context->object == x;
    eventcontext_end();
    if (there) {
        x->droprole = nullptr;
        jbox_dragexit(x);
    }
}

// Actions. The new message boxes go above this one.

template <class Make> static void connect_new_box(_jbox* x, _jdrag* drag, void* view, Make make) {
    // Making the new box can free or replace x, so its id and patcher are read beforehand and the
    // box is looked up again by that id afterwards. If either box is missing, nothing is
    // connected, but the transaction is still ended.
    void* const controller = jpatcher_get_controller(x->patcher);
    symbol* const id = x->id;
    void* const patcher = x->patcher;
    jpatchercontroller_begintransaction_localized(controller, "insertobject"_sym);
    // Holds for one new box only, as jdrag_createobject takes it back, so it is set anew on each
    // call.
    jdrag_setboxlocation(drag, x);
    void* const made = make();
    void* const box = jpatcher_getboxfromid(patcher, id);
    if (made && box) {
        // jdrag_createobject leaves the controller without a view, so it has to be set again for
        // the connection.
        jpatchercontroller_setpatcherview(controller, view);
        jpatchercontroller_connectobjects(controller, made, 0, box, 0, "insertobject"_sym);
        jpatchercontroller_setpatcherview(controller, nullptr);
    }
    jpatchercontroller_endtransaction(controller);
}

void jbox_drag_attr_connectmessage(_jbox* x, _jdrag* drag, long index, void* view) {
    connect_new_box(x, drag, view, [=] {
        return object_method(x->patcher, "drag_attr_attrui"_sym, drag, index, view, nullptr);
    });
}

void jbox_drag_connectmessage(_jbox* x, _jdrag* drag, long index, void* view) {
    connect_new_box(x, drag, view, [=] {
        return object_method(x->patcher, "drag_message"_sym, drag, index, view, nullptr);
    });
}

void jbox_drag_generic_connectmessage(_jbox* x, _jdrag* drag, long index, void* view,
                                      symbol* message, long count, atom* atoms) {
    // The index shifts the new box by 25 for each item. For a box at 100, 200 the first message
    // lies at 100, 160 and the second at 125, 185, so they don't cover each other.
    connect_new_box(x, drag, view, [=] {
        return (void*)jdrag_createmessage(drag, view, message, count, atoms, index);
    });
}

void jbox_drag_applyprototype(_jbox* x, _jdrag* drag, long index, void*) {
    jpatchercontroller_applyboxprototype(jpatcher_get_controller(x->patcher), x,
                                         jdrag_getitemsymbol(drag, index), 0);
}

// Takes the name as it was dragged, with its suffix, unlike jdrag_getitemsymbol. The symbol is
// needed because the text behind jdrag_getitemstring is overwritten by the next call.
static atom name_at(_jdrag* drag, long index) {
    atom name;
    atom_setsym(&name, gensym(jdrag_getitemstring(drag, index, 0, 0)));
    return name;
}

// The action is not an iterated one, so the loop over the items is here: three files give three
// messages with one name each. A message may replace the box or remove it, hence the search by id
// after each, which ends the loop when nothing is found.
void jbox_drag_jbox_message(_jbox* x, _jdrag* drag, long, void*, symbol* message) {
    void *const patcher = x->patcher, *box = x;
    symbol* const id = x->id;
    for (long i = 0; i < jdrag_itemcount(drag) && box; ++i) {
        atom name = name_at(drag, i);
        object_method_typed(box, message, 1, &name, nullptr);
        box = jpatcher_getboxfromid(patcher, id);
    }
}

// Each call below opens a transaction of its own inside this one.
void jbox_drag_jbox_connect(_jbox* x, _jdrag* drag, long, void* view, symbol* message) {
    void* const controller = jpatcher_get_controller(x->patcher);
    jpatchercontroller_begintransaction_localized(controller, "insertobject"_sym); // one step
    for (long i = 0; i < jdrag_itemcount(drag); ++i) {
        atom name = name_at(drag, i);
        jbox_drag_generic_connectmessage(x, drag, i, view, message, 1, &name);
    }
    jpatchercontroller_endtransaction(controller);
}

// The value is read from the first item at the time of the drop. If it has no colour to give, the
// count is 0 and the box stays as it is.
void jbox_drag_applycolor(_jbox* x, _jdrag* drag, long, void*, symbol* attribute) {
    const AttributeValue color(jdrag_getobject(drag, 0), "color"_sym);
    atom box;
    atom_setobj(&box, x);
    if (color.count > 0)
        jpatchercontroller_setattr(jpatcher_get_controller(x->patcher), 1, &box, attribute, 0,
                                   color.count, color.atoms);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
