/*
 * Lays a text editor over a box's text for the length of one edit and hands the result to the box.
 * beginEdit() first ends other edits, then builds the editor from the text field's settings;
 * changes go through textEditorTextChangedSync() to the box; endEdit() takes the editor down
 * before enterText() lets the object act on the text. `changed` tells whether anything was typed,
 * and `initialising` keeps the component's own setting up from counting as typing. Calls to the
 * box, the canvas or the controller may free this component, so SafePointers are checked after
 * them.
 */
#include "view/typing/TextfieldComponent.h"

#include "graphics/context.h"
#include "graphics/fonts.h"
#include "graphics/readabletext.h"
#include "graphics/themecolor.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "patcher/functions.h"
#include "view/boxes/BoxComponent.h"
#include "view/canvas/PatcherComponent.h"
#include "view/patcherview.h"
#include "view/typing/AutoCompletionComponent.h"
#include "view/typing/MouseHider.h"
#include "view/typing/TextfieldTextEditor.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/jpatchercontroller.h"
#include "zub/keys.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/preferences.h"
#include "zub/textfield.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <utility>

static bool flag(void* field, symbol* name) {
    return object_attr_getchar(field, name) != 0;
}

// --- Life

TextfieldComponent::TextfieldComponent(BoxComponent& boxComponent,
                                       PatcherComponent& patcherComponent)
    : ZoomableComponent(patcherComponent.getZoomController()), box(boxComponent),
      canvas(patcherComponent) {
    setMouseCursor(juce::MouseCursor::IBeamCursor);
    updateMouseInterception();
}

TextfieldComponent::~TextfieldComponent() {
    if (!editor)
        return;
    // The list holds a reference to the editor, so it has to go first.
    completion = nullptr;
    editor->removeListener(this);
    TextfieldTextEditor::retire(std::move(editor));
    object_method(getTextfield(), "seteditview"_sym, nullptr); // the view may be going
}

void* TextfieldComponent::getTextfield() const {
    return ((_jbox*)box.getObject())->textfield;
}

void TextfieldComponent::updateMouseInterception() {
    // During an edit the mouse belongs to the editor. Otherwise clicks are taken only on a locked
    // canvas, for a box that doesn't ignore them and a field that is edited on click; in other
    // cases they pass through to what lies behind.
    const bool takes =
        editor || (canvas.getLocked() && !((const _jbox*)box.getObject())->ignoreclick &&
                   textfield_get_editonclick(getTextfield()) != 0);
    setInterceptsMouseClicks(takes, takes);
}

// --- Place

void TextfieldComponent::getBoundsCanvasRelative(double& x, double& y, double& width,
                                                 double& height) {
    double left = 0, top = 0, right = 0, bottom = 0;
    textfield_get_textmargins(getTextfield(), &left, &top, &right, &bottom);
    // A right margin of 5 counts as 2 here, which makes the place 3 units wider; a margin below 3
    // stays as it is.
    if (right >= 3)
        right -= 3; // the caret stands behind the last letter
    box.getBoundsCanvasRelative(x, y, width, height);
    constexpr double margin = BoxComponent::getMargin();
    x += margin + left;
    y += margin + top;
    width = std::max(0.0, width - 2 * margin - left - right);
    height = std::max(0.0, height - 2 * margin - top - bottom);
}

// As wide as the text may become before it goes on in the next line. The editor takes two pixels
// away for the caret.
static int editor_width(void* field, double boxwidth, double zoom) {
    // The whole right margin counts here, unlike in getBoundsCanvasRelative(), so that lines break
    // where the margins say. A box 100 wide with margins of 4 and 6 at a zoom of 1.5 gives 90 *
    // 1.5 + 2 = 137 pixels. A box narrower than its margins still gets 3.
    double left = 0, right = 0;
    textfield_get_textmargins(field, &left, nullptr, &right, nullptr);
    return std::max(1, juce::roundToInt((boxwidth - left - right) * zoom)) + 2;
}

