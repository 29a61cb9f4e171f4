// Attributes: named, typed properties of a class or of one object. Every attribute is an object
// itself, so it can carry attributes of its own (its label, its category, whether it is saved...).
//
// Any thread may read and write values, as far as the attribute's getter and setter allow it. The
// calls that add attributes, commands or filters belong to the thread that builds the class or owns
// the object.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

struct _dictionary;

enum {
    ATTR_FLAG_NOGET = 0x1,        // the value can't be read
    ATTR_FLAG_NOSET = 0x2,        // the value can't be written
    ATTR_FLAG_USER_NOGET = 0x100, // the user may not read it
    ATTR_FLAG_USER_NOSET = 0x200, // the user may not write it, nor give it as an argument
    ATTR_FLAG_GETMODE_A = 0x10000,
    ATTR_FLAG_GETMODE_B = 0x20000,
    ATTR_FLAG_GETMODE_C = 0x40000,
    ATTR_FLAG_GETMODE_D = 0x80000,
    ATTR_FLAG_SETMODE_A = 0x1000000,
    ATTR_FLAG_SETMODE_B = 0x2000000,
    ATTR_FLAG_SETMODE_C = 0x4000000,
    ATTR_FLAG_SETMODE_D = 0x8000000,
    ATTR_FLAG_NODICT = 0x10000000,  // never set from a dictionary
    ATTR_FLAG_TOUCHED = 0x20000000, // set since the object was restored
};

// What all attribute classes have in common. The attribute owns both filters.
typedef struct _attr {
    object header;
    symbol* name; // never null
    symbol* type; // "char", "long", "int32", "atom_long", "float32", "float64", "symbol", "object",
                  // "pointer", "atom" or "filepath"
    int64_t flags;
    method get;         // (owner, attribute, count*, atoms**); see the note on getters below
    method set;         // (owner, attribute, count, atoms)
    object* filter_get; // may be null
    object* filter_set; // may be null
    void* reserved;
} _attr;

ZUB_STATIC_ASSERT(sizeof(_attr) == 96);

// Getters follow one convention, and those that classes install must too. When the caller's count
// and array are both non-zero, the getter fills that array with at most so many atoms. Otherwise it
// makes an array with sysmem_newptr, which the caller frees. Either way the count is then the
// number of atoms written.

// Bytes of one element of a type; 0 for an unknown type, which is reported.
long attribute_sizeof(symbol* type);

// The constructors take null for the default getter or setter of the class, and return null when
// memory runs out.

// A value kept inside the attribute, of any number of elements; one zero at first.
void* attribute_new(const char* name, symbol* type, long flags, method getter, method setter);

// A value at a byte offset inside the owner.
void* attr_offset_new(const char* name, symbol* type, long flags, method getter, method setter,
                      long offset);

// An array at a byte offset inside the owner. `offset_count` is where the owner keeps the number of
// elements, a 64-bit word; with 0 the array always has `size` elements.
void* attr_offset_array_new(const char* name, symbol* type, long size, long flags, method getter,
                            method setter, long offset_count, long offset);

void* attr_filter_clip_new(void);
void* attr_filter_proc_new(method procedure); // (owner, attribute, count, atoms)

// For classes whose instances begin with an _attr: adds the methods that all attributes answer.
void attr_setup_class(zubclass* c);
void attr_object_setup(void* attribute, const char* name, symbol* type, long flags, method getter,
                       method setter);
void attr_object_delete(void* attribute);
void attr_object_clone(void* attribute, void* copy);

// Attribute arguments: a symbol "@name" followed by its values.

// How many arguments stand before the first "@name".
long attr_args_offset(short count, atom* atoms);
void attr_args_process(void* x, short count, atom* atoms);
void attr_args_dictionary(struct _dictionary* d, short count, atom* atoms);

long attr_dictionary_process(void* x, struct _dictionary* d);
long attr_dictionary_check(void* x, struct _dictionary* d);

// Single values. Without the attribute the getters answer 0 or null (not the empty symbol).
long object_attr_getlong(void* x, symbol* name);
long object_attr_setlong(void* x, symbol* name, long value);
double object_attr_getfloat(void* x, symbol* name);
long object_attr_setfloat(void* x, symbol* name, double value);
symbol* object_attr_getsym(void* x, symbol* name);
long object_attr_setsym(void* x, symbol* name, symbol* value);
signed char object_attr_getchar(void* x, symbol* name);
long object_attr_setchar(void* x, symbol* name, signed char value);
void* object_attr_getobj(void* x, symbol* name);
long object_attr_setobj(void* x, symbol* name, void* value);

