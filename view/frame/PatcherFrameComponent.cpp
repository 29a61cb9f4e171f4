/*
 * Arranges toolbars, bars, tabs and a sidebar around a patcher's canvas, and converts between the
 * bounds of canvas and frame. Changes to toolbars and tabs set flags that handleAsyncUpdate()
 * works off later, while new bars go through timerCallback(), which waits until no mouse button is
 * down; either way layOut() then places the parts. keepPlaces() wraps changes that move the canvas
 * up or down, so that its content seems to stand still. Opening the sidebar may widen the window
 * and closing it undoes that, so grown, shifted, grownTo, shrunk and shrunkTo must be kept in
 * step.
 */
#include "view/frame/PatcherFrameComponent.h"

#include "graphics/windowrect.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/records.h"
#include "patcher/views/patchertabs.h"
#include "patcher/views/patchertoolbars.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/menus/ZubMenuModel.h"
#include "ui/userinterface.h"
#include "view/canvas/PatcherComponent.h"
#include "view/frame/PatcherTabbedComponent.h"
#include "view/frame/SidebarComponent.h"
#include "view/frame/SlidingToolbars.h"
#include "view/frame/sidebarcontroller.h"
#include "view/patcherview.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/jgraphics.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <optional>
#include <utility>

constexpr int least_canvas_width = 200; // beside the sidebar, as long as that can give way
constexpr int last_canvas_width = 50;   // in windows that are too narrow for both
// The divider counts as part of the drawer, so drawer widths here are the sidebar's width plus
// dividerWidth.
constexpr int least_drawer_width = SidebarComponent::minimumWidth + SidebarComponent::dividerWidth;
constexpr int fade_time = 250;  // milliseconds, of the error bar
constexpr int slide_time = 200; // of the sidebar

using Toolbar = PatcherToolbarComponent;

PatcherFrameComponent::PatcherFrameComponent(_patcherview* patcherview, Kind whichKind)
    : view(patcherview), kind(whichKind), sliding(std::make_unique<SlidingToolbars>(*this)) {
    const auto& wishes = peek_record<patchertoolbars>(view->patcher);
    constexpr int pin = 1, unpin = 2; // else as it was when the patcher was saved
    // Bit number side of unpinned stands for that side. Where no wish is given, the saved bits
    // decide: 6 is binary 0110, so sides 1 and 2 start unpinned.
    for (int side = 0; side < 4; ++side)
        if (wishes.pinned[side] == unpin ||
            (wishes.pinned[side] != pin && wishes.unpinned_last_save & 1 << side))
            unpinned |= 1 << side;
    addAndMakeVisible(view->canvas);
    makeToolbars();
    // The canvas keeps its size, and the frame is made larger by the pinned toolbars and the tab
    // bar.
    const juce::Rectangle<int> around = getBoundsForBareCanvas(view->canvas->getBounds());
    setSize(around.getWidth(), around.getHeight());
    jm_mainmenu().addListener(this);
    juce::Desktop::getInstance().addFocusChangeListener(this);
}

PatcherFrameComponent::~PatcherFrameComponent() {
    // Listeners, the pending update and the timer go first, so that none of them calls into a
    // frame that is half taken down.
    juce::Desktop::getInstance().removeFocusChangeListener(this);
    jm_mainmenu().removeListener(this);
    cancelPendingUpdate();
    stopTimer();
    if (caption)
        object_free(caption);
    // sliding holds plain pointers to toolbars, so it goes here, while the toolbars, being
    // members, still exist. The canvas is not deleted with the frame, only removed from it at the
    // end.
    saveByName = nullptr;
    sidebar = nullptr;
    tabs = nullptr;
    sliding = nullptr;
    removeAllChildren();
}

// Tells whether there ought to be tabs, from the patcher's list. Whether they are there already is
// told by tabs, and updateTabs() brings the two together.
bool PatcherFrameComponent::hasTabs() const {
    const _linklist* const entries =
        view->patcher ? peek_record<patchertabs>(view->patcher).list : nullptr;
    return kind == aroundWindow && entries && entries->count > 0;
}

// A guest comes before the current tab, and that before the frame's own view.
_patcherview* PatcherFrameComponent::getActivePatcherview() const {
    return guest ? guest : tabs ? tabs->getCurrentTabPatcherview() : view;
}

