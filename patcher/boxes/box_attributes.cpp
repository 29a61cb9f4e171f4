// The attributes that all boxes have, in the order in which files and the inspector list them.

#include "patcher/boxes/box_attributes.h"

#include "kernel/attributes/attributetable.h"
#include "kernel/attributes/attributevalue.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/valueatoms.h"
#include "patcher/boxes/box.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/fields.h"
#include "patcher/functions.h"
#include "zub/atomtext.h"
#include "zub/binbuf.h"
#include "zub/class.h"
#include "zub/jgraphics.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <string>
#include <utility>
#include <vector>

// Getters.

static long give_list(const std::vector<atom>& values, long* ac, atom** av) {
    // An empty list still counts as success: the count becomes 0 and av is left alone, so a caller
    // has to look at the count before it reads an atom.
    if (values.empty()) {
        *ac = 0;
        return KERR_NONE;
    }
    // The copy goes by *ac as give_atoms leaves it, not by the size of the list, so *ac must not
    // exceed the number of values at that point.
    return give_atoms((long)values.size(), ac, av,
                      [&](atom* a) { std::copy_n(values.begin(), *ac, a); });
}

// Serves both "nextobject" and "prevobject": the caller passes the list function that steps in its
// direction. The answer stays null for a box without a patcher, for a patcher without a list, and
// where the function stores nothing.
static _jbox* neighbour(_jbox* x, long (*find)(_linklist*, void*, void**)) {
    void* found = nullptr;
    if (x->patcher && jpatcher_boxlist((_jpatcher*)x->patcher))
        find(jpatcher_boxlist((_jpatcher*)x->patcher), x, &found);
    return (_jbox*)found;
}

// A box that is not in the presentation answers with its patching rectangle, so what is read here
// can differ from the presentation_rect field to which the table row points.
static long jbox_attrgetpresentationrect(_jbox* x, void*, long* ac, atom** av) {
    const _rect& r = x->presentation ? x->presentation_rect : x->patching_rect;
    // The loop is bounded by both *ac and the four values, so a smaller count yields only the
    // first of x, y, width and height.
    return give_atoms(4, ac, av, [&r, ac](atom* a) {
        const double values[] = {r.x, r.y, r.width, r.height};
        for (long i = 0; i < std::min(*ac, 4L); ++i)
            atom_setfloat(a + i, values[i]);
    });
}

// The colour belongs to the textfield, not to the box. Without a textfield the answer is an empty
// list and no error; jbox_attrsettextcolor likewise does nothing then.
static long jbox_attrgettextcolor(_jbox* x, void*, long* ac, atom** av) {
    if (x->textfield)
        return object_attr_getvalueof(x->textfield, "textcolor"_sym, ac, av);
    *ac = 0;
    return KERR_NONE;
}

static long jbox_attrgetboxatoms(_jbox* x, void*, long* ac, atom** av) {
    if (!x->text)
        return KERR_GENERIC;
    // The atoms are changed below, so this works on a copy; the box's own text must keep its
    // special types.
    std::vector<atom> values(x->text->atoms, x->text->atoms + x->text->count);
    for (atom& a : values)
        switch (a.type) {
        case ATYPE_SEMI:
            a = symbol_value(";"_sym);
            break;
        case ATYPE_COMMA:
            a = symbol_value(","_sym);
            break;
        case ATYPE_DOLLAR:
            // The symbol ends in a space: a dollar atom with the number 1 becomes "$1 ". The case
            // below adds none, so there the symbol foo becomes "$foo".
            a = symbol_value(gensym(("$" + std::to_string(a.value.as_long) + " ").c_str()));
            break;
        case ATYPE_DOLLSYM:
            a = symbol_value(gensym((std::string("$") + a.value.as_sym->name).c_str()));
            break;
        default:
            break;
        }
    return give_list(values, ac, av);
}

// While something is dropped, the view in which that happens decides.
static long jbox_attrgetdroprole(_jbox* x, void*, long* ac, atom** av) {
    // The droprole field holds the view only while a drop is under way. At other times it is null,
    // and the lock of the patcher itself is asked instead.
    const bool locked =
        x->droprole ? patcherview_get_locked(x->droprole) : jpatcher_get_locked(x->patcher);
    const AttributeValue own(jbox_get_object(x),
                             locked ? "droprole_locked"_sym : "droprole_unlocked"_sym);
    // The role "box" goes in front of the object's own roles, and only when unlocked: roles a and
    // b are given as "box a b" when unlocked, and as "a b" when locked. So the unlocked list has
    // at least one entry.
    std::vector<atom> roles(own.atoms, own.atoms + own.count);
    if (!locked)
        roles.insert(roles.begin(), symbol_value("box"_sym));
    return give_list(roles, ac, av);
}

