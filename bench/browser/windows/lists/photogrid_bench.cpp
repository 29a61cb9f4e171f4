// A grid of pictures while it is scrolled.
#include "bench/support/yardstick.h"
#include "bench/view/benchcanvas.h"
#include "browser/windows/lists/PhotoGrid2Component.h"
#include "browser/windows/lists/photogrid.h"
#include "zub/symbol.h"

#include <filesystem>

namespace {

// Times PhotoGrid2Component painting itself at changing scroll positions, against drawing the same
// number of ready images at the same places. The window shows 5 by 8 cells, 40 of the 1,000
// pictures. Thumbnails are stored before their items are added, so painting does not have to load
// files. Both sides paint into an image of equal size and step through the rows in the same way.
constexpr int across = 5, down = 8, cell = 80, pictures = 1000;

// Two pixels smaller than a cell, with a colour of its own for each number. The largest product,
// 999 * 12345, stays below 2 to the 24th, so the opaque alpha in the top byte is not disturbed.
juce::Image picture_of(int i) {
    juce::Image picture(juce::Image::ARGB, cell - 2, cell - 2, true);
    juce::Graphics g(picture);
    g.fillAll(juce::Colour((juce::uint32)(0xff000000 + i * 12345)));
    g.setColour(juce::Colours::white);
    g.fillEllipse(10, 10, 50, 50);
    return picture;
}

// Filled and seen once, so that all pictures are ready.
PhotoGrid2Component& full_grid() {
    static PhotoGrid2Component* const grid = [] {
        new_canvas(1, 0); // starts all that boxes need
        auto* const box = new _photogrid2{};
        box->kind = gensym("imagefile");
        box->itemsize = cell;
        box->bgcolor = {0, 0, 0, 1};
        const std::string place = std::filesystem::temp_directory_path().string();
        auto* const made = new PhotoGrid2Component(box);
        for (int i = 0; i < pictures; ++i) {
            const std::string name = "picture " + std::to_string(i);
            // The name, the 0 and the size have to match what the grid asks for, or the stored
            // picture would not be found.
            const ThumbnailLook look{cell - 2, cell - 2, ThumbnailLook::CROPPED_AT_START};
            keep_thumbnail(ThumbnailKey(name, 0, look), picture_of(i));
            made->content.addItem(name, 0);
        }
        // The scroll bar's thickness is added to the width, which leaves 400 pixels for five
        // columns of 80.
        made->setSize(across * cell + made->getScrollBarThickness(), down * cell);
        return made;
    }();
    return *grid;
}

void paint_grid(benchmark::State& state) {
    PhotoGrid2Component& grid = full_grid();
    juce::Image target(juce::Image::RGB, across * cell, down * cell, true);
    int row = 0;
    for (auto _ : state) {
        // There are 200 rows, and the remainder by 192 keeps the top row at 191 or less, so eight
        // rows fit below it. As 7 and 192 share no factor, all 192 positions come up: after 189
        // follows 4.
        row = (row + 7) % (pictures / across - down);
        grid.setViewPosition(0, row * cell);
        juce::Graphics g(target);
        // Paints straight into the image, so no window or screen update is involved.
        grid.paintEntireComponent(g, false);
    }
}

void draw_images(benchmark::State& state) {
    // The vector is allocated and not freed, so no images are destroyed while the program exits.
    static auto& ready = *new std::vector<juce::Image>;
    // Fills the list on the first run; later runs find it complete.
    while (ready.size() < pictures)
        ready.push_back(picture_of((int)ready.size()));
    juce::Image target(juce::Image::RGB, across * cell, down * cell, true);
    int row = 0;
    for (auto _ : state) {
        row = (row + 7) % (pictures / across - down);
        juce::Graphics g(target);
        g.fillAll(juce::Colours::black);
        // Row by row, with one pixel of margin in each cell: picture 7 of the view goes to column
        // 2, row 1, at 161, 81. The highest index is 191 * 5 + 39 = 994, within the 1,000.
        for (int i = 0; i < across * down; ++i)
            g.drawImageAt(ready[(size_t)(row * across + i)], i % across * cell + 1,
                          i / across * cell + 1);
    }
}

} // namespace

YARDSTICK("painting a scrolled grid of 1,000 pictures", paint_grid, "drawing as many ready images",
          draw_images, 1.3);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
