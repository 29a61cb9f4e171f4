// The functions that read or write one named attribute of a patcher, a box or a view, one a line.
// The headers declare them and patcher/jpatcher_common.cpp defines them from here. No include
// guard: each includer defines the macros it wants.
//
//   X_GET(C type, kind, function, attribute)        type function(x)
//   X_SET(C type, kind, function, attribute)        long function(x, value)
//   X_READ(C type, kind, function, attribute)       long function(x, type* value)
//   X_WRITE(C type, kind, function, attribute)      long function(x, const type* value)
//
// The functions that return a long answer 0 or a result code.
#ifndef PATCHER_GET
#define PATCHER_GET(type, kind, function, attribute)
#endif
#ifndef PATCHER_SET
// An empty default lets an includer define just the macros it needs: the lines of the others
// vanish instead of being left behind as text that does not compile. The #ifndef keeps a
// definition that the includer has made.
#define PATCHER_SET(type, kind, function, attribute)
#endif
#ifndef PATCHER_READ
// The type is the value's own, without the pointer: a line says _jrgba, and the macro has to add
// the star. The value comes back through that pointer, which leaves the return value free for the
// result code.
#define PATCHER_READ(type, kind, function, attribute)
#endif
#ifndef PATCHER_WRITE
// For example, the line for jpatcher_set_rect stands for long jpatcher_set_rect(x, const _rect*
// value), writing the attribute "rect".
#define PATCHER_WRITE(type, kind, function, attribute)
#endif
#ifndef BOX_GET
// Type and kind are separate because they can differ: jbox_get_fontsize returns a double but has
// the kind float, and jpatcher_get_fileversion returns a signed char with the kind long. A
// definition should choose its conversion by the kind and use the type only for the signature.
#define BOX_GET(type, kind, function, attribute)
#endif
#ifndef BOX_SET
// Takes its value directly, not through a pointer, as for characters, symbols and numbers. Many
// attributes have a getter only, such as "id" and "nextobject", so a setter cannot be assumed for
// each BOX_GET.
#define BOX_SET(type, kind, function, attribute)
#endif
#ifndef BOX_READ
// Besides rectangles and colours, boxes use the kinds pt and size, which occur in no line for
// patchers or views. A macro that builds names from the kind needs a case for these two here.
#define BOX_READ(type, kind, function, attribute)
#endif
#ifndef BOX_WRITE
// Each BOX_WRITE line has a BOX_READ line with the same type, kind and attribute. Keep the two in
// step when changing one, or a value would be written in one form and read in another.
#define BOX_WRITE(type, kind, function, attribute)
#endif
#ifndef VIEW_GET
// Patchers, boxes and views have macros of their own because the first parameter differs while
// names recur: "rect", "locked" and "presentation" are attributes of both patchers and views.
#define VIEW_GET(type, kind, function, attribute)
#endif
#ifndef VIEW_SET
// The kind matters here too: patcherview_set_zoomfactor takes a double for an attribute of the
// kind float.
#define VIEW_SET(type, kind, function, attribute)
#endif
#ifndef VIEW_READ
// The pointer is not const here, unlike in VIEW_WRITE, since the function fills in the value.
#define VIEW_READ(type, kind, function, attribute)
#endif
#ifndef VIEW_WRITE
// Like the other defaults it is undefined again at the end of the file, together with whatever the
// includer defined. So the list can be included several times in one source, but the macros have
// to be defined anew before each time.
#define VIEW_WRITE(type, kind, function, attribute)
#endif

