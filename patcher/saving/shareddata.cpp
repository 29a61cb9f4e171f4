// Which file the data of a name belong to, when objects of several files share them.
#include "patcher/saving/shareddata.h"

#include "kernel/checks.h"
#include "kernel/containers/dictionary_files.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/valueatoms.h"
#include "patcher/boxes/passage.h"
#include "patcher/editing/editorlog.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/records.h"
#include "patcher/saving/movedfiles.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/views/obtrusiveerrors.h"
#include "system/backgroundtask.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/dictionary_files.h"
#include "zub/eventcontext.h"
#include "zub/itm.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/saving.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstdio>
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace {
using Data = std::pair<symbol*, symbol*>; // the class of the objects, and the name

// What a file's patcher keeps, as it wasn't taken; null where it has what is open.
struct OwnData {
    // No entry means nothing was settled for the data yet, null that the file goes with what is
    // open, and a record, even an empty one, that it keeps its own.
    std::map<Data, Owned<_dictionary>> all;
    std::map<Data, bool> changed; // what is open, by messages here; true: the own ones shall stay
};
} // namespace

namespace {
// Patchers, by their ids.
struct OpenData {
    // An id, not a pointer, because entries outlast patchers: it is looked up again wherever the
    // patcher itself is needed. It is ps_ where the object had no file.
    symbol* owner;             // whose file they belong to
    std::set<symbol*> goingon; // others that have joined or edited them
};
} // namespace

static auto& s_open = *new std::map<Data, OpenData>; // never destroyed: see objects

static Data data_of(void* x, symbol* name) {
    return {object_classname(x), name};
}

// The patcher with a file of its own in which the object lies, or the outermost one.
static _jpatcher* file_of(void* x) {
    void* patcher = nullptr;
    object_obex_lookup(x, common_sym(hash_P), &patcher);
    auto* file = (_jpatcher*)(patcher ? patcher : common_sym(hash_P)->thing);
    while (file && !file->path) {
        _jpatcher* const around = jpatcher_getparentpatcher(file);
        if (!around)
            break;
        file = around;
    }
    return file;
}

// True also for outer itself; a null x or a null outer gives false.
static bool lies_in(_jpatcher* x, const _jpatcher* outer) {
    while (x && x != outer)
        x = jpatcher_getparentpatcher(x);
    return x;
}

// Others are pasted, or an edit brings them back.
static bool is_read_from_file(const _jpatcher* file) {
    return file && (file->constructing || Passage::road() == Road::reread);
}

// As a file would hold it.
static std::string written(_dictionary* d) {
    char** text = nullptr;
    if (dictionary_serializeblob(d, &text))
        return {};
    std::string all(*text, (size_t)sysmem_handlesize(text));
    sysmem_freehandle(text);
    return all;
}

// The names end with null, and so does the list of keys handed on. The entries are copied into a
// new record, which is null if none could be made.
static Owned<_dictionary> entries_in(_dictionary* d, const char* const* names) {
    std::vector<symbol*> keys;
    for (; *names; ++names)
        keys.push_back(gensym(*names));
    keys.push_back(nullptr);
    Owned<_dictionary> found(new_record());
    if (found)
        dictionary_copyentries(d, found.get(), keys.data());
    return found;
}

// Keys with empty dictionaries count as nothing: {a: {}} gives false, while {a: {}, b: 0} gives
// true, since b isn't a dictionary.
static bool holds_any(_dictionary* d) { // also of none
    for (symbol* const key : keys_of(d))
        if (_dictionary* const inner = dictionary_in(d, key);
            !inner || dictionary_getentrycount(inner))
            return true;
    return false;
}

// A notice is shown and withdrawn by its text, so both must build it here from the same data.
static std::string notice_text(const Data& data) {
    char text[1024];
    snprintf(text, sizeof text,
             format_tr("%s %s shows the data of another open file. This file keeps its own until "
                       "they are edited here."),
             data.first->name, data.second->name);
    return text;
}

static _dictionary* kept_by(const _jpatcher* file, const Data& data) {
    const auto& all = peek_record<OwnData>(file).all;
    const auto found = all.find(data);
    return found == all.end() ? nullptr : found->second.get();
}

