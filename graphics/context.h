// The records behind drawing contexts, surfaces, patterns and paths.
#pragma once

#include "zub/jgraphics.h"

#include <juce_graphics/juce_graphics.h>

#include <atomic>
#include <map>
#include <memory>
#include <vector>

struct t_jsurface {
    std::atomic<long> references{1};
    juce::Image image;
    std::unique_ptr<juce::Image::BitmapData> lock; // while its pixels are handed out
    _pt offset{};
};

struct t_jpattern {
    std::atomic<long> references{1};
    long type;
    juce::FillType fill; // without the transform
    juce::AffineTransform transform;
    std::multimap<double, juce::Colour> stops; // of a gradient
    t_jsurface* surface = nullptr;
    bool repeats = false; // a surface

    ~t_jpattern() { jgraphics_surface_destroy(surface); }
};

struct kept_shape;
struct jgraphics_path {
    juce::Path path;
    std::vector<std::unique_ptr<kept_shape>> shapes; // as it was drawn: graphics/keptshapes.h

    explicit jgraphics_path(juce::Path&& of);
    ~jgraphics_path();
};

struct t_jgraphics {
    struct state {
        juce::AffineTransform transform; // from the caller's coordinates to the target's
        juce::FillType source;
        bool repeats = false; // a source that is an image; else it is drawn once
        double linewidth = 1;
        long linecap = 0;
        long linejoin = 0;
        bool evenodd = false;
        std::vector<float> dash;
        double dashoffset = 0;
        symbol* fontname;
        long slant = 0;
        long weight = 0;
        double fontsize = 12;
        bool underline = false;
    };

    // What is drawn into a surface of its own for now.
    struct group {
        juce::Graphics* before; // the target
        size_t depth;           // of the saved states
        t_jsurface* surface = nullptr;
        std::unique_ptr<juce::Graphics> target;
        juce::AffineTransform place; // from the surface to the target before
    };

    std::atomic<long> references{1};
    juce::Graphics* target = nullptr; // null: only paths are built
    std::unique_ptr<juce::Graphics> own_target;
    t_jsurface* surface = nullptr;
    juce::AffineTransform base;
    double width = 0; // in the caller's coordinates
    double height = 0;
    juce::Path path;       // in the target's coordinates
    bool haspoint = false; // a path of one point counts as empty for JUCE
    state now;
    std::vector<state> saved;
    std::vector<group> groups;

    t_jgraphics();
    ~t_jgraphics();
};

void clip_to(t_jgraphics* g, const _rect& r); // there has to be a target

// False when it leads further than can be counted in pixels, as to a box that a damaged file puts
// anywhere. Its curves and dashes would never end.
bool is_within_reach(const juce::Path& path);

// Unless it would lie, in part, further away than that.
void draw_image(juce::Graphics& target, const juce::Image& image,
                const juce::AffineTransform& transform);

// What a line along the path covers, with its dashes. Both are in the target's coordinates.
juce::Path outline_of_line(const t_jgraphics::state& line, const juce::Path& path);

inline juce::AffineTransform affine(const jgraphics_matrix& m) {
    return {(float)m.xx, (float)m.xy, (float)m.x0, (float)m.yx, (float)m.yy, (float)m.y0};
}

// Draws into a component's paint call, which must outlive the context. The size is in user units.
t_jgraphics* jgraphics_create_internal(juce::Graphics& g, juce::AffineTransform transform,
                                       double width, double height);

t_jsurface* jgraphics_image_surface_create_from_juce_image(const juce::Image& image);
juce::Image jgraphics_image_from_surface(t_jsurface* surface);         // shares the pixels
const juce::Path& jgraphics_juce_path_from_path(jgraphics_path* path); // valid as long as `path`

inline juce::Colour juce_color_from_jrgba(const _jrgba& c) {
    return juce::Colour::fromFloatRGBA((float)c.red, (float)c.green, (float)c.blue, (float)c.alpha);
}
inline _jrgba jrgba_from_juce_color(juce::Colour c) {
    return {c.getFloatRed(), c.getFloatGreen(), c.getFloatBlue(), c.getFloatAlpha()};
}
// The theme's colour. It stays as it was when there is none of that name: set a default first.
void jcolor_getjucecolor(symbol* name, juce::Colour* color);

// What fills the rectangle.
void jgraphics_filltype_from_fillspec(const struct _fillspec* fill, double x, double y,
                                      double width, double height, juce::FillType* result);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
