// Typing into boxes, from the first key to the step of undo.
#include "kernel/object/symbol_literal.h"
#include "tests/support/objects.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "view/BoxComponent.h"
#include "view/typing/AutoCompletionComponent.h"
#include "view/typing/TextfieldComponent.h"
#include "view/typing/TextfieldTextEditor.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/preferences.h"
#include "zub/textfield.h"
#include "zub/typedmess.h"

namespace {

using Key = juce::KeyPress;

class Typing : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        start_objects();
        patcher = new_patcher();
        view = show(patcher);
        object_attr_setchar(view, "locked"_sym, 0);
    }

    BoxComponent* component(const _jbox* box) { return view->canvas->boxComponentFromBox(box); }
    _jbox* object_box(const char* text, const char* more = "") {
        return new_box(patcher, "newobj",
                       (std::string(R"({"id": "obj-1", "text": ")") + text +
                        R"(", "patching_rect": [20, 20, 60, 22])" + more + "}")
                           .c_str());
    }

    // Null once the edit is over.
    TextfieldTextEditor* editor() {
        BoxComponent* const edited = view->canvas->getCurrentEditBox();
        return edited ? edited->getTextfieldComponent()->getEditor() : nullptr;
    }
    void press(int code, int modifiers = 0, juce::juce_wchar character = 0) {
        ASSERT_NE(editor(), nullptr);
        editor()->keyPressed(Key(code, modifiers, character));
    }
    void type(const juce::String& text) {
        for (auto c = text.getCharPointer(); !c.isEmpty();) {
            const juce::juce_wchar character = c.getAndAdvance();
            press((int)juce::CharacterFunctions::toUpperCase(character), 0, character);
        }
    }

    // In a window of its own, where the editor has the focus.
    void put_on_screen() {
        view->canvas->setTopLeftPosition(100, 100);
        view->canvas->setVisible(true);
        view->canvas->addToDesktop(0);
        view->canvas->toFront(true);
        EXPECT_TRUE(wait_until([this] { return view->canvas->getPeer()->isFocused(); }));
    }
    AutoCompletionComponent* list() {
        AutoCompletionComponent* const all =
            editor() ? view->canvas->getCurrentEditBox()->getTextfieldComponent()->getCompletion()
                     : nullptr;
        return all && all->listBoxVisible() ? all : nullptr;
    }
    std::string first_names(int count) {
        std::string names;
        for (int i = 0; list() && i < std::min(count, list()->getNumRows()); ++i)
            names += std::string(i ? " " : "") + list()->getRowName(i)->name;
        return names;
    }

    _jbox* the_box() { return jpatcher_getboxfromid(patcher, "obj-1"_sym); }
    std::string text_of_box() {
        return (const char*)object_method(the_box()->textfield, "getptr"_sym);
    }

    _jpatcher* patcher = nullptr;
    _patcherview* view = nullptr;
};

} // namespace

TEST_F(Typing, MakesTheObjectThatWasNamedInOneStep) {
    _jbox* const box = object_box("t b");
    const Key first('X', 0, 'x');
    component(box)->beginEdit(&first);
    ASSERT_NE(editor(), nullptr);
    EXPECT_EQ(editor()->getText(), "x"); // it took the place of the selected text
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
    EXPECT_FALSE(jpatchercontroller_canundo(controller));
    jpatchercontroller_redo(controller);
    EXPECT_EQ(text_of_box(), "pack 1 2 3");
}

TEST_F(Typing, LeavesNoStepWhenNothingChanged) {
    component(object_box("t b"))->beginEdit();
    press(Key::returnKey, 0, '\r');
    EXPECT_EQ(editor(), nullptr);
    EXPECT_FALSE(jpatchercontroller_canundo(jpatcher_get_controller(patcher)));
}

// --- Completion

TEST_F(Typing, OffersNamesThatGoOnLikeTheText) {
    if (!runs_on_display())
        return;
    put_on_screen();
    component(object_box(""))->beginEdit();
    type("unpa");
    ASSERT_NE(list(), nullptr);
    EXPECT_EQ(first_names(1), "unpack");
    EXPECT_EQ(list()->getChosenRow(), -1);
    press(Key::tabKey, 0, '\t');
    EXPECT_EQ(editor()->getText(), "unpack");
    EXPECT_EQ(list(), nullptr);
    type(" 1 2 3");
    EXPECT_EQ(list(), nullptr);
    press(Key::returnKey, 0, '\r');
    EXPECT_EQ(object_classname(jbox_get_object(the_box())), "unpack"_sym);
}

TEST_F(Typing, TakesARowWithReturnOnlyWhenItWasChosen) {
    if (!runs_on_display())
        return;
    put_on_screen();
    for (const bool choose : {false, true}) {
        component(object_box("unpa"))->beginEdit();
        press(Key::endKey);
        type("c");
        ASSERT_NE(list(), nullptr);
        if (choose)
            press(Key::downKey);
        press(Key::returnKey, 0, '\r');
        EXPECT_EQ(text_of_box(), choose ? "unpack" : "unpac");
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
    press(Key::escapeKey);
    EXPECT_EQ(list(), nullptr);
    press(Key::escapeKey); // has no effect
    type("k");
    EXPECT_EQ(list(), nullptr);
    EXPECT_EQ(editor()->getText(), "pack");
}
