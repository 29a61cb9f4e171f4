// What a box does while its text is typed.
#include "graphics/readabletext.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/jboxview.h"
#include "patcher/editing/controller.h"
#include "view/boxes/BoxComponent.h"
#include "view/canvas/PatcherComponent.h"
#include "view/canvas/modifiers.h"
#include "view/typing/TextfieldComponent.h"
#include "view/typing/TextfieldTextEditor.h"
#include "zub/textfield.h"
#include "zub/typedmess.h"

// True only where a click on a locked canvas may start an edit. On an unlocked canvas a box gets
// its text component from beginEdit() instead.
static bool takes_clicks(const _jbox* box, const PatcherComponent& canvas) {
    return box->textfield && canvas.getLocked() && textfield_get_editonclick(box->textfield);
}

// Few boxes ever need the component: there may be thousands of boxes.
void BoxComponent::textfieldChanged() {
    // A component that exists is kept even when clicks no longer count. It is told of the change
    // instead, so that an edit in progress goes on.
    if (!text && takes_clicks(box, canvas)) {
        text = std::make_unique<TextfieldComponent>(*this, canvas);
        addAndMakeVisible(*text);
        text->updateComponentBounds();
    } else if (text) {
        text->updateMouseInterception();
        text->somethingChanged();
    }
}

bool BoxComponent::beginEdit(const juce::KeyPress* key) {
    if (!box->textfield || !canvas.getView() || jboxview_display_containingview(box))
        return false;
    // The component outlives the edit, so a second edit of the same box finds it here and only
    // needs a new editor.
    if (!text) {
        text = std::make_unique<TextfieldComponent>(*this, canvas);
        addAndMakeVisible(*text);
    }
    text->beginEdit(key);
    return true;
}

void BoxComponent::endEdit() {
    if (isEditing())
        text->endEdit();
}

bool BoxComponent::isEditing() const {
    return text && text->isEditing();
}

void BoxComponent::moved() {
    layOutContained();
    if (text)
        text->updateComponentBounds();
}

void BoxComponent::resized() {
    layOutContained();
    if (text)
        text->updateComponentBounds();
}

void BoxComponent::editorKeyPressed(const juce::KeyPress& key) {
    if (text && !jboxview_display_containingview(box))
        text->editorKeyPressed(key);
}

bool BoxComponent::keyPressedFilter(juce::KeyPress& key) {
    // The object gets pointers to the key's code, modifiers and character and may rewrite them in
    // place. Zero as its answer swallows the key, and then false goes back to the caller; an
    // object without a filter lets the key pass.
    typedef void* (*filtermethod)(void*, void*, long*, long*, long*);
    const auto filter = (filtermethod)zgetfn(box, "keyfilter"_sym);
    if (!filter)
        return true;
    const typedkey before = typedkey_from_juce(key);
    typedkey now = before;
    if (!filter(box, canvas.getView(), &now.keycode, &now.modifiers, &now.character))
        return false;
    // The key is rebuilt only when the filter altered one of its three parts. An untouched key
    // stays exactly as it came, without the way through typedkey and back.
    if (now.keycode != before.keycode || now.modifiers != before.modifiers ||
        now.character != before.character)
        key = juce_from_typedkey(now);
    return true;
}

void BoxComponent::textfieldComponentNotifyTextChanged(const juce::String& typed) {
    // Typing into the object may free this box, so its bounds are updated only if it is still
    // there.
    const SafePointer<BoxComponent> alive(this);
    type_text((jpatchercontroller*)jpatcher_get_controller(canvas.getPatcher()), (_jbox*)box,
              typed.toRawUTF8());
    if (alive)
        updateComponentBounds();
}

void BoxComponent::textfieldComponentMouseDownOnCharacter(int index, juce::juce_wchar character,
                                                          const juce::String& word) {
    // The object may react by deleting its box or by ending the edit, so both the box and its text
    // component are checked before the list hears of the click.
    const SafePointer<BoxComponent> alive(this);
    if (const method hear = zgetfn(box, "mousedownonchar"_sym))
        hear(box, (long)index, (long)character, word.toRawUTF8());
    if (alive && text)
        text->editorMouseDown();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
