// Kinds of files, such as "image": each stands for pairs of a suffix and a type.
#include "zub/filekind.h"

#include "files/types/filesuffixes.h"
#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/dictionary.h"
#include "zub/fileformat.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/quit.h"
#include "zub/stringutil.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <map>
#include <string>
#include <unordered_map>
#include <vector>

namespace {
// Each one is a block of its own from sysmem_newptr that belongs to the list of its kind.
struct pair {
    symbol *suffix, *type;
};

// The first map compares symbols as pointers. The second is ordered by text, which also gives
// filekind_dump its order.
struct kindmaps {
    std::unordered_map<symbol*, filekind*> kinds;
    std::map<std::string, filekind*> pairs; // "suff_.txt/type_TEXT" to the first that claimed it
};
} // namespace

static zubclass* s_class;
static kindmaps* s_maps; // null at the end

// Brings different spellings of a pair to one key. The suffix is made lower case, while the type
// keeps its case, is cut to four characters and loses its padding. "abc" from a registration and
// "abc " from fileformat_typetostring thus meet in "type_abc".
static std::string pair_key(symbol* suffix, symbol* type) {
    std::string lower = suffix->name;
    lower_string(lower.data());
    std::string code = std::string(type->name).substr(0, 4);
    code.erase(code.find_last_not_of(' ') + 1);
    return "suff_" + lower + "/type_" + code;
}

// ---- The class

static long answer(atom value, long* count, atom** atoms) {
    if (const long failed = atom_alloc(count, atoms, nullptr))
        return failed;
    *count = 1;
    **atoms = value;
    return KERR_NONE;
}

static long get_parent(filekind* kind, void*, long* count, atom** atoms) {
    atom value;
    atom_setsym(&value, kind->parent ? kind->parent->name : gensym(""));
    return answer(value, count, atoms);
}

static long get_definedpath(filekind* kind, void*, long* count, atom** atoms) {
    t_pathid id = 0;
    // An empty name and one that can't be resolved both give 0; the id is set back in case the
    // failed call has written to it.
    if (!*kind->definedfoldername->name || path_sysnameinpath(kind->definedfoldername->name, &id))
        id = 0;
    atom value;
    atom_setlong(&value, id);
    return answer(value, count, atoms);
}

void filekind_initclass() {
    if (!s_class) {
        s_class = class_new("filekind", (method)filekind_new, (method)filekind_free,
                            sizeof(filekind), nullptr, ATYPE_SYM, 0);
        const struct {
            const char *name, *type;
            long flags;
            method get;
            long offset;
        } attributes[] = {
            {"parent", "symbol", ATTR_FLAG_NOSET, (method)get_parent, offsetof(filekind, parent)},
            {"name", "symbol", 0, nullptr, offsetof(filekind, name)},
            {"showextension", "char", 0, nullptr, offsetof(filekind, showextension)},
            {"definedpath", "long", ATTR_FLAG_NOSET, (method)get_definedpath, 0},
            {"definedfoldername", "symbol", 0, nullptr, offsetof(filekind, definedfoldername)},
            {"iconfile", "symbol", ATTR_FLAG_USER_NOGET | ATTR_FLAG_USER_NOSET, nullptr,
             offsetof(filekind, iconfile)},
        };
        for (const auto& each : attributes)
            class_addattr(s_class, attr_offset_new(each.name, gensym(each.type), each.flags,
                                                   each.get, nullptr, each.offset));
        class_register(common_sym(nobox), s_class);
    }
    // Tested apart from the class, because filekind_shutdown drops the maps and leaves the class.
    // Functions that use the maps call this first, so they find them in place.
    if (!s_maps) {
        s_maps = new kindmaps;
        quittask_install((method)filekind_shutdown, nullptr);
    }
}

filekind* filekind_new(symbol* name) {
    filekind_initclass();
    auto* kind = (filekind*)object_alloc(s_class);
    if (!kind)
        return nullptr;
    kind->name = name;
    kind->definedfoldername = gensym("");
    kind->children = linklist_new();
    // The two lists differ in ownership. Children are only referred to, since s_maps holds them as
    // kinds of their own, while the pairs are memory that goes with the list.
    kind->pairs = linklist_new();
    linklist_flags(kind->children, KFLAG_REF);
    linklist_flags(kind->pairs, KFLAG_MEMORY);
    kind->iconfile = gensym((std::string(name->name) + "_icon.png").c_str());
    return kind;
}

// Nothing is released here: filekind_shutdown frees both lists before the object itself.
void filekind_free(filekind*) {
}

