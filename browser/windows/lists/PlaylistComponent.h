// A list of items that an object, the client, counts, paints and hears of. Messages to it ("index"
// is a long; "mouse" stands for _pt* point, double* width, long* modifiers, with the point in the
// item and the width that it was painted at):
//
//     getnumitems              -> long
//     paintitem                void* view, index, long index, double width, double height: with the
//                              view's drawing context
//     itemmousedown, itemmouseup, itemmouseenter, itemmousemove, itemmouseexit, itemdragged,
//     itemclicked, itemdoubleclicked
//                              index, mouse; "itemdragged" with the point in the whole list
//     wantsmouseclick, wantsmousedrag
//                              index, mouse -> long: it selects nothing, drags nothing away
//     itemselected             index, or 0 when an item isn't selected any more
//     getitemhint              index, const char** text
//     getcontextualmenu        index, long* count, symbol*** items, freed here with sysmem_freeptr
//     contextualmenuresult     index, long item from 0
//     getdragdescription       index, symbol** name, symbol** role -> long: it can be dragged. The
//                              client gets the role as its "dragrole" and the message "setname"
//     candropfiles             index, long count, atom* files -> long
//     dropfiles                position, long onitem, long count, atom* files -> long: items
//                              changed
//     acceptsdrag              _jdrag* drag, void* view -> long; then "dragdrop" (drag, view,
//                              source component, x, y)
//     item_acceptsdrag         0, 0, _jdrag* drag -> long; then "item_dragdrop" (onitem, position,
//                              drag) -> long: items changed
//
// Any of them may regenerate the list. The background is the client's "bgcolor", the lines are in
// its "elementcolor".
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <memory>
#include <optional>

class PlaylistItem;

class PlaylistComponent : public juce::Component {
public:
    // The drag list is who made it.
    PlaylistComponent(void* patcherView, void* dragList, void* toAsk);
    ~PlaylistComponent() override;

    PlaylistItem& getRoot() { return *root; }
    void regenerateTree();
    void repaintItem(int index);
    void showTreeView();
    void setRowHeight(double height); // at least 1
    double getRowHeight() const { return rowHeight; }
    void setBackground(juce::Colour color); // instead of the client's

    void paint(juce::Graphics& g) override;
    void resized() override;
    void lookAndFeelChanged() override; // the theme
    bool keyPressed(const juce::KeyPress&) override { return false; }

    void* const view;
    void* const client;

private:
    const std::unique_ptr<PlaylistItem> root;
    std::unique_ptr<juce::TreeView> tree; // goes first
    double rowHeight = 30;
    std::optional<juce::Colour> background;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(PlaylistComponent)
};

class PlaylistItem : public juce::TreeViewItem {
public:
    PlaylistItem(PlaylistComponent& list, int itemIndex) : owner(list), index(itemIndex) {}

    bool mightContainSubItems() override { return false; }
    int getItemHeight() const override { return juce::roundToInt(owner.getRowHeight()); }
    void paintItem(juce::Graphics& g, int width, int height) override;
    std::unique_ptr<juce::Component> createItemComponent() override;
    void itemSelectionChanged(bool isNowSelected) override;
    juce::String getTooltip() override;
    juce::var getDragSourceDescription() override;

    bool isInterestedInFileDrag(const juce::StringArray& files) override;
    void filesDropped(const juce::StringArray& files, int position) override;
    bool isInterestedInDragSource(const juce::DragAndDropTarget::SourceDetails& details) override;
    void itemDropped(const juce::DragAndDropTarget::SourceDetails& details, int position) override;

    // Answers what the client does.
    long tell(const char* message, const juce::MouseEvent& e);
    void itemClicked(const juce::MouseEvent& e) override;
    void itemDoubleClicked(const juce::MouseEvent& e) override;

protected:
    PlaylistComponent& owner;
    const int index; // -1: the root

private:
    double paintedWidth = 0;
    bool acceptedByClient = false; // the drag that is over it

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(PlaylistItem)
};

// Holds the others, and takes what is dropped between them.
class PlaylistRootItem : public PlaylistItem {
public:
    explicit PlaylistRootItem(PlaylistComponent& list) : PlaylistItem(list, -1) {}

    bool mightContainSubItems() override { return true; }
    int getItemHeight() const override { return 0; }
    void paintItem(juce::Graphics&, int, int) override {}
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
