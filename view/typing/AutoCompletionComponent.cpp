#include "view/typing/AutoCompletionComponent.h"

#include "graphics/context.h"
#include "graphics/readabletext.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/completion.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "view/boxes/BoxComponent.h"
#include "view/canvas/PatcherComponent.h"
#include "view/typing/TextfieldTextEditor.h"
#include "zub/hashtab.h"
#include "zub/object.h"
#include "zub/preferences.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <utility>

constexpr int row_height = 24, border = 5, rows_seen = 10, most_rows = 300;
constexpr int name_place = 28; // behind the icon

AutoCompletionComponent::AutoCompletionComponent(BoxComponent& boxComponent,
                                                 TextfieldTextEditor& textEditor,
                                                 void* completionClient, double bottomMargin)
    : ComponentMovementWatcher(&textEditor), box(boxComponent), editor(textEditor),
      client(completionClient), margin(bottomMargin) {
    setMouseClickGrabsKeyboardFocus(false);
    setAlwaysOnTop(true);
    setOpaque(!juce::Desktop::canUseSemiTransparentWindows());
}

// --- What is offered

static std::string first_word(const juce::String& text) {
    const juce::String trimmed = text.trimStart();
    int end = 0;
    while (end < trimmed.length() && !juce::CharacterFunctions::isWhitespace(trimmed[end]))
        ++end;
    return trimmed.substring(0, end).toStdString();
}

void AutoCompletionComponent::addNames(const std::string& text, long kind) {
    long count = 0;
    symbol **names = nullptr, **kinds = nullptr;
    _hashtab* history = nullptr;
    object_method(client, "autocompletion_query"_sym, text.c_str(), kind, &count, &names, &kinds,
                  &history);
    std::vector<Row> found;
    for (long i = 0; i < count; ++i) {
        long typed = 0;
        if (history)
            hashtab_lookuplong(history, names[i], &typed);
        found.push_back({names[i], kinds[i], {}, typed});
    }
    for (symbol** const array : {names, kinds})
        if (array)
            sysmem_freeptr(array);
    if (history)
        object_free(history);
    // What one types often comes first, what is only described by the text last.
    const juce::String wanted = juce::String::fromUTF8(text.c_str());
    const auto isNamed = [&](const Row& row) {
        return juce::String::fromUTF8(row.name->name).containsIgnoreCase(wanted);
    };
    std::sort(found.begin(), found.end(), [&](const Row& a, const Row& b) {
        if (a.typed != b.typed)
            return a.typed > b.typed;
        if (isNamed(a) != isNamed(b))
            return isNamed(a);
        return juce::String::fromUTF8(a.name->name)
                   .compareIgnoreCase(juce::String::fromUTF8(b.name->name)) < 0;
    });
    for (Row& row : found)
        if (rows.size() < most_rows)
            rows.push_back(std::move(row));
}

void AutoCompletionComponent::findNames(const juce::String& text) {
    const std::string name = first_word(text);
    if (name.empty()) {
        closed = false;
        return;
    }
    if (closed)
        return;
    addNames(name, COMPLETE_PREFIX);
    complete = rows.size() == 1 && name == rows[0].name->name;
    addNames(name, name.size() < 3 ? COMPLETE_CONTAINED : COMPLETE_DESCRIPTION);
    complete = complete && rows.size() == 1;
    for (Row& row : rows) {
        const char* digest = nullptr;
        object_method(client, "getnametextandicon"_sym, row.name, row.kind, &digest, nullptr);
        row.digest = readable_text(digest);
    }
}

void AutoCompletionComponent::findAttributes(symbol* classname, const juce::String& typed) {
    long count = 0;
    attributeinfo* records = nullptr;
    object_method(client, "getattributeinfo"_sym, classname, &count, &records);
    for (long i = 0; i < count; ++i)
        if (readable_text(records[i].name->name).startsWithIgnoreCase(typed.substring(1)))
            rows.push_back({records[i].name, nullptr, readable_text(records[i].digest), 0});
    if (records)
        sysmem_freeptr(records);
}

