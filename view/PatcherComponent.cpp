/*
 * Shows a patcher in one view: it keeps components for boxes and cords, scrolls and zooms them,
 * and hands mouse and keys to the boxes. The viewport scrolls the content, which takes the events;
 * in the content lies a huge reference layer that holds the layers of boxes and cords, so that
 * scrolling moves one component. Changes of the patcher arrive through patchernotify, boxnotify
 * and linenotify. Methods of boxes may free boxes or even this component, so after calling them
 * the code asks whether it is still alive and looks boxes up again.
 */
#include "view/PatcherComponent.h"

#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/jpatchline.h"
#include "patcher/patcher.h"
#include "view/BoxComponent.h"
#include "view/PatchlineComponent.h"
#include "view/modifiers.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/eventcontext.h"
#include "zub/jbox.h"
#include "zub/keys.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object_attr.h"
#include "zub/typedmess.h"

#include <cmath>
#include <utility>

// --- What scrolls, and the layers in it

struct PatcherComponent::Layer : juce::Component {
    // Takes no clicks itself; passClicks says whether its children may. The layer of cords denies
    // it to them, so lineComponentAt has to find a cord by its shape.
    explicit Layer(bool passClicks) {
        setInterceptsMouseClicks(false, passClicks);
        setPaintingIsUnclipped(true);
    }
};

// Gives its events to the canvas.
class PatcherComponent::Content : public juce::Component {
public:
    explicit Content(PatcherComponent& patcherComponent) : canvas(patcherComponent) {
        setWantsKeyboardFocus(true);
    }

    void paint(juce::Graphics& g) override { g.fillAll(canvas.getCurrentBackgroundColour()); }

    void mouseDown(const juce::MouseEvent& e) override {
        // Taking the focus can run methods of boxes, and one of them may free the canvas. The
        // target is looked up afterwards for the same reason.
        const juce::WeakReference<juce::Component> alive(&canvas);
        canvas.grabKeyboardFocus();
        if (!alive)
            return;
        const Target target = canvas.targetAt(e);
        canvas.mouseDown(e, canvas.boxComponentFromBox(target.box), target.kind, target.index);
    }
    void mouseDrag(const juce::MouseEvent& e) override {
        // A drag goes to the box that was pressed, wherever the mouse is by now. The lookup gives
        // null once that box is gone.
        canvas.mouseDrag(e, canvas.boxComponentFromBox(canvas.pressed));
    }
    void mouseUp(const juce::MouseEvent& e) override {
        canvas.mouseUp(e, canvas.boxComponentFromBox(canvas.pressed));
    }
    void mouseDoubleClick(const juce::MouseEvent& e) override {
        // mouseUp leaves pressed set, so the box is still known here. It is null after a press
        // that hit no contents.
        if (canvas.pressed)
            canvas.sendMouse(canvas.pressed, "mousedoubleclick"_sym, e);
    }
    void mouseMove(const juce::MouseEvent& e) override {
        const Target target = canvas.targetAt(e);
        canvas.setHotPort(target);
        canvas.updateNearLine(e, target);
        // Comes last, since it calls methods of boxes that may free the canvas. On a port or
        // margin no box counts as hovered, so moving from the contents onto an outlet sends
        // mouseleave.
        canvas.moveMouseTo(target.kind == HIT_CONTENTS ? target.box : nullptr, e);
    }
    void mouseExit(const juce::MouseEvent& e) override {
        canvas.setHotPort({});
        canvas.setNearLine(nullptr);
        canvas.moveMouseTo(nullptr, e);
    }
    void mouseWheelMove(const juce::MouseEvent& e, const juce::MouseWheelDetails& wheel) override;

    bool keyPressed(const juce::KeyPress& key) override {
        return canvas.keyPressedFromContentComponent(key);
    }
    bool keyStateChanged(bool isDown) override {
        // JUCE does not tell which key went up, so releaseKeys asks about those still noted as
        // held.
        if (!isDown)
            canvas.releaseKeys(false);
        return false;
    }
    void focusLost(FocusChangeType) override {
        const juce::WeakReference<juce::Component> alive(&canvas);
        canvas.setFocusBox(nullptr);
        if (alive)
            canvas.releaseKeys(true); // nobody tells when they really are
    }

private:
    PatcherComponent& canvas;
};

void PatcherComponent::Content::mouseWheelMove(const juce::MouseEvent& e,
                                               const juce::MouseWheelDetails& wheel) {
    typedef void (*wheelmethod)(void*, void*, _pt, long, double, double);
    const Target target = canvas.targetAt(e);
    // A box with mousewheeldirect gets the event and the wheel details of JUCE as they are.
    // Failing that, mousewheel gets a point in the box, the modifiers and the two deltas.
    if (const method direct =
            target.kind == HIT_CONTENTS ? zgetfn(target.box, "mousewheeldirect"_sym) : nullptr) {
        direct(target.box, canvas.view, &e, &wheel);
        return;
    }
    const auto turn =
        target.kind == HIT_CONTENTS ? (wheelmethod)zgetfn(target.box, "mousewheel"_sym) : nullptr;
    if (!turn) {
        juce::Component::mouseWheelMove(e, wheel); // the viewport scrolls
        return;
    }
    turn(target.box, canvas.view, canvas.pointInBox(target.box, e),
         zub_modifiers_from_juce_modifier_keys(e.mods, 0), wheel.deltaX, wheel.deltaY);
}

// --- Life

constexpr int reference_size = 1 << 24;

