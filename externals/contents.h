// What objects have in common whose contents people read as a text: they go to files and back, a
// double click opens them in the text editor, and the patcher keeps them. Main thread.
#pragma once

#include "places.h"
#include "zub.h"

#include <stdatomic.h>
#include <stdbool.h>
#include <string.h>

// A file as it was when contents were last read from it or written there.
typedef struct knownfile {
    symbol* name; // whole
    uint32_t sum; // see objectfiles_sum
} knownfile;

typedef struct knownfiles {
    knownfile own; // see `own` below
    knownfile last;
    bool missed; // there was no such file as `own` when the owner began
} knownfiles;

// A part of contents that several owners may have in common.
typedef struct sharing {
    knownfiles known;
    struct contents* open; // of the owner whose editor shows them, or null
    long owners;
    long leaving; // of them: see contents_arekept
} sharing;

typedef struct contents {
    void* owner;
    // The text is a new handle for the caller, or null.
    sysmem_handle (*gettext)(void* owner);
    // `file`: where the text was read, or null. Ends with contents_tellchange for all whose
    // contents these are: the patcher may be about to be saved, or to close, and asks whether it
    // has changed.
    void (*settext)(void* owner, const char* text, long length, symbol* file);
    // Takes over only what the editor has changed since it showed `old`, as messages have changed
    // more meanwhile. Null: all is replaced.
    void (*merge)(void* owner, const char* old, const char* text, long length);
    sharing* sharing;  // or null
    const char* embed; // points to 0 when the patcher doesn't keep them. Null: it does
    symbol* name;      // by which others may share them; or null
    symbol* place;     // the last file that was read, by a name that holds in other patchers, too
    symbol* own; // the file that the owner begins with, unless the patcher keeps others; or null
    _Atomic(symbol*)* file; // the owner's: of a file that holds the same, or null
    knownfiles known;       // else that of `sharing`
    void* editor;
    bool leaves;        // with its patcher
    atomic_char edited; // through this owner: SHAREDDATA_CHANGED or SHAREDDATA_EDITED
} contents;

enum { CONTENTS_FILETYPE = 0x54455854 }; // "TEXT"

// A change that is told a little later, on the main thread: whether it is one of the document, or
// came while that was opened.
typedef struct change {
    qelem* tells;
    atomic_bool edits;
} change;

// Any thread, after each change, which is told later.
static inline void change_note(change* c) {
    if (!c->edits && !eventcontext_isloading())
        c->edits = true;
    qelem_set(c->tells);
}

// The same for contents that have a name.
static inline void contents_notechange(contents* c, change* shared) {
    char before = c->edited, now = before;
    if (before != SHAREDDATA_EDITED)
        now = (char)shareddata_kindofedit();
    while (before < now && !atomic_compare_exchange_weak(&c->edited, &before, now))
        ;
    change_note(shared);
}

// For whoever tells it: true for an edit.
static inline bool change_take(change* c) {
    qelem_unset(c->tells);
    return atomic_exchange(&c->edits, false);
}

// The file of an owner through which contents were edited goes on with them.
static inline void contents_takeedits(contents* c) {
    char edited = atomic_exchange(&c->edited, SHAREDDATA_UNCHANGED);
    if (edited == SHAREDDATA_EDITED)
        shareddata_edited(c->owner, c->name);
    else if (edited)
        shareddata_changed(c->owner, c->name);
}

// Marks the owner's patcher as changed when it was edited, and tells who listens to the owner,
// which these may free.
static inline void contents_tellchange(contents* c, bool edited) {
    void* box = NULL;
    contents_takeedits(c);
    object_obex_lookup(c->owner, gensym("#B"), &box);
    if (box && edited && (!c->embed || *c->embed) && !shareddata_isown(c->owner, c->name))
        object_method(box, gensym("contentschanged"));
    object_notify(c->owner, common_sym(modified), NULL);
}

