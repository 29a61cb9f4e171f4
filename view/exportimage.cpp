// Pictures of what a view shows, as sharp as one asks for.
#include "files/types/filetype.h"
#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "patcher/views/obtrusiveerrors.h"
#include "view/boxes/BoxComponent.h"
#include "view/canvas/PatcherComponent.h"
#include "view/cords/PatchlineComponent.h"
#include "view/patcherview.h"
#include "zub/filedialog.h"
#include "zub/jpatcher.h"
#include "zub/objectfiles.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/preferences.h"
#include "zub/stringutil.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

namespace {
using Area = juce::Rectangle<double>;

// Bottom to top.
template <class Component> std::vector<Component*> shown_in(const juce::Component& layer) {
    // The layer's order is kept, so whoever paints the list from its start lets the upper
    // components cover the lower ones, as in the view.
    std::vector<Component*> found;
    for (juce::Component* const child : layer.getChildren())
        if (auto* const c = dynamic_cast<Component*>(child); c && c->isVisible())
            found.push_back(c);
    return found;
}

template <class Component> Area area_of(Component* component) {
    double x = 0, y = 0, width = 0, height = 0;
    component->getBoundsCanvasRelative(x, y, width, height);
    return {x, y, width, height};
}

// An empty list gives an empty area, which make_picture turns down.
template <class Component> Area area_of(const std::vector<Component*>& components) {
    Area all;
    for (Component* const each : components)
        all = all.isEmpty() ? area_of(each) : all.getUnion(area_of(each));
    return all;
}
} // namespace

// Null when it would be too large. What lies outside the area isn't asked to paint.
static t_jsurface* make_picture(const std::vector<BoxComponent*>& boxes,
                                const std::vector<PatchlineComponent*>& cords, const Area& area,
                                juce::Colour background, long dpi) {
    // Both limits are needed: 65536 by 65536 keeps to the sides but has 2^32 pixels, sixteen times
    // the 2^28 allowed. The sizes stay doubles until they have passed, as their product could
    // overflow an int.
    constexpr double most_pixels = 1 << 28, longest_side = 1 << 16;
    // A dpi of 0 or less asks the preference, and 72 stands in if that isn't positive either. At
    // 72 a canvas unit is one pixel; at 144 an area of 300 by 200.5 becomes 600 by 401 pixels.
    if (dpi <= 0)
        dpi = preferences_getlong("export_dpi");
    const double scale = (dpi > 0 ? (double)dpi : 72) / 72;
    const double width = std::ceil(area.getWidth() * scale);
    const double height = std::ceil(area.getHeight() * scale);
    if (!(width >= 1 && height >= 1 && width <= longest_side && height <= longest_side &&
          width * height <= most_pixels))
        return nullptr;
    const juce::Image image(juce::Image::ARGB, (int)width, (int)height, true);
    juce::Graphics g(image);
    g.fillAll(background);
    const auto transform = juce::AffineTransform::scale((float)scale);
    // Boxes come first, so that cords lie over them.
    for (BoxComponent* const box : boxes)
        if (area_of(box).intersects(area))
            box->paintPicture(g, transform, area.getPosition());
    for (PatchlineComponent* const cord : cords)
        if (area_of(cord).intersects(area))
            cord->paintPicture(g, transform, area.getPosition());
    return jgraphics_image_surface_create_from_juce_image(image);
}

// An area without extent counts as none, so null and zeros mean the same to the callers.
static bool is_given(const _rect* area) {
    return area && area->width > 0 && area->height > 0;
}

// Draws just those visible boxes whose objects are in `boxes`, in the layer's order, without cords
// and on a transparent ground. An entry that matches no box is passed over. The result is null
// without a canvas, when the picture would be too large, or when no box matched and no area was
// given. The surface passes to the caller.
t_jsurface* patcherview_getexportimagesurface_ex(void* view, long dpi, long count, void** boxes,
                                                 long, long, const _rect* area) {
    const auto* const x = (_patcherview*)view;
    if (!x || !x->canvas)
        return nullptr;
    std::vector<BoxComponent*> chosen = shown_in<BoxComponent>(x->canvas->getBoxLayer());
    std::erase_if(chosen, [=](BoxComponent* c) {
        return std::find(boxes, boxes + count, (void*)c->getObject()) == boxes + count;
    });
    return make_picture(chosen, {},
                        is_given(area) ? Area(area->x, area->y, area->width, area->height)
                                       : area_of(chosen),
                        {}, dpi);
}

// --- Files

static bool choose_file(const _jpatcher* patcher, char* name, t_pathid* folder) {
    const std::string title = jpatcher_get_name((_jpatcher*)patcher)->name;
    strncpy_zero(name, ((title.empty() ? "patcher" : title) + ".png").c_str(), FILE_NAME_SIZE);
    constexpr uint32_t png = filetype("PNG ");
    uint32_t type = 0;
    dialog_setkey(filetype("expi")); // starts where the last picture went
    // The dialog's result is 0 when a file was chosen, hence the negation.
    return !saveasdialog_extended(name, folder, &type, &png, 1);
}

// Returns 0 once the file is written; -1 when there is no canvas or box to draw, the picture is
// refused or the dialog is cancelled; and otherwise the writer's own result.
long patcherview_doexportimage(void* view, symbol* file, long dpi, const _rect* area) {
    const auto* const x = (_patcherview*)view;
    if (!x || !x->canvas || !x->patcher)
        return -1;
    const std::vector<BoxComponent*> boxes = shown_in<BoxComponent>(x->canvas->getBoxLayer());
    // Boxes alone decide: a canvas that shows only cords counts as empty.
    if (boxes.empty()) {
        post("export image: nothing to do since patcher is empty");
        return -1;
    }
    const auto cords = shown_in<PatchlineComponent>(x->canvas->getLineLayer());
    Area part = area_of(boxes);
    if (is_given(area))
        part = {area->x, area->y, area->width, area->height};
    else if (!cords.empty())
        part = part.getUnion(area_of(cords));
    // While the dialog waits, the patcher may change or go.
    t_jsurface* const picture =
        make_picture(boxes, cords, part, x->canvas->getCurrentBackgroundColour(), dpi);
    if (!picture) {
        error("export image: the picture would be too large");
        return -1;
    }
    char name[PATH_NAME_SIZE] = "";
    t_pathid folder = 0;
    long result = 0;
    // Taken before the dialog, like the picture. The pointer to the patcher may be dead
    // afterwards, while the id can be looked up again, and the test for null below covers a
    // patcher that is gone.
    symbol* const id = jpatcher_patcherid(x->patcher);
    if (!file || !*file->name) {
        if (!choose_file(x->patcher, name, &folder))
            result = -1;
    } else {
        newfile_forobject(x->patcher, file->name, name, &folder);
    }
    // A cancelled dialog skips the writing but still reaches the release of the picture.
    if (!result) {
        result = jgraphics_image_surface_writepng(picture, name, folder);
        if (result)
            error("export image: can't write %s", name);
        if (void* const patcher = result ? jpatcher_frompatcherid(id) : nullptr)
            patcher_tellunsaved(patcher, name, 0);
    }
    jgraphics_surface_destroy(picture);
    return result;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
