#include "view/pluginkeys.h"

#include "patcher/views/activewindow.h"
#include "ui/menus/ZubMenuModel.h"
#include "ui/menus/jmenu.h"
#include "ui/menus/textfocus.h"
#include "ui/windows/childwindows.h"
#include "zub/keys.h"

// What the framework's own header of its connection needs, in this order.
// clang-format off
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/XShm.h>
#include <X11/extensions/shape.h>
#undef KeyPress
#include <juce_gui_basics/native/x11/juce_linux_XWindowSystem.h>
// clang-format on

namespace juce {
unsigned long juce_getCurrentFocusWindow(ComponentPeer* peer); // 0: nothing is embedded there
}

static Display* connection() {
    return juce::XWindowSystem::getInstance()->getDisplay();
}

static Window window_of(const juce::Component& component) {
    const juce::ComponentPeer* const peer = component.getPeer();
    return peer ? (Window)peer->getNativeHandle() : 0;
}

// --- Keys for the server

static KeyCode keycode_of(const juce::KeyPress& key) {
    const int code = key.getKeyCode();
    constexpr int latest_character = 0x10ffff; // beyond it are keys like arrows
    const bool special = code > latest_character || code < ' ';
    return XKeysymToKeycode(connection(), special ? 0xff00 | (code & 0xff) : code);
}

static unsigned int state_of(const juce::KeyPress& key) {
    const juce::ModifierKeys held = key.getModifiers();
    return (held.isShiftDown() ? ShiftMask : 0) | (held.isCtrlDown() ? ControlMask : 0) |
           (held.isAltDown() ? Mod1Mask : 0);
}

// --- Shortcuts

static bool is_shortcut(const juce::KeyPress& key) {
    const int code = key.getKeyCode();
    return key.getModifiers().isCommandDown() ||
           (code >= juce::KeyPress::F1Key && code <= juce::KeyPress::F12Key);
}

static bool is_for_texts(juce::CommandID id) {
    const _jcommand* const command = id ? jcommand_fromid(id) : nullptr;
    return command && is_textcommand(command->name);
}

// From now on the server tells this window of it, whoever has the keyboard in it.
static void grab(const juce::KeyPress& key, const juce::Component& window) {
    if (const KeyCode code = keycode_of(key))
        for (const unsigned int locks : {0, LockMask, Mod2Mask, LockMask | Mod2Mask})
            XGrabKey(connection(), code, state_of(key) | locks, window_of(window), False,
                     GrabModeAsync, GrabModeAsync);
}

static void grab_keys(const juce::Component& window) {
    ZubMenuModel* const bar = jm_currentbar();
    if (!connection())
        return;
    const juce::XWindowSystemUtilities::ScopedXLock lock;
    grab(juce::KeyPress(juce::KeyPress::spaceKey), window);
    for (int i = 0; bar && i < bar->getCommandManager().getNumCommands(); ++i) {
        juce::ApplicationCommandManager& commands = bar->getCommandManager();
        const juce::CommandID id = commands.getCommandForIndex(i)->commandID;
        for (const auto& key : commands.getKeyMappings()->getKeyPressesAssignedToCommand(id))
            if (is_shortcut(key) && !is_for_texts(id))
                grab(key, window);
    }
}

// --- The plug-in

// Where it has the keyboard; 0: it hasn't.
static Window focus_inside(const juce::TopLevelWindow& window) {
    Window focus = 0;
    int revert = 0;
    XGetInputFocus(connection(), &focus, &revert);
    const Window aside = juce::juce_getCurrentFocusWindow(window.getPeer());
    return focus == PointerRoot || focus == window_of(window) || focus == aside ? 0 : focus;
}

static Window window_below_mouse(const juce::TopLevelWindow& window) {
    Window found = 0, below = window_of(window), root;
    int x, y;
    unsigned int state;
    do { // until there is none, or it has just gone
        found = below;
    } while (XQueryPointer(connection(), found, &root, &below, &x, &y, &x, &y, &state) && below);
    return found == window_of(window) ? 0 : found;
}

