/*
 * Keeps colours by name for objects that follow them, with a built-in table to fall back on. One
 * shared instance holds two tables: the colours told so far, and the bindings that tie a class
 * attribute to a colour name. A dictionary of new colours first updates the colour table, then
 * walks the bindings and passes the values on, either to the defaults object or to a style that is
 * made when first needed. Readers ask for the told colour first and the built-in one second. Class
 * registration in param_global_init has to come before the rest, since bindings made earlier are
 * dropped without an error.
 */
#include "parameters/hostcolors.h"

#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/numbers.h"
#include "kernel/object/class.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/parameters.h"
#include "patcher/defaults/defaults.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/hashtab.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cstdio>
#include <iterator>
#include <utility>

namespace {
// Channels run from 0 to 255 here; standard_color scales them to the 0 to 1 range that _jrgba
// uses.
struct hostcolor {
    const char* name;
    unsigned char red, green, blue, alpha;
};

// A binding with this flag sends its colour to the shared style; without it the colour goes to the
// defaults object.
enum { FOLLOWS_STYLE = 1 };

// Ties one attribute of one class to a colour name. The struct holds symbols and a number but no
// colour, so the value is looked up afresh whenever colours change.
struct binding {
    symbol* classname;
    symbol* attribute;
    symbol* color;
    int64_t flags;
};
} // namespace

// The position in this table is the index that the index functions and messages hand out, so an
// entry put in the middle shifts the index of those after it. Names must stay unique, because the
// search stops at the first match.
static const hostcolor g_rondo_default_colors[] = {
    {"surface_bg", 135, 135, 135, 255},
    {"control_bg", 165, 165, 165, 255},
    {"control_text_bg", 195, 195, 195, 255},
    {"control_fg", 0, 0, 0, 255},
    {"control_fg_on", 0, 0, 0, 255},
    {"control_fg_off", 0, 0, 0, 255},
    {"control_selection", 255, 181, 50, 255},
    {"control_zombie", 195, 195, 195, 255},
    {"value_arc", 109, 215, 255, 255},
    {"value_bar", 109, 215, 255, 255},
    {"active_automation", 255, 88, 76, 255},
    {"inactive_automation", 200, 200, 200, 255},
    {"macro_assigned", 0, 218, 72, 255},
    {"contrast_frame", 80, 80, 80, 255},
    {"key_assignment", 255, 100, 0, 255},
    {"midi_assignment", 64, 52, 239, 255},
    {"macro_assignment", 0, 218, 72, 255},
    {"assignment_text_bg", 165, 165, 165, 255},
    {"control_fg_zombie", 105, 105, 105, 255},
    {"value_arc_zombie", 195, 195, 195, 255},
    {"numbox_triangle", 109, 215, 255, 255},
    {"macro_title", 165, 165, 165, 255},
    {"selection", 199, 237, 255, 255},
    {"led_bg", 90, 90, 90, 255},
    {"meter_bg", 40, 40, 40, 255},
    {"surface_frame", 90, 90, 90, 255},
    {"control_fg_off_zombie", 90, 90, 90, 255},
    {"control_fg_on_zombie", 90, 90, 90, 255},
    {"focus_frame", 80, 80, 80, 255},
    {"dial_triangle", 40, 40, 40, 255},
    {"dial_fg", 40, 40, 40, 255},
    {"dial_needle", 40, 40, 40, 255},
    {"dial_fg_zombie", 105, 105, 105, 255},
    {"dial_needle_zombie", 105, 105, 105, 255},
    {"control_text_zombie", 90, 90, 90, 255},
    {"control_text_selection", 0, 0, 0, 255},
    {"control_fill_handle", 165, 165, 165, 255},
    {"lcd_bg", 40, 40, 40, 255},
    {"lcd_frame", 80, 80, 80, 255},
    {"lcd_control_fg", 255, 181, 50, 255},
    {"lcd_control_fg_alt", 109, 215, 255, 255},
    {"lcd_control_fg_zombie", 140, 140, 140, 255},
    {"freeze_color", 79, 163, 252, 255},
    {"threshold_line_color", 109, 215, 255, 255},
    {"gain_reduction_line_color", 255, 181, 50, 255},
    {"input_curve_color", 255, 255, 255, 38},
    {"input_curve_outline_color", 0, 0, 0, 0},
    {"output_curve_color", 215, 221, 228, 38},
    {"output_curve_outline_color", 237, 240, 244, 255},
    {"spectrum_default_color", 100, 100, 100, 255},
    {"spectrum_alternative_color", 74, 161, 255, 255},
    {"spectrum_grid_lines", 159, 159, 159, 85},
    {"display_scale_text", 255, 255, 255, 102},
};
constexpr long color_count = std::size(g_rondo_default_colors);