// The zoom controller is built on the reference layer, so reference has to be declared before it
// in the class: members are built in that order, whatever the list here says. Layers and zoom are
// ready before the first box or cord is added, as their components ask for both.
PatcherComponent::PatcherComponent(_patcherview* patcherview)
    : view(patcherview), content(std::make_unique<Content>(*this)),
      reference(std::make_unique<Layer>(true)), zoomController(*reference),
      boxLayer(std::make_unique<Layer>(true)), lineLayer(std::make_unique<Layer>(false)),
      viewport(*this), area(ZoomController::origin, ZoomController::origin, 0, 0) {
    toolsLayer.setInterceptsMouseClicks(false, true);
    hideWhenDraggingLayer.setInterceptsMouseClicks(false, true);
    content->addAndMakeVisible(*reference);
    // The reference lies at minus the corner of area, which starts at the origin.
    // contentBoundsChanged keeps this rule; other code relies on it to turn positions in the
    // content into world positions by adding that corner.
    reference->setBounds(-ZoomController::origin, -ZoomController::origin, reference_size,
                         reference_size);
    for (juce::Component* layer :
         {(juce::Component*)boxLayer.get(), (juce::Component*)lineLayer.get(), &toolsLayer,
          &hideWhenDraggingLayer}) {
        reference->addAndMakeVisible(layer);
        layer->setBounds(reference->getLocalBounds());
    }
    zoomController.ZoomTo(view->zoomfactor);
    viewport.setScrollBarThickness(10);
    scrollBarsChanged();
    // With false the viewport does not delete the content, which belongs to the unique_ptr.
    viewport.setViewedComponent(content.get(), false);
    addAndMakeVisible(viewport);

    const _jpatcher* const patcher = view->patcher;
    // The list runs from the lowest box to the uppermost, and -1 puts each new component on top of
    // those before.
    for (const linklistelem* e = patcher->boxes ? patcher->boxes->head : nullptr; e; e = e->next)
        if (e->thing)
            addBox((_jbox*)e->thing, -1);
    std::vector<_jpatchline*> cords; // the list has the newest first
    for (const linklistelem* e = patcher->lines ? patcher->lines->head : nullptr; e; e = e->next)
        if (e->thing)
            cords.push_back((_jpatchline*)e->thing);
    for (auto line = cords.rbegin(); line != cords.rend(); ++line)
        addLine(*line);
    backgroundChanged();
}

PatcherComponent::~PatcherComponent() {
    // The selections let go while their components still live, and the viewport before the content
    // is destroyed. Clearing the maps here, not leaving it to the members' destructors, makes sure
    // that the layers and the zoom controller outlive the cords and boxes.
    endGesture();
    boxSelection.deselectAll();
    lineSelection.deselectAll();
    viewport.setViewedComponent(nullptr, false);
    lines.clear();
    boxes.clear();
}

juce::Component& PatcherComponent::getContentComponent() {
    return *content;
}

_jpatcher* PatcherComponent::getPatcher() const {
    return view->patcher;
}

// --- State

bool PatcherComponent::getLocked() const {
    return view->locked;
}

bool PatcherComponent::getPresentation() const {
    return view->presentation;
}

juce::Colour PatcherComponent::getCurrentBackgroundColour() const {
    const _jpatcher* const patcher = view->patcher;
    _jrgba color = getLocked() ? patcher->lockedbgcolor : patcher->editingbgcolor;
    if (!view->holder)
        jpatcher_bgcolor_override(view->patcher, &color);
    return juce_color_from_jrgba(color);
}

void PatcherComponent::backgroundChanged() {
    // JUCE skips what lies behind an opaque component. If a translucent colour were called opaque,
    // nothing would be painted under it.
    content->setOpaque(getCurrentBackgroundColour().isOpaque());
    repaint();
}

void PatcherComponent::lockedChanged() {
    modeChanged();
}

void PatcherComponent::presentationChanged() {
    // The time holds for this one notice, so boxes glide to their other rectangles. Back at 0,
    // later changes of place happen at once.
    zoomController.animationTime = view->patcher->boxanimatetime;
    zoomController.notifyZoom(reference.get());
    zoomController.animationTime = 0;
    modeChanged();
    contentBoundsChanged();
}

void PatcherComponent::modeChanged() {
    // The focus goes a little later: what the box does then may free the view that is changing.
    if (focused)
        juce::MessageManager::callAsync(
            [canvas = SafePointer<PatcherComponent>(this), box = focused] {
                // The box is compared but not read, as it may be freed by now. If another has the
                // focus meanwhile, it keeps it.
                if (canvas && canvas->focused == box)
                    canvas->setFocusBox(nullptr);
            });
    setHotPort({});
    setNearLine(nullptr);
    // Comes before the selections are updated, because a box that disappears is also deselected
    // here.
    for (const auto& [box, component] : boxes)
        updateVisibility((_jbox*)box);
    for (const auto& [line, component] : lines)
        updateVisibility((_jpatchline*)line);
    boxSelection.updateSelectionForView();
    lineSelection.updateSelectionForView();
    viewport.notifyLocked();
    backgroundChanged();
}

void PatcherComponent::scrollBarsChanged() {
    constexpr long always = 1; // else when there is something to scroll to
    // contentArea reads this flag, too: bars that stay take their room even when nothing needs
    // scrolling.
    scrollBarsStay = object_attr_getlong("zub"_sym->thing, "scrollbarmode"_sym) == always;
    viewport.getVerticalScrollBar().setAutoHide(!scrollBarsStay);
    viewport.getHorizontalScrollBar().setAutoHide(!scrollBarsStay);
    viewport.setScrollBarsShown(view->enablevscroll != 0, view->enablehscroll != 0);
}

void PatcherComponent::zoomTo(double factor) {
    const _rect seen = getVisibleCanvasRect();
    const _pt centre = {seen.x + seen.width / 2, seen.y + seen.height / 2};
    // Keeps the centre in place. Going from zoom 1 to 2 gives ratio 0.5: a view that showed 400
    // units from x 100 has its centre at 300 and scrolls to 300 - 400 * 0.5 / 2 = 200, where it
    // shows 200 units.
    const double ratio = zoomController.getZoomFactor() / factor;
    zoomController.ZoomTo(factor);
    // The area needs its new size before the scroll, which is limited to it.
    contentBoundsChanged();
    scrollTo(centre.x - seen.width * ratio / 2, centre.y - seen.height * ratio / 2, false);
    viewport.visibleAreaChanged(viewport.getViewArea()); // other places, if on the same pixels
}

