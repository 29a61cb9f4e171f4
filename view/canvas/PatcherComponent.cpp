#include "view/canvas/PatcherComponent.h"

#include "graphics/context.h"
#include "graphics/themecolor.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/jboxview.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/patcher.h"
#include "patcher/stack.h"
#include "ui/frameclue.h"
#include "ui/widgets/EmptyMessage.h"
#include "view/boxcontents/ViewHolderBoxComponent.h"
#include "view/boxes/BoxComponent.h"
#include "view/boxes/BoxGroupComponent.h"
#include "view/boxes/BoxScalingComponent.h"
#include "view/boxes/BoxSizingComponent.h"
#include "view/boxes/InspectorButtonComponent.h"
#include "view/bubbles/PointerHints.h"
#include "view/canvas/PatcherComponentDisableScreen.h"
#include "view/canvas/modifiers.h"
#include "view/cords/PatchlineComponent.h"
#include "view/frame/find.h"
#include "view/gestures/Gesture.h"
#include "view/gestures/MoveBoxes.h"
#include "view/mapping/ParameterMappingOverlay.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/eventcontext.h"
#include "zub/jbox.h"
#include "zub/keys.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <utility>

// --- Life

constexpr int reference_size = 1 << 24;

PatcherComponent::PatcherComponent(_patcherview* patcherview)
    : view(patcherview), content(makeContent()), zoomController(reference), viewport(*this),
      area(ZoomController::origin, ZoomController::origin, 0, 0) {
    content->addAndMakeVisible(reference);
    reference.setBounds(-ZoomController::origin, -ZoomController::origin, reference_size,
                        reference_size);
    for (juce::Component* layer : {&boxLayer, &lineLayer, &toolsLayer, &hideWhenDraggingLayer}) {
        reference.addAndMakeVisible(layer);
        layer->setBounds(reference.getLocalBounds());
    }
    for (juce::Component* layer : std::initializer_list<juce::Component*>{
             &reference, &boxLayer, &lineLayer, &toolsLayer, &hideWhenDraggingLayer}) {
        layer->setInterceptsMouseClicks(false, layer != &lineLayer);
        layer->setPaintingIsUnclipped(true);
    }
    zoomController.ZoomTo(view->zoomfactor);
    viewport.setScrollBarThickness(10);
    for (juce::ScrollBar* const bar :
         {&viewport.getVerticalScrollBar(), &viewport.getHorizontalScrollBar()})
        set_frameclue(*bar, "scrollbar");
    scrollBarsChanged();
    viewport.setViewedComponent(content.get(), false);
    addAndMakeVisible(viewport);

    const _jpatcher* const patcher = view->patcher;
    for (const linklistelem* e = patcher->boxes ? patcher->boxes->head : nullptr; e; e = e->next)
        if (e->thing)
            addBox((_jbox*)e->thing, -1);
    std::vector<_jpatchline*> cords; // the list has the newest first
    for (const linklistelem* e = patcher->lines ? patcher->lines->head : nullptr; e; e = e->next)
        if (e->thing)
            cords.push_back((_jpatchline*)e->thing);
    for (auto line = cords.rbegin(); line != cords.rend(); ++line)
        if ((*line)->box1 && (*line)->box2) // else it is still being pulled, in another view
            addLine(*line);
    backgroundChanged();
    if (void* frozen = nullptr;
        !object_obex_lookup(view->patcher, "frozen"_sym, &frozen) && frozen) {
        frozenScreen = std::make_unique<PatcherComponentDisableScreen>(
            *this, juce_color_from_jrgba(theme_color("patcher_cool_inlet"_sym)).withAlpha(0.15f));
        addAndMakeVisible(*frozenScreen);
    }
    setGreyedOut(object_patcher_outletsdisabled(view->patcher));
    setRecipientComponent(this);
}

// What one can do on a canvas that shows nothing. It lies over the canvas, and belongs to it.
static EmptyMessage* invitation_on(const juce::Component& canvas) {
    for (juce::Component* const child : canvas.getChildren())
        if (auto* const invitation = dynamic_cast<EmptyMessage*>(child))
            return invitation;
    return nullptr;
}