// One instance serves the whole program. The values in both tables are sysmem blocks: a _jrgba for
// a colour, a binding for an attribute.
struct param_global {
    object ob;
    _hashtab* colors;   // that the host has told, by name
    _hashtab* bindings; // by the name of the default
    void* defaults;
    void* style; // made when a colour needs it
};

static zubclass* s_param_global_class;

// The instance is found through the thing of a symbol, which is null until param_global_new has
// run.
static param_global* instance() {
    return (param_global*)"param_global_instance"_sym->thing;
}

// Does not check the index, so callers must keep it within 0 and color_count - 1. As an example,
// input_curve_color has alpha 38, which becomes 38 / 255, about 0.149.
static _jrgba standard_color(long index) {
    const hostcolor& c = g_rondo_default_colors[index];
    return {c.red / 255., c.green / 255., c.blue / 255., c.alpha / 255.};
}

// Compares symbol pointers, which works because gensym gives one symbol per spelling. A null name
// or an unknown one gives -1. The unused first argument is the object, as this also answers a
// message.
static long param_global_colorname_to_index(void*, symbol* name) {
    for (long i = 0; name && i < color_count; ++i)
        if (gensym(g_rondo_default_colors[i].name) == name)
            return i;
    return -1;
}

static symbol* param_global_index_to_colorname(void*, long index) {
    return index >= 0 && index < color_count ? gensym(g_rondo_default_colors[index].name) : nullptr;
}

// Returns the existing instance if there is one, so callers use it as a getter that creates on
// first use. It can return null when allocation fails.
static void* param_global_new() {
    if (instance())
        return instance();
    auto* const x = (param_global*)object_alloc(s_param_global_class);
    if (!x)
        return nullptr;
    defaults_getinstance();
    x->colors = hashtab_new(0);
    // The values come from sysmem_newptr and are not objects, which is what KFLAG_MEMORY tells the
    // table for when it is freed.
    hashtab_flags(x->colors, KFLAG_MEMORY);
    x->bindings = hashtab_new(0);
    hashtab_flags(x->bindings, KFLAG_MEMORY);
    x->defaults = object_new("nobox"_sym, "defaults"_sym);
    "rondo_current_colors"_sym->thing = x->colors;
    "param_global_instance"_sym->thing = x;
    return x;
}

static void* param_global_getdefaults(param_global* x) {
    return x->defaults;
}

static void* param_global_getstyleoverride(param_global* x) {
    return x->style;
}

// Gives a pointer into the table, or null when that colour has not been told.
// param_global_colors_changed writes through this same pointer, so a caller that needs a lasting
// value must copy it.
static const _jrgba* told_color(param_global* x, symbol* name) {
    void* found = nullptr;
    if (x && x->colors)
        hashtab_lookup(x->colors, name, &found);
    return (const _jrgba*)found;
}

