// The menu of styles that something may follow.
#include "kernel/attributes/attributevalue.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/styles/namedstyles.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/translation.h"

#include <algorithm>

// The context is a patcher, something in one, a view of one, or an inspector of any of these.
static _jpatcher* patcher_of(void* context) {
    if (!context)
        return nullptr;
    if (object_classname(context) == "jpatcher"_sym)
        return (_jpatcher*)context;
    if (object_attr_get(context, "inspectees"_sym)) {
        const AttributeValue inspected(context, "inspectees"_sym);
        return patcher_of(inspected.count ? atom_getobj(inspected.atoms) : nullptr);
    }
    return (_jpatcher*)(class_is_box(object_class(context))
                            ? jbox_get_patcher(context)
                            : object_attr_getobj(context, "patcher"_sym));
}

static auto& s_offered = *new std::vector<symbol*>; // in the menu that was made last

t_jpopupmenu* style_getmenu(void* context, symbol* current, long, long* ticked, long* headers) {
    s_offered = style_choices(patcher_of(context));
    s_offered.insert(s_offered.begin(), ps_); // none: as the patcher
    if (current && std::find(s_offered.begin(), s_offered.end(), current) == s_offered.end())
        s_offered.push_back(current); // of a file whose style is lost
    t_jpopupmenu* const menu = jpopupmenu_create();
    for (size_t i = 0; i < s_offered.size(); ++i) {
        const symbol* const name = s_offered[i];
        const bool now = name == (current ? current : ps_);
        if (now && ticked)
            *ticked = (long)i;
        jpopupmenu_additem(menu, (int)i + 1, name == ps_ ? str_tr("Default") : name->name, nullptr,
                           now, 0, nullptr);
    }
    if (headers)
        *headers = 0;
    return menu;
}

symbol* style_handlemenu(void*, long item, symbol** style) {
    symbol* const chosen =
        item >= 1 && item <= (long)s_offered.size() ? s_offered[(size_t)item - 1] : nullptr;
    if (style)
        *style = chosen;
    return chosen;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
