// An inspector window for one object, whatever is selected: the Preferences are one. The class
// "singleinspector" in "nobox" is made with the object as its only argument; an object has at most
// one, which comes to the front again.
//
// The object may answer, beside the commands of its toolbar (ATYPE_GIMMEBACK):
//
//   inspector_title          symbol** title
//   inspector_rect           double *x, *y, *width, *height
//   inspector_toolbarid      symbol** id
//   inspector_editor         the inspector box, to adjust it
//   inspector_clueclass      symbol** class: whose clues explain the settings
//   inspector_fontattr       symbol **name, **size, **face: its attributes that hold a font
//   inspector_getcommontabname          symbol** name: of the second tab
//   inspector_getcommontabfiltermethod  method* filter: what that shows
//   addattr_enable () -> long, removeattr_enable (symbol* selected) -> long
//   command_enable           (symbol* command, symbol* selected) -> long
//   notify                   "inspectorchange" with the name of an attribute that was set here
#pragma once

extern "C" {
void singleinspector_initclass();
void* singleinspector_new(void* object);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
