// What the patchers of a project need. Their files are read for it, a few at a time: they list what
// they found when they were saved, and their boxes name files.
#include "kernel/object/symbol_literal.h"
#include "packages/projects/records.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/stringutil.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <set>
#include <string>

namespace {

class Needs {
public:
    explicit Needs(_project* x) : x(x) {}

    void read(_dictionary* d) {
        for (symbol* key : keys_of(d)) {
            long count = 0;
            atom* atoms = nullptr;
            if (dictionary_getatoms(d, key, &count, &atoms))
                continue;
            const bool listed = key == "dependency_cache"_sym;
            for (long i = 0; i < count; ++i)
                if (auto* const inner = (_dictionary*)atom_getobjclass(atoms + i, "dictionary"_sym))
                    listed ? take_listed(inner) : read(inner);
                else if (atoms[i].type == ATYPE_SYM)
                    take_text(atom_getsym(atoms + i)->name, key == "text"_sym);
        }
    }

    std::set<std::string> names;

private:
    void take_listed(_dictionary* entry) {
        symbol* name = ps_;
        if (!dictionary_getsym(entry, "name"_sym, &name) && name != ps_)
            names.insert(name->name);
    }

    // Words of box texts, also in quotes.
    void take_text(const char* text, bool ofbox) {
        bool first = ofbox;
        while (*text) {
            text += strspn(text, " \t\r\n,;");
            const char end = *text == '"' ? *text++ : (char)0;
            const size_t length = end ? strcspn(text, "\"") : strcspn(text, " \t\r\n,;");
            if (length && length < 256)
                take_word(std::string(text, length), std::exchange(first, false));
            text += length + (end && text[length]);
        }
    }

    void take_word(const std::string& word, bool classname) {
        t_pathid folder = 0;
        const size_t slash = word.find_last_of('/');
        const std::string name = slash == std::string::npos ? word : word.substr(slash + 1);
        if (const size_t dot = name.rfind('.'); dot != std::string::npos && dot + 1 < name.size()) {
            if (!isdigit((unsigned char)name.back()) || isalpha((unsigned char)name[dot + 1]))
                if (!project_doresolvefile(x, name.c_str(), &folder, 0))
                    names.insert(name);
        } else if (classname && !name.empty()) {
            const std::string file = name + ".zubpat";
            if (!project_doresolvefile(x, file.c_str(), &folder, 0))
                names.insert(file);
        }
    }

    _project* const x;
};

} // namespace

static void add_dependent(dataspec* item, symbol* name) {
    if (!item->dependents && (item->dependents = hashtab_new(7)))
        hashtab_flags(item->dependents, KFLAG_DATA);
    if (item->dependents)
        hashtab_storelong(item->dependents, name, 0);
}

static void read_needs(_project* x, symbol* name) {
    dataspec* item = nullptr;
    char file[PATH_NAME_SIZE];
    t_pathid folder = 0;
    if (project_itemname_is_unique(x, name->name, &item) || item->missing ||
        item->path == PROJECT_INPATCHER)
        return;
    long local = item->local;
    _dictionary* d = nullptr;
    if (project_locate_dataspec(x, item, file, &folder, &local) || folder >= 0 ||
        dictionary_read(file, folder, &d) || !d)
        return;
    Needs needs(x);
    needs.read(d);
    object_free(d);
    for (const std::string& each : needs.names) {
        dataspec* needed = nullptr;
        if (each == name->name)
            continue;
        if (project_itemname_is_unique(x, each.c_str(), &needed)) {
            needed = project_create_dataspec(x, each.c_str(), nullptr, 0, 1, 0, 0);
            if (needed && project_add_dataspec(x, needed)) {
                project_free_dataspec(x, needed);
                needed = nullptr;
            }
        }
        if (needed)
            add_dependent(needed, name);
    }
}

// Until the time is up; 0: all.
void project_read_needs(_project* x, long milliseconds) {
    using clock = std::chrono::steady_clock;
    const auto end = clock::now() + std::chrono::milliseconds(milliseconds);
    auto& unread = x->parts->unread;
    bool any = false;
    while (!unread.empty() && (!milliseconds || clock::now() < end)) {
        symbol* const name = unread.back();
        unread.pop_back();
        read_needs(x, name);
        any = true;
    }
    if (any)
        project_view_update(x);
    if (!unread.empty())
        qelem_set(x->needsqelem);
}

void project_find_dependencies(_project* x, symbol* name) {
    if (!x->showdependencies && name)
        return;
    auto& unread = x->parts->unread;
    const auto add = [&](symbol* each) {
        if (std::find(unread.begin(), unread.end(), each) == unread.end())
            unread.push_back(each);
    };
    if (name) {
        add(name);
    } else {
        unread.clear();
        for (const auto& [lower, item] : x->parts->byname)
            if (project_spec_ispatcher(item))
                unread.push_back(item->name);
    }
    if (!unread.empty())
        qelem_set(x->needsqelem);
}

static long project_itfn_update_deps1(_project*, dataspec* item, catref*, void* name) {
    if (!item->dependents)
        return 0;
    if (name)
        hashtab_chuckkey(item->dependents, (symbol*)name);
    if (!name || !hashtab_getsize(item->dependents)) {
        object_free(item->dependents);
        item->dependents = nullptr;
    }
    return 0;
}

static long project_itfn_update_deps2(_project*, dataspec* item, catref*, void* orphans) {
    if (!item->isexplicit && !item->dependents && !item->document) // else when that closes
        ((std::vector<symbol*>*)orphans)->push_back(item->name);
    return 0;
}

void project_forget_dependent(_project* x, symbol* name) {
    std::vector<symbol*> orphans;
    project_iterate_specs(x, project_itfn_update_deps1, name);
    project_iterate_specs(x, project_itfn_update_deps2, &orphans);
    for (symbol* each : orphans) {
        dataspec* item = nullptr;
        if (!project_itemname_is_unique(x, each->name, &item) && !item->isexplicit &&
            !item->dependents && !item->document)
            project_delete_dataspec(x, item, 1); // what only this one needed goes with it
    }
}

void project_set_showdependencies(_project* x, long on) {
    if (x->showdependencies == (on != 0))
        return;
    x->showdependencies = on != 0;
    project_forget_dependent(x, nullptr);
    if (on)
        project_find_dependencies(x, nullptr);
    project_changed(x);
    project_view_update(x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
