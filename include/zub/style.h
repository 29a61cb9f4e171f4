// Styles: named sets of colours and fonts that boxes follow until they get values of their own.
#pragma once

#include "zub/popupmenu.h"

#ifdef __cplusplus
extern "C" {
#endif

struct _dictionary;

void style_initclass(void);
void* style_getglobal(void);
void* style_lookup(void* patcher, symbol* name); // null when there is no such style
// The caller frees the array with sysmem_freeptr.
long style_getnames(void* patcher, long* count, symbol*** names);
// An existing style of that name stays; `conflict` is set to 1 when it differs.
long style_mergetopatcher(void* patcher, struct _dictionary* style, long* conflict);
void style_applydifferences(void* patcher, void* box, symbol* name, struct _dictionary* incoming);

// The menu of styles for what the context shows, and the choice from it by the item's id. Null:
// none. `ticked` gets the index of the current style, from 0, and `headers` always 0.
t_jpopupmenu* style_getmenu(void* context, symbol* current, long flags, long* ticked,
                            long* headers);
symbol* style_handlemenu(void* context, long item, symbol** style);

// The values of the style "global", which theme files hold under "styledefaults".
void style_setdefaultvalue(symbol* name, long count, atom* atoms);
void style_resetdefault(void); // as after start-up
void style_defaultcolors_fromdictionary(struct _dictionary* d);
void style_defaultcolors_appendtodictionary(struct _dictionary* d);

// Attributes that follow a style.
long attribute_isstyleattr(void* attribute);
long class_attr_setstyle(zubclass* c, const char* name);
long class_attr_stylemap(zubclass* c, const char* name, const char* entry);
// A colour of a box class, kept as a _jrgba at that offset of the instance: it follows the entry,
// such as "bgcolor", until the user sets it, is saved with the box, and a change redraws the box.
long class_addstyleattr(zubclass* c, const char* name, const char* label, const char* entry,
                        long offset);
void class_attr_style_alias(zubclass* c, const char* name, const char* alias);
long object_attr_isstyleattr(void* x, symbol* name);
long object_attr_getinherited(void* x, symbol* name); // 1: the value comes from the style
// `notify` is ignored.
long object_attr_setinherited(void* x, symbol* name, long inherited, long notify);
long object_hasstyle(void* x); // 1 when its class has such attributes
// The object's attribute that follows the entry, and the entry that an attribute follows; or null.
symbol* object_attr_attrname_forstylemap(void* x, symbol* entry);
symbol* object_attr_stylemapname(void* x, symbol* name);
void object_style_init(void* x);
long object_style_setfillattribute(void* x, symbol* name, long count, atom* atoms);
void object_attr_style_process(void* x, struct _dictionary* d);

// The patcher's own colours.
void jpatcher_class_style_init(zubclass* c);
void jpatcher_initstyle(void* patcher);
void jpatcher_style_attrchanged(void* patcher, symbol* name);
void jpatcher_stylecolors_appendtodictionary(void* patcher, struct _dictionary* d);
void jpatcher_stylecolors_fromdictionary(void* patcher, struct _dictionary* d);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
