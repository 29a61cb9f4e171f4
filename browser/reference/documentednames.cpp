// Under which names objects are documented, and which of their messages.
#include "browser/reference/refpages.h"
#include "browser/search/sources.h"
#include "kernel/object/patcheraround.h"
#include "kernel/object/symbol_literal.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/hashtab.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/refpage.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <string>

// --- Texts about classes

void* object_refpage_get_class_info(void* x) {
    // Only the class name counts, so all objects of a class share one text, looked up in the "box"
    // namespace.
    return x ? object_refpage_get_class_info_fromclassname(object_classname(x)) : nullptr;
}

void* object_refpage_get_class_info_fromclassname(symbol* classname) {
    return object_refpage_get_class_info_fromclassname_ex("box"_sym, classname);
}

// A namespace has operators when a dictionary hangs on its symbol. The symbol itself must not be
// null, which the caller checks.
static bool has_operators(const symbol* name_space) {
    return name_space->thing && object_classname(name_space->thing) == "dictionary"_sym;
}

long object_refpage_isavailable(symbol* name_space) {
    if (browser_knowsclasses())
        return 1;
    // While the browser knows no classes, "box" has nothing to offer, and another namespace is
    // available only with its dictionary. Null asks whether either of the two known ones has it.
    return name_space ? name_space != "box"_sym && has_operators(name_space)
                      : has_operators("dsp.fexo"_sym) || has_operators("vbl.fexo"_sym);
}

void* object_refpage_get_fallback_dictionary_item(void*, symbol*) {
    return nullptr;
}

// --- Names

symbol* object_refpage_objname2objname(symbol* name) {
    // These have pages of their own, but share the help of what took their place.
    for (const char* legacy : {"vbl.qt.movie", "vbl.qt.grab", "vbl.qt.record"})
        if (!strcmp(name->name, legacy))
            return name;
    char help[256] = "";
    // Without a help name the object goes by its own name, except that "jpatcher" is documented as
    // "patcher".
    if (!nametab_helpname(help, name) || !*help)
        return name == "jpatcher"_sym ? "patcher"_sym : name;
    // Outside "rz." the help name wins: an object "abc" whose help is "xyz" is documented as
    // "xyz".
    if (strncmp(name->name, "rz.", 3) != 0)
        return gensym(help);
    // One object wraps all others for several channels, and is documented as what it wraps.
    const symbol* const file = nametab_filename_for_helpname(gensym(help));
    // If "rz.abc~" has the help name "abc~" and that leads to the wrapper's file, the result is
    // "rz." plus "abc~". With any other file the name stays as it was.
    return file == "rz.wrapper~"_sym ? gensym((std::string("rz.") + help).c_str()) : name;
}

void object_getrefpagefilename(void* x, char* name) {
    void* const patcher = patcher_around(x);
    symbol* const space = patcher ? object_attr_getsym(patcher, "classnamespace"_sym) : nullptr;
    // Falls back to "box" when no patcher is around the object or the patcher names no namespace.
    object_getrefpagefilename_ext(x, space ? space : "box"_sym, name);
}

void object_getrefpagefilename_ext(void* x, symbol*, char* name) {
    // An object without this method leaves `name` as it was, so callers should fill it beforehand.
    // Otherwise it is emptied first, in case the method writes nothing.
    if (!zgetfn(x, "refpagename"_sym))
        return;
    *name = 0;
    object_method(x, "refpagename"_sym, name);
}

void object_gethelpfilename(void*, char*) {
}

symbol* object_gethelpfiletab(void*) {
    return ps_;
}

// The result is 0 even when there is nothing to list. Count and names then stay untouched, so
// callers have to set them beforehand.
long class_attr_getnames(zubclass* c, long* count, symbol*** names) {
    if (c && !(c->flags & CLASS_FLAG_NOATTRIBUTES) && c->attributes)
        hashtab_getkeys(c->attributes, count, names);
    return 0;
}

// --- Messages

long object_refpage_method_is_groupreference(void*, void* method) {
    return object_attr_getlong(method, "groupreference"_sym) != 0;
}

// The object is one of those for which the message isn't meant.
static bool is_left_out_for(void* x, void* method) {
    symbol* names[32];
    const long count =
        object_attr_getsym_array(method, "undocumentedfor"_sym, (long)std::size(names), names);
    char help[256] = "";
    // An object that can't tell its help name matches no entry, so the message isn't left out for
    // it.
    if (count <= 0 || !x || !zgetfn(x, "helpname"_sym))
        return false;
    object_method(x, "helpname"_sym, help);
    // The count is held to the size of the array, in case more names are reported than fit.
    return *help && std::any_of(names, names + std::min(count, (long)std::size(names)),
                                [&](const symbol* each) { return !strcmp(each->name, help); });
}

// Wrapper and snapshot messages count as undocumented unless the flags ask for them. One marked
// only "snapshot" gives 1 with flags 0, and 0 with REFPAGE_WITH_SNAPSHOTS, unless it is left out
// for this object.
long object_refpage_method_is_undocumented(void* x, void* method, long flags) {
    const auto says = [=](symbol* name) { return object_attr_getlong(method, name) != 0; };
    return says("undocumented"_sym) || says("obsolete"_sym) ||
           (!(flags & REFPAGE_WITH_WRAPPERS) && says("rzwrappermethod"_sym)) ||
           (!(flags & REFPAGE_WITH_SNAPSHOTS) && says("snapshot"_sym)) ||
           is_left_out_for(x, method);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
