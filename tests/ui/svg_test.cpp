/*
 * Reads SVG drawings, paints them into pictures in memory and judges them by their pixels. A text
 * or a file becomes a t_jsvg, which is drawn into a surface or a juce::Graphics, either as it is
 * or after a remap has made a recoloured copy. Two helpers sum up the result: colors() names the
 * colours at chosen places, and columns() tells how far one colour reaches from left to right.
 * Where a few places say too little, whole pictures are written as text and handed to
 * expect_stored(). The C handles have no destructors, so the tests destroy drawings, remaps,
 * contexts and surfaces by hand.
 */
#include "graphics/context.h"
#include "tests/painted/recorder.h"
#include "tests/support/folder.h"
#include "tests/support/stored.h"
#include "tests/ui/support/shown.h"
#include "tests/view/support/view.h"
#include "ui/DrawableRemapper.h"
#include "ui/LayerDrawing.h"
#include "ui/svgdocument.h"
#include "zub/fill.h"
#include "zub/object.h"
#include "zub/path.h"

#include <functional>

using VectorDrawings = ViewTest;

// Has a viewBox but neither width nor height, so the size of 20 by 10 that the first test expects
// can come only from the viewBox. The last 5 units at the right stay empty, to show that nothing
// is painted there.
static const char* const s_text =
    R"(<svg xmlns="http://www.w3.org/2000/svg" viewBox="0, 0, 20, 10">
         <rect x="0" y="0" width="10" height="10" fill="#ff0000"/>
         <rect x="10" y="0" width="5" height="10" fill="#0000ff"/>
       </svg>)";

// Its colours at some places of a picture of 40 by 40 pixels.
static std::string colors(t_jsvg* svg, std::initializer_list<_pt> places) {
    // The surface begins transparent, so a place that the drawing leaves out has an alpha of 0.
    t_jsurface* surface = jgraphics_image_surface_create(SURFACE_ARGB, 40, 40);
    t_jgraphics* g = jgraphics_create(surface);
    const _rect all{0, 0, 40, 40};
    // With flags of 0 the drawing keeps its proportions and is centred in the square, so callers
    // have to convert their coordinates into pixels of this picture.
    jgraphics_draw_jsvg(g, svg, &all, 0, 1);
    std::string result;
    for (const _pt& p : places) {
        _jrgba color;
        jgraphics_image_surface_get_pixel(surface, (long)p.x, (long)p.y, &color);
        // Half opaque is the border: a red shape in a group with opacity 0.4 counts as "none",
        // just like an empty place. A space follows each entry, the last one too, so the expected
        // strings must end with a space.
        result +=
            (color.alpha < 0.5 ? "none" : jgraphics_jrgba_tohexstring(color, 0)) + std::string(" ");
    }
    jgraphics_destroy(g);
    jgraphics_surface_destroy(surface);
    return result;
}

TEST_F(VectorDrawings, FitIntoARectangleAndChangeTheirColors) {
    t_jsvg* const svg = jsvg_create_from_xmlstring(s_text);
    ASSERT_TRUE(svg);
    double width, height;
    jsvg_get_size(svg, &width, &height);
    EXPECT_EQ(width, 20);
    EXPECT_EQ(height, 10);
    // 40 wide and 20 high, in the middle.
    const std::initializer_list<_pt> places = {{5, 5}, {5, 15}, {25, 25}, {35, 20}, {5, 35}};
    // A scale of 2 puts the drawing at y from 10 to 30. The places at y 5 and 35 are above and
    // below it, x 5 is unit 2.5 in the red part, x 25 is unit 12.5 in the blue part, and x 35 is
    // unit 17.5, where nothing is drawn.
    EXPECT_EQ(colors(svg, places), "none FF0000 0000FF none none ");

    const _jrgba red{1, 0, 0, 1}, blue{0, 0, 1, 1}, green{0, 1, 0, 1};
    t_jsvg_remap* remap = jsvg_remap_create(svg);
    jsvg_remap_addcolor(remap, &red, &blue);
    // Both pairs are looked up by the colour in the source drawing, not one after the other. If
    // they were chained, red would become blue and then green, and the left part would read
    // 00FF00.
    jsvg_remap_addcolor(remap, &blue, &green); // red stays blue
    t_jsvg* other = nullptr;
    jsvg_remap_perform(remap, &other);
    EXPECT_EQ(colors(other, places), "none 0000FF 00FF00 none none ");
    // The remap makes a new drawing and leaves its source as it was. Source, copy and remap are
    // therefore three objects, each with its own destroy call below.
    EXPECT_EQ(colors(svg, {{5, 15}}), "FF0000 ");
    jsvg_destroy(other);
    jsvg_remap_destroy(remap);
    jsvg_destroy(svg);
}

