// The table of settings: its rows, its cells, and what changes in them do.
#include "graphics/themecolor.h"
#include "kernel/attributes/attributes.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/editing/controller.h"
#include "patcher/functions.h"
#include "tests/externals/support/externals.h"
#include "tests/support/atoms.h"
#include "tests/support/listener.h"
#include "tests/support/stored.h"
#include "tests/ui/inspector/support/inspected.h"
#include "tests/ui/support/shown.h"
#include "tests/ui/tables/support/described.h"
#include "ui/inspector/inspectorqueries.h"
#include "ui/inspector/jinspector.h"
#include "ui/inspector/tools.h"
#include "ui/tables/tabletexts.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/fill.h"
#include "zub/jdrag.h"
#include "zub/jpatchercontroller.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/timerthread.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <map>
#include <memory>

namespace {

// An object with one setting of each kind.
struct sampler {
    // Comes first, so that one pointer serves both as the sampler and as the box that the jbox
    // functions and the tests work with.
    _jbox box;
    // Shared by the float64 settings: the colour takes all four numbers and the plain one lies on
    // the first, so setting either changes the other as well.
    double numbers[4];
    // Shared by the settings of type long, such as of_onoff_long and of__long.
    long whole;
    // Shared by the settings of type symbol, whatever their style.
    symbol* word;
    atom any;
};
// Also tells make_classes that its work is done, since it stays set from one test to the next.
zubclass* s_sampler;

// Makes a box from the class in s_sampler, so make_classes must have run. The fields get their
// values before jbox_ready tells that the box is complete.
void* sampler_new(symbol*, long count, atom* atoms) {
    auto* const x = (sampler*)object_alloc(s_sampler);
    // Anything but zero means that the box couldn't be set up; the half-made object is freed and
    // the caller gets null.
    if (jbox_new(&x->box, boxflag_drawfirstin, count, atoms)) {
        object_free(x);
        return nullptr;
    }
    x->box.firstin = &x->box.header;
    // This is the first item of the menu that make_classes gives to of_enum_symbol, so a new
    // sampler has item 0 ticked.
    x->word = "word"_sym;
    atom_setsym(&x->any, x->word);
    jbox_ready(&x->box);
    return x;
}

// One style and type of setting, with the cell and the options that the table must give for it.
// make_classes makes a setting from the first two and HasACellForEachKindOfSetting checks the
// others.
struct kind {
    const char *style, *type;
    long cell, options;
};

// Style and type together make the name of the setting, so no pair may occur twice; the empty
// style appears three times, with three different types. A new entry gets its setting and its
// check without further code, but it also changes the stored descriptions of a sampler.
constexpr kind s_kinds[] = {
    {"rgba", "float64", JCOLUMN_COMPONENT_COLOR, 0},
    {"onoff", "long", JCOLUMN_COMPONENT_CHECKBOX, 0},
    {"enum", "symbol", JCOLUMN_COMPONENT_MENU, 8},
    {"enumindex", "long", JCOLUMN_COMPONENT_MENU, 9},
    {"font", "symbol", JCOLUMN_COMPONENT_MENU, 10},
    {"style", "symbol", JCOLUMN_COMPONENT_MENU, 0x48},
    {"text_onesymbol", "symbol", JCOLUMN_COMPONENT_TEXT, 1},
    {"file", "symbol", JCOLUMN_COMPONENT_TEXT, 0x19},
    {"filefolder", "symbol", JCOLUMN_COMPONENT_TEXT, 0x19},
    {"fileclear", "symbol", JCOLUMN_COMPONENT_TEXT, 0x10009},
    {"patcher", "symbol", JCOLUMN_COMPONENT_TEXT, 0x19},
    {"application", "symbol", JCOLUMN_COMPONENT_TEXT, 0x19},
    {"text_large", "symbol", JCOLUMN_COMPONENT_TEXT, 0x48},
    {"text_large_stringobject", "symbol", JCOLUMN_COMPONENT_TEXT, 0x4448},
    {"text_large_onesymbol", "symbol", JCOLUMN_COMPONENT_TEXT, 0x49},
    {"time", "atom", JCOLUMN_COMPONENT_TEXT, 0x80},
    {"filtertext", "symbol", JCOLUMN_COMPONENT_TEXT, 0x2000},
    {"pitch", "atom", JCOLUMN_COMPONENT_TEXT, 0x8000},
    {"scanbutton", "symbol", JCOLUMN_COMPONENT_TEXT, 0x20408},
    {"", "long", JCOLUMN_COMPONENT_TEXT, 0x200},
    {"", "float64", JCOLUMN_COMPONENT_TEXT, 0x100},
    {"", "symbol", JCOLUMN_COMPONENT_TEXT, 0},
};

// An empty style leaves two underscores: "" and "long" give of__long, the form that the tests
// below use for plain settings.
std::string name_of(const kind& k) {
    return std::string("of_") + k.style + "_" + k.type;
}

// Registers the classes once for the whole run. Later calls, one before each test, return at once,
// so what is added here is seen by all tests of this fixture.
void make_classes() {
    if (s_sampler)
        return;
    zubclass* const c = class_new("sampler", (method)sampler_new, (method)jbox_free,
                                  sizeof(sampler), nullptr, ATYPE_GIMME, 0);
    c->flags |= CLASS_FLAG_NEWDICTIONARY;
    // The flag brings the font settings, among them the fontsize that several tests set.
    jbox_initclass(c, boxflag_fontattr);
    for (const kind& k : s_kinds) {
        const std::string name = name_of(k);
        const bool color = !strcmp(k.style, "rgba");
        // The offset follows from the type alone, which is why settings of one type share a field.
        // Only the colour is an array, of 4. The name is passed as the text of its symbol, because
        // the local string ends with this round of the loop.
        class_addrow(c, {.name = gensym(name.c_str())->name,
                         .type = k.type,
                         .offset = !strcmp(k.type, "float64") ? (long)offsetof(sampler, numbers)
                                   : !strcmp(k.type, "long")  ? (long)offsetof(sampler, whole)
                                   : !strcmp(k.type, "atom")  ? (long)offsetof(sampler, any)
                                                              : (long)offsetof(sampler, word),
                         .size = color ? 4 : 0,
                         .category = "Kinds",
                         .label = name.c_str(),
                         .style = k.style});
    }
    // Added in the reverse of the order in which they must appear, so a table that kept the order
    // of the class would fail SortsRowsByPlaceThenByLabel.
    for (const auto& [name, order] : {std::pair("last", -1), {"second", 5}, {"first", 2}}) {
        class_addrow(c, {.name = name, .type = "long", .category = "Order", .label = name});
        class_attr_addattr_format(c, name, "order", "long"_sym, 0, "x", (int64_t)order);
    }
    class_addrow(c, {.name = "between", .type = "long", .category = "Order", .label = "between"});
    // Two words and a number: the cell's menu must give them back with their types, as "sword
    // sother l3".
    class_attr_addattr_parse(c, "of_enum_symbol", "enumvals", "atom"_sym, 0, "word other 3");
    class_register("box"_sym, c);
    // Set only when the class is complete. sampler_new allocates from it, and from here on
    // make_classes does nothing.
    s_sampler = c;

    static zubclass* clerk; // has no face: it lies in an object box
    // The plus turns the lambda into a plain function pointer, which works only without captures.
    // It may name clerk because that is static, and reads it when an object is made, long after
    // the assignment below.
    const auto make_clerk = +[](symbol*, long, atom*) { return object_alloc(clerk); };
    clerk =
        class_new("clerk", (method)make_clerk, nullptr, sizeof(object), nullptr, ATYPE_GIMME, 0);
    class_addrow(clerk, {.name = "wage", .type = "long", .category = "Value", .label = "Wage"});
    class_register("box"_sym, clerk);
}

// Gives each test a patcher of its own beside what InspectorTest sets up. Its controller keeps the
// undo history, so a test can do one thing, undo it once and expect that nothing is left to undo.
class Inspector : public InspectorTest {
protected:
    void SetUp() override {
        InspectorTest::SetUp();
        make_classes();
        document = new_patcher();
    }

