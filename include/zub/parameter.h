// Parameters: objects whose value hosts, files and controllers set by name. A class that is
// registered in "box" and answers "getvalueof" and "setvalueof" needs nothing from here: its
// objects become parameters as soon as somebody sets their attribute "parameter_enable". The calls
// below are for classes that want to say more: what their values mean, or that all their objects
// are parameters.
//
// A value has three forms: real (what the object holds, 440 for 440 Hz), linear (without the
// exponent's curve) and normalised (0 to 1 over the range).
//
// Values may be read and set on any thread, all else on the main thread. Functions called for an
// object that is no parameter answer KERR_GENERIC, 0 or null, and change nothing.
#pragma once

#include "zub/geometry.h"

#ifdef __cplusplus
extern "C" {
#endif

struct _dictionary;

enum {
    PARAMETER_TYPE_FLOAT = 0,
    PARAMETER_TYPE_INT = 1,
    PARAMETER_TYPE_ENUM = 2,
    PARAMETER_TYPE_BLOB = 3, // any atoms
    PARAMETER_TYPE_FILE = 4,
};

// Settings of a parameter, by number: what the attribute parameter_... of that name holds.
enum {
    PARAMETER_INFO_VALUE = 0,
    PARAMETER_INFO_TYPE = 1,
    PARAMETER_INFO_TYPE_ENABLE = 2,
    PARAMETER_INFO_ORDER = 3,
    PARAMETER_INFO_LONGNAME = 4,
    PARAMETER_INFO_SHORTNAME = 5,
    PARAMETER_INFO_MINIMUM = 6,
    PARAMETER_INFO_MAXIMUM = 7,
    PARAMETER_INFO_ENUM = 8,
    PARAMETER_INFO_MODMODE = 9,
    PARAMETER_INFO_MODMIN = 10,
    PARAMETER_INFO_MODMAX = 11,
    PARAMETER_INFO_INITIAL_ENABLE = 12,
    PARAMETER_INFO_INITIAL = 13,
    PARAMETER_INFO_INITIAL_EDITABLE = 14,
    PARAMETER_INFO_UNITSTYLE = 15,
    PARAMETER_INFO_EXPONENT = 16,
    PARAMETER_INFO_STEPS = 17,
    PARAMETER_INFO_SPEEDLIM = 18,
    PARAMETER_INFO_UNITS = 20,
    PARAMETER_INFO_INFO = 21,
    PARAMETER_INFO_FOCUS = 22,
    PARAMETER_INFO_INVISIBLE = 23,
    PARAMETER_INFO_AUTOMATION_VALUE = 24,
    PARAMETER_INFO_AUTOMATION_STATE = 25,
    PARAMETER_INFO_MODULATION_VALUE = 26,
    PARAMETER_INFO_DIRTY = 27,
    PARAMETER_INFO_ASSIGNMENT_TEXT_MIDI = 28,
    PARAMETER_INFO_ASSIGNMENT_TEXT_KEY = 29,
    PARAMETER_INFO_ASSIGNMENT_TEXT_MACRO = 30,
    PARAMETER_INFO_LEARNING_MODE = 31,
    PARAMETER_INFO_FILEREF_PATH = 32,
    PARAMETER_INFO_FILEREF_DISPLAYPATH = 33,
    PARAMETER_INFO_FILEREF_DISPLAYNAME = 34,
    PARAMETER_INFO_DEVICESTATE = 35,
    PARAMETER_INFO_DEFER = 36,
    PARAMETER_INFO_MAPPING_INDEX = 37,
    PARAMETER_INFO_NOBLOBCACHE = 38,
    PARAMETER_INFO_RANGE = 39,
    // Only object_parameter_getinfo knows these.
    PARAMETER_INFO_REAL = 40,
    PARAMETER_INFO_NORMALISED = 41,
    PARAMETER_INFO_LINEAR = 42,
};

// --- Classes, before they are registered

long class_parameter_init(zubclass* c); // class_register calls it

// As class_addmethod, for messages that change the value: while the object is a parameter, the new
// value is reported. `flags`: 1 and 2 announce functions that run before and after `function`, 4
// one that the message runs instead, and 0x8000 lets the message run `function` as it is. They come
// in this order, then up to seven argument types and 0.
enum {
    PARAMETER_METHOD_PRE = 1,
    PARAMETER_METHOD_POST = 2,
    PARAMETER_METHOD_CUSTOM = 4,
    PARAMETER_METHOD_PLAIN = 0x8000,
};
long class_parameter_addmethod(zubclass* c, method function, const char* name, long flags, ...);
void parameter_default_int(void* x, long value);
void parameter_default_float(void* x, double value);
void parameter_default_anything(void* x, symbol* name, long count, atom* atoms);

// The settings with which parameters of this class begin.
long class_parameter_setinfo(zubclass* c, long code, long count, atom* atoms);
long class_parameter_getinfo(zubclass* c, long code, long* count, atom** atoms);

// What the values mean, in the low four bits of the flags.
enum {
    PARAMETER_STYLE_ZEROONE = 1,
    PARAMETER_STYLE_OFFON = 2,
    PARAMETER_STYLE_ENUM = 3, // the object lists its values
    PARAMETER_STYLE_INT127 = 4,
    PARAMETER_STYLE_INT255 = 5,
    PARAMETER_STYLE_INTRANGE = 6, // of the object's own
    PARAMETER_STYLE_OWNRANGE = 0x10,
};

// Where the object's own range stands.
enum {
    PARAMETER_RANGE_MINMAX = 1,    // names of two attributes, then 1 when nobody may set them
    PARAMETER_RANGE_SIZE = 2,      // the name of an attribute: from 0 to it less 1; then the same
    PARAMETER_RANGE_FUNCTIONS = 3, // long getter(x, double* min, double* max), setter(x, double,
                                   // double) or null, and the name of an attribute (or null) that
                                   // changes when the range does
};

typedef struct parameter_mappable_info {
    int64_t flags;
    int64_t kind;
    void* first;
    void* second;
    void* third;
    method hasrange;    // long (x): whether there is a range now; null: always
    method sethasrange; // (x, char), may be null
    method getenum;     // long (x, long* count, atom** atoms, long flag); for the caller to free
    method setenum;     // long (x, long count, atom* atoms): 0 when it took them; may be null
} parameter_mappable_info;

ZUB_STATIC_ASSERT(sizeof(parameter_mappable_info) == 72);

// After class_register, which decides whether the objects can be parameters.
void class_parameter_mappable(zubclass* c, parameter_mappable_info* info);
long object_parameter_hasminmax_true(void* x);
long object_parameter_hasminmax_false(void* x);

// --- Objects

// In the constructor, before the attributes are set. `flags` 1: the user can't choose the type.
long object_parameter_init(void* x, long type);
long object_parameter_init_flags(void* x, long type, long flags);
void object_parameter_free(void* x);
// Sets the attributes in a box's record, but for the settings of the parameter.
void object_parameter_dictionary_process(void* x, struct _dictionary* d);

long object_parameter_is_parameter(void* x);
long object_parameter_is_initialized(void* x); // it has its name
long object_parameter_is_automated(void* x);
long object_parameter_get_order(void* x);
long object_parameter_wants_focus(void* x); // 0 when the host was asked
long object_parameter_is_in_Rondo(void* x);
long object_parameter_is_in_zubtilde(void* x);

// --- Values

enum { PARAMETER_CURRENT = 0, PARAMETER_AUTOMATION = 1 };
enum { PARAMETER_FORM_NORMALISED = 0, PARAMETER_FORM_LINEAR = 1, PARAMETER_FORM_REAL = 2 };
double object_parameter_value_get(void* x, long which, long form, double* value);

enum {
    PARAMETER_SET_NORMALISED = 0,
    PARAMETER_SET_REAL = 1,
    PARAMETER_READ = 2,
    PARAMETER_SET_NORMALISED_SILENTLY = 3, // the object isn't told
    PARAMETER_SET_REAL_SILENTLY = 4,
};
// Both forms are written back. KERR_GENERIC while this thread is just handing the object a value:
// so parameters that set each other come to an end. `gesture`: a person does it.
long object_parameter_value_set(void* x, long operation, double* normalised, double* real,
                                long gesture);

// The caller frees the atoms with sysmem_freeptr.
long object_parameter_value_getvalueof(void* x, long* count, atom** atoms);
long object_parameter_value_setvalueof(void* x, long count, atom* atoms, long gesture);
long object_parameter_value_setvalueof_nonotify(void* x, long count, atom* atoms, long gesture);
// The object has another value now. Notifying "modified" says the same.
long object_parameter_value_changed(void* x, long gesture);
long object_parameter_value_changed_nonotify(void* x, long gesture);
long object_parameter_current_to_initial(void* x);

// Of a linear value. The caller frees the 256 bytes with sysmem_freeptr.
long object_parameter_string_get(void* x, char** text, double value);
long object_parameter_stringtovalue(void* x, double* value, const char* text);

long object_parameter_getinfo(void* x, long code, long* count, atom** atoms);
long object_parameter_setinfo(void* x, long code, long count, atom* atoms);

typedef struct parameter_notification {
    int64_t code; // PARAMETER_INFO_..., or -1
    int64_t count;
    atom* atoms; // the caller frees them
} parameter_notification;

ZUB_STATIC_ASSERT(sizeof(parameter_notification) == 24);

// For the "notify" method of the object: 1 when its parameter's settings changed.
long object_parameter_notify(void* x, symbol* name, symbol* message, void* sender, void* data,
                             parameter_notification* changed);

// --- Colours of the host, by name, such as "control_bg"

long object_parameter_color_get(void* ignored, symbol* name, _jrgba* color); // 0 when it is known
long rondo_default_color_count(void);
symbol* rondo_default_color_symbol(long index); // the empty symbol past the end
const char* rondo_default_color_rgbastring(long index);
_jrgba* rondo_default_color_rgba(_jrgba* color, long index);
long class_parameter_register_default_color(zubclass* c, symbol* attribute, symbol* hostcolor);
void param_global_initializecolors(void);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
