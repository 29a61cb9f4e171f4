/*
 * Draws one box of a patcher as a component on the canvas and reports the bounds it needs there.
 * The bounds are the rectangle of the box, in presentation or in patching, plus a margin for the
 * selection outline, which lies outside the box. Painting goes in layers: fill, contents and text
 * are clipped to the box, then frame and ports go over them without that clip. The canvas sets
 * which port is highlighted, and the next paint shows it.
 */
#include "view/BoxComponent.h"

#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "view/PatcherComponent.h"
#include "view/patcherview.h"
#include "view/themecolor.h"
#include "zub/attr.h"
#include "zub/textfield.h"
#include "zub/typedmess.h"

#include <optional>

BoxComponent::BoxComponent(PatcherComponent& patcherComponent, _jbox* shownBox)
    : SelectableComponent(patcherComponent.getZoomController()), canvas(patcherComponent),
      box(shownBox) {
    setInterceptsMouseClicks(false, true); // the canvas finds out what was hit
    setPaintingIsUnclipped(true);          // clips by itself, more cheaply
}

symbol* BoxComponent::getType() {
    return "box"_sym;
}

const _rect& BoxComponent::getRect() const {
    return canvas.getPresentation() ? box->presentation_rect : box->patching_rect;
}

// The margin counts on both sides: were it 5, a box at x 10 and 40 wide would give x 5 and width
// 50.
void BoxComponent::getBoundsCanvasRelative(double& x, double& y, double& width, double& height) {
    const _rect& rect = getRect();
    x = rect.x - getMargin();
    y = rect.y - getMargin();
    width = rect.width + 2 * getMargin();
    height = rect.height + 2 * getMargin();
}

int BoxComponent::getMarginForScreen() const {
    return juce::roundToInt(getMargin() * zoomController.getZoomFactor());
}

void BoxComponent::repaintContents() {
    // Keeps one pixel of the margin in the repainted area, so that rounding at the edge of the box
    // leaves no stale line.
    repaint(getLocalBounds().reduced(getMarginForScreen() - 1));
}

void BoxComponent::setHilitedInletOutlet(int index, bool outlet) {
    // The canvas calls this on mouse moves over a port; without the test each of them would
    // repaint the box.
    if (index == hilited && outlet == hilitedOutlet)
        return;
    hilited = index;
    hilitedOutlet = outlet;
    char text[512], cold = 0;
    // Only an inlet can be cold. For an outlet, or an index below zero, which means no port, cold
    // stays 0.
    if (index >= 0 && !outlet)
        assist_getstring(box, ASSIST_INLET, index, text, &cold);
    hilitedCold = cold != 0;
    repaint();
}

void BoxComponent::paint(juce::Graphics& target, const juce::AffineTransform& transform) {
    // The corner lies on a whole pixel, which keeps edges and text sharp at every zoom. The place
    // is the one where the component belongs: it may still be moving there.
    const _rect rect = getRect();
    const juce::Component& parent = *getParentComponent();
    const juce::Rectangle<int> bounds = getComponentBounds();
    const juce::Point<int> place = bounds.getPosition();
    std::optional<juce::Graphics::ScopedSaveState> moving;
    // While the component is on its way, the picture is still worked out for the place where it
    // will end. The saved state puts the clip back when paint returns.
    if (bounds != getBounds()) {
        moving.emplace(target);
        target.reduceClipRegion(getLocalBounds()); // what lies beyond would not be wiped away
    }
    const juce::Point<int> corner =
        zoomController.canvasToComponentPosition(parent, rect.x, rect.y) - place;
    // The far corner is converted by itself instead of adding a rounded size, so boxes that share
    // an edge on the canvas share it on the screen, too.
    const juce::Point<int> end = zoomController.canvasToComponentPosition(
                                     parent, rect.x + rect.width, rect.y + rect.height) -
                                 place;

    _patcherview* const view = canvas.getView();
    _jboxdrawparams params{};
    jbox_getdrawparams(box, view, &params);
    // Methods of the box get the view and find the context there. The former one is put back
    // before the new one is destroyed.
    t_jgraphics* const before = view->graphics;
    {
        const juce::Graphics::ScopedSaveState saved(target);
        if (target.reduceClipRegion({corner, end})) {
            target.setOrigin(corner);
            t_jgraphics* const g =
                jgraphics_create_internal(target, transform, rect.width, rect.height);
            view->graphics = g;
            paintFill(g, rect, params);
            if (box->paintoverchildren)
                paintText(g);
            paintContents(g);
            if (!box->paintoverchildren)
                paintText(g);
            view->graphics = before;
            jgraphics_destroy(g);
        }
    }
    // The saved state has put origin and clip back. The origin is set again without the clip, as
    // the outline reaches beyond the box.
    target.setOrigin(corner);
    t_jgraphics* const g = jgraphics_create_internal(target, transform, rect.width, rect.height);
    paintFrame(g, rect, params);
    if (!canvas.getPresentation() && (!canvas.getLocked() || box->showportslocked)) {
        paintPorts(g, rect, false);
        paintPorts(g, rect, true);
    }
    jgraphics_destroy(g);
    // No state was saved for this part, so the origin is moved back by hand.
    target.setOrigin(-corner.x, -corner.y);
}

