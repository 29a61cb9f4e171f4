/*
 * Finds typefaces by name, breaks and measures text, draws its glyphs, and offers all this through
 * the shared t_jfont objects. A name and its traits go through find_typeface to a juce::Font,
 * which find_font caches. Text then takes two steps: place_glyphs records the characters with
 * their edges, and break_lines sorts them into lines for one width, so a new width needs only the
 * second step. Measuring reads the lines, while drawing takes ranges of the placed glyphs. Work on
 * the typefaces and the shared buffers happens under text_mutex.
 */
#include "graphics/fonts.h"

#include "graphics/context.h"
#include "graphics/readabletext.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "zub/jbox.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>
#include <new>
#include <string_view>
#include <tuple>

// Recursive because holders of the lock call functions that take it again, as draw_glyphs does
// with add_glyphs. Being local, it exists from the first call on, even if that comes from another
// file's static initialisation.
std::recursive_mutex& text_mutex() {
    static std::recursive_mutex mutex;
    return mutex;
}

// --- Finding typefaces

namespace {
struct typeface_name {
    juce::String family;
    juce::String style;
};

// Fonts that documents name, and the ones of the same measures that every machine has.
constexpr struct {
    const char* name;
    const char* family;
} s_substitutes[] = {
    {"Arial", "Liberation Sans"},
    {"Courier", "Liberation Mono"},
};

} // namespace

// A listed name is replaced even where the font itself is installed. The comparison is exact, and
// other families come back unchanged.
juce::String substitute(const juce::String& family) {
    for (const auto& s : s_substitutes)
        if (family == s.name)
            return s.family;
    return family;
}

namespace {

juce::StringArray styles_of(const juce::String& family) { // none: there is no such family
    return juce::Font::findAllTypefaceStyles(substitute(family));
}

bool is_slanted(const juce::String& style) {
    return style.containsIgnoreCase("Italic") || style.containsIgnoreCase("Oblique");
}

// Not always "Regular": some families call it "Book" or "Roman".
juce::String plain_style(const juce::StringArray& styles) {
    for (const juce::String& style : styles)
        if (!style.containsIgnoreCase("Bold") && !is_slanted(style))
            return style;
    // Every style is bold or slanted, so the first must do. For an empty list JUCE answers with an
    // empty string.
    return styles[0];
}

// "Lato Heavy Italic" is the style "Heavy Italic" of the family "Lato".
typeface_name split_name(const juce::String& name) {
    // The whole name goes first, so a family with spaces in its name, such as "Courier New", is
    // not cut apart when it exists.
    if (const juce::StringArray styles = styles_of(name); !styles.isEmpty())
        return {name, plain_style(styles)};
    // Moves the cut from right to left: "Lato Heavy Italic" is tried as "Lato Heavy" with
    // "Italic", then as "Lato" with "Heavy Italic". The first family that has the style wins.
    for (int space = name.lastIndexOfChar(' '); space > 0;
         space = name.substring(0, space).lastIndexOfChar(' ')) {
        const juce::String family = name.substring(0, space).trimEnd();
        const juce::String style = name.substring(space + 1);
        if (styles_of(family).contains(style, true))
            return {family, style};
    }
    // No part of the name fits. The family is still the documents' name here, and find_typeface
    // substitutes it.
    return {"Arial", "Regular"};
}

typeface_name find_typeface(const char* name, long slant, long weight) {
    needs_lock(text_mutex());
    typeface_name face = split_name(readable_text(name));
    const juce::StringArray styles = styles_of(face.family);
    face.family = substitute(face.family);
    // Tells whether the name asked for a style of its own. Only without one may the weight choose
    // "Bold", so "Lato Heavy" stays heavy.
    bool plain = face.style == plain_style(styles);
    if (weight && plain && styles.contains("Bold", true)) {
        face.style = "Bold";
        plain = false;
    }
    if (slant && !is_slanted(face.style))
        for (const char* slanted : {"Italic", "Oblique"}) {
            // The slant is added to the style found so far: a plain one becomes "Italic", "Bold"
            // becomes "Bold Italic". If the family has neither this nor the oblique form, the
            // style stays upright.
            const juce::String style = (plain ? "" : face.style + " ") + slanted;
            if (styles.contains(style, true))
                return {face.family, style};
        }
    return face;
}

using font_key = std::tuple<symbol*, long, long, double, bool>;
// At this number the whole cache is emptied. That harms nobody, as find_font hands out fonts by
// value.
constexpr size_t cache_capacity = 256;
} // namespace

