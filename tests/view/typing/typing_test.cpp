// Typing into boxes, from the first key to the step of undo.
#include "app/zubobject.h"
#include "kernel/object/symbol_literal.h"
#include "platform/desktop.h"
#include "tests/externals/support/externals.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/listener.h"
#include "tests/support/objects.h"
#include "tests/support/stored.h"
#include "tests/ui/support/clicks.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/offscreenwindow.h"
#include "tests/view/support/view.h"
#include "view/boxes/BoxComponent.h"
#include "view/commands/viewcommands.h"
#include "view/typing/AutoCompletionComponent.h"
#include "view/typing/MouseHider.h"
#include "view/typing/TextfieldComponent.h"
#include "view/typing/TextfieldTextEditor.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/eventcontext.h"
#include "zub/format.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/preferences.h"
#include "zub/textfield.h"
#include "zub/typedmess.h"

#include <cmath>
#include <functional>
#include <utility>

namespace {

using Key = juce::KeyPress;

// Fixture that drives the real editor of a box in a shown, unlocked patcher. A test makes a box,
// begins its edit, sends keys with press() or type(), and then compares two places:
// editor()->getText() for what stands on the screen, and text_of_box() for what has reached the
// box. The helpers look the box, its editor and its list up again at each call, because a key may
// end the edit or replace the object.
class Typing : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        start_objects();
        patcher = new_patcher();
        view = show(patcher);
        // Most tests edit in an unlocked patcher; those about locking set this to 1 themselves.
        object_attr_setchar(view, "locked"_sym, 0);
    }

    BoxComponent* component(const _jbox* box) { return view->canvas->boxComponentFromBox(box); }
    // Neither argument is escaped: a quote in text would break the JSON. What is given as more
    // goes in behind the rectangle and so has to begin with a comma, as in , "presentation": 1.
    _jbox* object_box(const char* text, const char* more = "") {
        return new_box(patcher, "newobj",
                       (std::string(R"({"id": "obj-1", "text": ")") + text +
                        R"(", "patching_rect": [20, 20, 60, 22])" + more + "}")
                           .c_str());
    }

    // Null once the edit is over.
    TextfieldTextEditor* editor() {
        // Asked of the canvas each time, so after a key the result can be null or the editor of
        // another box. Keep no pointer from here across press().
        BoxComponent* const edited = view->canvas->getCurrentEditBox();
        return edited ? edited->getTextfieldComponent()->getEditor() : nullptr;
    }
    // The assertion leaves this helper alone and not the test, which goes on with a failure noted.
    // A key without a letter, such as Backspace, keeps character 0.
    void press(int code, int modifiers = 0, juce::juce_wchar character = 0) {
        ASSERT_NE(editor(), nullptr);
        editor()->keyPressed(Key(code, modifiers, character));
    }
    // A key carries the capital as its code and the letter itself as its character: "x" is pressed
    // as code 'X' with 'x'. An empty text presses nothing, which one of the tests on Escape uses.
    void type(const juce::String& text) {
        for (auto c = text.getCharPointer(); !c.isEmpty();) {
            const juce::juce_wchar character = c.getAndAdvance();
            press((int)juce::CharacterFunctions::toUpperCase(character), 0, character);
        }
    }

    // In a window of its own, where the editor has the focus.
    void put_on_screen() {
        // The canvas has no peer before addToDesktop(), so the wait has to come last. The window
        // system grants the focus in its own time, hence a wait and not a plain check.
        view->canvas->setTopLeftPosition(100, 100);
        view->canvas->setVisible(true);
        view->canvas->addToDesktop(0);
        view->canvas->toFront(true);
        EXPECT_TRUE(wait_until([this] { return view->canvas->getPeer()->isFocused(); }));
    }
    // Null without an edit, without a completion, and also while the completion exists but shows
    // no list. So a test that expects null says that nothing is offered on the screen. The edit is
    // checked first, since without one there is no box to ask.
    AutoCompletionComponent* list() {
        AutoCompletionComponent* const all =
            editor() ? view->canvas->getCurrentEditBox()->getTextfieldComponent()->getCompletion()
                     : nullptr;
        return all && all->listBoxVisible() ? all : nullptr;
    }
    // Joins up to count names with spaces and stops early when the list is shorter. A single name
    // for a count of 5 therefore proves that there is just one row; without a list the result is
    // empty.
    std::string first_names(int count) {
        std::string names;
        for (int i = 0; list() && i < std::min(count, list()->getNumRows()); ++i)
            names += std::string(i ? " " : "") + list()->getRowName(i)->name;
        return names;
    }

    void press_canvas() {
        view->canvas->endEdit(); // as each press begins
        // A place beside the boxes: obj-1 ends at x = 80 as object_box() makes it, and obj-2 at
        // 260.
        press_at(300, 200);
    }
    void press_at(double x, double y) {
        // The base class has to be named, because press() of this fixture, which takes a key,
        // hides the one that takes a place.
        ViewTest::press(view, x, y);
        ViewTest::release(view, x, y);
    }
    // Its own id keeps the_box() pointing at the first box, and it stands to the right of that one
    // without touching it.
    _jbox* add_other() {
        return new_box(patcher, "newobj",
                       R"({"id": "obj-2", "text": "t", "patching_rect": [200, 20, 60, 22]})");
    }

    // The id stays when typing makes another object, while a pointer from object_box() may be
    // stale by then. Tests that have changed the text come back through here.
    _jbox* the_box() { return jpatcher_getboxfromid(patcher, "obj-1"_sym); }
    // Reads the text field of the box, not the editor, so it also works when the edit is over.
    std::string text_of_box() {
        return (const char*)object_method(the_box()->textfield, "getptr"_sym);
    }

    _jpatcher* patcher = nullptr;
    // The helpers follow whatever view is stored here; a test with two views swaps it to address
    // the other one.
    _patcherview* view = nullptr;
};

} // namespace

// The text field follows letter by letter, but the object waits: "t b" remains a trigger while
// "pack 1 2 3" is typed, and Return makes the pack. One undo then brings back the old text as a
// whole.
TEST_F(Typing, MakesTheObjectThatWasNamedInOneStep) {
    _jbox* const box = object_box("t b");
    const Key first('X', 0, 'x');
    // The key that starts an edit is handed over with it, so its letter isn't lost.
    component(box)->beginEdit(&first);
    ASSERT_NE(editor(), nullptr);
    EXPECT_EQ(editor()->getText(), "x"); // it took the place of the selected text
    // Removes that first "x" again, which leaves an empty editor for the name.
    press(Key::backspaceKey);
    type("pack 1 2 3");
    EXPECT_EQ(text_of_box(), "pack 1 2 3"); // while it is typed
    EXPECT_EQ(object_classname(jbox_get_object(the_box())), "trigger"_sym);
    press(Key::returnKey, 0, '\r');
    EXPECT_EQ(editor(), nullptr);
    EXPECT_EQ(object_classname(jbox_get_object(the_box())), "pack"_sym);
    EXPECT_TRUE(patcherview_isboxselected(view, the_box()));

    void* const controller = jpatcher_get_controller(patcher);
    EXPECT_TRUE(jpatchercontroller_canundo(controller));
    jpatchercontroller_undo(controller);
    EXPECT_EQ(text_of_box(), "t b");
    // With nothing left to undo after one step, the first key, the Backspace and the ten letters
    // have all gone into that step.
    EXPECT_FALSE(jpatchercontroller_canundo(controller));
    jpatchercontroller_redo(controller);
    EXPECT_EQ(text_of_box(), "pack 1 2 3");
}