juce::Rectangle<int> TextfieldComponent::getComponentBounds() {
    const juce::Rectangle<int> bounds = ZoomableComponent::getComponentBounds();
    double x, y, width, height;
    box.getBoundsCanvasRelative(x, y, width, height);
    // A child is clipped to its parent, so this component must be at least as wide as the editor
    // in it.
    return bounds.withWidth(std::max(
        bounds.getWidth(), editor_width(getTextfield(), width - 2 * BoxComponent::getMargin(),
                                        zoomController.getZoomFactor())));
}

void TextfieldComponent::resized() {
    if (!editor)
        return;
    double x, y, width, height;
    box.getBoundsCanvasRelative(x, y, width, height);
    // The font follows the zoom just as the width does, so both are renewed together.
    initTextEditorFont();
    editor->setBounds(0, 0,
                      editor_width(getTextfield(), width - 2 * BoxComponent::getMargin(),
                                   zoomController.getZoomFactor()),
                      getHeight());
}

// --- The editor

void TextfieldComponent::initTextEditorParams() {
    void* const field = getTextfield();
    // Bits 2 and 4 choose right and centre, bits 16 and 32 bottom and centre; with neither of a
    // pair set, the text goes left or to the top. So 36 (4 + 32) centres it both ways, and if both
    // bits of a pair are set, the lower one wins.
    const char bits = textfield_get_justification(field);
    editor->setPopupMenuEnabled(false);
    editor->setReadOnly(textfield_get_readonly(field) != 0);
    editor->setMultiLine(true, textfield_get_wordwrap(field) != 0);
    editor->setReturnKeyStartsNewLine(true);
    editor->setTabKeyUsedAsCharacter(true);
    editor->setScrollbarsShown(false);
    editor->setScrollToShowCursor(textfield_get_autoscroll(field) != 0);
    editor->setJustification((bits & 2   ? juce::Justification::right
                              : bits & 4 ? juce::Justification::horizontallyCentred
                                         : juce::Justification::left) |
                             (bits & 16   ? juce::Justification::bottom
                              : bits & 32 ? juce::Justification::verticallyCentred
                                          : juce::Justification::top));
}

// The font with which the box paints, so that no letter moves when an edit begins.
void TextfieldComponent::initTextEditorFont() {
    t_jfont* const painted = jbox_createfont(box.getObject());
    if (!painted)
        return;
    // Copied, because the font made for this call has to be destroyed here.
    juce::Font font = painted->font;
    jfont_destroy(painted);
    font.setUnderline(false);
    // The editor's font is in pixels of the zoomed canvas: a height of 12 at a zoom of 1.5 and a
    // font scale of 1 becomes 18.
    font.setHeight(font.getHeight() *
                   (float)(zoomController.getZoomFactor() * jgraphics_getfontscale()));
    // This runs at each resize and each change of the field, so an unchanged font leaves the
    // editor alone.
    if (font == editor->getFont())
        return;
    const int caret = editor->getCaretPosition();
    const juce::Range<int> selected = editor->getHighlightedRegion();
    editor->setFont(font);
    editor->applyFontToAllText(font);
    // The caret comes first, since setting it drops the selection, which is then put back.
    editor->setCaretPosition(caret);
    if (!selected.isEmpty())
        editor->setHighlightedRegion(selected);
}