PatcherComponent::~PatcherComponent() {
    delete invitation_on(*this);
    cancelGesture();
    leaveHovered();
    mapping.reset();
    laterHandles.reset();
    toolsLayer.removeAllChildren(); // each handle by itself would look for its place
    boxSelection.deselectAll();
    lineSelection.deselectAll();
    viewport.setViewedComponent(nullptr, false);
    while (!groupOutlines.empty())
        boxgroupcomponent_free(groupOutlines.back());
    scaling.reset();
    laterHandles.reset();
    sizers.clear();
    for (juce::Component* const layer : {&lineLayer, &boxLayer})
        layer->removeAllChildren(); // from the last on: each by itself would look for its place
    lines.clear();
    std::exchange(boxes, {}); // what they contain may ask for its box while it goes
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
    if (view->box)
        jpatcher_bgcolor_override(view->patcher, &color);
    return juce_color_from_jrgba(color);
}

void PatcherComponent::backgroundChanged() {
    content->setOpaque(getCurrentBackgroundColour().isOpaque());
    if (greyScreen)
        greyScreen->setColour(getCurrentBackgroundColour().withAlpha(0.6f));
    repaint();
}

// Clicks pass: one repairs the patcher first.
void PatcherComponent::setGreyedOut(bool grey) {
    if (grey == (greyScreen != nullptr))
        return;
    greyScreen = nullptr;
    if (!grey)
        return;
    greyScreen = std::make_unique<PatcherComponentDisableScreen>(
        *this, getCurrentBackgroundColour().withAlpha(0.6f));
    greyScreen->setInterceptsMouseClicks(false, false);
    addAndMakeVisible(*greyScreen);
}

void PatcherComponent::modeChanged() {
    // The focus goes a little later: what the box does then may free the view that is changing.
    if (focused)
        juce::MessageManager::callAsync(
            [canvas = SafePointer<PatcherComponent>(this), box = focused] {
                if (canvas && canvas->focused == box)
                    canvas->setFocusBox(nullptr);
            });
    setHotPort({});
    setNearLine(nullptr);
    for (const auto& [box, component] : boxes) {
        component->setVisible(isShown((_jbox*)box));
        component->textfieldChanged();
    }
    for (const auto& [line, component] : lines)
        component->setVisible(isShown((_jpatchline*)line));
    viewport.notifyLocked();
    find_updatelater(view);
    offerInspectorButton(nullptr);
    backgroundChanged();
    object_method(view, "updatefind"_sym); // which finds what is seen
    // Last: whoever hears of these may free boxes, or the view.
    const juce::WeakReference<juce::Component> alive(this);
    if (isEditingWithMouse())
        cancelGesture();
    if (alive)
        contentBoundsChanged();
    if (!alive)
        return;
    std::vector<symbol*> before;
    if (getLocked() && selectedWhenLocked.empty())
        for (const _jbox* box : getSelection())
            before.push_back(box->id);
    boxSelection.updateSelectionForView();
    if (alive)
        lineSelection.updateSelectionForView();
    if (!alive)
        return;
    sizers.clear();
    scaling.reset();
    triggerHandles();
    if (getLocked() && !before.empty())
        selectedWhenLocked = std::move(before);
    else if (!getLocked() && !selectedWhenLocked.empty()) {
        getProperties().set(selected_by_unlocking, true);
        selectIds(std::exchange(selectedWhenLocked, {}));
    }
}

void PatcherComponent::scrollBarsChanged() {
    constexpr long always = 1; // else when there is something to scroll to
    scrollBarsStay = object_attr_getlong("zub"_sym->thing, "scrollbarmode"_sym) == always;
    viewport.getVerticalScrollBar().setAutoHide(!scrollBarsStay);
    viewport.getHorizontalScrollBar().setAutoHide(!scrollBarsStay);
    contentBoundsChanged();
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
    return reference.localPointToGlobal(zoomController.canvasToWorld(cx, cy));
}

juce::Point<double> PatcherComponent::positionOf(const juce::MouseEvent& event) const {
    return zoomController.componentPositionToCanvas(*event.eventComponent, event.position);
}

juce::Point<double> PatcherComponent::screenToCanvas(int x, int y) {
    return zoomController.worldToCanvas(
        reference.getLocalPoint(nullptr, juce::Point<int>(x, y)).toFloat());
}

