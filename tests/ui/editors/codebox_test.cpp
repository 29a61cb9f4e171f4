// The box in which code is written: its text, its editors in several views, and who runs it.
#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/editing/clipboard.h"
#include "tests/support/stored.h"
#include "tests/ui/editors/support/owner.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/offscreenwindow.h"
#include "tests/view/support/view.h"
#include "ui/editors/CodeBoxComponent.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

namespace {

// One box in one patcher, shown in a first view. Each view that shows it has an editor with a text
// of its own, and saved() asks the box itself, so the tests can tell which of the texts the box
// goes by.
class CodeBox : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        patcher = new_patcher();
        box = (_codebox*)new_box(patcher, "codebox",
                                 R"({"patching_rect": [10, 10, 300, 200], "code": "var a;\n"})");
        ASSERT_NE(box, nullptr);
        view = show(patcher);
    }
    void TearDown() override {
        // Holds for each test here: whatever the box posts while it runs makes the test fail. Some
        // steps below have no other check than this one.
        EXPECT_EQ(posted(), "");
        ViewTest::TearDown();
    }

    // The component belongs to the view, so the reference must not be kept once that view is
    // freed. If the view holds a component of another kind, the cast throws.
    CodeBoxComponent& in(_patcherview* shownin) {
        juce::Component* found = nullptr;
        object_method(shownin, "getcontainedcomponent"_sym, box, &found);
        return dynamic_cast<CodeBoxComponent&>(*found);
    }
    std::string text(_patcherview* shownin) {
        return in(shownin).getTextEditor().getDocument().getAllContent().toStdString();
    }
    void type(_patcherview* shownin, const char* what) {
        // The editor of a locked view is read-only and would not take the text.
        in(shownin).getCodeEditor().setReadOnly(false);
        in(shownin).getCodeEditor().insertTextAtCaret(what);
    }
    std::string saved() {
        _dictionary* const d = dictionary_new();
        object_method(box, "jsave"_sym, d);
        const char* code = nullptr;
        dictionary_getstring(d, "code"_sym, &code);
        // Copied because the characters belong to the dictionary, which is freed next. "(none)"
        // tells a missing entry from an empty text.
        const std::string copy = code ? code : "(none)";
        object_free(d);
        return copy;
    }
    void tell(const char* name, std::vector<long> numbers) {
        std::vector<atom> atoms(numbers.size());
        for (size_t i = 0; i < numbers.size(); ++i)
            atom_setlong(&atoms[i], numbers[i]);
        atom answer;
        object_method_typed(box, gensym(name), (long)atoms.size(), atoms.data(), &answer);
    }

    _jpatcher* patcher = nullptr;
    _codebox* box = nullptr;
    _patcherview* view = nullptr;
};

} // namespace

TEST_F(CodeBox, SavesWhatWasTypedLast) {
    EXPECT_EQ(saved(), "var a;\n");
    // Cleared so that the typing below is what sets it, and not the making of the box.
    jpatcher_set_dirty(patcher, 0);
    _patcherview* const second = show(patcher);
    EXPECT_EQ(text(second), "var a;\n");
    type(view, "1");
    EXPECT_TRUE(jpatcher_get_dirty(patcher));
    EXPECT_EQ(text(second), "var a;\n"); // each has its own
    type(second, "2");
    // The box goes by the editor that was typed into last: the second has "2var a;\n", although
    // the first still shows "1var a;\n".
    EXPECT_EQ(saved(), "2var a;\n");
    type(second, "3");
    object_free(second);
    // The text of a view that closes stays with the box, even while another view with an older
    // text is open.
    EXPECT_EQ(saved(), "23var a;\n");
    type(view, "4");
    object_free(view); // no view is left
    // The first view never took over the text of the second, so "4" follows its own "1", and this
    // text is now the latest.
    EXPECT_EQ(saved(), "14var a;\n");
    _patcherview* const third = show(patcher);
    EXPECT_EQ(text(third), "14var a;\n");
    // Filling a new editor is no edit. If it were, the first undo would leave the text empty.
    EXPECT_FALSE(in(third).getTextEditor().getDocument().getUndoManager().canUndo());

    _string* const given = string_new("new");
    type(third, "lost");
    // Replaces the text in the open view too, together with what was typed there and not yet
    // saved. The string is freed right after, so the text has to be taken during the call.
    object_method(box, "setcode"_sym, given);
    object_free(given);
    EXPECT_EQ(text(third), "new");
    EXPECT_EQ(saved(), "new");
}

