// The rows of a store that pass the filters, with their measured sizes.
//
// It works for an owner, the list's box, and asks it for colours by messages: "background",
// "textcolor", "name_textcolor". The owner hears "selectionchanged", "contextmenu",
// "rowdoubleclicked" and "tinge". Each row is measured once, and again with another font.
#pragma once

#include "ui/console/EventViewerModel.h"
#include "ui/console/poststore.h"

#include <unordered_map>
#include <vector>

class ZubWindowEventViewerModel : public EventViewerModel {
public:
    ZubWindowEventViewerModel(Poststore& poststore, object* owner); // both outlive it
    ~ZubWindowEventViewerModel() override;

    int getNumRows() override { return cachednumrows = (int)shown.size(); }
    int getCachedNumRows() const override { return cachednumrows; }
    RowData getDataForRow(int row) const override;
    juce::int64 getBadgeForRow(int row) const override;
    int getLinesForRow(int row) const override;
    int getTextWidth(int row) const override;

    juce::Colour getBackgroundRowColor(int row) const override;
    juce::Colour getSelectedBackgroundRowColor(int row) const override;
    juce::Colour getBackgroundColor() const override;
    juce::Colour getTextRowColor(int row) const override;
    juce::Colour getObjectTextColor(int row, bool highlighted) const override;

    void updateData() override { filterChanged(); }
    juce::Font getFont() const override { return font; }
    void setFont(const juce::Font& next) override;
    bool setDestinationWidth(int width) override;
    void recalculateLastRow() override;

    bool getShowTimes() const override { return showtimes; }
    float getTimeStampWidth() const override { return timestampwidth; }
    juce::String getTimeStampForRow(int row) const override;

    void selectionChanged() override;
    void rowClicked(int row, const juce::MouseEvent& event) override;
    void nameClicked(int row) override;
    void rowDoubleClicked(int row) override;
    void deletePressed() override;
    void mouseIsOverRow(int row) override;
    void openFiles(const juce::StringArray& files) override;

    // What is shown. A text between slashes is a pattern. Rows of what isn't there any more pass no
    // filter of objects.
    void setTextFilter(const juce::String& text);
    void clearFilterList();
    void filterChanged(); // after the members below were set
    bool performFilter(const Postrow& row) const;
    void setShowTimes(bool on);

    int kindfilter = -1; // only this kind; -1: all
    std::vector<object*> patcherfilter, referentfilter, devicefilter;
    std::vector<symbol*> classfilter;
    object* onlypatcher = nullptr; // besides the others

    void addNewRows();   // that the store got since the last time
    void rowsHaveGone(); // from the store; they are still in memory
    const Postrow* getRow(int row) const {
        return row >= 0 && row < (int)shown.size() ? shown[(size_t)row] : nullptr;
    }

private:
    struct PRCache {
        float titlewidth = 0; // of the badge and the poster's name
        int textwidth = 0;    // of the widest line
        int lines = 0;        // when there is room for that
    };

    void add(const Postrow* row);
    PRCache measure(const Postrow& row);
    const PRCache& getMeasurement(const Postrow* row);
    int calculateRowLines(const Postrow& row, const PRCache& cache) const;
    int getMargin() const;
    void widthChanged();
    bool matches(const juce::String& text) const;

    Poststore& store;
    object* const owner;
    std::vector<const Postrow*> shown;
    std::vector<int> lines; // of each
    std::unordered_map<const Postrow*, PRCache> measurements;
    std::unordered_map<const symbol*, float> namewidths;
    juce::Font font;
    float charwidth = 0;     // of each character; 0: they differ
    size_t appliedcount = 0; // rows of the store that the filters have seen
    juce::String textfilter;
    object* regex = nullptr;
    int cachednumrows = 0;
    int destinationwidth = 0;
    bool showtimes = false;
    float timestampwidth = 0;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(ZubWindowEventViewerModel)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
