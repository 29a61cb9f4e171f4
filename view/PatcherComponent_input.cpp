// The mouse and the keys of a canvas.
#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/jboxview.h"
#include "patcher/patcher.h"
#include "view/BoxComponent.h"
#include "view/PatcherComponent.h"
#include "view/PatchlineComponent.h"
#include "view/gestures/PlayBox.h"
#include "view/modifiers.h"
#include "view/patcherview.h"
#include "view/themecolor.h"
#include "zub/jbox.h"
#include "zub/keys.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

// Gives its events to the canvas.
class PatcherComponent::Content : public juce::Component {
public:
    explicit Content(PatcherComponent& patcherComponent) : canvas(patcherComponent) {
        // Without this JUCE gives the component no keyboard focus, and neither `keyPressed` nor
        // `focusLost` would be called.
        setWantsKeyboardFocus(true);
    }

    void paint(juce::Graphics& g) override {
        g.fillAll(canvas.getCurrentBackgroundColour());
        // The grid shows only while one edits, and from half size up. At 0.5 a grid of 16 puts
        // dots 8 pixels apart; below that they would crowd together.
        if (canvas.view->gridvisible && !canvas.getLocked() && canvas.getZoomFactor() >= 0.5)
            paintGrid(g);
    }

    void mouseDown(const juce::MouseEvent& e) override {
        // Taking the focus can run the focus methods of boxes, and these may delete the canvas and
        // this component with it. Only the local `alive` may be read until it has been tested.
        const juce::WeakReference<juce::Component> alive(&canvas);
        canvas.grabKeyboardFocus();
        if (!alive)
            return;
        // Looked up after the focus has moved, since a box found earlier might be gone by now.
        const Target target = canvas.targetAt(e);
        canvas.mouseDown(e, canvas.boxComponentFromBox(target.box), target.kind, target.index);
    }
    void mouseDrag(const juce::MouseEvent& e) override {
        // A drag belongs to the box that was pressed, wherever the mouse is now. The lookup gives
        // null when there is none.
        canvas.mouseDrag(e, canvas.boxComponentFromBox(canvas.pressed));
    }
    void mouseUp(const juce::MouseEvent& e) override {
        canvas.mouseUp(e, canvas.boxComponentFromBox(canvas.pressed));
    }
    void mouseDoubleClick(const juce::MouseEvent& e) override {
        // `mouseDown` clears `pressed` first, so when the second click selects or deselects
        // something, no box gets the double click.
        if (canvas.pressed)
            canvas.sendMouse(canvas.pressed, "mousedoubleclick"_sym, e);
    }
    void mouseMove(const juce::MouseEvent& e) override {
        const Target target = canvas.targetAt(e);
        canvas.setHotPort(target);
        canvas.updateNearLine(e, target);
        // Comes last because the boxes and listeners it calls may delete the canvas. Over a margin
        // or a port the mouse counts as being on no box, so the box hears that it left.
        canvas.moveMouseTo(target.kind == HIT_CONTENTS ? target.box : nullptr, e);
    }
    void mouseExit(const juce::MouseEvent& e) override {
        // An empty target names no port, so the mark on the last one goes.
        canvas.setHotPort({});
        canvas.setNearLine(nullptr);
        canvas.moveMouseTo(nullptr, e);
    }
    void mouseWheelMove(const juce::MouseEvent& e, const juce::MouseWheelDetails& wheel) override;

    bool keyPressed(const juce::KeyPress& key) override {
        return canvas.keyPressedFromContentComponent(key);
    }
    bool keyStateChanged(bool isDown) override {
        // JUCE doesn't say which key went up, so `releaseKeys` asks for each held key whether it
        // is still down.
        if (!isDown)
            canvas.releaseKeys(false);
        // False lets the parent components hear of the change, too.
        return false;
    }
    void focusLost(FocusChangeType) override {
        // `setFocusBox` calls the box's "focuslost" method, which may delete the canvas.
        const juce::WeakReference<juce::Component> alive(&canvas);
        canvas.setFocusBox(nullptr);
        if (alive)
            canvas.releaseKeys(true); // nobody tells when they really are
    }

private:
    void paintGrid(juce::Graphics& g);

    PatcherComponent& canvas;
};

