/*
 * Drives the colour popup with simulated mouse events and menu choices, and checks what its owner
 * hears, what its boxes show and when it goes away. A small owner object holds the colours as
 * attributes and appends what it hears to one shared string, which the tests read and empty
 * through told(). The fixture makes a new owner for each test and opens popups beside a patcher
 * view; tests in which the popup goes by itself have to clear the fixture's pointer. Later tests
 * reach the popup through an attribute box and a table cell, and the last one checks the reading
 * of colour text without a popup.
 */
#include "app/settings/preferences.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "tests/externals/support/externals.h"
#include "tests/painted/components.h"
#include "tests/patcher/support/records.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/hand.h"
#include "tests/ui/tables/support/table.h"
#include "tests/view/support/view.h"
#include "ui/colour/colorpopup.h"
#include "ui/colour/colortext.h"
#include "ui/windows/JPopupHolderComponent.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/systemclip.h"
#include "zub/typedmess.h"

#include <cmath>
#include <functional>

namespace {

// Has colours, and writes down what the popup tells it.
struct colorowner {
    // The header comes first, so that a pointer to the owner can be used as a pointer to an
    // object.
    object header;
    void* obex;
    _fillspec fill;
    _jrgba pickercolor;
};

// Set once by make_owner_class() and used by every later SetUp().
zubclass* s_owner_class;
std::string s_told;

// Joins the entries with a comma, so that a test can compare a whole sequence and its order with
// one string, such as "begin, FF0000, end".
void tell(const std::string& what) {
    s_told += (s_told.empty() ? "" : ", ") + what;
}

// Gives six digits without alpha: a half transparent green still reads 00FF00, so tests of the
// opacity have to look at the alpha itself.
std::string text(const _jrgba& c) {
    char hex[16];
    snprintf(hex, sizeof hex, "%s", jgraphics_jrgba_tohexstring(c, 0));
    return hex;
}

// Holds the address of the fixture's owner pointer, not the owner, so that this pointer can be
// cleared too. Null means that the owner stays.
colorowner** s_leaving; // goes when it hears of a colour

void owner_updatecolor(colorowner*, const _jrgba* color) {
    tell(text(*color));
    // The inner exchange clears s_leaving, the outer one the fixture's pointer, and only then is
    // the owner freed. So it happens once, and TearDown() finds null and does not free the owner
    // again.
    if (s_leaving)
        object_free(std::exchange(*std::exchange(s_leaving, nullptr), nullptr));
}
void owner_colornotify(colorowner*, const symbol* what) {
    // Whatever is not the beginning of a transaction is written down as its end.
    tell(what == "colorwell_begintransaction"_sym ? "begin" : "end");
}
// Takes the fill as a whole: type, colours, angle and proportion arrive together, with no
// attribute set one by one.
void owner_set(colorowner* x, const _fillspec* fill) {
    x->fill = *fill;
}
void owner_get(colorowner* x, _fillspec* fill) {
    *fill = x->fill;
}
void owner_notify(colorowner*, symbol*, symbol* message, void*, void*) {
    // Other notifications leave no trace in the log, so the tests need not expect them.
    if (message == "popuphiding"_sym)
        tell("hiding");
}

void make_owner_class() {
    zubclass* const c = class_new("colorowner", nullptr, nullptr, sizeof(colorowner), nullptr, 0);
    // Tells the class where an instance keeps its obex pointer; SetUp() relies on it when it
    // enforces the obex.
    class_obexoffset_set(c, offsetof(colorowner, obex));
    // Each name stands for a whole colour: four float64 values from the offset on, in the order
    // red, green, blue, alpha. A change to the layout of _jrgba would have to be followed here.
    const std::pair<const char*, size_t> colors[] = {
        {"color", offsetof(colorowner, fill.color)},
        {"color1", offsetof(colorowner, fill.color1)},
        {"color2", offsetof(colorowner, fill.color2)},
        {"pickercolor", offsetof(colorowner, pickercolor)},
    };
    for (const auto& [name, offset] : colors)
        class_addrow(c, {.name = name, .type = "float64", .offset = (long)offset, .size = 4});
    // The fill type is one char laid over fill.gradient, so setting the attribute and writing the
    // field are the same thing.
    class_addrow(
        c, {.name = "filltype", .type = "char", .offset = offsetof(colorowner, fill.gradient)});
    const messagerow messages[] = {
        {"updatecolor", (method)owner_updatecolor},
        {"colornotify", (method)owner_colornotify},
        {"set", (method)owner_set},
        {"get", (method)owner_get},
        {"notify", (method)owner_notify},
    };
    class_addmessages(c, messages);
    // The popup is created from the same "nobox" name space, in open().
    class_register("nobox"_sym, c);
    s_owner_class = c;
}

// The popup is only ever reached through the pointers below. A helper such as at() or shown() does
// not check them, so a test has to call open() first and must only name boxes that the flags have
// brought about.
class ColorPopup : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        // The externals have to be there before the first popup is opened, since its boxes are
        // made from such classes.
        for (const char* name : {"comment", "filldemo", "slider", "sw2", "sw3", "sw4", "sw5"})
            load_external(name);
        // SetUp() runs for each test, but a class is registered once per process: the initializer
        // of a static local runs only the first time. The comma expression calls both functions
        // and yields true.
        static const bool made = (make_owner_class(), simpleprefs_init(), true);
        (void)made;
        owner = (colorowner*)object_alloc(s_owner_class);
        // Has to come before the next line, which writes through the mobex without asking whether
        // there is one.
        object_obex_enforce(owner);
        object_mobex_get(owner)->flags |= MOBEX_AUTOSTIMULATE; // as boxes do
        // Three different colours, blue for the plain one and red and green for the gradient, so
        // that the hex text shows which of them was used.
        owner->fill.color = {0, 0, 1, 1};
        owner->fill.color1 = {1, 0, 0, 1};
        owner->fill.color2 = {0, 1, 0, 1};
        owner->fill.proportion = 1;
        around = show(new_patcher());
        posted();
        // The log is static and outlives a test. What was said while things were set up is dropped
        // as well.
        s_told.clear();
    }

    // The popup goes before the owner it was given. The owner may be null by now, when a test let
    // it leave on its own.
    void TearDown() override {
        close();
        if (owner)
            object_free(owner);
        ViewTest::TearDown();
    }

    colorpopup* open(long flags, _rect at = {500, 300, 20, 20}) {
        popup = (colorpopup*)object_new("nobox"_sym, "colorpopup"_sym, owner, 4, flags);
        object_method(popup, "show"_sym, around, around, &at);
        // Drops what was told during the opening, so that a test starts with an empty log.
        told();
        return popup;
    }

    void close() {
        // The pointer is cleared before the object is freed. A second close(), as TearDown() makes
        // after a test's own, therefore frees nothing.
        if (popup)
            object_free(std::exchange(popup, nullptr));
        pass_time(0); // the patcher goes a little later
    }

    // At a place from 0 to 1 in the box.
    void at(popupbox box, double x, double y, void (*act)(_patcherview*, double, double)) {
        // The place is a share of the box, independent of its size: x of 1/3 in a box that begins
        // at 20 and is 180 wide gives 20 + 60 = 80.
        const _rect& r = popup->boxes[box]->patching_rect;
        act(popup->view, r.x + x * r.width, r.y + y * r.height);
    }
    // Gives press the plain signature that at() takes for its action.
    static void pressed(_patcherview* view, double x, double y) { press(view, x, y); }
    // Inside the class this name hides the free click(), which the tests call as ::click when a
    // component has to get the event and not the view.
    void click(popupbox box, double x, double y) {
        at(box, x, y, pressed);
        at(box, x, y, release);
    }

    std::string shown(popupbox box) const {
        const std::string all =
            (const char*)object_method(popup->boxes[box]->textfield, "getptr"_sym);
        // The text ends at the first two spaces in a row. Without them find() gives npos, and
        // substr() then keeps the whole text.
        return all.substr(0, all.find("  ")); // an arrow may follow
    }

    // All boxes, with what their records say, and the cords between them.
    std::string contents() const {
        // Boxes that the flags did not ask for are null and are left out, but the number before
        // each record stays its popupbox value. A new value in the middle of that enum therefore
        // changes the stored texts.
        std::string all;
        for (int i = 0; i < BOX_COUNT; ++i)
            if (_jbox* const box = popup->boxes[i]) {
                _dictionary* const d = dictionary_new();
                jbox_appendtodictionary(box, d);
                all += "  " + std::to_string(i) + (box->hidden ? " hidden " : " ") + json(d) + "\n";
                // The record is only needed for its JSON text, so it is freed within the same
                // round.
                object_free(d);
            }
        return all + "  " + cords_of(popup->patcher) + "\n";
    }

    // Reading empties the log, so each check sees only what came after the one before. A call
    // whose answer is ignored serves to forget.
    static std::string told() { return std::exchange(s_told, {}); }
    std::string color() const { return text(owner->fill.color); }

    colorowner* owner = nullptr;
    _patcherview* around = nullptr;
    colorpopup* popup = nullptr;
};

} // namespace

