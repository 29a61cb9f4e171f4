// The record of a text editor window, for the files of its class.
#pragma once

#include "files/paths/filestamp.h"
#include "ui/editors/JedFrameComponent.h"
#include "ui/editors/jed.h"
#include "zub/geometry.h"
#include "zub/path.h"

struct _linklist;

struct jed {
    object ob;
    void* obex;
    object* owner; // may be null
    object* window;
    JedFrameComponent* frame;
    symbol *filename, *title; // or the empty symbol
    _rect rect;               // while neither owner nor window know one
    symbol* fontname;
    double fontsize;   // points
    symbol* syntax;    // the one that the text is coloured by
    _linklist* errors; // dictionaries, one for each annotation, in their order
    long lineends;     // of its file, for sysfile_writetextfile
    symbol* encoding;  // of its file
    t_pathid path;
    FileStamp stamp; // of its file when it was last read or written
    int8_t dirty, visible, scratch;
    int8_t marked;   // its file begins with a byte order mark
    int8_t fontface; // 1 bold, 2 italic, 3 both
};

inline JedTextEditor& text_editor(jed* x) {
    return x->frame->getTextEditor();
}
inline JedCodeEditorComponent& code_editor(jed* x) {
    return text_editor(x).getCodeEditor();
}

// The text in a new handle, with a zero byte behind its `length` bytes; null when memory runs out.
char** jed_texthandle(jed* x, long* length);
void jed_openexternaleditor(jed* x); // frees the window, unless the user wants to keep it
void jed_updatesyntax(jed* x);
void jed_setfile(jed* x, const char* name, long path);
bool jed_filediffers(jed* x); // somebody else has written its file
void jed_savelocation(jed* x, symbol* name);
void jed_close(jed* x);
symbol* jed_getdefaultfontname(); // fixed-width

void jed_addcommands(zubclass* c);
void jed_addfilemessages(zubclass* c);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
