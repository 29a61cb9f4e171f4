// Hands on a canvas of 10,000 boxes and 10,000 cords: from the event to the painted picture,
// against the same shapes as components of the framework.
#include "bench/support/yardstick.h"
#include "bench/view/benchcanvas.h"
#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/fields.h"
#include "view/canvas/PatcherComponent.h"
#include "zub/atom.h"
#include "zub/jbox.h"
#include "zub/jgraphics.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <memory>
#include <vector>

constexpr int many = 10000;

// Shared by the benchmarks for dragging and selecting, and read by Bare for its shapes, so each
// user has to leave it as it was. It is unlocked once, as the gestures edit the patcher. With
// `near`, each cord leads to the row below.
static _patcherview* crowd() {
    static _patcherview* const view = [] {
        _patcherview* const x = new_canvas(many, many, true);
        patcherview_set_locked(x, 0);
        return x;
    }();
    return view;
}

static juce::Image& picture() {
    static juce::Image image(juce::Image::ARGB, 1900, 1130, true);
    return image;
}

static void paint(juce::Component& component) {
    juce::Graphics g(picture());
    component.paintEntireComponent(g, true);
}

static void select_all(_patcherview* view) {
    atom done;
    object_method_typed(view, "selectall"_sym, 0, nullptr, &done);
}

static void drag_everything(benchmark::State& state) {
    _patcherview* const view = crowd();
    juce::Component& content = view->canvas->getContentComponent();
    select_all(view);
    // (30, 18) is inside box 0, which covers 5 to 79 by 5 to 27. As it is selected already, the
    // press takes hold of the whole selection.
    content.mouseDown(event_at(content, 30, 18));
    // The first drag, which starts the gesture, is done before the clock runs, so the loop
    // measures a drag that is under way.
    content.mouseDrag(event_at(content, 40, 18));
    float x = 40;
    for (auto _ : state) {
        // x goes up by one to 61 and then back to 40, so each pass moves the boxes, yet they stay
        // close to where they began.
        x = x > 60 ? 40 : x + 1;
        content.mouseDrag(event_at(content, x, 18));
        paint(*view->canvas);
    }
    // Neither the gesture nor the selection may outlast this benchmark, since others use the same
    // crowd.
    view->canvas->cancelGesture();
    view->canvas->deselectAll();
}

namespace {

class BareBox : public juce::Component {
public:
    // The component reaches 7 beyond its box on each side, so the text, at 4 and 16 within the
    // box, is at 11 and 23 here.
    explicit BareBox(const juce::Font& font) {
        text.addLineOfText(font, "pack 100 0", 11, 23);
        setInterceptsMouseClicks(false, false);
        // Spares JUCE from setting a clip region for each child. In return, paint() has to stay
        // within the bounds, and the margin of 7 leaves room for the ports and the frame.
        setPaintingIsUnclipped(true);
    }
    void paint(juce::Graphics& g) override {
        // Takes the margin off again and so gets back the rectangle of the box.
        const juce::Rectangle<float> r = getLocalBounds().toFloat().reduced(7);
        g.setColour(juce::Colour(0xff333333));
        g.fillRect(r);
        g.setColour(juce::Colour(0xff808080));
        g.fillRect(r.withHeight(4));
        g.fillRect(r.withTop(r.getBottom() - 4));
        g.setColour(juce::Colours::white);
        text.draw(g);
        g.setColour(juce::Colour(0xff4d4d4d));
        for (int port = 0; port < 3; ++port)
            g.fillEllipse(r.getX() + 5 + (float)port * 20, r.getY() - 4, 8, 8);
        g.setColour(juce::Colour(0xff5960c8));
        // This frame isn't in the plain drawing of a box: it lies 3 outside the edge, and each box
        // has one here, as if all were selected.
        g.drawRect(r.expanded(3), 2);
    }

private:
    juce::GlyphArrangement text;
};

class BareCord : public juce::Component {
public:
    // The path comes in coordinates of the canvas and is kept so; paint() shifts it. The outline
    // is worked out once, here.
    explicit BareCord(const juce::Path& stroked) : path(stroked) {
        setInterceptsMouseClicks(false, false);
        setPaintingIsUnclipped(true);
        juce::PathStrokeType(0.5f).createStrokedPath(outline, path);
    }
    void paint(juce::Graphics& g) override {
        // Takes the component's position off the path, but not what it has moved since. A cord
        // that began at x = 100 and moved by 5 is at 105, and the shift is -105 + 5 = -100, as at
        // the start, so the picture moves along with the component.
        const auto shift =
            juce::AffineTransform::translation(-getPosition().toFloat() + moved.toFloat());
        g.setColour(juce::Colour(0xe5cccccc));
        g.fillPath(path, shift);
        g.setColour(juce::Colour(0xff808080));
        g.fillPath(outline, shift);
    }
    // The sum of all moves. It must change together with the position, as in moveAll(), or the
    // cord is drawn out of place.
    juce::Point<int> moved;

private:
    juce::Path path, outline;
};

class Bare : public juce::Component {
public:
    // Copies the shapes of the shared crowd into one component for each box and cord. The boxes
    // are added first, and JUCE paints children in the order they were added, so the cords lie on
    // top.
    Bare() {
        setOpaque(true);
        setSize(1900, 1130);
        const juce::Font font("Liberation Sans", 16, 0);
        const _jpatcher* const patcher = crowd()->patcher;
        for (const linklistelem* e = jpatcher_boxlist(patcher)->head; e; e = e->next) {
            const _rect& r = ((const _jbox*)e->thing)->patching_rect;
            boxes.push_back(std::make_unique<BareBox>(font));
            addAndMakeVisible(*boxes.back());
            // Box 0, at 5, 5 and 74 by 22, gets a component at -2, -2 of 88 by 36.
            boxes.back()->setBounds((int)r.x - 7, (int)r.y - 7, (int)r.width + 14,
                                    (int)r.height + 14);
        }
        for (const linklistelem* e = jpatcher_linelist(patcher)->head; e; e = e->next) {
            const juce::Path path =
                jgraphics_juce_path_from_path(jpatchline_getstrokedpath((_jpatchline*)e->thing));
            cords.push_back(std::make_unique<BareCord>(path));
            addAndMakeVisible(*cords.back());
            // Rounded outwards, with one pixel more on each side for the edge, which is stroked
            // half outside the path.
            cords.back()->setBounds(path.getBounds().getSmallestIntegerContainer().expanded(1));
        }
    }
    void paint(juce::Graphics& g) override { g.fillAll(juce::Colour(0xff4d4d4d)); }
    void moveAll(int dx) {
        for (const auto& box : boxes)
            box->setTopLeftPosition(box->getX() + dx, box->getY());
        for (const auto& cord : cords) {
            cord->moved.x += dx;
            cord->setTopLeftPosition(cord->getX() + dx, cord->getY());
        }
    }

