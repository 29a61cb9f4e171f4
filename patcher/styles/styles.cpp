// The colours and fonts that boxes take from their style or their patcher. A box follows as long as
// it has the same value, unless it was given that by hand.
#include "kernel/attributes/attributetable.h"
#include "kernel/attributes/attributevalue.h"
#include "kernel/attributes/values.h"
#include "kernel/object/object_attr.h"
#include "kernel/object/patcheraround.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box_attributes.h"
#include "patcher/defaults/defaults.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/records.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/styles/namedstyles.h"
#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/fill.h"
#include "zub/jbox.h"
#include "zub/jgraphics.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/preferences.h"
#include "zub/style.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstring>
#include <iterator>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

namespace {
// The name is that of the attribute, the key what patcher files call it, and these cross:
// "locked_bgcolor" is written as "bgcolor", while "bgcolor" is written as "default_bgcolor".
// Without a label the attribute is hidden and users can't set it. The offset counts bytes in the
// patcher, and the first colour is the default until another is set.
struct Entry {
    const char* name;
    const char* key; // in files
    const char* label;
    long offset;
    _jrgba first;
};
} // namespace

// Gives the place in the patcher in bytes: a colour with index 2 lies two whole _jrgba behind the
// start of stylecolors. The table needs offsets because some of its colours are fields outside
// that array.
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

// Gives the place in the table, which is also the number of the bit in localstyle, or -1 for what
// is no colour. The symbols are made once, at the first call, and compared as pointers after that.
static long entry_of(const symbol* name) {
    static const auto names = [] {
        std::array<const symbol*, std::size(s_colors)> all;
        for (size_t i = 0; i < all.size(); ++i)
            all[i] = gensym(s_colors[i].name);
        return all;
    }();
    const auto found = std::find(names.begin(), names.end(), name);
    return found == names.end() ? -1 : found - names.begin();
}

// The entry must be a valid place: -1 from entry_of has to be caught before.
static _jrgba* color_at(_jpatcher* x, long entry) {
    return (_jrgba*)((char*)x + s_colors[entry].offset);
}

// The patcher's font has bits, too, behind those of the colours.
static constexpr const char* s_fonts[] = {"fontname", "fontface", "fontsize", "textjustification"};

// "color" is at place 2, so its bit is 4. There are 15 colours, so "fontname" has bit 15 and
// "fontsize", two further, bit 17, which is 131072. 0 means that the patcher keeps no account of
// that attribute. A colour added to the table shifts the bits of the fonts.
static uint32_t localbit_of(const symbol* name) {
    if (const long entry = entry_of(name); entry >= 0)
        return 1u << entry;
    for (size_t i = 0; i < std::size(s_fonts); ++i)
        if (!strcmp(s_fonts[i], name->name))
            return 1u << (std::size(s_colors) + i);
    return 0;
}

namespace {
// "bgfillcolor" may be a gradient. What can't have one takes a colour of it.
struct patchergradient {
    // A clone that belongs to the patcher's record and is freed with it. Null means a plain
    // colour; the field in stylecolors holds a colour in both cases.
    _dictionary* fill = nullptr;
    ~patchergradient() { object_free(fill); }
};
} // namespace

// Asks for the offset rather than a place in the table, so the order there doesn't matter to it.
static bool may_be_gradient(long entry) {
    return s_colors[entry].offset == COLOR(STYLE_BGFILLCOLOR);
}

// Attributes that follow the patcher, by the table of their class, which its copies share.
struct follower {
    // Pairs an attribute of a box with the one of the patcher or style that it takes its value
    // from. The two names are the same unless class_attr_stylemap has set another entry.
    symbol* name;
    symbol* entry; // the patcher's attribute
};

// The place in the vector is the number of the mark in "ownlook", and Followers keeps pointers
// into it. So classes add their attributes before boxes exist; growing the vector in the middle of
// a change would leave those pointers dangling.
static std::unordered_map<const _hashtab*, std::vector<follower>> s_followers;

static const std::vector<follower>& followers_of(void* x) {
    static const std::vector<follower> none;
    if (!x)
        return none;
    const auto known = s_followers.find(object_class(x)->attributes);
    return known == s_followers.end() ? none : known->second;
}

// The pointer is good until the class adds another follower. Null means that the attribute doesn't
// follow anything.
static follower* follower_of(const zubclass* c, symbol* name) {
    const auto known = s_followers.find(c->attributes);
    if (known != s_followers.end())
        for (follower& f : known->second)
            if (f.name == name)
                return &f;
    return nullptr;
}

// --- What a box has that got no value of its own

static bool s_anystyled; // some box has a style

// Until some box has had a style there is nothing to look up, and a bool spares each box the
// search. No style gives the empty symbol, not null.
static symbol* stylename_of(void* box) {
    symbol* name = ps_;
    if (s_anystyled)
        object_obex_lookupsym(box, "stylename"_sym, &name);
    return name ? name : ps_;
}

// Storing an empty name matters only if a style may have been there before. Until the first real
// one it would just cost each box an entry. The flag isn't reset when styles go.
static void store_stylename(void* box, symbol* name) {
    s_anystyled |= name != ps_;
    if (s_anystyled)
        object_obex_storesym(box, "stylename"_sym, name);
}

// A gradient is a value of exactly one atom, a dictionary. All else gives null.
static _dictionary* fill_in(const std::vector<atom>& value) {
    return value.size() == 1 ? (_dictionary*)atom_getobjclass((atom*)value.data(), "dictionary"_sym)
                             : nullptr;
}

