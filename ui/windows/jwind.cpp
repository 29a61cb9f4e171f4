// The class of window objects: their messages and their life.
#include "ui/windows/jwind.h"

#include "app/menustate.h"
#include "app/settings/preferences.h"
#include "graphics/windowrect.h"
#include "kernel/object/messagerow.h"
#include "ui/menus/jmenu.h"
#include "ui/userinterface.h"
#include "ui/windows/jwind_record.h"
#include "ui/windows/windoworder.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <cstddef>
#include <utility>

// Carries out the messages sent to a window object on its ZubTopLevelWindow, and passes changes of
// the owner on to that window. jwind_new ties the record to its owner and makes the component;
// jwind_notify then keeps the pointers to owner and command target valid, and jwind_free takes
// everything down in a fixed order. Rectangles are those of the content on the screen, not of the
// window's frame. Commands that can come from a menu finish by handing their item to the menu bar.
// One shared HiddenMenuBars object decides for all windows whether menu bars may show.
// jwind_initclass must run before the first window is made.
static zubclass* s_jwind_class;

// The pointer is cast without a test, so it must be a window object.
ZubTopLevelWindow* jwind_component(const void* window) {
    return ((const _jwind*)window)->component;
}

// Hidden menu bars come back while the pointer is at the upper edge of a screen, and stay until it
// is in a window again, on its way from a menu.
class HiddenMenuBars : private juce::Timer {
public:
    // The timer runs only while the bars are meant to be hidden. At ten looks a second, a bar
    // comes back about a tenth of a second after the pointer has reached the edge.
    void hide(bool on) {
        if (on)
            startTimerHz(10);
        else
            stopTimer();
        show(!on);
    }
    bool areShown() const { return shown; }

private:
    void show(bool on) {
        // The new state is stored before the windows are told, since jwind_userwantsmenu reads it.
        // The function answers false each time, so the search doesn't stop at a window and all of
        // them are updated.
        if (std::exchange(shown, on) != on)
            find_window([](const _jwind* x) { return x->component->updateUserWantsMenu(), false; });
    }

    // Also true when the pointer is over no window of this kind, as over the desktop or an open
    // popup menu, so the bars stay on the way there. A window without a bar gives false.
    static bool isInMenu(juce::Point<int> pointer) {
        const juce::Component* const under = juce::Desktop::getInstance().findComponentAt(pointer);
        const auto* const window =
            under ? dynamic_cast<ZubTopLevelWindow*>(under->getTopLevelComponent()) : nullptr;
        const juce::Component* const bar = window ? window->getMenuBarComponent() : nullptr;
        return !window || (bar && (under == bar || bar->isParentOf(under)));
    }

    void timerCallback() override {
        const juce::Point<int> pointer = juce::Desktop::getMousePosition();
        const auto* const display =
            juce::Desktop::getInstance().getDisplays().getDisplayForPoint(pointer);
        // Measured against the display under the pointer: on one whose area begins at y = -1080,
        // the pointer has to be at -1080, not at 0.
        if (display && pointer.y <= display->totalArea.getY())
            show(true);
        else if (shown && !isInMenu(pointer) && !juce::Component::getNumCurrentlyModalComponents())
            show(false);
    }

    // Bars show from the start, until cocoa_utils_showmenubar(0) is called.
    bool shown = true;
};

static HiddenMenuBars& hidden_menubars() {
    // Made at the first use and never deleted, so no timer is destroyed while the program's
    // statics are taken down.
    static auto& only = *new HiddenMenuBars;
    return only;
}

bool jwind_userwantsmenu(const void* window) {
    // Both must agree: the window's own wish and the state shared by all windows. A window that
    // wants no menu gets none at the edge of the screen either.
    return ((const _jwind*)window)->userwantsmenu && hidden_menubars().areShown();
}

void cocoa_utils_showmenubar(long on) {
    hidden_menubars().hide(!on);
}

// --- Geometry

