// A scrolling grid of pictures, or of tiles that their owner paints. The owner supplies them by
// messages ("index" is a long):
//
//     getnumitems              -> long
//     getitem_source           index -> symbol*: a path name, or the name of a file to look for
//     photomanagecontent       -> long: it paints all tiles itself
//     paintphoto               void* view, index, long 0, double width, double height: with the
//                              view's drawing context; also for files that can't be read
//     photomousedown, -up, -drag, -enter, -exit, -move
//                              index, _pt* point, double* width, long* modifiers
//
// The host hears "mouse" (index, long down), and "getdrag" (index, object** dragged). Any of these
// messages may regenerate the grid.
#pragma once

#include "browser/windows/lists/rowgestures.h"
#include "browser/windows/lists/squarecells.h"
#include "browser/windows/lists/thumbnails.h"

#include <memory>
#include <vector>

class PhotoGridContentComponent;

class PhotoComponent : public juce::Component, public juce::TooltipClient {
public:
    PhotoComponent(PhotoGridContentComponent& grid, int newIndex, const std::string& file,
                   t_pathid inFolder);

    void mouseMove(const juce::MouseEvent& e) override;
    void mouseEnter(const juce::MouseEvent&) override { arrival.enter(); }
    void mouseExit(const juce::MouseEvent& e) override;
    void mouseDown(const juce::MouseEvent& e) override;
    void mouseDrag(const juce::MouseEvent& e) override;
    void mouseUp(const juce::MouseEvent& e) override;
    void paint(juce::Graphics& g) override;
    juce::String getTooltip() override { return juce::String::fromUTF8(filename.c_str()); }
    void updateTooltipBounds(const juce::String& text, juce::Point<int> mouse,
                             juce::Rectangle<int> area, juce::Rectangle<int>& bounds) override;

private:
    bool tellOwner(const char* message, const juce::MouseEvent& e); // false: the tile is gone

    PhotoGridContentComponent& content;
    int index;
    const std::string filename; // empty: the owner paints the tile
    const t_pathid folder;
    Thumbnail thumbnail{*this};
    MouseArrival arrival;
    double paintedWidth = 0; // by the owner
    bool dragStarted = false;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(PhotoComponent)
};

class PhotoGridContentComponent : public juce::Component {
public:
    PhotoGridContentComponent(void* toTell, void* supplier, void* patcherView)
        : host(toTell), owner(supplier), view(patcherView) {}

    PhotoComponent& addItem(const std::string& filename, t_pathid folder);
    void setSelected(int index);
    int getSelected() const { return selected; }
    void handleMouse(int index, bool down);
    void layOut(const juce::Viewport& grid);
    void paint(juce::Graphics& g) override;

    void* const host;
    void* const owner; // or null
    void* const view;
    std::vector<std::unique_ptr<PhotoComponent>> tiles;

private:
    int selected = -1;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(PhotoGridContentComponent)
};

class PhotoGridComponent : public juce::Viewport {
public:
    PhotoGridComponent(void* host, void* owner, void* view);

    void regenerateContent();
    void resized() override;

    PhotoGridContentComponent& content;

private:
    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(PhotoGridComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