    // The default record puts the box in a known place. A caller that passes a record of its own
    // goes without this rectangle unless the record has one.
    _jbox* box(const char* classname, const char* json = R"({"patching_rect": [10, 10, 50, 20]})") {
        return new_box(document, classname, json);
    }
    void* controller() const { return jpatcher_get_controller(document); }

    // What stands in the cell now, whatever the setting is.
    std::string text_in_cell(Inspected& shown, const char* name) {
        // Reads the label on the screen rather than asking the table, so it also catches a cell
        // that wasn't refreshed. Waiting first lets pending changes arrive. Without a view, a cell
        // or a label in it the answer is "(none)".
        settle();
        DataViewComponent* const table = jdataview_firstview(shown.x->table);
        // Cells exist only for rows that have room, so the view is made tall enough for all of
        // them. The height itself tells that this was done, and later calls leave the size alone.
        if (table && table->getHeight() != 5000) {
            table->setSize(400, 5000);
            settle();
        }
        // The address of the row serves as its number in the view.
        juce::Component* const cell =
            table ? cell_of(*table, "value", (long)shown.row(name)) : nullptr;
        // Goes through the direct children and takes the first label; the test for cell in the
        // condition covers a row that has none.
        for (int i = 0; cell && i < cell->getNumChildComponents(); ++i)
            if (const auto* const label = dynamic_cast<juce::Label*>(cell->getChildComponent(i)))
                return label->getText().toStdString();
        return "(none)";
    }

    _jpatcher* document;
};

} // namespace

// Asks the table for the cell of each entry of s_kinds, then disables the setting and asks again.
// The options must be the same with one flag added, so disabling may not change anything else
// about the cell.
TEST_F(Inspector, HasACellForEachKindOfSetting) {
    _jbox* const one = box("sampler");
    Inspected shown(view, {one});
    // Returns the kind of the cell and leaves its options in the argument. On the way it checks
    // that the cell names the setting it belongs to.
    const auto cell_kind = [&](const char* name, long* options) {
        symbol* identity = nullptr;
        const long kind = jdataview_getcellcomponent(shown.x->table, "value"_sym, shown.row(name),
                                                     options, &identity);
        EXPECT_STREQ(identity->name, name);
        return kind;
    };
    for (const kind& k : s_kinds) {
        const std::string name = name_of(k);
        SCOPED_TRACE(name);
        long options = 0;
        ASSERT_NE(shown.row(name.c_str()), nullptr);
        EXPECT_EQ(cell_kind(name.c_str(), &options), k.cell);
        EXPECT_EQ(options, k.options);
        // Done after the first check, on the box and not on the row: the table has to notice by
        // itself, without being built again.
        object_attr_setdisabled(one, gensym(name.c_str()), 1);
        cell_kind(name.c_str(), &options);
        EXPECT_EQ(options, k.options | JCELL_DISABLED);
    }
    long options = 0;
    EXPECT_EQ(cell_kind("fontsize", &options), JCOLUMN_COMPONENT_TEXT);
    EXPECT_EQ(options, JCELL_TEXT_MENU);
    // The last argument is false where the patcher itself is inspected, and true or left out for
    // boxes.
    Inspected patcher(view, {document}, false);
    symbol* identity = nullptr;
    EXPECT_EQ(jdataview_getcellcomponent(patcher.x->table, "value"_sym, patcher.row("bgfillcolor"),
                                         &options, &identity),
              JCOLUMN_COMPONENT_COLOR);
    EXPECT_EQ(options, JCELL_COLOR_FILL);

    atom items[512];
    char* enabled = nullptr;
    long count = 0, ticked = 0;
    // The ticked item is an index into the menu. The sampler holds "word", the first of three,
    // hence 0.
    jdataview_getcellmenu(shown.x->table, "value"_sym, shown.row("of_enum_symbol"), &count, items,
                          &enabled, &ticked);
    EXPECT_EQ(describe(count, items), "sword sother l3");
    EXPECT_EQ(ticked, 0);
    // A word that isn't in the menu is taken all the same, and then no item is ticked, which is
    // -1.
    shown.set("of_enum_symbol", "unknown");
    jdataview_getcellmenu(shown.x->table, "value"_sym, shown.row("of_enum_symbol"), &count, items,
                          &enabled, &ticked);
    EXPECT_EQ(ticked, -1);
}

// Types into cells and looks at the atoms that arrive in the box. In the expected values the first
// letter is the type: f for float, l for long, s for symbol.
TEST_F(Inspector, TakesWhatIsTypedAsItIsMeant) {
    load_external("umenu");
    _jbox* const one = box("sampler");
    Inspected shown(view, {one});
    // The order matters, since a refused text must leave what the case before it set: "abc" finds
    // 250.5 and then 24. "007" must stay a symbol and keep its zeros. Three numbers for the
    // rectangle replace the first three, and the 20 that remains is the height from the default
    // record of box.
    const struct {
        const char *name, *typed, *value;
    } cases[] = {
        {"of__float64", "250,5", "f250.5"},
        {"of__float64", "abc", "f250.5"},
        {"fontsize", "24", "f24"},
        {"fontsize", "abc", "f24"},
        {"of__symbol", "my song", "smy song"},
        {"of__symbol", "007", "s007"},
        {"patching_rect", "10 10 50", "f10 f10 f50 f20"},
    };
    for (const auto& c : cases) {
        shown.set(c.name, c.typed);
        EXPECT_EQ(describe(one, c.name), c.value) << c.typed;
    }
    // A letter more in the last item leaves the others as they are.
    _jbox* const menu = box("umenu", R"({"items": ["\"007\"", ",", "\"\"", ",", "0.00000123", ",",
                                        "\"a b\"", ",", "c"], "itemsaremessages": 1})");
    // Showing the items and reading them back must lose nothing: not the quotes that keep "007" a
    // word, nor the empty item, nor the digits of 0.00000123. Only the last item may change, from
    // c to cd, so the new description is the old one with a d at its end.
    const std::string before = describe(menu, "items");
    Inspected items(view, {menu});
    EXPECT_EQ(items.text("items"), R"("007", "", 0.00000123, "a b", c)");
    items.set("items", (items.text("items") + "d").c_str());
    EXPECT_EQ(describe(menu, "items"), before + "d") << items.text("items");
}

// An attribute may bring a gettext method, and then the table must show its text in place of the
// plain number. The 1.5 is cut to a whole number there, which gives "1 m"; the usual text couldn't
// look like that.
TEST_F(Inspector, ShowsTextsThatAttributesWriteThemselves) {
    _jbox* const one = box("sampler");
    object_addattr_parse(one, "height", "float64"_sym, 0, "1.5");
    const auto in_metres = +[](void*, void* owner, long* size, char** text, long, long, long) {
        // The size counts the closing zero, so "1 m" needs 4 bytes. The memory comes from
        // sysmem_newptr because it is handed over to the caller.
        const std::string all =
            std::to_string((int)object_attr_getfloat(owner, "height"_sym)) + " m";
        *text = (char*)sysmem_newptr(*size = (long)all.size() + 1);
        strcpy(*text, all.c_str());
        return 0L;
    };
    // The method goes to the attribute of this one box, not to the box, and is in place before the
    // table is made.
    object_addmethod(object_attr_get(one, "height"_sym), (method)in_metres, "gettext", ATYPE_CANT,
                     0);
    Inspected shown(view, {one});
    EXPECT_EQ(shown.text("height"), "1 m");
}