// A dot at each crossing, never smaller than a pixel of the screen.
void PatcherComponent::Content::paintGrid(juce::Graphics& g) {
    const double* const step = canvas.view->patcher->gridsize;
    const ZoomController& zoom = canvas.zoomController;
    // Grown by two pixels so that a dot whose crossing lies just outside the clip still paints the
    // part that reaches in.
    const juce::Rectangle<int> clip = g.getClipBounds().expanded(2);
    const juce::Point<double> first =
        zoom.componentPositionToCanvas(*this, clip.getTopLeft().toFloat());
    const juce::Point<double> last =
        zoom.componentPositionToCanvas(*this, clip.getBottomRight().toFloat());
    // On a screen with two physical pixels per unit `pixel` is 0.5, so at zoom 0.5 a dot is 0.65
    // wide. With one pixel per unit 0.65 would be too small, and the dot is 1 wide.
    const float pixel = 1 / g.getInternalContext().getPhysicalPixelScaleFactor();
    const float size = std::max(pixel, 1.3f * (float)canvas.getZoomFactor());
    std::vector<float> columns;
    // Starts at the first multiple of the step that isn't left of the clip: with a step of 15, 20
    // gives 30 and -7 gives 0. The positions are worked out once and serve every row.
    for (double x = std::ceil(first.x / step[0]) * step[0]; x <= last.x; x += step[0])
        columns.push_back((float)zoom.canvasToComponentPosition(*this, x, 0).x);
    juce::RectangleList<float> dots;
    dots.ensureStorageAllocated((int)columns.size());
    g.setColour(juce_color_from_jrgba(theme_color("inspector_headerline"_sym)));
    for (double y = std::ceil(first.y / step[1]) * step[1]; y <= last.y; y += step[1]) {
        const auto row = (float)zoom.canvasToComponentPosition(*this, 0, y).y;
        // One list is filled again for each row and painted in one call. The added 0.5 centres a
        // dot on the middle of its pixel: a column at 30 with size 1 covers exactly 30 to 31.
        dots.clear();
        for (const float column : columns)
            dots.addWithoutMerging({column - size / 2 + 0.5f, row - size / 2 + 0.5f, size, size});
        g.fillRectList(dots);
    }
}

void PatcherComponent::Content::mouseWheelMove(const juce::MouseEvent& e,
                                               const juce::MouseWheelDetails& wheel) {
    // `zgetfn` gives an untyped pointer. The cast matters because the point and the doubles must
    // be passed as the box's method expects them.
    typedef void (*wheelmethod)(void*, void*, _pt, long, double, double);
    const Target target = canvas.targetAt(e);
    // "mousewheeldirect" goes before "mousewheel". It gets pointers to JUCE's own event and wheel
    // details, which are good only during the call; the other gets a point in the box, modifiers
    // and two deltas.
    if (const method direct =
            target.kind == HIT_CONTENTS ? zgetfn(target.box, "mousewheeldirect"_sym) : nullptr) {
        direct(target.box, canvas.view, &e, &wheel);
        return;
    }
    const auto turn =
        target.kind == HIT_CONTENTS ? (wheelmethod)zgetfn(target.box, "mousewheel"_sym) : nullptr;
    if (!turn) {
        // The base class passes the event on to the parent component.
        juce::Component::mouseWheelMove(e, wheel); // the viewport scrolls
        return;
    }
    turn(target.box, canvas.view, canvas.pointInBox(target.box, e),
         zub_modifiers_from_juce_modifier_keys(e.mods, 0), wheel.deltaX, wheel.deltaY);
}

std::unique_ptr<juce::Component> PatcherComponent::makeContent() {
    return std::make_unique<Content>(*this);
}

// --- Mouse

