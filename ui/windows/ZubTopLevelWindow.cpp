#include "ui/windows/ZubTopLevelWindow.h"

#include "graphics/context.h"
#include "graphics/readabletext.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/saving/workspace.h"
#include "ui/DrawableRemapper.h"
#include "ui/menus/WindowMenuBar.h"
#include "ui/menus/ZubMenuModel.h"
#include "ui/menus/textfocus.h"
#include "ui/tooltips.h"
#include "ui/userinterface.h"
#include "ui/windows/childwindows.h"
#include "ui/windows/jwind.h"
#include "ui/windows/jwind_record.h"
#include "view/frame/PatcherFrameComponent.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jgraphics.h"
#include "zub/menu.h"
#include "zub/obex.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/typedmess.h"
#include "zub/window.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <utility>

int8_t g_zub_inside_titleset;

static std::array<int, 6> s_cascade; // how many new windows stand at each place

// So long after a window appears, its moves are the window manager's, which gives it a place. They
// can't be heard while many documents are opened at once: only steps that the loop takes count.
constexpr int placementSteps = 4, placementStep = 225; // milliseconds

// --- Sizes

static juce::BorderSize<int> frame_of(const juce::ComponentPeer& peer) {
    const auto frame = peer.getFrameSizeIfPresent();
    return frame ? *frame : juce::BorderSize<int>();
}

using Constrainer = ZubTopLevelWindow::PatcherBoundsConstrainer;

Constrainer::PatcherBoundsConstrainer(object* owner) {
    juce::Component* component = nullptr;
    if (const method get = zgetfn(owner, "getframecomponent"_sym))
        get(owner, &component);
    frame = component;
    setSizeLimits(50, 50, 32768, 32768);
}

void Constrainer::checkBounds(juce::Rectangle<int>& bounds, const juce::Rectangle<int>& previous,
                              const juce::Rectangle<int>& limits, bool stretchingTop,
                              bool stretchingLeft, bool stretchingBottom, bool stretchingRight) {
    const auto* const around = dynamic_cast<PatcherFrameComponent*>(frame.get());
    const juce::ComponentPeer* const peer = around ? around->getPeer() : nullptr;
    const auto* const window =
        peer ? around->findParentComponentOfClass<ZubTopLevelWindow>() : nullptr;
    if (!window) {
        ComponentBoundsConstrainer::checkBounds(bounds, previous, limits, stretchingTop,
                                                stretchingLeft, stretchingBottom, stretchingRight);
        return;
    }
    const juce::BorderSize<int> border = frame_of(*peer);
    juce::Rectangle<int> canvas = around->getPatcherComponentBoundsForPatcherFrameComponentBounds(
        window->getContentComponentBoundsForBounds(border.subtractedFrom(bounds)));
    const int width = std::max(0, std::clamp(canvas.getWidth(), getMinimumWidth(),
                                             std::max(getMinimumWidth(), getMaximumWidth())));
    const int height = std::max(0, std::clamp(canvas.getHeight(), getMinimumHeight(),
                                              std::max(getMinimumHeight(), getMaximumHeight())));
    if (stretchingTop)
        canvas = canvas.withTop(canvas.getBottom() - height);
    if (stretchingLeft)
        canvas = canvas.withLeft(canvas.getRight() - width);
    if (stretchingRight)
        canvas.setWidth(width);
    if (stretchingBottom)
        canvas.setHeight(height);
    bounds = border.addedTo(window->getBoundsForContentComponentBounds(
        around->getBoundsForPatcherComponentBounds(canvas)));
}

juce::Rectangle<int> Constrainer::around(const ZubTopLevelWindow& window, int width,
                                         int height) const {
    const auto* const patcher = dynamic_cast<PatcherFrameComponent*>(frame.get());
    if (!patcher)
        return {width, height};
    return frame_of(*window.getPeer())
        .addedTo(window.getBoundsForContentComponentBounds(
            patcher->getBoundsForPatcherComponentBounds({width, height})));
}

