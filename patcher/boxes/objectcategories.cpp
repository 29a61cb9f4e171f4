/*
 * Reads a JSON table of objects, joins the tables of packages to it, and answers what it says
 * about a name: digest, picture, categories, whether it is listed. Loading writes the name, flags
 * and palette fields into each entry and files it under sorted categories, which only borrow
 * entries from the table. Filters work on a second, flat list, made by the first filter after a
 * change, so that code which alters entries or their categories has to empty it. Badges lie apart
 * and outlast a reload.
 */
#include "patcher/boxes/objectcategories.h"

#include "app/settings/translation.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/defaults/folders.h"
#include "patcher/startupclasses.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <unordered_map>

static constexpr char file_name[] = "obj-qlookup.json";

namespace {
// Bits of an entry's "flags". The bit 2 isn't here: add_offers() sets it on entries that don't
// come from the table.
enum { LISTS_PALETTE = 1, LISTS_AUDIO = 8, LISTS_VIDEO = 16 };

// As filters want them.
struct listedobject {
    symbol* name;
    const char* digest; // or null
    long flags;
    std::shared_ptr<_dictionary> entry;
    // Indices into listedcategories, so the two are only valid together: with "Basic", "Audio" and
    // "Kwt" listed, an object in the first and last has 0 and 2.
    std::vector<size_t> places; // of its categories among those that are listed
};

struct objecttable {
    _dictionary* entries = nullptr; // null: there is no table
    objcategories categories;
    std::vector<listedobject> listed; // by name. Empty after a change
    std::vector<symbol*> listedcategories;
    std::unordered_map<symbol*, symbol*> badges;
};
} // namespace

static objecttable& table() {
    static auto& only = *new objecttable; // as long as the program
    return only;
}

// --- Categories

bool objdata_categoryname_sort(const symbol* a, const symbol* b) {
    const auto basic = [](const symbol* name) { return !strcmp(name->name, "Basic"); };
    // Where just one of them is "Basic", that one comes first: "Basic" against "Audio" gives true,
    // the other way round false. Equal names give false, as std::sort needs.
    return basic(a) != basic(b) ? basic(a) : strcmp(a->name, b->name) < 0;
}

static symbol* name_of(const _dictionary* entry) {
    symbol* name = nullptr;
    dictionary_getsym((_dictionary*)entry, "name"_sym, &name);
    return name ? name : ""_sym;
}

// Compares symbols by address, as equal texts share one symbol. The result points into the vector,
// so an insertion there may leave it dangling.
static objcategory* find(objcategories& all, const symbol* name) {
    const auto found =
        std::find_if(all.begin(), all.end(), [=](const auto& each) { return each.name == name; });
    return found == all.end() ? nullptr : &*found;
}

static void insert(objcategory& category, const std::shared_ptr<_dictionary>& entry) {
    const char* const name = name_of(entry.get())->name;
    // Before the first name that is greater, whatever its case: "Button" goes between "adder" and
    // "comment". Equal names keep the order in which they came.
    const auto place =
        std::find_if(category.entries.begin(), category.entries.end(), [=](const auto& each) {
            return strcasecmp(name_of(each.get())->name, name) > 0;
        });
    category.entries.insert(place, entry);
}

static void file_under(objcategories& all, symbol* name,
                       const std::shared_ptr<_dictionary>& entry) {
    objcategory* category = find(all, name);
    if (!category) {
        const auto place = std::find_if(all.begin(), all.end(), [=](const auto& each) {
            return objdata_categoryname_sort(name, each.name);
        });
        // Inserting may move the categories in memory, so the pointer is taken from what insert()
        // returns.
        category = &*all.insert(place, {name, {}});
    }
    insert(*category, entry);
}

// The table owns its entries, and stays.
static std::shared_ptr<_dictionary> borrowed(_dictionary* entry) {
    // Results of filters hold such pointers too, so they mustn't be kept beyond the next
    // objdata_load(), which frees the entries.
    return {entry, [](_dictionary*) {}};
}

static _dictionary* palette_of(_dictionary* entry) {
    return dictionary_in(entry, "palette"_sym);
}

// Those of its palette, if it has one. The names may be empty, or no names at all.
static std::vector<symbol*> categories_of(_dictionary* entry) {
    // A palette replaces the entry as the source altogether: if it has no "category", the entry's
    // own isn't looked at.
    _dictionary* const palette = palette_of(entry);
    long count = 0;
    atom* atoms = nullptr;
    std::vector<symbol*> names;
    if (!dictionary_getatoms(palette ? palette : entry, "category"_sym, &count, &atoms))
        for (long i = 0; i < count; ++i)
            names.push_back(atoms[i].type == ATYPE_SYM ? atoms[i].value.as_sym : ""_sym);
    return names;
}

static bool says(const symbol* name, const char* part) {
    return strstr(name->name, part) != nullptr;
}

// --- Loading