long jwind_getrect(void* window, _rect* rect) {
    const ZubTopLevelWindow* const w = ((_jwind*)window)->component;
    // The geometry functions answer 0 when there is no component, and leave the rectangle as it
    // was; -1 means success.
    if (!w)
        return 0;
    // Content inside the window has bounds relative to it, so the window's position is added:
    // content at (0, 22) in a window at (100, 200) lies at (100, 222). Content that is not inside
    // keeps its bounds as they are. With no content, the place it would have is worked out from
    // the window's bounds.
    const juce::Component* const content = w->getContentComponent();
    const juce::Rectangle<int> r =
        content ? content->getBounds() +
                      (w->isParentOf(content) ? w->getPosition() : juce::Point<int>())
                : w->getContentComponentBoundsForBounds(w->getBounds());
    *rect = rect_of(r);
    return -1;
}

// Where the content lies again once a full screen ends.
static long jwind_getsaverect(_jwind* x, _rect* rect) {
    ZubTopLevelWindow* const w = x->component;
    // The peer is only taken in full screen. Otherwise, or when it remembers no earlier bounds,
    // the present rectangle is the answer.
    const juce::ComponentPeer* const peer = w && w->isFullScreen() ? w->getPeer() : nullptr;
    if (!peer || peer->getNonFullScreenBounds().isEmpty())
        return jwind_getrect(x, rect);
    // The menu bar's strip is taken off the top, as it isn't content. With a bar 24 high, bounds
    // at y = 50 with a height of 600 give y = 74 and a height of 576.
    const bool menu = !w->isFloating() && jwind_userwantsmenu(x);
    const juce::Rectangle<int> r = peer->getNonFullScreenBounds().withTrimmedTop(
        menu ? w->getLookAndFeel().getDefaultMenuBarHeight() : 0);
    *rect = rect_of(r);
    return -1;
}

long jwind_setrect(void* window, const _rect* rect) {
    ZubTopLevelWindow* const w = ((_jwind*)window)->component;
    if (!w)
        return 0;
    // Takes the kind of rectangle that jwind_getrect gives, so callers can read one, change a part
    // and write it back. It goes through possible_window first and needn't arrive exactly as
    // asked.
    w->place(bounds_of(possible_window(*rect)));
    return -1;
}

static void jwind_screentocanvas(_jwind* x, long sx, long sy, double* cx, double* cy) {
    // A null source stands for the screen. The canvas is the component's own area, with its origin
    // at the upper left corner.
    const auto point =
        x->component->getLocalPoint(nullptr, juce::Point<float>((float)sx, (float)sy));
    *cx = point.x;
    *cy = point.y;
}

// The way back, in whole pixels: 110.6 becomes 111, so a point that goes there and back may lose
// its fraction.
static void jwind_canvastoscreen(_jwind* x, long* sx, long* sy, double cx, double cy) {
    const auto point = x->component->localPointToGlobal(juce::Point<double>(cx, cy).toFloat());
    *sx = juce::roundToInt(point.x);
    *sy = juce::roundToInt(point.y);
}

static void jwind_movetomainscreen(_jwind* x) {
    const juce::Displays::Display* const display =
        juce::Desktop::getInstance().getDisplays().getPrimaryDisplay();
    _rect rect;
    if (!display || !jwind_getrect(x, &rect))
        return;
    // Only the position changes; the size is the one just read. On a display that begins at (0, 0)
    // the content goes to (100, 100).
    rect.x = display->totalArea.getX() + 100;
    rect.y = display->totalArea.getY() + 100;
    jwind_setrect(x, &rect);
}

// --- Messages

static void process_menuitem(long count, const atom* atoms) {
    // The first atom is the menu item. A message without atoms has none to report.
    if (count > 0)
        interface_menubar_process(atom_getlong(atoms));
}

// A message may come while a menu is open, whose caller still looks at the window.
static long jwind_closemessage(_jwind* x, symbol*, long, atom*) {
    // Menus are dismissed only if something modal blocks this window. If no menu was open, as with
    // a dialog, the window is closed at once, as when nothing blocks it.
    if (!x->component->isCurrentlyBlockedByAnotherModalComponent() ||
        !juce::PopupMenu::dismissAllActiveMenus())
        return jwind_close(x);
    constexpr int until_it_returns = 50;
    // The answer goes back before the window closes, so the result of jwind_close is lost in this
    // case.
    juce::Timer::callAfterDelay(until_it_returns,
                                [x, there = juce::Component::SafePointer(x->component)] {
                                    // The window may be freed during the delay. The safe pointer
                                    // is then null, and it is tested before x is touched.
                                    if (there && jwind_isopen(x))
                                        jwind_close(x);
                                });
    return -1;
}

