// The code editor with its keys, colours and annotations, as the user meets it.
#include "kernel/object/symbol_literal.h"
#include "patcher/editing/clipboard.h"
#include "tests/ui/editors/support/owner.h"
#include "tests/ui/support/OffscreenPeer.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/view.h"
#include "ui/editors/JedFrameComponent.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "zub/atom.h"
#include "zub/compression.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/sysmem.h"

#include <functional>

namespace {

using juce::KeyPress;
using juce::ModifierKeys;

// One owner lasts for the whole test and records what the editor asks of it, while open() makes a
// new frame and window around it whenever a test wants another syntax.
class CodeEditor : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        load_theme("default.zubtheme");
        owner = textowner_new();
        open("");
    }
    void TearDown() override {
        // The frame was given a pointer to the owner, so it has to be gone before the owner is
        // freed.
        close();
        object_free(owner);
        ViewTest::TearDown();
    }

    void open(const char* syntax) {
        close();
        // Set before the frame is made from the owner, so that the new editor starts with this
        // syntax.
        owner->syntax = gensym(syntax);
        frame = std::make_unique<JedFrameComponent>(&owner->ob);
        frame->setSize(500, 320); // 300 of them for the text
        window = std::make_unique<Offscreen<juce::Component>>();
        window->setSize(500, 320);
        window->addAndMakeVisible(*frame);
        window->addToDesktop(0);
        window->setVisible(true);
        // Comes last because JUCE gives the keyboard focus to a component only when it is showing
        // on the desktop.
        editor().grabKeyboardFocus();
    }
    // The window doesn't own the frame that was added to it, so both are let go here. With nothing
    // open yet this does nothing, which open() relies on the first time.
    void close() {
        window.reset();
        frame.reset();
    }

    JedTextEditor& text() { return frame->getTextEditor(); }
    JedCodeEditorComponent& editor() { return text().getCodeEditor(); }
    JedCodeAnnotationComponent& annotations() { return text().getAnnotationComponent(); }

    // The text and the selection in it, as "a[b]c|": "|" is the caret, when nothing is selected.
    void set(juce::String marked) {
        // The text must hold one of the two marks. For "a[b]c" start is 1; without "[" the text is
        // "ab]c", so end is 2; without "]" it is "abc" with 1 to 2 selected. Each mark is taken
        // out before the next index is read, so that both count in the plain text.
        const int start = marked.indexOfAnyOf("[|");
        const bool selects = marked[start] == '[';
        marked = marked.replaceSection(start, 1, "");
        const int end = selects ? marked.indexOfChar(start, ']') : start;
        text().setText(selects ? marked.replaceSection(end, 1, "") : marked, true);
        // The positions are made after setText(), as they refer to lines of the document as it is
        // then.
        editor().selectRegion(at(start), at(end));
    }
    std::string get() {
        const juce::Range<int> selected = editor().getHighlightedRegion();
        const juce::String all = text().getDocument().getAllContent();
        const juce::String inside = all.substring(selected.getStart(), selected.getEnd());
        return (all.substring(0, selected.getStart()) +
                (inside.isEmpty() ? "|" : "[" + inside + "]") + all.substring(selected.getEnd()))
            .toStdString();
    }
    juce::CodeDocument::Position at(int index) { return {text().getDocument(), index}; }

    // Hands the key straight to the editor. The result tells whether it was used; false leaves it
    // to the window.
    bool press(int key, int modifiers = 0, juce::juce_wchar character = 0) {
        return editor().keyPressed(KeyPress(key, ModifierKeys(modifiers), character));
    }
    juce::Image paint() {
        // As large as the text area, so the 20 pixels of the row below it are left out.
        juce::Image image(juce::Image::RGB, 500, 300, true);
        juce::Graphics g(image);
        annotations().paintEntireComponent(g, false);
        return image;
    }

    textowner* owner = nullptr;
    std::unique_ptr<JedFrameComponent> frame;
    std::unique_ptr<Offscreen<juce::Component>> window;
};

} // namespace

