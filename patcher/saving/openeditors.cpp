/*
 * Moves what was typed in open text editors to where it is needed: into their objects before these
 * are saved or go, into records that can be kept, and from records back into editors. The searches
 * go through each_editor(), and box_of() ties an editor to the patcher around its object.
 * openeditors_append() writes the "texts" that openeditors_restore() reads; openeditors_keep() and
 * openeditors_bringback() do the same for one object. The text that an editor had begun with
 * travels along and is kept at the editor as "##shown##". The walks need the main thread.
 */
#include "patcher/saving/openeditors.h"

#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "kernel/upcalls.h"
#include "patcher/editing/editorlog.h"
#include "patcher/editing/editorlog_format.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/views/activewindow.h"
#include "patcher/windowcalls.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <set>
#include <string>
#include <utility>
#include <vector>

using Visitor = std::function<bool(object* editor)>; // true ends the walk

// The walk goes on while this gives 0, so other windows are passed over and the visitor's true
// ends it.
static long visit(object* shown, const Visitor* visitor, void*) {
    return object_classname(shown) == "jed"_sym && (*visitor)(shown);
}

static void each_editor(const Visitor& visitor) {
    // Without the window class or its method, no editor is visited. method_false stands for a
    // method that isn't there, so it counts as none.
    zubclass* const windows = class_getifloaded("nobox"_sym, "jwind"_sym);
    const method iterate = windows ? class_method(windows, "iterate"_sym) : nullptr;
    if (iterate && iterate != (method)method_false)
        iterate(nullptr, (void*)visit, &visitor);
}

static object* owner_of(object* editor) {
    return (object*)object_method(editor, "getowner"_sym);
}

// The box of the object whose text it is; null for files.
static _jbox* box_of(object* editor) {
    object* const owner = owner_of(editor);
    void* box = nullptr;
    return owner && !object_obex_lookup(owner, "#B"_sym, &box) ? (_jbox*)box : nullptr;
}

// Lists and copies that are only shown belong to nobody.
static bool has_edits(object* editor) {
    return object_attr_getchar(editor, "dirty"_sym) &&
           (box_of(editor) || !object_attr_getchar(editor, "scratch"_sym));
}

static bool is_savedwith(_jpatcher* inner, const _jpatcher* x) {
    // Climbs out of patchers without a file of their own. A subpatcher in x gets to x; an
    // abstraction in x has a path, so the climb ends there and the answer is no.
    while (inner && inner != x && !inner->path)
        inner = jpatcher_getparentpatcher(inner);
    return inner == x;
}

void openeditors_take(_jpatcher* x) {
    main_thread_only();
    each_editor([=](object* editor) {
        const _jbox* const box = box_of(editor);
        if (box && is_savedwith((_jpatcher*)box->patcher, x) &&
            object_attr_getchar(editor, "dirty"_sym))
            object_method(owner_of(editor), "taketext"_sym);
        return false;
    });
}

void openeditors_showedits(_jpatcher* x, const std::function<bool(const _jpatcher*)>& concerned) {
    std::vector<symbol*> inside; // by their ids: a window that opens may free others
    const auto collect = [](_jpatcher* inner, std::vector<symbol*>* all) -> long {
        // Only patchers with their own file are listed; for parts without one, openeditors_take()
        // does the work with the patcher around them.
        if (inner->path)
            all->push_back(inner->patcherid);
        return 0;
    };
    // The plus makes the lambda a plain function pointer, which the cast to `method` needs.
    jpatcher_traverse(x, (method) + collect, &inside, nullptr);
    for (symbol* const id : inside) {
        _jpatcher* const wanted = jpatcher_frompatcherid(id);
        if (!wanted || (concerned && !concerned(wanted)))
            continue;
        openeditors_take(wanted); // which may be its only edits
        // Looked up again, as taking the text may run code that frees the patcher. A window opens
        // only for an edited abstraction in a box that has no framed one yet.
        if (_jpatcher* const each = jpatcher_frompatcherid(id);
            each && each->box && jpatcher_getdirty(each) && each->editedabstraction &&
            !jpatcher_getview(each, GETVIEW_FRAMED))
            object_method(each, "vis"_sym);
    }
}

static bool lies_in(const _jbox* box, _jpatcher* x, const std::set<const _jbox*>& boxes) {
    // Climbs until the box lies directly in x: for one deep in a subpatcher, that is the
    // subpatcher's box. Outside x the climb ends with null and the answer is no.
    while (box && (_jpatcher*)box->patcher != x)
        box = ((_jpatcher*)box->patcher)->box;
    return box && boxes.contains(box);
}

