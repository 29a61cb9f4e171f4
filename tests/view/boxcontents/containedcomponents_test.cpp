// Lists, editors and other components that lie in boxes.
#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "tests/view/support/offscreenwindow.h"
#include "tests/view/support/view.h"
#include "view/boxcontents/showninviews.h"
#include "view/boxes/BoxComponent.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/typedmess.h"

#include <cmath>
#include <functional>
#include <string>

namespace {

// A list or an editor, as far as a box is concerned.
class Part : public juce::Component {
public:
    // Red on the left, and the colour in right on the other half. The half is a whole number: at a
    // width of 101 it is 50 wide and begins at 51.
    void paint(juce::Graphics& g) override {
        g.fillAll(juce::Colours::red);
        g.setColour(right);
        g.fillRect(getLocalBounds().removeFromRight(getWidth() / 2));
    }
    void mouseDown(const juce::MouseEvent&) override {
        ++presses;
        // Calls a copy, because the action may delete this component and with it the function in
        // then. Nothing after the call may touch a member.
        if (const auto doNow = then)
            doNow();
    }

    std::function<void()> then;
    int presses = 0;
    juce::Colour right = juce::Colours::red; // of its right half
};

using Shown = juce::Component::SafePointer<Part>;

// Each test starts with one patcher, a view of it and the box "one", which covers 50 to 151 across
// and 40 to 101 down on the canvas. Tests put a Part into it with contain() and ask for it with
// contained().
class ContainedComponents : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        p = new_patcher();
        box = new_box(p, "viewbox", R"({"id": "one", "patching_rect": [50, 40, 101, 61]})");
        view = show(p, 400, 300);
    }

    // Hands a new Part to the view, normally for good. The result turns null by itself when the
    // Part is deleted, which is how tests see who deleted it and when. If the view doesn't take
    // it, the caller has to delete it.
    Shown contain(_jbox* where, symbol* how = "setcontainedcomponent"_sym) {
        auto* const part = new Part;
        part->setVisible(true);
        // The cast is needed because object_method passes the pointer on without knowing its type,
        // and contained() reads it back as a juce::Component.
        object_method(view, how, where, (juce::Component*)part);
        return part;
    }
    juce::Component* contained(_jbox* where) {
        // Starts as something other than null, so that a null result means the view really wrote
        // null.
        juce::Component* found = view->canvas;
        object_method(view, "getcontainedcomponent"_sym, where, &found);
        return found;
    }

    _jpatcher* p = nullptr;
    _jbox* box = nullptr;
    _patcherview* view = nullptr;
};

} // namespace

// Goes through the zooms twice, first with a component that is scaled along with the view, then
// with one that gets its real size instead.
TEST_F(ContainedComponents, FillTheirBoxesAtEveryZoom) {
    EXPECT_EQ(contained(box), nullptr);
    Shown part = contain(box);
    EXPECT_EQ(contained(box), part);
    for (const bool scaled : {true, false}) {
        if (!scaled)
            part = contain(box, "setcontainedcomponentnotransform"_sym);
        for (const double zoom : {1.0, 0.75, 1.25, 2.0}) {
            SCOPED_TRACE(zoom);
            patcherview_set_zoomfactor(view, zoom);
            patcherview_set_locked(view, 1);
            const juce::Image image = paint(view);
            // Screen positions less that of the canvas give places in the painted image.
            const juce::Point<int> zero = view->canvas->getScreenPosition();
            const juce::Point<int> from = view->canvas->canvasToScreen(50, 40) - zero;
            // The far corner of the box, 50 + 101 and 40 + 61. It is the first point outside, so
            // the last pixel within is one less.
            const juce::Point<int> to = view->canvas->canvasToScreen(151, 101) - zero;
            const juce::Colour red = juce::Colours::red;
            // Rounded up, so it is 1 at a zoom of 0.75 and 2 at 1.25.
            const int edge = (int)std::ceil(zoom); // which the box draws over it
            EXPECT_EQ(image.getPixelAt(from.x + edge, from.y + edge), red);
            EXPECT_EQ(image.getPixelAt(to.x - 1 - edge, to.y - 1 - edge), red);
            EXPECT_NE(image.getPixelAt(from.x - 1, from.y + 20), red);
            EXPECT_NE(image.getPixelAt(to.x, to.y - 20), red);
            EXPECT_NE(image.getPixelAt(to.x - 20, to.y), red);
            // The scaled one keeps its 101 units at all zooms. The other grows: at 1.25 it should
            // be 126.25 wide, give or take 1.
            EXPECT_NEAR(part->getWidth(), scaled ? 101 : 101 * zoom, 1);
            const int room = part->getParentComponent()->getWidth(); // filled, by no unit too many
            // Wide enough for its parent, but not with one unit less. In a parent 202 wide at zoom
            // 2, 2 * 101 reaches the end and 2 * 100 doesn't.
            EXPECT_GE((scaled ? zoom : 1) * part->getWidth(), room - 0.01);
            EXPECT_LT((scaled ? zoom : 1) * (part->getWidth() - 1), room);
        }
    }
    // Ports lie over them.
    patcherview_set_zoomfactor(view, 1);
    patcherview_set_locked(view, 0);
    _rect port;
    jbox_ioplacement(box, view, 0, &port, nullptr, 0);
    const juce::Image image = paint(view);
    // The middle of the first port, one pixel below the upper edge of the box. At zoom 1 canvas
    // units are pixels, so 50 is simply added.
    EXPECT_NE(image.getPixelAt(50 + (int)(port.x + port.width / 2), 41), juce::Colours::red);
    EXPECT_EQ(image.getPixelAt(100, 70), juce::Colours::red);
}

