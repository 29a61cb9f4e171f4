/*
 * Works out what patchers and boxes are called by trying several sources in a fixed order.
 * jpatcher_namestring is the base: the menu name is its text as a symbol, and jpatcher_helpname
 * starts from it before it falls back on the class of the box. For a box that shows a patcher,
 * jbox_get_helpname_for_namespace goes through jpatcher_helpname too. Nothing is remembered
 * between calls.
 */
#include "patcher/names/description.h"

#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "zub/class.h"
#include "zub/fileformat.h"
#include "zub/jbox.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/stringutil.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <cstring>
#include <string>

static bool given(const symbol* name) {
    return name && *name->name;
}

// Never null: a box without a text field, or a field that gives nothing, has an empty text.
static const char* text_of(const _jbox* box) {
    const char* text = nullptr;
    long capacity = 0;
    if (box->textfield)
        object_method(box->textfield, "gettextptr"_sym, &text, &capacity);
    return text ? text : "";
}

void jpatcher_namestring(_jpatcher* x, char* text) {
    main_thread_only();
    const char* const name = given(x->name)    ? x->name->name
                             : given(x->title) ? x->title->name
                                               : "patcher";
    strncpy_zero(text, name, DESCRIPTION_SIZE);
    // Only a name loses the ending of a patcher file. A title, or the word "patcher", stays as it
    // is.
    if (!given(x->name))
        return;
    uint32_t types[TYPELIST_MOST];
    short count = 0;
    typelist_make(types, TYPELIST_PATCHERS, &count);
    fileformat_stripsuffix(text, types, count);
}

symbol* jpatcher_getmenuclassname(_jpatcher* x, symbol** name) {
    main_thread_only();
    char text[DESCRIPTION_SIZE];
    jpatcher_namestring(x, text);
    symbol* const found = gensym(text);
    if (name)
        *name = found;
    return found;
}

static bool is_there(const char* filename, const char* suffix) {
    char name[PATH_NAME_SIZE];
    t_pathid folder = 0;
    uint32_t type = 0;
    // The search works on a copy, so the caller's text stays whole. It answers 0 when the file is
    // found, hence the negation below.
    strncpy_zero(name, (std::string(filename) + suffix).c_str(), sizeof(name));
    return !locatefile_extended(name, &folder, &type, nullptr, 0);
}

void jpatcher_helpname(_jpatcher* x, char* text) {
    main_thread_only();
    jpatcher_namestring(x, text);
    // The patcher's own name stays when it has no box or a help file. Otherwise the class decides:
    // a patcher "foo" in a "newobj" box without "foo.zubhelp" or "foo.help" gets "patcher".
    if (!x->box || is_there(text, ".zubhelp") || is_there(text, ".help"))
        return;
    symbol* const classname = object_classname(x->box);
    strncpy_zero(text, classname == "newobj"_sym ? "patcher" : classname->name, DESCRIPTION_SIZE);
}

void jpatcher_getdescription(_jpatcher* x, char* text, long size) {
    main_thread_only();
    // Not even the terminator would fit.
    if (size < 1)
        return;
    std::string description;
    const char* const file = given(x->filename) ? x->filename->name : "";
    if (x->box && object_classname(x->box) != "newobj"_sym) {
        description = std::string(object_classname(x->box)->name) + " " + file;
    } else if (x->box && *file) {
        description = std::string("abstraction ") + file;
    } else if (x->box) {
        // Drops the first word: "p tone 5" gives "subpatcher tone 5".
        const char* const blank = strchr(text_of(x->box), ' ');
        description = std::string("subpatcher ") + (blank ? blank + 1 : "");
    }
    strncpy_zero(text, description.c_str(), (size_t)size);
}

void jbox_get_helpname_for_namespace(_jbox* box, symbol* name_space, char* name, char* displayname,
                                     long size) {
    main_thread_only();
    *displayname = 0;
    object* const shown = jbox_getobject(box);
    symbol* const classname = object_classname(shown);
    if (name_space != "box"_sym) {
        // Cuts at the first blank: "cycle~ 440" gives "cycle~". A box without a text field uses
        // the class of its object.
        const char* const text = box->textfield ? text_of(box) : classname->name;
        strncpy_zero(name, std::string(text, strcspn(text, " ")).c_str(), (size_t)size);
        return;
    }
    if (!given(classname))
        return;
    // Objects write into a buffer of their own size.
    char found[DESCRIPTION_SIZE] = "";
    if (classname == "jpatcher"_sym) {
        jpatcher_helpname((_jpatcher*)shown, found);
    } else {
        if (const method display = zgetfn(shown, "helpdisplayname"_sym))
            display(shown, displayname);
        if (const method helpname = zgetfn(shown, "helpname"_sym))
            helpname(shown, found);
        else
            strncpy_zero(found, jbox_getdescription(box)->name, sizeof(found));
    }
    strncpy_zero(name, found, (size_t)size);
}

const char* jbox_getshownname(_jbox* box) {
    symbol* name = jbox_getdescription(box);
    if (name == "juibogus"_sym) // stands for one that is missing
        object_method(box, "postname"_sym, &name);
    // The symbol is compared after "postname" had its chance to replace it.
    return !name ? "" : name == "jbogus"_sym ? str_tr("empty object") : name->name;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
