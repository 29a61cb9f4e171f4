// What a text window consists of, and how each language is coloured.
#include "kernel/object/symbol_literal.h"
#include "tests/support/fromjson.h"
#include "tests/support/stored.h"
#include "tests/ui/editors/support/owner.h"
#include "tests/ui/support/OffscreenPeer.h"
#include "tests/ui/support/clicks.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/shown.h"
#include "ui/editors/JedFrameComponent.h"
#include "ui/toolbars/jtoolbar.h"
#include "zub/object.h"

#include <cstring>

using TextWindow = ShownTest;

// One owner serves a new frame for each language. Every look at the window is added to one text,
// which is compared with the stored one at the end, so the order of the steps is part of what is
// stored.
TEST_F(TextWindow, HasTheseParts) {
    textowner* const owner = textowner_new();
    const std::pair<const char*, const char*> languages[] = {
        {"", "plain text\n"},
        {".js", "// comment\nvar a = \"b\" + 1 * 2.5; post(#);\n\tfunction f() { return null; }\n"},
        {".genexpr", "out1 = in1 * pi + sin(2) /* x */ ; y = 'a'\n"},
        {".lua", "-- comment\nlocal a = \"b\" .. 1 + 2.5\n"},
        {".cpp", "#include <x>\nint main() { return 0x1f; } // end\n"},
    };
    for (const auto& [syntax, text] : languages) {
        // The owner hands out this symbol when it is asked for the syntax, so it is set before the
        // frame exists.
        owner->syntax = gensym(syntax);
        // The pass for .js leaves an error here, which the languages after it would show.
        strcpy(owner->errorstatus, "");
        // Declared before the frame, so that it is destroyed after it.
        Offscreen<juce::Component> window;
        JedFrameComponent frame(&owner->ob);
        window.setSize(700, 400);
        window.addAndMakeVisible(frame);
        window.addToDesktop(0);
        window.setVisible(true);
        frame.setSize(500, 200);
        JedTextEditor& editor = frame.getTextEditor();
        // A fixed font keeps the measures in the stored text the same.
        editor.getCodeEditor().setFont(juce::Font("JetBrains Mono", "Regular", 14));
        editor.setText(text, true);
        handle_messages(); // it lays its lines out a little later
        // Puts the mouse at a known place in the text before anything is noted.
        window.getPeer()->handleMouseEvent(juce::MouseInputSource::InputSourceType::mouse, {60, 30},
                                           {}, 0, 0, juce::Time::currentTimeMillis());
        show(*syntax ? syntax : "plain", frame);
        if (strcmp(syntax, ".js") != 0)
            continue;
        for (const char* const error :
             {R"({"line": 2, "msg": "unexpected sign", "description": "It says # here."})",
              R"({"line": 3, "col": 4, "msg": "odd", "type": "warning"})", R"({"line": 90})"}) {
            _dictionary* const d = parse_record(error);
            annotation_component_add_annotation_to_editor(editor.getAnnotationComponent(), d);
            object_free(d);
        }
        strcpy(owner->errorstatus, "unexpected sign in line 2");
        // The first line takes 11 characters with its end, so 20 is in the second line, the one
        // with the error.
        editor.setCaretPosition(20);
        // Listeners are called before this returns, so the next look already sees what they did.
        editor.getCodeEditor().sendSynchronousChangeMessage();
        show("with errors", frame);
        // Badges are told from the other children by their left edge, which is at 4.
        for (juce::Component* const part : editor.getAnnotationComponent().getChildren())
            if (part->isVisible() && part->getX() == 4)
                click_on(*part); // a badge
        show("without their texts", frame);
        window.peer().handleMouseEvent(juce::MouseInputSource::InputSourceType::mouse, {450, 190},
                                       {}, 0, 0, juce::Time::currentTimeMillis());
        show("pointing at the error", frame.getStatusBar());
        // The later time sets this move apart from the one before, as does the one of 2000 below.
        window.peer().handleMouseEvent(juce::MouseInputSource::InputSourceType::mouse, {200, 25},
                                       {}, 0, 0, juce::Time::currentTimeMillis() + 1000);
        show("pointing into the text", frame.getStatusBar());
        frame.showNotice("This can't be saved.");
        frame.getFindBar().setVisible(true);
        const jtoolbargroup* const toolbars = jtoolbargroup_lookup("texteditor"_sym);
        ASSERT_TRUE(toolbars);
        frame.showToolbar(jtoolbar_lookup(toolbars->bottom));
        handle_messages();
        show("with all bars", frame);
        // This is inside the window but outside the frame, which is 500 by 200, so the mouse
        // points at no part of it when it gets narrow.
        window.peer().handleMouseEvent(juce::MouseInputSource::InputSourceType::mouse, {690, 390},
                                       {}, 0, 0, juce::Time::currentTimeMillis() + 2000);
        frame.setSize(200, 200);
        show("narrow", frame);
        click_on(*frame.getChildComponent(0), {195, 13});
        frame.showNotice("This can't be saved."); // was dismissed
        frame.showToolbar(nullptr);
        frame.getFindBar().setVisible(false);
        // Lays the parts out again now that the bars are hidden.
        frame.resized();
        note("parts seen");
        for (const juce::Component* const part : frame.getChildren())
            note("  " + std::string(part->isVisible() ? "" : "hidden ") +
                 part->getBounds().toString().toStdString());
    }
    // Tabs after one letter, in a row, alone and after exactly four letters, then an empty text
    // and one without tabs.
    for (const auto& [text, size] :
         {std::pair("a\tb\t\tc", 4), {"\t", 8}, {"abcd\te", 4}, {"", 4}, {"no tabs", 2}})
        note("'" + convertTabs(text, size).toStdString() + "'");
    // The frames were made inside the loop, so none is left that could still ask its owner.
    object_free(owner);
    expect_stored("tests/ui/editors/textwindow.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
