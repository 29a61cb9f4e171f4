// What surrounds the canvas in a window. From the outside in: toolbars, the bars above (errors,
// search), the sidebar on the right, tabs, and the canvas. The view owns it and deletes it before
// its canvas.
//
// A view answers with it to "getframecomponent" and "getcomponent"; one without a frame answers
// the nearest one around it and its canvas. A page of the sidebar has a frame of its own, for its
// toolbars.
#pragma once

#include "view/frame/PatcherToolbarComponent.h"
#include "zub/base.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <array>
#include <memory>

struct _patcherview;
class PatcherTabbedComponent;
class SidebarComponent;
class SlidingToolbars;

class PatcherFrameComponent : public juce::Component,
                              public juce::FocusChangeListener,
                              private juce::MenuBarModel::Listener,
                              private juce::AsyncUpdater,
                              private juce::Timer {
public:
    enum Kind { aroundWindow, aroundPage }; // of a sidebar

    PatcherFrameComponent(_patcherview* patcherview, Kind whichKind);
    ~PatcherFrameComponent() override;

    _patcherview* getView() const { return view; }
    _patcherview* getActivePatcherview() const; // of the guest, or of the tab in front
    // A view that lies over the canvas and is worked in instead. Whoever sets it takes it away,
    // with null, before it goes.
    void setGuest(_patcherview* shown);

    // Exact inverses of each other: windows are sized with them, and would creep otherwise.
    juce::Rectangle<int>
    getBoundsForPatcherComponentBounds(juce::Rectangle<int> canvasBounds) const;
    juce::Rectangle<int>
    getPatcherComponentBoundsForPatcherFrameComponentBounds(juce::Rectangle<int> bounds) const;
    // Where the canvas would be without the sidebar and the bars above, which a window that opens
    // doesn't have yet.
    juce::Rectangle<int> getBareCanvasBounds(juce::Rectangle<int> bounds) const;
    juce::Rectangle<int> getBoundsForBareCanvas(juce::Rectangle<int> canvasBounds) const;

    // --- Toolbars. A group names them, and the patcher says which are kept in place.

    void refreshToolbars(); // makes them anew, a little later
    void updateToolbars();  // asks for the state of all items, a little later
    PatcherToolbarComponent* getToolbar(int side) const { return toolbars[(size_t)side].get(); }
    // Null when no toolbar shows the command.
    PatcherToolbarItemComponent* getToolbarItemForCommand(symbol* command) const;
    PatcherToolbarItemComponent* getToolbarItemWithMessage(symbol* message) const; // or null
    bool isPinned(int side) const { return !(unpinned & 1 << side); }
    bool isInPlace(int side) const { return isPinned(side) && !fillsScreen; } // else it slides
    void setPinned(int side, bool on);
    // All toolbars slide then, and the patcher has the whole screen. An open sidebar comes back
    // afterwards, or when somebody asks for it.
    void setFillsScreen(bool fills);
    int getUnpinnedToolbars() const { return unpinned; } // a bit for each side
    SlidingToolbars& getSlidingToolbars() { return *sliding; }
    // What the console has to say: 0 nothing new, 1 lines, -1 errors. Its button shows it.
    void setConsoleNews(int kind);
    int getConsoleNews() const { return consoleNews; }
    void showCaption(const juce::String& text, juce::Rectangle<int> onScreen, int placement);
    void hideCaption();
    // Buttons that come under a mouse that rests, as one was clicked or the sidebar opened, show no
    // caption.
    void noteMouse();
    bool hasMouseMoved() const;

    // Commands of the window go to the view that has the keyboard focus: a page of the sidebar, or
    // the tab in front.
    void updateCommandTarget();
    void setCommandTarget(_patcherview* target);
    void holdCommandTarget(bool isHeld) { targetIsHeld = isHeld; } // the focus doesn't change it

    // --- Bars above the canvas, from the top down

    enum Bar { errorBar, findBar, numBars };

    // The frame owns the bar, and makes it as wide as there is room; its height stays. Null takes
    // it away. What the canvas shows keeps its place on the screen, so while a mouse button is down
    // all this waits.
    void setBar(Bar place, std::unique_ptr<juce::Component> bar);
    juce::Component* getBar(Bar place) const { return bars[place].get(); } // or null

    // A field beside the toolbar button that asked for a name; the client hears what is typed.
    void showSaveByName(object* client);

    // --- Tabs

    void updateTabs();      // as the patcher lists them now
    void updateTabsLater(); // whoever has changed them may still be busy with one
    PatcherTabbedComponent* getTabs() const { return tabs.get(); } // or null

    // --- The sidebar

    // Shows the view in it, and opens it when it is closed. The page belongs to whoever made it.
    void openSidebar(_patcherview* page);
    void closeSidebar();
    _patcherview* getSidebarPage() const; // null when closed, also as long as the screen is filled
    int getDrawerWidth() const;           // with the divider; 0 when closed
    void setSidebarWidth(int width);      // without it, as far as there is room

    void windowIsVisible(bool isVisible); // so are tab and page
    void resized() override;
    void paint(juce::Graphics& g) override;
    void globalFocusChanged(juce::Component* component) override;

private:
    bool hasTabs() const;
    void makeToolbars();
    // Pinned toolbars and tabs: now, or in the window that is no full screen.
    juce::BorderSize<int> getBareBorder(bool ofWindow = false) const;
    juce::BorderSize<int> getBorder(int drawerWidth) const;
    void restSidebar(bool rests);
    int getWantedDrawerWidth() const; // when there is room
    int getDrawerWidthWithin(juce::Rectangle<int> bounds) const;
    juce::Component& getInnermost() const; // tabs, or the canvas
    void layOut();
    struct Room {
        int left, right;
    };
    Room roomBesideWindow() const; // on the screen
    void growWindow(int width);
    void shrinkWindow();
    int getShift() const;
    template <class Change> void keepPlaces(Change change);
    void timerCallback() override; // a mouse button was down
    void handleAsyncUpdate() override;
    void menuBarItemsChanged(juce::MenuBarModel*) override { updateToolbars(); }
    void menuCommandInvoked(juce::MenuBarModel*,
                            const juce::ApplicationCommandTarget::InvocationInfo&) override {}

    _patcherview* const view;
    _patcherview* guest = nullptr;
    const Kind kind;
    std::array<std::unique_ptr<PatcherToolbarComponent>, 4> toolbars;
    std::unique_ptr<SlidingToolbars> sliding;
    int unpinned = 0;
    bool fillsScreen = false;
    object* caption = nullptr;
    juce::Point<int> mouseAtChange{-1, -1};
    int consoleNews = 0;
    bool toolbarsAreOld = false, tabsAreOld = false; // until the next update
    bool targetIsHeld = false;
    std::unique_ptr<PatcherTabbedComponent> tabs;
    std::array<std::unique_ptr<juce::Component>, numBars> bars;
    std::unique_ptr<juce::Component> saveByName; // the last one, which may have faded
    int heightAbove = 0;                         // of the bars, as the canvas lies now
    std::unique_ptr<SidebarComponent> sidebar;
    bool sidebarRests = false; // the screen is the patcher's
    int grown = 0;             // by how much the window did for the sidebar...
    int shifted = 0;           // and how far to the left it had to go for that
    juce::Rectangle<int> grownTo;
    int shrunk = 0, shrunkTo = 0;  // by how much it did afterwards, and to which width
    bool isNew = true;             // until the window appears
    bool keepsCanvasWidth = false; // while the window opens with its sidebar
    int scrolled = 0;              // so that boxes stayed where they were

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(PatcherFrameComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
