// The preferences are attributes of the object "zub" that are marked "save". They are written to
// one file shortly after each change, and read back at start-up. What has no place in the
// Preferences window is kept in a dictionary of its own.
//
// Main thread, but for reading and setting values.
#pragma once

#include "zub/base.h"
#include "zub/path.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct _dictionary _dictionary;

// --- Declaring. A key that the file held already keeps its type, and the setter gets its value.

enum {
    PREFERENCE_INVISIBLE = 1, // not in the Preferences window
    PREFERENCE_UNSAVED = 2,
};

zubclass* preferences_class(void); // of the object "zub"; null before there is one

// Label, style, category, getter and setter may be null; without getter and setter the attribute
// keeps the value itself. They return the attribute.
void* preferences_define(const char* name, const char* type, const char* label, const char* style,
                         const char* category, long attrflags, method getter, method setter,
                         long flags);
void* preferences_class_define(zubclass* c, const char* name, const char* type, const char* label,
                               const char* style, const char* category, long ignored, method getter,
                               method setter, long flags); // `flags` are the attribute's too
// On or off, kept in a byte. The notifier is called with the attribute and the new value (long).
void* preferences_defineoption(const char* name, const char* label, const char* category,
                               int8_t* option, method notifier, long flags);
void* preferences_class_defineoption(zubclass* c, const char* name, const char* label,
                                     const char* category, int8_t* option, method notifier,
                                     long flags);

// --- Values. Setters return a result code.

symbol* preferences_getsym(const char* name);
long preferences_getlong(const char* name); // 0 when there is no such preference
float preferences_getfloat(const char* name);
long preferences_getchar(const char* name);
long preferences_getatoms(const char* name, long* count, atom** atoms); // new: sysmem_freeptr
long preferences_setsym(const char* name, symbol* value);
long preferences_setlong(const char* name, long value);
long preferences_setchar(const char* name, long value);
long preferences_setatoms(const char* name, long count, atom* atoms);
// As it stood in the file at start-up. -1 without a file.
long preferences_getatomforkey(symbol* key, atom* value);

symbol* preferences_getdefaultfontname(void);
double preferences_getdefaultfontsize(void);
symbol* preferences_getsystemfontname(void);
symbol* preferences_getsystemfontname_style(long bold, long italic); // only 1 is "yes"

// --- Files of attributes: {"key": {"attribute": value, ...}}

enum {
    PREFERENCES_SAVE_ALL = 1,       // also what isn't marked "save"
    PREFERENCES_SAVE_DIFFERENT = 2, // only what differs from the prototype of the object's class
};

// Sets the object's attributes; it gets new ones for keys that it doesn't know. 0, or -1 when there
// is nothing under the key. The caller frees `file`, which holds `values`.
long preferences_restore(void* x, const char* name, symbol* key, t_pathid path, _dictionary** file,
                         _dictionary** values);
void preferences_savefile(void* x, symbol* key, const char* name, t_pathid path, long flags);
long preferences_savetohandle(void* x, symbol* key, sysmem_handle* text, long flags);

// In the preferences folder. 0 or an error code. What can't be read is copied to "NAME.damaged".
long preferences_readdictionary(const char* name, _dictionary** d);
long preferences_writedictionary(_dictionary* d, const char* name);

// Called after the preferences were restored (event 1) or saved (event 2), with their folder.
typedef void (*preferences_client)(long event, t_pathid path);
void preferences_addclient(preferences_client client);
void preferences_savenow(void);

// --- Small memories of the user interface. What is stored here is written by itself.

_dictionary* simpleprefs_dictionary(void); // null before start-up

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
