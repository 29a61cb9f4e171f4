// Which attributes an inspector shows, and in what order: those that get a row, and which of the
// rows each tab has.
//
// An attribute that says "invisible" gets none: object_attr_inspectable decides that, for the edits
// of patchers, too.
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "ui/inspector/inspectorqueries.h"
#include "ui/inspector/jinspector.h"
#include "ui/inspector/recentattributes.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/object.h"
#include "zub/sysmem.h"
#include "zub/translation.h"

#include <algorithm>
#include <cstring>

// --- Which attributes get a row

attreditor* jinspector_makerow(jinspector* x, objectlist* list, symbol* name, bool objectlevel) {
    // Made before the old row is freed, so a failure leaves that one in its place. A later row for
    // the same name wins: jinspector_makerows does the inner objects first, so a name they share
    // with the box ends up as the box's row.
    attreditor* const row = attreditor_new(x, list, name, objectlevel);
    if (!row)
        return nullptr;
    attreditor*& place = x->parts->rows[name];
    if (place)
        object_free(place);
    return place = row;
}

static void free_names(symbol** names) {
    if (names)
        sysmem_freeptr(names);
}

// When the class marks next to nothing as basic, its first own attributes are.
static void promote_basics(jinspector* x) {
    std::vector<attreditor*> own;
    long basic = 0;
    for (const auto& [name, row] : x->parts->rows) {
        if (!row->boxattribute)
            own.push_back(row);
        basic += row->basic;
    }
    // The count covers rows of box and object alike. With 1 basic row up to 4 own rows are
    // promoted, with none up to 5, and with 3 nothing happens. Rows that are basic already can
    // take one of these places, so the total may stay below five.
    if (basic <= 2) {
        const size_t places = std::min(own.size(), (size_t)(5 - basic));
        std::partial_sort(own.begin(), own.begin() + (long)places, own.end(), attreditor_sort);
        for (size_t i = 0; i < places; ++i)
            own[i]->basic = 1;
    }
    // Switched on, it brings so many basic ones that it would go itself.
    if (const auto found = x->parts->rows.find("parameter_enable"_sym);
        found != x->parts->rows.end())
        found->second->basic = 1;
    if (own.size() > 2)
        return;
    // With at most two own attributes, some of the box's join in. The check of boxattribute keeps
    // out an object's own attribute of the same name.
    for (symbol* const name : {"hidden"_sym, "varname"_sym, "annotation"_sym, "color"_sym})
        if (const auto found = x->parts->rows.find(name);
            found != x->parts->rows.end() && found->second->boxattribute)
            found->second->basic = 1;
}

static bool holds_other_object(void* x) {
    // The class is checked first, so that only a box is asked for its object. A box that is its
    // own object gives false.
    return class_is_box(object_class(x)) && jbox_get_object(x) != x;
}

void jinspector_makerows(jinspector* x) {
    inspectorparts& parts = *x->parts;
    void* const first = objectlist_getfirst(parts.inspectees);
    if (!first)
        return;
    long count = 0;
    symbol** names = nullptr;
    // The first object decides for the whole list. When both lists are the same, no inner rows are
    // made and count stays 0, yet inner is kept and attached below.
    if (holds_other_object(first)) {
        parts.inner = objectlist_fromboxobjectlist(parts.inspectees);
        if (!objectlist_same(parts.inner, parts.inspectees))
            objectlist_getcommonobjattributes(parts.inner, &count, &names);
        for (long i = 0; i < count; ++i)
            jinspector_makerow(x, parts.inner, names[i], true);
        free_names(names);
    }
    objectlist_getcommonboxattributes(parts.inspectees, &count, &names);
    for (long i = 0; i < count; ++i)
        jinspector_makerow(x, parts.inspectees, names[i], false);
    free_names(names);
    promote_basics(x);
    objectlist_attach(parts.inspectees, x);
    if (parts.inner)
        objectlist_attach(parts.inner, x);
}

// --- Which of them each tab has

long jinspector_common_filter(attreditor* row) {
    main_thread_only();
    return row->boxattribute && row->name != "ignoreclick"_sym && row->name != "varname"_sym &&
           row->name != "hint"_sym && row->name != "annotation"_sym;
}

long jinspector_color_filter(attreditor* row) {
    main_thread_only();
    return object_attr_geteditortype(attreditor_first(row), row->name) == "rgba"_sym;
}

long jinspector_basic_filter(attreditor* row) {
    return row->basic;
}

long jinspector_recent_filter(attreditor* row) {
    return row->name != "patching_rect"_sym &&
           jinspector_isrecent(attreditor_first(row), row->name, row->boxattribute);
}

long jinspector_all_filter(attreditor* row) {
    return !object_attr_params_purgeable(attreditor_first(row), row->name);
}

long jinspector_category_filter(attreditor* row) {
    // A filter is handed only the row, so the view comes from its inspector. What the tab "All"
    // leaves out is left out here too, even for "Color".
    symbol* const view = row->inspector->parts->view;
    if (!jinspector_all_filter(row))
        return 0;
    if (view == gensym_tr("Color"))
        return jinspector_color_filter(row);
    return view == jinspector_allname() || attreditor_category(row) == view ||
           objectlist_classname(row->list) == view;
}

void jinspector_setsearch(jinspector* x, const char* text) {
    main_thread_only();
    // A std::string cannot be made from null, so null counts as no search.
    x->parts->search = text ? text : "";
}

static bool is_found(const inspectorparts& parts, const attreditor* row) {
    if (parts.search.empty())
        return true;
    const juce::String wanted = juce::String::fromUTF8(parts.search.c_str());
    // A part of the name or label is enough: "COL" finds "bgcolor".
    return juce::String::fromUTF8(row->name->name).containsIgnoreCase(wanted) ||
           juce::String::fromUTF8(row->label->name).containsIgnoreCase(wanted);
}

bool jinspector_wants(jinspector* x, attreditor* row) {
    // Filters pass the first object on, so a row without one is turned down before they run. With
    // no filter set, the search alone decides.
    return attreditor_first(row) && is_found(*x->parts, row) &&
           (!x->parts->filter || x->parts->filter(row));
}

// --- The order of rows

bool attreditor_sort(const attreditor* a, const attreditor* b) {
    main_thread_only();
    // With a place, without one, from the end.
    const auto group = [](const attreditor* row) {
        // Orders 3, 0, -1 and 1 come out as 1, 3, 0, -1.
        return row->order > 0 ? 0 : row->order ? 2 : 1;
    };
    if (group(a) != group(b))
        return group(a) < group(b);
    if (a->order != b->order)
        return group(a) == 0 ? a->order < b->order : a->order > b->order;
    // Equal labels fall back on the name, which is unique among an inspector's rows, so the result
    // does not depend on the order of the hash map.
    const int labels = strcmp(a->label->name, b->label->name);
    return labels ? labels < 0 : strcmp(a->name->name, b->name->name) < 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
