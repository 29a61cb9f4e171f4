// The six categories into which a project sorts its files.
#include "files/paths/diskname.h"
#include "kernel/object/symbol_literal.h"
#include "packages/projects/records.h"
#include "zub/filekind.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"

#include <cstring>

_linklist* project_catrefs;

static catref* new_category(const char* name) {
    auto* const made = (catref*)sysmem_newptrclear(sizeof(catref));
    if (made)
        made->name = gensym(name);
    return made;
}

static void add_kind(_hashtab*& table, symbol* kind) {
    if (!table && (table = hashtab_new(0)))
        hashtab_flags(table, KFLAG_DATA);
    if (table)
        hashtab_storelong(table, kind, 0);
}

void project_categories_init() {
    static constexpr struct {
        const char* name;
        const char* kinds[10];
    } rows[] = {
        {"patchers", {"patcher", "helpfile", "clipping", "snippetfile", "zubforrondo"}},
        {"media", {"audiofile", "moviefile", "imagefile", "vectorimagefile", "material", "model"}},
        {"code", {"javascript", "shader", "pass", "java", "lua", "fexojit", "fexodsp"}},
        {"data", {"textfile", "xmlfile", "json", "zubsnapshot", "zubdatafile", "vurbledatafile"}},
        {"externals", {"object"}},
    };
    catref* const other = new_category("other");
    project_catrefs = linklist_new();
    if (!project_catrefs || !other) {
        cpost("could not initialize project catrefs. probably fatal.");
        return;
    }
    linklist_flags(project_catrefs, KFLAG_MEMORY);
    for (const auto& row : rows) {
        catref* const made = new_category(row.name);
        if (!made)
            continue;
        for (const char* kind : row.kinds)
            if (kind) {
                add_kind(made->includes, gensym(kind));
                add_kind(other->excludes, gensym(kind));
            }
        linklist_append(project_catrefs, made);
    }
    linklist_append(project_catrefs, other);
    linklist_readonly(project_catrefs, 1);
}

void project_categories_free() {
    if (!project_catrefs)
        return;
    for (long i = 0; i < linklist_getsize(project_catrefs); ++i) {
        auto* const each = (catref*)linklist_getindex(project_catrefs, i);
        for (_hashtab* table : {each->includes, each->excludes})
            object_free(table);
    }
    object_free(project_catrefs);
    project_catrefs = nullptr;
}

long project_getnumcategories(_project*) {
    return project_catrefs ? linklist_getsize(project_catrefs) : 0;
}

catref* project_getcategoryreference(_project*, long index) {
    return project_catrefs && index >= 0 ? (catref*)linklist_getindex(project_catrefs, index)
                                         : nullptr;
}

long project_category_accepts_file(catref* category, symbol* kind) {
    _hashtab_entry* entry;
    if (!category || !kind)
        return 0;
    return (!category->includes || !hashtab_lookupentry(category->includes, kind, &entry)) &&
           (!category->excludes || hashtab_lookupentry(category->excludes, kind, &entry));
}

catref* project_find_cat(symbol* kind) {
    for (long i = 0; catref* each = project_getcategoryreference(nullptr, i); ++i)
        if (project_category_accepts_file(each, kind))
            return each;
    return nullptr;
}

symbol* lower_name(const char* name) {
    return gensym(name_key(name).c_str());
}

long project_find_catname(catref* category, const char* name) {
    return category && name && category->name == lower_name(name);
}

long project_resolve_catname(void*, const char* name, catref** category) {
    for (long i = 0; catref* each = project_getcategoryreference(nullptr, i); ++i)
        if (project_find_catname(each, name)) {
            *category = each;
            return KERR_NONE;
        }
    *category = nullptr;
    return KERR_GENERIC;
}

long project_folderinproject(void*, const char* name) {
    catref* found;
    return !project_resolve_catname(nullptr, name, &found);
}

_dictionary* project_category_to_dict(_project* x, catref* category) {
    void* found = nullptr;
    if (!category || !x->items || dictionary_getdictionary(x->items, category->name, &found)) {
        if (category)
            cpost("dictionary: bad category requested (%s)", category->name->name);
        return nullptr;
    }
    return (_dictionary*)found;
}

void project_setup_itemdict(_project* x) {
    if (!x->items)
        x->items = dictionary_new();
    for (long i = 0; catref* each = project_getcategoryreference(x, i); ++i)
        if (x->items && !dictionary_hasentry(x->items, each->name))
            dictionary_appenddictionary(x->items, each->name, dictionary_new());
}

// Most suffixes have one kind. Only for the others a look at the file is needed.
symbol* kind_of_file(const char* name, t_pathid folder) {
    symbol* kind = nullptr;
    if (!filekind_getname_fromfilename(name, 0, &kind) && kind && *kind->name)
        return kind;
    if (folder)
        filekind_getname(name, folder, &kind);
    return kind && *kind->name ? kind : "file"_sym;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
