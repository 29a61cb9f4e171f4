// What boxes take from their style, their patcher and the theme.
#include "kernel/attributes/attributetable.h"
#include "kernel/attributes/attributevalue.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/defaults/templates.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/styles/namedstyles.h"
#include "tests/patcher/support/patcher.h"
#include "tests/patcher/support/records.h"
#include "tests/support/atoms.h"
#include "tests/support/fromjson.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/fill.h"
#include "zub/format.h"
#include "zub/jpatchercontroller.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <functional>
#include <utility>
#include <vector>

namespace {

// Tests cast between lamp* and _jbox*, which works as long as box stays the first member. The
// class is registered with jbox_free alone, so a test that fills paper has to free it itself
// before it ends.
struct lamp {
    _jbox box;
    _jrgba light, socket;
    _jrgba old;
    _dictionary* paper;
};

// Hands out one atom with the lamp's own dictionary, not a copy, so the lamp goes on owning it.
long get_paper(lamp* x, void*, long* count, atom** atoms) {
    return give_atoms(1, count, atoms, [x](atom* a) { atom_setobj(a, x->paper); });
}

// Keeps a clone, so the caller still owns the dictionary that it passed and may free it right
// away, as UndoGradients does.
long set_paper(lamp* x, void*, long count, atom* atoms) {
    object_free(x->paper);
    x->paper = dictionary_clone((_dictionary*)atom_getobj(atoms));
    return 0;
}

// Null until the first SetUp. The registered class then stays for the tests that follow in the
// same process.
zubclass* s_class;
_jpatcher* s_inner; // takes something while a lamp is made

// Attributes are read only when jbox_new returned 0, and before jbox_ready, so the box has the
// values of its record by the time that it is declared ready. If no object could be allocated,
// null goes back to the caller.
void* lamp_new(symbol*, long count, atom* atoms) {
    if (s_inner) {
        _dictionary* const d = dictionary_new();
        // The exchange empties s_inner before the paste begins, so this happens for one lamp only,
        // and a lamp made during the paste wouldn't start another. What is pasted is an empty
        // dictionary.
        jpatcher_pastefromdictionary(std::exchange(s_inner, nullptr), d);
        object_free(d);
    }
    auto* const x = (lamp*)object_alloc(s_class);
    if (x && !jbox_new(&x->box, 0, count, atoms)) {
        attr_dictionary_process(x, object_dictionaryarg(count, atoms));
        jbox_ready(&x->box);
    }
    return x;
}

class Styles : public PatcherTest {
protected:
    // The class is registered once per process. Later tests find s_class set and go without a
    // second registration, but each still needs the fixture's own SetUp.
    void SetUp() override {
        PatcherTest::SetUp();
        if (s_class)
            return;
        zubclass* const c = class_new("lamp", (method)lamp_new, (method)jbox_free, sizeof(lamp),
                                      nullptr, ATYPE_GIMME, 0);
        c->flags |= CLASS_FLAG_NEWDICTIONARY;
        jbox_initclass(c, 0);
        // The fourth argument names the value of a style that the attribute follows: "light" takes
        // a style's "color" and "socket" its "bgcolor". Most tests below check this pair.
        class_addstyleattr(c, "light", "Light", "color", offsetof(lamp, light));
        class_addstyleattr(c, "socket", "Socket", "bgcolor", offsetof(lamp, socket));
        // "rgb" is an old form of "light": three longs that go through the alias setter.
        // StandBehindOldAttributes checks that "255 0 0" arrives in "light" as 1 0 0 with alpha 1.
        class_addattr(c, attr_offset_array_new("rgb", "long"_sym, 3, 0, nullptr,
                                               (method)jgraphics_attr_setrgb_alias, 0,
                                               offsetof(lamp, old)));
        class_attr_addattr_parse(c, "rgb", "alias", "symbol"_sym, 0, "light");
        class_attr_style_alias(c, "rgb", "light");
        class_addattr(c,
                      attribute_new("paper", "atom"_sym, 0, (method)get_paper, (method)set_paper));
        // Marks "paper" as a fill, which may be a colour or a gradient. SetPartsOfFills relies on
        // it to reach the parts by names such as "paper_angle".
        class_attr_setfill(c, "paper");
        class_register("box"_sym, c);
        s_class = c;
    }

    // Boxes follow the patcher that they are made in.
    static _jbox* new_lamp(_jpatcher* p, const char* json = "{}") {
        // The symbol "#P" holds the patcher while the box is made. The former value is put back
        // afterwards, so a lamp in an inner patcher doesn't change where the next box goes.
        void* const before = std::exchange("#P"_sym->thing, (void*)p);
        _jbox* const x = new_box(p, json, "lamp");
        "#P"_sym->thing = before;
        return x;
    }