juce::Font find_font(symbol* name, long slant, long weight, double size, bool underline) {
    // Never freed: text may be measured until the very end of the program.
    static auto& cache = *new std::map<font_key, juce::Font>;

    std::lock_guard hold(text_mutex());
    // Written as a negation so that NaN gets 12 as well. In the key, NaN would upset the order of
    // the map.
    if (!(size > 0 && size < 10000))
        size = 12;
    const font_key key(name, slant, weight, size, underline);
    if (const auto found = cache.find(key); found != cache.end())
        return found->second;
    if (cache.size() >= cache_capacity)
        cache.clear();
    const typeface_name face = find_typeface(name->name, slant, weight);
    // The constructor takes the size as a height, while sizes here are points, so withPointHeight
    // sets it again.
    juce::Font font = juce::Font(face.family, face.style, (float)size).withPointHeight((float)size);
    font.setUnderline(underline);
    cache.emplace(key, font);
    return font;
}

// --- Breaking text into lines

// The same in every locale. No-break spaces are no places to break.
static bool is_space(juce::juce_wchar c) {
    // The range from 9 to 13 includes the '\n' that place_glyphs stores for a line break, so this
    // is not drawn either.
    return c == ' ' || (c >= 9 && c <= 13) || c == 0x1680 ||
           (c >= 0x2000 && c <= 0x200b && c != 0x2007) || c == 0x205f || c == 0x3000;
}

float broken_text::widest(bool include_whitespace) const {
    float width = 0;
    for (const text_line& line : lines)
        width = std::max(width, include_whitespace ? line.full_width : line.width);
    return width;
}

// Gives the end of the longest piece from start on that fits into the width, or start itself if
// not even one character does. With right edges at 10, 20 and 30 and a width of 25, the answer is
// 2.
int broken_text::end_within(double width, int start, int end) const {
    int i = start;
    while (i < end && right[i] - left[start] <= width)
        ++i;
    return i;
}

static void add_line(broken_text& text, int start, int end) {
    text_line line{start, end, end, 0, 0};
    // White space at the end belongs to the line but not to its visible part. For "ab " with
    // characters 10 wide, full_width is 30 and width is 20.
    while (line.visible_end > start && is_space(text.characters[line.visible_end - 1]))
        --line.visible_end;
    if (end > start) {
        line.full_width = text.right[end - 1] - text.left[start];
        if (line.visible_end > start)
            line.width = text.right[line.visible_end - 1] - text.left[start];
    }
    text.lines.push_back(line);
}

// Takes characters from start up to, but not including, end, with no '\n' among them. An empty
// paragraph gives one empty line.
static void break_paragraph(broken_text& text, int start, int end, double wrap) {
    // What was measured as just as wide as a line must fit into it.
    constexpr double rounding = 0.01;

    for (;;) {
        int word = start; // the last word that may go to the next line
        int i = start;
        for (; i < end; ++i) {
            // White space does not start a new line, however far it goes beyond the edge.
            if (is_space(text.characters[i]))
                continue;
            // Set before the width is tested, so a word whose first character is already too wide
            // moves down whole. For "ab cd" with characters 10 wide and a wrap of 30, the "c" ends
            // at 40, and the lines are "ab " and "cd".
            if (i > start && is_space(text.characters[i - 1]))
                word = i;
            if (text.right[i] - text.left[start] > wrap + rounding)
                break;
        }
        if (i >= end) {
            add_line(text, start, end);
            return;
        }
        // Without a word to move, the break comes inside the word, before the character that is
        // too wide. At least one character is taken, or a narrow width would keep the loop going
        // forever.
        const int next = word > start ? word : std::max(i, start + 1);
        // Happens when the last character alone is too wide. Going on would add an empty line
        // after it.
        if (next >= end) {
            add_line(text, start, end);
            return;
        }
        add_line(text, start, next);
        start = next;
    }
}

