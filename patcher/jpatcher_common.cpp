// The flat interface to patchers, boxes and views: most of its functions read or write one named
// attribute.

#include "kernel/attributes/attributes.h"
#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/jgraphics.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/post.h"
#include "zub/preferences.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <atomic>
#include <cctype>
#include <cstring>
#include <string>

// Attributes of several numbers.

static long read_numbers(void* x, symbol* name, long count, double* numbers) {
    // On failure the caller's numbers stay as they were, because the values land in a local array
    // first and are copied only once exactly `count` of them have arrived. That array holds four,
    // so no caller may ask for more.
    if (!x || !name || !numbers)
        return KERR_GENERIC;
    double found[4];
    if (object_attr_getdouble_array(x, name, count, found) != count)
        return KERR_GENERIC;
    memcpy(numbers, found, count * sizeof(double));
    return KERR_NONE;
}

// Passes on the setter's own result. A null object, name or source is refused before the attribute
// is touched.
static long write_numbers(void* x, symbol* name, long count, const double* numbers) {
    return x && name && numbers ? object_attr_setdouble_array(x, name, count, numbers)
                                : (long)KERR_GENERIC;
}

// The cast treats the colour as four doubles in a row. The rectangle, point and size functions
// below do the same with four, two and two, so those structs must keep exactly that layout.
long object_attr_getcolor(void* x, symbol* name, _jrgba* color) {
    return read_numbers(x, name, 4, (double*)color);
}

long object_attr_setcolor(void* x, symbol* name, const _jrgba* color) {
    return write_numbers(x, name, 4, (const double*)color);
}

long object_attr_get_rect(void* x, symbol* name, _rect* rect) {
    return read_numbers(x, name, 4, (double*)rect);
}

long object_attr_set_rect(void* x, symbol* name, const _rect* rect) {
    return write_numbers(x, name, 4, (const double*)rect);
}

// The third and fourth numbers are width and height, not the right and bottom edges: 10, 20, 100,
// 50 describes a rectangle that ends at 110, 70.
long object_attr_set_xywh(void* x, symbol* name, double left, double top, double width,
                          double height) {
    const _rect rect{left, top, width, height};
    return object_attr_set_rect(x, name, &rect);
}

long object_attr_getpt(void* x, symbol* name, _pt* point) {
    return read_numbers(x, name, 2, (double*)point);
}

long object_attr_setpt(void* x, symbol* name, const _pt* point) {
    return write_numbers(x, name, 2, (const double*)point);
}

long object_attr_getsize(void* x, symbol* name, _size* size) {
    return read_numbers(x, name, 2, (double*)size);
}

long object_attr_setsize(void* x, symbol* name, const _size* size) {
    return write_numbers(x, name, 2, (const double*)size);
}

// Accessors of single attributes.

#define GET(type, kind, function, attribute)                                                       \
    type function(void* x) {                                                                       \
        return (type)object_attr_get##kind(x, attribute##_sym);                                    \
    }
// `kind` completes the name of the attribute function, so `long` leads to object_attr_setlong. A
// null object is turned away here, whereas the other three macros hand it on to the function they
// call.
#define SET(type, kind, function, attribute)                                                       \
    long function(void* x, type value) {                                                           \
        return x ? object_attr_set##kind(x, attribute##_sym, value) : (long)KERR_GENERIC;          \
    }
#define READ(type, kind, function, attribute)                                                      \
    long function(void* x, type* value) {                                                          \
        return object_attr_get##kind(x, attribute##_sym, value);                                   \
    }
#define WRITE(type, kind, function, attribute)                                                     \
    long function(void* x, const type* value) {                                                    \
        return object_attr_set##kind(x, attribute##_sym, value);                                   \
    }
// The list calls rectangles what their functions call _rect.
#define object_attr_getrect object_attr_get_rect
// With `rect` as the kind, READ and WRITE paste together object_attr_getrect and
// object_attr_setrect. The preprocessor scans the pasted name again, so these two defines lead it
// to the functions above.
#define object_attr_setrect object_attr_set_rect

// Patchers, boxes and views share the same four bodies here. The names must be defined before the
// accessor list is included, as it is their expansion that defines the functions.
#define PATCHER_GET GET
#define PATCHER_SET SET
#define PATCHER_READ READ
#define PATCHER_WRITE WRITE
#define BOX_GET GET
#define BOX_SET SET
#define BOX_READ READ
#define BOX_WRITE WRITE
#define VIEW_GET GET
#define VIEW_SET SET
#define VIEW_READ READ
#define VIEW_WRITE WRITE
#include "patcher/patcher.h"
#include "zub/accessors_list.h"

// Patchers.

char jpatcher_is_patcher(void* x) {
    // Comparing pointers is enough, since equal names share one symbol. Null answers 0 without its
    // class being asked.
    return x && object_classname(x) == "jpatcher"_sym;
}

_jpatcher* jpatcher_get_parentpatcher(void* patcher) {
    return jpatcher_getparentpatcher(patcher);
}

