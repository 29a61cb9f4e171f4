/*
 * Checks a button that draws an SVG file and swaps its colours according to its state. The fixture
 * writes the drawing into a folder of its own, where the box finds it by name, and make() puts a
 * box into a patcher, shows it in a view and ties a listener and a window to it. The tests then
 * send messages, set attributes or move the mouse and compare two pixels, the messages told and
 * the requests to paint. make() has to come first in a test, as the view and the window come from
 * it.
 */
#include "kernel/object/symbol_literal.h"
#include "tests/browser/support/draggedrows.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/listener.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/offscreenwindow.h"
#include "tests/view/support/view.h"
#include "ui/buttons/SvgButtonComponent.h"
#include "ui/buttons/svgcolor.h"
#include "zub/attr.h"
#include "zub/jgraphics.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/typedmess.h"

#include <optional>

namespace {

// The drawing is black with a white middle, 20 x 20.
class SvgButton : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        write(
            "twocolors.svg",
            R"(<svg xmlns="http://www.w3.org/2000/svg" width="20" height="20">)"
            R"(<path d="M0 0h20v20h-20z" fill="#000"/><path d="M5 5h10v10h-10z" fill="#fff"/></svg>)");
        path_setdefault(id(), 0);
        patcher = new_patcher();
    }
    void TearDown() override {
        window.reset();
        ViewTest::TearDown();
    }

    // The words in more begin with a comma, as they go behind the other members of the record. The
    // box is as large as the drawing, so one pixel of the file is one pixel of the picture.
    svgcolor* make(const char* more = "") {
        const std::string json =
            R"({"filename": "twocolors.svg", "patching_rect": [10, 10, 20, 20])" +
            std::string(more) + "}";
        auto* const x = (svgcolor*)new_box(patcher, "svgcolor", json.c_str());
        listener.attach(x);
        view = show(patcher, 200, 100);
        window.emplace(view);
        return x;
    }

    // From the first colour to the second.
    static void remap(svgcolor* x, const char* message, juce::Colour from, juce::Colour to) {
        // Eight numbers, red, green, blue and alpha of both colours: black to red is 0 0 0 1 1 0 0
        // 1.
        std::vector<atom> atoms;
        for (const juce::Colour c : {from, to})
            for (const float part :
                 {c.getFloatRed(), c.getFloatGreen(), c.getFloatBlue(), c.getFloatAlpha()})
                atoms.push_back(float_atom(part));
        object_method_typed(x, gensym(message), 8, atoms.data(), nullptr);
    }

    // At the edge of the drawing and in its middle.
    std::string colors() {
        const juce::Image picture = paint(view);
        // The box begins at 10 10, so 12 12 is 2 2 in the drawing, in the black edge, and 20 20 is
        // 10 10, in the white square from 5 to 15. Alpha is left out of the text.
        return picture.getPixelAt(12, 12).toDisplayString(false).toStdString() + " " +
               picture.getPixelAt(20, 20).toDisplayString(false).toStdString();
    }
    std::string told() { return std::exchange(heard, {}); }

    std::string heard;
    Listener listener{[this](symbol* message, void*, void*) {
        if (message != "attr_modified"_sym)
            heard += (heard.empty() ? "" : ", ") + std::string(message->name);
    }};
    _jpatcher* patcher = nullptr;
    _patcherview* view = nullptr;
    std::optional<OffscreenWindow> window;
};

const juce::Colour black(0xff000000), white(0xffffffff), red(0xffff0000), lime(0xff00ff00),
    blue(0xff0000ff), cyan(0xff00ffff);

} // namespace

