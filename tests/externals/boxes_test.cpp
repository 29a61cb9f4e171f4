// The boxes that come as plug-ins, in patchers, views and files.
#include "files/paths/pathobject.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/fields.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/snapshots/snapshotlist.h"
#include "tests/externals/support/boxes.h"
#include "tests/externals/support/externals.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/listener.h"
#include "tests/support/objects.h"
#include "tests/view/support/view.h"
#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/jcolor.h"
#include "zub/jgraphics.h"
#include "zub/jpatcher.h"
#include "zub/keys.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <atomic>
#include <cmath>
#include <filesystem>
#include <sstream>
#include <thread>
#include <vector>

// Makes boxes in a patcher, gives them messages, mouse events, keys or saved records, and compares
// what they send with a text. The fixture loads the classes named here and connects a receiver to
// the first outlet of each box that its new_box() makes. What the receivers heard stays until
// sent() takes it, so a test has to read or drop it before its next comparison. Whatever is still
// in posted() at the end fails the test, so one that expects an error has to read it.
static const char* const names[] = {"button",     "comment", "flonum", "message",    "number",
                                    "radiogroup", "rslider", "slider", "textbutton", "toggle"};

class Boxes : public ViewTest {
protected:
    // Only the classes in the list above are loaded here; a test that needs another, such as "tab"
    // or "fpic", loads it itself.
    void SetUp() override {
        ViewTest::SetUp();
        for (const char* name : names)
            load_external(name);
        patcher = new_patcher();
    }

    void TearDown() override {
        // Fails a test whose boxes complained, even if all their answers were right.
        EXPECT_EQ(posted(), "");
        ViewTest::TearDown();
    }

    // What the boxes sent since the last call: "int 3, bang".
    static std::string sent() {
        // Drops what stands before the first ": " in each line and joins the rest, so the answers
        // don't tell which box they came from.
        std::istringstream lines(::heard());
        std::string all;
        for (std::string line; std::getline(lines, line);)
            all += (all.empty() ? "" : ", ") + line.substr(line.find(": ") + 2);
        return all;
    }

    // Listens to the first outlet alone: of the two values of a "rslider" the tests see the low
    // one. ViewTest::new_box() makes a box without a receiver, for tests that bring their own.
    _jbox* new_box(const char* name, const char* json = "{}") {
        _jbox* const box = ViewTest::new_box(patcher, name, json);
        if (outlet* const out = jbox_getoutlet(box, 0))
            outlet_add(out, receiver_new(name));
        return box;
    }

    static std::string text_of(_jbox* box) {
        return (const char*)object_method(box->textfield, "getptr"_sym);
    }

    // As when the right button was pressed, too, and goes up last.
    static void release_right(_jbox* box, _patcherview* view) {
        // Calls the method of the box directly, without a press before it. So the test decides
        // whether this ends a press with the left button or stands alone.
        typedef void (*mousemethod)(void*, void*, _pt, long);
        ((mousemethod)zgetfn(box, "mouseup"_sym))(box, view, {60, 10},
                                                  MODIFIER_RIGHTBUTTON | MODIFIER_CONTEXTCLICK);
    }

    _jpatcher* patcher = nullptr;
};

// A new box gets all messages of its case before the answers are read at once. With "3.7", "-5",
// "set 9", "bang" and "4 5" a number sends 3, -5, 9 and 4: it cuts fractions, is silent on "set",
// repeats its value on "bang" and takes the first of a list.
TEST_F(Boxes, AnswerMessages) {
    const struct {
        const char* name;
        // Limits given here shape the answers: a slider with "min" 10 and "size" 5 has the values
        // 10 to 14, so 300 becomes 14 and 0 becomes 10.
        const char* json;
        // Some numbers are chosen for their size. 9007199254740993 is 2 to the power of 53 plus 1,
        // which a double can't hold, so it shows that whole numbers stay whole. The smallest and
        // the largest 64-bit number show that keeping to the limits doesn't overflow.
        std::vector<const char*> messages;
        // For buttons that are ticked, a single number turns one of them over and the whole list
        // is sent. After "1 0 1" a "0" gives 0 0 1, and "ticks 6 0" gives 0 1 1, since 6 is 110 in
        // binary and the lowest bit comes first.
        const char* answers;
    } cases[] = {
        {"button", "{}", {"bang", "5", "2.5", "1 2", "foo 1"}, "bang, bang, bang, bang, bang"},
        {"toggle", "{}", {"bang", "bang", "7", "0.5", "0"}, "int 1, int 0, int 1, int 1, int 0"},
        {"toggle", "{}", {"set 1", "bang"}, "int 0"},
        {"number", "{}", {"3.7", "-5", "set 9", "bang", "4 5"}, "int 3, int -5, int 9, int 4"},
        {"number", "{}", {"9007199254740993"}, "int 9007199254740993"},
        {"number", R"({"minimum": 2, "maximum": 4})", {"1", "3", "5"}, "int 2, int 3, int 4"},
        {"flonum", "{}", {"3", "0.25", "set 9.5", "bang"}, "float 3, float 0.25, float 9.5"},
        {"slider", "{}", {"300", "-1", "set 64", "bang"}, "int 127, int 0, int 64"},
        {"slider", R"({"min": 10, "size": 5})", {"300", "0"}, "int 14, int 10"},
        {"radiogroup", "{}", {"1", "2", "set 0", "bang"}, "int 1, int 1, int 0"},
        {"radiogroup", R"({"itemtype": 1, "size": 1})", {"3", "0"}, "int 1, int 0"},
        {"radiogroup",
         R"({"itemtype": 1, "size": 3})",
         {"1 0 1", "0", "ticks 6 0"},
         "list 1 0 1, list 0 0 1, list 0 1 1"},
        {"radiogroup", R"({"itemtype": 1, "size": 3})", {"set 2", "bang"}, "list 0 0 1"},
        {"rslider", "{}", {"20 10", "set 300 7", "bang", "-5"}, "int 10, int 7, int 0"},
        {"rslider", R"({"min": 10, "size": 5})", {"0 99", "12"}, "int 10, int 12"},
        {"rslider", "{}", {"set 20 90", "size 50", "bang"}, "int 20"},
        {"number", "{}", {"set 5", "minimum 10", "bang"}, "int 10"},
        {"radiogroup", R"({"itemtype": 1, "size": 3, "value": [0, 1, 0]})", {"2"}, "list 0 1 1"},
        {"rslider",
         R"({"min": 10, "size": 5})",
         {"-9223372036854775808 9223372036854775807"},
         "int 10"},
        {"message", R"({"text": "5"})", {"bang"}, "int 5"},
        {"message", R"({"text": "a $1, $2 $1, $1-b"})", {"3 x"}, "a 3, x 3, 3-b"},
        {"message", R"({"text": "$1"})", {"foo", "2.5"}, "foo, float 2.5"},
        {"message", "{}", {"set a $1", "append 2", "prepend b", "7"}, "b a 7 2"},
        {"message", R"({"text": "1, 2 3; elsewhere 4 $1"})", {"x"}, "int 1, list 2 3, list 4 x"},
    };
    "elsewhere"_sym->thing = (object*)receiver_new("elsewhere");
    // The receiver behind "elsewhere" is for the last case, where the text after the semicolon
    // goes to that name and not to the outlet. Its answer arrives in the same list.
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.name) + " " + c.json + " " + c.messages[0]);
        _jbox* const box = new_box(c.name, c.json);
        for (const char* message : c.messages)
            send_text(box, 0, message);
        EXPECT_EQ(sent(), c.answers);
    }
}