static void jwind_minimize(_jwind* x, symbol*, long count, atom* atoms) {
    // Hidden and floating windows are left as they are, but the menu item is processed all the
    // same.
    if (x->component->isVisible() && !x->component->isFloating())
        x->component->setMinimised(true);
    process_menuitem(count, atoms);
}

static void jwind_restore(_jwind* x, symbol*, long count, atom* atoms) {
    x->component->setMinimised(false);
    process_menuitem(count, atoms);
}

static void jwind_zoomwindow(_jwind* x, symbol*, long count, atom* atoms) {
    cocoa_utils_zoom(native_handle_of(x));
    process_menuitem(count, atoms);
}

static void jwind_refresh(_jwind* x, symbol*, long, atom*) {
    x->component->sendLookAndFeelChange();
}

// A hidden one would appear empty.
void jwind_bringtofront(_jwind* x) {
    if (!x->component->isVisible())
        return;
    if (keeps_keyboard() && !x->component->isFloating())
        keep_keyboard(*x->component); // or one that has just opened would come back
    // True also gives the window the keyboard.
    x->component->toFront(true);
}

// keep_keyboard runs even where jwind_bringtofront did nothing, and also for floating windows,
// which that function leaves out.
static void jwind_stayinfront(_jwind* x) {
    jwind_bringtofront(x);
    keep_keyboard(*x->component);
}

static void jwind_vis(_jwind* x) {
    x->component->makeVisible();
}

// Such as the Preferences, the clue window and inspectors. Views that belong to tools have an
// owner.
static bool is_toolwithoutmenus(const _jwind* x) {
    // A patcher view without an owner is a document, and its window is never a tool, even when it
    // floats. Any other window is one if it wants no menus or floats. A window whose owner is gone
    // is no document.
    const bool document = x->assoc && object_classname(x->assoc) == "patcherview"_sym &&
                          !object_attr_getobj(x->assoc, "owner"_sym);
    return !document && (!x->userwantsmenu || x->component->isFloating());
}

static bool any_window_isvisible() {
    for (int i = 0; i < juce::TopLevelWindow::getNumTopLevelWindows(); ++i) {
        juce::TopLevelWindow* const each = juce::TopLevelWindow::getTopLevelWindow(i);
        const _jwind* const x = window_object_of(each);
        // Top level windows that have no window object count as well, so a visible dialog keeps
        // the program running.
        if (each->isVisible() && (!x || !is_toolwithoutmenus(x)))
            return true;
    }
    return false;
}

// The menus are in the windows: without one, nobody could reach the program any more.
static void quit_without_windows() {
    // The windows are counted once the message loop runs again, not now. A window that opens in
    // the same step as the last one closes is therefore found.
    juce::MessageManager::callAsync([] {
        if (auto* const application = juce::JUCEApplication::getInstance())
            if (!any_window_isvisible())
                application->systemRequestedQuit();
    });
}

static void jwind_invis(_jwind* x) {
    // Asked before the window is hidden, as the answer would be false afterwards. Hiding a window
    // that was already hidden, or one that doesn't float, doesn't lead to the question of
    // quitting.
    const bool helps = x->component->isVisible() && x->component->isFloating();
    x->component->makeInvisible();
    if (helps) // such as the Fonts window, which is never freed
        quit_without_windows();
}

static void jwind_updatecomponent(_jwind* x) {
    x->component->updateComponent();
}

static void jwind_retain(_jwind* x) {
    ++x->refcount;
}

// Nothing is freed when the count reaches 0: these two functions only keep the number, which the
// refcount attribute shows.
static void jwind_release(_jwind* x) {
    --x->refcount;
}