// --- Coordinates

void PatcherComponent::worldToCanvas(double x, double y, double& cx, double& cy) const {
    const juce::Point<double> point = zoomController.worldToCanvas({(float)x, (float)y});
    cx = point.x;
    cy = point.y;
}

void PatcherComponent::componentPositionToCanvas(const juce::Component& c, double x, double y,
                                                 double& cx, double& cy) const {
    const juce::Point<double> point =
        zoomController.componentPositionToCanvas(c, {(float)x, (float)y});
    cx = point.x;
    cy = point.y;
}

juce::Point<int> PatcherComponent::canvasToScreen(double cx, double cy) {
    return reference->localPointToGlobal(zoomController.canvasToWorld(cx, cy));
}

juce::Point<double> PatcherComponent::screenToCanvas(int x, int y) {
    return zoomController.worldToCanvas(
        reference->getLocalPoint(nullptr, juce::Point<int>(x, y)).toFloat());
}

_rect PatcherComponent::getVisibleCanvasRect() {
    double x, y;
    // The corner of area plus the scrolled distance is the upper left of what is seen, in world
    // pixels.
    worldToCanvas(area.getX() + viewport.getViewPositionX(),
                  area.getY() + viewport.getViewPositionY(), x, y);
    const double zoom = getZoomFactor();
    return {x, y, viewport.getMaximumVisibleWidth() / zoom,
            viewport.getMaximumVisibleHeight() / zoom};
}

void PatcherComponent::scrollTo(double x, double y, bool animate) {
    constexpr int animationtime = 200;
    // The reverse of getVisibleCanvasRect: without the corner of area, a world position becomes
    // one in the content.
    const juce::Point<int> corner = zoomController.canvasToWorld(x, y) - area.getPosition();
    viewport.setViewPosition(corner.x, corner.y, animate ? animationtime : 0);
    viewport.constrainVisibleArea();
}

void PatcherComponent::scrollToShow(const _rect& rect, bool animate) {
    const _rect seen = getVisibleCanvasRect();
    // Finds the shortest scroll along one axis. With 0 to 100 seen, a box from 120 to 150 gives
    // 120 + 30 - 100 = 50, so its end just fits. What starts before the view, or is larger than
    // it, is shown from its start.
    const auto nearest = [](double from, double size, double seenfrom, double seensize) {
        if (from < seenfrom || size > seensize)
            return from;
        return std::max(seenfrom, from + size - seensize);
    };
    const double x = nearest(rect.x, rect.width, seen.x, seen.width);
    const double y = nearest(rect.y, rect.height, seen.y, seen.height);
    if (x != seen.x || y != seen.y)
        scrollTo(x, y, animate);
}

void PatcherComponent::showCanvasRect(const _rect& rect) {
    if (rect.width > 0 && rect.height > 0 && viewport.getWidth() > 0) {
        // The smaller ratio fits both sides: a view of 800 by 600 and a rectangle of 400 by 200
        // give min(2, 3) = 2. An empty rectangle, or a view without width, leaves the zoom alone.
        const double factor =
            std::min(viewport.getWidth() / rect.width, viewport.getHeight() / rect.height);
        object_attr_setfloat(view, "zoomfactor"_sym, factor);
    }
    scrollTo(rect.x, rect.y, false);
}

void PatcherComponent::updateOffset(double dx, double dy) {
    // contentArea makes room for this span even where no box lies. Without it the scroll below
    // could have nowhere to go.
    view->minimumviewspan = {dx, dy, getWidth() / getZoomFactor(), getHeight() / getZoomFactor()};
    viewport.setConstrainViewPosition(false);
    contentBoundsChanged();
    scrollTo(dx, dy, false);
}

// --- How far the view scrolls

juce::Rectangle<int> PatcherComponent::contentArea() const {
    constexpr int room = 20; // beyond the outermost box, once one has to scroll
    const juce::Point<int> origin = zoomController.getOrigin();
    juce::Rectangle<int> used;
    for (const auto& [box, component] : boxes)
        if (component->isVisible())
            used = used.getUnion(component->getComponentBounds()); // where it may still be going
    for (const auto& [line, component] : lines)
        if (component->isVisible())
            used = used.getUnion(component->getBounds());
    const _rect& span = view->minimumviewspan;
    // A width of zero means that no span was asked for.
    if (span.width > 0)
        used = used.getUnion(
            {zoomController.canvasToWorld(span.x, span.y),
             zoomController.canvasToWorld(span.x + span.width, span.y + span.height)});
    if (used.isEmpty())
        used = {origin.x, origin.y, 1, 1};
    // The bounds of a box begin one margin before the box. Adding it here keeps a box that sits
    // exactly at the origin from making the view scroll to the left.
    const int margin = juce::roundToInt(BoxComponent::getMargin() * getZoomFactor());
    const int left = used.getX() + margin < origin.x ? used.getX() - room : origin.x;
    const int top = used.getY() + margin < origin.y ? used.getY() - room : origin.y;
    int width = viewport.getWidth(), height = viewport.getHeight();
    const int bar = viewport.getScrollBarThickness();
    // Each bar takes room from the other direction, so one can make the other necessary. In a view
    // of 500 by 300 with bars of 10 and both directions enabled, content of 495 by 320 is tall;
    // that leaves 490, so it is wide as well, and the height shrinks to 290.
    const bool tall = used.getBottom() - top > height;
    const bool wide = used.getRight() - left >
                      width - ((tall || scrollBarsStay) && view->enablevscroll ? bar : 0);
    if ((wide || scrollBarsStay) && view->enablehscroll)
        height -= bar;
    if ((used.getBottom() - top > height || scrollBarsStay) && view->enablevscroll)
        width -= bar;
    // At least as large as the view, so that the background fills it. The extra room goes only to
    // a direction that scrolls.
    return {left, top, std::max(width, used.getRight() - left + (wide ? room : 0)),
            std::max(height, used.getBottom() - top + (tall ? room : 0))};
}

