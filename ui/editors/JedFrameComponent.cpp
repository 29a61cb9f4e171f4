/*
 * Arranges the parts around a text editor and keeps the bar below the text current.
 * JedLineComponent hears the mouse and the changes of the code editor, stores the two lines it
 * shows, and asks the owner for the error status whenever it paints, is moved over or is clicked.
 * A click on a status that names a line goes back to the owner as "selectline". JedFrameComponent
 * can replace the editor, the find bar and the status bar together, while the toolbar and the
 * notice have lives of their own. What it shows or hides itself is followed by resized.
 */
#include "ui/editors/JedFrameComponent.h"

#include "graphics/fonts.h"
#include "kernel/object/symbol_literal.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "zub/jpatcher.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

// --- The bar below the text

JedLineComponent::JedLineComponent(object* ownerObject, JedTextEditor& shownEditor)
    : owner(ownerObject), editor(shownEditor) {
    // With true the events of the editor's children come here too, so the mouse methods below
    // serve both the text and this bar and have to look at eventComponent.
    editor.getCodeEditor().addMouseListener(this, true);
    editor.getCodeEditor().addChangeListener(this);
    updateCaretLine();
}

// Both calls need the editor alive, which is why makeEditorComponents and the order of the frame's
// members let this bar go first.
JedLineComponent::~JedLineComponent() {
    editor.getCodeEditor().removeChangeListener(this);
    editor.getCodeEditor().removeMouseListener(this);
}

static juce::Font bar_font(bool underlined = false) {
    return find_font(systemfontsym(), 0, 0, 13, underlined);
}

// The owner writes a pointer to its text; if it writes none, the status is empty. The string is a
// copy, so the pointer isn't kept.
juce::String JedLineComponent::getErrorStatus() const {
    const char* text = nullptr;
    object_method(owner, "geterrorstatus"_sym, &text);
    return juce::String::fromUTF8(text ? text : "");
}

// The text and 15 pixels of margin, or the whole bar if that is more than half of it. In a bar of
// 400, a text of 150 gets 165, but one of 190 would need 205 and gets 400. paint and mouseMove
// both use this, so that the sensitive area matches what is drawn.
int JedLineComponent::getStatusWidth(const juce::String& status) const {
    const int width = bar_font().getStringWidth(status) + 15;
    return width > getWidth() / 2 ? getWidth() : width;
}

void JedLineComponent::paint(juce::Graphics& g) {
    g.fillAll(bar_color(*this));
    g.setColour(interface_color("jed_linenumber_text"_sym));
    // Lines count from 0 inside and from 1 for the reader: caretLine 0 is shown as 1.
    const auto named = [](const char* name, int line) {
        return juce::String::fromUTF8(str_tr(name)) + ": " + juce::String(line + 1);
    };
    juce::String lines;
    if (hoveredLine >= 0)
        lines << named("Cursor Line", hoveredLine) << "   ";
    if (caretLine >= 0)
        lines << named("Insertion Point Line", caretLine);
    g.setFont(bar_font());
    g.drawText(lines, 10, 0, bar_font().getStringWidth(lines) + 5, getHeight(),
               juce::Justification::centredLeft, true);
    const juce::String status = getErrorStatus();
    if (status.isEmpty())
        return;
    const int width = getStatusWidth(status);
    g.setFont(bar_font(statusHovered));
    g.drawText(status, getWidth() - width, 0, width - 15, getHeight(),
               juce::Justification::centredRight, true);
}

// Mouse moves come often, so the bar is painted again only when something it shows has changed.
void JedLineComponent::setHovered(int line, bool status) {
    if (line == hoveredLine && status == statusHovered)
        return;
    hoveredLine = line;
    statusHovered = status;
    setMouseCursor(status ? juce::MouseCursor::PointingHandCursor
                          : juce::MouseCursor::NormalCursor);
    repaint();
}

void JedLineComponent::updateCaretLine() {
    const int line = editor.getCodeEditor().getCaretPos().getLineNumber();
    // The new line is stored in any case, and the old one decides whether to paint.
    if (std::exchange(caretLine, line) != line)
        repaint();
}

// Over the bar only the status may become hovered and the line is passed on as it was; over the
// text it is the other way round. The status reacts only if it mentions a line. In a bar of 400
// with a status width of 165 it starts right of x 235.
void JedLineComponent::mouseMove(const juce::MouseEvent& event) {
    if (event.eventComponent == this) {
        const juce::String status = getErrorStatus();
        setHovered(hoveredLine, status.containsIgnoreCase("line") &&
                                    event.x > getWidth() - getStatusWidth(status));
        return;
    }
    // The event may come from a child of the editor, so its place is converted before the editor
    // is asked which line is there.
    const auto place = event.getEventRelativeTo(&editor.getCodeEditor()).getPosition();
    setHovered(editor.getCodeEditor().getPositionAt(place.x, place.y).getLineNumber(),
               statusHovered);
}

