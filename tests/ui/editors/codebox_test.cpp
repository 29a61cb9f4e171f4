// The box in which code is written: its text, its editors in several views, and who runs it.
#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/editing/clipboard.h"
#include "tests/ui/editors/support/owner.h"
#include "tests/view/support/offscreenwindow.h"
#include "tests/view/support/view.h"
#include "ui/editors/CodeBoxComponent.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

namespace {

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
        EXPECT_EQ(posted(), "");
        ViewTest::TearDown();
    }

    CodeBoxComponent& in(_patcherview* shownin) {
        juce::Component* found = nullptr;
        object_method(shownin, "getcontainedcomponent"_sym, box, &found);
        return dynamic_cast<CodeBoxComponent&>(*found);
    }
    std::string text(_patcherview* shownin) {
        return in(shownin).getTextEditor().getDocument().getAllContent().toStdString();
    }
    void type(_patcherview* shownin, const char* what) {
        in(shownin).getCodeEditor().setReadOnly(false);
        in(shownin).getCodeEditor().insertTextAtCaret(what);
    }
    std::string saved() {
        _dictionary* const d = dictionary_new();
        object_method(box, "jsave"_sym, d);
        const char* code = nullptr;
        dictionary_getstring(d, "code"_sym, &code);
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
    jpatcher_set_dirty(patcher, 0);
    _patcherview* const second = show(patcher);
    EXPECT_EQ(text(second), "var a;\n");
    type(view, "1");
    EXPECT_TRUE(jpatcher_get_dirty(patcher));
    EXPECT_EQ(text(second), "var a;\n"); // each has its own
    type(second, "2");
    EXPECT_EQ(saved(), "2var a;\n");
    type(second, "3");
    object_free(second);
    EXPECT_EQ(saved(), "23var a;\n");
    type(view, "4");
    object_free(view); // no view is left
    EXPECT_EQ(saved(), "14var a;\n");
    _patcherview* const third = show(patcher);
    EXPECT_EQ(text(third), "14var a;\n");
    EXPECT_FALSE(in(third).getTextEditor().getDocument().getUndoManager().canUndo());

    _string* const given = string_new("new");
    type(third, "lost");
    object_method(box, "setcode"_sym, given);
    object_free(given);
    EXPECT_EQ(text(third), "new");
    EXPECT_EQ(saved(), "new");
}

TEST_F(CodeBox, IsCompiledByKeyAndButton) {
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
        window.click({25, 203});
        EXPECT_EQ(heard_by(target), "compile") << locked;
        window.click({100, 203});
        EXPECT_EQ(heard_by(target), "") << locked;
    }
    object_free(target);
    object_method(box, "compile"_sym);
}

TEST_F(CodeBox, IsTypedIntoWhileThePatcherIsEdited) {
    object_attr_setchar(view, "locked"_sym, 1);
    EXPECT_TRUE(in(view).getCodeEditor().isReadOnly());
    object_attr_setchar(view, "locked"_sym, 0);
    EXPECT_FALSE(in(view).getCodeEditor().isReadOnly());
    OffscreenWindow window(view);
    window.click({150, 100});
    EXPECT_TRUE(in(view).getCodeEditor().hasKeyboardFocus(true));
    EXPECT_EQ(view->canvas->getBoxSelection().getNumSelected(), 0);
    const auto offers = [this](const char* name) {
        return (long)object_method(view, "updatecommand"_sym, gensym(name), nullptr);
    };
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
    object_free(atom_getobj(&error));
    _patcherview* const third = show(patcher);
    const auto count = [this](_patcherview* v) {
        return in(v).getTextEditor().getAnnotationComponent().getAnnotations().size();
    };
    for (_patcherview* const each : {view, second, third})
        EXPECT_EQ(count(each), 1u);
    object_method_typed(box, "clearerrors"_sym, 0, nullptr, &answer);
    EXPECT_EQ(count(third), 0u);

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
    EXPECT_EQ(editor(), juce::Rectangle<int>(4, 16, 292, 168));
    object_attr_setlong(box, "margin"_sym, 10);
    EXPECT_EQ(editor(), juce::Rectangle<int>(10, 16, 280, 168));
    object_attr_setlong(box, "insidebar"_sym, 5);
    EXPECT_EQ(box->insidebar, 1);
    EXPECT_EQ(editor(), juce::Rectangle<int>(10, 0, 280, 200));
    elsewhere([this] { object_attr_setlong(box, "margin"_sym, 20); }); // with overdrive on
    EXPECT_EQ(editor(), juce::Rectangle<int>(10, 0, 280, 200));
    sched_dequeue();
    EXPECT_EQ(editor(), juce::Rectangle<int>(20, 0, 260, 200));
    type(view, "x");
    object_attr_setsym(box, "syntax"_sym, ".lua"_sym);
    EXPECT_EQ(text(view), "xvar a;\n");
    EXPECT_EQ(in(view).getCodeEditor().getColourScheme().types.size(), 10);
    const int before = in(view).getCodeEditor().getLineHeight();
    object_attr_setfloat(box, "fontsize"_sym, 24);
    EXPECT_GT(in(view).getCodeEditor().getLineHeight(), before);
    const double red[] = {1, 0, 0, 1};
    object_attr_setdouble_array(box, "textcolor"_sym, 4, red);
    in(view).sendLookAndFeelChange(); // as another theme does
    EXPECT_EQ(in(view).getCodeEditor().findColour(juce::CodeEditorComponent::defaultTextColourId),
              juce::Colours::red);
    object_free(new_box(patcher, "codebox", "{}"));
}

TEST_F(CodeBox, HasItsColourAroundTheText) {
    const _jrgba green{0, 0.5, 0, 1};
    object_attr_setjrgba(box, "bgcolor"_sym, &green);
    const auto picture = [this] {
        return in(view).createComponentSnapshot(in(view).getLocalBounds());
    };
    const juce::Colour colour = juce_color_from_jrgba(green);
    const std::pair<int, int> frame[] = {{2, 100}, {297, 100}, {150, 4}, {150, 190}};
    for (const auto& [x, y] : frame)
        EXPECT_EQ(picture().getPixelAt(x, y), colour) << x << " " << y;
    EXPECT_NE(picture().getPixelAt(150, 100), colour);
    object_attr_setlong(box, "insidebar"_sym, 1); // which has a frame of its own
    for (const auto& [x, y] : frame)
        EXPECT_NE(picture().getPixelAt(x, y), colour) << x << " " << y;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
