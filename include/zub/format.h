// Atom lists from text, buffers, values and format strings, and calls that only pass them on.
//
// The builders hand back atoms through the address of a count and of an atom pointer. When both are
// set, they fill the caller's array of that many atoms; else they allocate, and the caller frees
// the atoms with sysmem_freeptr. Any thread, as far as the called methods allow it.
#pragma once

#include "zub/binbuf.h"

#ifdef __cplusplus
extern "C" {
#endif

long atom_setparse(long* ac, atom** av, const char* text);
// The same for what people type where only numbers stand: "0,5" and "5e-1" are 0.5, too. Another
// text gives KERR_GENERIC and no atoms.
long atom_settypednumbers(long* ac, atom** av, const char* text);
long atom_setbinbuf(long* ac, atom** av, binbuf* buffer);
long atom_setattrval(long* ac, atom** av, symbol* attrname, void* x);
long atom_setobjval(long* ac, atom** av, void* x);

// One letter for each value:
//   c l  32-bit integer           s  symbol       a  atom*
//   x    64-bit integer           z  C string     p  text to parse
//   f d  double                   o  object       b  binbuf*
//   v    object: its value        @  attribute name and object: the attribute's value
// Capitals C X L F D S O Z A take an int count and an array. Other characters are skipped.
long atom_setformat(long* ac, atom** av, const char* format, ...);
// The other way round, through pointers: here c stores a char, l 64 bits and f a float. Null
// pointers skip atoms.
long atom_getformat(long ac, const atom* av, const char* format, ...);

// Arrays: KERR_GENERIC when not everything fits; what fits is converted.
long atom_setchar_array(long ac, atom* av, long count, const unsigned char* values);
long atom_setlong_array(long ac, atom* av, long count, const int64_t* values);
long atom_setplatformlong_array(long ac, atom* av, long count, const long* values);
long atom_setfloat_array(long ac, atom* av, long count, const float* values);
long atom_setdouble_array(long ac, atom* av, long count, const double* values);
long atom_setsym_array(long ac, atom* av, long count, symbol* const* values);
long atom_setobj_array(long ac, atom* av, long count, void* const* values);
long atom_setatom_array(long ac, atom* av, long count, const atom* values);
long atom_getchar_array(long ac, const atom* av, long count, unsigned char* values);
long atom_getlong_array(long ac, const atom* av, long count, int64_t* values);
long atom_getplatformlong_array(long ac, const atom* av, long count, long* values);
long atom_getfloat_array(long ac, const atom* av, long count, float* values);
long atom_getdouble_array(long ac, const atom* av, long count, double* values);
long atom_getsym_array(long ac, const atom* av, long count, symbol** values);
long atom_getobj_array(long ac, const atom* av, long count, void** values);
long atom_getatom_array(long ac, const atom* av, long count, atom* values);

// Send a message with atoms from a source. The result is that of object_method_typed; `result` may
// be null.
long object_method_parse(void* x, symbol* s, const char* text, atom* result);
long object_method_binbuf(void* x, symbol* s, binbuf* buffer, atom* result);
long object_method_attrval(void* x, symbol* s, symbol* attrname, void* source, atom* result);
long object_method_objval(void* x, symbol* s, void* source, atom* result);
long object_method_format(void* x, symbol* s, atom* result, const char* format, ...);
long object_method_char(void* x, symbol* s, unsigned char value, atom* result);
long object_method_long(void* x, symbol* s, int64_t value, atom* result);
long object_method_float(void* x, symbol* s, float value, atom* result);
long object_method_double(void* x, symbol* s, double value, atom* result);
long object_method_sym(void* x, symbol* s, symbol* value, atom* result);
long object_method_obj(void* x, symbol* s, void* value, atom* result);
long object_method_char_array(void* x, symbol* s, long count, const unsigned char* values,
                              atom* result);
long object_method_long_array(void* x, symbol* s, long count, const int64_t* values, atom* result);
long object_method_float_array(void* x, symbol* s, long count, const float* values, atom* result);
long object_method_double_array(void* x, symbol* s, long count, const double* values, atom* result);
long object_method_sym_array(void* x, symbol* s, long count, symbol* const* values, atom* result);
long object_method_obj_array(void* x, symbol* s, long count, void* const* values, atom* result);

// Call fn(x, s, ac, av, result) directly. KERR_INVALID_PTR without a function.
long call_method_typed(method fn, void* x, symbol* s, long ac, atom* av, atom* result);
long call_method_parse(method fn, void* x, symbol* s, const char* text, atom* result);
long call_method_binbuf(method fn, void* x, symbol* s, binbuf* buffer, atom* result);
long call_method_attrval(method fn, void* x, symbol* s, symbol* attrname, void* source,
                         atom* result);
long call_method_objval(method fn, void* x, symbol* s, void* source, atom* result);
long call_method_format(method fn, void* x, symbol* s, atom* result, const char* format, ...);
long call_method_char(method fn, void* x, symbol* s, unsigned char value, atom* result);
long call_method_long(method fn, void* x, symbol* s, int64_t value, atom* result);
long call_method_float(method fn, void* x, symbol* s, float value, atom* result);
long call_method_double(method fn, void* x, symbol* s, double value, atom* result);
long call_method_sym(method fn, void* x, symbol* s, symbol* value, atom* result);
long call_method_obj(method fn, void* x, symbol* s, void* value, atom* result);
long call_method_char_array(method fn, void* x, symbol* s, long count, const unsigned char* values,
                            atom* result);
long call_method_long_array(method fn, void* x, symbol* s, long count, const int64_t* values,
                            atom* result);
long call_method_float_array(method fn, void* x, symbol* s, long count, const float* values,
                             atom* result);
long call_method_double_array(method fn, void* x, symbol* s, long count, const double* values,
                              atom* result);
long call_method_sym_array(method fn, void* x, symbol* s, long count, symbol* const* values,
                           atom* result);
long call_method_obj_array(method fn, void* x, symbol* s, long count, void* const* values,
                           atom* result);

long object_attr_setparse(void* x, symbol* attrname, const char* text);
long object_attr_setbinbuf(void* x, symbol* attrname, binbuf* buffer);
long object_attr_setattrval(void* x, symbol* attrname, symbol* source_attrname, void* source);
long object_attr_setobjval(void* x, symbol* attrname, void* source);
long object_attr_setformat(void* x, symbol* attrname, const char* format, ...);

// An attribute that holds its own value.
void* attribute_new_atoms(const char* name, symbol* type, long flags, long ac, atom* av);
void* attribute_new_parse(const char* name, symbol* type, long flags, const char* text);
void* attribute_new_binbuf(const char* name, symbol* type, long flags, binbuf* buffer);
void* attribute_new_attrval(const char* name, symbol* type, long flags, symbol* source_attrname,
                            void* source);
void* attribute_new_objval(const char* name, symbol* type, long flags, void* source);
void* attribute_new_format(const char* name, symbol* type, long flags, const char* format, ...);

void* object_new_parse(symbol* name_space, symbol* classname, const char* text);
void* object_new_binbuf(symbol* name_space, symbol* classname, binbuf* buffer);
void* object_new_attrval(symbol* name_space, symbol* classname, symbol* attrname, void* source);
void* object_new_objval(symbol* name_space, symbol* classname, void* source);
void* object_new_format(symbol* name_space, symbol* classname, const char* format, ...);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
