// The colours that boxes take from their patcher. Named styles are still to come: until then every
// object has its own values, and a patcher remembers which colours were set on it.

#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/patcher.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jgraphics.h"
#include "zub/obex.h"
#include "zub/object_attr.h"
#include "zub/style.h"
#include "zub/sysmem.h"

#include <cstddef>
#include <iterator>

namespace {
struct Entry {
    const char* name;
    const char* key; // in files
    const char* label;
    long offset;
    _jrgba first;
};
} // namespace

#define COLOR(index) (long)(offsetof(_jpatcher, stylecolors) + (index) * sizeof(_jrgba))

// A patcher's `localstyle` has a bit for each, in this order.
static const Entry s_colors[] = {
    {"bgcolor",
     "default_bgcolor",
     "Object Background Color",
     COLOR(STYLE_BGCOLOR),
     {0.2, 0.2, 0.2, 1}},
    {"bgfillcolor",
     "bgfillcolor",
     "Object Background Gradient",
     COLOR(STYLE_BGFILLCOLOR),
     {0.2, 0.2, 0.2, 1}},
    {"color", "color", "Object Color", COLOR(STYLE_COLOR), {0.55, 0.75, 0.9, 1}},
    {"elementcolor",
     "elementcolor",
     "Object Element Color",
     COLOR(STYLE_ELEMENTCOLOR),
     {0.35, 0.35, 0.35, 1}},
    {"selectioncolor",
     "selectioncolor",
     "Object Selection Color",
     COLOR(STYLE_SELECTIONCOLOR),
     {0.7, 0.7, 0.7, 1}},
    {"accentcolor",
     "accentcolor",
     "Object Accent Color",
     COLOR(STYLE_ACCENTCOLOR),
     {0.5, 0.5, 0.5, 1}},
    {"stripecolor",
     "stripecolor",
     "Background Stripe Color",
     COLOR(STYLE_STRIPECOLOR),
     {0.25, 0.25, 0.25, 1}},
    {"textcolor", "textcolor", "Comment Text Color", COLOR(STYLE_TEXTCOLOR), {0.9, 0.9, 0.9, 1}},
    {"textcolor_inverse",
     "textcolor_inverse",
     "Object Text Color",
     COLOR(STYLE_TEXTCOLOR_INVERSE),
     {1, 1, 1, 1}},
    {"darkcolor", "darkcolor", nullptr, COLOR(STYLE_DARKCOLOR), {0, 0, 0, 1}},
    {"lightcolor", "lightcolor", nullptr, COLOR(STYLE_LIGHTCOLOR), {1, 1, 1, 1}},
    {"patchlinecolor",
     "patchlinecolor",
     "Patchline Color",
     (long)offsetof(_jpatcher, default_plcolor),
     {0.8, 0.8, 0.8, 0.9}},
    {"clearcolor", "clearcolor", "Comment Background Color", COLOR(STYLE_CLEARCOLOR), {1, 1, 1, 0}},
    {"locked_bgcolor",
     "bgcolor",
     "Locked Patcher Background Color",
     (long)offsetof(_jpatcher, lockedbgcolor),
     {0.3, 0.3, 0.3, 1}},
    {"editing_bgcolor",
     "editing_bgcolor",
     "Unlocked Patcher Background Color",
     (long)offsetof(_jpatcher, editingbgcolor),
     {0.35, 0.35, 0.35, 1}},
};

static long entry_of(const symbol* name) {
    for (size_t i = 0; name && i < std::size(s_colors); ++i)
        if (name == gensym(s_colors[i].name))
            return (long)i;
    return -1;
}

static _jrgba* color_at(_jpatcher* x, long entry) {
    return (_jrgba*)((char*)x + s_colors[entry].offset);
}

// One setter for all: stores the colour, marks it as the patcher's own, and tells who shows it.
static long set_color(_jpatcher* x, _attr* attribute, long count, atom* atoms) {
    const long entry = entry_of(attribute->name);
    if (!x || entry < 0)
        return KERR_GENERIC;
    atoms_to_jrgba(count, atoms, color_at(x, entry));
    x->localstyle |= 1u << entry;
    jpatcher_style_attrchanged(x, attribute->name);
    return KERR_NONE;
}

static void describe(zubclass* c, const char* name, const char* key, const char* value) {
    atom a;
    atom_setsym(&a, gensym(value));
    class_attr_addattr_atoms(c, name, key, "symbol"_sym, 0, 1, &a);
}

static void add_color(zubclass* c, const Entry& entry) {
    const long flags = entry.label ? 0 : ATTR_FLAG_USER_NOSET;
    class_addattr(c, attr_offset_array_new(entry.name, "float64"_sym, 4, flags, nullptr,
                                           (method)set_color, 0, entry.offset));
    if (entry.label)
        describe(c, entry.name, "label", g_upcalls.str_tr(entry.label));
    else
        class_attr_addattr_parse(c, entry.name, "invisible", "long"_sym, 0, "1");
    describe(c, entry.name, "category", g_upcalls.str_tr("Color"));
    describe(c, entry.name, "style", "rgba");
    atom first[4];
    jrgba_to_atoms(&entry.first, first);
    class_attr_addattr_atoms(c, entry.name, "defaultname", "float64"_sym, 0, 4, first);
}