void PatcherComponent::contentBoundsChanged() {
    juce::Rectangle<int> wanted = contentArea();
    if (wanted.getX() < 0 || wanted.getY() < 0) {
        // World positions must not fall below zero. If the area should start at -50, the origin
        // moves by 50, and so do area and wanted; the reference goes back by the same 50, so what
        // is seen keeps its place.
        const juce::Point<int> more(std::max(0, -wanted.getX()), std::max(0, -wanted.getY()));
        zoomController.moveOrigin(more);
        area += more;
        wanted += more;
        reference->setTopLeftPosition(-area.getX(), -area.getY());
    }
    // An unchanged area needs no work, except the first time, when the content has no size yet.
    if (wanted == area && !content->getBounds().isEmpty())
        return;
    // What is seen stays in place when the area grows to the left or upwards.
    const juce::Point<int> moved = area.getPosition() - wanted.getPosition();
    // Two positions are carried along: the one the viewport has now, and the one it is heading
    // for. If the area grows by 30 to the left, moved is 30 and both go 30 further right.
    const juce::Point<int> seen = viewport.getViewPosition() + moved;
    const juce::Point<int> target(viewport.getViewPositionX() + moved.x,
                                  viewport.getViewPositionY() + moved.y);
    area = wanted;
    reference->setTopLeftPosition(-area.getX(), -area.getY());
    // The size is set before the position, since JUCE limits the position to the size of the
    // content.
    content->setSize(area.getWidth(), area.getHeight());
    if (moved != juce::Point<int>()) {
        // Goes past the viewport's own method to JUCE's, which jumps at once; the target is then
        // given again to the viewport's own.
        viewport.juce::Viewport::setViewPosition(seen);
        viewport.setViewPosition(target.x, target.y); // while it scrolls there
    }
    viewport.constrainVisibleArea();
}

void PatcherComponent::resized() {
    viewport.setBounds(getLocalBounds());
    contentBoundsChanged();
    object_attr_touch(view, "rect"_sym);
}

// --- Boxes and cords

BoxComponent* PatcherComponent::boxComponentFromBox(const void* box) const {
    // The pointer is just a key and is not read, so even a freed box may be asked for. Callers use
    // this after running a method of a box, to learn whether the box is still there.
    const auto found = boxes.find(box);
    return found == boxes.end() ? nullptr : found->second.get();
}

PatchlineComponent* PatcherComponent::lineComponentFromLine(const void* line) const {
    const auto found = lines.find(line);
    return found == lines.end() ? nullptr : found->second.get();
}

// The uppermost one that is seen.
PatchlineComponent* PatcherComponent::lineComponentAt(juce::Point<int> position) const {
    const juce::Rectangle<int> area = PatchlineComponent::getMouseArea(position, getZoomFactor());
    // JUCE lists children from the lowest to the uppermost, hence the loop from the end. The
    // bounds are compared before the shape of the cord is looked at.
    const juce::Array<juce::Component*>& cords = lineLayer->getChildren();
    for (int i = cords.size(); --i >= 0;) {
        auto* const cord = (PatchlineComponent*)cords.getUnchecked(i);
        if (cord->getBounds().intersects(area) && cord->isVisible() &&
            cord->intersects(area, nullptr))
            return cord;
    }
    return nullptr;
}

void PatcherComponent::addBox(_jbox* box, int position) {
    // Makes an empty entry for a new box, while a box that is already known ends here. The entry
    // has to be filled before updateVisibility, which finds the component through the map.
    std::unique_ptr<BoxComponent>& component = boxes[box];
    if (component)
        return;
    component = std::make_unique<BoxComponent>(*this, box);
    boxLayer->addChildComponent(component.get(), position);
    updateVisibility(box);
    component->updateComponentBounds();
}

void PatcherComponent::updateVisibility(_jbox* box) {
    BoxComponent* const component = boxComponentFromBox(box);
    if (!component)
        return;
    // The hidden flag counts only in a locked view, so that one can still edit such boxes. In
    // presentation a box also needs its presentation flag.
    const bool visible = !(box->hidden && getLocked()) && (box->presentation || !getPresentation());
    if (!visible)
        boxSelection.deselect(component);
    component->setVisible(visible);
}

void PatcherComponent::placeInStack(_jbox* box) {
    BoxComponent* const component = boxComponentFromBox(box);
    const _jpatcher* const patcher = view->patcher;
    if (!component || !patcher->boxes)
        return;
    const linklistelem* e = patcher->boxes->head;
    while (e && e->thing != box)
        e = e->next;
    BoxComponent* above = nullptr;
    // Boxes further on in the list lie higher. Those without a component here are passed over, so
    // the next one that has one becomes the neighbour above; with none left, the box goes to the
    // front.
    for (e = e ? e->next : nullptr; e && !above; e = e->next)
        above = boxComponentFromBox(e->thing);
    if (above)
        component->toBehind(above);
    else
        component->toFront(false);
}