// Changes the inspected objects of a living table by its attribute and expects the rows to follow.
// Going back to the slider must give exactly the rows of the beginning.
TEST_F(Inspector, ShowsOtherObjectsWhenItIsTold) {
    _jbox *const slider = box("slider"), *const button = box("button");
    Inspected shown(view, {slider});
    const std::string rows = shown.rows();
    atom other = object_atom(button);
    EXPECT_EQ(object_attr_setvalueof(shown.x, "inspectees"_sym, 1, &other), 0);
    EXPECT_EQ(shown.row("knobcolor"), nullptr);
    EXPECT_NE(shown.rows(), rows);
    // A symbol isn't an object, so the attribute must refuse it with a code other than zero.
    atom text = symbol_atom("slider");
    EXPECT_NE(object_attr_setvalueof(shown.x, "inspectees"_sym, 1, &text), 0);
    // Deletes the box that was shown last, so the table must forget it before it is given the
    // slider again.
    object_free(button);
    settle();
    other = object_atom(slider);
    object_attr_setvalueof(shown.x, "inspectees"_sym, 1, &other);
    EXPECT_EQ(shown.rows(), rows);
}

TEST_F(Inspector, SortsRowsByPlaceThenByLabel) {
    // Places 2 and 5 come first, counted from the top; between has no place and follows them; -1
    // counts from the end, so last closes the section.
    Inspected shown(view, {box("sampler")});
    EXPECT_NE(shown.rows().find("[Order] first second between last"), std::string::npos)
        << shown.rows();
}

// Rows for several boxes, the undo of a change to both, and the settings of an object that lies in
// a box.
TEST_F(Inspector, ShowsWhatSeveralBoxesHaveInCommonAndSetsAllInOneStep) {
    _jbox *const slider = box("slider"), *const button = box("button"),
                 *const object = box("newobj", R"({"text": "clerk"})");
    {
        // Only the slider has a knobcolor, so the mixed table must leave it out. The table of the
        // slider alone proves that the row exists at all.
        Inspected one(view, {slider}), mixed(view, {slider, button});
        EXPECT_NE(one.row("knobcolor"), nullptr);
        EXPECT_NE(one.row("varname"), nullptr);
        EXPECT_EQ(mixed.row("knobcolor"), nullptr);
        EXPECT_EQ(mixed.row("varname"), nullptr) << "names are unique";
        const std::string before = describe(button, "bgcolor");
        mixed.set("bgcolor", "1. 0. 0. 1.");
        EXPECT_EQ(describe(slider, "bgcolor"), "f1 f0 f0 f1");
        EXPECT_EQ(describe(button, "bgcolor"), "f1 f0 f0 f1");
        // One undo has to restore both boxes; that nothing else can be undone afterwards shows
        // that the two changes weren't recorded separately.
        jpatchercontroller_undo(controller());
        EXPECT_EQ(describe(button, "bgcolor"), before);
        EXPECT_FALSE(jpatchercontroller_canundo(controller()));
    }
    // This table mixes two owners: wage belongs to the clerk inside the box and patching_rect to
    // the box around it. The flag objectlevel tells them apart.
    Inspected inner(view, {object});
    ASSERT_NE(inner.row("wage"), nullptr) << "the setting of the object in the box";
    EXPECT_TRUE(inner.row("wage")->objectlevel);
    EXPECT_FALSE(inner.row("patching_rect")->objectlevel);
    inner.set("wage", "250");
    // The description begins with the letter of the type, which the cell doesn't show: "l250" is
    // compared as "250".
    EXPECT_EQ(inner.text("wage"), describe(jbox_get_object(object), "wage").substr(1));
}

// Sends a hundred values between a begin and an end, as a drag in a cell does. The history must
// keep one step that leads back to the value before the first of them.
TEST_F(Inspector, MakesOneStepOfADrag) {
    _jbox* const slider = box("slider");
    Inspected shown(view, {slider});
    attreditor* const row = shown.row("thickness");
    ASSERT_NE(row, nullptr);
    const std::string before = describe(slider, "thickness");
    // Opens the step and must be matched by the end below with the same column and row.
    jdataview_begincellchange(shown.x->table, "value"_sym, row);
    for (long i = 1; i <= 100; ++i) {
        atom a;
        atom_setlong(&a, i);
        jdataview_setcellvalue(shown.x->table, "value"_sym, row, 1, &a);
    }
    jdataview_endcellchange(shown.x->table, "value"_sym, row);
    // The value to revert to must be the one from before the drag, not one on the way. The + 1
    // skips the letter of the type in the description.
    EXPECT_EQ(atom_getlong(row->revert->data()), atol(before.c_str() + 1));
    jpatchercontroller_undo(controller());
    EXPECT_EQ(describe(slider, "thickness"), before);
    EXPECT_FALSE(jpatchercontroller_canundo(controller()));
}

// The slider becomes a parameter before the table is made, so the rows for parameters are there
// from the start.
TEST_F(Inspector, ShowsHowAControlBeginsWithAValue) {
    _jbox* const slider = box("slider");
    object_attr_setlong(slider, "parameter_enable"_sym, 1);
    Inspected shown(view, {slider});
    ASSERT_NE(shown.row("parameter_enable"), nullptr);
    EXPECT_TRUE(shown.row("parameter_enable")->basic); // or nobody could switch it off there
    attreditor* const initial = shown.row("_parameter_initial_enable");
    ASSERT_NE(initial, nullptr) << shown.rows();
    char* text = nullptr;
    // The clue is asked for in the name column, and only a part of its wording is checked, so the
    // rest may be rewritten freely.
    jdataview_getcellclue(shown.x->table, "name"_sym, initial, &text);
    EXPECT_NE(std::string(text ? text : "").find("initial value"), std::string::npos) << text;
}

// Hides, shows, adds and deletes settings of the boxes behind the table's back, then deletes the
// boxes themselves.
TEST_F(Inspector, FollowsItsObjects) {
    _jbox *const slider = box("slider"), *const other = box("slider");
    Inspected shown(view, {slider, other});
    // Waits first, because the table takes up changes later than they are made. The space before
    // the name keeps a name from being found at the end of a longer one.
    const auto has = [&](const char* name) {
        settle();
        return shown.rows().find(std::string(" ") + name) != std::string::npos;
    };
    EXPECT_TRUE(has("knobcolor"));
    // Hiding the setting in one of the two sliders is enough to take its row away.
    object_attr_setinvisible(slider, "knobcolor"_sym, 1);
    EXPECT_FALSE(has("knobcolor"));
    object_attr_setinvisible(slider, "knobcolor"_sym, 0);
    EXPECT_TRUE(has("knobcolor"));
    atom five;
    atom_setlong(&five, 5);
    // Only the first slider gets this one, and yet a row is expected: a setting that was added to
    // a single object is shown even though the other box lacks it.
    object_addattr_atoms(slider, "mine", "long"_sym, 0, 1, &five);
    EXPECT_TRUE(has("mine"));
    object_deleteattr(slider, "mine"_sym);
    EXPECT_FALSE(has("mine"));
    // From here the table has nothing to show. It must be empty at once, without waiting, and
    // choosing a tab afterwards must not bring back rows of boxes that are gone.
    object_free(slider);
    object_free(other);
    EXPECT_EQ(shown.rows(), "");
    jinspector_selectview(shown.x, VIEW_ALL);
    EXPECT_EQ(shown.rows(), "");
}

