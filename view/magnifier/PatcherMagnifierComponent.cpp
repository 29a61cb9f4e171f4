/*
 * Finds the patcher canvas under the mouse or under the lens, opens a second view of its patcher
 * inside the lens and scrolls that view so that the point is in the middle. Mouse events, heard
 * from the whole program while the lens is open, lead to updateWithScreenPosition(), which changes
 * the view if the canvas is another one and then centres it. Notices from both views come in
 * through viewNotified(), which keeps their shared attributes alike and ends the second view when
 * the first goes. Outside of a change, the two view pointers are either both set or both null.
 */
#include "view/magnifier/PatcherMagnifierComponent.h"

#include "kernel/object/symbol_literal.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/menus/menushadow.h"
#include "view/canvas/PatcherComponent.h"
#include "view/magnifier/magnifier.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>

constexpr float outline = 5;

void SettingsButtonComponent::paint(juce::Graphics& g) {
    const float w = (float)getWidth(), h = (float)getHeight();
    juce::Path triangle;
    triangle.addTriangle(0.2f * w, 0.3f * h, 0.8f * w, 0.3f * h, 0.5f * w, 0.7f * h);
    g.setColour(interface_color("toolbar_enabled_off"_sym));
    g.fillPath(triangle);
}

PatcherMagnifierComponent::PatcherMagnifierComponent(magnifier* magnifierObject)
    : owner(magnifierObject) {
    addAndMakeVisible(clipped);
    addAndMakeVisible(settingsButton);
    setAlwaysOnTop(true);
    setSize(200, 200);
    if (const auto* const display = juce::Desktop::getInstance().getDisplays().getPrimaryDisplay())
        setCentrePosition(display->userArea.getCentre());
}

PatcherMagnifierComponent::~PatcherMagnifierComponent() {
    // Closing tells the owner that no views are left, so the owner has to exist until this is
    // done.
    if (isOnDesktop())
        toggle();
}

void PatcherMagnifierComponent::toggle() {
    if (isOnDesktop()) {
        juce::Desktop::getInstance().removeGlobalMouseListener(this);
        removeFromDesktop();
        setVisible(false);
        stopMagnifying();
        return;
    }
    setVisible(true);
    addToDesktop(juce::ComponentPeer::windowIsTemporary |
                 juce::ComponentPeer::windowIgnoresKeyPresses |
                 juce::ComponentPeer::windowHidesWhenDeactivated);
    getPeer()->setInhibitBecomeFirstResponder(true); // keys are for the patcher
    // A pixel inside of what is painted: its soft edge would show as dots.
    const float edge = outline / 2 + 1, w = (float)getWidth(), h = (float)getHeight();
    juce::Path outside;
    outside.addEllipse(edge, edge, w - 2 * edge, h - 2 * edge);
    outside.addRectangle(w / 2, h / 2, w / 2 - edge, h / 2 - edge); // with the handle
    cut_window(*this, outside);
    juce::Desktop::getInstance().addGlobalMouseListener(this);
    updateWithCurrentPosition();
}

void PatcherMagnifierComponent::resized() {
    const float w = (float)getWidth(), h = (float)getHeight();
    clipped.setBounds(getLocalBounds());
    lensPath.clear();
    lensPath.addEllipse(outline, outline, w - 2 * outline, h - 2 * outline);
    clipped.setClippingPath(lensPath);
    handlePath.clear();
    // JUCE counts angles clockwise from the top, so the arc runs from the right to the bottom. The
    // lines through the corner close it to the piece between circle and corner.
    handlePath.addArc(outline, outline, w - 2 * outline, h - 2 * outline,
                      juce::MathConstants<float>::halfPi, juce::MathConstants<float>::pi, true);
    handlePath.lineTo(w - outline, h - outline);
    handlePath.closeSubPath();
    const float corner = std::hypot(w / 2, h / 2) - w / 2; // outside the circle
    // With 200 pixels the corner is 41.4 from the circle. A square with that diagonal has sides of
    // 29, so the button starts at 171 and is 14 wide and high.
    const int side = juce::roundToInt(std::sqrt(corner * corner / 2));
    settingsButton.setBounds(getWidth() - side, getHeight() - side, side / 2, side / 2);
}

void PatcherMagnifierComponent::paint(juce::Graphics& g) {
    const juce::PathStrokeType stroke(outline);
    g.setColour(interface_color("formatpalette_background"_sym));
    g.strokePath(lensPath, stroke);
    g.fillPath(handlePath);
    g.strokePath(handlePath, stroke);
    // The clipped component above paints a transparent picture when it has no content, so this
    // dimming is seen.
    if (!floatingView) {
        g.setColour(juce::Colours::black.withAlpha(0.4f));
        g.fillPath(lensPath);
    }
}

// --- What is magnified