TEST_F(CodeEditor, BeginsNewLinesAsDeepAsTheBlock) {
    // Each brace that is still open adds a tab: "{{" gives two, and the two spaces before it are
    // not copied. Where text follows the caret in its line, as in "wor|d" and "(|)", the new line
    // starts at the margin, and without a syntax there is no indenting at all.
    const struct {
        const char *syntax, *before, *after;
    } cases[] = {
        {".js", "\t\tif (a) {|\nb", "\t\tif (a) {\n\t\t\t|\nb"},
        {".js", "\twor|d\n", "\twor\n|d\n"},
        {".js", "\t}|", "\t}\n\t|"}, // closing braces don't count
        {".js", "  {{|  ", "  {{\n\t\t|  "},
        {".js", "\ta(|)\n", "\ta(\n|)\n"},
        {"", "\t\tif (a) {|", "\t\tif (a) {\n|"},
    };
    for (const auto& c : cases) {
        open(c.syntax);
        set(c.before);
        press(KeyPress::returnKey);
        EXPECT_EQ(get(), c.after);
        // The line break and its tabs are one step, so a single undo brings back the text that was
        // set, and with it the clean state.
        editor().undo();
        const juce::String text = juce::String(c.before).removeCharacters("|");
        EXPECT_EQ(this->text().getDocument().getAllContent(), text);
        EXPECT_FALSE(owner->dirty);
    }
}

TEST_F(CodeEditor, IndentsWholeLinesInOneStep) {
    // Every line that the selection touches is moved, empty ones too, and the ends of the
    // selection move with their characters. Going back takes one tab from a line and leaves lines
    // that begin with spaces as they are.
    const struct {
        char key;
        const char *before, *after;
    } cases[] = {
        {']', "o\na[b\n\nc]d\n", "o\n\ta[b\n\t\n\tc]d\n"},
        {']', "a|b", "\ta|b"},
        {']', "[a\n]b", "\t[a\n\t]b"}, // also the line where it ends
        {'[', "\t\ta[\n\n  b\n\t]c", "\ta[\n\n  b\n]c"},
        {'[', "[\ta]", "[a]"},
        {'[', " |a", " |a"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.before);
        set(c.before);
        const juce::String text = this->text().getDocument().getAllContent();
        EXPECT_TRUE(press(c.key, ModifierKeys::commandModifier));
        EXPECT_EQ(get(), c.after);
        // A key that changes nothing, as in the last case, must not make the text dirty. Nor may
        // it leave an undo step behind, as the undo below would then show another text.
        EXPECT_EQ(owner->dirty != 0, std::string(c.before) != c.after);
        editor().undo();
        EXPECT_EQ(this->text().getDocument().getAllContent(), text);
    }
    set("[a\nb]");
    editor().setReadOnly(true);
    // The result isn't looked at here: what counts is that a read-only text and its selection stay
    // the same.
    press(']', ModifierKeys::commandModifier);
    EXPECT_EQ(get(), "[a\nb]");
}

