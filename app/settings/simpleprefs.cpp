// Small preferences: one dictionary in a file of its own, written soon after each new entry.
#include "app/settings/preferences.h"
#include "files/paths/writingthread.h"
#include "files/userfolders/preferencefolder.h"
#include "files/userfolders/settingsfile.h"
#include "kernel/object/symbol_literal.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/registry.h"

static constexpr char FILE_NAME[] = "zubsimplepreferences.json";

struct simpleprefs_watcher {
    object ob;
    qelem* save;
};

static _dictionary* s_dictionary;
static simpleprefs_watcher* s_watcher;

// Only a new entry in the watched table leads to a save; other messages are ignored. Setting the
// qelem leaves the writing itself to simpleprefs_watcher_qfn.
static void simpleprefs_notify(simpleprefs_watcher* x, symbol*, symbol* message, void*, void*) {
    if (message == "hashtab_entry_new"_sym)
        qelem_set(x->save);
}

// Hands over a clone, which is not freed here and doesn't change with the live dictionary. When
// preferences_savefolder returns nonzero, nothing is written.
static void save(decltype(settings_save)* write) {
    t_pathid folder = 0;
    if (!preferences_savefolder(FILE_NAME, &folder))
        write(FILE_NAME, folder, nullptr, dictionary_clone(s_dictionary));
}

static void simpleprefs_watcher_qfn(simpleprefs_watcher*) {
    save(settings_save_later);
}

void simpleprefs_init() {
    if (s_dictionary)
        return;
    zubclass* c =
        class_new("simpleprefs_watcher", nullptr, nullptr, sizeof(simpleprefs_watcher), nullptr, 0);
    class_addmethod(c, (method)simpleprefs_notify, "notify", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    t_pathid folder = 0;
    // A file that exists but can't be read, or that yields no dictionary, goes to
    // settings_keepdamaged before an empty dictionary takes its place. A missing file is no damage
    // and skips that.
    if (!preferences_path(nullptr, 1, &folder) && path_exists(folder, FILE_NAME) &&
        (dictionary_read(FILE_NAME, folder, &s_dictionary) || !s_dictionary))
        settings_keepdamaged(FILE_NAME, folder);
    if (!s_dictionary)
        s_dictionary = dictionary_new();
    settings_begin(FILE_NAME, folder, dictionary_clone(s_dictionary));
    s_watcher = static_cast<simpleprefs_watcher*>(object_alloc(c));
    s_watcher->save = qelem_new(s_watcher, (method)simpleprefs_watcher_qfn);
    // Attached after loading, so the entries read from the file don't queue a save.
    object_attach_byptr_register(s_watcher, s_dictionary->table, "nobox"_sym);
}

void simpleprefs_shutdown() {
    t_pathid folder = 0;
    // A disk that was full may have room again.
    if (s_watcher && (s_watcher->save->set || (!preferences_path(nullptr, 0, &folder) &&
                                               settings_failed(FILE_NAME, folder)))) {
        // The write happens right here, so the queued one is dropped. save finds the folder again,
        // since the one above stays 0 when the qelem was set.
        qelem_unset(s_watcher->save);
        save(settings_save);
    }
    writing_finish();
}

_dictionary* simpleprefs_dictionary() {
    return s_dictionary;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