// With several boxes, whether a row can be used follows the first one alone.
TEST_F(Inspector, DisablesTheRowsOfTheFirstOfSeveralBoxes) {
    _jbox *const first = box("sampler"), *const other = box("sampler");
    Inspected shown(view, {first, other});
    ASSERT_NE(text_in_cell(shown, "second"), "(none)"); // which makes room for all rows
    // Each step builds on the one before it. The third enables the other box while the first is
    // still disabled, so the row must stay disabled.
    const struct {
        _jbox* box;
        long disabled;
        bool enabled; // the row
    } steps[] = {{other, 1, true}, {first, 1, false}, {other, 0, false}, {first, 0, true}};
    for (const auto& step : steps) {
        object_attr_setdisabled(step.box, "second"_sym, step.disabled);
        settle();
        // Looked up again in each step, because a change may have replaced the component.
        const juce::Component* const cell =
            cell_of(*jdataview_firstview(shown.x->table), "value", (long)shown.row("second"));
        ASSERT_TRUE(cell);
        // The step is a reference into the array, so the difference of the addresses is its index,
        // which tells which step failed.
        EXPECT_EQ(cell->isEnabled(), step.enabled) << &step - steps;
    }
}

// Each name is set twice and undone once, so the first text must come back. It is read from the
// cell, because the parameter may be right again while its cell still shows the old text.
TEST_F(Inspector, ShowsTheSettingsOfAParameterThatUndoPutsBack) {
    _jbox* const slider = box("slider");
    object_attr_setlong(slider, "parameter_enable"_sym, 1);
    Inspected shown(view, {slider});
    const auto seen = [&](const char* name) { return text_in_cell(shown, name); };
    for (const char* const name : {"_parameter_longname", "_parameter_shortname"}) {
        shown.set(name, "first");
        shown.set(name, "second");
        EXPECT_EQ(seen(name), "second");
        jpatchercontroller_undo(controller());
        EXPECT_EQ(seen(name), "first");
    }
}

// Setting one row here changes the text of another, and the cell of that other row must show it
// without being touched.
TEST_F(Inspector, ShowsWhatOneSettingOfAParameterMakesOfTheOthers) {
    _jbox* const slider = box("slider");
    object_attr_setlong(slider, "parameter_enable"_sym, 1);
    Inspected shown(view, {slider});
    EXPECT_EQ(text_in_cell(shown, "_parameter_range"), "0 127");
    // A slider of 12 values that begins with 0 ends at 11, so the range follows the size by one
    // less.
    shown.set("size", "12");
    EXPECT_EQ(text_in_cell(shown, "_parameter_range"), "0 11");
    jbox_set_varname(slider, "volume"_sym);
    // Once the names are linked the long name takes over the varname, both the one that is there
    // already and the one that is set later.
    shown.set("_parameter_linknames", "1");
    EXPECT_EQ(text_in_cell(shown, "_parameter_longname"), "volume");
    shown.set("varname", "loudness");
    EXPECT_EQ(text_in_cell(shown, "_parameter_longname"), "loudness");
}

// The search goes through labels as well as names and doesn't mind capitals: "KNOB" finds both
// knobshape and knobcolor, in two sections.
TEST_F(Inspector, FindsLabelsAndNames) {
    Inspected shown(view, {box("slider")});
    const struct {
        const char *text, *found;
    } cases[] = {
        {"KNOB", "[Appearance] knobshape [Color] knobcolor"},
        {"background color", "[Color] bgcolor"}, // a label
        {"bgcol", "[Color] bgcolor"},            // a name
        {"nothing of that kind", ""},
    };
    for (const auto& c : cases) {
        // The tab is chosen again after each new text, so that the rows are built with it.
        jinspector_setsearch(shown.x, c.text);
        jinspector_selectview(shown.x, VIEW_ALL);
        EXPECT_EQ(shown.rows(), c.found) << c.text;
    }
    // Still speaks of the last case above, whose text is the current search; that case has to stay
    // the last.
    EXPECT_STREQ(jdataview_getemptytext(shown.x->table),
                 "No setting is called “nothing of that kind”.");
}

// Follows one colour through its states while the same row pointer stays in use: changed twice,
// frozen at 0.25, changed to white, put back to the frozen value, thawed and reverted.
TEST_F(Inspector, RevertsFreezesAndNamesFrozenValues) {
    _jbox* const slider = box("slider");
    Inspected shown(view, {slider});
    attreditor* const row = shown.row("bgcolor");
    const std::string before = describe(slider, "bgcolor");
    EXPECT_FALSE(attreditor_changed(row));
    shown.set("bgcolor", "0.5 0. 0. 1.");
    // A second change before the revert, because the row must remember the value from before both
    // of them and not the 0.5 in between.
    shown.set("bgcolor", "0.25 0. 0. 1.");
    EXPECT_TRUE(attreditor_changed(row));
    jinspector_tool_freeze(shown.x, row, 1);
    EXPECT_EQ(shown.text("bgcolor", "name"), "Background Color {0.25 0. 0. 1.}");
    // Frozen and current value now differ, which is what deviating means here. Setting the frozen
    // value again must bring back 0.25, not the value from before the first change.
    shown.set("bgcolor", "1. 1. 1. 1.");
    EXPECT_TRUE(objectlist_attr_anyfrozen_deviating(row->list, row->name));
    jinspector_tool_settofrozenvalue(shown.x, row);
    EXPECT_EQ(describe(slider, "bgcolor"), "f0.25 f0 f0 f1");
    jinspector_tool_freeze(shown.x, row, 0);
    EXPECT_EQ(shown.text("bgcolor", "name"), "Background Color");
    // Reverting must restore more than the numbers: the colour has to be inherited again and not
    // become a fixed copy of the same value.
    jinspector_tool_revert(shown.x, row);
    EXPECT_EQ(describe(slider, "bgcolor"), before);
    EXPECT_TRUE(object_attr_getinherited(slider, "bgcolor"_sym)); // the patcher's, as it was
    // With two boxes in the table the row keeps no single value to go back to.
    Inspected both(view, {slider, box("slider")});
    EXPECT_TRUE(both.row("bgcolor")->revert->empty());
}

// One may be in the sidebar, the other in a window of its own.
TEST_F(Inspector, ShowsWhatAnotherOneFreezes) {
    // Freezes in one table and expects the other, on the same slider, to show the new name and to
    // paint it again.
    _jbox* const slider = box("slider");
    Inspected first(view, {slider}), second(view, {slider});
    ASSERT_NE(text_in_cell(second, "size"), "(none)"); // which makes room for all rows
    juce::Component& table = *jdataview_firstview(second.x->table);
    juce::Component* const around = table.getParentComponent();
    around->removeChildComponent(&table); // which would cut off what is to be painted
    ASSERT_NE(shown_again(table), "");
    // Each round turns the state round, so the name must differ from the one read at its
    // beginning. The second check is for places that have changed but weren't marked for painting.
    for (const long on : {1, 0, 1}) {
        const std::string before = second.text("size", "name");
        jinspector_tool_freeze(first.x, first.row("size"), on);
        settle();
        EXPECT_NE(second.text("size", "name"), before);
        EXPECT_EQ(unpainted(table), "");
    }
    // Puts the table back under the parent it was taken from before the inspectors are closed.
    around->addAndMakeVisible(table);
}

// Whichever of them it is.
TEST_F(Inspector, TellsWhatOnlyOneOfSeveralBoxesHasFrozen) {
    // Freezes the colour of one box by a table of its own and asks the table of both. The loop
    // does it for the first and for the last, so looking at one end of the list only would fail.
    _jbox *const first = box("slider"), *const last = box("slider");
    Inspected both(view, {first, last});
    // Fetches the row again on each call and puts two answers into one word or two. The part about
    // the change is asked for independently of the first.
    const auto state = [&] {
        attreditor* const row = both.row("bgcolor");
        return std::string(objectlist_attr_anyfrozen(row->list, row->name) ? "frozen" : "free") +
               (objectlist_attr_anyfrozen_deviating(row->list, row->name) ? ", changed" : "");
    };
    EXPECT_EQ(state(), "free");
    for (_jbox* const one : {first, last}) {
        Inspected alone(view, {one});
        jinspector_tool_freeze(alone.x, alone.row("bgcolor"), 1);
        EXPECT_EQ(state(), "frozen");
        alone.set("bgcolor", "0.5 0. 0. 1.");
        EXPECT_EQ(state(), "frozen, changed");
        // Thawing leaves the changed colour in the box. The state must be free all the same, since
        // only a frozen value can be deviated from, and the next round relies on it.
        jinspector_tool_freeze(alone.x, alone.row("bgcolor"), 0);
        EXPECT_EQ(state(), "free");
    }
}

