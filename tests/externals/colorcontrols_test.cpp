// The boxes that pick colours: what one sees at a place is what a click there gives.
#include "kernel/object/symbol_literal.h"
#include "tests/externals/support/boxes.h"
#include "tests/externals/support/externals.h"
#include "tests/support/atoms.h"
#include "tests/support/listener.h"
#include "tests/support/stored.h"
#include "tests/view/support/view.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/obex.h"
#include "zub/outlet.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <sstream>
#include <vector>

// Plays mouse gestures on the colour boxes in a painted view and holds what they send against the
// pixels they show. A box comes from make(), which puts a receiver on each outlet; sent() then
// gives the arrived messages as text and empties the record, and chosen() reads a colour out of
// that text. A pixel has to be read before the press, since a click can change the picture. The
// later tests also fill, clear and describe the places of a palette, and turn a gradient by
// dragging its ends.
class ColorControls : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        for (const char* const name : {"sw2", "sw3", "sw4", "sw5", "filldemo"})
            load_external(name);
        patcher = new_patcher();
        // Drops whatever loading the externals and making the patcher may have sent, so that a
        // test begins with an empty record.
        sent();
    }

    // The receivers are what makes a box's output visible to sent() and chosen(); a box made in
    // another way would seem to send nothing.
    _jbox* make(const char* name, const char* json) {
        _jbox* const box = new_box(patcher, name, json);
        for (long i = 0; i < jbox_numoutlets(box); ++i)
            outlet_add(jbox_getoutlet(box, i), receiver_new(name));
        return box;
    }

    // The colour that was sent last as "shown": behind the base colour, which has four atoms.
    static juce::Colour chosen() {
        const std::string all = sent();
        // The later of the two kinds of message wins. As a long, a failed search is -1 and loses
        // against any real position; if both fail, -1 turns back into npos and the result is the
        // default colour, transparent black.
        const size_t start = std::max((long)all.rfind("list "), (long)all.rfind("colorinfo "));
        if (start == all.npos)
            return {};
        std::istringstream words(all.substr(all.find(' ', start)));
        float parts[7] = {};
        // Seven numbers are enough: "list 0.2 0.4 0.6 1 1 0 0 1" fills parts 0 to 3 with the base
        // colour and 4 to 6 with 1 0 0, which gives red. The opacity is not read but set to 1.
        for (float& part : parts)
            words >> part;
        return juce::Colour::fromFloatRGBA(parts[4], parts[5], parts[6], 1);
    }

    // Allows 8 of 255 steps in each channel, for rounding between floats and pixels. Opacity is
    // not compared, so a transparent colour can pass for an opaque one.
    static void expect_same(juce::Colour a, juce::Colour b) {
        EXPECT_NEAR(a.getRed(), b.getRed(), 8) << a.toString() << " " << b.toString();
        EXPECT_NEAR(a.getGreen(), b.getGreen(), 8) << a.toString() << " " << b.toString();
        EXPECT_NEAR(a.getBlue(), b.getBlue(), 8) << a.toString() << " " << b.toString();
    }

    _jpatcher* patcher = nullptr;
};