// In place of a gradient.
static void make_color(std::vector<atom>& value) {
    // A gradient leaves its first colour, a plain fill its only one. A value that is no dictionary
    // stays untouched, so callers needn't ask first.
    _dictionary* const d = fill_in(value);
    if (!d)
        return;
    _fillspec fill{};
    fillspec_fromdictionary(&fill, d);
    value.resize(4);
    jrgba_to_atoms(fill.gradient ? &fill.color1 : &fill.color, value.data());
}

bool style_checkvalue(symbol* entry, std::vector<atom>& value) {
    // What is no colour has nothing to check here, and a dictionary stays one: whether a gradient
    // fits is decided by whoever takes the value.
    if (entry_of(entry) < 0 || (value.size() == 1 && atomisdictionary(value.data())))
        return true;
    // Three numbers are enough and come out as four. Fewer than three, or a symbol among them, are
    // no colour, and the value is left as it was.
    if (value.size() < 3 || std::any_of(value.begin(), value.end(), [](const atom& a) {
            return a.type != ATYPE_LONG && a.type != ATYPE_FLOAT;
        }))
        return false;
    _jrgba color;
    atoms_to_jrgba((long)value.size(), value.data(), &color);
    value.resize(4);
    jrgba_to_atoms(&color, value.data());
    return true;
}

namespace {
// Works out what a box would have for one attribute if it followed. Its style comes first, then
// the patcher. Count and atoms point at whichever of the three members below was filled, or at an
// atom that holds the patcher's gradient, so it must be used up before the patcher or style
// changes.
class Followed {
public:
    Followed(void* box, _jpatcher* x, const follower& f) {
        symbol* const style = stylename_of(box);
        if (style != ps_ && style_find(x, style, f.entry, styles)) {
            // The style may give a gradient where the box's attribute can only take a colour.
            if (!object_attr_getfill(box, f.name))
                make_color(styles);
            count = (long)styles.size();
            atoms = styles.data();
        } else if (const long entry = entry_of(f.entry); entry >= 0) { // thousands of boxes ask
            // Only an attribute that is a fill gets the gradient. Others take the colour that
            // change_color left beside it.
            _dictionary* const gradient =
                may_be_gradient(entry) ? peek_record<patchergradient>(x).fill : nullptr;
            if (gradient && object_attr_getfill(box, f.name)) {
                atom_setobj(color, gradient);
                count = 1;
            } else {
                jrgba_to_atoms(color_at(x, entry), color);
                count = 4;
            }
            atoms = color;
        } else {
            // Fonts and entries that aren't in the table are asked for as attributes. The value
            // has to be kept in a member, as the atoms must outlive the constructor.
            patchers.emplace(x, f.entry);
            count = patchers->count;
            atoms = patchers->atoms;
        }
    }
    // A copy would still point at the atoms inside the first one.
    Followed(const Followed&) = delete;
    Followed& operator=(const Followed&) = delete;

    long count;
    atom* atoms;

private:
    atom color[4];
    std::vector<atom> styles;
    std::optional<AttributeValue> patchers;
};
} // namespace

// --- What was set by hand. As long as it differs from what the box would have anyway, that tells
// it. Else the box has a mark: few need one.

static bool s_anymarked; // some box is

// The third attribute of a class, at place 2, has mark 4. The reference must be to the element in
// the class's own vector, since its address gives the place. Places from 63 on get 0, no mark, so
// that the shift stays within a positive long.
static long mark_of(void* box, const follower& f) {
    const ptrdiff_t place = &f - followers_of(box).data();
    return place < 63 ? 1L << place : 0;
}

// As with styles, the flag spares a lookup for each box until the first mark is set.
static long marks_on(void* box) {
    long marks = 0;
    if (s_anymarked)
        object_obex_lookuplong(box, "ownlook"_sym, &marks);
    return marks;
}

static void set_marks(void* box, long marks) {
    // Boxes without marks come through here too, and would each get an entry that says 0.
    if (marks == marks_on(box))
        return;
    s_anymarked = true;
    object_obex_storelong(box, "ownlook"_sym, marks);
}

// Compares what the box has with what it would have. An attribute without a value doesn't count as
// following.
static bool has_followed(void* box, void* patcher, const follower& f) {
    const AttributeValue own(box, f.name);
    const Followed theirs(box, (_jpatcher*)patcher, f);
    return own.count > 0 && style_samevalue(own.count, own.atoms, theirs.count, theirs.atoms);
}

// Three cases: a box whose colour differs from the patcher's doesn't follow; one with the same
// colour does; one with the same colour and a mark doesn't, because that colour was meant as its
// own.
static bool follows(void* box, void* patcher, const follower& f) {
    return has_followed(box, patcher, f) && !(marks_on(box) & mark_of(box, f));
}

// Its value is its own, also when it is the same.
static void keep_own(void* box, void* patcher, const follower& f) {
    // A value that differs already shows that it is the box's own, so no mark is needed for it.
    if (has_followed(box, patcher, f))
        set_marks(box, marks_on(box) | mark_of(box, f));
}

static void follow(_jbox* box, _jpatcher* x, const follower& f) {
    // The mark goes first: afterwards the box has the value it follows, and a mark left behind
    // would make that its own again.
    if (s_anymarked)
        set_marks(box, marks_on(box) & ~mark_of(box, f));
    const Followed value(box, x, f);
    // The patcher or style may have nothing for this entry. The box then keeps what it has.
    if (value.count < 1)
        return;
    // In an old file the sizes of boxes are converted; that of the patcher is already.
    const long version = std::exchange(x->fileversion, 1L);
    object_attr_setvalueof(box, f.name, value.count, value.atoms);
    x->fileversion = version;
}

