// The colours and fonts that boxes take from their patcher. A box follows its patcher as long as it
// has the same value. Named styles are still to come.

#include "kernel/attributes/attributetable.h"
#include "kernel/attributes/attributevalue.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/defaults/defaults.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/jgraphics.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object_attr.h"
#include "zub/style.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <iterator>
#include <unordered_map>
#include <utility>
#include <vector>

namespace {
// Describes one colour of a patcher: an attribute called name, stored at offset inside _jpatcher
// and saved in patcher files under key. A row's index in s_colors is also its bit in `localstyle`,
// so setting, saving and theme code all refer to a colour by that number. A null label makes an
// attribute that is hidden and that users can't set. The value in first is what the class starts
// with, until a theme or style_setdefaultvalue replaces it.
struct Entry {
    const char* name;
    const char* key; // in files
    const char* label;
    long offset;
    _jrgba first;
};
} // namespace

// Byte offset of one slot of stylecolors. Because rows hold offsets, color_at treats these slots
// and separate fields such as lockedbgcolor alike.
#define COLOR(index) (long)(offsetof(_jpatcher, stylecolors) + (index) * sizeof(_jrgba))

// A patcher's `localstyle` has a bit for each, in this order.
static const Entry s_colors[] = {
    {"bgcolor",
     "default_bgcolor",
     "Object Background Color",
     COLOR(STYLE_BGCOLOR),
     {0.27, 0.285, 0.31, 1}},
    {"bgfillcolor",
     "bgfillcolor",
     "Object Background Gradient",
     COLOR(STYLE_BGFILLCOLOR),
     {0.27, 0.285, 0.31, 1}},
    {"color", "color", "Object Color", COLOR(STYLE_COLOR), {0.45, 0.74, 0.95, 1}},
    {"elementcolor",
     "elementcolor",
     "Object Element Color",
     COLOR(STYLE_ELEMENTCOLOR),
     {0.43, 0.455, 0.49, 1}},
    {"selectioncolor",
     "selectioncolor",
     "Object Selection Color",
     COLOR(STYLE_SELECTIONCOLOR),
     {0.7, 0.7, 0.7, 1}},
    {"accentcolor",
     "accentcolor",
     "Object Accent Color",
     COLOR(STYLE_ACCENTCOLOR),
     {0.54, 0.57, 0.61, 1}},
    {"stripecolor",
     "stripecolor",
     "Background Stripe Color",
     COLOR(STYLE_STRIPECOLOR),
     {0.23, 0.24, 0.26, 1}},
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
     {0.165, 0.175, 0.19, 1}},
    {"editing_bgcolor",
     "editing_bgcolor",
     "Unlocked Patcher Background Color",
     (long)offsetof(_jpatcher, editingbgcolor),
     {0.2, 0.21, 0.23, 1}},
};

// Gives the row of a patcher colour, or -1 for other names. "color" gives 2, which is also its bit
// in `localstyle`. Check for -1 before the result goes to color_at or into a shift.
static long entry_of(const symbol* name) {
    // Built at the first call. Symbols are unique, so comparing pointers is enough and no text is
    // compared.
    static const auto names = [] {
        std::array<const symbol*, std::size(s_colors)> all;
        for (size_t i = 0; i < all.size(); ++i)
            all[i] = gensym(s_colors[i].name);
        return all;
    }();
    const auto found = std::find(names.begin(), names.end(), name);
    return found == names.end() ? -1 : found - names.begin();
}

// Needs a valid row: there is no check for the -1 of entry_of.
static _jrgba* color_at(_jpatcher* x, long entry) {
    return (_jrgba*)((char*)x + s_colors[entry].offset);
}

// Attributes that follow the patcher, by the table of their class, which its copies share.
struct follower {
    // The box's own attribute, which gets the value.
    symbol* name;
    symbol* entry; // the patcher's attribute
};

// Filled by class_attr_setstyle while classes are set up. Pointers to a follower stay good only
// until another one is added to the same class, because the vector may then move its elements.
static std::unordered_map<const _hashtab*, std::vector<follower>> s_followers;