// Whose value is an object that holds the text.
TEST_F(Inspector, RevertsAndComparesTexts) {
    // The same questions as for colours, on a value that is a string object. They have to be
    // answered by the text in it.
    Inspected shown(view, {box("markup", R"({"text": "before"})")});
    attreditor* const row = shown.row("text");
    EXPECT_FALSE(attreditor_changed(row));
    jinspector_tool_freeze(shown.x, row, 1);
    // Nothing was edited since the freeze, so the frozen text and the current one must count as
    // equal.
    EXPECT_FALSE(objectlist_attr_anyfrozen_deviating(row->list, row->name));
    shown.set("text", "after");
    EXPECT_TRUE(attreditor_changed(row));
    EXPECT_TRUE(objectlist_attr_anyfrozen_deviating(row->list, row->name));
    jinspector_tool_revert(shown.x, row);
    EXPECT_EQ(shown.text("text", "value"), "before");
}

// Covers a setting of a box and one of the object inside a box, each frozen and thawed.
TEST_F(Inspector, KeepsRowsThatAreFrozen) {
    for (const auto& [target, name] :
         {std::pair(box("slider"), "bgcolor"), {box("newobj", R"({"text": "clerk"})"), "wage"}}) {
        Inspected shown(view, {target});
        for (const long on : {1, 0}) {
            // Clears the mark in each round, so that the check below can only be met by the
            // freezing or thawing that follows.
            jpatcher_marksaved(document);
            EXPECT_FALSE(jpatcher_getdirty(document));
            jinspector_tool_freeze(shown.x, shown.row(name), on);
            EXPECT_TRUE(jpatcher_getdirty(document)) << name; // the file keeps it
            settle();
            EXPECT_NE(shown.row(name), nullptr) << name;
        }
    }
}

// Gives a setting of two boxes its standard value with the tool, and undoes that for both at once.
// One setting takes its standard from a style, the other has a plain one.
TEST_F(Inspector, ResetsSeveralBoxesInOneStep) {
    "#P"_sym->thing = document; // whose colours they follow
    // Made while #P names the document and made alike, so the value of the first before any change
    // serves as the standard of both.
    _jbox *const one = box("slider"), *const other = box("slider");
    "#P"_sym->thing = nullptr;
    Inspected both(view, {one, other});
    for (const auto& [name, changed] : {std::pair("bgcolor", "1. 0. 0. 1."), // follows a style
                                        {"thickness", "77"}}) {
        SCOPED_TRACE(name);
        const std::string before = describe(one, name);
        both.set(name, changed);
        const std::string after = describe(one, name);
        EXPECT_NE(after, before);
        // Without this the reset would join the change before it, and the undo below would lead to
        // the value before both instead of the one after the change.
        systimer_settime(systimer_gettime() + 1000); // quick changes of one kind are one step
        jinspector_tool_default(both.x, both.row(name));
        EXPECT_EQ(describe(one, name), before);
        EXPECT_EQ(describe(other, name), before);
        jpatchercontroller_undo(controller());
        EXPECT_EQ(describe(one, name), after);
        EXPECT_EQ(describe(other, name), after);
    }
}

// The setting belongs to the clerk and not to its box, yet pasting must reach it and must be
// undone by the patcher's history as for a box.
TEST_F(Inspector, PastesIntoTheObjectInABox) {
    _jbox* const object = box("newobj", R"({"text": "clerk"})");
    Inspected shown(view, {object});
    const std::string before = shown.text("wage");
    _dictionary* const d = parse(R"({"wage": 250})");
    // The list comes from the row, so the paste goes to the same objects that typing in the cell
    // would change.
    objectlist_apply(shown.row("wage")->list, "wage"_sym, d);
    EXPECT_EQ(shown.text("wage"), "250");
    jpatchercontroller_undo(controller());
    EXPECT_EQ(shown.text("wage"), before);
    object_free(d);
}

// Pastes records into settings of other names. An entry with the setting's own name is taken as it
// is; otherwise an entry must suit the kind of setting.
TEST_F(Inspector, PastesWhatFits) {
    _jbox* const target = box("sampler");
    // A null result means that the box must stay as it was. Four numbers fit a colour and three
    // don't; 1 fits a switch and 2 doesn't, unless it comes under the switch's own name. In the
    // last case the number is passed over and the word found.
    const struct {
        const char *name, *json, *result;
    } cases[] = {
        {"of_rgba_float64", R"({"bgcolor": [0.5, 0.25, 0, 1]})", "f0.5 f0.25 f0 f1"},
        {"of_rgba_float64", R"({"size": [3, 4, 5]})", nullptr},
        {"of_onoff_long", R"({"other": 1})", "l1"},
        {"of_onoff_long", R"({"other": 2})", nullptr},
        {"of_onoff_long", R"({"of_onoff_long": 2})", "l2"}, // its own, whatever it is
        {"of__symbol", R"({"other": 2, "word": "new"})", "snew"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.json);
        // Read anew in each case. The undo below takes every successful paste back, so the cases
        // don't build on each other.
        const std::string before = describe(target, c.name);
        _dictionary* const d = parse(c.json);
        objectlist* const list = objectlist_new(1, (void**)&target);
        objectlist_apply(list, gensym(c.name), d);
        EXPECT_EQ(describe(target, c.name), c.result ? c.result : before);
        // Only a paste that was taken made a step; where nothing fitted there is none to undo.
        if (c.result) {
            jpatchercontroller_undo(controller());
            EXPECT_EQ(describe(target, c.name), before);
        }
        object_free(list);
        object_free(d);
    }
}

// What one box sends may delete the next one, and put another in its place.
TEST_F(Inspector, ChangesOnlyWhatWasInspected) {
    // Typing and pasting must both cope with a list of boxes that changes while it is being gone
    // through.
    for (const bool pastes : {false, true}) {
        SCOPED_TRACE(pastes ? "pasted" : "set");
        _jbox *const first = box("sampler"), *const last = box("sampler");
        _jbox *next = box("sampler"), *made = nullptr;
        // Runs when the first box tells of its change, while the others are still waiting for
        // theirs. Once next is null, further messages do nothing, so the exchange happens once.
        Listener listener([&](symbol* message, void*, void*) {
            if (message != "attr_modified"_sym || !next)
                return;
            // next is set to null before the box is freed, so a message sent during the deletion
            // can't lead here a second time. The box made afterwards may even get the address of
            // the old one.
            object_free(std::exchange(next, nullptr));
            made = box("sampler");
        });
        Inspected shown(view, {first, next, last});
        listener.attach(first);
        if (pastes) {
            _dictionary* const d = parse(R"({"of__long": 7})");
            objectlist_apply(shown.row("of__long")->list, "of__long"_sym, d);
            object_free(d);
        } else {
            shown.set("of__long", "7");
        }
        // Describes the box made by the listener too, so it may be called only after the check
        // that there is one.
        const auto values = [&] {
            return describe(first, "of__long") + describe(made, "of__long") +
                   describe(last, "of__long");
        };
        ASSERT_TRUE(made);
        // The new box in the middle must keep its 0, as it wasn't among those inspected. The last
        // one must still get its 7, so the work may not stop at the deleted box.
        EXPECT_EQ(values(), "l7l0l7");
        // The undo must bring back the first and the last box and again leave the new one alone.
        jpatchercontroller_undo(controller());
        EXPECT_EQ(values(), "l0l0l0");
    }
}