void TextfieldComponent::initTextEditorColors() {
    object* const x = box.getObject();
    // Lets the object answer with a color of its own. Without such a method the color passed in
    // stays as it was, and false tells the caller to look elsewhere.
    const auto ask = [x](symbol* question, _jrgba& color) {
        const method answer = zgetfn(x, question);
        if (answer)
            answer(x, &color);
        return answer != nullptr;
    };
    _jrgba text{0, 0, 0, 1};
    if (!ask("gettextdisplaycolor"_sym, text))
        object_attr_getjrgba(x, "textcolor"_sym, &text);
    // The caret has the color of the text unless the object names another.
    _jrgba caret = text;
    ask("getcaretcolor"_sym, caret);
    const juce::Colour color = juce_color_from_jrgba(text);
    // Brightness is that of the strongest of red, green and blue, so pure red counts as bright
    // just as white does.
    const _jrgba selection = theme_color(color.getBrightness() > 0.6f ? "patcher_box_selection"_sym
                                                                      : "text_editingcolor"_sym);
    const std::pair<int, juce::Colour> colors[] = {
        {juce::TextEditor::textColourId, color},
        {juce::TextEditor::highlightedTextColourId, color},
        {juce::TextEditor::highlightColourId, juce_color_from_jrgba(selection)},
        {juce::CaretComponent::caretColourId, juce_color_from_jrgba(caret)},
        {juce::TextEditor::backgroundColourId, juce::Colours::transparentWhite},
        {juce::TextEditor::focusedOutlineColourId, juce::Colours::transparentWhite},
        {juce::TextEditor::outlineColourId, juce::Colours::transparentBlack},
        {juce::TextEditor::shadowColourId, juce::Colours::transparentBlack},
    };
    for (const auto& [id, value] : colors)
        editor->setColour(id, value);
    // The editor's text color is only for letters still to come; those already there have to be
    // recolored.
    editor->applyColourToAllText(color, false);
}

// Who has selected all replaces the new text, too, by the next letter.
void TextfieldComponent::updateTextEditorText(void* view) {
    const juce::String text =
        readable_text((const char*)object_method(getTextfield(), "getptr_forview"_sym, view));
    // Setting the same text again would only disturb the caret and the selection.
    if (text == editor->getText())
        return;
    // In an empty editor nothing is selected out of nothing, and the comparison would hold by
    // chance, so the field's own setting decides there.
    const bool all = editor->isEmpty()
                         ? textfield_get_selectallonedit(getTextfield()) != 0
                         : editor->getHighlightedRegion().getLength() == editor->getTotalNumChars();
    editor->setText(text, false);
    if (all)
        editor->selectAll();
}

void TextfieldComponent::initTextEditor(void* view) {
    // Until this is false again, changes in the editor are not reported to the box as typing.
    initialising = true;
    initTextEditorParams();
    initTextEditorColors();
    updateComponentBounds();
    // Called directly as well, because a component whose size stays the same gets no resized()
    // from its new bounds, and a new editor would be left without a size.
    resized();
    if (!changed) // else a message has set another text, and what is being typed stays
        updateTextEditorText(view);
    initialising = false;
}

void TextfieldComponent::somethingChanged() {
    if (editor)
        initTextEditor(nullptr);
}

void TextfieldComponent::lookAndFeelChanged() {
    if (editor)
        initTextEditorColors();
}

bool TextfieldComponent::canCutOrCopy() const {
    return editor && !editor->getHighlightedRegion().isEmpty();
}

// --- An edit begins

void TextfieldComponent::beginEdit(const juce::KeyPress* key) {
    // An edit that already runs isn't begun anew; it only gets the focus back.
    if (editor) {
        if (editor->isShowing())
            editor->grabKeyboardFocus();
        return;
    }
    const SafePointer<TextfieldComponent> alive(this);
    canvas.endEdit(); // of another box, which may free this one
    // The same text in another view of the patcher, which may still have the focus.
    auto* const other =
        alive ? (_patcherview*)object_attr_getobj(getTextfield(), "editview"_sym) : nullptr;
    if (other && other->canvas)
        other->canvas->endEdit();
    if (!alive)
        return;
    editor = std::make_unique<TextfieldTextEditor>(box, *this);
    editor->setIndents(0, 0);
    editor->setBorder({});
    addAndMakeVisible(*editor);
    initTextEditor(canvas.getView());
    editor->addListener(this);
    if (textfield_get_selectallonedit(getTextfield()))
        editor->selectAll();
    updateMouseInterception();
    // Only from here on does a change count as the user's.
    changed = false;
    madeBy = 0;
    // An empty text within an open transaction means that the box has just been made. noteStep()
    // later turns this into the number of the step that Escape may undo.
    isNew = editor->isEmpty() &&
            jpatchercontroller_insidetransaction(jpatcher_get_controller(canvas.getPatcher()));
    // Names the view that holds the editor, so that an edit in another view can find and end this
    // one. endEdit() and the destructor clear it.
    object_method(getTextfield(), "seteditview"_sym, canvas.getView());
    box.repaint(); // it may look different around the editor
    canvas.setCurrentEditBox(&box);
    // Telling of the new edit box, taking the focus and typing the key can each end the edit or
    // free this component, so both are asked anew before each step.
    if (alive && editor && editor->isShowing())
        editor->grabKeyboardFocus();
    // The key that began the edit becomes its first letter, except Return, which only opens the
    // editor.
    if (alive && editor && key && !key->isKeyCode(juce::KeyPress::returnKey))
        editor->keyPressed(*key);
    if (alive && editor)
        showCaret();
}

