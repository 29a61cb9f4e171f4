// Pictures that a box keeps of parts of itself, one for each view and name, so that it draws them
// anew only when they change:
//
//     if (t_jgraphics* g = jbox_start_layer(box, view, name)) {
//         ... draws the part
//         jbox_end_layer(box, view, name);
//     }
//     jbox_paint_layer(box, view, name);
#include "graphics/context.h"
#include "view/boxes/BoxComponent.h"
#include "view/canvas/PatcherComponent.h"
#include "view/patcherview.h"

#include <cmath>
#include <unordered_map>

namespace {
// Holds one picture and, while it is being drawn, the context that draws into it. The destructor
// frees both, so erasing a name or losing the component is enough to release them. It can't be
// copied, since two owners would destroy the same surface twice.
struct boxlayer {
    boxlayer() = default;
    ~boxlayer() {
        jgraphics_destroy(drawing);
        jgraphics_surface_destroy(picture);
    }

    t_jsurface* picture = nullptr;
    t_jgraphics* drawing = nullptr; // between start and end
    double scale = 0;               // pixels for each unit of the box
    bool valid = false;

    JUCE_DECLARE_NON_COPYABLE(boxlayer)
};

// A property of the component that shows the box: they go with it.
struct boxlayers : juce::ReferenceCountedObject {
    // The map leaves its elements where they are when it grows, so a pointer to one stays good
    // until its name is erased.
    std::unordered_map<symbol*, boxlayer> byname;
};
} // namespace

// Goes from the view to its canvas and on to the component that shows the box there; null if one
// of these is absent. Only with `make` is an empty set added to a component that has none.
static boxlayers* find_layers(void* box, void* view, bool make) {
    static const juce::Identifier property("boxlayers");
    PatcherComponent* const canvas = view ? ((_patcherview*)view)->canvas : nullptr;
    BoxComponent* const component = canvas ? canvas->boxComponentFromBox(box) : nullptr;
    if (!component)
        return nullptr;
    juce::NamedValueSet& properties = component->getProperties();
    // The property counts references, so it owns the new object and frees it with the component.
    if (make && !properties.contains(property))
        properties.set(property, new boxlayers);
    return dynamic_cast<boxlayers*>(properties[property].getObject());
}

static boxlayer* find_layer(void* box, void* view, symbol* name) {
    boxlayers* const layers = find_layers(box, view, false);
    if (!layers)
        return nullptr;
    const auto found = layers->byname.find(name);
    return found == layers->byname.end() ? nullptr : &found->second;
}

// The root of the determinant is the zoom along one side: a transform that doubles both sides has
// determinant 4, so 2, and on a display with 2 physical pixels per unit the result is 4. It is
// never 0, because jbox_paint_layer divides by it.
static double scale_of(t_jgraphics* g) {
    if (!g || !g->target)
        return 1;
    const double scale = std::sqrt(std::fabs(g->now.transform.getDeterminant())) *
                         g->target->getInternalContext().getPhysicalPixelScaleFactor();
    return scale > 0 ? scale : 1;
}

// Null means that there is nothing to draw: either no component shows the box, or the picture
// still fits in size and scale.
t_jgraphics* jbox_start_layer(void* box, void* view, symbol* name) {
    boxlayers* const layers = find_layers(box, view, true);
    if (!layers)
        return nullptr;
    // A new name gets an entry here with `valid` false, which leads to its first drawing.
    boxlayer* const layer = &layers->byname[name];
    _rect rect{};
    jbox_get_rect_for_view(box, view, &rect);
    const double scale = scale_of(patcherview_get_jgraphics(view));
    const long width = (long)std::ceil(rect.width * scale);
    const long height = (long)std::ceil(rect.height * scale);
    // Sizes are rounded up and compared as at least 1: 100.5 units at scale 1.5 are 150.75, so 151
    // pixels, and a width of 0 matches a picture 1 pixel wide.
    if (layer->valid && layer->scale == scale &&
        jgraphics_image_surface_get_width(layer->picture) == std::max(width, 1L) &&
        jgraphics_image_surface_get_height(layer->picture) == std::max(height, 1L))
        return nullptr;
    jgraphics_destroy(layer->drawing);
    jgraphics_surface_destroy(layer->picture);
    layer->picture = jgraphics_image_surface_create(SURFACE_ARGB, width, height);
    layer->drawing = jgraphics_create_zoomed(layer->picture, scale);
    layer->scale = scale;
    // Stays false until jbox_end_layer, so that a half drawn picture is not painted.
    layer->valid = false;
    return layer->drawing;
}

void jbox_end_layer(void* box, void* view, symbol* name) {
    boxlayer* const layer = find_layer(box, view, name);
    // Also the way out when jbox_start_layer returned null and the caller ends the layer all the
    // same.
    if (!layer || !layer->drawing)
        return;
    jgraphics_destroy(layer->drawing);
    layer->drawing = nullptr;
    layer->valid = true;
}

void jbox_paint_layer(void* box, void* view, symbol* name) {
    boxlayer* const layer = find_layer(box, view, name);
    if (!layer || !layer->valid)
        return;
    const double width = (double)jgraphics_image_surface_get_width(layer->picture);
    const double height = (double)jgraphics_image_surface_get_height(layer->picture);
    // Divides by the scale of the drawing to get back to units of the box: 151 pixels at 1.5 cover
    // about 100.67 units, a little more than the box, which keeps the pixels unstretched.
    jgraphics_image_surface_draw(patcherview_get_jgraphics(view), layer->picture,
                                 {0, 0, width, height},
                                 {0, 0, width / layer->scale, height / layer->scale});
}

void jbox_invalidate_layer(void* box, void* view, symbol* name) {
    // The picture stays allocated until the next start replaces it, but is no longer painted.
    if (boxlayer* const layer = find_layer(box, view, name))
        layer->valid = false;
}

void jbox_remove_layer(void* box, void* view, symbol* name) {
    if (boxlayers* const layers = find_layers(box, view, false))
        layers->byname.erase(name);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