void filekind_shutdown() {
    if (!s_maps)
        return;
    // The map has no fixed order, so a child may be freed before the list of its parent. That
    // works because the list only refers to its children.
    for (const auto& [name, kind] : s_maps->kinds) {
        object_free(kind->children);
        object_free(kind->pairs);
        object_free(kind);
    }
    delete s_maps;
    s_maps = nullptr;
}

static filekind* find_kind(symbol* name) {
    filekind_initclass();
    const auto found = s_maps->kinds.find(name);
    return found == s_maps->kinds.end() ? nullptr : found->second;
}

// Only this puts a kind into the map. One made directly with filekind_new isn't found by name.
static filekind* find_or_make(symbol* name) {
    filekind* kind = find_kind(name);
    if (!kind && (kind = filekind_new(name)))
        s_maps->kinds[name] = kind;
    return kind;
}

long filekind_add(symbol* name, symbol* suffix, symbol* type) {
    filekind* kind = find_or_make(name);
    auto* added = (pair*)sysmem_newptr(sizeof(pair));
    if (!kind || !added) {
        sysmem_freeptr(added);
        return KERR_NONE;
    }
    // The first kind to claim a pair keeps it for lookups by file. A later one still gets the pair
    // in its own list, so filekind_getfiletypes reports the type for both.
    s_maps->pairs.try_emplace(pair_key(suffix, type), kind);
    *added = {suffix, type};
    linklist_append(kind->pairs, added);
    return KERR_NONE;
}

void* filekind_define(void*, symbol*, long argc, atom* argv) {
    symbol* name = argc > 0 ? atom_getsym(argv) : gensym("");
    if (!*name->name)
        return nullptr;
    _dictionary* settings = dictionary_new();
    filekind* kind = find_or_make(name);
    if (settings && kind) {
        // The name is the first argument; the attributes start after it.
        attr_args_dictionary(settings, (short)(argc - 1), argv + 1);
        symbol* text = nullptr;
        long shown = 0;
        // A parent must have been defined earlier, as an unknown name creates nothing here.
        // Settings that aren't given leave the kind as it was, so it can be defined again to
        // change just one.
        filekind* parent =
            dictionary_getsym(settings, gensym("parent"), &text) ? nullptr : find_kind(text);
        if (parent && parent != kind->parent && parent != kind) {
            // Leaves the old parent first, so that a kind is in the list of one parent at a time.
            if (kind->parent)
                linklist_chuckobject(kind->parent->children, kind);
            kind->parent = parent;
            linklist_append(parent->children, kind);
        }
        if (!dictionary_getlong(settings, gensym("showextension"), &shown))
            kind->showextension = shown != 0;
        if (!dictionary_getsym(settings, gensym("folder"), &text))
            kind->definedfoldername = text;
    }
    object_free(settings);
    return nullptr;
}

void filekind_dump() {
    filekind_initclass();
    post("current kind mappings:");
    for (const auto& [key, kind] : s_maps->pairs)
        post(" %s -> %s", key.c_str(), kind->name->name);
}

// ---- The kind of a file

static filekind* kind_of_pair(symbol* suffix, symbol* type) {
    filekind_initclass();
    const auto found = s_maps->pairs.find(pair_key(suffix, type));
    return found == s_maps->pairs.end() ? nullptr : found->second;
}

void filekind_gettypeandsuffix(const char* name, short path, symbol** type, symbol** suffix) {
    uint32_t code = 0;
    *type = gensym("");
    char text[64] = "";
    if (fileformat_filetype(name, path, &code, nullptr, 0, 1)) {
        char four[5];
        fileformat_typetostring(code, four);
        *type = gensym(four);
        fileformat_typesuffix(name, text, &code, 1);
    }
    // The text is empty if the suffix doesn't belong to the type, as can happen when the type was
    // found by sniffing. The suffix as written in the name is taken then.
    if (!*text)
        fileformat_suffix(name, text);
    lower_string(text);
    *suffix = gensym(text);
}

