/*
 * Covers the frame of an owner view with a shade in the guide's colour, cuts holes in it for the
 * guide's masks and keeps the canvas of a second view centred over the owner's. A kernel class
 * wraps the component: its messages set the guide, start the slides and report rectangles. Setting
 * ownerview attaches the component to the frame; after that, changes of the frame or its sidebar
 * arrive as listener calls and end in refit. Painting, hit testing and clicks work the holes out
 * anew from the guide, so they agree with each other, and they accept a null guide.
 */
#include "browser/windows/tour/TourHolderComponent.h"

#include "graphics/context.h"
#include "graphics/windowrect.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "ui/following.h"
#include "view/canvas/PatcherComponent.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/frame/SidebarComponent.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <cstddef>
#include <utility>

constexpr int slide_time = 600; // milliseconds

// The view, its patcher and its canvas must exist, since they are used at once. The guide starts
// as that of the shown patcher and may be replaced later.
TourHolderComponent::TourHolderComponent(_patcherview* shownView)
    : view(shownView), guide(tourguide_of(shownView->patcher)), canvas(shownView->canvas) {
    addAndMakeVisible(*canvas);
}

TourHolderComponent::~TourHolderComponent() {
    // Listener lists hold bare pointers, so whatever is still alive has to drop this one. The
    // SafePointers are null for what has gone already.
    for (juce::Component* const each :
         {(juce::Component*)frame.getComponent(), sidebar.getComponent()})
        if (each)
            each->removeComponentListener(this);
    if (frame)
        frame->removeKeyListener(this);
    if (canvas) // the view owns it
        removeChildComponent(canvas);
}

// --- Places

void TourHolderComponent::setOwnerView(_patcherview* owner) {
    // The first owner with a frame stays: another one is ignored until that frame is deleted and
    // the SafePointer becomes null.
    if (!owner || !owner->frame || frame)
        return;
    frame = owner->frame;
    // This adds it without showing it; animateVisible does that.
    frame->addChildComponent(this);
    frame->addComponentListener(this);
    frame->addKeyListener(this);
    // A sidebar that is already open sends no event, so it is looked for by hand. With none open
    // the call returns early, which is why refit follows.
    componentChildrenChanged(*frame);
    refit();
}

// The sidebar comes and goes, and moves while it does.
void TourHolderComponent::componentChildrenChanged(juce::Component&) {
    juce::Component* now = nullptr;
    for (juce::Component* const each : frame->getChildren())
        if (dynamic_cast<SidebarComponent*>(each))
            now = each;
    // refit brings this component to the front, which changes the order of the frame's children
    // and leads here again. Finding the same sidebar ends that circle.
    if (now == sidebar.getComponent())
        return;
    if (sidebar)
        sidebar->removeComponentListener(this);
    sidebar = now;
    if (sidebar)
        sidebar->addComponentListener(this);
    refit();
}

// These are coordinates of the frame. They fit this component as well, because refit puts it at
// the frame's origin.
juce::Rectangle<int> TourHolderComponent::getSidebar() const {
    return sidebar && frame && sidebar->getParentComponent() == frame ? sidebar->getBounds()
                                                                      : juce::Rectangle<int>();
}

void TourHolderComponent::refit() {
    if (!frame)
        return;
    // A slide still under way would go on setting its own bounds. With false it stops where it is
    // instead of jumping to its end.
    juce::Desktop::getInstance().getAnimator().cancelAnimation(this, false);
    setBounds(frame->getLocalBounds());
    // setBounds calls this only when the size changes, but the canvas below may have moved within
    // a frame of the same size.
    resized();
    toFront(false);
    repaint();
}

// In the middle of what toolbars and sidebar leave. It slides along with the shade.
void TourHolderComponent::resized() {
    // The canvas is shifted from the centre by as much as the owner's canvas is. In a frame of
    // 1000 by 800, a canvas from (200, 40) to the lower right corner has its centre at (600, 420)
    // instead of (500, 400), so the shift is (100, 20).
    const juce::Component* const below = frame ? frame->getView()->canvas : nullptr;
    if (canvas && below)
        canvas->setCentrePosition(getLocalBounds().getCentre() +
                                  frame->getLocalArea(below, below->getLocalBounds()).getCentre() -
                                  frame->getLocalBounds().getCentre());
}

