/*
 * Shows one item of a toolbar, either as a button it draws itself or as a control made by an
 * object, and runs it when pressed. Mouse handlers lead to act, directly on release or through
 * timerCallback when a menu is to open, and act passes the click on with the command target held
 * on the right view. The flags down, open and over give the look of a press, while enabled and on
 * are fetched by updateStatus. Running a command can delete the item, so whatever follows act must
 * check for that or use no member.
 */
#include "view/frame/PatcherToolbarItemComponent.h"

#include "kernel/object/symbol_literal.h"
#include "ui/DrawableRemapper.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/userinterface.h"
#include "ui/windows/jclue.h"
#include "view/canvas/PatcherComponent.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/frame/PatcherToolbarComponent.h"
#include "view/patcherview.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/menu.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <utility>

constexpr int hold_time = 300; // milliseconds until the menu of a command's button opens

PatcherToolbarItemComponent::PatcherToolbarItemComponent(PatcherToolbarComponent& toolbarComponent,
                                                         _jtoolbaritem* shownItem)
    : toolbar(toolbarComponent), item(shownItem) {
    setMouseClickGrabsKeyboardFocus(false);
    symbol* label = nullptr;
    jtoolbaritem_getlabel(item, &label);
    setTitle(juce::String::fromUTF8(label->name));
    if (item->control)
        makeControl();
}

PatcherToolbarItemComponent::~PatcherToolbarItemComponent() {
    control = nullptr; // which still calls its object
    if (object)
        object_free(object);
}

// An unloaded class leaves both object and control null. An object that writes no component is
// kept all the same, and freed by the destructor.
void PatcherToolbarItemComponent::makeControl() {
    if (!class_getifloaded("nobox"_sym, item->control->classname))
        return;
    object = object_new("nobox"_sym, item->control->classname, this, item->control);
    juce::Component* component = nullptr;
    if (object)
        object_method(object, "createcomponent"_sym, &component);
    // Takes ownership of the component that the object wrote into the pointer; null if it wrote
    // none.
    control.reset(component);
    if (!control)
        return;
    addAndMakeVisible(*control);
    control->addMouseListener(this, true); // for the caption
}

bool PatcherToolbarItemComponent::showsNothing() const {
    return !item->command && !item->menu && !control;
}

bool PatcherToolbarItemComponent::answers(symbol* message) const {
    return object && zgetfn(object, message);
}

_patcherview* PatcherToolbarItemComponent::getFramePatcherview() const {
    return toolbar.getFrame().getView();
}

_patcherview* PatcherToolbarItemComponent::getActivePatcherview() const {
    _patcherview* const view = toolbar.getFrame().getActivePatcherview();
    // Callers therefore have to test for null, and most of them then leave things as they are.
    return view->freeing ? nullptr : view; // whoever asks may want to follow it
}

bool PatcherToolbarItemComponent::isWindowActive() const {
    return toolbar.isWindowActive();
}

bool PatcherToolbarItemComponent::opensMenu() const {
    // True for a button that has no action but its menu. With either flag, a short click goes
    // through act without a popup instead.
    return item->menu && !(item->menu->flags & (MENU_RUNS_DEFAULT | MENU_NO_HOLD));
}

// --- Places

juce::Rectangle<float> PatcherToolbarItemComponent::getContentCenterArea(float width,
                                                                         float height) const {
    // A size of 0 or less stands for the component's own, so paint passes zeros to centre the icon
    // in the button.
    return juce::Rectangle<float>(width > 0 ? width : (float)getWidth(),
                                  height > 0 ? height : (float)getHeight())
        .withSizeKeepingCentre(iconSize, iconSize);
}

int PatcherToolbarItemComponent::getLength() const {
    return control ? (int)item->control->length : buttonSize;
}

int PatcherToolbarItemComponent::getMinimumLength() const {
    // Capped by the full length, so that the difference, which the toolbar counts as what a
    // control can give up, isn't negative: a least length of 120 with a length of 100 gives 100,
    // and so nothing to shrink.
    return control ? (int)std::min(item->control->minlength, item->control->length) : buttonSize;
}

void PatcherToolbarItemComponent::resized() {
    if (control)
        control->setBounds(getLocalBounds());
}

// --- State