static void* jwind_externaleditor_enabled(_jwind* x) {
    return (void*)(long)x->component->externalEditorEnabled();
}

// What `function` answers: 0 when another program got the file.
template <class Function> static long with_file(_jwind* x, Function function) {
    t_pathid folder = 0;
    char name[FILE_NAME_SIZE];
    if (!x->component->externalEditorEnabled() ||
        path_frompathname(object_attr_getsym(x->assoc, "filepath"_sym)->name, &folder, name))
        return KERR_GENERIC;
    // Made for this one call and freed before the answer goes back. The name is in a local buffer,
    // so the function must not keep either of them.
    void* const workspace = object_new("nobox"_sym, "workspace"_sym);
    const long result = workspace ? function(workspace, (long)folder, name) : (long)KERR_GENERIC;
    object_free(workspace);
    return result;
}

static long jwind_showinfinder(_jwind* x) {
    return with_file(x, [](void* workspace, long folder, char* name) {
        return (long)object_method(workspace, "revealinfinder"_sym, folder, name);
    });
}

static long jwind_openexternaleditor(_jwind* x) {
    return with_file(x, [](void* workspace, long folder, char* name) {
        return (long)object_method(workspace, "open"_sym, folder, name, g_zubapp_externaleditor);
    });
}

static void jwind_scrollto(_jwind* x, void* left, void* top) {
    if (x->assoc)
        object_method(x->assoc, "scrollto"_sym, left, top);
}

static void jwind_fullscreen(_jwind* x, long on) {
    // Goes through the attribute, whose setter first prepares the window for full screen. Calling
    // the component directly would leave that out.
    object_attr_setchar(x, "fullscreen"_sym, on != 0);
}

static void jwind_topmost(_jwind* x, long on) {
    x->component->setTopmost(on != 0);
}

// Answers the command target, not the field named assoc; that one comes from jwind_getowner. The
// two are the same until the commandtarget attribute is set.
static void* jwind_getassoc(_jwind* x) {
    return x->commandtarget;
}

static void* jwind_getowner(_jwind* x) {
    return x->assoc;
}

static void* jwind_getwind(_jwind* x) {
    return x;
}

static void jwind_getcomponentpeer(_jwind* x, juce::ComponentPeer** peer) {
    *peer = x->component->getPeer();
}

static void jwind_getcomponent(_jwind* x, juce::Component** component) {
    *component = x->component;
}

static void repaint_now(_jwind* x) {
    x->component->repaint();
}

// Only sets the queue element. The painting is asked for in repaint_now, when the queue gets to
// it.
static void jwind_repaint(_jwind* x) {
    qelem_set(x->repaint);
}

static void jwind_moveifoffdisplay(_jwind* x) {
    x->component->moveIfOffDisplay();
}

static void* jwind_canclose(_jwind* x) {
    // Read from the style of the desktop window, which is the same source as for several of the
    // attributes.
    return (void*)(long)((x->component->getDesktopWindowStyleFlags() &
                          juce::ComponentPeer::windowHasCloseButton) != 0);
}

static void jwind_sendbehind(_jwind* x, void* other) {
    // Null when jwind_sendtoback finds no backmost window; then the order stays.
    if (other)
        windoworder_putbehind(native_handle_of(x), native_handle_of((_jwind*)other));
}

static void jwind_sendtoback(_jwind* x) {
    jwind_sendbehind(x, backmost_window());
}

static void jwind_sendwindowtoback(_jwind* x, symbol*, long count, atom* atoms) {
    jwind_sendtoback(x);
    process_menuitem(count, atoms);
}

static void jwind_previouswindow(_jwind* x, symbol*, long, atom*) {
    void* const before = jwind_getprev(x);
    // From the frontmost window it goes round to the backmost. With A, B, C from front to back and
    // A active, C comes to the front: C, A, B.
    if (void* const window = before ? before : backmost_window())
        jwind_bringtofront((_jwind*)window);
}