// A record spreads a gradient over several entries that begin with the setting's name. Pasting
// must gather them into a single value.
TEST_F(Inspector, PastesGradients) {
    Inspected shown(view, {document}, false);
    const std::string before = describe(document, "bgfillcolor");
    // Holds a plain colour beside the parts of the gradient; the type says which of them counts,
    // so the result must not be just the blue.
    _dictionary* const d = parse(R"({"bgfillcolor": [0, 0, 1, 1], "bgfillcolor_type": "gradient",
        "bgfillcolor_color1": [0, 0, 1, 1], "bgfillcolor_color2": [1, 0, 0, 1],
        "bgfillcolor_angle": 90, "bgfillcolor_proportion": 0.5})");
    objectlist_apply(shown.row("bgfillcolor")->list, "bgfillcolor"_sym, d);
    object_free(d);
    long count = 0;
    atom* value = nullptr;
    object_attr_getvalueof(document, "bgfillcolor"_sym, &count, &value);
    // A gradient is one atom that holds a dictionary, whereas a plain colour would be four
    // numbers. The cast below depends on this check.
    ASSERT_TRUE(count == 1 && atomisdictionary(value)) << describe(count, value);
    _fillspec fill{};
    fillspec_fromdictionary(&fill, (_dictionary*)atom_getobj(value));
    sysmem_freeptr(value);
    EXPECT_EQ(fill.gradient, 1);
    // Only the second colour has a red of 1, so this also tells that the two weren't exchanged.
    EXPECT_EQ(fill.color2.red, 1);
    EXPECT_EQ(fill.angle, 90);
    jpatchercontroller_undo(controller());
    EXPECT_EQ(describe(document, "bgfillcolor"), before);
}

// Takes an added setting through its whole life: made, given a value, renamed and removed, then
// back by two undos and forward by two redos.
TEST_F(Inspector, AddsRenamesAndRemovesSettingsOfOneObject) {
    _jbox* const slider = box("slider");
    Inspected shown(view, {slider});
    // The names are numbered from 1, and the second call must skip the one that is taken by the
    // first.
    attreditor* const first = jinspector_tool_addinstance(shown.x);
    attreditor* const second = jinspector_tool_addinstance(shown.x);
    EXPECT_STREQ(first->name->name, "untitled_attr_1");
    EXPECT_STREQ(second->name->name, "untitled_attr_2");
    _dictionary* const record = dictionary_new(); // keeps also what has no value yet
    object_method(slider, "appendtodictionary"_sym, record);
    void* own = nullptr;
    // What was added to a single object is saved under an entry of its own. The second setting
    // never had a value, and its name must be there nevertheless.
    dictionary_getdictionary(record, "instance_attributes"_sym, &own);
    EXPECT_TRUE(own && dictionary_hasentry((_dictionary*)own, second->name));
    object_free(record);
    auto* const controller = (jpatchercontroller*)jpatcher_get_controller(jbox_get_patcher(slider));
    // Moves the end of the last step far into the past. It is called before each change that an
    // undo must take back by itself.
    const auto wait = [=] { controller->endtime = -1e9; }; // quick changes are one step
    wait();
    shown.set("untitled_attr_1", "7 eight");
    wait();
    atom name;
    atom_setsym(&name, "mine"_sym);
    // A setting is renamed by writing into its name column. The row is looked up by its new name
    // from here on, and the old pointer isn't used again.
    jdataview_setcellvalue(shown.x->table, "name"_sym, first, 1, &name);
    settle();
    EXPECT_EQ(shown.row("untitled_attr_1"), nullptr);
    // The value moves along to the new name, with the types it had: a number and a word.
    EXPECT_EQ(describe(slider, "mine"), "l7 seight");
    EXPECT_EQ(shown.text("mine"), "7 eight");
    EXPECT_TRUE(object_attr_saveable(slider, "mine"_sym)); // it isn't in italics
    wait();
    jinspector_tool_removeinstance(shown.x, shown.row("mine"));
    EXPECT_EQ(object_attr_get(slider, "mine"_sym), nullptr);
    EXPECT_EQ(shown.row("mine"), nullptr);
    // Each was a step.
    jpatchercontroller_undo(controller);
    settle();
    EXPECT_EQ(describe(slider, "mine"), "l7 seight");
    EXPECT_EQ(shown.text("mine"), "7 eight");
    jpatchercontroller_undo(controller);
    settle();
    EXPECT_EQ(describe(slider, "untitled_attr_1"), "l7 seight");
    EXPECT_EQ(shown.row("mine"), nullptr);
    // Two redos repeat the renaming and the removal, so neither name may exist afterwards.
    jpatchercontroller_redo(controller);
    jpatchercontroller_redo(controller);
    settle();
    EXPECT_EQ(object_attr_get(slider, "mine"_sym), nullptr);
    EXPECT_EQ(object_attr_get(slider, "untitled_attr_1"_sym), nullptr);
    jinspector_tool_removeinstance(shown.x, shown.row("bgcolor")); // the class's stays
    EXPECT_NE(object_attr_get(slider, "bgcolor"_sym), nullptr);
}

// A new one, or another name, mustn't take the place of what a box has.
TEST_F(Inspector, LeavesTheSettingsThatOnlyOneOfSeveralBoxesHas) {
    // One of two sliders already has an added setting. Adding to both, or renaming what was added,
    // must not overwrite it.
    _jbox *const one = box("slider"), *const other = box("slider");
    {
        Inspected alone(view, {other});
        jinspector_tool_addinstance(alone.x);
        alone.set("untitled_attr_1", "5");
    }
    Inspected both(view, {one, other});
    // The number 1 is free in the first box but not in the other, so a name is usable only if no
    // box in the list has it.
    attreditor* const row = jinspector_tool_addinstance(both.x);
    EXPECT_STREQ(row->name->name, "untitled_attr_2");
    EXPECT_EQ(describe(other, "untitled_attr_1"), "l5");

    DataViewComponent* const table = jdataview_firstview(both.x->table);
    ASSERT_NE(table, nullptr);
    // Makes room for all rows, because the names are typed into real cells below.
    table->setSize(400, 5000);
    settle();
    // Finds the cell anew each time it is needed, since ending an edit may replace it.
    const auto cell = [&] { return cell_of(*table, "name", (long)row); };
    // One name that the other box added, one that the class has, and an empty one: all must be
    // refused, and the cell must return to the old name.
    for (const char* const taken : {"untitled_attr_1", "bgcolor", ""}) {
        ASSERT_NE(cell(), nullptr);
        cell()->edit();
        ASSERT_NE(cell()->getTextEditor(), nullptr) << taken;
        // Goes the way a user does, by the editor in the cell and the return key, so it also shows
        // what the cell does with the refused text.
        cell()->getTextEditor()->setText(taken, true);
        cell()->getTextEditor()->keyPressed(juce::KeyPress(juce::KeyPress::returnKey));
        settle();
        const auto* const label = dynamic_cast<juce::Label*>(cell()->findChildWithID("text"));
        ASSERT_NE(label, nullptr);
        EXPECT_EQ(label->getText(), "untitled_attr_2") << taken;
    }
    EXPECT_EQ(describe(other, "untitled_attr_1"), "l5");

    // Gives the two boxes different values under one name. After the renaming each must have its
    // own, which a rename that copied the value of the first box would fail.
    object_attr_setlong(one, "untitled_attr_2"_sym, 7);
    object_attr_setlong(other, "untitled_attr_2"_sym, 8);
    atom name = symbol_atom("mood");
    jdataview_setcellvalue(both.x->table, "name"_sym, row, 1, &name);
    EXPECT_EQ(describe(one, "mood") + describe(other, "mood"), "l7l8");
}

