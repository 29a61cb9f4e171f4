/*
 * Keeps a list of dictionaries on each patcher, one for each text, and notifies "obtrusiveerror"
 * when an entry comes or goes. A new text goes through show_text, which finds a visible view and
 * leaves the entry to add_entry. Dismissals and withdrawals both end in
 * jpatcher_clear_obtrusiveerror. Entries refer to their object and owner without owning them, so
 * one shared watcher is attached to these and takes the references out when they are freed.
 * Notifications may run other code, so showing and dismissing check that the patcher is still
 * there before they go on with it.
 */
#include "patcher/views/obtrusiveerrors.h"

#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/walkedpatcher.h"
#include "system/diskfile.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/format.h"
#include "zub/jbox.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <unordered_set>
#include <utility>
#include <vector>

// Hears when objects and owners of entries go, and takes them out of the entries.
static object* s_watcher;
// What the watcher is attached to, each object once however many entries name it. The set is never
// destroyed, so objects freed while the program ends can still be looked up.
static auto& s_watched = *new std::unordered_set<const void*>;

// Null past the end as well as without a list, which is what ends the loops over the entries.
static _dictionary* entry_at(const _jpatcher* x, long index) {
    return x && x->obtrusiveerrors && index >= 0
               ? (_dictionary*)linklist_getindex(x->obtrusiveerrors, index)
               : nullptr;
}

static void* object_in(_dictionary* entry, symbol* key) {
    void* found = nullptr;
    dictionary_getobject(entry, key, &found);
    return found;
}

// Calls use(patcher, entry, key) for each place that holds the object.
template <class Use> static void each_mention(void* object, Use use) {
    // The object must not be null: an entry without the key gives null too and would match. An
    // object that is also the owner is reported twice for one entry, once under each key. The
    // callback may change keys, but must leave the lists as they are.
    jpatcher_each([&](_jpatcher* x) {
        for (long i = 0; _dictionary* const entry = entry_at(x, i); ++i)
            for (symbol* const key : {"object"_sym, "owner"_sym})
                if (object_in(entry, key) == object)
                    use(x, entry, key);
    });
}

static void forget(void*, symbol*, symbol* message, void* sender, void*) {
    if (message != "free"_sym)
        return;
    // A new object may get the same address. Were the old one still listed, watch would not attach
    // to it.
    s_watched.erase(sender);
    std::vector<symbol*> shown; // the patchers whose bar may name it
    each_mention(sender, [&](_jpatcher* x, _dictionary* entry, symbol* key) {
        // The entry and its text stay, only the reference goes. The patcher is told just when the
        // object is lost, not the owner.
        dictionary_deleteentry(entry, key);
        if (key == "object"_sym && !x->freeing)
            shown.push_back(jpatcher_patcherid(x));
    });
    // Only now, with the walk over, as listeners may add or dismiss entries. They may free
    // patchers too, so ids are kept rather than pointers, and an id without a patcher is skipped.
    for (symbol* const id : shown)
        if (_jpatcher* const x = jpatcher_frompatcherid(id))
            jpatcher_patchernotify(x, "obtrusiveerror"_sym);
}

// The class and its single instance are made at the first call. Null, as from an entry without an
// owner, is passed over.
static void watch(void* object) {
    if (!s_watcher) {
        zubclass* const c = class_new("obtrusiveerrorwatcher", nullptr, nullptr, sizeof(::object),
                                      nullptr, ATYPE_CANT, 0);
        class_addmethod(c, (method)forget, "notify", ATYPE_CANT, 0);
        s_watcher = (::object*)object_alloc(c);
    }
    // The insertion succeeds only the first time, so ten entries about one object attach the
    // watcher once, and the one detach in unwatch is enough.
    if (object && s_watcher && s_watched.insert(object).second)
        object_attach_byptr_register(s_watcher, object, "nobox"_sym);
}

// To be called when the entry is out of its list, else that entry still counts as a mention and
// the watcher stays attached. Null is treated as mentioned, so nothing is done for it.
static void unwatch(void* object) {
    bool mentioned = !object;
    if (object)
        each_mention(object, [&](_jpatcher*, _dictionary*, symbol*) { mentioned = true; });
    if (!mentioned && s_watched.erase(object))
        object_detach_byptr(s_watcher, object);
}

