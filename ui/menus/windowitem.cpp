/*
 * Gives menus the texts and the order of windows. A windowitem wraps a window pointer and reads
 * the title from the window whenever it is asked, so a new title shows without an update.
 * windowlist_titles works on plain strings instead, and takes the places that windowitem_makeplace
 * writes to tell windows of one title apart.
 */
#include "ui/menus/windowitem.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/functions.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"

#include <cstdio>
#include <cstring>
#include <map>
#include <set>

static zubclass* s_class;

// Registers the class at the first item and returns at once afterwards.
static void init_class() {
    if (s_class)
        return;
    s_class = class_new("windowitem", (method)windowitem_new, nullptr, sizeof(windowitem), nullptr,
                        ATYPE_CANT, 0);
    class_register("nobox"_sym, s_class);
}

windowitem* windowitem_new(void* window, void*) {
    init_class();
    auto* const x = (windowitem*)object_alloc(s_class);
    if (x)
        x->window = window;
    return x;
}

// The result belongs to a symbol or is a literal: callers must not free it.
static const char* title_of(const windowitem* item) {
    const symbol* const title = object_attr_getsym(item->window, "title"_sym);
    return title && *title->name ? title->name : "<untitled>";
}

void windowitem_makemenutitle(const windowitem* item, char* title) {
    strncpy_zero(title, title_of(item), 2048);
}

// Compares bytes, so "Zoo" comes before "apple".
long windowitem_comparetitles(const windowitem* a, const windowitem* b) {
    return strcmp(title_of(a), title_of(b));
}

void windowitem_makeplace(_jpatcher* x, char* place) {
    *place = 0;
    auto* const box = x ? (_jbox*)jpatcher_get_box(x) : nullptr;
    auto* const around = box ? (_jpatcher*)jpatcher_get_toppatcher(x) : nullptr;
    if (!around)
        return;
    long size = 0;
    char* arguments = nullptr;
    // The first atom is skipped. A box "foo 1 2" in a window "Main" gives " – Main: 1 2"; without
    // arguments its name stands there instead.
    if (box->text && box->text->count > 1)
        atom_gettext(box->text->count - 1, box->text->atoms + 1, &size, &arguments, 0);
    const symbol* const name = jbox_get_varname(box);
    const char* const more = arguments ? arguments : name ? name->name : "";
    snprintf(place, 2048, " \u2013 %s%s%s", jpatcher_get_windowtitle(around, nullptr)->name,
             *more ? ": " : "", more);
    // Freed last, because the text printed above may be this one.
    sysmem_freeptr(arguments);
}

std::vector<std::string> windowlist_titles(const std::vector<windowtitle>& windows) {
    std::map<std::string, int> known;
    for (const windowtitle& each : windows)
        ++known[each.title];
    // Titles that occur once are reserved before others are made up. With "Main" twice, "Main 2"
    // once and no places, the second "Main" becomes "Main 3".
    std::set<std::string> taken;
    for (const auto& [title, count] : known)
        if (count == 1)
            taken.insert(title);
    std::vector<std::string> all;
    for (const auto& [title, place] : windows) {
        if (known[title] == 1) {
            all.push_back(title);
            continue;
        }
        // Two windows "Main" that both have the place " – A" become "Main – A" and "Main 2 – A".
        std::string text = title + place;
        for (int number = 2; taken.contains(text); ++number)
            text = title + " " + std::to_string(number) + place;
        taken.insert(text);
        all.push_back(text);
    }
    return all;
}

void windowlist_traverse(method function, void* argument) {
    // Asks for the class without loading it: if it is not there, the function is not called.
    zubclass* const windows = class_getifloaded("nobox"_sym, "jwind"_sym);
    const method iterate = windows ? class_method(windows, "iterate"_sym) : nullptr;
    if (iterate && iterate != (method)method_false)
        iterate(nullptr, function, argument);
}

void windowlist_hidesubwindows() {
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
