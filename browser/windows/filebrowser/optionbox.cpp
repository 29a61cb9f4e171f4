/*
 * Puts a radiogroup of one item and a text beside it into a panel, and turns the user's clicks
 * into a value for the owner. layOut makes the boxes once and attaches the owner to the tick box;
 * the owner then passes its notifications to hear, which reads the new value. remove detaches
 * before it deletes. Both boxes belong to the patcher, so the pointers here are dropped as soon as
 * the tick box reports that it is being freed.
 */
#include "browser/windows/filebrowser/optionbox.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "patcher/scripting/scripting.h"
#include "ui/windows/toolwindow.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/jcolor.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <utility>

_jbox* make_panellabel(_jpatcher* patcher, const _rect& place, const char* text, symbol* color) {
    _dictionary* const d = dictionary_new();
    dictionary_appendfloat(d, "fontsize"_sym, 11);
    dictionary_appendsym(d, "fontname"_sym, systemfontsym());
    dictionary_appendstring(d, "text"_sym, text);
    _jbox* const box = toolwindow_newbox(patcher, "comment", place, d);
    if (box)
        jcolor_linkcolor(box, color, "textcolor"_sym);
    return box;
}

void remove_panelbox(_jbox* box) {
    // Null is allowed, so callers can pass a box that was never made.
    auto* const patcher = box ? (_jpatcher*)jbox_get_patcher(box) : nullptr;
    if (patcher && !jpatcher_isfreeing(patcher))
        jpatcher_deleteobj(patcher, box);
}

void OptionBox::layOut(void* owner, object* panel, _jpatcher* patcher, const _rect& tick,
                       const _rect& label, const char* text, long value) {
    client = panel;
    // Later calls only set the value: place, text and colour come from the first one.
    if (!tickBox) {
        tickBox = toolwindow_newbox(patcher, "radiogroup", tick,
                                    dictionary_sprintf("@itemtype 1 @size 1 @bgcolor 0 0 0 0"));
        comment = make_panellabel(patcher, label, str_tr(text), "toolbar_enabled_off"_sym);
        if (tickBox) {
            jcolor_linkcolor(tickBox, "toolbar_enabled_off"_sym, "activecolor"_sym);
            object_attach_byptr_register(owner, tickBox, "nobox"_sym);
        }
    }
    atom a;
    atom_setlong(&a, value);
    if (tickBox)
        object_method_typed(tickBox, "set"_sym, 1, &a, nullptr);
}

bool OptionBox::hear(const void* sender, const symbol* message, int8_t& value) {
    if (!sender || sender != tickBox)
        return false;
    // The patcher is taking its boxes with it, so the label is forgotten along with the tick box
    // and neither is deleted again.
    if (message == "free"_sym) {
        tickBox = comment = nullptr;
        return false;
    }
    if (message != "modified"_sym)
        return false;
    // `value` is written only on this path, so after false it still holds what it did. The atoms
    // are a copy that has to be freed.
    long count = 0;
    atom* values = nullptr;
    object_getvalueof(tickBox, &count, &values);
    value = count > 0 && atom_getlong(values) != 0;
    sysmem_freeptr(values);
    return true;
}

void OptionBox::remove(void* owner) {
    // Cleared before anything is deleted, so a notification sent meanwhile no longer matches in
    // hear.
    _jbox* const box = std::exchange(tickBox, nullptr);
    if (box) {
        object_detach_byptr(owner, box);
        remove_panelbox(box);
        remove_panelbox(comment);
    }
    comment = nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