// Gives one symbol for each outlet in the order of the chain. An outlet without a type still gets
// an entry, ps_, because otherwise the later types would move to the wrong outlets.
static long jbox_attrgetoutlettype(_jbox* x, void*, long* ac, atom** av) {
    std::vector<atom> types;
    for (outlet* o = x->header.outlets; o; o = o->next) {
        symbol* const type = outlet_gets2(o, nullptr, nullptr);
        types.push_back(symbol_value(type ? type : ps_));
    }
    return give_list(types, ac, av);
}

// A living painter is asked first. The name stored in the box is the fallback, for example when
// jbox_attrsetjspainterfile stored a name but got no painter for it. With neither, the result is
// null.
static symbol* painter_file(_jbox* x) {
    void* painter = nullptr;
    object_obex_lookup(x, "jspainter"_sym, &painter);
    if (painter)
        return object_attr_getsym(painter, "filename"_sym);
    symbol* name = nullptr; // without a painter it waits for one
    object_obex_lookupsym(x, "jspainterfile"_sym, &name);
    return name;
}

// Setters.

static void set_now(_jbox* x, symbol* name, long count, atom* atoms) {
    object_attr_setvalueof(x, name, count, atoms);
}

// Hands the attribute's name to defer, and set_now looks the attribute up again by that name when
// it runs. The result only tells whether defer took the call: set_now returns nothing, so a value
// that the setter refuses goes unreported here.
long jbox_setattributelater(void* box, void* attribute, long count, const atom* atoms) {
    return defer(box, (method)set_now, ((_attr*)attribute)->name, count, atoms)
               ? KERR_NONE
               : KERR_OUT_OF_MEMORY;
}

static long jbox_attrsetrect(_jbox* x, void* attribute, long count, atom* atoms) {
    if (!x || !attribute)
        return -1;
    // Both rectangles get the same atoms. The attribute being set is "rect", so each of the two
    // that really change is announced here under its own name.
    for (symbol* name : {"presentation_rect"_sym, "patching_rect"_sym}) {
        jbox_setrect_fromatoms(x, name, count, atoms);
        object_notify(x, "attr_modified"_sym, object_attr_get(x, name));
    }
    return 0;
}

// A template argument that lets one setter body serve both rectangles; name_of turns it into the
// attribute's name at the call.
enum class Rect { patching, presentation };

static symbol* name_of(Rect which) {
    return which == Rect::patching ? "patching_rect"_sym : "presentation_rect"_sym;
}

// The second argument limits how many atoms are used: 4 for a whole rectangle, 2 for a position.
// Given 10 20 300 40, the position setter passes on only 10 and 20, so no width or height reaches
// jbox_setrect_fromatoms. A shorter list is passed on as it is.
template <Rect which, long most>
static long set_place(_jbox* x, void* attribute, long count, atom* atoms) {
    if (!x || !attribute)
        return -1;
    jbox_setrect_fromatoms(x, name_of(which), std::min(count, most), atoms);
    return 0;
}

// Moves the box in both views. The presentation goes first, and the patching rectangle is touched
// only when that step returned 0.
static long jbox_attrsetposition(_jbox* x, void* attribute, long count, atom* atoms) {
    const long result = set_place<Rect::presentation, 2>(x, attribute, count, atoms);
    return result ? result : set_place<Rect::patching, 2>(x, attribute, count, atoms);
}

// Needs exactly two atoms, where set_place cuts a longer list down: a width without a height is
// refused, and so is a whole rectangle.
template <Rect which> static long set_size(_jbox* x, void* attribute, long count, atom* atoms) {
    if (!x || !attribute || count != 2)
        return -1;
    _rect rect = {};
    // Reads the present rectangle to keep its corner. A box at 100 50 with size 80 by 22 that is
    // given 120 30 ends up asking for 100 50 120 30.
    jbox_getrect(x, name_of(which), &rect);
    jbox_setrect(x, name_of(which), rect.x, rect.y, atom_getfloat(atoms), atom_getfloat(atoms + 1));
    return 0;
}