juce::Rectangle<int> Constrainer::getSmallest(const ZubTopLevelWindow& window) const {
    return around(window, getMinimumWidth(), getMinimumHeight());
}

juce::Rectangle<int> Constrainer::getLargest(const ZubTopLevelWindow& window) const {
    return around(window, getMaximumWidth(), getMaximumHeight());
}

// It is the window manager that sizes the window when the user drags an edge. A window that was
// told to be smaller, or larger, stays so.
void ZubTopLevelWindow::updateNativeLimits() {
    juce::ComponentPeer* const peer = getPeer();
    if (!ready || !peer)
        return;
    const juce::Rectangle<int> now = frame_of(*peer).addedTo(getBounds()),
                               smallest = constrainer.getSmallest(*this),
                               largest = constrainer.getLargest(*this);
    nativeLimits.setSizeLimits(std::min(now.getWidth(), smallest.getWidth()),
                               std::min(now.getHeight(), smallest.getHeight()),
                               std::max(now.getWidth(), largest.getWidth()),
                               std::max(now.getHeight(), largest.getHeight()));
    peer->setConstrainer(&nativeLimits);
}

int ZubTopLevelWindow::getMenuBarHeight() const {
    const juce::Component* const menu = getMenuBarComponent();
    return menu ? menu->getHeight() : 0;
}

juce::Rectangle<int>
ZubTopLevelWindow::getContentComponentBoundsForBounds(juce::Rectangle<int> r) const {
    const int above = getTitleBarHeight() + getMenuBarHeight();
    return {r.getX(), r.getY() + above, r.getWidth(), std::max(0, r.getHeight() - above)};
}

juce::Rectangle<int>
ZubTopLevelWindow::getBoundsForContentComponentBounds(juce::Rectangle<int> r) const {
    const int above = getTitleBarHeight() + getMenuBarHeight();
    return {r.getX(), r.getY() - above, r.getWidth(), std::max(0, r.getHeight() + above)};
}

// --- Life

constexpr int title_height = 47; // at most, with some room above

// Where the display is too small for a window, it comes closer to the corner, and then gets
// smaller.
static juce::Rectangle<int> seen_whole(juce::Rectangle<int> content, int menuheight,
                                       const juce::Displays::Display* display) {
    constexpr int edge = 8; // at most, of the frame around
    return display ? content.constrainedWithin(display->userArea.reduced(edge, 0)
                                                   .withTrimmedTop(title_height + menuheight)
                                                   .withTrimmedBottom(edge))
                   : content;
}

// In title and task bars. Not once the program ends: if the display is lost, so much data would
// wait for ever to be sent.
static void show_programicon(const juce::Component& window) {
    static const juce::Image icon = [] {
        juce::Image picture(juce::Image::ARGB, 64, 64, true);
        juce::Graphics g(picture);
        juce::Drawable* drawing = nullptr;
        jsvg_load_drawable("zub.svg", &drawing);
        if (drawing)
            drawing->drawWithin(g, picture.getBounds().toFloat(), juce::RectanglePlacement::centred,
                                1);
        return picture;
    }();
    juce::ComponentPeer* const peer = window.getPeer();
    if (peer && !juce::MessageManager::getInstance()->hasStopMessageBeenSent())
        peer->setIcon(icon);
}

static symbol* path_of(object* owner) {
    symbol* const path = owner ? object_attr_getsym(owner, "filepath"_sym) : nullptr;
    return path && *path->name ? path : nullptr;
}

// A file that is opened twice would hide its first window, and sound double for no visible reason.
void ZubTopLevelWindow::comeBesideCopies() {
    constexpr int step = 25, near = 12; // window managers move them a little
    const juce::Point<int> before = getPosition();
    juce::Point<int> place = before;
    const symbol* const path = path_of(owner);
    for (int i = 0; path && i < getNumTopLevelWindows(); ++i) {
        const auto* const other = dynamic_cast<ZubTopLevelWindow*>(getTopLevelWindow(i));
        if (!other || other == this || !other->isVisible() || path_of(other->owner) != path)
            continue;
        const juce::Point<int> off = other->getPosition() - place;
        if (std::abs(off.x) > near || std::abs(off.y) > near + step) // tall ones can't go down
            continue;
        place += {step, step};
        i = -1; // another one may stand there
    }
    if (place == before)
        return;
    setTopLeftPosition(place);
    comeWithinDisplays();
}