void PatcherFrameComponent::setGuest(_patcherview* shown) {
    guest = shown;
    updateCommandTarget();
    updateToolbars();
}

// --- Sizes

juce::BorderSize<int> PatcherFrameComponent::getBareBorder(bool ofWindow) const {
    // For the window the pinned sides count, otherwise those whose toolbar is in place at the
    // moment. A side without a toolbar takes no room in either case.
    const auto room = [=, this](int side) {
        const bool there = ofWindow ? isPinned(side) : isInPlace(side);
        return toolbars[(size_t)side] && there ? Toolbar::thickness : 0;
    };
    return {room(Toolbar::top) + (hasTabs() ? PatcherTabbedComponent::depth : 0),
            room(Toolbar::left), room(Toolbar::bottom), room(Toolbar::right)};
}

// Adds to the bare border what comes and goes: the bars above and the drawer at the right.
juce::BorderSize<int> PatcherFrameComponent::getBorder(int drawerWidth) const {
    const juce::BorderSize<int> bare = getBareBorder();
    return {bare.getTop() + heightAbove, bare.getLeft(), bare.getBottom(),
            bare.getRight() + drawerWidth};
}

int PatcherFrameComponent::getWantedDrawerWidth() const {
    return sidebar->getWantedWidth() + SidebarComponent::dividerWidth;
}

// In a window that gets narrower, first the canvas gives way, then the sidebar, down to what its
// pages need, then the canvas again.
int PatcherFrameComponent::getDrawerWidthWithin(juce::Rectangle<int> bounds) const {
    if (!sidebar || sidebarRests)
        return 0;
    // With a room of 600 and a wanted width of 300 the drawer gets min(400, 300) = 300, if its
    // least width allows the first case. With a room of 120 it gets at most 70, and with 40 the
    // clamp gives 0.
    const int room = bounds.getWidth() - getBareBorder().getLeftAndRight();
    return room >= least_canvas_width + least_drawer_width
               ? std::min(room - least_canvas_width, getWantedDrawerWidth())
               : std::clamp(room - last_canvas_width, 0, least_drawer_width);
}

// At the two widths that the canvas keeps while the sidebar gives way, the sidebar stays as it is.
juce::Rectangle<int>
PatcherFrameComponent::getBoundsForPatcherComponentBounds(juce::Rectangle<int> canvasBounds) const {
    // Goes the other way from getDrawerWidthWithin(). A canvas 300 wide means a drawer of its
    // wanted width, one of 120 the least drawer, one of 30 none. Canvas widths of 200 and 50 fit
    // many drawers, so there the present width decides, kept within the range that belongs to that
    // case.
    const int width = canvasBounds.getWidth(), now = getDrawerWidth();
    const int drawer = !sidebar || sidebarRests      ? 0
                       : width > least_canvas_width  ? getWantedDrawerWidth()
                       : width == least_canvas_width ? std::max(now, least_drawer_width)
                       : width > last_canvas_width   ? least_drawer_width
                       : width == last_canvas_width  ? std::min(now, least_drawer_width)
                                                     : 0;
    return getBorder(drawer).addedTo(canvasBounds);
}

juce::Rectangle<int> PatcherFrameComponent::getPatcherComponentBoundsForPatcherFrameComponentBounds(
    juce::Rectangle<int> bounds) const {
    return getBorder(getDrawerWidthWithin(bounds)).subtractedFrom(bounds);
}

juce::Rectangle<int> PatcherFrameComponent::getBareCanvasBounds(juce::Rectangle<int> bounds) const {
    // Takes back what the sidebar has done to the window. Bounds 1000 wide at x = 0, with grown
    // 300 and a shift of 80, become 700 wide at x = 80 before the border is taken off.
    return getBareBorder(true).subtractedFrom(
        bounds.withWidth(bounds.getWidth() - grown).translated(getShift(), 0));
}

juce::Rectangle<int>
PatcherFrameComponent::getBoundsForBareCanvas(juce::Rectangle<int> canvasBounds) const {
    return getBareBorder(true).addedTo(canvasBounds);
}

