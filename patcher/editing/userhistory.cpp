#include "patcher/editing/userhistory.h"

#include "files/userfolders/preferencefolder.h"
#include "files/userfolders/settingsfile.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <vector>

namespace {
struct userhistory {
    std::vector<historyentry*> entries; // the newest last
    int64_t counter = 0;
};
} // namespace

static const char file_name[] = "userhistory.zubpref";
static zubclass* s_entry_class;
static auto& s_histories = *new std::map<symbol*, userhistory>; // by class
static qelem* s_saves;                                          // soon

static historyentry* new_entry(symbol* text, symbol* kind, symbol* othertext, int64_t date) {
    auto* const entry = (historyentry*)object_alloc(s_entry_class);
    if (!entry)
        return nullptr;
    entry->text = text;
    entry->kind = kind ? kind : ps_;
    entry->othertext = othertext ? othertext : ps_;
    entry->date = date;
    return entry;
}

static _dictionary* describe() {
    _dictionary* const file = new_record();
    if (!file)
        return nullptr;
    for (const auto& [name, history] : s_histories) {
        std::vector<atom> records;
        for (size_t i = history.entries.size(); i-- > 0;) {
            const historyentry* const entry = history.entries[i];
            _dictionary* const d = new_record();
            if (!d)
                continue;
            dictionary_appendsym(d, "kind"_sym, entry->kind);
            if (entry->othertext != ps_)
                dictionary_appendsym(d, "othertext"_sym, entry->othertext);
            dictionary_appendlong(d, "date"_sym, entry->date);
            dictionary_appendsym(d, "text"_sym, entry->text);
            atom_setobj(&records.emplace_back(), d);
        }
        add_records(file, name, (long)records.size(), records.data());
    }
    return file;
}

static void save(decltype(settings_save)* write) {
    t_pathid folder = 0;
    if (s_histories.empty() || preferences_path(nullptr, 1, &folder))
        return;
    if (_dictionary* const file = describe())
        write(file_name, folder, nullptr, file);
}

// The dates begin anew, so that they stay small.
static void read_entries(_dictionary* file) {
    for (const linklistelem* e = file->order->head; e; e = e->next) {
        symbol* const name = ((_dictionary_entry*)e->thing)->key;
        long count = 0;
        atom* atoms = nullptr;
        if (dictionary_getatoms(file, name, &count, &atoms) || count < 1)
            continue;
        userhistory& history = s_histories[name];
        for (long i = count; i-- > 0;)
            if (atomisdictionary(atoms + i)) {
                auto* const d = (_dictionary*)atoms[i].value.as_obj;
                if (historyentry* const entry =
                        new_entry(text_at(d, "text"_sym), text_at(d, "kind"_sym),
                                  text_at(d, "othertext"_sym), history.counter + 1)) {
                    history.entries.push_back(entry);
                    ++history.counter;
                }
            }
    }
}

static void userhistory_restore() {
    t_pathid folder = 0;
    _dictionary* const file =
        preferences_path(nullptr, 1, &folder) ? nullptr : settings_read(file_name, folder);
    if (!file)
        return;
    read_entries(file);
    object_free(file);
    settings_begin(file_name, folder, describe());
}

void userhistory_init() {
    main_thread_only();
    if (s_entry_class)
        return;
    s_entry_class = class_new("historyentry", nullptr, nullptr, sizeof(historyentry), nullptr, 0);
    class_register("nobox"_sym, s_entry_class);
    s_saves = qelem_new(
        nullptr, (method) + [] { save(settings_save_later); });
    userhistory_restore();
}

void userhistory_add(symbol* boxclass, symbol* text, symbol* kind, symbol* othertext) {
    main_thread_only();
    userhistory_init();
    userhistory& history = s_histories[boxclass];
    historyentry* const entry = new_entry(text, kind, othertext, history.counter + 1);
    if (!entry)
        return;
    const auto old = std::find_if(history.entries.begin(), history.entries.end(),
                                  [=](const historyentry* e) { return e->text == text; });
    if (old != history.entries.end()) {
        object_free(*old);
        history.entries.erase(old);
    }
    history.entries.push_back(entry);
    ++history.counter;
    if (simpleprefs_dictionary()) // the program has started
        qelem_set(s_saves);
}

void userhistory_search(symbol* boxclass, const char* searchtext, long* count,
                        historyentry** entries) {
    main_thread_only();
    *count = 0;
    *entries = nullptr;
    userhistory_init();
    const auto known = s_histories.find(boxclass);
    if (known == s_histories.end())
        return;
    std::vector<historyentry> found;
    for (size_t i = known->second.entries.size(); i-- > 0;)
        if (const historyentry* const entry = known->second.entries[i];
            strstr(entry->text->name, searchtext))
            found.push_back(*entry);
    const size_t bytes = found.size() * sizeof(historyentry);
    auto* const copy = bytes ? (historyentry*)sysmem_newptr(bytes) : nullptr;
    if (!copy)
        return;
    memcpy(copy, found.data(), bytes);
    *entries = copy;
    *count = (long)found.size();
}

void userhistory_save() {
    main_thread_only();
    if (s_saves)
        qelem_unset(s_saves);
    save(settings_save);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