PatcherComponent::Target PatcherComponent::targetAt(const juce::Component& c,
                                                    juce::Point<float> position) {
    double x, y;
    componentPositionToCanvas(c, position.x, position.y, x, y);
    int32_t kind = 0;
    int64_t index = 0;
    // A locked patcher, or an unlocked one that allows interaction, leaves the search to
    // `jpatcher_hittest`. Otherwise the components of the box layer are searched here.
    if (getLocked() || view->unlockedinteraction) {
        _jbox* box = nullptr;
        jpatcher_hittest(view->patcher, view, &kind, &box, &index, x, y);
        return {box, kind, index};
    }
    // While one edits, boxes that are hidden or let clicks pass are there, too. The margins and
    // ports of a box give way to another that lies under the mouse.
    const juce::Point<int> place = reference.getLocalPoint(&c, position).toInt();
    // The topmost box that was hit only outside its rectangle. It is the answer only if no box
    // further down has the point inside its own. So an inlet that overhangs a lower box loses to
    // that box, but wins over empty canvas.
    Target beside;
    // The last child is on top, so going backwards finds the uppermost box first.
    for (int i = boxLayer.getNumChildComponents(); --i >= 0;) {
        juce::Component* const child = boxLayer.getChildComponent(i);
        // A cheap test on whole pixels, which spares most boxes the exact one below.
        if (!child->isVisible() || !child->getBounds().contains(place))
            continue;
        // Children of the layer that are no box components, or have no box, are passed over, and
        // so are background boxes while the background is locked.
        auto* const component = dynamic_cast<BoxComponent*>(child);
        auto* const box = component ? (_jbox*)component->getObject() : nullptr;
        if (!box || (view->patcher->bglocked && box->background))
            continue;
        jbox_hittest(box, view, 0, &kind, &index, x, y);
        if (kind == HIT_NOTHING)
            continue;
        // The rectangle must be the one of the layout on show, since a box has a separate place in
        // presentation.
        if (jbox_intersectspt(
                box, getPresentation() ? "presentation_rect"_sym : "patching_rect"_sym, {x, y}))
            return {box, kind, index};
        if (!beside.box)
            beside = {box, kind, index};
    }
    return beside;
}

_pt PatcherComponent::pointInBox(_jbox* box, const juce::MouseEvent& event,
                                 juce::Point<float> beyond) const {
    // `beyond` is added before the conversion, so it counts in the pixels of the event's component
    // and not in canvas units.
    const juce::Point<float> place = event.position + beyond;
    double x, y;
    componentPositionToCanvas(*event.eventComponent, place.x, place.y, x, y);
    // The result is relative to the box's top left corner in this view: with the box at (100, 50)
    // and the mouse at (110, 70) it is (10, 20).
    _rect rect{};
    jbox_get_rect_for_view(box, view, &rect);
    return {x - rect.x, y - rect.y};
}

bool PatcherComponent::sendMouse(_jbox* box, symbol* selector, const juce::MouseEvent& event,
                                 juce::Point<float> beyond) {
    typedef void (*mousemethod)(void*, void*, _pt, long);
    const auto receive = (mousemethod)zgetfn(box, selector);
    if (!receive)
        return false;
    // The method may free the box or delete the canvas, so no member is touched after it. Callers
    // that go on must check for themselves.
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
    // A copy, because a listener may change the list while it is being told.
    std::vector<void*> all;
    for (const linklistelem* e = view->patcher->boxlisteners->head; e; e = e->next)
        all.push_back(e->thing);
    const juce::WeakReference<juce::Component> alive(this);
    for (void* listener : all) {
        if (!alive || !boxComponentFromBox(box))
            return;
        // The list is fetched anew each time, as it may have gone or been replaced. Only the
        // address of the listener is compared before it is known to be still in there.
        _linklist* const present = view->patcher->boxlisteners;
        if (!present || linklist_objptr2index(present, listener) < 0)
            continue;
        if (const auto hear = (listenermethod)zgetfn(listener, selector))
            hear(listener, view, box, pointInBox(box, event, beyond),
                 zub_modifiers_from_juce_modifier_keys(event.mods, 0));
    }
}

void PatcherComponent::cancelGesture() {
    // The member is emptied first, so a call back into the canvas can't cancel the same gesture
    // twice. `ended` keeps the object until `cancel` returns.
    if (const auto ended = std::exchange(gesture, nullptr))
        ended->cancel();
}

