// The steps of loading and saving patchers.
#pragma once

#include "files/paths/filestamp.h"
#include "files/types/filetype.h"
#include "zub/jpatcher.h"

#include <cstdint>
#include <initializer_list>
#include <vector>

// While boxes are made for a patcher: "#P" is bound to it, and its folder is searched for files.
class Making {
public:
    explicit Making(_jpatcher* x);
    ~Making();
    Making(const Making&) = delete;

private:
    void* patcher;
    short folder;
    bool inproject;
};

enum : uint32_t { TYPE_SNIPPET = filetype("mSnp"), TYPE_DEVICE = filetype("kdev") };

// A dictionary for a file, or for one thread: it takes no locks. Null when memory runs out.
_dictionary* new_record();

// Give a dictionary records that it owns from then on. Those that it can't take, as memory has run
// out, are freed.
bool add_record(_dictionary* d, symbol* key, _dictionary* record);
bool add_records(_dictionary* d, symbol* key, long count, atom* records);

symbol* text_at(_dictionary* d, symbol* key); // or the empty symbol

// Deletes those that are there.
void forget_entries(_dictionary* d, std::initializer_list<symbol*> keys);

// Puts the arguments with which the patcher was made in place of "#1" and its like.
void replace_placeholders(_dictionary* d, void* patcher);

// A new box put other values in place of those in its record. Gives the record its text back.
void restore_placeholders(_dictionary* d);

// Its file when it was last read or written.
struct ReadFile {
    FileStamp stamp;
    FileStamp seen;    // of what has taken its place, once somebody has looked at that
    bool gone = false; // nothing has, and that was noticed
    bool lost = false; // the open patcher is the only copy, which nobody has given up
};

// Somebody begins to type into the box, or ends: parts that show it, or that it shows, stay as they
// are meanwhile, whatever becomes of their files.
void parts_hold(const _jbox* typed, bool on);
// The same for a text beside patchers: an inspector's would go with the boxes that it is about.
void parts_holdall(bool on);
bool parts_areheld(); // somebody types

extern "C" {
// Whether somebody else has written the file of the document in which the patcher is.
bool jpatcher_filediffers(_jpatcher* x);
// Whoever deletes the file of an open document, or writes a picture or another patcher over it,
// leaves that as the only copy: it counts as edited until the file is back. A newer version of it
// doesn't matter. What shows a part whose file is gone only says so.
void jpatcher_noticelostfile(_jpatcher* x);

// --- Loading

// With those of a saved one, {"patcher": ...}, which this changes. No cord may lead to the
// patcher's box yet.
void jpatcher_replacecontents(_jpatcher* x, _dictionary* whole);
bool jpatcher_isreplaced(const _jpatcher* x); // its new boxes are being made right now
// Stands in for a box whose class is missing, and keeps its dictionary.
_jbox* jpatcher_makejuibogus(_jpatcher* x, symbol* classname, _dictionary* box);
// Moves a new box by the paste offset, and makes it known.
void jpatcher_finishnewbox(_jpatcher* x, _jbox* box);
// What no part of the program reads from a file goes back into the next one.
void jpatcher_keepentries(_jpatcher* x, _dictionary* d);
void jpatcher_appendkeptentries(_jpatcher* x, _dictionary* d);
void jbox_keepentries(_jbox* x, _dictionary* d);
void jbox_appendkeptentries(_jbox* x, _dictionary* d);
void jpatchline_keepentries(_jpatchline* x, _dictionary* d);
void jpatchline_appendkeptentries(_jpatchline* x, _dictionary* d);
void jpatcher_toolbarmods_fromdictionary(_jpatcher* x, _dictionary* d);
// `conflicts` is set to 1 when a style is already known with other values.
void jpatcher_definestylesfromdictionary(_jpatcher* x, _dictionary* d, long* conflicts);
// While it lives, boxes that come with such a style can get the looks that it gave them.
class StyleConflicts {
public:
    StyleConflicts();
    ~StyleConflicts();
    StyleConflicts(const StyleConflicts&) = delete;

private:
    struct _hashtab* const outer; // patchers hold patchers
};
void jpatcher_checkstylename(_jpatcher* x, _jbox* box);

// Which version wrote the patcher that is being pasted.
long jpatcher_dictionary_modernui(_dictionary* d); // null: the one that is being pasted
long jpatcher_dictionary_version();
_dictionary* jpatcher_fallback_version();

// --- Saving. "marked only" writes the boxes and cords that carry the current mark.

// Before a file is written: for the boxes of all patchers in it.
void jpatcher_savebang(void* patcher);
long jpatcher_doappendboxestodictionary(_jpatcher* x, _dictionary* d, long markedonly);
long jpatcher_doappendlinestodictionary(_jpatcher* x, _dictionary* d, long markedonly);
long jpatcher_appendboxestodictionary(_jpatcher* x, _dictionary* d, long count, atom* boxes);
long jpatcher_appendlinestodictionary(_jpatcher* x, _dictionary* d, long count, atom* boxes);
long jpatcher_doappenddependencycachetodictionary(_jpatcher* x, _dictionary* d, long filter);
void jpatcher_boxstyles_appendtodictionary(_jpatcher* x, _dictionary* d);
void jpatcher_appendstyles(_jpatcher* x, _dictionary* d, const std::vector<symbol*>& names);
long jpatcher_appendboxstyletodictionary(_jpatcher* x, symbol* name, atom* style);
void jpatcher_toolbarmods_appendtodictionary(_jpatcher* x, _dictionary* d);
long jpatcher_appendappversiontodictionary(_dictionary* d);
long jpatcher_appendclassnamespacetodictionary(_jpatcher* x, _dictionary* d);

// What the font number of an old text file means.
long jpatcher_getboxfont(_jpatcher* x, long number, double* size, symbol** name);

// --- Replacing boxes

// `atoms` is a dictionary with one box under "boxes", and the boxes that it replaces. They hand
// their id, name, place, order and cords on.
long jpatcher_replace(_jpatcher* x, symbol* selector, long count, atom* atoms);
long jpatcher_remove(_jpatcher* x, symbol* selector, long count, atom* atoms);
// From and to which box, as objects or counted from the bottom of the stack, and which ports.
long jpatcher_connect(_jpatcher* x, symbol* selector, long count, atom* atoms);
_jpatchline* jpatcher_doconnectobj(_jpatcher* x, _jbox* from, long outlet, _jbox* to, long inlet);
long jpatcher_connectobj(_jpatcher* x, _jbox* from, long outlet, _jbox* to, long inlet,
                         void* ignored, long color, long hidden);
// With the looks that jpatchline_getformatting took from another cord.
long jpatcher_connectobj_withlineformat(_jpatcher* x, _jbox* from, long outlet, _jbox* to,
                                        long inlet, _dictionary* formatting);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
