// The list below a box while its text is typed: names that go on like the text, then what the named
// object takes. It never has the focus; the editor hands it some keys.
//
// No row is chosen at first, so that Return keeps what was typed. Taking a row changes the text,
// which may free the box, and this list with it.
#pragma once

#include "zub/base.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <map>
#include <vector>

class BoxComponent;
class TextfieldTextEditor;

class AutoCompletionComponent : public juce::Component, private juce::ComponentMovementWatcher {
public:
    // The client answers "autocompletion_query" and its like. The margin lies between the text and
    // the lower edge of the box, in canvas units.
    AutoCompletionComponent(BoxComponent& boxComponent, TextfieldTextEditor& textEditor,
                            void* completionClient, double bottomMargin);

    bool listBoxVisible() const { return isOnDesktop() && !rows.empty(); }
    // False when the list only shows that the object exists whose whole name is typed: Tab and
    // Escape don't mean the list then.
    bool offersMore() const { return listBoxVisible() && (!complete || chosen >= 0); }
    bool handleSpaceBar();
    void notifyKeyPressed(const juce::KeyPress& key); // up, down, Tab and Escape
    void notifyMouseDown();
    void notifyTextChanged();
    void tryToComplete(bool takeOnlyMatch); // opens the list
    juce::String getActualText() const;     // with the chosen row in it; empty when none is

    int getNumRows() const { return (int)rows.size(); }
    const symbol* getRowName(int row) const { return rows[(size_t)row].name; }
    int getChosenRow() const { return chosen; }

    void paint(juce::Graphics& g) override;
    void mouseMove(const juce::MouseEvent& event) override;
    void mouseExit(const juce::MouseEvent& event) override;
    void mouseUp(const juce::MouseEvent& event) override;
    void mouseWheelMove(const juce::MouseEvent& event,
                        const juce::MouseWheelDetails& wheel) override;

private:
    struct Row {
        symbol *name, *kind;
        juce::String digest;
        int64_t typed; // higher: later; 0: never
    };
    struct Replaced {
        juce::String text;
        int caret;
    };

    void update();
    void findNames(const juce::String& text);
    void addNames(const std::string& text, long kind);
    void findAttributes(symbol* classname, const juce::String& word);
    void describeArguments(symbol* classname, int index);
    Replaced replaced(const Row& row) const;
    void take(int row);
    void choose(int row);
    void close();
    void place();
    void componentMovedOrResized(juce::Component& c, bool moved, bool resized) override;
    void componentMovedOrResized(bool, bool) override {}
    void componentPeerChanged() override {}
    using ComponentMovementWatcher::componentVisibilityChanged;
    void componentVisibilityChanged() override {}
    int rowAt(const juce::MouseEvent& event) const;
    const juce::Image& iconOf(const Row& row);

    BoxComponent& box;
    TextfieldTextEditor& editor;
    void* const client;
    const double margin;
    std::vector<Row> rows;
    juce::Point<int> textPlace;  // on the screen, when the list was put there
    juce::AttributedString hint; // below the rows: the arguments
    juce::Range<int> word;       // of the text that a row replaces; empty: the name
    bool complete = false;       // the only row is what is typed
    int chosen = -1, touched = -1, first = 0;
    bool closed = false; // by the user, for this name
    bool taking = false;
    std::map<symbol*, juce::Image> icons; // by kind

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(AutoCompletionComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
