/*
 * Shows a model's sections, each with a header and items, as the flat rows of one juce::ListBox.
 * The list box acts as its own ListBoxModel: a call from JUCE arrives with a list row, find turns
 * that into a section and a row within it, and the call goes on to the section model. Opening a
 * section or showing more of it renumbers the rows, so the selection is noted as sections and rows
 * before the model changes and is put back afterwards. The methods at the top are defaults that a
 * section model may override.
 */
#include "ui/lists/HierarchicalListBox.h"

#include "graphics/fonts.h"
#include "zub/jpatcher.h"
#include "zub/translation.h"

#include <memory>

static juce::Font system_font(bool bold) {
    return find_font(systemfontsym(), 0, bold, 13, false);
}

// --- What a model needn't answer

bool HierarchicalListBoxModel::sectionShowsMoreOrLess(void* section) {
    // A default count of 0 means the section is never shortened. With a count of 5, a section of 6
    // rows has more to show, while one of 5 has nothing hidden and gets no such text.
    const int few = getSectionDefaultShowingItemCount(section);
    return few != 0 && getNumRowsForSection(section) > few;
}

juce::String HierarchicalListBoxModel::getSectionHeaderShowMoreText(void* section) {
    // The text names what a click will do, not the present state.
    return juce::String::fromUTF8(str_tr(sectionShowsAll(section) ? "Show Less" : "Show More"));
}

juce::Font HierarchicalListBoxModel::getSectionHeaderFont(void*) {
    return system_font(true);
}

juce::Font HierarchicalListBoxModel::getSectionItemFont(void*, int) {
    return system_font(false);
}

// The outputs are emptied so that nothing left over from the caller is painted. An override must
// accept a null second image pointer, because paintItem passes one.
void HierarchicalListBoxModel::getSectionItem(void*, int, juce::Image& icon, juce::Image*,
                                              juce::String& text, juce::String& detail) {
    icon = {};
    text.clear();
    detail.clear();
}

void HierarchicalListBoxModel::drawDisclosureTriangle(void* section, juce::Graphics& g, int,
                                                      int height, bool open, bool selected, bool) {
    paint_disclosure_triangle(g, height, open, getSectionHeaderTextColour(section, selected));
}

void HierarchicalListBoxModel::drawMoreOrLess(void* section, juce::Graphics& g, int width,
                                              int height) {
    const juce::String text = getSectionHeaderShowMoreText(section);
    // Measures in the font already set on g, so the caller must set it first, as paintHeader does.
    // With width 300 and text 60 wide, x is 235, which leaves 5 pixels at the right edge.
    const int x = width - 5 - g.getCurrentFont().getStringWidth(text);
    g.drawText(text, x, 0, width - x, height, juce::Justification::centredLeft, true);
}

// The model owns existing once this is called: an override has to return it for reuse or delete
// it.
juce::Component*
HierarchicalListBoxModel::refreshComponentForSectionRow(void*, int, bool,
                                                        juce::Component* existing) {
    delete existing;
    return nullptr;
}

// The selected flag is ignored here and in the header text colour, so a selected header looks like
// the others unless the model overrides them.
juce::Colour HierarchicalListBoxModel::getSectionHeaderBackgroundColour(void*, bool) {
    return juce::Colours::lightgrey;
}

juce::Colour HierarchicalListBoxModel::getSectionHeaderTextColour(void*, bool) {
    return juce::Colours::darkgrey;
}

juce::Colour HierarchicalListBoxModel::getSectionItemTextColour(void*, int, bool) {
    return juce::Colours::black;
}

juce::Colour HierarchicalListBoxModel::getSectionItemBackgroundColour(void*, int row,
                                                                      bool selected) {
    // Here row counts within its section, so the stripes start again with whitesmoke under each
    // header.
    return selected       ? juce::Colours::lightblue
           : row % 2 == 0 ? juce::Colours::whitesmoke
                          : juce::Colours::white;
}

// --- Rows