_rect PatcherComponent::getVisibleCanvasRect() {
    double x, y;
    worldToCanvas(area.getX() + viewport.getViewPositionX(),
                  area.getY() + viewport.getViewPositionY(), x, y);
    const double zoom = getZoomFactor();
    return {x, y, viewport.getMaximumVisibleWidth() / zoom,
            viewport.getMaximumVisibleHeight() / zoom};
}

// --- How far the view scrolls

// How many pixels of the view the bars above have taken while it was seen. The frame writes them
// down as the height of a span without a width.
static int covered_height(const _patcherview* view) {
    const _rect& span = view->minimumviewspan;
    return view->box || span.width > 0 ? 0 : (int)span.height;
}

constexpr int room = 20; // beyond the outermost box, once one has to scroll

juce::Rectangle<int> PatcherComponent::contentArea() const {
    const juce::Point<int> origin = zoomController.getOrigin();
    juce::Rectangle<int> used;
    for (const auto& [box, component] : boxes)
        if (component->isVisible())
            used = used.getUnion(component->getComponentBounds());    // where it may still be going
    for (const juce::Component* const cord : lineLayer.getChildren()) // in a row, unlike `lines`
        if (cord->isVisible() && !used.contains(cord->getBounds()) &&
            !static_cast<const PatchlineComponent*>(cord)->swings()) // it comes back to its place
            used = used.getUnion(cord->getBounds());
    const _rect& span = view->minimumviewspan;
    if (span.width > 0)
        used = used.getUnion(
            {zoomController.canvasToWorld(span.x, span.y),
             zoomController.canvasToWorld(span.x + span.width, span.y + span.height)});
    if (used.isEmpty())
        used = {origin.x, origin.y, 1, 1};
    const int margin = juce::roundToInt(BoxComponent::getMargin() * getZoomFactor());
    const int left = used.getX() + margin < origin.x ? used.getX() - room : origin.x;
    const int top = used.getY() + margin < origin.y ? used.getY() - room : origin.y;
    int width = viewport.getWidth(), height = viewport.getHeight() + covered_height(view);
    const int bar = viewport.getScrollBarThickness();
    const bool tall = used.getBottom() - top > height;
    const bool wide = used.getRight() - left >
                      width - ((tall || scrollBarsStay) && view->enablevscroll ? bar : 0);
    if ((wide || scrollBarsStay) && view->enablehscroll)
        height -= bar;
    if ((used.getBottom() - top > height || scrollBarsStay) && view->enablevscroll)
        width -= bar;
    return {left, top, std::max(width, used.getRight() - left + (wide ? room : 0)),
            std::max(height, used.getBottom() - top + (tall ? room : 0))};
}

// What bars above cover needs no scroll bar: the wheel brings it back.
static void choose_scrollbars(const _patcherview* view, juce::Viewport& viewport, bool stay,
                              juce::Rectangle<int> wanted) {
    const int covered = covered_height(view);
    const bool wide = view->enablehscroll && wanted.getWidth() > viewport.getWidth();
    const int height =
        viewport.getHeight() + covered - (wide ? viewport.getScrollBarThickness() : 0);
    const bool onlyCovered = covered > 0 && !stay && wanted.getHeight() <= height;
    viewport.setScrollBarsShown(view->enablevscroll && !onlyCovered, view->enablehscroll != 0,
                                view->enablevscroll && onlyCovered, false);
}

static void invite(juce::Component& canvas, const char* text) {
    EmptyMessage* invitation = invitation_on(canvas);
    if (!invitation)
        canvas.addAndMakeVisible(invitation = new EmptyMessage);
    invitation->setText(juce::String::fromUTF8(str_tr(text)));
    invitation->setBounds(canvas.getLocalBounds());
    invitation->toFront(false);
}

void PatcherComponent::contentBoundsChanged(bool staying) {
    if (staying && std::exchange(searches, 0) >= mostSearches)
        staying = false; // as for each of the searches that were left out
    // Only where the user builds.
    const bool presented = getPresentation() && !boxes.empty();
    if (view->box || view->owner || view->patcher->noedit || (getLocked() && !presented) ||
        std::any_of(boxes.begin(), boxes.end(), [](auto& b) { return b.second->isVisible(); }))
        delete invitation_on(*this);
    else
        invite(*this, presented
                          ? "Nothing is in the presentation yet. Select objects and add them to it."
                          : "Double-click anywhere to add an object.");
    juce::Rectangle<int> wanted = contentArea();
    const juce::Rectangle<int> needed = wanted;
    if (staying && !boxes.empty() && !viewport.getViewArea().isEmpty())
        wanted = wanted.getUnion(viewport.getViewArea() + area.getPosition());
    hasSpareRoom = wanted != needed;
    scrollOver(wanted);
}