_jbox* jpatcher_get_box_loadsafe(void* patcher) {
    auto* x = (_jpatcher*)patcher;
    if (!x)
        return nullptr;
    // Three places are tried in turn: the patcher's own field, then the object stored under
    // "###box###", then the saved box binding, which counts only while a saved patcher binding is
    // set. The result is null if none has a box.
    if (x->box)
        return x->box;
    void* box = nullptr;
    object_obex_lookup(x, "###box###"_sym, &box);
    if (!box && x->savedpatcherbinding)
        box = x->savedboxbinding;
    return (_jbox*)box;
}

long jpatcher_get_gridsize(void* patcher, double* x, double* y) {
    double size[2];
    if (long result = read_numbers(patcher, "gridsize"_sym, 2, size))
        return result;
    // Either pointer may be null if the caller wants just one of the two. If the attribute can't
    // be read, neither is written.
    if (x)
        *x = size[0];
    if (y)
        *y = size[1];
    return KERR_NONE;
}

long jpatcher_set_gridsize(void* patcher, double x, double y) {
    const double size[] = {x, y};
    return write_numbers(patcher, "gridsize"_sym, 2, size);
}

long jpatcher_get_currentfileversion() {
    return 1;
}

char jpatcher_get_outletsdisabled(void* patcher) {
    return patcher ? ((_jpatcher*)patcher)->outletsdisabled : 0;
}

long jpatcher_set_outletsdisabled(void* patcher, char disabled) {
    if (!patcher)
        return KERR_GENERIC;
    ((_jpatcher*)patcher)->outletsdisabled = disabled;
    return KERR_NONE;
}

long jpatcher_is_box_namespace(void* patcher) {
    symbol* space = object_attr_getsym(patcher, "classnamespace"_sym);
    // A patcher without a namespace, or with ps_ as its namespace, counts as a box patcher, just
    // like one that says "box".
    return !space || space == ps_ || space == "box"_sym;
}

// Boxes.

static symbol* shown_rect(void* view) {
    // Without a view the patching rectangle is meant; the presentation one is used only for a view
    // that is in presentation mode. Reading and writing both choose through here, so they agree
    // for the same view.
    return view && patcherview_get_presentation(view) ? "presentation_rect"_sym
                                                      : "patching_rect"_sym;
}

long jbox_get_rect_for_view(void* box, void* view, _rect* rect) {
    return object_attr_get_rect(box, shown_rect(view), rect);
}

long jbox_set_rect_for_view(void* box, void* view, const _rect* rect) {
    return object_attr_set_rect(box, shown_rect(view), rect);
}

long jbox_get_rect_for_sym(void* box, symbol* attribute, _rect* rect) {
    return object_attr_get_rect(box, attribute, rect);
}

long jbox_set_rect_for_sym(void* box, symbol* attribute, const _rect* rect) {
    return object_attr_set_rect(box, attribute, rect);
}

long jbox_set_rect(void* box, const _rect* rect) {
    // The presentation rectangle goes first, and an error there leaves the patching one untouched.
    // If the second step fails, the first is not undone. Position and size below follow the same
    // order.
    const long result = jbox_set_presentation_rect(box, rect);
    return result ? result : jbox_set_patching_rect(box, rect);
}

long jbox_set_position(void* box, const _pt* position) {
    const long result = jbox_set_presentation_position(box, position);
    return result ? result : jbox_set_patching_position(box, position);
}

long jbox_set_size(void* box, const _size* size) {
    const long result = jbox_set_presentation_size(box, size);
    return result ? result : jbox_set_patching_size(box, size);
}

void* jbox_get_object(void* box) {
    // A box that holds no separate object stands for itself, so the result is null only for a null
    // box.
    return box && ((_jbox*)box)->firstin ? ((_jbox*)box)->firstin : box;
}

static const char* text_or_empty(const char* text) {
    return text ? text : "";
}

// The text may be the one that is replaced.
static void replace_text(char** place, const char* text) {
    // The order matters: copy first, then swap, then free, because `text` may point into the
    // string that is about to go. Without memory for the copy the old text stays. A null text
    // leaves null in place, which the getters show as an empty string.
    char* copy = nullptr;
    if (text) {
        const size_t size = strlen(text) + 1;
        // The size includes the terminating zero, so "abc" takes 4 bytes and memcpy brings the
        // terminator along.
        copy = (char*)sysmem_newptr(size);
        if (!copy)
            return;
        memcpy(copy, text, size);
    }
    char* before = *place;
    *place = copy;
    sysmem_freeptr(before);
}

const char* jbox_get_hintstring(void* box) {
    return text_or_empty(box ? ((_jbox*)box)->hint : nullptr);
}

void jbox_set_hintstring(void* box, const char* text) {
    if (box)
        replace_text(&((_jbox*)box)->hint, text);
}

const char* jbox_get_annotation(void* box) {
    return text_or_empty(box ? ((_jbox*)box)->annotation : nullptr);
}