    // Gives the value as text with a letter for the type before each atom: a red colour reads "f1
    // f0 f0 f1", and a style named "unheard" reads "sunheard".
    static std::string get(void* x, const char* name) {
        const AttributeValue value(x, gensym(name));
        return describe(value.count, value.atoms);
    }
    static void set(void* x, const char* name, const char* text) {
        object_attr_setparse(x, gensym(name), text);
    }
};

// Colours as get() writes them: red, green, blue and alpha, each a float.
constexpr char red[] = "f1 f0 f0 f1", green[] = "f0 f1 f0 f1", blue[] = "f0 f0 f1 f1";
// "warm" names "dim" as its parent although "dim" comes later in the list, so the link has to hold
// whatever the order. Both have a "color", red over black, while "bgcolor" is in "dim" alone. This
// tells a value of the style from one of its parent.
constexpr char s_warm[] = R"({"styles": [
    {"name": "warm", "default": {"color": [1, 0, 0, 1]}, "parentstyle": "dim", "multi": 0},
    {"name": "dim", "default": {"bgcolor": [0, 0, 1, 1], "color": [0, 0, 0, 1]}, "parentstyle": ""}]})";

} // namespace

// Walks through the order in which a value is looked for: the box's own, its style, the parent of
// that style, then the patcher. The steps build on each other, so moving one changes what the
// later ones see.
TEST_F(Styles, GiveBoxesWhatTheyGotNoValueFor) {
    _jpatcher* const p = new_patcher(s_warm);
    _jbox* const x = new_lamp(p);
    const std::string before = get(x, "light");
    EXPECT_EQ(before, get(p, "color"));

    set(x, "style", "warm");
    EXPECT_EQ(get(x, "light"), red);
    EXPECT_EQ(get(x, "socket"), blue); // from the style that "warm" follows
    EXPECT_EQ(object_attr_getinherited(x, "light"_sym), 1);
    set(p, "color", "0 1 0 1");
    EXPECT_EQ(get(x, "light"), red) << "the style comes first";

    // The style is changed through its object, not through the box. The box must show the new
    // colour at its next reading.
    void* const warm = style_lookup(p, "warm"_sym);
    atom values[4];
    const _jrgba color{0, 1, 0, 1};
    jrgba_to_atoms(&color, values);
    object_method(warm, "style_setvalueof"_sym, "color"_sym, "default"_sym, 4L, values);
    EXPECT_EQ(get(x, "light"), green);
    // Makes "warm" give up its own colour. The black of "dim", hidden until now, comes through,
    // and not the patcher's green.
    object_attr_setinherited(warm, "color"_sym, 1, 1); // now "dim" has the word
    EXPECT_EQ(get(x, "light"), "f0 f0 f0 f1");

    set(x, "light", "1 0 0 1");
    set(x, "style", "");
    // The value set by hand outlasts the style, whereas "socket", which was never set, falls back
    // to the patcher.
    EXPECT_EQ(get(x, "light"), red) << "its own";
    EXPECT_EQ(get(x, "socket"), get(p, "bgcolor"));
    set(x, "style", "unheard");
    // A name that no style has is kept as it was given, and the box looks as if it had no style.
    EXPECT_EQ(get(x, "style"), "sunheard");
    EXPECT_EQ(get(x, "socket"), get(p, "bgcolor"));
}

TEST_F(Styles, AreSavedWithThePatcherAndFoundFromWithin) {
    _jpatcher* const p = new_patcher(s_warm);
    // The styles belong to the outer patcher, and the lamp is made in the inner one, so the name
    // has to be found by going outwards.
    _jpatcher* const inner = new_subpatcher(p);
    _jbox* const x = new_lamp(inner, R"({"style": "warm", "socket": [0, 1, 0, 1]})");
    EXPECT_EQ(get(x, "light"), red);
    EXPECT_EQ(get(x, "socket"), green);
    // Joining the two texts checks both at once: "light" comes from the style and must add
    // nothing, so that the name of the style is all that remains.
    EXPECT_EQ(saved_box(x, "light") + saved_box(x, "style"), R"("warm")");
    for (void* const each : {(void*)p, (void*)inner}) { // the inner one may be saved on its own
        const std::string file = saved(each);
        // "dim" is expected too, although no box names it: "warm" would lose its background
        // without its parent.
        EXPECT_NE(file.find(R"("styles":[{"name":"warm","default":{"color":[1,0,0,1]},)"
                            R"("parentstyle":"dim","multi":0},{"name":"dim")"),
                  std::string::npos)
            << file;
    }
}