    // A component leaves its parent when it is destroyed, so this takes the children out of Bare
    // one by one.
    void removeEverything() {
        boxes.clear();
        cords.clear();
    }

private:
    std::vector<std::unique_ptr<BareBox>> boxes;
    std::vector<std::unique_ptr<BareCord>> cords;
};

} // namespace

static void move_bare_components(benchmark::State& state) {
    static Bare& bare = *new Bare;
    int x = 0;
    for (auto _ : state) {
        // x goes up to 21 and then back to 1, so, as in drag_everything(), each pass moves
        // everything and nothing drifts away.
        const int dx = x > 20 ? -20 : 1;
        x += dx;
        bare.moveAll(dx);
        paint(bare);
    }
}
YARDSTICK("drag 10,000 boxes with 10,000 cords", drag_everything, "the same shapes in bare JUCE",
          move_bare_components, 1.5);

static void select_everything(benchmark::State& state) {
    _patcherview* const view = crowd();
    for (auto _ : state) {
        select_all(view);
        paint(*view->canvas);
        // Deselecting is timed too. Without it, the next pass would find everything selected
        // already.
        view->canvas->deselectAll();
    }
}

static void paint_bare_components(benchmark::State& state) {
    // Another one than in move_bare_components(), so its components are where the crowd has its
    // boxes.
    static Bare& bare = *new Bare;
    for (auto _ : state)
        paint(bare);
}
YARDSTICK("select 10,000 boxes", select_everything, "painting them in bare JUCE",
          paint_bare_components, 2);

static void delete_everything(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        // Deleting uses up the patcher, so each pass needs a new one. It is selected and painted
        // once before the clock runs, so what a first painting costs isn't counted as deleting.
        _patcherview* const view = new_canvas(many, many, true);
        _jpatcher* const patcher = view->patcher;
        patcherview_set_locked(view, 0);
        select_all(view);
        paint(*view->canvas);
        state.ResumeTiming();
        atom done;
        object_method_typed(view, "clr"_sym, 0, nullptr, &done);
        // Timed along with the deletion, so work that is put off until the next painting counts as
        // well.
        paint(*view->canvas);
        state.PauseTiming();
        // A deletion that left boxes or cords behind would seem fast, so both lists have to be
        // empty.
        if (linklist_getsize(jpatcher_boxlist(patcher)) ||
            linklist_getsize(jpatcher_linelist(patcher)))
            state.SkipWithError("something is left");
        object_free(patcher);
        state.ResumeTiming();
    }
}

static void delete_bare_components(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        auto bare = std::make_unique<Bare>();
        paint(*bare);
        state.ResumeTiming();
        // Only this and the painting of the empty background are timed; building Bare and
        // destroying what is left of it are not.
        bare->removeEverything();
        paint(*bare);
        state.PauseTiming();
        bare = nullptr;
        state.ResumeTiming();
    }
}
YARDSTICK("delete 10,000 boxes with 10,000 cords", delete_everything,
          "the same shapes in bare JUCE", delete_bare_components, 10);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