// Both views get the same size. A wrong count is refused by the first call, before either
// rectangle has changed.
static long jbox_attrsetsize(_jbox* x, void* attribute, long count, atom* atoms) {
    const long result = set_size<Rect::presentation>(x, attribute, count, atoms);
    return result ? result : set_size<Rect::patching>(x, attribute, count, atoms);
}

// For flags that are announced under their own name.
template <int8_t _jbox::*flag>
static long set_flag(_jbox* x, void* attribute, long count, atom* atoms) {
    if (count < 1)
        return -1;
    // The comparison comes before the narrowing to one byte. Stored directly, 256 would lose its
    // upper bits and become 0; this way it becomes 1, as does any other number but 0.
    x->*flag = atom_getlong(atoms) != 0;
    // The name comes from the attribute that is being set, so one template can announce "hidden",
    // "opaque" and "useimagebuffer" correctly.
    jpatcher_boxnotify(x->patcher, x, ((_attr*)attribute)->name);
    return 0;
}

// For values that one function takes.
template <void (*set)(_jbox*, atom*)>
static long pass_on(_jbox* x, void*, long count, atom* atoms) {
    // The functions passed in read the first atom without looking at a count, so an empty list has
    // to stop here.
    if (count < 1)
        return -1;
    set(x, atoms);
    // The function has no way to report a refusal. A font face given as a float, for instance,
    // changes nothing and still returns 0.
    return 0;
}

// jbox_updatefont takes the whole font at once, so the parts that do not change are passed back in
// from the box. The symbol tells it which part is meant.
static void jbox_attrsetfontname(_jbox* x, atom* a) {
    jbox_updatefont(x, "fontname"_sym, atom_getsym(a), x->fontface, x->textjustification,
                    x->fontsize);
}

// Takes a number as it is, or a name. The names stand in the order of their numbers, from 1:
// "italic" is at index 1 and gives 2, "bold_italic" gives 3. A symbol that is not in the list,
// "regular" among them, leaves 0. The order must agree with the enumvals of the "fontface" row.
static void jbox_attrsetfontface(_jbox* x, atom* a) {
    long face = 0;
    if (a->type == ATYPE_LONG) {
        face = a->value.as_long;
    } else if (a->type == ATYPE_SYM) {
        const symbol* const names[] = {"bold"_sym, "italic"_sym, "bold_italic"_sym};
        for (long i = 0; i < 3; ++i)
            if (a->value.as_sym == names[i])
                face = i + 1;
    } else {
        // A float or any other type leaves the font as it is, rather than making it regular.
        return;
    }
    jbox_updatefont(x, "fontface"_sym, x->fontname, face, x->textjustification, x->fontsize);
}

static void jbox_attrsetfontsize(_jbox* x, atom* a) {
    jbox_setfontsize(x, atom_getfloat(a));
}

// Only whole numbers count here. Unlike the font face, a symbol such as "center" is ignored.
static void jbox_attrsettextjustification(_jbox* x, atom* a) {
    if (a->type == ATYPE_LONG)
        jbox_settextjustification(x, a->value.as_long);
}

// Typed names may have several words, or begin with a number.
static long jbox_attrsetname(_jbox* x, void*, long count, atom* atoms) {
    if (count < 1)
        return -1;
    symbol* name = atom_getsym(atoms);
    long size = 0;
    char* text = nullptr;
    // One symbol is taken as it stands. Anything else is written out as text and made into one
    // symbol: the three atoms my, 2 and osc become the name "my 2 osc", and the number 3 becomes
    // "3". When no text can be made, the symbol of the first atom remains.
    if ((count > 1 || atoms->type != ATYPE_SYM) &&
        !atom_gettext(count, atoms, &size, &text, ATOM_GETTEXT_SYM_NO_QUOTE) && text)
        name = gensym(text);
    // Every path comes through here, also those on which no text was made and the pointer is still
    // null.
    sysmem_freeptr(text);
    jbox_setname(x, name);
    return 0;
}

// The patcher carries out the change of an id, so a box outside a patcher gets an error, and so
// does an empty list.
static long jbox_attrsetid(_jbox* x, void*, long count, atom* atoms) {
    return x->patcher && count > 0
               ? patcher_changeboxid((_jpatcher*)x->patcher, x, atom_getsym(atoms))
               : (long)KERR_GENERIC;
}