TEST_F(ColorPopup, HasItsSizeAlsoAtTheEdgesOfTheScreen) {
    if (!runs_on_display())
        return;
    // The popup is 204 wide and centred on the given rectangle: 500 + 10 - 102 = 408. It begins 4
    // below it, at 300 + 20 + 4 = 324. The caption adds 39 to the height and the fill row 26, so
    // both make 247 + 65 = 312. At the left it stops at 0, and at the right at 1076, as 1076 + 204
    // = 1280. When there is no room below, it ends where the rectangle begins: 700 - 247 = 453.
    const struct {
        long flags;
        _rect at;
        _rect wanted;
    } cases[] = {
        {0, {500, 300, 20, 20}, {408, 324, 204, 247}},
        {POPUP_CAPTION, {500, 300, 20, 20}, {408, 324, 204, 286}},
        {POPUP_FILL, {500, 300, 20, 20}, {408, 324, 204, 273}},
        {POPUP_CAPTION | POPUP_FILL, {500, 300, 20, 20}, {408, 324, 204, 312}},
        {0, {0, 300, 20, 20}, {0, 324, 204, 247}},
        {0, {1270, 300, 10, 20}, {1076, 324, 204, 247}},
        {0, {500, 700, 20, 20}, {408, 453, 204, 247}}, // above
    };
    std::string all;
    for (const auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.flags) + " " + std::to_string(c.at.x));
        const colorpopup* const x = open(c.flags, c.at); // closes the one before
        // Only the cases at the usual place are stored, one for each combination of flags; the
        // others differ in nothing but the place.
        if (c.at.x == 500 && c.at.y == 300)
            all += "flags " + std::to_string(c.flags) + "\n" + contents();
        _rect r{};
        patcherview_get_rect(x->view, &r);
        EXPECT_EQ(std::vector({r.x, r.y, r.width, r.height}),
                  std::vector({c.wanted.x, c.wanted.y, c.wanted.width, c.wanted.height}));
        EXPECT_TRUE(x->view->visible);
    }
    expect_stored("tests/ui/colour/popups.txt", all);
}

