/*
 * Writes down as text what the registered classes understand, so that two such texts can be
 * compared. all_classes loads the plug-ins first, then goes through the "box" and "nobox"
 * namespaces and has each loaded class described as a sorted set of lines: flags, constructor,
 * messages and attributes with their values. Classes of the user interface are given by how they
 * differ from panel, which keeps their lists short. Those with the same text share one entry.
 */
#include "tests/painted/classes.h"

#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/hashtab.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <map>
#include <set>
#include <vector>

using Lines = std::set<std::string>;

// The codes are places in this list, so its order matters, and a 0 ends them: 1, 3, 0 gives " long
// symbol". A code past the list, such as 15, is written as its number. Each word brings its own
// blank in front, so callers just append the result.
static std::string types_of(const messlist& m) {
    static const char* const names[] = {"nothing", "long",     "float",  "symbol", "object",
                                        "deflong", "deffloat", "defsym", "gimme",  "cant",
                                        "semi",    "comma",    "dollar", "other",  "gimmeback"};
    std::string all;
    for (const int8_t* type = m.types; *type && type < std::end(m.types); ++type)
        all += " " + (*type < (int)std::size(names) ? names[*type] : std::to_string(*type));
    return all;
}

// Sorted, as the order in a hash table says nothing and could change the text. No table gives no
// names.
static std::vector<std::string> names_in(_hashtab* table) {
    std::vector<std::string> names;
    long count = 0;
    symbol** keys = nullptr;
    if (table)
        hashtab_getkeys(table, &count, &keys);
    for (long i = 0; i < count; ++i)
        names.emplace_back(keys[i]->name);
    sysmem_freeptr(keys);
    std::sort(names.begin(), names.end());
    return names;
}

static std::string value_of(void* x, const std::string& name) {
    long count = 0, size = 0;
    atom* atoms = nullptr;
    char* text = nullptr;
    object_attr_getvalueof(x, gensym(name.c_str()), &count, &atoms);
    // An object would be written as something that changes with each run, so one among the atoms
    // makes the whole value "(object)". No atoms at all count as plain and give "".
    const bool plain =
        std::none_of(atoms, atoms + count, [](const atom& each) { return each.type == ATYPE_OBJ; });
    if (plain && count > 0)
        atom_gettext(count, atoms, &size, &text, 0);
    const std::string all = text ? text : plain ? "" : "(object)";
    sysmem_freeptr(text);
    sysmem_freeptr(atoms);
    return all;
}

static std::string describe(_attr* attribute) {
    // The touched flag is masked out, so attributes that differ only in it read the same.
    std::string all = "@" + std::string(attribute->name->name) + " " + attribute->type->name + " " +
                      std::to_string(attribute->flags & ~ATTR_FLAG_TOUCHED);
    long count = 0;
    symbol** names = nullptr;
    // An attribute has attributes of its own; they go through the set to come out in a fixed
    // order.
    object_attr_getnames(attribute, &count, &names);
    Lines values;
    for (long i = 0; i < count; ++i)
        if (attribute->name != gensym("audiooutput") || names[i] != gensym("enumvals")) // machine's
            values.insert(std::string(names[i]->name) + "=" + value_of(attribute, names[i]->name));
    sysmem_freeptr(names);
    for (const std::string& each : values)
        all += " " + each;
    return all;
}

static Lines describe(zubclass* c) {
    Lines all{"is " + std::to_string(c->flags) + (c->noinlet ? " without inlet" : "")};
    if (c->constructor)
        all.insert("made from" + types_of(*c->constructor));
    // Entry 0 is passed over, and so are entries without a selector.
    for (long i = 1; i < c->entry_count; ++i)
        if (const messlist& m = c->messages[i]; m.selector)
            all.insert(m.selector->name + types_of(m));
    for (const std::string& each : names_in(c->attributes))
        all.insert(describe((_attr*)class_attr_get(c, gensym(each.c_str()))));
    return all;
}

// Those that ship as plug-ins come only when somebody wants them.
static void load_plugins() {
    namespace fs = std::filesystem;
    // Found from the running program, three folders up from its own, so it doesn't depend on the
    // working directory.
    const fs::path folder = fs::read_symlink("/proc/self/exe").parent_path() / "../../../externals";
    for (const auto& each : fs::directory_iterator(folder))
        class_findbyname(gensym("box"), gensym(each.path().stem().c_str()));
}

// std::set_difference needs both sides sorted in the same way, which Lines sees to.
static Lines without(const Lines& all, const Lines& others) {
    Lines rest;
    std::set_difference(all.begin(), all.end(), others.begin(), others.end(),
                        std::inserter(rest, rest.end()));
    return rest;
}

std::string all_classes() {
    // Has to come before the namespaces are read, or the plug-ins would be left out.
    load_plugins();
    const Lines panel = describe(class_findbyname(gensym("box"), gensym("panel")));
    std::map<std::string, std::string> names; // of those that understand the same
    std::vector<std::string> order;
    for (const char* const space : {"box", "nobox"})
        for (const std::string& name : names_in(class_namespace_fromsym(gensym(space)))) {
            zubclass* const c = class_getifloaded(gensym(space), gensym(name.c_str()));
            // A name may be known while its class isn't loaded.
            if (!c)
                continue;
            const Lines lines = describe(c);
            std::string text;
            // Compared with itself panel would come out empty, so it is written in full, like
            // classes without a user interface.
            if (!class_is_ui(c) || name == "panel") {
                for (const std::string& each : lines)
                    text += "  " + each + "\n";
            } else {
                // "-" is what panel has and this class lacks, "+" what it has beyond panel. A
                // changed attribute shows up as both.
                for (const std::string& each : without(panel, lines))
                    text += "  - " + each + "\n";
                for (const std::string& each : without(lines, panel))
                    text += "  + " + each + "\n";
            }
            // The text itself is the key. The first class that has it fixes its place in the
            // order; later ones only add their name, as in "box a, box b".
            std::string& all = names[text];
            if (all.empty())
                order.push_back(text);
            all += (all.empty() ? "" : ", ") + std::string(space) + " " + name;
        }
    std::string result;
    for (const std::string& each : order)
        result += names[each] + "\n" + each;
    return result;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