void BoxComponent::paintFill(t_jgraphics* g, const _rect& rect, const _jboxdrawparams& params) {
    if (params.boxfillcolor.alpha <= 0)
        return;
    jgraphics_set_source_jrgba(g, &params.boxfillcolor);
    jgraphics_rectangle_rounded(g, 0, 0, rect.width, rect.height, params.cornersize,
                                params.cornersize);
    jgraphics_fill(g);
}

void BoxComponent::paintContents(t_jgraphics* g) {
    if (const method paint = zgetfn(box, "paint"_sym)) {
        jgraphics_save(g);
        paint(box, canvas.getView());
        jgraphics_restore(g);
        // Drops a path that the box left unfinished, which would otherwise join the next shape.
        jgraphics_new_path(g);
    }
}

void BoxComponent::paintText(t_jgraphics* g) {
    if (!box->textfield || !object_attr_getchar(box->textfield, "visible"_sym))
        return;
    double left = 0, top = 0;
    textfield_get_textmargins(box->textfield, &left, &top, nullptr, nullptr);
    jgraphics_save(g);
    jgraphics_translate(g, left, top);
    object_method(box->textfield, "paint"_sym, canvas.getView());
    jgraphics_restore(g);
}

// Edges are drawn inside the line.
static void outline(t_jgraphics* g, const _rect& rect, double outside, double thickness,
                    double corner, const _jrgba& color) {
    // A line is centred on its path. A border 2 thick has inset 1 and stays inside; the selection,
    // 2 outside and 2 thick, has inset -1 and covers the 2 units around the box.
    const double inset = thickness / 2 - outside;
    jgraphics_set_source_jrgba(g, &color);
    jgraphics_set_line_width(g, thickness);
    if (corner > 0)
        jgraphics_rectangle_rounded(g, inset, inset, rect.width - 2 * inset,
                                    rect.height - 2 * inset, corner, corner);
    else
        jgraphics_rectangle(g, inset, inset, rect.width - 2 * inset, rect.height - 2 * inset);
    jgraphics_stroke(g);
}

void BoxComponent::paintFrame(t_jgraphics* g, const _rect& rect, const _jboxdrawparams& params) {
    if (params.bordersize > 0)
        outline(g, rect, 0, params.bordersize, params.cornersize, params.bordercolor);
    // A box can have the focus for its keys alone; without canhilite that is not shown.
    const bool focus = canvas.getLocked() && box->canhilite && canvas.getFocusBox() == box;
    if (isSelected() || focus)
        outline(g, rect, 2, 2, params.cornersize + 4,
                theme_color("patcher_box_selection"_sym, {0.25, 0.53, 0.96, 1}));
}

// Half discs on the edges of the box. A fine line sets them off from boxes of any colour.
void BoxComponent::paintPorts(t_jgraphics* g, const _rect& rect, bool outlets) {
    const auto* patcher = (const _jpatcher*)box->patcher;
    const long count = outlets ? jbox_numoutlets(box) : jbox_numinlets(box);
    const auto add = [&](long i, double larger) {
        _rect port;
        if (jbox_ioplacement(box, canvas.getView(), i, &port, nullptr, outlets))
            return;
        const double quarter = juce::MathConstants<double>::halfPi;
        // Inlets and outlets take opposite halves of the disc, centred on the upper and the lower
        // edge.
        jgraphics_piesegment(g, port.x + port.width / 2, outlets ? rect.height : 0,
                             port.width / 2 + larger, outlets ? -quarter : quarter,
                             outlets ? quarter : 3 * quarter);
    };
    const bool locked = canvas.getLocked();
    const _jrgba& color = locked ? patcher->lockediocolor : patcher->unlockediocolor;
    // The lighter discs are filled first and 0.75 larger, so a rim of them remains around the real
    // ones.
    if (!locked) {
        for (long i = 0; i < count; ++i)
            add(i, 0.75);
        // Halfway to white: a red of 0.2 becomes 0.6.
        const _jrgba line = {color.red + (1 - color.red) / 2, color.green + (1 - color.green) / 2,
                             color.blue + (1 - color.blue) / 2, color.alpha};
        jgraphics_set_source_jrgba(g, &line);
        jgraphics_fill(g);
    }
    for (long i = 0; i < count; ++i)
        add(i, 0);
    jgraphics_set_source_jrgba(g, &color);
    jgraphics_fill(g);
    // The box may have lost ports since the mouse was over one, hence the test against the count.
    if (hilited < 0 || hilited >= count || hilitedOutlet != outlets)
        return;
    const _jrgba hot = hilitedCold ? theme_color("patcher_cool_inlet"_sym, {0.33, 0.6, 0.95, 1})
                                   : theme_color("patcher_hot_inlet"_sym, {0.93, 0.33, 0.25, 1});
    add(hilited, 1);
    jgraphics_set_source_jrgba(g, &hot);
    jgraphics_fill(g);
}