TEST_F(SvgButton, HasColorsForEachState) {
    svgcolor* const x = make();
    EXPECT_EQ(colors(), "000000 FFFFFF");
    remap(x, "remap_global", black, red);
    remap(x, "remap_global", white, blue);
    remap(x, "remap_off", black, lime); // goes before the global one
    EXPECT_EQ(colors(), "00FF00 0000FF");
    atom on = long_atom(1);
    object_method_typed(x, "int"_sym, 1, &on, nullptr);
    EXPECT_EQ(colors(), "00FF00 0000FF"); // none of its own
    remap(x, "remap_on", black, cyan);
    EXPECT_EQ(colors(), "00FFFF 0000FF");
    remap(x, "remap_on", black, white); // in place
    EXPECT_EQ(x->remaps[SVG_ON].count, 1);
    EXPECT_EQ(colors(), "FFFFFF 0000FF");
    // clear takes the bare state or the name of its message; with no word it also drops the global
    // colours and those for off.
    atom state = symbol_atom("on");
    object_method_typed(x, "clear"_sym, 1, &state, nullptr);
    EXPECT_EQ(colors(), "00FF00 0000FF");
    remap(x, "remap_on", black, cyan);
    state = symbol_atom("remap_on");
    object_method_typed(x, "clear"_sym, 1, &state, nullptr);
    EXPECT_EQ(colors(), "00FF00 0000FF");
    object_method_typed(x, "clear"_sym, 0, nullptr, nullptr);
    EXPECT_EQ(colors(), "000000 FFFFFF");

    // Nine different colours to be replaced, but a state has room for eight.
    for (juce::uint32 i = 1; i <= 9; ++i)
        remap(x, "remap_on", juce::Colour(0xff000000 + i), red);
    EXPECT_EQ(x->remaps[SVG_ON].count, 8);
    object_method_typed(x, "remap_on"_sym, 1, &on, nullptr);
    EXPECT_EQ(posted(), "remap_on requires 8 arguments");
}

TEST_F(SvgButton, TellsOfClicksAndMayToggle) {
    svgcolor* const x = make(R"(, "togglemode": 1)");
    remap(x, "remap_on", black, red);
    remap(x, "remap_mouseover", black, lime);
    window->move({20, 20});
    EXPECT_EQ(told(), "mouseenter");
    EXPECT_EQ(colors(), "00FF00 FFFFFF");
    window->press({20, 20});
    EXPECT_EQ(colors(), "00FF00 FFFFFF"); // pressing has no colours
    window->release({20, 20});
    EXPECT_EQ(told(), "mousedown, mouseup");
    window->move({150, 80});
    EXPECT_EQ(told(), "mouseleave");
    EXPECT_EQ(colors(), "FF0000 FFFFFF");

    // A drag flips it, too, but is no click.
    window->move({20, 20});
    window->press({20, 20});
    // A second press without a release moves the held mouse, here by 9 in both directions and
    // still within the box.
    window->press({29, 29});
    window->release({29, 29});
    EXPECT_EQ(told(), "mouseenter, mousedown");
    window->move({150, 80});
    EXPECT_EQ(colors(), "000000 FFFFFF");

    remap(x, "remap_mousedown", black, cyan);
    // Held outside, the button keeps the pressed colour while it is off, and shows red while it is
    // on. The release flips it even out there, or the second round would not begin with on.
    for (const char* const away : {"00FFFF FFFFFF", "FF0000 FFFFFF"}) { // off, then on
        window->press({20, 20});
        EXPECT_EQ(colors(), "00FFFF FFFFFF");
        window->press({150, 80});
        EXPECT_EQ(colors(), away);
        window->release({150, 80});
    }
}

