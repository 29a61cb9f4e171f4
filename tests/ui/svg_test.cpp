#include "graphics/context.h"
#include "tests/view/support/view.h"
#include "ui/DrawableRemapper.h"

using VectorDrawings = ViewTest;

static const char* const s_text =
    R"(<svg xmlns="http://www.w3.org/2000/svg" viewBox="0, 0, 20, 10">
         <rect x="0" y="0" width="10" height="10" fill="#ff0000"/>
         <rect x="10" y="0" width="5" height="10" fill="#0000ff"/>
       </svg>)";

// Its colours at some places of a picture of 40 by 40 pixels.
static std::string colors(t_jsvg* svg, std::initializer_list<_pt> places) {
    t_jsurface* surface = jgraphics_image_surface_create(SURFACE_ARGB, 40, 40);
    t_jgraphics* g = jgraphics_create(surface);
    const _rect all{0, 0, 40, 40};
    jgraphics_draw_jsvg(g, svg, &all, 0, 1);
    std::string result;
    for (const _pt& p : places) {
        _jrgba color;
        jgraphics_image_surface_get_pixel(surface, (long)p.x, (long)p.y, &color);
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
    EXPECT_EQ(colors(svg, places), "none FF0000 0000FF none none ");

    const _jrgba red{1, 0, 0, 1}, blue{0, 0, 1, 1}, green{0, 1, 0, 1};
    t_jsvg_remap* remap = jsvg_remap_create(svg);
    jsvg_remap_addcolor(remap, &red, &blue);
    jsvg_remap_addcolor(remap, &blue, &green); // red stays blue
    t_jsvg* other = nullptr;
    jsvg_remap_perform(remap, &other);
    EXPECT_EQ(colors(other, places), "none 0000FF 00FF00 none none ");
    EXPECT_EQ(colors(svg, {{5, 15}}), "FF0000 ");
    jsvg_destroy(other);
    jsvg_remap_destroy(remap);
    jsvg_destroy(svg);
}

// As from a damaged file: each is drawn in part or refused.
TEST_F(VectorDrawings, ComeToAnEnd) {
    const auto nested = [](int depth) {
        std::string text;
        for (int i = 0; i < depth; ++i)
            text += "<g>";
        for (int i = 0; i < depth; ++i)
            text += "</g>";
        return text;
    };
    const std::string cases[] = {
        "<use id='a' xlink:href='#a'/>",
        "<linearGradient id='a' xlink:href='#a'/><rect fill='url(#a)' width='9' height='9'/>",
        "<clipPath id='a'><g><rect clip-path='url(#a)' width='9' height='9'/></g></clipPath>"
        "<rect clip-path='url(#a)' width='9' height='9'/>",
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
        SCOPED_TRACE(inside.substr(0, 60));
        const std::string text =
            "<svg xmlns='http://www.w3.org/2000/svg' width='9' height='9'>" + inside + "</svg>";
        t_jsvg* const svg = jsvg_create_from_xmlstring(text.c_str());
        colors(svg, {});
        jsvg_destroy(svg);
    }
    EXPECT_FALSE(jsvg_create_from_xmlstring(
        "<!DOCTYPE svg [<!ENTITY a '&xa;'>]><svg width='9' height='9' id='&a;'/>"));
}

TEST_F(VectorDrawings, AreNullWhenTheyCannotBeRead) {
    for (const char* text : {"", "no xml", "<html/>", "<svg width='-1' viewBox='0 0 0 0'/>"})
        EXPECT_FALSE(jsvg_create_from_xmlstring(text)) << text;
    EXPECT_FALSE(jsvg_create_from_file("no such file.svg", 0));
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
    const auto paint = [](float scale, const auto& draw) {
        juce::Image image(juce::Image::ARGB, 60, 60, true, juce::SoftwareImageType());
        juce::Graphics g(image);
        g.addTransform(juce::AffineTransform::scale(scale));
        g.setOpacity(0.2f); // which icons ignore
        draw(g, juce::Rectangle<float>(5, 7, 20, 20));
        return image;
    };
    for (const float scale : {1.0f, 2.0f, 1.25f})
        for (const juce::Colour color :
             {juce::Colours::red, juce::Colours::lime, juce::Colours::red}) {
            SCOPED_TRACE(scale);
            const juce::Image own =
                paint(scale, [&](juce::Graphics& g, juce::Rectangle<float> area) {
                    draw_icon(g, icon, area, color, juce::Colours::blue);
                });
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
                    different += std::abs(a.getAlpha() - b.getAlpha()) > 3 ||
                                 (b.getAlpha() > 200 && a.withAlpha(1.0f) != b.withAlpha(1.0f));
                }
            EXPECT_GT(drawn, 10);
            EXPECT_EQ(different, 0);
        }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