static inline void contents_init(contents* c, void* owner, sysmem_handle (*gettext)(void*),
                                 void (*settext)(void*, const char*, long, symbol*)) {
    *c = (contents){.owner = owner, .gettext = gettext, .settext = settext};
}

static inline void contents_share(contents* c, sharing* with, symbol* name) {
    c->sharing = with;
    c->name = name;
    ++with->owners;
}

// For "isshared": they stay when this owner goes.
static inline long contents_isshared(const contents* c) {
    return c->sharing && c->sharing->owners > 1;
}

// For "holdshared" with 3: whether anybody has them who doesn't go with the patcher of this owner.
static inline bool contents_arekept(contents* c) {
    if (!c->leaves)
        ++c->sharing->leaving;
    c->leaves = true;
    return c->sharing->owners > c->sharing->leaving;
}

static inline void contents_closes(contents* c) {
    c->editor = NULL;
    if (c->sharing && c->sharing->open == c)
        c->sharing->open = NULL;
}

static inline void contents_free(contents* c) {
    void* editor = c->editor;
    contents_closes(c);
    if (c->sharing) {
        --c->sharing->owners;
        c->sharing->leaving -= c->leaves;
    }
    if (editor)
        freeobject(editor);
}

// The file counts as the last one that was read, while the contents stay as they are.
static inline void contents_know(contents* c, symbol* name) {
    char filename[PATH_NAME_SIZE] = "";
    t_pathid path = 0;
    if (name && *name->name && places_findfile(c->owner, name, filename, &path))
        c->place = places_lasting(name, path, filename, 0);
}

// --- Files that others may change, too

static inline symbol* contents_wholename(const char* filename, t_pathid path) {
    char whole[PATH_NAME_SIZE];
    return path_topathname(path, filename, whole) ? NULL : gensym(whole);
}

// Null when the owner doesn't find it.
static inline symbol* contents_find(contents* c, symbol* name) {
    char filename[PATH_NAME_SIZE];
    t_pathid path = 0;
    return name && *name->name && places_findfile(c->owner, name, filename, &path)
               ? contents_wholename(filename, path)
               : NULL;
}

static inline knownfiles* contents_known(contents* c) {
    return c->sharing ? &c->sharing->known : &c->known;
}

static inline void contents_setknown(contents* c, symbol* whole, uint32_t sum) {
    knownfiles* known = contents_known(c);
    *(whole && whole == contents_find(c, c->own) ? &known->own : &known->last) =
        (knownfile){whole, sum};
}

// Whether it finds another file by its name than others who share the contents.
static inline bool contents_hasother(contents* c) {
    symbol* own = contents_find(c, c->own);
    return own && own != contents_known(c)->own.name;
}

static inline bool contents_ischanged(contents* c, const char* filename, t_pathid path) {
    const knownfiles* known = contents_known(c);
    symbol* whole = contents_wholename(filename, path);
    if (whole && known->missed && !known->own.name && whole == contents_find(c, c->own))
        return objectfiles_sum(filename, path) != known->own.sum; // others have made it since
    if ((known->own.name || shareddata_isown(c->owner, c->name)) && contents_hasother(c) &&
        whole == contents_find(c, c->own))
        return true; // it never held these
    const knownfile* file = whole && known->own.name == whole    ? &known->own
                            : whole && known->last.name == whole ? &known->last
                                                                 : NULL;
    uint32_t now = file ? objectfiles_sum(filename, path) : 0;
    return now && now != file->sum;
}

// The file has just got what the owner holds. What it begins with and hasn't changed since comes
// from there again, as somebody may edit it.
static inline void contents_waswritten(contents* c, const char* filename, t_pathid path) {
    symbol* whole = contents_wholename(filename, path);
    uint32_t sum = objectfiles_sum(filename, path);
    objectfiles_waswritten(filename, path);
    contents_setknown(c, whole, sum);
    symbol* name = contents_find(c, c->own) == whole     ? c->own
                   : contents_find(c, c->place) == whole ? c->place
                                                         : NULL;
    if (!c->file || !whole || !name)
        return;
    *c->file = name; // first: messages on other threads take that away
    sysmem_handle now = c->gettext(c->owner);
    if (!now || objectfiles_sumoftext(*now, (long)sysmem_handlesize(now)) != sum)
        *c->file = NULL;
    if (now)
        sysmem_freehandle(now);
}