TEST_F(ColorPopup, MakesOneEditOfOneDragWithoutEcho) {
    if (!runs_on_display())
        return;
    open(0);
    // The strip runs through the hues: red at 0, green at a third, blue at two thirds. The press
    // and each drag tell one colour, and the release at the last place only ends the transaction.
    at(BOX_HUE, 0, 0.5, pressed);
    at(BOX_HUE, 1. / 3, 0.5, drag);
    at(BOX_HUE, 2. / 3, 0.5, drag);
    at(BOX_HUE, 2. / 3, 0.5, release);
    EXPECT_EQ(told(), "begin, FF0000, 00FF00, 0000FF, end");
    // The upper left corner of the field is white and the lower right one black.
    at(BOX_FIELD, 0, 0, pressed);
    at(BOX_FIELD, 1, 1, drag); // black: the next hue has to be seen again
    at(BOX_FIELD, 1, 1, release);
    EXPECT_EQ(told(), "begin, FFFFFF, 000000, end");
    // Black has no hue and no brightness, so changing nothing but the hue would leave it black.
    // The click has to give full green.
    click(BOX_HUE, 1. / 3, 0.5);
    EXPECT_EQ(told(), "begin, 00FF00, end");
    // The far end of the strip is the base colour at 0.4 of its strength: 0.4 * 255 = 102, which
    // is 66 in hex.
    click(BOX_VARIATIONS, 0.99, 0.5);
    EXPECT_EQ(told(), "begin, 006600, end");
    // The strip still starts from 00FF00 and not from the 006600 just chosen, otherwise the way
    // back would be lost.
    click(BOX_VARIATIONS, 0.01, 0.5); // of the same colour
    EXPECT_EQ(told(), "begin, 00FF00, end");
    click(BOX_OPACITY, 0.5, 0.5);
    EXPECT_EQ(told(), "begin, 00FF00, end");
    EXPECT_NEAR(owner->fill.color.alpha, 0.5, 0.02);
    // The expected text comes from the alpha that the owner got, since a click lands on a whole
    // pixel and need not give exactly one half.
    EXPECT_EQ(shown(BOX_OPACITYVALUE),
              std::to_string(std::lround(owner->fill.color.alpha * 100)) + "%");

    // Somebody else changes the colour: the popup shows it, and tells nothing.
    const _jrgba red{1, 0, 0, 1};
    object_attr_setjrgba(owner, "color"_sym, &red);
    // The attribute alone is not enough here: this notification is what makes the popup read the
    // colour again.
    object_notify(owner, "colorchanged"_sym, nullptr);
    EXPECT_EQ(told(), "");
    EXPECT_EQ(shown(BOX_OPACITYVALUE), "100%");
    // Dark red, not dark green, shows that the strip too has moved on to the new colour.
    click(BOX_VARIATIONS, 0.99, 0.5);
    EXPECT_EQ(told(), "begin, 660000, end");
    close();
    EXPECT_EQ(told(), "hiding");
}

TEST_F(ColorPopup, KeepsSwatchesInPalettesOfTheUser) {
    if (!runs_on_display())
        return;
    open(0);
    ASSERT_GE(colorpopup_palettecount(), 4);
    EXPECT_STREQ(colorpopup_palettename(0)->name, "user palette 1");
    // An empty swatch keeps the blue of the owner. The owner's own colour does not change, so it
    // hears nothing.
    click(BOX_CHOOSER, 0.05, 0.1); // empty: takes the present colour
    EXPECT_EQ(told(), "");
    // Another colour in between, so that the blue told by the next click can only come from the
    // swatch.
    click(BOX_HUE, 0, 0.5);
    told();
    click(BOX_CHOOSER, 0.05, 0.1);
    EXPECT_EQ(told(), "begin, 0000FF, end");
    // The next palette, and back; there is none before the first.
    click(BOX_NEXTCLICK, 0.5, 0.5);
    EXPECT_EQ(colorpopup_currentpaletteindex(), 1);
    // The first click goes from 1 to 0, and the other two have to stay there instead of going
    // below it or round to the end.
    for (int i = 0; i < 3; ++i)
        click(BOX_PREVIOUSCLICK, 0.5, 0.5);
    EXPECT_EQ(colorpopup_currentpaletteindex(), 0);
    // One that nobody may change.
    colorpopup_showpalette(popup, colorpopup_palettecount() - 1);
    EXPECT_TRUE(colorpopup_currentpaletteisreadonly());
    click(BOX_CHOOSER, 0.95, 0.9);
    EXPECT_EQ(told(), "");
    // The index of the palette belongs to no single popup, as the functions that read it take
    // none. It is put back for the tests that follow.
    colorpopup_showpalette(popup, 0);
    close();

    // What the next start finds.
    void* saved = nullptr;
    long count = 0, size = 0;
    atom *palettes = nullptr, *swatches = nullptr;
    // These are assertions because each step uses the pointer found by the one before.
    ASSERT_EQ(dictionary_getdictionary(simpleprefs_dictionary(), "userpalettes"_sym, &saved), 0);
    ASSERT_EQ(dictionary_getatoms((_dictionary*)saved, "palettes"_sym, &count, &palettes), 0);
    ASSERT_EQ(count, 3);
    ASSERT_EQ(dictionary_getatoms((_dictionary*)atom_getobj(palettes), "usercolors"_sym, &size,
                                  &swatches),
              0);
    ASSERT_EQ(size, 30);
    long length = 0;
    atom* info = nullptr;
    ASSERT_EQ(
        dictionary_getatoms((_dictionary*)atom_getobj(swatches), "colorinfo"_sym, &length, &info),
        0);
    // The swatch holds two colours of four values, both the opaque blue here, then the name of the
    // variations in use, and two more values.
    EXPECT_EQ(describe(length, info), "f0 f0 f1 f1 f0 f0 f1 f1 smix with black l0 f0");
}