static void jwind_nextwindow(_jwind* x, symbol*, long, atom*) {
    // The neighbour is taken before this window goes to the back, which changes the order. With A,
    // B, C and A active, B is remembered, the order becomes B, C, A, and B gets the keyboard.
    // jwind_previouswindow then brings A back. The last window has none behind it, so the
    // frontmost is used.
    void* const behind = jwind_getnext(x);
    jwind_sendtoback(x);
    if (void* const window = behind ? behind : frontmost_window())
        jwind_bringtofront((_jwind*)window);
}

static void jwind_reference(_jwind* x) {
    // The command target may have its own reference to show; otherwise the program's browser
    // opens.
    if (const method show = x->commandtarget ? zgetfn(x->commandtarget, "reference"_sym) : nullptr)
        show(x->commandtarget, "reference"_sym, 0L, nullptr);
    else
        object_method("zub"_sym->thing, "showunibrowser"_sym);
}

static void* jwind_reference_enable(_jwind* x) {
    // Enabled when the command target has nothing to say about it, since jwind_reference then
    // still has the browser to show.
    const method enable =
        x->commandtarget ? zgetfn(x->commandtarget, "reference_enable"_sym) : nullptr;
    return enable ? enable(x->commandtarget, "reference"_sym) : (void*)1;
}

static void jwind_notify(_jwind* x, symbol*, symbol* message, void* sender, void* data) {
    // The sender can be both command target and owner, so the two tests are separate. Clearing the
    // pointers keeps jwind_free from detaching from objects that are gone.
    if (message == "free"_sym) {
        if (sender == x->commandtarget)
            x->commandtarget = nullptr;
        if (sender == x->assoc) {
            x->assoc = nullptr;
            x->component->ownerIsGone();
        }
    } else if (sender != x->assoc || !x->component) {
        // Other changes matter only when they come from the owner; those of a separate command
        // target are ignored.
        return;
    } else if (message == "attr_modified"_sym) {
        // Without data the name is null, which matches none of the attributes below.
        const symbol* const name = data ? (symbol*)object_method(data, "getname"_sym) : nullptr;
        if (name == "dirty"_sym)
            qelem_set(x->markedits); // asks all patchers inside: no edit waits for that
        else if (name == "title"_sym)
            x->component->updateTitle();
        else if (name == "bgcolor"_sym)
            x->component->updateBackgroundColor();
    } else if (message == "activetabviewchanged"_sym) {
        x->component->updateBackgroundColor();
    }
}

static void* jwind_withnativehandle(_jwind*, void* native) {
    return find_window([=](_jwind* x) {
        // An owner that can name its native window is asked first; the handle of this window
        // counts only if it can't.
        const method get = x->assoc ? zgetfn(x->assoc, "getnativewind"_sym) : nullptr;
        return (get ? get(x->assoc) : native_handle_of(x)) == native;
    });
}

// --- Life

static void mark_edits(_jwind* x) {
    x->component->updateDirty();
}

static void* jwind_new(symbol*, long count, atom* atoms) {
    // The first atom must hold the owner. Without one there is no window.
    auto* const owner = count > 0 ? (object*)atom_getobj(atoms) : nullptr;
    auto* const x = owner ? (_jwind*)object_alloc(s_jwind_class) : nullptr;
    if (!x)
        return nullptr;
    object_register("nobox"_sym, nullptr, x);
    // The command target starts as the owner and shares its one attachment. That is why a target
    // is attached or detached on its own only where it differs from assoc.
    x->assoc = x->commandtarget = owner;
    x->userwantsmenu = 1;
    // The queue elements are there before the owner is attached to, because a notice from it may
    // set markedits right away.
    x->repaint = qelem_new(x, (method)repaint_now);
    x->markedits = qelem_new(x, (method)mark_edits);
    object_attach_byptr_register(x, owner, "nobox"_sym);
    // Made last, as it is given x and finds the other fields filled.
    x->component = new ZubTopLevelWindow(x, owner);
    return x;
}