// What fills the middle: the tabs if there are any, otherwise the canvas itself.
juce::Component& PatcherFrameComponent::getInnermost() const {
    return tabs ? (juce::Component&)*tabs : *view->canvas;
}

// Null while nothing shows the frame, or only another one.
static juce::TopLevelWindow* window_of(const juce::Component& frame) {
    return dynamic_cast<juce::TopLevelWindow*>(frame.getParentComponent());
}

void PatcherFrameComponent::resized() {
    // As long as the window keeps the width that shrinkWindow() gave it, shrunk stays, and
    // openSidebar() can widen it by the same amount again.
    const juce::TopLevelWindow* const window = window_of(*this);
    if (window && window->getWidth() != shrunkTo)
        shrunk = 0; // should it come back to that width, somebody has chosen it
    layOut();
}

// Upper and lower toolbars take the whole width.
void PatcherFrameComponent::layOut() {
    // hasMouseMoved() compares with this position, which tells a real move from parts that shift
    // under a resting mouse.
    noteMouse();
    // Each part cuts its strip off inner, so the order of the cuts decides who gets the corners.
    juce::Rectangle<int> inner = getLocalBounds();
    for (const int side : {Toolbar::top, Toolbar::bottom, Toolbar::left, Toolbar::right}) {
        Toolbar* const toolbar = toolbars[(size_t)side].get();
        if (!toolbar || !isInPlace(side))
            continue;
        toolbar->setBounds(side == Toolbar::top      ? inner.removeFromTop(Toolbar::thickness)
                           : side == Toolbar::bottom ? inner.removeFromBottom(Toolbar::thickness)
                           : side == Toolbar::left   ? inner.removeFromLeft(Toolbar::thickness)
                                                     : inner.removeFromRight(Toolbar::thickness));
    }
    sliding->layOut();
    juce::Rectangle<int> above = inner.removeFromTop(heightAbove);
    for (const auto& bar : bars)
        if (bar && bar->isVisible()) {
            // True sends a bar that is still fading in to its final state at once, so it doesn't
            // stay half transparent.
            juce::Desktop::getInstance().getAnimator().cancelAnimation(bar.get(), true);
            bar->setBounds(above.removeFromTop(bar->getHeight()));
        }
    if (sidebar) {
        // The slide must end here, or it would go on moving the sidebar away from the bounds set
        // next. False leaves it where it is, as those bounds follow anyway.
        juce::Desktop::getInstance().getAnimator().cancelAnimation(sidebar.get(), false);
        sidebar->setBounds(inner.removeFromRight(getDrawerWidth()));
    }
    getInnermost().setBounds(inner);
}

void PatcherFrameComponent::paint(juce::Graphics& g) {
    g.fillAll(interface_color("toolbar_background_inactive"_sym));
}

// --- Toolbars

void PatcherFrameComponent::makeToolbars() {
    const auto& wishes = peek_record<patchertoolbars>(view->patcher);
    // Without a group all four names are null, and the loop below only removes the toolbars.
    const jtoolbargroup* const group =
        wishes.toolbarvisible ? jtoolbargroup_lookup(view->toolbarid) : nullptr;
    // The order must be that of Toolbar::Side, as the index is cast to it below.
    symbol* const names[] = {group && wishes.statusbarvisible ? group->bottom : nullptr,
                             group ? group->top : nullptr, group ? group->left : nullptr,
                             group ? group->right : nullptr};
    for (int side = 0; side < 4; ++side) {
        std::unique_ptr<Toolbar>& toolbar = toolbars[(size_t)side];
        // Asked before sliding lets go of the toolbar in the next line.
        const bool slidIn = sliding->isShown(side);
        sliding->setToolbar(side, nullptr);
        // The former toolbar lives until the end of this turn of the loop, so that its focus can
        // be asked for and its state taken over. If the side has no definition any more, it simply
        // goes.
        const std::unique_ptr<Toolbar> former = std::move(toolbar);
        jtoolbar* const definition = names[side] ? jtoolbar_lookup(names[side]) : nullptr;
        if (!definition)
            continue;
        toolbar = std::make_unique<Toolbar>(*this, (Toolbar::Side)side, definition);
        if (isInPlace(side)) {
            addAndMakeVisible(*toolbar);
        } else {
            // A toolbar that isn't in place starts hidden, and sliding decides when it shows.
            addChildComponent(*toolbar);
            sliding->setToolbar(side, toolbar.get());
            if (slidIn && former && former->hasKeyboardFocus(true)) // somebody types into it
                sliding->show(side);
        }
        if (former)
            toolbar->takeOver(*former);
    }
    // The corners stay free, so that buttons keep away from the edges of the window.
    const auto corner = [this](int side) {
        // Unpinned side toolbars count as well, so the margins don't change when one is pinned.
        return toolbars[(size_t)side] ? Toolbar::thickness : 0;
    };
    for (const int side : {Toolbar::bottom, Toolbar::top})
        if (Toolbar* const toolbar = toolbars[(size_t)side].get())
            toolbar->setMargins(corner(Toolbar::left), corner(Toolbar::right));
}