TEST_F(CodeEditor, FlashesTheBracketThatBelongsToTheOneBeside) {
    const auto flashing = [this] { // the column of the cell that is marked in the first line
        const juce::Image image = paint();
        // The mark is drawn with alpha 179 of 255, so the colour to look for is the mix with the
        // theme's background. Only red is compared, with a little room for rounding, at the top
        // left of each cell.
        const juce::Colour mark =
            interface_color("jed_background"_sym)
                .overlaidWith(juce::Colour(244, 123, 41).withAlpha((juce::uint8)179));
        for (int column = 0; column < 30; ++column) {
            const auto cell = editor().getCharacterBounds({text().getDocument(), 0, column});
            const juce::Colour seen = image.getPixelAt(cell.getX() + 1, cell.getY());
            if (std::abs(seen.getRed() - mark.getRed()) < 3)
                return column;
        }
        return -1;
    };
    // The column is that of the partner, not of the bracket the caret passed. In "a|(b)c)" the key
    // moves the caret past the "(" in column 1, and the ")" in column 3 flashes. In the case with
    // quotes the "]" inside the string is taken as the partner. "{a}|b" ends with the caret behind
    // b, where no bracket is beside it.
    const struct {
        const char* text;
        int key, column;
    } cases[] = {
        {"(a(b)c)|", KeyPress::leftKey, 0},  {"|(a(b)c)", KeyPress::rightKey, 6},
        {"a|(b)c)", KeyPress::rightKey, 3},  {"a(b)c)|", KeyPress::leftKey, -1}, // has no partner
        {"|[\"]\"]", KeyPress::rightKey, 2}, // as any other in the text
        {"{a}|b", KeyPress::rightKey, -1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        open("");
        set(c.text);
        juce::RectangleList<int>& painted = window->peer().dirty;
        // Cleared after the text is set, so that what follows was asked for by the key. paint()
        // draws everything anew and would show the mark even if no repaint had been requested.
        painted.clear();
        press(c.key);
        EXPECT_EQ(flashing(), c.column);
        if (c.column < 0)
            continue;
        // The peer notes its areas in the window's coordinates, while the bounds of a character
        // are the editor's.
        const juce::Rectangle<int> cell = window->getLocalArea(
            &editor(), editor().getCharacterBounds({text().getDocument(), 0, c.column}));
        EXPECT_TRUE(painted.containsRectangle(cell));
        // Emptied once more, because the end of the flash has to ask for a repaint of its own;
        // otherwise the mark would stay on the screen.
        painted.clear();
        EXPECT_TRUE(wait_until([&] { return flashing() < 0; })); // it is only for a moment
        EXPECT_TRUE(painted.containsRectangle(cell));
    }
    set("|(\n" + juce::String::repeatedString("\n", 100) + ")");
    press(KeyPress::rightKey);
    // The partner is 101 lines further down, out of sight. flashing() looks along the first line,
    // so this says that nothing there is marked by mistake.
    EXPECT_EQ(flashing(), -1);
}

TEST_F(CodeEditor, TakesBackOneEditAtATime) {
    clipboard_setdata(nullptr, 3, CLIPBOARD_TEXT, "cut");
    // With ends set, the edit is a step of its own and the "y" another, so two undos are needed.
    // After a new line the "y" joins the step, and one undo takes back both.
    const struct {
        const char* name;
        std::function<void()> edit;
        bool ends = true; // else what is typed next belongs to it
    } edits[] = {
        {"indent", [&] { press(']', ModifierKeys::commandModifier); }},
        {"and back", [&] { press('[', ModifierKeys::commandModifier); }},
        {"paste", [&] { editor().handlePaste(); }},
        {"a new line", [&] { press(KeyPress::returnKey); }, false},
    };
    const auto all = [&] { return text().getDocument().getAllContent(); };
    for (const auto& [name, edit, ends] : edits) {
        SCOPED_TRACE(name);
        set("\ta|b");
        // The "x" is typed just before the edit and is still there in "before", so the edit must
        // not be merged with the typing that came ahead of it either. The tab in the text gives
        // '[' something to take away.
        editor().insertTextAtCaret("x");
        const juce::String before = all();
        edit();
        const juce::String after = all();
        EXPECT_NE(before, after);
        editor().insertTextAtCaret("y");
        if (ends) {
            editor().undo();
            EXPECT_EQ(all(), after);
        }
        editor().undo();
        EXPECT_EQ(all(), before);
    }
}

TEST_F(CodeEditor, AsksItsOwnerAndLeavesShortcutsToTheWindow) {
    set("a|b");
    EXPECT_TRUE(press('v', ModifierKeys::commandModifier));
    EXPECT_TRUE(press(KeyPress::insertKey, ModifierKeys::shiftModifier));
    EXPECT_TRUE(press(KeyPress::returnKey, ModifierKeys::commandModifier));
    press(KeyPress::escapeKey);
    // Both paste keys ask the owner, which is why the text stays as it was. Return with the
    // command key is used up without adding a line.
    EXPECT_EQ(heard_by(owner), "paste\npaste\nfinddoneclicked");
    // The key carries a character, but with the command key held it must be neither typed nor
    // used.
    EXPECT_FALSE(press('=', ModifierKeys::commandModifier, '='));
    EXPECT_EQ(get(), "a|b");
    EXPECT_TRUE(press('=', 0, '='));
    EXPECT_EQ(get(), "a=|b");
}

TEST_F(CodeEditor, PastesCopiedBoxesAsReadableText) {
    const char json[] = "{\"boxes\": []}";
    const sysmem_handle packed = sysmem_newhandle(0);
    compression_compressjson(json, (long)strlen(json), packed);
    // Taken with the size of the handle, as packed data may contain zero bytes that would end a C
    // string.
    const std::string whole(*packed, sysmem_handlesize(packed));
    const struct {
        std::string clip, text;
    } cases[] = {{"plain", "aplain|c"}, {whole, std::string("a") + json + "|c"}};
    for (const auto& c : cases) {
        clipboard_setdata(nullptr, (long)c.clip.size(), CLIPBOARD_TEXT, c.clip.c_str());
        set("a[b]c");
        editor().handlePaste();
        EXPECT_EQ(get(), c.text);
        // The paste replaced the selected "b"; removing that and inserting the new text are one
        // step.
        editor().undo();
        EXPECT_EQ(text().getDocument().getAllContent(), "abc");
    }
    sysmem_freehandle(packed);
}

TEST_F(CodeEditor, KeepsAnnotationsAtTheirLines) {
    juce::String lines;
    for (int i = 1; i <= 100; ++i)
        lines << "line " << i << "\n";
    text().setText(lines, true);
    for (const char* json :
         {R"({"type": "warning", "line": 3, "msg": "short", "description": "long"})",
          R"({"msg": "no line"})", R"({"line": 500})", R"({"line": 101})"}) {
        _dictionary* const d = parse(json);
        annotation_component_add_annotation_to_editor(annotations(), d);
        // Freed as soon as it is handed over, so the annotation has to manage without it from here
        // on.
        object_free(d);
    }
    const auto rows = [this] { // on which rows the strips lie; 0: hidden
        std::string all;
        for (const auto& each : annotations().getAnnotations()) {
            juce::Component &strip = each->getStrip(), &badge = each->getBadge();
            EXPECT_EQ(strip.isVisible(), badge.isVisible());
            EXPECT_TRUE(!strip.isVisible() || strip.getY() == badge.getY());
            // Rows count from 1 at the top of the view, not of the text. A hidden strip is written
            // as 0 wherever it lies, since its place means nothing.
            const int row = strip.getY() / editor().getLineHeight() + 1;
            all += std::to_string(strip.isVisible() ? row : 0) + " ";
        }
        return all;
    };
    EXPECT_EQ(rows(), "4 2 0 0 "); // right below them
    save(paint(), "annotations.png");
    editor().scrollToLine(1);
    EXPECT_EQ(rows(), "3 0 0 0 ");
    editor().scrollToLine(0);
    text().getDocument().insertText(0, "new\nlines\n");
    // Two lines inserted at the top push both strips down by two, and undoing that brings them
    // back.
    EXPECT_EQ(rows(), "6 4 0 0 ");
    text().getDocument().undo();
    EXPECT_EQ(rows(), "4 2 0 0 ");
    text().setText("all\nnew\ntext", true);
    EXPECT_EQ(rows(), "4 2 0 0 ");

    // A click on the badge takes the strip away.
    const auto& first = annotations().getAnnotations().front();
    const juce::Rectangle<int> strip = first->getStrip().getBounds();
    // Paints again at each call, so the same spot can be read before and after the click. The
    // bounds are kept from before it.
    const auto edge = [&] { return paint().getPixelAt(strip.getCentreX(), strip.getY()); };
    EXPECT_EQ(edge(), juce::Colour(229, 229, 229));
    const juce::Point<float> place =
        window->getLocalPoint(&first->getBadge(), juce::Point<float>(5, 5));
    // No button, the left one, none again: the pointer arrives, presses and lets go, which makes a
    // click.
    for (const int buttons : {0, (int)ModifierKeys::leftButtonModifier, 0})
        window->peer().handleMouseEvent(juce::MouseInputSource::InputSourceType::mouse, place,
                                        ModifierKeys(buttons), 0, 0,
                                        juce::Time::currentTimeMillis());
    EXPECT_EQ(edge(), interface_color("jed_background"_sym));
    annotations().clearAnnotations();
}

TEST_F(CodeEditor, SelectsTheLineThatItsErrorNames) {
    const struct {
        const char *status, *heard;
    } cases[] = {{"error in line 12, column 3", "selectline 12"},
                 {"a lineage of none", ""},
                 {"Line 5", ""},
                 {"all is well", ""},
                 {"", ""}};
    for (const auto& c : cases) {
        strcpy(owner->errorstatus, c.status);
        // Both places are in the row below the text, which starts at 300. Only one click of the
        // two leads to the error, as a single "selectline" is heard.
        for (const int x : {490, 20})
            for (const int buttons : {0, (int)ModifierKeys::leftButtonModifier, 0})
                window->peer().handleMouseEvent(juce::MouseInputSource::InputSourceType::mouse,
                                                {(float)x, 310}, ModifierKeys(buttons), 0, 0,
                                                juce::Time::currentTimeMillis());
        EXPECT_EQ(heard_by(owner), c.heard) << c.status;
    }
}

// The end of one looks like that of a line that is laid out as a whole, but for parts of pixels.
TEST_F(CodeEditor, WritesAtTheEndOfVeryLongLines) {
    for (const char* const syntax : {"", ".js"})
        for (const char* const part : {"abcdefghij", "ab, \"cd\" e"}) {
            // Both parts have ten characters, so the lines are 500 and 1000000 characters long and
            // end in the same way.
            SCOPED_TRACE(juce::String(syntax) + " " + part);
            juce::Image ends[2];
            for (const int parts : {50, 100000}) {
                open(syntax);
                set(juce::String::repeatedString(part, parts) + "|");
                for (const char c : {'x', 'y', 'z'}) {
                    press(c, 0, (juce::juce_wchar)c);
                    editor().resized(); // looks at the text at once
                    // Index 0 is the short line, which serves as the model, and 1 the long one.
                    // The picture from the last of the three keys is the one that is kept.
                    ends[parts > 50] = paint().getClippedImage({40, 0, 440, 30});
                }
            }
            // Ink is how far the model differs from its background, summed over all pixels;
            // difference is how far the long line departs from the model. A third of the ink
            // leaves room for shifts within a pixel, but not for missing or other letters.
            float ink = 0, difference = 0;
            const float background = ends[0].getPixelAt(0, 29).getBrightness();
            for (int y = 0; y < 30; ++y)
                for (int x = 0; x < 440; ++x) {
                    const float expected = ends[0].getPixelAt(x, y).getBrightness();
                    ink += std::abs(expected - background);
                    difference += std::abs(expected - ends[1].getPixelAt(x, y).getBrightness());
                }
            // Makes sure that there was text to compare, and not two empty pictures.
            EXPECT_GT(ink, 100);
            EXPECT_LT(difference, ink / 3) << ink;
        }
}

TEST_F(CodeEditor, TakesItsColoursFromTheTheme) {
    for (const char* theme : {"default.zubtheme", "light.zubtheme"}) {
        load_theme(theme);
        // Loading a theme comes first and this makes the open editor take it up. The expected
        // colours are read after both, so that each theme is compared with itself.
        editor().sendLookAndFeelChange();
        const juce::Colour background = interface_color("jed_background"_sym);
        EXPECT_EQ(editor().findColour(juce::CaretComponent::caretColourId),
                  interface_color("jed_defaulttext"_sym));
        const juce::Image image = paint();
        EXPECT_EQ(image.getPixelAt(400, 250), background);
        EXPECT_EQ(image.getPixelAt(10, 250), interface_color("toolbar_background_inactive"_sym));
    }
}

TEST_F(CodeEditor, KnowsWhetherItsTextIsTheSavedOne) {
    set("one|");
    editor().insertTextAtCaret("two");
    EXPECT_TRUE(owner->dirty);
    // From here "onetwo" is the saved text: undoing leaves it and redoing returns to it.
    text().setSavePoint();
    editor().undo();
    EXPECT_TRUE(owner->dirty);
    editor().redo();
    EXPECT_FALSE(owner->dirty);
    editor().undo();
    editor().insertTextAtCaret("six"); // as many edits as there were, but others
    EXPECT_EQ(get(), "onesix|");
    // Typing after an undo drops the step that could be redone, so the saved state can't be
    // reached any more. A count of steps alone would take "onesix" for "onetwo".
    EXPECT_TRUE(owner->dirty);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