namespace {
// Boxes around a change of what they follow: those that did so go on, and the others keep what they
// have.
class Followers {
public:
    // Has to be called before the change, because only then does comparing tell who followed. It
    // keeps pointers to the box and the follower, and both must still exist at change().
    void add(_jbox* box, void* patcher, const follower& f) {
        (follows(box, patcher, f) ? following : others).emplace_back(box, &f);
    }
    void change() const {
        // Say a box is red by hand and its patcher turns from blue to red. Now they are equal and
        // the box would seem to follow. The mark set here keeps it red when the patcher turns
        // green later.
        for (const auto& [box, f] : others)
            keep_own(box, box->patcher, *f);
        for (const auto& [box, f] : following)
            follow(box, (_jpatcher*)box->patcher, *f);
    }
    // Belongs between the change itself and change(): before the former each of them would still
    // count as unchanged, and all would be dropped.
    void forget_unchanged() { // they would only be measured anew
        std::erase_if(following, [](const auto& each) {
            return follows(each.first, each.first->patcher, *each.second);
        });
    }

private:
    std::vector<std::pair<_jbox*, const follower*>> following, others;
};
} // namespace

void style_keeplook(_jbox* box, _jpatcher* there, _dictionary* record) {
    symbol* const style = stylename_of(box); // which comes along
    // Three reasons to leave an attribute out: the record states it already, the box doesn't
    // follow with it, or the style gives it, which the record names anyway.
    for (const follower& f : followers_of(box)) {
        std::vector<atom> styles;
        if (dictionary_hasentry(record, f.name) || !object_attr_getinherited(box, f.name) ||
            (style != ps_ && style_find((_jpatcher*)box->patcher, style, f.entry, styles)))
            continue;
        // What it would have there is looked up from the other patcher, with the same style name.
        // If the box is grey here after its patcher and would be white there, the grey is written
        // down; if both are grey, it goes on following. Gradients aren't written.
        const Followed next(box, there, f);
        const AttributeValue now(box, f.name);
        if (now.count && now.atoms->type != ATYPE_OBJ &&
            !style_samevalue(now.count, now.atoms, next.count, next.atoms))
            dictionary_appendattribute(record, f.name, f.name, box);
    }
}

// Boxes that follow the patcher change with it.
template <class Change>
static void change_followed(_jpatcher* x, const symbol* entry, const Change& change) {
    // Gathers only what depends on this one entry. Boxes with a style are included: if the style
    // gives the entry, their value stays the same after the change and nothing is lost.
    Followers all;
    for (const linklistelem* e = x->boxes ? x->boxes->head : nullptr; e; e = e->next)
        if (e->thing)
            for (const follower& f : followers_of(e->thing))
                if (f.entry == entry)
                    all.add((_jbox*)e->thing, x, f);
    change();
    all.change();
}

static void change_color(_jpatcher* x, long entry, std::vector<atom> value) {
    symbol* const name = gensym(s_colors[entry].name);
    _dictionary* const gradient = may_be_gradient(entry) ? fill_in(value) : nullptr;
    // Cloned before make_color flattens the value. The value may also be the patcher's own
    // gradient, which is freed further down.
    _dictionary* const kept = gradient ? dictionary_clone(gradient) : nullptr;
    make_color(value);
    change_followed(x, name, [&] {
        // The field gets a colour even when there is a gradient, for attributes that can't show
        // one.
        atoms_to_jrgba((long)value.size(), value.data(), color_at(x, entry));
        // Runs inside the change, because the old gradient is needed until all boxes have been
        // compared with it. record_of is asked only if there is a gradient to store or remove.
        if (kept || (may_be_gradient(entry) && peek_record<patchergradient>(x).fill))
            object_free(std::exchange(record_of<patchergradient>(x).fill, kept));
    });
    // Comes last, so whoever is told finds the boxes changed already.
    jpatcher_style_attrchanged(x, name);
}

// Boxes take the same values: those that no box can have would part it from the patcher.
static void change_font(_jpatcher* x, symbol* name, const atom* atoms) {
    // Somebody may have begun a bulk update further out, and that one must be ended there. So only
    // an update begun here is finished here.
    const bool alone = x->boxes && x->boxes->count && !x->bulkupdate; // cords follow once
    if (alone)
        jpatcher_beginbulkupdate(x);
    // The value is put within range on the patcher first, and the boxes then read it from there.
    // Asked for 2, the patcher gets a size of 4 and the boxes follow with 4. With the 2 itself
    // they would differ from the patcher and stop following.
    change_followed(x, name, [=] {
        if (name == "fontname"_sym)
            x->fontname = atom_getsym(atoms);
        else if (name == "fontsize"_sym)
            x->fontsize = std::max(4.0, atom_getfloat(atoms)); // NaN becomes 4
        else if (name == "fontface"_sym)
            x->fontface = (int8_t)atom_getlong(atoms);
        else if (const long side = atom_getlong(atoms); side == 1 || side == 2)
            x->textjustification = (int8_t)side;
        else
            x->textjustification = 0;
    });
    if (alone)
        jpatcher_finishbulkupdate(x);
    jpatcher_style_attrchanged(x, name);
}

long jpatcher_attrsetfont(_jpatcher* x, void* attribute, long count, atom* atoms) {
    if (count < 1)
        return KERR_GENERIC;
    symbol* const name = ((_attr*)attribute)->name;
    // The bit says that the value is the patcher's own, so later changes of its style pass it by.
    x->localstyle |= localbit_of(name);
    change_font(x, name, atoms);
    return KERR_NONE;
}

