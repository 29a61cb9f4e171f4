/*
 * Checks a search field of 200 by 22 pixels with a glass and a clear button: where a click empties
 * it, what room its inner editor keeps, and when that editor takes the keyboard focus. The fixture
 * listens to the inner editor and counts its changes. Clicks are handed straight to the field's
 * mouse methods, while changes of text come through the message queue, so the dispatch loop has to
 * run before the count is read. The focus test needs a peer and puts the field into an offscreen
 * window.
 */
#include "tests/ui/support/OffscreenPeer.h"
#include "tests/view/support/view.h"
#include "ui/widgets/ClearableTextEditor.h"

namespace {

class SearchField : public ViewTest, public juce::TextEditor::Listener {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        field.setHasClearButton(true);
        field.setHasMagnifyingGlass(true);
        field.setSize(200, 22);
        field.getEditor().addListener(this);
    }
    void textEditorTextChanged(juce::TextEditor&) override { ++changes; }

    void click(juce::Point<int> down, juce::Point<int> up) {
        const auto event = [&](juce::Point<int> at) {
            const juce::Time now = juce::Time::getCurrentTime();
            return juce::MouseEvent(juce::Desktop::getInstance().getMainMouseSource(), at.toFloat(),
                                    juce::ModifierKeys::leftButtonModifier, 1, 0, 0, 0, 0, &field,
                                    &field, now, down.toFloat(), now, 1, false);
        };
        field.mouseDown(event(down));
        field.mouseUp(event(up));
    }
    // JUCE posts the change message, so the loop has to run before changes is set to 0; otherwise
    // the typing would be counted with the click that follows.
    void type(const char* text) {
        field.getEditor().setText(text, true);
        juce::MessageManager::getInstance()->runDispatchLoopUntil(10);
        changes = 0;
    }

    ClearableTextEditor field{true};
    int changes = 0;
};

} // namespace

TEST_F(SearchField, IsClearedByItsButton) {
    // The editor ends at x 182, so 183 is just on the button and 181 just off it; (183, 17) is in
    // the same strip but too low.
    const juce::Point<int> button(183, 6), beside(181, 6), below(183, 17);
    const struct {
        juce::Point<int> down, up;
        bool clears;
    } cases[] = {{button, button, true},
                 {button, beside, false},
                 {beside, button, false},
                 {below, below, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.down.toString() + " " + c.up.toString());
        type("abc");
        click(c.down, c.up);
        juce::MessageManager::getInstance()->runDispatchLoopUntil(10);
        EXPECT_EQ(field.getEditor().isEmpty(), c.clears);
        EXPECT_EQ(changes, c.clears);
    }
}

TEST_F(SearchField, LeavesRoomForGlassAndButton) {
    EXPECT_EQ(field.getEditor().getBounds(), juce::Rectangle<int>(18, 0, 164, 22));
    // 10 less 18 for the glass and 18 for the button is -26, which must become 0.
    field.setSize(10, 22);
    EXPECT_EQ(field.getEditor().getWidth(), 0);
}

TEST_F(SearchField, TakesTheFocusOnlyByAClick) {
    Offscreen<juce::Component> window;
    window.setSize(300, 100);
    window.addAndMakeVisible(field);
    window.addToDesktop(0);
    window.setVisible(true);
    // JUCE gives no focus while the peer isn't focused, so without this the first refusal would
    // prove nothing.
    window.peer().focused = true;
    juce::TextEditor& editor = field.getEditor();
    editor.grabKeyboardFocus();
    EXPECT_FALSE(editor.hasKeyboardFocus(false));
    const juce::Time now = juce::Time::getCurrentTime();
    const juce::MouseEvent press(juce::Desktop::getInstance().getMainMouseSource(), {5, 5},
                                 juce::ModifierKeys::leftButtonModifier, 1, 0, 0, 0, 0, &editor,
                                 &editor, now, {5, 5}, now, 1, false);
    editor.mouseDown(press);
    EXPECT_TRUE(editor.hasKeyboardFocus(false));
    editor.mouseUp(press);
    editor.giveAwayKeyboardFocus();
    juce::MessageManager::getInstance()->runDispatchLoopUntil(10);
    editor.grabKeyboardFocus();
    EXPECT_FALSE(editor.hasKeyboardFocus(false));
    window.removeChildComponent(&field);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