// Dropping a row on a box must make a message box with the setting's name and a $1, and connect it
// to that box.
TEST_F(Inspector, MakesTheMessageThatSetsADroppedSetting) {
    _jbox* const slider = box("slider");
    Inspected shown(view, {slider});
    _patcherview* const around = show(document);
    // Unlocked, because the drop edits the patcher.
    patcherview_set_locked(around, 0);
    // The message goes to the row that is dragged; the box under the mouse and the view are its
    // arguments.
    object_method(shown.row("bgcolor"), "dropaction"_sym, slider, around);
    _jpatchline* const cord = (_jpatchline*)jpatcher_get_firstline(document);
    ASSERT_NE(cord, nullptr);
    // The cord leads from the new message to the slider, so the message is found as its first end.
    void* const message = jpatchline_get_box1(cord);
    EXPECT_EQ(jpatchline_get_box2(cord), slider);
    EXPECT_STREQ((const char*)object_method(((_jbox*)message)->textfield, "getptr"_sym),
                 "bgcolor $1");
    // The message and its cord must come and go together, in one undo.
    jpatchercontroller_undo(controller());
    EXPECT_EQ(jpatcher_get_firstline(document), nullptr);
}

// Drops a row on the patcher instead of a box, which makes an attrui for it.
TEST_F(Inspector, MakesAControlOfADroppedSettingInOneStep) {
    load_external("attrui");
    _jbox* const slider = box("slider");
    Inspected shown(view, {slider});
    _patcherview* const around = show(document);
    patcherview_set_locked(around, 0);
    _jdrag* const drag = jdrag_new();
    // The row itself is the source of the drag, so the patcher can learn from it which setting of
    // which object is meant.
    jdrag_addsource(drag, shown.row("bgcolor"), nullptr);
    object_method(document, "drag_attr_attrui"_sym, drag, 0L, around, nullptr);
    const void* const made = jpatcher_get_lastobject(document);
    EXPECT_NE(made, slider);
    // After one undo the slider must be the last object again and the history empty. Whatever else
    // came with the new box therefore belongs to the same step.
    jpatchercontroller_undo(controller());
    EXPECT_EQ(jpatcher_get_lastobject(document), slider);
    EXPECT_FALSE(jpatchercontroller_canundo(controller()));
}

// Listens to the inspector and not to the table. Other messages are left out, so the text below
// holds just the two kinds in the order they came.
TEST_F(Inspector, TellsWhetherARowIsSelected) {
    Inspected shown(view, {box("slider")});
    std::string told;
    Listener listener([&](symbol* message, void*, void*) {
        if (message == "selectedrow"_sym || message == "unselected"_sym)
            told += std::string(message->name) + " ";
    });
    listener.attach(shown.x);
    jdataview_selectcell(shown.x->table, "value"_sym, shown.row("thickness"));
    EXPECT_EQ(told, "selectedrow ");
    char* openness = nullptr;
    jdataview_getsectionopenness(shown.x->table, &openness);
    // Closes all sections, which spares the test from knowing where thickness stands. A selected
    // row that is no longer visible must be reported as unselected.
    std::fill_n(openness, jdataview_numsections(shown.x->table), (char)0);
    jdataview_setsectionopenness(shown.x->table, openness); // the row is hidden
    sysmem_freeptr(openness);
    EXPECT_EQ(told, "selectedrow unselected ");
}

// --- Whole results

namespace {

// Everything that the table can be asked about a row; what is as usual is left out.
std::string describe_row(const Inspected& shown, attreditor* row) {
    // Writes a line of facts about the row and then one for each of three columns. Since usual
    // answers are skipped, a new line or word in a stored file means that something stopped being
    // usual.
    _jdataview* const t = shown.x->table;
    std::string all =
        "  " + std::string(row->name->name) + " '" + row->label->name + "' in " +
        attreditor_category(row)->name + (row->order ? " at " + std::to_string(row->order) : "") +
        (row->basic ? " basic" : "") + (row->boxattribute ? " box's" : "") +
        (row->objectlevel ? " object's" : "") + (row->hasprototype ? " standard" : "") +
        (attreditor_canset(row) ? "" : " fixed") + (attreditor_changed(row) ? " changed" : "") +
        "\n";
    for (symbol* const column : {"attrname"_sym, "name"_sym, "value"_sym}) {
        std::string line;
        const auto add = [&](const std::string& what) { line += " " + what; };
        long options = 0, kind = 0, length = 0, count = 64, style = 0, alignment = 0, ticked = -1;
        symbol* argument = nullptr;
        char text[2048] = "", *enabled = nullptr, *clue = nullptr;
        jdataview_getcelltext(t, column, row, text, sizeof text);
        jdataview_getcelltextlength(t, column, row, &length);
        add("'" + std::string(text) + "'");
        // The length is noted only if it disagrees with the text, as it would for one that doesn't
        // fit into the 2048 bytes.
        if (length != (long)strlen(text))
            add("(" + std::to_string(length) + ")");
        kind = jdataview_getcellcomponent(t, column, row, &options, &argument);
        if (kind || options)
            add("cell " + std::to_string(kind) + " " + std::to_string(options));
        atom value[512];
        jdataview_getcellvalue(t, column, row, &count, value);
        const std::string atoms = describe(count, value);
        // The value column always tells its value. The others normally hold a symbol, the label
        // under "name" and the attribute's name under "attrname", and are mentioned only when they
        // hold something else.
        if (column == "value"_sym ||
            atoms != "s" + std::string(column == "name"_sym ? row->label->name : row->name->name))
            add("value " + atoms);
        const auto items = std::make_unique<atom[]>(512);
        jdataview_getcellmenu(t, column, row, &count, items.get(), &enabled, &ticked);
        if (count) {
            // Lists at most eight items, but gives the full count and the ticked index, so long
            // menus such as fonts don't fill the stored file.
            add("menu " + describe(std::min(count, 8L), items.get()) + " of " +
                std::to_string(count) + ", " + std::to_string(ticked));
            // Without an array of states there is nothing to report; with one, the indices of the
            // items that can't be chosen are written.
            for (long i = 0; enabled && i < count; ++i)
                if (!enabled[i])
                    add("not " + std::to_string(i));
        }
        sysmem_freeptr(enabled);
        atom* units = nullptr;
        jdataview_getcellunitsyms(t, column, row, &count, &units);
        if (count)
            add("units " + describe(count, units));
        sysmem_freeptr(units);
        _jrgba color{};
        jdataview_getcelltextcolor(t, column, row, &color);
        // Looks for a theme colour that equals the one of the cell and stops at the first. The
        // usual one ends the search without a word, so a second name for the same colour isn't
        // reported by mistake.
        for (const char* const known : {"zubwindow_posttext", "inspector_disabled_text", "iceice"})
            if (const _jrgba theme = theme_color(gensym(known)); jrgba_compare(&color, &theme)) {
                if (strcmp(known, "zubwindow_posttext"))
                    add(known);
                break;
            }
        jdataview_getcelltextstyle(t, column, row, &style, &alignment);
        if (style)
            add("style " + std::to_string(style));
        // Rounded, so that the stored text doesn't depend on fractions of a pixel.
        if (const double indent = jdataview_getcellindent(t, column, row); indent > 0)
            add("indent " + std::to_string(std::lround(indent)));
        if (const symbol* const characters = jdataview_getcellfilterval(t, column, row);
            characters && *characters->name)
            add("without " + std::string(characters->name));
        if (column == "value"_sym) {
            uint32_t* types = nullptr;
            char allocated = 0;
            jdataview_getcellfiletypes(t, column, row, &count, &types, &allocated);
            if (count)
                add(std::to_string(count) + " kinds of files");
            // The call says whether it allocated the list; only then is it ours to free.
            if (allocated)
                sysmem_freeptr(types);
            jdataview_getcellclue(t, column, row, &clue);
            // The first 30 characters are enough to tell clues apart, and a null one reads as
            // empty.
            add("clue '" + std::string(clue ? clue : "").substr(0, 30) + "'");
        }
        all += "    " + std::string(column->name) + line + "\n";
    }
    return all;
}

std::string describe_all(const Inspected& shown) {
    // Sorted by the text of the names, so two descriptions of one table can be compared line by
    // line whatever order the rows are kept in.
    std::map<std::string, attreditor*> rows;
    for (const auto& [name, row] : shown.x->parts->rows)
        rows[name->name] = row;
    std::string all;
    for (const auto& [name, row] : rows)
        all += describe_row(shown, row);
    return all;
}

} // namespace

