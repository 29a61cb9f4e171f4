// The code editor without what text windows add to it: each step with the text it leads to, and how
// the lines are painted.
#include "juce-additions/LineCodeEditorComponent.h"
#include "tests/support/stored.h"
#include "tests/ui/support/OffscreenPeer.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/shown.h"

#include <functional>
#include <utility>

namespace {

using juce::KeyPress;
using juce::ModifierKeys;
using Position = juce::CodeDocument::Position;

// Holds an editor in an offscreen window, next to a component that can take the focus from it.
// Tests put text in with set, press keys and collect what get or tell reports in all, which
// expect_stored then compares with a file.
class LineCodeEditor : public ShownTest {
protected:
    void SetUp() override {
        ShownTest::SetUp();
        editor = std::make_unique<LineCodeEditorComponent>(document, nullptr);
        editor->setLineNumbersShown(false);
        editor->setTabSize(3, true);
        editor->setFont(juce::Font("JetBrains Mono", "Regular", 14));
        for (const auto& [id, colour] : colours)
            editor->setColour(id, colour);
        window = std::make_unique<Offscreen<juce::Component>>();
        window->setSize(300, 120);
        window->addAndMakeVisible(*editor);
        window->addAndMakeVisible(other);
        other.setWantsKeyboardFocus(true);
        editor->setSize(300, 100);
        window->addToDesktop(0);
        window->setVisible(true);
        // Comes last, since a component can take the focus only once its window is on the desktop
        // and visible.
        editor->grabKeyboardFocus();
    }
    void TearDown() override {
        // The window goes first, as the editor is its child, and the editor goes before the
        // document that it shows.
        window.reset();
        editor.reset();
        ShownTest::TearDown();
    }

    // "a<b|>c": the selection, with the caret at one of its ends.
    void set(juce::String marked) {
        // Indexes are turned into those of the text without marks. In a<b|>c the > is at 4 with
        // two marks before it, so end is 2; the | is at 3 with one before it, so caret is 2, and
        // start is 1. Without a < the caret's index stays as it is.
        const int start = marked.indexOfChar('<'), end = marked.indexOfChar('>') - 2;
        const int caret = marked.indexOfChar('|') - (start >= 0);
        marked = marked.removeCharacters("<|>");
        document.replaceAllContent(marked);
        if (start < 0)
            editor->moveCaretTo({document, caret}, false);
        else
            editor->selectRegion({document, caret == start ? end : start}, {document, caret});
        // Otherwise an undo in a test could go back past the text that it starts from.
        document.clearUndoHistory();
    }
    std::string get() const {
        const juce::Range<int> selected = editor->getHighlightedRegion();
        juce::String all = document.getAllContent();
        const int caret = editor->getCaretPosition();
        if (selected.isEmpty())
            return readable(all.replaceSection(caret, 0, "|"));
        const bool leads = caret == selected.getStart();
        // The later mark goes in first, so that the start of the selection is still right for the
        // other one.
        all = all.replaceSection(selected.getEnd(), 0, leads ? ">" : "|>");
        return readable(all.replaceSection(selected.getStart(), 0, leads ? "<|" : "<"));
    }
    static std::string readable(const juce::String& text) {
        return text.replace("\r", "\\r").replace("\n", "\\n").replace("\t", "\\t").toStdString();
    }
    bool press(int key, int keys = 0) {
        return editor->keyPressed(KeyPress(key, ModifierKeys(keys), 0));
    }
    // What of it is painted anew, and how it looks then.
    void tell(const std::string& step) {
        // Reports whether the whole editor was marked for repainting since dirty was last cleared,
        // then paints it. Clear dirty before the step, or what came earlier counts too.
        juce::RectangleList<int>& dirty = window->peer().dirty;
        note(step + ": " + get());
        if (!dirty.containsRectangle(editor->getBounds()))
            note("  isn't painted anew as a whole");
        editor->resized(); // it looks at the text at once
        dirty.clear();
        all += drawn(300, 100, [this](juce::Graphics& g) { editor->paint(g); });
        for (const auto& [id, colour] : colours) // each is another one only meanwhile
            EXPECT_EQ(editor->findColour(id), colour);
    }

    const std::pair<int, juce::Colour> colours[3] = {
        {LineCodeEditorComponent::backgroundColourId, juce::Colours::white},
        {LineCodeEditorComponent::highlightColourId, juce::Colours::red},
        {LineCodeEditorComponent::unfocusedHighlightColourId, juce::Colours::blue}};
    juce::CodeDocument document;
    std::unique_ptr<LineCodeEditorComponent> editor;
    juce::Component other; // takes the keys
    std::unique_ptr<Offscreen<juce::Component>> window;
};

} // namespace