// Of other windows, whatever the magnifier covers.
juce::Component* PatcherMagnifierComponent::findComponentAt(juce::Point<int> position) const {
    const juce::Desktop& desktop = juce::Desktop::getInstance();
    // JUCE lists the windows from back to front, so the first hit is the topmost. The lens and its
    // holder are left out, or the lens would find itself.
    for (int i = desktop.getNumComponents(); --i >= 0;) {
        juce::Component* const each = desktop.getComponent(i);
        if (each == this || clipped.isComponentContentComponentOrHolderComponent(each) ||
            !each->isVisible())
            continue;
        const juce::Point<int> inside = each->getLocalPoint(nullptr, position);
        if (each->getLocalBounds().contains(inside))
            return each->getComponentAt(inside);
    }
    return nullptr;
}

bool PatcherMagnifierComponent::isMagnifiable(void* view) const {
    if (view == floatingView || object_attr_getsym(view, "toolbarid"_sym) == ""_sym)
        return false;
    void* const viewowner = object_attr_getobj(view, "owner"_sym);
    if (!viewowner)
        return true;
    const method ask = zgetfn(viewowner, "allowmagnifier"_sym);
    // Stays 0 when the owner has no such method, so a view with an owner has to be allowed
    // explicitly.
    long allowed = 0;
    if (ask)
        ask(viewowner, &allowed);
    return allowed != 0;
}

void PatcherMagnifierComponent::updateWithScreenPosition(juce::Point<int> position) {
    PatcherComponent* canvas = nullptr;
    for (juce::Component* each = findComponentAt(position); each; each = each->getParentComponent())
        if (auto* const found = dynamic_cast<PatcherComponent*>(each))
            canvas = found; // the outermost
    // Off the canvases, and over one that may not be magnified, the lens keeps what it showed
    // last.
    if (!canvas)
        return;
    if (canvas->getView() != sourceView) {
        if (!isMagnifiable(canvas->getView()))
            return;
        magnify(*canvas);
    }
    if (floatingView)
        centerMagnifierOnPosition(position);
}

void PatcherMagnifierComponent::updateWithCurrentPosition() {
    updateWithScreenPosition(mode == UNDER_MAGNIFIER
                                 ? getScreenBounds().getCentre()
                                 : juce::Desktop::getInstance().getMousePosition());
}

// In the order in which the other view has to take them.
static std::array<symbol*, 5> shared_attributes() {
    return {"presentation"_sym, "locked"_sym, "gridvisible"_sym, "selectedboxes"_sym,
            "selectedlines"_sym};
}

void PatcherMagnifierComponent::magnify(PatcherComponent& canvas) {
    // The old view is ended before its pointer is overwritten. If no new view can be made, both
    // pointers stay null.
    stopMagnifying();
    void* const source = canvas.getView();
    atom arguments[2];
    atom_setobj(arguments, canvas.getPatcher());
    atom_setsym(arguments + 1, ""_sym);
    void* const view = object_new_typed("nobox"_sym, "patcherview"_sym, 2, arguments);
    if (!view)
        return;
    PatcherComponent* shown = nullptr;
    object_method(view, "patchercomponent"_sym, &shown);
    shown->getViewport().setConstrainViewPosition(false);
    object_attr_setchar(view, "enablehscroll"_sym, 0);
    object_attr_setchar(view, "enablevscroll"_sym, 0);
    clipped.setContentComponent(shown);
    shown->getContentComponent().setWantsKeyboardFocus(false);
    // The pointers are set before the owner attaches to the views, as viewNotified() knows the
    // senders by them.
    sourceView = source;
    floatingView = view;
    magnifier_setviews(owner, source, view);
    patcherview_set_visible(view, 1);
    for (symbol* const name : shared_attributes())
        copyAttribute(name, sourceView, floatingView);
}

void PatcherMagnifierComponent::stopMagnifying() {
    // The pointer is cleared first, so that notices sent while the view ends no longer match and
    // can't start this again.
    void* const view = std::exchange(floatingView, nullptr);
    sourceView = nullptr;
    magnifier_setviews(owner, nullptr, nullptr);
    clipped.setContentComponent(nullptr);
    if (view)
        patcherview_end((_patcherview*)view);
    repaint();
}

void PatcherMagnifierComponent::centerMagnifierOnPosition(juce::Point<int> position) {
    magnified = position;
    const double w = getWidth(), h = getHeight();
    _rect around{};
    patcherview_get_rect(sourceView, &around);
    // So that what lies at the edge can be in the middle.
    const double span[] = {-w / 2, -h / 2, around.width + w, around.height + h};
    // A lens of 200 over a source view of 800 by 600 gives the span {-100, -100, 1000, 800}. It is
    // set just when it differs, as this runs with each mouse move that the lens follows.
    double before[4]{};
    object_attr_getdouble_array(floatingView, "minimumviewspan"_sym, 4, before);
    if (!std::equal(span, span + 4, before))
        object_attr_setdouble_array(floatingView, "minimumviewspan"_sym, 4, span);
    double x = 0, y = 0;
    object_method(sourceView, "screentocanvas"_sym, (long)position.x, (long)position.y, &x, &y);
    // Half the lens's size in canvas units fills the lens, hence twice the size. For a lens of 200
    // and the canvas point 300, 200 the seen rectangle is {250, 150, 100, 100}.
    const int seenwidth = getWidth() / 2, seenheight = getHeight() / 2;
    const double seen[] = {x - seenwidth / 2.0, y - seenheight / 2.0, (double)seenwidth,
                           (double)seenheight};
    object_attr_setdouble_array(floatingView, "visiblecanvasrect"_sym, 4, seen);
    clipped.repaint();
}