TEST_F(ColorControls, GiveTheColorThatIsSeenBelowTheMouse) {
    const struct {
        const char *name, *json;
        std::vector<_pt> places; // none where the present colour is marked
    } cases[] = {
        {"sw2",
         R"({"patching_rect": [10, 10, 240, 30], "brightness": 1})",
         {{30, 20}, {100, 5}, {170, 25}, {229, 9}}},
        {"sw3",
         R"({"patching_rect": [10, 10, 200, 100], "value": [0, 0.4, 1, 1]})",
         {{30, 20}, {180, 12}, {110, 80}, {60, 40}}},
        {"sw4",
         R"({"patching_rect": [10, 10, 300, 30], "value": [1, 0.6, 0, 1]})",
         {{170, 15}, {285, 20}, {40, 9}}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        _jbox* const box = make(each.name, each.json);
        _patcherview* const view = show(patcher);
        patcherview_set_locked(view, 1);
        juce::Colour before;
        for (const _pt place : each.places) {
            // Places count from the box's corner, which lies at 10, 10 in the view: {30, 20} is
            // the pixel 40, 30, and the click goes to that pixel's middle, 40.5, 30.5.
            const juce::Colour seen = paint(view).getPixelAt(10 + (int)place.x, 10 + (int)place.y);
            press(view, 10 + place.x + 0.5, 10 + place.y + 0.5);
            release(view, 10 + place.x + 0.5, 10 + place.y + 0.5);
            const juce::Colour got = chosen();
            expect_same(got, seen);
            // Neighbouring places in a case must differ in colour, or this fails. It catches a box
            // that sends the same colour wherever it is clicked, and on the first round one that
            // sends nothing, as both sides are then the default colour.
            EXPECT_NE(got, before);
            before = got;
        }
        // The patcher is shared by the cases, so the box goes before the next one is made at the
        // same corner.
        object_free(view);
        object_free(box);
    }
}

TEST_F(ColorControls, AreTransparentWithoutANumberForTheirOpacity) {
    _jbox* const box = make("sw5", R"({"value": [0.2, 0.4, 0.6, 1]})");
    atom none = float_atom(NAN);
    typedmess(box, "float"_sym, 1, &none);
    long count = 0;
    atom* value = nullptr;
    // Must hold before the value is read, because the pointer starts as null. The atoms then
    // belong to the test, which frees them.
    ASSERT_EQ(object_getvalueof(box, &count, &value), 0);
    EXPECT_EQ(atom_getfloat(value + 3), 0);
    sysmem_freeptr(value);
}

// A palette of two rows: a click takes a colour, and fills a free place with the present one.
TEST_F(ColorControls, KeepColorsInPlaces) {
    _jbox* const box = make("sw5", R"({"patching_rect": [0, 0, 120, 40], "rows": 2, "columns": 6,
                                       "value": [0.2, 0.4, 0.6, 1]})");
    _patcherview* const view = show(patcher);
    patcherview_set_locked(view, 1);
    // Four numbers make a colour, so these twelve fill columns 0 to 2 of the upper row with red,
    // green and blue and leave the rest free.
    _dictionary* const palette = parse(R"({"colors": [1, 0, 0, 1, 0, 1, 0, 1, 0, 0, 1, 1]})");
    object_method(box, "palette"_sym, palette);
    object_free(palette);
    // 120 by 40 pixels for 6 columns and 2 rows gives places of 20 by 20; column 4, row 1 has its
    // middle at 90, 30.
    const auto seen = [&](int column, int row) {
        return paint(view).getPixelAt(20 * column + 10, 20 * row + 10);
    };
    const auto click = [&](int column, int row, int keys = 0) {
        press(view, 20 * column + 10, 20 * row + 10, juce::ModifierKeys::leftButtonModifier | keys);
        release(view, 20 * column + 10, 20 * row + 10);
    };
    expect_same(seen(1, 0), juce::Colours::lime);
    // Remembers how a free place looks, to tell later that clearing brings it back.
    const juce::Colour hole = seen(4, 1);
    click(4, 1);
    expect_same(seen(4, 1), juce::Colour::fromFloatRGBA(0.2f, 0.4f, 0.6f, 1));
    click(2, 0);
    expect_same(chosen(), juce::Colours::blue);
    // The press lands on blue in column 2 and the release on red in column 0: the colour under the
    // end of the drag counts.
    press(view, 50, 10);
    drag(view, 10, 10);
    release(view, 10, 10);
    expect_same(chosen(), juce::Colours::red);
    // With shift, a place that is already filled takes the present colour, here the red from the
    // drag; without it, the click would take the colour of the place.
    click(4, 1, juce::ModifierKeys::shiftModifier);
    expect_same(seen(4, 1), juce::Colours::red);
    click(4, 1, juce::ModifierKeys::altModifier);
    expect_same(seen(4, 1), hole);
    expect_same(seen(0, 0), juce::Colours::red);
}