// The set is asked first, which saves the walk over all patchers for an object without notices.
// Entries that name it only as their owner don't count. The texts are interned, so they outlast
// the entries.
std::vector<symbol*> notices_about(void* object) {
    main_thread_only();
    std::vector<symbol*> all;
    if (s_watched.contains(object))
        each_mention(object, [&](_jpatcher*, _dictionary* entry, symbol* key) {
            const char* text = "";
            if (key == "object"_sym && !dictionary_getstring(entry, "message"_sym, &text))
                all.push_back(gensym(text));
        });
    return all;
}

// Goes outwards, as the text may have landed in a patcher around this one. The first entry with
// this text and no object gets it; one that has an object already keeps that.
void notice_isabout(_jpatcher* patcher, const char* text, void* object) {
    main_thread_only();
    for (_jpatcher* x = patcher; x; x = jpatcher_getparentpatcher(x))
        for (long i = 0; _dictionary* const entry = entry_at(x, i); ++i) {
            if (!jpatcher_match_obstrusive_cb(entry, text) || object_in(entry, "object"_sym))
                continue;
            dictionary_appendobject_flags(entry, "object"_sym, object, KFLAG_REF);
            watch(object);
            return jpatcher_patchernotify(x, "obtrusiveerror"_sym);
        }
}

// Dictionary lookups answer 0 on success, hence the negation. The texts must agree byte for byte.
long jpatcher_match_obstrusive_cb(_dictionary* entry, const char* text) {
    main_thread_only();
    const char* known = nullptr;
    return !dictionary_getstring(entry, "message"_sym, &known) && known && !strcmp(known, text);
}

// False when the patcher has it already.
static bool add_entry(_jpatcher* x, void* object, const char* text, void* owner, void* param,
                      const char* linktext, const char* hyperlink, symbol* dontshowid, bool warns) {
    if (!x->obtrusiveerrors && !(x->obtrusiveerrors = linklist_new()))
        return false;
    // Warnings form the front of the list. With two of them and three other entries the loop ends
    // at place 5 with warnings 2: a new warning goes in at index 2, behind the older ones, and
    // anything else at 5, the end. A text that is there already ends it before anything is
    // allocated.
    long place = 0, warnings = 0;
    for (; _dictionary* const entry = entry_at(x, place); ++place) {
        if (jpatcher_match_obstrusive_cb(entry, text))
            return false;
        warnings += dictionary_hasentry(entry, "warning"_sym);
    }
    _dictionary* const entry = dictionary_new();
    if (!entry)
        return false;
    // A reference only: dismissing frees the entry and still sends the owner a message afterwards.
    if (object)
        dictionary_appendobject_flags(entry, "object"_sym, object, KFLAG_REF);
    if (owner)
        dictionary_appendobject_flags(entry, "owner"_sym, owner, KFLAG_REF);
    dictionary_appendlong(entry, "param"_sym, (long)param);
    dictionary_appendstring(entry, "message"_sym, text);
    if (linktext)
        dictionary_appendstring(entry, "linktext"_sym, linktext);
    if (hyperlink)
        dictionary_appendstring(entry, "hyperlink"_sym, hyperlink);
    if (dontshowid)
        dictionary_appendsym(entry, "dontshowid"_sym, dontshowid);
    if (warns)
        dictionary_appendlong(entry, "warning"_sym, 1);
    linklist_insertindex(x->obtrusiveerrors, entry, warns ? warnings : place);
    for (void* const watched : {object, owner})
        watch(watched);
    return true;
}

// The view that shows it, unless it was there before.
static void* show_text(void* patcher, void* object, const char* text, void* owner, void* param,
                       const char* linktext, const char* hyperlink, symbol* dontshowid,
                       bool warns) {
    main_thread_only();
    if (!text)
        return nullptr;
    void* const view = jpatcher_getview(patcher, GETVIEW_VISIBLE | GETVIEW_FRAMED | GETVIEW_PARENT);
    if (!view) {
        // No bar can show it, so it is posted, and no entry is kept: the same text is posted again
        // each time.
        if (object)
            object_error((::object*)object, "%s", text);
        else
            error("%s", text);
        return nullptr;
    }
    // The view may belong to a patcher around the one passed in, and the entry goes where the view
    // is.
    auto* const x = (_jpatcher*)patcherview_get_patcher(view);
    if (!add_entry(x, object, text, owner, param, linktext, hyperlink, dontshowid, warns))
        return nullptr;
    // A listener may close the view or free the patcher. The view is handed back only while it is
    // still in the list, since a caller sends it a message.
    const WalkedPatcher walked(x);
    jpatcher_patchernotify(x, "obtrusiveerror"_sym);
    return walked.there() && linklist_objptr2index(x->views, view) >= 0 ? view : nullptr;
}