TEST_F(Typing, GoesOnInOneViewAtATime) {
    component(object_box("t b"))->beginEdit();
    type("t f");
    // From here on the helpers speak to the second view of the same patcher, and first keeps the
    // one where the edit is still open.
    _patcherview* const first = std::exchange(view, show(patcher));
    object_attr_setchar(view, "locked"_sym, 0);
    // Beginning here ends the edit in the first view, whose text "t f" then makes another object.
    // The box is therefore fetched again for the second call, and that one opens the editor with
    // the text typed in the other view.
    component(the_box())->beginEdit();
    EXPECT_EQ(first->canvas->getCurrentEditBox(), nullptr);
    component(the_box())->beginEdit(); // now that the first one has made another object
    ASSERT_NE(editor(), nullptr);
    EXPECT_EQ(editor()->getText(), "t f");
    EXPECT_EQ(object_attr_getobj(the_box()->textfield, "editview"_sym), view);
    // The first view has nothing to end any more. Its call must leave the text field in the hands
    // of the view that edits it now.
    first->canvas->endEdit();
    EXPECT_EQ(object_attr_getobj(the_box()->textfield, "editview"_sym), view);
}

TEST_F(Typing, BeginsWithAClickOnALockedBoxUnlessThatIgnoresClicks) {
    _jbox* const box = object_box("t b");
    textfield_set_editonclick(box->textfield, 1);
    EXPECT_EQ(component(box)->getTextfieldComponent(), nullptr); // there may be thousands of boxes
    object_attr_setchar(view, "locked"_sym, 1);
    // Looks only at clicks on the component itself, not on its children. It may be called from the
    // moment the patcher is locked, since the component didn't exist before that. Clicks are taken
    // when the patcher is locked and the box doesn't ignore them; changing either one turns them
    // off at once.
    const auto takes_clicks = [&] {
        bool itself = false, children = false;
        component(box)->getTextfieldComponent()->getInterceptsMouseClicks(itself, children);
        return itself;
    };
    EXPECT_TRUE(takes_clicks());
    object_attr_setchar(box, "ignoreclick"_sym, 1);
    EXPECT_FALSE(takes_clicks());
    object_attr_setchar(box, "ignoreclick"_sym, 0);
    EXPECT_TRUE(takes_clicks());
    object_attr_setchar(view, "locked"_sym, 0);
    EXPECT_FALSE(takes_clicks());
}

// Each letter would edit the selected box.
TEST_F(Typing, GoesOnInANewBoxAfterShiftReturn) {
    m_obj_init(); // which makes the preferences
    // Without this preference Shift+Return makes no new box.
    preferences_setlong("patchingmechanics", 1);
    // The second preference lets a plain letter edit the selected box. The new box has to open its
    // editor with either setting.
    for (const long edits : {0, 1}) {
        preferences_setlong("autoboxedit_patching", edits);
        component(object_box("t b"))->beginEdit();
        type("t i");
        press(Key::returnKey, juce::ModifierKeys::shiftModifier, '\r');
        // The first box has taken its text although the edit has moved on: the_box() is still
        // obj-1, while editor() now belongs to the box that was just made.
        EXPECT_EQ(text_of_box(), "t i");
        ASSERT_NE(editor(), nullptr);
        EXPECT_EQ(editor()->getText(), "");
        // Takes the new, empty box away again. If it stayed, the count of boxes further down would
        // be more than 1.
        press(Key::escapeKey);
        object_free(the_box());
    }
    // There is no cord to the next one in the presentation.
    component(object_box("t b", R"(, "presentation": 1)"));
    patcherview_set_presentation(view, 1);
    component(the_box())->beginEdit();
    type("t i");
    press(Key::returnKey, juce::ModifierKeys::shiftModifier, '\r');
    // In the presentation Shift+Return just ends the edit, and the one box there remains the only
    // one.
    EXPECT_EQ(editor(), nullptr);
    EXPECT_EQ(jpatcher_get_count(patcher), 1);
    for (const char* const name : {"patchingmechanics", "autoboxedit_patching"})
        preferences_setlong(name, 0);
}

// Sends keys to the canvas while one box "t b" is selected and no edit is open, and checks whether
// the canvas took the key, what is being edited then and how many boxes there are.
TEST_F(Typing, BeginsWithTheKeysOfTheCanvas) {
    m_obj_init(); // which makes the preferences
    constexpr int shift = juce::ModifierKeys::shiftModifier;
    // An empty preference means that both are off. Shift+Return, for example, edits the selected
    // box in that case, so "t b" and 1 box; with "patchingmechanics" it makes a second, empty one,
    // so "" and 2 boxes. With "autoboxedit_patching" the letter x replaces the text of the
    // selected box.
    const struct {
        const char* preference; // that is on
        Key key;
        bool taken;
        const char* edited; // "-": nothing
        long boxes;
    } cases[] = {
        {"", Key(Key::returnKey, 0, '\r'), true, "t b", 1},
        {"", Key(Key::returnKey, shift, '\r'), true, "t b", 1},
        {"patchingmechanics", Key(Key::returnKey, shift, '\r'), true, "", 2},
        {"", Key('N', shift, 'N'), false, "-", 1},
        {"patchingmechanics", Key('N', shift, 'N'), true, "", 2},
        {"", Key('O', 0, 'o'), true, "", 2},
        {"", Key('X', 0, 'x'), false, "-", 1},
        {"autoboxedit_patching", Key('X', 0, 'x'), true, "x", 1},
    };
    const char* const preferences[] = {"patchingmechanics", "autoboxedit_patching"};
    // The four words of a message that gives the letter o a command in the patcher: insert a
    // newobj. The case with 'o' below presses it.
    atom letter[4];
    for (int i = 0; const char* const word : {"o", "patcher", "insertobj", "newobj"})
        atom_setsym(letter + i++, gensym(word));
    object_method_typed("zub"_sym->thing, "definecommand"_sym, 4, letter, nullptr);
    for (const auto& c : cases) {
        // A failure names the case by its index in the table.
        SCOPED_TRACE(&c - cases);
        // Both are written for each case, so nothing is left on from the case before.
        for (const char* const each : preferences)
            preferences_setlong(each, each == std::string(c.preference));
        const _jbox* const box = object_box("t b");
        atom done;
        // The keys act on the selection, so the box has to be selected before the key is sent.
        object_method_typed(view, "selectall"_sym, 0, nullptr, &done);
        // The result tells whether the canvas used the key. A letter that means nothing here has
        // to be refused, with the boxes left as they were.
        EXPECT_EQ(view->canvas->keyPressedFromContentComponent(c.key), c.taken);
        EXPECT_EQ(editor() ? editor()->getText() : "-", juce::String(c.edited));
        EXPECT_EQ(jpatcher_get_count(patcher), c.boxes);
        if (c.boxes > 1 && view->editbox) { // below the selected one
            const _rect &made = ((const _jbox*)view->editbox)->patching_rect,
                        &above = box->patching_rect;
            // The new box begins 20 below the lower edge of the selected one, on a whole number: a
            // box at 20 with a height of 22 gives 20 + 22 + 20 = 62. The height is read from the
            // box, as it need not be the one that was asked for.
            EXPECT_EQ(made.y, std::round(above.y + above.height + 20));
        }
        // The edit ends before its box is freed, and the loop then empties the patcher, so that
        // the next case counts from zero.
        view->canvas->endEdit();
        while (void* const each = jpatcher_get_firstobject(patcher))
            object_free(each);
    }
    // Preferences outlast this patcher, so they are put back for the tests that follow.
    for (const char* const each : preferences)
        preferences_setlong(each, 0);
}

