// What a list of the console's rows shows, and who hears of what is done in it.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class EventViewerModel {
public:
    struct RowData {
        juce::String devicename, refname, text; // names may be empty
    };

    virtual ~EventViewerModel() = default;

    virtual int getNumRows() = 0;
    virtual int getCachedNumRows() const = 0; // as the last call of getNumRows answered
    virtual RowData getDataForRow(int row) const = 0;
    virtual juce::int64 getBadgeForRow(int row) const = 0; // 0: none
    virtual int getLinesForRow(int row) const = 0;
    virtual int getTextWidth(int row) const = 0; // where the text is broken

    virtual juce::Colour getBackgroundRowColor(int row) const = 0; // also for rows behind the last
    virtual juce::Colour getSelectedBackgroundRowColor(int row) const = 0;
    virtual juce::Colour getBackgroundColor() const = 0;
    virtual juce::Colour getTextRowColor(int row) const = 0;
    virtual juce::Colour getObjectTextColor(int row, bool highlighted) const = 0;

    virtual void updateData() = 0; // chooses the rows anew
    virtual juce::Font getFont() const = 0;
    virtual void setFont(const juce::Font& font) = 0;
    virtual bool setDestinationWidth(int width) = 0; // of a row; false: it has that already
    virtual void recalculateLastRow() = 0;

    virtual bool getShowTimes() const = 0;
    virtual float getTimeStampWidth() const = 0;
    virtual juce::String getTimeStampForRow(int row) const = 0;

    virtual void selectionChanged() = 0;
    virtual void rowClicked(int row, const juce::MouseEvent& event) = 0;
    virtual void nameClicked(int row) = 0;
    virtual void rowDoubleClicked(int row) = 0;
    virtual void deletePressed() = 0;         // for the selected rows
    virtual void mouseIsOverRow(int row) = 0; // -1: over none
    virtual void openFiles(const juce::StringArray& files) = 0;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
