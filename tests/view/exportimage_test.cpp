/*
 * Exports patchers as pictures and checks their size, their pixels and the errors. The tests build
 * a patcher, show it, ask its view for a PNG file or a surface and read the result back, probing
 * single pixels or comparing whole pictures with a stored text. A given area sets the size of the
 * picture; without one it is cut to the contents and a margin. At 72 dpi a canvas unit is one
 * pixel, at 144 dpi two. The last test goes through a text message, which finds the patcher by
 * what is bound to a symbol, so that binding is made first and undone at the end.
 */
#include "app/zubobject.h"
#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/stored.h"
#include "tests/ui/support/interface.h"
#include "tests/ui/support/shown.h"
#include "tests/view/support/view.h"
#include "view/boxes/BoxComponent.h"
#include "zub/format.h"
#include "zub/patcherview.h"

#include <string>

using ExportedImages = ViewTest;

TEST_F(ExportedImages, ShowBoxesAndCordsAtAnyResolution) {
    _jpatcher* const patcher = new_patcher();
    _jbox* const upper =
        new_box(patcher, "viewbox", R"({"id": "obj-1", "patching_rect": [100, 50, 40, 20]})");
    _jbox* const lower =
        new_box(patcher, "viewbox", R"({"id": "obj-2", "patching_rect": [100, 100, 40, 20]})");
    connect(upper, 0, lower, 0);
    _patcherview* const view = show(patcher);
    const juce::Colour background = view->canvas->getCurrentBackgroundColour();
    const juce::File file = juce::File::createTempFile(".png");
    symbol* const name = gensym(file.getFullPathName().toRawUTF8());

    ASSERT_EQ(patcherview_doexportimage(view, name, 72, nullptr), 0);
    const juce::Image plain = juce::ImageFileFormat::loadFrom(file);
    // The boxes span 100 to 140 across and 50 to 120 down, so 40 + 14 by 70 + 14.
    EXPECT_EQ(plain.getBounds().toString(), "0 0 54 84"); // a margin of 7 around both

    // What is selected looks like all else.
    view->canvas->getBoxSelection().addToSelection({view->canvas->boxComponentFromBox(upper)});
    // At 144 dpi a pixel is twice the distance from the corner of the area. The upper box thus
    // covers 20 to 100 across and 20 to 60 down, the lower one the same columns and rows 120 to
    // 160.
    const _rect area{90, 40, 60, 90};
    ASSERT_EQ(patcherview_doexportimage(view, name, 144, &area), 0);
    const juce::Image fine = juce::ImageFileFormat::loadFrom(file);
    save(fine, "exported");
    ASSERT_EQ(fine.getBounds().toString(), "0 0 120 180");
    // Lies inside the upper box and serves as the reference for the points below. It has to differ
    // from the background, or those comparisons would prove nothing.
    const juce::Colour box = fine.getPixelAt(40, 40);
    EXPECT_NE(box, background);
    for (const auto& [x, y] : {std::pair(22, 22), {97, 57}, {22, 122}, {97, 157}})
        EXPECT_EQ(fine.getPixelAt(x, y), box) << x << " " << y;
    // Points just outside the edges, such as column 19 before the box that starts at 20. A
    // selection frame around the upper box would be caught here.
    for (const auto& [x, y] : {std::pair(19, 30), {100, 30}, {60, 19}, {90, 60}, {60, 160}})
        EXPECT_EQ(fine.getPixelAt(x, y), background) << x << " " << y;
    // Row 90 is canvas height 85, in the gap between the boxes, so just the cord can differ from
    // the background.
    int crossed = 0;
    for (int x = 0; x < fine.getWidth(); ++x)
        crossed += fine.getPixelAt(x, 90) != background;
    EXPECT_GT(crossed, 1); // the cord
    EXPECT_LT(crossed, 10);

    // Some boxes on nothing.
    void* chosen[] = {lower};
    t_jsurface* const part =
        patcherview_getexportimagesurface_ex(view, 72, 1, chosen, 0, 0, nullptr);
    ASSERT_TRUE(part);
    const juce::Image image = jgraphics_image_from_surface(part);
    // One box of 40 by 20 and the margin of 7 on each side. The margin is transparent here, and
    // the box begins at pixel 7.
    EXPECT_EQ(image.getBounds().toString(), "0 0 54 34");
    EXPECT_EQ(image.getPixelAt(3, 3).getAlpha(), 0);
    EXPECT_EQ(image.getPixelAt(10, 10), box);
    jgraphics_surface_destroy(part);
    EXPECT_FALSE(patcherview_getexportimagesurface_ex(view, 72, 0, nullptr, 0, 0, nullptr));

    const _rect wide{0, 0, 20000, 10};
    ASSERT_EQ(patcherview_doexportimage(view, name, 72, &wide), 0);
    EXPECT_EQ(juce::ImageFileFormat::loadFrom(file).getWidth(), 20000);

    // Nothing to see, more than fits in memory, or no such folder.
    file.deleteFile();
    posted();
    // Uses the file just deleted as if it were a folder, so the path can't be opened for writing.
    EXPECT_NE(patcherview_doexportimage(
                  view, gensym((file.getFullPathName() + "/a.png").toRawUTF8()), 72, nullptr),
              0);
    EXPECT_NE(posted().find("can't write"), std::string::npos);
    const _rect endless{0, 0, 1e300, 10};
    EXPECT_NE(patcherview_doexportimage(view, name, 72, &endless), 0);
    // An empty patcher without an area gives nothing to measure, so this must fail too. None of
    // the failed calls may leave a file behind.
    EXPECT_NE(patcherview_doexportimage(show(new_patcher()), name, 72, nullptr), 0);
    EXPECT_FALSE(file.exists());
}