static std::set<const _jbox*> set_of(_jpatcher* x, long count, const atom* boxes) {
    std::set<const _jbox*> all;
    for (long i = 0; i < count; ++i)
        all.insert(jpatcher_boxfromatom(x, boxes + i));
    return all;
}

void openeditors_takefrom(_jpatcher* x, long count, const atom* boxes) {
    main_thread_only();
    std::set<const _jbox*> all; // known once there is such an editor
    each_editor([&](object* editor) {
        const _jbox* const box =
            object_attr_getchar(editor, "dirty"_sym) ? box_of(editor) : nullptr;
        if (box && all.empty())
            all = set_of(x, count, boxes);
        if (box && lies_in(box, x, all) && is_savedwith((_jpatcher*)box->patcher, x))
            object_method(owner_of(editor), "taketext"_sym);
        return false;
    });
}

static bool is_embedded(object* owner) {
    return object_attr_get(owner, "embed"_sym) && object_attr_getlong(owner, "embed"_sym);
}

// The owner has begun to save what was typed, for all of its name. One that stays in the same file
// does so, too.
static void embed_elsewhere(object* owner, _jpatcher* x, const std::set<const _jbox*>& going) {
    // The file is that of the nearest patcher with a path, from x outwards, or the topmost patcher
    // if none has one.
    _jpatcher* file = x;
    while (!file->path && jpatcher_getparentpatcher(file))
        file = jpatcher_getparentpatcher(file);
    std::vector<_jpatcher*> all;
    const auto collect = +[](_jpatcher* each, std::vector<_jpatcher*>* into) -> long {
        into->push_back(each);
        return 0;
    };
    jpatcher_traverse(file, (method)collect, &all, nullptr);
    std::vector<object*> others;
    for (_jpatcher* const each : all)
        for (const linklistelem* e = is_savedwith(each, file) ? each->boxes->head : nullptr; e;
             e = e->next) {
            auto* const box = (_jbox*)e->thing;
            // Boxes that go can't keep the contents for this file, so only those that stay are
            // candidates. The same class and name are what makes them share.
            auto* const held =
                box && !lies_in(box, x, going) ? (object*)jbox_get_object(box) : nullptr;
            if (held && object_classname(held) == object_classname(owner) &&
                object_attr_getsym(held, "name"_sym) == object_attr_getsym(owner, "name"_sym))
                others.push_back(held);
        }
    // If one of those that stay already embeds, the file has the contents. Otherwise the first of
    // them takes this over; one is enough, as they share them.
    if (!others.empty() && std::ranges::none_of(others, is_embedded))
        object_attr_setchar(others.front(), "embed"_sym, 1);
}

bool openeditors_isshared(object* owner) {
    main_thread_only();
    const method ask = zgetfn(owner, "isshared"_sym);
    return ask && ask(owner);
}

void openeditors_leave(_jpatcher* x, long count, const atom* boxes) {
    main_thread_only();
    std::set<const _jbox*> all; // known once there is such an editor
    each_editor([&](object* editor) {
        const _jbox* const box = has_edits(editor) ? box_of(editor) : nullptr;
        // Shared contents live on in other objects after the box has gone, so the text must reach
        // them first.
        if (!box || !openeditors_isshared(owner_of(editor)))
            return false;
        if (all.empty())
            all = set_of(x, count, boxes);
        if (!lies_in(box, x, all))
            return false;
        object* const owner = owner_of(editor);
        // Taking the text may free the owner, so it is asked again only while it is there.
        const ObjectWatch there(owner);
        const bool before = is_embedded(owner);
        object_method(owner, "taketext"_sym);
        // Taking may have switched "embed" on for this owner, and that would go with its box. Of
        // two objects named "foo", the one that stays then gets it, unless another that stays has
        // it already.
        if (there && !before && is_embedded(owner))
            embed_elsewhere(owner, x, all);
        return false;
    });
}

bool openeditors_any(const std::function<bool(const _jbox*)>& test) {
    main_thread_only();
    bool found = false;
    each_editor([&](object* editor) {
        const _jbox* const box = has_edits(editor) ? box_of(editor) : nullptr;
        return found = box && test(box);
    });
    return found;
}

long openeditors_count() {
    main_thread_only();
    long count = 0;
    each_editor([&](object* editor) {
        count += has_edits(editor);
        return false;
    });
    return count;
}

static void append_name(object* editor, _dictionary* record, symbol* attribute) {
    symbol* const name = object_attr_getsym(editor, attribute);
    // An empty name is left out; openeditors_restore() reads a missing one as "".
    if (name && *name->name)
        dictionary_appendsym(record, attribute, name);
}

// What the editor began with, where the owner brings that back: then only what was typed since
// changes it. Elsewhere the whole text takes its place.
static void append_shown(object* editor, _dictionary* record, symbol* key) {
    void* shown = nullptr;
    if (!object_obex_lookup(editor, "##shown##"_sym, &shown))
        dictionary_appendstring(record, key, string_getptr((_string*)shown));
}