// As icon sets, drawing programs and web pages have them, in a square of 40 by 40 pixels.
TEST_F(VectorDrawings, LookAsTheirAuthorsMeantThem) {
    // Ten units fill the 40 pixels, 4 pixels to a unit, so the three places looked at below, x 4,
    // 20 and 36, are the units 1, 5 and 9, at half the height.
    const char* const square = "width='10' height='10'";
    // Sizes are picked so that a mistake moves a colour to another place. For the dashes, 100
    // units are 40 pixels and the places are the units 10, 50 and 90: a single length of 35 paints
    // 0 to 35, skips to 70 and paints on to 105, which gives red, none, red. For the clip of a
    // moved group, the clip from 0 to 3 moves by 3.5 with the group and lets only unit 5 through.
    const struct {
        // The text in size goes into the root tag as attributes, the text in inside becomes its
        // content, and colors must equal the string from the helper of that name, with its
        // trailing space.
        const char *what, *size, *inside, *colors; // at the left, in the middle, at the right
    } cases[] = {
        {"coordinates of their own", "width='10' height='10' viewBox='0 0 512 512'",
         "<rect width='170' height='512' fill='red'/>", "FF0000 none none "},
        {"coordinates that begin elsewhere", "width='1em' height='1em' viewBox='-50 -50 100 100'",
         "<rect x='-50' y='-50' width='70' height='100' fill='red'/>", "FF0000 FF0000 none "},
        {"one side and coordinates", "width='10' viewBox='0 0 1 1'",
         "<rect x='50%' width='50%' height='1' fill='red'/>", "none FF0000 FF0000 "},
        {"what lies outside", "viewBox='0 0 10 5'", "<rect y='5.1' width='10' height='5'/>",
         "none none none "},
        {"the colour of the text", square,
         "<g fill='currentColor'><rect width='3' height='10'/>"
         "<g color='red'><rect x='3' width='3' height='10'/></g></g>"
         "<rect x='7' width='3' height='10' color='blue' fill='currentColor'/>",
         "000000 FF0000 0000FF "},
        {"copies", square,
         "<defs><rect id='a' width='3' height='10'/>"
         "<symbol id='b' viewBox='0 0 100 100'><use href='#a' "
         "transform='scale(50)'/></symbol></defs>"
         "<use xlink:href='#a' x='3.5' fill='red'/>"
         "<use href='#b' x='7' width='3' height='10' fill='blue'/>",
         "none FF0000 0000FF "},
        {"style sheets", square,
         "<style>/* {} */ @media print { rect { fill: black } } rect { fill: red }"
         " .a.b { fill: #00ff00 } #c, .none { fill: blue } g > rect { fill: black }</style>"
         "<rect width='3' height='10' fill='black'/>"
         "<rect x='3' width='4' height='10' class='b a'/>"
         "<g><rect id='c' x='7' width='3' height='10'/></g>",
         "FF0000 00FF00 0000FF "},
        {"styles over attributes", square,
         "<style>rect { fill: red !important } path { fill: blue }</style>"
         "<rect width='3' height='10' style='fill: blue'/>"
         "<path d='M3 0H7V10H3' fill='red'/><path d='M7 0H10V10H7' style='fill:#00ff00'/>",
         "FF0000 0000FF 00FF00 "},
        {"masks", square,
         "<mask id='m'><rect width='10' height='10' fill='white'/>"
         "<circle cx='5' cy='5' r='1'/></mask>"
         "<g mask='url(#m)'><rect width='7' height='10' fill='red'/></g>",
         "FF0000 none none "},
        {"what is hidden", square,
         "<g visibility='hidden'><rect width='7' height='10'/>"
         "<rect x='3' width='4' height='10' fill='red' style='visibility: visible'/></g>"
         "<rect x='7' width='3' height='10' display='none'/>",
         "none FF0000 none "},
        {"clips of moved groups", square,
         "<clipPath id='c'><rect width='3' height='10'/></clipPath>"
         "<g transform='translate(3.5)' clip-path='url(#c)'>"
         "<g transform='translate(-9)'><rect width='50' height='10' fill='red'/></g></g>",
         "none FF0000 none "},
        {"faint groups", square,
         "<g opacity='0.4'><rect width='3' height='10' opacity='1'/></g>"
         "<rect x='3' width='4' height='10' fill='red'/>",
         "none FF0000 none "},
        {"gradients in moved groups", square,
         "<linearGradient id='a'><stop offset='0.5' stop-color='red'/>"
         "<stop offset='0.5' style='stop-color:blue'/></linearGradient>"
         "<linearGradient id='b' href='#a' gradientUnits='userSpaceOnUse' x1='0' x2='100'/>"
         "<g transform='translate(-95 0)'><rect x='95' width='10' height='10' fill='url(#b)'/></g>"
         "<g transform='translate(-43 0)'><rect x='43' width='4' height='10' fill='url(#b)'/></g>",
         "FF0000 0000FF 0000FF "},
        {"masks whose opacity counts", square,
         "<mask id='m' style='mask-type:alpha'><rect width='7' height='10'/></mask>"
         "<rect width='10' height='10' fill='red' mask='url(#m)'/>",
         "FF0000 FF0000 none "},
        {"clips and masks in parts of what they cut", square,
         "<clipPath id='c' clipPathUnits='objectBoundingBox'><rect width='0.5' height='1'/>"
         "</clipPath><mask id='m' maskContentUnits='objectBoundingBox'>"
         "<rect x='0.5' width='0.5' height='1' fill='white'/></mask>"
         "<rect width='6' height='10' fill='red' clip-path='url(#c)'/>"
         "<rect x='4' width='6' height='10' fill='blue' mask='url(#m)'/>",
         "FF0000 none 0000FF "},
        {"patterns", square,
         "<pattern id='a' width='6' height='10' patternUnits='userSpaceOnUse'>"
         "<rect width='9' height='10' x='3' fill='red'/></pattern>"
         "<pattern id='b' href='#a' patternTransform='translate(-2.5)'/>"
         "<rect width='7' height='10' fill='url(#a)'/>"
         "<rect x='7' width='3' height='10' fill='url(#b)'/>",
         "none FF0000 FF0000 "},
        {"pictures in moved groups", square,
         "<defs><image id='i' width='1' height='1' xlink:href='data:image/png;base64,"
         "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAIAAACQd1PeAAAADElEQVR4nGP4z8AAAAMBAQDJ/pLvAAAAAElFTkSu"
         "QmCC'/></defs><g transform='translate(3)'><use href='#i' transform='scale(4 10)'/></g>",
         "none FF0000 none "},
        {"dashes as long as the coordinates say", "width='10' height='10' viewBox='0 0 100 100'",
         "<path d='M0 50H100' stroke='red' stroke-width='50' stroke-dasharray='35'/>",
         "FF0000 none FF0000 "},
        {"gradients that are turned in their shape", "width='10' height='10' viewBox='0 0 20 20'",
         "<linearGradient id='a' gradientTransform='translate(1,0),rotate(90)'>"
         "<stop offset='0.6' stop-color='red'/><stop offset='0.6' stop-color='blue'/>"
         "</linearGradient><rect width='7' height='20' fill='url(#a)'/>"
         "<rect x='7' y='-6' width='13' height='20' fill='url(#a)'/>",
         "FF0000 0000FF 0000FF "},
        {"arcs that end straight", "width='10' height='10' viewBox='0 0 20 20'",
         "<path d='M4.15 13.38A6.75 6.75 0 0 1 4.15 6.62M10 16.75A6.75 6.75 0 0 1 4.15 13.38' "
         "transform='translate(1 8)' "
         "fill='none' stroke='red' stroke-width='8'/>"
         "<path d='M10 10h.01' stroke='blue' stroke-width='4' stroke-linecap='round'/>",
         "none 0000FF none "},
        {"arcs that end where their line begins", "width='24' height='24'",
         "<path d='M9 6h6a6 6 0 0 1 6 6v5a1 1 0 0 1 -1 1h-16a1 1 0 0 1 -1 -1v-5a6 6 0 0 1 6 -6' "
         "transform='translate(3 6)' fill='none' stroke='red' stroke-width='2' "
         "stroke-linecap='round' stroke-linejoin='round'/>",
         "none FF0000 FF0000 "},
        {"the arrows of lines", square,
         "<marker id='a' viewBox='0 0 2 2' refX='1' refY='1' markerWidth='3' markerHeight='3' "
         "orient='auto'><path d='M0 0H2V2H0' fill='context-stroke'/></marker>"
         "<marker id='b' refX='1' refY='5' markerWidth='9' markerHeight='9'>"
         "<rect width='2' height='9' fill='blue'/></marker>"
         "<path d='M9 5H1' stroke='red' marker-start='url(#b)' marker-end='url(#a)'/>",
         "FF0000 FF0000 0000FF "},
        {"what can't be drawn", square,
         "<pattern id='p'/><rect width='3' height='10' fill='url(#p)'/>"
         "<rect x='3' width='4' height='10' fill='url(#p) red'/>",
         "none FF0000 none "},
        {"open lines", square, "<path d='M0 0H3V10H0'/>", "000000 none none "},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // Both namespaces are declared for each case, because some refer to other elements by href
        // and some by xlink:href.
        const std::string text = std::string("<svg xmlns='http://www.w3.org/2000/svg' "
                                             "xmlns:xlink='http://www.w3.org/1999/xlink' ") +
                                 c.size + ">" + c.inside + "</svg>";
        t_jsvg* const svg = jsvg_create_from_xmlstring(text.c_str());
        ASSERT_TRUE(svg);
        EXPECT_EQ(colors(svg, {{4, 20}, {20, 20}, {36, 20}}), c.colors);
        // No colour is added to this remap, so its copy has to look like the source. Running each
        // case through it shows that masks, clips, patterns, markers and the rest survive the
        // copying that recolouring relies on.
        t_jsvg_remap* const remap = jsvg_remap_create(svg); // copies each part
        t_jsvg* copy = nullptr;
        jsvg_remap_perform(remap, &copy);
        EXPECT_EQ(colors(copy, {{4, 20}, {20, 20}, {36, 20}}), c.colors);
        jsvg_remap_destroy(remap);
        jsvg_destroy(copy);
        jsvg_destroy(svg);
    }
}