// A told colour wins over the built-in one, even under a name that the built-in table lacks. For a
// name found in neither, only alpha is set, to 1, and the other channels keep what the caller had
// in them; so fill the colour beforehand if the error is ignored.
long object_parameter_color_get(void*, symbol* name, _jrgba* color) {
    if (const _jrgba* const told = told_color((param_global*)param_global_new(), name)) {
        *color = *told;
        return KERR_NONE;
    }
    const long index = param_global_colorname_to_index(nullptr, name);
    if (index < 0) {
        color->alpha = 1;
        return KERR_GENERIC;
    }
    *color = standard_color(index);
    return KERR_NONE;
}

long rondo_default_color_count() {
    return color_count;
}

// An index out of range gives the empty symbol, never null.
symbol* rondo_default_color_symbol(long index) {
    symbol* const name = param_global_index_to_colorname(nullptr, index);
    return name ? name : ps_;
}

const char* rondo_default_color_rgbastring(long index) {
    static char texts[color_count][64];
    if (index < 0 || index >= color_count)
        return "";
    const _jrgba c = standard_color(index);
    if (!*texts[index]) {
        // The decimal sign that snprintf writes depends on the locale, so one is held here while
        // the numbers are printed.
        const NumberLocale locale;
        snprintf(texts[index], sizeof(texts[index]), "%0.6f %0.6f %0.6f %0.6f", c.red, c.green,
                 c.blue, c.alpha);
    }
    return texts[index];
}

// Unlike the string above, this gives the told colour where there is one. An index out of range
// leaves all four channels at 0, alpha included.
_jrgba* rondo_default_color_rgba(_jrgba* color, long index) {
    *color = {};
    if (index >= 0 && index < color_count)
        object_parameter_color_get(nullptr, rondo_default_color_symbol(index), color);
    return color;
}

// What follows the colours.

static void set_style(param_global* x, symbol* attribute, const _jrgba& color) {
    // The style class may not be loaded yet. In that case nothing is set, and the next call tries
    // again.
    if (!x->style && class_getifloaded("nobox"_sym, "style"_sym)) {
        atom name;
        atom_setsym(&name, "param_global_style"_sym);
        x->style = object_new_typed("nobox"_sym, "style"_sym, 1, &name);
        if (x->style)
            object_attr_setsym(x->style, "parentstyle"_sym, "global"_sym);
    }
    if (!x->style)
        return;
    atom values[4];
    atom_setfloat(values, color.red);
    atom_setfloat(values + 1, color.green);
    atom_setfloat(values + 2, color.blue);
    atom_setfloat(values + 3, color.alpha);
    object_method(x->style, "style_setvalueof"_sym, attribute, "default"_sym, 4, values);
    object_attr_setinherited(x->style, attribute, 0, 1);
}

// With a null colour the default is set up under its class and attribute but gets no value; that
// happens when a binding is registered before its colour was told.
static void set_default(param_global* x, const binding& b, const _jrgba* color) {
    if (!x->defaults)
        return;
    object_method(x->defaults, "initnameddefault"_sym, b.classname, b.attribute);
    if (color)
        object_attr_setcolor(x->defaults, defaults_sym(b.classname, b.attribute), color);
}

// Returns KERR_NONE even when nothing was registered, for lack of the class or of memory. The
// binding is kept under the joined name of class and attribute, and the current colour is applied
// at once, so a late registration need not wait for the next change.
long class_parameter_register_default_color_flags(zubclass* c, symbol* attribute, symbol* name,
                                                  long flags) {
    auto* const x = s_param_global_class ? (param_global*)param_global_new() : nullptr;
    auto* const b = x ? (binding*)sysmem_newptr(sizeof(binding)) : nullptr;
    if (!b)
        return KERR_NONE;
    *b = {class_nameget(c), attribute, name, flags};
    hashtab_store(x->bindings, defaults_sym(b->classname, attribute), b);
    if (flags & FOLLOWS_STYLE) {
        // Starts at zero because the lookup may fail and set alpha alone; an unknown name thus
        // gives opaque black.
        _jrgba color = {};
        object_parameter_color_get(nullptr, name, &color);
        set_style(x, attribute, color);
    } else {
        set_default(x, *b, told_color(x, name));
    }
    return KERR_NONE;
}