// As who keeps values for them does: the value is taken from one box and put into another.
TEST_F(Boxes, TakeTheirValuesFromOthers) {
    // The answer is what the second box sends when it is given the value, which is the same as the
    // first one sent.
    const struct {
        const char *name, *json, *message, *answer;
    } cases[] = {
        {"button", "{}", "bang", ""}, // it keeps none
        {"toggle", "{}", "1", "int 1"},
        {"number", "{}", "-7", "int -7"},
        {"flonum", "{}", "0.25", "float 0.25"},
        {"slider", R"({"min": 10, "size": 50})", "33", "int 33"},
        {"rslider", "{}", "20 90", "int 20"},
        {"radiogroup", R"({"size": 5})", "3", "int 3"},
        {"radiogroup", R"({"itemtype": 1, "size": 3})", "1 0 1", "list 1 0 1"},
        {"tab", R"({"tabs": ["one", "two", "three"]})", "2", "int 2"},
    };
    // Not in the list that SetUp() loads.
    load_external("tab");
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.name) + " " + c.message);
        _jbox *const from = new_box(c.name, c.json), *const to = new_box(c.name, c.json);
        send_text(from, 0, c.message);
        // Drops the answer of the first box, so that the comparison below sees only the second.
        sent();
        long count = 0;
        atom* atoms = nullptr;
        // Starting from null and zero, the call makes the array, and it is the caller who frees
        // it.
        object_getvalueof(from, &count, &atoms);
        object_setvalueof(to, count, atoms);
        EXPECT_EQ(sent(), c.answer);
        sysmem_freeptr(atoms);
    }
    const atom on = long_atom(1);
    // A button has no value to give, but when it is given one it sends a bang.
    object_setvalueof(new_box("button"), 1, (atom*)&on);
    EXPECT_EQ(sent(), "bang");
}

// Each thread sets its own part of the value.
TEST_F(Boxes, KeepWhatAnotherThreadSetsAtTheSameTime) {
    // In "radiogroup" each "set 0" turns over the first button while the other thread turns over
    // the second, so the first goes 1, 0, 1, 0. In "rslider" this thread sets the high end to 90
    // and 100 by turns, and the other only the low end.
    const struct {
        const char *name, *json;
        std::vector<const char*> mine; // by turns
        const char* others;
        size_t part; // of the value, and what it is after each of mine
        std::vector<long> values;
    } cases[] = {
        {"radiogroup", R"({"itemtype": 1, "size": 2})", {"set 0", "set 0"}, "set 1", 0, {1, 0}},
        {"rslider", "{}", {"set 5 90", "set 5 100"}, "set 7", 1, {90, 100}},
    };
    for (const auto& c : cases) {
        _jbox* const box = new_box(c.name, c.json);
        std::atomic<bool> done = false;
        std::thread other([&] {
            // Runs without a pause until it is told to stop, so that the two threads meet as often
            // as possible.
            while (!done)
                send_text(box, 0, c.others);
        });
        long lost = 0;
        for (size_t i = 0; i < 50000; ++i) {
            long count = 0;
            atom* atoms = nullptr;
            send_text(box, 0, c.mine[i % 2]);
            object_getvalueof(box, &count, &atoms);
            // If a thread read the whole value, changed its part and wrote all back without a
            // lock, it would now and then undo what the other had set. Such rounds are counted
            // here and reported once, instead of up to 50000 times.
            lost += atom_getlong(atoms + c.part) != c.values[i % 2];
            sysmem_freeptr(atoms);
        }
        // Has to come before the join, which would otherwise wait forever.
        done = true;
        other.join();
        EXPECT_EQ(lost, 0) << c.name;
    }
}

