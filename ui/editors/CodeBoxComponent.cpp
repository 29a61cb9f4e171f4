/*
 * Shows a code box as a frame with a compile button around a text editor, and passes on what the
 * user does there. Changes of the document reach the box as typing unless loadText() makes them.
 * The button and the editor's evaluate key both send the box the same compile message. The editor
 * can be replaced while the component lives, so its listeners are added and removed together with
 * it.
 */
#include "ui/editors/CodeBoxComponent.h"

#include "graphics/context.h"
#include "graphics/fonts.h"
#include "kernel/object/symbol_literal.h"
#include "ui/DrawableRemapper.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "zub/jgraphics.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

constexpr int bar_height = 16; // above and below the text

// --- The button

namespace {

class CompileButton : public juce::Component {
public:
    explicit CompileButton(_codebox* shownBox) : box(shownBox) { setRepaintsOnMouseActivity(true); }

    void paint(juce::Graphics& g) override {
        // Loaded at the first paint and shared by all buttons. The colour depends on the mouse, so
        // a recoloured copy is drawn and the shared icon stays as it is.
        static juce::Drawable* const icon = [] {
            juce::Drawable* found = nullptr;
            jsvg_load_drawable("compile.svg", &found);
            return found;
        }();
        DrawableRemapper remapper(icon);
        remapper.setMapColor(
            juce::Colours::black,
            interface_color(isMouseOver() ? "toolbar_enabled_on"_sym : "toolbar_enabled_off"_sym));
        if (const auto drawn = remapper.createRemappedCopy())
            drawn->drawWithin(g, {0, 0, 10.2f, 10.2f}, juce::RectanglePlacement::centred, 1);
    }

    void mouseUp(const juce::MouseEvent& event) override {
        if (contains(event.getPosition()))
            object_method(box, "compile"_sym); // may free the box
    }

private:
    _codebox* const box;
};

} // namespace

// --- The editor

CodeBoxComponent::CodeBoxComponent(_codebox* shownBox)
    : box(shownBox), compileButton(std::make_unique<CompileButton>(shownBox)) {
    addAndMakeVisible(*compileButton);
    makeEditor();
}

// The box is told first, while the editor and its text still exist.
CodeBoxComponent::~CodeBoxComponent() {
    codebox_ends(box, this);
    forgetEditor();
}

// The listeners must be removed before the reset, since both are reached through the editor.
void CodeBoxComponent::forgetEditor() {
    if (!textEditor)
        return;
    textEditor->getDocument().removeListener(this);
    getCodeEditor().removeJedListener(this);
    textEditor.reset();
}

// The new editor has no size of its own yet, hence resized() at the end. That also places the
// button, so the constructor must have made it before calling this.
void CodeBoxComponent::makeEditor() {
    forgetEditor();
    textEditor = std::make_unique<JedTextEditor>(&box->box.header);
    textEditor->getDocument().addListener(this);
    getCodeEditor().addJedListener(this);
    addAndMakeVisible(textEditor->getAnnotationComponent());
    resized();
}

void CodeBoxComponent::loadText(const juce::String& text) {
    // The document tells its listeners during setText(), so the flag keeps loaded text from being
    // reported as typed.
    loading = true;
    textEditor->setText(text, true);
    loading = false;
}

void CodeBoxComponent::textChanged() {
    if (!loading)
        codebox_typed(box, this);
}

void CodeBoxComponent::evaluate() {
    object_method(box, "compile"_sym);
}

// --- The frame

void CodeBoxComponent::resized() {
    // In a sidebar the text gets the full height. Elsewhere a box 100 high has its text from 16 to
    // 84, and the button from 86 to 100 in the lower bar. The sizes are held at 0 or above, as a
    // new component is still 0 by 0.
    const int frame = box->insidebar ? 0 : bar_height;
    textEditor->getAnnotationComponent().setBounds(box->margin, frame,
                                                   std::max(0, getWidth() - 2 * box->margin),
                                                   std::max(0, getHeight() - 2 * frame));
    compileButton->setVisible(!box->insidebar);
    compileButton->setBounds(10, getHeight() - 14, 13, 14);
}

void CodeBoxComponent::paint(juce::Graphics& g) {
    if (box->insidebar)
        return;
    const auto width = (float)getWidth(), height = (float)getHeight();
    const auto side = (float)box->margin + 1;
    const auto round_top = [=](float bottom) {
        juce::Path path;
        path.startNewSubPath(0, bottom);
        path.lineTo(0, 10);
        path.quadraticTo(0, 0, 10, 0);
        path.lineTo(width - 10, 0);
        path.quadraticTo(width, 0, width, 10);
        path.lineTo(width, bottom);
        path.closeSubPath();
        return path;
    };
    const juce::Colour background = juce_color_from_jrgba(box->bgcolor);
    g.setColour(background);
    // The background is filled in four pieces around the text: top, left, right and bottom. Each
    // reaches one pixel under the editor, so no gap shows at the seams: the top piece ends at 17,
    // where the text starts at 16.
    g.fillPath(round_top(bar_height + 1));
    g.fillRect(0.0f, (float)bar_height, side, height - 2 * bar_height);
    g.fillRect(width - side, (float)bar_height, side, height - 2 * bar_height);
    g.fillRect(0.0f, height - bar_height - 1, width, (float)bar_height + 1);
    g.setColour(juce::Colours::darkgrey.withAlpha(0.7f));
    g.strokePath(round_top(height), juce::PathStrokeType(1));

    const bool light = background.getPerceivedBrightness() > 0.6f; // as in light themes
    g.setColour(light ? interface_color("zubwindow_posttext"_sym) : juce::Colour(235, 234, 238));
    g.setFont(find_font(jfont_get_default_fixedwidth_name(), 0, 1, 12.5, false));
    g.drawText(juce::String::fromUTF8(str_tr("CodeBox")), 0, 0, getWidth() - 5, bar_height,
               juce::Justification::centredRight, true);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
