/*
 * Turns an SVG element tree into a framework drawing by first rewriting it as a simpler tree that
 * the framework can read. svgdocument_read settles the size; a Writer then walks the source
 * downwards, handing on Surroundings by value, so that what an element changes reaches its
 * children but not its siblings. References, patterns, markers and clips become plain elements,
 * and groups with marked ids stand for opacity, clips and masks. Once the framework has built the
 * drawing, fill_open_shapes runs before make_layers, because it goes down into plain groups only
 * and layers take theirs out of the tree.
 */
#include "ui/svgdocument.h"

#include "ui/LayerDrawing.h"
#include "ui/svgstyles.h"
#include "ui/svgtext.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <utility>

using juce::AffineTransform;
using juce::String;
using juce::XmlElement;

namespace {

// Elements that nobody sees; they mark what becomes a LayerDrawing.
constexpr const char *layer_mark = "layer ", *clip_mark = "clip", *mask_mark = "mask",
                     *veil_mark = "veil"; // a mask whose opacity counts, not its light

// What an element gets from those around it, beyond what the framework's reader looks up there.
struct Surroundings {
    String color = "#000000"; // "currentColor"
    // Whether the fill or stroke in force was given as "currentColor". If so, an element further
    // down that changes "color" must have the attribute written again, since a plain colour would
    // be inherited unchanged.
    bool fillfollows = false, strokefollows = false;
    // Inherited, but a child can make itself visible again, so a hidden group is still walked.
    bool hidden = false;
    bool clipping = false; // only outlines count
    float width, height;   // what "50%" is a part of
    SvgFont font = {};
    // Markers measured in line widths are scaled by it.
    float linewidth = 1;
    String line = "none", markedline = "none"; // their colours; the latter's bears what is drawn
    SvgText* text = nullptr;                   // that it is a part of
    int depth = 0;
};

bool is_one_of(const String& tag, std::initializer_list<const char*> tags) {
    return std::any_of(tags.begin(), tags.end(), [&](const char* each) { return tag == each; });
}

// In pixels; 0 for none and for parts of what lies around.
float length_of(const String& text) {
    // The number in front is read and the unit multiplies it: "72pt" is 72 * 96 / 72 = 96, "1in"
    // is 96, and an unknown unit counts as pixels. "em" and "ex" have fixed sizes here, whatever
    // the font. Callers take the 0 for "50%" or for missing text as "not given" and use a size of
    // their own.
    const struct {
        const char* name;
        float pixels;
    } units[] = {{"px", 1},          {"pt", 96 / 72.f},  {"pc", 16}, {"in", 96},
                 {"mm", 96 / 25.4f}, {"cm", 96 / 2.54f}, {"em", 16}, {"ex", 8}};
    const String trimmed = text.trim();
    if (trimmed.endsWithChar('%'))
        return 0;
    for (const auto& unit : units)
        if (trimmed.endsWithIgnoreCase(unit.name))
            return trimmed.getFloatValue() * unit.pixels;
    return trimmed.getFloatValue();
}

// The coordinates of what lies inside. Without valid ones, nothing.
std::optional<juce::Rectangle<float>> viewbox_of(const XmlElement& element) {
    auto numbers =
        juce::StringArray::fromTokens(element.getStringAttribute("viewBox"), " ,\t\r\n", "");
    // "0, 0, 24, 24" is split at the comma and at the blank, which leaves empty pieces between
    // them. Indexes past the end give empty text and so 0, which is why the count can be checked
    // last.
    numbers.removeEmptyStrings();
    const juce::Rectangle<float> box(numbers[0].getFloatValue(), numbers[1].getFloatValue(),
                                     numbers[2].getFloatValue(), numbers[3].getFloatValue());
    return numbers.size() == 4 && box.isFinite() ? std::optional(box) : std::nullopt;
}

// Leads from the coordinates of the viewBox to the area. For "0 0 24 24" in an area of 48 by 96,
// the scale is 2 and the content is moved down by 24, as it is centred unless told otherwise;
// "slice" would scale by 4 and let the sides stick out. Without a viewBox the content is only
// moved to the corner of the area.
AffineTransform fit(const XmlElement& element, juce::Rectangle<float> area) {
    const auto box = viewbox_of(element);
    if (!box)
        return AffineTransform::translation(area.getPosition());
    const String way = element.getStringAttribute("preserveAspectRatio").trim();
    using Place = juce::RectanglePlacement;
    const int flags = way.startsWith("none")
                          ? Place::stretchToFit
                          : (way.contains("slice") ? Place::fillDestination : 0) |
                                (way.contains("xMin")   ? Place::xLeft
                                 : way.contains("xMax") ? Place::xRight
                                                        : Place::xMid) |
                                (way.contains("YMin")   ? Place::yTop
                                 : way.contains("YMax") ? Place::yBottom
                                                        : Place::yMid);
    return box == area ? AffineTransform() : Place(flags).getTransformToFit(*box, area);
}

// For what lies in the element.
void add_transform(XmlElement& element, const AffineTransform& t) {
    if (t.isIdentity())
        return;
    // Put behind what is already there, and so applied to the content before it. The six numbers
    // go column by column, as matrix() expects them.
    String text = element.getStringAttribute("transform") + " matrix(";
    for (const float each : {t.mat00, t.mat10, t.mat01, t.mat11, t.mat02, t.mat12})
        text += String(each, 9) + " ";
    element.setAttribute("transform", (text + ")").trimStart());
}

// In a list the last entry acts first, so each new one is placed before the result so far.
// "translate(10,0) scale(2)" takes the point 1, 0 to 2, 0 and then to 12, 0.
AffineTransform transform_of(String text) {
    AffineTransform result;
    for (; text.containsChar('('); text = text.fromFirstOccurrenceOf(")", false, false)) {
        const String kind = text.upToFirstOccurrenceOf("(", false, false);
        auto words = juce::StringArray::fromTokens(
            text.fromFirstOccurrenceOf("(", false, false).upToFirstOccurrenceOf(")", false, false),
            " ,\t\r\n", "");
        words.removeEmptyStrings();
        float n[6];
        // Numbers that aren't given become 0, so "translate(5)" moves sideways only and
        // "rotate(30)" turns around the origin. scale is the exception: with one number, it takes
        // this for both directions.
        for (int i = 0; i < 6; ++i)
            n[i] = words[i].getFloatValue();
        result = (kind.contains("matrix")      ? AffineTransform(n[0], n[2], n[4], n[1], n[3], n[5])
                  : kind.contains("translate") ? AffineTransform::translation(n[0], n[1])
                  : kind.contains("scale")     ? AffineTransform::scale(n[0], n[words.size() > 1])
                  : kind.contains("rotate")
                      ? AffineTransform::rotation(juce::degreesToRadians(n[0]), n[1], n[2])
                  : kind.contains("skewX")
                      ? AffineTransform::shear(std::tan(juce::degreesToRadians(n[0])), 0)
                  : kind.contains("skewY")
                      ? AffineTransform::shear(0, std::tan(juce::degreesToRadians(n[0])))
                      : AffineTransform())
                     .followedBy(result);
    }
    return result;
}

// For what is measured in parts of another element.
AffineTransform in_parts_of(juce::Rectangle<float> box) {
    // The unit square becomes the box. With a box at 10, 20 of 100 by 50, the point 0.5, 0.5 lands
    // on 60, 45, its centre.
    return AffineTransform::scale(box.getWidth(), box.getHeight()).translated(box.getPosition());
}

// The plain attribute wins over the one with a prefix. The "#" is still in front of the name, and
// callers cut it off.
String linked(const XmlElement& element) {
    return element.getStringAttribute("href", element.getStringAttribute("xlink:href")).trim();
}

// "url(#name)"
String name_in(const String& url) {
    // Quotes and a colour behind the bracket are dropped: "url('#a') red" gives "a". Whatever
    // doesn't begin with "url" gives an empty name.
    return url.startsWithIgnoreCase("url") ? url.fromFirstOccurrenceOf("#", false, false)
                                                 .upToFirstOccurrenceOf(")", false, false)
                                                 .trim()
                                                 .unquoted()
                                           : String();
}

// Good for one call of write: the allowance of copies and the count of fitted gradients run on and
// aren't reset. names and referred point into the source tree, which must outlive the Writer and
// stay unchanged.
class Writer {
public:
    explicit Writer(const XmlElement& source) : styles(source) { findNames(source); }