TEST_F(ColorPopup, EditsTheColorsAndTheDirectionOfGradients) {
    if (!runs_on_display())
        return;
    open(POPUP_FILL);
    // Turning to a gradient tells its first colour at once, without a transaction around it.
    colorpopup_setfilltype(popup, 1);
    EXPECT_EQ(told(), "FF0000");
    EXPECT_EQ(owner->fill.gradient, 1);
    click(BOX_HUE, 2. / 3, 0.5);
    EXPECT_EQ(text(owner->fill.color1), "0000FF");
    EXPECT_EQ(color(), "0000FF"); // the plain one, which was blue before
    std::string all = "first colour\n" + contents();
    // The target says what is being edited: 0 the first colour, 1 the second, 2 the direction.
    // Writing the field changes no box; setting the same fill type again makes them follow.
    popup->target = 1;
    colorpopup_setfilltype(popup, 1);
    all += "second colour\n" + contents();
    popup->target = 2;
    colorpopup_setfilltype(popup, 1);
    all += "direction\n" + contents();
    expect_stored("tests/ui/colour/gradients.txt", all);
    const auto hidden = [&](popupbox box) { return popup->boxes[box]->hidden != 0; };
    EXPECT_TRUE(hidden(BOX_HUE) && hidden(BOX_CHOOSER) && !hidden(BOX_GRADIENT));
    // Builds the texts from the owner's fill, so it fails when the popup and its owner disagree,
    // whatever the values are.
    const auto expect_texts = [this] {
        char angle[100], proportion[100];
        snprintf(angle, sizeof angle, "Angle: %.1f\u00b0", owner->fill.angle);
        snprintf(proportion, sizeof proportion, "Blend Point: %.1f%%",
                 owner->fill.proportion * 100);
        EXPECT_EQ(shown(BOX_ANGLE), angle);
        EXPECT_EQ(shown(BOX_BLENDPOINT), proportion);
    };
    expect_texts();
    told();
    // One end of the gradient is at the right edge. It goes to the top, half as far away.
    at(BOX_GRADIENT, 0.97, 0.5, pressed);
    // The middle is at 0.5, so this place is 0.5 - 0.275 = 0.225 of the height above it. A blend
    // point of 50% there means that the full distance is 0.45. Straight up is an angle of 90
    // degrees.
    at(BOX_GRADIENT, 0.5, 0.275, drag);
    at(BOX_GRADIENT, 0.5, 0.275, release);
    EXPECT_NEAR(owner->fill.angle, 90, 0.01);
    EXPECT_NEAR(owner->fill.proportion, 0.5, 0.01);
    expect_texts();
    EXPECT_EQ(text(owner->fill.color1), "0000FF");
    // Only the beginning is compared, as the steps of the drag are not fixed here.
    EXPECT_TRUE(told().starts_with("begin, "));
    // The target is still the direction, yet a plain fill has to bring back the hues and hide the
    // gradient box.
    colorpopup_setfilltype(popup, 0);
    EXPECT_TRUE(!hidden(BOX_HUE) && hidden(BOX_GRADIENT));
}