// --- Both views agree

void PatcherMagnifierComponent::copyAttribute(symbol* name, void* from, void* to) {
    long count = 0;
    atom* atoms = nullptr;
    if (copying || !from || !to || object_attr_getvalueof(from, name, &count, &atoms))
        return;
    // Setting the attribute makes the other view report a change, which viewNotified() would copy
    // back. The flag stops that.
    copying = true;
    object_attr_setvalueof(to, name, count, atoms);
    copying = false;
    sysmem_freeptr(atoms);
}

void PatcherMagnifierComponent::viewNotified(void* sender, symbol* message, void* data) {
    const bool fromSource = sender == sourceView;
    if (!sender || (!fromSource && sender != floatingView))
        return;
    if (message == "free"_sym) {
        if (!fromSource)
            floatingView = nullptr; // its patcher frees it
        stopMagnifying();
    } else if (message == "attr_modified"_sym && data) {
        auto* const name = (symbol*)object_method(data, "getname"_sym);
        const auto shared = shared_attributes();
        if (fromSource && name == "visible"_sym)
            stopMagnifying();
        else if (std::find(shared.begin(), shared.end(), name) != shared.end()) {
            // Copied both ways, as one can also select or edit in the lens.
            copyAttribute(name, sender, fromSource ? floatingView : sourceView);
            clipped.repaint();
        } else if (fromSource && floatingView && name == "visiblecanvasrect"_sym &&
                   mode != UNDER_CURSOR_WITH_OPTION) { // something else lies there now
            centerMagnifierOnPosition(magnified);
        }
    }
}

// --- The mouse, also over other components

bool PatcherMagnifierComponent::followsMouse(const juce::MouseEvent& event) const {
    // What happens in the lens was heard already, as the lens passed it on.
    if (clipped.isComponentContentComponentOrHolderComponent(
            event.eventComponent->getTopLevelComponent()))
        return false;
    // In the Option mode each event is asked for the key, so the lens keeps its place on the
    // canvas once the key is up. Under the magnifier, the mouse moves nothing.
    return mode == UNDER_CURSOR || (mode == UNDER_CURSOR_WITH_OPTION && event.mods.isAltDown());
}

void PatcherMagnifierComponent::mouseMove(const juce::MouseEvent& event) {
    if (followsMouse(event))
        updateWithScreenPosition(event.getScreenPosition());
}

void PatcherMagnifierComponent::mouseDown(const juce::MouseEvent& event) {
    const juce::Point<float> place = event.getEventRelativeTo(this).position;
    // The global listener brings presses on other components too; those must not start a drag.
    dragging =
        event.eventComponent == this && (lensPath.contains(place) || handlePath.contains(place));
    dragStart = getPosition();
}

// What is moved in the lens stays in place, as the lens does.
void PatcherMagnifierComponent::mouseDrag(const juce::MouseEvent& event) {
    if (menuOpen)
        return;
    if (event.eventComponent == this) {
        if (!dragging)
            return;
        // Counted from where the lens was at the press, not added up, as its own events arrive
        // twice: directly and through the global listener.
        setTopLeftPosition(dragStart + event.getOffsetFromDragStart());
        if (mode == UNDER_MAGNIFIER)
            updateWithCurrentPosition();
    } else if (event.eventComponent != &clipped && followsMouse(event)) {
        updateWithScreenPosition(event.getScreenPosition());
    }
}

void PatcherMagnifierComponent::setMode(int newMode) {
    if (mode == newMode)
        return;
    mode = newMode;
    updateWithCurrentPosition();
}

void PatcherMagnifierComponent::settingsButtonClicked() {
    if (menuOpen)
        return;
    juce::PopupMenu menu;
    // In the order of Mode. Item numbers start at 1, as the menu returns 0 when nothing is chosen.
    const char* const names[] = {"Magnify Under Cursor", "Magnify Under Cursor (Option Down)",
                                 "Magnify Under Magnifier"};
    for (int i = 0; i < 3; ++i)
        menu.addItem(i + 1, juce::String::fromUTF8(str_tr(names[i])), true, mode == i + 1);
    // showMenu() handles other events until it returns, and the lens can be deleted meanwhile.
    // Then no member may be touched.
    const juce::WeakReference<juce::Component> alive(this);
    menuOpen = true;
    const int chosen =
        menu.showMenu(juce::PopupMenu::Options().withTargetComponent(&settingsButton));
    if (!alive)
        return;
    menuOpen = false;
    if (chosen)
        setMode(chosen);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