void JedLineComponent::mouseExit(const juce::MouseEvent&) {
    setHovered(-1, false);
}

// A click in the text may have moved the caret. On the bar it counts only while the status is
// hovered.
void JedLineComponent::mouseUp(const juce::MouseEvent& event) {
    if (event.eventComponent != this)
        return updateCaretLine();
    const juce::String status = getErrorStatus();
    const int word = status.indexOf("line");
    if (!statusHovered || word < 0)
        return;
    const juce::String number = status.substring(word + 5).trimStart();
    if (juce::CharacterFunctions::isDigit(number[0]))
        object_method(owner, "selectline"_sym, (long)number.getIntValue());
}

// --- All parts

constexpr int above_text = 4;

JedFrameComponent::JedFrameComponent(object* ownerObject) : owner(ownerObject) {
    noticeBar.addListener(this);
    addChildComponent(noticeBar);
    makeEditorComponents();
}

// The old status bar goes first because its destructor still reaches into the old editor. The
// toolbar and the notice stay as they are.
void JedFrameComponent::makeEditorComponents() {
    statusBar.reset();
    textEditor = std::make_unique<JedTextEditor>(owner);
    findBar = std::make_unique<FindComponent>(false);
    findBar->setFindMaster(owner);
    statusBar = std::make_unique<JedLineComponent>(owner, *textEditor);
    // The frame needn't remove itself again, since it owns the editor and outlives it.
    textEditor->getCodeEditor().addChangeListener(this);
    addChildComponent(*findBar);
    addAndMakeVisible(textEditor->getAnnotationComponent());
    addAndMakeVisible(*statusBar);
    resized();
}

void JedFrameComponent::showToolbar(const jtoolbar* definition) {
    toolbar = definition ? std::make_unique<JedToolbarComponent>(owner, definition) : nullptr;
    if (toolbar)
        addAndMakeVisible(*toolbar);
    resized();
}

void JedFrameComponent::showNotice(const juce::String& text) {
    // A dismissed notice is still remembered, so the same text doesn't bring it back; another text
    // has to come first.
    if (text == notice)
        return;
    notice = text;
    noticeBar.setVisible(!noticeBar.setMessage("", text, "", "", nullptr, ""));
    resized();
}

void JedFrameComponent::messageBarClearButtonClicked(MessageBarComponent*) {
    noticeBar.setVisible(false);
    resized();
}

// Commands such as Undo may be enabled now.
void JedFrameComponent::changeListenerCallback(juce::ChangeBroadcaster*) {
    if (toolbar)
        toolbar->update();
}

// Takes strips from the outside in, so the order decides what lies where: the toolbar is taken
// before the status bar and ends up below it. With a height of 400, a toolbar and nothing on top,
// the text gets 400 - 32 - 20 - 4 = 344.
void JedFrameComponent::resized() {
    juce::Rectangle<int> area = getLocalBounds();
    if (noticeBar.isVisible())
        noticeBar.setBounds(area.removeFromTop(noticeBar.getHeight()));
    if (toolbar)
        toolbar->setBounds(area.removeFromBottom(JedToolbarComponent::thickness));
    // A hidden find bar has no height, so showing it takes effect only after another resized.
    findBar->setBounds(area.removeFromTop(findBar->isVisible() ? 26 : 0));
    statusBar->setBounds(area.removeFromBottom(20));
    textEditor->getAnnotationComponent().setBounds(area.withTrimmedTop(above_text));
}

// The room above the text looks as if it went on there.
void JedFrameComponent::paint(juce::Graphics& g) {
    const juce::CodeEditorComponent& editor = textEditor->getCodeEditor();
    const juce::Component& text = textEditor->getAnnotationComponent();
    juce::Rectangle<int> strip = text.getBounds().withHeight(above_text).translated(0, -above_text);
    g.setColour(editor.findColour(juce::CodeEditorComponent::backgroundColourId));
    g.fillRect(strip);
    // The column of line numbers is recognised by its shape, a visible child at the left edge that
    // is as high as the editor. Its colour is continued upwards in its width.
    for (const juce::Component* const child : editor.getChildren())
        if (child->isVisible() && child->getX() == 0 && child->getHeight() == editor.getHeight()) {
            g.setColour(editor.findColour(juce::CodeEditorComponent::lineNumberBackgroundId));
            g.fillRect(strip.withWidth(child->getWidth()));
        }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