// Without a gradient where there can't be one.
static void make_value(long entry, std::vector<atom>& value) {
    // A gradient survives only where the entry may have one and the dictionary's "type" says
    // "gradient". A dictionary that describes a plain colour becomes four floats, like anything
    // else.
    _dictionary* const d = fill_in(value);
    symbol* type = nullptr;
    if (d && may_be_gradient(entry) && !dictionary_getsym(d, "type"_sym, &type) &&
        type == "gradient"_sym)
        return;
    make_color(value);
    _jrgba color;
    atoms_to_jrgba((long)value.size(), value.data(), &color);
    value.resize(4);
    jrgba_to_atoms(&color, value.data());
}

// Gives out the patcher's gradient itself, in one atom, or else four floats. Callers tell the two
// apart by the count.
static long get_fill(_jpatcher* x, void*, long* count, atom** atoms) {
    if (_dictionary* const gradient = peek_record<patchergradient>(x).fill)
        return give_atoms(1, count, atoms, [=](atom* a) { atom_setobj(a, gradient); });
    return give_atoms(4, count, atoms,
                      [=](atom* a) { jrgba_to_atoms(&x->stylecolors[STYLE_BGFILLCOLOR], a); });
}

// One setter for all: the colour is the patcher's own from now on.
static long set_color(_jpatcher* x, _attr* attribute, long count, atom* atoms) {
    const long entry = entry_of(attribute->name);
    if (!x || entry < 0)
        return KERR_GENERIC;
    // A copy, since the value is rewritten on the way. A negative count makes it empty.
    std::vector<atom> value(atoms, atoms + std::max(count, 0L));
    make_value(entry, value);
    // Same as with fonts: from here on follow_color leaves this colour alone.
    x->localstyle |= 1u << entry;
    change_color(x, entry, std::move(value));
    return KERR_NONE;
}

// The chosen style goes before the override. A null override gives false, as is_style says no to
// it.
static bool style_gives(_jpatcher* x, symbol* name, std::vector<atom>& value) {
    return (x->stylename != ps_ && style_find(x, x->stylename, name, value)) ||
           style_findinobject(x->styleoverride, name, value);
}

// What a patcher has that got no colour of its own.
static std::vector<atom> followed_color(_jpatcher* x, long entry) {
    symbol* const name = gensym(s_colors[entry].name);
    std::vector<atom> value;
    if (!style_gives(x, name, value)) {
        // Starts from the present colour, because jpatcher_getdefaultcolor leaves it alone when it
        // finds no default.
        _jrgba color = *color_at(x, entry);
        jpatcher_getdefaultcolor(x, name, &color); // the user may have chosen another one
        value.resize(4);
        jrgba_to_atoms(&color, value.data());
    }
    make_value(entry, value);
    return value;
}

// What no style gives comes from the preferences for name and size, and is 0 for face and
// justification. There is at least one atom in the result, so change_font can read it without
// asking.
static std::vector<atom> followed_font(_jpatcher* x, symbol* name) {
    std::vector<atom> value;
    if (style_gives(x, name, value) && !value.empty())
        return value;
    value.resize(1);
    if (name == "fontname"_sym)
        atom_setsym(value.data(), preferences_getdefaultfontname());
    else if (name == "fontsize"_sym)
        atom_setfloat(value.data(), preferences_getdefaultfontsize());
    else
        atom_setlong(value.data(), 0);
    return value;
}

static bool has_value(_jpatcher* x, symbol* name, const std::vector<atom>& value) {
    const AttributeValue now(x, name);
    return style_samevalue(now.count, now.atoms, (long)value.size(), value.data());
}

static void follow_color(_jpatcher* x, long entry) {
    // The shift binds more tightly than the &, so this tests the one bit of the entry.
    if (x->localstyle & 1u << entry)
        return;
    std::vector<atom> value = followed_color(x, entry);
    // Most calls find nothing new: a change of any style asks about all entries. Only a real
    // difference is worth going through the boxes and telling the views.
    if (!has_value(x, gensym(s_colors[entry].name), value))
        change_color(x, entry, std::move(value));
}

static void follow_font(_jpatcher* x, symbol* name) {
    if (x->localstyle & localbit_of(name))
        return;
    const std::vector<atom> value = followed_font(x, name);
    if (!has_value(x, name, value))
        change_font(x, name, value.data());
}

// Entries with a bit in localstyle are skipped one by one, so a patcher can follow its style in
// some and have others of its own.
void jpatcher_followstyle(_jpatcher* x) {
    for (long entry = 0; entry < (long)std::size(s_colors); ++entry)
        follow_color(x, entry);
    for (const char* const name : s_fonts)
        follow_font(x, gensym(name));
}

// If the file says 12 and the style or the preferences give 12., the bit is cleared and the size
// follows from now on. If they give 10, the bit is set. The font itself isn't touched.
void jpatcher_comparefont(_jpatcher* x) {
    for (const char* const each : s_fonts) {
        symbol* const name = gensym(each);
        if (has_value(x, name, followed_font(x, name)))
            x->localstyle &= ~localbit_of(name);
        else
            x->localstyle |= localbit_of(name);
    }
}

static long set_patcherstyle(_jpatcher* x, void*, long count, atom* atoms) {
    symbol* const name = count > 0 ? atom_getsym(atoms) : ps_;
    // Stored before following, which reads it from the patcher. An unknown name isn't refused: the
    // defaults count until a style of that name arrives, and style_change then asks this patcher
    // again.
    x->stylename = name ? name : ps_;
    jpatcher_followstyle(x);
    return KERR_NONE;
}

