// The Fonts window: a family, a typeface and a size. What the user chooses goes to the attributes
// "fontpanelfontname" and "fontpanelfontsize" of the application, where the font panel
// (fontpanel.h) takes it for what is selected.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <functional>
#include <memory>

// The rows of a list are strings, shown as a translator has them.
class StringArrayListBoxModel : public juce::ListBoxModel {
public:
    using Translator = std::function<juce::String(const juce::String&)>;
    using Face = std::function<juce::Font(const juce::String&)>;

    struct Listener {
        virtual ~Listener() = default;
        virtual void onIemSelected(StringArrayListBoxModel&, const juce::String&) = 0;
    };

    explicit StringArrayListBoxModel(juce::ListBox& listBox);
    ~StringArrayListBoxModel() override;

    static juce::String NullTranslator(const juce::String& text) { return text; }

    void setStrings(const juce::StringArray& newStrings, Translator newTranslator);
    void selectRowWithString(const juce::String& text); // nobody hears it
    int findNextRowClosestToString(juce::String prefix) const;
    void addListener(Listener* listener) { listeners.add(listener); }
    void setFace(Face rowFace) { face = std::move(rowFace); } // each row in one of its own

    int getNumRows() override { return strings.size(); }
    void paintListBoxItem(int row, juce::Graphics&, int width, int height, bool selected) override;
    void selectedRowsChanged(int lastRow) override;

private:
    juce::ListBox& list;
    juce::StringArray strings;
    Translator translator = NullTranslator;
    Face face;
    juce::ListenerList<Listener> listeners;
    bool suppressed = false;
};

// Typing the beginning of a row selects it.
class FontPanelListBox : public juce::ListBox {
public:
    FontPanelListBox();
    bool keyPressed(const juce::KeyPress& key) override;
    void focusGained(FocusChangeType cause) override;
    void focusLost(FocusChangeType cause) override;

private:
    juce::String typed;
    juce::uint32 lastKey = 0;
};

class FontPanelSlider : public juce::Slider {
public:
    FontPanelSlider();
    bool keyPressed(const juce::KeyPress& key) override;
    void paint(juce::Graphics& g) override;
    void focusGained(FocusChangeType) override { repaint(); }
    void focusLost(FocusChangeType) override { repaint(); }
};

// The names of all families, which a thread reads, once: the first time the disk may be slow.
class FontNames : private juce::Thread, private juce::AsyncUpdater {
public:
    explicit FontNames(std::function<void()> whenKnown);
    ~FontNames() override;

    juce::StringArray all, fixedWidth; // empty until they are known

    static void find(juce::StringArray& all, juce::StringArray& fixedWidth);

private:
    void run() override;
    void handleAsyncUpdate() override;

    const std::function<void()> known;
    juce::StringArray foundAll, foundFixed; // the thread's
};

class FontPanelComponent : public juce::Component,
                           private StringArrayListBoxModel::Listener,
                           private juce::Slider::Listener,
                           private juce::Label::Listener {
public:
    FontPanelComponent();

    // Shows a font. Empty texts and a size of 0 stand for several.
    void setSelection(const juce::String& family, const juce::String& style, float size,
                      bool fixedWidthOnly);
    void notifyColorThemeChanged();

    void paint(juce::Graphics& g) override;
    void resized() override;
    void enablementChanged() override;
    void lookAndFeelChanged() override { notifyColorThemeChanged(); } // one colour alone, too

private:
    void setFixedWidthOnly(bool on);
    void fillFamilies();
    void handleFontChange(const juce::String& family, const juce::String& style, float size,
                          bool notify);
    juce::String styleWithin(const juce::String& family) const;
    void initColors();
    void onIemSelected(StringArrayListBoxModel& model, const juce::String& text) override;
    void sliderValueChanged(juce::Slider*) override;
    void labelTextChanged(juce::Label*) override;
    void editorShown(juce::Label*, juce::TextEditor& editor) override;

    FontPanelListBox familyList, typefaceList, sizeList;
    StringArrayListBoxModel families{familyList}, typefaces{typefaceList}, sizes{sizeList};
    bool fixedWidthOnly = false;
    juce::StretchableLayoutManager columns;
    juce::Label familyHeading, typefaceHeading, sizeHeading, sizeField;
    FontPanelSlider sizeSlider;
    juce::String currentFamily, currentStyle;
    float currentSize = 0;
    FontNames names{[this] { fillFamilies(); }}; // last: it calls back
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