void PatcherComponent::removeBox(_jbox* box) {
    // Done before the lookup, so these pointers are dropped even for a box without a component,
    // and no later event goes to a freed box.
    for (_jbox** kept : {&pressed, &hovered, &focused, &hot})
        if (*kept == box)
            *kept = nullptr;
    if (view->editbox == box)
        view->editbox = nullptr;
    BoxComponent* const component = boxComponentFromBox(box);
    if (!component)
        return;
    boxSelection.deselect(component);
    // For the picture the box paints once more, which it can while the patcher still lists it.
    const juce::Rectangle<int> seen = viewport.getViewArea() + area.getPosition();
    if (s_boxfadetime > 0 && component->hasPainted() && component->isShowing() &&
        seen.intersects(component->getBounds()) &&
        linklist_objptr2index(view->patcher->boxes, box) >= 0)
        juce::Desktop::getInstance().getAnimator().fadeOut(component, s_boxfadetime);
    // Destroys the component. A fade goes on without it, since JUCE animates a picture of it.
    boxes.erase(box);
}

void PatcherComponent::addLine(_jpatchline* line) {
    std::unique_ptr<PatchlineComponent>& component = lines[line];
    if (component)
        return;
    component = std::make_unique<PatchlineComponent>(*this, line);
    lineLayer->addChildComponent(component.get());
    updateVisibility(line);
    component->updateComponentBounds();
}

void PatcherComponent::updateVisibility(_jpatchline* line) {
    const bool visible = !getPresentation() && !(line->hidden && getLocked());
    // The cord must already have its entry in lines, as addLine makes sure: the lookup is not
    // tested here.
    lineComponentFromLine(line)->setVisible(visible);
}

void PatcherComponent::removeLine(_jpatchline* line) {
    PatchlineComponent* const component = lineComponentFromLine(line);
    if (!component)
        return;
    lineSelection.deselect(component);
    lines.erase(line);
}

void PatcherComponent::notifyPatchlineComponentIsAboutToDie(PatchlineComponent* c, _jpatchline*) {
    lineSelection.deselect(c);
    // Cleared directly: setNearLine would still call the component that is about to go.
    if (nearLine == c)
        nearLine = nullptr;
}

// --- Notices of the patcher

void PatcherComponent::patchernotify(symbol* what) {
    if (what == "redraw"_sym)
        repaint();
    else if (what == "bgcolor"_sym || what == "locked_bgcolor"_sym || what == "bglocked"_sym)
        backgroundChanged();
    else if (what == "enablehscroll"_sym || what == "enablevscroll"_sym) {
        scrollBarsChanged();
        contentBoundsChanged();
    }
}

void PatcherComponent::boxnotify(symbol* what, _jbox* box) {
    if (what == "newobject"_sym) {
        const _jpatcher* const patcher = view->patcher;
        // A box at the head of the list goes in at index 0, below the others. Elsewhere it is put
        // on top first and then moved to where the list has it.
        const bool lowest = patcher->boxes->head && patcher->boxes->head->thing == box;
        addBox(box, lowest ? 0 : -1);
        if (!lowest)
            placeInStack(box);
        contentBoundsChanged();
        return;
    }
    if (what == "free"_sym) {
        removeBox(box);
        return;
    }
    BoxComponent* const component = boxComponentFromBox(box);
    if (!component)
        return;
    if (what == "redraw"_sym) {
        component->repaint();
    } else if (what == "redrawcontents"_sym) {
        component->repaintContents();
    } else if (what == "patching_rect"_sym || what == "presentation_rect"_sym) {
        // True if the changed rectangle is the one on show: both sides hold in presentation, and
        // neither in patching. A change to the other rectangle leaves the component where it is.
        if ((what == "presentation_rect"_sym) == getPresentation()) {
            component->updateComponentBounds();
            // Looking at all boxes again is needed only when this one leaves the area. So the area
            // grows at once, but does not shrink while a box moves inside it.
            if (!area.contains(component->getBounds()))
                contentBoundsChanged();
        }
        object_notify(box, "moved_or_resized"_sym, view);
    } else if (what == "presentation"_sym || what == "hidden"_sym ||
               what == "viewvisibilitychanged"_sym) {
        updateVisibility(box);
        component->updateComponentBounds();
        contentBoundsChanged();
    } else if (what == "background"_sym || what == "zorder"_sym) {
        placeInStack(box);
    } else if (what == "grabfocus"_sym) {
        // Giving up the focus elsewhere may run methods that free this component.
        const juce::WeakReference<juce::Component> alive(this);
        grabKeyboardFocus();
        if (alive)
            setFocusBox(box);
    } else if (what != "varname_set"_sym && what != "varname_unset"_sym) {
        component->repaint(); // its looks, its text or its ports
    }
}

void PatcherComponent::linenotify(symbol* what, _jpatchline* line) {
    if (what == "newobject"_sym) {
        addLine(line);
        return;
    }
    if (what == "free"_sym) {
        removeLine(line);
        return;
    }
    PatchlineComponent* const component = lineComponentFromLine(line);
    if (!component)
        return;
    if (what == "linechanged"_sym || what == "hidden"_sym || what == "color"_sym) {
        updateVisibility(line);
        component->notify_linechanged();
    }
}

// --- Selection

long PatcherComponent::getSelectedBoxes(long* count, atom** atoms, long before, long after) {
    return boxSelection.getSelectedObjects(count, atoms, before, after);
}

long PatcherComponent::getSelectedLines(long* count, atom** atoms) {
    return lineSelection.getSelectedObjects(count, atoms, 0, 0);
}

void PatcherComponent::setSelectedBoxes(long count, const atom* atoms) {
    juce::Array<SelectableComponent*> wanted;
    // Objects that are no boxes of this view, or are not visible in it, are left out without an
    // error.
    for (long i = 0; i < count; ++i)
        if (BoxComponent* c = boxComponentFromBox(jpatcher_boxfromatom(view->patcher, atoms + i)))
            if (c->isVisible())
                wanted.add(c);
    boxSelection.setSelectedComponents(wanted);
}