// A menu is worth opening when one of its entries acts. Lists are filled as it opens.
static bool has_enabled_entry(const t_jmenu* menu, void* target) {
    // Lists count as enabled without a look at their content, since that isn't there yet.
    return !menu->lists->empty() ||
           std::any_of(menu->items->begin(), menu->items->end(), [=](const t_jmenuitem* entry) {
               // A submenu is enough here; what is in it isn't looked at.
               if (!entry->command || entry->kind == ITEM_SEPARATOR)
                   return entry->submenu != nullptr;
               const long answer = jcommand_getenable(entry->command, target);
               // An answer of -1 leaves the decision to the entry's own flag; others count as
               // enabled unless 0. A command with an enummessage passes whatever the answer.
               return *entry->command->enummessage->name ||
                      (answer == -1 ? entry->enabled : answer) != 0;
           });
}

void PatcherToolbarItemComponent::updateStatus() {
    _patcherview* const view = getActivePatcherview();
    if (!view)
        return;
    long isEnabledNow = 1, state = 0;
    // Kept because asking for the status can change the state stored in the command, which other
    // windows share. It is put back below when this window isn't in front.
    const long before = item->command ? item->command->state : 0;
    jtoolbaritem_getstatus(item, view, &state, &isEnabledNow);
    // Who answers sets the check mark, which belongs to the window in front.
    if (item->command && state != before &&
        patcherview_getrootview(view)->holder != interface_gettopwindow())
        jmenu_command_setstate(item->command->name, before);
    // For a pure menu button the entries decide, in place of the answer fetched above.
    if (opensMenu())
        isEnabledNow = has_enabled_entry(item->menu, view);
    // The object can only take away: it isn't asked when the item is disabled already.
    if (const method canact = object ? zgetfn(object, "canact"_sym) : nullptr)
        isEnabledNow = isEnabledNow && canact(object);
    // Sent on each update, before the early return below, as the object may show more than these
    // two flags.
    if (const method update = object ? zgetfn(object, "updatestatus"_sym) : nullptr)
        update(object);
    if (control)
        control->setEnabled(isEnabledNow);
    // Updates can come often, so the button is repainted only when something it draws has changed.
    if (enabled == (isEnabledNow != 0) && on == (state != 0))
        return;
    enabled = isEnabledNow;
    on = state != 0;
    repaint();
}

juce::String PatcherToolbarItemComponent::getCaption() const {
    const _jcommand* const command = item->command;
    // A command's flags come before those of a control, and an item that has just a menu can't
    // hide its caption this way.
    if ((command         ? command->flags
         : item->control ? item->control->flags
                         : 0) &
        COMMAND_HIDECAPTION)
        return {};
    const _patcherview* const view = getActivePatcherview();
    symbol* text = nullptr;
    if (const method ask = object ? zgetfn(object, "caption"_sym) : nullptr)
        ask(object, &text);
    // Asked second, so the view's caption owner can replace what the item's own object said.
    if (const method ask = command && view && view->captionowner
                               ? zgetfn(view->captionowner, "caption"_sym)
                               : nullptr)
        ask(view->captionowner, command->name, (long)on, &text);
    const bool isMenu = item->menu != nullptr;
    // The down caption is tried only when nobody answered. An empty answer skips it and goes on to
    // the plain caption, and if that is empty too, to the label.
    if (!text && on)
        text = isMenu ? item->menu->downcaption : command ? command->downcaption : nullptr;
    if (!text || !*text->name)
        text = isMenu ? item->menu->caption : command ? command->caption : nullptr;
    if (!text || !*text->name)
        jtoolbaritem_getlabel(item, &text);
    return juce::String::fromUTF8(text->name);
}

void PatcherToolbarItemComponent::captionChanged() {
    // A new text matters only while the caption can be on screen.
    if (over)
        toolbar.showCaption(*this);
}

// --- Acting

void PatcherToolbarItemComponent::actForItsView(const std::function<void()>& action) {
    PatcherFrameComponent& frame = toolbar.getFrame();
    _patcherview* const root = patcherview_getrootview(frame.getView());
    // The action may close the window, so it is held by a pointer that turns null and is tested
    // again afterwards. Without a window the action still runs.
    const SafePointer<PatcherFrameComponent> window(root->frame);
    if (window) {
        window->setCommandTarget(frame.getActivePatcherview());
        window->holdCommandTarget(true); // a menu gives the focus back before its command runs
    }
    action();
    if (window) {
        window->holdCommandTarget(false);
        window->updateCommandTarget();
    }
}

