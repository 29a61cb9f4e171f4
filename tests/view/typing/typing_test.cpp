// Typing into boxes, from the first key to the step of undo.
#include "kernel/object/symbol_literal.h"
#include "tests/support/objects.h"
#include "tests/view/support/view.h"
#include "view/BoxComponent.h"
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

#include <functional>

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
