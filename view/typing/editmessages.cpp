/*
 * Lets other code begin an edit, move the caret, select text or replace it, through messages
 * registered on the view's class. All but the first work on the editor of the box being edited and
 * do nothing if there is none.
 */
#include "view/typing/editmessages.h"

#include "graphics/readabletext.h"
#include "view/boxes/BoxComponent.h"
#include "view/canvas/PatcherComponent.h"
#include "view/patcherview.h"
#include "view/typing/TextfieldComponent.h"
#include "view/typing/TextfieldTextEditor.h"
#include "zub/class.h"

static void begineditbox(_patcherview* x, void* box) {
    if (x->canvas && !x->locked)
        if (BoxComponent* const component = x->canvas->boxComponentFromBox(box))
            component->beginEdit();
}

// Null unless the view has a canvas, that canvas has a current edit box, and the box is really
// being typed into.
static TextfieldTextEditor* editor_of(const _patcherview* x) {
    BoxComponent* const component = x->canvas ? x->canvas->getCurrentEditBox() : nullptr;
    return component && component->isEditing() ? component->getTextfieldComponent()->getEditor()
                                               : nullptr;
}

static void seteditboxcaretposition(_patcherview* x, long index) {
    if (TextfieldTextEditor* const editor = editor_of(x))
        editor->setCaretPosition((int)index);
}

// An end below 0 is that of the text.
static void seteditboxhighlightedregion(_patcherview* x, long start, long end) {
    TextfieldTextEditor* const editor = editor_of(x);
    if (!editor)
        return;
    const int length = editor->getTotalNumChars();
    // With 10 characters, start 0 and end -1 select the range from 0 to 10.
    editor->setHighlightedRegion({(int)start, end < 0 ? length : (int)end});
}

// As if it were typed. One may go on with the arguments.
static void insertboxtext(_patcherview* x, void* box, const char* text) {
    begineditbox(x, box);
    // The edit may not have begun, for instance in a locked view. Without this comparison the text
    // of another box in edit would be overwritten.
    TextfieldTextEditor* const editor = x->editbox == box ? editor_of(x) : nullptr;
    if (!editor)
        return;
    editor->selectAll();
    // With everything selected, the insertion replaces the old text. The call names the base class
    // to pass by the override, which could take a line break for the key that ends the edit.
    editor->juce::TextEditor::insertTextAtCaret(readable_text(text));
}

void patcherview_addeditmessages(zubclass* c) {
    // The casts drop the argument types, so a sender must pass exactly what each function
    // declares.
    class_addmethod(c, (method)begineditbox, "begineditbox", ATYPE_CANT, 0);
    class_addmethod(c, (method)seteditboxcaretposition, "seteditboxcaretposition", ATYPE_CANT, 0);
    class_addmethod(c, (method)seteditboxhighlightedregion, "seteditboxhighlightedregion",
                    ATYPE_CANT, 0);
    class_addmethod(c, (method)insertboxtext, "insertboxtext", ATYPE_CANT, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