void PatcherComponent::scrollOver(juce::Rectangle<int> wanted) {
    if (wanted.getX() < 0 || wanted.getY() < 0) {
        const juce::Point<int> more(std::max(0, -wanted.getX()), std::max(0, -wanted.getY()));
        zoomController.moveOrigin(more);
        area += more;
        wanted += more;
        reference.setTopLeftPosition(-area.getX(), -area.getY());
    }
    choose_scrollbars(view, viewport, scrollBarsStay, wanted);
    if (wanted == area && !content->getBounds().isEmpty())
        return;
    // What is seen stays in place when the area grows to the left or upwards.
    const juce::Point<int> moved = area.getPosition() - wanted.getPosition();
    const juce::Point<int> seen = viewport.getViewPosition() + moved;
    const juce::Point<int> target(viewport.getViewPositionX() + moved.x,
                                  viewport.getViewPositionY() + moved.y);
    area = wanted;
    reference.setTopLeftPosition(-area.getX(), -area.getY());
    content->setSize(area.getWidth(), area.getHeight());
    if (moved != juce::Point<int>()) {
        viewport.juce::Viewport::setViewPosition(seen);
        viewport.setViewPosition(target.x, target.y); // while it scrolls there
    }
    viewport.constrainVisibleArea();
}

// When there are many, the area only grows, and all are looked at once in the end.
void PatcherComponent::makeRoomFor(const BoxComponent& component) {
    const int margin = component.getMarginForScreen();
    const juce::Rectangle<int> needed =
        component.getBounds().withTrimmedLeft(margin).withTrimmedTop(margin);
    if (area.contains(needed))
        return;
    if (movingBoxes || searches >= mostSearches) { // it must not run away from the mouse
        juce::Rectangle<int> wanted = area.getUnion(component.getBounds().expanded(room));
        if (needed.getX() >= area.getX())
            wanted.setLeft(area.getX());
        if (needed.getY() >= area.getY())
            wanted.setTop(area.getY());
        scrollOver(wanted);
    } else {
        ++searches;
        contentBoundsChanged();
    }
    if (!movingBoxes)
        triggerAsyncUpdate();
}

void PatcherComponent::sizeToView() {
    setSize(juce::roundToInt(view->rect.width), juce::roundToInt(view->rect.height));
}

void PatcherComponent::setMapping(symbol* type, juce::Colour colour) {
    const juce::WeakReference<juce::Component> alive(this);
    if (type && isEditingWithMouse())
        cancelGesture();
    if (alive && type)
        endEdit();
    if (!alive)
        return;
    mapping.reset();
    if (type)
        mapping = std::make_unique<ParameterMappingOverlay>(*this, type, colour);
}

void PatcherComponent::resized() {
    viewport.setBounds(getLocalBounds());
    if (mapping)
        mapping->placeOverVisibleArea();
    contentBoundsChanged();
    object_attr_touch(view, "rect"_sym);
}

// --- Boxes and cords

BoxComponent* PatcherComponent::boxComponentFromBox(const void* box) const {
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
    const juce::Array<juce::Component*>& cords = lineLayer.getChildren();
    for (int i = cords.size(); --i >= 0;) {
        auto* const cord = (PatchlineComponent*)cords.getUnchecked(i);
        if (cord->getBounds().intersects(area) && cord->isVisible() &&
            cord->intersects(area, nullptr))
            return cord;
    }
    return nullptr;
}

// That of the next box above it which has one, or null.
static BoxComponent* component_above(const PatcherComponent& canvas, const _jbox* box) {
    BoxComponent* above = nullptr;
    while (!above && (box = box_above(canvas.getPatcher(), box)))
        above = canvas.boxComponentFromBox(box);
    return above;
}

void PatcherComponent::joinAreas() {
    if (++changedAreas % manyAreas == 0)
        content->repaint();
}