    std::unique_ptr<XmlElement> write(const XmlElement& root, float width, float height);

private:
    const SvgStyles styles;
    // Belongs to the tree that write returns, and is set there before any element is written,
    // because writeGradient adds to it.
    XmlElement* gradients = nullptr; // that are written
    int fitted = 0;                  // of them, for one shape each
    std::map<String, const XmlElement*> names;
    std::vector<const XmlElement*> referred; // those that are being written, one for another
    int copies = 50000; // that may still be written: a few lines could ask for any number

    void findNames(const XmlElement& element);
    const XmlElement* named(const String& name) const;
    std::unique_ptr<XmlElement> styled(const XmlElement& from, const String& tag) const;

    const XmlElement* complete(const XmlElement& from, XmlElement& result) const;
    XmlElement& writeGradient(const XmlElement& from) const;
    void fitGradients(XmlElement& shape, const XmlElement& from, const Surroundings& around);
    void writePattern(const XmlElement& pattern, const XmlElement& shape, XmlElement& into,
                      Surroundings around);
    void writeMarker(const XmlElement& marker, juce::Point<float> at, float angle, XmlElement& into,
                     const Surroundings& around);
    void writeMarkers(const XmlElement& shape, const XmlElement& from, XmlElement& into,
                      const Surroundings& around);
    juce::Path outlineOf(const XmlElement& from, Surroundings around);
    void writeElement(const XmlElement& from, XmlElement& into, Surroundings around);
    void writeChildren(const XmlElement& from, XmlElement& into, const Surroundings& around);
    void writeCopy(const XmlElement& use, const XmlElement& target, XmlElement& into,
                   Surroundings around);
    void writeViewport(const XmlElement& from, XmlElement& into, juce::Rectangle<float> area,
                       Surroundings around);
    void writeShade(const XmlElement& from, const XmlElement& user, XmlElement& into,
                    Surroundings around);
    template <class Write> void follow(const XmlElement* target, Write write);
    void takeColours(XmlElement& element, Surroundings& around) const;
    XmlElement& makeLayer(const XmlElement& from, XmlElement& element, XmlElement& into,
                          const Surroundings& around);
};

void Writer::findNames(const XmlElement& element) {
    for (const XmlElement* child : element.getChildIterator()) {
        // The first element with an id keeps it, in the order of the document, because emplace
        // doesn't replace. The root itself isn't entered, so nothing can refer to it.
        if (child->hasAttribute("id"))
            names.emplace(child->getStringAttribute("id"), child);
        findNames(*child);
    }
}

const XmlElement* Writer::named(const String& name) const {
    const auto found = names.find(name);
    return found == names.end() ? nullptr : found->second;
}

// Without its children.
std::unique_ptr<XmlElement> Writer::styled(const XmlElement& from, const String& tag) const {
    // The source's id stays behind, so that no name in a file, such as "layer 1", can be taken for
    // one of the marks that make_layers looks for. Elements written several times don't repeat an
    // id either.
    auto result = std::make_unique<XmlElement>(tag);
    for (int i = 0; i < from.getNumAttributes(); ++i)
        if (!is_one_of(from.getAttributeName(i), {"id", "class", "style"}))
            result->setAttribute(from.getAttributeName(i), from.getAttributeValue(i));
    styles.apply(from, *result);
    if (const String moved = result->getStringAttribute("transform"); moved.isNotEmpty())
        result->setAttribute("transform", moved
                                              .replaceCharacters("\t\r\n", "   ") // as it is read
                                              .replace("),", ") ")
                                              .trim());
    return result;
}

// Writes what another element refers to, unless that led here itself.
template <class Write> void Writer::follow(const XmlElement* target, Write write) {
    constexpr size_t deepest = 10;
    // referred is the path of references that led here. An element already on it would contain
    // itself, as when a group holds a "use" of that group, and is passed over. The limit of ten
    // also holds for long chains without a circle, whose copies could multiply at each step.
    if (!target || referred.size() >= deepest ||
        std::find(referred.begin(), referred.end(), target) != referred.end())
        return;
    referred.push_back(target);
    write(*target);
    referred.pop_back();
}

// --- Colours

bool is_gradient(const XmlElement* element) {
    return element && (element->hasTagNameIgnoringNamespace("linearGradient") ||
                       element->hasTagNameIgnoringNamespace("radialGradient"));
}

bool is_pattern(const XmlElement* element) {
    return element && element->hasTagNameIgnoringNamespace("pattern");
}

// With all attributes that it takes from others of its kind. Returns the one whose content counts.
const XmlElement* Writer::complete(const XmlElement& from, XmlElement& result) const {
    // Walks along the links from the element itself. An attribute is taken only where the result
    // has none yet, so the nearest one wins, and the content comes from the first element that has
    // children. Eight steps at most also end a chain that leads back to itself.
    const XmlElement* content = nullptr;
    const XmlElement* next = &from;
    for (int i = 0; i < 8 && (is_gradient(next) || is_pattern(next)); ++i) {
        for (int a = 0; a < next->getNumAttributes(); ++a)
            if (const String name = next->getAttributeName(a);
                !name.endsWith("href") && !result.hasAttribute(name))
                result.setAttribute(name, next->getAttributeValue(a));
        if (!content && next->getFirstChildElement())
            content = next;
        next = named(linked(*next).substring(1));
    }
    return content;
}

XmlElement& Writer::writeGradient(const XmlElement& from) const {
    auto* const result = new XmlElement(from.getTagNameWithoutNamespace());
    // The defs element owns the new gradient from here on, so the returned reference stays good as
    // long as the tree does.
    gradients->addChildElement(result);
    const XmlElement* const stops = complete(from, *result);
    result->setAttribute("id", from.getStringAttribute("id"));
    // Plain numbers are parts of the shape, too.
    if (result->getStringAttribute("gradientUnits") != "userSpaceOnUse")
        for (const char* name : {"x1", "y1", "x2", "y2", "cx", "cy", "r"})
            if (const String value = result->getStringAttribute(name);
                value.isNotEmpty() && !value.endsWithChar('%'))
                result->setAttribute(name, String(value.getFloatValue() * 100) + "%");
    if (!stops)
        return *result;
    // Repeats the first or last stop at the very end of the range. Stops at 20% and 80% get copies
    // at 0 and 1, so that the outer fifths have the colour of their neighbour instead of a blend.
    // A gradient without stops gets none.
    const auto copy_end = [&](int at, const char* offset) {
        if (const XmlElement* const end = result->getChildElement(at)) {
            auto* const copy = new XmlElement(*end);
            copy->setAttribute("offset", offset);
            result->insertChildElement(copy, at ? -1 : 0);
        }
    };
    for (const XmlElement* stop : stops->getChildIterator()) {
        if (!stop->hasTagNameIgnoringNamespace("stop"))
            continue;
        std::unique_ptr<XmlElement> own = styled(*stop, "stop");
        if (own->getStringAttribute("stop-color").equalsIgnoreCase("currentColor"))
            own->setAttribute("stop-color", own->getStringAttribute("color", "#000000"));
        result->addChildElement(own.release());
    }
    // The colours at the ends go on.
    copy_end(0, "0");
    copy_end(result->getNumChildElements() - 1, "1");
    return *result;
}

// Those that are measured in parts of a shape get the coordinates of this one: the framework would
// turn them in others, and leave them round where the shape isn't.
void Writer::fitGradients(XmlElement& shape, const XmlElement& from, const Surroundings& around) {
    // Measured for the first colour that needs it and used again for the second, since an outline
    // means writing and reading the shape once more.
    juce::Rectangle<float> box;
    for (const char* const colour : {"fill", "stroke"}) {
        const String name = name_in(shape.getStringAttribute(colour));
        if (!is_gradient(named(name)))
            continue;
        XmlElement own("gradient");
        complete(*named(name), own);
        const auto part = [&](const char* side, float usual) {
            const String value = own.getStringAttribute(side).trim();
            return value.isEmpty() ? usual
                                   : value.getFloatValue() / (value.endsWithChar('%') ? 100 : 1);
        };
        // A linear gradient that runs exactly along one axis, without a transform of its own,
        // looks the same either way, so it keeps the shared definition and saves a copy.
        const bool straight = named(name)->hasTagNameIgnoringNamespace("linearGradient") &&
                              !own.hasAttribute("gradientTransform") &&
                              (part("x1", 0) == part("x2", 1) || part("y1", 0) == part("y2", 0));
        // Each is looked for among all.
        constexpr int most = 1000;
        if (own.getStringAttribute("gradientUnits") == "userSpaceOnUse" || straight ||
            fitted >= most)
            continue;
        if (box.isEmpty())
            box = outlineOf(from, around).getBounds();
        // A shape without an area, such as a level line, offers nothing to measure parts of.
        if (box.isEmpty())
            return;
        XmlElement& result = writeGradient(*named(name));
        // Written as plain fractions, over the percentages that writeGradient made of them,
        // because the transform below scales them up to the box.
        for (const auto& [side, usual] : {std::pair("x1", 0.f),
                                          {"y1", 0.f},
                                          {"x2", 1.f},
                                          {"y2", 0.f},
                                          {"cx", 0.5f},
                                          {"cy", 0.5f},
                                          {"r", 0.5f}})
            result.setAttribute(side, part(side, usual));
        result.setAttribute("gradientUnits", "userSpaceOnUse");
        // The gradient's own transform acts on the unit square, and only then is this laid over
        // the box. From 0, 0 to 1, 1 in a box at 10, 20 of 100 by 50, the colours run from 10, 20
        // to 110, 70. add_transform writes to "transform", so the result is moved to the name that
        // counts for gradients, replacing the one copied there.
        add_transform(
            result,
            transform_of(own.getStringAttribute("gradientTransform")).followedBy(in_parts_of(box)));
        result.setAttribute("gradientTransform", result.getStringAttribute("transform"));
        result.removeAttribute("transform");
        // The running number keeps shapes that share a gradient apart: the first user of "sky"
        // gets "sky/1", the next fitted gradient ends in "/2".
        const String id = name + "/" + String(++fitted);
        result.setAttribute("id", id);
        shape.setAttribute(colour, "url(#" + id + ")");
    }
}

// Changes the element and its surroundings together, so it has to come before the children are
// written. Below a group with fill="currentColor", a child with color="blue" gets fill="blue" even
// though it names no fill. Where nothing changes, the attribute is left out and the framework's
// own inheritance goes on.
void Writer::takeColours(XmlElement& element, Surroundings& around) const {
    const String own = element.getStringAttribute("color").trim();
    const bool changes = own.isNotEmpty() && !own.equalsIgnoreCase("inherit") &&
                         !own.equalsIgnoreCase("currentColor");
    if (changes)
        around.color = own;
    for (const auto& [name, follows] :
         {std::pair("fill", &around.fillfollows), {"stroke", &around.strokefollows}}) {
        String value = element.getStringAttribute(name).trim();
        // Patterns are painted apart by writePattern, so the reference itself must not reach the
        // framework. "url(#dots)" becomes "none", "url(#dots) red" becomes "red".
        if (const String url = name_in(value); url.isNotEmpty() && !is_gradient(named(url))) {
            // The colour that stands behind it is for those who can't draw it.
            value = value.fromFirstOccurrenceOf(")", false, false).trim();
            element.setAttribute(name, value.isEmpty() ? "none" : value);
        }
        if (value.equalsIgnoreCase("transparent"))
            element.setAttribute(name, "none");
        if (value == "context-stroke")
            element.setAttribute(name, around.markedline);
        if (value.isNotEmpty() && !value.equalsIgnoreCase("inherit"))
            *follows = value.equalsIgnoreCase("currentColor");
        if (*follows && (value.isNotEmpty() || changes))
            element.setAttribute(name, around.color);
    }
}

// --- Elements

void Writer::writeChildren(const XmlElement& from, XmlElement& into, const Surroundings& around) {
    // A group takes the longer for each part the more it has: many become several groups.
    constexpr int most = 100;
    // 250 children become groups of 100, 100 and 50. Inside a text this is left out, as a group
    // there would tear the text apart.
    const bool many = !around.text && from.getNumChildElements() > most;
    XmlElement* place = &into;
    int count = 0;
    for (const XmlElement* child : from.getChildIterator()) {
        if (many && count++ % most == 0)
            place = into.createNewChildElement("g");
        writeElement(*child, *place, around);
    }
}

// In its own coordinates, without its lines.
juce::Path Writer::outlineOf(const XmlElement& from, Surroundings around) {
    // Writes the element alone into a drawing of its own, lets the framework read that and takes
    // the path. Clipping mode leaves out gradients, patterns, markers and layers, which themselves
    // ask for outlines, so this can't call itself without end. An element that draws nothing gives
    // an empty path.
    XmlElement drawing("svg");
    drawing.setAttribute("width", around.width);
    drawing.setAttribute("height", around.height);
    around.clipping = true;
    around.text = nullptr; // it would keep parts of this drawing
    writeElement(from, drawing, around);
    // The caller works inside the element's transform, where bounds that already contain it would
    // be moved twice.
    if (XmlElement* const element = drawing.getFirstChildElement())
        element->removeAttribute("transform");
    const auto drawn = juce::Drawable::createFromSVG(drawing);
    return drawn ? drawn->getOutlineAsPath() : juce::Path();
}

void Writer::writeMarker(const XmlElement& marker, juce::Point<float> at, float angle,
                         XmlElement& into, const Surroundings& around) {
    const auto side = [&](const char* name) {
        return marker.hasAttribute(name) ? length_of(marker.getStringAttribute(name)) : 3;
    };
    // Leads from the marker's coordinates to its size, where a side that isn't given is 3. The
    // reference point goes the same way, so that both are in one measure.
    const AffineTransform inside = fit(marker, {side("markerWidth"), side("markerHeight")});
    const auto origin = juce::Point(length_of(marker.getStringAttribute("refX")),
                                    length_of(marker.getStringAttribute("refY")))
                            .transformedBy(inside);
    const float scale =
        marker.getStringAttribute("markerUnits") == "userSpaceOnUse" ? 1 : around.linewidth;
    std::unique_ptr<XmlElement> group = styled(marker, "g");
    for (const char* name : {"width", "height", "viewBox", "transform"})
        group->removeAttribute(name);
    // First the reference point comes to 0, then the marker grows with the line, turns and moves
    // to its place; in another order it would turn around the wrong point. With viewBox "0 0 10
    // 10", size 3, refX 5 and a line width of 2, the reference point is at 1.5, and the marker
    // reaches from 3 before the end of the line to 3 beyond it.
    add_transform(*group, inside.translated(-origin).scaled(scale).rotated(angle).translated(at));
    for (const auto& [name, usual] : {std::pair("fill", "#000000"), {"stroke", "none"}})
        if (!group->hasAttribute(name))
            group->setAttribute(name, usual);
    // A marker takes no colours, font or line from the shape that uses it. Only the measures, the
    // depth and the line's colour for "context-stroke" come along.
    Surroundings own = {.width = around.width, .height = around.height, .depth = around.depth + 1};
    own.markedline = around.line;
    takeColours(*group, own);
    follow(&marker, [&](const XmlElement&) { writeChildren(marker, *group, own); });
    into.addChildElement(group.release());
}

// The arrows and dots at the ends of a line.
void Writer::writeMarkers(const XmlElement& shape, const XmlElement& from, XmlElement& into,
                          const Surroundings& around) {
    std::vector<juce::Point<float>> points; // also those that bend it: it begins towards them
    const juce::Path outline = outlineOf(from, around);
    for (juce::Path::Iterator part(outline); part.next();) {
        using Part = juce::Path::Iterator;
        // How many of the three points count depends on the kind of part. The control points of
        // curves are among them, because a curve leaves its start towards the first and reaches
        // its end from the last.
        const juce::Point<float> given[] = {
            {part.x1, part.y1}, {part.x2, part.y2}, {part.x3, part.y3}};
        const int count = part.elementType == Part::closePath     ? 0
                          : part.elementType == Part::cubicTo     ? 3
                          : part.elementType == Part::quadraticTo ? 2
                                                                  : 1;
        // A point equal to the one before is dropped, as there is no direction between the two.
        // With fewer than two points left, the shape gets no markers.
        for (int i = 0; i < count; ++i)
            if (points.empty() || points.back() != given[i])
                points.push_back(given[i]);
    }
    if (points.size() < 2)
        return;
    const auto write = [&](const char* name, juce::Point<float> at, juce::Point<float> direction) {
        const XmlElement* const marker = named(name_in(shape.getStringAttribute(name)));
        if (!marker || !marker->hasTagNameIgnoringNamespace("marker"))
            return;
        const String way = marker->getStringAttribute("orient");
        // The angle follows the line, so an arrow at the start points into it. This way of
        // orienting turns it by half a circle: on a line from 0, 0 to 10, 0, the start marker
        // looks left and the end marker right.
        const bool back = way == "auto-start-reverse" && at == points.front();
        writeMarker(*marker, at,
                    way.startsWith("auto") ? std::atan2(direction.y, direction.x) +
                                                 (back ? juce::MathConstants<float>::pi : 0)
                                           : juce::degreesToRadians(way.getFloatValue()),
                    into, around);
    };
    write("marker-start", points.front(), points[1] - points.front());
    write("marker-end", points.back(), points.back() - points[points.size() - 2]);
}

// Fills a shape with copies of what the pattern contains.
void Writer::writePattern(const XmlElement& pattern, const XmlElement& shape, XmlElement& into,
                          Surroundings around) {
    XmlElement own("pattern");
    const XmlElement* const content = complete(pattern, own);
    const juce::Rectangle<float> area = outlineOf(shape, around).getBounds();
    // In units of the shape, "25%" and "0.25" both mean a quarter of its width or height;
    // otherwise lengths are taken as they are. A side that isn't given is 0, and a tile without an
    // area paints nothing.
    const auto side = [&](const char* name, float whole) {
        const String text = own.getStringAttribute(name);
        return own.getStringAttribute("patternUnits") == "userSpaceOnUse" ? length_of(text)
               : text.trimEnd().endsWithChar('%') ? text.getFloatValue() / 100 * whole
                                                  : text.getFloatValue() * whole;
    };
    const juce::Rectangle<float> tile(side("x", area.getWidth()), side("y", area.getHeight()),
                                      side("width", area.getWidth()),
                                      side("height", area.getHeight()));
    const AffineTransform moved = transform_of(own.getStringAttribute("patternTransform"));
    if (!content || area.isEmpty() || tile.isEmpty() || moved.isSingularity())
        return;
    const bool parts = own.getStringAttribute("patternUnits") != "userSpaceOnUse";
    const juce::Point<float> origin =
        tile.getPosition() + (parts ? area.getPosition() : juce::Point<float>());
    // The tiles are laid in the pattern's coordinates, so the shape's box is brought back into
    // them. An area of 100 with tiles of 30 has 100 / 30 = 3.33, rounded up to 4 columns. The
    // 0.001 keeps a rounding error in an exact fit, such as 3.0000002, from adding a column.
    const juce::Rectangle<float> all = area.transformedBy(moved.inverted()) - origin;
    const float left = std::floor(all.getX() / tile.getWidth() + 0.001f),
                top = std::floor(all.getY() / tile.getHeight() + 0.001f),
                columns = std::ceil(all.getRight() / tile.getWidth() - 0.001f) - left,
                rows = std::ceil(all.getBottom() / tile.getHeight() - 0.001f) - top;
    constexpr float most = 2000;
    // 40 by 50 tiles are just allowed. Written as a negation, the test also turns away a product
    // that isn't a number.
    if (!(columns * rows <= most))
        return;
    // A layer of full opacity whose first child is the clip. make_layers knows both by their ids,
    // and the caller adds what is drawn behind the clip.
    const auto add_layer = [](XmlElement& outer) {
        XmlElement* const layer = outer.createNewChildElement("g");
        layer->setAttribute("id", layer_mark + String(1));
        layer->createNewChildElement("g")->setAttribute("id", clip_mark);
        return layer;
    };
    XmlElement* const filled = add_layer(into);
    Surroundings outline = around;
    outline.clipping = true;
    writeElement(shape, *filled->getFirstChildElement(), outline);
    // The group that writeElement puts around the pattern already has the shape's transform, which
    // would otherwise count twice for the clip.
    if (XmlElement* const inside = filled->getFirstChildElement()->getFirstChildElement())
        inside->removeAttribute("transform");
    XmlElement* const tiles = filled->createNewChildElement("g");
    add_transform(*tiles, moved);
    // A viewBox decides over the units of the content. Either way, this leads from the content's
    // coordinates to a tile that begins at 0, 0.
    const AffineTransform inside =
        viewbox_of(own) ? fit(own, tile.withZeroOrigin())
        : own.getStringAttribute("patternContentUnits") == "objectBoundingBox"
            ? AffineTransform::scale(area.getWidth(), area.getHeight())
            : AffineTransform();
    around = {.width = around.width, .height = around.height, .depth = around.depth + 1};
    follow(&pattern, [&](const XmlElement&) {
        for (int i = 0; i < (int)(columns * rows) && --copies >= 0; ++i) {
            XmlElement* const one = add_layer(*tiles);
            // Tiles go row by row: with 4 columns, number 5 is in column 1 of row 1, counted from
            // 0 and moved on by left and top.
            add_transform(*one,
                          AffineTransform::translation(
                              origin.x + (left + (float)(i % (int)columns)) * tile.getWidth(),
                              origin.y + (top + (float)(i / (int)columns)) * tile.getHeight()));
            // Cuts each copy at the edges of its tile, so that content that is too large doesn't
            // run into the neighbours.
            XmlElement* const edge = one->getFirstChildElement()->createNewChildElement("rect");
            edge->setAttribute("width", tile.getWidth());
            edge->setAttribute("height", tile.getHeight());
            XmlElement* const group = one->createNewChildElement("g");
            add_transform(*group, inside);
            // Stated outright, because a pattern's content would otherwise inherit the colours of
            // the groups around the shape.
            group->setAttribute("fill", "#000000");
            group->setAttribute("stroke", "none");
            writeChildren(*content, *group, around);
        }
    });
}

// What a clip or a mask consists of. It looks the same wherever it is used.
void Writer::writeShade(const XmlElement& from, const XmlElement& user, XmlElement& into,
                        Surroundings around) {
    std::unique_ptr<XmlElement> group = styled(from, "g");
    const bool clips = from.hasTagNameIgnoringNamespace("clipPath");
    // Parts of a shape refer to the one that uses the clip or mask, so its bounds give the scale,
    // and a shared clip is written anew for each user.
    if (from.getStringAttribute(clips ? "clipPathUnits" : "maskContentUnits") ==
        "objectBoundingBox")
        add_transform(*group, in_parts_of(outlineOf(user, around).getBounds()));
    // The group is written inside the layer of its user, so these values must be stated here, or
    // the framework would look them up in the groups further out.
    for (const auto& [name, value] : {std::pair("fill", "#000000"),
                                      {"stroke", "none"},
                                      {"fill-opacity", "1"},
                                      {"fill-rule", "nonzero"}})
        if (!group->hasAttribute(name))
            group->setAttribute(name, value);
    around = {.clipping = clips,
              .width = around.width,
              .height = around.height,
              .depth = around.depth + 1};
    takeColours(*group, around);
    for (const char* name : {"x", "y", "width", "height", "clip-path", "mask", "opacity"})
        group->removeAttribute(name);
    // Tells make_layers which role the group has. Any "mask-type" other than "alpha" counts by
    // light.
    group->setAttribute("id", clips                                               ? clip_mark
                              : group->getStringAttribute("mask-type") == "alpha" ? veil_mark
                                                                                  : mask_mark);
    follow(&from, [&](const XmlElement&) { writeChildren(from, *group, around); });
    into.addChildElement(group.release());
}

// Moves what can't be said about a single shape to a group around it.
XmlElement& Writer::makeLayer(const XmlElement& from, XmlElement& element, XmlElement& into,
                              const Surroundings& around) {
    // Returns where the element belongs: the new layer, or into when none is needed. The
    // attributes are removed in both cases, since the layer stands for them. "50%" gives 0.5, and
    // values outside 0 to 1 are brought back into that range.
    const String opacity = element.getStringAttribute("opacity").trim();
    const float alpha =
        opacity.isEmpty()
            ? 1
            : juce::jlimit(0.f, 1.f,
                           opacity.getFloatValue() * (opacity.endsWithChar('%') ? 0.01f : 1));
    const XmlElement* const clip = named(name_in(element.getStringAttribute("clip-path")));
    const XmlElement* const mask = named(name_in(element.getStringAttribute("mask")));
    for (const char* name : {"opacity", "clip-path", "mask"})
        element.removeAttribute(name);
    const bool clips = clip && clip->hasTagNameIgnoringNamespace("clipPath");
    const bool masks = mask && mask->hasTagNameIgnoringNamespace("mask");
    // In an outline neither opacity nor a further clip or mask counts, so no layer is made there.
    if (around.clipping || !(alpha < 1 || clips || masks))
        return into;
    XmlElement* const layer = into.createNewChildElement("g");
    // The opacity travels in the id, with four decimals, and make_layers reads it back from behind
    // the last blank.
    layer->setAttribute("id", layer_mark + String(alpha, 4));
    if (element.hasAttribute("transform")) // holds for the clip, too
        layer->setAttribute("transform", element.getStringAttribute("transform"));
    // Now the layer has it; left on the element, it would apply twice.
    element.removeAttribute("transform");
    if (clips)
        writeShade(*clip, from, *layer, around);
    if (masks)
        writeShade(*mask, from, *layer, around);
    return *layer;
}

// An area with coordinates of its own.
void Writer::writeViewport(const XmlElement& from, XmlElement& into, juce::Rectangle<float> area,
                           Surroundings around) {
    // Content is measured in the viewBox from here on, so with "0 0 200 100" a width of "50%"
    // further down is 100, whatever the size of the area. Without a viewBox, the area itself is
    // the measure.
    add_transform(into, fit(from, area));
    const juce::Rectangle<float> inside = viewbox_of(from).value_or(area);
    around.width = inside.getWidth();
    around.height = inside.getHeight();
    writeChildren(from, into, around);
}

void Writer::writeCopy(const XmlElement& use, const XmlElement& target, XmlElement& into,
                       Surroundings around) {
    const float x = length_of(use.getStringAttribute("x")),
                y = length_of(use.getStringAttribute("y"));
    // Anything but a symbol or a drawing is simply moved by x and y and written like an element
    // that stands here. Those two have an area of their own, which the "use" can set.
    if (!target.hasTagNameIgnoringNamespace("symbol") &&
        !target.hasTagNameIgnoringNamespace("svg")) {
        add_transform(into, AffineTransform::translation(x, y));
        writeElement(target, into, around);
        return;
    }
    std::unique_ptr<XmlElement> own = styled(target, "g");
    takeColours(*own, around);
    around.font.change(*own);
    // The size on the "use" wins, then that of the target, and without either the whole
    // surroundings are filled. A length of 0 counts as not given.
    const auto side = [&](const char* name, float whole) {
        const float wanted = length_of(use.getStringAttribute(name));
        const float usual = length_of(own->getStringAttribute(name));
        return wanted > 0 ? wanted : usual > 0 ? usual : whole;
    };
    const juce::Rectangle<float> area(x, y, side("width", around.width),
                                      side("height", around.height));
    for (const char* name : {"x", "y", "width", "height", "transform"})
        own->removeAttribute(name);
    writeViewport(target, *own, area, around);
    into.addChildElement(own.release());
}

void Writer::writeElement(const XmlElement& from, XmlElement& into, Surroundings around) {
    // Counted from the parent's depth, on a copy, so siblings share a depth. The allowance of
    // copies shrinks only inside a reference or an outline, where a small file could ask for
    // endless elements; those that stand in the file themselves are free.
    constexpr int deepest = 250; // whoever reads or draws it goes down into each
    if (++around.depth > deepest || ((!referred.empty() || around.clipping) && --copies < 0))
        return;
    if (from.isTextElement()) {
        if (around.text)
            around.text->add(from.getText(), around.font, into);
        return;
    }
    String tag = from.getTagNameWithoutNamespace();
    if (around.text && tag == "a")
        tag = "tspan";
    const bool shape =
        is_one_of(tag, {"path", "rect", "circle", "ellipse", "line", "polyline", "polygon"});
    const bool leaf = shape || is_one_of(tag, {"text", "tspan", "image"});
    // Everything else stays out, including definitions, symbols and clips, which are written where
    // something refers to them.
    if (!leaf && !is_one_of(tag, {"g", "a", "svg", "switch", "use"}))
        return;
    std::unique_ptr<XmlElement> element = styled(from, leaf ? tag : "g");
    if (element->getStringAttribute("display").trim() == "none")
        return;
    // Hiding by "display" drops the element with all it contains. Hiding by "visibility" is only
    // handed on, and leaves are what it drops, because a child of a hidden group may turn visible
    // again.
    element->removeAttribute("display");
    if (const String seen = element->getStringAttribute("visibility").trim();
        seen.isNotEmpty() && seen != "inherit")
        around.hidden = seen != "visible";
    if (leaf && around.hidden)
        return;
    // Looked up before takeColours, which replaces the reference to a pattern by a plain colour.
    const XmlElement* const pattern = named(name_in(element->getStringAttribute("fill")));
    takeColours(*element, around);
    around.font.change(*element);
    if (element->hasAttribute("stroke-width"))
        around.linewidth = length_of(element->getStringAttribute("stroke-width"));
    around.line = element->getStringAttribute("stroke", around.line);
    // One opaque fill and no line: what is left is the bare area, which serves as a clip or gets
    // measured. "clip-rule" then decides what is inside, in place of the usual rule.
    if (around.clipping) {
        element->setAttribute("fill", "#000000");
        element->removeAttribute("stroke");
        if (element->hasAttribute("clip-rule"))
            element->setAttribute("fill-rule", element->getStringAttribute("clip-rule"));
    }
    // "25%" in surroundings 200 wide becomes 50. The framework then finds plain numbers and
    // needn't know which element the parts refer to.
    const auto resolve = [&](float whole, std::initializer_list<const char*> lengths) {
        for (const char* name : lengths)
            if (const String value = element->getStringAttribute(name).trim();
                value.endsWithChar('%'))
                element->setAttribute(name, value.getFloatValue() / 100 * whole);
    };
    resolve(around.width, {"x", "width", "cx", "r", "rx", "x1", "x2"});
    resolve(around.height, {"y", "height", "cy", "ry", "y1", "y2"});
    if (tag == "image")
        element->setAttribute("xlink:href", linked(from));
    // A single shape is as faint as its colours.
    const bool patterned = shape && is_pattern(pattern) && !around.clipping;
    const bool marked =
        shape && !around.clipping &&
        (element->hasAttribute("marker-start") || element->hasAttribute("marker-end"));
    // A pattern or markers make several drawings of one shape. Where they overlap, fading each
    // alone would let one shine through another, so their opacity goes to a layer around all of
    // them.
    const bool several = patterned || marked;
    if (shape && !around.clipping)
        fitGradients(*element, from, around);
    // Taken off for a single shape and put back below, so that makeLayer sees no opacity and makes
    // a layer only for a clip or mask.
    const String faint = shape && !several ? element->getStringAttribute("opacity") : String();
    if (shape && !several)
        element->removeAttribute("opacity");
    // Parts of a text stay within it, because a layer in between would take them out of the line.
    XmlElement& place = around.text ? into : makeLayer(from, *element, into, around);
    if (faint.isNotEmpty())
        element->setAttribute("opacity", faint);

    // Kept because position and size are removed next from what becomes a group, while "use",
    // "svg" and markers still read them.
    const XmlElement own(*element);
    if (!leaf)
        for (const char* name : {"x", "y", "width", "height"})
            element->removeAttribute(name);
    if (tag == "use") {
        follow(named(linked(from).substring(1)),
               [&](const XmlElement& target) { writeCopy(own, target, *element, around); });
    } else if (tag == "svg") {
        const float width = length_of(own.getStringAttribute("width")),
                    height = length_of(own.getStringAttribute("height"));
        writeViewport(from, *element,
                      {length_of(own.getStringAttribute("x")),
                       length_of(own.getStringAttribute("y")), width > 0 ? width : around.width,
                       height > 0 ? height : around.height},
                      around);
    } else if (tag == "switch") {
        // Writes the first child that makes no special demands and ignores the others, which are
        // alternatives to it.
        for (const XmlElement* child : from.getChildIterator())
            if (!child->isTextElement() && !child->hasAttribute("requiredExtensions") &&
                !child->hasTagNameIgnoringNamespace("foreignObject")) {
                writeElement(*child, *element, around);
                break;
            }
    } else if (tag == "text" || around.text) {
        // The outermost element of a text holds the line, and those inside it add to the same one
        // through the pointer, which is valid until this call returns. The line ends after all
        // children are written, when its content is known.
        SvgText whole;
        if (!around.text)
            around.text = &whole;
        around.text->move(own, around.font);
        writeChildren(from, *element, around);
        whole.endLine();
    } else if (!shape) {
        writeChildren(from, *element, around);
    }
    if (!several) {
        place.addChildElement(element.release());
        return;
    }
    // The pattern lies at the bottom, then comes the shape with its line, and markers are on top.
    // The transform moves to the group, so that it holds for all of them once.
    XmlElement* const both = place.createNewChildElement("g");
    if (element->hasAttribute("transform"))
        both->setAttribute("transform", element->getStringAttribute("transform"));
    element->removeAttribute("transform");
    if (patterned)
        writePattern(*pattern, from, *both, around);
    both->addChildElement(element.release());
    if (marked)
        writeMarkers(own, from, *both, around);
}

std::unique_ptr<XmlElement> Writer::write(const XmlElement& root, float width, float height) {
    auto result = std::make_unique<XmlElement>("svg");
    result->setAttribute("width", width);
    result->setAttribute("height", height);
    gradients = result->createNewChildElement("defs");
    // All gradients of the file are written under their own ids before any shape, so that a
    // reference finds its target wherever it stands in the source.
    for (const auto& [name, element] : names)
        if (is_gradient(element))
            writeGradient(*element);
    // The root takes the steps of a group in writeElement here, because its size comes from the
    // caller, sides worked out from the viewBox included, and not from its attributes. A root that
    // isn't displayed leaves a drawing without content.
    Surroundings around{.width = width, .height = height};
    std::unique_ptr<XmlElement> all = styled(root, "g");
    if (all->getStringAttribute("display").trim() == "none")
        return result;
    if (!all->hasAttribute("fill")) // also where a line doesn't end at its start
        all->setAttribute("fill", "#000000");
    takeColours(*all, around);
    around.font.change(*all);
    around.line = all->getStringAttribute("stroke", around.line);
    if (all->hasAttribute("stroke-width"))
        around.linewidth = length_of(all->getStringAttribute("stroke-width"));
    around.hidden = all->getStringAttribute("visibility", "visible").trim() != "visible";
    for (const char* name : {"x", "y", "width", "height"})
        all->removeAttribute(name);
    XmlElement& place = makeLayer(root, *all, *result, around);
    writeViewport(root, *all, {width, height}, around);
    place.addChildElement(all.release());
    return result;
}

// --- Lines that end elsewhere than they began

bool is_open(const juce::Path& path) {
    // One part that doesn't close is enough: a closed square followed by a single line makes the
    // path open. The flag speaks of the part before the current element, so the last part is
    // judged after the loop.
    bool open = false;
    for (juce::Path::Iterator part(path); part.next();) {
        if (open && part.elementType == juce::Path::Iterator::startNewSubPath)
            return true;
        open = part.elementType != juce::Path::Iterator::closePath;
    }
    return open;
}

juce::Path closed(const juce::Path& path) {
    juce::Path result;
    result.setUsingNonZeroWinding(path.isUsingNonZeroWinding());
    // Closes a part where the next begins or the path ends, unless it closed itself, so that
    // nothing is closed twice. The winding rule is copied as well, or holes could fill up.
    bool open = false;
    for (juce::Path::Iterator part(path); part.next();) {
        using Part = juce::Path::Iterator;
        if (part.elementType == Part::startNewSubPath) {
            if (open)
                result.closeSubPath();
            result.startNewSubPath(part.x1, part.y1);
        } else if (part.elementType == Part::lineTo) {
            result.lineTo(part.x1, part.y1);
        } else if (part.elementType == Part::quadraticTo) {
            result.quadraticTo(part.x1, part.y1, part.x2, part.y2);
        } else if (part.elementType == Part::cubicTo) {
            result.cubicTo(part.x1, part.y1, part.x2, part.y2, part.x3, part.y3);
        } else {
            result.closeSubPath();
        }
        open = part.elementType != Part::closePath;
    }
    if (open)
        result.closeSubPath();
    return result;
}

// The framework begins and ends an arc with lines that are next to nothing, but point anywhere: so
// would the ends of a thick line.
juce::Path without_specks(const juce::Path& path) {
    const juce::Rectangle<float> area = path.getBounds();
    // Measured against the largest coordinate, as rounding errors grow with it: in a path that
    // reaches to 1000, steps shorter than 0.01 are specks.
    const float speck = 1e-5f * std::max({std::abs(area.getX()), std::abs(area.getY()),
                                          std::abs(area.getRight()), std::abs(area.getBottom())});
    juce::Path result;
    result.setUsingNonZeroWinding(path.isUsingNonZeroWinding());
    // The last line waits: it ends where a speck behind it does. A dot stays when it is alone.
    std::optional<juce::Point<float>> line, dot;
    juce::Point<float> start, here;
    bool drawn = false;
    const auto write_line = [&] {
        if (line)
            result.lineTo(*line);
        line.reset();
    };
    // Finishes a part of the path. A speck counts only if nothing else was drawn, so that a dot
    // made of a line without length still shows its round end.
    const auto end = [&] {
        if (dot && !drawn)
            result.lineTo(*dot);
        write_line();
        dot.reset();
        drawn = false;
    };
    // A speck behind a waiting line moves the end of that line, and one at the start or behind a
    // curve is dropped. "here" stays put meanwhile, so a row of tiny steps adds up until it is
    // long enough to count.
    for (juce::Path::Iterator part(path); part.next();) {
        using Part = juce::Path::Iterator;
        const juce::Point<float> next(part.x1, part.y1);
        if (part.elementType == Part::startNewSubPath) {
            end();
            result.startNewSubPath(next);
            start = here = next;
        } else if (part.elementType == Part::closePath) {
            // Sets the end exactly on the start, so that closing adds no tiny line with a
            // direction of its own.
            if (line && line->getDistanceFrom(start) < speck)
                line = start;
            end();
            result.closeSubPath();
            here = start;
        } else if (part.elementType == Part::lineTo && here.getDistanceFrom(next) < speck) {
            (line ? line : dot) = next;
        } else {
            write_line();
            drawn = true;
            if (part.elementType == Part::lineTo)
                line = next;
            else if (part.elementType == Part::quadraticTo)
                result.quadraticTo(next, {part.x2, part.y2});
            else
                result.cubicTo(next, {part.x2, part.y2}, {part.x3, part.y3});
            // A waiting line isn't in the result yet, so its end is taken from the source; a curve
            // has been written, and the result knows its end.
            here = line ? next : result.getCurrentPosition();
        }
    }
    end();
    return result;
}

// The framework fills only what is closed. A line around it would close, too, so that one is apart.
void fill_open_shapes(juce::DrawableComposite& group) {
    // Backwards, because the new shape is put in at i and pushes the old one to i + 1. The loop
    // goes on with i - 1 and meets neither again.
    for (int i = group.getNumChildComponents(); --i >= 0;) {
        if (auto* const inner = dynamic_cast<juce::DrawableComposite*>(group.getChildComponent(i)))
            fill_open_shapes(*inner);
        auto* const shape = dynamic_cast<juce::DrawablePath*>(group.getChildComponent(i));
        // Only lines have ends that could point the wrong way, so shapes without one keep their
        // path. This comes first, as the closed copy below is made from the result.
        if (shape && !shape->getStrokeFill().isInvisible())
            shape->setPath(without_specks(shape->getPath()));
        if (!shape || shape->getFill().isInvisible() || !is_open(shape->getPath()))
            continue;
        // The closed copy has the fill and no line, and lies directly beneath the shape, which
        // keeps its open line and loses its fill.
        auto inside = std::make_unique<juce::DrawablePath>();
        inside->setPath(closed(shape->getPath()));
        inside->setFill(shape->getFill());
        shape->setFill(juce::Colours::transparentBlack);
        group.addAndMakeVisible(inside.release(), i);
    }
}

// --- Layers

std::unique_ptr<juce::Drawable> take_first(juce::DrawableComposite& group) {
    // The group gives up the child, which then belongs to the caller. A child that isn't a drawing
    // is deleted, and null comes back.
    std::unique_ptr<juce::Component> part(group.removeChildComponent(0));
    auto* const drawing = dynamic_cast<juce::Drawable*>(part.get());
    if (drawing)
        part.release();
    return std::unique_ptr<juce::Drawable>(drawing);
}

void make_layers(juce::DrawableComposite& group) {
    for (int i = group.getNumChildComponents(); --i >= 0;) {
        // The framework would lose its place among others.
        if (auto* const image = dynamic_cast<juce::DrawableImage*>(group.getChildComponent(i))) {
            // Taken out first, since the new layer becomes its owner, and put back at the same
            // index to keep the order in which things are drawn.
            group.removeChildComponent(image);
            group.addAndMakeVisible(new LayerDrawing(std::unique_ptr<juce::Drawable>(image)), i);
            continue;
        }
        auto* const child = dynamic_cast<juce::DrawableComposite*>(group.getChildComponent(i));
        if (!child)
            continue;
        // Inner layers come first: once this group is wrapped, it is no longer reached as a plain
        // group.
        make_layers(*child);
        const String name = child->getComponentID();
        if (!name.startsWith(layer_mark))
            continue;
        // Takes the group over before it leaves its parent, and deletes it at the end of this
        // round, when its parts have been moved elsewhere.
        const std::unique_ptr<juce::DrawableComposite> parts(child);
        group.removeChildComponent(child);
        std::unique_ptr<juce::Drawable> drawn, clip, mask;
        bool veiled = false;
        // Each turn removes a child, also when take_first has no drawing to return, so the loop
        // comes to an end.
        while (parts->getNumChildComponents()) {
            std::unique_ptr<juce::Drawable> part = take_first(*parts);
            const String id = part ? part->getComponentID() : String();
            veiled = veiled || id == veil_mark;
            (id == clip_mark                      ? clip
             : id == mask_mark || id == veil_mark ? mask
                                                  : drawn) = std::move(part);
        }
        // A clip or mask with nothing to act on disappears together with its layer.
        if (drawn)
            group.addAndMakeVisible(
                new LayerDrawing(std::move(drawn), std::move(clip), std::move(mask), veiled,
                                 name.fromLastOccurrenceOf(" ", false, false).getFloatValue()),
                i);
    }
}

} // namespace