// The inner patcher has "warm" and "cold", the outer one "warm" and "dim". The choices are the
// names of both in alphabetical order, with "warm" once.
TEST_F(Styles, AreOfferedOnceThoughPatchersAroundHoldThemToo) {
    _jpatcher* const inner = new_subpatcher(new_patcher(s_warm));
    _dictionary* const own = parse_record(R"({"styles": [{"name": "warm"}, {"name": "cold"}]})");
    jpatcher_pastefromdictionary(inner, own);
    object_free(own);
    EXPECT_EQ(style_choices(inner), (std::vector<symbol*>{"cold"_sym, "dim"_sym, "warm"_sym}));
}

TEST_F(Styles, KeepTheLookOfWhatIsPasted) {
    _jpatcher* const p = new_patcher(s_warm);
    new_lamp(p, R"({"style": "warm"})");
    // The first record agrees with the "warm" that is there, apart from "multi", which it lacks,
    // and makes no conflict. The second has green for red and no parent, and makes one.
    for (const auto& [record, conflicts] :
         {std::pair(R"({"name": "warm", "default": {"color": [1, 0, 0, 1]}, "parentstyle": "dim"})",
                    0L),
          {R"({"name": "warm", "default": {"color": [0, 1, 0, 1]}})", 1L}}) {
        _dictionary* const other = parse(record);
        // Starts at a value that neither record expects, so a merge that never writes its answer
        // fails the check.
        long conflict = -1;
        style_mergetopatcher(p, other, &conflict);
        EXPECT_EQ(conflict, conflicts) << record;
        object_free(other);
    }
    // This "warm" is green and has no parent, unlike the patcher's own. The pasted lamp has to
    // keep that look without changing what "warm" means in the patcher.
    _dictionary* const pasted = parse(R"({"styles": [{"name": "warm", "default":
        {"color": [0, 1, 0, 1]}}], "boxes": [{"box": {"zubclass": "lamp", "style": "warm"}}]})");
    // While the pasted lamp is made, lamp_new pastes an empty dictionary into this other patcher.
    // The outer paste must still know its own styles after that.
    s_inner = new_patcher();
    jpatcher_pastefromdictionary(p, pasted);
    object_free(pasted);
    // The newest box is at the head of the list. The lamp made at the start is behind it and would
    // show red.
    auto* const x = (_jbox*)p->boxes->head->thing;
    EXPECT_EQ(get(x, "light"), green);
    // The patcher's "warm" would give blue here by way of "dim". The pasted one has no parent, so
    // the background is the patcher's.
    EXPECT_EQ(get(x, "socket"), get(p, "bgcolor"));
    EXPECT_EQ(get(style_lookup(p, "warm"_sym), "color"), red);
}

// What a template means by a name says nothing of boxes that come later.
TEST_F(Styles, OfTemplatesDontChangeWhatANameMeans) {
    _jpatcher* const p = new_patcher(s_warm);
    _dictionary* const record = parse(R"({"patcher": {"styles": [{"name": "warm", "default":
        {"color": [0, 1, 0, 1]}}]}})");
    templates_applyattributesfrompatcherdictionary(p, record);
    atom box;
    // The record stays with the test: jpatchercontroller_newobjects gets it in an atom, and it is
    // freed below once the box has been looked at.
    atom_setobj(&box, parse(R"({"box": {"zubclass": "lamp", "style": "warm"}})"));
    jpatchercontroller_newobjects(p->controller, 0, 1, &box);
    EXPECT_EQ(get(p->boxes->head->thing, "light"), red);
    object_free(atom_getobj(&box));
    object_free(record);
}

// A patcher takes colours from its style as a box does, and a box without a style shows them in
// turn. "locked_bgcolor" was set by hand before, so neither the style nor its removal may touch
// it.
TEST_F(Styles, GivePatchersTheirColours) {
    _jpatcher* const p = new_patcher(s_warm);
    set(p, "locked_bgcolor", "0 1 0 1");
    const std::string before = get(p, "color");
    _jbox* const x = new_lamp(p);
    set(p, "style", "warm");
    EXPECT_EQ(get(p, "color"), red);
    EXPECT_EQ(get(x, "light"), red); // which follows its patcher
    EXPECT_EQ(get(p, "locked_bgcolor"), green);
    set(p, "style", "");
    EXPECT_EQ(get(p, "color"), before);
}

// A colour that was read from a file goes when the patcher is to follow its style again.
TEST_F(Styles, TakeColoursOfPatchersBack) {
    // Each key is tried in a patcher of its own, so that one entry left behind can't hide another.
    for (const char* const key : {"default_bgcolor", "bgfillcolor", "color", "bgcolor"}) {
        SCOPED_TRACE(key);
        // The opening quote belongs to the search: without it, "color" would also be found at the
        // end of "bgcolor".
        const std::string entry = "\"" + std::string(key) + "\":";
        _jpatcher* const p = new_patcher(("{" + entry + "[1, 0, 0, 1]}").c_str());
        // Makes sure that the entry is written at first. Otherwise its absence further down would
        // prove nothing.
        EXPECT_NE(saved(p).find(entry), std::string::npos);
        for (const char* const name : {"bgcolor", "bgfillcolor", "color", "locked_bgcolor"})
            object_attr_setinherited(p, gensym(name), 1, 0);
        EXPECT_EQ(saved(p).find(entry), std::string::npos);
    }
}