void PatcherComponent::addBox(_jbox* box, int position) {
    std::unique_ptr<BoxComponent>& component = boxes[box];
    if (component)
        return;
    joinAreas();
    if (jboxview_display_containingview(box))
        component = std::make_unique<ViewHolderBoxComponent>(*this, box);
    else
        component = std::make_unique<BoxComponent>(*this, box);
    boxLayer.addChildComponent(component.get(), position);
    component->setVisible(isShown(box));
    component->updateComponentBounds();
    component->textfieldChanged();
    if (component->isVisible())
        delete invitation_on(*this);
}

bool PatcherComponent::isShown(const _jbox* box) const {
    return !(box->hidden && getLocked()) && (box->presentation || !getPresentation());
}

void PatcherComponent::placeInStack(_jbox* box) {
    BoxComponent* const component = boxComponentFromBox(box);
    if (!component || !view->patcher->boxes)
        return;
    if (BoxComponent* const above = component_above(*this, box))
        component->toBehind(above);
    else
        component->toFront(false);
}

// As all boxes of the patcher lie. The framework walks through the layer for each one that it
// moves, so the most that lie in the right order already stay, and the others are put between them.
void PatcherComponent::restack() {
    std::vector<BoxComponent*> wanted; // from the bottom up
    for (_jbox* const box : stack_of(view->patcher))
        if (BoxComponent* const component = boxComponentFromBox(box))
            wanted.push_back(component);
    std::unordered_map<const juce::Component*, int> numbers;
    numbers.reserve(wanted.size());
    for (const juce::Component* const c : boxLayer.getChildren())
        numbers.emplace(c, (int)numbers.size());
    std::vector<int> places; // where each lies now: most lie beside the one before
    for (int next = 0; const juce::Component* const c : wanted) {
        if (boxLayer.getChildComponent(next) != c)
            next = numbers[c];
        places.push_back(next++);
    }
    constexpr size_t none = (size_t)-1;
    std::vector<size_t> ends; // of the runs that rise, by their length: the lowest possible
    std::vector<size_t> below(wanted.size(), none);
    for (size_t i = 0; i < wanted.size(); ++i) {
        const auto end =
            std::lower_bound(ends.begin(), ends.end(), places[i],
                             [&](size_t other, int place) { return places[other] < place; });
        below[i] = end == ends.begin() ? none : end[-1];
        if (end == ends.end())
            ends.push_back(i);
        else
            *end = i;
    }
    size_t stays = ends.empty() ? none : ends.back();
    for (size_t i = wanted.size(); i-- > 0;)
        if (i == stays)
            stays = below[i];
        else if (i + 1 < wanted.size())
            wanted[i]->toBehind(wanted[i + 1]);
        else
            wanted[i]->toFront(false);
}

void PatcherComponent::removeBox(_jbox* box) {
    for (_jbox** kept : {&pressed, &hovered, &focused, &hot, &individual})
        if (*kept == box)
            *kept = nullptr;
    receiverIsGone(box);
    if (mapping)
        mapping->forget(box);
    if (view->editbox == box)
        view->editbox = nullptr;
    if (gesture)
        gesture->forget(box);
    BoxComponent* const component = boxComponentFromBox(box);
    if (!component)
        return;
    joinAreas();
    const juce::WeakReference<juce::Component> alive(this);
    boxSelection.deselect(component);
    if (!alive)
        return;
    freeBoxSizingComponentsForBoxComponent(component);
    if (scaling)
        scaling->forget(box);
    for (BoxScalingComponent* const outline : groupOutlines)
        outline->forget(box);
    // For the picture the box paints once more, which it can while the patcher still lists it. Of a
    // box that reaches far beyond what is seen there is none: it could be of any size.
    const juce::Rectangle<int> seen = viewport.getViewArea() + area.getPosition();
    if (s_boxfadetime > 0 && component->hasPainted() && component->isShowing() &&
        !component->getContainedComponent() && // it reads what has gone
        seen.intersects(component->getBounds()) &&
        seen.expanded(seen.getWidth(), seen.getHeight()).contains(component->getBounds()) &&
        jpatcher_getboxfromid(view->patcher, box->id) == box)
        juce::Desktop::getInstance().getAnimator().fadeOut(component, s_boxfadetime);
    triggerAsyncUpdate();
    const auto gone = boxes.extract(box);
    if (gone && !component->getContainedComponent())
        boxLayer.takeOut(*component);
}

