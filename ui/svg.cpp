// Vector drawings: read once for each file, and drawn in other colours.
#include "files/loading/wholefile.h"
#include "graphics/context.h"
#include "ui/DrawableRemapper.h"
#include "ui/LayerDrawing.h"
#include "ui/svgdocument.h"
#include "zub/fill.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>
#include <new>
#include <string>
#include <string_view>
#include <tuple>

// Reads SVG text into a drawing with a size, keeps what was loaded by name, and draws it plain,
// fitted to a rectangle or in other colours. Text, resources and files all end in parse, which
// refuses what is nested too deep or can't be read and has svgdocument_read build the drawing.
// load fills the shared cache, whose drawings are lent out or copied. A DrawableRemapper recolours
// copies, so that one original serves many looks, and draw_icon keeps the resulting pictures.
// Whoever receives a created or copied t_jsvg owns it and ends it with jsvg_destroy.
struct t_jsvg {
    std::unique_ptr<juce::Drawable> drawable;
    juce::Rectangle<float> area;
    bool isWithin = false; // the area
};

// --- Reading

// Whoever reads or draws elements goes down into each of them.
static bool is_too_deep(const char* text) {
    // Counted on the raw text, before the parser goes down into it. An opening tag adds one, a
    // closing tag takes one off and "/>" changes nothing: "<svg><g><path/></g></svg>" peaks at 2,
    // and the 201st open element is refused.
    constexpr int deepest = 200;
    int depth = 0;
    while ((text = strchr(text, '<'))) {
        const char next = *++text;
        if (next == '/') {
            --depth;
        } else if (next != '!' && next != '?') {
            text = strchr(text, '>');
            if (!text)
                return false;
            if (text[-1] != '/' && ++depth > deepest)
                return true;
        }
    }
    return false;
}

// Entities that contain each other would be expanded for ever.
static bool has_nested_entities(const juce::String& text) {
    // Looks only between the first entity declaration and the drawing itself. A file without
    // declarations gives an empty stretch and passes; an "&" in that stretch refuses the whole
    // file.
    return text.fromFirstOccurrenceOf("<!ENTITY", false, true)
        .upToFirstOccurrenceOf("<svg", false, true)
        .containsChar('&');
}

// The framework drops white space that stands alone, as between two coloured words.
static juce::String with_spaces_in_text(const juce::String& text) {
    // A written-out space goes between the end tag and the white space behind it, so "</tspan>
    // <tspan>" becomes "</tspan>&#32; <tspan>". Text that directly follows the tag stays as it is.
    constexpr std::string_view end = "</tspan>";
    const std::string_view all = text.toRawUTF8();
    std::string result;
    for (size_t at = 0, next; at < all.size(); at = next) {
        const size_t found = all.find(end, at);
        next = found == all.npos ? all.size() : found + end.size();
        result += all.substr(at, next - at);
        if (next < all.size() && strchr(" \t\r\n", all[next]))
            result += "&#32;";
    }
    return juce::String::fromUTF8(result.c_str());
}

static std::unique_ptr<t_jsvg> parse(const void* bytes, size_t length) {
    const juce::String text = juce::String::createStringFromData(bytes, (int)length);
    if (is_too_deep(text.toRawUTF8()) || has_nested_entities(text))
        return nullptr;
    juce::XmlDocument file(with_spaces_in_text(text));
    // Otherwise text made of blanks alone would be missing from the element tree, and words on
    // both sides would run together.
    file.setEmptyTextElementsIgnored(false);
    const std::unique_ptr<juce::XmlElement> xml = file.getDocumentElement();
    if (!xml || !xml->hasTagNameIgnoringNamespace("svg"))
        return nullptr;
    auto svg = std::make_unique<t_jsvg>();
    try {
        SvgDocument document = svgdocument_read(*xml);
        svg->drawable = std::move(document.drawing);
        svg->area = {document.width, document.height};
    } catch (const std::bad_alloc&) {
        return nullptr; // its images are too large
    }
    if (!svg->drawable)
        return nullptr;
    // Found out once here, so that draw can do without a clip for drawings that keep to their
    // area.
    svg->isWithin = svg->area.contains(svg->drawable->getDrawableBounds());
    return svg;
}

t_jsvg* jsvg_create_from_xmlstring(const char* text) {
    return text ? parse(text, strlen(text)).release() : nullptr;
}

t_jsvg* jsvg_create_from_resource(void* bundle, const char* name) {
    void* text;
    long length;
    if (jgraphics_get_resource_data(bundle, name, &text, &length))
        return nullptr;
    t_jsvg* const svg = jsvg_create_from_xmlstring((const char*)text);
    sysmem_freeptr(text);
    return svg;
}

t_jsvg* jsvg_create_from_file(const char* name, short path) {
    const sysmem_handle bytes = wholefile_read(name, path);
    if (!bytes)
        return nullptr;
    t_jsvg* const svg = parse(*bytes, sysmem_handlesize(bytes)).release();
    sysmem_freehandle(bytes);
    return svg;
}