void PatcherComponent::setSelectedLines(long count, const atom* atoms) {
    // Cords are not shown in presentation, so the selection of them stays as it is.
    if (getPresentation())
        return;
    juce::Array<SelectableComponent*> wanted;
    for (long i = 0; i < count; ++i)
        if (PatchlineComponent* c = lineComponentFromLine(atom_getobj(atoms + i)))
            wanted.add(c);
    lineSelection.setSelectedComponents(wanted);
}

void PatcherComponent::notifySelectionChanged(symbol*) {
    object_attr_touch(view, "fonttarget"_sym);
}

// --- Mouse

PatcherComponent::Target PatcherComponent::targetAt(const juce::MouseEvent& event) {
    double x, y;
    componentPositionToCanvas(*event.eventComponent, event.position.x, event.position.y, x, y);
    int32_t kind = 0;
    int64_t index = 0;
    // Where clicks reach the contents, the hit test of the patcher decides, with its own rules for
    // what can be hit.
    if (getLocked() || view->unlockedinteraction) {
        _jbox* box = nullptr;
        jpatcher_hittest(view->patcher, view, &kind, &box, &index, x, y);
        return {box, kind, index};
    }
    // While one edits, boxes that are hidden or let clicks pass are there, too. The margins and
    // ports of a box give way to another that lies under the mouse.
    const juce::Point<int> place =
        reference->getLocalPoint(event.eventComponent, event.position).toInt();
    Target beside;
    // From the uppermost box down, so the first with the point inside its rectangle wins.
    for (int i = boxLayer->getNumChildComponents(); --i >= 0;) {
        juce::Component* const child = boxLayer->getChildComponent(i);
        if (!child->isVisible() || !child->getBounds().contains(place))
            continue;
        // The layer can hold more than boxes: the picture of one that fades out stays here for a
        // while. The cast gives null for it.
        auto* const component = dynamic_cast<BoxComponent*>(child);
        auto* const box = component ? (_jbox*)component->getObject() : nullptr;
        if (!box || (view->patcher->bglocked && box->background))
            continue;
        jbox_hittest(box, view, 0, &kind, &index, x, y);
        if (kind == HIT_NOTHING)
            continue;
        if (jbox_intersectspt(
                box, getPresentation() ? "presentation_rect"_sym : "patching_rect"_sym, {x, y}))
            return {box, kind, index};
        // Only the uppermost near miss is kept. It is the answer if no lower box has the point
        // inside: an outlet that overlaps the box beneath loses to that box.
        if (!beside.box)
            beside = {box, kind, index};
    }
    return beside;
}

_pt PatcherComponent::pointInBox(_jbox* box, const juce::MouseEvent& event) const {
    // beyondScreen is how far a hidden pointer was put back in all, and zero otherwise. With it
    // the position runs on as if the screen had no edge.
    const juce::Point<float> place = event.position + beyondScreen;
    double x, y;
    componentPositionToCanvas(*event.eventComponent, place.x, place.y, x, y);
    _rect rect{};
    jbox_get_rect_for_view(box, view, &rect);
    return {x - rect.x, y - rect.y};
}

// False when the box has no such method. Afterwards box, patcher and view may be gone.
bool PatcherComponent::sendMouse(_jbox* box, symbol* selector, const juce::MouseEvent& event) {
    typedef void (*mousemethod)(void*, void*, _pt, long);
    const auto receive = (mousemethod)zgetfn(box, selector);
    if (!receive)
        return false;
    // The point and the modifiers are worked out before the method runs, and nothing is read
    // afterwards.
    receive(box, view, pointInBox(box, event),
            zub_modifiers_from_juce_modifier_keys(event.mods, 0));
    return true;
}

// Each of them may free the box, the view or another listener.
void PatcherComponent::tellListeners(_jbox* box, symbol* selector, const juce::MouseEvent& event) {
    typedef void (*listenermethod)(void*, void*, void*, _pt, long);
    if (!view->patcher->boxlisteners || !box)
        return;
    // A copy, because a listener may change the list, or free it, while the loop is going on.
    std::vector<void*> all;
    for (const linklistelem* e = view->patcher->boxlisteners->head; e; e = e->next)
        all.push_back(e->thing);
    const juce::WeakReference<juce::Component> alive(this);
    for (void* listener : all) {
        if (!alive || !boxComponentFromBox(box))
            return;
        _linklist* const present = view->patcher->boxlisteners;
        // A copied pointer may be out of date. It is looked up in the present list before use, and
        // one that has gone from there is skipped without being read.
        if (!present || linklist_objptr2index(present, listener) < 0)
            continue;
        if (const auto hear = (listenermethod)zgetfn(listener, selector))
            hear(listener, view, box, pointInBox(box, event),
                 zub_modifiers_from_juce_modifier_keys(event.mods, 0));
    }
}

// Drags that only count how far the mouse moves go on beyond the edges of the screen: there the
// hidden pointer is put back into the middle. Where it can't be moved, the drag ends at the edge.
void PatcherComponent::hidePointer() {
    pointerHidden = true;
    sentBack.reset();
    content->setMouseCursor(juce::MouseCursor::NoCursor);
}

void PatcherComponent::followHiddenPointer(const juce::MouseEvent& event) {
    const juce::Point<int> start = event.getMouseDownScreenPosition();
    // The display where the press began, so a drag that crosses to another one counts as leaving
    // the screen.
    const auto* const display =
        juce::Desktop::getInstance().getDisplays().getDisplayForPoint(start);
    if (!pointerHidden || !display)
        return;
    const juce::Rectangle<float> screen = display->totalArea.toFloat();
    const juce::Point<float> place = event.getScreenPosition().toFloat(),
                             middle = screen.getCentre();
    if (!screen.reduced(2).contains(place)) {
        // Sent back once for each visit to the edge. Events that still come from there only renew
        // the place where the pointer left.
        if (!sentBack)
            juce::MouseInputSource(event.source).setScreenPosition(middle);
        sentBack = place;
    } else if (const auto edge = std::exchange(sentBack, std::nullopt)) {
        // Nearer to the middle means that the pointer was really moved. Along one axis, with a
        // screen of 1000: it leaves at 999, is put to 500 and comes in at 510. Adding 499 makes
        // that 1009, so the drag goes on by 10. If it is nearer to the edge, it came back by hand
        // and nothing is added.
        if (place.getDistanceFrom(middle) < place.getDistanceFrom(*edge))
            beyondScreen += *edge - middle;
    }
}