// What is typed next would make boxes, a letter each.
TEST_F(Typing, GoesOnWithTheWordsOfAComment) {
    for (const char* const name : {"comment", "message"})
        load_external(name);
    // The first word picks the class and is dropped from the text: "comment hello" becomes a
    // comment that says "hello". With the name alone the words are still to come, so the edit goes
    // on in the box that was made.
    for (const auto& [typed, words] : {std::pair{"comment", ""},
                                       {"comment hello", "hello"},
                                       {"message", ""},
                                       {"message 5 6", "5 6"}}) {
        SCOPED_TRACE(typed);
        component(object_box(""))->beginEdit();
        type(typed);
        press(Key::returnKey, 0, '\r');
        EXPECT_EQ(object_classname(the_box()), *typed == 'c' ? "comment"_sym : "message"_sym);
        EXPECT_EQ(text_of_box(), words);
        // Open exactly when no words were given: "message" leaves an editor, "message 5 6"
        // doesn't.
        EXPECT_EQ(editor() != nullptr, !*words);
        // Has work to do only in the two cases where the edit went on; the box must not be freed
        // under its editor.
        view->canvas->endEdit();
        object_free(the_box());
    }
}

// Return on an untouched text closes the editor like any other Return, but nothing may be left for
// undo.
TEST_F(Typing, LeavesNoStepWhenNothingChanged) {
    component(object_box("t b"))->beginEdit();
    press(Key::returnKey, 0, '\r');
    EXPECT_EQ(editor(), nullptr);
    EXPECT_FALSE(jpatchercontroller_canundo(jpatcher_get_controller(patcher)));
}

// Ctrl+I comes with the character of Tab.
TEST_F(Typing, KeepsTheSelectedTextWhenAShortcutIsPressed) {
    component(object_box("t b"))->beginEdit();
    editor()->selectAll();
    // Were the character inserted, the Tab would replace the whole selection and the text would be
    // gone.
    press('I', juce::ModifierKeys::ctrlModifier, '\t');
    // The shortcut may have ended the edit or not. Return ends it if it is still open, and the
    // text has to be the same either way.
    if (editor())
        press(Key::returnKey, 0, '\r');
    EXPECT_EQ(text_of_box(), "t b");
}

// --- Completion

TEST_F(Typing, OffersNamesThatGoOnLikeTheText) {
    // Completion is tried in a real window with the focus. Where there is no display, the test
    // ends here and counts as passed.
    if (!runs_on_display())
        return;
    put_on_screen();
    component(object_box(""))->beginEdit();
    type("unpa");
    ASSERT_NE(list(), nullptr);
    EXPECT_EQ(first_names(1), "unpack");
    // A list that opens by itself has no chosen row, so Return would still take the text as it was
    // typed.
    EXPECT_EQ(list()->getChosenRow(), -1);
    // Tab needs no chosen row: it takes the first name, closes the list and leaves the edit open
    // for arguments.
    press(Key::tabKey, 0, '\t');
    EXPECT_EQ(editor()->getText(), "unpack");
    EXPECT_EQ(list(), nullptr);
    // The space ends the name, and for arguments nothing is offered.
    type(" 1 2 3");
    EXPECT_EQ(list(), nullptr);
    press(Key::returnKey, 0, '\r');
    EXPECT_EQ(object_classname(jbox_get_object(the_box())), "unpack"_sym);
}

TEST_F(Typing, OffersNamesWhileArgumentsStandBehind) {
    if (!runs_on_display())
        return;
    put_on_screen();
    // The text begins with a space and the caret is moved in front of it, so a name can be typed
    // before the arguments.
    component(object_box(" 1 2"))->beginEdit();
    press(Key::homeKey);
    type("unpa");
    // Checked before the list is, because the names would mean little if the space had been lost
    // or the letters had gone elsewhere.
    ASSERT_EQ(editor()->getText(), "unpa 1 2");
    EXPECT_EQ(first_names(1), "unpack");
}

// An object that exists looks unlike one that doesn't.
TEST_F(Typing, ShowsTheObjectWhoseNameIsTypedInFull) {
    if (!runs_on_display())
        return;
    put_on_screen();
    component(object_box(""))->beginEdit();
    type("unpack");
    ASSERT_NE(list(), nullptr);
    // Up to five names are asked for and one comes back, so a full name is listed alone although
    // it needs no completion.
    EXPECT_EQ(first_names(5), "unpack");
    press(Key::tabKey, 0, '\t'); // there is nothing to complete
    // With nothing to complete, Tab acts like Return: the edit ends and the object is made.
    EXPECT_EQ(editor(), nullptr);
    EXPECT_EQ(object_classname(jbox_get_object(the_box())), "unpack"_sym);
}

TEST_F(Typing, TakesARowWithReturnOnlyWhenItWasChosen) {
    if (!runs_on_display())
        return;
    put_on_screen();
    for (const bool choose : {false, true}) {
        component(object_box("unpa"))->beginEdit();
        // An edit begins with the whole text selected. Without End the "c" would replace "unpa"
        // and not follow it.
        press(Key::endKey);
        type("c");
        ASSERT_NE(list(), nullptr);
        // Down chooses the first row. Then Return takes "unpack"; without it Return keeps "unpac",
        // even though the list is open and offers the longer name.
        if (choose)
            press(Key::downKey);
        press(Key::returnKey, 0, '\r');
        EXPECT_EQ(text_of_box(), choose ? "unpack" : "unpac");
        object_free(the_box());
    }
}