// NaN is neither less nor greater than any number, so a plain comparison with the limits would let
// it through. The box is to take its minimum instead, or the maximum if it has only that: -1 in
// the first case, 1 in the second.
TEST_F(Boxes, KeepWhatIsNoNumberWithinTheirLimits) {
    const std::pair<const char*, const char*> cases[] = {
        {R"({"minimum": -1, "maximum": 1})", "float -1"}, {R"({"maximum": 1})", "float 1"}};
    for (const auto& [json, answer] : cases) {
        atom none = float_atom(NAN);
        typedmess(new_box("flonum", json), "float"_sym, 1, &none);
        EXPECT_EQ(sent(), answer);
    }
}

TEST_F(Boxes, GrowWithTheNumberOfTheirButtons) {
    const auto height = [](_jbox* box) { return box->patching_rect.height; };
    _jbox* const box = new_box("radiogroup", R"({"patching_rect": [0, 0, 18, 36]})");
    // A button is 18 high, so the box goes from 36 to 90, then to 18 and back to 36.
    for (const long size : {5, 1, 2}) {
        object_attr_setlong(box, "size"_sym, size);
        EXPECT_EQ(height(box), 18. * (double)size);
    }
    elsewhere([box] { // the main thread has to catch up
        for (const long size : {4, 3})
            object_attr_setlong(box, "size"_sym, size);
    });
    // The box takes its new height when the queue runs here. The last size counts, and three
    // buttons make 54.
    sched_dequeue();
    EXPECT_EQ(height(box), 54);
    // As typed, or made by a script.
    const struct {
        const char* json;
        double height;
    } cases[] = {
        {R"({"patching_position": [9, 9], "size": 4})", 72},
        {R"({"patching_position": [9, 9]})", 36},
    };
    for (const auto& c : cases)
        EXPECT_EQ(height(new_box("radiogroup", c.json)), c.height) << c.json;
    _jbox* const typed =
        ViewTest::new_box(patcher, "newobj", R"({"text": "", "patching_rect": [9, 9, 60, 22]})");
    // Entering the text puts another box in the place of this one, so its id is kept before and
    // the new box is looked up by it. The old pointer is not used after that.
    symbol* const id = typed->id;
    object_method(typed->textfield, "settext"_sym, "radiogroup @size 4");
    object_method(typed, "enter"_sym);
    auto* const made = (_jbox*)jpatcher_getboxfromid(patcher, id);
    ASSERT_NE(made, nullptr);
    EXPECT_EQ(object_classname(made), "radiogroup"_sym);
    EXPECT_EQ(height(made), 72);
    object_method(made, "bfixwidth"_sym, "bfixwidth"_sym, 0L, nullptr); // as typing ends in a view
    EXPECT_EQ(height(made), 72);
    // From a file it comes as it was.
    EXPECT_EQ(height(new_box("radiogroup", R"({"size": 4, "patching_rect": [0, 0, 18, 50]})")), 50);
}

TEST_F(Boxes, KeepTheirStateInFiles) {
    // The value is what the second box saves, not what was sent: a number with a maximum of 50
    // that is set to 70 has 50 in its file.
    const struct {
        const char* name;
        const char* json;
        const char* message;
        const char* key;
        const char* value;
    } cases[] = {
        {"toggle", "{}", "set 1", "value", "1"},
        {"number", R"({"maximum": 50})", "set 70", "value", "50"},
        {"flonum", "{}", "set 0.5", "value", "0.50"},
        {"slider", R"({"size": 1000})", "set 700", "value", "700"},
        {"radiogroup", R"({"itemtype": 1, "size": 3})", "set 0 1 1", "value", "0 1 1"},
        {"rslider", R"({"min": -5})", "set -2 9", "value", "-2 9"},
        {"message", R"({"text": "old"})", "set a $1 b, c", "text", "a $1 b, c"},
        {"comment", R"({"text": "one; two"})", "", "text", "one; two"},
        {"comment", "{}", "set \"a b\" 5", "text", "a b 5"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.name) + " " + c.message);
        _jbox* const box = new_box(c.name, c.json);
        if (*c.message)
            send_text(box, 0, c.message);
        _dictionary* d = saved_record(box);
        // The first box is gone before the second is made, so what the second one knows can only
        // come from the record.
        object_free(box);
        // The new box learns from this entry which patcher it is in. It is a reference, so freeing
        // the record doesn't take the patcher along.
        dictionary_appendobject_flags(d, "#P"_sym, patcher, KFLAG_REF);
        atom argument;
        atom_setobj(&argument, d);
        auto* const again = (_jbox*)object_new_typed("box"_sym, gensym(c.name), 1, &argument);
        object_free(d);
        // Saved a second time, so that the comparison covers both ways, out to a record and back
        // in.
        d = saved_record(again);
        long count = 0;
        atom* values = nullptr;
        ASSERT_EQ(dictionary_getatoms(d, gensym(c.key), &count, &values), 0);
        std::string text;
        // Joins the values with spaces. A text may lie there as a string object, which has to be
        // read differently from a plain atom.
        for (atom* value = values; value < values + count; ++value)
            text +=
                (value == values ? "" : " ") +
                std::string(value->type == ATYPE_OBJ ? string_getptr((_string*)value->value.as_obj)
                                                     : atom_string(value));
        EXPECT_EQ(text, c.value);
        object_free(d);
    }
    EXPECT_EQ(sent(), ""); // loading sends nothing
    // But once all boxes are there, they play what they show.
    const std::pair<const char*, const char*> shown[] = {
        {"toggle", "int 1"}, {"slider", "int 1"}, {"number", "int 1"}, {"flonum", "float 1"}};
    // The box without a saved value stays silent on "loadbang", and the one with a value sends it.
    for (const auto& [name, message] : shown) {
        object_method(new_box(name, "{}"), "loadbang"_sym);
        EXPECT_EQ(sent(), "");
        object_method(new_box(name, R"({"value": 1})"), "loadbang"_sym);
        EXPECT_EQ(sent(), message);
    }
}