PatcherToolbarItemComponent*
PatcherFrameComponent::getToolbarItemForCommand(symbol* command) const {
    // Sides without a toolbar are skipped, and the first match in the order of sides wins.
    for (const auto& toolbar : toolbars)
        if (PatcherToolbarItemComponent* const item =
                toolbar ? toolbar->getItemForCommand(command) : nullptr)
            return item;
    return nullptr;
}

PatcherToolbarItemComponent*
PatcherFrameComponent::getToolbarItemWithMessage(symbol* message) const {
    for (const auto& toolbar : toolbars)
        if (PatcherToolbarItemComponent* const item =
                toolbar ? toolbar->getItemWithMessage(message) : nullptr)
            return item;
    return nullptr;
}

void PatcherFrameComponent::setPinned(int side, bool on) {
    if (isPinned(side) == on)
        return;
    // Flipping is enough, since a call that changes nothing has returned: for side 2 this toggles
    // the bit of value 4.
    unpinned ^= 1 << side;
    refreshToolbars();
}

void PatcherFrameComponent::setFillsScreen(bool fills) {
    // exchange() stores the new state and yields the old one, so a repeated call ends here. Frames
    // of another kind never store it.
    if (kind != aroundWindow || std::exchange(fillsScreen, fills) == fills)
        return;
    restSidebar(fills);
    refreshToolbars();
}

void PatcherFrameComponent::refreshToolbars() {
    // The flag asks for new toolbars; updateToolbars() leaves it alone and merely has the present
    // ones ask for their state. Several triggers before the update runs lead to one run.
    toolbarsAreOld = true;
    triggerAsyncUpdate();
}

void PatcherFrameComponent::updateToolbars() {
    triggerAsyncUpdate();
}

void PatcherFrameComponent::updateTabsLater() {
    tabsAreOld = true;
    triggerAsyncUpdate();
}

// Asking the items for their state would make the menus ask for this again, so they are kept quiet.
void PatcherFrameComponent::handleAsyncUpdate() {
    // Changing the tabs may end in the deletion of the frame, so this is checked before any member
    // is used again.
    const SafePointer<PatcherFrameComponent> alive(this);
    // A tab bar that comes or goes moves the canvas, which must not happen under a pressed mouse
    // button. tabsAreOld then stays set, and timerCallback() triggers this update again after the
    // release. Changes within an existing tab bar are not held back.
    const bool tabBarMoves = hasTabs() != (tabs != nullptr); // and the canvas with it
    if (tabsAreOld && tabBarMoves && juce::ModifierKeys::currentModifiers.isAnyMouseButtonDown())
        startTimer(20);
    else if (std::exchange(tabsAreOld, false))
        updateTabs();
    if (!alive)
        return;
    const QuietMenus quiet;
    if (std::exchange(toolbarsAreOld, false)) {
        hideCaption();
        makeToolbars();
        // New toolbars have no bounds yet, so they are placed at once.
        layOut();
    } else if (isShowing()) {
        for (const auto& toolbar : toolbars)
            if (toolbar && toolbar->isVisible())
                toolbar->updateStatus();
    }
}

static bool shows_console(const _patcherview* view) {
    // getSidebarPage() is null while the sidebar rests, so a hidden console doesn't count as read.
    return view->drawer && view->frame->getSidebarPage() &&
           object_attr_getsym(view->drawer, "activeviewname"_sym) == sidebar_tabname(CONSOLE_TAB);
}