long class_parameter_register_default_color(zubclass* c, symbol* attribute, symbol* name) {
    return class_parameter_register_default_color_flags(c, attribute, name, 0);
}

// Called for each binding after a change. Names outside the built-in table are passed over
// quietly, while a built-in name that has not been told posts a message and leaves the attribute
// as it was.
static long follow(_hashtab_entry* entry, param_global* x) {
    const auto& b = *(const binding*)entry->value;
    if (param_global_colorname_to_index(nullptr, b.color) < 0)
        return 0;
    const _jrgba* const color = told_color(x, b.color);
    if (!color)
        cpost("missing colorname in ColorsChanged(): %s\n", b.color->name);
    else if (b.flags & FOLLOWS_STYLE)
        set_style(x, b.attribute, *color);
    else
        set_default(x, b, color);
    return 0;
}

// The dictionary may hold just some of the colours: those it does not name keep their value,
// though all bindings are applied again. Entries that cannot be read as a colour are skipped.
static void param_global_colors_changed(param_global* x, _dictionary* d) {
    if (!d || !x->colors)
        return;
    for (symbol* const key : keys_of(d)) {
        static const _jrgba black{0, 0, 0, 1};
        _jrgba color;
        if (dictionary_getdefjrgba(d, key, &color, &black))
            continue;
        // A colour that is already known is overwritten in its block, so the table needs a new
        // block just for a new name.
        auto* place = (_jrgba*)told_color(x, key);
        if (!place && (place = (_jrgba*)sysmem_newptr(sizeof(_jrgba))))
            hashtab_store(x->colors, key, place);
        if (place)
            *place = color;
    }
    // The defaults are changed between begin and end, which makes one transaction of all the
    // bindings.
    if (x->defaults)
        defaults_update_transaction_begin(x->defaults);
    hashtab_funall(x->bindings, (method)follow, x);
    if (x->defaults)
        defaults_update_transaction_end(x->defaults);
}

// Sends the built-in colours down the same path as a change from outside, so that afterwards each
// built-in name counts as told. Calling it later replaces colours told under those names.
void param_global_initializecolors() {
    auto* const x = (param_global*)param_global_new();
    _dictionary* const d = x ? dictionary_new() : nullptr;
    if (!d)
        return;
    for (long i = 0; i < color_count; ++i) {
        const _jrgba color = standard_color(i);
        dictionary_appendjrgba(d, rondo_default_color_symbol(i), &color);
    }
    param_global_colors_changed(x, d);
    object_free(d);
}

// A second call does nothing. The static class pointer is set last, and until then
// class_parameter_register_default_color_flags ignores what it is given.
void param_global_init() {
    main_thread_only();
    if (s_param_global_class)
        return;
    zubclass* const c = class_new("param_global", (method)param_global_new, nullptr,
                                  sizeof(param_global), nullptr, ATYPE_CANT, 0);
    class_addmessages(c, {
                             {"colors_changed", (method)param_global_colors_changed},
                             {"index_to_colorname", (method)param_global_index_to_colorname},
                             {"colorname_to_index", (method)param_global_colorname_to_index},
                             {"getdefaults", (method)param_global_getdefaults},
                             {"getstyleoverride", (method)param_global_getstyleoverride},
                         });
    class_register("nobox"_sym, c);
    s_param_global_class = c;
}

void param_global_free() {
    main_thread_only();
    param_global* const x = instance();
    if (!x)
        return;
    // The members become null before their tables are freed, so told_color finds no table and
    // readers fall back on the built-in colours.
    for (_hashtab** table : {&x->bindings, &x->colors})
        object_free(std::exchange(*table, nullptr));
    "rondo_current_colors"_sym->thing = nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