// A drawing stands in each line of the file that begins at its left, below it what is drawn.
TEST_F(VectorDrawings, AreDrawnAsStored) {
    // The same file is input and expected output: its unindented lines are the drawings to read,
    // and the text built from them must match the whole file again.
    const char* const file = "tests/ui/svg.txt";
    std::string all;
    for (const std::string& text : lines_of(read_file(file))) {
        // Results of an earlier run are skipped and built anew. Whatever is added below a drawing
        // must therefore begin with a space, or the next run would take it for a drawing.
        if (text.starts_with(" "))
            continue;
        all += text + "\n";
        t_jsvg* const svg = jsvg_create_from_xmlstring(text.c_str());
        if (!svg) {
            all += "  refused\n";
            continue;
        }
        double width = 0, height = 0;
        jsvg_get_size(svg, &width, &height);
        // The picture gets whole pixels while the context gets the exact size: a width of 10.5
        // gives a picture 10 pixels wide and a context 10.5 wide.
        all += "  size " + written((float)width).toStdString() + " " +
               written((float)height).toStdString() + "\n" +
               drawn((int)width, (int)height, [=](juce::Graphics& g) {
                   // This context only wraps the Graphics that the callback receives, so there is
                   // no surface to destroy, but the context itself must go before the callback
                   // returns.
                   t_jgraphics* const context = jgraphics_create_internal(g, {}, width, height);
                   jsvg_render(svg, context);
                   jgraphics_destroy(context);
               });
        jsvg_destroy(svg);
    }
    expect_stored(file, all);
}