void PatcherFrameComponent::setConsoleNews(int kind) {
    // Negative stands for errors, positive for other news, 0 for none. After -1 a 1 changes
    // nothing, after 1 a -1 takes over, and 0 clears either.
    if (kind && shows_console(view))
        kind = 0;
    const bool hasErrors = consoleNews < 0; // which stay marked until they are read
    if (kind == consoleNews || (kind > 0 && hasErrors))
        return;
    consoleNews = kind;
    if (juce::Component* const button = getToolbarItemForCommand("sidebarconsole"_sym))
        button->repaint();
}

void PatcherFrameComponent::showCaption(const juce::String& text, juce::Rectangle<int> onScreen,
                                        int placement) {
    // Made on first use and then kept; the destructor frees it. Should it not come to be, there is
    // just no caption.
    if (!caption)
        caption = (object*)object_new("nobox"_sym, "caption"_sym);
    const _rect area = rect_of(onScreen);
    if (caption)
        object_method(caption, "show"_sym, patcherview_getrootview(view), &area, text.toRawUTF8(),
                      nullptr, nullptr, (long)placement, 0L);
}

void PatcherFrameComponent::noteMouse() {
    mouseAtChange = juce::Desktop::getMousePosition();
}

bool PatcherFrameComponent::hasMouseMoved() const {
    return juce::Desktop::getMousePosition() != mouseAtChange;
}

void PatcherFrameComponent::hideCaption() {
    if (caption)
        object_method(caption, "hide"_sym);
}

// --- Where commands go

void PatcherFrameComponent::setCommandTarget(_patcherview* target) {
    // Only a view that owns its window has a target to set.
    object* const window = view->ownswindow ? view->holder : nullptr;
    void* const before = window ? object_attr_getobj(window, "commandtarget"_sym) : nullptr;
    // Others may have chosen a target that is no view.
    if (!window || before == target || (before && object_classname(before) != "patcherview"_sym))
        return;
    object_attr_setobj(window, "commandtarget"_sym, target);
}

void PatcherFrameComponent::updateCommandTarget() {
    // The sidebar's page gets the commands while the keyboard focus is inside it, otherwise the
    // active view does.
    _patcherview* const page = getSidebarPage();
    setCommandTarget(page && page->frame->hasKeyboardFocus(true) ? page : getActivePatcherview());
}

void PatcherFrameComponent::globalFocusChanged(juce::Component* component) {
    // When the focus leaves for another window, or for nothing, the target stays as it was.
    if (!component || !isParentOf(component))
        return;
    if (kind == aroundWindow && !targetIsHeld)
        updateCommandTarget();
    updateToolbars();
}

// --- Bars above

void PatcherFrameComponent::setBar(Bar place, std::unique_ptr<juce::Component> bar) {
    // Added without being shown: timerCallback() makes it visible, and knows a new error bar by
    // its being hidden until then.
    if (bar)
        addChildComponent(*bar);
    // The former bar may be the caller: it is deleted later.
    if (std::shared_ptr<juce::Component> former = std::exchange(bars[place], std::move(bar))) {
        if (place == errorBar && !bars[place]) { // a picture of it stays for a moment
            former->toFront(false);
            juce::Desktop::getInstance().getAnimator().fadeOut(former.get(), fade_time);
        }
        // Not before the fade starts, because the animator puts its picture into the parent of the
        // bar.
        removeChildComponent(former.get());
        juce::MessageManager::callAsync([former] {});
    }
    // Called directly, so the bars settle now if no mouse button is down; otherwise it keeps
    // asking.
    timerCallback();
}

void PatcherFrameComponent::timerCallback() {
    // Nothing may move under a pressed button, so this looks again every 20 milliseconds. Waiting
    // tabs share the timer.
    if (juce::ModifierKeys::currentModifiers.isAnyMouseButtonDown()) {
        startTimer(20);
        return;
    }
    stopTimer();
    if (tabsAreOld)
        triggerAsyncUpdate();
    int height = 0;
    // Must be read before the loop below makes the bar visible. An error bar that merely changes
    // is visible already and doesn't fade.
    const bool fadesIn = bars[errorBar] && !bars[errorBar]->isVisible() && isShowing();
    for (const auto& bar : bars)
        if (bar) {
            height += bar->getHeight();
            bar->setVisible(true);
        }
    keepPlaces([=, this] { heightAbove = height; });
    if (!fadesIn)
        return;
    // After keepPlaces(), since layOut() ends the animations of visible bars.
    bars[errorBar]->setAlpha(0);
    juce::Desktop::getInstance().getAnimator().fadeIn(bars[errorBar].get(), fade_time);
}

