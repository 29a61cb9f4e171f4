// The desktop window of a window object, which owns it. It follows the document of the object's
// owner: title, edited mark, colour, file, and the smallest size that its canvas may have.
#pragma once

#include "ui/windows/UnwantedDrops.h"
#include "zub/base.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <optional>

struct _jwind;

class ZubTopLevelWindow : public juce::DocumentWindow,
                          public juce::DragAndDropContainer,
                          public juce::AsyncUpdater,
                          public UnwantedDrops {
public:
    // Applies the limits to the canvas instead of the whole window, when there is a frame around
    // it.
    class PatcherBoundsConstrainer : public juce::ComponentBoundsConstrainer {
    public:
        explicit PatcherBoundsConstrainer(object* owner);

        void checkBounds(juce::Rectangle<int>& bounds, const juce::Rectangle<int>& previous,
                         const juce::Rectangle<int>& limits, bool stretchingTop,
                         bool stretchingLeft, bool stretchingBottom, bool stretchingRight) override;
        // What they come to for a whole window, with its border.
        juce::Rectangle<int> getSmallest(const ZubTopLevelWindow& window) const;
        juce::Rectangle<int> getLargest(const ZubTopLevelWindow& window) const;

    private:
        juce::Rectangle<int> around(const ZubTopLevelWindow& window, int width, int height) const;

        juce::WeakReference<juce::Component> frame;
    };

    ZubTopLevelWindow(_jwind* windowObject, object* owner);
    ~ZubTopLevelWindow() override;

    _jwind* getWindowObject() const { return window; }
    void ownerIsGone() { owner = nullptr; }

    void updateTitle();
    void updateDirty();
    void updateBackgroundColor();
    void updateComponent(); // shows the component that the owner has now
    void updateUserWantsMenu();

    void makeVisible();
    void makeInvisible();
    void place(juce::Rectangle<int> content); // on the screen
    void moveIfOffDisplay();

    void setFloating(bool on) { change(floating, on); }
    void setPlainBorder(bool on) { change(plainBorder, on); }
    void setHUD(bool on) { change(hud, on); }
    void setHasZoomButton(bool on) { change(hasZoomButton, on); }
    void setHasCloseButton(bool on) { change(hasCloseButton, on); }
    void setHasMinimiseButton(bool on) { change(hasMinimiseButton, on); }
    bool isFloating() const { return floating; }
    bool getHasZoomButton() const { return hasZoomButton; }
    bool getHasCloseButton() const { return hasCloseButton; }
    bool getHasMinimiseButton() const { return hasMinimiseButton; }

    // While disabled, changes that need a new desktop window wait; enabling makes one for them all.
    void setRecreateDisabled(bool disabled);

    void setReallyFullScreen(bool on);
    void setTopmost(bool on);
    bool isFullScreen() const; // as the window system has it

    juce::Colour getOwnerBackgroundColor() const; // opaque, unless the window may shine through
    bool canHaveTransparentBackground() const;
    bool externalEditorEnabled() const;

    // Exact inverses of each other.
    juce::Rectangle<int> getContentComponentBoundsForBounds(juce::Rectangle<int> bounds) const;
    juce::Rectangle<int> getBoundsForContentComponentBounds(juce::Rectangle<int> content) const;

    int getDesktopWindowStyleFlags() const override;
    void updateNativeLimits(); // after the constrainer has changed
    void recreateDesktopWindow() override;
    void setName(const juce::String& text) override;
    void closeButtonPressed() override;
    void paint(juce::Graphics&) override {}
    void focusGained(FocusChangeType) override {}
    void focusLost(FocusChangeType) override {}
    void moved() override;
    void resized() override;
    void visibilityChanged() override;
    bool keyPressed(const juce::KeyPress& key) override; // those that no component has
    void broughtToFront() override;
    void fullScreenChanged(bool on) override;
    void activeWindowStatusChanged() override;
    juce::BorderSize<int> getBorderThickness() override { return {}; }
    void handleAsyncUpdate() override { updateBackgroundColor(); }

private:
    void change(bool& flag, bool on);
    void updateLayer(bool isSeen);
    bool isPressed() const;
    juce::Point<int> cascadePlace(int slot);
    juce::Point<int> getCanonicalPosition();
    void leaveCascade();
    void comeBack();
    void comeWithinDisplays();
    bool canBeReached() const;
    void comeBesideCopies();
    void appearHere(); // the window manager's moves follow
    void countPlacement();
    bool isBeingPlaced() const;
    void takeFirstPlace();
    void setProxyIcon();
    bool wantsMenu() const;
    void updateMenuBar();
    int getMenuBarHeight() const;
    void activate(bool isNowActive);

    static constexpr int noSlot = 127;

    _jwind* const window;
    object* owner; // null once it is gone
    PatcherBoundsConstrainer constrainer;
    juce::ComponentBoundsConstrainer nativeLimits; // what the window manager knows of them
    int cascadeSlot = noSlot;
    juce::Point<int> firstPlace;                 // where it was shown
    std::optional<juce::Point<int>> hiddenPlace; // where it is to appear again
    int placementStepsLeft = 0;
    bool editedMark = false;
    bool floating = false;
    bool plainBorder = false;
    bool hud = false;
    bool topmost = false;
    bool reallyFullScreen = false;
    bool hasZoomButton = true, hasCloseButton = true, hasMinimiseButton = true;
    bool recreatePending = false;
    bool recreateDisabled = false;
    bool awaitsRelease = false; // a new desktop window is made when the mouse is released
    bool returning = false;     // it was hidden, and is to appear where it was
    bool ready = false;         // the constructor has run
    int savedTitleBarHeight;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(ZubTopLevelWindow)
};

// Up while a title is set: the menus of the active window needn't be built anew for it.
extern "C" int8_t g_zub_inside_titleset;

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