ZubTopLevelWindow::ZubTopLevelWindow(_jwind* windowObject, object* windowOwner)
    : DocumentWindow({}, juce::Colours::white, allButtons, false), window(windowObject),
      owner(windowOwner), constrainer(windowOwner) {
    setConstrainer(&constrainer);
    setWantsKeyboardFocus(false);
    setUsingNativeTitleBar(true);
    setDropShadowEnabled(false);
    setResizable(true, false);
    savedTitleBarHeight = getTitleBarHeight();
    addKeyListener(&jm_shortcuts());
    offer_tooltips(*this);
    updateMenuBar();

    double rect[4] = {};
    object_attr_getdouble_array(owner, "windowrect"_sym, 4, rect);
    juce::Rectangle<int> content(juce::roundToInt(rect[0]), juce::roundToInt(rect[1]),
                                 juce::roundToInt(rect[2]), juce::roundToInt(rect[3]));
    const bool cascades = rect[0] == 0 && rect[1] == 0;
    if (cascades)
        content = seen_whole(content.withPosition(getCanonicalPosition()), getMenuBarHeight(),
                             juce::Desktop::getInstance().getDisplays().getPrimaryDisplay());
    setBounds(getBoundsForContentComponentBounds(content));
    firstPlace = getPosition();
    for (int slot = 0; !cascades && slot < (int)s_cascade.size(); ++slot)
        if (content.getPosition() == cascadePlace(slot)) // it was left there, and comes back
            cascadeSlot = slot;
    if (cascadeSlot != noSlot)
        ++s_cascade[cascadeSlot];
    addToDesktop();
    show_programicon(*this);
    ready = true;
    updateTitle();
    updateDirty();
    updateBackgroundColor();
}

ZubTopLevelWindow::~ZubTopLevelWindow() {
    ready = false;
    makeInvisible();
    removeFromDesktop();
}

juce::Point<int> ZubTopLevelWindow::cascadePlace(int slot) {
    const juce::Displays::Display* const display =
        juce::Desktop::getInstance().getDisplays().getPrimaryDisplay();
    const juce::Point<int> corner =
        display ? display->userArea.getPosition() : juce::Point<int>(0, 0);
    // Of the content: above it there has to be room for the title and the menus.
    return corner + juce::Point<int>(25 + 25 * slot, title_height + getMenuBarHeight() + 25 * slot);
}

// Picks the place where the fewest new windows stand.
juce::Point<int> ZubTopLevelWindow::getCanonicalPosition() {
    cascadeSlot =
        static_cast<int>(std::min_element(s_cascade.begin(), s_cascade.end()) - s_cascade.begin());
    return cascadePlace(cascadeSlot);
}

void ZubTopLevelWindow::leaveCascade() {
    if (cascadeSlot != noSlot)
        --s_cascade[cascadeSlot];
    cascadeSlot = noSlot;
}

// --- What the document says

void ZubTopLevelWindow::setName(const juce::String& text) {
    g_zub_inside_titleset = 1;
    DocumentWindow::setName(text);
    g_zub_inside_titleset = 0;
}

void ZubTopLevelWindow::updateTitle() {
    const symbol* const title = owner ? object_attr_getsym(owner, "title"_sym) : nullptr;
    setName(readable_title(title ? title->name : nullptr));
    setProxyIcon();
}

void ZubTopLevelWindow::updateDirty() {
    const bool dirty = owner && object_attr_getchar(owner, "dirty"_sym);
    if (dirty == editedMark)
        return;
    editedMark = dirty;
    if (juce::ComponentPeer* const peer = getPeer())
        peer->setDocumentEditedStatus(editedMark);
}