static void jbox_attrsetbackground(_jbox* x, atom* a) {
    jbox_setbackground(x, atom_getlong(a) != 0);
}

static void jbox_attrsetignoreclick(_jbox* x, atom* a) {
    jbox_setignoreclick(x, atom_getlong(a) != 0);
}

static void jbox_attrsetpresentation(_jbox* x, atom* a) {
    jbox_setpresentation(x, atom_getlong(a) != 0);
}

// Too few atoms, or a box without a textfield, are passed over in silence: the result is 0 either
// way. The textfield keeps the value, and jbox_attrgettextcolor reads it back from there.
static long jbox_attrsettextcolor(_jbox* x, void*, long count, atom* atoms) {
    if (x->textfield && count >= 4)
        object_attr_setvalueof(x->textfield, "textcolor"_sym, count, atoms);
    return 0;
}

static long jbox_attrsethint(_jbox* x, void*, long count, atom* atoms) {
    if (count != 1 || atoms->type != ATYPE_SYM || !atoms->value.as_sym)
        return -1;
    jbox_set_hintstring(x, atoms->value.as_sym->name);
    return 0;
}

// Less strict than the hint, which wants exactly one atom: further atoms are allowed here and
// ignored. This setter also tells the patcher itself that the annotation has changed.
static long jbox_attrsetannotation(_jbox* x, void*, long count, atom* atoms) {
    if (count < 1 || atoms->type != ATYPE_SYM || !atoms->value.as_sym)
        return -1;
    jbox_set_annotation(x, atoms->value.as_sym->name);
    jpatcher_boxnotify(x->patcher, x, "annotation"_sym);
    return 0;
}

static long jbox_attrsetcolor(_jbox* x, void*, long count, atom* atoms) {
    // One atom is an index into the box colours, three are red, green and blue, and four add
    // alpha. Two would be neither and are refused.
    if (count < 1 || count == 2)
        return -1;
    if (count == 1) {
        const long index = atom_getlong(atoms);
        // Indices 0 to 15 are moved up by one, and 0 stands for everything outside that range: 3
        // is passed as 4, 15 as 16, while 16 and -1 are both passed as 0.
        set_jrgba_from_boxcolor_index(index >= 0 && index < 16 ? index + 1 : 0, &x->color);
    } else {
        // With three values the colour is opaque, since alpha then is 1. Values after the fourth
        // are ignored.
        x->color = {atom_getfloat(atoms), atom_getfloat(atoms + 1), atom_getfloat(atoms + 2),
                    count > 3 ? atom_getfloat(atoms + 3) : 1};
    }
    jpatcher_boxnotify(x->patcher, x, "color"_sym);
    return 0;
}

// The painters' scripts share what the first script object makes, which must not belong to the box
// or the patcher that is being built.
static void start_scripts() {
    // Once the shared variables exist there is nothing to do, so only the first painter pays for
    // this. Without a "js" class no script object can be made.
    if ("__JS_INIT_GLOBAL_VARS__"_sym->thing || !class_findbyname("box"_sym, "js"_sym))
        return;
    symbol *const patcher = "#P"_sym, *const box = "#B"_sym;
    // Both symbols are emptied while the script object is made and get their old values back
    // afterwards, also when none was made. A return added in between would leave the patcher under
    // construction without them.
    void* const saved_patcher = std::exchange(patcher->thing, nullptr);
    void* const saved_box = std::exchange(box->thing, nullptr);
    if (void* const script = object_new_typed("box"_sym, "js"_sym, 0, nullptr))
        object_free(script);
    patcher->thing = saved_patcher;
    box->thing = saved_box;
}