// What the owner hears of each thing that can be done, and what is then shown otherwise.
TEST_F(ColorPopup, ShowsWhatComesOfEachStep) {
    if (!runs_on_display())
        return;
    // Added to this one owner, not to its class, so the other tests have no picker. ATYPE_CANT
    // passes the arguments as they are, not as atoms, and the plus turns the lambda into a
    // function pointer that can be cast.
    object_addmethod(
        owner,
        (method) +
            [](void*, long opens, const _jrgba* color) {
                tell((opens ? "open panel " : "panel ") + text(*color));
            },
        "picker", ATYPE_CANT, 0);
    std::string all, before;
    // Writes one line per box with its number, whether it is hidden, its text and its value, then
    // the components and the palette. The lines have to keep the same form from step to step, as
    // they are compared with those of the step before.
    const auto shown_now = [this] {
        std::string now;
        for (int i = 0; i < BOX_COUNT; ++i) {
            _jbox* const box = popup->boxes[i];
            if (!box)
                continue;
            long count = 0;
            atom* atoms = nullptr;
            // Only boxes that have this method are asked. For the others count stays 0 and atoms
            // null, so no value is written.
            if (zgetfn(box, "getvalueof"_sym))
                object_getvalueof(box, &count, &atoms);
            now += "  " + std::to_string(i) + (box->hidden ? " hidden" : "") +
                   (box->textfield ? " '" + shown((popupbox)i) + "'" : "") +
                   (count ? " " + describe(count, atoms) : "") + "\n";
            sysmem_freeptr(atoms);
        }
        juce::Component& content = popup->view->canvas->getContentComponent();
        for (const ShownComponent& each : shown_in(content))
            now += "  " + each.line.toStdString() + "\n";
        return now + "  palette " + std::to_string(colorpopup_currentpaletteindex()) + "\n";
    };
    const auto note = [&](const std::string& step) {
        // Lets what was put off happen first, so that it is counted with the step that caused it.
        pass_time(0);
        const std::string now = shown_now();
        all += step + "\n  told " + told() + "\n" + changes(before, now);
        before = now;
    };
    const auto press_button = [this](popupbox box) { // which has a component of its own
        // The event goes to the component at a point 8 pixels inside the upper left corner of the
        // box.
        const _rect& r = popup->boxes[box]->patching_rect;
        ::click(popup->view->canvas->getContentComponent(), {(int)r.x + 8, (int)r.y + 8});
    };
    // The alphas differ from each other and from 1, so the shown opacity tells which of the two
    // colours has arrived.
    const _jrgba red{1, 0, 0, 0.5}, green{0, 1, 0, 0.25};
    // The steps build on each other: the empty swatch is filled, another hue is chosen, and only
    // then does the same swatch have something to give back. Another order changes the stored
    // text.
    const std::pair<const char*, std::function<void()>> anywhere[] = {
        {"the rainbow", [&] { press_button(BOX_LEGEND); }},
        {"a hue", [&] { click(BOX_HUE, 1. / 3, 0.5); }},
        {"a tone", [&] { click(BOX_FIELD, 0.25, 0.5); }},
        {"a variation", [&] { click(BOX_VARIATIONS, 0.5, 0.5); }},
        {"opacity", [&] { click(BOX_OPACITY, 0.29, 0.5); }},
        {"an empty swatch", [&] { click(BOX_CHOOSER, 0.95, 0.9); }},
        {"another hue", [&] { click(BOX_HUE, 2. / 3, 0.5); }},
        {"the swatch", [&] { click(BOX_CHOOSER, 0.95, 0.9); }},
        {"the next palette", [&] { click(BOX_NEXTCLICK, 0.5, 0.5); }},
        {"the one before", [&] { click(BOX_PREVIOUSCLICK, 0.5, 0.5); }},
        {"a colour of the panel", [&] { object_attr_setjrgba(owner, "pickercolor"_sym, &red); }},
        {"somebody else's colour", [&] { object_attr_setjrgba(owner, "color"_sym, &green); }},
        {"which is told", [&] { object_notify(owner, "colorchanged"_sym, nullptr); }},
    };
    const std::pair<const char*, std::function<void()>> gradients[] = {
        {"it becomes a gradient", [&] { colorpopup_setfilltype(popup, 1); }},
        {"its second colour", [&] { press_button(BOX_COLOR2); }},
        {"a hue of that", [&] { click(BOX_HUE, 1. / 3, 0.5); }},
        {"a colour of the panel", [&] { object_attr_setjrgba(owner, "pickercolor"_sym, &red); }},
        {"its first colour", [&] { press_button(BOX_COLOR1); }},
        {"a hue of that", [&] { click(BOX_HUE, 2. / 3, 0.5); }},
        {"its direction", [&] { press_button(BOX_SETTINGS); }},
        {"one end goes up",
         [&] {
             at(BOX_GRADIENT, 0.97, 0.5, pressed);
             at(BOX_GRADIENT, 0.5, 0.275, drag);
             at(BOX_GRADIENT, 0.5, 0.275, release);
         }},
        {"somebody else's colour",
         [&] {
             object_attr_setjrgba(owner, "color1"_sym, &green);
             object_notify(owner, "colorchanged"_sym, nullptr);
         }},
        {"a plain colour again", [&] { colorpopup_setfilltype(popup, 0); }},
    };
    open(0);
    before = shown_now();
    for (const auto& [step, act] : anywhere) {
        act();
        note(step);
    }
    // The owner keeps its colours from the first round, so this popup starts with the plain green
    // set there.
    open(POPUP_CAPTION | POPUP_FILL);
    before = shown_now();
    for (const auto& [step, act] : gradients) {
        act();
        note(step);
    }
    // Whose colour it is: of the object, and of the style that it follows.
    object_addattr_parse(owner, "captiontext", "symbol"_sym, 0, "Knob");
    object_addattr_parse(owner, "colorattrname", "symbol"_sym, 0, "knobcolor");
    for (const char* const style : {"\"\"", "elementcolor", "knobcolor"}) {
        // In the first round the owner has no such attribute yet, and the next lines add it with
        // the style as its value. In later rounds this call changes it.
        object_attr_setsym(owner, "stylemapname"_sym, gensym(style));
        if (!object_attr_get(owner, "stylemapname"_sym))
            object_addattr_parse(owner, "stylemapname", "symbol"_sym, 0, style);
        // Opened anew for each style, and the second caption is only read when its box was made.
        open(POPUP_CAPTION);
        all += std::string("with the style ") + style + "\n  " + shown(BOX_CAPTION1) + ", " +
               (popup->boxes[BOX_CAPTION2] ? shown(BOX_CAPTION2) : "nothing below") + "\n";
    }
    expect_stored("tests/ui/colour/popupsteps.txt", all);
}

// Its owner's window goes on meanwhile, and hears of the click.
TEST_F(ColorPopup, GoesByAClickBesideIt) {
    if (!runs_on_display())
        return;
    // Uses a patcher with a window of its own, because the click has to land beside the popup in
    // the window of the owner. The messages are handled before the view is asked for, so that the
    // window can open.
    _jpatcher* const patcher = new_patcher(R"({"rect": [50, 50, 300, 300]})");
    object_method(patcher, "vis"_sym);
    handle_messages(50);
    around = (_patcherview*)jpatcher_get_firstview(patcher);
    open(0);
    // The popup must not be modal, or the click below would not reach the other window.
    EXPECT_FALSE(juce::Component::getCurrentlyModalComponent());
    told();
    ::click(around->canvas->getContentComponent(), {20, 20});
    // The click has already freed the popup. With the old pointer TearDown() would free it again.
    popup = nullptr;
    EXPECT_EQ(told(), "hiding");
}

