// One picture half transparent over another. The yardstick draws the same one.
#include "bench/support/yardstick.h"
#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "objects/sketchimage.h"
#include "tests/support/start_kernel.h"
#include "zub/atom.h"
#include "zub/object.h"
#include "zub/typedmess.h"

namespace {

// Times the blendpixels message of a sketch_image at half opacity against JUCE drawing the same
// 640 by 480 picture. image() makes the source once and both benchmarks share it, while each makes
// its own destination.
constexpr long width = 640, height = 480;

// Clear at the left, opaque at the right.
void* image() {
    // Kept for the whole run and not freed by either benchmark. The kernel has to be started
    // before the class is set up and the object made.
    static void* const made = [] {
        start_kernel();
        sketch_image_init();
        atom size[2];
        atom_setlong(size, width);
        atom_setlong(size + 1, height);
        void* const x = object_new_typed("nobox"_sym, "sketch_image"_sym, 2, size);
        auto* const surface = (t_jsurface*)object_method(x, "getsurface"_sym);
        // Alpha grows with the column: 0 at 0, 320 * 255 / 640 = 127 in the middle, 254 at 639.
        // Red and green wrap at 256, so column 300 has red 44.
        for (int y = 0; y < height; ++y)
            for (int i = 0; i < width; ++i)
                surface->image.setPixelAt(
                    i, y, juce::Colour((uint8_t)i, (uint8_t)y, 0, (uint8_t)(i * 255 / width)));
        return x;
    }();
    return made;
}

void blend(benchmark::State& state) {
    void* const from = image();
    atom arguments[2];
    atom_setlong(arguments, width);
    atom_setlong(arguments + 1, height);
    void* const to = object_new_typed("nobox"_sym, "sketch_image"_sym, 2, arguments);
    // The two atoms that held the size are reused for the source and its opacity, which is
    // possible because the destination exists by now.
    atom_setobj(arguments, from);
    atom_setfloat(arguments + 1, 0.5);
    for (auto _ : state)
        object_method_typed(to, "blendpixels"_sym, 2, arguments, nullptr);
    object_free(to);
}

void draw(benchmark::State& state) {
    const juce::Image from = ((t_jsurface*)object_method(image(), "getsurface"_sym))->image;
    // Asks for a software image, so that the drawing happens in main memory.
    const juce::Image to(juce::Image::ARGB, width, height, true, juce::SoftwareImageType());
    juce::Graphics g(to);
    g.setOpacity(0.5f);
    for (auto _ : state)
        g.drawImageAt(from, 0, 0);
}

YARDSTICK("blend two pictures", blend, "juce::Graphics::drawImageAt", draw, 1.5);

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