// Everything but the lines.
static void place_glyphs(const juce::Font& font, const char* text, broken_text& result) {
    std::lock_guard hold(text_mutex());
    // The four arrays run in parallel, with one entry for each character.
    result.characters.clear();
    result.glyphs.clear();
    result.left.clear();
    result.right.clear();
    result.line_height = font.getHeight();
    result.ascent = font.getAscent();

    // These keep their memory, as those do that the measuring functions hand in.
    static auto& glyphs = *new juce::Array<int>;
    // Shared by all threads, which is one reason for the lock above.
    static auto& offsets = *new juce::Array<float>;
    // Null counts as empty text. Each round handles one paragraph, whose positions start at 0
    // again.
    for (const char* p = text ? text : "";;) {
        const size_t length = strcspn(p, "\r\n");
        juce::String paragraph(juce::CharPointer_UTF8(p), juce::CharPointer_UTF8(p + length));
        if (memchr(p, '\xEF', length)) // as these signs begin
            paragraph = with_disk_signs(paragraph);
        glyphs.clearQuick();
        offsets.clearQuick();
        font.getGlyphPositions(paragraph, glyphs, offsets);
        int n = 0;
        // Goes by whole characters, not bytes, and stops at the shorter of the two sequences. JUCE
        // gives one offset more than glyphs, so offsets[n + 1] exists for the last one, too.
        for (auto c = paragraph.getCharPointer(); !c.isEmpty() && n < glyphs.size(); ++n) {
            result.characters.push_back(c.getAndAdvance());
            result.glyphs.push_back(glyphs[n]);
            result.left.push_back(offsets[n]);
            result.right.push_back(offsets[n + 1]);
        }
        p += length;
        if (!*p)
            return;
        // A "\r\n" is one break. If the text ends after it, the loop runs once more for an empty
        // paragraph.
        p += p[0] == '\r' && p[1] == '\n' ? 2 : 1;
        // A line break takes a place in the text, too.
        result.characters.push_back('\n');
        result.glyphs.push_back(0);
        // The break has no width and stands at the right edge of its paragraph.
        const float x = n > 0 ? result.right.back() : 0;
        result.left.push_back(x);
        result.right.push_back(x);
    }
}

// Needs the arrays of place_glyphs and leaves them as they are, so it may run again with another
// width.
static void break_lines(broken_text& text, double wrap) {
    text.lines.clear();
    const auto begin = text.characters.begin(), end = text.characters.end();
    for (auto start = begin;;) {
        const auto next = std::find(start, end, '\n');
        break_paragraph(text, int(start - begin), int(next - begin), wrap);
        if (next == end)
            return;
        // The '\n' belongs to no line. After the last one an empty paragraph follows, so "a\n" has
        // two lines.
        start = next + 1;
    }
}

void break_text(const juce::Font& font, const char* text, double wrap, broken_text& result) {
    place_glyphs(font, text, result);
    break_lines(result, wrap);
}

// JUCE keeps glyphs for fonts of each size, but only draws from there when they are just moved.
static void draw_small_glyphs(juce::LowLevelGraphicsContext& context,
                              const juce::AffineTransform& t, const juce::Font& font,
                              const broken_text& text, int start, int end, float origin, float y) {
    needs_lock(text_mutex());
    // True for a transform that only moves and enlarges, without turning or mirroring.
    const bool upright = t.mat01 == 0 && t.mat10 == 0 && t.mat00 > 0 && t.mat11 > 0;
    juce::Font scaled = font;
    // The enlargement goes into the font, which leaves a mere move for each glyph: at a scale of
    // 2, a height of 12 becomes 24.
    if (upright && t.mat11 != 1)
        scaled.setHeight(font.getHeight() * t.mat11);
    // Uneven scaling stretches the font sideways. Differences of up to one percent are ignored.
    if (upright && std::abs(t.mat00 / t.mat11 - 1) > 0.01f)
        scaled.setHorizontalScale(t.mat00 / t.mat11);
    context.setFont(scaled);
    for (int i = start; i < end; ++i)
        if (!is_space(text.characters[i])) {
            // Positions come from the measured text and are scaled afterwards, so glyphs keep
            // their places in the line at any zoom.
            const float left = origin + text.left[i];
            context.drawGlyph(text.glyphs[i],
                              upright ? juce::AffineTransform::translation(left * t.mat00 + t.mat02,
                                                                           y * t.mat11 + t.mat12)
                                      : juce::AffineTransform::translation(left, y).followedBy(t));
        }
}