TEST_F(ContainedComponents, AreInPicturesOfTheirPatcherAsLargeAsTheirBox) {
    for (const char* const how : {"setcontainedcomponent", "setcontainedcomponentnotransform"}) {
        const Shown part = contain(box, gensym(how));
        part->right = juce::Colours::blue;
        for (const double zoom : {1.0, 2.0})
            for (const bool seen : {true, false}) {
                SCOPED_TRACE(std::string(how) + " " + std::to_string(zoom));
                patcherview_set_zoomfactor(view, zoom);
                part->setVisible(seen);
                void* chosen[] = {box};
                t_jsurface* const surface =
                    patcherview_getexportimagesurface_ex(view, 144, 1, chosen, 0, 0, nullptr);
                ASSERT_TRUE(surface);
                const juce::Image image = jgraphics_image_from_surface(surface);
                jgraphics_surface_destroy(surface);
                // The picture has two pixels to a unit and a margin of 7 units, whatever the zoom
                // of the view: 47 57 in the box is pixel 108 128.
                const auto at = [&](int x, int y) { // in the box
                    constexpr int margin = 7;
                    return image.getPixelAt(2 * (margin + x), 2 * (margin + y));
                };
                // The right half begins at 51, so 47 is still red, while 54 and 97 are blue. A
                // hidden component must show neither colour at these places.
                EXPECT_EQ(at(47, 57) == juce::Colours::red, seen);
                EXPECT_EQ(at(54, 5) == juce::Colours::blue, seen);
                EXPECT_EQ(at(97, 57) == juce::Colours::blue, seen);
            }
    }
}

TEST_F(ContainedComponents, TakeTheMouseWhereTheBoxIsPlayed) {
    const Shown part = contain(box);
    _jbox* const above =
        new_box(p, "viewbox", R"({"id": "two", "patching_rect": [120, 30, 60, 40]})");
    jbox_bringtofront(above);
    patcherview_set_locked(view, 1);
    OffscreenWindow window(view);
    // Drops what was heard so far, so the events looked for below come from the clicks.
    heard();
    window.click({70, 60});
    EXPECT_EQ(part->presses, 1);
    EXPECT_EQ(view->canvas->getFocusBox(), box);
    EXPECT_NE(heard().find("one mouseenter"), std::string::npos);
    window.click({130, 50}); // on the box above
    EXPECT_EQ(part->presses, 1);
    EXPECT_NE(heard().find("two mousedown 10 20"), std::string::npos);
    // From here on the clicks go to the same place as the first one, but must not reach the
    // component: first because the box ignores them, then because the patcher is unlocked and the
    // click selects the box.
    jbox_set_ignoreclick(box, 1);
    window.click({70, 60});
    EXPECT_EQ(part->presses, 1);
    jbox_set_ignoreclick(box, 0);
    patcherview_set_locked(view, 0);
    window.click({70, 60});
    EXPECT_EQ(part->presses, 1);
    EXPECT_TRUE(patcherview_isboxselected(view, box));
}

// The mouse stays on the box when it goes from one of them to the next.
TEST_F(ContainedComponents, AreOneThingWithTheirParts) {
    const Shown part = contain(box);
    Part inner;
    // On the canvas this is 80 to 110 across and 50 to 80 down. So 90 60 is on the inner part, and
    // 60 60 only on the outer one.
    inner.setBounds(30, 10, 30, 30);
    part->addAndMakeVisible(inner);
    patcherview_set_locked(view, 1);
    OffscreenWindow window(view);
    window.move({60, 60});
    heard();
    window.move({90, 60});
    window.move({60, 60});
    EXPECT_EQ(heard(), "");
    window.click({90, 60});
    EXPECT_EQ(inner.presses, 1);
    EXPECT_EQ(view->canvas->getFocusBox(), box);
    heard();
    window.move({300, 200});
    EXPECT_NE(heard().find("one mouseleave"), std::string::npos);
}