bool ZubTopLevelWindow::externalEditorEnabled() const {
    return path_of(owner) != nullptr;
}

void ZubTopLevelWindow::setProxyIcon() {
    juce::ComponentPeer* const peer = getPeer();
    const symbol* const path = path_of(owner);
    if (!peer || !path || object_attr_getchar(owner, "titleoverride"_sym))
        return;
    t_pathid folder = 0;
    char name[FILE_NAME_SIZE], systempath[PATH_NAME_SIZE];
    if (path_frompathname(path->name, &folder, name) || !*name ||
        path_toabsolutesystempath(folder, name, systempath))
        return;
    peer->setRepresentedFile(juce::File(juce::String::fromUTF8(systempath)));
    peer->setDocumentEditedStatus(editedMark);
}

bool ZubTopLevelWindow::canHaveTransparentBackground() const {
    return plainBorder || isFullScreen() || (!isOnDesktop() && reallyFullScreen) ||
           (owner && object_attr_getchar(owner, "enabletransparentbgwithtitlebar"_sym));
}

juce::Colour ZubTopLevelWindow::getOwnerBackgroundColor() const {
    _jrgba color{1, 1, 1, 1};
    if (!owner || object_attr_getjrgba(owner, "bgcolor"_sym, &color))
        return juce::Colours::white;
    const juce::Colour result = juce_color_from_jrgba(color);
    const bool shinesThrough =
        canHaveTransparentBackground() && juce::Desktop::canUseSemiTransparentWindows();
    return shinesThrough ? result : result.withAlpha(1.0f);
}

void ZubTopLevelWindow::updateBackgroundColor() {
    const juce::Colour color = getOwnerBackgroundColor();
    if (color.isOpaque() != isOpaque())
        recreateDesktopWindow();
    else
        setBackgroundColour(color);
}

// --- Appearing

static juce::Component* component_of(object* owner) {
    juce::Component* component = nullptr;
    if (const method get = owner ? zgetfn(owner, "getcomponent"_sym) : nullptr)
        get(owner, &component);
    return component;
}

void ZubTopLevelWindow::updateComponent() {
    if (juce::Component* const component = component_of(owner))
        setContentNonOwned(component, false);
}

static juce::Component::SafePointer<ZubTopLevelWindow> s_kept;

void keep_keyboard(ZubTopLevelWindow& front) {
    s_kept = &front;
    const int clicks = juce::Desktop::getInstance().getMouseButtonClickCounter();
    juce::Timer::callAfterDelay(400, [=, window = juce::Component::SafePointer(&front)] {
        if (!window || window != s_kept)
            return;
        s_kept = nullptr;
        const auto* const active =
            dynamic_cast<ZubTopLevelWindow*>(juce::TopLevelWindow::getActiveTopLevelWindow());
        if (window->isShowing() && active && active != window &&
            clicks == juce::Desktop::getInstance().getMouseButtonClickCounter() &&
            !juce::Component::getNumCurrentlyModalComponents())
            window->toFront(true);
    });
}

bool keeps_keyboard() {
    return s_kept != nullptr;
}

void ZubTopLevelWindow::makeVisible() {
    if (juce::Component* const component = component_of(owner)) {
        component->setSize(getWidth(), getHeight());
        setContentNonOwned(component, false);
    }
    if (!isVisible()) {
        if (hiddenPlace) {
            comeBack();
        } else if (!plainBorder && !reallyFullScreen && !isFullScreen()) {
            // Without a border, they are made to cover what they like. One that comes back after an
            // edit or a crash may hang over an edge, as its user has put it there.
            const bool returns =
                AppearBehind::isOn() || zubworkspace_inside_restore(zubworkspace_getglobal());
            if (!returns || !canBeReached())
                comeWithinDisplays();
            comeBesideCopies();
        }
        if (getPosition() != firstPlace)
            leaveCascade();
        appearHere();
    }
    setBroughtToFrontOnMouseClick(true);
    const bool appears = !isVisible(), behind = AppearBehind::isOn();
    if (appears && behind)
        appear_unfocused(*this);
    updateLayer(true); // first: a window manager may miss it while it takes the window in
    setVisible(true);
    if (appears && behind && !floating)
        stay_behind(*this);
    if (behind)
        return;
    toFront(true);
    if (appears && !floating)
        keep_keyboard(*this);
}

