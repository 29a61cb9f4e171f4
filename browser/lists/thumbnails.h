// Small pictures of files, for grids: made in the background, those that were asked for last first,
// and kept for everybody who shows the same file at the same size.
//
// Main thread, but for make_thumbnail.
#pragma once

#include "zub/path.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <functional>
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

private:
    std::string pathname;
    uint64_t modified = 0;
    int width, height, fitting;
    uint32_t background;
};

juce::Image find_thumbnail(const ThumbnailKey& key); // invalid when it isn't kept
void keep_thumbnail(const ThumbnailKey& key, const juce::Image& picture);

// Reads an image file, unless so many were asked for since that nobody waits for this one any more.
// Then `done` gets false; else true and the picture, an invalid one for a file that can't be read.
void read_thumbnail(const std::string& name, t_pathid folder, const ThumbnailLook& look,
                    std::function<void(bool wasRead, const juce::Image& picture)> done);