// Takes over the drawable and gives it the size and clipping of the original, so it must cover the
// same ground. No drawable or no memory gives null.
static t_jsvg* copy(const t_jsvg& svg, std::unique_ptr<juce::Drawable> drawable) {
    return drawable ? new (std::nothrow) t_jsvg{std::move(drawable), svg.area, svg.isWithin}
                    : nullptr;
}

// By file name. Never freed: who got a drawable may keep it.
static std::map<std::string, const t_jsvg*>& cache() {
    static auto& drawings = *new std::map<std::string, const t_jsvg*>;
    return drawings;
}

static const t_jsvg* load(const char* name) {
    if (!name || !*name)
        return nullptr;
    // A reference into the map, so the assignment below fills the entry. A failed search leaves it
    // null, and the next call with this name tries again. The key is the name as asked for, not
    // the file that was found.
    const t_jsvg*& svg = cache()[name];
    char found[PATH_NAME_SIZE];
    t_pathid path = 0;
    uint32_t type = 0;
    // The length must stay below the buffer size to leave room for the closing zero. The search
    // gets a copy because it writes its result there.
    if (!svg && strlen(name) < sizeof found) {
        strcpy(found, name);
        if (!locatefile_extended(found, &path, &type, nullptr, 0))
            svg = jsvg_create_from_file(found, path);
    }
    return svg;
}

// Lends the cached drawable itself, so the caller must not delete it. When nothing is found, what
// the pointer held before stays.
void jsvg_load_drawable(const char* name, juce::Drawable** drawable) {
    if (const t_jsvg* const svg = drawable ? load(name) : nullptr)
        *drawable = svg->drawable.get();
}

t_jsvg* jsvg_load_cached(const char* name) {
    const t_jsvg* const svg = load(name);
    return svg ? copy(*svg, svg->drawable->createCopy()) : nullptr;
}

// Forgets the entry without deleting the drawing, which others may still hold; the next load reads
// the file anew.
void jsvg_uncache_drawable(const char* name) {
    if (name)
        cache().erase(name);
}

void jsvg_destroy(t_jsvg* svg) {
    delete svg;
}

void jsvg_get_size(t_jsvg* svg, double* width, double* height) {
    if (width)
        *width = svg ? svg->area.getWidth() : 0;
    if (height)
        *height = svg ? svg->area.getHeight() : 0;
}

// --- Drawing

// What lies outside its area isn't part of a drawing.
static void draw(const t_jsvg& svg, juce::Graphics& g, float opacity,
                 const juce::AffineTransform& transform) {
    const juce::Graphics::ScopedSaveState before(g);
    if (!svg.isWithin) {
        juce::Path seen;
        seen.addRectangle(svg.area);
        g.reduceClipRegion(seen, transform);
    }
    svg.drawable->draw(g, opacity, transform);
}

void jsvg_render(t_jsvg* svg, t_jgraphics* g) {
    if (svg && g && g->target)
        draw(*svg, *g->target, 1, g->now.transform);
}

void jgraphics_draw_jsvg(t_jgraphics* g, t_jsvg* svg, const _rect* rect, long flags,
                         double opacity) {
    if (!g || !g->target || !svg || !rect || !(rect->width > 0 && rect->height > 0))
        return;
    // The lowest flag stretches, otherwise proportions are kept. A 50 by 50 drawing in a 200 by
    // 100 rectangle is doubled and gets 50 free on the left and right; stretched, it grows four
    // times in width and twice in height.
    const juce::RectanglePlacement placement(flags & 1 ? juce::RectanglePlacement::stretchToFit
                                                       : juce::RectanglePlacement::centred);
    const juce::Rectangle<float> area((float)rect->x, (float)rect->y, (float)rect->width,
                                      (float)rect->height);
    draw(*svg, *g->target, (float)juce::jlimit(0.0, 1.0, opacity),
         placement.getTransformToFit(svg->area, area).followedBy(g->now.transform));
}

// --- Other colours

void DrawableRemapper::setMapFill(juce::Colour from, const juce::FillType& to) {
    // A colour that is already mapped gets the new fill in place, so the list holds no colour
    // twice and the last call counts.
    for (auto& [color, fill] : map)
        if (color == from) {
            fill = to;
            return;
        }
    map.emplace_back(from, to);
}

void DrawableRemapper::setMapColor(juce::Colour from, juce::Colour to) {
    setMapFill(from, juce::FillType(to));
}

void DrawableRemapper::setMapDictionary(juce::Colour from, _dictionary* d, double width,
                                        double height) {
    _fillspec fill{};
    fill.proportion = 1;
    fillspec_fromdictionary(&fill, d);
    juce::FillType type;
    jgraphics_filltype_from_fillspec(&fill, 0, 0, width, height, &type);
    setMapFill(from, type);
}

void DrawableRemapper::clear() {
    map.clear();
    every.reset();
}

juce::FillType DrawableRemapper::remapped(const juce::FillType& fill) const {
    if (fill.isColour()) {
        // An exact match comes first, transparency included: half-transparent black isn't black.
        // Only then does the colour for everything apply, and it leaves invisible fills invisible.
        // Gradients pass unchanged.
        for (const auto& [from, to] : map)
            if (from == fill.colour)
                return to;
        if (every && !fill.colour.isTransparent())
            return juce::FillType(*every);
    }
    return fill;
}