// Its window has opened by now.
static void show_notice(_jpatcher* file, symbol* classname, long, atom* name) {
    // The class name arrives as the message and the name as its one atom. The file may have joined
    // what is open since the call was deferred, so this asks again before it tells.
    const Data data{classname, atom_getsym(name)};
    if (kept_by(file, data))
        jpatcher_notice(file, file, notice_text(data).c_str());
}

static void go_on_with_open(_jpatcher* file, const Data& data) {
    if (!file || !kept_by(file, data))
        return;
    // Set to null, not erased: shareddata_take() then finds an entry and won't store a copy for
    // the next box, unless the road is Road::reread.
    record_of<OwnData>(file).all[data] = nullptr;
    record_of<OwnData>(file).changed.erase(data);
    jpatcher_withdraw(file, notice_text(data).c_str());
}

static _dictionary* own_data(void* x, symbol* name) {
    const _jpatcher* const file = name ? file_of(x) : nullptr;
    return file ? kept_by(file, data_of(x, name)) : nullptr;
}

// All boxes of a file have what the first one brought, as do copies of a patcher in other
// documents.
static bool brought(const _jpatcher* owner, _jpatcher* file) {
    // The second case needs a parent: an embedded copy with the same path and filename counts, but
    // a file opened as a document of its own doesn't.
    return owner == file || (owner && file->path && owner->path == file->path &&
                             owner->filename == file->filename && jpatcher_getparentpatcher(file));
}

// The data of a file stand over those of the patchers inside it, which have files of their own.
long shareddata_take(void* x, symbol* name, long state, void (*append)(void*, _dictionary*),
                     const char* const* keys) {
    // The cases that need no comparison leave first; then the saved entries are compared with the
    // open ones. Where the file's win, it becomes the owner and the result is 1. Where the open
    // ones stay, it is 0, and the file's may be kept in its record.
    main_thread_only();
    if (!name)
        return 1;
    const Data data = data_of(x, name);
    _jpatcher* const file = file_of(x);
    if (state == SHAREDDATA_NEW) {
        go_on_with_open(file, data);
        s_open[data] = {file ? file->patcherid : ps_, {}};
        return 1;
    }
    if (editorlog_tellscontents()) // others of the name have what the file says
        return 1;
    const bool typed = "__newobj_old_object__"_sym->thing, reads = is_read_from_file(file);
    // A name that is typed, or a copy, is for what is open, also when undo brings the box back.
    const bool joins =
        typed || (!reads && Passage::road() < Road::moved && !jpatcher_isreplaced(file));
    // A file that keeps its own data isn't listed just because a box joins; an edit there does
    // that.
    if (joins && file && !kept_by(file, data))
        s_open[data].goingon.insert(file->patcherid);
    const bool empty = state == SHAREDDATA_EMPTY;
    if (typed)
        return 0;
    auto* const saved = (_dictionary*)common_sym(hash_D)->thing;
    if (!saved || !file || joins || !keys)
        return empty;
    // This refers into the map and is overwritten further down, so the owner is looked up before
    // that.
    const OpenData& known = s_open[data];
    _jpatcher* const owner = jpatcher_frompatcherid(known.owner);
    if (!reads && (empty || known.goingon.contains(file->patcherid)))
        return empty;
    if (!empty && brought(owner, file))
        return 0;
    Owned<_dictionary> own = entries_in(saved, keys);
    const bool any = own && holds_any(own.get());
    const Owned<_dictionary> open(new_record());
    if (!open || !own || (empty && !any))
        return 0;
    if (!empty)
        append(x, open.get());
    auto& all = record_of<OwnData>(file).all;
    // Equal data need no copy. The file is then marked as going with what is open, unless it
    // already keeps contents.
    if (written(own.get()) == written(open.get())) {
        if (any && !holds_any(kept_by(file, data)))
            all[data] = nullptr;
        return 0;
    }
    // Say a patcher with its own file loads first and owns the name, and then a box of the file
    // around it brings other data. The owner lies in that file, so the inner one gets a clone of
    // the open data as its own, and the outer one becomes the owner.
    if (any && (empty || (owner && lies_in(owner, file)))) {
        if (owner && owner != file)
            record_of<OwnData>(owner).all[data].reset(dictionary_clone(open.get()));
        s_open[data] = {file->patcherid, {}};
        return 1;
    }
    // Not all boxes of a name need hold the data. What the file had before it changed counts no
    // more.
    const bool again = Passage::road() == Road::reread,
               told = !reads && holds_any(kept_by(file, data));
    // This may replace what kept_by() finds, so told had to be worked out before. If the first box
    // stored an empty record and the second brings entries, these replace it; a null entry stays
    // null unless again is set.
    if (const auto [place, first] = all.try_emplace(data);
        first || (any && (place->second || again)))
        place->second = std::move(own);
    if (any && !told && !(owner && lies_in(file, owner))) {
        atom argument = symbol_value(name);
        defer_low(file, (method)show_notice, data.first, 1, &argument);
    }
    return 0;
}