TEST_F(CodeBox, IsCompiledByKeyAndButton) {
    // There is no target yet, so the key has nobody to ask; it must pass without anything being
    // posted.
    in(view).getCodeEditor().keyPressed(
        juce::KeyPress(juce::KeyPress::returnKey, juce::ModifierKeys::commandModifier, 0));
    textowner* const target = textowner_new();
    object_method(box, "compiletarget"_sym, target);
    in(view).getCodeEditor().keyPressed(
        juce::KeyPress(juce::KeyPress::returnKey, juce::ModifierKeys::commandModifier, 0));
    EXPECT_EQ(heard_by(target), "compile");
    object_attr_setchar(view, "locked"_sym, 0);
    for (const bool locked : {false, true}) { // the button works in both
        object_attr_setchar(view, "locked"_sym, locked);
        OffscreenWindow window(view);
        // The box starts at 10, 10, so this is 15, 193 within it: in the bar below the text, which
        // ends at 184. The click at 100 is in the same bar but beside the button.
        window.click({25, 203});
        EXPECT_EQ(heard_by(target), "compile") << locked;
        window.click({100, 203});
        EXPECT_EQ(heard_by(target), "") << locked;
    }
    object_free(target);
    // The target was freed while it was still set in the box. Compiling now has to do nothing and
    // post nothing.
    object_method(box, "compile"_sym);
}

TEST_F(CodeBox, IsTypedIntoWhileThePatcherIsEdited) {
    object_attr_setchar(view, "locked"_sym, 1);
    EXPECT_TRUE(in(view).getCodeEditor().isReadOnly());
    object_attr_setchar(view, "locked"_sym, 0);
    EXPECT_FALSE(in(view).getCodeEditor().isReadOnly());
    OffscreenWindow window(view);
    // The click lands in the text, so the editor takes the focus and the box is not selected. With
    // the focus there, the view passes its edit commands to the editor.
    window.click({150, 100});
    EXPECT_TRUE(in(view).getCodeEditor().hasKeyboardFocus(true));
    EXPECT_EQ(view->canvas->getBoxSelection().getNumSelected(), 0);
    const auto offers = [this](const char* name) {
        return (long)object_method(view, "updatecommand"_sym, gensym(name), nullptr);
    };
    // Nothing is selected and nothing has been edited yet, so neither can be offered.
    EXPECT_EQ(offers("copy"), 0);
    EXPECT_EQ(offers("undo"), 0);
    atom answer;
    object_method_typed(view, "selectall"_sym, 0, nullptr, &answer);
    EXPECT_EQ(offers("copy"), 1);
    EXPECT_EQ(offers("cut"), 1);
    object_method_typed(view, "cut"_sym, 0, nullptr, &answer);
    EXPECT_EQ(text(view), "");
    EXPECT_EQ(offers("undo"), 1);
    object_method_typed(view, "undo"_sym, 0, nullptr, &answer);
    EXPECT_EQ(text(view), "var a;\n");

    window.click({150, 15}); // the frame is for the patcher
    EXPECT_EQ(view->canvas->getBoxSelection().getNumSelected(), 1);
    EXPECT_FALSE(in(view).getCodeEditor().hasKeyboardFocus(true));
    EXPECT_EQ(view->canvas->getFocusBox(), nullptr);
}

TEST_F(CodeBox, ShowsErrorsAndRangesThatItsClientNames) {
    _patcherview* const second = show(patcher);
    atom error, answer;
    atom_setobj(&error, parse(R"({"line": 1, "msg": "wrong"})"));
    object_method_typed(box, "seterror"_sym, 1, &error, &answer);
    // Freed before the third view opens, so what that view shows must come from what the box has
    // kept.
    object_free(atom_getobj(&error));
    _patcherview* const third = show(patcher);
    const auto count = [this](_patcherview* v) {
        return in(v).getTextEditor().getAnnotationComponent().getAnnotations().size();
    };
    for (_patcherview* const each : {view, second, third})
        EXPECT_EQ(count(each), 1u);
    object_method_typed(box, "clearerrors"_sym, 0, nullptr, &answer);
    EXPECT_EQ(count(third), 0u);

    // The numbers are line and column of the start, then of the end, all from 0. Three numbers are
    // not enough and leave the selection of the case before. An end ahead of the start gives an
    // empty selection at the start, here 5, and an end beyond the text is moved to its length, 7.
    const struct {
        std::vector<long> range;
        int start, end;
    } cases[] = {
        {{0, 1, 0, 3}, 1, 3}, {{0, 1, 0}, 1, 3}, {{0, 5, 0, 2}, 5, 5}, {{0, 0, 9, 9}, 0, 7}};
    for (const auto& c : cases) {
        tell("highlight_range", c.range);
        const juce::Range<int> selected = in(view).getCodeEditor().getHighlightedRegion();
        EXPECT_EQ(selected.getStart(), c.start);
        EXPECT_EQ(selected.getEnd(), c.end);
    }
}