// All arguments in their order, that under the caret in the text's own colour.
void AutoCompletionComponent::describeArguments(symbol* classname, int index) {
    long count = 0;
    argumentinfo* records = nullptr;
    object_method(client, "getargumentinfo"_sym, classname, &count, &records);
    const juce::Font font = interface_font(14), strong = interface_font(14, "Bold");
    for (long i = 0; i < count; ++i) {
        const argumentinfo& each = records[i];
        const bool here = i == std::min<long>(index, count - 1);
        const juce::String name = readable_text(each.fullname ? each.fullname : each.name->name);
        hint.append(each.optional ? "[" + name + "]  " : name + "  ", here ? strong : font,
                    interface_color(here ? "zubwindow_posttext"_sym : "menu_headertext"_sym));
    }
    if (records)
        sysmem_freeptr(records);
}

void AutoCompletionComponent::update() {
    rows.clear();
    complete = false;
    hint.clear();
    word = {};
    chosen = touched = -1;
    first = 0;
    const juce::String text = editor.getText();
    const int caret = editor.getCaretPosition();
    // Behind a word the caret is still typing it.
    const bool typing = caret > 0 && !juce::CharacterFunctions::isWhitespace(text[caret - 1]);
    const auto bytes = (long)text.substring(0, caret - typing).getNumBytesAsUTF8();
    const long mode =
        (long)object_method(client, "tokenmode"_sym, text.toRawUTF8(), bytes, nullptr);
    if (mode == TOKEN_NAME) {
        findNames(text);
    } else {
        symbol* const name = gensym(first_word(text).c_str());
        int start = caret, end = caret;
        while (start > 0 && !juce::CharacterFunctions::isWhitespace(text[start - 1]))
            --start;
        while (end < text.length() && !juce::CharacterFunctions::isWhitespace(text[end]))
            ++end;
        if (text[start] == '@') {
            word = {start, end};
            findAttributes(name, text.substring(start, caret));
        } else if (mode == TOKEN_ARGUMENTS) {
            juce::StringArray before;
            before.addTokens(text.substring(0, start), " \t\r\n", "");
            before.removeEmptyStrings();
            describeArguments(name, before.size() - 1);
        }
    }
    place();
}

// --- Where it is

void AutoCompletionComponent::place() {
    if (rows.empty() && hint.getText().isEmpty()) {
        close();
        return;
    }
    if (!editor.isShowing())
        return;
    float width = 150;
    const juce::Font font = interface_font(15);
    for (const Row& row : rows)
        width =
            std::max(width, 52 + font.getStringWidthFloat(readable_text(row.name->name)) +
                                (row.digest.isEmpty()
                                     ? 0
                                     : 16 + interface_font(14).getStringWidthFloat(row.digest)));
    int height = 2 * border + row_height * std::min((int)rows.size(), rows_seen);
    if (hint.getText().isNotEmpty()) {
        juce::TextLayout line;
        line.createLayout(hint, 2000);
        width = std::max(width, line.getWidth() + 20);
        height += row_height;
    }
    const juce::Rectangle<int> text = editor.getScreenBounds();
    textPlace = text.getPosition();
    const int gap =
        6 + juce::roundToInt(margin * box.getMarginForScreen() / BoxComponent::getMargin());
    const auto* const display =
        juce::Desktop::getInstance().getDisplays().getDisplayForPoint(text.getCentre());
    if (!display)
        return;
    const juce::Rectangle<int> screen = display->userArea;
    juce::Rectangle<int> bounds(text.getX() - border - name_place, text.getBottom() + gap,
                                std::min((int)std::ceil(width), 460), height);
    if (bounds.getBottom() > screen.getBottom())
        bounds.setY(text.getY() - gap - height);
    bounds.setX(std::clamp(bounds.getX(), screen.getX(),
                           std::max(screen.getX(), screen.getRight() - bounds.getWidth())));
    setBounds(bounds);
    if (!isOnDesktop()) {
        addToDesktop(juce::ComponentPeer::windowIsTemporary |
                     juce::ComponentPeer::windowIgnoresKeyPresses);
        getLookAndFeel().preparePopupMenuWindow(*this);
        setVisible(true);
    }
    repaint();
}