// Some boxes are played even then, at least in some places, and so are buttons in them.
TEST_F(ContainedComponents, AreUsedInAnEditedPatcherWhereTheBoxSaysSo) {
    // Static, because the method below is a plain function pointer and its lambda can't capture
    // anything.
    static std::string s_asked;
    object_addmethod(
        box,
        (method) + [](void*, void*, _pt place, long keys) -> long {
            s_asked = std::to_string((long)place.x) + " " + std::to_string((long)place.y) + " " +
                      std::to_string(keys);
            // Says yes only in the left 50 units of the box.
            return place.x < 50;
        },
        "wantsunlockedinteraction", ATYPE_CANT, 0);
    const Shown part = contain(box);
    Part inner;
    // From 120 to 140 across and 50 to 70 down on the canvas, which is where the box itself says
    // no.
    inner.setBounds(70, 10, 20, 20);
    part->addAndMakeVisible(inner);
    patcherview_set_locked(view, 0);
    OffscreenWindow window(view);
    window.click({75, 52});
    // The click less the corner of the box: 75 - 50 and 52 - 40. The keys that follow are cut off
    // and not compared.
    EXPECT_EQ(s_asked.substr(0, 6), "25 12 ");
    EXPECT_EQ(part->presses, 1);
    EXPECT_FALSE(patcherview_isboxselected(view, box));
    // At 80 in the box, where the method refuses. The inner part still gets the click, and the box
    // isn't selected.
    window.click({130, 60});
    EXPECT_EQ(inner.presses, 1);
    EXPECT_FALSE(patcherview_isboxselected(view, box));
    // Refused too, but with no inner part under the mouse, so the click selects the box.
    window.click({130, 90});
    EXPECT_EQ(part->presses, 1);
    EXPECT_TRUE(patcherview_isboxselected(view, box));
}

// A box has one in each of its views.
TEST_F(ContainedComponents, AreCountedByView) {
    _patcherview* const other = show(p);
    ShownInViews<Part> all;
    const auto living = [&all] {
        int count = 0;
        // Counts only visible ones. The parts are not made visible in this test, so a count of 2
        // also shows that they have become so by being added.
        all.each([&count](Part& each) { count += each.isVisible(); });
        return count;
    };
    Part* const first = all.add(view, box, std::make_unique<Part>());
    ASSERT_NE(first, nullptr);
    EXPECT_EQ(contained(box), first);
    ASSERT_NE(all.add(other, box, std::make_unique<Part>()), nullptr);
    EXPECT_EQ(living(), 2);
    _jbox* const elsewhere = new_box(new_patcher(), "viewbox", "{}");
    EXPECT_EQ(all.add(view, elsewhere, std::make_unique<Part>()), nullptr); // not in this view
    EXPECT_EQ(living(), 2);
    // Only the address is compared. The second call finds nothing left for that view.
    EXPECT_EQ(all.remove(view), first);
    EXPECT_EQ(all.remove(view), nullptr);
    EXPECT_EQ(living(), 1);
    object_free(box);
    EXPECT_EQ(living(), 0);
}

TEST_F(ContainedComponents, GoWithTheirBoxOrBeforeIt) {
    Shown part = contain(box);
    // Deleted behind the view's back. The view must then answer null, and resizing and painting
    // the box must work without it.
    delete part.getComponent(); // by its maker
    EXPECT_EQ(contained(box), nullptr);
    view->canvas->boxComponentFromBox(box)->setSize(90, 50);
    paint(view);

    part = contain(box);
    const Shown next = contain(box); // in place of the other
    EXPECT_EQ(part, nullptr);
    object_free(box);
    EXPECT_EQ(next, nullptr);

    // The address in box is that of the freed box, which the view no longer knows. It doesn't take
    // the component, so the test owns it and deletes it through this pointer.
    const std::unique_ptr<Part> kept(contain(box).getComponent()); // there is no such box any more
    ASSERT_NE(kept, nullptr);
    EXPECT_EQ(kept->getParentComponent(), nullptr);

    box = new_box(p, "viewbox", R"({"id": "one", "patching_rect": [50, 40, 100, 60]})");
    part = contain(box);
    // This time the box stays and only the view goes, which is enough to delete the component.
    object_free(view);
    EXPECT_EQ(part, nullptr);
}

TEST_F(ContainedComponents, SurviveWhatTheirClicksFree) {
    // First the click frees only the box, then the whole patcher. The order can't be turned round,
    // since the first pass still needs the patcher and the view for the second.
    for (const bool whole : {false, true}) {
        box = new_box(p, "viewbox", R"({"id": "one", "patching_rect": [200, 40, 100, 60]})");
        patcherview_set_locked(view, 1);
        const Shown part = contain(box);
        part->then = [&] { object_free(whole ? (void*)p : box); };
        OffscreenWindow window(view);
        window.click({220, 60});
        EXPECT_EQ(part, nullptr);
        // A second click on the place where the box was, made only while the patcher still exists.
        if (!whole)
            window.click({220, 60});
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