// Where a colour begins and ends in a picture that is 400 pixels wide.
static std::pair<int, int> columns(t_jsvg* svg, const _jrgba& wanted) {
    t_jsurface* surface = jgraphics_image_surface_create(SURFACE_ARGB, 400, 40);
    t_jgraphics* g = jgraphics_create(surface);
    const _rect all{0, 0, 400, 40};
    jgraphics_draw_jsvg(g, svg, &all, 0, 1);
    // An empty range to begin with: the first match replaces both ends, since x is less than 400
    // and greater than -1. If the colour is nowhere, {400, -1} comes back, with its end before its
    // beginning.
    std::pair<int, int> result{400, -1};
    for (int x = 0; x < 400; ++x)
        for (int y = 0; y < 40; ++y) {
            _jrgba color;
            jgraphics_image_surface_get_pixel(surface, x, y, &color);
            // Smoothed pixels at the edges of letters are faint or mixed and don't count. The
            // range can thus be a little narrower than the letters, which is one reason for the
            // tolerances of the callers.
            if (color.alpha > 0.9 && std::abs(color.red - wanted.red) < 0.1 &&
                std::abs(color.green - wanted.green) < 0.1 &&
                std::abs(color.blue - wanted.blue) < 0.1)
                result = {std::min(result.first, x), std::max(result.second, x)};
        }
    jgraphics_destroy(g);
    jgraphics_surface_destroy(surface);
    return result;
}

TEST_F(VectorDrawings, SetThePartsOfATextBehindEachOther) {
    const _jrgba black{0, 0, 0, 1}, red{1, 0, 0, 1}, blue{0, 0, 1, 1};
    // The attributes must end with a space, as font-family follows them directly. The drawing is
    // as large as the surface in columns(), so one unit is one pixel. Since the first font is not
    // to be found, the monospace one is used, in which letters and spaces are equally wide.
    const auto read = [](const char* attributes) {
        return jsvg_create_from_xmlstring(
            (std::string("<svg width='400' height='40'><text y='30' ") + attributes +
             "font-family='No Such Font, monospace' font-size='30'>\n"
             "HH<tspan fill='red'>HH</tspan> "
             "<tspan fill='blue' dx='1em'>HH</tspan>\n</text></svg>")
                .c_str());
    };
    t_jsvg* const svg = read("x='10' ");
    const auto first = columns(svg, black), second = columns(svg, red), third = columns(svg, blue);
    // The line break after the opening tag must not take up room: as a space of 18 pixels it would
    // let the text begin near 28. The tolerance leaves room for the gap that a font keeps beside a
    // letter.
    EXPECT_NEAR(first.first, 10, 4);
    EXPECT_GT(second.first, first.second);
    EXPECT_LT(second.first, first.second + 10);
    // From the first red letter to the first blue one there are two letters and a space of 18
    // pixels each, which is 0.6 of the font size of 30, and then the dx of 1em, which is 30: 84
    // together.
    EXPECT_NEAR(third.first - second.first, 3 * 18 + 30, 3); // a space and an em between them
    jsvg_destroy(svg);

    t_jsvg* const ended = read("x='390' text-anchor='end' ");
    // The anchor applies to the whole line with its coloured parts, so the last blue letter ends
    // at 390. A line break at the end that counted as a space would push it to about 372.
    EXPECT_NEAR(columns(ended, blue).second, 390, 4);
    EXPECT_NEAR(columns(ended, blue).first - columns(ended, black).first, third.first - first.first,
                2);
    jsvg_destroy(ended);
}