// Boxes that can't have a gradient take a colour of it.
TEST_F(Styles, GivePatchersAGradient) {
    _jpatcher* const p = new_patcher(R"({"styles": [{"name": "sky", "default": {"bgfillcolor":
        {"type": "gradient", "color1": [0, 0, 1, 1], "color2": [1, 0, 0, 1], "angle": 90}}}]})");
    const std::string before = get(p, "bgfillcolor");
    set(p, "style", "sky");
    EXPECT_EQ(object_attr_getfill(p, "bgfillcolor"_sym), 1);
    _jrgba end{};
    // Position 1 is the far end of the gradient, so this is "color2", the red one.
    object_attr_getfillcolor_atposition(p, "bgfillcolor"_sym, 1, &end);
    EXPECT_EQ(end.red, 1);
    EXPECT_EQ(saved(p).find("bgfillcolor_color2"), std::string::npos) << "it is the style's";
    set(p, "style", "");
    EXPECT_EQ(get(p, "bgfillcolor"), before);

    // Within a style a gradient is one record, but a patcher's own is spread over several entries
    // with a common prefix. They must come back in this order and with these numbers, since the
    // saved text is searched for the whole string.
    const char* const entries =
        R"("bgfillcolor":[0.0,1.0,0.0,1.0],"bgfillcolor_type":"gradient",)"
        R"("bgfillcolor_color1":[0.0,0.0,1.0,1.0],"bgfillcolor_color2":[1.0,0.0,0.0,1.0],)"
        R"("bgfillcolor_angle":90.0,"bgfillcolor_proportion":0.5,)"
        R"("bgfillcolor_pt1":[0.0,0.5],"bgfillcolor_pt2":[1.0,1.0])";
    _jpatcher* const own = new_patcher(("{" + std::string(entries) + "}").c_str());
    EXPECT_NE(saved(own).find(entries), std::string::npos) << saved(own);
    set(own, "bgfillcolor", "1 0 0 1");
    // A plain colour replaces the gradient as a whole. Parts left in the file would bring it back
    // at the next loading.
    EXPECT_EQ(get(own, "bgfillcolor"), red);
    EXPECT_EQ(saved(own).find("bgfillcolor_color2"), std::string::npos) << saved(own);
}

TEST_F(Styles, GivePatchersTheirFont) {
    // The first gap takes the font and the second any further entries, which bring their own
    // comma. The text has to fit the 400 characters of the buffers below, as snprintf cuts off
    // what is longer and the record would end too early.
    const char* const file = R"({"fileversion": 1, "default_fontname": "%s", "styles":
        [{"name": "loud", "default": {"fontname": "Courier", "fontsize": 24}}]%s})";
    const auto with = [this, file](const char* font, const char* more) {
        char text[400];
        snprintf(text, sizeof text, file, font, more);
        return new_patcher(text);
    };
    // "Arial" counts as a font that nobody chose, so the style's Courier replaces it. "Times"
    // counts as chosen and stays. The size isn't in the file, so it follows the style in both
    // cases, from 12 to 24 and back.
    for (const auto& [font, changed] : {std::pair("Arial", "sCourier"), {"Times", "sTimes"}}) {
        SCOPED_TRACE(font);
        _jpatcher* const p = with(font, "");
        set(p, "style", "loud");
        EXPECT_EQ(get(p, "fontname"), changed);
        EXPECT_EQ(get(p, "fontsize"), "f24");
        set(p, "style", "");
        EXPECT_EQ(get(p, "fontname"), "s" + std::string(font));
        EXPECT_EQ(get(p, "fontsize"), "f12");
    }
    // What was saved is what is seen, also where the style comes with other contents.
    const char* const styled = R"(, "style": "loud")";
    // Here the style is in the file next to the font. Unlike above, where it was set after
    // loading, Arial stays.
    EXPECT_EQ(get(with("Arial", styled), "fontname"), "sArial");
    char text[400];
    snprintf(text, sizeof text, file, "Arial", styled);
    // The same contents by the other way in: wrapped as "patcher" and put into a patcher that
    // exists already.
    _dictionary* const whole = parse_record(("{\"patcher\": " + std::string(text) + "}").c_str());
    _jpatcher* const replaced = new_patcher();
    jpatcher_replacecontents(replaced, whole);
    object_free(whole);
    EXPECT_EQ(get(replaced, "fontname"), "sArial");
}