TEST_F(ColorControls, TellTheirColorsToWhoeverFollowsThem) {
    constexpr long size = 11; // of a colour's description
    // Stands before the listener, which writes to it by reference: locals are destroyed in reverse
    // order, so the text outlives its writer.
    std::string told;
    Listener listener([&](symbol* message, void*, void* data) {
        // The data depends on the message: here it is a number packed into the pointer, below it
        // points to the atoms of a description.
        if (message == "colorstored"_sym)
            told += "stored " + std::to_string((long)data) + "\n";
        else if (message == "coloredited"_sym || message == "colorchosen"_sym)
            told += std::string(message->name) + " " + describe(size, (const atom*)data) + "\n";
    });
    _jbox* const box = make("sw5", R"({"patching_rect": [0, 0, 120, 40], "rows": 2, "columns": 6,
                                       "value": [0.25, 0.5, 0.75, 1]})");
    const auto colors = [&] { // of the first places
        for (long i = -1; i < 4; ++i) {
            long count = 0;
            atom* atoms = nullptr;
            object_method(box, "getcolorinfo"_sym, i, &count, &atoms);
            told += std::to_string(i) + ": " + describe(count, atoms) + "\n";
            sysmem_freeptr(atoms);
        }
    };
    listener.attach(box);
    send_text(box, 0, "50");
    // Four kinds of entry: a bare colour of four atoms, an empty dictionary, a number in place of
    // a dictionary, and a full description of eleven atoms with base colour, shown colour, a name
    // and two numbers.
    _dictionary* palette = parse(R"({"usercolors": [{"colorinfo": [1, 0, 0, 1]}, {}, 5,
        {"colorinfo": [0.25, 0.5, 0, 1, 0.5, 1, 0, 1, "mix with black", 1, 0.5]}]})");
    object_method(box, "palette"_sym, palette);
    object_free(palette);
    colors();
    _patcherview* const view = show(patcher);
    patcherview_set_locked(view, 1);
    const auto click = [&](int column, int keys) {
        press(view, 20 * column + 10, 10, juce::ModifierKeys::leftButtonModifier | keys);
        release(view, 20 * column + 10, 10);
    };
    click(3, 0);
    click(1, 0);
    click(0, juce::ModifierKeys::altModifier);
    colors();
    // Nine numbers are two whole colours and one left over. The same three gestures follow on this
    // read-only palette, and their traces join the same text, so their order matters for the
    // comparison.
    palette = parse(R"({"readonly": 1, "colors": [0, 0, 1, 0.5, 0, 1, 0, 1, 1]})");
    object_method(box, "palette"_sym, palette);
    object_free(palette);
    click(3, 0);
    click(0, juce::ModifierKeys::altModifier);
    click(1, 0);
    colors();
    expect_stored("tests/externals/swatches.txt", told);
    sent();
}

TEST_F(ColorControls, TurnAGradientByItsEnds) {
    make("filldemo", R"({"patching_rect": [0, 0, 200, 200], "bgcolor_type": "gradient",
        "editmode": 1, "bgcolor_color1": [1, 0, 0, 1], "bgcolor_color2": [0, 0, 1, 1],
        "bgcolor_angle": 0, "bgcolor_proportion": 0.5})");
    _patcherview* const view = show(patcher);
    patcherview_set_locked(view, 1);
    // The ends of the line lie across from each other, in the colours that the box has there.
    const auto expect_ends = [&](int x, int y) {
        const juce::Image image = paint(view);
        expect_same(image.getPixelAt(x, y), juce::Colours::blue);
        expect_same(image.getPixelAt(200 - x, 200 - y), juce::Colours::red);
        // Moves the point out to the rim on the side where the end lies: 100, 30 becomes 100, 2.
        // The box's own gradient must be blue there, not just the handle.
        const juce::Point<int> edge{x > 150 ? 197 : x < 50 ? 2 : x, y > 150 ? 197 : y < 50 ? 2 : y};
        expect_same(image.getPixelAt(edge.x, edge.y), juce::Colours::blue);
    };
    // Where the blue end lies before the first drag. Each press has to hit the end where the last
    // drag left it, hence the update at the bottom of the loop.
    _pt end{145 - 1, 100};
    for (const _pt to : {_pt{100, 30}, {40, 100}, {100, 170}, {170, 100}}) {
        press(view, end.x, end.y);
        drag(view, (end.x + to.x) / 2, (end.y + to.y) / 2);
        drag(view, to.x, to.y);
        release(view, to.x, to.y);
        expect_ends((int)to.x, (int)to.y);
        EXPECT_NE(sent(), "");
        end = to;
    }
    // Nothing is held beside them.
    press(view, 100, 100);
    drag(view, 100, 30);
    release(view, 100, 30);
    // The ends are still where the last turn put them. As each turn has emptied the record, the
    // empty text below speaks for this drag alone.
    expect_ends(170, 100);
    EXPECT_EQ(sent(), "");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
