// What surrounds the canvas in a window. From the outside in: toolbars, the bars above (errors,
// search), the sidebar on the right, tabs, and the canvas. The view owns it and deletes it before
// its canvas.
//
// A view answers with it to "getframecomponent" and "getcomponent"; one without a frame answers
// null and its canvas. A page of the sidebar has a frame of its own, for its toolbars.
#pragma once

#include "zub/base.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <array>
#include <memory>

struct _patcherview;
class PatcherToolbarItemComponent;
class SidebarComponent;

class PatcherFrameComponent : public juce::Component, private juce::Timer {
public:
    explicit PatcherFrameComponent(_patcherview* patcherview);
    ~PatcherFrameComponent() override;

    _patcherview* getView() const { return view; }

    // Exact inverses of each other: windows are sized with them, and would creep otherwise.
    juce::Rectangle<int>
    getBoundsForPatcherComponentBounds(juce::Rectangle<int> canvasBounds) const;
    juce::Rectangle<int>
    getPatcherComponentBoundsForPatcherFrameComponentBounds(juce::Rectangle<int> bounds) const;
    // Where the canvas would be without the sidebar and the bars above, which a window that opens
    // doesn't have yet.
    juce::Rectangle<int> getBareCanvasBounds(juce::Rectangle<int> bounds) const;
    juce::Rectangle<int> getBoundsForBareCanvas(juce::Rectangle<int> canvasBounds) const;

    // --- Bars above the canvas, from the top down

    enum Bar { errorBar, findBar, numBars };

    // The frame owns the bar, and makes it as wide as there is room; its height stays. Null takes
    // it away. What the canvas shows keeps its place on the screen, so while a mouse button is down
    // all this waits.
    void setBar(Bar place, std::unique_ptr<juce::Component> bar);
    juce::Component* getBar(Bar place) const { return bars[place].get(); } // or null

    // Null when no toolbar shows the command.
    PatcherToolbarItemComponent* getToolbarItemForCommand(symbol* command) const;
    // A field beside the toolbar button that asked for a name; the client hears what is typed.
    void showSaveByName(object* client);

    // --- The sidebar

    // Shows the view in it, and opens it when it is closed. The page belongs to whoever made it.
    void openSidebar(_patcherview* page);
    void closeSidebar();
    _patcherview* getSidebarPage() const; // or null
    int getDrawerWidth() const;           // with the divider; 0 when closed
    void setSidebarWidth(int width);      // without it, as far as there is room

    void resized() override;
    void paint(juce::Graphics& g) override;

private:
    juce::BorderSize<int> getBareBorder() const; // pinned toolbars and tabs
    juce::BorderSize<int> getBorder() const;
    void layOut();
    void growWindow(int width);
    void shrinkWindow();
    void timerCallback() override; // a mouse button was down

    _patcherview* const view;
    std::array<std::unique_ptr<juce::Component>, numBars> bars;
    int heightAbove = 0; // of the bars, as the canvas lies now
    std::unique_ptr<SidebarComponent> sidebar;
    int grown = 0; // by how much the window did for the sidebar...
    int grownTo = 0;
    bool ownSpan = false; // the view scrolls farther, so that boxes stay where they are

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(PatcherFrameComponent)
};
