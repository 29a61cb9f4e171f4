// Makes what controls an inlet, joined to it: a button, a number, an attribute's control, or a
// message to be filled in.

#include "kernel/attributes/attributes.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/boxes/boxpath.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/walkedpatcher.h"
#include "zub/attr.h"
#include "zub/charset.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/jpatchercontroller.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <string>

// Distance, in the view's coordinates, from the top of the new control up to that of the box it is
// made for.
constexpr double above = 30; // the box

// The place is worked out from the rectangle that the box has in this view. For an inlet other
// than 0, the port's x less the patcher's inletinset moves it to the right, and std::max keeps it
// from going left of the box. With rect.x 100 and an inset of 5, a port.x of 40 gives 135, while a
// port.x of 3 leaves 100.
static _pt place_for(_jbox* box, void* view, long inlet) {
    _rect rect{}, port{};
    jbox_get_rect_for_view(box, view, &rect);
    if (inlet && !jbox_ioplacement(box, view, inlet, &port, nullptr, 0))
        rect.x = std::max(rect.x, rect.x + port.x - ((const _jpatcher*)box->patcher)->inletinset);
    return {rect.x, rect.y - above};
}

// "set $1 $2" for a message that takes two values.
static std::string with_arguments(void* object, symbol* selector) {
    const messlist* const entry = object_mess(object, selector);
    // The types end at the first ATYPE_NOTHING, so its position is the number of arguments. When
    // all five are used, std::find returns types + 5 and the count is 5. A selector without an
    // entry counts as taking one argument.
    const long count =
        entry ? std::find(entry->types, entry->types + 5, ATYPE_NOTHING) - entry->types : 1;
    // "anything" is no name to send, so its text begins directly with "$1", without a leading
    // space.
    std::string text = selector == "anything"_sym ? "" : selector->name;
    for (long i = 1; i <= count; ++i)
        text += (text.empty() ? "$" : " $") + std::to_string(i);
    return text;
}

// Typing begins with the arguments, which are to be replaced. The view counts characters.
static void edit_arguments(void* view, _jbox* made) {
    object_method(view, "begineditbox"_sym, made);
    std::string text;
    if (made->textfield)
        text = (const char*)object_method(made->textfield, "getptr"_sym);
    // The end is counted over the whole text, before the next line cuts it.
    const long end = charset_utf8_count(text.c_str(), nullptr);
    // Keeps what stands before the first '$', whose length is where the highlight begins. Without
    // a '$', find gives npos and the whole text stays, so the region is empty. For "set $1 $2" the
    // region goes from 4 to 9.
    text.resize(std::min(text.find('$'), text.size()));
    object_method(view, "seteditboxcaretposition"_sym, end);
    object_method(view, "seteditboxhighlightedregion"_sym,
                  charset_utf8_count(text.c_str(), nullptr), end);
}

void jbox_quickref_makeobject(_jbox* box, void* view, long inlet, symbol* selector) {
    auto* const patcher = (_jpatcher*)box->patcher;
    void *const controller = patcher->controller, *const object = jbox_get_object(box);
    _dictionary* const record = new_record();
    if (!record)
        return;
    // The basic types are compared before attributes are looked up, so an attribute named "int"
    // would still get a number box.
    symbol* classname = "message"_sym;
    std::string text;
    if (selector == "bang"_sym) {
        classname = "button"_sym;
    } else if (selector == "int"_sym) {
        classname = "number"_sym;
    } else if (selector == "float"_sym) {
        // An attribute of the object goes before one of the same name on the box, and owner
        // remembers which of them to ask below.
        classname = "flonum"_sym;
    } else if (void* const owner = object_attr_get(object, selector) ? object
                                   : object_attr_get(box, selector)  ? box
                                                                     : nullptr) {
        classname = "attrui"_sym;
        // An attribute can carry another name in "msgattrname"; the control is then joined to that
        // one.
        symbol* const shown = object_attr_attr_get(owner, selector, "msgattrname"_sym)
                                  ? object_attr_attr_getsym(owner, selector, "msgattrname"_sym)
                                  : selector;
        dictionary_appendsym(record, "attr"_sym, shown);
    } else {
        text = with_arguments(object, selector);
        dictionary_appendstring(record, "text"_sym, text.c_str());
    }
    const _pt place = place_for(box, view, inlet);
    dictionary_appendsym(record, "zubclass"_sym, classname);
    dictionary_appendtpt(record, "patching_position"_sym, &place);
    // A plain box is selected as it is made. The others are opened for typing once they are
    // connected.
    const bool plain = classname != "attrui"_sym && text.find('$') == text.npos;
    // Made before the box is, so that it can tell afterwards whether the patcher is still there.
    const WalkedPatcher walked(patcher);
    jpatchercontroller_setpatcherview(controller, view);
    jpatchercontroller_begintransaction_localized(controller, "insertobject"_sym);
    auto* const made = (_jbox*)jpatchercontroller_createobject(
        controller, record, NEWOBJECTS_AVOIDOTHERS | (plain ? NEWOBJECTS_SELECT : 0));
    object_free(record);
    // The controller was taken from the patcher, so once that is gone neither the transaction nor
    // the view can be touched through it. The record is freed before this, so that it goes on
    // either path.
    if (!walked.there())
        return;
    if (made) {
        jpatchercontroller_connectobjects(controller, made, 0, box, inlet, nullptr);
        if (!plain && view)
            edit_arguments(view, made);
    }
    jpatchercontroller_endtransaction(controller);
    jpatchercontroller_setpatcherview(controller, nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