// Looks up without adding an entry for classes that follow nothing. Those and a null object get
// the shared empty list, so callers can loop without a check.
static const std::vector<follower>& followers_of(void* x) {
    static const std::vector<follower> none;
    if (!x)
        return none;
    const auto known = s_followers.find(object_class(x)->attributes);
    return known == s_followers.end() ? none : known->second;
}

// Null if the class has no follower of this name. The result can be written to, which
// class_attr_stylemap uses to change the entry.
static follower* follower_of(const zubclass* c, symbol* name) {
    const auto known = s_followers.find(c->attributes);
    if (known != s_followers.end())
        for (follower& f : known->second)
            if (f.name == name)
                return &f;
    return nullptr;
}

// Copies the patcher's present value into the box through the box's attribute, so that a setter of
// the box runs as for any other change. Colours are read straight from the patcher's memory;
// everything else, such as fonts, takes the slower way through the attribute.
static void follow(_jbox* box, _jpatcher* x, const follower& f) {
    if (const long entry = entry_of(f.entry); entry >= 0) { // thousands of boxes ask
        atom color[4];
        jrgba_to_atoms(color_at(x, entry), color);
        object_attr_setvalueof(box, f.name, 4, color);
        return;
    }
    const AttributeValue value(x, f.entry);
    // Without a value from the patcher the box keeps what it has.
    if (value.count < 1)
        return;
    // In an old file the sizes of boxes are converted; that of the patcher is already.
    const long version = std::exchange(x->fileversion, 1L);
    object_attr_setvalueof(box, f.name, value.count, value.atoms);
    // Put back at once: only this one assignment must go without the conversion.
    x->fileversion = version;
}

// Boxes that follow the patcher change with it.
static void change_color(_jpatcher* x, long entry, const _jrgba& color) {
    symbol* const name = gensym(s_colors[entry].name);
    // The followers are gathered before the colour is written, because object_attr_getinherited
    // compares the values of box and patcher. If the patcher went from grey to red first, a grey
    // box would no longer match and would stay grey.
    std::vector<std::pair<_jbox*, const follower*>> following;
    for (const linklistelem* e = x->boxes ? x->boxes->head : nullptr; e; e = e->next)
        if (e->thing)
            for (const follower& f : followers_of(e->thing))
                if (f.entry == name && object_attr_getinherited(e->thing, f.name))
                    following.emplace_back((_jbox*)e->thing, &f);
    *color_at(x, entry) = color;
    // Comes after the write, since follow reads the new colour from the patcher.
    for (const auto& [box, f] : following)
        follow(box, x, *f);
    jpatcher_style_attrchanged(x, name);
}

// One setter for all: the colour is the patcher's own from now on.
static long set_color(_jpatcher* x, _attr* attribute, long count, atom* atoms) {
    // The attribute's name tells which colour is meant, so one function can serve all the rows.
    const long entry = entry_of(attribute->name);
    if (!x || entry < 0)
        return KERR_GENERIC;
    _jrgba color;
    atoms_to_jrgba(count, atoms, &color);
    // For "color", row 2, this sets the bit with the value 4. From then on set_default passes over
    // this colour of the patcher, and jpatcher_stylecolors_appendtodictionary saves it.
    x->localstyle |= 1u << entry;
    change_color(x, entry, color);
    return KERR_NONE;
}

// Declares the attribute for one row, with set_color as its setter. A row without a label is
// marked invisible and can't be set by users, but code can still set it.
static void add_color(zubclass* c, const Entry& entry) {
    class_addrow(c, {.name = entry.name,
                     .type = "float64",
                     .flags = entry.label ? 0 : ATTR_FLAG_USER_NOSET,
                     .offset = entry.offset,
                     .set = set_color,
                     .size = 4,
                     .category = "Color",
                     .label = entry.label,
                     .style = "rgba",
                     .marks = entry.label ? "selfsave" : "invisible"});
    // The first colour is kept with the attribute as "defaultname". get_default reads it there and
    // set_default replaces it there.
    atom first[4];
    jrgba_to_atoms(&entry.first, first);
    class_attr_addattr_atoms(c, entry.name, "defaultname", "float64"_sym, 0, 4, first);
}

