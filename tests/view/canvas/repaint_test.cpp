// What changes is painted alone, over the last picture, and has to look as if all were painted.
#include "kernel/object/symbol_literal.h"
#include "tests/externals/support/externals.h"
#include "tests/support/objects.h"
#include "tests/view/support/view.h"
#include "zub/atom.h"
#include "zub/itm.h"
#include "zub/jpatcher.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/object_attr.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>

namespace fs = std::filesystem;

namespace {

// Two kinds of picture are compared here: whole() paints the full canvas into a fresh image, while
// repaint() paints only a region into an image that may already hold something. difference() tells
// in words where two pictures part, and gives an empty string if they are the same, so a failing
// test prints the place and the amount.
class Repaints : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        start_objects();
        itm_initclass();
        for (const char* const name :
             {"button",      "coll",       "comment", "countdown", "delay",   "flonum",
              "fpic",        "loadmess",   "message", "metro",     "number",  "panel",
              "patcherargs", "radiogroup", "rslider", "slider",    "sprintf", "tab",
              "table",       "textbutton", "toggle",  "transport", "umenu"})
            load_external(name);
    }

    // With its cords and boxes, all that a window of that size shows.
    static juce::Image whole(_patcherview* view) {
        // The last argument clears the image to black, so a pixel that the canvas leaves out has
        // the same value in each picture and not whatever the memory held.
        juce::Image image(juce::Image::RGB, view->canvas->getWidth(), view->canvas->getHeight(),
                          true);
        repaint(view, image, image.getBounds());
        return image;
    }

    // The region becomes the renderer's first clip and is counted in pixels of the image, so
    // nothing outside it can change. The origin is added to canvas places: with {-100, 0}, what
    // lies at x 100 of the canvas lands in column 0.
    static void repaint(_patcherview* view, juce::Image& image,
                        const juce::RectangleList<int>& region, juce::Point<int> origin = {}) {
        juce::LowLevelGraphicsSoftwareRenderer renderer(image, origin, region);
        juce::Graphics g(renderer);
        // This paints the canvas with its child components; true leaves the canvas's own alpha out
        // of it.
        view->canvas->paintEntireComponent(g, true);
    }

    static void set_number(void* x, const char* attribute, double value) {
        atom number;
        atom_setfloat(&number, value);
        object_attr_setvalueof(x, gensym(attribute), 1, &number);
    }

    // The attribute takes x, y, width and height together, so the size is read from the box and
    // handed back unchanged. It goes through the attribute, as a change from outside would, and
    // doesn't write the field.
    static void place(_jbox* box, double x, double y) {
        atom rect[4];
        const double values[] = {x, y, box->patching_rect.width, box->patching_rect.height};
        for (int i = 0; i < 4; ++i)
            atom_setfloat(rect + i, values[i]);
        object_attr_setvalueof(box, "patching_rect"_sym, 4, rect);
    }

    // The loops run over the size of a and take its pixel stride for both, so b must be at least
    // as large and have the same pixel format.
    static std::string difference(const juce::Image& a, const juce::Image& b) {
        const juce::Image::BitmapData left(a, juce::Image::BitmapData::readOnly);
        const juce::Image::BitmapData right(b, juce::Image::BitmapData::readOnly);
        int count = 0, most = 0;
        juce::Rectangle<int> where;
        for (int y = 0; y < a.getHeight(); ++y) {
            // Equal rows are passed over in one go. The length is that of the pixels and not of
            // the line stride, as the bytes that pad a row may differ between equal pictures.
            if (!memcmp(left.getLinePointer(y), right.getLinePointer(y),
                        (size_t)(a.getWidth() * left.pixelStride)))
                continue;
            for (int x = 0; x < a.getWidth(); ++x) {
                const juce::Colour p = left.getPixelColour(x, y), q = right.getPixelColour(x, y);
                if (p == q)
                    continue;
                where = count++ ? where.getUnion({x, y, 1, 1}) : juce::Rectangle<int>(x, y, 1, 1);
                // The largest gap in a single channel, not a sum: (10, 10, 10) against (13, 10, 6)
                // counts as 4.
                most = std::max({most, std::abs(p.getRed() - q.getRed()),
                                 std::abs(p.getGreen() - q.getGreen()),
                                 std::abs(p.getBlue() - q.getBlue())});
            }
        }
        if (!count)
            return "";
        return std::to_string(count) + " pixels in " + where.toString().toStdString() + ", by " +
               std::to_string(most);
    }
};

// The folders are relative, so the test has to run from the directory that holds them; the
// iterator throws where one is missing.
std::vector<fs::path> shipped_patchers() {
    std::vector<fs::path> files;
    for (const char* const root : {"examples", "resources/packages"})
        for (const auto& each : fs::recursive_directory_iterator(root))
            if (each.path().extension() == ".zubpat")
                files.push_back(each.path());
    // Directories are walked in no specified order. The random numbers are handed out file by
    // file, so without the sort the same seed would give a file other regions on another machine.
    std::sort(files.begin(), files.end());
    return files;
}

} // namespace

