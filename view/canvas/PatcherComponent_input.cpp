// The mouse on a canvas.
#include "graphics/context.h"
#include "graphics/themecolor.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/jboxview.h"
#include "patcher/boxes/rects.h"
#include "patcher/boxsets/boxesinarea.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/patcher.h"
#include "view/boxes/BoxComponent.h"
#include "view/boxes/BoxScalingComponent.h"
#include "view/boxes/InspectorButtonComponent.h"
#include "view/bubbles/CordProbe.h"
#include "view/bubbles/PointerHints.h"
#include "view/canvas/PatcherComponent.h"
#include "view/canvas/grid.h"
#include "view/canvas/modifiers.h"
#include "view/canvas/objectclue.h"
#include "view/cords/PatchlineBadgeComponent.h"
#include "view/cords/PatchlineComponent.h"
#include "view/gestures/DragCanvas.h"
#include "view/gestures/Marquee.h"
#include "view/gestures/MoveBoxes.h"
#include "view/gestures/MoveSegment.h"
#include "view/gestures/PlayBox.h"
#include "view/gestures/PullCord.h"
#include "view/gestures/ScaleBoxes.h"
#include "view/gestures/SizeBoxes.h"
#include "view/mapping/ParameterMappingOverlay.h"
#include "view/patcherview.h"
#include "view/workof.h"
#include "zub/attr.h"
#include "zub/jbox.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object_attr.h"
#include "zub/preferences.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>
#include <vector>

// Gives its events to the canvas.
class PatcherComponent::Content : public juce::Component {
public:
    explicit Content(PatcherComponent& patcherComponent) : canvas(patcherComponent) {
        // The focus lies here and not on the canvas, so keys arrive in this class and are handed
        // on.
        setWantsKeyboardFocus(true);
    }

    // Its release was lost. A box that was played gets it now, an edit is taken back.
    static void endLostGesture(PatcherComponent& canvas, const juce::MouseEvent& event) {
        // Without a gesture the other branch is taken, where cancelGesture does nothing.
        if (canvas.gesture && !canvas.gesture->isEdit())
            canvas.mouseUp(event, nullptr);
        else
            canvas.cancelGesture();
    }

    void paint(juce::Graphics& g) override {
        g.fillAll(canvas.getCurrentBackgroundColour());
        paint_grid(g, canvas, *this);
    }

    void mouseDown(const juce::MouseEvent& e) override {
        // Every step below can run code that deletes the canvas, and this class holds only a plain
        // reference to it. The weak reference turns null then, so it is asked before each further
        // use.
        const juce::WeakReference<juce::Component> alive(&canvas);
        // A gesture that goes on after its release takes the next press as well, instead of giving
        // way to a new one. After the press it is ended here only if it is still the current one
        // and has had enough.
        if (const auto current = canvas.gesture; current && current->goesOn()) {
            current->press(e);
            if (alive && canvas.gesture == current && !current->goesOn())
                canvas.cancelGesture();
            return;
        }
        // The order matters: what was left over ends first, then typing, then the focus moves.
        // Only then is the target looked up, because each of these may change what lies under the
        // mouse.
        endLostGesture(canvas, e);
        if (alive)
            canvas.endEdit();
        if (alive)
            canvas.grabKeyboardFocus();
        if (alive)
            canvas.press(e, canvas.targetAt(e));
    }
    void mouseDrag(const juce::MouseEvent& e) override {
        canvas.mouseDrag(e, canvas.boxComponentFromBox(canvas.pressed));
    }
    void mouseUp(const juce::MouseEvent& e) override {
        canvas.mouseUp(e, canvas.boxComponentFromBox(canvas.pressed));
    }
    void mouseDoubleClick(const juce::MouseEvent& e) override { canvas.doubleClick(e); }
    void mouseMove(const juce::MouseEvent& e) override { canvas.hover(e); }
    void mouseExit(const juce::MouseEvent& e) override {
        canvas.setHotPort({});
        canvas.setNearLine(nullptr);
        // Going onto the button is itself an exit from this component. If the button were taken
        // away then, it could never be clicked.
        if (canvas.inspectorButton && !canvas.inspectorButton->isMouseOver())
            canvas.offerInspectorButton(nullptr);
        CordProbe::getInstance().show(nullptr);
        PointerHints::getInstance().showBox(nullptr);
        clear_canvasclue();
        // A null box means that the hovered box is left and no other is entered.
        canvas.moveMouseTo(nullptr, e);
    }
    void mouseWheelMove(const juce::MouseEvent& e, const juce::MouseWheelDetails& d) override {
        canvas.wheel(e, d);
    }
    void mouseMagnify(const juce::MouseEvent& e, float factor) override {
        canvas.zoomAt(e, factor);
    }