// The row below the mouse, also after the list was turned by the wheel.
TEST_F(Typing, TakesARowThatIsClicked) {
    if (!runs_on_display())
        return;
    put_on_screen();
    for (const bool turned : {false, true}) {
        component(object_box(""))->beginEdit();
        type("p");
        AutoCompletionComponent* const all = list();
        ASSERT_NE(all, nullptr);
        // The list needs enough names to be turned by the wheel and still have a row 7 to click.
        ASSERT_GT(all->getNumRows(), 16);
        const auto name = [&](int row) { return juce::String(all->getRowName(row)->name); };
        const float row = (float)all->getHeight() / 10; // somewhere in the second one
        if (turned)
            for (const float way : {-1.f, -1.f, -1.f, 1.f})
                all->getPeer()->handleMouseWheel(juce::MouseInputSource::mouse, {20, row},
                                                 juce::Time::currentTimeMillis(),
                                                 {0, way, false, false, false});
        // Three turns down and one up leave two turns down, at three rows each: the second visible
        // row goes from 1 to 1 + 6 = 7. The name is read before the click, because the click
        // closes the list.
        const juce::String wanted = name(turned ? 7 : 1);
        click_on(*all, {20, 1.5f * row});
        ASSERT_NE(editor(), nullptr);
        EXPECT_EQ(editor()->getText(), wanted);
        EXPECT_EQ(list(), nullptr);
        // The click went to another window than the editor's, so the focus takes a moment to come
        // back. Only then is Return pressed.
        EXPECT_TRUE(wait_until([this] { return editor()->hasKeyboardFocus(true); }));
        press(Key::returnKey, 0, '\r');
        object_free(the_box());
    }
}

TEST_F(Typing, ClosesTheListWithEscapeAndGoesOn) {
    if (!runs_on_display())
        return;
    put_on_screen();
    component(object_box(""))->beginEdit();
    type("pac");
    ASSERT_NE(list(), nullptr);
    // The first Escape belongs to the list and leaves the edit alone. After it the list stays
    // closed for further letters too, although "pack" would have names to offer.
    press(Key::escapeKey);
    EXPECT_EQ(list(), nullptr);
    press(Key::escapeKey); // has no effect
    type("k");
    EXPECT_EQ(list(), nullptr);
    EXPECT_EQ(editor()->getText(), "pack");
}

// By the wheel, or with the window.
TEST_F(Typing, TakesTheListAlong) {
    if (!runs_on_display())
        return;
    put_on_screen();
    // A box far below gives the canvas something to scroll to.
    new_box(patcher, "newobj",
            R"({"id": "far", "text": "t", "patching_rect": [20, 2000, 60, 22]})");
    // Low enough that the box is still in view when the canvas has been scrolled by 60.
    component(new_box(patcher, "newobj",
                      R"({"id": "obj-1", "text": "", "patching_rect": [20, 150, 60, 22]})"))
        ->beginEdit();
    type("pac");
    ASSERT_NE(list(), nullptr);
    // The distance from the top of the editor to the top of the list, in screen pixels. Without a
    // list it is -1, which then fails the comparison with the distance measured at the start.
    const auto below_text = [this] {
        return list() ? list()->getScreenY() - editor()->getScreenY() : -1;
    };
    const int distance = below_text(), before = editor()->getScreenY();
    view->canvas->scrollTo(0, 60, false);
    EXPECT_EQ(editor()->getScreenY(), before - 60);
    EXPECT_EQ(below_text(), distance);
    // The window was at (100, 100) and goes 30 down. Together with the 60 that were scrolled up,
    // the editor stands at before - 60 + 30 = before - 30.
    view->canvas->setTopLeftPosition(140, 130);
    EXPECT_EQ(editor()->getScreenY(), before - 30);
    EXPECT_EQ(below_text(), distance);
    view->canvas->scrollTo(0, 900, false); // out of sight
    EXPECT_EQ(list(), nullptr);
    // Typing brings the editor back into view and opens the list again, at the same distance as
    // before.
    type("k");
    EXPECT_NE(list(), nullptr);
    EXPECT_EQ(below_text(), distance);
}

// --- What must not happen

// The letters stand in the editor where the box paints them.
TEST_F(Typing, MovesNoLetterWhenAnEditBegins) {
    // Whole zoom factors must match to the pixel. At 1.5 the places of letters are fractions, so
    // one pixel of difference is allowed.
    const struct {
        const char* text;
        double zoom;
        int tolerance; // pixels
    } cases[] = {{"pack 1 2 3", 1, 0}, {"pack 1 2 3", 2, 0}, {"pack 1 2 3 4 5 6 7 8", 1.5, 1}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        object_attr_setfloat(view, "zoomfactor"_sym, c.zoom);
        _jbox* const box = object_box(c.text);
        const juce::Image before = paint(view);
        component(box)->beginEdit();
        // This also drops the selection with which an edit begins. Its highlight, like the caret
        // that is hidden next, would be measured as if it were a letter.
        editor()->setCaretPosition(0);
        editor()->setCaretVisible(false);
        const juce::Image during = paint(view);
        juce::Rectangle<int> seen[2];
        const juce::Image* const images[] = {&before, &during};
        double x, y, width, height;
        // The part that is searched lies 10 inside the sides and 13 inside the top and bottom, in
        // units of the canvas, and is then scaled to pixels: a left edge at 20 gives (20 + 10) * 2
        // = 60 at zoom 2.
        component(box)->getBoundsCanvasRelative(x, y, width, height);
        // Light letters on the box, without its edges and bands.
        const auto area = juce::Rectangle<double>((x + 10) * c.zoom, (y + 13) * c.zoom,
                                                  (width - 20) * c.zoom, (height - 26) * c.zoom)
                              .toNearestInt();
        for (int i = 0; i < 2; ++i) {
            // Each picture is compared with its own ground, taken from the upper right corner of
            // the area, so the box may have another colour while it is edited. Pixels that differ
            // in brightness by more than 0.3 count as letters, and their union is the rectangle
            // around the text.
            const juce::Colour ground = images[i]->getPixelAt(area.getRight() - 1, area.getY());
            for (int py = area.getY(); py < area.getBottom(); ++py)
                for (int px = area.getX(); px < area.getRight(); ++px)
                    if (std::abs(images[i]->getPixelAt(px, py).getBrightness() -
                                 ground.getBrightness()) > 0.3f)
                        seen[i] = seen[i].getUnion({px, py, 1, 1});
        }
        // Two empty rectangles would agree with each other and prove nothing.
        EXPECT_FALSE(seen[0].isEmpty());
        // Left, top and right edges are compared. The right one also shows whether the letters
        // have kept their widths.
        EXPECT_LE(std::abs(seen[0].getX() - seen[1].getX()), c.tolerance);
        EXPECT_LE(std::abs(seen[0].getY() - seen[1].getY()), c.tolerance);
        EXPECT_LE(std::abs(seen[0].getRight() - seen[1].getRight()), c.tolerance);
        view->canvas->endEdit();
        object_free(the_box());
    }
}

// A selected box begins its edit at the first of the two clicks.
TEST_F(Typing, BeginsWithTheWholeTextAtADoubleClick) {
    OffscreenWindow window(view);
    _jbox* const box = object_box("pack 1 2");
    // Inside the box, which starts at (20, 20): 15 to the right and 11 down, the middle of its
    // height of 22.
    const juce::Point<float> word{35, 31};
    for (const bool selected : {false, true}) {
        SCOPED_TRACE(selected);
        // The second round starts without the edit and the selection that the first one left
        // behind.
        view->canvas->endEdit();
        view->canvas->deselectAll();
        if (selected)
            view->canvas->selectBox(component(box), false);
        window.double_click(word);
        ASSERT_NE(editor(), nullptr);
        EXPECT_EQ(editor()->getHighlightedText(), "pack 1 2");
        window.move({300, 200});
        window.double_click(word);
        // Once the edit is open, a double click selects a word as in any editor, so fewer than the
        // 8 characters of "pack 1 2".
        EXPECT_LT(editor()->getHighlightedText().length(), 8) << "a word of what is typed";
    }
}