static void set_covered(_patcherview* view, int pixels) {
    // A span that has a width isn't one set here, so it is left alone.
    if (!view || !view->canvas || view->minimumviewspan.width > 0)
        return;
    view->minimumviewspan = {0, 0, 0, (double)pixels};
    view->canvas->contentBoundsChanged();
}

// The view scrolls by as much as its upper edge moves, and what a bar covers stays within reach.
template <class Change> void PatcherFrameComponent::keepPlaces(Change change) {
    // The visible part and the upper edge of the canvas are measured before the change, for
    // comparison afterwards. The pointer becomes null if the change deletes the canvas.
    const SafePointer<PatcherComponent> canvas(getActivePatcherview()->canvas);
    const _rect seen = canvas ? canvas->getVisibleCanvasRect() : _rect{};
    const int before = canvas ? getLocalPoint(canvas, juce::Point<int>()).y : 0;
    change();
    layOut();
    if (!canvas || !isParentOf(canvas)) { // it goes with its tab
        scrolled = 0;
        set_covered(view, 0);
        return;
    }
    // If a bar 30 pixels high appears, distance is 30. At a zoom factor of 2 the view scrolls 15
    // units further down, and the content stays at its place on the screen.
    const int distance = getLocalPoint(canvas, juce::Point<int>()).y - before;
    if (distance == 0 || !isShowing())
        return;
    // Sums up the moves, so that a bar that goes takes back what it added; never below 0.
    scrolled = std::max(0, scrolled + distance);
    const double top = seen.y + distance / canvas->getZoomFactor();
    // When the canvas moves down, the span grows before the scrolling, which needs the extra
    // reach. When it moves up, the span is cut only after the view has scrolled back.
    if (distance > 0)
        set_covered(canvas->getView(), scrolled);
    canvas->scrollTo(seen.x, top, false);
    if (distance > 0)
        return;
    set_covered(view, scrolled);
    for (int i = tabs ? tabs->getNumTabs() : 0; --i >= 0;) // another one may have been in front
        set_covered(tabs->getPatcherviewForTab(i), scrolled);
}

// --- Tabs

void PatcherFrameComponent::updateTabs() {
    // If tabs are there exactly when they should be, only their content is brought up to date; the
    // canvas keeps its parent.
    if (hasTabs() == (tabs != nullptr)) {
        if (tabs)
            tabs->updateTabs();
        return;
    }
    keepPlaces([this] {
        if (hasTabs()) {
            // The canvas leaves the frame before the tabs are made, and on the way back the tabs
            // are deleted before it returns as a direct child.
            removeChildComponent(view->canvas);
            tabs = std::make_unique<PatcherTabbedComponent>(view);
            addAndMakeVisible(*tabs);
            tabs->updateTabs();
        } else {
            tabs = nullptr;
            addAndMakeVisible(view->canvas);
        }
    });
    updateCommandTarget();
    // The tab bar has changed the layout, and another view may be active now, so the toolbars are
    // made anew.
    refreshToolbars();
}

void PatcherFrameComponent::windowIsVisible(bool isVisible) {
    // The frame's own view is left out; a guest, a tab of another view and the sidebar's page are
    // told.
    for (_patcherview* const shown : {getActivePatcherview(), getSidebarPage()})
        if (shown && shown != view)
            object_attr_setchar(shown, "visible"_sym, isVisible);
    if (!isVisible)
        return;
    updateToolbars();
    // isNew is cleared only if there is a drawer, and so the sidebar is opened from here once at
    // most.
    if (view->drawer && std::exchange(isNew, false))
        juce::MessageManager::callAsync([self = SafePointer<PatcherFrameComponent>(this)] {
            if (!self || self->sidebar)
                return;
            // While this is set, openSidebar() skips the slide and growWindow() later checks
            // whether the width has lasted. The frame may be gone after the call, hence the second
            // look at self.
            self->keepsCanvasWidth = true;
            drawercontroller_openatstart(self->view->drawer);
            if (self)
                self->keepsCanvasWidth = false;
        });
}