void PatcherToolbarItemComponent::act(bool popup) {
    // The stored state may be old, and the test below relies on it.
    updateStatus();
    _patcherview* const view = getActivePatcherview();
    if (!enabled || !view)
        return;
    const SafePointer<PatcherToolbarItemComponent> alive(this);
    if (view->editbox) { // what is typed comes first, and it is reported by message
        object_method(view, "select"_sym);
        // Tried again from the message loop, once the text has been reported. If the box is still
        // open then, the click is dropped rather than repeated without end.
        juce::MessageManager::callAsync([alive, popup] {
            const _patcherview* const now = alive ? alive->getActivePatcherview() : nullptr;
            if (now && !now->editbox)
                alive->act(popup);
        });
        return;
    }
    // The command's state is shared between windows, so it is set to what this button shows before
    // the click turns it over.
    if (item->command) // switches are sent the other state
        jmenu_command_setstate(item->command->name, on);
    actForItsView([=, this] {
        const juce::Rectangle<int> area = getScreenBounds();
        // The corner where a menu opens: to the right of a button at the left side, at the upper
        // edge of one at the bottom, and below it at the top and right.
        const juce::Point<int> place =
            toolbar.getSide() == PatcherToolbarComponent::left     ? area.getTopRight()
            : toolbar.getSide() == PatcherToolbarComponent::bottom ? area.getTopLeft()
                                                                   : area.getBottomLeft();
        jtoolbaritem_processclick(item, object_method(patcherview_getrootview(view), "getwind"_sym),
                                  view, popup, place.x, place.y);
    });
    // No member is used from here on, since the command may have deleted this item.
    sysmenu_update(); // the commands of other buttons may be enabled now
}

// --- Mouse

void PatcherToolbarItemComponent::setOver(bool isOver) {
    if (over == isOver)
        return;
    over = isOver;
    captionWaits = false;
    // A toolbar can appear under a mouse at rest, which JUCE reports as entering. The caption then
    // waits until mouseMove finds that the mouse has really moved.
    repaint();
    if (!over)
        toolbar.hideCaption();
    else if (toolbar.getFrame().hasMouseMoved())
        toolbar.showCaption(*this);
    else
        captionWaits = true;
}

void PatcherToolbarItemComponent::mouseMove(const juce::MouseEvent&) {
    if (over && captionWaits && toolbar.getFrame().hasMouseMoved()) {
        captionWaits = false;
        toolbar.showCaption(*this);
    }
}

void PatcherToolbarItemComponent::mouseEnter(const juce::MouseEvent&) {
    setOver(true);
}

void PatcherToolbarItemComponent::mouseExit(const juce::MouseEvent&) {
    // Passing from the item onto its own control is an exit as well, but the mouse is still over
    // the whole.
    if (!control || !isMouseOver(true))
        setOver(false);
}

void PatcherToolbarItemComponent::mouseDown(const juce::MouseEvent& event) {
    toolbar.getFrame().noteMouse();
    captionWaits = false;
    if (control)
        toolbar.hideCaption();
    // A popup click is left to the toolbar's item menu, and a control handles its own presses.
    if (event.mods.isPopupMenu() || !enabled || control)
        return;
    toolbar.hideCaption();
    down = true;
    repaint();
    // Three cases: a pure menu opens at once, one with a default action opens after the hold time
    // unless released sooner, and with MENU_NO_HOLD only the release counts.
    if (opensMenu())
        timerCallback();
    else if (item->menu && !(item->menu->flags & MENU_NO_HOLD))
        startTimer(hold_time);
}

void PatcherToolbarItemComponent::timerCallback() {
    // JUCE timers repeat, and this one is to fire once. It also does no harm when mouseDown calls
    // here directly.
    stopTimer();
    const SafePointer<PatcherToolbarItemComponent> alive(this);
    down = false; // the release comes while the menu is open, and is the menu's
    // Keeps the pressed look while the menu is up, now that down is cleared.
    open = true;
    repaint();
    act(true);
    if (!alive)
        return;
    open = false;
    repaint();
}