TEST_F(Repaints, GiveThePixelsOfOneWholePaint) {
    // The seed is fixed and the standard defines the numbers of mt19937, so a failure can be had
    // again. The remainder gives the same values everywhere, which a distribution of the library
    // needn't; n must be above 0.
    std::mt19937 random(5);
    const auto below = [&](int n) { return (int)(random() % (unsigned)n); };
    const std::vector<fs::path> files = shipped_patchers();
    // With no files the loop below would check nothing and still pass.
    ASSERT_FALSE(files.empty());
    for (const fs::path& file : files) {
        std::ifstream in(file);
        const std::string text{std::istreambuf_iterator<char>(in), {}};
        auto* const p = (_jpatcher*)lowload_jpatcher_frombuffer(text.c_str(), (long)text.size());
        ASSERT_TRUE(p) << file;
        _patcherview* const view = show(p, 1000, 700);
        patcherview_set_presentation(view, 0); // there are no cords in it
        patcherview_set_locked(view, below(2));
        for (const double zoom : {1.0, 1.3, 2.0}) {
            SCOPED_TRACE(file.string() + " at " + std::to_string(zoom));
            set_number(view, "zoomfactor", zoom);
            const juce::Image all = whole(view);
            // A juce::Image shares its pixels when it is merely assigned, so without a real copy
            // the repaints below would paint into "all" as well and could never differ from it.
            juce::Image shown = all.createCopy();
            save(shown,
                 (file.stem().string() + " " + std::to_string((int)(100 * zoom)) + ".png").c_str());
            // The second round paints over the result of the first, as a window goes on with the
            // picture it has.
            for (int i = 0; i < 2; ++i) {
                // Up to twenty rectangles, which may overlap. They can reach past the edge and are
                // cut there: one at 980, 680 of 100 by 50 leaves 20 by 20 in a picture of 1000 by
                // 700.
                juce::RectangleList<int> region;
                for (int n = 1 + below(20); n > 0; --n)
                    region.add(
                        juce::Rectangle<int>(below(990), below(690), 1 + below(120), 1 + below(60))
                            .getIntersection(shown.getBounds()));
                // Whatever it shows there now, as when a box has changed.
                for (const juce::Rectangle<int>& each : region)
                    shown.clear(each, juce::Colours::hotpink);
                // A place in the region that the canvas fails to cover stays pink, and one outside
                // that it paints wrongly differs from the old picture, so the comparison finds
                // both.
                repaint(view, shown, region);
                EXPECT_EQ(difference(shown, all), "");
            }
        }
        object_free(p);
        pass_time(0);
    }
}

// Cords keep their pixels, but not when they or what they lead to has changed.
TEST_F(Repaints, ShowCordsAsTheyAreNow) {
    _jpatcher* const p = new_patcher();
    const auto add = [&](const char* text) { return newobject_fromboxtext(p, text); };
    _jbox* const boxes[] = {add("pack 0 0"), add("pack 1 1"), add("t b b")};
    // The boxes come to 20, 20, then 110, 80, then 200, 20: the middle one is lower, so one cord
    // leads down and the other up.
    for (int i = 0; i < 3; ++i)
        place(boxes[i], 20 + 90 * i, 20 + 60 * (i % 2));
    _jpatchline* const cords[] = {connect(boxes[0], 0, boxes[1], 0),
                                  connect(boxes[1], 0, boxes[2], 0)};
    _patcherview* const view = show(p, 500, 300);
    // The first picture is painted with whatever the cords have kept. Then their paths are freed
    // and a second whole picture is made, which must be the same; anything kept from before the
    // change would show as a difference. The order matters: freed any earlier, the first picture
    // would have nothing old to show.
    const auto check = [&](const char* change) {
        const juce::Image shown = whole(view);
        for (_jpatchline* const cord : cords)
            jpatchline_freepath(cord);
        // Covers x 100 to 399 of the canvas. It is the first paint after the paths are freed, so
        // what the cords keep from it must also do for the whole picture that follows.
        juce::Image part(juce::Image::RGB, 300, 300, true); // begins amid the cords
        repaint(view, part, part.getBounds(), {-100, 0});
        EXPECT_EQ(difference(shown, whole(view)), "") << change;
        return shown;
    };
    juce::Image before = check("nothing");
    // Besides being up to date, the picture must differ from the one before, or a change that had
    // no effect at all would pass. The exchange hands out the old picture and keeps the new one
    // for the next change.
    const auto changes = [&](const char* change) {
        const juce::Image now = check(change);
        EXPECT_NE(difference(std::exchange(before, now), now), "") << change;
    };
    place(boxes[1], 200, 180);
    changes("a box has moved");
    const _jrgba red{1, 0, 0, 1};
    jpatchline_setcolor(cords[0], &red);
    changes("another colour");
    set_number(view, "zoomfactor", 1.5);
    changes("a larger view");
    // The attribute is a flat list of x and y in turn, so two atoms make one bend, at 150, 20.
    atom points[2];
    atom_setfloat(points, 150);
    atom_setfloat(points + 1, 20);
    object_attr_setvalueof(cords[1], "midpoints"_sym, 2, points);
    changes("another way");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