// The next key replaces it, as when the edit began.
TEST_F(Typing, SelectsTheWholeTextAgainWhenAMessageSetsIt) {
    for (const char* const name : {"comment", "message"})
        load_external(name);
    for (const char* const classname : {"message", "comment"})
        for (const char* const before : {"some words", ""}) {
            SCOPED_TRACE(std::string(classname) + " " + before);
            _jbox* const box = new_box(patcher, classname,
                                       (R"({"id": "obj-1", "patching_rect": [20, 20, 100, 22], )"
                                        R"("text": ")" +
                                        std::string(before) + "\"}")
                                           .c_str());
            component(box)->beginEdit();
            ASSERT_NE(editor(), nullptr);
            // The message reaches the box while its editor is open, so the editor has to take the
            // new text as well.
            object_method_parse(box, "set"_sym, "others 5", nullptr);
            EXPECT_EQ(editor()->getText(), "others 5");
            // Shows that the new text was selected: a caret behind it would have given "others
            // 5b". The empty text is tried too, because there the edit began with nothing to
            // select.
            type("b");
            EXPECT_EQ(editor()->getText(), "b");
            view->canvas->endEdit();
            object_free(the_box());
        }
}

TEST_F(Typing, KeepsTheTextWhenSomethingElseEndsTheEdit) {
    // Ways to end an edit without Return. After each of them the typed text has to be in the box
    // and its object made.
    const struct {
        const char* what;
        std::function<void()> end;
    } ends[] = {
        {"a press", [this] { press_canvas(); }},
        {"locking", [this] { object_attr_setchar(view, "locked"_sym, 1); }},
        {"another box", [this] { component(add_other())->beginEdit(); }},
        {"saving",
         [this] {
             short answer = 0;
             // Asking whether the view may close is enough to end the edit; no file is needed for
             // it.
             object_method(view, "okclose"_sym, nullptr, &answer);
         }},
        {"building a collective",
         [this] {
             const KeptDesktop desktop;
             // The dialog is answered with a cancel, so nothing is written. The text is still
             // expected in the box, which means that the edit has to end whether or not a file is
             // chosen.
             g_desktop.savefile = [](char*, short*, uint32_t*, const uint32_t*, long, short,
                                     const char*, const char*, const char*,
                                     long) -> long { return -1; }; // cancelled
             atom result;
             object_method_typed(view, "savecoll"_sym, 0, nullptr, &result);
         }},
    };
    for (const auto& each : ends) {
        SCOPED_TRACE(each.what);
        // The case that locks the view leaves it locked, so each round begins by unlocking it.
        object_attr_setchar(view, "locked"_sym, 0);
        component(object_box("t b"))->beginEdit();
        type("int 5");
        each.end();
        EXPECT_EQ(text_of_box(), "int 5");
        EXPECT_EQ(object_classname(jbox_get_object(the_box())), "int"_sym);
        // Frees obj-1 only. The box that the third case adds has another id and may stay, since
        // the rounds after it look at obj-1 alone.
        object_free(the_box());
    }
}

TEST_F(Typing, TakesManyLinesAndKeysOfInputMethods) {
    _jbox* const box = object_box("");
    component(box)->beginEdit();
    // Outside a key event, line breaks are part of the text. The pair "\r\n" becomes a single
    // "\n", so three lines remain three.
    editor()->insertTextAtCaret("pack 1\n2\r\n3"); // a menu pastes it
    EXPECT_EQ(text_of_box(), "pack 1\n2\n3");
    // A method hands over what it composed, and the Return that ended it.
    eventcontext_begin(EVENTCONTEXT_UI, EVENTVARIANT_KEYBOARD, nullptr, nullptr);
    // Within a keyboard event the last "\n" stands for the Return key: it ends the edit and isn't
    // added to the text, while the letter before it is.
    editor()->insertTextAtCaret(juce::String::fromUTF8(" \u00e9\n"));
    eventcontext_end();
    EXPECT_EQ(editor(), nullptr);
    EXPECT_EQ(text_of_box(), "pack 1\n2\n3 \u00e9");
}

TEST_F(Typing, IntoANewBoxIsTakenBackByEscape) {
    // Inserts a box that is open for typing at once. Escape takes it back with all that was typed,
    // and undo has no trace of either.
    patcherview_insertat(view, "newobj"_sym, {200, 100}, 0);
    ASSERT_NE(editor(), nullptr);
    type("nosuchobject");
    press(Key::escapeKey);
    EXPECT_EQ(editor(), nullptr);
    EXPECT_EQ(jpatcher_get_firstobject(patcher), nullptr);
    EXPECT_FALSE(jpatchercontroller_canundo(jpatcher_get_controller(patcher)));
}

// Boxes whose text can be edited while the patcher is.
static zubclass* new_textclass(const char* name) {
    // Registers a class whose boxes consist of a text field. Callers keep the result in a static
    // variable, so that a name is registered once however often the test runs.
    zubclass* const c = class_new(
        name,
        (method) + [](symbol* name, long count, atom* atoms) -> void* {
            // The function has to be a plain one and can't capture, so the class is found by the
            // name that it is passed. That lets one function serve the classes of different names
            // made here.
            auto* const x = (_jbox*)object_alloc(class_getifloaded("box"_sym, name));
            if (jbox_new(x, boxflag_textfield, count, atoms))
                return nullptr;
            x->firstin = &x->header;
            // Lets these boxes be edited in an unlocked patcher. The test on locked patchers turns
            // it off again for its own boxes.
            object_attr_setchar(x->textfield, "editwhenunlocked"_sym, 1);
            jbox_ready(x);
            return x;
        },
        (method)jbox_free, sizeof(_jbox), nullptr, ATYPE_GIMME, 0);
    c->flags |= CLASS_FLAG_NEWDICTIONARY;
    jbox_initclass(c, boxflag_textfield);
    class_register("box"_sym, c);
    return c;
}

TEST_F(Typing, WordsAreKeptByEscape) {
    static zubclass* const words = new_textclass("wordbox");
    ASSERT_NE(words, nullptr);
    for (const char* text : {"", "hello"}) {
        SCOPED_TRACE(text);
        void* const controller = jpatcher_get_controller(patcher);
        // Inserting the box and beginning its edit belong to one transaction, so the edit begins
        // in a box that was just made for it. The test after this one does the same with a box
        // that already has a text, and there Escape acts differently.
        jpatchercontroller_begintransaction(controller, "insert");
        patcherview_insertat(view, "wordbox"_sym, {200, 100}, 0);
        // Taken as the first object, since the insertion doesn't give it the id that the_box()
        // looks for. The patcher is empty in each round because the first box, left without words,
        // has gone again.
        component(jpatcher_get_firstobject(patcher))->beginEdit();
        jpatchercontroller_endtransaction(controller);
        ASSERT_NE(editor(), nullptr);
        type(text);
        press(Key::escapeKey);
        EXPECT_EQ(editor(), nullptr);
        // Escape removes the box when nothing was typed and keeps it with "hello".
        EXPECT_EQ(jpatcher_get_firstobject(patcher) != nullptr, *text != 0);
    }
}