static void complete(_dictionary* entry, symbol* name) {
    dictionary_appendsym(entry, "name"_sym, name);
    long flags = 0;
    if (_dictionary* const palette = palette_of(entry)) {
        flags = LISTS_PALETTE;
        symbol *action = nullptr, *caption = name, *picture = nullptr;
        if (!dictionary_getsym(palette, "action"_sym, &action))
            dictionary_appendsym(entry, "palette_action"_sym, action);
        dictionary_getsym(palette, "caption"_sym, &caption);
        dictionary_appendsym(entry, "palette_caption"_sym, caption);
        if (!dictionary_getsym(palette, "pic"_sym, &picture))
            dictionary_appendsym(entry, "pic"_sym, picture);
    }
    for (symbol* const category : categories_of(entry)) {
        if (!*category->name) {
            cpost("%s has an empty category\n", name->name);
            continue;
        }
        if (says(category, "Kwt") || says(category, "Audio"))
            flags |= LISTS_AUDIO;
        if (says(category, "Vurble"))
            flags |= LISTS_VIDEO;
        // Ends the whole loop: with "Basic", "Unlisted", "Audio" the entry is filed under "Basic"
        // alone, and the later name adds no sound flag.
        if (says(category, "Unlisted"))
            break;
        file_under(table().categories, category, borrowed(entry));
    }
    // Written last, as the categories add to it: a palette and the category "Audio" give 1 + 8 =
    // 9.
    dictionary_appendlong(entry, "flags"_sym, flags);
}

template <class Visit> static void each_object(_dictionary* entries, Visit visit) {
    for (symbol* const name : keys_of(entries))
        if (_dictionary* const entry = dictionary_in(entries, name))
            visit(name, entry);
}

// What is known stays. Answers what is new.
static std::vector<symbol*> add_of_packages(_dictionary* all) {
    std::vector<symbol*> added;
    for (const t_pathid folder : package_folders("interfaces", 0))
        each_entry(folder, [&](const char* name, uint32_t, t_pathid) {
            if (!strstr(name, file_name))
                return;
            _dictionary* more = nullptr;
            if (dictionary_read(name, folder, &more) || !more) {
                error("objdata_init: error reading dictionary %s", name);
                return;
            }
            each_object(more, [&](symbol* object, _dictionary* entry) {
                // What came first wins: the interface's own table before packages, and an earlier
                // package before a later one.
                if (dictionary_hasentry(all, object))
                    return;
                // A copy, as the package's dictionary is freed as soon as its objects have been
                // gone through.
                dictionary_appenddictionary(all, object, dictionary_clone(entry));
                added.push_back(object);
            });
            object_free(more);
        });
    return added;
}

long objdata_load() {
    t_pathid folder = 0;
    if (translation_getinterfacepath(file_name, &folder))
        return KERR_GENERIC;
    _dictionary* read = nullptr;
    dictionary_read(file_name, folder, &read);
    if (!read) {
        cpost("no obj-qlookup.json in your interfaces folder\n");
        return KERR_GENERIC;
    }
    add_of_packages(read);
    // Both hold bare pointers to entries of the former table, so they have to be emptied before it
    // is freed.
    table().categories.clear();
    table().listed.clear();
    if (_dictionary* const before = std::exchange(table().entries, read))
        object_free(before);
    each_object(read, [](symbol* name, _dictionary* entry) { complete(entry, name); });
    return KERR_NONE;
}

void objdata_addpackages() {
    _dictionary* const all = table().entries;
    if (!all)
        return;
    // Just the new ones: complete() would file an entry that is already known under its categories
    // a second time.
    for (symbol* const name : add_of_packages(all))
        complete(dictionary_in(all, name), name);
    table().listed.clear();
}

void objdata_init() {
    "objdata_ismemberofcategory"_sym->thing = (void*)objdata_ismemberofcategory;
    "objdata_getcategorybadge"_sym->thing = (void*)objdata_getcategorybadge;
    objdata_load();
}

// --- Questions

static _dictionary* entry_of(symbol* name) {
    return dictionary_in(table().entries, name);
}

const char* objdata_getdigest(symbol* name) {
    symbol* digest = nullptr;
    _dictionary* const entry = entry_of(name);
    return entry && !dictionary_getsym(entry, "digest"_sym, &digest) && digest ? digest->name
                                                                               : nullptr;
}

symbol* objdata_getpicture(symbol* name) {
    symbol* picture = nullptr;
    _dictionary* const entry = entry_of(name);
    return entry && !dictionary_getsym(entry, "pic"_sym, &picture) ? picture : nullptr;
}

long objdata_islisted(symbol* name) {
    _dictionary* const entry = entry_of(name);
    // Without a table each name counts as listed, while a table that lacks the name gives -1.
    if (!entry)
        return table().entries ? -1 : 1;
    const std::vector<symbol*> names = categories_of(entry);
    // An entry without categories counts as listed, since none_of() is true for an empty list.
    return std::none_of(names.begin(), names.end(),
                        [](const symbol* each) { return says(each, "Unlisted"); });
}