// Setting the file replaces the painter: the old one is taken down first, then the name is stored,
// then a new painter is made for it. Setting the same name again therefore builds a fresh painter.
static long jbox_attrsetjspainterfile(_jbox* x, void*, long count, atom* atoms) {
    void* painter = nullptr;
    object_obex_lookup(x, "jspainter"_sym, &painter);
    if (painter) {
        // The order matters: the painter lets go of the box while it still exists, and leaves the
        // box's storage before it is freed, so that a lookup cannot return a pointer to freed
        // memory.
        object_method(painter, "resetbox"_sym);
        object_obex_chuck(x, "jspainter"_sym);
        object_free(painter);
    }
    symbol* const name = count > 0 ? atom_getsym(atoms) : ps_;
    // Stored before the painter is made, so that the name outlives a failure: painter_file then
    // finds it here.
    object_obex_storesym(x, "jspainterfile"_sym, name);
    // An empty list and ps_ both end here, which is how a painter is removed for good: the old one
    // is gone and no new one follows.
    if (name == ps_)
        return 0;
    start_scripts();
    atom arguments[2];
    atom_setobj(arguments, x);
    atom_setsym(arguments + 1, name);
    painter = object_new_typed("nobox"_sym, "jspainter"_sym, 2, arguments);
    // A painter that could not be made is not reported; the box simply has none, and the setter
    // still returns 0.
    if (painter)
        object_obex_store(x, "jspainter"_sym, painter);
    return 0;
}

// The tables.

enum {
    WRITEONLY = ATTR_FLAG_NOGET | ATTR_FLAG_USER_NOGET,
    READONLY = ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET,
    READONLY_HIDDEN = READONLY | ATTR_FLAG_USER_NOGET,
    // Bars only the user, in both directions. Unlike READONLY it leaves out ATTR_FLAG_NOSET. The
    // rows named in set_from_dictionary all have these flags, and with ATTR_FLAG_NOSET as well
    // they would be marked as not to be set at all.
    INTERNAL = ATTR_FLAG_USER_NOGET | ATTR_FLAG_USER_NOSET,
};

#define FIELD(name) (long)offsetof(_jbox, name)
// The expression becomes the body of a function of the box, so it must use the name x. The plus
// sign turns the lambda into a plain function pointer, which get_value takes as its template
// argument.
#define LONG(expression) get_value<+[](_jbox* x) -> long { return expression; }>
#define SYMBOL(expression) get_value<+[](_jbox* x) -> symbol* { return expression; }>
#define OBJECT(expression) get_value<+[](_jbox* x) -> void* { return expression; }>
// The field's name is also the attribute's name, so renaming the field renames the attribute. The
// type is fixed as "char", so this fits only fields of one byte.
#define HIDDEN_FLAG(field)                                                                         \
    {                                                                                              \
        .name = #field, .type = "char", .flags = READONLY_HIDDEN, .offset = FIELD(field),          \
        .marks = "invisible"                                                                       \
    }

// Positions and sizes have no storage of their own: they point into a rectangle and name it as
// their alias. A size begins at the width and covers two doubles, which relies on the height
// following directly after the width.
static const attributerow s_first[] = {
    {.name = "rect", .type = "float64", .flags = WRITEONLY, .set = on_main<jbox_attrsetrect>},
    {.name = "presentation_rect",
     .type = "float64",
     .offset = FIELD(presentation_rect),
     .get = jbox_attrgetpresentationrect,
     .set = on_main<set_place<Rect::presentation, 4>>,
     .size = 4,
     .category = "Appearance",
     .label = "Presentation Rectangle",
     .style = "rect",
     .standard = "0. 0. 0. 0."},
    {.name = "patching_rect",
     .type = "float64",
     .offset = FIELD(patching_rect),
     .set = on_main<set_place<Rect::patching, 4>>,
     .size = 4,
     .category = "Appearance",
     .label = "Patching Rectangle",
     .style = "rect",
     .marks = "save"},
    {.name = "position",
     .type = "float64",
     .flags = WRITEONLY,
     .set = on_main<jbox_attrsetposition>},
    {.name = "presentation_position",
     .type = "float64",
     .offset = FIELD(presentation_rect),
     .set = on_main<set_place<Rect::presentation, 2>>,
     .size = 2,
     .alias = "presentation_rect"},
    {.name = "patching_position",
     .type = "float64",
     .offset = FIELD(patching_rect),
     .set = on_main<set_place<Rect::patching, 2>>,
     .size = 2,
     .alias = "patching_rect"},
    {.name = "size", .type = "float64", .flags = WRITEONLY, .set = on_main<jbox_attrsetsize>},
    {.name = "presentation_size",
     .type = "float64",
     .offset = FIELD(presentation_rect.width),
     .set = on_main<set_size<Rect::presentation>>,
     .size = 2,
     .alias = "presentation_rect"},
    {.name = "patching_size",
     .type = "float64",
     .offset = FIELD(patching_rect.width),
     .set = on_main<set_size<Rect::patching>>,
     .size = 2,
     .alias = "patching_rect",
     .min = "10. 10."},
    {.name = "zubclass",
     .type = "symbol",
     .flags = READONLY_HIDDEN,
     .get = SYMBOL(object_classname(jbox_get_object(x))),
     .marks = "invisible"},
    {.name = "object",
     .type = "object",
     .flags = READONLY_HIDDEN,
     .get = OBJECT(jbox_get_object(x)),
     .marks = "invisible"},
    {.name = "patcher",
     .type = "object",
     .flags = READONLY_HIDDEN,
     .offset = FIELD(patcher),
     .marks = "invisible"},
    {.name = "hidden",
     .type = "char",
     .offset = FIELD(hidden),
     .set = set_flag<&_jbox::hidden>,
     .category = "Appearance",
     .label = "Hide on Lock",
     .style = "onoff",
     .marks = "save",
     .standard = "0"},
};