// The window moves, and one may scroll or zoom while one types. Beside the canvas the list would
// lie over something else: the next letter scrolls back and opens it.
void AutoCompletionComponent::componentMovedOrResized(juce::Component& c, bool moved,
                                                      bool resized) {
    ComponentMovementWatcher::componentMovedOrResized(c, moved, resized);
    const juce::Rectangle<int> text = editor.getScreenBounds();
    if (!isOnDesktop() || text.getPosition() == textPlace)
        return;
    if (box.getPatcherComponent().getViewport().getScreenBounds().intersects(text))
        place();
    else
        close();
}

void AutoCompletionComponent::close() {
    rows.clear();
    chosen = -1;
    if (isOnDesktop())
        removeFromDesktop();
    setVisible(false);
}

// --- What is taken

AutoCompletionComponent::Replaced AutoCompletionComponent::replaced(const Row& row) const {
    const juce::String text = editor.getText(), name = readable_text(row.name->name);
    if (!word.isEmpty())
        return {text.replaceSection(word.getStart(), word.getLength(), "@" + name),
                word.getStart() + 1 + name.length()};
    char* changed = nullptr;
    object_method(client, "replacenametext"_sym, row.name, text.toRawUTF8(), nullptr, &changed,
                  nullptr, nullptr);
    const Replaced result{readable_text(changed), name.length()};
    if (changed)
        sysmem_freeptr(changed);
    return result;
}

juce::String AutoCompletionComponent::getActualText() const {
    return chosen >= 0 && listBoxVisible() ? replaced(rows[(size_t)chosen]).text : juce::String();
}

void AutoCompletionComponent::take(int row) {
    const Replaced result = replaced(rows[(size_t)row]);
    const SafePointer<AutoCompletionComponent> alive(this);
    close();
    taking = true;
    editor.setHighlightedRegion({0, editor.getTotalNumChars()});
    editor.juce::TextEditor::insertTextAtCaret(result.text);
    if (!alive)
        return;
    editor.setCaretPosition(result.caret);
    taking = false;
}

void AutoCompletionComponent::choose(int row) {
    const int count = (int)rows.size();
    chosen = (row + count) % count;
    first = std::clamp(first, std::max(0, chosen - rows_seen + 1), chosen);
    repaint();
}

// --- What the editor tells

bool AutoCompletionComponent::handleSpaceBar() {
    if (!listBoxVisible() || chosen < 0 || !preferences_getlong("autocompletionspace"))
        return false;
    const SafePointer<AutoCompletionComponent> alive(this);
    take(chosen);
    if (alive && editor.getText()[editor.getCaretPosition()] != ' ')
        return false; // it is typed as well
    if (alive)
        editor.setCaretPosition(editor.getCaretPosition() + 1);
    return true;
}

void AutoCompletionComponent::notifyKeyPressed(const juce::KeyPress& key) {
    if (key.isKeyCode(juce::KeyPress::escapeKey)) {
        closed = closed || listBoxVisible();
        close();
    } else if (key.isKeyCode(juce::KeyPress::leftKey) || key.isKeyCode(juce::KeyPress::rightKey) ||
               key.isKeyCode(juce::KeyPress::homeKey) || key.isKeyCode(juce::KeyPress::endKey)) {
        if (isOnDesktop())
            update(); // the caret may stand in another word
    } else if (!listBoxVisible()) {
        return;
    } else if (key.isKeyCode(juce::KeyPress::downKey)) {
        choose(chosen + 1);
    } else if (key.isKeyCode(juce::KeyPress::upKey)) {
        choose(chosen < 0 ? (int)rows.size() - 1 : chosen - 1);
    } else if (key.isKeyCode(juce::KeyPress::tabKey)) {
        take(std::max(chosen, 0));
    }
}

void AutoCompletionComponent::notifyMouseDown() {
    if (isOnDesktop())
        update();
}

void AutoCompletionComponent::notifyTextChanged() {
    if (!taking)
        update();
}