juce::Rectangle<int> TourHolderComponent::getHole(const tourmask& mask) const {
    // A mask with a command marks a toolbar item, one with ps_ a place on the canvas. An item that
    // isn't there gives an empty hole.
    if (mask.command != ps_) {
        const juce::Component* const item =
            frame ? (const juce::Component*)frame->getToolbarItemForCommand(mask.command) : nullptr;
        return item ? getLocalArea(item, item->getLocalBounds()) : juce::Rectangle<int>();
    }
    _rect place{};
    jbox_get_rect_for_view((void*)&mask, view, &place);
    // Rounded outwards, so that the hole cuts nothing off: from 10.4 with a width of 20 it reaches
    // from 10 to 31. The canvas position turns it into coordinates of this component.
    return canvas ? juce::Rectangle<double>(place.x, place.y, place.width, place.height)
                            .getSmallestIntegerContainer() +
                        canvas->getPosition()
                  : juce::Rectangle<int>();
}

// --- Looks

void TourHolderComponent::paint(juce::Graphics& g) {
    if (!guide)
        return;
    for (const tourmask* const each : guide->parts->masks)
        g.excludeClipRegion(getHole(*each));
    // This component lies in front of the sidebar too, which stays visible because its area is
    // left unpainted.
    g.excludeClipRegion(getSidebar());
    g.fillAll(juce_color_from_jrgba(guide->overlaycolor));
}

// From the right edge when the tour goes forwards, else from the left one.
void TourHolderComponent::animateVisible() {
    const juce::Rectangle<int> place = getBounds();
    const int64_t direction = guide ? guide->direction : 0;
    if (direction == 0) {
        setVisible(true);
        return;
    }
    // The slide begins as a strip one pixel wide. With bounds from 0 to 1000 and a direction below
    // 0, that is the strip from 999 to 1000.
    setBounds(direction < 0 ? place.withLeft(place.getRight() - 1) : place.withWidth(1));
    setVisible(true);
    juce::Desktop::getInstance().getAnimator().animateComponent(this, place, 1, slide_time, false,
                                                                3, 0);
}

void TourHolderComponent::animateInvisible() {
    // Without a living guide there is no direction to slide in, and what isn't on the screen needs
    // no slide.
    if (!guide || guide->freeing || !isShowing()) {
        setVisible(false);
        return;
    }
    const juce::Rectangle<int> place = getBounds();
    // The edge is the opposite of the one in animateVisible: with direction -1 one enters from the
    // right and leaves to the left, so both move the same way. A snapshot slides in place of the
    // component, which may therefore be deleted meanwhile.
    juce::Desktop::getInstance().getAnimator().animateComponent(
        this, guide->direction > 0 ? place.withLeft(place.getRight() - 1) : place.withWidth(1), 1,
        slide_time, true, 3, 0);
}

// --- Mouse

bool TourHolderComponent::hitTest(int x, int y) {
    if (getSidebar().contains(x, y))
        return false;
    if (guide)
        for (const tourmask* const each : guide->parts->masks)
            if (each->command != ps_ && getHole(*each).contains(x, y))
                return false;
    // The rest is taken, also without a guide, so clicks don't reach the patcher below. Holes with
    // ps_ belong to it as well, since mouseDown reports them.
    return true;
}

void TourHolderComponent::mouseDown(const juce::MouseEvent& event) {
    if (!guide)
        return;
    // It runs over a copy, as the receiver of the notice may change the list, and stops at the
    // first hole that is hit.
    for (tourmask* const each : std::vector(guide->parts->masks))
        if (getHole(*each).contains(event.getPosition())) {
            object_notify(each, "tourmask_mousedown"_sym, each->command);
            return;
        }
}

// --- Keys

static bool press_button(_jpatcher* patcher, const symbol* identifier) {
    // The first button with this identifier gets the same notice that keyPressed otherwise gives
    // to the guide. False means that there is no such button.
    for (_jbox* box = jpatcher_get_firstobject(patcher); box; box = jbox_get_nextobject(box))
        if (object_classname(box) == "tourbutton"_sym &&
            object_attr_getsym(box, "identifier"_sym) == identifier) {
            object_notify(box, "tour_mouseup"_sym, (void*)identifier);
            return true;
        }
    return false;
}