void PatcherToolbarItemComponent::mouseDrag(const juce::MouseEvent& event) {
    if (control)
        return;
    // JUCE sends no enter or exit during a drag, so over is followed by hand. It is set directly
    // and not through setOver, which would bring the caption back.
    const bool inside = getLocalBounds().contains(event.getPosition());
    if (over != inside) {
        over = inside;
        repaint();
    }
}

void PatcherToolbarItemComponent::mouseUp(const juce::MouseEvent& event) {
    // A release within the hold time makes it a plain click.
    stopTimer();
    // False when the press was ignored or has already opened the menu, so the same press doesn't
    // act twice.
    if (!std::exchange(down, false))
        return;
    repaint();
    if (getLocalBounds().contains(event.getPosition()))
        act(false);
}

// --- Looks

juce::Drawable* PatcherToolbarItemComponent::createDrawableForIcon(symbol* filename) {
    juce::Drawable* drawable = nullptr;
    if (filename && *filename->name)
        jsvg_load_drawable(filename->name, &drawable);
    // A copy that the caller has to delete. The loaded drawable isn't handed out, and a missing
    // name or icon gives null.
    return drawable ? drawable->createCopy().release() : nullptr;
}

const juce::Drawable* PatcherToolbarItemComponent::getIcon() const {
    const auto usable = [](const symbol* name) { return name && *name->name; };
    // A menu's icons come before those of the command. The down icon is used only when it has a
    // name, so an item without one keeps its icon while on.
    symbol* name = item->menu ? item->menu->icon : item->command ? item->command->icon : nullptr;
    symbol* const other = item->menu      ? item->menu->downicon
                          : item->command ? item->command->downicon
                                          : nullptr;
    if (on && usable(other))
        name = other;
    juce::Drawable* drawable = nullptr;
    if (usable(name))
        jsvg_load_drawable(name->name, &drawable);
    return drawable;
}

juce::Colour PatcherToolbarItemComponent::getIconColor() const {
    const bool active = isWindowActive();
    if (!enabled)
        return interface_color(active ? "toolbar_disabled_active"_sym
                                      : "toolbar_disabled_inactive"_sym);
    // In an inactive window enabled and disabled items look alike.
    if (!active)
        return interface_color("toolbar_disabled_inactive"_sym);
    return interface_color(on || over ? "toolbar_enabled_on"_sym : "toolbar_enabled_off"_sym);
}

void PatcherToolbarItemComponent::paint(juce::Graphics& g) {
    if (control)
        return;
    // A patcher that one can change is the state to be warned of.
    const bool unlocked = item->name == "lock"_sym && !on && enabled;
    const bool active = isWindowActive();
    juce::Colour below = interface_color(active ? "toolbar_background_active"_sym
                                                : "toolbar_background_inactive"_sym);
    juce::Colour color = getIconColor();
    const auto area = juce::Rectangle<float>((float)getWidth(), (float)getHeight())
                          .withSizeKeepingCentre(buttonSize, buttonSize);
    // Both strong backgrounds are kept for the active window. The two cases can't meet, as
    // unlocked requires that the item is off.
    if (unlocked && active) {
        below = interface_color("menu_highlighted_background"_sym);
        color = interface_color("menu_highlighted_text"_sym);
    } else if (on && active) {
        below = interface_color("inspector_selectedrow"_sym);
    }
    // Dragging off the button with the mouse down drops the pressed look, and coming back restores
    // it; an open menu keeps it wherever the mouse is.
    const bool pressed = (down && over) || open, filled = (unlocked || on) && active,
               touched = enabled && (over || pressed);
    // Worked out even if nothing is filled, as the icon is drawn with this colour in mind.
    below = touched_color(below, touched, touched && pressed);
    if (filled || touched) {
        g.setColour(below);
        g.fillRoundedRectangle(area, 6);
    }
    draw_icon(g, getIcon(), getContentCenterArea(0, 0), color, below);
    const int news = item->name == "sidebarconsole"_sym ? toolbar.getFrame().getConsoleNews() : 0;
    // A negative number picks the colour for errors, a positive one that for other news. The dot
    // is 6 wide and sits 3 from the top and right edges, since 9 - 6 = 3.
    if (news) {
        g.setColour(
            interface_color(news < 0 ? "zubwindow_errortext"_sym : "toolbar_active_unique"_sym));
        g.fillEllipse(area.getRight() - 9, area.getY() + 3, 6, 6);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