void PatcherComponent::mouseDown(const juce::MouseEvent& event, BoxComponent* component, int kind,
                                 long) {
    _jbox* const box = component ? (_jbox*)component->getObject() : nullptr;
    // Cleared for every press; `focusPressed` sets it again.
    pressed = nullptr;
    const bool play = kind == HIT_CONTENTS;
    // A right click opens a menu only if the box has a method for it; otherwise it is played like
    // any other press.
    if (play && !(event.mods.isPopupMenu() && zgetfn(box, "boxcontextmenu"_sym))) {
        // The pointer that `begin` returns keeps the gesture alive during `press`, even if that
        // replaces it.
        begin<PlayBox>(box)->press(event);
        return;
    }
    // A plain gesture takes the place of the old one, so the drags and the release that follow
    // don't reach the old one.
    begin<Gesture>();
    if (play)
        object_method(box, "boxcontextmenu"_sym, view);
    else if (getLocked())
        focusPressed(nullptr);
    else if (kind == HIT_BOX && component)
        select(component, event.mods.isShiftDown());
    else if (kind == HIT_NOTHING && nearLine)
        select(nearLine, event.mods.isShiftDown());
    else if (kind == HIT_NOTHING)
        deselectAll();
}

// With Shift one more, or one less.
void PatcherComponent::select(SelectableComponent* c, bool more) {
    const bool isbox = c->getType() == "box"_sym;
    SelectedComponentSet& selection = isbox ? boxSelection : lineSelection;
    if (!more) {
        // Changing one selection may have the canvas deleted, so this is checked before the other
        // is emptied. With Shift the other stays, and boxes and cords can be selected together.
        const juce::WeakReference<juce::Component> alive(this);
        selection.setSelectedComponents({c});
        if (alive)
            (isbox ? lineSelection : boxSelection).deselectAll();
    } else if (selection.isSelected(c)) {
        selection.deselect(c);
    } else {
        selection.addToSelection(c);
    }
}

void PatcherComponent::mouseDrag(const juce::MouseEvent& event, BoxComponent*) {
    // The copy keeps the gesture alive should `drag` end or replace it.
    if (const auto current = gesture)
        current->drag(event);
}

void PatcherComponent::mouseUp(const juce::MouseEvent& event, BoxComponent*) {
    const juce::WeakReference<juce::Component> alive(this);
    const auto ended = gesture;
    if (ended)
        ended->finish(event);
    // If `finish` began another gesture, that one must stay.
    if (alive && gesture == ended)
        gesture = nullptr;
}

// Boxes that could show a patcher take the mouse only to scroll it.
static bool is_played(_jbox* box) {
    const method press = zgetfn(box, "mousedown"_sym);
    return press && press != (method)jboxview_mousedown;
}

void PatcherComponent::moveMouseTo(_jbox* box, const juce::MouseEvent& event) {
    const juce::WeakReference<juce::Component> alive(this);
    if (box != hovered) {
        // `hovered` is emptied before anyone is told, so a nested call doesn't send the leave
        // messages again. Listeners hear of each event before the box does.
        if (_jbox* const left = std::exchange(hovered, nullptr)) {
            content->setMouseCursor(juce::MouseCursor::NormalCursor);
            if (BoxComponent* const component = boxComponentFromBox(left))
                component->setTouched(false);
            tellListeners(left, "boxmouseleave"_sym, event);
            // If a listener freed the old box, the new one isn't entered yet. As `hovered` is null
            // now, the next mouse move does it.
            if (!alive || !boxComponentFromBox(left))
                return;
            sendMouse(left, "mouseleave"_sym, event);
        }
        // Ends here as well when the mouse is over no box, since null has no component.
        if (!alive || !boxComponentFromBox(box))
            return;
        // Set before the calls, because it is cleared when the box goes: testing `hovered`
        // afterwards tells whether the box is still there.
        hovered = box;
        boxComponentFromBox(box)->setTouched(getLocked() && !box->ignoreclick && is_played(box));
        tellListeners(box, "boxmouseenter"_sym, event);
        if (alive && hovered)
            sendMouse(hovered, "mouseenter"_sym, event);
    }
    if (!alive || !hovered)
        return;
    tellListeners(hovered, "boxmousemove"_sym, event);
    if (alive && hovered)
        sendMouse(hovered, "mousemove"_sym, event);
}