// What neither the stop nor a command has a use for: Return goes on, Escape leaves, also when
// somebody has deleted the buttons.
bool TourHolderComponent::keyPressed(const juce::KeyPress& key, juce::Component*) {
    if (!canvas || !guide)
        return false;
    const bool leaves = key == juce::KeyPress::escapeKey;
    if (!leaves && key != juce::KeyPress::returnKey)
        return false;
    // Return tries the button "next", then "end", so it also finishes a stop that has just the
    // latter. Escape tries "end" alone. When no button is found, the guide itself is told.
    if ((leaves || !press_button(view->patcher, "next"_sym)) &&
        !press_button(view->patcher, "end"_sym))
        object_method(guide, "notify"_sym, nullptr, "tour_mouseup"_sym, nullptr,
                      leaves ? "end"_sym : "next"_sym);
    return true;
}

// --- The object that holds the view

namespace {
// The component is owned and deleted in tourholder_free. Both views are borrowed, and ownerview is
// followed, so that it can be cleared when that view goes.
struct tourholder {
    object header;
    void* obex;
    _patcherview* view;
    TourHolderComponent* component;
    object* ownerview;
};
} // namespace

static zubclass* s_class;

static long set_ownerview(tourholder* x, void*, long count, atom* atoms) {
    if (count < 1)
        return KERR_GENERIC;
    // This changes the field, so the component gets its owner from there afterwards.
    object_follow(x, x->ownerview, atom_getobj(atoms));
    x->component->setOwnerView((_patcherview*)x->ownerview);
    return KERR_NONE;
}

static void vis(tourholder* x) {
    x->component->animateVisible();
}

static void invis(tourholder* x) {
    x->component->animateInvisible();
}

// Of the canvas, on the screen.
static void* getrect(tourholder* x, _rect* rect) {
    *rect = rect_of(x->view->canvas->getScreenBounds());
    return x;
}

static void getpatcherrect(tourholder* x, _rect* rect) {
    *rect = rect_of(x->view->canvas->getBounds());
}

// The guide isn't followed here: it has to outlive its use or be replaced by null.
static void setguide(tourholder* x, _tourguide* guide) {
    x->component->setGuide(guide);
    x->component->repaint();
}

// Takes "setrect" without effect, because the bounds come from the frame through refit.
static void nothing(tourholder*) {
}

static void getdefaultfocuscomponent(tourholder* x, juce::Component** component) {
    *component = x->component->getWantsKeyboardFocus() ? x->component : nullptr;
}

static void getcomponentpeer(tourholder* x, juce::ComponentPeer** peer) {
    *peer = x->component->getPeer();
}

static void helpok(tourholder*, char* ok) {
    *ok = 0;
}

static void notify(tourholder* x, symbol*, symbol* message, void* sender, void*) {
    // The component needs no word of this, as its pointer to the frame empties itself.
    if (message == "free"_sym)
        object_forget(sender, {&x->ownerview});
}

static void* tourholder_new(symbol*, long count, atom* atoms) {
    auto* const view = count > 0 ? (_patcherview*)atom_getobj(atoms) : nullptr;
    auto* const x = view ? (tourholder*)object_alloc(s_class) : nullptr;
    if (!x)
        return nullptr;
    x->view = view;
    x->component = new TourHolderComponent(view);
    // The component has to exist by now, since a setting "ownerview" reaches it through
    // set_ownerview.
    if (void* const settings = count > 1 ? atom_getobj(atoms + 1) : nullptr)
        attr_dictionary_process(x, (_dictionary*)settings);
    return x;
}

static void tourholder_free(tourholder* x) {
    object_follow(x, x->ownerview, nullptr);
    delete std::exchange(x->component, nullptr);
}

void tourholder_initclass() {
    zubclass* const c = s_class =
        class_new("tourholder", (method)tourholder_new, (method)tourholder_free, sizeof(tourholder),
                  nullptr, ATYPE_GIMME, 0);
    class_obexoffset_set(c, offsetof(tourholder, obex));
    class_addrow(c, {.name = "ownerview",
                     .type = "object",
                     .offset = offsetof(tourholder, ownerview),
                     .set = set_ownerview});
    const messagerow messages[] = {
        {"vis", (method)vis},
        {"invis", (method)invis},
        {"getrect", (method)getrect},
        {"getpatcherrect", (method)getpatcherrect},
        {"setrect", (method)nothing},
        {"setguide", (method)setguide},
        {"getdefaultfocuscomponent", (method)getdefaultfocuscomponent},
        {"getcomponentpeer", (method)getcomponentpeer},
        {"paintsbackground", method_true},
        {"helpok", (method)helpok},
        {"notify", (method)notify},
    };
    class_addmessages(c, messages);
    class_register("nobox"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