static bool is_saved(object* owner) {
    // An owner without "embed" counts as saved here, while is_embedded() says no for it. One that
    // has it is saved only while it is on.
    return !object_attr_get(owner, "embed"_sym) || object_attr_getlong(owner, "embed"_sym);
}

// Of its file: the text doesn't belong to a later one.
static void append_version(object* editor, _dictionary* record) {
    const FileStamp* const stamp = g_windows.jed_filestamp(editor);
    _dictionary* const version = stamp && *stamp ? new_record() : nullptr;
    if (!version)
        return;
    append_stamp(version, *stamp);
    add_record(record, "of"_sym, version);
}

long openeditors_append(_jpatcher* document, _dictionary* d) {
    main_thread_only();
    std::vector<atom> records;
    each_editor([&](object* editor) {
        const _jbox* const box = box_of(editor);
        _jpatcher* const around = box ? (_jpatcher*)box->patcher : nullptr;
        // `document` may be null: then it matches the editors without a box, so the texts for
        // files are collected by a call of their own.
        if (!has_edits(editor) || (around ? jpatcher_get_toppatcher(around) : nullptr) != document)
            return false;
        // The editor hands over memory that is freed below in any case, even when no record came
        // about.
        char* text = nullptr;
        object_method(editor, "gettext"_sym, &text);
        _dictionary* const record = text ? new_record() : nullptr;
        if (record) {
            if (box) {
                dictionary_appendsym(record, "in"_sym, jpatcher_get_boxpath(around));
                dictionary_appendsym(record, "box"_sym, box->id);
                if (is_saved(owner_of(editor)))
                    append_shown(editor, record, "shown"_sym);
            } else {
                append_name(editor, record, "filepath"_sym);
                append_name(editor, record, "title"_sym);
                append_version(editor, record);
            }
            dictionary_appendstring(record, "text"_sym, text);
            atom_setobj(&records.emplace_back(), record);
        }
        if (text)
            sysmem_freeptr(text);
        return false;
    });
    const auto count = (long)records.size();
    if (count)
        add_records(d, "texts"_sym, count, records.data());
    return count;
}

void openeditors_tellfailure(long code) {
    main_thread_only();
    static long told;
    // 0 after 0 changes nothing and ends here. 0 after a failure goes on and clears the notices. A
    // failure always goes on, even the same one again, so that editors with edits made since show
    // it, too.
    if (!code && !std::exchange(told, code))
        return;
    told = code;
    const std::string why = code ? editorlog_warning(code) : "";
    each_editor([&](object* editor) {
        object_method(editor, "setnotice"_sym, has_edits(editor) ? why.c_str() : "");
        return false;
    });
}

// --- Bringing back

// In the place of what the editor shows, which undo brings back.
static void type(object* editor, const char* text) {
    atom answer; // a command is only carried out for those who listen
    // The inserted text replaces the selection, so everything must be selected first.
    object_method_typed(editor, "selectall"_sym, 0, nullptr, &answer);
    object_method(editor, "inserttext"_sym, text, "utf-8"_sym);
    object_attr_setchar(editor, "visible"_sym, 1);
}

static object* editor_where(const std::function<bool(object* editor)>& test) {
    object* found = nullptr;
    each_editor([&](object* editor) {
        if (test(editor))
            found = editor;
        return found != nullptr;
    });
    return found;
}

static object* editor_of(const object* owner) {
    return editor_where([=](object* each) { return owner_of(each) == owner; });
}

static void type_for_file(const char* place, const char* title, const FileStamp& version,
                          const char* text) {
    t_pathid folder = 0;
    char name[PATH_NAME_SIZE] = "";
    object* editor = nullptr;
    // Both path_frompathname() and jed_openfile() give 0 for success. If the place is empty, or
    // the file is gone or can't be opened, `editor` stays null and the text gets a new window
    // below.
    if (*place && !path_frompathname(place, &folder, name) && path_exists(folder, name) &&
        !g_upcalls.jed_openfile(name, folder))
        editor = editor_where([=](object* each) {
            return object_attr_getsym(each, "filepath"_sym) == gensym(place);
        });
    // The editor's stamp becomes that of the file that the text was typed for, not of the one just
    // read. Without a noted version it stays as it is.
    if (FileStamp* const read = editor && version ? g_windows.jed_filestamp(editor) : nullptr)
        *read = version; // saving asks when it has changed
    if (!editor && (editor = (object*)object_new("nobox"_sym, "jed"_sym, nullptr, 1L)))
        object_attr_setsym(editor, "title"_sym, gensym(title));
    if (editor)
        type(editor, text);
}

