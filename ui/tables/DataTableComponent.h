// What a cell shows instead of a plain text: a check box, a text to edit, a slider, a colour or a
// menu. It belongs to a row of the table and reads its value anew whenever that row is refreshed.
//
// Everything that it tells the data view may end with the row, the table or the view gone: look at
// `owner`, and keep a SafePointer to the cell.
#pragma once

#include "ui/tables/DataViewComponent.h"

class DataTableComponent : public juce::Component, public juce::TooltipClient {
public:
    DataTableComponent(DataViewComponent* view, long cellOptions, symbol* cellArgument);
    ~DataTableComponent() override;

    static DataTableComponent* make(DataViewComponent* view, long kind, long options,
                                    symbol* argument); // null for no kind
    // False once its client answers otherwise for the cell than when it was made.
    bool isStill(long wantedKind, long wantedOptions, const symbol* wantedArgument) const {
        return kind == wantedKind && options == wantedOptions && argument == wantedArgument;
    }

    void show(const DataViewCell& shownCell); // with its reference
    const DataViewCell& getCell() const { return cell; }

    void refresh(); // reads the value. The table, and so the cell, stays as it is meanwhile
    virtual bool returnKeyPressed() { return false; }
    virtual void changeValue(const juce::String&) {}
    virtual void edit() {}
    virtual bool isEditing() { return false; }
    virtual juce::TextEditor* getTextEditor() { return nullptr; } // while it is edited
    virtual bool shouldNotPaint() { return false; }
    virtual void notifyDrag() {} // the mouse was held down for a while
    virtual void ownerClosing(bool) {}
    void notifyClicked();
    void notifyContextualClicked();

    void mouseEnter(const juce::MouseEvent& e) override;
    void mouseExit(const juce::MouseEvent& e) override;
    void paint(juce::Graphics& g) final;
    juce::String getTooltip() override; // the client's

    // A click that closes an editor opens no menu.
    void labelWentAway() { editorGone = juce::Time::getMillisecondCounter(); }
    bool labelJustWentAway() const { return juce::Time::getMillisecondCounter() - editorGone < 50; }

protected:
    virtual void setState() = 0;
    virtual void paintCell(juce::Graphics&) {}

    // Of the screen, so that the menu's selected item lies over the cell.
    juce::Rectangle<int> getMenuBounds(int selectedIndex, int xOffset, int headerCount) const;
    void drawArrows(juce::Graphics& g, double x) const;
    // One menu at a time; 0 when nothing was chosen or the view has gone.
    int showMenu(juce::PopupMenu& menu, juce::Rectangle<int> screenBounds);

    // Runs the change between its begin and its end. False when the view went meanwhile.
    template <class Change> bool change(Change changes) {
        const SafePointer<DataViewComponent> view(owner);
        const DataViewCell place = cell;
        if (view)
            view->notifyBeginChange(place);
        if (view)
            changes(*view, place);
        if (view)
            view->notifyEndChange(place);
        return view != nullptr;
    }

    const SafePointer<DataViewComponent> owner;
    DataViewCell cell;
    const long options;
    symbol* const argument;

private:
    class ChildMouse; // over a child the mouse is over the cell, too

    long kind = JCOLUMN_COMPONENT_NONE;
    std::unique_ptr<ChildMouse> childMouse;
    juce::uint32 editorGone;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(DataTableComponent)
};

// As cells show it: symbols without quotes. Empty for no atoms.
juce::String cell_text(long count, const atom* value);

DataTableComponent* new_checkbox_cell(DataViewComponent* owner, long options, symbol* argument);
DataTableComponent* new_text_cell(DataViewComponent* owner, long options, symbol* argument);
DataTableComponent* new_slider_cell(DataViewComponent* owner, long options, symbol* argument);
DataTableComponent* new_color_cell(DataViewComponent* owner, long options, symbol* argument);
DataTableComponent* new_menu_cell(DataViewComponent* owner, long options, symbol* argument);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