// Styles in a ring, records without a name, values that are no colour.
TEST_F(Styles, BearWhatIsWrong) {
    // "a" and "b" name each other as parents, and neither has a "bgcolor". The search for one has
    // to notice the ring and end at the patcher. The number 5 and the record with a 7 for its
    // values have to be passed over on the way to the good ones.
    _jpatcher* const p = new_patcher(R"({"styles": [5, {"default": 7}, {"name": "a",
        "parentstyle": "b", "default": {"color": "odd"}}, {"name": "b", "parentstyle": "a"},
        {"name": "g", "default": {"color": {"type": "gradient", "color1": [0, 0, 1, 1]}}}]})");
    _jbox* const x = new_lamp(p, R"({"style": "b"})");
    EXPECT_EQ(get(x, "socket"), get(p, "bgcolor"));
    set(x, "style", "g");
    EXPECT_EQ(get(x, "light"), blue); // one colour in place of a gradient
    // Saving walks through the same styles, so it must come to an end too. What it writes isn't
    // checked.
    saved(p);
}

TEST_F(Styles, OwnTheirGradients) {
    _jpatcher* const p = new_patcher(R"({"styles": [{"name": "a", "parentstyle": "b"},
        {"name": "b", "default": {"color": {"type": "gradient", "color1": [0, 0, 1, 1]}}}]})");
    _jbox* const x = new_lamp(p, R"({"style": "a"})");
    void *const a = style_lookup(p, "a"_sym), *const b = style_lookup(p, "b"_sym);
    // With 0 for inherited, "a" makes the value that it now has from "b" its own. Changing "b"
    // afterwards must leave it alone, so "a" needs a gradient of its own and not a share in that
    // of "b".
    object_attr_setinherited(a, "color"_sym, 0, 1);
    set(b, "color", "1 0 0 1");
    EXPECT_EQ(get(x, "light"), blue);
}

// This style is made as an object by itself and isn't in the patcher's record. The lamp finds it
// by name, and when the style is freed the lamp must go back to the patcher's colour instead of
// reaching for what is gone.
TEST_F(Styles, GoWithoutTakingBoxesAlong) {
    _jpatcher* const p = new_patcher();
    atom name;
    atom_setsym(&name, "brief"_sym);
    void* const style = object_new_typed("nobox"_sym, "style"_sym, 1, &name);
    set(style, "color", "1 0 0 1");
    _jbox* const x = new_lamp(p, R"({"style": "brief"})");
    EXPECT_EQ(get(x, "light"), red);
    object_free(style);
    EXPECT_EQ(get(x, "light"), get(p, "color"));
}

// The global style can be found without a patcher. Its colour is what a new patcher shows, and it
// counts as its own value, not as an inherited one.
TEST_F(Styles, HaveAGlobalOneWithTheValuesOfTheTheme) {
    void* const global = style_getglobal();
    ASSERT_NE(global, nullptr);
    EXPECT_EQ(style_lookup(nullptr, "global"_sym), global);
    EXPECT_EQ(get(global, "color"), get(new_patcher(), "color"));
    EXPECT_EQ(object_attr_getinherited(global, "color"_sym), 0);
}

// What the patcher or the theme have meanwhile happens to be the same.
TEST_F(Styles, LeaveWhatWasSetByHand) {
    _jpatcher* const p = new_patcher(s_warm);
    _jbox* const x = new_lamp(p);
    void* const controller = p->controller;
    // Sets the attribute through the controller. With 1 for inherited, the box gives its value up
    // and follows the others again. The atoms that atom_setparse allocates are freed here.
    const auto by_hand = [=](symbol* name, const char* text, long inherited = 0) {
        atom box = object_atom(x);
        long count = 0;
        atom* atoms = nullptr;
        atom_setparse(&count, &atoms, text);
        jpatchercontroller_setattr(controller, 1, &box, name, inherited, count, atoms);
        sysmem_freeptr(atoms);
    };
    // Changes the default for the whole process and reads four numbers, so the vector must have at
    // least that many.
    const auto theme = [](std::vector<double> color) {
        atom atoms[4];
        for (int i = 0; i < 4; ++i)
            atom_setfloat(atoms + i, color[(size_t)i]);
        style_setdefaultvalue("color"_sym, 4, atoms);
    };
    // Five ways in which the value behind "light" becomes the same red that was set by hand, or
    // the same red is set again. Whether a value is the box's own must therefore be remembered:
    // comparing it with what stands behind would take it for inherited.
    const std::pair<const char*, std::function<void()>> meets[] = {
        {"a theme",
         [&] {
             theme({1, 0, 0, 1});
         }},
        {"the patcher", [&] { set(p, "color", "1 0 0 1"); }},
        {"a style", [&] { set(x, "style", "warm"); }},
        {"the patcher's style", [&] { set(p, "style", "warm"); }},
        {"itself", [&] { by_hand("light"_sym, "1 0 0 1"); }},
    };
    // The patcher has no colour of its own yet, so this is the default of the theme. The last line
    // of the test puts it back for the tests that follow.
    const AttributeValue first(p, "color"_sym);
    for (const auto& [what, meet] : meets) {
        SCOPED_TRACE(what);
        by_hand("light"_sym, "1 0 0 1");
        meet();
        EXPECT_EQ(get(x, "light"), red);
        EXPECT_EQ(object_attr_getinherited(x, "light"_sym), 0);
        const std::string record = saved_box(x, "light");
        // The value has to be written although leaving it out would look the same for now.
        EXPECT_NE(record, "");
        // A second lamp made from the saved value shows that the difference outlasts a file as
        // well.
        _jbox* const again = new_lamp(p, ("{\"light\": " + record + "}").c_str());
        // Takes away all that was red behind the box: the theme is blue, the styles are gone and
        // the patcher is green. Red that is left can only be the box's own.
        theme({0, 0, 1, 1});
        set(x, "style", "");
        set(p, "style", "");
        set(p, "color", "0 1 0 1");
        EXPECT_EQ(get(x, "light"), red);
        EXPECT_EQ(get(again, "light"), red) << "from a file";
        object_free(again);

        by_hand("light"_sym, "1 0 0 1", 1); // as the others again
        // After the box gives its value up, it shows the patcher's green and saves nothing. Then
        // the patcher gives up its colour too, and the theme's blue comes through. The next round
        // starts from there.
        EXPECT_EQ(get(x, "light"), green);
        EXPECT_EQ(saved_box(x, "light"), "");
        object_attr_setinherited(p, "color"_sym, 1, 0);
        EXPECT_EQ(get(x, "light"), blue);
    }
    style_setdefaultvalue("color"_sym, first.count, first.atoms);
}