void PatcherComponent::showPointer(const juce::MouseEvent& event) {
    beyondScreen = {};
    // The flag is taken and cleared in one step, so a click that hid nothing leaves pointer and
    // cursor alone.
    if (!std::exchange(pointerHidden, false))
        return;
    // The pointer reappears where the press began, not where the hidden travel has left it.
    if (event.mouseWasDraggedSinceMouseDown())
        juce::MouseInputSource(event.source)
            .setScreenPosition(event.getMouseDownScreenPosition().toFloat());
    content->setMouseCursor(juce::MouseCursor::NormalCursor);
}

void PatcherComponent::endGesture() {
    // Mouse down, mouse up and the destructor all come here. The flag makes sure that a gesture
    // that was begun is ended once.
    if (std::exchange(gesture, false))
        usergesture_end();
}

// A press goes one of three ways: on contents it belongs to the box, elsewhere in a locked view it
// takes the focus away, and otherwise it selects. A press on a port changes no selection.
// HIT_CONTENTS must come with a component, since the box is then used without a test.
void PatcherComponent::mouseDown(const juce::MouseEvent& event, BoxComponent* component, int kind,
                                 long) {
    const juce::WeakReference<juce::Component> alive(this);
    _jbox* const box = component ? (_jbox*)component->getObject() : nullptr;
    // A gesture whose mouse up never arrived is closed before the next begins.
    endGesture();
    usergesture_begin(USERGESTURE_MOUSE);
    gesture = true;
    pressed = nullptr;
    if (kind == HIT_CONTENTS) {
        // pressed is still null here, so the drag and mouse up that follow do not reach the box.
        // Nothing is touched after the call, as the menu may have freed the box.
        if (event.mods.isPopupMenu() && zgetfn(box, "boxcontextmenu"_sym)) {
            object_method(box, "boxcontextmenu"_sym, view);
            return;
        }
        focusPressed(box);
        if (alive && pressed)
            tellListeners(pressed, "boxmousedown"_sym, event);
        if (!alive || !pressed)
            return;
        // Comes before mousedown, after which the box may no longer be there to ask.
        if (pressed->mousedragdelta && content->isShowing())
            hidePointer();
        sendMouse(pressed, "mousedown"_sym, event);
        return;
    }
    if (getLocked()) {
        focusPressed(nullptr);
        return;
    }
    // Selecting: with Shift one more, or one less.
    if (kind == HIT_BOX && component) {
        if (!event.mods.isShiftDown())
            lineSelection.deselectAll();
        boxSelection.addToSelectionBasedOnModifiers(component, event.mods);
    } else if (kind == 0 && nearLine) {
        // nearLine comes from the last move of the mouse, so the cord that is selected is the one
        // that was highlighted.
        if (!event.mods.isShiftDown())
            boxSelection.deselectAll();
        lineSelection.addToSelectionBasedOnModifiers(nearLine, event.mods);
    } else if (kind == 0) {
        boxSelection.deselectAll();
        lineSelection.deselectAll();
    }
}

void PatcherComponent::mouseDrag(const juce::MouseEvent& event, BoxComponent*) {
    if (!pressed)
        return;
    const juce::WeakReference<juce::Component> alive(this);
    // Comes before the calls, so that the points they get already contain the way beyond the edge.
    followHiddenPointer(event);
    tellListeners(pressed, "boxmousedrag"_sym, event);
    if (alive && pressed)
        sendMouse(pressed, "mousedrag"_sym, event);
}

void PatcherComponent::mouseUp(const juce::MouseEvent& event, BoxComponent*) {
    const juce::WeakReference<juce::Component> alive(this);
    if (pressed)
        tellListeners(pressed, "boxmouseup"_sym, event);
    if (alive && pressed)
        sendMouse(pressed, "mouseup"_sym, event);
    if (!alive)
        return;
    // Not earlier: the point of the mouseup above still needs beyondScreen, which this sets to
    // zero.
    showPointer(event);
    endGesture();
}

void PatcherComponent::moveMouseTo(_jbox* box, const juce::MouseEvent& event) {
    const juce::WeakReference<juce::Component> alive(this);
    if (box != hovered) {
        // Emptied before anybody is told, so that a nested call cannot send the same leave twice.
        if (_jbox* const left = std::exchange(hovered, nullptr)) {
            tellListeners(left, "boxmouseleave"_sym, event);
            if (!alive || !boxComponentFromBox(left))
                return;
            sendMouse(left, "mouseleave"_sym, event);
        }
        // Ends here for null, too, which has no component: the mouse has left the boxes. It also
        // catches a new box that was freed while the old one was told.
        if (!alive || !boxComponentFromBox(box))
            return;
        hovered = box;
        tellListeners(box, "boxmouseenter"_sym, event);
        if (alive && hovered)
            sendMouse(hovered, "mouseenter"_sym, event);
    }
    if (!alive || !hovered)
        return;
    tellListeners(hovered, "boxmousemove"_sym, event);
    // A box that was just entered gets its first mousemove in the same call, right after
    // mouseenter.
    if (alive && hovered)
        sendMouse(hovered, "mousemove"_sym, event);
}

void PatcherComponent::updateNearLine(const juce::MouseEvent& event, const Target& target) {
    // A cord can be near only where no box was hit, and only while one edits.
    const bool possible = !target.kind && !getLocked();
    setNearLine(possible ? lineComponentAt(
                               reference->getLocalPoint(event.eventComponent, event.getPosition()))
                         : nullptr);
}

