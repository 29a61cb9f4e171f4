// Small pictures of files, for grids: made in the background, those that were asked for last first,
// and kept for everybody who shows the same file at the same size.
//
// Main thread, but for make_thumbnail.
#pragma once

#include "zub/path.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <string>

struct ThumbnailLook {
    enum Fitting {
        STRETCHED,
        CROPPED,          // fills the area with the middle of the picture
        CROPPED_AT_START, // with its top or left end
        FITTED,           // all of it, at the top left, never larger than it is
    };

    int width, height;
    Fitting fitting = STRETCHED;
    juce::Colour background = juce::Colours::transparentBlack;
};

juce::Image make_thumbnail(const juce::Image& source, const ThumbnailLook& look);

// What a picture shows: this version of a file, and how. A changed file is another one.
class ThumbnailKey {
public:
    ThumbnailKey(const std::string& name, t_pathid folder, const ThumbnailLook& look);

    std::strong_ordering operator<=>(const ThumbnailKey&) const = default;
    int getWidth() const { return width; }

private:
    std::string pathname;
    uint64_t modified = 0;
    int width, height, fitting;
    uint32_t background;
};

void keep_thumbnail(const ThumbnailKey& key, const juce::Image& picture);

// The picture on a tile, of which this is a part.
class Thumbnail {
public:
    explicit Thumbnail(juce::Component& shownOn) : tile(shownOn) {}

    // Takes the picture that is kept, if any.
    bool find(const ThumbnailKey& key);
    // Reads it from an image file. The tile is painted again when that is done.
    void read(const std::string& name, t_pathid folder, const ThumbnailLook& look);
    // An invalid one: there is none. One that is there already stays.
    void set(const ThumbnailKey& key, const juce::Image& made);

    // It is to look different: the next time it is painted, it is made anew.
    void renew() { askedWidth = 0; }

    // Whether to find or to read it now: also when the tile has grown so much that it would blur.
    bool isMissingAt(int width) const { return !reading && !failed && width > askedWidth * 5 / 4; }

    juce::Image picture; // invalid until it is there
    bool failed = false;

private:
    juce::Component& tile;
    bool reading = false;
    int askedWidth = 0; // of the picture that is here or was looked for last

    JUCE_DECLARE_NON_COPYABLE(Thumbnail)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