// The lines carry no semicolons, so a macro has to supply its own, or a body. The string is the
// attribute that is really used and may differ from the function's name: jpatcher_get_bgcolor
// reads "locked_bgcolor", and jpatcher_get_default_fontname reads "fontname". Renaming a function
// therefore leaves the attribute alone, while changing the string changes what is read. A new kind
// needs support in each definition that uses the kind.
PATCHER_GET(_jbox*, obj, jpatcher_get_box, "box") // that holds the patcher; null at top level
PATCHER_GET(char, char, jpatcher_get_noedit, "noedit")
PATCHER_GET(object*, obj, jpatcher_get_collective, "collective")
PATCHER_GET(long, long, jpatcher_get_count, "count")
PATCHER_GET(char, char, jpatcher_get_locked, "locked")
PATCHER_SET(char, char, jpatcher_set_locked, "locked")
PATCHER_GET(char, char, jpatcher_get_presentation, "presentation")
PATCHER_SET(char, char, jpatcher_set_presentation, "presentation")
PATCHER_GET(_jbox*, obj, jpatcher_get_firstobject, "firstobject")
PATCHER_GET(_jbox*, obj, jpatcher_get_lastobject, "lastobject")
PATCHER_GET(_jpatchline*, obj, jpatcher_get_firstline, "firstline")
PATCHER_GET(object*, obj, jpatcher_get_firstview, "firstview")
PATCHER_GET(symbol*, sym, jpatcher_get_title, "title")
PATCHER_SET(symbol*, sym, jpatcher_set_title, "title")
PATCHER_GET(symbol*, sym, jpatcher_get_name, "name")
PATCHER_GET(symbol*, sym, jpatcher_get_filepath, "filepath")
PATCHER_GET(symbol*, sym, jpatcher_get_filename, "filename")
PATCHER_GET(char, char, jpatcher_get_dirty, "dirty")
PATCHER_SET(char, char, jpatcher_set_dirty, "dirty")
PATCHER_GET(char, char, jpatcher_get_bglocked, "bglocked")
PATCHER_READ(_jrgba, color, jpatcher_get_bgcolor, "locked_bgcolor")
PATCHER_WRITE(_jrgba, color, jpatcher_set_bgcolor, "locked_bgcolor")
PATCHER_READ(_jrgba, color, jpatcher_get_editing_bgcolor, "editing_bgcolor")
PATCHER_GET(object*, obj, jpatcher_get_controller, "controller")
PATCHER_GET(_jpatcher*, obj, jpatcher_get_toppatcher, "toppatcher")
PATCHER_GET(symbol*, sym, jpatcher_get_zubclass, "zubclass")
PATCHER_GET(symbol*, sym, jpatcher_get_parentclass, "parentclass")
PATCHER_READ(_rect, rect, jpatcher_get_rect, "rect")
PATCHER_WRITE(_rect, rect, jpatcher_set_rect, "rect")
PATCHER_READ(_rect, rect, jpatcher_get_defrect, "defrect")
PATCHER_WRITE(_rect, rect, jpatcher_set_defrect, "defrect")
PATCHER_GET(symbol*, sym, jpatcher_get_default_fontname, "fontname")
PATCHER_GET(float, float, jpatcher_get_default_fontsize, "fontsize")
PATCHER_GET(long, long, jpatcher_get_default_fontface, "fontface")
PATCHER_GET(char, char, jpatcher_get_imprint, "imprint") // patchers have none: 0
PATCHER_GET(signed char, long, jpatcher_get_fileversion, "fileversion")