HierarchicalListBox::HierarchicalListBox(const juce::String& name, HierarchicalListBoxModel* model)
    : ListBox(name, nullptr), sections(model) {
    if (model)
        setRowHeight(model->getRowHeight());
    // Comes last because setModel asks for the row count at once, which needs sections to be set.
    setModel(this);
}

HierarchicalListBox::~HierarchicalListBox() {
    // Detaches while the object is still whole, so that the ListBox base can't call back into a
    // model that is already destroyed.
    setModel(nullptr);
}

// Rows is built from the model at each call, so no layout kept here can go stale. Callers take a
// section or header in the result as proof that there is a model, and use sections without testing
// it.
HierarchicalListBox::Rows::Place HierarchicalListBox::find(int listRow) const {
    return sections ? Rows(*sections).find(listRow) : Rows::Place();
}

// When listRow is in no section, row keeps the caller's value, while section and header are still
// written.
void HierarchicalListBox::rowToSectionAndRow(int listRow, void** section, int& row,
                                             bool& header) const {
    const Rows::Place place = find(listRow);
    *section = place.section;
    header = place.header;
    if (place.section)
        row = place.row;
}

void HierarchicalListBox::sectionAndRowToRow(void* section, int row, int& listRow) const {
    // A result of 0 also stands for an item that has no list row, so callers can't tell that from
    // the first row.
    listRow = sections ? Rows(*sections).listRow(section, row).value_or(0) : 0;
}

int HierarchicalListBox::sectionRowCount(void* section) const {
    return sections ? Rows(*sections).count(section) : 0;
}

int HierarchicalListBox::getNumRows() {
    return sections ? Rows(*sections).count() : 0;
}

const juce::SparseSet<int>& HierarchicalListBox::transformRows(const juce::SparseSet<int>& rows,
                                                               void** section) {
    *section = nullptr;
    // The result is kept in a member because a reference to it is returned; the next call
    // overwrites it.
    transformed = sections ? Rows(*sections).convert(rows, section) : juce::SparseSet<int>();
    return transformed;
}

juce::var HierarchicalListBox::getDragSourceDescription(const juce::SparseSet<int>& rows) {
    void* section = nullptr;
    const juce::SparseSet<int>& own = transformRows(rows, &section);
    return sections ? sections->getSectionDragSourceDescription(section, own) : juce::String();
}

// --- Sections

std::vector<HierarchicalListBox::Rows::Place> HierarchicalListBox::selectedPlaces() const {
    // List rows are no use across a change: if three rows vanish above it, the item at list row 8
    // is then at 5. Its section and row still find it.
    const juce::SparseSet<int> rows = getSelectedRows();
    std::vector<Rows::Place> places;
    for (int i = 0; i < rows.size(); ++i)
        places.push_back(find(rows[i]));
    return places;
}

// The same items stay selected, wherever they moved, but for those that are hidden now.
void HierarchicalListBox::showChangedSections(const std::vector<Rows::Place>& selectedBefore) {
    juce::SparseSet<int> rows;
    for (const Rows::Place& place : selectedBefore) {
        const std::optional<int> row = Rows(*sections).listRow(place.section, place.row);
        // The row is looked up again as a check, and is dropped if it now falls in another
        // section.
        if (row && find(*row).section == place.section)
            rows.addRange({*row, *row + 1});
    }
    // If three rows were selected and two remain, listeners are told; if all three remain, the
    // change is silent although their list rows may differ.
    const bool same = rows.size() == (int)selectedBefore.size();
    // Cleared first because updateContent would otherwise trim the old row numbers against the new
    // count and report that as a selection change. The new rows are set after it, since ListBox
    // cuts a selection to the row count it last read.
    setSelectedRows({}, juce::dontSendNotification);
    updateContent();
    repaint();
    setSelectedRows(rows, same ? juce::dontSendNotification : juce::sendNotification);
}

