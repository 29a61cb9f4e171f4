/*
 * Writes down painting as text instead of making pixels. Calls that draw or clip add lines to
 * steps, with places carried through the current transform, so they are told in the coordinates
 * the recorder began with. Transform, clip, fill and font are kept in now and put back from before
 * by restoreState. Glyphs are joined to runs of text, which also go to texts with their places.
 * Numbers are rounded, and long data is reduced to a sum.
 */
#include "tests/painted/recorder.h"

#include <cmath>

// Halves and quarters are common: the last bit of one mustn't decide.
juce::String written(float number) {
    // Moves the point of rounding away from the common fractions: 0.25 gives 2.63 and 0.2499 gives
    // 2.629, and both become 0.3. Without the addition the second would be 0.2. Whole numbers have
    // no decimal: 2 stays "2".
    const long tenths = std::lround(number * 10 + 0.13f);
    return tenths % 10 ? juce::String((double)tenths / 10, 1) : juce::String(tenths / 10);
}

static juce::String written(juce::Rectangle<float> area) {
    return written(area.getX()) + " " + written(area.getY()) + " " + written(area.getWidth()) +
           " " + written(area.getHeight());
}

juce::String sum_of(const juce::String& text) {
    // FNV-1a over the UTF-8 bytes, so the same text has the same sum in each run.
    juce::uint64 sum = 14695981039346656037u;
    for (const char* c = text.toRawUTF8(); *c; ++c)
        sum = (sum ^ (juce::uint8)*c) * 1099511628211u;
    // The upper 24 of 64 bits are left, which fit in six digits. Padding keeps the length the same
    // when the first are zeros.
    return juce::String::toHexString((juce::int64)(sum >> 40)).paddedLeft('0', 6);
}

// Its size and the mean colours of its parts, as the last bit of a pixel may differ.
static juce::String written(const juce::Image& image) {
    constexpr int parts = 6;
    const juce::Image::BitmapData data(image, juce::Image::BitmapData::readOnly);
    juce::String means;
    for (int row = 0; row < parts; ++row)
        for (int column = 0; column < parts; ++column) {
            // Colours are weighted by alpha, so the colour of a fully transparent pixel doesn't
            // count.
            long sums[4]{}, count = 0;
            // Each part ends where the next begins, so no pixel is missed or counted twice: a
            // height of 10 is cut at 0, 1, 3, 5, 6, 8 and 10. Below 6 some parts are empty, and
            // their means are told as 0.
            for (int y = row * data.height / parts; y < (row + 1) * data.height / parts; ++y)
                for (int x = column * data.width / parts; x < (column + 1) * data.width / parts;
                     ++x, ++count) {
                    const juce::Colour c = data.getPixelColour(x, y);
                    sums[0] += c.getAlpha();
                    sums[1] += c.getRed() * c.getAlpha() / 255;
                    sums[2] += c.getGreen() * c.getAlpha() / 255;
                    sums[3] += c.getBlue() * c.getAlpha() / 255;
                }
            // A mean is told in steps of 8, from 0 to 32, with the same shift as above against
            // values on the edge: 100 gives 12.63 and so 13.
            for (const long sum : sums)
                means << (count ? std::lround((double)sum / (double)count / 8 + 0.13) : 0) << ' ';
        }
    return juce::String(data.width) + "x" + juce::String(data.height) + " " + sum_of(means);
}

DrawingRecorder::DrawingRecorder(juce::Rectangle<int> area) {
    now.clip = area.toFloat();
}

void DrawingRecorder::add(const juce::String& step) {
    steps.add(step);
    // Ends the current run of text. As any other step clears the style, a glyph that still finds
    // its own style there can rely on the last step being text.
    style = {};
}