// Only what was made to type into goes: this one had its text before.
TEST_F(Typing, GoesOnAfterEscapeInABoxThatCameWithItsText) {
    void* const controller = jpatcher_get_controller(patcher);
    jpatchercontroller_begintransaction(controller, "insert");
    component(object_box("t b"))->beginEdit();
    jpatchercontroller_endtransaction(controller);
    type("t i");
    // Neither the box nor the letters go, and the edit stays open.
    press(Key::escapeKey);
    ASSERT_NE(editor(), nullptr);
    EXPECT_EQ(editor()->getText(), "t i");
}

// --- What the box says of its text, and what it hears

static std::string s_told; // by boxes

// Made at the first call and then reused. Its boxes choose the colour of their caret and report to
// s_told how an edit ended: "enter" for a changed text, "entertext" for one that was left as it
// was.
static zubclass* field_class() {
    static zubclass* const c = [] {
        zubclass* const made = new_textclass("fieldbox");
        class_addmethod(
            made,
            (method) +
                [](void*, _jrgba* color) {
                    *color = {0, 0.5, 1, 1};
                },
            "getcaretcolor", ATYPE_CANT, 0);
        class_addmethod(
            made,
            (method) +
                [](_jbox* x) {
                    s_told += "enters " +
                              std::string((char*)object_method(x->textfield, "getptr"_sym)) + "\n";
                    // With this hint the box frees itself in the middle of its own message. The
                    // text is read before that, and whoever sent the message must not touch the
                    // box afterwards.
                    if (jbox_get_hintstring(x) == std::string("goes"))
                        object_free(x);
                },
            "enter", ATYPE_CANT, 0);
        class_addmethod(
            made, (method) + [](void*) { s_told += "leaves it as it was\n"; }, "entertext",
            ATYPE_CANT, 0);
        return made;
    }();
    return c;
}

// Set before or meanwhile, and which keys are the text's: fields.txt.
TEST_F(Typing, DoesWhatTheBoxSaysOfItsText) {
    if (!runs_on_display())
        return;
    load_theme("default.zubtheme");
    ASSERT_NE(field_class(), nullptr);
    std::string all;
    const auto add = [&](const char* classname, const char* text) {
        _jbox* const box =
            new_box(patcher, classname, R"({"id": "obj-1", "patching_rect": [20, 20, 100, 60]})");
        // Set through the text field and not in the JSON, so the same call serves both classes.
        object_method(box->textfield, "settext"_sym, text);
        return box;
    };
    // Describes the open editor: where the text begins and ends, its bounds, which of seven facts
    // hold, and its eight colours. It needs a running edit, as it doesn't check for null.
    const auto state = [&] {
        TextfieldTextEditor& e = *editor();
        const auto place = [&e](int i) {
            return e.getCaretRectangleForCharIndex(i).toString().toStdString();
        };
        std::string text = "  from " + place(0) + " to " + place(e.getTotalNumChars()) + " in " +
                           e.getBounds().toString().toStdString() + "\n";
        const std::pair<bool, const char*> facts[] = {
            {e.isReadOnly(), "read only"},
            {e.isMultiLine(), "many lines"},
            {e.areScrollbarsShown(), "scroll bars"},
            {e.isPopupMenuEnabled(), "a menu"},
            {e.getReturnKeyStartsNewLine(), "Return begins a line"},
            {e.isTabKeyUsedAsCharacter(), "Tab is a letter"},
            {!e.getHighlightedRegion().isEmpty(), "selected"}};
        for (const auto& [is, said] : facts)
            if (is)
                text += "  " + std::string(said) + "\n";
        for (const int id : std::initializer_list<int>{
                 juce::TextEditor::textColourId, juce::TextEditor::highlightedTextColourId,
                 juce::TextEditor::highlightColourId, juce::CaretComponent::caretColourId,
                 juce::TextEditor::backgroundColourId, juce::TextEditor::outlineColourId,
                 juce::TextEditor::focusedOutlineColourId, juce::TextEditor::shadowColourId})
            text += (id == juce::TextEditor::textColourId ? "  #" : " #") +
                    e.findColour(id).toString().toStdString();
        return text + "\n";
    };
    // The state after the first setting, "readonly 0", and the measure for the rest. That entry
    // has to stay first and must be one that changes nothing.
    std::string usual;
    for (const char* const set :
         {"readonly 0", "readonly 1", "wordwrap 0", "autoscroll 1", "justification 2",
          "justification 4", "justification 8", "justification 16", "justification 32",
          "justification 36", "selectallonedit 0", "textmargins 10 5 8 2", "textmargins 1 1 2 1"}) {
        _jbox* const box = add("fieldbox", "some words that are longer than a line");
        component(box)->beginEdit();
        std::vector<atom> atoms = atoms_from_text(set);
        // The first word is the attribute and the others are its values: "textmargins 10 5 8 2"
        // sets textmargins to four numbers. It is set while the editor is open, to see whether the
        // editor follows.
        object_attr_setvalueof(box->textfield, atom_getsym(atoms.data()), (long)atoms.size() - 1,
                               atoms.data() + 1);
        const std::string meanwhile = state();
        view->canvas->endEdit();
        // The second edit begins with the attribute already set. Both ways should give the same
        // state, and the account gets an extra part only where they differ.
        component(box)->beginEdit();
        const std::string before = state();
        if (usual.empty())
            all = "usually\n" + (usual = before);
        all += std::string(set) + "\n" + changes(usual, before);
        if (meanwhile != before)
            all += std::string(set) + ", while one types\n" + changes(usual, meanwhile);
        view->canvas->endEdit();
        object_free(box);
    }
    component(add("fieldbox", "some words that are longer than a line"))->beginEdit();
    load_theme("light.zubtheme");
    // The edit is still open, so the running editor has to pick up the colours of the other theme.
    view->canvas->sendLookAndFeelChange();
    all += "another theme\n" + changes(usual, state());
    load_theme("default.zubtheme");
    view->canvas->endEdit();
    object_free(the_box());

    constexpr int shift = juce::ModifierKeys::shiftModifier,
                  ctrl = juce::ModifierKeys::ctrlModifier;
    const std::pair<const char*, Key> keys[] = {{"Return", Key(Key::returnKey, 0, '\r')},
                                                {"Shift Return", Key(Key::returnKey, shift, '\r')},
                                                {"Ctrl Return", Key(Key::returnKey, ctrl, '\r')},
                                                {"Tab", Key(Key::tabKey, 0, '\t')},
                                                {"Escape", Key(Key::escapeKey)}};
    for (const char* const classname : {"newobj", "fieldbox"})
        for (const int wants : {0, 1, 2}) {
            all += std::string(classname) +
                   (wants == 1   ? " wants Return"
                    : wants == 2 ? " wants Tab"
                                 : " wants neither") +
                   "\n";
            for (const auto& [name, key] : keys) {
                _jbox* const box = add(classname, "t b");
                // One of the two, or neither, so each key is tried three times for each class.
                textfield_set_wantsreturn(box->textfield, wants == 1);
                textfield_set_wantstab(box->textfield, wants == 2);
                component(box)->beginEdit();
                // The caret goes behind the three characters of "t b". That also drops the
                // selection, so a Return or Tab is added to the text and doesn't replace it.
                editor()->setCaretPosition(3);
                editor()->keyPressed(key);
                // A line break is shown as | and a Tab as >, which keeps each result on one line:
                // a Return that begins a line makes "t b|".
                const juce::String text =
                    editor() ? editor()->getText().replace("\n", "|").replace("\t", ">") : "";
                all += "  " + std::string(name) + (editor() ? " makes " : " ends it") +
                       text.toStdString() + "\n";
                view->canvas->endEdit();
                // Empties the patcher and not just obj-1, so a key that made another box leaves
                // nothing for the next one.
                while (void* const each = jpatcher_get_firstobject(patcher))
                    object_free(each);
            }
        }
    expect_stored("tests/view/typing/fields.txt", all);
}