// The child that holds for files in a folder: it or one of the three above it has the child's name.
static filekind* child_for_folder(filekind* kind, t_pathid folder) {
    char pathname[PATH_NAME_SIZE];
    // Without children there is nothing to choose, and without a usable path name nothing to
    // choose by: the kind itself holds.
    if (!linklist_getsize(kind->children) || folder == -1 ||
        path_topathname(folder, nullptr, pathname))
        return kind;
    std::string rest = pathname;
    while (!rest.empty() && rest.back() == '/')
        rest.pop_back();
    // Goes from the innermost folder outwards, so the nearest match wins. For "/a/b/c/d/e/" it
    // compares "e", "d", "c" and "b", but not "a". Case counts.
    for (int level = 0; level < 4; ++level) {
        const size_t slash = rest.rfind('/');
        if (slash == std::string::npos)
            break;
        const std::string name = rest.substr(slash + 1);
        for (long i = 0; i < linklist_getsize(kind->children); ++i) {
            auto* child = (filekind*)linklist_getindex(kind->children, i);
            if (name == child->definedfoldername->name)
                return child;
        }
        rest.resize(slash);
    }
    return kind;
}

long filekind_getobj(const char* name, short path, filekind** kind) {
    symbol *type, *suffix;
    filekind_gettypeandsuffix(name, path, &type, &suffix);
    filekind* found = kind_of_pair(suffix, type);
    if (!found)
        return KERR_GENERIC;
    *kind = child_for_folder(found, path);
    return KERR_NONE;
}

long filekind_getname(const char* name, short path, symbol** kindname) {
    filekind* kind;
    if (!filekind_getobj(name, path, &kind)) {
        *kindname = kind->name;
        return KERR_NONE;
    }
    *kindname = gensym(path <= 0 && path_namesfolder(path, name, 1) ? "folder" : "file");
    return KERR_GENERIC;
}

long filekind_getname_fromfilename(const char* name, uint32_t type, symbol** kindname) {
    *kindname = gensym("file");
    char text[64];
    strncpy_zero(text, name + suffix_start(name), sizeof text);
    if (!fileformat_suffixtotype(text)) // of "a.b.xml" only ".xml" may be known
        fileformat_suffix(name, text);
    symbol* suffix = gensym(text);
    // A registered suffix overrules the type that was passed. Otherwise the type supplies the
    // suffix: "take.foo" with "TEXT" is looked up as ".txt" and gives "textfile".
    if (const uint32_t registered = fileformat_suffixtotype(text))
        type = registered;
    else if (type)
        fileformat_typetofirstsuffix(type, &suffix);
    if (!type || !*suffix->name)
        return KERR_GENERIC;
    char four[5];
    fileformat_typetostring(type, four);
    // On failure the name tells two cases apart: it is empty if type and suffix are known but no
    // kind has the pair, and "file" if one of them is missing.
    const filekind* kind = kind_of_pair(suffix, gensym(four));
    *kindname = kind ? kind->name : gensym("");
    return kind ? KERR_NONE : KERR_GENERIC;
}

long filekind_getfiletypes(symbol* name, long* count, uint32_t** types, char* hassuffixes) {
    *count = 0;
    *types = nullptr;
    *hassuffixes = 0;
    const filekind* kind = find_kind(name);
    if (!kind)
        return KERR_GENERIC;
    // Room for at least one type is requested, so that null means lack of memory and not a kind
    // without pairs. The array is left to the caller.
    const long size = linklist_getsize(kind->pairs);
    *types = (uint32_t*)sysmem_newptrclear((size ? size : 1) * sizeof(uint32_t));
    if (!*types)
        return KERR_OUT_OF_MEMORY;
    for (long i = 0; i < size; ++i)
        fileformat_symtofiletype(((pair*)linklist_getindex(kind->pairs, i))->type, *types + i);
    *count = size;
    *hassuffixes = size > 0;
    return KERR_NONE;
}

void filekind_getnames(long* count, symbol*** names) {
    filekind_initclass();
    std::vector<symbol*> sorted;
    for (const auto& [name, kind] : s_maps->kinds)
        sorted.push_back(name);
    // The map gives the names in no useful order, so they are sorted by their text and not by the
    // address of the symbol.
    std::sort(sorted.begin(), sorted.end(),
              [](symbol* a, symbol* b) { return std::string_view(a->name) < b->name; });
    *count = 0;
    *names = (symbol**)sysmem_newptr((sorted.size() + 1) * sizeof(symbol*));
    if (*names) {
        std::copy(sorted.begin(), sorted.end(), *names);
        *count = (long)sorted.size();
    }
}

void filekind_seticonfileforname(symbol* name, symbol* iconfile) {
    // Sets the icon of an existing kind only. It replaces the default made from the name, such as
    // "patcher_icon.png" for "patcher".
    if (filekind* kind = find_kind(name))
        kind->iconfile = iconfile;
}

symbol* filekind_geticonfileforname(symbol* name) {
    const filekind* kind = find_kind(name);
    return kind ? kind->iconfile : nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
