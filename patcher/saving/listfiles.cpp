// "listfiles": opens a text window with the files that a patcher needs: the plug-ins of its objects
// and the patchers inside it that have files of their own.

#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/legacy.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstdio>
#include <string>
#include <tuple>
#include <vector>

namespace {

// One line of the text. `label` is the kind with the name, `file` serves to measure the column,
// and `place` is the path at the end.
struct Entry {
    bool external;    // patchers come first
    std::string name; // by which it is sorted, and listed once
    std::string label, file, place;
};

using Entries = std::vector<Entry>;

// The first with a name stays: a patcher of the same name from another folder isn't listed. An
// external and a patcher may share a name, as both parts are compared.
void add(Entries& all, Entry entry) {
    const auto same = [&](const Entry& e) {
        return e.external == entry.external && e.name == entry.name;
    };
    if (std::none_of(all.begin(), all.end(), same))
        all.push_back(std::move(entry));
}

// Null and empty names are passed over. The text belongs to its symbol and isn't to be freed.
const char* first_given(std::initializer_list<const symbol*> names) {
    for (const symbol* name : names)
        if (name && *name->name)
            return name->name;
    return "";
}

void add_patcher(Entries& all, _jpatcher* x) {
    const symbol* const path = jpatcher_getfilepath(x);
    // A patcher without a folder or a path of its own is part of another file and gets no line.
    if (!x->path || !path || !*path->name)
        return;
    const std::string name = x->name ? x->name->name : "";
    add(all, {false, name, "Abstraction    " + name,
              first_given({x->filename, x->name, x->displayname}), path->name});
}

long add_object(Entries* all, void* object) {
    if (jpatcher_is_patcher(object)) {
        add_patcher(*all, (_jpatcher*)object);
        return 0;
    }
    zubclass* const c = object_class(object);
    const short folder = c ? class_getpath(c) : 0;
    // An object whose class has no folder gets no line itself, but the patchers inside it are
    // still looked at below.
    if (folder) {
        const std::string name = c->name->name, file = name + ".zbo";
        // "dsp64" is asked for first, so a class with both messages gets the first label.
        const char* const kind = str_tr(class_mess(c, "dsp64"_sym) ? "Kwt64 Object   "
                                        : class_mess(c, "dsp"_sym) ? "Kwt32 Object   "
                                                                   : "Zub Object     ");
        char place[PATH_NAME_SIZE] = "";
        path_topathname(folder, "", place);
        add(*all, {true, name, kind + file, file, place});
    }
    long index = 0;
    while (auto* const inner = (_jpatcher*)object_subpatcher(object, &index, nullptr))
        add_patcher(*all, inner);
    return 0;
}

std::string formatted(const char* format, const char* name) {
    // The first call only measures. "File List (%s)" with "a" gives 13 characters, and the second
    // call's closing zero falls on the string's own. `format` must take exactly one string.
    std::string text(snprintf(nullptr, 0, format, name), 0);
    snprintf(text.data(), text.size() + 1, format, name);
    return text;
}

} // namespace

extern "C" void jpatcher_listfiles(_jpatcher* x) {
    void* const window = object_new("nobox"_sym, "jed"_sym, nullptr, 0L);
    if (!window)
        return;
    const char* const name = x->name ? x->name->name : "";
    object_attr_setsym(window, "title"_sym,
                       gensym(formatted(format_tr("File List (%s)"), name).c_str()));
    Entries all;
    jpatcher_iterate(x, (method)add_object, &all, PI_DEEP, nullptr);
    std::sort(all.begin(), all.end(), [](const Entry& a, const Entry& b) {
        return std::tie(a.external, a.name) < std::tie(b.external, b.name);
    });
    // The kinds are 15 characters long before translation, so 19 leaves four spaces after the
    // longest file: "delay.zbo" has 9, which makes 28 for a label of 24. A longer label isn't cut,
    // as the greater width counts.
    size_t longest = 0;
    for (const Entry& each : all)
        longest = std::max(longest, each.file.size());
    std::string text = formatted(format_tr("Externals and subpatcher files for %s:\n"), name);
    for (const Entry& each : all) {
        std::string label = each.label;
        label.resize(std::max(label.size(), longest + 19), ' ');
        text += label + each.place + "\n";
    }
    object_method(window, "inserttext"_sym, text.c_str(), "utf-8"_sym);
    // Comes after the text, whose insertion may mark the window as changed.
    object_attr_setchar(window, "dirty"_sym, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