// Old messages hold three numbers up to 255.
TEST_F(Styles, StandBehindOldAttributes) {
    _jpatcher* const p = new_patcher();
    _jbox* const x = new_lamp(p);
    // "rgb" has no state of its own here: it counts as default while "light" is inherited, and
    // stops doing so once a value is written through it.
    EXPECT_EQ(jbox_isdefaultattribute(x, "rgb"_sym), 1); // as long as "light" follows
    set(x, "rgb", "255 0 0");
    EXPECT_EQ(get(x, "light"), red);
    EXPECT_EQ(jbox_isdefaultattribute(x, "rgb"_sym), 0);
}

TEST_F(Styles, SetPartsOfFills) {
    _jpatcher* const p = new_patcher();
    auto* const x = (lamp*)new_lamp(p);
    // Put in place directly and not through the setter. The test frees whatever paper holds at the
    // end.
    x->paper = parse(R"({"type": "color", "color": [0, 1, 0, 1], "color1": [1, 0, 0, 1],
        "color2": [0, 0, 1, 1]})");
    atom angle;
    atom_setfloat(&angle, 90);
    // "paper_angle" is the attribute "paper" and its part "angle". Setting an angle turns the
    // plain colour into a gradient, with the two end colours that the record already had.
    EXPECT_EQ(object_style_setfillattribute(x, "paper_angle"_sym, 1, &angle), 0);
    _fillspec fill{};
    fillspec_fromdictionary(&fill, x->paper);
    EXPECT_EQ(fill.gradient, 1);
    EXPECT_EQ(fill.angle, 90);
    EXPECT_EQ(fill.color2.blue, 1);
    // In turn: a part that doesn't exist, an attribute that is no fill, a name without an
    // attribute, and one where the attribute's name is empty.
    for (const char* name : {"paper_glue", "light_angle", "angle", "_angle"})
        EXPECT_EQ(object_style_setfillattribute(x, gensym(name), 1, &angle), -1) << name;

    // Red below, blue above, in a box that fills its lower right part.
    t_jsurface* const s = jgraphics_image_surface_create(SURFACE_ARGB, 20, 20);
    t_jgraphics* const g = jgraphics_create(s);
    // The lower right quarter of the surface, columns and rows 10 to 19.
    const _rect area{10, 10, 10, 10};
    const auto color = [=](long x, long y) {
        _jrgba found;
        jgraphics_image_surface_get_pixel(s, x, y, &found);
        return found;
    };
    jgraphics_set_source_rgb(g, 0, 1, 0);
    EXPECT_EQ(jgraphics_attr_fillrect(x, "paper"_sym, g, &area), 0);
    // Draws one pixel without setting a colour first. It has to come out green, which shows that
    // filling the rectangle left the former source in place.
    jgraphics_rectangle_fill_fast(g, 0, 0, 1, 1);
    EXPECT_EQ(color(0, 0).green, 1); // what it drew with before
    // Column 9 is just outside the area and must stay clear.
    EXPECT_EQ(color(9, 15).alpha, 0);
    // In an even blend over ten rows, the middle of the outermost row is a twentieth of the way
    // in, about 0.95 of the end colour. The bound of 0.9 leaves room for that.
    EXPECT_GT(color(15, 19).red, 0.9);
    EXPECT_GT(color(15, 10).blue, 0.9);
    jgraphics_matrix up;
    // Moves the gradient up by ten, from rows 10 to 19 to rows 0 to 9, so red is now expected in
    // row 9 and blue in row 0.
    jgraphics_matrix_init_translate(&up, 0, -10);
    EXPECT_EQ(jgraphics_attr_setfill_transformed(x, "paper"_sym, g, &area, &up), 0);
    // Setting the fill only makes it the source. Nothing is drawn before this call.
    jgraphics_rectangle_fill_fast(g, 0, 0, 20, 10);
    EXPECT_GT(color(15, 9).red, 0.9);
    EXPECT_GT(color(15, 0).blue, 0.9);
    jgraphics_set_source_rgb(g, 0, 1, 0);
    // Covers everything with green, so that the next checks can't pass on pixels from the step
    // before.
    jgraphics_rectangle_fill_fast(g, 0, 0, 20, 20);
    jgraphics_translate(g, 0, -10); // what is filled takes its colours along
    EXPECT_EQ(jgraphics_attr_setfill(x, "paper"_sym, g, &area), 0);
    // With the translation by -10, this rectangle at y 10 lands on rows 0 to 9, and the gradient
    // has to land there with it.
    jgraphics_rectangle_fill_fast(g, 0, 10, 20, 10);
    EXPECT_GT(color(15, 9).red, 0.9);
    EXPECT_GT(color(15, 0).blue, 0.9);
    EXPECT_NE(jgraphics_attr_setfill(x, "glue"_sym, g, &area), 0);
    jgraphics_destroy(g);
    jgraphics_surface_destroy(s);
    object_free(x->paper);
}