void ZubTopLevelWindow::place(juce::Rectangle<int> content) {
    const juce::Rectangle<int> bounds = getBoundsForContentComponentBounds(content);
    if (isBeingPlaced())
        firstPlace = bounds.getPosition();
    setBounds(bounds);
    if (hiddenPlace)
        hiddenPlace = getPosition();
}

// The window manager moves a window that it lets go, and places it anew when nobody asks for a
// place.
void ZubTopLevelWindow::comeBack() {
    const juce::Point<int> there = *std::exchange(hiddenPlace, {});
    setTopLeftPosition(there.translated(1, 0)); // or the framework asks for no change
    setTopLeftPosition(there);
    returning = true;
}

// A document may come from a larger display, or from one that isn't there now. What filled its
// display fills this one.
void ZubTopLevelWindow::comeWithinDisplays() {
    const juce::Displays& displays = juce::Desktop::getInstance().getDisplays();
    const juce::Displays::Display* const display = displays.getDisplayForRect(getBounds());
    const bool fills = display && getWidth() >= display->userArea.getWidth() - title_height &&
                       getHeight() >= display->userArea.getHeight() - title_height;
    if (!displays.getRectangleList(false).containsRectangle(getBounds()))
        setBounds(getBoundsForContentComponentBounds(seen_whole(
            getContentComponentBoundsForBounds(getBounds()), getMenuBarHeight(), display)));
    if (juce::ComponentPeer* const peer = fills && isResizable() ? getPeer() : nullptr)
        peer->setMaximised(true);
}

// By its title, which the window manager adds above.
bool ZubTopLevelWindow::canBeReached() const {
    constexpr int height = 20, handle = 100;
    const juce::Rectangle<int> title = getBounds().withHeight(height).translated(0, -height);
    const auto& displays = juce::Desktop::getInstance().getDisplays().displays;
    return std::any_of(displays.begin(), displays.end(), [&](const auto& each) {
        const juce::Rectangle<int> seen = each.totalArea.getIntersection(title);
        return seen.getHeight() == height && seen.getWidth() >= std::min(handle, title.getWidth());
    });
}

void ZubTopLevelWindow::makeInvisible() {
    if (isVisible() && !isFullScreen())
        hiddenPlace = getPosition();
    updateLayer(false);
    setVisible(false);
    jwind_checkactive(window);
    clearContentComponent();
    leaveCascade();
}

// After a crash it comes back where it was last, unless it was closed.
static void keep_place() {
    if (g_zubworkspace_changed)
        g_zubworkspace_changed();
}

void ZubTopLevelWindow::resized() {
    DocumentWindow::resized();
    updateNativeLimits();
    keep_place();
}

void ZubTopLevelWindow::visibilityChanged() {
    if (!AppearBehind::isOn()) // it brings the window to the front
        DocumentWindow::visibilityChanged();
    updateNativeLimits();
    keep_place();
}

void ZubTopLevelWindow::moved() {
    DocumentWindow::moved();
    updateNativeLimits();
    const juce::ComponentPeer* const peer = getPeer();
    if (!ready || !peer || !isVisible())
        return;
    if (owner)
        object_attr_touch(owner, "rect"_sym);
    keep_place();
    if (isBeingPlaced())
        takeFirstPlace();
    else
        leaveCascade();
}

void ZubTopLevelWindow::appearHere() {
    firstPlace = getPosition();
    if (std::exchange(placementStepsLeft, placementSteps) == 0)
        countPlacement();
}

void ZubTopLevelWindow::countPlacement() {
    juce::Timer::callAfterDelay(placementStep, [self = SafePointer<ZubTopLevelWindow>(this)] {
        if (self && --self->placementStepsLeft > 0)
            self->countPlacement();
    });
}