long shareddata_takefile(void* x, symbol* name, long state, const char* const* keys) {
    // Unlike shareddata_take(), this compares no contents: it asks only whether another top
    // patcher still has the data open.
    main_thread_only();
    _jpatcher* const file = file_of(x);
    if (!file)
        return 1;
    const Data data = data_of(x, name);
    OpenData& open = s_open[data];
    const auto top_of = [](symbol* id) {
        _jpatcher* const patcher = jpatcher_frompatcherid(id);
        return patcher ? jpatcher_get_toppatcher(patcher) : nullptr;
    };
    const void* const own = jpatcher_get_toppatcher(file);
    const void* const owner = top_of(open.owner);
    if (owner == own) // what goes on there is newer than the file
        return state != SHAREDDATA_FILLED || Passage::road() < Road::moved;
    // A closed owner doesn't free the name while one that joined is still open. If A owned it, B
    // joined and A has closed, a filled name makes C keep its own.
    const bool others = owner || std::any_of(open.goingon.begin(), open.goingon.end(),
                                             [&](symbol* id) { return top_of(id); });
    if (state != SHAREDDATA_FILLED || !others) {
        go_on_with_open(file, data);
        open = {file->patcherid, {}};
        return 1;
    }
    if (kept_by(file, data))
        return 0;
    auto* const saved = (_dictionary*)common_sym(hash_D)->thing;
    // Without saved entries an empty record is stored, not null, so that kept_by() finds it and
    // the file's next box stops above.
    record_of<OwnData>(file).all[data] =
        saved ? entries_in(saved, keys) : Owned<_dictionary>(new_record());
    atom argument = symbol_value(name);
    defer_low(file, (method)show_notice, data.first, 1, &argument);
    return 0;
}

long shareddata_append(void* x, symbol* name, _dictionary* d) {
    main_thread_only();
    _dictionary* const own = own_data(x, name);
    if (own)
        dictionary_merge_to_existing(own, d, nullptr);
    return own != nullptr;
}

long shareddata_isown(void* x, symbol* name) {
    main_thread_only();
    return own_data(x, name) != nullptr;
}

void shareddata_edited(void* x, symbol* name) {
    main_thread_only();
    _jpatcher* const file = name ? file_of(x) : nullptr;
    if (!file)
        return;
    // The file now counts among those that hold the open data, and its own copy goes with its
    // notice.
    s_open[data_of(x, name)].goingon.insert(file->patcherid);
    go_on_with_open(file, data_of(x, name));
}