TEST_F(Styles, UndoGradients) {
    _jpatcher* const p = new_patcher();
    auto* const x = (lamp*)new_lamp(p);
    x->paper = parse(R"({"type": "color", "color": [1, 0, 0, 1]})");
    atom box;
    atom_setobj(&box, x);
    for (const char* const text :
         {R"({"type": "gradient", "angle": 30})", R"({"type": "gradient", "angle": 60})"}) {
        atom value;
        atom_setobj(&value, parse(text));
        // Each change has a transaction of its own, so each undo below takes back one gradient.
        jpatchercontroller_begintransaction(p->controller, text);
        jpatchercontroller_setattr(p->controller, 1, &box, "paper"_sym, -1, 1, &value);
        jpatchercontroller_endtransaction(p->controller);
        // Freed before anything is undone, so the steps must hold copies of the values.
        object_free(value.value.as_obj);
    }
    // Reads x->paper anew at every call, because the setter puts another dictionary in its place.
    // The -1 keeps a missing angle from passing for a real one.
    const auto angle = [x] {
        double angle = -1;
        dictionary_getfloat(x->paper, "angle"_sym, &angle);
        return angle;
    };
    jpatchercontroller_undo(p->controller);
    EXPECT_EQ(angle(), 30);
    jpatchercontroller_undo(p->controller);
    // The second undo must bring back the plain colour exactly, with no type or angle left over
    // from the gradients.
    EXPECT_EQ(json(x->paper), R"({"type":"color","color":[1,0,0,1]})");
    jpatchercontroller_redo(p->controller);
    jpatchercontroller_redo(p->controller);
    EXPECT_EQ(angle(), 60);
    object_free(x->paper);
}