static void add_color(zubclass* c, const Entry& entry) {
    // The difference of addresses is the place in the table, so the entry must be a reference into
    // s_colors and not a copy.
    const bool fill = may_be_gradient(&entry - s_colors);
    // Other colours are read from their offset. This one needs a getter because the gradient isn't
    // stored there.
    const attributemethod get = fill ? attributemethod(get_fill) : attributemethod();
    class_addrow(c, {.name = entry.name,
                     .type = "float64",
                     .flags = entry.label ? 0 : ATTR_FLAG_USER_NOSET,
                     .offset = entry.offset,
                     .get = get,
                     .set = set_color,
                     .size = 4,
                     .category = "Color",
                     .label = entry.label,
                     .style = "rgba",
                     .marks = entry.label ? "selfsave" : "invisible"});
    atom first[4];
    jrgba_to_atoms(&entry.first, first);
    // The first colours are kept in the class under "defaultname". The defaults are read and
    // written there later, so a theme changes that value and not the table.
    class_attr_addattr_atoms(c, entry.name, "defaultname", "float64"_sym, 0, 4, first);
    if (fill)
        class_attr_setfill(c, entry.name);
}

void jpatcher_class_style_init(zubclass* c) {
    for (const Entry& entry : s_colors) {
        // Put in front of the colour of the unlocked patcher, so that the two are registered side
        // by side.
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
    class_addrow(c, {.name = "textjustification",
                     .type = "char",
                     .offset = offsetof(_jpatcher, textjustification),
                     .set = jpatcher_attrsetfont,
                     .category = "Font",
                     .label = "Text Justification",
                     .style = "enumindex",
                     .marks = "selfsave",
                     .enumvals = "left center right"});
    class_addrow(c, {.name = "style",
                     .type = "symbol",
                     .offset = offsetof(_jpatcher, stylename),
                     .set = set_patcherstyle,
                     .category = "Color",
                     .label = "Style",
                     .style = "style",
                     .marks = "selfsave"});
}

void jpatcher_initstyle(void* patcher) {
    auto* x = (_jpatcher*)patcher;
    // No bits means that the patcher follows in everything.
    x->localstyle = 0;
    x->textjustification = 0;
    x->stylename = ps_;
    // Written straight into the fields: with the setter each colour would get its bit and count as
    // the patcher's own.
    for (const Entry& entry : s_colors)
        jpatcher_getdefaultcolor(x, gensym(entry.name), (_jrgba*)((char*)x + entry.offset));
}

// Cords have their own way to be redrawn. The two background colours are announced in different
// ways: the locked one by its own name, also to those who listen to the patcher, the unlocked one
// as "bgcolor". Anything else, fonts included, just asks for redrawing.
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
    // Only the patcher's own colours are written; the others are left to its style or the defaults
    // when the file is read. The keys are those of files, so the locked background lands under
    // "bgcolor". The fill is left for below, as four numbers can't hold a gradient.
    for (long i = 0; i < (long)std::size(s_colors); ++i)
        if (x->localstyle & 1u << i && !may_be_gradient(i)) {
            atom atoms[4];
            jrgba_to_atoms(color_at(x, i), atoms);
            dictionary_appendatoms(d, gensym(s_colors[i].key), 4, atoms);
        }
    if (!(x->localstyle & localbit_of("bgfillcolor"_sym)))
        return;
    // Begins as the plain colour with a proportion of 1. The gradient, if there is one, is then
    // read over it.
    _fillspec fill{.proportion = 1, .color = x->stylecolors[STYLE_BGFILLCOLOR]};
    fillspec_fromdictionary(&fill, peek_record<patchergradient>(x).fill);
    fill_appendtodictionary(&fill, "bgfillcolor"_sym, d);
}

void jpatcher_stylecolors_fromdictionary(void* patcher, _dictionary* d) {
    const auto read = [&](const char* key, const char* name) {
        long count = 0;
        atom* atoms = nullptr;
        // Goes through the setter, so each colour found in the file gets its bit. Fewer than three
        // numbers are passed over, and the colour goes on following.
        if (!dictionary_getatoms(d, gensym(key), &count, &atoms) && count >= 3)
            object_attr_setvalueof(patcher, gensym(name), count, atoms);
    };
    for (const Entry& entry : s_colors)
        read(entry.key, entry.name);
    // The table reads this colour from "bgcolor". Read afterwards, a value under its own name wins
    // where both are there.
    read("locked_bgcolor", "locked_bgcolor");
    symbol* type = nullptr;
    if (dictionary_getsym(d, "bgfillcolor_type"_sym, &type) || type != "gradient"_sym)
        return;
    // Here the gradient is spread over several keys, such as "bgfillcolor_angle". They are handed
    // on one by one, and those that are missing are skipped.
    for (const char* const part :
         {"type", "color1", "color2", "angle", "proportion", "pt1", "pt2"}) {
        symbol* const key = gensym((std::string("bgfillcolor_") + part).c_str());
        long count = 0;
        atom* atoms = nullptr;
        if (!dictionary_getatoms(d, key, &count, &atoms))
            object_style_setfillattribute(patcher, key, count, atoms);
    }
}

// --- What patchers have that got no colours of their own. The class keeps these values.