// What "loadbang" sets comes anew each time. After a crash it would be set twice, as "bang" does.
TEST_F(Boxes, LeaveWhatTheyAreToldWhileTheirDocumentOpensOutOfItsFileAndLog) {
    _jbox* const box = new_box("toggle", "{}");
    // Stands for a document that is just opening. Each begin needs its end, or what follows would
    // still count as loading.
    eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_NONE, nullptr, nullptr);
    send_text(box, 0, "bang");
    eventcontext_end();
    EXPECT_EQ(sent(), "int 1");
    const auto saves_value = [=] {
        _dictionary* const d = saved_record(box);
        const bool found = dictionary_hasentry(d, "value"_sym);
        object_free(d);
        return found;
    };
    EXPECT_TRUE(saves_value()); // in a copy
    // Neither the file nor the log may hold the value, so both kinds of saving are tried. Outside
    // of them the same record does have it, as the line above shows.
    for (const uint64_t variant : {(uint64_t)EVENTVARIANT_NONE, (uint64_t)EVENTVARIANT_LOG}) {
        eventcontext_begin(EVENTCONTEXT_SAVING, variant, nullptr, nullptr);
        EXPECT_FALSE(saves_value());
        eventcontext_end();
    }
}

// Colours that a box only follows are not the document's: it looks right in every theme.
TEST_F(Boxes, FollowTheThemeAndSaveNoneOfIt) {
    // Taken from the current folder, so the test has to run where "resources" lies.
    const auto folder = std::filesystem::absolute("resources/interfaces/themes").string();
    const auto load = [&](const char* theme) {
        ASSERT_EQ(jcolor_loadtheme(theme, pathid_fromdiskpath(folder), JCOLOR_STYLEDEFAULTS), 0);
    };
    load("default.zubtheme");
    const _jrgba red{1, 0, 0, 1};
    for (const std::string name : names) {
        // There are two boxes of each class: the first keeps to the theme, and the second gets a
        // colour of its own, which has to survive the change.
        SCOPED_TRACE(name);
        _jpatcher* const p = new_patcher((R"({"boxes": [{"box": {"zubclass": ")" + name +
                                          R"("}}, {"box": {"zubclass": ")" + name + R"("}}]})")
                                             .c_str());
        auto* const box = (_jbox*)jpatcher_boxlist(p)->head->thing;
        auto* const own = (_jbox*)jpatcher_boxlist(p)->tail->thing;
        object_attr_setjrgba(own, "bgcolor"_sym, &red);
        _jrgba dark{}, light{}, kept{};
        object_attr_getjrgba(box, "bgcolor"_sym, &dark);
        load("light.zubtheme");
        object_attr_getjrgba(box, "bgcolor"_sym, &light);
        object_attr_getjrgba(own, "bgcolor"_sym, &kept);
        // It is enough that the colour became lighter, so the themes may change their exact
        // values.
        EXPECT_LT(dark.green, light.green);
        EXPECT_TRUE(jrgba_compare(&kept, &red));
        _dictionary* const d = saved_record(box);
        // Not every class need have all of these; a colour that a class lacks is not in its record
        // either.
        for (const char* color : {"bgcolor", "textcolor", "elementcolor", "knobcolor", "tricolor"})
            EXPECT_FALSE(dictionary_hasentry(d, gensym(color))) << color;
        object_free(d);
        object_free(p);
        // The next class reads its dark colour first, so it has to start from this theme again.
        load("default.zubtheme");
    }
}

