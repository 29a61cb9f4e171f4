// Pictures in other sizes. The yardstick uses the same filter, on one thread.
#include "bench/support/yardstick.h"
#include "zub/bitwrap.h"

#include <magick/MagickCore.h>
#include <random>
#include <vector>

namespace {

// Times the scaling of images with four bytes per pixel by bitwrap_interp, against ResizeImage.
// noise fills the source from a fixed seed, so both sides start from the same bytes. resample and
// resize take the two sizes as template arguments, prepare the source before the timed loop and
// scale it once per round. Size must keep to public members of simple types, because its values
// are template arguments.
struct Size {
    int width, height;
};

std::vector<uint8_t> noise(Size size) {
    // The cast comes first so that the whole product is computed in size_t: 1280 x 960 x 4 gives
    // 4,915,200 bytes.
    std::vector<uint8_t> bytes((size_t)size.width * size.height * 4);
    std::mt19937 random(1);
    for (uint8_t& each : bytes)
        each = (uint8_t)random();
    return bytes;
}

template <Size from, Size to> void resample(benchmark::State& state) {
    std::vector<uint8_t> source = noise(from), destination((size_t)to.width * to.height * 4);
    // The rows follow each other without gaps, so a row of 240 pixels takes 960 bytes. The vectors
    // own the pixels and have to outlive both wraps.
    const bitwrap a{source.data(), from.width, from.height, from.width * 4, 4, 8, {}};
    const bitwrap b{destination.data(), to.width, to.height, to.width * 4, 4, 8, {}};
    for (auto _ : state) {
        bitwrap_interp(&a, &b, bitwrap_filter_default(), 0);
        benchmark::DoNotOptimize(destination.data());
    }
}

template <Size from, Size to> void resize(benchmark::State& state) {
    MagickCoreGenesis(nullptr, MagickFalse);
    // Without this limit ResizeImage may spread its rows over several threads, and the two times
    // could not be compared.
    SetMagickResourceLimit(ThreadResource, 1);
    ExceptionInfo* const exception = AcquireExceptionInfo();
    const std::vector<uint8_t> source = noise(from);
    Image* const image = ConstituteImage((size_t)from.width, (size_t)from.height, "BGRA", CharPixel,
                                         source.data(), exception);
    // ResizeImage returns a new image each time, so allocating and freeing it count here, while
    // resample writes into the same destination again.
    for (auto _ : state)
        DestroyImage(
            ResizeImage(image, (size_t)to.width, (size_t)to.height, MitchellFilter, 1, exception));
    DestroyImage(image);
    DestroyExceptionInfo(exception);
}

constexpr Size icon{32, 32}, thumbnail{240, 180}, picture{1280, 960};

// The parentheses keep the comma between the template arguments from splitting one macro argument
// into two.
YARDSTICK("make a picture smaller", (resample<picture, thumbnail>), "MagickCore's ResizeImage",
          (resize<picture, thumbnail>), 1.5);
YARDSTICK("make a picture larger", (resample<thumbnail, picture>), "MagickCore's ResizeImage",
          (resize<thumbnail, picture>), 1.5);
YARDSTICK("make an icon larger", (resample<icon, Size{64, 64}>), "MagickCore's ResizeImage",
          (resize<icon, Size{64, 64}>), 1.5);

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