// Lies outside the test because the file dialogs below are plain function pointers, whose lambdas
// cannot capture anything.
static t_pathid s_palettefolder;

TEST_F(ColorPopup, ChoosesFromItsMenus) {
    if (!runs_on_display())
        return;
    open(POPUP_FILL);
    const auto choose_from = [this](popupbox box, const std::string& entry) {
        // The answer is laid down before the click, since the click opens the menu that will ask
        // for it.
        choose(entry);
        click(box, 0.5, 0.5);
    };
    const auto copied = [] {
        const sysmem_handle text = sysmem_newhandle(0);
        long length = 0;
        systemclip_gettext(&length, text);
        // The text is copied out before its handle is freed.
        const std::string answer = *text;
        sysmem_freehandle(text);
        return answer;
    };
    choose_from(BOX_VARIATIONCLICK, "mix with white");
    EXPECT_EQ(shown(BOX_VARIATIONNAME), "mix with white");
    click(BOX_VARIATIONS, 0.99, 0.5);
    // The far end is 0.6 of the way to white: 0.6 * 255 = 153, which is 99 in hex. The same 0.6
    // appears in the menu entry for the float values below.
    EXPECT_EQ(told(), "begin, 9999FF, end");
    choose_from(BOX_VARIATIONCLICK, "mix with black");

    // The entry carries the present colour in its name, so finding it also checks how the colour
    // is written.
    choose_from(BOX_HEXCLICK, "Copy Float Values (0.600 0.600 1.000 1.000)");
    EXPECT_EQ(copied(), "0.600 0.600 1.000 1.000");
    choose_from(BOX_HEXCLICK, "Copy Hex Value (9999FF)");
    EXPECT_EQ(copied(), "9999FF");
    systemclip_puttext_open("ff8000", 6);
    choose_from(BOX_HEXCLICK, "Paste");
    EXPECT_EQ(color(), "FF8000");

    // The palette that is shown can be handed on. Another may take it.
    choose_from(BOX_PALETTECLICK, "user palette 2");
    EXPECT_EQ(colorpopup_currentpaletteindex(), 1);
    EXPECT_EQ(shown(BOX_PALETTENAME), "user palette 2");
    // Puts the pasted FF8000 into the second palette. It is looked for again after the export and
    // the import.
    click(BOX_CHOOSER, 0.05, 0.1); // keeps the present colour
    const KeptDesktop desktop;
    s_palettefolder = id();
    // Both dialogs answer with the same name and folder, and 0 for a file that was chosen. So the
    // import reads just what the export has written.
    g_desktop.savefile = [](char* name, short* path, uint32_t*, const uint32_t*, long, short,
                            const char*, const char*, const char*, long) -> long {
        strcpy(name, "sunset.zubpalette");
        *path = s_palettefolder;
        return 0;
    };
    g_desktop.getfile = [](char* name, short* path, uint32_t*, const uint32_t*, long, short,
                           const char*, const char*) -> long {
        strcpy(name, "sunset.zubpalette");
        *path = s_palettefolder;
        return 0;
    };
    choose_from(BOX_PALETTECLICK, "Export user palette 2...");
    const long before = colorpopup_palettecount();
    choose_from(BOX_PALETTECLICK, "Import...");
    ASSERT_EQ(colorpopup_palettecount(), before + 1);
    // The imported palette is named after its file, not after the palette it came from, and stands
    // at the end: its index is the old count.
    choose_from(BOX_PALETTECLICK, "sunset");
    EXPECT_EQ(colorpopup_currentpaletteindex(), before);
    // Makes the present colour red, so that FF8000 has to come out of the imported swatch.
    click(BOX_HUE, 0, 0.5);
    told();
    click(BOX_CHOOSER, 0.05, 0.1);
    EXPECT_EQ(told(), "begin, FF8000, end");
    colorpopup_showpalette(popup, 0);

    choose_from(BOX_FILLMODECLICK, "Gradient");
    EXPECT_EQ(owner->fill.gradient, 1);
    EXPECT_EQ(shown(BOX_FILLMODE), "Gradient");
    const auto hue = [this](double place) { click(BOX_HUE, place, 0.5); };
    const auto press_button = [this](popupbox box) { // which has a component of its own
        const _rect& r = popup->boxes[box]->patching_rect;
        ::click(popup->view->canvas->getContentComponent(), {(int)r.x + 8, (int)r.y + 8});
    };
    hue(1. / 3);
    press_button(BOX_COLOR2);
    hue(2. / 3);
    // Joins both colours, so that a hue that went to the wrong one is seen in the same check.
    EXPECT_EQ(text(owner->fill.color1) + text(owner->fill.color2), "00FF00"
                                                                   "0000FF");
    press_button(BOX_COLOR1);
    hue(0);
    EXPECT_EQ(text(owner->fill.color1) + text(owner->fill.color2), "FF0000"
                                                                   "0000FF");
    press_button(BOX_SETTINGS);
    EXPECT_FALSE(popup->boxes[BOX_GRADIENT]->hidden);
    choose_from(BOX_FILLMODECLICK, "Color Fill");
    EXPECT_EQ(owner->fill.gradient, 0);
    EXPECT_TRUE(popup->boxes[BOX_GRADIENT]->hidden);
}