TEST_F(Boxes, FollowTheMouse) {
    // The boxes lie apart from each other, and the cases below reach them by their positions in
    // the patcher, so moving one means changing its cases, too.
    new_box("button", R"({"patching_rect": [0, 0, 20, 20]})");
    new_box("toggle", R"({"patching_rect": [30, 0, 20, 20]})");
    new_box("message", R"({"patching_rect": [60, 0, 40, 22], "text": "hello"})");
    new_box("number", R"({"patching_rect": [110, 0, 50, 22]})");
    new_box("slider", R"({"patching_rect": [0, 50, 120, 20], "size": 101})");
    new_box("number", R"({"patching_rect": [170, 0, 50, 22], "value": 9223372036854775806})");
    new_box("radiogroup", R"({"patching_rect": [300, 0, 18, 36]})");
    new_box("radiogroup", R"({"patching_rect": [330, 0, 18, 36], "itemtype": 1})");
    new_box("rslider", R"({"patching_rect": [300, 100, 20, 108], "size": 101, "value": [20, 60]})");
    _patcherview* const view = show(patcher);
    // The cases build on each other, so their order counts. The number at 130 is dragged up by 5
    // to 5, then down by 30 to -25. The one at 190 begins one below the largest 64-bit number and
    // has to stop there although it is dragged by 10.
    const struct {
        double x, y, to_x, to_y;
        // The "rslider" begins with 20 and 60. Dragging its low end gives 30 and 60, dragging the
        // range gives 40 and 70, and the last drag stops when the high end is at 100. The distance
        // of 30 is kept, so the low end sends 70.
        const char* sent;
    } cases[] = {
        {10, 10, 10, 10, "bang"},
        {40, 10, 40, 10, "int 1"},
        {80, 10, 80, 10, "hello"},
        {130, 10, 130, 10, ""},
        {130, 10, 130, 5, "int 5"},
        {130, 10, 130, 40, "int -25"},
        {60, 60, 500, 60, "int 50, int 100"},
        {190, 20, 190, 10, "int 9223372036854775807"},
        {305, 30, 305, 30, "int 1"},
        {335, 30, 335, 30, "list 0 1"},
        {310, 184, 310, 174, "int 30"},  // the low end
        {310, 160, 310, 150, "int 40"},  // the range
        {310, 150, 310, -900, "int 70"}, // as far as the high end may go
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.x);
        // A press with the right button must neither send anything nor disturb the left press that
        // follows.
        press(view, c.x, c.y, juce::ModifierKeys::rightButtonModifier);
        EXPECT_EQ(sent(), ""); // it is for menus
        press(view, c.x, c.y);
        // A case that ends where it began is a plain click, without any drag.
        if (c.to_x != c.x || c.to_y != c.y)
            drag(view, c.to_x, c.to_y);
        release(view, c.to_x, c.to_y);
        EXPECT_EQ(sent(), c.sent);
    }
}

// Palettes wait for these.
TEST_F(Boxes, TellWhenASliderIsHeldAndMoved) {
    std::string told;
    // Collects the names of all notices in their order, so a missing, doubled or misplaced one
    // shows up in the text.
    Listener listener(
        [&](symbol* message, void*, void*) { told += std::string(message->name) + " "; });
    _jbox* const box = new_box("slider", R"({"patching_rect": [0, 0, 120, 20]})");
    listener.attach(box);
    _patcherview* const view = show(patcher);
    press(view, 60, 10);
    drag(view, 60, 10); // nothing new
    release(view, 60, 10);
    EXPECT_EQ(told, "slider_mousedown modified slider_mouseup ");
    told.clear();
    // No press came before this, so there is no holding to end and no notice may come.
    release_right(box, view); // a right click
    EXPECT_EQ(told, "");
    // The value is already the one under the mouse, so this time there is no "modified". The press
    // has to end although the right button is named in the release, or whoever waits for it would
    // wait on.
    press(view, 60, 10);
    release_right(box, view);
    EXPECT_EQ(told, "slider_mousedown slider_mouseup ");
    // The values themselves are not looked at in this test.
    sent();
}

TEST_F(Boxes, DragTheDigitUnderTheMouse) {
    _jbox* const box = new_box("flonum", R"({"patching_rect": [0, 0, 100, 22], "value": 1.25})");
    _patcherview* const view = show(patcher);
    // The position decides which digit moves, and each pixel up adds one to it. At 16 lie the
    // units, so two pixels make 3.25 of 1.25; 90 is on the side of the last digit, so two more
    // make 3.27.
    const struct {
        double x;
        const char* sent;
    } cases[] = {
        {16, "float 3.25"}, // two units up
        {90, "float 3.27"},
    };
    for (const auto& c : cases) {
        press(view, c.x, 12);
        drag(view, c.x, 10);
        release(view, c.x, 10);
        EXPECT_EQ(sent(), c.sent);
    }
    // The 7 was never entered, so the drag starts from 3.27 and one pixel adds one unit. The
    // return after it finds nothing typed and must not send a second time.
    type(box, "7"); // forgotten by the drag
    press(view, 16, 12);
    drag(view, 16, 11);
    type(box, "\r");
    EXPECT_EQ(sent(), "float 4.27");
}

TEST_F(Boxes, TakeTypedNumbers) {
    // Return enters the text, backspace takes the last character away and escape gives up. The key
    // \x1e raises the number by one, from 7 to 8.
    const struct {
        const char* name;
        // A comma counts as a decimal point, but only one is allowed: "0,5" is 0.5, while
        // "1.000,5" is refused. Refused text stays: "1e" is no number, but with a 2 typed behind
        // it, it becomes 1e2, which is 100.
        const char* typed;
        const char* sent;
    } cases[] = {
        {"number", "12", ""},
        {"number", "-12\r", "int -12"},
        {"number", "12\b\b34.5\r", "int 34"},
        {"number", "440,0\r", "int 440"},
        {"number", "x34\r", "int 34"}, // the letter was for others
        {"number", "12\x1b\r", ""},
        {"number", "-\r", ""},
        {"number", "7\r\x1e", "int 7, int 8"},
        {"number", "34x5\r", ""},
        {"number", "34x\r\b\r", "int 34"}, // what is no number stays, to be mended
        {"flonum", "1e\r2\r", "float 100"},
        {"flonum", "1.2.5\r", ""},
        {"flonum", "1.000,5\r", ""},
        {"flonum", "1 2\r", ""},
        {"flonum", "0,5\r", "float 0.5"},
        {"flonum", "1e-3\r", "float 0.001"},
    };
    for (const auto& c : cases) {
        // A new box for each case, because text that was not accepted would still stand in the old
        // one.
        type(new_box(c.name), c.typed);
        EXPECT_EQ(sent(), c.sent) << c.typed;
    }
}

