// What the boxes that list objects and files by category have in common: "querylist", "refbar" and
// "obc".
#pragma once

#include "browser/reference/objectinfo.h"
#include "ui/lists/HierarchicalListBox.h"
#include "ui/widgets/EmptyMessage.h"

#include <memory>
#include <vector>

struct infosection {
    symbol* title;
    std::vector<objectinfo*> shown{}; // which somebody else owns
    bool open = true, showsall = false;
};

// The sections are infosections, or begin with one.
class InfoListModel : public HierarchicalListBoxModel {
public:
    bool isSectionOpen(void* section) override;
    void sectionSetOpen(void* section, bool open) override;
    bool sectionShowsAll(void* section) override;
    void sectionSetShowsAll(void* section, bool all) override;
    bool isSectionHeaderVisible(void* section) override;
    int getNumRowsForSection(void* section) override;
    juce::String getSectionHeaderName(void* section) override;
    int getSectionDefaultShowingItemCount(void*) override { return 10; }
    int getRowHeight() override { return 22; }
    bool getSelectionIsCircular() override { return false; }
    void getSectionItem(void* section, int row, juce::Image& icon, juce::Image*, juce::String& text,
                        juce::String& detail) override;
    juce::String getSectionDragSourceDescription(void* section, juce::SparseSet<int> rows) override;
    bool paintSectionRowItem(void* section, int row, juce::Graphics& g, int width, int height,
                             bool selected) override;

    // What the user clicked last, whatever has become of its row.
    virtual bool isChosen(void* section, const objectinfo* item) const = 0;
    static objectinfo* itemAt(void* section, int row); // or null

protected:
    static struct _jdrag* newDragOf(void* section, int row); // or null
    // With `count` behind its name, and the toggle for more when there is room for it.
    bool paintCountedHeader(void* section, juce::Graphics& g, int width, int height, bool selected,
                            const juce::String& count, bool showToggle);
};

class InfoListComponent : public juce::Component {
public:
    explicit InfoListComponent(std::unique_ptr<InfoListModel> shown);
    void resized() override;

    void update();
    // The same, and says why nothing is there: nothing is called `searched`, or the other text.
    void update(const char* searched, const char* otherwise, const char* action = "",
                std::function<void()> onAction = {});

private:
    void selectChosen();

    const std::unique_ptr<InfoListModel> model;

public:
    HierarchicalListBox list;

private:
    EmptyMessage message;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(InfoListComponent)
};

// For "getcategories": an array of the names, which the caller frees.
void give_names(const std::vector<symbol*>& names, long* count, symbol*** array);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