void PatcherComponent::setNearLine(PatchlineComponent* line) {
    if (line == nearLine)
        return;
    if (nearLine)
        nearLine->setMouseIsOver(false);
    nearLine = line;
    if (nearLine)
        nearLine->setMouseIsOver(true);
}

void PatcherComponent::setHotPort(const Target& target) {
    const bool outlet = target.kind == HIT_OUTLET;
    _jbox* const box = outlet || target.kind == HIT_INLET ? target.box : nullptr;
    BoxComponent* const before = boxComponentFromBox(hot);
    // Another box loses its highlight here; on the same box the call below just sets the new
    // index, which avoids a repaint without any highlight.
    if (before && hot != box)
        before->setHilitedInletOutlet(-1, false);
    hot = box;
    if (BoxComponent* const component = boxComponentFromBox(box))
        component->setHilitedInletOutlet((int)target.index, outlet);
}

// --- Keys

void PatcherComponent::grabKeyboardFocus() {
    // JUCE gives the focus only to a component that is showing.
    if (content->isShowing())
        content->grabKeyboardFocus();
}

// Only boxes that answer to keys, or show the focus, can have it.
void PatcherComponent::setFocusBox(_jbox* box) {
    if (box && !box->canhilite && !zgetfn(box, "key"_sym))
        box = nullptr;
    if (box == focused)
        return;
    const juce::WeakReference<juce::Component> alive(this);
    // Nobody has the focus while focuslost runs, so a nested call finds nothing more to take away.
    if (_jbox* const before = std::exchange(focused, nullptr)) {
        if (BoxComponent* component = boxComponentFromBox(before))
            component->repaint();
        if (const method lost = zgetfn(before, "focuslost"_sym))
            lost(before, view);
    }
    // focuslost may have freed this component. While the view is being freed, no other box gets
    // the focus.
    if (!alive || view->freeing)
        return;
    // Looked up after focuslost, which may have freed the new box as well. Null, which asks for no
    // focus at all, ends here, too.
    BoxComponent* const component = boxComponentFromBox(box);
    if (component) {
        focused = box;
        component->repaint();
        if (const method gained = zgetfn(box, "focusgained"_sym))
            gained(box, view);
    }
}

// The parameters of the patcher hear which box took the focus away, even if it has no use for it.
void PatcherComponent::focusPressed(_jbox* box) {
    const juce::WeakReference<juce::Component> alive(this);
    const _jbox* const before = focused;
    // Set before the focus moves: if focuslost frees this box, removeBox clears pressed, and the
    // caller can see it.
    pressed = box;
    setFocusBox(box);
    if (!alive || focused == before)
        return;
    // Reached only when the focus has changed. After a press beside the contents, pressed is null
    // and is passed on like that.
    if (void* const hub = object_method(view->patcher, "gethub"_sym))
        object_method(hub, "boxclicked"_sym, pressed);
}

bool PatcherComponent::giveKeyToBox(_jbox* box, typedkey key) {
    typedef void* (*filtermethod)(void*, void*, long*, long*, long*);
    typedef void* (*keymethod)(void*, void*, long, long, long);
    const juce::WeakReference<juce::Component> alive(this);
    // removeBox clears focused when a box goes, so an equal pointer means that the box is still
    // there to get the key.
    const auto listens = [&] { return alive && focused == box; };
    // The filter gets pointers and may change the key or refuse it by giving zero. key is a copy,
    // so a key that was not taken goes on in its first form.
    if (const auto filter = (filtermethod)zgetfn(box, "keyfilter"_sym))
        if (!filter(box, view, &key.keycode, &key.modifiers, &key.character) || !listens())
            return false;
    const auto receive = (keymethod)zgetfn(box, "key"_sym);
    return receive && receive(box, view, key.keycode, key.modifiers, key.character);
}

bool PatcherComponent::keyPressedFromContentComponent(const juce::KeyPress& press) {
    const juce::WeakReference<juce::Component> alive(this);
    const typedkey key = typedkey_from_juce(press);
    if (getLocked() && focused) {
        _jbox* const box = focused;
        object_notify(view, "keymessage_begin"_sym, box);
        // Tested again, since the notice before may have moved the focus or freed this component.
        const bool taken = alive && focused == box && giveKeyToBox(box, key);
        if (!alive)
            return true;
        // The box may have freed itself over the key, in which case the closing notice goes out
        // with null.
        object_notify(view, "keymessage_end"_sym, boxComponentFromBox(box) ? box : nullptr);
        // Ends before heldKeys, so a key that the box took brings no key up later. If this
        // component is gone, true keeps others from handling the key.
        if (taken || !alive)
            return true;
    }
    // While a key repeats, presses come without releases. Replacing the entry leaves one per key,
    // and so one key up.
    std::erase_if(heldKeys, [&](const auto& held) { return held.first == press.getKeyCode(); });
    // The whole key is kept, so that its release carries the same character and modifiers, even if
    // Shift goes up first.
    heldKeys.emplace_back(press.getKeyCode(), key);
    const bool taken =
        zub_unicodekeydown_flags(key.character, key.code, key.modifiers, key.keycode, 0);
    return taken && !(key.modifiers & MODIFIER_COMMAND); // shortcuts work all the same
}

void PatcherComponent::releaseKeys(bool all) {
    std::vector<typedkey> released;
    // Keys leave the list before any release is sent. The loop below uses just the local copies,
    // so it can go on if a receiver frees this component.
    std::erase_if(heldKeys, [&](const auto& held) {
        if (!all && juce::KeyPress::isKeyCurrentlyDown(held.first))
            return false;
        released.push_back(held.second);
        return true;
    });
    for (const typedkey& key : released)
        zub_unicodekeyup(key.character, key.code, key.modifiers, key.keycode);
}