TEST_F(Typing, AsksTheBoxForEachKey) {
    _jbox* const box = object_box("");
    // Added to this one object, so other boxes don't have the filter. It may change the character
    // and the modifiers in place, and a result of 0 drops the key.
    object_addmethod(
        box,
        (method) + [](void*, void*, long*, long* modifiers, long* character) -> long {
            if (*character == 'a')
                *character = 'b';
            *modifiers = 0;
            return *character != 'x';
        },
        "keyfilter", ATYPE_CANT, 0);
    component(box)->beginEdit();
    // Both x are refused, a becomes b, and d passes unchanged: "bd".
    type("xaxd");
    EXPECT_EQ(editor()->getText(), "bd");
    press(Key::leftKey, juce::ModifierKeys::shiftModifier);
    // The filter took Shift away, so the caret went from 2 to 1 without selecting the letter.
    EXPECT_EQ(editor()->getHighlightedText(), ""); // without Shift
    EXPECT_EQ(editor()->getCaretPosition(), 1);
}

TEST_F(Typing, TellsTheBoxWhichLetterIsPressed) {
    // Wide enough for the text to stand on one line, so that every letter can be clicked.
    _jbox* const box =
        new_box(patcher, "newobj", R"({"id": "obj-1", "patching_rect": [20, 20, 200, 22]})");
    object_method(box->textfield, "settext"_sym, "pack 12 ea!");
    s_told.clear();
    object_addmethod(
        box,
        (method) +
            [](void*, long index, long character, const char* word) {
                s_told +=
                    std::to_string(index) + " " + std::to_string(character) + " " + word + "\n";
            },
        "mousedownonchar", ATYPE_CANT, 0);
    OffscreenWindow window(view);
    component(box)->beginEdit();
    for (const int index : {0, 2, 4, 5, 8, 10, 11}) {
        ASSERT_NE(editor(), nullptr);
        // The caret before a letter marks its left edge, so a click there hits that letter. The
        // place is then turned from the editor's coordinates into those of the window that gets
        // the click.
        const juce::Rectangle<int> caret = editor()->getCaretRectangleForCharIndex(index);
        window.click(editor()
                         ->getTopLevelComponent()
                         ->getLocalPoint(editor(), juce::Point(caret.getX(), caret.getCentreY()))
                         .toFloat());
    }
    // In "pack 12 ea!" the letter at 2 is c, code 99, in the word "pack". A space or a mark behind
    // a word is reported with that word, as at 4 and 10. Index 11 lies behind the end: it gives
    // the last character, 33, with no word.
    EXPECT_EQ(s_told, "0 112 pack\n2 99 pack\n4 32 pack\n5 49 12\n8 101 ea\n"
                      "10 33 ea\n11 33 \n");
}

// With the keys that began it: so listeners know whose work it is.
TEST_F(Typing, HandsTheTextToTheBoxOfALockedPatcher) {
    ASSERT_NE(field_class(), nullptr);
    // Notes the messages that frame the work of keys, and whether they came with a box. Others are
    // passed over.
    Listener listener([](symbol* message, void*, void* data) {
        if (std::string(message->name).starts_with("keymessage"))
            s_told += std::string(message->name) + (data ? " of the box\n" : "\n");
    });
    listener.attach(view);
    object_attr_setchar(view, "locked"_sym, 1);
    OffscreenWindow window(view);
    for (const char* const hint : {"", "goes"}) {
        const auto add = [&] {
            _jbox* const box = new_box(patcher, "fieldbox",
                                       R"({"id": "obj-1", "patching_rect": [20, 20, 200, 22]})");
            object_attr_setchar(box->textfield, "editwhenunlocked"_sym, 0);
            object_method(box->textfield, "settext"_sym, "some words");
            jbox_set_hintstring(box, hint);
            component(box)->textfieldChanged();
        };
        add();
        // Making the box may already have told something, so the account begins here.
        s_told.clear();
        window.click({40, 31});
        ASSERT_NE(editor(), nullptr);
        EXPECT_EQ(editor()->getHighlightedText(), "some words"); // at the click that begins it
        window.click({150, 31});
        EXPECT_EQ(editor()->getHighlightedText(), "");
        // Nothing was typed, so the box hears that its text is as it was, and no key messages
        // surround it.
        view->canvas->endEdit();
        EXPECT_EQ(std::exchange(s_told, {}), "leaves it as it was\n");
        // Here the press that begins the edit also starts a selection, which the drag extends to
        // the end of the text. It is shorter than the 10 characters of "some words", so it isn't
        // the whole text that a plain click selects.
        window.press({30, 31});
        window.press({150, 31}); // dragged
        window.release({150, 31});
        ASSERT_NE(editor(), nullptr);
        EXPECT_TRUE(editor()->getText().endsWith(editor()->getHighlightedText()));
        EXPECT_LT(editor()->getHighlightedText().length(), 10);
        editor()->selectAll();
        type("ab");
        view->canvas->endEdit();
        // The box gets its text between the begin and the end. With the hint "goes" it has freed
        // itself in the meantime, so the end is still told but no longer carries a box.
        EXPECT_EQ(s_told, std::string("keymessage_begin of the box\nenters ab\nkeymessage_end") +
                              (*hint ? "\n" : " of the box\n"));
        // With the hint the box is gone already and must not be freed twice.
        if (!*hint)
            object_free(the_box());
    }
}