// The editor of another object may show the same contents: then the text gets a window of its own.
static void type_later(object* owner, symbol*, long, atom* text) {
    if (object* const editor = editor_of(owner))
        type(editor, atom_getsym(text)->name);
    else
        type_for_file("", object_classname(owner)->name, {}, atom_getsym(text)->name);
}

// `shown`: what the editor had begun with; or null.
static void type_for_object(object* owner, const char* text, const char* shown) {
    object_method(owner, "dblclick"_sym);
    if (object* const editor = editor_of(owner)) {
        // Kept at the editor, so that the next openeditors_append() can note the same beginning
        // again.
        if (shown)
            object_obex_store(editor, "##shown##"_sym, string_new(shown));
        return type(editor, text);
    }
    if (shown && !strcmp(shown, text)) // the contents have it
        return;
    atom copy; // some open their editors later
    // As a symbol, the text outlives the record that `text` points into, which may be gone when
    // type_later() runs.
    atom_setsym(&copy, gensym(text));
    defer_low(owner, (method)type_later, nullptr, 1, &copy);
}

static void* object_at(_jpatcher* document, symbol* path, symbol* id) {
    struct Search {
        symbol *path, *id;
        _jbox* found;
    } search{path, id, nullptr};
    const auto look = +[](_jpatcher* x, Search* s) -> long {
        // The id counts only in the patcher with the matching path. Other patchers are still
        // visited once a box is found, so the first find is kept.
        if (!s->found && jpatcher_get_boxpath(x) == s->path)
            s->found = jpatcher_getboxfromid(x, s->id);
        return 0;
    };
    jpatcher_traverse(document, (method)look, &search, nullptr);
    return search.found ? jbox_get_object(search.found) : nullptr;
}

void openeditors_restore(_jpatcher* document, _dictionary* d) {
    main_thread_only();
    for (_dictionary* const record : dictionaries_in(d, "texts"_sym)) {
        // `shown` begins as null, unlike the others: an empty beginning is a text, too, and null
        // means that none was noted.
        const char *text = "", *place = "", *title = "", *shown = nullptr;
        symbol *path = ps_, *id = ps_;
        dictionary_getdefstring(record, "text"_sym, &text, "");
        dictionary_getdefstring(record, "filepath"_sym, &place, "");
        dictionary_getdefstring(record, "title"_sym, &title, "");
        dictionary_getstring(record, "shown"_sym, &shown);
        dictionary_getsym(record, "in"_sym, &path);
        dictionary_getsym(record, "box"_sym, &id);
        // Without a document, the records are for files. If an object isn't found, its text still
        // appears: its record has no place and no title, so it gets a new window.
        auto* const owner = document ? (object*)object_at(document, path, id) : nullptr;
        if (owner && zgetfn(owner, "edclose"_sym)) // not one that stands for a missing object
            type_for_object(owner, text, shown);
        else
            type_for_file(place, title, stamp_in(record, "of"_sym), text);
    }
}

// --- Going on

static object* open_editor(object* owner) {
    return zgetfn(owner, "edclose"_sym) ? editor_of(owner) : nullptr; // the others have none
}

bool openeditors_isopen(object* owner) {
    main_thread_only();
    object* const editor = open_editor(owner);
    // An editor that exists but is hidden counts as not open.
    return editor && object_attr_getchar(editor, "visible"_sym);
}

void openeditors_openagain(object* owner) {
    main_thread_only();
    const AppearBehind behind;
    if (!open_editor(owner))
        object_method(owner, "dblclick"_sym);
}

bool openeditors_keep(object* owner, _dictionary* progress, bool goeson) {
    main_thread_only();
    object* const editor = open_editor(owner);
    char* text = nullptr;
    // If nothing was typed, the answer is false and `progress` stays untouched.
    if (editor && has_edits(editor))
        object_method(editor, "gettext"_sym, &text);
    if (!text)
        return false;
    dictionary_appendstring(progress, "##typed##"_sym, text);
    sysmem_freeptr(text);
    // `goeson` asks for the beginning even of an owner that doesn't save its contents. Without it,
    // openeditors_bringback() has only the typed text to go by.
    if (goeson || is_saved(owner))
        append_shown(editor, progress, "##shown##"_sym);
    return true;
}

void openeditors_bringback(object* owner, _dictionary* progress) {
    main_thread_only();
    const char *text = nullptr, *shown = nullptr;
    // The lookup gives 0 for success, so without typed text no editor is opened.
    if (dictionary_getstring(progress, "##typed##"_sym, &text))
        return;
    dictionary_getstring(progress, "##shown##"_sym, &shown);
    const AppearBehind behind;
    type_for_object(owner, text, shown);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