// The canvas scrolls no further than it must.
void TextfieldComponent::showCaret() {
    if (!editor->isShowing())
        return;
    constexpr int room = 8;
    // Leaves 8 pixels free beside the caret and 4 above and below: a caret of 2 by 16 asks for 18
    // by 24. The corners are then converted one by one, so the zoom is accounted for.
    const juce::Rectangle<float> caret =
        editor->getCaretRectangleForCharIndex(editor->getCaretPosition())
            .expanded(room, room / 2)
            .toFloat();
    const juce::Point<double> from =
        zoomController.componentPositionToCanvas(*editor, caret.getTopLeft());
    const juce::Point<double> to =
        zoomController.componentPositionToCanvas(*editor, caret.getBottomRight());
    canvas.scrollToShow({from.x, from.y, to.x - from.x, to.y - from.y}, false);
}

// --- It goes on

void TextfieldComponent::textEditorTextChangedSync() {
    if (initialising)
        return;
    if (editor->isShowing())
        MouseHider::getInstance().hideUntilMouseMoves();
    // Before the controller hears of the typing, so that the number noted belongs to the making of
    // the box.
    noteStep();
    object* const x = box.getObject();
    // Once for each edit, at its first change. enterText() finishes it under the same flag, so the
    // two have to agree.
    if (!changed && flag(getTextfield(), "editwhenunlocked"_sym))
        jpatchercontroller_beginentertext(jpatcher_get_controller(canvas.getPatcher()), x);
    changed = true;
    const SafePointer<TextfieldComponent> alive(this);
    box.textfieldComponentNotifyTextChanged(editor->getText());
    if (alive && editor)
        showCaret();
    // After the box, which may have gone or ended the edit on hearing the new text.
    if (alive && completion)
        completion->notifyTextChanged();
}

void TextfieldComponent::textEditorReturnKeyPressed(juce::TextEditor&) {
    box.endEdit();
}

// The editor tells it a moment later, when it may have the focus again. A menu only borrows the
// focus: what is chosen there may be for the text.
void TextfieldComponent::textEditorFocusLost(juce::TextEditor&) {
    // The focus has come back, or the edit is over: there is nothing left to wait for.
    if (!editor || editor->hasKeyboardFocus(true))
        return stopTimer();
    // Asks again every 50 ms until the menu is closed or the mouse has left the list. A click on
    // the list may take the focus, and ending the edit now would free the list before its row is
    // taken.
    if (getCurrentlyModalComponent() || (completion && completion->isMouseOver(true)))
        return startTimer(50);
    if (editor->isShowing())
        canvas.forgetTypedKeys(); // somebody works elsewhere
    box.endEdit();
}

void TextfieldComponent::timerCallback() {
    if (editor)
        textEditorFocusLost(*editor);
    else
        stopTimer();
}

// --- The list of completions

void TextfieldComponent::editorKeyPressed(const juce::KeyPress& key) {
    if (!editor)
        return;
    // The list is made at the first key of an edit, and only for a box that has a client to ask
    // for names.
    if (!completion) {
        void* const client = jbox_get_autocompletion(box.getObject());
        if (!client)
            return;
        double bottom = 0;
        textfield_get_textmargins(getTextfield(), nullptr, nullptr, nullptr, &bottom);
        completion = std::make_unique<AutoCompletionComponent>(box, *editor, client, bottom);
        // The list missed what was typed before it existed, so it is told now.
        if (changed)
            completion->notifyTextChanged();
    }
    completion->notifyKeyPressed(key);
}