// Declares the attributes in the order of the table.
void jpatcher_class_style_init(zubclass* c) {
    for (const Entry& entry : s_colors) {
        // The offset picks out the row of editing_bgcolor, so that the switch for the title bar is
        // declared just before that colour.
        if (entry.offset == (long)offsetof(_jpatcher, editingbgcolor))
            class_addrow(c, {.name = "enabletransparentbgwithtitlebar",
                             .type = "char",
                             .offset = offsetof(_jpatcher, enabletransparentbgwithtitlebar),
                             .category = "Color",
                             .label = "Enable Transparent Patcher With Title Bar",
                             .style = "onoff",
                             .marks = "selfsave"});
        add_color(c, entry);
    }
    // Stored as an index into the names: 0 is left, 1 is center, 2 is right. jpatcher_initstyle
    // begins with left.
    class_addrow(c, {.name = "textjustification",
                     .type = "char",
                     .offset = offsetof(_jpatcher, textjustification),
                     .category = "Font",
                     .label = "Text Justification",
                     .style = "enumindex",
                     .enumvals = "left center right"});
    class_addrow(c, {.name = "style",
                     .type = "symbol",
                     .offset = offsetof(_jpatcher, stylename),
                     .category = "Color",
                     .label = "Style"});
}

// Writes the colours directly rather than through set_color, so `localstyle` stays 0 and the new
// patcher counts as following the theme in all of them. No box is told either.
void jpatcher_initstyle(void* patcher) {
    auto* x = (_jpatcher*)patcher;
    x->localstyle = 0;
    x->textjustification = 0;
    x->stylename = ps_;
    for (const Entry& entry : s_colors)
        jpatcher_getdefaultcolor(x, gensym(entry.name), (_jrgba*)((char*)x + entry.offset));
}

// Chooses who hears of a new colour. Patch lines are updated by themselves, the locked background
// is also announced to those who listen to the patcher object, the unlocked one goes out under the
// name "bgcolor", and the remaining ones only ask for a redraw.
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

// Saves just the colours that the patcher got itself. The others stay out of the file, so that
// they follow the theme when it is opened again.
void jpatcher_stylecolors_appendtodictionary(void* patcher, _dictionary* d) {
    auto* x = (_jpatcher*)patcher;
    for (size_t i = 0; i < std::size(s_colors); ++i)
        if (x->localstyle & 1u << i) {
            atom atoms[4];
            jrgba_to_atoms(color_at(x, (long)i), atoms);
            // Written under key, not name, and the two cross over: the attribute bgcolor is saved
            // as "default_bgcolor", while "bgcolor" in a file holds locked_bgcolor.
            dictionary_appendatoms(d, gensym(s_colors[i].key), 4, atoms);
        }
}

// Sets each colour found through its attribute, so set_color marks it as the patcher's own and it
// will be saved again. Missing entries and those with fewer than three numbers are passed over;
// alpha may be absent.
void jpatcher_stylecolors_fromdictionary(void* patcher, _dictionary* d) {
    const auto read = [&](const char* key, const char* name) {
        long count = 0;
        atom* atoms = nullptr;
        if (!dictionary_getatoms(d, gensym(key), &count, &atoms) && count >= 3)
            object_attr_setvalueof(patcher, gensym(name), count, atoms);
    };
    for (const Entry& entry : s_colors)
        read(entry.key, entry.name);
    // Read after the table, so that a "locked_bgcolor" in the file wins over its "bgcolor".
    read("locked_bgcolor", "locked_bgcolor");
}

// Styles by name.

void style_initclass() {
}

void* style_getglobal() {
    return nullptr;
}

// What patchers have that got no colours of their own. The class keeps these values, where
// jpatcher_getdefaultcolor finds them.

static bool get_default(long entry, _jrgba* color) {
    // On failure the colour is left untouched, so a caller can put a fallback into it beforehand.
    // The atoms of a successful call belong to this function, which frees them.
    long count = 0;
    atom* atoms = nullptr;
    if (class_attr_attr_getvalueof(s_jpatcher_class, gensym(s_colors[entry].name),
                                   "defaultname"_sym, &count, &atoms))
        return false;
    atoms_to_jrgba(count, atoms, color);
    sysmem_freeptr(atoms);
    return true;
}