bool ZubTopLevelWindow::isBeingPlaced() const {
    return isVisible() && placementStepsLeft > 0;
}

// The frame wasn't known when the place was asked for, so it came to stand there instead of the
// content. Left alone, a document would creep down each time it is saved and opened.
void ZubTopLevelWindow::takeFirstPlace() {
    const juce::ComponentPeer* const peer = getPeer();
    if (!peer || !isBeingPlaced() || isFullScreen() || getPosition() == firstPlace)
        return;
    const juce::BorderSize<int> frame = frame_of(*peer);
    const juce::Point<int> off = getPosition() - firstPlace;
    if (frame.getTop() == 0) { // not known yet, or there is none
        juce::Timer::callAfterDelay(50, [self = SafePointer<ZubTopLevelWindow>(this)] {
            if (self)
                self->takeFirstPlace();
        });
        return;
    }
    // A wide window may have been moved sideways, too, so that its frame is seen whole. One that
    // comes back belongs where it was, wherever the window manager has put it.
    const bool isOffByFrame = off.y == frame.getTop() && std::abs(off.x) <= frame.getLeftAndRight();
    // A window manager may put a new window into the corner, and leave it there when the window's
    // size changes at that moment.
    const bool isInCorner =
        getPosition().isOrigin() || getPosition() == juce::Point(frame.getLeft(), frame.getTop());
    if (std::exchange(returning, false) || isOffByFrame || isInCorner)
        setTopLeftPosition(firstPlace);
}

void ZubTopLevelWindow::moveIfOffDisplay() {
    const juce::ComponentPeer* const peer = getPeer();
    if (!peer || isFullScreen())
        return;
    const juce::Rectangle<int> all =
        juce::Desktop::getInstance().getDisplays().getRectangleList(true).getBounds();
    const juce::BorderSize<int> frame = frame_of(*peer);
    const int height = frame.getTop() == 0 && !plainBorder ? 20 : frame.getTop();
    const juce::Rectangle<int> strip(getX() - frame.getLeft(), getY() - height,
                                     getWidth() + frame.getLeftAndRight(), height);
    if (all.isEmpty() || all.contains(strip))
        return;
    const int dx = strip.getX() < all.getX()           ? all.getX() - strip.getX()
                   : strip.getRight() > all.getRight() ? all.getRight() - strip.getRight()
                                                       : 0;
    const int dy = strip.getY() < all.getY()  ? all.getY() - strip.getY()
                   : all.getBottom() < getY() ? all.getBottom() - getY() - getHeight() / 2
                                              : 0;
    setTopLeftPosition(getX() + dx, getY() + dy);
}

// --- The desktop window

int ZubTopLevelWindow::getDesktopWindowStyleFlags() const {
    using Peer = juce::ComponentPeer;
    return DocumentWindow::getDesktopWindowStyleFlags() |
           (isOpaque() ? Peer::windowHasDropShadow : 0) | (floating ? Peer::windowIsFloating : 0) |
           (plainBorder ? Peer::windowHasPlainBorder : 0) | (hud ? Peer::windowIsHUD : 0);
}

void ZubTopLevelWindow::change(bool& flag, bool on) {
    if (flag == on)
        return;
    flag = on;
    recreateDesktopWindow();
}

void ZubTopLevelWindow::setRecreateDisabled(bool disabled) {
    recreateDisabled = disabled;
    if (!disabled && recreatePending)
        recreateDesktopWindow();
}

bool ZubTopLevelWindow::isPressed() const {
    const juce::MouseInputSource mouse = juce::Desktop::getInstance().getMainMouseSource();
    const juce::Component* const pressed =
        mouse.isDragging() ? mouse.getComponentUnderMouse() : nullptr;
    return pressed && (pressed == this || isParentOf(pressed));
}