// The first three rows must stay the name, face and size of the font, in any order among
// themselves, because jbox_isfont looks at just these three. New rows belong behind them.
static const attributerow s_font[] = {
    {.name = "fontname",
     .type = "symbol",
     .offset = FIELD(fontname),
     .set = on_main<pass_on<jbox_attrsetfontname>>,
     .category = "Font",
     .label = "Font Name",
     .style = "font",
     .marks = "save paint"},
    {.name = "fontface",
     .type = "char",
     .offset = FIELD(fontface),
     .set = on_main<pass_on<jbox_attrsetfontface>>,
     .category = "Font",
     .label = "Font Style",
     .style = "enumindex",
     .marks = "save paint",
     .enumvals = "regular bold italic \"bold italic\""},
    {.name = "fontsize",
     .type = "float64",
     .offset = FIELD(fontsize),
     .set = on_main<pass_on<jbox_attrsetfontsize>>,
     .category = "Font",
     .label = "Font Size",
     .style = "enum",
     .marks = "save paint",
     .enumvals = "8 9 10 11 12 13 14 16 18 20 24 30 36 48 64 72"},
    {.name = "textcolor",
     .type = "float64",
     .get = jbox_attrgettextcolor,
     .set = jbox_attrsettextcolor,
     .category = "Color",
     .label = "Text Color",
     .style = "rgba",
     .marks = "save paint"},
    {.name = "boxatoms",
     .type = "atom",
     .flags = READONLY,
     .get = jbox_attrgetboxatoms,
     .marks = "invisible"},
};

// Kept apart from the font rows because a flag of its own decides whether a class gets it.
static const attributerow s_textjustification = {
    .name = "textjustification",
    .type = "char",
    .offset = FIELD(textjustification),
    .set = on_main<pass_on<jbox_attrsettextjustification>>,
    .category = "Font",
    .label = "Text Justification",
    .style = "enumindex",
    .marks = "save paint",
    .enumvals = "left center right"};

// Recognises a font attribute by its setter, not by its name: an attribute called "fontname" that
// a class defines with its own setter does not count. Null gives false. "textcolor" is not counted
// either.
bool jbox_isfont(void* attribute) {
    const _attr* const plain = attribute ? attr_plain(attribute) : nullptr;
    return plain && (plain->set == s_textjustification.set.function ||
                     std::any_of(s_font, s_font + 3, [plain](const attributerow& row) {
                         return plain->set == row.set.function;
                     }));
}

static const attributerow s_hint = {.name = "hint",
                                    .type = "symbol",
                                    .get = SYMBOL(gensym(jbox_get_hintstring(x))),
                                    .set = on_main<jbox_attrsethint>,
                                    .category = "Description",
                                    .label = "Hint",
                                    .style = "text_large_onesymbol"};

static const attributerow s_color = {.name = "color",
                                     .type = "float64",
                                     .offset = FIELD(color),
                                     .set = jbox_attrsetcolor,
                                     .size = 4,
                                     .category = "Color",
                                     .label = "Color",
                                     .style = "rgba",
                                     .marks = "save"};