void jpatcher_getdefaultcolor(void* patcher, symbol* attribute, _jrgba* color) {
    long count = 0;
    atom* atoms = nullptr;
    char allocated = 1;
    // The user's own default comes first, then the class's "defaultname", and its "default" only
    // if that fails too. If none has a value, or it has fewer than three numbers, the colour stays
    // as the caller set it.
    if (defaults_attr_getvalueof(patcher, attribute, &count, &atoms, &allocated)) {
        zubclass* c = s_jpatcher_class;
        // The failed call may have altered the flag. What the class hands out has to be freed, so
        // it is set again.
        allocated = 1;
        if (class_attr_attr_getvalueof(c, attribute, "defaultname"_sym, &count, &atoms) &&
            class_attr_attr_getvalueof(c, attribute, "default"_sym, &count, &atoms))
            return;
    }
    if (count >= 3)
        atoms_to_jrgba(count, atoms, color);
    if (allocated && atoms)
        sysmem_freeptr(atoms);
}

static bool get_default(long entry, _jrgba* color) {
    long count = 0;
    atom* atoms = nullptr;
    if (class_attr_attr_getvalueof(s_jpatcher_class, gensym(s_colors[entry].name),
                                   "defaultname"_sym, &count, &atoms))
        return false;
    atoms_to_jrgba(count, atoms, color);
    sysmem_freeptr(atoms);
    return true;
}

// Both values are stored before the patchers are asked, since they read them to see what they
// follow. Patchers with their own colour, or with a style that gives one, don't change.
static void set_default(long entry, const _jrgba& color) {
    atom atoms[4];
    jrgba_to_atoms(&color, atoms);
    symbol* const name = gensym(s_colors[entry].name);
    class_attr_attr_setvalueof(s_jpatcher_class, name, "defaultname"_sym, 4, atoms);
    defaults_setstandard(s_jpatcher_class, name, 4, atoms);
    jpatcher_each([=](_jpatcher* x) { follow_color(x, entry); });
}

bool style_getdefaultvalue(symbol* entry, std::vector<atom>& value) {
    long count = 0;
    atom* atoms = nullptr;
    value.clear();
    // Styles are registered before patchers, and until then there is no class to ask. False also
    // means that the class keeps no such value, so get_entry can report an error.
    if (!s_jpatcher_class ||
        class_attr_attr_getvalueof(s_jpatcher_class, entry, "defaultname"_sym, &count, &atoms))
        return false;
    value.assign(atoms, atoms + count);
    sysmem_freeptr(atoms);
    return !value.empty();
}

void style_setdefaultvalue(symbol* name, long count, atom* atoms) {
    const long entry = entry_of(name);
    // Only colours have defaults that can be set here. Other names and values of fewer than three
    // numbers do nothing.
    if (entry < 0 || count < 3)
        return;
    _jrgba color;
    atoms_to_jrgba(count, atoms, &color);
    set_default(entry, color);
}

// In the order of the table, so the index is the entry. It is empty until a theme has been loaded,
// and resetting does nothing then.
static std::vector<_jrgba> s_startup; // from the first theme that was loaded

void style_resetdefault() {
    for (size_t i = 0; i < s_startup.size(); ++i)
        set_default((long)i, s_startup[i]);
}

void style_defaultcolors_fromdictionary(_dictionary* d) {
    for (const Entry& entry : s_colors) {
        long count = 0;
        atom* atoms = nullptr;
        // Themes use the names of the attributes, not the keys of patcher files. Colours that the
        // theme leaves out stay as they are.
        if (!dictionary_getatoms(d, gensym(entry.name), &count, &atoms))
            style_setdefaultvalue(gensym(entry.name), count, atoms);
    }
    // Taken after the first theme is in, so a reset leads back to that and not to the colours in
    // the table. Later themes find it filled and leave it.
    if (s_startup.empty())
        for (size_t i = 0; i < std::size(s_colors); ++i) {
            // Holds its place if the class has no value, because a gap would shift all entries
            // behind it.
            _jrgba color = s_colors[i].first;
            get_default((long)i, &color);
            s_startup.push_back(color);
        }
}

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

// --- Named styles

void style_addentries(zubclass* c, attributemethod get, attributemethod set) {
    // There is no offset, as a style keeps values in its dictionary. Both functions serve all
    // entries and learn the name from the attribute.
    for (const Entry& entry : s_colors)
        class_addrow(c, {.name = entry.name,
                         .type = "float64",
                         .get = get,
                         .set = set,
                         .category = "Color",
                         .label = entry.label,
                         .style = "rgba",
                         .marks = "styleattr"});
    // The first pair is spelled out so that the compiler can tell the type of the list; the others
    // are converted to it.
    for (const auto& [name, type] : {std::pair("enabletransparentbgwithtitlebar", "char"),
                                     {"fontname", "symbol"},
                                     {"fontface", "char"},
                                     {"fontsize", "float64"},
                                     {"textjustification", "char"}})
        class_addrow(c, {.name = name, .type = type, .get = get, .set = set, .marks = "styleattr"});
}

// First notes who follows, then changes, then lets the patchers follow, and the boxes last. The
// patchers must come before the boxes: a box whose style lacks an entry takes it from the patcher,
// and would otherwise get the old value.
void style_change(const std::function<void()>& change) {
    Followers all;
    // Boxes without a style are reached through their patcher, so as long as there is no styled
    // box, none need be gathered here.
    if (s_anystyled)
        jpatcher_each([&](_jpatcher* x) {
            for (const linklistelem* e = x->boxes ? x->boxes->head : nullptr; e; e = e->next)
                if (e->thing && stylename_of(e->thing) != ps_)
                    for (const follower& f : followers_of(e->thing))
                        all.add((_jbox*)e->thing, x, f);
        });
    change();
    // Each patcher compares and changes only what has a new value. Its boxes without a style go
    // along in change_color and change_font.
    jpatcher_each([](_jpatcher* x) {
        if (x->stylename != ps_ || x->styleoverride)
            jpatcher_followstyle(x);
    });
    all.forget_unchanged();
    all.change();
}