SvgDocument svgdocument_read(const XmlElement& root) {
    // A side that isn't given follows from the other one and the coordinates.
    const juce::Rectangle<float> box = viewbox_of(root).value_or(juce::Rectangle<float>(100, 100));
    if (box.isEmpty())
        return {};
    float width = length_of(root.getStringAttribute("width")),
          height = length_of(root.getStringAttribute("height"));
    // With viewBox "0 0 200 100" and a height of 50, the width is 50 * 200 / 100 = 100. With
    // neither side given, the size is that of the viewBox, or 100 by 100 without one. "100%"
    // counts as not given.
    if (!(width > 0))
        width = height > 0 ? height * box.getWidth() / box.getHeight() : box.getWidth();
    if (!(height > 0))
        height = width * box.getHeight() / box.getWidth();
    // Sizes of a million and more are refused, as are values that aren't numbers, because the
    // comparisons fail for them. The caller tells failure by the missing drawing.
    if (!(width > 0 && width < 1e6f && height > 0 && height < 1e6f))
        return {};
    SvgDocument result{nullptr, width, height};
    result.drawing = juce::Drawable::createFromSVG(*Writer(root).write(root, width, height));
    // Without a drawing the cast gives null too, so a failed reading skips both steps and is
    // returned as it is.
    if (auto* const group = dynamic_cast<juce::DrawableComposite*>(result.drawing.get())) {
        fill_open_shapes(*group);
        make_layers(*group);
    }
    return result;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
