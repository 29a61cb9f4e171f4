// Names of objects, and the files that define, explain or replace them.
#include "files/paths/diskname.h"
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/classic.h"
#include "zub/fileformat.h"
#include "zub/legacy.h"
#include "zub/linklist.h"
#include "zub/nametab.h"
#include "zub/path.h"
#include "zub/stringutil.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cstring>
#include <string>
#include <unordered_map>
#include <vector>

using symbols = std::vector<symbol*>;

// Entries live as long as the program, and so do the tables: others may ask until the very end.
static auto& s_objects = *new std::unordered_map<symbol*, nametab_entry*>;
// A name enters once, when nametab_add first meets it, so matches come out in order of first
// definition.
static auto& s_names = *new std::vector<symbol*>; // of the objects, in order
// Keyed by file name without suffix, as nametab_oblist looks it up. The order of a list matters:
// nametab_objectname answers with its first entry.
static auto& s_files = *new std::unordered_map<symbol*, _linklist*>;
static auto& s_helpnames = *new std::unordered_map<symbol*, symbol*>; // to the names of files

// A missing key gives a value-initialised result: null for pointers, an empty vector or helpitems
// for the others. Unlike operator[] this adds nothing to the table. The result is a copy.
template <class Table> static auto find(const Table& table, symbol* key) {
    const auto found = table.find(key);
    return found == table.end() ? typename Table::mapped_type{} : found->second;
}

void nametab_init() {
}

// One entry serves two tables: the list of its file and the index by object name. Defining an
// object again redirects the index to the new entry, while the earlier one stays in the list of
// its file.
void nametab_add(symbol* objectname, symbol* filename, symbol* helpname, symbol* helptab) {
    auto* entry = (nametab_entry*)sysmem_newptr(sizeof(nametab_entry));
    // A reference to the slot in the table, so the new list is stored by the assignment below. If
    // linklist_new fails, the slot stays null, which reads like an unknown file.
    _linklist*& defined = s_files[filename];
    if (!defined && (defined = linklist_new()))
        linklist_flags(defined, KFLAG_MEMORY);
    if (!entry || !defined) {
        sysmem_freeptr(entry);
        return;
    }
    // Without a help name of its own an object is explained under its file name, so
    // nametab_helpname needs no case for that.
    const bool help = helpname && *helpname->name;
    *entry = {objectname, filename, help ? helpname : filename, helptab};
    linklist_append(defined, entry);
    // Names that merely fell back to the file name stay out of this table;
    // nametab_filename_for_helpname answers null for them.
    if (help)
        s_helpnames[helpname] = filename;
    // A null slot means that the name is new. This must be asked before the slot is filled, or
    // s_names would miss the name.
    nametab_entry*& known = s_objects[objectname];
    if (!known)
        s_names.push_back(objectname);
    known = entry;
}

// An object that isn't registered is taken to live in a file of its own name: the name is copied
// and the result is 0.
long nametab_filename(char* filename, symbol* objectname) {
    if (!filename || !objectname)
        return 0;
    const nametab_entry* entry = find(s_objects, objectname);
    copy_filename(filename, (entry ? entry->filename : objectname)->name);
    return entry != nullptr;
}

// The buffer must have 256 bytes. An unknown object leaves an empty string in it and gives 0.
long nametab_helpname(char* helpname, symbol* objectname) {
    const nametab_entry* entry = find(s_objects, objectname);
    strncpy_zero(helpname, entry ? entry->helpname->name : "", 256);
    return entry != nullptr;
}

// Null means either that the object is unknown or that it was registered without a tab.
symbol* nametab_helptab(symbol* objectname) {
    const nametab_entry* entry = find(s_objects, objectname);
    return entry ? entry->helptab : nullptr;
}

symbol* nametab_filename_for_helpname(symbol* helpname) {
    return find(s_helpnames, helpname);
}

// ---- What files define

_linklist* nametab_oblist(const char* filename, symbol** stripped) {
    static constexpr uint32_t types[] = {filetype("\?\?\?\?"), filetype("iLaF"), filetype("zubb"),
                                         filetype("TEXT"),     filetype("iLaX"), filetype("zb64")};
    char name[FILE_NAME_SIZE];
    copy_filename(name, filename);
    fileformat_stripsuffix(name, types, std::size(types));
    *stripped = gensym(name);
    return find(s_files, *stripped);
}

// The result is 0 for a file that defines nothing known, but the name is set even then:
// nametab_oblist has put the stripped file name there. Callers may therefore ignore the result.
long nametab_objectname(const char* filename, symbol** objectname) {
    _linklist* defined = nametab_oblist(filename, objectname);
    if (!defined)
        return 0;
    *objectname = ((nametab_entry*)linklist_getindex(defined, 0))->objectname;
    return 1;
}

// One more than the entries of the file: two entries give 3, and an unknown file gives 1.
long nametab_objectcount(const char* filename) {
    symbol* stripped;
    _linklist* defined = nametab_oblist(filename, &stripped);
    return defined ? linklist_getsize(defined) + 1 : 1;
}