// Where there can't be a gradient, its first colour stands for it.
TEST_F(Styles, GiveGradientsOnlyToWhatCanShowThem) {
    // A box with two attributes that follow "bgfillcolor": "edge" can hold one colour only, while
    // "sail" can hold a colour, kept in plain, or a gradient, kept in its dictionary.
    struct kite {
        _jbox box;
        _jrgba edge, plain;
        _dictionary* sail;
    };
    // The static variable makes the class once, even if the test runs again in the same process.
    static zubclass* const c = [] {
        zubclass* const made = class_new(
            "kite",
            (method) + [](symbol*, long count, atom* atoms) -> void* {
                // Found by name, because a lambda has to be without captures to become a plain
                // function pointer and so can't use `made`.
                auto* const x = (kite*)object_alloc(class_findbyname("box"_sym, "kite"_sym));
                if (x && !jbox_new(&x->box, 0, count, atoms))
                    attr_dictionary_process(x, object_dictionaryarg(count, atoms));
                return x;
            },
            (method) +
                [](kite* x) {
                    // The kite owns its dictionary, and this is where it is released with the box.
                    object_free(x->sail);
                    jbox_free(&x->box);
                },
            sizeof(kite), nullptr, ATYPE_GIMME, 0);
        made->flags |= CLASS_FLAG_NEWDICTIONARY;
        jbox_initclass(made, 0);
        class_addstyleattr(made, "edge", "Edge", "bgfillcolor", offsetof(kite, edge));
        class_addattr(made, attribute_new(
                                "sail", "atom"_sym, 0,
                                (method) + [](kite* x, void*, long* count, atom** atoms) -> long {
                                    // One atom when there is a gradient, four numbers otherwise.
                                    // The setter takes the same two forms, so a value that was
                                    // read can be written back.
                                    return give_atoms(x->sail ? 1 : 4, count, atoms, [x](atom* a) {
                                        if (x->sail)
                                            atom_setobj(a, x->sail);
                                        else
                                            jrgba_to_atoms(&x->plain, a);
                                    });
                                },
                                (method) + [](kite* x, void*, long count, atom* atoms) -> long {
                                    // A single dictionary is cloned, and anything else is read as
                                    // a colour. The clone exists before the old record is freed,
                                    // so a value that is the kite's own sail is still copied
                                    // whole.
                                    _dictionary* const record =
                                        count == 1 && atomisdictionary(atoms)
                                            ? dictionary_clone((_dictionary*)atom_getobj(atoms))
                                            : nullptr;
                                    object_free(std::exchange(x->sail, record));
                                    if (!record)
                                        atoms_to_jrgba(count, atoms, &x->plain);
                                    return 0;
                                }));
        class_attr_setfill(made, "sail");
        // Both calls are needed: the one above says that "sail" can be a fill, this one which
        // value of the style it follows.
        class_attr_stylemap(made, "sail", "bgfillcolor");
        class_register("box"_sym, made);
        return made;
    }();
    ASSERT_TRUE(c);
    _jpatcher* const p = new_patcher(R"({"fileversion": 1, "styles": [{"name": "sky", "default": {
        "bgfillcolor": {"type": "gradient", "color1": [0, 0, 1, 1], "color2": [1, 0, 0, 1]}}}]})");
    void* const before = std::exchange("#P"_sym->thing, (void*)p);
    auto* const x = (kite*)new_box(p, "{}", "kite");
    "#P"_sym->thing = before;
    const auto looks = [x] {
        return get(x, "edge") + ", " + (x->sail ? json(x->sail) : get(x, "sail"));
    };
    // Twice the same, since both attributes follow the patcher's one colour.
    const std::string plain = get(p, "bgfillcolor") + ", " + get(p, "bgfillcolor");
    EXPECT_EQ(looks(), plain);
    set(x, "style", "sky");
    // One style, two answers: "edge" gets "color1" of the gradient, "sail" the gradient itself.
    EXPECT_EQ(looks(), R"(f0 f0 f1 f1, {"type":"gradient","color1":[0,0,1,1],"color2":[1,0,0,1]})");
    EXPECT_EQ(object_attr_getinherited(x, "sail"_sym), 1);
    set(x, "style", "\"\"");
    EXPECT_EQ(looks(), plain);
    _dictionary* const gradient =
        parse(R"({"type": "gradient", "color1": [0, 1, 0, 1], "color2": [1, 0, 0, 1]})");
    atom value = object_atom(gradient);
    object_attr_setvalueof(p, "bgfillcolor"_sym, 1, &value);
    // The patcher must have taken a copy, as the kite is looked at after this.
    object_free(gradient);
    EXPECT_EQ(looks(), R"(f0 f1 f0 f1, {"type":"gradient","color1":[0,1,0,1],"color2":[1,0,0,1]})");
}

// Later themes change nothing in what they go back to.
TEST_F(Styles, OfTheThemeGoBackToTheFirstOne) {
    const auto all = [] {
        _dictionary* const d = dictionary_new();
        style_defaultcolors_appendtodictionary(d);
        const std::string text = json(d);
        object_free(d);
        return text;
    };
    const auto load = [](const char* theme) {
        _dictionary* const d = parse(theme);
        style_defaultcolors_fromdictionary(d);
        object_free(d);
    };
    // An empty theme and a reset give a known start, whatever earlier tests loaded.
    load("{}");
    style_resetdefault();
    const std::string first = all();
    // Three numbers make a colour with an alpha of 1, and four are taken as they are.
    load(R"({"bgcolor": [0.5, 0.25, 0], "editing_bgcolor": [0, 0.25, 0.5, 1], "color": [1, 0]})");
    const std::string changed = all();
    EXPECT_NE(changed.find(R"("bgcolor":[0.5,0.25,0.0,1.0])"), changed.npos) << changed;
    EXPECT_NE(changed.find(R"("editing_bgcolor":[0.0,0.25,0.5,1.0])"), changed.npos);
    style_resetdefault();
    // Compares the whole set of colours, so one that the reset forgets shows up even if it isn't
    // named here.
    EXPECT_EQ(all(), first);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