// One that comes again and again doesn't bring the window to the front each time.
void jpatcher_error_obtrusive_owner(void* patcher, void* object, const char* text, void* owner,
                                    void* param, const char* linktext, const char* hyperlink,
                                    symbol* dontshowid) {
    if (void* const view =
            show_text(patcher, object, text, owner, param, linktext, hyperlink, dontshowid, false))
        object_method(view, "vis"_sym);
}

void jpatcher_notice(void* patcher, void* object, const char* text) {
    show_text(patcher, object, text, nullptr, nullptr, nullptr, nullptr, nullptr, false);
}

void jpatcher_warning(void* patcher, void* object, const char* text) {
    show_text(patcher, object, text, nullptr, nullptr, nullptr, nullptr, nullptr, true);
}

void patcher_tellunsaved(void* patcher, const char* name, long code) {
    char text[2048];
    // Cut after 2047 bytes. Withdrawing it later takes the same text, so the same name and reason.
    snprintf(text, sizeof text, format_tr("%s can't be saved%s."), name, str_tr(disk_reason(code)));
    jpatcher_warning(patcher, patcher, text);
}

// Looks outwards, as show_text may have put the text into a surrounding patcher. It ends at the
// first match, because clearing changes the list and may call the owner, after which the walk
// could not go on.
void jpatcher_withdraw(void* patcher, const char* text) {
    main_thread_only();
    for (auto* x = (_jpatcher*)patcher; x; x = jpatcher_getparentpatcher(x))
        for (long i = 0; _dictionary* const entry = entry_at(x, i); ++i)
            if (jpatcher_match_obstrusive_cb(entry, text))
                return jpatcher_clear_obtrusiveerror(x, i);
}

void jpatcher_error_obtrusive(void* patcher, void* object, const char* text, const char* linktext,
                              const char* hyperlink, symbol* dontshowid) {
    main_thread_only();
    jpatcher_error_obtrusive_owner(patcher, object, text, nullptr, nullptr, linktext, hyperlink,
                                   dontshowid);
}

void object_error_obtrusive(void* x, const char* format, ...) {
    main_thread_only();
    char text[2048];
    va_list values;
    va_start(values, format);
    vsnprintf(text, sizeof(text), format, values);
    va_end(values);
    // Without a box in a patcher there is no window to look for. The text is passed on as an
    // argument, not as the format, so a percent sign in it stays as it is.
    if (const _jbox* const box = jpatcher_getjboxfromobj(nullptr, x); box && box->patcher)
        jpatcher_error_obtrusive(box->patcher, x, text, nullptr, nullptr, nullptr);
    else
        object_error((object*)x, "%s", text);
}

template <class T> static void answer(T* place, T value) {
    if (place)
        *place = value;
}

static const char* text_in(_dictionary* entry, symbol* key) {
    const char* text = nullptr;
    return dictionary_getstring(entry, key, &text) ? nullptr : text;
}

long jpatcher_get_obtrusiveerror(void* patcher, long index, void** object, const char** text,
                                 void** owner, void** param, const char** linktext,
                                 const char** hyperlink, symbol** dontshowid) {
    main_thread_only();
    // The type is given because nullptr has one of its own, which would contradict that of the
    // place. These two are cleared even when there is no entry; the other places then keep what
    // they had.
    answer<void*>(object, nullptr);
    answer<const char*>(text, nullptr);
    _dictionary* const entry = entry_at((_jpatcher*)patcher, index);
    if (!entry)
        return KERR_GENERIC;
    // The entry holds the parameter as a number, which turns back into a pointer below.
    long value = 0;
    symbol* id = nullptr;
    dictionary_getlong(entry, "param"_sym, &value);
    dictionary_getsym(entry, "dontshowid"_sym, &id);
    answer(object, object_in(entry, "object"_sym));
    answer(owner, object_in(entry, "owner"_sym));
    answer(param, (void*)value);
    answer(text, text_in(entry, "message"_sym));
    answer(linktext, text_in(entry, "linktext"_sym));
    answer(hyperlink, text_in(entry, "hyperlink"_sym));
    answer(dontshowid, id);
    return KERR_NONE;
}