void draw_glyphs(juce::Graphics& g, const juce::AffineTransform& t, const juce::Font& font,
                 const broken_text& text, int start, int end, float x, float y) {
    if (start >= end)
        return;
    // Shifts the positions so that the character at start lands on x, even in the middle of a
    // paragraph.
    const float origin = x - text.left[start], width = text.right[end - 1] - text.left[start];
    const float height = text.line_height; // glyphs may leave their line, but not by more
    // Text outside the clip is skipped before the lock is taken. As y is the baseline, a height of
    // 10 at y 100 gives an area from 80 to 110, with 10 more at each side.
    if (!juce::Rectangle<float>(x, y - 2 * height, width, 3 * height)
             .expanded(height, 0)
             .transformedBy(t)
             .intersects(g.getClipBounds().toFloat()))
        return;
    std::lock_guard hold(text_mutex());
    auto& context = g.getInternalContext();
    // A large glyph is drawn as far as it is seen, and not kept.
    constexpr double largest_kept = 500; // pixels
    // The larger scale of the two axes, whatever the rotation. A height of 14 enlarged 40 times
    // makes 560 pixels, so it is drawn as outlines.
    const double size = std::max(std::hypot(t.mat00, t.mat10), std::hypot(t.mat01, t.mat11));
    if (size * font.getHeight() > largest_kept) {
        juce::Path outlines;
        add_glyphs(outlines, font, text, start, end, x, y);
        outlines.applyTransform(t);
        if (is_within_reach(outlines))
            context.fillPath(outlines, {});
    } else {
        draw_small_glyphs(context, t, font, text, start, end, origin, y);
    }
    if (font.isUnderlined()) {
        // With a descent of 5, the line is 1.5 thick and reaches from 3 to 4.5 below the baseline,
        // so it stays within the descent.
        const float thickness = font.getDescent() * 0.3f;
        juce::Path line;
        line.addRectangle(x, y + thickness * 2, width, thickness);
        context.fillPath(line, t);
    }
}

// Adds to the path and keeps what is in it. The character at start lands on x, with y as the
// baseline.
void add_glyphs(juce::Path& path, const juce::Font& font, const broken_text& text, int start,
                int end, float x, float y) {
    if (start >= end)
        return;
    std::lock_guard hold(text_mutex());
    const auto typeface = font.getTypefacePtr();
    // JUCE gives outlines for a font of height 1.
    const float scale = font.getHeight();
    for (int i = start; i < end; ++i) {
        juce::Path outline;
        if (!is_space(text.characters[i]) && typeface->getOutlineForGlyph(text.glyphs[i], outline))
            path.addPath(outline, juce::AffineTransform::scale(scale).translated(
                                      x + text.left[i] - text.left[start], y));
    }
}

// --- Fonts

static void update(t_jfont* f) {
    // Any value but 0 becomes 1, so a weight of 700 and one of 1 share a cache entry and compare
    // as equal. Every change of a property must end here, or the font would no longer match its
    // members.
    f->slant = f->slant != 0;
    f->weight = f->weight != 0;
    f->font = find_font(f->name, f->slant, f->weight, f->size, f->underline);
}

t_jfont* jfont_create(const char* name, long slant, long weight, double size) {
    t_jfont* f = new (std::nothrow) t_jfont;
    if (!f)
        return nullptr;
    // Null and an empty name both mean Arial, so a font made here has a name, as find_font needs.
    f->name = name && *name ? gensym(name) : "Arial"_sym;
    f->slant = slant;
    f->weight = weight;
    f->size = size;
    update(f);
    return f;
}

t_jfont* jfont_create_from_zubfont(const char* name, long face, double size) {
    long weight, slant;
    // Both are written by this call, so they need no value before.
    jbox_fontface_to_weight_slant(face, &weight, &slant);
    return jfont_create(name, slant, weight, size);
}

t_jfont* jfont_reference(t_jfont* font) {
    if (font)
        ++font->references;
    return font;
}

void jfont_destroy(t_jfont* font) {
    // The last holder deletes the font, so a pointer is good only as long as its own reference.
    if (font && --font->references == 0)
        delete font;
}

long jfont_isequalto(t_jfont* a, t_jfont* b) {
    // Two nulls are equal. Names are compared as symbols, without looking at their letters.
    return a == b || (a && b && a->name == b->name && a->size == b->size && a->slant == b->slant &&
                      a->weight == b->weight && a->underline == b->underline);
}