TEST_F(SvgButton, PulsesAndReadsItsFileAgain) {
    svgcolor* const x = make();
    _jrgba from[8], to[8];
    remap(x, "remap_on", black, red);
    std::string counts;
    for (long state = -1; state <= SVG_STATES; ++state) {
        // Starts at 9, so a state out of range must be answered with 0 as well. The seven digits
        // stand for -1 to 5, and the fifth, state 3, is the one for on.
        long count = 9;
        object_method(x, "getremap"_sym, state, &count, from, to);
        counts += std::to_string(count);
    }
    EXPECT_EQ(counts, "0000100");
    atom on = long_atom(1);
    object_method_typed(x, "pulsate"_sym, 1, &on, nullptr);
    EXPECT_EQ(colors(), "000000 FFFFFF");
    EXPECT_TRUE(wait_until([this] { return colors() != "000000 FFFFFF"; }));
    object_method_typed(x, "pulsate"_sym, 1, &on, nullptr); // does so already
    EXPECT_NE(colors(), "000000 FFFFFF");
    on = long_atom(0);
    // Forgets earlier requests, so the next answer belongs to the end of the pulsing.
    window->take_repaints();
    object_method_typed(x, "pulsate"_sym, 1, &on, nullptr);
    EXPECT_TRUE(window->take_repaints());
    EXPECT_EQ(colors(), "000000 FFFFFF");

    write("twocolors.svg", R"(<svg xmlns="http://www.w3.org/2000/svg" width="20" height="20">)"
                           R"(<path d="M0 0h20v20h-20z" fill="#00f"/></svg>)");
    EXPECT_EQ(colors(), "000000 FFFFFF");
    object_method_typed(x, "reload"_sym, 0, nullptr, nullptr);
    EXPECT_TRUE(window->take_repaints());
    EXPECT_EQ(colors(), "0000FF 0000FF");

    // Each change under the mouse is seen.
    for (const juce::Point<float> place : {juce::Point<float>(20, 20), {150, 80}}) {
        window->take_repaints();
        window->move(place);
        EXPECT_TRUE(window->take_repaints());
    }
}

TEST_F(SvgButton, FadesToHalfAndBackInASecond) {
    svgcolor* const x = make();
    juce::Component* const button = window->under({20, 20});
    ASSERT_NE(dynamic_cast<SvgButtonComponent*>(button), nullptr);
    auto& timer = (juce::Timer&)*(SvgButtonComponent*)button;
    // Paints into an empty picture and turns the alpha of a black pixel into twentieths: 255 gives
    // 20, and 128 gives 10.04, rounded to 10.
    const auto twentieths = [=] {
        const juce::Image image(juce::Image::ARGB, 20, 20, true);
        juce::Graphics g(image);
        button->paint(g);
        return juce::roundToInt(image.getPixelAt(2, 2).getAlpha() * 20 / 255.);
    };
    atom on = long_atom(1);
    object_method_typed(x, "pulsate"_sym, 1, &on, nullptr);
    EXPECT_EQ(timer.getTimerInterval(), 50);
    std::vector<int> seen{twentieths()};
    // The callback is called by hand, so no time has to pass. Ten steps lead down to half and ten
    // back up; at 50 milliseconds each that is one second. Two more show that it goes on.
    for (int i = 0; i < 22; ++i) {
        window->take_repaints();
        timer.timerCallback();
        EXPECT_TRUE(window->take_repaints());
        seen.push_back(twentieths());
    }
    EXPECT_EQ(seen, (std::vector{20, 19, 18, 17, 16, 15, 14, 13, 12, 11, 10, 11,
                                 12, 13, 14, 15, 16, 17, 18, 19, 20, 19, 18}));
}

TEST_F(SvgButton, IsDraggedAsWhatItStandsFor) {
    if (!runs_on_display())
        return;
    svgcolor* const x = make();
    window.reset();
    // The name is empty, so a blank stands before the role.
    EXPECT_EQ(dragged_from(view, 20, 20), " object");
    x->dragrole = "patcherdictionary"_sym;
    x->dataname = "some data"_sym;
    EXPECT_EQ(dragged_from(view, 20, 20), "some data patcherdictionary");
    object_attr_setlong(x, "draggable"_sym, 0);
    EXPECT_EQ(dragged_from(view, 20, 20), "");
}

TEST_F(SvgButton, KeepsItsPictureWhenTheNextOneIsMissing) {
    svgcolor* const x = make();
    object_attr_setsym(x, "filename"_sym, "nowhere.svg"_sym);
    EXPECT_EQ(colors(), "000000 FFFFFF");
    // Four times as wide as high. The square stays at 10 to 30; in the middle it would be at 40 to
    // 60, where neither pixel of colors() lies.
    const _rect wide{10, 10, 80, 20};
    jbox_set_rect_for_sym(x, "patching_rect"_sym, &wide);
    EXPECT_EQ(colors(), "000000 FFFFFF");      // a square at its left
    object_attr_setlong(x, "freesize"_sym, 1); // in the middle
    EXPECT_NE(colors(), "000000 FFFFFF");
    object_attr_setlong(x, "freesize"_sym, 0);
    EXPECT_EQ(colors(), "000000 FFFFFF");
    object_attr_setlong(x, "visible"_sym, 0);
    EXPECT_NE(colors(), "000000 FFFFFF");
    atom name = symbol_atom("no such thing");
    object_method_typed(x, "dictionary"_sym, 1, &name, nullptr);
    // A name that is not registered is posted, and the role remains as it was.
    EXPECT_EQ(posted(), "no dictionary named no such thing");
    EXPECT_STREQ(x->dragrole->name, "object");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