// Changes the default in the class and in the standard values first, then brings the open patchers
// into line. The order matters, because jpatcher_getdefaultcolor is asked again for each patcher
// and must find the new value.
static void set_default(long entry, const _jrgba& color) {
    atom atoms[4];
    jrgba_to_atoms(&color, atoms);
    symbol* const name = gensym(s_colors[entry].name);
    class_attr_attr_setvalueof(s_jpatcher_class, name, "defaultname"_sym, 4, atoms);
    defaults_setstandard(s_jpatcher_class, name, 4, atoms);
    jpatcher_each([=](_jpatcher* x) {
        _jrgba fresh = *color_at(x, entry);
        // Colours that the patcher got itself are not the theme's to change.
        if (x->localstyle & 1u << entry)
            return;
        jpatcher_getdefaultcolor(x, name, &fresh); // the user may have chosen another one
        // If the result is the colour that the patcher has already, the walk through its boxes and
        // the redraw are spared.
        if (!jrgba_compare(&fresh, color_at(x, entry)))
            change_color(x, entry, fresh);
    });
}

// Names that are no patcher colour and lists of fewer than three numbers are ignored without an
// error.
void style_setdefaultvalue(symbol* name, long count, atom* atoms) {
    const long entry = entry_of(name);
    if (entry < 0 || count < 3)
        return;
    _jrgba color;
    atoms_to_jrgba(count, atoms, &color);
    set_default(entry, color);
}

static std::vector<_jrgba> s_startup; // from the first theme that was loaded

// Goes back to the first loaded theme, not to the values in the table. Before a theme was loaded
// s_startup is empty and nothing happens.
void style_resetdefault() {
    for (size_t i = 0; i < s_startup.size(); ++i)
        set_default((long)i, s_startup[i]);
}

// Loads a theme. Its keys are the attribute names, not the keys of patcher files. Colours that it
// lacks keep their present default.
void style_defaultcolors_fromdictionary(_dictionary* d) {
    for (const Entry& entry : s_colors) {
        long count = 0;
        atom* atoms = nullptr;
        if (!dictionary_getatoms(d, gensym(entry.name), &count, &atoms))
            style_setdefaultvalue(gensym(entry.name), count, atoms);
    }
    // Taken once, after the first theme was applied, so it holds that theme's colours and the
    // earlier defaults where the theme had none.
    if (s_startup.empty())
        for (size_t i = 0; i < std::size(s_colors); ++i) {
            // The table's value stands in if the class has none. A colour is pushed for each row
            // in any case, because style_resetdefault uses the position in s_startup as the row.
            _jrgba color = s_colors[i].first;
            get_default((long)i, &color);
            s_startup.push_back(color);
        }
}