void jbox_set_annotation(void* box, const char* text) {
    if (box)
        replace_text(&((_jbox*)box)->annotation, text);
}

void jbox_set_prototypename(void* box, symbol* name) {
    if (box)
        ((_jbox*)box)->prototypename = name;
}

char jbox_get_hinttrack(void*) {
    error("jbox_get_hintrack: no longer supported");
    return 0;
}

long jbox_set_hinttrack(void*, char on) {
    // Switching it off succeeds silently, as it is off anyway; only an attempt to switch it on is
    // reported and fails.
    if (!on)
        return KERR_NONE;
    error("jbox_set_hintrack: no longer supported");
    return KERR_GENERIC;
}

char jbox_get_understanding(void* box, symbol* selector) {
    atom argument, answer{};
    atom_setsym(&argument, selector);
    // The call must return 0, meaning that it went through, before its answer counts. The &&
    // reduces that answer to 0 or 1, so 256 gives 1 instead of being cut to 0 by the narrow return
    // type.
    return box && !object_method_typed(box, "understands"_sym, 1, &argument, &answer) &&
           atom_getlong(&answer);
}

void* jbox_get_autocompletion(void* box) {
    void* result = nullptr;
    if (method ask = box ? zgetfn(box, "autocompletion"_sym) : nullptr)
        return ask(box, &result);
    return nullptr;
}

void* jbox_get_dragtarget(void* box, long flag) {
    // Only the low byte of the flag reaches the box's method, so 0x101 arrives as 1. A box without
    // that method offers the object it holds, or itself.
    if (method ask = box ? zgetfn(box, "dragtarget"_sym) : nullptr)
        return ask(box, flag & 0xff);
    return jbox_get_object(box);
}

// Views.

void patcherview_canvas_to_screen(void* view, double x, double y, long* screen_x, long* screen_y) {
    // The cast spells out the method's real signature, so that the coordinates travel as doubles;
    // the results come before them in the argument order. If the view has no such method, the
    // results are left unwritten.
    if (method convert = view ? zgetfn(view, "canvastoscreen"_sym) : nullptr)
        ((void (*)(void*, long*, long*, double, double))convert)(view, screen_x, screen_y, x, y);
}

void patcherview_screen_to_canvas(void* view, long x, long y, double* canvas_x, double* canvas_y) {
    if (method convert = view ? zgetfn(view, "screentocanvas"_sym) : nullptr)
        ((void (*)(void*, long, long, double*, double*))convert)(view, x, y, canvas_x, canvas_y);
}

// Colours.

long jrgba_attr_set(_jrgba* color, long count, const atom* atoms) {
    // Fewer than four atoms are refused and the colour is left alone; those beyond the fourth are
    // ignored.
    if (!color || !atoms || count < 4)
        return KERR_GENERIC;
    atoms_to_jrgba(4, atoms, color);
    return KERR_NONE;
}

// Scales 16-bit parts to the range 0 to 1, so 65535 becomes exactly 1. Alpha is always opaque.
static void color_from_words(const uint16_t* rgb, _jrgba* color) {
    *color = {rgb[0] / 65535.0, rgb[1] / 65535.0, rgb[2] / 65535.0, 1};
}

void set_jrgba_from_palette_index(long index, _jrgba* color) {
    // Starts from zeros, so a lookup that writes nothing yields opaque black and not stray memory.
    uint16_t rgb[3] = {};
    palette_getcolor(nullptr, index, rgb);
    color_from_words(rgb, color);
}

long get_boxcolor_index_from_jrgba(const _jrgba* color) {
    if (!color)
        return -1;
    const double parts[] = {color->red, color->green, color->blue};
    uint16_t rgb[3];
    for (int i = 0; i < 3; ++i) {
        // Adding 0.5 rounds to the nearest word: 0.5 gives 32768, and 1.0 gives 65535.5, which is
        // cut to 65535.
        const double part = parts[i] * 65535 + 0.5;
        // Written as a negated range so that NaN, which fails every comparison, is refused too.
        // The check has to come before the cast, which is undefined for values that don't fit.
        if (!(part >= 0 && part < 65536))
            return -1;
        rgb[i] = (uint16_t)part;
    }
    return boxcolor_rgb2index(rgb);
}

// The rest.

symbol* systemfontsym() {
    return preferences_getsystemfontname();
}

const char* systemfontname() {
    const char* name = systemfontsym()->name;
    // A name with white space in it is returned in double quotes, others as they are. The quoted
    // text becomes a symbol, so the pointer returned is the symbol's and not that of the temporary
    // string.
    for (const char* c = name; *c; ++c)
        if (isspace((unsigned char)*c))
            return gensym(('"' + std::string(name) + '"').c_str())->name;
    return name;
}

int64_t jpatcher_inc_zubsendcontext() {
    // Starts at zero, so the first caller gets 1. The increment is atomic, so callers on different
    // threads never share a number.
    static std::atomic<int64_t> counter;
    return ++counter;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
