// The rows of a lesson list. A click on one opens its lesson.
#pragma once

#include "browser/windows/lessonbrowser/lessonlist.h"
#include "ui/widgets/EmptyMessage.h"

#include <juce_gui_basics/juce_gui_basics.h>

// It is its list's model and also a mouse listener on it, so the mouse handlers below get events
// of the list and its rows as well as its own.
class LessonListComponent : public juce::Component, private juce::ListBoxModel {
public:
    explicit LessonListComponent(lessonlist* ownBox);
    ~LessonListComponent() override;

    void updateList(); // the lessons, or their states, are others
    void repaintRow(int row) { list.repaintRow(row); }
    void goToTop() { list.setVerticalPosition(0); }

    void resized() override;
    // This and the next three only update the hover; mouseUp alone opens a lesson.
    void mouseMove(const juce::MouseEvent& event) override { handleMouse(event); }
    void mouseEnter(const juce::MouseEvent& event) override { handleMouse(event); }
    void mouseExit(const juce::MouseEvent& event) override { handleMouse(event); }
    void mouseDown(const juce::MouseEvent& event) override { handleMouse(event); }
    void mouseUp(const juce::MouseEvent& event) override;

private:
    // Counted anew at each call, so it can differ from what the list last took over in updateList.
    int getNumRows() override { return (int)lessonlist_lessons(box).size(); }
    void paintListBoxItem(int row, juce::Graphics& g, int width, int height, bool) override;
    juce::String getNameForRow(int row) override;
    void handleMouse(const juce::MouseEvent& event);

    // Not owned. It supplies the lessons and receives the clicks.
    lessonlist* const box;
    juce::ListBox list;
    EmptyMessage empty;
    // -1 when the mouse is over no row.
    int hoveredRow = -1;
    // Concerns hoveredRow, and is false when there is none.
    bool isOverButton = false;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(LessonListComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