// As the colour well does it, whose own popup this was.
TEST_F(ColorPopup, GoesWithItsOwnerItsWindowAndItsMenu) {
    if (!runs_on_display())
        return;
    open(0);
    // Hiding the window frees the popup, and so does freeing its patcher further down. The pointer
    // is cleared by hand each time, and the owner has to hear of it just once.
    object_method(popup->view, "hidewindow"_sym);
    popup = nullptr;
    EXPECT_EQ(told(), "hiding");
    pass_time(0);

    open(0);
    object_free(popup->patcher);
    popup = nullptr;
    EXPECT_EQ(told(), "hiding");

    open(0);
    // Both calls are queued before the menu opens and run in this order while it waits: the first
    // frees the popup, the second closes the menu. The function then returns to a popup that is
    // gone and may not touch it any more.
    juce::MessageManager::callAsync([this] { object_free(std::exchange(popup, nullptr)); });
    juce::MessageManager::callAsync([] { juce::PopupMenu::dismissAllActiveMenus(); });
    colorpopup_hexmenu(popup);
    EXPECT_FALSE(popup);
    pass_time(0);

    open(0);
    s_leaving = &owner;
    const _jrgba red{1, 0, 0, 1};
    // The owner frees itself while it is told the colour, and the popup goes with it. False tells
    // the caller not to use the popup again. No "hiding" follows, as nobody is left to hear it.
    EXPECT_FALSE(colorpopup_choosecolor(popup, &red));
    popup = nullptr;
    EXPECT_FALSE(owner);
    EXPECT_EQ(told(), "FF0000");
    pass_time(0);
}

// The popover that is open, or null.
static JPopupHolderComponent* popover() {
    const juce::Desktop& desktop = juce::Desktop::getInstance();
    for (int i = 0; i < desktop.getNumComponents(); ++i)
        if (auto* const found = dynamic_cast<JPopupHolderComponent*>(desktop.getComponent(i)))
            return found;
    return nullptr;
}

TEST_F(ColorPopup, SetsTheColorsOfOtherBoxes) {
    if (!runs_on_display())
        return;
    load_external("attrui");
    _jpatcher* const patcher = around->patcher;
    _jbox* const target = new_box(patcher, "slider", R"({"patching_rect": [10, 60, 100, 20]})");
    _jbox* const control =
        new_box(patcher, "attrui", R"({"attr": "knobcolor", "patching_rect": [10, 10, 100, 22]})");
    connect(control, 0, target, 0);
    // The control covers 10 to 110 across and 10 to 32 down, so this point lies at its right end,
    // where the value is.
    const auto click_value = [&] {
        press(around, 90, 20);
        release(around, 90, 20);
    };
    click_value();
    ASSERT_TRUE(popover());
    // The hues begin with red, at the right of the legend.
    auto* const canvas = dynamic_cast<PatcherComponent*>(popover()->getChildComponent(0));
    ASSERT_TRUE(canvas);
    press(canvas->getView(), 31, 10);
    release(canvas->getView(), 31, 10);
    _jrgba color{};
    object_attr_getjrgba(target, "knobcolor"_sym, &color);
    // The click is at a fixed pixel and need not hit pure red, so the check leaves some room.
    EXPECT_GT(color.red, 0.9);
    EXPECT_LT(color.green + color.blue, 1);
    // The popup follows what others do, like an undo.
    auto* const shown = (colorpopup*)object_attr_getobj(canvas->getView(), "owner"_sym);
    ASSERT_TRUE(shown);
    const _jrgba green{0, 1, 0, 1};
    object_attr_setjrgba(target, "knobcolor"_sym, &green);
    EXPECT_EQ(text(shown->color), "00FF00");
    // Does what a click beside the open popover does.
    popover()->inputAttemptWhenModal();
    EXPECT_FALSE(popover());
    // The click that closes the popover also reaches the control below, which must not open it
    // again at once. After the pause of 550 ms a click counts as a new one.
    click_value(); // of the same click
    EXPECT_FALSE(popover());
    juce::Thread::sleep(550);
    click_value();
    EXPECT_TRUE(popover());
    // The popover belongs to the control and has to go with it, though the box whose colour it
    // edits is still there.
    object_free(control);
    EXPECT_FALSE(popover());
}

// As in the inspector, which undo changes while the popup is open.
class ColorCell : public ColorPopup {
protected:
    void SetUp() override {
        ColorPopup::SetUp();
        juce::LookAndFeel::setDefaultLookAndFeel(&look);
    }
    void TearDown() override {
        // The default look is a pointer to a member of this fixture, so it is taken back before
        // the member goes.
        juce::LookAndFeel::setDefaultLookAndFeel(nullptr);
        ColorPopup::TearDown();
    }

    // The popup of the only cell; or null.
    colorpopup* open_from(Table& table) {
        ::click(table.show(around), 50, 31);
        // Forgets what the opening click told, so that a test hears only of its own edit.
        table.heard();
        auto* const canvas =
            popover() ? dynamic_cast<PatcherComponent*>(popover()->getChildComponent(0)) : nullptr;
        return canvas ? (colorpopup*)object_attr_getobj(canvas->getView(), "owner"_sym) : nullptr;
    }

    ZubLookAndFeel look;
};