// A colour carries its alpha in its digits. Gradients and images don't, so their opacity is added
// where it is below 1.
juce::String DrawingRecorder::paint() const {
    juce::String text;
    if (now.fill.isColour())
        text = "#" + now.fill.colour.toString();
    else if (now.fill.isGradient()) {
        const juce::ColourGradient& g = *now.fill.gradient;
        // The points of a gradient have a transform of their own, which applies before that of the
        // context.
        const auto way = now.fill.transform.followedBy(now.transform);
        const auto from = g.point1.transformedBy(way), to = g.point2.transformedBy(way);
        text << "from " << written(from.x) << " " << written(from.y) << " to " << written(to.x)
             << " " << written(to.y);
        for (int i = 0; i < g.getNumColours(); ++i)
            text << " #" << g.getColour(i).toString() << " "
                 << written((float)g.getColourPosition(i));
    } else
        text = "image " + written(now.fill.image);
    return now.fill.isColour() || now.fill.getOpacity() == 1
               ? text
               : text + " seen " + written(now.fill.getOpacity());
}

// --- Where

void DrawingRecorder::setOrigin(juce::Point<int> to) {
    addTransform(juce::AffineTransform::translation(to));
}

void DrawingRecorder::addTransform(const juce::AffineTransform& more) {
    // The new transform applies first and those set earlier after it, as the caller counts within
    // the origin it already has.
    now.transform = more.followedBy(now.transform);
}

// The clip is a single rectangle in the recorder's coordinates. A turned area, a list or a path
// therefore counts with its bounds. A step is added only when the clip really shrinks, and false
// means that nothing is left to draw in.
bool DrawingRecorder::reduceClip(juce::Rectangle<float> area) {
    const juce::Rectangle<float> smaller =
        now.clip.getIntersection(area.transformedBy(now.transform));
    if (smaller != now.clip)
        add("clip " + written(smaller));
    now.clip = smaller;
    return !now.clip.isEmpty();
}

bool DrawingRecorder::clipToRectangle(const juce::Rectangle<int>& area) {
    return reduceClip(area.toFloat());
}

bool DrawingRecorder::clipToRectangleList(const juce::RectangleList<int>& area) {
    return reduceClip(area.getBounds().toFloat());
}

// Only noted: the clip stays whole, as a rectangle can't have a hole.
void DrawingRecorder::excludeClipRectangle(const juce::Rectangle<int>& area) {
    add("without " + written(area.toFloat().transformedBy(now.transform)));
}

void DrawingRecorder::clipToPath(const juce::Path& path, const juce::AffineTransform& way) {
    reduceClip(path.getBoundsTransformed(way));
}

void DrawingRecorder::clipToImageAlpha(const juce::Image& image, const juce::AffineTransform& way) {
    add("clip " + written(image));
    reduceClip(image.getBounds().toFloat().transformedBy(way));
}

bool DrawingRecorder::clipRegionIntersects(const juce::Rectangle<int>& area) {
    return now.clip.intersects(area.toFloat().transformedBy(now.transform));
}

juce::Rectangle<int> DrawingRecorder::getClipBounds() const {
    // Carried back into the caller's coordinates and rounded outwards, so that no part of a pixel
    // is lost.
    return now.clip.isEmpty()
               ? juce::Rectangle<int>()
               : now.clip.transformedBy(now.transform.inverted()).getSmallestIntegerContainer();
}

void DrawingRecorder::restoreState() {
    // A restore without a saved state changes nothing.
    if (before.empty())
        return;
    now = before.back();
    before.pop_back();
}

void DrawingRecorder::beginTransparencyLayer(float opacity) {
    add("layer " + written(opacity));
    // Saved here and restored by endTransparencyLayer, so what is set within the layer ends with
    // it.
    saveState();
}

void DrawingRecorder::endTransparencyLayer() {
    add("layer ends");
    restoreState();
}

// --- What

void DrawingRecorder::fillRect(const juce::Rectangle<float>& area) {
    if (now.fill.isInvisible())
        return;
    add("rectangle " + written(area.transformedBy(now.transform)) + " " + paint());
}