// The two neighbours are looked up in the patcher's list at each reading, so they follow changes
// in the order of the boxes.
static const attributerow s_names[] = {
    {.name = "nextobject",
     .type = "object",
     .flags = READONLY_HIDDEN,
     .get = OBJECT(neighbour(x, linklist_next)),
     .marks = "invisible"},
    {.name = "prevobject",
     .type = "object",
     .flags = READONLY_HIDDEN,
     .get = OBJECT(neighbour(x, linklist_prev)),
     .marks = "invisible"},
    {.name = "varname",
     .type = "symbol",
     .offset = FIELD(varname),
     .set = on_main<jbox_attrsetname>,
     .category = "Name",
     .label = "Scripting Name",
     .style = "filtertext",
     .marks = "unique"},
    {.name = "id",
     .type = "symbol",
     .flags = READONLY_HIDDEN,
     .offset = FIELD(id),
     .set = on_main<jbox_attrsetid>,
     .label = "Object ID",
     .style = "text",
     .marks = "save invisible"},
    HIDDEN_FLAG(canhilite),
    {.name = "background",
     .type = "char",
     .offset = FIELD(background),
     .set = on_main<pass_on<jbox_attrsetbackground>>,
     .category = "Appearance",
     .label = "Include in Background",
     .style = "onoff",
     .marks = "save",
     .standard = "0"},
};

// This row and the next define the same attribute in two ways, and a class gets one of them. Here
// the user can change it and the default is 0; in the other it is read only and hidden, with 1 as
// the default.
static const attributerow s_ignoreclick = {.name = "ignoreclick",
                                           .type = "char",
                                           .offset = FIELD(ignoreclick),
                                           .set = on_main<pass_on<jbox_attrsetignoreclick>>,
                                           .category = "Behavior",
                                           .label = "Ignore Click",
                                           .style = "onoff",
                                           .marks = "save",
                                           .standard = "0"};

static const attributerow s_noclick = {.name = "ignoreclick",
                                       .type = "char",
                                       .flags = READONLY_HIDDEN,
                                       .offset = FIELD(ignoreclick),
                                       .category = "Behavior",
                                       .label = "Ignore Click",
                                       .style = "onoff",
                                       .marks = "save invisible",
                                       .standard = "1"};

// The counts of ports and the outlet types at the end are worked out when they are read. They are
// marked for saving although they cannot be set, so they go into files only as a record of the
// box.
static const attributerow s_last[] = {
    {.name = "zubfilename",
     .type = "symbol",
     .flags = READONLY_HIDDEN,
     .get = SYMBOL(object_class(jbox_get_object(x))->filename),
     .marks = "invisible"},
    {.name = "description",
     .type = "symbol",
     .flags = READONLY_HIDDEN,
     .get = SYMBOL(jbox_getdescription(x)),
     .marks = "invisible"},
    HIDDEN_FLAG(drawfirstin),
    HIDDEN_FLAG(growy),
    HIDDEN_FLAG(growboth),
    HIDDEN_FLAG(nogrow),
    HIDDEN_FLAG(drawinlast),
    {.name = "mousedragdelta",
     .type = "char",
     .flags = INTERNAL,
     .offset = FIELD(mousedragdelta),
     .marks = "invisible"},
    {.name = "textfield",
     .type = "object",
     .flags = READONLY_HIDDEN,
     .offset = FIELD(textfield),
     .marks = "invisible"},
    {.name = "opaque",
     .type = "char",
     .flags = INTERNAL,
     .offset = FIELD(opaque),
     .set = set_flag<&_jbox::opaque>,
     .marks = "invisible"},
    {.name = "editactive",
     .type = "char",
     .flags = INTERNAL,
     .offset = FIELD(editactive),
     .marks = "invisible"},
    {.name = "useimagebuffer",
     .type = "char",
     .flags = INTERNAL,
     .offset = FIELD(useimagebuffer),
     .set = set_flag<&_jbox::useimagebuffer>,
     .marks = "invisible"},
    {.name = "paintoverchildren",
     .type = "char",
     .flags = INTERNAL,
     .offset = FIELD(paintoverchildren),
     .marks = "invisible"},
    {.name = "prototypename",
     .type = "symbol",
     .flags = INTERNAL,
     .offset = FIELD(prototypename),
     .marks = "invisible"},
    {.name = "presentation",
     .type = "char",
     .offset = FIELD(presentation),
     .set = on_main<pass_on<jbox_attrsetpresentation>>,
     .category = "Appearance",
     .label = "Include in Presentation",
     .style = "onoff",
     .marks = "save",
     .standard = "0"},
    {.name = "droprole",
     .type = "atom",
     .flags = READONLY_HIDDEN,
     .get = jbox_attrgetdroprole,
     .marks = "invisible"},
    {.name = "annotation",
     .type = "symbol",
     .get = SYMBOL(gensym(jbox_get_annotation(x))),
     .set = on_main<jbox_attrsetannotation>,
     .category = "Description",
     .label = "Annotation",
     .style = "text_large_onesymbol"},
    {.name = "numinlets",
     .type = "long",
     .flags = READONLY_HIDDEN,
     .get = LONG(jbox_numinlets(x)),
     .marks = "save invisible"},
    {.name = "numoutlets",
     .type = "long",
     .flags = READONLY_HIDDEN,
     .get = LONG(jbox_numoutlets(x)),
     .marks = "save invisible"},
    {.name = "outlettype",
     .type = "symbol",
     .flags = READONLY_HIDDEN,
     .get = jbox_attrgetoutlettype,
     .marks = "save invisible"},
    {.name = "jspainterfile",
     .type = "symbol",
     .get = SYMBOL(painter_file(x)),
     .set = on_main<jbox_attrsetjspainterfile>,
     .category = "Appearance",
     .label = "JS Painter File",
     .style = "filename",
     .marks = "paint"},
};

