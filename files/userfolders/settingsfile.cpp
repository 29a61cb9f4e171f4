/*
 * Saves settings to files that several running programs change at the same time. A save reads the
 * file again, brings in the differences between the values last known here and the new ones, and
 * writes the result, so that what others wrote in between stays. Direct saves, and those that a
 * job on the writing thread takes from s_waiting, both end in put, under s_lock and a lock on the
 * folder. settings_begin has to give the known values before a file's first save, or there is
 * nothing to compare with.
 */
#include "files/userfolders/settingsfile.h"

#include "files/paths/pathobject.h"
#include "files/paths/replacetext.h"
#include "files/paths/writingthread.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionary_files.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/sysfile.h"

#include <algorithm>
#include <cstring>
#include <fcntl.h>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <sys/file.h>
#include <unistd.h>
#include <utility>
#include <vector>

namespace {

using Values = Owned<_dictionary>;
using File = std::pair<t_pathid, std::string>;

std::mutex s_lock; // guards the next two, and is held while a file is written
// Both are allocated and not deleted, so a job that still runs while the program exits finds them
// alive. A null entry in s_known means that nothing is known of the file.
auto& s_known = *new std::map<File, Values>; // as this program began with them or wrote them last
auto& s_failed = *new std::set<File>;        // those that lack what was to be written last

// Programs that quit together, as when the user logs out, take turns.
class Turn {
public:
    // flock waits until no other program holds the folder. The lock is on the folder and not on
    // the file, so it works before the file exists. If the folder can't be opened, no lock is
    // taken and the save goes on.
    explicit Turn(t_pathid id) {
        pathobject record;
        if (!pathobject_frompath(&record, id))
            folder = open(pathobject_diskpath(&record).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
        if (folder >= 0)
            flock(folder, LOCK_EX);
    }
    ~Turn() {
        if (folder >= 0)
            close(folder);
    }
    Turn(const Turn&) = delete;

private:
    int folder = -1;
};

void copy_value(_dictionary* from, _dictionary* to, symbol* key) {
    symbol* keys[] = {key, nullptr};
    dictionary_copyentries(from, to, keys);
}

std::string text_of(_dictionary* d) {
    sysmem_handle text = nullptr;
    if (dictionary_serializeblob(d, &text))
        return {};
    const std::string found = *text;
    sysmem_freehandle(text);
    return found;
}

std::string text_of(_dictionary* d, symbol* key) {
    const Values alone(dictionary_new());
    copy_value(d, alone.get(), key);
    return text_of(alone.get());
}

bool has_messages(const std::string& name) {
    return name.ends_with(".txt");
}

// Null without one that can be read.
_dictionary* read_file(const File& place) {
    const auto& [folder, name] = place;
    _dictionary* found = nullptr;
    sysmem_handle text = nullptr;
    long size = 0;
    if (!path_exists(folder, name.c_str()))
        return nullptr;
    if (!has_messages(name)) {
        dictionary_read(name.c_str(), folder, &found);
    } else if (!readtohandle(name.c_str(), folder, &text, &size)) {
        found = settings_lines({*text, (size_t)size});
        sysmem_freehandle(text);
    }
    return found;
}

// 0, or a code after a line in the console.
long write_file(const File& place, _dictionary* values) {
    const auto& [folder, name] = place;
    if (!has_messages(name))
        return dictionary_write(values, name.c_str(), folder);
    std::string all;
    for (const symbol* const line : keys_of(values))
        all += std::string(line->name) + "\n";
    const sysmem_handle text = sysmem_newhandle(all.size());
    if (!text) {
        post_writeerror(name.c_str(), KERR_OUT_OF_MEMORY);
        return KERR_OUT_OF_MEMORY;
    }
    memcpy(*text, all.data(), all.size());
    const long code = writefromhandle(name.c_str(), folder, text);
    sysmem_freehandle(text);
    return code;
}

// --- Lists of what was used

struct Used {
    symbol* text;
    _dictionary* record; // null: the text alone, as those under "recent" may be
};
using UsedList = std::vector<Used>;

UsedList used_in(_dictionary* d, symbol* key) {
    UsedList all;
    for (_dictionary* const each : dictionaries_in(d, key)) {
        all.push_back({ps_, each});
        dictionary_getsym(each, "text"_sym, &all.back().text);
    }
    long count = 0;
    atom* texts = nullptr;
    if (key == "recent"_sym && all.empty() && !dictionary_getatoms(d, key, &count, &texts))
        for (long i = 0; i < count; ++i)
            all.push_back({atom_getsym(texts + i), nullptr});
    return all;
}

std::set<symbol*> used_texts(const UsedList& all) {
    std::set<symbol*> texts;
    for (const Used& each : all)
        texts.insert(each.text);
    return texts;
}

// Puts those that were used here since in front of the others. False when these are no such lists.
bool take_used(_dictionary* before, _dictionary* now, _dictionary* into, symbol* key) {
    const UsedList old = used_in(before, key), ours = used_in(now, key),
                   theirs = used_in(into, key);
    const std::set<symbol*> known = used_texts(old), kept = used_texts(ours);
    // A dictionary, an empty list or a record without "text", which used_in marks with ps_, can't
    // be matched by text. The caller then tries take_places and at last copies the whole value.
    if (dictionary_in(now, key) || ours.empty() || theirs.empty() || kept.contains(ps_) ||
        used_texts(theirs).contains(ps_))
        return false;
    size_t fresh = ours.size(); // the others stand in their old order
    // Walks both lists from the end; each match shortens what may be new. With old A B C and ours
    // C A B, first B and then A match, C at the front is left, and fresh is 1.
    for (auto each = old.rbegin(); each != old.rend() && fresh > 0; ++each)
        fresh -= each->text == ours[fresh - 1].text;
    UsedList all(ours.begin(), ours.begin() + (long)fresh);
    const std::set<symbol*> newest = used_texts(all);
    // From theirs stay those that are still in ours and those unknown here; one that was known and
    // is gone from ours was removed here. With theirs X A B C, the example above gives C X A B.
    std::copy_if(theirs.begin(), theirs.end(), std::back_inserter(all), [&](const Used& each) {
        return !newest.contains(each.text) &&
               (kept.contains(each.text) || !known.contains(each.text));
    });
    std::vector<atom> atoms(all.size());
    // theirs points into the list that is about to be replaced, and ours into now, so the records
    // are cloned before the append.
    for (size_t i = 0; i < all.size(); ++i)
        if (all[i].record)
            atom_setobj(&atoms[i], dictionary_clone(all[i].record));
        else
            atom_setsym(&atoms[i], all[i].text);
    dictionary_appendatoms(into, key, (long)atoms.size(), atoms.data());
    return true;
}

// Of a list in which each place has a record of its own, as palettes and their colours, only what
// was changed here. False when it is no such list.
bool take_places(_dictionary* before, _dictionary* now, _dictionary* into, symbol* key) {
    const std::vector<_dictionary*> old = dictionaries_in(before, key),
                                    ours = dictionaries_in(now, key),
                                    theirs = dictionaries_in(into, key);
    long count = 0;
    atom* atoms = nullptr;
    // Records are matched by position alone, so the three lists must be equally long. The count of
    // atoms shows whether something other than a record stands among ours.
    if (dictionary_in(now, key) || ours.empty() || old.size() != ours.size() ||
        theirs.size() != ours.size() || dictionary_getatoms(now, key, &count, &atoms) ||
        count != (long)ours.size())
        return false;
    std::vector<atom> all(ours.size());
    for (size_t i = 0; i < all.size(); ++i) {
        _dictionary* const merged = dictionary_clone(theirs[i]);
        settings_takechanges(old[i], ours[i], merged);
        atom_setobj(&all[i], merged);
    }
    dictionary_appendatoms(into, key, count, all.data());
    return true;
}

} // namespace

// First takes what was added or changed, then what was removed. The recursion passes null for
// before where it had no such dictionary, and for now where that is gone. Before {a:1, b:1}, now
// {a:2, b:1} and into {a:1, b:5} give {a:2, b:5}, as b didn't change here.
bool settings_takechanges(_dictionary* before, _dictionary* now, _dictionary* into) {
    bool changed = false;
    for (symbol* const key : keys_of(now)) {
        _dictionary *const ours = dictionary_in(now, key), *const theirs = dictionary_in(into, key);
        if (ours && theirs) {
            changed |= settings_takechanges(dictionary_in(before, key), ours, theirs);
        } else if (!dictionary_hasentry(before, key) || text_of(before, key) != text_of(now, key)) {
            if (!take_used(before, now, into, key) && !take_places(before, now, into, key))
                copy_value(now, into, key);
            changed = true;
        }
    }
    for (symbol* const key : keys_of(before))
        if (!dictionary_hasentry(now, key) && dictionary_hasentry(into, key)) {
            _dictionary* const theirs = dictionary_in(into, key);
            // With null for now, what was known is removed and the rest stays: if p held a before,
            // and holds a and b in the file, b is left and p isn't deleted.
            if (theirs) // they may have added something
                changed |= settings_takechanges(dictionary_in(before, key), nullptr, theirs);
            if (theirs && dictionary_getentrycount(theirs))
                continue;
            dictionary_deleteentry(into, key);
            changed = true;
        }
    return changed;
}

namespace {

// Whether the file has them now. With the lock held.
bool put(const File& place, symbol* key, Values values) {
    const auto& [folder, name] = place;
    // Held from the reading to the end of the writing: another program that wrote in between would
    // lose its changes.
    const Turn turn(folder);
    // The steps that build the dictionary don't tell put when memory runs out, so the count of
    // failures is compared before the file is written.
    const long failures = sysmem_failures();
    Values& known = s_known[place];
    _dictionary* const found = known ? read_file(place) : nullptr;
    Values file(found);
    if (_dictionary* const theirs = key ? dictionary_in(found, key) : found) {
        if (!settings_takechanges(known.get(), values.get(), theirs))
            return true;
    } else if (key) {
        file.reset(dictionary_new());
        dictionary_appenddictionary(file.get(), key, dictionary_clone(values.get()));
    } else {
        file.reset(dictionary_clone(values.get()));
    }
    if (sysmem_failures() != failures) { // an incomplete one must not replace the old file
        post_writeerror(name.c_str(), KERR_OUT_OF_MEMORY);
        return false;
    }
    if (write_file(place, file.get()))
        return false;
    // Set only after a successful write, so that the save after a failed one still finds the
    // differences. The program's own values are kept and not the merged file: entries of others,
    // missing from the next values, would look like removals.
    if (known)
        known = std::move(values);
    return true;
}

void write(const File& place, symbol* key, Values values) {
    const std::lock_guard hold(s_lock);
    if (put(place, key, std::move(values)))
        s_failed.erase(place);
    else
        s_failed.insert(place);
}

struct Waiting {
    symbol* key;
    Values values;
};
// Apart from s_lock, which is held during disk work, so that settings_save_later needn't wait for
// a write to end.
std::mutex s_waitinglock; // guards the next
auto& s_waiting = *new std::map<File, Waiting>;

void write_waiting(const File& place) {
    Waiting next;
    {
        const std::lock_guard hold(s_waitinglock);
        // Two saves in a row add two jobs but share one entry: if both come before the first job
        // runs, it writes the newer values and the second finds none.
        next = std::exchange(s_waiting[place], {});
    }
    if (next.values) // else a job before this one had them
        write(place, next.key, std::move(next.values));
}

} // namespace

_dictionary* settings_lines(std::string_view messages) {
    _dictionary* const lines = dictionary_new();
    for (size_t at = 0; lines && at < messages.size();) {
        // Either character ends a line, and min turns a missing end into the end of the text. In
        // "a\r\nb" the \n after the \r gives an empty piece, which is skipped.
        const size_t end = std::min(messages.find_first_of("\r\n", at), messages.size());
        if (end > at)
            dictionary_appendlong(lines, gensym(std::string(messages.substr(at, end - at)).c_str()),
                                  1);
        at = end + 1;
    }
    return lines;
}

_dictionary* settings_lines(binbuf* messages) {
    _dictionary* lines = nullptr;
    long size = 0;
    if (const sysmem_handle text = sysmem_newhandle(0)) {
        if (!binbuf_totext(messages, text, &size))
            lines = settings_lines({*text, (size_t)size});
        sysmem_freehandle(text);
    }
    object_free(messages);
    return lines;
}

_dictionary* settings_read(const char* name, t_pathid folder) {
    _dictionary* const found = read_file({folder, name});
    return found ? found : dictionary_new();
}

// Takes ownership of values. For a file saved with a key these are the values under that key, as
// put compares them with that part only.
void settings_begin(const char* name, t_pathid folder, _dictionary* values) {
    main_thread_only();
    const std::lock_guard hold(s_lock);
    s_known[{folder, name}].reset(values);
}

void settings_save(const char* name, t_pathid folder, symbol* key, _dictionary* values) {
    main_thread_only();
    writing_finish(); // or older values could come later
    write({folder, name}, key, Values(values));
}

void settings_save_later(const char* name, t_pathid folder, symbol* key, _dictionary* values) {
    main_thread_only();
    const File place(folder, name);
    {
        const std::lock_guard hold(s_waitinglock);
        // Stored before the job is added, which could otherwise run first and find nothing. Older
        // values that still waited are replaced.
        s_waiting[place] = {key, Values(values)};
    }
    writing_add([=] { write_waiting(place); });
}

void settings_keepdamaged(const char* name, t_pathid folder) {
    uint64_t size = 0;
    if (path_getfilesize(name, folder, &size) || !size) {
        error("can't read \"%s\": it is empty", name);
        return;
    }
    const std::string kept = std::string(name) + ".damaged";
    error("can't read \"%s\": it is damaged. \"%s\" is a copy of it", name, kept.c_str());
    path_overwritefile(name, folder, kept.c_str(), 0);
}

bool settings_failed(const char* name, t_pathid folder) {
    main_thread_only();
    writing_finish();
    const std::lock_guard hold(s_lock);
    return s_failed.contains({folder, name});
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
