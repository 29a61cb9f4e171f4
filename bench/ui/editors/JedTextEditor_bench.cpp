// Large texts in the code editor, and how fast they get their colours.
#include "bench/support/yardstick.h"
#include "bench/ui/support/framework.h"
#include "tests/support/start_kernel.h"
#include "ui/editors/JSCodeTokeniser.h"
#include "ui/editors/JedTextEditor.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/object.h"

namespace {

// Opens, scrolls and tokenises generated script in the code editor, and does the same with JUCE's
// bare editor and its C++ tokeniser. Our editor needs an owner object; this is its layout, with
// the dirty flag and the syntax reached as attributes by their offsets. owner() makes the single
// instance and starts kernel and framework on the way, so the bare benchmarks call it too. The
// text comes from code(), and painting goes to one shared image.
struct benchowner {
    object ob;
    void* obex;
    char dirty;
    symbol* syntax;
};

object* owner() {
    static object* const made = [] {
        start_kernel();
        zubclass* const c =
            class_new("benchowner", nullptr, nullptr, sizeof(benchowner), nullptr, 0);
        class_obexoffset_set(c, offsetof(benchowner, obex));
        class_addattr(c, attr_offset_new("dirty", gensym("char"), 0, nullptr, nullptr,
                                         offsetof(benchowner, dirty)));
        class_addattr(c, attr_offset_new("syntax", gensym("symbol"), 0, nullptr, nullptr,
                                         offsetof(benchowner, syntax)));
        class_register(gensym("nobox"), c);
        auto* const x = (benchowner*)object_alloc(c);
        // Set before an editor is made for the object, so the editors find the syntax of a script
        // in its attribute.
        x->syntax = gensym(".js");
        start_framework();
        return &x->ob;
    }();
    return made;
}

std::string code(size_t megabytes) {
    std::string text;
    // The shift binds tighter than the comparison: 10 megabytes are 10 << 20 = 10,485,760 bytes.
    // Whole functions are appended, so the text ends a little above that, and the number in each
    // name keeps them distinct.
    for (int i = 0; text.size() < megabytes << 20; ++i)
        text += "function step" + std::to_string(i) +
                "(count) {\n\tvar total = 0.5; // so far\n\tif (count > 12 && !done)\n"
                "\t\tpost(\"sum\", total + count * 3);\n\treturn total;\n}\n\n";
    return text;
}

void paint(juce::Component& c) {
    // Made at the first call and used by both sides, so its allocation does not weigh on one of
    // them.
    static juce::Image image(juce::Image::RGB, 800, 600, true);
    juce::Graphics g(image);
    c.paintEntireComponent(g, true);
}

void open_ours(benchmark::State& state) {
    object* const x = owner();
    const std::string text = code(10);
    for (auto _ : state) {
        // Made and destroyed within the pass, so building the editor and giving back 10 MB of text
        // count as well.
        JedTextEditor editor(x);
        editor.getAnnotationComponent().setSize(800, 600);
        // The check reads the whole text and is part of the time measured; the bare editor goes
        // without it.
        if (charset_isvalidutf8(text.c_str(), -1, nullptr))
            editor.setText(juce::String::fromUTF8(text.c_str()), true);
        paint(editor.getAnnotationComponent());
    }
}

void open_bare(benchmark::State& state) {
    owner();
    const std::string text = code(10);
    for (auto _ : state) {
        juce::CodeDocument document;
        juce::CPlusPlusCodeTokeniser tokeniser;
        // Declared after document and tokeniser, because it refers to both and must be destroyed
        // before them.
        juce::CodeEditorComponent editor(document, &tokeniser);
        editor.setSize(800, 600);
        editor.loadContent(juce::String::fromUTF8(text.c_str()));
        paint(editor);
    }
}

void scroll(benchmark::State& state, juce::CodeEditorComponent& editor, juce::Component& all) {
    editor.loadContent(juce::String::fromUTF8(code(10).c_str()));
    const int lines = editor.getDocument().getNumLines();
    editor.scrollToLine(lines - 100); // all of it has been coloured once
    int line = 0;
    for (auto _ : state) {
        // Jumps much further than one page, so hardly a line on screen can be reused from the
        // painting before. The remainder brings the line back near the top after the end.
        line = (line + 1009) % lines;
        editor.scrollToLine(line);
        // For our editor this is the annotation component around it, so its additions are painted
        // too; for the bare one it is the editor itself.
        paint(all);
    }
}

void scroll_ours(benchmark::State& state) {
    JedTextEditor editor(owner());
    editor.getAnnotationComponent().setSize(800, 600);
    scroll(state, editor.getCodeEditor(), editor.getAnnotationComponent());
}

void scroll_bare(benchmark::State& state) {
    owner();
    juce::CodeDocument document;
    juce::CPlusPlusCodeTokeniser tokeniser;
    juce::CodeEditorComponent editor(document, &tokeniser);
    editor.setSize(800, 600);
    scroll(state, editor, editor);
}

void cut_into_tokens(benchmark::State& state, juce::CodeTokeniser& tokeniser) {
    juce::CodeDocument document;
    document.replaceAllContent(juce::String::fromUTF8(code(1).c_str()));
    for (auto _ : state)
        for (juce::CodeDocument::Iterator at(document); !at.isEOF();) {
            const int before = at.getPosition();
            tokeniser.readNextToken(at);
            // A tokeniser that does not advance would keep this loop running forever. The break
            // ends only the current walk through the text.
            if (at.getPosition() == before)
                break;
        }
}

void colour_script(benchmark::State& state) {
    JSCodeTokeniser tokeniser;
    for (int i = 0; i < 200; ++i) // as script objects bring them
        JSCodeTokeniser::addFunctionName(("function" + std::to_string(i)).c_str(), i % 2);
    cut_into_tokens(state, tokeniser);
}

void colour_cplusplus(benchmark::State& state) {
    juce::CPlusPlusCodeTokeniser tokeniser;
    cut_into_tokens(state, tokeniser);
}

} // namespace

YARDSTICK("opening 10 MB of code", open_ours, "a bare code editor", open_bare, 1.3);
YARDSTICK("scrolling in 10 MB of code", scroll_ours, "a bare code editor", scroll_bare, 1.3);
YARDSTICK("colouring 1 MB of script", colour_script, "the framework's C++", colour_cplusplus, 1.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