TEST_F(CodeBox, ShowsErrorsAtTheirLinesInLaterViews) {
    atom error, answer;
    atom_setobj(&error, parse(R"({"line": 1, "msg": "wrong"})"));
    object_method_typed(box, "seterror"_sym, 1, &error, &answer);
    object_free(atom_getobj(&error));
    type(view, "// new\n\n");
    const auto line = [this](_patcherview* v) {
        return in(v).getTextEditor().getAnnotationComponent().getAnnotations()[0]->getLine();
    };
    EXPECT_EQ(line(view), 3);
    // A later view has to begin with the line where the error is now, not with the one that the
    // client once named. A change of syntax must not set it back either.
    EXPECT_EQ(line(show(patcher)), 3);
    object_attr_setsym(box, "syntax"_sym, ".lua"_sym);
    EXPECT_EQ(line(view), 3);
}

TEST_F(CodeBox, ChangesItsLanguageFontAndFrameAtOnce) {
    EXPECT_EQ(box->margin, 4);
    EXPECT_EQ(box->syntax, ".js"_sym);
    const auto editor = [this] {
        return in(view).getTextEditor().getAnnotationComponent().getBounds();
    };
    // The box is 300 by 200. The margin takes 4 on both sides and leaves 292; a bar of 16 above
    // and one below leave 168. With "insidebar" the bars go and the text has the full height.
    EXPECT_EQ(editor(), juce::Rectangle<int>(4, 16, 292, 168));
    object_attr_setlong(box, "margin"_sym, 10);
    EXPECT_EQ(editor(), juce::Rectangle<int>(10, 16, 280, 168));
    object_attr_setlong(box, "insidebar"_sym, 5);
    // Any number but 0 is kept as 1.
    EXPECT_EQ(box->insidebar, 1);
    EXPECT_EQ(editor(), juce::Rectangle<int>(10, 0, 280, 200));
    elsewhere([this] { object_attr_setlong(box, "margin"_sym, 20); }); // with overdrive on
    // Set this way the margin isn't applied at once, so the old bounds still hold until the queue
    // is served below.
    EXPECT_EQ(editor(), juce::Rectangle<int>(10, 0, 280, 200));
    sched_dequeue();
    EXPECT_EQ(editor(), juce::Rectangle<int>(20, 0, 260, 200));
    type(view, "x");
    object_attr_setsym(box, "syntax"_sym, ".lua"_sym);
    // Another language must not bring back the saved text: the "x" is only in the editor so far.
    EXPECT_EQ(text(view), "xvar a;\n");
    EXPECT_EQ(in(view).getCodeEditor().getColourScheme().types.size(), 10);
    const int before = in(view).getCodeEditor().getLineHeight();
    object_attr_setfloat(box, "fontsize"_sym, 24);
    EXPECT_GT(in(view).getCodeEditor().getLineHeight(), before);
    const double red[] = {1, 0, 0, 1};
    object_attr_setdouble_array(box, "textcolor"_sym, 4, red);
    // A change of theme sets the colours of the editor again, and the colour that the box has of
    // its own must win over them.
    in(view).sendLookAndFeelChange(); // as another theme does
    EXPECT_EQ(in(view).getCodeEditor().findColour(juce::CodeEditorComponent::defaultTextColourId),
              juce::Colours::red);
    // A box from an empty dictionary has to do with defaults, and must come and go without a post.
    object_free(new_box(patcher, "codebox", "{}"));
}

TEST_F(CodeBox, HasItsColourAroundTheText) {
    const _jrgba green{0, 0.5, 0, 1};
    object_attr_setjrgba(box, "bgcolor"_sym, &green);
    // Taken anew at each call, so it shows the attributes as they are at that moment.
    const auto picture = [this] {
        return in(view).createComponentSnapshot(in(view).getLocalBounds());
    };
    const juce::Colour colour = juce_color_from_jrgba(green);
    // One point on each side: in the margins of 4 at the left and right, and in the bars above and
    // below the text.
    const std::pair<int, int> frame[] = {{2, 100}, {297, 100}, {150, 4}, {150, 190}};
    for (const auto& [x, y] : frame)
        EXPECT_EQ(picture().getPixelAt(x, y), colour) << x << " " << y;
    EXPECT_NE(picture().getPixelAt(150, 100), colour);
    object_attr_setlong(box, "insidebar"_sym, 1); // which has a frame of its own
    for (const auto& [x, y] : frame)
        EXPECT_NE(picture().getPixelAt(x, y), colour) << x << " " << y;
}

