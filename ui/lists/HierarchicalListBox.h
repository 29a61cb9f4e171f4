// A list of one column whose rows stand in sections, which the user opens and closes. It asks its
// model for everything, and keeps nothing of its own.
//
// After a change of the model its owner calls updateContent(). The model outlives the list.
#pragma once

#include "ui/lists/SectionedRows.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <vector>

// Rows count within their section; -1 is its header.
class HierarchicalListBoxModel {
public:
    virtual ~HierarchicalListBoxModel() = default;

    // Sections
    virtual int getNumSections() { return 0; }
    virtual void* getSectionAtIndex(int) { return nullptr; }
    virtual bool sectionHeaderIsSelectable(void*) { return false; }
    virtual bool isSectionOpen(void*) { return false; }
    virtual void sectionSetOpen(void*, bool) {}
    virtual bool sectionShowsAll(void*) { return false; }
    virtual void sectionSetShowsAll(void*, bool) {}
    virtual bool isSectionHeaderVisible(void*) { return false; }
    virtual void topWasSelected() {} // what stands above the list, such as a field
    virtual int getNumRowsForSection(void*) { return 0; }
    virtual bool sectionShowsMoreOrLess(void* section);

    // Texts, fonts and images
    virtual juce::String getSectionHeaderName(void*) { return {}; }
    // A long section shows its first rows only, until the user asks for more. 0: all of them.
    virtual int getSectionDefaultShowingItemCount(void*) { return 20; }
    virtual juce::String getSectionHeaderShowMoreText(void* section);
    virtual bool getSectionHeaderShowItemCount(void*) { return true; }
    virtual juce::Image getSectionHeaderIcon(void*) { return {}; }
    virtual juce::Font getSectionHeaderFont(void* section);
    virtual void getSectionItem(void* section, int row, juce::Image& icon, juce::Image* secondIcon,
                                juce::String& text, juce::String& detail);
    virtual juce::Font getSectionItemFont(void* section, int row);

    // What the user did
    virtual void sectionOpeningChanged(void*) {}
    virtual void sectionShowingAllChanged(void*) {}
    virtual void sectionItemSelected(void*, int) {}
    virtual void sectionItemClicked(void*, int, const juce::MouseEvent&) {}
    virtual void sectionItemDoubleClicked(void*, int, const juce::MouseEvent&) {}
    virtual void sectionHeaderSelected(void*) {}
    // True: the click doesn't open the section or show more of it.
    virtual bool sectionHeaderClicked(void*, const juce::MouseEvent&) { return false; }
    virtual bool sectionHeaderDoubleClicked(void*, const juce::MouseEvent&) { return false; }
    // The list is still at work: a model that wants to close it does so later.
    virtual void selectedRowsChangedInSection(void*, int) {}

    // Painting. True: the row is painted, and the list adds nothing.
    virtual bool paintSectionRowItem(void*, int, juce::Graphics&, int, int, bool) { return false; }
    virtual bool paintSectionHeader(void*, juce::Graphics&, int, int, bool) { return false; }
    virtual void drawDisclosureTriangle(void* section, juce::Graphics& g, int width, int height,
                                        bool open, bool selected, bool);
    virtual void drawMoreOrLess(void* section, juce::Graphics& g, int width, int height);
    // Gets what the row shows now, or null. It returns that, or deletes it and returns another.
    virtual juce::Component* refreshComponentForSectionRow(void* section, int row, bool selected,
                                                           juce::Component* existing);
    virtual juce::Colour getSectionHeaderBackgroundColour(void* section, bool selected);
    virtual juce::Colour getSectionHeaderTextColour(void* section, bool selected);
    virtual juce::Colour getSectionItemTextColour(void* section, int row, bool selected);
    virtual juce::Colour getSectionItemBackgroundColour(void* section, int row, bool selected);
    virtual int getRowHeight() { return 20; }

    // Keys. The section is null when the row stands in none.
    virtual bool otherKeyPressed(const juce::KeyPress&, int) { return false; }
    virtual void deleteKeyPressed(void*, int) {}
    virtual void returnKeyPressed(void*, int) {}
    virtual bool getSelectionIsCircular() { return true; }
    virtual bool getTopIsSelectable() { return false; }

    virtual juce::String getSectionDragSourceDescription(void*, juce::SparseSet<int>) { return {}; }
    virtual void paintBackground(juce::Graphics&, int, int, int, int) {}
};

class HierarchicalListBox : public juce::ListBox, public juce::ListBoxModel {
public:
    HierarchicalListBox(const juce::String& name, HierarchicalListBoxModel* model);
    ~HierarchicalListBox() override;

    virtual HierarchicalListBoxModel* getModel() const { return sections; }

    // The section is null for a row that no section has, and `row` is left alone.
    void rowToSectionAndRow(int listRow, void** section, int& row, bool& header) const;
    void sectionAndRowToRow(void* section, int row, int& listRow) const; // 0: there is none
    int sectionRowCount(void* section) const; // in the list, with its header

    void toggleHeaderOpen(void* section);
    void setHeaderOpen(void* section, bool open);
    void toggleMoreOrLess(void* section);
    void scrollToSectionHeader(void* section);

    // To the next row that can be selected. The arrow keys of the list itself stop at each row.
    virtual void selectNext();
    virtual void selectPrevious();
    virtual bool otherKeyPressed(const juce::KeyPress& key, int row);

    // Rows of the list counted within their section. Valid until the next call.
    const juce::SparseSet<int>& transformRows(const juce::SparseSet<int>& rows, void** section);

    int getNumRows() override;
    void paintListBoxItem(int listRow, juce::Graphics& g, int width, int height,
                          bool selected) override;
    juce::Component* refreshComponentForRow(int listRow, bool selected,
                                            juce::Component* existing) override;
    void listBoxItemClicked(int listRow, const juce::MouseEvent& e) override;
    void listBoxItemDoubleClicked(int listRow, const juce::MouseEvent& e) override;
    void deleteKeyPressed(int lastRow) override;
    void returnKeyPressed(int lastRow) override;
    void selectedRowsChanged(int lastRow) override;
    juce::var getDragSourceDescription(const juce::SparseSet<int>& rows) override;

private:
    using Rows = SectionedRows<HierarchicalListBoxModel>;

    Rows::Place find(int listRow) const;
    std::vector<Rows::Place> selectedPlaces() const;
    void showChangedSections(const std::vector<Rows::Place>& selectedBefore);
    void paintHeader(void* section, juce::Graphics& g, int width, int height, bool selected);
    void paintItem(void* section, int row, juce::Graphics& g, int width, int height, bool selected);

    HierarchicalListBoxModel* const sections;
    juce::SparseSet<int> transformed;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(HierarchicalListBox)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