void DrawableRemapper::remap(juce::Drawable& part) const {
    if (auto* shape = dynamic_cast<juce::DrawableShape*>(&part)) {
        shape->setFill(remapped(shape->getFill()));
        shape->setStrokeFill(remapped(shape->getStrokeFill()));
    } else if (auto* text = dynamic_cast<juce::DrawableText*>(&part)) {
        // Text is set in a single colour here, so a gradient as replacement leaves it as it was.
        if (const juce::FillType fill = remapped(text->getColour()); fill.isColour())
            text->setColour(fill.colour);
    } else if (auto* layer = dynamic_cast<LayerDrawing*>(&part)) {
        remap(layer->drawn());
    }
    for (juce::Component* child : part.getChildren())
        if (auto* drawing = dynamic_cast<juce::Drawable*>(child))
            remap(*drawing);
}

std::unique_ptr<juce::Drawable> DrawableRemapper::createRemappedCopy() const {
    if (!drawable)
        return nullptr;
    std::unique_ptr<juce::Drawable> result = drawable->createCopy();
    remap(*result);
    return result;
}

// --- Icons

static void paint_icon(juce::Graphics& g, const juce::Drawable* icon, juce::Rectangle<float> area,
                       juce::Colour black, juce::Colour white) {
    DrawableRemapper remapper(icon);
    remapper.setMapColor(juce::Colours::black, black);
    remapper.setMapColor(juce::Colours::white, white);
    remapper.createRemappedCopy()->drawWithin(g, area, juce::RectanglePlacement::centred, 1);
}

void draw_icon(juce::Graphics& g, const juce::Drawable* icon, juce::Rectangle<float> area,
               juce::Colour black, juce::Colour white) {
    if (!icon || area.isEmpty())
        return;
    // At scale 2, an area at 10, 10 of 16 by 16 becomes 32 by 32 whole pixels and is kept as a
    // picture. At x = 10.25 it would begin at pixel 20.5, so it is painted directly.
    const float scale = g.getInternalContext().getPhysicalPixelScaleFactor();
    const juce::Rectangle<int> pixels = (area * scale).toNearestInt();
    constexpr int largest = 256;
    // A picture would blur where the area doesn't begin and end with pixels.
    if (scale != std::floor(scale) || pixels.toFloat() != area * scale ||
        std::max(pixels.getWidth(), pixels.getHeight()) > largest) {
        paint_icon(g, icon, area, black, white);
        return;
    }
    using Look = std::tuple<const juce::Drawable*, juce::uint32, juce::uint32, int, int>;
    // The key holds the icon's address, so an icon must outlive its pictures, as cached drawings
    // do. Emptying the map comes before a reference into it is taken, which would otherwise point
    // to a removed picture.
    static auto& pictures = *new std::map<Look, juce::Image>;
    constexpr size_t most = 500; // after many themes
    if (pictures.size() > most)
        pictures.clear();
    juce::Image& picture =
        pictures[{icon, black.getARGB(), white.getARGB(), pixels.getWidth(), pixels.getHeight()}];
    if (picture.isNull()) {
        picture = juce::Image(juce::Image::ARGB, pixels.getWidth(), pixels.getHeight(), true,
                              juce::SoftwareImageType());
        juce::Graphics inside(picture);
        paint_icon(inside, icon, picture.getBounds().toFloat(), black, white);
    }
    g.setOpacity(1);
    // Undoes the scale of the context: 32 pixels at scale 2 cover 16 units again, and each pixel
    // of the picture meets one on the screen.
    g.drawImageTransformed(
        picture, juce::AffineTransform::scale(1 / scale).translated(area.getX(), area.getY()));
}

// Borrows the drawing and its drawable, so both must live until the last jsvg_remap_perform. Each
// call of that makes a new copy for the caller.
struct t_jsvg_remap {
    t_jsvg* svg;
    DrawableRemapper remapper;
};

t_jsvg_remap* jsvg_remap_create(t_jsvg* svg) {
    return svg ? new (std::nothrow) t_jsvg_remap{svg, DrawableRemapper(svg->drawable.get())}
               : nullptr;
}

void jsvg_remap_addcolor(t_jsvg_remap* remap, const _jrgba* from, const _jrgba* to) {
    if (remap && from && to)
        remap->remapper.setMapColor(juce_color_from_jrgba(*from), juce_color_from_jrgba(*to));
}

void jsvg_remap_addsinglecolor(t_jsvg_remap* remap, const _jrgba* to) {
    if (remap && to)
        remap->remapper.setEveryColor(juce_color_from_jrgba(*to));
}

void jsvg_remap_perform(t_jsvg_remap* remap, t_jsvg** svg) {
    if (svg)
        *svg = remap ? copy(*remap->svg, remap->remapper.createRemappedCopy()) : nullptr;
}

void jsvg_remap_destroy(t_jsvg_remap* remap) {
    delete remap;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