// The array getters fill at most `max` elements and return how many the attribute has.
long object_attr_getlong_array(void* x, symbol* name, long max, long* values);
long object_attr_setlong_array(void* x, symbol* name, long count, const long* values);
long object_attr_getchar_array(void* x, symbol* name, long max, unsigned char* values);
long object_attr_setchar_array(void* x, symbol* name, long count, const unsigned char* values);
long object_attr_getfloat_array(void* x, symbol* name, long max, float* values);
long object_attr_setfloat_array(void* x, symbol* name, long count, const float* values);
long object_attr_getdouble_array(void* x, symbol* name, long max, double* values);
long object_attr_setdouble_array(void* x, symbol* name, long count, const double* values);
long object_attr_getsym_array(void* x, symbol* name, long max, symbol** values);
long object_attr_setsym_array(void* x, symbol* name, long count, symbol* const* values);

// Filters that an attribute runs its values through.
long attr_addfilterset_clip(void* attribute, double min, double max, long usemin, long usemax);
long attr_addfilterget_clip(void* attribute, double min, double max, long usemin, long usemax);
long attr_addfilterset_clip_scale(void* attribute, double scale, double min, double max,
                                  long usemin, long usemax);
long attr_addfilterget_clip_scale(void* attribute, double scale, double min, double max,
                                  long usemin, long usemax);
long attr_addfilter_clip(void* attribute, double min, double max, long usemin, long usemax);
long attr_addfilter_clip_scale(void* attribute, double scale, double min, double max, long usemin,
                               long usemax);
long attr_addfilterset_proc(void* attribute, method procedure);
long attr_addfilterget_proc(void* attribute, method procedure);

// Attributes of attributes. A class's attribute is shared by all its instances; the object_ calls
// that add something give the object a copy of its own first.
long object_attr_enforcelocal(void* x, symbol* name);
long object_attr_addattr(void* x, symbol* name, void* attribute);
long class_attr_addattr(zubclass* c, symbol* name, void* attribute);
void* object_attr_attr_get(void* x, symbol* name, symbol* attrname);
void* class_attr_attr_get(zubclass* c, symbol* name, symbol* attrname);
long object_attr_attr_setvalueof(void* x, symbol* name, symbol* attrname, long count, atom* atoms);
long class_attr_attr_setvalueof(zubclass* c, symbol* name, symbol* attrname, long count,
                                atom* atoms);
long object_attr_attr_getvalueof(void* x, symbol* name, symbol* attrname, long* count,
                                 atom** atoms);
long class_attr_attr_getvalueof(zubclass* c, symbol* name, symbol* attrname, long* count,
                                atom** atoms);

// New attributes with a first value, given as atoms, as message text or by a format string.
long class_addattr_atoms(zubclass* c, const char* name, symbol* type, long flags, long count,
                         atom* atoms);
long class_addattr_parse(zubclass* c, const char* name, symbol* type, long flags, const char* text);
long class_addattr_format(zubclass* c, const char* name, symbol* type, long flags,
                          const char* format, ...);
long object_addattr_atoms(void* x, const char* name, symbol* type, long flags, long count,
                          atom* atoms);
long object_addattr_parse(void* x, const char* name, symbol* type, long flags, const char* text);
long object_addattr_format(void* x, const char* name, symbol* type, long flags, const char* format,
                           ...);
long class_attr_addattr_atoms(zubclass* c, const char* name, const char* attrname, symbol* type,
                              long flags, long count, atom* atoms);
long class_attr_addattr_parse(zubclass* c, const char* name, const char* attrname, symbol* type,
                              long flags, const char* text);
long class_attr_addattr_format(zubclass* c, const char* name, const char* attrname, symbol* type,
                               long flags, const char* format, ...);
long object_attr_addattr_atoms(void* x, const char* name, const char* attrname, symbol* type,
                               long flags, long count, atom* atoms);
long object_attr_addattr_parse(void* x, const char* name, const char* attrname, symbol* type,
                               long flags, const char* text);
long object_attr_addattr_format(void* x, const char* name, const char* attrname, symbol* type,
                                long flags, const char* format, ...);

long object_attr_getdisabled(void* x, symbol* name);
long object_attr_setdisabled(void* x, symbol* name, long disabled);

// Commands: messages that a class publishes by name, with a function that tells whether they can be
// used now. A command is (object, name, count, atoms, result atom), an enabler (object, name).
long class_addcommand(zubclass* c, method command, method enabler, method handler,
                      const char* name);
long object_getcommand(void* x, symbol* name, method* command);
long object_getenabler(void* x, symbol* name, method* enabler);
long object_commandenabled(void* x, symbol* name); // 0 without an enabler
long object_handlecommand(void* x, symbol* name, long count, atom* atoms, atom* result);

// Replaces `marker` followed by a digit by that argument of the object's patcher.
long object_replaceargs(void* x, long count, atom* atoms, char marker, long flag);

// For attributes and messages that a class keeps only so that old patchers still load.
long object_attr_obsolete_getter(void* x, void* attribute, long* count, atom** atoms);
long object_attr_obsolete_setter(void* x, void* attribute, long count, atom* atoms);
void* object_method_obsolete(void* x, ...);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