void PatcherComponent::remakeBox(_jbox* box) {
    BoxComponent* const before = boxComponentFromBox(box);
    if (before->doesDisplayPatcherView() == (jboxview_display_containingview(box) != 0))
        return;
    const juce::WeakReference<juce::Component> alive(this);
    if (gesture)
        gesture->forget(box); // which may hold the component
    if (!alive || boxComponentFromBox(box) != before)
        return;
    const bool selected = before->isSelected();
    if (selected)
        boxSelection.deselect(before);
    if (!alive || boxComponentFromBox(box) != before)
        return;
    freeBoxSizingComponentsForBoxComponent(before);
    { const auto gone = boxes.extract(box); }
    if (!alive)
        return;
    addBox(box, boxLayer.placeOf(component_above(*this, box)));
    if (selected)
        boxSelection.addToSelection({boxComponentFromBox(box)});
    if (alive && boxComponentFromBox(box))
        object_method(box, "internalnewpatcherview"_sym, view);
}

std::vector<_jbox*> PatcherComponent::getBoxesWithViews() const {
    std::vector<_jbox*> found;
    for (juce::Component* const child : boxLayer.getChildren())
        if (const auto* const c = dynamic_cast<BoxComponent*>(child);
            c && c->doesDisplayPatcherView())
            found.push_back((_jbox*)((BoxComponent*)child)->getObject());
    return found;
}

void PatcherComponent::addLine(_jpatchline* line) {
    std::unique_ptr<PatchlineComponent>& component = lines[line];
    if (component)
        return;
    joinAreas();
    component = std::make_unique<PatchlineComponent>(*this, line);
    lineLayer.addChildComponent(component.get());
    component->setVisible(isShown(line));
    repaintEnds(line);
}

// Ports with a cord look different.
void PatcherComponent::repaintEnds(const _jpatchline* line) {
    for (const void* box : {(const void*)line->box1, (const void*)line->box2})
        if (BoxComponent* const component = boxComponentFromBox(box))
            component->repaint();
}

bool PatcherComponent::isShown(const _jpatchline* line) const {
    return !getPresentation() && !(line->hidden && getLocked()) && line != unseen;
}

// A cord with a loose end belongs to the view in which it is pulled.
static bool is_whole(const _jpatchline* line) {
    return line->box1 && line->box2;
}

void PatcherComponent::showCord(_jpatchline* line) {
    addLine(line);
    lineComponentFromLine(line)->toFront(false);
}

void PatcherComponent::setUnseenCord(_jpatchline* line) {
    const _jpatchline* const before = std::exchange(unseen, line);
    for (const _jpatchline* changed : {before, unseen})
        if (PatchlineComponent* const component = lineComponentFromLine(changed))
            component->setVisible(isShown(changed));
}

void PatcherComponent::removeLine(_jpatchline* line) {
    PatchlineComponent* const component = lineComponentFromLine(line);
    if (!component)
        return;
    joinAreas();
    const juce::WeakReference<juce::Component> alive(this);
    lineSelection.deselect(component);
    if (!alive)
        return;
    lineLayer.takeOut(*component);
    lines.erase(line);
    repaintEnds(line);
}

void PatcherComponent::notifyPatchlineComponentIsAboutToDie(PatchlineComponent* c,
                                                            _jpatchline* line) {
    if (gesture)
        gesture->forget(line);
    if (unseen == line)
        unseen = nullptr;
    const juce::WeakReference<juce::Component> alive(this);
    lineSelection.deselect(c);
    if (alive && nearLine == c)
        nearLine = nullptr;
}

// --- Notices of the patcher

// What lies in a locked background can't be selected. Nor does it stay so: keys would move it.
static void leave_locked_background(PatcherComponent& canvas) {
    const std::vector<_jbox*> selected = canvas.getSelection();
    std::vector<atom> others;
    for (_jbox* const box : selected)
        if (!box->background)
            atom_setobj(&others.emplace_back(), box);
    if (jpatcher_get_bglocked(canvas.getPatcher()) && others.size() < selected.size())
        canvas.setSelectedBoxes((long)others.size(), others.data());
}