TEST_F(Boxes, SaveNumbersThatAreBeingTyped) {
    const TestFolder files;
    for (const auto& [name, value] : {std::pair{"number", "int 220"}, {"flonum", "float 220"}}) {
        _jbox* const box = new_box(name);
        // There is no return, so the number is still being typed when the file is written. Saving
        // has to enter it: the box sends it, and the file holds it.
        type(box, "220");
        EXPECT_EQ(jpatcher_saveto(patcher, nullptr, "song.zubpat", files.id(), 0), 0);
        EXPECT_EQ(sent(), value);
        EXPECT_NE(files.read("song.zubpat").find("\"value\" : 220"), std::string::npos);
        // Otherwise the file of the second round would also hold the number of the first box, and
        // the search would succeed without the second.
        object_free(box);
    }
}

TEST_F(Boxes, MayBeFreedByWhatTheySend) {
    for (const char* name : {"button", "toggle", "message", "number", "flonum", "slider"}) {
        SCOPED_TRACE(name);
        // Made without the usual receiver, so that the one below is the first to hear from the
        // box.
        _jbox* const box = ViewTest::new_box(patcher, name, R"({"text": "a, b"})");
        receiver* const last = receiver_new("last");
        // Frees the box while it is still sending. For the message this is after "a", with "b" yet
        // to come, so a box must not touch itself after sending without knowing that it still
        // exists. The flag keeps the box from being freed twice.
        receiver_react(last, [box, done = false]() mutable {
            if (!std::exchange(done, true))
                object_free(box);
        });
        outlet_add(jbox_getoutlet(box, 0), last);
        send_text(box, 0, "bang");
        // What arrives doesn't matter here, just that something was sent and the program still
        // runs.
        EXPECT_NE(sent(), "");
    }
}

TEST_F(Boxes, LightUpForAMoment) {
    // Black at rest and white when lit, so that the brightness of one pixel in the middle tells
    // the two apart.
    _jbox* const box = new_box("button", R"({"patching_rect": [0, 0, 20, 20],
        "elementcolor": [0, 0, 0, 1], "blinkcolor": [1, 1, 1, 1]})");
    _patcherview* const view = show(patcher);
    const auto light = [&] { return paint(view).getPixelAt(10, 10).getBrightness(); };
    EXPECT_LT(light(), 0.1);
    send_text(box, 0, "bang");
    EXPECT_GT(light(), 0.9);
    // A second is longer than the light lasts, so the button has to be dark again without another
    // message.
    pass_time(1000);
    EXPECT_LT(light(), 0.1);
    EXPECT_EQ(sent(), "bang");
}

TEST_F(Boxes, ChangeMessagesOnAnyThread) {
    _jbox* const box = new_box("message", R"({"text": "old"})");
    // The other thread must get the new text out at once, though the text field follows only when
    // the main thread runs its queue. So the answer is checked before the queue runs, and the
    // field after it.
    elsewhere([box] {
        send_text(box, 0, "set new");
        send_text(box, 0, "bang");
    });
    EXPECT_EQ(sent(), "new");
    sched_dequeue();
    EXPECT_EQ(text_of(box), "new");
}