// Beside what the patcher keeps in place of the owner's file.
static inline void contents_appendknown(contents* c, _dictionary* d) {
    uint32_t sum = contents_known(c)->own.sum;
    if (c->own && (sum || strchr(c->own->name, '.'))) // else it is a mere name
        dictionary_appendlong(d, gensym("file sum"), sum);
}

static inline void contents_tellnewer(void* owner, symbol* file, long argc, atom* argv) {
    objectfiles_tellnewer(owner, file->name);
}

// The owner has begun with what the patcher has kept, as `d` says.
static inline void contents_begankept(contents* c, _dictionary* d) {
    char filename[PATH_NAME_SIZE];
    t_pathid path = 0;
    long before = 0;
    if (!c->own || !d || dictionary_getlong(d, gensym("file sum"), &before))
        return;
    dictionary_deleteentry(d, gensym("file sum")); // else the box would keep it for ever
    if (!places_findfile(c->owner, c->own, filename, &path)) {
        contents_known(c)->missed = true;
        contents_known(c)->own.sum = (uint32_t)before;
        return;
    }
    contents_setknown(c, contents_wholename(filename, path), (uint32_t)before);
    uint32_t now = objectfiles_sum(filename, path);
    if (!now || now == (uint32_t)before)
        return;
    sysmem_handle text = c->gettext(c->owner);
    bool same = text && objectfiles_sumoftext(*text, (long)sysmem_handlesize(text)) == now;
    if (text)
        sysmem_freehandle(text);
    if (same)
        contents_waswritten(c, filename, path);
    else // once its box is there
        defer_low(c->owner, (method)contents_tellnewer, gensym(filename), 0, NULL);
}

// For "read": see shared_refuses.
static inline bool contents_refusesfile(void* owner, const bool* held, symbol* name) {
    atom file;
    atom_setsym(&file, name);
    return name && *name->name ? shared_refuses(owner, held, "read", 1, &file)
                               : shared_isheld(held);
}

// Without a name the user is asked. False when nothing was read.
static inline bool contents_read(contents* c, symbol* name) {
    char filename[PATH_NAME_SIZE] = "";
    t_pathid path = 0;
    if (name && *name->name) {
        if (!places_findfile(c->owner, name, filename, &path)) {
            contents_known(c)->missed |= name == c->own;
            object_error(c->owner, "can't find the file %s", name->name);
            return false;
        }
    } else {
        uint32_t type = CONTENTS_FILETYPE;
        eventcontext_watch(c->owner);
        short cancelled = open_dialog(filename, &path, &type, &type, 1);
        if (!eventcontext_unwatch() || cancelled)
            return false;
    }
    sysmem_handle text;
    long size;
    if (readtohandle(filename, path, &text, &size))
        return false;
    char whole[PATH_NAME_SIZE];
    c->place = name && *name->name                       ? places_lasting(name, path, filename, 0)
               : !path_topathname(path, filename, whole) ? gensym(whole)
                                                         : NULL;
    contents_setknown(c, contents_wholename(filename, path), objectfiles_sumoftext(*text, size));
    c->settext(c->owner, *text, size, c->place);
    sysmem_freehandle(text);
    return true;
}

// What others have changed there since is kept beside it. False: it can't, and stays as it is.
static inline bool contents_mayreplace(contents* c, const char* filename, t_pathid path) {
    return !contents_ischanged(c, filename, path) ||
           objectfiles_keepnewer(c->owner, filename, path);
}