long shareddata_kindofedit() {
    // The search runs from the innermost context outwards, and the first class listed here
    // decides: loading inside a UI event gives SHAREDDATA_UNCHANGED. If none is listed, it counts
    // as an edit.
    for (const eventcontext* c = eventcontext_get(); c; c = c->previous)
        switch (c->eventclass) {
        case EVENTCONTEXT_LOADING:
            return SHAREDDATA_UNCHANGED;
        case EVENTCONTEXT_UI:
            return SHAREDDATA_EDITED;
        case EVENTCONTEXT_QUEUE:
        case EVENTCONTEXT_SCHEDULER:
        case EVENTCONTEXT_SYSQUEUE:
        case EVENTCONTEXT_AUDIO:
        case EVENTCONTEXT_MIDI:
        case EVENTCONTEXT_TRANSPORT:
        case EVENTCONTEXT_BACKGROUND:
            return eventcontext_isloading() ? SHAREDDATA_UNCHANGED : SHAREDDATA_CHANGED;
        default:
            break;
        }
    return SHAREDDATA_EDITED;
}

void shareddata_changed(void* x, symbol* name) {
    main_thread_only();
    _jpatcher* const file = name ? file_of(x) : nullptr;
    const Data data = data_of(x, name);
    // Without contents of its own the file shows what is open, so the change counts as an edit of
    // that. A null name also goes this way, and shareddata_edited() returns at once.
    if (!file || !holds_any(kept_by(file, data)))
        return shareddata_edited(x, name);
    void* box = nullptr;
    object_obex_lookup(x, common_sym(hash_B), &box);
    // A first change enters false here, which is what undecided() looks for. Once
    // shareddata_decide() has set true, the box is no longer told.
    if (!record_of<OwnData>(file).changed[data] && box)
        jbox_contentschanged((_jbox*)box);
}

// The result points into the file's record and is valid only until that entry is erased.
static const Data* undecided(const _jpatcher* file) {
    for (const auto& [data, decided] : peek_record<OwnData>(file).changed)
        if (!decided && holds_any(kept_by(file, data)))
            return &data;
    return nullptr;
}

// Names one at a time: shareddata_decide() settles the same one, and the next call finds another
// or gives an empty string.
std::string shareddata_undecided(_jpatcher* x) {
    const Data* const data = undecided(owner_of_file(x));
    return data ? std::string(data->first->name) + " " + data->second->name : std::string();
}

void shareddata_decide(_jpatcher* x, bool own) {
    x = owner_of_file(x);
    const Data* const found = undecided(x);
    if (!found)
        return;
    // Copied, because go_on_with_open() erases the entry that found points to.
    const Data data = *found;
    if (own) {
        record_of<OwnData>(x).changed[data] = true;
        return;
    }
    s_open[data].goingon.insert(x->patcherid);
    go_on_with_open(x, data);
}

void shareddata_appendowner(void* x, symbol* name, _dictionary* d) {
    main_thread_only();
    const _jpatcher* const file = name ? file_of(x) : nullptr;
    if (!file)
        return;
    const Data data = data_of(x, name);
    const auto open = s_open.find(data);
    // Contents the file keeps are its own, whoever owns the open ones. shareddata_keep() later
    // compares this id with the owner of that time.
    symbol* const owner = holds_any(kept_by(file, data)) || open == s_open.end()
                              ? file->patcherid
                              : open->second.owner;
    if (owner && *owner->name)
        dictionary_appendsym(d, "##owner##"_sym, owner);
}

void shareddata_keep(void* x, symbol* name, _dictionary* d, const char* const* keys) {
    main_thread_only();
    _jpatcher* const file = name ? file_of(x) : nullptr;
    const symbol* const before = text_at(d, "##owner##"_sym);
    const Data data = data_of(x, name);
    const auto open = s_open.find(data);
    // If d names A and the open data now belong to B, the entries in d may differ from what is
    // open and are worth keeping; if they still belong to A, nothing is done. The test for end()
    // must come before open is used.
    if (!file || !*before->name || open == s_open.end() || open->second.owner == before ||
        holds_any(kept_by(file, data)))
        return;
    _jpatcher* const owner = jpatcher_frompatcherid(open->second.owner);
    Owned<_dictionary> own = entries_in(d, keys);
    if ((owner && jpatcher_get_toppatcher(owner) == jpatcher_get_toppatcher(file)) || !own ||
        !holds_any(own.get()))
        return;
    record_of<OwnData>(file).all[data] = std::move(own);
    atom argument = symbol_value(name);
    defer_low(file, (method)show_notice, data.first, 1, &argument);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