// The owner may do anything when it hears of it.
void jpatcher_clear_obtrusiveerror(void* patcher, long index) {
    main_thread_only();
    auto* const x = (_jpatcher*)patcher;
    if (!x || !x->obtrusiveerrors)
        return;
    const WalkedPatcher walked(x);
    if (_dictionary* const entry = entry_at(x, index)) {
        // Taken out but not freed yet. Whoever is called from here on can't find it again, and
        // unwatch doesn't count it as a mention.
        linklist_chuckindex(x->obtrusiveerrors, index);
        // Both must be read before the entry is freed.
        void *const object = object_in(entry, "object"_sym), *const owner =
                                                                 object_in(entry, "owner"_sym);
        void* param = nullptr;
        dictionary_getlong(entry, "param"_sym, (long*)&param);
        object_free(entry);
        unwatch(object);
        // One object in both parts was dealt with by the call before.
        if (owner != object)
            unwatch(owner);
        if (owner)
            object_method(owner, "errordismissed"_sym, param);
    }
    if (walked.there())
        jpatcher_patchernotify(x, "obtrusiveerror"_sym);
}

void jpatcher_clearall_obtrusiveerrors(void* patcher) {
    main_thread_only();
    auto* const x = (_jpatcher*)patcher;
    // Index 0 each time, since the others move up. They go one by one so that each owner hears of
    // it, and an entry added meanwhile goes too.
    while (entry_at(x, 0))
        jpatcher_clear_obtrusiveerror(x, 0);
    // The field is emptied first, so the list can't be reached through the patcher while it is
    // freed.
    if (x && x->obtrusiveerrors)
        object_free(std::exchange(x->obtrusiveerrors, nullptr));
}

void jpatcher_obtrusiveerror_linkclicked(void* patcher, const char*, const char* target) {
    main_thread_only();
    constexpr char scheme[] = "zub:", own[] = "patcher:";
    void* const application = "zub"_sym->thing;
    // All that follows the prefix is one message name, spaces included, and has no arguments:
    // "patcher:save" sends save.
    if (target && patcher && !strncmp(target, own, strlen(own)))
        object_method(patcher, gensym(target + strlen(own)));
    if (!target || !application || strncmp(target, scheme, strlen(scheme)))
        return;
    long count = 0;
    atom* atoms = nullptr;
    if (atom_setparse(&count, &atoms, target + strlen(scheme)))
        return;
    // For "zub:open 3" there are two atoms: the first names the message, and count - 1 leaves one
    // argument. A target that starts with a number sends nothing.
    if (count > 0 && atoms->type == ATYPE_SYM)
        object_method_typed(application, atoms->value.as_sym, count - 1, atoms + 1, nullptr);
    sysmem_freeptr(atoms);
}

// --- Messages of the patcher

static void show_atoms(_jpatcher* x, long count, atom* atoms, const char* link) {
    // The text is allocated by atom_gettext and has to be freed here, whether it was shown or not.
    long size = 0;
    char* text = nullptr;
    if (!atom_gettext(count, atoms, &size, &text,
                      ATOM_GETTEXT_SYM_NO_QUOTE | ATOM_GETTEXT_NO_ESCAPE) &&
        text)
        jpatcher_error_obtrusive(x, nullptr, text, nullptr, link, nullptr);
    sysmem_freeptr(text);
}

extern "C" {
void jpatcher_error(_jpatcher* x, symbol*, long count, atom* atoms) {
    show_atoms(x, count, atoms, nullptr);
}

void jpatcher_error_with_link(_jpatcher* x, symbol*, long count, atom* atoms) {
    // The last atom is the link and those before it are the text: of three atoms, two are shown.
    if (count > 0)
        show_atoms(x, count - 1, atoms, atom_getsym(atoms + count - 1)->name);
}
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