TEST_F(ExportedImages, HoldCordsThatLieBesideAllBoxes) {
    _jpatcher* const patcher = new_patcher(R"({"boxes": [
        {"box": {"id": "a", "zubclass": "viewbox", "patching_rect": [100, 50, 40, 20]}},
        {"box": {"id": "b", "zubclass": "viewbox", "patching_rect": [100, 100, 40, 20]}}],
        "lines": [{"patchline": {"source": ["a", 0], "destination": ["b", 0],
                                 "midpoints": [110, 85, 300, 85, 300, 90]}}]})");
    const juce::File file = juce::File::createTempFile(".png");
    ASSERT_EQ(patcherview_doexportimage(show(patcher), gensym(file.getFullPathName().toRawUTF8()),
                                        72, nullptr),
              0);
    // The picture starts at 100 - 7 = 93 and has to reach the midpoints at 300, so it is at least
    // 207 wide. Measured by the boxes alone it would be 54.
    EXPECT_GE(juce::ImageFileFormat::loadFrom(file).getWidth(), 300 - 93);
    file.deleteFile();
}

// Each whole picture, against exportimage.txt.
TEST_F(ExportedImages, LookLikeTheirPatcher) {
    read_interface();
    load_theme("default.zubtheme");
    _jpatcher* const patcher = new_patcher();
    _jbox* const upper =
        new_box(patcher, "viewbox", R"({"patching_rect": [100, 50, 40, 20], "presentation": 1,
                                        "presentation_rect": [10, 10, 90, 60]})");
    _jbox* const lower = new_box(patcher, "viewbox",
                                 R"({"patching_rect": [160, 110, 60, 40], "color": [1, 0, 0, 1]})");
    connect(upper, 0, lower, 0);
    _patcherview* const view = show(patcher);
    const juce::File file = juce::File::createTempFile(".png");
    std::string all;
    const auto look = [&](const std::string& what, const juce::Image& image) {
        all += what + "\n" + drawn(image.getWidth(), image.getHeight(), [&](juce::Graphics& g) {
                   g.drawImageAt(image, 0, 0);
               });
    };
    void* boxes[] = {upper, lower};
    // No size at all, both boxes, a strip that cuts the lower box, and a corner with nothing in
    // it. With four resolutions and three pictures each this makes 48 entries.
    const _rect areas[] = {{}, {90, 40, 100, 100}, {150, 100, 30, 60}, {0, 0, 20, 20}};
    for (const long dpi : {-1, 72, 100, 144})
        for (const _rect& area : areas) {
            const std::string what = std::to_string(dpi) + " dpi, " + std::to_string((long)area.x) +
                                     " " + std::to_string((long)area.width);
            // Counts from the start of boxes, so 1 takes the upper box alone.
            for (const long count : {1, 2}) {
                t_jsurface* const part =
                    patcherview_getexportimagesurface_ex(view, dpi, count, boxes, 0, 0, &area);
                look(what + ", boxes: " + std::to_string(count),
                     part ? jgraphics_image_from_surface(part) : juce::Image());
                jgraphics_surface_destroy(part);
            }
            symbol* const name = gensym(file.getFullPathName().toRawUTF8());
            EXPECT_EQ(patcherview_doexportimage(view, name, dpi, &area), 0);
            look(what + ", all", juce::ImageFileFormat::loadFrom(file));
        }
    // The upper box alone is part of the presentation, where it has another place and size. The
    // second round goes back to patching, unlocked, at the same zoom.
    for (const bool presented : {true, false}) {
        patcherview_set_presentation(view, presented);
        patcherview_set_locked(view, presented);
        patcherview_set_zoomfactor(view, 2);
        EXPECT_EQ(patcherview_doexportimage(view, gensym(file.getFullPathName().toRawUTF8()), 72,
                                            nullptr),
                  0);
        look(presented ? "presented" : "unlocked", juce::ImageFileFormat::loadFrom(file));
    }
    file.deleteFile();
    expect_stored("tests/view/exportimage.txt", all);
}

TEST_F(ExportedImages, AreAskedForByMessage) {
    m_obj_init();
    _jpatcher* const patcher = new_patcher();
    new_box(patcher, "viewbox", R"({"id": "obj-1", "patching_rect": [10, 20, 40, 20]})");
    "exported"_sym->thing = patcher;
    const auto send = [](const std::string& message) {
        object_method_parse("zub"_sym->thing, nullptr, message.c_str(), nullptr);
    };
    posted();
    // In order: no argument, a symbol with nothing bound to it, one bound to something other than
    // a patcher, a number, and a patcher without a view. The last one holds because show() is
    // called after the loop.
    const struct {
        const char* message;
        const char* error;
    } cases[] = {
        {"exportimage", "exportimage: missing arguments"},
        {"exportimage nobody", "exportimage: no patcher associated with nobody"},
        {"exportimage zub", "exportimage: no patcher associated with zub"},
        {"exportimage 1", "exportimage: no patcher associated with (null)"},
        {"exportimage exported", "exportimage: no patcherview for patcher"},
    };
    for (const auto& c : cases) {
        send(c.message);
        EXPECT_EQ(posted(), c.error);
    }
    show(patcher);
    const juce::File file = juce::File::createTempFile(".png");
    // After the file come the resolution and the area as x, y, width and height, here with one
    // float among the integers. 30 by 40 doubles to 60 by 80.
    send("exportimage exported " + file.getFullPathName().toStdString() + " 144 10 20 30 40.");
    EXPECT_EQ(juce::ImageFileFormat::loadFrom(file).getBounds().toString(), "0 0 60 80");
    EXPECT_EQ(posted(), "");
    file.deleteFile();
    "exported"_sym->thing = nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