void HierarchicalListBox::toggleHeaderOpen(void* section) {
    if (sections)
        setHeaderOpen(section, !sections->isSectionOpen(section));
}

// There is no test for a section already in the wanted state, so the model can be told of an
// opening that changed nothing.
void HierarchicalListBox::setHeaderOpen(void* section, bool open) {
    if (!sections)
        return;
    const SafePointer<HierarchicalListBox> there(this); // the model may close its window
    // Must come before the model changes, while the selected list rows still match its layout.
    const std::vector<Rows::Place> selectedBefore = selectedPlaces();
    sections->sectionSetOpen(section, open);
    if (there)
        sections->sectionOpeningChanged(section);
    if (there)
        showChangedSections(selectedBefore);
}

// Takes the same steps as setHeaderOpen, and tests there after each call to the model for the same
// reason.
void HierarchicalListBox::toggleMoreOrLess(void* section) {
    if (!sections)
        return;
    const SafePointer<HierarchicalListBox> there(this);
    const std::vector<Rows::Place> selectedBefore = selectedPlaces();
    sections->sectionSetShowsAll(section, !sections->sectionShowsAll(section));
    if (there)
        sections->sectionShowingAllChanged(section);
    if (there)
        showChangedSections(selectedBefore);
}

void HierarchicalListBox::scrollToSectionHeader(void* section) {
    if (sections)
        Rows(*sections).scrollToHeader(*this, section);
}

// --- Selection and keys

void HierarchicalListBox::selectNext() {
    // Both settings are read at each step, so the model may change them at any time.
    if (sections)
        Rows(*sections).step(*this, 1, sections->getSelectionIsCircular(),
                             sections->getTopIsSelectable());
}

void HierarchicalListBox::selectPrevious() {
    if (sections)
        Rows(*sections).step(*this, -1, sections->getSelectionIsCircular(),
                             sections->getTopIsSelectable());
}

bool HierarchicalListBox::otherKeyPressed(const juce::KeyPress& key, int row) {
    // isKeyCode ignores modifiers, so Shift+Up steps just as Up does. The arrow keys count as
    // handled even without a model and don't reach its otherKeyPressed, which gets the list row,
    // not a row within a section.
    if (key.isKeyCode(juce::KeyPress::upKey)) {
        selectPrevious();
        return true;
    }
    if (key.isKeyCode(juce::KeyPress::downKey)) {
        selectNext();
        return true;
    }
    return sections && sections->otherKeyPressed(key, row);
}

void HierarchicalListBox::deleteKeyPressed(int lastRow) {
    // Headers aren't filtered out here or in returnKeyPressed, so the model has to tell them from
    // items itself.
    if (const Rows::Place place = find(lastRow); sections)
        sections->deleteKeyPressed(place.section, place.row);
}

void HierarchicalListBox::returnKeyPressed(int lastRow) {
    if (const Rows::Place place = find(lastRow); sections)
        sections->returnKeyPressed(place.section, place.row);
}

void HierarchicalListBox::selectedRowsChanged(int lastRow) {
    // The model hears only of items: a change whose last row is a header is not passed on.
    if (const Rows::Place place = find(lastRow); place.section && !place.header)
        sections->selectedRowsChangedInSection(place.section, place.row);
}

// --- Mouse

void HierarchicalListBox::listBoxItemClicked(int listRow, const juce::MouseEvent& e) {
    const Rows::Place place = find(listRow);
    if (!place.section)
        return;
    if (!place.header) {
        sections->sectionItemClicked(place.section, place.row, e);
        return;
    }
    const SafePointer<HierarchicalListBox> there(this);
    // The model gets the click first and can claim it by returning true. It may also destroy this
    // list box, so there is tested before any member is used again.
    if (sections->sectionHeaderClicked(place.section, e) || !there)
        return;
    // A click at x 17 opens or closes the section; from 18 on, the rest of the header, not just
    // the words, switches between more and less.
    if (e.x <= 17)
        toggleHeaderOpen(place.section);
    else if (sections->sectionShowsMoreOrLess(place.section))
        toggleMoreOrLess(place.section);
}

