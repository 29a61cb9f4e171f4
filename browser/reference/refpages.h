// The reference pages of classes.
#pragma once

#include "zub/path.h"

extern "C" {
void object_refpage_init();
void object_refpage_free();
void object_refpage_invalidate_cache(); // does nothing: texts about classes are asked for anew
// Folders from which pages would be generated, to which, and where they would be tried: not used
void object_refpage_setsourcepath(t_pathid folder);
void object_refpage_setdestinationpath(t_pathid folder);
void object_refpage_settestpath(t_pathid folder);
// A dictionary of the pages' own, or null: "digest", "description", "objargs", "attributes".
void* object_refpage_get_class_info_fromclassname_ex(symbol* name_space, symbol* classname);
// The caller empties the buffer before. The first one writes nothing yet.
void object_gethelpfilename(void* x, char* name);
void object_getrefpagefilename_ext(void* x, symbol* name_space, char* name);
// Whether the reference has anything to show: texts about classes, or the operators of that kind of
// patchers (null: of any).
long object_refpage_isavailable(symbol* name_space);
void object_getrefpagefilename(void* x, char* name); // of its patcher's kind of classes
symbol* object_gethelpfiletab(void* x);              // the tab of its help to show; empty as yet
void* object_refpage_get_fallback_dictionary_item(void* x, symbol* name); // always null
symbol* object_refpage_objname2objname(symbol* name); // under which it is documented
// The caller frees the array. Both stay as they are for a class without attributes.
long class_attr_getnames(zubclass* c, long* count, symbol*** names);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