void PatcherComponent::patchernotify(symbol* what) {
    if (what == "editended"_sym) // what was found may be gone, or back
        object_method(view, "updatefind"_sym);
    if (what == "redraw"_sym || what == "snaptogrid"_sym) // the grid may have another size
        repaint();
    else if (what == "editended"_sym)
        editEnded();
    else if (what == "zorder"_sym)
        restack();
    else if (what == "bgcolor"_sym || what == "locked_bgcolor"_sym || what == "bglocked"_sym)
        backgroundChanged();
    else if (what == "enablehscroll"_sym || what == "enablevscroll"_sym)
        scrollBarsChanged();
    if (what == "bglocked"_sym) // whoever hears of the selection may free the view
        leave_locked_background(*this);
}

void PatcherComponent::boxnotify(symbol* what, _jbox* box) {
    if (what == "newobject"_sym) {
        addBox(box, boxLayer.placeOf(component_above(*this, box)));
        makeRoomFor(*boxComponentFromBox(box));
        return;
    }
    if (what == "free"_sym) {
        removeBox(box);
        return;
    }
    BoxComponent* const component = boxComponentFromBox(box);
    if (!component)
        return;
    if (mapping && what != "redraw"_sym && what != "redrawcontents"_sym)
        mapping->repaint(); // the names of sources lie beside small boxes
    if (what == "redraw"_sym) {
        component->repaint();
    } else if (what == "redrawcontents"_sym) {
        component->repaintContents();
    } else if (what == "patching_rect"_sym || what == "presentation_rect"_sym) {
        if ((what == "presentation_rect"_sym) == getPresentation()) {
            const bool wasOutermost = !area.reduced(room).contains(component->getComponentBounds());
            component->updateComponentBounds();
            makeRoomFor(*component);
            if (wasOutermost && !movingBoxes)
                triggerAsyncUpdate();
        }
        if (movingBoxes) // then the outlines of groups follow at the end
            return;
        if (scaling && component->isSelected()) // keys, commands and scripts move them, too
            triggerHandles();
        object_notify(box, "moved_or_resized"_sym, view);
    } else if (what == "freecontainedview"_sym) {
        jboxview_freepatcherview(box, view);
    } else if (what == "rebuildcontainedview"_sym) {
        if (component->doesDisplayPatcherView())
            object_method(box, "internalnewpatcherview"_sym, view);
        else
            remakeBox(box);
    } else if (what == "viewvisibilitychanged"_sym) {
        remakeBox(box);
    } else if (what == "offset"_sym) {
        if (component->doesDisplayPatcherView())
            ((ViewHolderBoxComponent*)component)->offsetChanged();
    } else if (what == "presentation"_sym || what == "hidden"_sym) {
        component->setVisible(isShown(box));
        component->updateComponentBounds();
        if (component->isVisible())
            makeRoomFor(*component);
        triggerAsyncUpdate(); // once for all that come and go
        if (!component->isVisible())
            boxSelection.deselect(component);
    } else if (what == "zorder"_sym) {
        placeInStack(box);
    } else if (what == "grabfocus"_sym) {
        const juce::WeakReference<juce::Component> alive(this);
        grabKeyboardFocus();
        if (alive)
            setFocusBox(box);
    } else if (what == "showcaption"_sym) {
        if (component->isShowing())
            PointerHints::getInstance().showCaption(*component);
    } else if (what == "hidecaption"_sym) {
        PointerHints::forget(component);
    } else if (what == "background"_sym) {
        if (box->background && view->patcher->bglocked)
            boxSelection.deselect(component);
    } else if (what != "varname_set"_sym && what != "varname_unset"_sym) {
        component->textfieldChanged(); // its looks, its text or its ports
        component->repaint();
    }
}

void PatcherComponent::linenotify(symbol* what, _jpatchline* line) {
    if (what == "free"_sym) {
        removeLine(line);
        return;
    }
    if (is_whole(line))
        addLine(line); // unless it is there
    PatchlineComponent* const component = lineComponentFromLine(line);
    if (!component)
        return;
    if (what == "linechanged"_sym || what == "hidden"_sym || what == "color"_sym) {
        component->setVisible(isShown(line));
        component->notify_linechanged();
    } else if (what == "addwiretap"_sym || what == "removewiretap"_sym) {
        component->updateBadge();
    } else if (what == "pulsate"_sym) {
        component->updatePulsation();
    } else if (what == "watchpoint_gotmessage"_sym) {
        component->watchpointGotMessage();
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