void AutoCompletionComponent::tryToComplete(bool takeOnlyMatch) {
    closed = false;
    update();
    if (takeOnlyMatch && rows.size() == 1)
        take(0);
}

// --- The mouse

int AutoCompletionComponent::rowAt(const juce::MouseEvent& event) const {
    const int row = event.y < border ? -1 : first + (event.y - border) / row_height;
    return row < std::min((int)rows.size(), first + rows_seen) ? row : -1;
}

void AutoCompletionComponent::mouseMove(const juce::MouseEvent& event) {
    if (std::exchange(touched, rowAt(event)) != touched)
        repaint();
}

void AutoCompletionComponent::mouseExit(const juce::MouseEvent&) {
    touched = -1;
    repaint();
}

void AutoCompletionComponent::mouseUp(const juce::MouseEvent& event) {
    const SafePointer<juce::Component> text(&editor);
    if (const int row = rowAt(event); row >= 0)
        take(row);
    if (text && text->isShowing())
        text->grabKeyboardFocus();
}

void AutoCompletionComponent::mouseWheelMove(const juce::MouseEvent& event,
                                             const juce::MouseWheelDetails& wheel) {
    const int steps = wheel.deltaY > 0 ? -3 : 3;
    first = std::clamp(first + steps, 0, std::max(0, (int)rows.size() - rows_seen));
    touched = rowAt(event);
    repaint();
}

// --- Looks

const juce::Image& AutoCompletionComponent::iconOf(const Row& row) {
    const auto [place, fresh] = icons.try_emplace(row.kind);
    if (fresh && row.kind) {
        const char* digest = nullptr;
        t_jsurface* icon = nullptr;
        object_method(client, "getnametextandicon"_sym, row.name, row.kind, &digest, &icon);
        if (icon)
            place->second = icon->image;
        jgraphics_surface_destroy(icon);
    }
    return place->second;
}

void AutoCompletionComponent::paint(juce::Graphics& g) {
    getLookAndFeel().drawPopupMenuBackgroundWithOptions(g, getWidth(), getHeight(), {});
    const int last = std::min((int)rows.size(), first + rows_seen);
    juce::Rectangle<int> area = getLocalBounds().reduced(border);
    for (int i = first; i < last; ++i) {
        const Row& row = rows[(size_t)i];
        const juce::Rectangle<int> line = area.removeFromTop(row_height);
        juce::Colour text = interface_color("zubwindow_posttext"_sym);
        juce::Colour quiet = interface_color("menu_headertext"_sym);
        if (i == chosen) {
            g.setColour(findColour(juce::PopupMenu::highlightedBackgroundColourId));
            text = quiet = findColour(juce::PopupMenu::highlightedTextColourId);
        } else {
            g.setColour(text.withAlpha(i == touched ? 0.07f : 0.0f));
        }
        g.fillRoundedRectangle(line.toFloat(), 4);
        if (const juce::Image& icon = iconOf(row); icon.isValid()) { // drawn in black
            g.setColour(quiet);
            g.drawImage(icon, line.withWidth(24).toFloat().withSizeKeepingCentre(16, 16),
                        juce::RectanglePlacement::centred, true);
        }
        const juce::Font font = interface_font(15);
        const juce::String name = readable_text(row.name->name);
        juce::Rectangle<int> rest = line.withTrimmedLeft(name_place).withTrimmedRight(8);
        g.setColour(text);
        g.setFont(font);
        g.drawText(name, rest, juce::Justification::centredLeft);
        rest.removeFromLeft(font.getStringWidth(name) + 12);
        g.setColour(quiet);
        g.setFont(interface_font(14));
        g.drawText(row.digest, rest, juce::Justification::centredLeft);
    }
    if ((int)rows.size() > rows_seen) { // how far down it is
        const float seen = (float)(rows_seen * row_height), part = seen / (float)rows.size();
        g.setColour(interface_color("scrollbar_nonfading_nonmouseover"_sym));
        g.fillRoundedRectangle((float)getWidth() - 8, border + part * (float)first, 4,
                               std::max(16.0f, part * rows_seen), 2);
    }
    hint.draw(g, area.reduced(5, 2).toFloat());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
