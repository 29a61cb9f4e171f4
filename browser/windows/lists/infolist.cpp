/*
 * Shows object infos in a list divided into sections, with a message in its place when there are
 * no rows. The model keeps no items of its own: the list hands it a section as an untyped pointer,
 * and it reads the rows, title and open state from the infosection behind it. Painting and
 * dragging both find their item through itemAt. The component owns the model and the list; after
 * the sections change, update must be called so that the list counts its rows anew and the
 * selection moves to where the chosen item now stands.
 */
#include "browser/windows/lists/infolist.h"

#include "graphics/context.h"
#include "patcher/dragging/jdrag.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "zub/jdrag.h"
#include "zub/sysmem.h"
#include "zub/translation.h"

#include <algorithm>

static infosection& section_of(void* section) {
    // Unchecked, so each section given to the list must be an infosection that outlives its use
    // there.
    return *(infosection*)section;
}

static ZubLookAndFeel& look() {
    // The cast to a reference throws std::bad_cast if another look and feel has been made the
    // default.
    return dynamic_cast<ZubLookAndFeel&>(juce::LookAndFeel::getDefaultLookAndFeel());
}

// --- Sections

bool InfoListModel::isSectionOpen(void* section) {
    return section_of(section).open;
}

void InfoListModel::sectionSetOpen(void* section, bool open) {
    // Kept in the section itself, so it doesn't depend on the list's rows being rebuilt.
    section_of(section).open = open;
}

bool InfoListModel::sectionShowsAll(void* section) {
    return section_of(section).showsall;
}

void InfoListModel::sectionSetShowsAll(void* section, bool all) {
    section_of(section).showsall = all;
}

bool InfoListModel::isSectionHeaderVisible(void* section) {
    // A section with nothing to show loses its header too, so a search without results leaves no
    // rows and the message can appear.
    return !section_of(section).shown.empty();
}

int InfoListModel::getNumRowsForSection(void* section) {
    return (int)section_of(section).shown.size();
}

juce::String InfoListModel::getSectionHeaderName(void* section) {
    return juce::String::fromUTF8(section_of(section).title->name);
}

bool InfoListModel::paintCountedHeader(void* section, juce::Graphics& g, int width, int height,
                                       bool selected, const juce::String& count, bool showToggle) {
    g.setColour(getSectionHeaderBackgroundColour(section, selected));
    // The count comes as ready text: "Sounds" and "12" give "Sounds (12)". The show-more text
    // stays empty unless the section has more or less to show.
    look().paintSectionHeader(
        g, width, height, selected, getSectionHeaderName(section) + " (" + count + ")", true,
        isSectionOpen(section), getSectionHeaderFont(section),
        sectionShowsMoreOrLess(section) ? getSectionHeaderShowMoreText(section) : juce::String(),
        showToggle);
    return true;
}

// --- Items

objectinfo* InfoListModel::itemAt(void* section, int row) {
    const auto& shown = section_of(section).shown;
    // Rows outside the section, such as -1, give null, so callers must test the result.
    return row >= 0 && row < (int)shown.size() ? shown[(size_t)row] : nullptr;
}

void InfoListModel::getSectionItem(void* section, int row, juce::Image& icon, juce::Image*,
                                   juce::String& text, juce::String& detail) {
    // Without an item the outputs stay as the caller set them; paintSectionRowItem then draws an
    // empty row.
    if (objectinfo* const item = itemAt(section, row)) {
        text = juce::String::fromUTF8(item->name->name);
        detail = juce::String::fromUTF8(objectinfo_getdigest(item));
        icon = objectinfo_geticon(item);
    }
}

_jdrag* InfoListModel::newDragOf(void* section, int row) {
    objectinfo* const item = itemAt(section, row);
    // Null if there is no item at that row or no drag could be made.
    _jdrag* const drag = item ? jdrag_new() : nullptr;
    if (drag)
        jdrag_addsource(drag, item, nullptr);
    return drag;
}

juce::String InfoListModel::getSectionDragSourceDescription(void* section,
                                                            juce::SparseSet<int> rows) {
    // Only the first of the selected rows is dragged; without a drag the description is empty.
    _jdrag* const drag = newDragOf(section, rows.isEmpty() ? 0 : rows[0]);
    return drag ? juce::String::fromUTF8(jdrag_tostring(drag)) : juce::String();
}

bool InfoListModel::paintSectionRowItem(void* section, int row, juce::Graphics& g, int width,
                                        int height, bool selected) {
    juce::Image icon;
    juce::String text, detail;
    getSectionItem(section, row, icon, nullptr, text, detail);
    g.setColour(objectinfo_rowcolour(row, selected));
    look().paintRowItem(g, width, height, selected, row % 2 != 0, getSectionItemFont(section, row),
                        icon, nullptr, text, detail, true);
    return true;
}

// --- The list

InfoListComponent::InfoListComponent(std::unique_ptr<InfoListModel> shown)
    : model(std::move(shown)), list({}, model.get()) {
    list.setColour(juce::ListBox::backgroundColourId, juce::Colours::transparentBlack);
    addAndMakeVisible(list);
    // Added hidden and after the list, so that it lies on top once update shows it.
    addChildComponent(message);
}

void InfoListComponent::resized() {
    list.setBounds(getLocalBounds());
    message.setBounds(getLocalBounds());
}

void InfoListComponent::update() {
    // Asked before the content changes. With nothing selected, the chosen item is not selected
    // anew.
    const bool selected = list.getSelectedRow() >= 0;
    list.updateContent();
    if (selected)
        selectChosen();
    list.repaint();
}

// The list selects places, and other items stand there now.
void InfoListComponent::selectChosen() {
    juce::SparseSet<int> rows;
    for (int i = 0; rows.isEmpty() && i < list.getNumRows(); ++i) {
        void* section = nullptr;
        int row = -1;
        bool header = false;
        list.rowToSectionAndRow(i, &section, row, header);
        // Headers take up places in the list but have no item.
        const objectinfo* const item = header ? nullptr : InfoListModel::itemAt(section, row);
        if (item && model->isChosen(section, item))
            rows.addRange({i, i + 1});
    }
    // If the chosen item is gone, the empty set clears the selection. No notification is sent,
    // since the user has chosen nothing new.
    list.setSelectedRows(rows, juce::dontSendNotification);
}

void InfoListComponent::update(const char* searched, const char* otherwise, const char* action,
                               std::function<void()> onAction) {
    // Must come first, because the row count read below decides whether the message shows.
    update();
    // An empty string means no search, so neither text may be null. The action is offered only
    // then, not after a search that finds nothing.
    if (*searched)
        message.setText(juce::String::fromUTF8(
            with_names(str_tr("Nothing is called “%s”."), {searched}).c_str()));
    else
        message.setText(juce::String::fromUTF8(otherwise), juce::String::fromUTF8(action),
                        std::move(onAction));
    message.setVisible(list.getNumRows() == 0);
}

// Hands the caller a new array to free with sysmem_freeptr, or null and a count of 0 for no names.
// The symbols are shared, not copied.
void give_names(const std::vector<symbol*>& names, long* count, symbol*** array) {
    *count = (long)names.size();
    *array = names.empty() ? nullptr : (symbol**)sysmem_newptr(names.size() * sizeof(symbol*));
    if (*array)
        std::copy(names.begin(), names.end(), *array);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