void TextfieldComponent::editorMouseDown() {
    if (completion)
        completion->notifyMouseDown();
}

void TextfieldComponent::showAutocompletion() {
    if (completion)
        completion->tryToComplete(false);
}

bool TextfieldComponent::handleSpaceBar() {
    return completion && completion->isOnDesktop() && completion->handleSpaceBar();
}

bool TextfieldComponent::handleUpOrDownArrowKey(const juce::KeyPress& key) {
    // True means that the list has used the key; otherwise the editor may move its caret with it.
    const bool visible = completion && completion->listBoxVisible();
    if (visible)
        completion->notifyKeyPressed(key);
    return visible;
}

bool TextfieldComponent::handleTabKey(const juce::KeyPress& key) {
    // When the list has nothing more to offer, Tab is left to the editor, which takes it as a
    // character.
    return completion && completion->offersMore() && handleUpOrDownArrowKey(key);
}

// Once the list is closed, a box that was made to type into goes, unless it holds words by now, as
// a comment does. In others Escape does nothing: what was typed stays.
bool TextfieldComponent::handleEscapeKey() {
    // Escape may come before anything was typed, when the step that made the box isn't noted yet.
    noteStep();
    // Zero means that the box wasn't made for this edit. False leaves the key to others, such as a
    // list that still offers something.
    if (!madeBy || (completion && completion->offersMore()))
        return false;
    // Copied, together with the canvas, because endEdit() may free this component.
    const long made = madeBy;
    const SafePointer<PatcherComponent> shown(&canvas);
    const bool keeps = editor && editor->getText().isNotEmpty() &&
                       object_classname(box.getObject()) != "newobj"_sym;
    // Dropped before endEdit(), which would otherwise put the chosen row into the text.
    completion = nullptr;
    // For a box that is to go, its text counts as untouched, so that endEdit() doesn't enter it.
    changed = changed && keeps;
    endEdit();
    if (!shown)
        return true;
    void* const controller = jpatcher_get_controller(shown->getPatcher());
    if (keeps) // "Delete" isn't for what was selected before
        shown->deselectAll();
    else if (jpatchercontroller_topserialnumber(controller) == made)
        jpatchercontroller_undo(controller);
    if (shown)
        shown->grabKeyboardFocus();
    return true;
}

void TextfieldComponent::noteStep() {
    // Runs once for each new box. The number is read here and not in beginEdit(), where the
    // transaction that makes the box is still open.
    if (std::exchange(isNew, false))
        madeBy = jpatchercontroller_topserialnumber(jpatcher_get_controller(canvas.getPatcher()));
}

// --- It ends

void TextfieldComponent::endEdit() {
    if (!editor)
        return;
    stopTimer();
    const SafePointer<TextfieldComponent> alive(this);
    // Moved out of the member first, so that the change of text below finds no list to tell. The
    // list is gone before the editor is taken down.
    if (const auto list = std::move(completion)) {
        const juce::String text = list->getActualText(); // Return takes the chosen row
        if (text.isNotEmpty() && text != editor->getText())
            editor->setText(text, true);
        if (!alive || !editor)
            return;
    }
    _patcherview* const view = canvas.getView();
    const SafePointer<PatcherComponent> shown(&canvas);
    editor->removeListener(this);
    // With the member empty, an endEdit() or a loss of focus that comes in during the steps below
    // returns at once.
    std::unique_ptr<TextfieldTextEditor> ended = std::move(editor);
    const juce::String typed = ended->getText();
    if (ended->hasKeyboardFocus(true)) // else the framework looks for it among all boxes
        canvas.getContentComponent().grabKeyboardFocus();
    // Return gets here from within the editor's own handling of the key, so the editor is handed
    // on and not destroyed here.
    TextfieldTextEditor::retire(std::move(ended));
    object_method(getTextfield(), "seteditview"_sym, nullptr);
    updateMouseInterception();
    box.repaint();
    canvas.setCurrentEditBox(nullptr);
    // Catches a text that the field doesn't hold yet; when both agree, the box isn't told twice.
    if (alive && changed &&
        typed != readable_text((const char*)object_method(getTextfield(), "getptr"_sym)))
        box.textfieldComponentNotifyTextChanged(typed);
    if (alive)
        enterText();
    // The view is only spoken to if its canvas has survived the entering.
    if (const method update = shown ? zgetfn(view, "updatefind"_sym) : nullptr)
        update(view);
}