    bool keyPressed(const juce::KeyPress& key) override {
        return canvas.keyPressedFromContentComponent(key);
    }
    bool keyStateChanged(bool isDown) override {
        // Only releases matter here. The answer false lets the key state go on to the parents.
        if (!isDown)
            canvas.releaseKeys(false);
        return false;
    }
    void focusGained(FocusChangeType cause) override {
        // The window was activated, which doesn't know that text is typed.
        if (BoxComponent* const edited = canvas.getCurrentEditBox();
            edited && edited->isEditing() && cause != focusChangedByMouseClick)
            edited->beginEdit();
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

std::unique_ptr<juce::Component> PatcherComponent::makeContent() {
    return std::make_unique<Content>(*this);
}

// --- Mouse

// Badges are for one cord: while several are selected, they are parts of theirs.
static PatchlineComponent* cord_with_badge_at(PatcherComponent& canvas, juce::Point<int> place) {
    if (canvas.lineselectcount() > 1)
        return nullptr;
    const juce::Component& layer = canvas.getPatchingToolsLayer();
    // Children are ordered from back to front, so counting down finds the topmost badge. One that
    // its cord no longer names as its own is passed over.
    for (int i = layer.getNumChildComponents(); --i >= 0;)
        if (const auto* const badge =
                dynamic_cast<const PatchlineBadgeComponent*>(layer.getChildComponent(i));
            badge && badge->isVisible() && badge->getCord().getBadge() == badge &&
            badge->isHitBy(place))
            return &badge->getCord();
    return nullptr;
}

PatcherComponent::Target PatcherComponent::targetAt(const juce::Component& c,
                                                    juce::Point<float> position) {
    double x, y;
    componentPositionToCanvas(c, position.x, position.y, x, y);
    int32_t kind = 0;
    int64_t index = 0;
    // When boxes are to be played, the patcher's own hit test decides, and neither handles nor
    // cords are looked for.
    if (getLocked() || view->unlockedinteraction) {
        _jbox* box = nullptr;
        jpatcher_hittest(view->patcher, view, &kind, &box, &index, x, y);
        return {box, kind, index};
    }
    // While one edits, boxes that are hidden or let clicks pass are there, too. The margins and
    // ports of a box give way to another that lies under the mouse.
    const juce::Point<int> place = reference.getLocalPoint(&c, position).toInt();
    // Asked first but used only after the boxes, since a port wins over a handle.
    const Target tool = toolAt(place, {x, y});
    std::vector<const juce::Component*> near;
    const double margin = hit_margin(view->patcher);
    // The area is a square around the mouse, so that boxes whose margins reach it are found too.
    // With a margin of 6 and the mouse at 100, 50 it starts at 94, 44 and is 12 wide and high.
    for (_jbox* const box : boxesinarea_find(view->patcher, getPresentation(),
                                             {x - margin, y - margin, 2 * margin, 2 * margin}))
        if (const BoxComponent* const component = boxComponentFromBox(box);
            component && component->isVisible() && component->getBounds().contains(place))
            near.push_back(component);
    Target beside, inside;
    // Goes from the topmost box down and stops when no candidate is left. The area search gives
    // the candidates, the layer gives their order.
    for (int i = boxLayer.getNumChildComponents(); --i >= 0 && !near.empty();) {
        juce::Component* const child = boxLayer.getChildComponent(i);
        // Erasing tells how many were removed: zero means that this child is not one of the
        // candidates.
        if (!std::erase(near, child))
            continue;
        auto* const box = (_jbox*)((BoxComponent*)child)->getObject();
        if (view->patcher->bglocked && box->background)
            continue;
        jbox_hittest(box, view, 0, &kind, &index, x, y);
        if (kind == HIT_NOTHING)
            continue;
        // A box that really holds the point ends the search. One that is hit only at its margin or
        // ports is kept as second choice, and the topmost such box stays. If the margin of box A
        // lies over the inside of box B, B is the target even though A is on top.
        if (jbox_intersectspt(
                box, getPresentation() ? "presentation_rect"_sym : "patching_rect"_sym, {x, y})) {
            inside = {box, kind, index};
            break;
        }
        if (!beside.box)
            beside = {box, kind, index};
    }
    const Target found = inside.box ? inside : beside;
    // Handles beat the inside of a box, but not inlets and outlets, which would be out of reach
    // under the handles of a selected box.
    if (tool.kind && found.kind != HIT_INLET && found.kind != HIT_OUTLET)
        return tool;
    if (found.kind)
        return found;
    PatchlineComponent* const marked = cord_with_badge_at(*this, place);
    PatchlineComponent* const cord = marked ? marked : lineComponentAt(place);
    // Remains -1 if the cord itself is not hit, as may happen when its badge is. pressUnlocked
    // moves no segment then.
    int segment = -1;
    if (!cord)
        return {};
    cord->intersects(PatchlineComponent::getMouseArea(place, getZoomFactor()), &segment);
    return {nullptr, HIT_CORD, segment, cord};
}

// Handles of boxes, then those of cords.
PatcherComponent::Target PatcherComponent::toolAt(juce::Point<int> place, _pt point) const {
    // A copy, with the frame of the selection put last. The loop runs backwards, so that frame is
    // asked before the outlines of groups. It may be null, hence the test of the pointer.
    std::vector<BoxScalingComponent*> frames = groupOutlines;
    frames.push_back(scaling.get());
    for (auto frame = frames.rbegin(); frame != frames.rend(); ++frame) {
        const int handle = *frame && (*frame)->isVisible() && (*frame)->getParentComponent()
                               ? (*frame)->sizingModeForPosition(point.x, point.y)
                               : SIZE_NONE;
        if (handle != SIZE_NONE)
            return {nullptr, HIT_SCALER, handle, nullptr, *frame};
    }
    // The behaviour of the handle goes into the index, where the cursor and the sizing gesture
    // read it.
    for (const auto& [component, handles] : sizers)
        for (const auto& handle : handles)
            if (handle->isHitBy(place))
                return {(_jbox*)handle->getBoxComponent().getObject(), HIT_SIZER,
                        handle->getBehaviour()};
    for (SelectableComponent* const c : lineSelection.getItemArray()) {
        auto* const cord = (PatchlineComponent*)c;
        // A negative answer means that no end was hit. Otherwise the number becomes the index,
        // which pressUnlocked compares with 1 to tell the ends apart.
        const int end = cord->getHandleAt(point);
        if (end >= 0)
            return {nullptr, HIT_CORDEND, end, cord};
    }
    return {};
}

_pt PatcherComponent::pointInBox(_jbox* box, const juce::MouseEvent& event,
                                 juce::Point<float> beyond) const {
    // The offset is added in the units of the component that got the event, before the conversion,
    // so zoom applies to it as well. If the result is 120, 80 on the canvas and the box starts at
    // 100, 50, the box is told 20, 30.
    const juce::Point<float> place = event.position + beyond;
    double x, y;
    componentPositionToCanvas(*event.eventComponent, place.x, place.y, x, y);
    _rect rect{};
    jbox_get_rect_for_view(box, view, &rect);
    return {x - rect.x, y - rect.y};
}

bool PatcherComponent::sendMouse(_jbox* box, symbol* selector, const juce::MouseEvent& event,
                                 juce::Point<float> beyond) {
    typedef void (*mousemethod)(void*, void*, _pt, long);
    const auto receive = (mousemethod)zgetfn(box, selector);
    // Tells the caller that the box has no such method. True means only that it was called, so the
    // box may be gone by then.
    if (!receive)
        return false;
    const WorkOf work(box);
    receive(box, view, pointInBox(box, event, beyond),
            zub_modifiers_from_juce_modifier_keys(event.mods, 0));
    return true;
}

// Each of them may free the box, the view or another listener.
void PatcherComponent::tellListeners(_jbox* box, symbol* selector, const juce::MouseEvent& event,
                                     juce::Point<float> beyond) {
    typedef void (*listenermethod)(void*, void*, void*, _pt, long);
    if (!view->patcher->boxlisteners || !box)
        return;
    // A listener may add or remove others while it runs, so the loop goes over a copy. Before each
    // call the listener is looked up in the real list again, since one that has left may have been
    // freed.
    std::vector<void*> all;
    for (const linklistelem* e = view->patcher->boxlisteners->head; e; e = e->next)
        all.push_back(e->thing);
    const juce::WeakReference<juce::Component> alive(this);
    for (void* listener : all) {
        // Once the box has no component in this view there is nothing left to tell about, and its
        // pointer must not be passed on.
        if (!alive || !boxComponentFromBox(box))
            return;
        // Read anew in each round, as the list itself may go away with its last listener.
        _linklist* const present = view->patcher->boxlisteners;
        if (!present || linklist_objptr2index(present, listener) < 0)
            continue;
        if (const auto hear = (listenermethod)zgetfn(listener, selector))
            hear(listener, view, box, pointInBox(box, event, beyond),
                 zub_modifiers_from_juce_modifier_keys(event.mods, 0));
    }
}

void PatcherComponent::cancelGesture() {
    // The member is emptied before the call. If cancelling leads back here, there is no gesture
    // left and it is not cancelled twice.
    if (const auto ended = std::exchange(gesture, nullptr))
        ended->cancel();
}

bool PatcherComponent::isEditingWithMouse() const {
    return gesture && gesture->isEdit();
}

void PatcherComponent::dropCordInHand() {
    if (gesture && gesture->goesOn())
        cancelGesture();
}

void PatcherComponent::mouseDown(const juce::MouseEvent& event, BoxComponent* component, int kind,
                                 long handle) {
    // This way in is for callers who already know what was hit: they name the part and handle, and
    // no hit test is made.
    const juce::WeakReference<juce::Component> alive(this), there(component);
    cancelGesture();
    // A press in the box that is being typed into leaves its text open.
    if (alive && component != getCurrentEditBox())
        endEdit();
    // A null component is allowed and means no box. Only one that was given and has since died
    // stops the press.
    if (!alive || (component && !there))
        return;
    press(event, {component ? (_jbox*)component->getObject() : nullptr, kind, handle});
}

// What a press without a further meaning is.
class Press : public Gesture {
public:
    using Gesture::Gesture;
    // Not being an edit, it is finished like a normal release when its own release gets lost,
    // instead of being taken back.
    bool isEdit() const override { return false; }
};

// At this place, though the patcher is edited.
static bool takes_clicks(_jbox* box, _patcherview* view, _pt place, long modifiers) {
    typedef long (*wantsmethod)(void*, void*, _pt, long);
    // A box without this method counts as not wanting the click.
    const auto wants = (wantsmethod)zgetfn(box, "wantsunlockedinteraction"_sym);
    return wants && wants(box, view, place, modifiers);
}

void PatcherComponent::press(const juce::MouseEvent& event, const Target& target) {
    PointerHints::getInstance().hide();
    CordProbe::getInstance().show(nullptr);
    _jbox* const box = target.box;
    // The newest hit comes first and the one before it second. After a press on A and then one on
    // B they hold B and A, which doubleClick refuses.
    lastHits[1] = std::exchange(lastHits[0], target.getObject());
    ++pressesSinceGesture;
    const juce::Point<double> place = positionOf(event);
    lastPress = mousePlace = {place.x, place.y};
    mouseMovedSinceKey = true; // a click says where as well
    // Cleared before anything new begins, since otherwise a double click would still go to the box
    // that was played last.
    pressed = nullptr;
    const bool menu = event.mods.isPopupMenu();
    // The middle button drags the canvas in every state, the space bar only while the patcher is
    // unlocked and no menu is asked for.
    if (event.mods.isMiddleButtonDown() ||
        (!getLocked() && !menu && juce::KeyPress::isKeyCurrentlyDown(juce::KeyPress::spaceKey))) {
        begin<DragCanvas>(event);
        return;
    }
    // The contents of a box are played at once. Its body in an unlocked patcher is played only if
    // the box wants clicks at that very place, otherwise the press goes on to editing.
    bool play = target.kind == HIT_CONTENTS;
    if (!play && target.kind == HIT_BOX && !getLocked())
        play = takes_clicks(box, view, pointInBox(box, event),
                            zub_modifiers_from_juce_modifier_keys(event.mods, 0));
    if (play) {
        const juce::WeakReference<juce::Component> there(this);
        const method open = menu ? zgetfn(box, "boxcontextmenu"_sym) : nullptr;
        // Begun before the box's menu opens, because afterwards the canvas may be gone. If the box
        // opens no menu, PlayBox takes over below.
        if (open)
            begin<Press>();
        const bool opened = open && open(box, view); // else it is a click like others
        // The box may have been deleted by its own menu method, so it is looked up again before it
        // is played.
        if (there && !opened && boxComponentFromBox(box))
            begin<PlayBox>(box)->press(event);
        return;
    }
    const juce::WeakReference<juce::Component> alive(this);
    if (!getLocked()) {
        pressUnlocked(event, target);
        if (alive)
            setFocusBox(nullptr); // it was typed into while the patcher is edited
        return;
    }
    // In a locked patcher a press beside the boxes does nothing by itself, yet it needs a gesture,
    // so that its release finds one to finish.
    begin<Press>();
    focusPressed(nullptr);
    if (alive && menu)
        showContextMenu(event, target);
}

void PatcherComponent::pressUnlocked(const juce::MouseEvent& event, const Target& target) {
    constexpr juce::uint32 rest = 300; // on a port, until a click is meant for it
    const juce::WeakReference<juce::Component> alive(this);
    BoxComponent* const component = boxComponentFromBox(target.box);
    // Badges are hit in the coordinates of the reference component, not in those of the canvas.
    const juce::Point<float> place = reference.getLocalPoint(event.eventComponent, event.position);
    const bool badge = target.kind == HIT_CORD && cord_with_badge_at(*this, place.toInt());
    if (event.mods.isPopupMenu() || badge) {
        begin<Press>();
        // Something that is already selected keeps the whole selection, so the menu is for all of
        // it. A badge selects its cord alone, even with Shift. On the empty canvas the selection
        // is dropped first.
        if (component && !component->isSelected())
            selectBox(component, event.mods.isShiftDown());
        else if (badge || (target.cord && !target.cord->isSelected()))
            selectCord(target.cord, event.mods.isShiftDown() && !badge);
        else if (!target.kind)
            deselectAll();
        if (alive)
            showContextMenu(event, target);
        return;
    }
    // It is for the boxes that were selected with it.
    if (target.kind != HIT_SCALER && scaling &&
        scaling->getScaleMode() == BoxScalingComponent::OPEN_SPACE)
        scaling.reset();
    // Each selects after the gesture has begun: whoever hears of it may end the canvas.
    const bool more = event.mods.isShiftDown();
    switch (target.kind) {
    case HIT_INLET:
    case HIT_OUTLET: {
        // The time counts from when the mouse came to the ports of this box. If that was at 1000
        // ms, a press at 1250 has not rested and one at 1300 has.
        const bool rested =
            hot == target.box && juce::Time::getMillisecondCounter() - hotSince >= rest;
        begin<PullCord>(event, target.box, target.index, target.kind == HIT_OUTLET, rested);
        break;
    }
    case HIT_SIZER:
        begin<SizeBoxes>(event, target.box, (int)target.index);
        break;
    case HIT_SCALER:
        begin<ScaleBoxes>(event, target.frame, (int)target.index);
        break;
    case HIT_CORDEND:
        begin<PullCord>(event, (_jpatchline*)target.cord->getObject(), target.index == 1);
        break;
    case HIT_BOX: {
        if (!component)
            break;
        // Asked before the gesture begins. A box that is already selected leaves the selection
        // alone, so that all its boxes move together.
        const bool selects = !component->isSelected();
        const bool copies = event.mods.isAltDown(); // Shift keeps the copy in line then
        begin<MoveBoxes>(event, target.box);
        if (selects)
            selectBox(component, more && !copies);
        break;
    }
    case HIT_CORD:
        // Only an inner segment can be moved. With a trail of 2, index 1 passes, while 0 and 2
        // fall through to the marquee, as does -1. The cord gets selected there all the same.
        if (const auto* const line = (const _jpatchline*)target.cord->getObject();
            target.index > 0 && target.index < line->trail->count) {
            begin<MoveSegment>(event, target.cord, target.index);
            selectCord(target.cord, more);
            break;
        }
        [[fallthrough]];
    default:
        // A plain press on the empty canvas drops the selection before the marquee gathers a new
        // one. With Shift it is kept.
        begin<Marquee>(event);
        if (target.cord)
            selectCord(target.cord, more);
        else if (!more)
            deselectAll();
    }
}

// Both presses must have hit the same thing, with nothing done in between.
void PatcherComponent::doubleClick(const juce::MouseEvent& event) {
    // A played box gets its double click whatever the lock state, before any rule for editing
    // applies.
    if (pressed) {
        sendMouse(pressed, "mousedoubleclick"_sym, event);
        return;
    }
    // Nothing of a patcher in a box lies there: it is the box that was clicked.
    if (view->box && view->around && !lastHits[0] && !lastHits[1] && !event.mods.isPopupMenu() &&
        !event.mods.isMiddleButtonDown()) {
        // The box belongs to the surrounding view, so that canvas sends the message. The place
        // still comes out right, because it is converted from the component that got the event.
        view->around->canvas->sendMouse(view->box, "mousedoubleclick"_sym, event);
        return;
    }
    // For example, two presses on box A with a count of 2 pass, but not if the first hit a cord,
    // or if the count is still 1.
    if (getLocked() || lastHits[0] != lastHits[1] || pressesSinceGesture < 2 ||
        event.mods.isPopupMenu() || event.mods.isMiddleButtonDown())
        return;
    const juce::WeakReference<juce::Component> alive(this);
    // The second press has begun a gesture of its own, such as moving the box. It must be gone
    // before text is typed or a box is made.
    cancelGesture();
    if (!alive)
        return;
    const Target target = targetAt(event);
    if (BoxComponent* const component = boxComponentFromBox(target.box)) {
        // With Command the box gets the double click as if it were played. Otherwise its body
        // opens for typing.
        if (event.mods.isCommandDown())
            sendMouse(target.box, "mousedoubleclick"_sym, event);
        else if (target.kind == HIT_BOX)
            component->beginEdit();
    } else if (!target.kind) {
        // Nothing was hit at all, so a new box is made at the mouse.
        const juce::Point<double> place = positionOf(event);
        newBoxToType({place.x, place.y}, false);
    }
}

void PatcherComponent::mouseDrag(const juce::MouseEvent& event, BoxComponent*) {
    if (const auto current = gesture)
        current->drag(event);
}

void PatcherComponent::mouseUp(const juce::MouseEvent& event, BoxComponent*) {
    const juce::WeakReference<juce::Component> alive(this);
    // Remembered to compare with afterwards, since finishing can begin another gesture.
    const auto ended = gesture;
    if (ended)
        ended->finish(event);
    // The member is cleared only if it still holds the gesture that was finished. One that goes
    // on, like a cord kept in hand, stays and follows the mouse without a button.
    if (!alive || gesture != ended || (ended && ended->goesOn()))
        return;
    gesture = nullptr;
    if (!ended || getLocked())
        return;
    // No move need follow a release, so the highlighted port and the cursor are brought up to date
    // here.
    const Target target = targetAt(event); // something else than before
    setHotPort(target);
    content->setMouseCursor(cursorFor(target));
}

// Boxes that could show a patcher take the mouse only to scroll it.
static bool is_played(_jbox* box) {
    // A box counts as played if it has a mouse method other than the one it shares with boxes that
    // show patchers.
    const method press = zgetfn(box, "mousedown"_sym);
    return press && press != (method)jboxview_mousedown;
}

void PatcherComponent::setMovingBoxes(bool areMoving) {
    // Repeated calls stop here, so listeners get each start and each end once.
    if (movingBoxes == areMoving)
        return;
    movingBoxes = areMoving;
    // This also hides the inspector button, which lives in that layer.
    hideWhenDraggingLayer.setVisible(!areMoving);
    for (SelectableComponent* const c : lineSelection.getItemArray())
        c->repaint(); // plain while boxes move
    triggerHandles();
    if (!areMoving)
        triggerAsyncUpdate();
    const juce::WeakReference<juce::Component> alive(this);
    // Listeners read the selection once, at the end.
    for (symbol* const notice : areMoving ? std::array{"startdrag"_sym, "startmoveboxes"_sym}
                                          : std::array{"endmoveboxes"_sym, "enddrag"_sym})
        if (alive)
            object_notify(view, notice, nullptr);
}

void PatcherComponent::offerPorts(const OfferedPorts* ports) {
    // Withdrawing ports when none are offered costs no repaint. Offering always repaints, even
    // with the same pointer.
    if (!offered && !ports)
        return;
    offered = ports;
    content->repaint();
}

void PatcherComponent::visibleAreaChanged() {
    if (hasSpareRoom)
        triggerAsyncUpdate();
    if (mapping) // scroll bars may have come or gone
        mapping->placeOverVisibleArea();
    content->repaint();
    triggerHandles();
    // The canvas moves under a mouse that stands still, and no drag event tells the gesture so.
    if (const auto current = gesture)
        current->viewMoved();
}

// --- Before a press

// A move without a button ends what was begun with one: its release was lost.
void PatcherComponent::hover(const juce::MouseEvent& event) {
    const juce::WeakReference<juce::Component> alive(this);
    mouseMovedSinceKey = true;
    const juce::Point<double> place = positionOf(event);
    mousePlace = {place.x, place.y};
    if (const auto current = gesture) {
        // Such a gesture has no button held down, so plain moves drive it and nothing below is
        // done for them.
        if (current->goesOn()) {
            current->drag(event);
            return;
        }
        Content::endLostGesture(*this, event);
        if (!alive)
            return;
    }
    const Target target = targetAt(event);
    // What the mouse leaves clears its clue, before the next one writes its own.
    if (target.kind != HIT_CORD)
        setNearLine(nullptr);
    // Done for each target: for one that is no port, this takes the highlight off the last port.
    setHotPort(target);
    if (target.kind == HIT_CORD)
        setNearLine(target.cord);
    // In a locked patcher cords are there for the probe alone.
    const bool plays = getLocked() && !target.kind && CordProbe::isOn();
    CordProbe::getInstance().show(
        plays
            ? lineComponentAt(reference.getLocalPoint(event.eventComponent, event.position).toInt())
            : nearLine);
    if (!target.box || getLocked())
        PointerHints::getInstance().showBox(boxComponentFromBox(target.box));
    offerInspectorButton(target.kind == HIT_BOX ? boxComponentFromBox(target.box) : nullptr);
    if (!getLocked())
        content->setMouseCursor(cursorFor(target));
    // Must come before moveMouseTo, whose listeners may free the box that the target points to.
    write_canvasclue(view, target.kind, target.box,
                     target.cord ? (_jpatchline*)target.cord->getObject() : nullptr, target.index);
    // Only the contents of a box are entered. Over its body or ports the box that was hovered
    // before is left.
    moveMouseTo(target.kind == HIT_CONTENTS ? target.box : nullptr, event);
}

juce::MouseCursor PatcherComponent::cursorFor(const Target& target) const {
    using Cursor = juce::MouseCursor;
    switch (target.kind) {
    case HIT_INLET:
    case HIT_OUTLET:
        return Cursor::CrosshairCursor;
    case HIT_SIZER:
    case HIT_SCALER:
        // For both kinds of handle, targetAt has put the sizing mode into the index.
        return cursorForSizing((int)target.index);
    case HIT_CORD:
    case HIT_CORDEND:
    case HIT_MENUBUTTON:
        return Cursor::PointingHandCursor;
    case HIT_BOX:
        // A click on the only selected box types into it; with this preference, a click on any box.
        return target.box->textfield && ((boxSelection.getNumSelected() == 1 &&
                                          boxComponentFromBox(target.box)->isSelected()) ||
                                         preferences_getlong("selecttextonclick_patching"))
                   ? Cursor::IBeamCursor
                   : Cursor::NormalCursor;
    default:
        return Cursor::NormalCursor;
    }
}

void PatcherComponent::moveMouseTo(_jbox* box, const juce::MouseEvent& event) {
    const juce::WeakReference<juce::Component> alive(this);
    if (box != hovered) {
        // Emptied before anyone is told, so a nested call does not leave the same box twice.
        if (_jbox* const left = std::exchange(hovered, nullptr)) {
            content->setMouseCursor(juce::MouseCursor::NormalCursor);
            if (BoxComponent* const component = boxComponentFromBox(left))
                component->setTouched(false);
            // Listeners hear of it before the box does, here as when entering and moving. As they
            // may delete the box, it is looked up again before its own message.
            tellListeners(left, "boxmouseleave"_sym, event);
            if (!alive || !boxComponentFromBox(left))
                return;
            sendMouse(left, "mouseleave"_sym, event);
        }
        // Leaving may have deleted the new box as well. If it has no component, or there is none
        // to enter, hovered stays null.
        if (!alive || !boxComponentFromBox(box))
            return;
        hovered = box;
        // Shown as touched only where a click would reach a box that does something with it.
        boxComponentFromBox(box)->setTouched(getLocked() && !box->ignoreclick && is_played(box));
        tellListeners(box, "boxmouseenter"_sym, event);
        if (alive && hovered)
            sendMouse(hovered, "mouseenter"_sym, event);
    }
    if (!alive || !hovered)
        return;
    // Runs after an enter too, so a box that was just entered also gets its first move at once.
    tellListeners(hovered, "boxmousemove"_sym, event);
    if (alive && hovered)
        sendMouse(hovered, "mousemove"_sym, event);
}

// Other views may go on showing the box.
void PatcherComponent::leaveHovered() {
    // There is no mouse event to take a place from, so -1, -1 is given, which lies outside the
    // box. Listeners are not told.
    _jbox* const left = std::exchange(hovered, nullptr);
    typedef void (*mousemethod)(void*, void*, _pt, long);
    if (const auto leave = left ? (mousemethod)zgetfn(left, "mouseleave"_sym) : nullptr)
        leave(left, view, {-1, -1}, 0);
}

void PatcherComponent::setNearLine(PatchlineComponent* line) {
    if (line == nearLine)
        return;
    // The old line is told first, so that its leaving cannot undo what the new one shows.
    if (nearLine)
        nearLine->setMouseIsOver(false);
    nearLine = line;
    if (nearLine)
        nearLine->setMouseIsOver(true);
}

void PatcherComponent::setHotPort(const Target& target) {
    const bool outlet = target.kind == HIT_OUTLET;
    _jbox* const box = outlet || target.kind == HIT_INLET ? target.box : nullptr;
    // Looked up from the box, as the component may have gone since the last move. Then there is no
    // highlight to take off.
    BoxComponent* const before = boxComponentFromBox(hot);
    if (before && hot != box)
        before->setHilitedInletOutlet(-1, false);
    // The time starts anew with another box, not with another port. Going from inlet 0 to inlet 1
    // of the same box keeps it running.
    if (hot != box)
        hotSince = juce::Time::getMillisecondCounter();
    hot = box;
    // Set even if the box is the same, since the index may have changed.
    if (BoxComponent* const component = boxComponentFromBox(box))
        component->setHilitedInletOutlet((int)target.index, outlet);
}

// --- Typing

BoxComponent* PatcherComponent::getCurrentEditBox() const {
    return boxComponentFromBox(view->editbox);
}

void PatcherComponent::setCurrentEditBox(BoxComponent* component) {
    auto* const box = component ? (_jbox*)component->getObject() : nullptr;
    // Setting the same box again tells nobody.
    if (view->editbox == box)
        return;
    // Stored before the attributes are touched, so that whoever hears of the change reads the new
    // box. The first notice may end the canvas, hence the test before the second.
    view->editbox = box;
    const juce::WeakReference<juce::Component> alive(this);
    object_attr_touch(view, "editbox"_sym);
    if (alive)
        object_attr_touch(view, "fonttarget"_sym);
}

void PatcherComponent::endEdit() {
    if (BoxComponent* const edited = getCurrentEditBox())
        edited->endEdit();
}

// --- Tools at the mouse

void PatcherComponent::offerInspectorButton(BoxComponent* component) {
    // A button in use stays, whichever box is offered, even none.
    if (inspectorButton && inspectorButton->isInUse())
        return;
    constexpr double least = 30; // a smaller box would have no room left
    auto* const box = component ? (_jbox*)component->getObject() : nullptr;
    // Without a box the rectangle is empty. Its width of 0 makes the test below fail at once,
    // before the null component is used.
    const _rect rect = !box                ? _rect{}
                       : getPresentation() ? box->presentation_rect
                                           : box->patching_rect;
    // A box 29 wide gets no button, one 30 wide may. The box is also asked about the middle of its
    // left edge: if it wants clicks there while unlocked, the button would be in their way.
    const bool wanted = rect.width >= least && !getLocked() && !component->isEditing() &&
                        !takes_clicks(box, view, {0, rect.height / 2}, 0); // it is no edge to edit
    if (inspectorButton && wanted && inspectorButton->getBoxComponent() == component)
        return;
    // The old button goes even when another is wanted, because a button belongs to one component
    // for its whole life.
    inspectorButton = nullptr;
    if (!wanted)
        return;
    inspectorButton = std::make_unique<InspectorButtonComponent>(*this, *component);
    // Added without being made visible; this call alone does not show it.
    hideWhenDraggingLayer.addChildComponent(*inspectorButton);
}

void PatcherComponent::freeInspectorButtonIfSafe(const juce::MouseEvent&) {
    // Offering no component removes the button, unless it is in use.
    offerInspectorButton(nullptr);
}

juce::Colour PatcherComponent::getAssistanceBackgroundColor() const {
    // Looked up in the theme at each call, so no colour is kept that could become stale.
    return juce_color_from_jrgba(theme_color("toolbar_background_active"_sym));
}

juce::Colour PatcherComponent::getAssistanceTextColor() const {
    return juce_color_from_jrgba(theme_color("zubwindow_posttext"_sym));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
