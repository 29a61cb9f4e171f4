/*
 * Holds what a row of the browser's lists stands for, a name with its kind, as an object of a
 * class that is registered on first use. The line of text is looked up when first asked for and
 * then kept in the entry, while icon and row colour are worked out anew at each call. Other code
 * gets the name by messages and the kind as the attribute "dragrole".
 */
#include "browser/reference/objectinfo.h"

#include "browser/reference/refpages.h"
#include "graphics/context.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/objectcategories.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/filekind.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/stringutil.h"

#include <cstddef>

static zubclass* s_class;

static symbol* objectinfo_getname(objectinfo* x, symbol** name) {
    if (name)
        *name = x->name;
    return x->name;
}

// The buffer must hold FILE_NAME_SIZE characters, since that is the limit given to the copy.
static void objectinfo_refpagename(objectinfo* x, char* name) {
    strncpy_zero(name, x->name->name, FILE_NAME_SIZE);
}

objectinfo* objectinfo_new(symbol* name, symbol* kind) {
    objectinfo_initclass();
    auto* const x = (objectinfo*)object_alloc(s_class);
    if (x) {
        x->name = name;
        x->kind = kind;
    }
    return x;
}

const char* objectinfo_getdigest(objectinfo* x) {
    if (x->digest)
        return x->digest->name;
    // A class with no namespace, or with ps_, is looked up among the "box" classes.
    const bool box = !x->name_space || x->name_space == ps_ || x->name_space == "box"_sym;
    x->classinfo = (_dictionary*)object_refpage_get_class_info_fromclassname_ex(
        box ? "box"_sym : x->name_space, x->name);
    const char* text = nullptr;
    if (x->classinfo)
        dictionary_getstring(x->classinfo, "digest"_sym, &text);
    if (!text && box && x->kind == "object"_sym)
        text = objdata_getdigest(x->name);
    // Set even when no text was found, so the lookups above run once for each entry. The symbol
    // holds the text, so the returned pointer does not hang on classinfo.
    x->digest = gensym(text ? text : "");
    return x->digest->name;
}

juce::Image objectinfo_geticon(const objectinfo* x) {
    // Both kinds of wrapped patcher share the icon of a plain "patcher".
    const bool wrapped = x->kind == "pfft_patcher"_sym || x->kind == "poly_patcher"_sym;
    t_jsurface* const picture =
        x->kind ? filekind_nametoicon(wrapped ? "patcher"_sym : x->kind) : nullptr;
    const juce::Image icon = picture ? jgraphics_image_from_surface(picture) : juce::Image();
    if (picture)
        jgraphics_surface_destroy(picture);
    return icon;
}

juce::Colour objectinfo_rowcolour(int row, bool selected) {
    // Selection goes before striping: unselected, row 0 gets the stripe and row 1 the background.
    return interface_color(selected       ? "inspector_selectedrow"_sym
                           : row % 2 != 0 ? "inspector_background"_sym
                                          : "refbar_stripe2"_sym);
}

static void* objectinfo_make() {
    return objectinfo_new(ps_, "object"_sym);
}

void objectinfo_initclass() {
    // Each objectinfo_new comes through here, so a second registration must be kept out.
    if (s_class)
        return;
    zubclass* const c = class_new("obc_objectinfo", (method)objectinfo_make, nullptr,
                                  sizeof(objectinfo), nullptr, 0);
    class_obexoffset_set(c, offsetof(objectinfo, obex));
    class_addrow(c, {.name = "dragrole", .type = "symbol", .offset = offsetof(objectinfo, kind)});
    class_addmessages(c, {
                             {"getname", (method)objectinfo_getname},
                             {"getmsgname", (method)objectinfo_getname},
                             {"refpagename", (method)objectinfo_refpagename},
                         });
    class_register("nobox"_sym, c);
    class_alias(c, "objectinfo_"_sym);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