TEST_F(Boxes, KeepThePlaceholdersOfAbstractions) {
    atom arguments[] = {long_atom(1001), long_atom(7)}; // #0 and #1
    // Has to be there before the box is made, whose text already refers to it.
    object_addattr_atoms(patcher, "arguments", "atom"_sym, 0, 2, arguments);
    _jbox* const box = new_box("message", R"({"text": "a #1"})");
    // The box sends the text with the argument filled in, but keeps the text with the placeholder
    // for the file. When "c" is typed, what was kept before has to go, or the old text would come
    // back. "#1 d" begins with a number once it is filled in, so it is sent as a list.
    const struct {
        const char* typed;
        const char* sent;
        const char* kept; // null: nothing but the text
    } cases[] = {
        {"a #1", "a 7", "a #1"},
        {"b #1", "b 7", "b #1"},
        {"c", "c", nullptr},
        {"#1 d", "list 7 d", "#1 d"},
    };
    for (const auto& c : cases) {
        object_method(box, "settext"_sym, c.typed);
        object_method(box, "enter"_sym);
        send_text(box, 0, "bang");
        EXPECT_EQ(sent(), c.sent);
        // The attribute may not exist at all, so this is asked before its value is read.
        void* const kept = object_attr_get(box, "frozen_text"_sym)
                               ? object_attr_getobj(box, "frozen_text"_sym)
                               : nullptr;
        ASSERT_EQ(kept != nullptr, c.kept != nullptr) << c.typed;
        if (kept) {
            EXPECT_STREQ(string_getptr((_string*)kept), c.kept);
        }
    }
}

TEST_F(Boxes, CutCommentsToAWidth) {
    _jbox* const box = new_box("comment");
    object_method(box, "setwithtruncation"_sym, "a text of some length", 60, " ▾");
    const std::string text = text_of(box);
    // The whole text has 21 bytes, so fewer than 20 together with the ending means that it was
    // really cut. The exact place depends on the font and is left open.
    EXPECT_TRUE(text.starts_with("a t") && text.ends_with(" ▾") && text.size() < 20) << text;
    // No letter fits into a width of 1, so only the ending is left. These letters take two bytes
    // each in UTF-8, and a cut between the two would leave half a letter.
    object_method(box, "setwithtruncation"_sym, "äöüäöü", 1, "…");
    EXPECT_EQ(text_of(box), "…");
}

TEST_F(Boxes, KeepWhatIsTypedBehindTheirNames) {
    // What follows the name is the text, commas included, up to the first attribute; the space
    // before the attribute stays. An attribute "@text" sets the text itself.
    const struct {
        const char *typed, *text;
    } cases[] = {
        {"message append loop.wav, bang", "append loop.wav, bang"},
        {"comment My Set", "My Set"},
        {"comment My Set @fontsize 20", "My Set "},
        {"comment @text Mine", "Mine"},
        {"comment", ""},
    };
    for (const auto& c : cases)
        EXPECT_EQ(text_of(newobject_fromboxtext(patcher, c.typed)), c.text) << c.typed;
    load_external("fpic");
    // The picture may be named as an argument or as an attribute, and the attribute wins over the
    // argument.
    for (const char* const typed : {"fpic sky.png", "fpic other.png @pic sky.png"}) {
        void* const picture = newobject_fromboxtext(patcher, typed);
        EXPECT_EQ(object_attr_getsym(picture, "pic"_sym), "sky.png"_sym) << typed;
        // The file doesn't exist, and the error names the picture that was looked for. Reading it
        // here also keeps TearDown() from finding it.
        EXPECT_EQ(posted(), "can't find the picture sky.png");
    }
}

// Scripts and drops name a text, but no size.
TEST_F(Boxes, MakeMessagesAsWideAsTheirText) {
    show(patcher);
    _jbox* const all[] = {
        newobject_fromboxtext(patcher, R"(message @text "words that take some room")"),
        newobject_sprintf(patcher, "@zubclass message @text \"words that take some room\""),
    };
    for (_jbox* const box : all) {
        EXPECT_EQ(text_of(box), "words that take some room");
        // Wider than 100 and lower than 30 means that the text stands in a single line.
        EXPECT_GT(box->patching_rect.width, 100);
        EXPECT_LT(box->patching_rect.height, 30);
    }
    // Where the file gives a size, it counts, even if the text needs several lines in it.
    const _jbox* const sized = new_box("message", R"({"text": "words that take some room",
        "linecount": 3, "patching_rect": [9, 9, 60, 49]})");
    EXPECT_LT(sized->patching_rect.width, 100);
}