// False when nothing was written.
static inline bool contents_write(contents* c, symbol* name) {
    char filename[PATH_NAME_SIZE] = "";
    t_pathid path = 0;
    if (name && *name->name) {
        newfile_forobject(c->owner, name->name, filename, &path);
        if (!contents_mayreplace(c, filename, path))
            return false;
    } else {
        uint32_t type = CONTENTS_FILETYPE;
        eventcontext_watch(c->owner);
        short cancelled = saveasdialog_extended(filename, &path, &type, &type, 1);
        if (!eventcontext_unwatch() || cancelled)
            return false;
    }
    sysmem_handle text = c->gettext(c->owner);
    if (!text)
        return false;
    bool written = !writefromhandle(filename, path, text);
    sysmem_freehandle(text);
    if (written)
        contents_waswritten(c, filename, path);
    else if (!name || !*name->name)
        objectfiles_tellunsaved(c->owner, filename);
    return written;
}

// What the editor began with lies in the editor itself: whoever opens it again, after a crash or
// where an edit has made the owner anew, puts that back beside what was typed.
static inline void contents_setshown(contents* c, const char* text) {
    object_obex_store(c->editor, gensym("##shown##"), string_new(text));
}

// A new handle, or null.
static inline sysmem_handle contents_getfrom(contents* c, const char* key) {
    void* shown = NULL;
    object_obex_lookup(c->editor, gensym(key), &shown);
    const char* text = shown ? string_getptr(shown) : NULL;
    uint64_t size = text ? strlen(text) + 1 : 0;
    sysmem_handle copy = text ? sysmem_newhandle(size) : NULL;
    if (copy)
        memcpy(*copy, text, size);
    return copy;
}

// What it began with, or has saved in a file: giving up what was typed leads back there.
static inline void contents_marksaved(contents* c) {
    sysmem_handle text = c->editor ? contents_getfrom(c, "##shown##") : NULL;
    if (!text)
        return;
    object_obex_store(c->editor, gensym("##saved##"), string_new(*text));
    sysmem_freehandle(text);
}

// What stands in the editor, which showed `old`. Contents that nobody edited keep what came in the
// meantime, and what their text leaves out, such as the last digits of numbers.
static inline void contents_taketyped(contents* c, sysmem_handle old, const char* text,
                                      long length) {
    if (old && (long)strlen(*old) == length && !memcmp(*old, text, (size_t)length))
        return;
    void* box = NULL;
    object_obex_lookup(c->owner, gensym("#B"), &box);
    if (box && (!c->embed || *c->embed))
        object_method(box, gensym("storedbyhand"));
    c->edited = SHAREDDATA_EDITED; // also when a timer takes it
    sysmem_handle now = old && c->merge ? c->gettext(c->owner) : NULL;
    bool changed = now && !sysmem_nullterminatehandle(now) && strcmp(*now, *old) != 0;
    if (now)
        sysmem_freehandle(now);
    if (changed)
        c->merge(c->owner, *old, text, length);
    else
        c->settext(c->owner, text, length, NULL);
}

// What the patcher doesn't keep would be gone with it: the editor saves it in the file that it came
// from, and asks when it closes.
static inline void contents_setfile(contents* c) {
    char filename[PATH_NAME_SIZE] = "";
    t_pathid path = 0;
    symbol* name = c->place ? c->place : c->own;
    if (c->embed && !*c->embed && name && *name->name &&
        places_findfile(c->owner, name, filename, &path) && path < 0) // in no collective
        object_method(c->editor, gensym("filename"), filename, (long)path);
}

static inline bool contents_asks(contents* c) {
    symbol* file = c->editor ? object_attr_getsym(c->editor, gensym("filepath")) : NULL;
    return c->embed && !*c->embed && file && *file->name;
}

// For "okclose".
static inline void contents_okclose(contents* c, short* answer) {
    if (contents_asks(c))
        *answer = 0; // ask
}

