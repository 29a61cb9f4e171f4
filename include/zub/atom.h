// Atoms: setting, reading and classifying single values, and arguments picked out of a list.
//
// Any thread. An atom owns nothing: whoever put an object into it decides when that is freed.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

// Return KERR_INVALID_PTR for a null atom.
long atom_setlong(atom* a, int64_t value);
long atom_setfloat(atom* a, double value);
long atom_setsym(atom* a, symbol* value);
long atom_setobj(atom* a, void* value);

// What the atom doesn't hold reads as 0, the empty symbol (never null) or null. Symbols are read as
// numbers; those that aren't post a warning.
int64_t atom_getlong(const atom* a);
double atom_getfloat(const atom* a);
symbol* atom_getsym(const atom* a); // of a string object, the symbol of its text
void* atom_getobj(const atom* a);
long atom_getcharfix(const atom* a); // 0 to 255; floats run from 0 to 1
long atom_gettype(const atom* a);

// Read the argument at an index into a variable that holds the default. KERR_GENERIC when it isn't
// there; the default then stays.
long atom_arg_getlong(int64_t* value, long index, long ac, const atom* av);
long atom_arg_getfloat(float* value, long index, long ac, const atom* av);
long atom_arg_getdouble(double* value, long index, long ac, const atom* av);
long atom_arg_getsym(symbol** value, long index, long ac, const atom* av);

// 1 or 0. An object in the atom must be a live one, or null.
long atomisstring(const atom* a);
long atomisatomarray(const atom* a);
long atomisdictionary(const atom* a);

// A string object in the atom becomes the symbol of its text and is freed.
void string_toatom(atom* a);

// The caller's buffer, or a new block when the buffer is too small: null when memory runs out.
// Hand the result to atom_dynamic_end afterwards.
atom* atom_dynamic_start(atom* buffer, long capacity, long count);
void atom_dynamic_end(atom* buffer, atom* used);

void atom_copy(long count, const atom* source, atom* destination); // the ranges may overlap

// The object in the atom when it lives and its class has this name, else null.
void* atom_getobjclass(const atom* a, symbol* classname);

// The function with which the object really answers the message, or null.
method my_object_getmethod(void* x, symbol* selector);

void postdictionary(void* dictionary); // its JSON text, as one line of the console

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