// --- The sidebar

_patcherview* PatcherFrameComponent::getSidebarPage() const {
    // To callers a resting sidebar is as good as none, although its page is kept.
    return sidebar && !sidebarRests ? sidebar->getPage() : nullptr;
}

void PatcherFrameComponent::restSidebar(bool rests) {
    if (!sidebar || sidebarRests == rests)
        return;
    // The sidebar stays alive with its page and its wanted width, but is hidden and gets a width
    // of 0.
    sidebarRests = rests;
    sidebar->setVisible(!rests);
    layOut();
}

int PatcherFrameComponent::getDrawerWidth() const {
    return getDrawerWidthWithin(getLocalBounds());
}

PatcherFrameComponent::Room PatcherFrameComponent::roomBesideWindow() const {
    // The system's border around the window counts too, if its size is known.
    juce::Rectangle<int> window = getTopLevelComponent()->getScreenBounds();
    const juce::ComponentPeer* const peer = getPeer(); // its manager keeps the frame on the screen
    if (const auto frame =
            peer ? peer->getFrameSizeIfPresent() : juce::ComponentPeer::OptionalBorderSize())
        window = frame->addedTo(window);
    const auto* const display =
        juce::Desktop::getInstance().getDisplays().getDisplayForRect(window);
    if (!display)
        return {0, 0};
    // On a user area from 0 to 1920, a window from 100 to 1500 has 100 at the left and 420 at the
    // right. A window that reaches beyond an edge has 0 there.
    return {std::max(window.getX() - display->userArea.getX(), 0),
            std::max(display->userArea.getRight() - window.getRight(), 0)};
}

// Where the selected box lies, unless somebody has scrolled away from it.
static std::optional<_rect> selection_in_sight(PatcherComponent& canvas) {
    // Only the first selected box counts. A result other than 0 means that it has no place in this
    // view.
    const std::vector<_jbox*> boxes = canvas.getSelection();
    _rect place;
    if (boxes.empty() ||
        jbox_get_rect_for_view((object*)boxes.front(), (object*)canvas.getView(), &place) ||
        !jgraphics_rectintersectsrect(place, canvas.getVisibleCanvasRect()))
        return {};
    return place;
}

void PatcherFrameComponent::openSidebar(_patcherview* page) {
    if (!sidebar) {
        // Asked before the sidebar takes its room, as that changes what is in sight.
        PatcherComponent* const canvas = getActivePatcherview()->canvas;
        const std::optional<_rect> selected = canvas ? selection_in_sight(*canvas) : std::nullopt;
        const long width = object_attr_getlong(view->drawer, "drawerwidth"_sym);
        sidebar = std::make_unique<SidebarComponent>(
            *this, std::max(SidebarComponent::minimumWidth, (int)width));
        addAndMakeVisible(*sidebar);
        const int wanted = getWantedDrawerWidth();
        // A guest keeps its whole width, whereas another canvas may be narrowed to 200.
        const int least = guest ? guest->canvas->getWidth() : least_canvas_width;
        const juce::TopLevelWindow* const window = window_of(*this);
        // Nonzero only if the window still has the width it got when the sidebar was last closed.
        const int before = window && window->getWidth() == shrunkTo ? shrunk : 0;
        // With a canvas of 450 and a wanted width of 300, 200 - 450 + 300 = 50 is needed. If 420
        // are free at the right, the window grows by the full 300 and the canvas keeps its width.
        // If just 20 are free, it still grows by 50, as far as there is room at the left.
        const int needed = std::max(least - getInnermost().getWidth() + wanted, before);
        growWindow(std::max(needed, std::min(wanted, roomBesideWindow().right)));
        layOut();
        if (selected) // the inspector is of no use without what it is about
            canvas->scrollToShow(*selected, false);
        if (isShowing() && !keepsCanvasWidth) { // not at the start
            // layOut() has given the final place. The sidebar starts one width further right and
            // slides there.
            const juce::Rectangle<int> place = sidebar->getBounds();
            sidebar->setBounds(place.translated(place.getWidth(), 0));
            juce::Desktop::getInstance().getAnimator().animateComponent(sidebar.get(), place, 1,
                                                                        slide_time, false, 3, 0);
        }
    }
    restSidebar(false);
    sidebar->setPage(page);
    // The console is now in front, so its mark on the button goes.
    if (shows_console(view))
        setConsoleNews(0);
    updateToolbars();
}