BOX_READ(_rect, rect, jbox_get_patching_rect, "patching_rect")
BOX_WRITE(_rect, rect, jbox_set_patching_rect, "patching_rect")
BOX_READ(_rect, rect, jbox_get_presentation_rect, "presentation_rect")
BOX_WRITE(_rect, rect, jbox_set_presentation_rect, "presentation_rect")
BOX_READ(_pt, pt, jbox_get_patching_position, "patching_position")
BOX_WRITE(_pt, pt, jbox_set_patching_position, "patching_position")
BOX_READ(_pt, pt, jbox_get_presentation_position, "presentation_position")
BOX_WRITE(_pt, pt, jbox_set_presentation_position, "presentation_position")
BOX_READ(_size, size, jbox_get_patching_size, "patching_size")
BOX_WRITE(_size, size, jbox_set_patching_size, "patching_size")
BOX_READ(_size, size, jbox_get_presentation_size, "presentation_size")
BOX_WRITE(_size, size, jbox_set_presentation_size, "presentation_size")
BOX_GET(symbol*, sym, jbox_get_zubclass, "zubclass")
BOX_GET(_jpatcher*, obj, jbox_get_patcher, "patcher")
BOX_GET(char, char, jbox_get_hidden, "hidden")
BOX_SET(char, char, jbox_set_hidden, "hidden")
BOX_GET(symbol*, sym, jbox_get_fontname, "fontname")
BOX_SET(symbol*, sym, jbox_set_fontname, "fontname")
BOX_GET(double, float, jbox_get_fontsize, "fontsize")
BOX_SET(double, float, jbox_set_fontsize, "fontsize")
BOX_READ(_jrgba, color, jbox_get_color, "color")
BOX_WRITE(_jrgba, color, jbox_set_color, "color")
BOX_GET(symbol*, sym, jbox_get_hint, "hint")
BOX_GET(_jbox*, obj, jbox_get_nextobject, "nextobject")
BOX_GET(_jbox*, obj, jbox_get_prevobject, "prevobject")
BOX_GET(symbol*, sym, jbox_get_varname, "varname")
BOX_SET(symbol*, sym, jbox_set_varname, "varname")
BOX_GET(symbol*, sym, jbox_get_id, "id")
BOX_GET(char, char, jbox_get_canhilite, "canhilite")
BOX_GET(char, char, jbox_get_background, "background")
BOX_SET(char, char, jbox_set_background, "background")
BOX_GET(char, char, jbox_get_ignoreclick, "ignoreclick")
BOX_SET(char, char, jbox_set_ignoreclick, "ignoreclick")
BOX_GET(char, char, jbox_get_drawfirstin, "drawfirstin")
BOX_GET(char, char, jbox_get_outline, "outline") // only classes that have it
BOX_SET(char, char, jbox_set_outline, "outline")
BOX_GET(char, char, jbox_get_growy, "growy")
BOX_GET(char, char, jbox_get_growboth, "growboth")
BOX_GET(char, char, jbox_get_nogrow, "nogrow")
BOX_GET(char, char, jbox_get_drawinlast, "drawinlast")
BOX_GET(char, char, jbox_get_mousedragdelta, "mousedragdelta")
BOX_SET(char, char, jbox_set_mousedragdelta, "mousedragdelta")
BOX_GET(char, char, jbox_get_presentation, "presentation")
BOX_GET(object*, obj, jbox_get_textfield, "textfield")

VIEW_GET(char, char, patcherview_get_visible, "visible")
VIEW_SET(char, char, patcherview_set_visible, "visible")
VIEW_READ(_rect, rect, patcherview_get_rect, "rect")
VIEW_WRITE(_rect, rect, patcherview_set_rect, "rect")
VIEW_GET(char, char, patcherview_get_locked, "locked")
VIEW_SET(char, char, patcherview_set_locked, "locked")
VIEW_GET(char, char, patcherview_get_presentation, "presentation")
VIEW_SET(char, char, patcherview_set_presentation, "presentation")
VIEW_GET(double, float, patcherview_get_zoomfactor, "zoomfactor")
VIEW_SET(double, float, patcherview_set_zoomfactor, "zoomfactor")
VIEW_GET(object*, obj, patcherview_get_nextview, "nextview")
VIEW_GET(_jpatcher*, obj, patcherview_get_patcher, "patcher")
VIEW_GET(object*, obj, patcherview_get_topview, "topview")

#undef PATCHER_GET
#undef PATCHER_SET
#undef PATCHER_READ
#undef PATCHER_WRITE
#undef BOX_GET
#undef BOX_SET
#undef BOX_READ
#undef BOX_WRITE
#undef VIEW_GET
#undef VIEW_SET
#undef VIEW_READ
#undef VIEW_WRITE

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
