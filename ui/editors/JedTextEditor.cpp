#include "ui/editors/JedTextEditor.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/saving/workspace.h"
#include "ui/editors/ExprCodeTokeniser.h"
#include "ui/editors/JSCodeTokeniser.h"
#include "ui/editors/LuaCodeTokeniser.h"
#include "zub/attr.h"

#include <functional>
#include <string_view>

static void set_dirty(object* owner, bool dirty) {
    if ((object_attr_getchar(owner, "dirty"_sym) != 0) != dirty)
        object_attr_setchar(owner, "dirty"_sym, dirty);
}

// Line by line: putting a long text together takes longer.
static size_t hash_of(const juce::CodeDocument& document) {
    size_t hash = 0;
    for (int i = 0; i < document.getNumLines(); ++i) {
        const juce::String line = document.getLine(i);
        if (line.isNotEmpty()) // an empty last line may be listed or not
            hash = hash * 31 + std::hash<std::string_view>()(line.toRawUTF8());
    }
    return hash;
}

// Null for plain text.
std::unique_ptr<juce::CodeTokeniser> JedTextEditor::createTokeniserFromType(object* owner) {
    symbol* const syntax = object_attr_getsym(owner, "syntax"_sym);
    if (syntax == ".cpp"_sym)
        return std::make_unique<ZubCPlusPlusCodeTokeniser>();
    if (syntax == ".js"_sym)
        return std::make_unique<JSCodeTokeniser>();
    if (syntax == ".genexpr"_sym)
        return std::make_unique<ExprCodeTokeniser>();
    if (syntax == ".lua"_sym)
        return std::make_unique<ZubLuaCodeTokeniser>();
    return nullptr;
}

JedTextEditor::JedTextEditor(object* ownerObject)
    : owner(ownerObject), tokeniser(createTokeniserFromType(ownerObject)),
      annotationComponent(std::make_unique<JedCodeAnnotationComponent>(document, tokeniser.get())) {
    document.setNewLineCharacters("\n");
    getCodeEditor().setOwner(owner);
    document.addListener(this);
}

JedTextEditor::~JedTextEditor() {
    document.removeListener(this);
}

void JedTextEditor::setSavePoint() {
    document.setSavePoint();
    savedText = hash_of(document);
}

void JedTextEditor::loseSavePoint() {
    savedText.reset();
    documentChanged();
}

// The document only counts its edits: what was undone since then may have made room for others.
void JedTextEditor::documentChanged() {
    set_dirty(owner, document.hasChangedSinceSavePoint() || hash_of(document) != savedText);
    if (g_zubworkspace_changed) // which keeps what is typed
        g_zubworkspace_changed();
    annotationComponent->updateAnnotations();
    getCodeEditor().sendChangeMessage(); // undoing may leave the caret where it was
}

void JedTextEditor::setText(const juce::String& text, bool resetHistory) {
    // They keep their numbers: their lines are gone.
    const auto& annotations = annotationComponent->getAnnotations();
    std::vector<int> lines;
    for (const auto& each : annotations)
        lines.push_back(each->getLine());
    document.replaceAllContent(text);
    for (size_t i = 0; i < annotations.size(); ++i)
        annotations[i]->setLine(lines[i]);
    if (resetHistory) {
        document.clearUndoHistory();
        setSavePoint();
        set_dirty(owner, false);
    }
    setCaretPosition(0);
}

void JedTextEditor::setCaretPosition(int index) {
    getCodeEditor().moveCaretTo(juce::CodeDocument::Position(document, index), false);
}

void JedTextEditor::normalize() {
    document.newTransaction();
    setText(document.getAllContent().replace("\r\n", "\n").replaceCharacter('\r', '\n'), false);
    document.newTransaction();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