// The edit menu and whoever runs the text ask for these by name.
TEST_F(CodeBox, DoesToItsTextWhatItIsTold) {
    if (!runs_on_display()) // which has a clipboard
        return;
    // Asked about after every step, so the stored text also shows when each becomes available.
    // "other" stands for a name that is no item.
    const char* const items[] = {"bundo", "bredo",  "bpaste",    "bcopy",
                                 "bcut",  "bclear", "selectall", "other"};
    std::string all;
    const auto look = [&](const std::string& what) {
        const JedCodeEditorComponent& editor = in(view).getCodeEditor();
        const juce::Range<int> selected = editor.getHighlightedRegion();
        // Line breaks are written as "|" so that each step stays on one line of the stored text.
        all += what + ": '" + juce::String(text(view)).replace("\n", "|").toStdString() + "' " +
               std::to_string(selected.getStart()) + "-" + std::to_string(selected.getEnd()) +
               ", at " + std::to_string(editor.getCaretPosition()) + ", line " +
               std::to_string(editor.getFirstLineOnScreen()) + ", can";
        for (const char* const item : items)
            if (object_method(box, "menuitem_enable"_sym, gensym(item)))
                all += std::string(" ") + item;
        long can = 0;
        // Two answers: the result says whether the box deals with copying at all, and can says
        // whether there is something to copy in this view.
        const bool copies = object_method(box, "cancopy_forview"_sym, view, &can);
        all += std::string(copies ? ", copies" : "") + (can ? " here\n" : "\n");
    };
    patcherview_set_locked(view, 0);
    juce::SystemClipboard::copyTextToClipboard("one two");
    const auto tell_box = [&](const char* message) {
        object_method(box, gensym(message));
        // What a message puts off is done before the look, or the stored text would show the state
        // before it.
        sched_dequeue();
        look(message);
    };
    look("as it begins");
    // Each message starts from what the one before left in the text, the undo history and the
    // clipboard, so another order gives another stored text.
    for (const char* const message : {"selectall", "bcopy", "bcut", "bundo", "bredo", "bpaste"})
        tell_box(message);
    tell("highlight_range", {0, 1, 0, 3});
    look("a range");
    tell_box("clear_highlights");
    tell("highlight_range", {0, 0, 0, 4});
    tell_box("bclear");
    object_method(box, "selectall_forview"_sym, view);
    look("selectall_forview");
    object_method(box, "copy_forview"_sym, view);
    all += "copied " + juce::SystemClipboard::getTextFromClipboard().toStdString() + "\n";

    // Into the editor that is named, or the first.
    _patcherview* const second = show(patcher);
    patcherview_set_locked(second, 0);
    clipboard_setdata(nullptr, 4, CLIPBOARD_TEXT, "more");
    atom which, answer;
    // The editor itself is the argument. With a count of 1 it is named; with 0 the same atom is
    // passed but doesn't count, and the first view gets the text.
    atom_setobj(&which, &in(second).getCodeEditor());
    for (const long count : {1, 0}) {
        object_method_typed(box, "paste"_sym, count, &which, &answer);
        all += "pasted: '" + text(view) + "' and '" + text(second) + "'\n";
    }
    object_free(second);

    // Enough empty lines for the wheel to have somewhere to go.
    _string* const given = string_new(std::string(200, '\n').c_str());
    object_method(box, "setcode"_sym, given);
    object_free(given);
    sched_dequeue();
    handle_messages();
    const juce::Time now;
    const juce::MouseEvent event(juce::Desktop::getInstance().getMainMouseSource(), {50, 50}, {}, 1,
                                 0, 0, 0, 0, &in(view), &in(view), now, {50, 50}, now, 1, false);
    juce::MouseWheelDetails wheel{};
    // Two full turns down and half a turn up, so the stored lines show the direction as well as
    // the distance.
    for (const float down : {-1.f, -1.f, 0.5f}) {
        wheel.deltaY = down;
        object_method(box, "mousewheeldirect"_sym, view, &event, &wheel);
        handle_messages();
        all += "the wheel: line " +
               std::to_string(in(view).getCodeEditor().getFirstLineOnScreen()) + "\n";
    }
    using Wants = long (*)(void*, void*, _pt, long);
    // The method takes the point by value, so it is fetched and called through a function type
    // that says so.
    const auto wants = (Wants)zgetfn(box, "wantsunlockedinteraction"_sym);
    // In pairs across each edge of the text, which is 4 to 296 wide and 16 to 184 high within the
    // box: a limit that is off by one pixel changes the stored text.
    for (const _pt at :
         {_pt{150, 15}, {150, 16}, {150, 183}, {150, 184}, {4, 50}, {5, 50}, {295, 50}, {296, 50}})
        all += std::to_string((int)at.x) + " " + std::to_string((int)at.y) +
               (wants(box, view, at, 0) ? " is the text's\n" : " is the patcher's\n");

    object_attr_setchar(box, "drawermode"_sym, 1); // it fills its page
    const _rect rect{0, 0, 250, 170};
    patcherview_set_rect(view, &rect);
    // The new size reaches the component with the messages, so they are handled before its bounds
    // are read.
    handle_messages();
    all += "in a page: " + in(view).getBounds().toString().toStdString() + "\n";
    expect_stored("tests/ui/editors/codemessages.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