long objdata_ismemberofcategory(symbol* name, symbol* category) {
    const objcategory* const found = find(table().categories, category);
    return found && std::any_of(found->entries.begin(), found->entries.end(),
                                [=](const auto& entry) { return name_of(entry.get()) == name; });
}

symbol* objdata_getcategorybadge(symbol* category) {
    const auto found = table().badges.find(category);
    return found == table().badges.end() ? nullptr : found->second;
}

void objdata_setcategorybadge(symbol* category, symbol* badge) {
    table().badges[category] = badge;
}

void objdata_addobjecttocategory(symbol* name, symbol* category) {
    _dictionary* const entry = entry_of(name);
    objcategory* const wanted = find(table().categories, category);
    // The last test keeps an entry from standing in a category twice, as insert() doesn't look for
    // it.
    if (!entry || !wanted || objdata_ismemberofcategory(name, category))
        return;
    insert(*wanted, borrowed(entry));
    table().listed.clear();
    _dictionary* const palette = palette_of(entry);
    long count = 0;
    atom* atoms = nullptr;
    if (!palette || dictionary_getatoms(palette, "category"_sym, &count, &atoms))
        return;
    // Copied, since storing under the same key replaces the atoms that were just read.
    // list_objects() takes categories from here, so that filters find the new one: "Basic" becomes
    // "Basic", "Kwt".
    std::vector<atom> names(atoms, atoms + count);
    atom_setsym(&names.emplace_back(), category);
    dictionary_appendatoms(palette, "category"_sym, (long)names.size(), names.data());
}

// What other objects offer, such as searches: under their own label.
static void add_offers(objcategories& found, const objecttest& passes, void* offering) {
    long count = 0;
    symbol **names = nullptr, **roles = nullptr, *label = nullptr;
    // The arrays become ours, hence the frees at the end, which also run when there is no label
    // and nothing was added.
    object_method(offering, "execute"_sym, &count, &names, &roles);
    object_method(offering, "getlabel"_sym, &label);
    const bool hasroles = object_classname(offering) != "querykind"_sym; // else descriptions
    for (long i = 0; i < count && names && label; ++i) {
        symbol* const role = hasroles && roles && roles[i] ? roles[i] : "object"_sym;
        if (!passes(names[i], nullptr, 2, role))
            continue;
        _dictionary* const entry = dictionary_new();
        dictionary_appendsym(entry, "name"_sym, names[i]);
        dictionary_appendlong(entry, "flags"_sym, 2);
        dictionary_appendsym(entry, "rolename"_sym, role);
        // Unlike entries of the table these belong to the result, and go with the last pointer to
        // them.
        file_under(found, label, {entry, [](_dictionary* d) { object_free(d); }});
    }
    sysmem_freeptr(names);
    sysmem_freeptr(roles);
}

static void list_objects(objecttable& t) {
    const auto is_listed = [](const symbol* category) {
        return *category->name && strcmp(category->name, "Unlisted") != 0;
    };
    t.listedcategories.clear();
    each_object(t.entries, [&](symbol* name, _dictionary* entry) {
        long flags = 0;
        dictionary_getlong(entry, "flags"_sym, &flags);
        t.listed.push_back({name, objdata_getdigest(name), flags, borrowed(entry), {}});
        for (symbol* const each : categories_of(entry))
            if (is_listed(each))
                t.listedcategories.push_back(each);
    });
    auto& all = t.listedcategories;
    std::sort(all.begin(), all.end(), objdata_categoryname_sort);
    all.erase(std::unique(all.begin(), all.end()), all.end());
    // The same test as above picked the names, so that find() always has a hit and each place is a
    // valid index.
    for (listedobject& object : t.listed)
        for (symbol* const each : categories_of(object.entry.get()))
            if (is_listed(each))
                object.places.push_back(std::find(all.begin(), all.end(), each) - all.begin());
    // Filters append in this order, which is why their categories come out sorted by name without
    // more work.
    std::stable_sort(t.listed.begin(), t.listed.end(), [](const auto& a, const auto& b) {
        return strcasecmp(a.name->name, b.name->name) < 0;
    });
}

objcategories objdata_performfilter(const objecttest& passes, long flags, long count,
                                    void** offering) {
    objecttable& t = table();
    if (!t.entries)
        return {};
    if (t.listed.empty())
        list_objects(t);
    objcategories found;
    // One for each listed category and in the same order, empty ones included, so that places fit
    // as indices.
    for (symbol* const each : t.listedcategories)
        found.push_back({each, {}});
    for (const listedobject& each : t.listed)
        if (passes(each.name, each.digest, each.flags, "object"_sym))
            for (const size_t place : each.places)
                found[place].entries.push_back(each.entry);
    // Not before all places were used, as erasing shifts the indices. Offers come after that,
    // since file_under() finds its category by name and may insert new ones.
    std::erase_if(found, [](const objcategory& each) { return each.entries.empty(); });
    for (long i = 0; flags & 2 && i < count; ++i)
        add_offers(found, passes, offering[i]);
    return found;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