TEST_F(ColorCell, GivesItsPopupWhatOthersHaveChanged) {
    if (!runs_on_display())
        return;
    Table table({"a"}, 1);
    table.components["a"] = JCOLUMN_COMPONENT_COLOR;
    // A reference into the table's values: a change made through it is a change of the table
    // behind the popup's back.
    std::vector<atom>& value = table.values["a"][1];
    value = {float_atom(0), float_atom(0), float_atom(1), float_atom(1)};
    colorpopup* const shown = open_from(table);
    ASSERT_TRUE(shown);
    value[1] = float_atom(1);
    value[2] = float_atom(0);
    // Drawing the row again is what lets the cell notice the new green and hand it to its popup.
    jdataview_redrawrow(table.data, table.row(1));
    atom half = long_atom(50);
    object_method_typed(shown->boxes[BOX_OPACITY], "int"_sym, 1, &half, nullptr);
    // Had the popup kept its old colour, the opacity would have been sent with blue, as f0 f0 f1
    // f0.5.
    EXPECT_EQ(table.heard(), "begin a 1\nvalue a 1: f0 f1 f0 f0.5\nend a 1"); // no blue
}

TEST_F(ColorCell, MakesAGradientOfAColour) {
    if (!runs_on_display())
        return;
    Table table({"a"}, 1);
    table.components["a"] = JCOLUMN_COMPONENT_COLOR;
    // With this option the popup gets the box for the fill mode, which is asserted below.
    table.options["a"] = JCELL_COLOR_FILL;
    std::vector<atom>& value = table.values["a"][1];
    value = {float_atom(0), float_atom(0), float_atom(0.4), float_atom(1)};
    _dictionary* kept = nullptr;
    table.during = [&](const std::string& message) {
        if (message != "value" || !atomisdictionary(value.data()))
            return;
        // The dictionary in the message belongs to the cell and does not last, so the table gets a
        // copy. The copy is made before the former one is freed, because the value may still point
        // to that.
        _dictionary* const copy = dictionary_clone((_dictionary*)atom_getobj(value.data()));
        object_free(std::exchange(kept, copy)); // the cell's own goes
        atom_setobj(value.data(), kept);
    };
    colorpopup* const shown = open_from(table);
    ASSERT_TRUE(shown);
    ASSERT_TRUE(shown->boxes[BOX_FILLMODE]);
    colorpopup_setfilltype(shown, 1);
    ASSERT_TRUE(kept);
    _fillspec fill{};
    fillspec_fromdictionary(&fill, kept);
    EXPECT_EQ(fill.gradient, 1);
    // The first colour is the one the cell had, 0.4 * 255 = 102 or 66 in hex. The second is white.
    EXPECT_EQ(text(fill.color1) + text(fill.color2), "000066FFFFFF"); // both can be seen
    EXPECT_EQ(fill.color1.alpha + fill.color2.alpha, 2);
    EXPECT_EQ(text(shown->color2), "FFFFFF");

    // The direction is edited when somebody takes the gradient back.
    shown->target = 2;
    // Makes the boxes follow the new target, so the hues are hidden before the value changes.
    object_notify(shown->owner, "colorchanged"_sym, nullptr);
    EXPECT_TRUE(shown->boxes[BOX_HUE]->hidden);
    // Plain numbers replace the dictionary in the value, so nothing in the table points to the
    // copy when it is freed at the end.
    value = {float_atom(0), float_atom(0), float_atom(0.4), float_atom(1)};
    jdataview_redrawrow(table.data, table.row(1));
    EXPECT_FALSE(shown->boxes[BOX_HUE]->hidden);
    EXPECT_TRUE(shown->boxes[BOX_GRADIENT]->hidden);
    object_free(kept);
}

TEST(ColorText, ReadsWhatPeoplePaste) {
    // Three numbers get an alpha of 1, a fifth is ignored, and each part is held between 0 and 1,
    // so 1.5 becomes 1 and -1 becomes 0. Six digits in a row are read as hex: 102030 gives 16, 32
    // and 48 of 255. Words that begin with hex digits, like "face", are no colour, nor are values
    // that are not finite.
    const struct {
        const char* text;
        std::vector<double> color; // none: it is no colour
    } cases[] = {
        {"0.2 0.4 0.6", {0.2, 0.4, 0.6, 1}},
        {" 1.5 -1 0.5 2\n", {1, 0, 0.5, 1}},
        {"0.1 0.2 0.3 0.4 0.5", {0.1, 0.2, 0.3, 0.4}},
        {"ff8000", {1, 128 / 255., 0, 1}},
        {"0xFF8000", {1, 128 / 255., 0, 1}},
        {"102030", {16 / 255., 32 / 255., 48 / 255., 1}},
        {"#ff8000", {}},
        {"nan nan nan", {}},
        {"inf 0 0", {}},
        {"face the music", {}},
        {"0.5 0.5", {}},
        {"", {}},
        {"0x", {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        // No colour has parts of 9. They show that text which cannot be read leaves the colour as
        // it was.
        _jrgba color{9, 9, 9, 9};
        const bool read = color_from_text(c.text, &color);
        EXPECT_EQ(read, !c.color.empty());
        const std::vector<double> parts{color.red, color.green, color.blue, color.alpha};
        EXPECT_EQ(parts, read ? c.color : std::vector<double>(4, 9));
    }
    // Written with three decimals and always with the alpha, in the form that the first cases
    // read.
    EXPECT_EQ(text_of_color({0.5, 1, 0, 0.25}), "0.500 1.000 0.000 0.250");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
