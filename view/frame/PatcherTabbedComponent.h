// The tabs of a window: its own patcher, and subpatchers that are marked to be shown there. Each
// but the window's own has a second view of its patcher, which lives as long as its entry is listed
// (patcher/views/patchertabs.h). So a tab keeps its scroll place and its focus.
//
// A tab named "?" opens a menu of documentation instead.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <memory>
#include <vector>

class PatcherComponent;
struct _patcherview;
struct patchertabimpl;

class PatcherTabbedComponent : public juce::TabbedComponent, public juce::FocusChangeListener {
public:
    static constexpr int depth = 26;

    explicit PatcherTabbedComponent(_patcherview* windowView);
    ~PatcherTabbedComponent() override;

    void updateTabs(); // as the patcher lists them now

    _patcherview* getCurrentTabPatcherview() const; // the window's own when there is none
    _patcherview* getPatcherviewForTab(int index) const;
    int getIndexForPatcherview(const _patcherview* view) const; // or -1

    void toggleRootTab(); // of the window's own patcher, as a step that can be undone
    void showSeeAlsoMenu(juce::Component& button, const juce::String& name);

    void globalFocusChanged(juce::Component* component) override;
    void paint(juce::Graphics& g) override;
    juce::TabBarButton* createTabButton(const juce::String& name, int index) override;

private:
    class ButtonBar;
    class MouseListener;

    struct TabData {
        TabData(_patcherview* windowView, patchertabimpl* tabEntry);
        ~TabData();                    // closes the view, unless it is the window's own
        _patcherview* getView() const; // null once it is gone

        _patcherview* const window;
        patchertabimpl* const entry;
        SafePointer<PatcherComponent> content; // its canvas
        SafePointer<juce::Component> focused;  // last
        bool pendingFree = false;
    };

    TabData* dataForTab(int index) const;
    void currentTabHasChanged();
    void showCurrentTab();
    void activateCurrentTabPatcherview();
    void showRestOfTabs(juce::Component& button);

    _patcherview* const view;
    std::vector<std::unique_ptr<TabData>> data;
    std::unique_ptr<MouseListener> mouse;
    SafePointer<juce::Component> shown;
    bool updating = false;
    bool menuIsOpen = false;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(PatcherTabbedComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