// Afterwards everything may be gone.
void TextfieldComponent::enterText() {
    auto* const x = (_jbox*)box.getObject();
    // The flag is cleared before any call that may free this component, and the next edit starts
    // with it false. An unchanged text only sends "entertext" and adds no step to the controller.
    if (!std::exchange(changed, false)) {
        if (const method enter = zgetfn(x, "entertext"_sym))
            enter(x);
        return;
    }
    void* const field = getTextfield();
    bool fits = false;
    if (!canvas.getLocked()) {
        // The field and the user's preference must both agree to fit the width. The Option key
        // turns the result round, so it also makes a box fit while the preference is off. On a
        // locked canvas the width stays.
        fits = textfield_get_autofixwidth(field) && preferences_getlong("autofixwidth");
        if (OptionKeyDown())
            fits = !fits;
    }
    _patcherview* const view = canvas.getView();
    _jpatcher* const patcher = canvas.getPatcher();
    if (flag(field, "editwhenunlocked"_sym)) {
        // Entering the text may free the patcher, and its controller may only be reset while it
        // lives.
        const ObjectWatch there(patcher);
        void* const controller = jpatcher_get_controller(patcher);
        jpatchercontroller_setpatcherview(controller, view);
        jpatchercontroller_entertext(controller, x, fits, nullptr);
        if (there)
            jpatchercontroller_setpatcherview(controller, nullptr);
    } else if (const method enter = zgetfn(x, "enter"_sym)) {
        const SafePointer<PatcherComponent> shown(&canvas);
        object_notify(view, "keymessage_begin"_sym, x);
        // The notice may have deleted the box, so the canvas is asked whether it still shows it.
        if (shown && shown->boxComponentFromBox(x))
            enter(x);
        // Sent even when the box is gone, with null in its place, so that a begin has its end as
        // long as the canvas lives.
        if (shown)
            object_notify(view, "keymessage_end"_sym, shown->boxComponentFromBox(x) ? x : nullptr);
    }
}

// --- The mouse

void TextfieldComponent::mouseDown(const juce::MouseEvent& event) {
    if (editor) {
        // The event is in this component's coordinates and has to be turned into the editor's.
        editor->mouseDown(event.getEventRelativeTo(editor.get()));
        return;
    }
    if (!textfield_get_editonclick(getTextfield()))
        return;
    const SafePointer<TextfieldComponent> alive(this);
    beginEdit(nullptr);
    if (alive && editor) {
        begunByClick = true;
        // The click that began the edit also goes to the editor, so that the caret lands where the
        // user clicked.
        editor->mouseDown(event.getEventRelativeTo(editor.get()));
    }
}

void TextfieldComponent::mouseDrag(const juce::MouseEvent& event) {
    if (editor)
        editor->mouseDrag(event.getEventRelativeTo(editor.get()));
}

void TextfieldComponent::mouseUp(const juce::MouseEvent& event) {
    if (!editor)
        return;
    editor->mouseUp(event.getEventRelativeTo(editor.get()));
    // The click has undone the selection made by beginEdit(), so a plain click selects all again
    // when the button goes up. A drag keeps what it selected, and later clicks in the same edit
    // only place the caret.
    if (std::exchange(begunByClick, false) && !event.mouseWasDraggedSinceMouseDown() &&
        textfield_get_selectallonedit(getTextfield())) {
        editor->moveCaretToEnd();
        editor->selectAll();
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