// Dictionaries set these like a class's own attributes; all others are set by jbox_new alone.
static bool set_from_dictionary(const char* name) {
    // These must match the names in s_last letter by letter. A row that is renamed there but not
    // here would silently be treated like all the others and get ATTR_FLAG_NODICT.
    for (const char* other :
         {"opaque", "editactive", "useimagebuffer", "paintoverchildren", "prototypename"})
        if (!strcmp(name, other))
            return true;
    return false;
}

// The row is taken by value because its flags are changed here, while the tables are constant and
// serve every class that is set up.
static void add(zubclass* c, attributerow row) {
    const bool fromdictionary = set_from_dictionary(row.name);
    if (!fromdictionary)
        row.flags |= ATTR_FLAG_NODICT;
    class_addrow(c, row);
    // The flag ATTR_FLAG_NODICT goes either on the attribute or on its "jboxattr" mark, not on
    // both. For "hidden" the attribute has it and the mark does not; for "opaque" it is the other
    // way round. The attribute must have been added first, since the mark finds it by name.
    class_attr_addattr_parse(c, row.name, "jboxattr", "long"_sym,
                             fromdictionary ? ATTR_FLAG_NODICT : 0, "1");
}

// The order of the calls is the order of the attributes in the class, so a new group has to be put
// in where it should be listed. The flags only choose which groups take part.
void jbox_addattributes(zubclass* c, long flags) {
    for (const attributerow& row : s_first)
        add(c, row);
    // Either flag brings in the whole table, with "textcolor" and "boxatoms" too, so a class that
    // has only the font flag also gets attributes that answer from a textfield or text it may
    // lack.
    if (flags & (boxflag_textfield | boxflag_fontattr))
        for (const attributerow& row : s_font)
            add(c, row);
    if (flags & boxflag_textjustification)
        add(c, s_textjustification);
    // Here "color" is a message that takes any arguments, not an attribute. The message is looked
    // up again after it was added, so that it can be marked as undocumented.
    if (flags & boxflag_legacycolor) {
        class_addmethod(c, (method)jbox_legacycolormessage, "color", ATYPE_GIMME, 0);
        if (void* const message = class_getmethod_object(c, "color"_sym))
            object_addattr_parse(message, "undocumented", "long"_sym, 0, "1");
    }
    add(c, s_hint);
    if (flags & boxflag_colorattr)
        add(c, s_color);
    for (const attributerow& row : s_names)
        add(c, row);
    // Gives the characters that go with the "filtertext" style of the name. It has to follow the
    // loop above, which adds "varname".
    class_attr_addattr_parse(c, "varname", "filterval", "symbol"_sym, 0, ".:");
    add(c, flags & boxflag_noclick ? s_noclick : s_ignoreclick);
    for (const attributerow& row : s_last)
        add(c, row);
    // Must come after the last table, because "annotation" is added there.
    if (flags & boxflag_noclick)
        class_attr_addattr_parse(c, "annotation", "disabled", "long"_sym, 0, "1");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
