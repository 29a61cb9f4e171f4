// The pictures of a "photogrid" box. Each grid has tiles of its own; the pictures on them are kept
// for all grids (thumbnails.h).
//
// Whatever a tile tells the box may end with the tile, the grid and the box gone.
#pragma once

#include "browser/windows/lists/rowgestures.h"
#include "browser/windows/lists/squarecells.h"
#include "browser/windows/lists/thumbnails.h"
#include "ui/DrawableRemapper.h"
#include "zub/jgraphics.h"

#include <memory>
#include <optional>
#include <string>
#include <vector>

struct _photogrid2;
class PhotoGrid2ContentComponent;

class Photo2Component : public juce::Component, private juce::Timer {
public:
    Photo2Component(PhotoGrid2ContentComponent& content, int newIndex, const std::string& file,
                    t_pathid inFolder);

    const std::string& getFilename() const { return filename; }
    t_pathid getFolder() const { return folder; }
    void endPreview();          // another tile plays
    void renewThumbnail();      // the box wants another look
    juce::Image getDragImage(); // square, without a frame

    void mouseMove(const juce::MouseEvent& event) override;
    void mouseEnter(const juce::MouseEvent& event) override;
    void mouseExit(const juce::MouseEvent& event) override;
    void mouseDown(const juce::MouseEvent& event) override;
    void mouseDrag(const juce::MouseEvent& event) override;
    void mouseUp(const juce::MouseEvent& event) override;
    void paint(juce::Graphics& g) override;

private:
    void timerCallback() override;
    void setOverButton(juce::Point<int> place);
    void fade(float step);
    void play(bool on);

    void makeThumbnail();
    symbol* getKind() const;
    juce::Image getImage(); // from the supplier or the snippet, now
    ThumbnailLook getLook() const;

    void paintVector(juce::Graphics& g);
    void paintPlaceholder(juce::Graphics& g);
    void drawTitle(juce::Graphics& g, juce::Colour color);
    void drawPlayPause(juce::Graphics& g) const;

    PhotoGrid2ContentComponent& owner;
    int index;
    const std::string filename; // without its folder
    const t_pathid folder;
    const bool vector;
    const bool previewEnabled;
    Thumbnail thumbnail{*this};
    MouseArrival arrival;
    bool dragStarted = false, hovered = false, overButton = false;
    bool previewStarted = false, playing = false;
    float overlayAlpha = 0, overlayStep = 0;
    std::unique_ptr<juce::Drawable> drawing; // in the colour below
    juce::Colour drawnIn;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(Photo2Component)
};

class PhotoGrid2ContentComponent : public juce::Component {
public:
    explicit PhotoGrid2ContentComponent(_photogrid2* shownBox);

    void addItem(const std::string& filename, t_pathid folder);
    void addItemsOf(const PhotoGrid2ContentComponent& other);
    void clear();
    void renewThumbnails();
    int getNumItems() const { return (int)tiles.size(); }
    void layOut(const juce::Viewport& grid);

    const juce::SparseSet<int>& getSelection() const { return selection; }
    void setSelectedItems(juce::SparseSet<int> items);
    void handleMouse(int index, int clicks, juce::ModifierKeys keys, bool down);
    juce::String getDragDescriptionForSelectedItems();
    // `offset` receives where the cell of that tile lies in it.
    juce::Image getDragImageForSelectedItems(int index, juce::Point<int>& offset);

    void setPreview(int index);
    void invalidatePreview();
    void paint(juce::Graphics& g) override;

    _photogrid2* const box;

private:
    void select(int index, bool alone);
    void deselect(int index);

    std::vector<std::unique_ptr<Photo2Component>> tiles;
    std::optional<SquareCells> cells;
    size_t laidOut = 0; // tiles that lie in these cells
    juce::SparseSet<int> selection;
    int preview = -1; // started or paused last
    int anchor = -1;  // selected last

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(PhotoGrid2ContentComponent)
};

class PhotoGrid2Component : public juce::Viewport {
public:
    explicit PhotoGrid2Component(_photogrid2* shownBox);

    void addItem(const std::string& filename, t_pathid folder);
    void lookChanged(); // attributes of the box that say how tiles look
    void resized() override;

    PhotoGrid2ContentComponent& content;

private:
    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(PhotoGrid2Component)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