// As from a damaged file: each is drawn in part or refused.
TEST_F(VectorDrawings, ComeToAnEnd) {
    // Deep nesting is a danger to code that calls itself for each level, as each level takes some
    // of the stack. A depth of 100 is followed by one of 100000 for that reason.
    const auto nested = [](int depth) {
        std::string text;
        for (int i = 0; i < depth; ++i)
            text += "<g>";
        for (int i = 0; i < depth; ++i)
            text += "</g>";
        return text;
    };
    // Several of these refer to themselves, directly or by way of another element, and would go
    // round forever if references were simply followed. Others have sizes that are huge, tiny or
    // no number, such as a pattern whose tiles of 1e-9 would have to be repeated billions of times
    // along one side.
    const std::string cases[] = {
        "<use id='a' xlink:href='#a'/>",
        "<linearGradient id='a' xlink:href='#a'/><rect fill='url(#a)' width='9' height='9'/>",
        "<clipPath id='a'><g><rect clip-path='url(#a)' width='9' height='9'/></g></clipPath>"
        "<rect clip-path='url(#a)' width='9' height='9'/>",
        "<mask id='a'><rect mask='url(#a)' width='9' height='9'/></mask>"
        "<rect mask='url(#a)' width='9' height='9'/>",
        "<g id='a0'><path/><path/></g>" +
            [] {
                std::string copies; // of copies of copies
                // Each group from a1 to a29 holds ten copies of the one before: the turn with n =
                // 0 opens the group and the one with n = 9 closes it. There is no circle here, but
                // a29 asks for 10 to the power of 29 copies of a0, so looking for circles is not
                // enough to come to an end.
                for (int i = 1; i < 30; ++i)
                    for (int n = 0; n < 10; ++n)
                        copies += (n ? "" : "<g id='a" + std::to_string(i) + "'>") +
                                  "<use href='#a" + std::to_string(i - 1) + "'/>" +
                                  (n < 9 ? "" : "</g>");
                return copies;
            }(),
        "<marker id='a'><path d='M0 0H9' marker-end='url(#a)'/></marker>"
        "<path d='M0 0H9' marker-end='url(#a)'/><path marker-end='url(#a)' d=''/>",
        "<pattern id='a' width='1' height='1'><rect fill='url(#a)' width='9' height='9'/></pattern>"
        "<rect fill='url(#a)' width='9' height='9'/>",
        "<pattern id='a' width='1e-9' height='1e-9'><path/></pattern>"
        "<rect fill='url(#a)' width='9' height='9'/>",
        "<clipPath id='a' clipPathUnits='objectBoundingBox'><use href='#b'/></clipPath>"
        "<g id='b' clip-path='url(#a)'><rect width='9' height='9'/></g>",
        "<text font-size='1e30'>" + std::string(300, 'a') + "<tspan x='nan' dy='1e30em'>b",
        "<style>" + std::string(10000, '{') + "</style><style>@media {</style>",
        nested(100),
        nested(100000),
        "<rect width='1e30' height='nan' transform='scale(0)'/>",
        "<line x2='1e30' stroke='red' stroke-dasharray='0 0'/>",
        "<text y='9'>\xe0 la carte, in the letters of long ago</text>",
        "<image width='1e6' height='1e6' "
        "xlink:href='data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAA"
        "EAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='/>",
    };
    for (const std::string& inside : cases) {
        // Only the beginning is shown on a failure, since the longest case is a text of 700000
        // characters.
        SCOPED_TRACE(inside.substr(0, 60));
        const std::string text =
            "<svg xmlns='http://www.w3.org/2000/svg' width='9' height='9'>" + inside + "</svg>";
        t_jsvg* const svg = jsvg_create_from_xmlstring(text.c_str());
        // No places are asked for, because the drawing itself is the test: it has to return. The
        // svg may be null here if the text was refused, so drawing and destroying must both put up
        // with null.
        colors(svg, {});
        jsvg_destroy(svg);
    }
    // Here, unlike in the loop, being refused is the one right answer: an entity that refers to a
    // further entity must give null.
    EXPECT_FALSE(jsvg_create_from_xmlstring(
        "<!DOCTYPE svg [<!ENTITY a '&xa;'>]><svg width='9' height='9' id='&a;'/>"));
}

TEST_F(VectorDrawings, AreNullWhenTheyCannotBeRead) {
    // Four ways to fail: no text at all, text that isn't XML, XML with another root, and a root
    // whose width is negative and whose viewBox is empty, which leaves no usable size.
    for (const char* text : {"", "no xml", "<html/>", "<svg width='-1' viewBox='0 0 0 0'/>"})
        EXPECT_FALSE(jsvg_create_from_xmlstring(text)) << text;
    EXPECT_FALSE(jsvg_create_from_file("no such file.svg", 0));
    // A made-up address that is only compared and must not be followed. It shows that a failed
    // load leaves the caller's pointer as it was, so callers have to set it to null themselves
    // before they test it.
    juce::Drawable* const before = (juce::Drawable*)1;
    juce::Drawable* drawable = before;
    jsvg_load_drawable("no such file.svg", &drawable);
    EXPECT_EQ(drawable, before);
    jsvg_render(nullptr, nullptr);
    jsvg_destroy(nullptr);
}