// Some plug-ins never ask for the keyboard, and expect its keys below the mouse.
static void pass_on(const juce::KeyPress& key, const juce::TopLevelWindow& window) {
    const Window focus = focus_inside(window);
    const Window target = focus ? focus : window_below_mouse(window);
    if (!target)
        return;
    constexpr int pressed = 2; // the framework has the header's name for it
    XKeyEvent event{};
    event.type = pressed;
    event.display = connection();
    event.window = target;
    event.root = DefaultRootWindow(connection());
    event.state = state_of(key);
    event.keycode = keycode_of(key);
    event.same_screen = True;
    XSendEvent(connection(), target, True, KeyPressMask, (XEvent*)&event);
    event.type = KeyRelease;
    XSendEvent(connection(), target, True, KeyReleaseMask, (XEvent*)&event);
    XFlush(connection());
}

// --- The listener

PluginKeys::PluginKeys(juce::TopLevelWindow& shown, juce::Component& inside)
    : window(shown), editor(&inside) {
    window.addKeyListener(this);
    editor->addKeyListener(this); // which lets no key through
    grab_keys(window);
    if (AppearBehind::isOn())
        appear_unfocused(window);
}

PluginKeys::~PluginKeys() {
    releaseAll();
    window.removeKeyListener(this);
    if (editor)
        editor->removeKeyListener(this);
}

// The keyboard goes to a window that the mouse can't be over.
void PluginKeys::windowActivated() {
    Display* const display = connection();
    const Window aside = display ? juce::juce_getCurrentFocusWindow(window.getPeer()) : 0;
    if (!aside)
        return;
    const juce::XWindowSystemUtilities::ScopedXLock lock;
    Window focus = 0;
    int revert = 0;
    XGetInputFocus(display, &focus, &revert);
    if (focus == window_of(window))
        XSetInputFocus(display, aside, RevertToParent, CurrentTime);
}

bool PluginKeys::keyPressed(const juce::KeyPress& press, juce::Component* origin) {
    ZubMenuModel* const bar = is_shortcut(press) ? jm_currentbar() : nullptr;
    if (bar &&
        !is_for_texts(
            bar->getCommandManager().getKeyMappings()->findCommandForKeyPress(jm_menukey(press))) &&
        jm_shortcuts().keyPressed(press, origin))
        return true;
    const juce::WeakReference<juce::Component> alive(&window); // a box may close it
    const typedkey key = heardkey_from_juce(press);
    std::erase_if(held, [&](const auto& each) { return each.first == press.getKeyCode(); });
    held.emplace_back(press.getKeyCode(), key);
    const bool taken =
        zub_unicodekeydown_flags(key.character, key.code, key.modifiers, key.keycode, 0);
    if (!alive || !connection())
        return true;
    const juce::XWindowSystemUtilities::ScopedXLock lock;
    if (!taken || focus_inside(window)) // somebody may be writing there
        pass_on(press, window);
    return true;
}

static void tell_released(const std::vector<typedkey>& keys) {
    for (const typedkey& key : keys)
        zub_unicodekeyup(key.character, key.code, key.modifiers, key.keycode);
}

bool PluginKeys::keyStateChanged(bool, juce::Component*) {
    std::vector<typedkey> released;
    std::erase_if(held, [&](const auto& each) {
        if (juce::KeyPress::isKeyCurrentlyDown(each.first))
            return false;
        released.push_back(each.second);
        return true;
    });
    tell_released(released);
    return false;
}

// Nobody tells when they really are. A little later, as who hears of it may close the window.
void PluginKeys::releaseAll() {
    std::vector<typedkey> released;
    for (const auto& [code, key] : std::exchange(held, {}))
        released.push_back(key);
    if (!released.empty())
        juce::MessageManager::callAsync([released] { tell_released(released); });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