void ZubTopLevelWindow::recreateDesktopWindow() {
    if (!isOnDesktop() || !ready)
        return;
    recreatePending = recreateDisabled;
    if (recreateDisabled)
        return;
    if (isPressed()) { // the release would go with the window, and the next click be taken for it
        if (!std::exchange(awaitsRelease, true))
            juce::Timer::callAfterDelay(20, [window = SafePointer(this)] {
                if (!window)
                    return;
                window->awaitsRelease = false;
                window->recreateDesktopWindow();
            });
        return;
    }
    const bool wasVisible = isVisible(), wasFull = reallyFullScreen, wasMinimised = isMinimised(),
               wasMaximised = getPeer()->isMaximised();
    if (owner)
        object_method(owner, "recreate_invis"_sym);
    setVisible(false);
    const juce::Rectangle<int> place =
        isFullScreen() ? getPeer()->getNonFullScreenBounds() : juce::Rectangle<int>();
    if (isFullScreen())
        getPeer()->setFullScreen(false);
    reallyFullScreen = wasFull; // the old window may have reported that it left it
    removeFromDesktop();
    if (!place.isEmpty())
        setBounds(place); // a window manager would have done it later

    setBackgroundColour(getOwnerBackgroundColor());
    // A full screen shows no title bar, but has to find it when it ends.
    setTitleBarHeight(plainBorder ? 0 : savedTitleBarHeight);
    setUsingNativeTitleBar(!plainBorder);
    const int buttons = (hasCloseButton ? closeButton : 0) |
                        (hasZoomButton && isResizable() ? maximiseButton : 0) |
                        (hasMinimiseButton ? minimiseButton : 0);
    setTitleBarButtonsRequired(plainBorder ? 0 : buttons, false);
    updateMenuBar();
    addToDesktop();
    show_programicon(*this);

    if (reallyFullScreen) // before it appears: a window manager may miss it while it takes it in
        getPeer()->setFullScreen(true);
    updateLayer(wasVisible);
    if (wasMaximised)
        getPeer()->setMaximised(true);
    if (wasVisible) {
        appearHere();
        if (!wasMinimised)
            toFront(true);
    }
    getPeer()->setDocumentEditedStatus(editedMark);
    if (!plainBorder && !reallyFullScreen && !floating)
        setProxyIcon();
    setVisible(wasVisible);
    if (wasVisible && wasMinimised)
        setMinimised(true);
    if (owner)
        object_method(owner, "recreate_vis"_sym);
}

bool ZubTopLevelWindow::isFullScreen() const {
    const juce::ComponentPeer* const peer = getPeer();
    return peer && (peer->isFullScreen() || peer->isKioskMode());
}

void ZubTopLevelWindow::setReallyFullScreen(bool on) {
    reallyFullScreen = on;
    if (juce::ComponentPeer* const peer = getPeer())
        peer->setFullScreen(on);
}

void ZubTopLevelWindow::setTopmost(bool on) {
    topmost = on;
    updateLayer(isVisible());
}

// Dialogs know then that they have to lie above it. Of hidden windows, the window manager forgets
// it.
void ZubTopLevelWindow::updateLayer(bool isSeen) {
    if (juce::ComponentPeer* const peer = getPeer())
        peer->setAlwaysOnTop(isSeen && (floating || topmost));
}

void ZubTopLevelWindow::fullScreenChanged(bool on) {
    reallyFullScreen = on; // the window manager may have done it
    if (!ready)
        return;
    updateMenuBar(); // there is none in full screen
    if (owner) {
        object_method(owner, "fullscreenchanged"_sym, (long)on);
        object_notify(owner, on ? "fullscreen_entered"_sym : "fullscreen_exited"_sym, nullptr);
    }
    object_attr_touch(window, "fullscreen"_sym);
}

bool ZubTopLevelWindow::wantsMenu() const {
    return !floating && !plainBorder && jwind_userwantsmenu(window) && !isFullScreen();
}