void jpatcher_class_style_init(zubclass* c) {
    for (const Entry& entry : s_colors) {
        if (entry.offset == (long)offsetof(_jpatcher, editingbgcolor)) {
            class_addattr(c, attr_offset_new("enabletransparentbgwithtitlebar", "char"_sym, 0,
                                             nullptr, nullptr,
                                             offsetof(_jpatcher, enabletransparentbgwithtitlebar)));
            describe(c, "enabletransparentbgwithtitlebar", "label",
                     g_upcalls.str_tr("Enable Transparent Patcher With Title Bar"));
            describe(c, "enabletransparentbgwithtitlebar", "style", "onoff");
            class_attr_addattr_parse(c, "enabletransparentbgwithtitlebar", "selfsave", "long"_sym,
                                     0, "1");
        }
        add_color(c, entry);
    }
    class_addattr(c, attr_offset_new("textjustification", "char"_sym, 0, nullptr, nullptr,
                                     offsetof(_jpatcher, textjustification)));
    describe(c, "textjustification", "label", g_upcalls.str_tr("Text Justification"));
    describe(c, "textjustification", "category", g_upcalls.str_tr("Font"));
    describe(c, "textjustification", "style", "enumindex");
    class_attr_addattr_parse(c, "textjustification", "enumvals", "atom"_sym, 0,
                             "left center right");
    class_addattr(c, attr_offset_new("style", "symbol"_sym, 0, nullptr, nullptr,
                                     offsetof(_jpatcher, stylename)));
    describe(c, "style", "label", g_upcalls.str_tr("Style"));
}

void jpatcher_initstyle(void* patcher) {
    auto* x = (_jpatcher*)patcher;
    x->localstyle = 0;
    x->textjustification = 0;
    x->stylename = ps_;
    for (const Entry& entry : s_colors)
        jpatcher_getdefaultcolor(x, gensym(entry.name), (_jrgba*)((char*)x + entry.offset));
}

void jpatcher_style_attrchanged(void* patcher, symbol* name) {
    auto* x = (_jpatcher*)patcher;
    if (name == "patchlinecolor"_sym)
        return jpatcher_updatelines(x);
    if (name == "locked_bgcolor"_sym) {
        jpatcher_patchernotify(x, name);
        object_notify(x, name, &x->lockedbgcolor);
        return;
    }
    jpatcher_patchernotify(x, name == "editing_bgcolor"_sym ? "bgcolor"_sym : "redraw"_sym);
}

void jpatcher_stylecolors_appendtodictionary(void* patcher, _dictionary* d) {
    auto* x = (_jpatcher*)patcher;
    for (size_t i = 0; i < std::size(s_colors); ++i)
        if (x->localstyle & 1u << i) {
            atom atoms[4];
            jrgba_to_atoms(color_at(x, (long)i), atoms);
            dictionary_appendatoms(d, gensym(s_colors[i].key), 4, atoms);
        }
}

void jpatcher_stylecolors_fromdictionary(void* patcher, _dictionary* d) {
    const auto read = [&](const char* key, const char* name) {
        long count = 0;
        atom* atoms = nullptr;
        if (!dictionary_getatoms(d, gensym(key), &count, &atoms) && count >= 3)
            object_attr_setvalueof(patcher, gensym(name), count, atoms);
    };
    for (const Entry& entry : s_colors)
        read(entry.key, entry.name);
    read("locked_bgcolor", "locked_bgcolor");
}

// Styles by name.

void style_initclass() {
}

void* style_getglobal() {
    return nullptr;
}

void* style_lookup(void*, symbol*) {
    return nullptr;
}

long style_getnames(void*, long* count, symbol*** names) {
    if (count)
        *count = 0;
    if (names)
        *names = nullptr;
    return KERR_NONE;
}

long style_mergetopatcher(void*, _dictionary*, long* conflict) {
    if (conflict)
        *conflict = 0;
    return KERR_NONE;
}

void style_applydifferences(void*, void*, symbol*, _dictionary*) {
}

long attribute_isstyleattr(void*) {
    return 0;
}

long class_attr_setstyle(zubclass*, const char*) {
    return KERR_NONE;
}

long class_attr_stylemap(zubclass*, const char*, const char*) {
    return KERR_NONE;
}

long object_attr_isstyleattr(void*, symbol*) {
    return 0;
}

long object_attr_getinherited(void*, symbol*) {
    return 0;
}

long object_attr_setinherited(void*, symbol*, long, long) {
    return KERR_NONE;
}

void object_style_init(void*) {
}

void object_attr_style_process(void*, _dictionary*) {
}
