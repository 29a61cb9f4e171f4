/*
 * Keeps the lessons of the packages in one sorted list. A scan walks the packages' folders, takes
 * over lessons whose patcher is open, opens the others without showing them, and hands each to
 * lesson_add, which marks it as listed. The ids in s_known, taken from the preferences before each
 * scan, decide what is new, and go back there when the program quits. A rescan empties the list,
 * fills it again and then tells the headmaster's listeners.
 */
#include "browser/lessons/registry.h"

#include "files/types/filetype.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "packages/packages.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/quit.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <set>
#include <string>
#include <system_error>
#include <utility>

static _linklist* s_lessons; // null before the first scan
static _dictionary* s_known; // ids of lessons that the user has seen

// --- The order

long lessonbrowser_sort(const lesson* a, const lesson* b) {
    // Lessons with a sequence of -1 come first, by title without regard to case, then the others
    // by rising number: 3, -1, 0 are listed as -1, 0, 3.
    if (a->sequence == -1)
        return b->sequence != -1 || strcasecmp(a->title->name, b->title->name) <= 0;
    return b->sequence != -1 && a->sequence < b->sequence;
}

std::span<lesson* const> lessons_listed() {
    // One vector for all callers, filled again at each call. A span from an earlier call changes
    // with it, so copy it before doing anything that might ask again.
    static auto& listed = *new std::vector<lesson*>;
    if (!s_lessons)
        lessonbrowser_findlessons();
    listed.clear();
    for (const linklistelem* e = s_lessons->head; e; e = e->next)
        listed.push_back((lesson*)e->thing);
    return listed;
}

void lesson_gettopics(long* count, symbol*** topics) {
    // The set drops topics that several lessons share, but orders them by address; hence the sort
    // by name at the end. When memory fails, the count stays 0.
    std::set<symbol*> found;
    for (const lesson* const each : lessons_listed())
        for (symbol* const topic : lesson_topics(each))
            found.insert(topic);
    *count = 0;
    *topics = (symbol**)sysmem_newptr((found.size() + 1) * sizeof(symbol*));
    if (!*topics)
        return;
    *count = (long)found.size();
    std::copy(found.begin(), found.end(), *topics);
    symbolarray_sort(*count, *topics);
}

// --- New ones

void lessonbrowser_getknownlessons() {
    object_free(s_known);
    _dictionary* const kept = dictionary_in(simpleprefs_dictionary(), "knownlessons"_sym);
    // A copy, so that the ids added later don't touch the preferences before they are saved.
    s_known = kept ? dictionary_clone(kept) : dictionary_new();
}

void lessonbrowser_saveknownlessons() {
    _dictionary* const preferences = simpleprefs_dictionary();
    if (!preferences || !s_known || !s_lessons)
        return;
    // Adds to the ids known before, so those of packages that are switched off now aren't
    // forgotten. Lessons without an id can't be remembered.
    for (const lesson* const each : lessons_listed())
        if (*each->id->name)
            dictionary_appendlong(s_known, each->id, 1);
    // A new entry, which is written by itself.
    dictionary_deleteentry(preferences, "knownlessons"_sym);
    // The preferences take over the dictionary. With s_known null, a second call does nothing.
    dictionary_appenddictionary(preferences, "knownlessons"_sym, std::exchange(s_known, nullptr));
}

// --- Looking for them

void lesson_add(lesson* x) {
    if (!s_lessons) {
        s_lessons = linklist_new();
        // The list only refers to its lessons: clearing it doesn't free them, which forget_all
        // relies on.
        linklist_flags(s_lessons, KFLAG_REF);
    }
    x->listed = 1;
    x->isnew = !s_known || !dictionary_hasentry(s_known, x->id);
    // A lesson that was open during a rescan may still have its cover.
    if (!x->cover)
        lesson_loadcover(x);
    linklist_append(s_lessons, x);
    linklist_sort(s_lessons, (method)lessonbrowser_sort);
}

// One whose patcher is open stays what it is.
static lesson* open_lesson(const char* name, t_pathid folder) {
    // Never registered or shown; it carries just the two fields that lesson_inprogress compares.
    lesson sought{};
    sought.filename = gensym(name);
    sought.folder = folder;
    lesson* const found = lesson_inprogress(&sought);
    return found ? found : (lesson*)lesson_open(name, folder, 0);
}

// Links may lead back to where the scan is already.
static void scan(t_pathid folder, std::set<std::string>& entered) {
    char place[PATH_NAME_SIZE] = "";
    std::error_code failed;
    if (path_toabsolutesystempath(folder, "", place))
        return;
    // The real path, with links resolved. A link in "a" that leads back to "a" gives the same text
    // twice, the second insert fails, and the descent ends.
    const std::string real = std::filesystem::canonical(place, failed);
    if (failed || !entered.insert(real).second)
        return;
    folderstate* const state = path_openfolder(folder);
    char name[FILE_NAME_SIZE];
    uint32_t type = 0;
    while (state && path_foldernextfile(state, &type, name, 0)) {
        t_pathid inner = 0;
        if (type == filetype("fold")) {
            if (!path_getpath(folder, name, &inner) && inner)
                scan(inner, entered);
        } else if (strstr(name, ".zublesson")) {
            if (lesson* const found = open_lesson(name, folder))
                lesson_add(found);
        }
    }
    if (state)
        path_closefolder(state);
}

void lesson_checkfolder(t_pathid folder) {
    std::set<std::string> entered;
    scan(folder, entered);
}

void lessonbrowser_findlessons() {
    // Before the scan, since lesson_add compares each id with the known ones.
    lessonbrowser_getknownlessons();
    // Made even if no lesson turns up, so that lessons_listed has a list to walk and doesn't scan
    // at each call.
    if (!s_lessons) {
        s_lessons = linklist_new();
        linklist_flags(s_lessons, KFLAG_REF);
        quittask_install((method)lessonbrowser_saveknownlessons, nullptr);
    }
    _linklist* const folders = packages_createsubpathlist("lessons", 0);
    for (const linklistelem* e = folders ? folders->head : nullptr; e; e = e->next)
        lesson_checkfolder((t_pathid)(intptr_t)e->thing);
    object_free(folders);
}

// The ones that are open go with their patcher.
static void forget_all() {
    if (!s_lessons)
        return;
    const std::span<lesson* const> listed = lessons_listed();
    // Emptied before any lesson is freed, so that the list never holds one that is gone.
    linklist_clear(s_lessons);
    for (lesson* const each : std::vector(listed.begin(), listed.end())) {
        // No longer the registry's: a lesson that stays open is now freed by hear_end when its
        // patcher closes.
        each->listed = 0;
        if (!each->workpatcher)
            object_free(each);
    }
}

static void rescan(void*) {
    if (!s_lessons)
        return; // nobody has asked for them yet
    forget_all();
    lessonbrowser_findlessons();
    lesson_statuschanged(nullptr);
}

void lessonbrowser_harvestlessons() {
    defer(lesson_getheadmaster(), (method)rescan, nullptr, 0, nullptr);
}

void lessonbrowser_freelessons() {
    forget_all();
    if (_linklist* const list = std::exchange(s_lessons, nullptr))
        object_free(list);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