TEST_F(LineCodeEditor, ChangesWholeLinesAsStored) {
    const int control = ModifierKeys::commandModifier;
    // Each answers whether the editor took it; the two that go through the comma operator count as
    // taken.
    const std::pair<const char*, std::function<bool()>> changes[] = {
        {"indent", [&] { return press(']', control); }},
        {"outdent", [&] { return press('[', control); }},
        {"return", [&] { return press(KeyPress::returnKey); }},
        {"comment out", [&] { return editor->prependToLines("// "), true; }},
        {"comment in", [&] { return editor->removeFromLines("// "), true; }},
    };
    const char* const texts[] = {
        "|",
        "a|b",
        "one\n// <t\xc3\xa9w\n\n   thr|>ee\nfour",
        "//one\r\n   <|two\r\n thr>ee\r\n",
        "<    one\n|>     two",
        " // \t<|>",
    };
    for (const bool fixed : {false, true}) {
        editor->setReadOnly(fixed);
        for (const char* const text : texts) {
            // Compares pointers, which works because text comes from this array: read only is
            // tried with the third text alone.
            if (fixed && text != texts[2])
                continue;
            note((fixed ? "read only: " : "") + readable(juce::String::fromUTF8(text)));
            for (const auto& [name, change] : changes) {
                set(juce::String::fromUTF8(text));
                // With the change as one step on top of this one, two undos lead back to the start
                // and leave nothing to undo. Had the change taken two steps, the two undos would
                // be spent on it and the ! would still be there to undo.
                document.insertText(document.getNumCharacters(), "!"); // a step of its own
                const juce::String before = document.getAllContent();
                const bool taken = change();
                std::string line = std::string("  ") + name + (taken ? ": " : " is left: ") + get();
                if (document.getAllContent() != before) {
                    document.undo();
                    line += ", and back " + readable(document.getAllContent());
                }
                document.undo();
                if (document.getUndoManager().canUndo())
                    line += " in more than one step";
                note(line);
            }
        }
    }
    expect_stored("tests/juce-additions/lines.txt", all);
}

TEST_F(LineCodeEditor, FindsBracketsAsStored) {
    const juce::String text = "a(b(c)\n[)d]\n)((\n)";
    document.replaceAllContent(text);
    // A search without a result gives back the position that it began from.
    const auto place = [&](const Position& from, const Position& found) {
        return found == from ? std::string(" none") : " " + std::to_string(found.getPosition());
    };
    for (int i = 0; i < text.length(); ++i) {
        const Position at(document, i);
        // Without a limit the search goes on to the end of the text, or back to its start; 100 is
        // beyond its four lines.
        EXPECT_EQ(findNextMatchingCharacter(at, ')', '('),
                  findNextMatchingCharacter(at, ')', '(', 100));
        EXPECT_EQ(findPreviousMatchingCharacter(at, '(', ')'),
                  findPreviousMatchingCharacter(at, '(', ')', 0));
        std::string line = std::to_string(i) + " " + readable(text.substring(i, i + 1)) + " next";
        for (const int last : {0, 1, 2, 100})
            line += place(at, findNextMatchingCharacter(at, ')', '(', last));
        line += ", previous";
        for (const int last : {0, 1, 2, 3})
            line += place(at, findPreviousMatchingCharacter(at, '(', ')', last));
        note(line);
    }
    expect_stored("tests/juce-additions/brackets.txt", all);
}