// Uses the same names as style_defaultcolors_fromdictionary, so that what is written here can be
// loaded as a theme. Rows without a default are left out.
void style_defaultcolors_appendtodictionary(_dictionary* d) {
    for (size_t i = 0; i < std::size(s_colors); ++i) {
        _jrgba color;
        if (!get_default((long)i, &color))
            continue;
        atom atoms[4];
        jrgba_to_atoms(&color, atoms);
        dictionary_appendatoms(d, gensym(s_colors[i].name), 4, atoms);
    }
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

// Reads the mark that class_attr_setstyle puts on an attribute. Null gives 0.
long attribute_isstyleattr(void* attribute) {
    return attribute && object_attr_getlong(attribute, "styleattr"_sym);
}

// Makes an attribute follow the patcher's attribute of the same name. Calling it again adds no
// second follower and keeps an entry that class_attr_stylemap has set.
long class_attr_setstyle(zubclass* c, const char* name) {
    if (!follower_of(c, gensym(name)))
        s_followers[c->attributes].push_back({gensym(name), gensym(name)});
    return class_attr_addattr_parse(c, name, "styleattr", "long"_sym, 0, "1");
}

// Lets an attribute follow a patcher attribute of another name, say a box's "needlecolor" the
// patcher's "color". class_attr_setstyle goes first: it makes sure that there is a follower, so
// the lookup on the next line can't give null.
long class_attr_stylemap(zubclass* c, const char* name, const char* entry) {
    class_attr_setstyle(c, name);
    follower_of(c, gensym(name))->entry = gensym(entry);
    return KERR_NONE;
}

// Declares a colour of four doubles at this offset in the box and ties it to the patcher's entry.
// The row must exist before class_attr_stylemap adds its mark to it.
long class_addstyleattr(zubclass* c, const char* name, const char* label, const char* entry,
                        long offset) {
    class_addrow(c, {.name = name,
                     .type = "float64",
                     .offset = offset,
                     .set = jgraphics_attr_setrgba,
                     .size = 4,
                     .category = "Color",
                     .label = label,
                     .style = "rgba",
                     .marks = "paint save"});
    return class_attr_stylemap(c, name, entry);
}

long object_attr_isstyleattr(void* x, symbol* name) {
    return attribute_isstyleattr(object_attr_get(x, name));
}

long object_hasstyle(void* x) {
    return !followers_of(x).empty();
}

// From the patcher's attribute to the box's. If several follow the same entry, the one registered
// first is given.
symbol* object_attr_attrname_forstylemap(void* x, symbol* entry) {
    for (const follower& f : followers_of(x))
        if (f.entry == entry)
            return f.name;
    return nullptr;
}

// The other direction: from the box's attribute to the patcher's. Null if it follows nothing.
symbol* object_attr_stylemapname(void* x, symbol* name) {
    for (const follower& f : followers_of(x))
        if (f.name == name)
            return f.entry;
    return nullptr;
}

// Patchers follow the theme with the colours that they didn't get themselves.
static void follow_theme(_jpatcher* x, long entry) {
    // The bit goes first, so that the patcher counts as following again by the time its boxes and
    // listeners hear of the change.
    x->localstyle &= ~(1u << entry);
    _jrgba color = *color_at(x, entry);
    jpatcher_getdefaultcolor(x, gensym(s_colors[entry].name), &color);
    change_color(x, entry, color);
}

// Patchers have a bit for each colour: with 4 in `localstyle`, "color" is their own and gives 0,
// the other colours give 1. Boxes have no such bit, so for them equal values count as following,
// even if the user chose the same value by hand.
long object_attr_getinherited(void* x, symbol* name) {
    if (!x)
        return 0;
    if (const long entry = jpatcher_is_patcher(x) ? entry_of(name) : -1; entry >= 0)
        return !(((_jpatcher*)x)->localstyle & 1u << entry);
    const follower* const f = follower_of(object_class(x), name);
    void* patcher = nullptr;
    object_obex_lookup(x, "#P"_sym, &patcher);
    if (!f || !patcher)
        return 0;
    const AttributeValue own(x, name), theirs(patcher, f->entry);
    // An attribute without a value doesn't follow, even if the patcher's is empty too.
    return own.count > 0 && own.equals(theirs.count, theirs.atoms);
}

// Following is taken up by copying the value right now. With inherited 0 nothing changes and the
// call still succeeds: a box stops following only when its value differs, a patcher when a colour
// is set.
long object_attr_setinherited(void* x, symbol* name, long inherited, long) {
    if (!x)
        return KERR_GENERIC;
    if (const long entry = jpatcher_is_patcher(x) ? entry_of(name) : -1; entry >= 0) {
        if (inherited)
            follow_theme((_jpatcher*)x, entry);
        return KERR_NONE;
    }
    const follower* const f = follower_of(object_class(x), name);
    void* patcher = nullptr;
    object_obex_lookup(x, "#P"_sym, &patcher);
    if (!f || !patcher)
        return KERR_GENERIC;
    if (inherited)
        follow((_jbox*)x, (_jpatcher*)patcher, *f);
    return KERR_NONE;
}

void object_style_init(void*) {
}

// What the dictionary doesn't say comes from the patcher.
void object_attr_style_process(void* x, _dictionary* d) {
    // Values that the dictionary has are left alone. Without a dictionary all followers take the
    // patcher's value. An object whose class has followers must be a box, because its patcher is
    // read from the _jbox.
    for (const follower& f : followers_of(x))
        if (!d || !dictionary_hasentry(d, f.name))
            follow((_jbox*)x, (_jpatcher*)((_jbox*)x)->patcher, f);
}