TEST_F(Boxes, ComeFromOldTextFiles) {
    const struct {
        const char* name;
        // The numbers begin with the position and the width; the messages and comments have their
        // text at the end, which may consist of several atoms: "hi" and 5 become "hi 5".
        std::vector<atom> line;
        // A height of 0 means that the line holds none, and the check below passes over it.
        _rect rect;
        const char* text;
    } cases[] = {
        {"button", {long_atom(1), long_atom(2), long_atom(15), long_atom(0)}, {1, 2, 15, 15}, ""},
        {"toggle", {long_atom(1), long_atom(2), long_atom(15), long_atom(0)}, {1, 2, 15, 15}, ""},
        {"number", {long_atom(1), long_atom(2), long_atom(35)}, {1, 2, 35, 0}, ""},
        {"slider",
         {long_atom(1), long_atom(2), long_atom(18), long_atom(99), long_atom(64)},
         {1, 2, 18, 99},
         ""},
        {"rslider", {long_atom(1), long_atom(2), long_atom(18), long_atom(99)}, {1, 2, 18, 99}, ""},
        {"message",
         {long_atom(1), long_atom(2), long_atom(80), long_atom(196617), symbol_atom("hi"),
          long_atom(5)},
         {1, 2, 80, 0},
         "hi 5"},
        {"comment",
         {long_atom(1), long_atom(2), long_atom(80), long_atom(196617), symbol_atom("a;b")},
         {1, 2, 80, 0},
         "a;b"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // The call takes atoms that it might change, so it gets a copy and not the constant table.
        std::vector<atom> line = c.line;
        auto* const box =
            (_jbox*)jpatcher_newinstance(patcher, gensym(c.name), (long)line.size(), line.data());
        // Must hold before the rest is read, as a line that isn't understood could give a box of
        // another kind.
        ASSERT_EQ(object_classname(box), gensym(c.name));
        const _rect& r = box->patching_rect;
        EXPECT_TRUE(r.x == c.rect.x && r.y == c.rect.y && r.width == c.rect.width);
        EXPECT_TRUE(c.rect.height == 0 || r.height == c.rect.height);
        EXPECT_EQ(box->textfield ? text_of(box) : "", c.text);
    }
}

// With ZUB_PICTURES one sees that they look like one family.
TEST_F(Boxes, PaintThemselvesAndNothingBesides) {
    // The rectangles must not overlap: a pixel in two of them would be counted twice, and the sum
    // at the end would be wrong.
    const struct {
        const char* name;
        const char* json;
    } boxes[] = {
        {"comment", R"({"patching_rect": [20, 14, 200, 20], "text": "Click, drag and type:"})"},
        {"button", R"({"patching_rect": [20, 50, 24, 24]})"},
        {"button", R"({"patching_rect": [52, 50, 24, 24]})"},
        {"toggle", R"({"patching_rect": [90, 50, 24, 24]})"},
        {"toggle", R"({"patching_rect": [122, 50, 24, 24], "value": 1})"},
        {"message", R"({"patching_rect": [160, 50, 90, 22], "text": "hello 1"})"},
        {"newobj", R"({"patching_rect": [262, 50, 70, 22], "text": "pack 0 0"})"},
        {"number", R"({"patching_rect": [20, 90, 50, 22], "value": 127})"},
        {"flonum", R"({"patching_rect": [90, 90, 60, 22], "value": 0.125})"},
        {"number", R"({"patching_rect": [160, 90, 36, 22], "value": 1234567})"},
        {"number", R"({"patching_rect": [210, 90, 90, 22], "fontsize": 20, "value": 48})"},
        {"slider", R"({"patching_rect": [20, 130, 160, 20], "value": 40})"},
        {"slider", R"({"patching_rect": [340, 20, 20, 140], "value": 100})"},
        {"slider", R"({"patching_rect": [370, 20, 20, 140]})"},
        {"radiogroup", R"({"patching_rect": [303, 84, 18, 36], "value": 1})"},
        {"radiogroup", R"({"patching_rect": [321, 84, 18, 36], "itemtype": 1, "value": [1, 0]})"},
        {"rslider", R"({"patching_rect": [130, 200, 120, 20], "value": [30, 90]})"},
        {"button", R"({"patching_rect": [200, 130, 60, 60]})"},
        {"toggle", R"({"patching_rect": [270, 130, 60, 60], "value": 1})"},
        {"message",
         R"({"patching_rect": [20, 165, 100, 22], "linecount": 2,
                        "text": "a longer message that wraps"})"},
    };
    _jbox *first = nullptr, *typed = nullptr;
    std::vector<_jbox*> all;
    for (const auto& b : boxes) {
        _jbox* const box = all.emplace_back(new_box(b.name, b.json));
        if (!first && !strcmp(b.name, "button"))
            first = box;
        if (!typed && !strcmp(b.name, "number"))
            typed = box;
    }
    _patcherview* const view = show(patcher, 410, 230);
    // Lights up the first button, so that the picture shows one that is lit beside one that isn't.
    send_text(first, 0, "bang");
    ViewTest::save(paint(view, 2), "locked.png");
    // Painted again at its normal size, as the counting below takes a pixel for a unit of the
    // rectangles. The saved pictures are twice as large.
    const juce::Image image = paint(view);
    const juce::Colour background = view->canvas->getCurrentBackgroundColour();
    // Counts the pixels in an area that differ from the background.
    const auto coloured = [&](const juce::Rectangle<int>& area) {
        int count = 0;
        for (int y = area.getY(); y < area.getBottom(); ++y)
            for (int x = area.getX(); x < area.getRight(); ++x)
                count += image.getPixelAt(x, y) != background;
        return count;
    };
    int inside = 0;
    for (_jbox* box : all) {
        const _rect& r = box->patching_rect;
        // Where ports are shown in a locked patcher, they reach 4 pixels below the box and still
        // count as its own.
        const int below = box->showportslocked ? 4 : 0; // where outlets hang
        const int count = coloured({(int)r.x, (int)r.y, (int)r.width, (int)r.height + below});
        // A box that paints nothing would pass the comparison of the sums, so each has to show
        // something by itself.
        EXPECT_GT(count, 20) << object_classname(box)->name << " at " << r.x;
        inside += count;
    }
    // The whole picture may hold no more coloured pixels than the boxes together; a single one
    // beside them makes the two numbers differ.
    EXPECT_EQ(coloured(image.getBounds()), inside);
    // Neither press is released, so the picture shows a message that is held down and a number
    // with half-typed digits.
    press(view, 200, 60);
    press(view, 50, 102);
    type(typed, "12");
    ViewTest::save(paint(view, 2), "inuse.png");
    patcherview_set_locked(view, 0);
    ViewTest::save(paint(view, 2), "unlocked.png");
    sent();
}

TEST_F(Boxes, SendABangWhenATextButtonIsReleasedInside) {
    _jbox* const box =
        new_box("textbutton", R"({"patching_rect": [10, 10, 100, 22], "text": "Save"})");
    _patcherview* const view = show(patcher);
    // In a locked view the clicks go to the button instead of selecting and moving it.
    object_attr_setchar(view, "locked"_sym, 1);
    sent();
    press(view, 20, 20);
    EXPECT_EQ(sent(), "");
    release(view, 20, 20);
    EXPECT_EQ(sent(), "bang");
    press(view, 20, 20);
    // The button ends at 110, so 200 is outside, and letting go there has to cancel the bang.
    drag(view, 200, 20);
    release(view, 200, 20);
    EXPECT_EQ(sent(), "");
    release_right(box, view); // a right click
    EXPECT_EQ(sent(), "");
    // The press was with the left button, so the release counts, although the right button is
    // named in it. Without a press, as above, the same release does nothing.
    press(view, 20, 20);
    release_right(box, view);
    EXPECT_EQ(sent(), "bang");
    // The text from the record has to be saved unchanged after all the clicks.
    _dictionary* const saved = saved_record(box);
    symbol* text = nullptr;
    dictionary_getsym(saved, "text"_sym, &text);
    EXPECT_EQ(text, "Save"_sym);
    object_free(saved);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