// The box keeps the look that it had where it comes from, although its style means something else
// here.
void style_applydifferences(void* patcher, void* box, symbol*, _dictionary* incoming) {
    auto* const x = (_jpatcher*)patcher;
    std::vector<atom> before;
    for (const follower& f : followers_of(box)) {
        if (!object_attr_getinherited(box, f.name))
            continue;
        // The record that came with the box says what it had. What that leaves open was taken from
        // a patcher, and the present one stands in for it.
        if (style_findinrecord(x, incoming, f.entry, before)) {
            if (!object_attr_getfill(box, f.name))
                make_color(before);
        } else {
            const AttributeValue patchers(x, f.entry);
            before.assign(patchers.atoms, patchers.atoms + patchers.count);
        }
        const Followed now(box, x, f);
        // Suppose the style "calm" meant blue where the box comes from and means green here: the
        // blue is set on the box and is its own from then on. Where both agree, it goes on
        // following.
        if (!style_samevalue((long)before.size(), before.data(), now.count, now.atoms))
            object_attr_setvalueof(box, f.name, (long)before.size(), before.data());
    }
}

static long get_boxstyle(void* x, void*, long* count, atom** atoms) {
    return give_atoms(1, count, atoms, [x](atom* a) { atom_setsym(a, stylename_of(x)); });
}

static long set_boxstyle(void* x, void*, long count, atom* atoms) {
    symbol* const name = count > 0 ? atom_getsym(atoms) : ps_;
    void* const patcher = patcher_around(x);
    Followers all;
    // Noted while the old style still counts. Once the new name is stored, comparing would no
    // longer show what followed the old one. Without a patcher there is nothing to follow, and the
    // name alone is stored.
    if (patcher)
        for (const follower& f : followers_of(x))
            all.add((_jbox*)x, patcher, f);
    store_stylename(x, name ? name : ps_);
    all.change();
    return KERR_NONE;
}

// --- Attributes that follow

long attribute_isstyleattr(void* attribute) {
    return attribute && object_attr_getlong(attribute, "styleattr"_sym);
}

long class_attr_setstyle(zubclass* c, const char* name) {
    // A class calls this for each of its attributes, but "style" is to be added only once.
    if (!class_attr_get(c, "style"_sym))
        class_addrow(c, {.name = "style",
                         .type = "symbol",
                         .flags = ATTR_FLAG_NODICT, // object_attr_style_process reads it
                         .get = get_boxstyle,
                         .set = on_main<set_boxstyle, void>,
                         .category = "Color",
                         .label = "Style",
                         .style = "style",
                         .marks = "save",
                         .standard = "\"\""});
    // Two entries for one attribute would give it two marks and set it twice. At first it follows
    // the entry of its own name.
    if (!follower_of(c, gensym(name)))
        s_followers[c->attributes].push_back({gensym(name), gensym(name)});
    return class_attr_addattr_parse(c, name, "styleattr", "long"_sym, 0, "1");
}

long class_attr_stylemap(zubclass* c, const char* name, const char* entry) {
    class_attr_setstyle(c, name);
    // The line before has made sure that there is a follower, so this isn't null. If "knobcolor"
    // is mapped to "accentcolor", the box's knobcolor takes the patcher's accentcolor.
    follower_of(c, gensym(name))->entry = gensym(entry);
    return KERR_NONE;
}

