// What patchers put on the clipboard and find there: boxes as JSON text, which may be compressed,
// or as the messages of an old text file; attributes; other text; images. The object "clipboard"
// only carries these functions as its messages. It has no state, so the first argument is never
// used.
//
// Main thread. Results are 0 or an error.
#pragma once

#include "kernel/object/owned.h"
#include "zub/sysmem.h"

#include <functional>

struct _dictionary;
struct _jpatcher;
struct binbuf;
struct symbol;
struct t_jsurface;

enum { // what the clipboard holds
    CLIPBOARD_TEXT = 1,
    CLIPBOARD_BINBUF = 2,     // a text, as the next one
    CLIPBOARD_DICTIONARY = 4, // boxes
    CLIPBOARD_IMAGE = 8,
    CLIPBOARD_ATTRIBUTES = 16, // a text, too
    CLIPBOARD_OTHER = 256,     // never an answer: a text of no other kind
};

extern "C" {
void clipboard_initclass();

// Asked whenever a menu opens: the clipboard is read once after each change.
long jclipboard_datatypes();
long clipboard_datatypes(void* x);
long clipboard_hasdatatype(void* x, long types); // 1 when it holds any of them
long clipboard_objectcount(void* x);             // 2 stands for more, too

long clipboard_todictionary(void* x, _dictionary** d); // the caller's
long clipboard_fromdictionary(void* x, _dictionary* d);
long clipboard_fromdictionary_compress(void* x, _dictionary* d, long compress);
// `flag` asks to make a whole patcher of loose boxes, and answers whether the text was one.
long clipboard_tobinbuf(void* x, binbuf* messages, short* flag);
void clipboard_frombinbuf(void* x, binbuf* messages);
void clipboard_getcopytext(void* x, sysmem_handle text);

// By type: an image, or else the text.
long clipboard_getdatasize(void* x, long type);
long clipboard_getdata(void* x, void* handle, long type);
long clipboard_setdata(void* x, long size, long type, const char* text);
long clipboard_getimage(void* x, t_jsurface** surface);
long clipboard_clear(void* x); // has no effect

void clipboard_newfrom(void* x); // opens what it holds in a new window
// In whose folder those boxes find their files, too. `copies` is what was put there.
void clipboard_copiedfrom(_jpatcher* x, long count, const atom* boxes, _dictionary* copies);
void clipboard_bringfiles(_jpatcher* x); // the boxes are about to be pasted there
}

// Boxes that were cut, just after they were copied, with what no text can tell: they go on where
// they are pasted first. The second is null once that is done, or they are back, or something else
// lies on the clipboard.
void clipboard_moves(const _jpatcher* from, std::vector<symbol*> ids, Owned<_dictionary> boxes);
Owned<_dictionary> clipboard_takemoved();
bool clipboard_isbackin(const _jpatcher* x);     // undo has brought them back there, until then
bool clipboard_movesfrom(const symbol* patcher); // by its id, as it may have gone
// Undo of that pasting lets them go on once more, as they are then: their records, until something
// else lies on the clipboard. `move` is the name under "##move##". A log that is read tells of
// other ones, though the program that wrote it may be this one.
_dictionary* clipboard_moved(const symbol* move);
void clipboard_setpasted(const symbol* move, bool pasted);
bool clipboard_haslanded(); // those that lie there have gone on somewhere, or are back

// For pasting it once: many boxes come out of the text one after the other. The dictionary goes
// when the function returns.
long clipboard_usedictionary(const std::function<void(_dictionary*)>& use);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