TEST_F(LineCodeEditor, IsPaintedAsStored) {
    set("f|(a[1], 2)");
    tell("as it begins");
    press(KeyPress::rightKey);
    tell("right, over a bracket");
    // Moves the bracket while it is highlighted, to see how the highlight is painted then.
    document.insertText(0, "of ");
    tell("with more text before");
    // Looks for the highlight by its colour in a fresh painting, so it tells what is seen, not
    // whether a timer runs.
    const auto flashes = [&] {
        return drawn(300, 100, [this](juce::Graphics& g) { editor->paint(g); }).find("f47b29") !=
               std::string::npos;
    };
    EXPECT_TRUE(flashes());
    EXPECT_TRUE(wait_until([&] { return !flashes(); }));
    tell("a moment later");

    const int right = KeyPress::rightKey, left = KeyPress::leftKey;
    const juce::String many = juce::String::repeatedString("\n", 40);
    const struct {
        const char* what;
        juce::String text;
        int key, scrolled;
    } steps[] = {
        {"right, behind the last one", "(a)|", right, 0},
        {"right, off a selection", "<(a|>)", right, 0},
        {"left, off a selection", "<(a|>)", left, 0},
        {"right, over the closing one", "{a|}", right, 0},
        {"left, over the closing one", "[a]|", left, 0},
        {"up, from a bracket", "(a)\n|(b)", KeyPress::upKey, 0},
        {"right, with the partner far below", "|(" + many + ")", right, 0},
        {"left, with the partner above the first line", "(\n\n\n\n" + many + ")|", left, 20},
    };
    for (const auto& [what, text, key, scrolled] : steps) {
        // A highlight left from the step before would be painted in this one.
        EXPECT_TRUE(wait_until([&] { return !flashes(); }));
        set(text);
        editor->scrollToLine(scrolled);
        // Drops what set and scrollToLine marked, so that tell reports on the key alone.
        window->peer().dirty.clear();
        press(key);
        tell(what);
    }

    // Only what is seen is searched: six lines, and a part of one below them.
    for (const int lines : {5, 6, 7})
        for (const bool back : {false, true}) {
            EXPECT_TRUE(wait_until([&] { return !flashes(); }));
            const juce::String apart = juce::String::repeatedString("\n", lines);
            set(back ? "(" + apart + ")|" + many : "\n|(" + apart + ")" + many);
            // Going down, the opening bracket is in the top row and its partner as many rows
            // below: with 5 in the sixth row, with 6 in the cut one, with 7 out of sight. Going
            // up, the closing bracket is in the sixth row, so its partner is in the top row for 5
            // and above it for 6 and 7.
            editor->scrollToLine(back ? lines - 5 : 1);
            press(back ? left : right);
            note(std::to_string(lines) + (back ? " lines up: " : " lines down: ") +
                 (flashes() ? "flashes" : "doesn't") + ", seen from line " +
                 std::to_string(editor->getFirstLineOnScreen()));
        }

    EXPECT_TRUE(wait_until([&] { return !flashes(); }));
    handle_messages(20);
    // The highlight is begun and its timer called by hand, so the clock doesn't matter: one call
    // has to end it and mark the whole editor.
    editor->startCharacterHighlight({document, 0});
    window->peer().dirty.clear();
    ((juce::Timer&)*editor).timerCallback();
    EXPECT_TRUE(window->peer().dirty.containsRectangle(editor->getBounds()));
    EXPECT_FALSE(flashes());
    set("one <two|> three");
    tell("selected");
    other.grabKeyboardFocus();
    tell("while the keys go elsewhere");
    set("one| two");
    tell("without a selection");
    set("<one|> two");
    window->peer().dirty.clear();
    editor->grabKeyboardFocus();
    tell("and back");
    expect_stored("tests/juce-additions/editor.txt", all);
}

TEST_F(LineCodeEditor, LeavesTheFrameworkItsKeysAndColours) {
    set("a|(b)");
    ((juce::Timer&)*editor).stopTimer();
    // Here the timer tells of a highlight without painting. The C-style cast reaches the base
    // class even if it isn't accessible.
    const auto flashes = [&] { return ((juce::Timer&)*editor).isTimerRunning(); };
    EXPECT_TRUE(press(KeyPress::rightKey, ModifierKeys::shiftModifier)); // selects
    EXPECT_EQ(get(), "a<(|>b)");
    EXPECT_FALSE(flashes());
    set("a|(b)");
    EXPECT_TRUE(press(KeyPress::rightKey));
    EXPECT_TRUE(flashes());
    EXPECT_EQ(((juce::Timer&)*editor).getTimerInterval(), 250);
    // A key that the editor has no use for must be refused, so that others can have it.
    EXPECT_FALSE(press(KeyPress::F7Key));
    // A JUCE document otherwise breaks lines with a carriage return as well, which get would show.
    document.setNewLineCharacters("\n");
    press(KeyPress::returnKey);
    EXPECT_EQ(get(), "a(\\n|b)");

    // The caret is seen only where the keys go.
    const auto caret = [&] {
        // The caret is a child component of the editor, so its visibility can be read without
        // painting.
        for (juce::Component* const each : editor->getChildren())
            if (auto* const found = dynamic_cast<juce::CaretComponent*>(each))
                return found->isVisible();
        return false;
    };
    EXPECT_TRUE(caret());
    other.grabKeyboardFocus();
    EXPECT_FALSE(caret());
    editor->grabKeyboardFocus();
    EXPECT_TRUE(caret());

    using Editor = juce::CodeEditorComponent;
    // Colour ids share one range of numbers: had the new one the value of one of these, setting
    // either would set both.
    for (const int id :
         {Editor::backgroundColourId, Editor::highlightColourId, Editor::defaultTextColourId,
          Editor::lineNumberBackgroundId, Editor::lineNumberTextId})
        EXPECT_NE(LineCodeEditorComponent::unfocusedHighlightColourId, id);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