long class_addstyleattr(zubclass* c, const char* name, const char* label, const char* entry,
                        long offset) {
    // Four float64 at an offset with the common setter for colours is just the form that
    // put_patcherscolor can fill without calling the setter.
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

void class_attr_style_alias(zubclass* c, const char* name, const char* alias) {
    class_attr_addattr_parse(c, name, "stylealias", "symbol"_sym, 0, alias);
}

long object_attr_isstyleattr(void* x, symbol* name) {
    return attribute_isstyleattr(object_attr_get(x, name));
}

long object_hasstyle(void* x) {
    return !followers_of(x).empty();
}

// Several attributes may follow one entry; the one that was added first is given.
symbol* object_attr_attrname_forstylemap(void* x, symbol* entry) {
    for (const follower& f : followers_of(x))
        if (f.entry == entry)
            return f.name;
    return nullptr;
}

symbol* object_attr_stylemapname(void* x, symbol* name) {
    for (const follower& f : followers_of(x))
        if (f.name == name)
            return f.entry;
    return nullptr;
}

// Three kinds of objects answer in their own way: a patcher by its bit, a style by what its record
// lacks, a box by comparing values. A patcher's attribute without a bit goes on to the last way.
long object_attr_getinherited(void* x, symbol* name) {
    if (!x)
        return 0;
    if (const uint32_t bit = jpatcher_is_patcher(x) ? localbit_of(name) : 0)
        return !(((_jpatcher*)x)->localstyle & bit);
    if (is_style(x))
        return style_entryisinherited(x, name);
    const follower* const f = follower_of(object_class(x), name);
    void* const patcher = patcher_around(x);
    return f && patcher && follows(x, patcher, *f);
}

long object_attr_setinherited(void* x, symbol* name, long inherited, long) {
    if (!x)
        return KERR_GENERIC;
    if (const uint32_t bit = jpatcher_is_patcher(x) ? localbit_of(name) : 0) {
        if (inherited) {
            ((_jpatcher*)x)->localstyle &= ~bit;
            // The bit has to be cleared before this, since both functions return at once while it
            // is set.
            if (const long entry = entry_of(name); entry >= 0)
                follow_color((_jpatcher*)x, entry);
            else
                follow_font((_jpatcher*)x, name);
        }
        return KERR_NONE;
    }
    if (is_style(x)) {
        style_setentryinherited(x, name, inherited != 0);
        return KERR_NONE;
    }
    const follower* const f = follower_of(object_class(x), name);
    void* const patcher = patcher_around(x);
    if (!f || !patcher)
        return KERR_GENERIC;
    // Following again gives the box the value of its style or patcher. The other way its value
    // stays as it is, and at most a mark is set.
    if (inherited)
        follow((_jbox*)x, (_jpatcher*)patcher, *f);
    else
        keep_own(x, patcher, *f);
    return KERR_NONE;
}

void object_style_init(void*) {
}

// Boxes begin with the font of their patcher: thousands needn't set it again.
static bool has_patchersfont(_jbox* box, const _jpatcher* x, const follower& f) {
    // The quick way holds only if the attribute follows the one of its own name and no style comes
    // between.
    if (f.entry != f.name || stylename_of(box) != ps_)
        return false;
    // Compares the fields themselves, without building values from atoms. A size below 4 in the
    // patcher counts as different, so the box then gets it through its setter.
    const bool same = f.name == "fontname"_sym   ? box->fontname == x->fontname
                      : f.name == "fontface"_sym ? box->fontface == x->fontface
                      : f.name == "fontsize"_sym ? box->fontsize == x->fontsize && x->fontsize >= 4
                      : f.name == "textjustification"_sym
                          ? box->textjustification == x->textjustification
                          : false;
    return same && jbox_isfont(object_attr_get(box, f.name));
}

// Most colours are a field of the box and nothing else. Nobody listens to a new box yet, so that is
// all there is to set.
static bool put_patcherscolor(_jbox* box, _jpatcher* x, const follower& f) {
    // With a style the value may come from elsewhere, so the entry is treated as unknown and the
    // usual way is taken.
    const long entry = stylename_of(box) == ps_ ? entry_of(f.entry) : -1;
    void* const attribute = entry >= 0 ? object_attr_get(box, f.name) : nullptr;
    if (!attribute || object_classname(attribute) != "attr_offset_array"_sym)
        return false;
    const auto* const field = (const attr_offset_array*)attribute;
    // Copying the bytes does the same as the setter only if the setter is the common one, no
    // filter stands before it, and four float64 are stored there with no count of their own. A
    // class with its own setter may do more, and has to be called.
    if (field->a.set != (method)jgraphics_attr_setrgba || field->a.filter_set ||
        field->a.type != "float64"_sym || field->size != 4 || field->offset_count)
        return false;
    attribute_touch(attribute);
    auto* const owner = (char*)attribute_target(box, object_class(box), f.name);
    // Unlike the other test in object_attr_style_process, this one does the work: true means that
    // the colour is set.
    memcpy(owner + field->offset, color_at(x, entry), sizeof(_jrgba));
    return true;
}

// Files say only what was set by hand, but for old ones, which state the font of each box. The
// class has yet to read the colours.
static void keep_given(_jbox* box, _jpatcher* x, const follower& f, _dictionary* d) {
    // Marks a value from a file that is the same as what the box would follow: written down, it
    // was set by hand, and comparing couldn't show that later. Without a file version nothing is
    // marked.
    long count = 0;
    atom* atoms = nullptr;
    if (!x->fileversion)
        return;
    if (entry_of(f.entry) < 0) {
        // Fonts are compared on the box, which has read them by now. With a style the patcher's
        // fields say nothing, so the whole comparison is needed.
        const bool same =
            stylename_of(box) == ps_ ? has_patchersfont(box, x, f) : has_followed(box, x, f);
        if (same && jpatcher_dictionary_modernui(nullptr))
            set_marks(box, marks_on(box) | mark_of(box, f));
    } else if (!dictionary_getatoms(d, f.name, &count, &atoms)) {
        // Compared with the atoms in the dictionary, as the box still has its old colour.
        const Followed theirs(box, x, f);
        if (style_samevalue(count, atoms, theirs.count, theirs.atoms))
            set_marks(box, marks_on(box) | mark_of(box, f));
    }
}

// What the dictionary doesn't say comes from the style, or from the patcher.
void object_attr_style_process(void* x, _dictionary* d) {
    symbol* style = ps_;
    // The style comes before all else, since each step below asks what the box would follow.
    // Classes without such attributes don't get one.
    if (d && !dictionary_getsym(d, "style"_sym, &style) && !followers_of(x).empty())
        store_stylename(x, style);
    auto* const box = (_jbox*)x;
    const _rect patching = box->patching_rect, presentation = box->presentation_rect;
    auto* const patcher = (_jpatcher*)box->patcher;
    // Goes from cheap to dear: the font may be right already, a colour can often be copied, and
    // only the rest is set through attributes. The box must have its patcher by now, as both quick
    // ways read its fields.
    for (const follower& f : followers_of(x))
        if (d && dictionary_hasentry(d, f.name))
            keep_given(box, patcher, f, d);
        else if (!has_patchersfont(box, patcher, f) && !put_patcherscolor(box, patcher, f))
            follow(box, patcher, f);
    // A font of the style is no change: the box has its size for it already.
    box->patching_rect = patching;
    // Setting a font can resize a box, and that would put the size from the file out of place.
    box->presentation_rect = presentation;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