static void jwind_free(_jwind* x) {
    // Without a component there is nothing to take down, and the program isn't asked to quit.
    if (!x->component)
        return;
    // The queue elements go first, so that no waiting repaint or edit mark reaches a deleted
    // component.
    qelem_free(x->repaint);
    qelem_free(x->markedits);
    jwind_freelegacy(x);
    jmenu_cleartargetwind(x);
    // A separate target has an attachment of its own. When it is the owner, the detaching below
    // covers both.
    if (x->commandtarget && x->commandtarget != x->assoc)
        object_detach_byptr(x, x->commandtarget);
    if (x->assoc)
        object_detach_byptr(x, x->assoc);
    delete x->component;
    x->component = nullptr;
    // The question is put off to the message loop, where this window no longer counts.
    quit_without_windows();
}

void jwind_initclass() {
    if (s_jwind_class)
        return;
    zubclass* const c = class_new("jwind", (method)jwind_new, (method)jwind_free, sizeof(_jwind),
                                  nullptr, ATYPE_GIMME, 0);
    class_obexoffset_set(c, offsetof(_jwind, obex));
    jwind_addattributes(c);
    // Functions marked ATYPE_GIMME get the message's name, a count and atoms; the others get their
    // arguments directly. Some names share a function, such as selectwindow and bringtofront, or
    // imbed and retain.
    const messagerow messages[] = {
        {"scrollto", (method)jwind_scrollto},
        {"notify", (method)jwind_notify},
        {"close", (method)jwind_closemessage, ATYPE_GIMME},
        {"minimize", (method)jwind_minimize, ATYPE_GIMME},
        {"restore", (method)jwind_restore, ATYPE_GIMME},
        {"zoomwindow", (method)jwind_zoomwindow, ATYPE_GIMME},
        {"refresh", (method)jwind_refresh, ATYPE_GIMME},
        {"selectwindow", (method)jwind_bringtofront},
        {"bringtofront", (method)jwind_bringtofront},
        {"stayinfront", (method)jwind_stayinfront},
        {"vis", (method)jwind_vis},
        {"updatecomponent", (method)jwind_updatecomponent},
        {"invis", (method)jwind_invis},
        {"getrect", (method)jwind_getrect},
        {"getsaverect", (method)jwind_getsaverect},
        {"setrect", (method)jwind_setrect},
        {"imbed", (method)jwind_retain},
        {"retain", (method)jwind_retain},
        {"release", (method)jwind_release},
        {"externaleditor_enabled", (method)jwind_externaleditor_enabled},
        {"showinfinder", (method)jwind_showinfinder},
        {"openexternaleditor", (method)jwind_openexternaleditor},
        {"save", (method)jwind_save},
        {"saveas", (method)jwind_saveas},
        {"fullscreen", (method)jwind_fullscreen},
        {"getassoc", (method)jwind_getassoc},
        {"getowner", (method)jwind_getowner},
        {"getwind", (method)jwind_getwind},
        {"getsyswind", (method)native_handle_of},
        {"getcomponentpeer", (method)jwind_getcomponentpeer},
        {"getcomponent", (method)jwind_getcomponent},
        {"repaint", (method)jwind_repaint},
        {"screentocanvas", (method)jwind_screentocanvas},
        {"canvastoscreen", (method)jwind_canvastoscreen},
        {"moveifoffdisplay", (method)jwind_moveifoffdisplay},
        {"focusonvis", method_true},
        {"paintsbackground", method_true},
        {"topmost", (method)jwind_topmost},
        {"closeall", (method)jwind_closeall},
        {"withnativehandle", (method)jwind_withnativehandle},
        {"iterate", (method)jwind_iterate},
        {"movetomainscreen", (method)jwind_movetomainscreen},
        {"sendtoback", (method)jwind_sendtoback},
        {"sendbehind", (method)jwind_sendbehind},
        {"canclose", (method)jwind_canclose},
        {"sendwindowtoback", (method)jwind_sendwindowtoback, ATYPE_GIMME},
        {"previouswindow", (method)jwind_previouswindow, ATYPE_GIMME},
        {"nextwindow", (method)jwind_nextwindow, ATYPE_GIMME},
        {"reference", (method)jwind_reference},
        {"reference_enable", (method)jwind_reference_enable},
    };
    class_addmessages(c, messages);
    jwind_addlegacymessages(c);
    class_register("nobox"_sym, c);
    s_jwind_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