void PatcherFrameComponent::closeSidebar() {
    if (!sidebar)
        return;
    // A picture of it slides out.
    if (!std::exchange(sidebarRests, false) && isShowing())
        juce::Desktop::getInstance().getAnimator().animateComponent(
            sidebar.get(), sidebar->getBounds().translated(sidebar->getWidth(), 0), 1, slide_time,
            true, 3, 0);
    // A button in it may be the caller: it is deleted later.
    juce::MessageManager::callAsync(
        [former = std::shared_ptr<SidebarComponent>(std::move(sidebar))] {});
    // By now sidebar is null, so the layouts that follow give its room to the canvas.
    shrinkWindow();
    layOut();
    updateCommandTarget();
    updateToolbars();
}

void PatcherFrameComponent::setSidebarWidth(int width) {
    if (!sidebar || view->drawercantresize)
        return;
    // In a frame 800 wide without side toolbars this is 600 less the divider. If it falls below
    // the minimum, the minimum wins.
    const int most = getLocalBounds().getWidth() - least_canvas_width -
                     getBareBorder().getLeftAndRight() - SidebarComponent::dividerWidth;
    sidebar->setWantedWidth(std::max(SidebarComponent::minimumWidth, std::min(width, most)));
    // openSidebar() reads this when it makes the next sidebar.
    object_attr_setlong(view->drawer, "drawerwidth"_sym, sidebar->getWantedWidth());
    layOut();
}

// As far as the screen goes.
void PatcherFrameComponent::growWindow(int width) {
    juce::TopLevelWindow* const window = window_of(*this);
    const Room room = roomBesideWindow();
    // Free room on both sides counts, and what doesn't fit at the right is won by moving left: 300
    // with 120 free at the right and 200 at the left gives a shift of 180.
    width = std::min(width, room.left + room.right);
    if (!window || width <= 0)
        return;
    grown = width;
    shifted = std::max(0, width - room.right);
    const int before = window->getWidth();
    window->setBounds(window->getBounds().withWidth(before + width).translated(-shifted, 0));
    // Read back from the window, which may not have taken exactly the bounds it was given. Later
    // comparisons need the real ones.
    grownTo = window->getBounds();
    if (!keepsCanvasWidth)
        return;
    // While the window manager places a new window, it may still put back the first size.
    juce::Timer::callAfterDelay(500, [self = SafePointer<PatcherFrameComponent>(this), before] {
        // Widened again only if it is back at exactly the first width and the growth hasn't been
        // undone meanwhile.
        juce::TopLevelWindow* const placed = self ? window_of(*self) : nullptr;
        if (placed && self->grown > 0 && placed->getWidth() == before)
            placed->setBounds(placed->getBounds().withWidth(self->grownTo.getWidth()));
    });
}

// None once the user has moved the window.
int PatcherFrameComponent::getShift() const {
    // Position alone decides. If the window stands where growWindow() left it, closing the sidebar
    // moves it back to the right.
    const juce::TopLevelWindow* const window = shifted > 0 ? window_of(*this) : nullptr;
    return window && window->getPosition() == grownTo.getPosition() ? shifted : 0;
}

// Unless the user has chosen another width meanwhile.
void PatcherFrameComponent::shrinkWindow() {
    juce::TopLevelWindow* const window = window_of(*this);
    // getShift() needs shifted, so it is asked before that is cleared.
    const int shift = getShift(), width = std::exchange(grown, 0);
    shifted = 0;
    if (!window || width <= 0 || window->getWidth() != grownTo.getWidth())
        return;
    // Both are set before the window changes, because resized() compares the new width with
    // shrunkTo and would drop shrunk. A window of 1400 that had grown by 300 goes back to 1100,
    // and 300 is remembered for the next opening.
    shrunk = width;
    shrunkTo = window->getWidth() - width;
    window->setBounds(window->getBounds().withWidth(shrunkTo).translated(shift, 0));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
