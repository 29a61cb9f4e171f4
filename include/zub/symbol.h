// Names: one permanent record for each text, so that names are compared by pointer.
//
// Any thread; looking up takes no lock. Symbols are never freed and never move.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

// Symbols that messages name all the time. They are valid once mess_init has run.
extern symbol* ps_int;
extern symbol* ps_float;
extern symbol* ps_bang;
extern symbol* ps_list;
extern symbol* ps_symbol;
extern symbol* ps_anything;
extern symbol* ps_set;
extern symbol* ps_in1;
extern symbol* ps_in2;
extern symbol* ps_ft1;
extern symbol* ps_ft2;
extern symbol* ps_assist;
extern symbol* ps_dblclick;
extern symbol* ps_click;
extern symbol* ps_enable;
extern symbol* ps_update;
extern symbol* ps_monitor;
extern symbol* ps_; // the empty symbol

// The symbol of a text, made when it is new; null when memory runs out. Texts are kept up to 32767
// bytes.
symbol* gensym(const char* text);

// The symbol of a text, or null when there is none; then *chain receives the text's chain.
symbol* lookupsym(const char* text, long* chain);
uint64_t rawhash(const char* text);

void mess_init(void); // main thread, before everything else
void symbols_init(void);
long symtab_total(void); // posts the number of static symbols, returns the number of all

// While in use, a name that begins with exactly three dashes begins with the context's three digits
// instead. Set from the main thread.
void utils_setcontext(void* unused, long number);
long utils_usecontext(short on); // returns the state before
long utils_getcontextnumber(void);
long utils_contextinuse(void);

// What a symbol atom "$N..." stands for: the text of argument N, then the rest of the symbol, which
// is given without its dollar sign. Null when there is no such argument.
symbol* getdollsym(symbol* name, long argc, const atom* argv);

long symbol_compare(const symbol* a, const symbol* b); // 1 unless a sorts after b
long symbolarray_sort(long count, symbol** symbols);
symbol* symbol_stripquotes(symbol* name);

// Post the text of a symbol from the main thread, at once or as soon as it gets there.
void error_sym(void* x, symbol* text);
void post_sym(void* x, symbol* text);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