// However many rectangles there are, they make one step: their number, the bounds of all, and a
// sum that changes if one of them moves.
void DrawingRecorder::fillRectList(const juce::RectangleList<float>& areas) {
    juce::String all;
    for (const juce::Rectangle<float>& each : areas)
        all << written(each.transformedBy(now.transform)) << ' ';
    add("rectangles " + juce::String(areas.getNumRectangles()) + " within " +
        written(areas.getBounds().transformedBy(now.transform)) + " " + sum_of(all) + " " +
        paint());
}

void DrawingRecorder::fillPath(const juce::Path& path, const juce::AffineTransform& way) {
    juce::Path placed(path);
    // Works on a copy, as the caller's path mustn't change. Its own transform comes before that of
    // the context.
    placed.applyTransform(way.followedBy(now.transform));
    if (placed.isEmpty() || now.fill.isInvisible())
        return;
    juce::String points;
    // The type of each element goes into the sum too, so a line and a curve through the same
    // numbers differ.
    for (juce::Path::Iterator i(placed); i.next();)
        points << (int)i.elementType << ' ' << written(i.x1) << ' ' << written(i.y1) << ' '
               << written(i.x2) << ' ' << written(i.y2) << ' ' << written(i.x3) << ' '
               << written(i.y3) << ' ';
    add("shape " + written(placed.getBounds()) + " " + sum_of(points) + " " + paint());
}

void DrawingRecorder::drawImage(const juce::Image& image, const juce::AffineTransform& way) {
    add("image " +
        written(image.getBounds().toFloat().transformedBy(way.followedBy(now.transform))) + " " +
        written(image) + " seen " + written(now.fill.getOpacity()));
}

void DrawingRecorder::drawLine(const juce::Line<float>& line) {
    juce::Line<float> placed(line);
    placed.applyTransform(now.transform);
    add("line " + written(placed.getStartX()) + " " + written(placed.getStartY()) + " " +
        written(placed.getEndX()) + " " + written(placed.getEndY()) + " " + paint());
}

// Letters in one line make one step. The framework's typefaces number them as Unicode does.
void DrawingRecorder::drawGlyph(int character, const juce::AffineTransform& way) {
    if (now.fill.isInvisible())
        return;
    const juce::AffineTransform placed = way.followedBy(now.transform);
    // The font's height as it comes out after vertical scaling. The limits for gaps below are
    // measured by it.
    const float height = now.font.getHeight() * placed.mat11;
    const juce::String letter = juce::String::charToString((juce::juce_wchar)character);
    juce::String looks = now.font.getTypefaceName() + " " + now.font.getTypefaceStyle() + " " +
                         written(height) + " " + paint();
    if (placed.mat01 != 0 || placed.mat10 != 0)
        looks << " turned " << written(placed.mat01) << " " << written(placed.mat10);
    // From the end of the letter before to the start of this one. At a height of 10, up to 1.2
    // joins the letters, more than that and up to 20 puts a space between them, and beyond 20 or
    // further back than 4 a new step begins. So does a change of looks or of baseline.
    const float gap = placed.mat02 - end;
    if (looks != style || std::fabs(placed.mat12 - baseline) > 0.01f || gap < -0.4f * height ||
        gap > 2 * height) {
        add("text " + written(placed.mat02) + " " + written(placed.mat12) + " " + looks + " ");
        // Begins without width, from 0.8 of the height above the baseline. Each letter then moves
        // the right edge along, so that find_text can point at the middle of the words.
        texts.push_back({{}, {placed.mat02, placed.mat12 - height * 0.8f, 0, height}});
    } else if (gap > 0.12f * height) {
        steps.getReference(steps.size() - 1) << ' ';
        texts.back().words << ' ';
    }
    // Has to come after add(), which clears the style.
    style = looks;
    baseline = placed.mat12;
    end = placed.mat02 + now.font.getStringWidthFloat(letter) * placed.mat00;
    steps.getReference(steps.size() - 1) << letter;
    texts.back().words << letter;
    texts.back().place.setRight(end);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