// Getters answer 0 for no font. Setters take effect for everyone who shares the font.
#define PROPERTY(type, function, member, none)                                                     \
    type jfont_get_##function(t_jfont* font) {                                                     \
        return font ? font->member : none;                                                         \
    }                                                                                              \
    void jfont_set_##function(t_jfont* font, type value) {                                         \
        if (font) {                                                                                \
            font->member = value;                                                                  \
            update(font);                                                                          \
        }                                                                                          \
    }
// Each of these lines makes a getter and a setter. A getter shows the value after update, so a
// slant of 5 reads back as 1.
PROPERTY(long, underline, underline, 0)
PROPERTY(double, font_size, size, 0)
PROPERTY(long, slant, slant, 0)
PROPERTY(long, weight, weight, 0)
#undef PROPERTY

symbol* jfont_get_family(t_jfont* font) {
    return font ? font->name : ""_sym;
}

void jfont_set_family(t_jfont* font, symbol* family) {
    // A null family is ignored, because update needs a name.
    if (font && family) {
        font->name = family;
        update(font);
    }
}

// --- Measuring

static void put(double* result, double value) {
    // Callers may pass null for a result they don't want.
    if (result)
        *result = value;
}

void jfont_text_measure(t_jfont* font, const char* text, double* width, double* height) {
    put(width, 0);
    put(height, 0);
    if (!font)
        return;
    // One per thread, as the lines are read after the lock is gone, and it keeps its memory
    // between calls.
    thread_local broken_text lines;
    break_text(font->font, text, no_wrap, lines);
    // Spaces at the end of a line count here. Empty text has no width but the height of one line.
    put(width, lines.widest(true));
    put(height, lines.line_height * (double)lines.lines.size());
}

void jfont_text_measuretext_wrapped(t_jfont* font, const char* text, double wrapwidth,
                                    long includewhitespace, double* width, double* height,
                                    long* lines) {
    put(width, 0);
    put(height, 0);
    if (lines)
        *lines = 0;
    if (!font)
        return;
    const char* start = text ? text : "";
    // Line breaks at both ends don't count, so "\nab\n\n" measures like "ab". Those between the
    // lines do.
    start += strspn(start, "\r\n");
    size_t length = strlen(start);
    while (length > 0 && (start[length - 1] == '\r' || start[length - 1] == '\n'))
        --length;
    // A text is mostly measured for several widths, until one fits.
    thread_local struct {
        symbol* name;
        double size;
        long slant, weight, underline;
        std::string text;
        broken_text broken;
    } last{};
    broken_text& broken = last.broken;
    // Compares the values and not the pointer, since a shared font may change and a new one may
    // get an old address. At first the name is null, so nothing matches and the text is measured.
    if (last.name != font->name || last.size != font->size || last.slant != font->slant ||
        last.weight != font->weight || last.underline != font->underline ||
        last.text != std::string_view(start, length)) {
        last.text.assign(start, length);
        last.name = font->name;
        last.size = font->size;
        last.slant = font->slant;
        last.weight = font->weight;
        last.underline = font->underline;
        // Reads the copy, because it ends after length characters, while the caller's text may go
        // on with line breaks.
        place_glyphs(font->font, last.text.c_str(), broken);
    }
    // Needed at each call, as the lines left in the buffer may belong to another width.
    break_lines(broken, wrapwidth);
    // White space at the end of a full line hangs over its edge. Only a single character can be
    // wider than the line.
    const double text_width = broken.widest(false), limit = std::max(wrapwidth, 0.0);
    // With a wrap of 100, a visible width of 95 and 110 with spaces, the result is 100. A single
    // character 130 wide gives 130.
    const double wanted = includewhitespace ? (double)broken.widest(true) : text_width;
    put(width, text_width > limit + 0.01 ? text_width : std::min(wanted, limit));
    put(height, broken.line_height * (double)broken.lines.size());
    if (lines)
        *lines = (long)broken.lines.size();
}

void jfont_extents(t_jfont* font, jfont_extents_data* extents) {
    if (!extents)
        return;
    *extents = {};
    if (!font)
        return;
    std::lock_guard hold(text_mutex());
    *extents = {font->font.getAscent(), font->font.getDescent(), font->font.getHeight()};
}

void jfont_get_em_dimensions(t_jfont* font, double* width, double* height) {
    // The height is that of a line, not of the letter.
    jfont_text_measure(font, "M", width, height);
}