TEST_F(Typing, GoesOnWhileSomethingOnlyBorrowsTheKeys) {
    if (!runs_on_display())
        return;
    put_on_screen();
    const auto has_keys = [this] { return editor() && editor()->hasKeyboardFocus(true); };
    component(object_box("t b"))->beginEdit();
    ASSERT_TRUE(wait_until(has_keys));
    juce::Component menu;
    // While something modal is open, losing the focus doesn't end the edit. The wait after it
    // gives the edit time to end, which it must not do.
    menu.enterModalState(false);
    juce::Component::unfocusAllComponents();
    handle_messages(120);
    EXPECT_NE(editor(), nullptr);
    menu.exitModalState(0);
    component(the_box())->beginEdit(); // which goes on
    EXPECT_TRUE(wait_until(has_keys));
    handle_messages(120);
    EXPECT_TRUE(has_keys());
    press(Key::backspaceKey);
    type("p");
    // Typing has hidden the pointer by now. Moving the mouse over the list is the next way of
    // borrowing the keys.
    EXPECT_TRUE(MouseHider::getInstance().isHidden());
    ASSERT_NE(list(), nullptr);
    juce::Desktop::setMousePosition(list()->getScreenBounds().getCentre());
    ASSERT_TRUE(wait_until([this] { return list() && list()->isMouseOver(true); }));
    juce::Component::unfocusAllComponents();
    // With the mouse over the list the edit waits although the focus has gone, since otherwise a
    // click on a name would find no editor to put it into.
    handle_messages(120);
    ASSERT_NE(list(), nullptr);
    click_on(*list());
    EXPECT_TRUE(wait_until(has_keys));
    // More than the "p" that was typed, so the name that was clicked has arrived.
    EXPECT_GT(editor()->getText().length(), 1);
    // Away from the list and with nothing modal open, the loss of the focus is a real one and ends
    // the edit.
    juce::Desktop::setMousePosition({5, 5});
    juce::Component::unfocusAllComponents();
    EXPECT_TRUE(wait_until([this] { return !editor(); }));
}

// Alt turns it round.
TEST_F(Typing, FitsTheBoxToItsTextAsThePreferenceSays) {
    m_obj_init(); // which makes the preferences
    const long usual = preferences_getlong("autofixwidth");
    const auto nothing = g_desktop.heldmodifiers;
    for (const bool held : {false, true}) {
        if (held)
            g_desktop.heldmodifiers = [] { return (long)HELD_ALT; };
        for (const bool fits : {false, true}) {
            preferences_setlong("autofixwidth", fits);
            component(
                new_box(patcher, "newobj",
                        R"({"id": "obj-1", "text": "t", "patching_rect": [20, 20, 200, 22]})"))
                ->beginEdit();
            type("t b");
            press(Key::returnKey, 0, '\r');
            // The box starts at 200 wide, far more than "t b" needs. It shrinks when the
            // preference is on without Alt, or off with Alt, and keeps its width in the two other
            // cases.
            EXPECT_EQ(the_box()->patching_rect.width < 200, fits != held);
            object_free(the_box());
        }
    }
    // Both are shared by the whole program, so what was there before is put back.
    g_desktop.heldmodifiers = nothing;
    preferences_setlong("autofixwidth", usual);
}

// Messages to boxes may free whatever takes part in the edit.
TEST_F(Typing, GoesOnWhenAllVanishesBetweenTwoLetters) {
    // Static because the method of the class can't capture. What is to vanish is set anew for each
    // round.
    static std::function<void()> s_vanish;
    static zubclass* const typed = [] {
        zubclass* const c = new_textclass("vanishbox");
        class_addmethod(
            c,
            (method) +
                [](void*) {
                    // Emptied before it is called, so that freeing something can't start the same
                    // work a second time if the text changes again.
                    if (const auto vanish = std::exchange(s_vanish, nullptr))
                        vanish();
                },
            "textchanged", ATYPE_CANT, 0);
        return c;
    }();
    ASSERT_NE(typed, nullptr);
    // Frees the box, the view and the patcher in turn, each from within the first letter that is
    // typed. A round makes its own patcher and view, as the one before may have lost them.
    for (int what = 0; what < 3; ++what) {
        SCOPED_TRACE(what);
        patcher = new_patcher();
        view = show(patcher);
        object_attr_setchar(view, "locked"_sym, 0);
        _jbox* const box = new_box(patcher, "vanishbox", R"({"id": "obj-1"})");
        component(box)->beginEdit();
        // Held here because editor() would ask the view, which may be gone when the key returns.
        TextfieldTextEditor* const kept = editor();
        s_vanish = [=, this] {
            object_free(what == 0 ? (void*)box : what == 1 ? (void*)view : (void*)patcher);
        };
        kept->keyPressed(Key('A', 0, 'a'));
        s_vanish = nullptr;
        if (what == 1) { // nobody edits it any more
            EXPECT_EQ(object_attr_getobj(box->textfield, "editview"_sym), nullptr);
        }
        juce::MessageManager::getInstance()->runDispatchLoopUntil(60); // the editor goes later
    }
    // The view of the last round went with its patcher and must not be used again.
    view = nullptr;
}

// Counted from the last letter, not from the first.
TEST_F(Typing, HidesThePointerUntilNobodyHasTypedForAWhile) {
    if (!runs_on_display())
        return;
    MouseHider& pointer = MouseHider::getInstance();
    // The milliseconds run over during the test: start + 12000 is past the largest 32-bit number
    // and becomes 1999. The difference of two times still has to come out right.
    constexpr juce::uint32 pause = 10000, start = 0xffffffff - pause; // the counter begins anew
    // The gaps of 6000 are shorter than the pause of 10000, but the third letter comes 12000 after
    // the first. The pointer is still hidden then, so the pause begins again with each letter.
    for (const juce::uint32 letter : {0, 6000, 12000}) {
        pointer.showAfterPause(start + letter);
        EXPECT_EQ(pointer.isHidden(), letter > 0);
        pointer.hideUntilMouseMoves(start + letter);
        EXPECT_TRUE(pointer.isHidden());
    }
    // Exactly one pause after the last letter it is still hidden; a millisecond more brings it
    // back.
    pointer.showAfterPause(start + 12000 + pause);
    EXPECT_TRUE(pointer.isHidden());
    pointer.showAfterPause(start + 12001 + pause);
    EXPECT_FALSE(pointer.isHidden());
}

TEST_F(Typing, ShowsThePointerAgainWhenTheMouseIsUsed) {
    if (!runs_on_display())
        return;
    put_on_screen();
    MouseHider& pointer = MouseHider::getInstance();
    const auto& timer = (const juce::Timer&)pointer;
    // Moves of 0 and 3 pixels leave the pointer hidden; 4 are enough to show it.
    for (const int way : {0, 3, 4}) { // a hand may rest on it
        juce::Desktop::setMousePosition({300, 200});
        pointer.hideUntilMouseMoves();
        EXPECT_TRUE(timer.isTimerRunning());
        juce::Desktop::setMousePosition({300 + way, 200});
        pointer.showIfMoved();
        EXPECT_EQ(pointer.isHidden(), way < 4) << way;
        // After the two short moves the pointer is still hidden, so this call has to show it and
        // stop the timer; after the long one it finds it shown already.
        pointer.showCursor();
        EXPECT_FALSE(timer.isTimerRunning()); // it would keep the processor awake
    }
    pointer.hideUntilMouseMoves();
    // A click shows the pointer as well, without a call from the test.
    click_on(*view->canvas, {5, 5});
    EXPECT_FALSE(pointer.isHidden());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