void HierarchicalListBox::listBoxItemDoubleClicked(int listRow, const juce::MouseEvent& e) {
    const Rows::Place place = find(listRow);
    // Tested first because a header's place has a section too.
    if (place.header)
        toggleHeaderOpen(place.section);
    else if (place.section)
        sections->sectionItemDoubleClicked(place.section, place.row, e);
}

// --- What rows show

juce::Component* HierarchicalListBox::refreshComponentForRow(int listRow, bool selected,
                                                             juce::Component* existing) {
    const Rows::Place place = find(listRow);
    if (place.section && !place.header)
        return sections->refreshComponentForSectionRow(place.section, place.row, selected,
                                                       existing);
    // Row components are reused as the list scrolls, so one made for an item must go when its row
    // becomes a header or falls outside the sections.
    delete existing;
    return nullptr;
}

void HierarchicalListBox::paintListBoxItem(int listRow, juce::Graphics& g, int width, int height,
                                           bool selected) {
    const Rows::Place place = find(listRow);
    if (place.header)
        paintHeader(place.section, g, width, height, selected);
    else if (place.section)
        paintItem(place.section, place.row, g, width, height, selected);
}

void HierarchicalListBox::paintHeader(void* section, juce::Graphics& g, int width, int height,
                                      bool selected) {
    if (sections->paintSectionHeader(section, g, width, height, selected))
        return;
    const bool open = sections->isSectionOpen(section);
    // The background shows selection only for a selectable header, while the triangle and text
    // colour get the plain flag.
    g.fillAll(sections->getSectionHeaderBackgroundColour(
        section, selected && sections->sectionHeaderIsSelectable(section)));
    sections->drawDisclosureTriangle(section, g, width, height, open, selected, false);

    const juce::Font font = sections->getSectionHeaderFont(section);
    // Set before drawMoreOrLess, which measures its text with the font of g.
    g.setFont(font);
    g.setColour(sections->getSectionHeaderTextColour(section, selected));
    juce::String title = sections->getSectionHeaderName(section);
    if (sections->getSectionHeaderShowItemCount(section))
        title << " (" << sections->getNumRowsForSection(section) << ")";
    const int room = width - 26;
    g.drawText(title, 26, 0, room, height, juce::Justification::centredLeft, true);
    // With width 226 the room is 200; a title 120 wide leaves 80, so a text of 79 is drawn and one
    // of 80 is left out.
    if (open && sections->sectionShowsMoreOrLess(section) &&
        font.getStringWidth(sections->getSectionHeaderShowMoreText(section)) <
            room - font.getStringWidth(title))
        sections->drawMoreOrLess(section, g, width, height);
}

void HierarchicalListBox::paintItem(void* section, int row, juce::Graphics& g, int width,
                                    int height, bool selected) {
    if (sections->paintSectionRowItem(section, row, g, width, height, selected))
        return;
    g.fillAll(sections->getSectionItemBackgroundColour(section, row, selected));
    juce::Image icon;
    juce::String text, detail;
    sections->getSectionItem(section, row, icon, nullptr, text, detail);
    // Drawn at its own size. The text starts at 36 with or without an icon, so items line up.
    if (icon.isValid())
        g.drawImageAt(icon, 16, 4);

    const juce::Font font = sections->getSectionItemFont(section, row), bold = font.boldened();
    g.setColour(sections->getSectionItemTextColour(section, row, selected));
    g.setFont(bold);
    g.drawText(text, 36, 0, width - 36, height, juce::Justification::centredLeft, true);
    if (detail.isNotEmpty()) {
        // Measured in bold, as the text was drawn: a text 100 wide puts the detail at 136, and its
        // leading space makes the gap.
        const int x = 36 + bold.getStringWidth(text);
        g.setFont(font);
        g.drawText(" " + detail, x, 0, width - x, height, juce::Justification::centredLeft, true);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