// Drawn from a kept picture or anew, at whole and at other scales of the screen.
TEST_F(VectorDrawings, MakeIconsThatLookTheSameEachTime) {
    // Icons stay for good, as pictures of them do.
    static const juce::Drawable* const icon = juce::Drawable::createFromSVG(*juce::parseXML(R"(
            <svg xmlns="http://www.w3.org/2000/svg" width="20" height="20">
              <circle cx="10" cy="10" r="7" fill="#ffffff" stroke="#000000" stroke-width="3"/>
            </svg>)"))
                                                  .release();
    // The area is scaled along with the context: at 1.25 it begins at 6.25 and 8.75, between
    // pixels, and at 2 it ends at 50 and 54, still inside the picture of 60 by 60.
    const auto paint = [](float scale, const auto& draw) {
        juce::Image image(juce::Image::ARGB, 60, 60, true, juce::SoftwareImageType());
        juce::Graphics g(image);
        g.addTransform(juce::AffineTransform::scale(scale));
        g.setOpacity(0.2f); // which icons ignore
        draw(g, juce::Rectangle<float>(5, 7, 20, 20));
        return image;
    };
    // Red comes back after lime on purpose: a picture kept for the icon without regard to its
    // colour would now show lime. Likewise, one kept without regard to the scale would fail from
    // the second scale on.
    for (const float scale : {1.0f, 2.0f, 1.25f})
        for (const juce::Colour color :
             {juce::Colours::red, juce::Colours::lime, juce::Colours::red}) {
            SCOPED_TRACE(scale);
            const juce::Image own =
                paint(scale, [&](juce::Graphics& g, juce::Rectangle<float> area) {
                    draw_icon(g, icon, area, color, juce::Colours::blue);
                });
            // The slow way serves as the measure: a recoloured copy is made and drawn each time,
            // with black turned into the first colour and white into the second, which is what
            // draw_icon has to match.
            const juce::Image wanted =
                paint(scale, [&](juce::Graphics& g, juce::Rectangle<float> area) {
                    DrawableRemapper remapper(icon);
                    remapper.setMapColor(juce::Colours::black, color);
                    remapper.setMapColor(juce::Colours::white, juce::Colours::blue);
                    remapper.createRemappedCopy()->drawWithin(g, area,
                                                              juce::RectanglePlacement::centred, 1);
                });
            int drawn = 0, different = 0;
            for (int y = 0; y < 60; ++y)
                for (int x = 0; x < 60; ++x) {
                    const juce::Colour a = own.getPixelAt(x, y), b = wanted.getPixelAt(x, y);
                    drawn += b.getAlpha() > 200;
                    // Alpha may differ by 3 from rounding. Colours are compared only where the
                    // wanted pixel is nearly opaque, because a faint pixel stores its colour
                    // multiplied by a small alpha and so has few steps left to tell colours apart.
                    different += std::abs(a.getAlpha() - b.getAlpha()) > 3 ||
                                 (b.getAlpha() > 200 && a.withAlpha(1.0f) != b.withAlpha(1.0f));
                }
            // Without this, two empty pictures would pass as equal.
            EXPECT_GT(drawn, 10);
            EXPECT_EQ(different, 0);
        }
}

// Fills, lines and texts change; gradients and what isn't drawn stay.
TEST_F(VectorDrawings, TakeOtherColoursAsStored) {
    namespace Colours = juce::Colours;
    const char* const text =
        "<svg xmlns='http://www.w3.org/2000/svg' width='60' height='40'>"
        "<linearGradient id='g'><stop offset='0' stop-color='red'/><stop offset='1'/>"
        "</linearGradient><rect width='20' height='10' fill='red' stroke='blue'/>"
        "<rect x='20' width='20' height='10' fill='url(#g)'/>"
        "<g opacity='0.5'><rect y='20' width='9' height='9' fill='red'/></g>"
        "<rect x='40' width='9' height='9' fill='none' stroke='red'/>"
        "<text y='35' fill='red' font-family='Liberation Sans'>red</text></svg>";
    // The remapper gets a bare pointer, so the drawing is declared before it and thereby outlives
    // it.
    const std::unique_ptr<juce::Drawable> drawing = svgdocument_read(*juce::parseXML(text)).drawing;
    ASSERT_TRUE(drawing);
    DrawableRemapper remapper(drawing.get());
    // The steps share one remapper and build on each other, so their order matters: "every other"
    // still has the colours set for red and blue, while "every one" comes after clear() and has
    // none. Moving a step changes the stored pictures.
    const std::pair<const char*, std::function<void()>> steps[] = {
        {"as it is", [] {}},
        {"red", [&] { remapper.setMapColor(Colours::red, Colours::lime); }},
        {"red otherwise", [&] { remapper.setMapColor(Colours::red, Colours::yellow); }},
        {"blue, too", [&] { remapper.setMapColor(Colours::blue, Colours::red); }},
        {"every other", [&] { remapper.setEveryColor(Colours::grey); }},
        {"none of them", [&] { remapper.clear(); }},
        {"every one", [&] { remapper.setEveryColor(Colours::grey); }},
        {"a gradient",
         [&] {
             remapper.clear();
             _fillspec fill{};
             fill.gradient = 1;
             fill.color1 = {0, 1, 0, 1};
             fill.color2 = {0, 0, 1, 0.5};
             fill.angle = 90;
             // The dictionary is freed before the loop makes its copy, so setMapDictionary() has
             // to take what it needs during the call. The 60 and 40 are the size of the drawing.
             _dictionary* const d = dictionary_new();
             fillspec_setdictionary(&fill, d);
             remapper.setMapDictionary(Colours::red, d, 60, 40);
             object_free(d);
         }},
    };
    std::string all;
    for (const auto& [step, act] : steps) {
        act();
        const auto copy = remapper.createRemappedCopy();
        all +=
            step + std::string("\n") + drawn(60, 40, [&](juce::Graphics& g) { copy->draw(g, 1); });
    }
    remapper.setDrawable(nullptr);
    EXPECT_FALSE(remapper.createRemappedCopy());

    // The same by the functions for plug-ins, and into rectangles.
    t_jsvg* const svg = jsvg_create_from_xmlstring(text);
    const _jrgba red{1, 0, 0, 1}, green{0, 1, 0, 1};
    t_jsvg_remap* const remap = jsvg_remap_create(svg);
    // Null is passed as a target and as the single colour, too; neither may keep the later calls
    // from making a copy.
    jsvg_remap_addcolor(remap, &red, nullptr);
    jsvg_remap_addcolor(remap, &red, &green);
    jsvg_remap_addsinglecolor(remap, nullptr);
    // The order counts, as the single colour stays in the remap once it is added: the first round
    // shows only red changed, the second has both settings. The opacity of 2 in the second round
    // tries a value above 1.
    for (const bool every : {false, true}) {
        if (every)
            jsvg_remap_addsinglecolor(remap, &red);
        t_jsvg* copy = nullptr;
        jsvg_remap_perform(remap, &copy);
        // A wide, a high and two empty rectangles, each with both flags and in both rounds, make
        // 16 pictures. With flags of 0, the drawing of 60 by 40 keeps its size in the first and is
        // halved to 30 by 20 in the second.
        for (const _rect& r : {_rect{5, 6, 100, 40}, {0, 0, 30, 80}, {3, 3, 0, 9}, {3, 3, 9, 0}})
            for (const long flags : {0, 1}) {
                const double opacity = every ? 2 : 0.5;
                all += "into " + std::to_string((int)r.width) + " x " +
                       std::to_string((int)r.height) + ", flags " + std::to_string(flags) + "\n" +
                       drawn(120, 100, [&](juce::Graphics& g) {
                           t_jgraphics* const context = jgraphics_create_internal(g, {}, 120, 100);
                           jgraphics_draw_jsvg(context, copy, &r, flags, opacity);
                           jgraphics_destroy(context);
                       });
            }
        jsvg_destroy(copy);
    }
    // This second name for svg must be overwritten with null, unlike the pointer given to a failed
    // jsvg_load_drawable(). Ownership doesn't change, so svg is still destroyed below.
    t_jsvg* none = svg;
    jsvg_remap_perform(nullptr, &none);
    EXPECT_FALSE(none);
    jsvg_remap_perform(remap, nullptr);
    EXPECT_FALSE(jsvg_remap_create(nullptr));
    jsvg_remap_destroy(remap);
    jsvg_destroy(svg);
    expect_stored("tests/ui/recoloured.txt", all);
}

TEST_F(VectorDrawings, AreReadOnceFromEachFile) {
    const TestFolder files;
    // Writes to the same name each time, so the size in the root tag is what tells the older
    // content from the newer.
    const auto write = [&files](const char* size) {
        files.write("found/dot of mine.svg",
                    std::string("<svg xmlns='http://www.w3.org/2000/svg' ") + size +
                        "><rect width='9' height='9'/></svg>");
    };
    if (!path_getcache())
        path_buildcache();
    write("width='3' height='4'");
    // Loading by the bare name works only after the folder is on the search path, so this has to
    // come before the first load.
    path_addpath(files.id("found"), 1, 0);
    const auto size = [](const char* name) {
        t_jsvg* const svg = jsvg_load_cached(name);
        // Beginning with 5 proves that a size is written even when there is no drawing: the names
        // that can't be loaded must give "0 x 0", not "5 x 5".
        double width = 5, height = 5;
        jsvg_get_size(svg, &width, &height);
        jsvg_get_size(svg, nullptr, nullptr);
        jsvg_destroy(svg); // a copy
        return std::to_string((int)width) + " x " + std::to_string((int)height);
    };
    const char* const name = "dot of mine.svg";
    EXPECT_EQ(size(name), "3 x 4");
    juce::Drawable *first = nullptr, *second = nullptr;
    jsvg_load_drawable(name, &first);
    write("width='6' height='7'");
    // The file already says 6 by 7, but the kept drawing answers. It also shows that destroying
    // the copy in the helper left the kept one intact.
    EXPECT_EQ(size(name), "3 x 4");
    jsvg_load_drawable(name, &second);
    // Drawables, unlike the copies from jsvg_load_cached(), are shared: both calls give the same
    // pointer, and the caller doesn't delete it.
    EXPECT_TRUE(first && first == second);
    jsvg_uncache_drawable(nullptr);
    jsvg_uncache_drawable("another.svg");
    EXPECT_EQ(size(name), "3 x 4");
    // Only the exact name drops the kept drawing, after which the next load reads the file again.
    // Null and another name, tried above, must leave it alone.
    jsvg_uncache_drawable(name);
    EXPECT_EQ(size(name), "6 x 7");
    jsvg_load_drawable(name, &second);
    EXPECT_NE(first, second);
    // The older drawable has to stay valid after it was dropped, since windows may still hold the
    // pointer. Its width is that of the rectangle, 9, not that of the root tag.
    EXPECT_EQ(first->getDrawableBounds().getWidth(), 9) << "who got it may keep it";
    for (const std::string& other : {std::string(), std::string(9000, 'a')})
        EXPECT_EQ(size(other.c_str()), "0 x 0");
    EXPECT_EQ(size(nullptr), "0 x 0");
    jsvg_load_drawable(name, nullptr);
    // The search path outlasts this test, so the folder is taken off again for the tests that
    // follow.
    path_removepath(files.id("found"));
}

TEST_F(VectorDrawings, ShowAsMuchAsTheirMaskIsLight) {
    for (const bool byopacity : {false, true})
        for (const double scale : {1., 2.}) {
            SCOPED_TRACE(std::to_string(byopacity) + " " + std::to_string(scale));
            t_jsvg* const svg = jsvg_create_from_xmlstring(
                (std::string("<svg xmlns='http://www.w3.org/2000/svg' width='70' height='10'>"
                             "<mask id='m' style='mask-type:") +
                 (byopacity ? "alpha" : "luminance") +
                 "'><rect width='10' height='10' fill='red'/>"
                 "<rect x='10' width='10' height='10' fill='lime'/>"
                 "<rect x='20' width='10' height='10' fill='blue'/>"
                 "<rect x='30' width='10' height='10' fill='white'/>"
                 "<rect x='40' width='10' height='10' fill='white' fill-opacity='0.5'/></mask>"
                 "<rect width='60' height='10' mask='url(#m)'/></svg>")
                    .c_str());
            t_jsurface* const surface =
                jgraphics_image_surface_create(SURFACE_ARGB, (int)(70 * scale), (int)(10 * scale));
            t_jgraphics* const g = jgraphics_create(surface);
            const _rect all{0, 0, 70 * scale, 10 * scale};
            jgraphics_draw_jsvg(g, svg, &all, 0, 1);
            jgraphics_destroy(g);
            // Seven fields of 10 units: five in the mask, one that the rectangle covers but the
            // mask doesn't, and one outside both. By luminance, lime counts about 0.715, so 0.715
            // times 255 gives 182, and half opaque white gives 128. By alpha the colour is
            // ignored, so the first four are 255.
            const int light[] = {53, 182, 18, 255, 128, 0, 0},
                      opaque[] = {255, 255, 255, 255, 128, 0, 0};
            for (int i = 0; i < 7; ++i) {
                _jrgba seen{};
                // Looks at the middle of each field, away from its edges: for field 3 at scale 2
                // that is x = 35 times 2 = 70. Only alpha is compared, as the masked rectangle is
                // black throughout.
                jgraphics_image_surface_get_pixel(surface, (long)((10 * i + 5) * scale),
                                                  (long)(5 * scale), &seen);
                EXPECT_NEAR(seen.alpha * 255, (byopacity ? opaque : light)[i], 2) << i;
            }
            jgraphics_surface_destroy(surface);
            jsvg_destroy(svg);
        }
}

TEST_F(VectorDrawings, AnswerForWhatIsInALayer) {
    auto shape = std::make_unique<juce::DrawablePath>();
    juce::Path path;
    path.addRectangle(2, 3, 10, 20);
    shape->setPath(path);
    shape->setFill(juce::Colours::red);
    shape->setDrawableTransform(juce::AffineTransform::translation(5, 6));
    LayerDrawing layer(std::move(shape));
    // The shape has been moved into the layer, so from here on it is reached only through
    // layer.drawn().
    EXPECT_EQ(layer.getOutlineAsPath().getBounds(), layer.drawn().getOutlineAsPath().getBounds());
    EXPECT_FALSE(layer.getOutlineAsPath().isEmpty());
    // The bounds include the shape's own transform: 2 and 3 moved by 5 and 6 give 7 and 9, with
    // the size unchanged.
    EXPECT_EQ(layer.getDrawableBounds(), juce::Rectangle<float>(7, 9, 10, 20));
    EXPECT_TRUE(layer.replaceColour(juce::Colours::red, juce::Colours::blue));
    // The answer tells whether anything was replaced: the first call left no red behind, so the
    // second finds nothing.
    EXPECT_FALSE(layer.replaceColour(juce::Colours::red, juce::Colours::lime));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
