// The text of a box: its characters, how they are laid out and how they can be edited. Made with
// the class "textfield" (owner box as first atom), which the box does in jbox_new and undoes in
// jbox_free.
//
// Main thread, but setting and measuring the text: any thread, one at a time.
#pragma once

#include "zub/geometry.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct _jbox _jbox;

void textfield_initclass(void);

object* textfield_get_owner(void* field);
long textfield_get_textcolor(void* field, _jrgba* color);
long textfield_set_textcolor(void* field, const _jrgba* color);
long textfield_get_bgcolor(void* field, _jrgba* color);
long textfield_set_bgcolor(void* field, const _jrgba* color);
// Any of the results may be null.
long textfield_get_textmargins(void* field, double* left, double* top, double* right,
                               double* bottom);
long textfield_set_textmargins(void* field, double left, double top, double right, double bottom);
symbol* textfield_get_emptytext(void* field); // shown while there is no text
long textfield_set_emptytext(void* field, symbol* text);

// char textfield_get_editonclick(field), long textfield_set_editonclick(field, value), and so on.
#define TEXTFIELD_FLAGS(X)                                                                         \
    X(editonclick)                                                                                 \
    X(selectallonedit)                                                                             \
    X(noactivate)                                                                                  \
    X(readonly)                                                                                    \
    X(wordwrap)                                                                                    \
    X(useellipsis)                                                                                 \
    X(autoscroll)                                                                                  \
    X(wantsreturn)                                                                                 \
    X(wantstab)                                                                                    \
    X(underline)                                                                                   \
    X(justification) /* as for text layouts */                                                     \
    X(autofixwidth)
#define X(name)                                                                                    \
    char textfield_get_##name(void* field);                                                        \
    long textfield_set_##name(void* field, char value);
TEXTFIELD_FLAGS(X)
#undef X

// Sizes the box's rectangle `name` to its text, from `minwidth` to `maxwidth` wide.
void textfield_sizeboxtofittext(void* field, symbol* name, double minwidth, double maxwidth);
// How wide the box may grow in that view while its text is typed.
double jbox_maxonscreenwidth_forview(_jbox* box, void* view);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