void PatcherComponent::updateNearLine(const juce::MouseEvent& event, const Target& target) {
    // Cords count only while one edits and the mouse is on no box. `mouseDown` selects the cord
    // found here, so a click takes the one that was lit.
    const bool possible = !target.kind && !getLocked();
    setNearLine(possible ? lineComponentAt(
                               reference.getLocalPoint(event.eventComponent, event.getPosition()))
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
    // Any target other than a port becomes null, which takes the mark off the last box.
    _jbox* const box = outlet || target.kind == HIT_INLET ? target.box : nullptr;
    BoxComponent* const before = boxComponentFromBox(hot);
    // -1 stands for no port. Between two ports of the same box this is skipped, as the call below
    // sets the new one.
    if (before && hot != box)
        before->setHilitedInletOutlet(-1, false);
    hot = box;
    if (BoxComponent* const component = boxComponentFromBox(box))
        component->setHilitedInletOutlet((int)target.index, outlet);
}

// --- Keys

void PatcherComponent::grabKeyboardFocus() {
    if (content->isShowing())
        content->grabKeyboardFocus();
}

// Only boxes that answer to keys, or show the focus, can have it.
void PatcherComponent::setFocusBox(_jbox* box) {
    // Such a box counts as null, so pressing it still takes the focus from the box that had it.
    if (box && !box->canhilite && !zgetfn(box, "key"_sym))
        box = nullptr;
    if (box == focused)
        return;
    const juce::WeakReference<juce::Component> alive(this);
    // Emptied first, so that "focuslost" finds no box in focus and can't be sent twice. It is
    // called after the repaint because it may free the box or the canvas.
    if (_jbox* const before = std::exchange(focused, nullptr)) {
        if (BoxComponent* component = boxComponentFromBox(before))
            component->repaint();
        if (const method lost = zgetfn(before, "focuslost"_sym))
            lost(before, view);
    }
    if (!alive || view->freeing)
        return;
    // Looked up only now, since "focuslost" may have freed the box that was to get the focus.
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
    // Only compared, never followed: the box may be gone after `setFocusBox`.
    const _jbox* const before = focused;
    // Set before the focus changes, so that it is cleared if the box goes meanwhile. That is why
    // the hub is given `pressed` and not `box`.
    pressed = box;
    setFocusBox(box);
    if (!alive || focused == before)
        return;
    if (void* const hub = object_method(view->patcher, "gethub"_sym))
        object_method(hub, "boxclicked"_sym, pressed);
}

bool PatcherComponent::giveKeyToBox(_jbox* box, typedkey key) {
    typedef void* (*filtermethod)(void*, void*, long*, long*, long*);
    typedef void* (*keymethod)(void*, void*, long, long, long);
    const juce::WeakReference<juce::Component> alive(this);
    const auto listens = [&] { return alive && focused == box; };
    // The filter may change the key in place; `key` is a copy, so the caller keeps the original.
    // When it returns null, or the box lost the focus, the key counts as not taken.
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
        // The two notifications enclose the box's turn. The first may already move the focus or
        // delete the canvas, hence the checks before the key is given.
        object_notify(view, "keymessage_begin"_sym, box);
        const bool taken = alive && focused == box && giveKeyToBox(box, key);
        // True keeps JUCE from offering the key elsewhere after the canvas has gone.
        if (!alive)
            return true;
        object_notify(view, "keymessage_end"_sym, boxComponentFromBox(box) ? box : nullptr);
        if (taken || !alive)
            return true;
    }
    if (view->box)
        return false; // the canvas around the box hears of it next
    // A key that repeats while held replaces its entry, so it is released only once.
    std::erase_if(heldKeys, [&](const auto& held) { return held.first == press.getKeyCode(); });
    heldKeys.emplace_back(press.getKeyCode(), key);
    const bool taken =
        zub_unicodekeydown_flags(key.character, key.code, key.modifiers, key.keycode, 0);
    return taken && !(key.modifiers & MODIFIER_COMMAND); // shortcuts work all the same
}

void PatcherComponent::releaseKeys(bool all) {
    // The keys are gathered before any is reported, since what `zub_unicodekeyup` sets off may
    // change `heldKeys` or delete the canvas. The loop below uses only this local list.
    std::vector<typedkey> released;
    std::erase_if(heldKeys, [&](const auto& held) {
        if (!all && juce::KeyPress::isKeyCurrentlyDown(held.first))
            return false;
        released.push_back(held.second);
        return true;
    });
    for (const typedkey& key : released)
        zub_unicodekeyup(key.character, key.code, key.modifiers, key.keycode);
}