// The content stays where it is, but for full screens, whose size is given.
void ZubTopLevelWindow::updateMenuBar() {
    if ((getMenuBarComponent() != nullptr) == wantsMenu())
        return;
    const juce::Rectangle<int> content = getContentComponentBoundsForBounds(getBounds());
    setMenuBar(wantsMenu() ? &jm_mainmenu() : nullptr); // which knows the height
    if (wantsMenu())
        setMenuBarComponent(new WindowMenuBar);
    if (!isOnDesktop())
        setBounds(getBoundsForContentComponentBounds(content));
}

void ZubTopLevelWindow::updateUserWantsMenu() {
    const juce::Rectangle<int> content = getContentComponentBoundsForBounds(getBounds());
    updateMenuBar();
    if (isOnDesktop() && !isFullScreen())
        setBounds(getBoundsForContentComponentBounds(content));
}

// --- What the user does

// The window manager's button leaves the focus where somebody types.
void ZubTopLevelWindow::closeButtonPressed() {
    text_finish(window, [closed = window] {
        if (jwind_isopen(closed))
            jwind_close(closed);
    });
}

void ZubTopLevelWindow::broughtToFront() {
    if (ready && interface_gettopwindow() != window)
        activate(isActiveWindow());
}

void ZubTopLevelWindow::activeWindowStatusChanged() {
    DocumentWindow::activeWindowStatusChanged();
    if (ready)
        activate(isActiveWindow());
}

// What had the keys is gone, such as a name that was typed: the patcher gets them back.
bool ZubTopLevelWindow::keyPressed(const juce::KeyPress& key) {
    const juce::Component* const focused = getCurrentlyFocusedComponent();
    if ((focused && focused != this) || !owner || object_classname(owner) != "patcherview"_sym)
        return false;
    void* view = nullptr;
    object_method(owner, "currenttabpatcherview"_sym, &view);
    object_method(view, "select"_sym);
    juce::Component* const canvas = getCurrentlyFocusedComponent();
    return canvas && canvas != this && canvas->keyPressed(key);
}

// Bars show which window is active. The canvas between them looks the same, and may hold thousands
// of boxes.
static void repaint_bars(juce::ResizableWindow& window) {
    juce::RectangleList<int> bars(window.getLocalBounds());
    if (const auto* const frame =
            dynamic_cast<PatcherFrameComponent*>(window.getContentComponent())) {
        bars.subtract(window.getLocalArea(
            frame, frame->getPatcherComponentBoundsForPatcherFrameComponentBounds(
                       frame->getLocalBounds())));
        for (int side = 0; side < 4; ++side) // which may lie over the canvas
            if (const juce::Component* const toolbar = frame->getToolbar(side))
                bars.add(window.getLocalArea(toolbar, toolbar->getLocalBounds()));
    }
    for (const juce::Rectangle<int>& bar : bars)
        window.repaint(bar);
}

// JUCE also calls this when nothing has changed.
void ZubTopLevelWindow::activate(bool isNowActive) {
    void* const zub = "zub"_sym->thing;
    const bool known = interface_gettopwindow() == window;
    if (isNowActive == (object_attr_getchar(window, "active"_sym) != 0) && (!isNowActive || known))
        return;
    object_attr_setchar(window, "active"_sym, isNowActive);
    if (isNowActive) {
        object_attr_setobj(zub, "activewindow"_sym, window);
        if (!floating) {
            void* const before = interface_gettopnonfloatingwindow();
            object_attr_setobj(zub, "activenonfloatingwindow"_sym, window);
            // It looked active until now. That of a plug-in is an object of another kind.
            if (before && object_classname(before) == "jwind"_sym && ((_jwind*)before)->component)
                repaint_bars(*((_jwind*)before)->component);
        }
    }
    repaint_bars(*this);
    // Later, because whoever hears of it may close the window, which JUCE is still busy with.
    juce::MessageManager::callAsync([self = SafePointer<ZubTopLevelWindow>(this), isNowActive] {
        if (!self)
            return;
        if (void* const target = object_attr_getobj(self->window, "commandtarget"_sym))
            object_method(target, "activate"_sym, isNowActive ? -1 : 0);
        if (isNowActive)
            sysmenu_update();
    });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