// Of each kind of object: which settings there are, on which tabs, and what their cells offer.
TEST_F(Inspector, DescribesObjectsAsStored) {
    // Goes through the tabs, the categories and some searches for five selections of objects and
    // stores which rows appear. For boxes it then describes every row in full.
    _jbox* const typed = box("newobj", R"({"text": "clerk", "patching_rect": [10, 60, 50, 20]})");
    object_attr_setlong(jbox_get_object(typed), "wage"_sym, 0); // the class has it
    _jbox* const slider = box("slider");
    const std::pair<const char*, std::vector<void*>> cases[] = {
        {"one of each kind", {box("sampler")}},
        {"an object in a box", {typed}},
        {"a slider", {slider}},
        {"a slider and a comment", {slider, box("comment")}},
        {"a patcher", {document}},
    };
    std::string told;
    for (const auto& [what, objects] : cases) {
        // All cases but the patcher consist of boxes, which is what the last argument tells.
        Inspected shown(view, objects, objects[0] != document);
        told += std::string(what) + "\n";
        for (const long tab : {VIEW_BASIC, VIEW_RECENT, VIEW_ALL}) {
            jinspector_selectview(shown.x, tab);
            told += "  tab " + std::to_string(tab) + ": " + shown.rows() + "\n";
        }
        for (const char* const category : {"Color", "Name", "Value", "Nothing"}) {
            jinspector_selectcategory(shown.x, gensym(category));
            told += "  " + std::string(category) + ": " + shown.rows() + "\n";
        }
        // Leaves the category chosen last, so that the searches go through all settings.
        jinspector_selectview(shown.x, VIEW_ALL);
        for (const char* const search : {"size", "COLOR", "no such thing"}) {
            jinspector_setsearch(shown.x, search);
            jinspector_selectview(shown.x, VIEW_ALL);
            const char* const empty = jdataview_getemptytext(shown.x->table);
            told += "  with \"" + std::string(search) + "\": " + shown.rows() + "; " +
                    (empty ? empty : "") + "\n";
        }
        // Clears the search, or the descriptions that follow would be made under the last one,
        // which is meant to find nothing.
        jinspector_setsearch(shown.x, "");
        jinspector_selectview(shown.x, VIEW_ALL);
        // The patcher's rows are only listed by name above, not described.
        if (objects[0] != document)
            told += describe_all(shown);
    }
    expect_stored("tests/ui/inspector/objects.txt", told);
}

// The table around these rows.
TEST_F(Inspector, HasItsColumnsAsStored) {
    // Stores how the table itself is set up, once for a box and once for a patcher, without the
    // rows.
    _jbox* const slider = box("slider");
    std::string told;
    for (void* const each : {(void*)slider, (void*)document}) {
        const Inspected shown(view, {each}, each == slider);
        _jdataview* const t = shown.x->table;
        const std::string whole = described(t);
        told += each == slider ? "of a slider\n" : "of a patcher\n";
        // Keeps what comes before the first section, which is the part about the table and its
        // columns. If there were no section, the whole text would be kept.
        told += whole.substr(0, whole.find("  section"));
        told += "top line " + std::to_string(jdataview_getdrawheadertopline(t)) + ", bottom line " +
                std::to_string(jdataview_getdrawheaderbottomline(t)) + ", drags " +
                std::to_string(jdataview_getdragenabled(t)) + ", context " +
                (jdataview_getcontext(t) == each ? "itself" : "another") + ", clues of " +
                (shown.x->clueclass ? shown.x->clueclass->name : "nothing") + "\n";
    }
    expect_stored("tests/ui/inspector/columns.txt", told);
}

// What each tool, and each change by hand, leaves of the rows and of the undo history.
TEST_F(Inspector, ChangesRowsAsStored) {
    // Does one thing after another to a single sampler and stores, for each step, what became
    // different in the descriptions and whether undo and redo are possible.
    _jbox* const one = box("sampler");
    Inspected shown(view, {one});
    std::string told, before = describe_all(shown);
    // Looks the row up at the moment it is needed, since an earlier step may have removed or
    // replaced it.
    const auto row = [&](const char* name) { return shown.row(name); };
    // Each step starts from what the ones before it left, so inserting or moving one changes the
    // stored text of those that follow. The undo, for instance, takes back whatever was recorded
    // last.
    const std::pair<const char*, std::function<void()>> steps[] = {
        {"a colour is set", [&] { shown.set("of_rgba_float64", "0.1 0.2 0.3 1"); }},
        {"it is taken back", [&] { jinspector_tool_revert(shown.x, row("of_rgba_float64")); }},
        {"a number", [&] { shown.set("second", "12"); }},
        {"a bad one", [&] { shown.set("second", "twelve"); }},
        {"another", [&] { shown.set("first", "-3"); }},
        {"it is frozen", [&] { jinspector_tool_freeze(shown.x, row("first"), 1); }},
        {"and changed", [&] { shown.set("first", "4"); }},
        {"as it was frozen", [&] { jinspector_tool_settofrozenvalue(shown.x, row("first")); }},
        {"thawed", [&] { jinspector_tool_freeze(shown.x, row("first"), 0); }},
        {"the standard size",
         [&] {
             // Two calls in one step, so only what is left after both of them shows in the stored
             // text.
             shown.set("fontsize", "33");
             jinspector_tool_default(shown.x, row("fontsize"));
         }},
        {"a setting of its own", [&] { jinspector_tool_addinstance(shown.x); }},
        {"and another", [&] { jinspector_tool_addinstance(shown.x); }},
        {"with a value", [&] { shown.set("untitled_attr_1", "one 2 3.5"); }},
        {"the first goes",
         [&] { jinspector_tool_removeinstance(shown.x, row("untitled_attr_1")); }},
        {"what isn't its own stays",
         [&] { jinspector_tool_removeinstance(shown.x, row("second")); }},
        {"an undo", [&] { jpatchercontroller_undo(controller()); }},
        {"a redo", [&] { jpatchercontroller_redo(controller()); }},
        {"disabled", [&] { object_attr_setdisabled(one, "second"_sym, 1); }},
        {"enabled", [&] { object_attr_setdisabled(one, "second"_sym, 0); }},
        {"a value from elsewhere", [&] { object_attr_setlong(one, "between"_sym, 9); }},
    };
    for (const auto& [what, act] : steps) {
        act();
        // The table takes up some changes later than they are made; describing it without waiting
        // could credit them to the next step.
        settle();
        const std::string now = describe_all(shown);
        told += std::string(what) +
                (jpatchercontroller_canundo(controller()) ? ", can be undone" : "") +
                (jpatchercontroller_canredo(controller()) ? ", can be redone" : "") + "\n" +
                changes(before, now);
        // The next step is compared with this state and not with the beginning, so a difference is
        // reported once, where it arose.
        before = now;
        // What was posted during the step is stored along with it, so a new or vanished complaint
        // shows up as a difference too.
        if (const std::string lines = posted(); !lines.empty())
            told += "posted " + lines + "\n";
    }
    expect_stored("tests/ui/inspector/changes.txt", told);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