// Nothing happens while there is no text editor.
static inline void contents_edit(contents* c, const char* title) {
    if (c->sharing && c->sharing->open)
        c = c->sharing->open;
    if (c->editor) {
        object_attr_setchar(c->editor, gensym("visible"), 1);
        return;
    }
    c->editor = object_new(gensym("nobox"), gensym("jed"), c->owner, 1);
    if (!c->editor)
        return;
    object_attr_setsym(c->editor, gensym("title"), gensym(title));
    object_attr_setchar(c->editor, gensym("scratch"), 1);
    sysmem_handle text = c->gettext(c->owner);
    if (text) {
        sysmem_nullterminatehandle(text);
        object_method(c->editor, gensym("settext"), *text, gensym("utf-8"));
        contents_setshown(c, *text);
        contents_marksaved(c);
        sysmem_freehandle(text);
    }
    if (c->sharing)
        c->sharing->open = c;
    contents_setfile(c);
    object_method(c->editor, gensym("openwindow"));
}

// For "edclose".
static inline void contents_edclose(contents* c, char** text, long length) {
    if (!c->editor)
        return;
    // Saved, which has taken it, or given up. Saving the patcher may have taken that.
    bool done = contents_asks(c) && !object_attr_getchar(c->editor, gensym("dirty"));
    sysmem_handle old = contents_getfrom(c, "##shown##");
    sysmem_handle saved = done ? contents_getfrom(c, "##saved##") : NULL;
    contents_closes(c);
    if (saved)
        contents_taketyped(c, old, *saved, (long)strlen(*saved));
    else if (!done)
        contents_taketyped(c, old, *text, length);
    if (old)
        sysmem_freehandle(old);
    if (saved)
        sysmem_freehandle(saved);
}

// For "taketext": the patcher is about to be saved, or the owner to leave its contents to others.
// The editor goes on from there. Nonzero when the owner refuses the text, which none of these does.
static inline long contents_taketext(contents* c) {
    char* text = NULL;
    if (c->editor)
        object_method(c->editor, gensym("gettext"), &text);
    if (!text)
        return 0;
    sysmem_handle old = contents_getfrom(c, "##shown##");
    contents_setshown(c, text);
    if (!c->embed || *c->embed) // else the patcher's file won't have it
        object_method(c->editor, gensym("textwastaken"));
    contents_taketyped(c, old, text, (long)strlen(text));
    if (old)
        sysmem_freehandle(old);
    sysmem_freeptr(text);
    return 0;
}

// For "eddidsave": the editor has saved its text in a file, and counts as saved. So the owner takes
// it, too, and its patcher. False when somebody who hears of that has freed the owner.
static inline bool contents_eddidsave(contents* c, const char* filename, t_pathid path) {
    eventcontext_watch(c->owner);
    contents_taketext(c);
    if (!eventcontext_unwatch())
        return false;
    contents_marksaved(c);
    contents_waswritten(c, filename, path);
    return true;
}

// For "appendtodictionary": true when the file has contents of its own, which `d` holds then.
static inline bool contents_appendown(contents* c, _dictionary* d) {
    contents_takeedits(c);
    return shareddata_append(c->owner, c->name, d);
}

// Whether the object is made because its box got another text.
static inline bool contents_arenamedanew(void) {
    _dictionary* old = gensym("__newobj_old_object__")->thing;
    return old && !dictionary_hasentry(old, gensym("newobj_old_object_sametext"));
}

// What an object of this class wrote with "appendtodictionary" and what the new one shall begin
// with: from the file, or from the object whose box was typed over. Null: nothing.
static inline _dictionary* contents_saved(const char* classname) {
    _dictionary* old = gensym("__newobj_old_object__")->thing;
    symbol* name = NULL;
    void* d = NULL;
    if (!old)
        return gensym("#D")->thing;
    dictionary_getsym(old, gensym("newobj_old_object_classname"), &name);
    if (name == gensym(classname))
        dictionary_getdictionary(old, gensym("newobj_old_object_dictionary"), &d);
    return d;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