double jfont_get_heighttocharheightratio(t_jfont* font) {
    if (!font)
        return 0;
    std::lock_guard hold(text_mutex());
    // The factor from a size in points to the height of the font. It concerns the font itself and
    // not a text.
    return font->font.getHeight() / font->font.getHeightInPoints();
}

void jfont_ellipsifytext(t_jfont* font, const char* text, double width, char** result) {
    if (!result)
        return;
    // The whole text is the result when it fits, and also when there is no font to measure with.
    std::string cut = text ? text : "";
    broken_text whole;
    if (font)
        break_text(font->font, text, no_wrap, whole);
    if (font && whole.widest(true) > width) {
        double ellipsis;
        jfont_text_measure(font, "…", &ellipsis, nullptr);
        // Room for the ellipsis is taken off first: with a width of 50 and an ellipsis of 10, five
        // characters of 8 fit. If even the ellipsis is too wide, nothing but the ellipsis remains.
        const int end = whole.end_within(width - ellipsis, 0, (int)whole.characters.size());
        cut = juce::String(whole.characters.data(), (size_t)end).trimEnd().toStdString() + "…";
    }
    *result = (char*)sysmem_newptr(cut.size() + 1);
    // The copy includes the final zero, and the block belongs to the caller. Without memory the
    // result is null.
    if (*result)
        memcpy(*result, cut.c_str(), cut.size() + 1);
}

// --- Names

long jfont_getfontlist(long* count, symbol*** names) {
    if (!count || !names)
        return KERR_GENERIC;
    std::lock_guard hold(text_mutex());
    const juce::StringArray all = juce::Font::findAllTypefaceNames();
    *count = 0;
    *names = all.isEmpty() ? nullptr : (symbol**)sysmem_newptr(all.size() * sizeof(symbol*));
    // Having no fonts is no error: the count is 0 and the list is null. Otherwise the caller owns
    // the list.
    if (!*names)
        return all.isEmpty() ? KERR_NONE : KERR_OUT_OF_MEMORY;
    for (const juce::String& name : all)
        (*names)[(*count)++] = gensym(name.toRawUTF8());
    return KERR_NONE;
}

long jfont_isfixedwidth(const char* name) {
    t_jfont* font = jfont_create(name, 0, 0, 12);
    double narrow, wide;
    // A narrow and a wide letter have the same width only in a fixed-width font. A family that is
    // not found is measured as Arial.
    jfont_text_measure(font, "i", &narrow, nullptr);
    jfont_text_measure(font, "M", &wide, nullptr);
    jfont_destroy(font);
    return std::fabs(narrow - wide) < 0.001;
}

void jfont_normalizefontname(const char* name, symbol** family, symbol** style) {
    std::lock_guard hold(text_mutex());
    // Reports the names before substitution, so "Arial" stays "Arial". "Lato Heavy Italic" gives
    // "Lato" and "Heavy Italic", and an unknown name "Arial" and "Regular".
    const typeface_name face = split_name(readable_text(name));
    if (family)
        *family = gensym(face.family.toRawUTF8());
    if (style)
        *style = gensym(face.style.toRawUTF8());
}

symbol* jfont_get_default_fixedwidth_name() {
    // The test covers a missing font, too: it would be measured as Arial, where "i" and "M"
    // differ. "Courier" then leads to its substitute.
    return jfont_isfixedwidth("JetBrains Mono") ? "JetBrains Mono"_sym : "Courier"_sym;
}

double jgraphics_getfontscale() {
    return 1;
}

// --- Fonts of boxes

void jbox_fontface_to_weight_slant(long face, long* weight, long* slant) {
    if (weight)
        *weight = face & 1;
    if (slant)
        *slant = face >> 1 & 1;
}

long jbox_get_font_weight(void* box) {
    return box ? ((_jbox*)box)->fontface & 1 : 0;
}

long jbox_get_font_slant(void* box) {
    return box ? ((_jbox*)box)->fontface >> 1 & 1 : 0;
}

t_jfont* jbox_createfont(void* box) {
    if (!box)
        return nullptr;
    const _jbox* b = (_jbox*)box;
    // A box without a font name gets Arial from jfont_create. The caller has to release the font
    // with jfont_destroy.
    return jfont_create_from_zubfont(b->fontname ? b->fontname->name : nullptr, b->fontface,
                                     b->fontsize);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