// A class that is loaded already, in whatever case its name is written, needs no alias.
void nametab_makealias(nametab_entry* entry) {
    if (!class_getifloaded_casefree("box"_sym, entry->objectname))
        alias(entry->objectname->name);
}

void nametab_makealiases(symbol* filename) {
    symbol* stripped;
    _linklist* defined = filename ? nametab_oblist(filename->name, &stripped) : nullptr;
    for (long i = 0; defined && i < linklist_getsize(defined); ++i)
        nametab_makealias((nametab_entry*)linklist_getindex(defined, i));
}

// Room for `count` symbols, with null where `names` is shorter. The caller owns the array, which
// is null when memory runs out.
static symbol** new_array(const symbols& names, size_t count) {
    auto** array = (symbol**)sysmem_newptrclear(count * sizeof(symbol*));
    for (size_t i = 0; array && i < count && i < names.size(); ++i)
        array[i] = names[i];
    return array;
}

// With a text under two characters, or no names at all, count and matches are left untouched, so
// the caller must set them beforehand. For "tab", prefixonly finds "table" but not "retable";
// without it both match.
void nametab_getmatches(const char* text, long* count, symbol*** matches, long prefixonly) {
    if (strlen(text) < 2 || s_names.empty())
        return;
    symbols found;
    for (symbol* name : s_names)
        if (prefixonly ? !strncmp(name->name, text, strlen(text)) : strstr(name->name, text) != 0)
            found.push_back(name);
    *matches = found.empty() ? nullptr : new_array(found, found.size());
    *count = *matches ? (long)found.size() : 0;
}

// ---- Help by category

static std::unordered_map<symbol*, symbols> s_classes, s_texts, s_tags, s_general; // to categories
namespace {
// The two run in parallel: the item at an index belongs to the file at the same index.
struct helpitems {
    symbols files, items;
};
} // namespace
static std::unordered_map<symbol*, helpitems> s_categories;

void nametab_defineclassnamehelpcategory(void*, symbol* classname, symbol* category) {
    s_classes[classname].push_back(category);
}

void nametab_definetexthelpcategory(void*, symbol* text, symbol* category) {
    s_texts[text].push_back(category);
}

void nametab_definetaghelpcategory(void*, symbol* tag, symbol* category) {
    s_tags[tag].push_back(category);
}

void nametab_definegeneralhelpcategory(void*, symbol* name, symbol* category) {
    s_general[name].push_back(category);
}

void nametab_definehelpnameforcategory(void*, symbol* category, symbol* helpfile,
                                       symbol* helpitem) {
    helpitems& help = s_categories[category];
    help.files.push_back(helpfile);
    help.items.push_back(helpitem);
}

void nametab_entriesforcategory(symbol* category, _linklist* files, _linklist* items) {
    const helpitems help = find(s_categories, category);
    for (symbol* each : help.files)
        linklist_append(files, each);
    for (symbol* each : help.items)
        linklist_append(items, each);
}

// Appends to what is there and keeps duplicates: a category reached through two tables contributes
// its files twice.
static void add_categories(const std::unordered_map<symbol*, symbols>& table, symbol* key,
                           helpitems& all) {
    for (symbol* category : find(table, key)) {
        const helpitems help = find(s_categories, category);
        all.files.insert(all.files.end(), help.files.begin(), help.files.end());
        all.items.insert(all.items.end(), help.items.begin(), help.items.end());
    }
}

// For a box that says "metro 500" this gives "metro". Null when the box has no text field or the
// field has no text.
static symbol* first_word(void* box) {
    void* const field = object_attr_getobj(box, "textfield"_sym);
    const auto* const text = field ? (const char*)object_method(field, "getptr"_sym) : nullptr;
    if (!text)
        return nullptr;
    return gensym(std::string(text, std::min(strcspn(text, " \t\r\n"), (size_t)1023)).c_str());
}

// Collects by class, general name, first word and tags, in that order. The count is always set,
// but the arrays are written only when it isn't 0.
void nametab_generalhelpforbox(void* box, long* count, symbol*** files, symbol*** items) {
    helpitems all;
    void* x = g_upcalls.jbox_get_object(box);
    const bool hasobject = x && x != box;
    // A box without a separate object stands for itself, and isn't asked for a general name.
    if (!x)
        x = box;
    add_categories(s_classes, object_classname(x), all);
    symbol* name = nullptr;
    // The method writes its answer through the pointer; where there is no such method, the name
    // stays null.
    if (hasobject && !s_general.empty())
        if (method generalhelpname = zgetfn(x, "generalhelpname"_sym))
            generalhelpname(x, &name);
    if (name)
        add_categories(s_general, name, all);
    if (symbol* word = !s_texts.empty() && isnewex(box) ? first_word(box) : nullptr)
        add_categories(s_texts, word, all);
    symbol* tags = !s_tags.empty() && ispatcher(x) ? object_attr_getsym(x, "tags"_sym) : nullptr;
    if (tags && *tags->name)
        add_categories(s_tags, tags, all);

    *count = (long)all.files.size();
    if (!*count)
        return;
    if (files)
        *files = new_array(all.files, all.files.size());
    // Sized by the files, so that both arrays have as many elements as the count says.
    if (items)
        *items = new_array(all.items, all.files.size());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
