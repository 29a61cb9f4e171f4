// Windows and menus of the framework on a real display.
#include "tests/ui/support/display.h"

#include <gtest/gtest.h>

#include <string>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <X11/Xlib.h> // last: its macros have common names
// Checks how JUCE's windows, menus, keys and clipboard behave on an X server. Where
// runs_on_display() is false, a test returns at once and so passes. The others start JUCE, often
// wait until a Canvas has been painted, act on it through JUCE or as another X client, and then
// let messages run until the Canvas or a listener has recorded the result. JUCE has to be started
// before a window is made and has to outlive it, hence the order of the locals. KeyPress is saved
// here because the X11 macro has to go before juce::KeyPress can be named.
constexpr int key_events[] = {KeyPress, KeyRelease};
#undef KeyPress

namespace {

// A window of 200 by 100 that opens itself when constructed and records what reaches it. Tests
// reset shown and parts themselves before the step they want to observe.
class Canvas : public juce::Component {
public:
    Canvas() {
        setBounds(100, 100, 200, 100);
        setOpaque(true);
        addToDesktop(0);
        setVisible(true);
    }
    // Tells a paint of the whole window from a partial one by the bounds of the clip. A partial
    // paint leaves shown as it is and adds a line such as "0 10 100 1": x, y, width, height.
    void paint(juce::Graphics& g) override {
        if (g.getClipBounds() == getLocalBounds())
            shown = true; // the server asks for all of it now and then
        else
            parts += g.getClipBounds().toString().toStdString() + "\n";
    }
    void fullScreenChanged(bool on) override { fullScreen = on; }
    void mouseDown(const juce::MouseEvent&) override { ++presses; }
    void mouseUp(const juce::MouseEvent&) override { ++releases; }

    bool shown = false;
    std::string parts; // the areas of other paints, one a line
    bool fullScreen = false;
    int presses = 0, releases = 0;
};

// As another program, with the server's modifier bits.
void press_key(void* nativehandle, const char* name, unsigned int modifiers = 0) {
    Display* const server = XOpenDisplay(nullptr);
    for (const int type : key_events) {
        XEvent event{};
        event.xkey.type = type;
        event.xkey.window = (Window)nativehandle;
        // Events carry key codes, not characters: the receiver works out the character from the
        // code and the modifiers in state.
        event.xkey.keycode = XKeysymToKeycode(server, XStringToKeysym(name));
        event.xkey.state = modifiers;
        event.xkey.same_screen = True;
        // With an empty mask the server sends the event to the client that created the window,
        // whatever events that client selected.
        XSendEvent(server, event.xkey.window, False, NoEventMask, &event);
    }
    // Returns after the server has handled both events, so the keys of successive calls arrive in
    // the order of the calls.
    XSync(server, False);
    XCloseDisplay(server);
}

// A desktop, as far as it tells its programs how large all should be. 0: it doesn't say.
class TellingDesktop {
public:
    // Tells the scale in up to two ways: as a resource on the root window, and as settings held by
    // a window of its own. All of it is in place when the constructor returns, so a program
    // started afterwards finds it.
    TellingDesktop(int32_t windows, int32_t textDpi, int resourceDpi)
        : server(XOpenDisplay(nullptr)) {
        const Window root = DefaultRootWindow(server);
        // The dpi stands between two other entries, so a reader has to find its line among
        // several.
        const std::string resources =
            "*foo:\t1\nXft.dpi:\t" + std::to_string(resourceDpi) + "\nXft.hinting:\t1\n";
        const Atom property = XInternAtom(server, "RESOURCE_MANAGER", False);
        // The property stays on the root window when a connection closes. Without the deletion,
        // the case {0, 144, 0} would still find the 192 of the case before it.
        if (resourceDpi)
            XChangeProperty(server, root, property, XInternAtom(server, "STRING", False), 8,
                            PropModeReplace, (const unsigned char*)resources.data(),
                            (int)resources.size());
        else
            XDeleteProperty(server, root, property);
        if (windows || textDpi)
            manageSettings(root, windows, textDpi);
        XSync(server, False);
    }
    // Closing the connection destroys the settings window, and the selection loses its owner. The
    // next case therefore starts without settings, while the resource stays until it is replaced
    // or deleted.
    ~TellingDesktop() { XCloseDisplay(server); }
    TellingDesktop(const TellingDesktop&) = delete;

private:
    // In the server's order of bytes, which is ours.
    void manageSettings(Window root, int32_t windows, int32_t textDpi) {
        // The header of the XSETTINGS format: the byte order, where 0 means that the least
        // significant byte comes first, three unused bytes, a serial number, and from byte 8 the
        // count of settings, which add raises.
        std::string text(12, 0);
        const auto add = [&text](const std::string& name, int32_t value) {
            const auto length = (uint16_t)name.size();
            // One integer setting: type 0 and a spare byte, the length of the name, the name
            // filled up to a multiple of 4, four bytes of serial number, the value. "Xft/DPI" has
            // 7 bytes, so 1 + 4 zeros follow it and the entry takes 20 bytes. The outer % 4 keeps
            // a name of 8 bytes from getting 4 more.
            text += std::string(2, 0) + std::string((const char*)&length, 2) + name +
                    std::string((4 - length % 4) % 4 + 4, 0) + std::string((const char*)&value, 4);
            ++text[8];
        };
        if (windows)
            add("Gdk/WindowScalingFactor", windows);
        // This setting counts in 1024ths of a dpi: 144 is sent as 147456.
        if (textDpi)
            add("Xft/DPI", textDpi * 1024);
        // Never mapped, so nobody sees it: it just holds the property and owns the selection.
        const Window window = XCreateSimpleWindow(server, root, 0, 0, 1, 1, 0, 0, 0);
        const Atom settings = XInternAtom(server, "_XSETTINGS_SETTINGS", False);
        XChangeProperty(server, window, settings, settings, 8, PropModeReplace,
                        (const unsigned char*)text.data(), (int)text.size());
        // Comes after the property is written, so that whoever finds the owner also finds its
        // settings.
        XSetSelectionOwner(server, XInternAtom(server, "_XSETTINGS_S0", False), window,
                           CurrentTime);
    }

    Display* const server;
};

} // namespace

TEST(Windowing, TakesTheScaleThatTheDesktopTells) {
    if (!runs_on_display())
        return;
    // The dpi counts relative to 96, so 144 gives 1.5. The text dpi of the settings wins over the
    // resource: {1, 96, 192} gives 1. It isn't multiplied by the factor for windows: {2, 192, 192}
    // gives 2, not 4. A low dpi such as 75 doesn't go below 1.
    const struct {
        int windows, textDpi, resourceDpi;
        double scale;
    } cases[] = {
        {0, 0, 96, 1},   {0, 0, 144, 1.5}, {0, 0, 192, 2},    {0, 144, 0, 1.5},
        {0, 192, 96, 2}, {1, 96, 192, 1},  {1, 144, 96, 1.5}, {2, 192, 192, 2},
        {2, 96, 0, 2},   {1, 0, 144, 1.5}, {1, 0, 0, 1},      {0, 0, 75, 1},
    };
    Display* const connection = XOpenDisplay(nullptr); // some servers begin anew without any
    for (const auto& c : cases) {
        const TellingDesktop desktop(c.windows, c.textDpi, c.resourceDpi);
        const pid_t child = fork(); // the framework asks once
        if (!child) {
            // Plug-ins leave it to their host.
            juce::JUCEApplicationBase::createInstance = [] {
                return (juce::JUCEApplicationBase*)nullptr;
            };
            juce::ScopedJuceInitialiser_GUI gui;
            const auto* const display =
                juce::Desktop::getInstance().getDisplays().getPrimaryDisplay();
            // The scale has to fit into an exit status, so it travels in quarters: 1.5 leaves as 6
            // and is divided by 4.0 again below. 0 stands for no display and matches no case.
            // _exit skips destructors, and keeps the child from running the remaining cases and
            // tests.
            _exit(display ? (int)(display->scale * 4) : 0);
        }
        int status = 0;
        // Also keeps desktop alive until the child has read what it tells.
        waitpid(child, &status, 0);
        EXPECT_EQ(WEXITSTATUS(status) / 4.0, c.scale)
            << c.windows << ", " << c.textDpi << ", " << c.resourceDpi;
    }
    XCloseDisplay(connection);
}

TEST(Windowing, PaintsOnceForAllThatAnEventAskedFor) {
    if (!runs_on_display())
        return;
    juce::ScopedJuceInitialiser_GUI gui;
    Canvas canvas;
    ASSERT_TRUE(wait_until([&] { return canvas.shown; }));
    // Lets late paints of the new window pass, so that they don't end up in parts after it is
    // cleared.
    juce::MessageManager::getInstance()->runDispatchLoopUntil(300);

    canvas.parts.clear();
    {
        // As long as this lives, JUCE takes itself to be inside the handling of one event, and the
        // repaints below may only be collected.
        const juce::MessageManager::ScopedEventContext event(juce::EventContextListener::keyEvent);
        for (int x = 0; x < 100; ++x)
            canvas.repaint(x, 10, 1, 1);
        EXPECT_EQ(canvas.parts, "");
    }
    EXPECT_TRUE(wait_until([&] { return !canvas.parts.empty(); }));
    // Time for a second paint, which would add another line.
    juce::MessageManager::getInstance()->runDispatchLoopUntil(100);
    // The hundred single pixels, x from 0 to 99 at y 10, have become one area and one paint.
    EXPECT_EQ(canvas.parts, "0 10 100 1\n");
}

TEST(Windowing, PaintsNothingThatTheServerWouldDrop) {
    if (!runs_on_display())
        return;
    juce::ScopedJuceInitialiser_GUI gui;
    Canvas canvas;
    // The window was created a moment ago and no message has been handled since. A picture sent
    // now would be lost, so the paint has to stay pending until the loop below runs.
    canvas.getPeer()->performAnyPendingRepaintsNow();
    EXPECT_FALSE(canvas.shown);
    EXPECT_TRUE(wait_until([&] { return canvas.shown; }));
}

// Some window managers only mark such a window and leave it where it is, so that the server never
// asks for its picture.
TEST(Windowing, PaintsAMinimisedWindowWhenItIsBack) {
    if (!runs_on_display())
        return;
    Display* const manager = XOpenDisplay(nullptr);
    juce::ScopedJuceInitialiser_GUI gui;
    Canvas canvas;
    const Atom state = XInternAtom(manager, "WM_STATE", False);
    // Plays the window manager: sets the state from another connection and returns whether the
    // peer has noticed in time.
    const auto minimise = [&](bool on) {
        // Xlib expects long for properties of format 32, even where a long has 64 bits.
        const long values[] = {on ? 3 : 1, 0}; // iconic or normal, without an icon
        XChangeProperty(manager, (Window)canvas.getWindowHandle(), state, state, 32,
                        PropModeReplace, (const unsigned char*)values, 2);
        XSync(manager, False);
        return wait_until([&] { return canvas.getPeer()->isMinimised() == on; });
    };
    ASSERT_TRUE(wait_until([&] { return canvas.shown; }));
    handle_messages(300);
    ASSERT_TRUE(minimise(true));
    canvas.shown = false;
    canvas.parts.clear();
    canvas.repaint(10, 10, 5, 5);
    canvas.repaint(50, 20, 5, 5);
    handle_messages(200);
    EXPECT_EQ(canvas.parts, "");
    EXPECT_FALSE(canvas.shown);
    ASSERT_TRUE(minimise(false));
    EXPECT_TRUE(wait_until([&] { return !canvas.parts.empty(); }));
    // Both repaints survived as the area around them: x from 10 to 55 and y from 10 to 25.
    EXPECT_EQ(canvas.parts, "10 10 45 15\n");
    XCloseDisplay(manager);
}

TEST(Windowing, RestsWhileTheServerIsBusy) {
    if (!runs_on_display())
        return;
    struct Counter : juce::EventContextListener {
        void eventContextBegin(EventContextType, void*, int) override { ++events; }
        void eventContextEnd(int) override {}
        int events = 0;
    } counter;
    juce::ScopedJuceInitialiser_GUI gui;
    juce::MessageManager& manager = *juce::MessageManager::getInstance();
    Canvas canvas;
    ASSERT_TRUE(wait_until([&] { return canvas.shown; }));
    manager.runDispatchLoopUntil(300);

    stop_server("0.3");
    // The first repaint gets 50 ms to go out before the counting starts. The second one then has
    // to wait for the server without the loop spinning.
    canvas.repaint();
    manager.runDispatchLoopUntil(50);
    canvas.shown = false;
    canvas.repaint();
    manager.addEventContextListener(&counter);
    manager.runDispatchLoopUntil(150);
    manager.removeEventContextListener(&counter);
    // A loop that tries again without a pause would begin far more events than this in 150 ms.
    EXPECT_LT(counter.events, 1000);
    EXPECT_TRUE(wait_until([&] { return canvas.shown; }));
}

TEST(Windowing, SleepsWhileADialogIsOpen) {
    if (!runs_on_display())
        return;
    // Counts how often this thread gave up the processor by itself, as it does whenever it sleeps.
    // It has to be called on the thread that runs the dialog's loop.
    const auto wakes = [] {
        rusage usage{};
        getrusage(RUSAGE_THREAD, &usage);
        return usage.ru_nvcsw;
    };
    juce::ScopedJuceInitialiser_GUI gui;
    Canvas dialog;
    ASSERT_TRUE(wait_until([&] { return dialog.shown; }));
    juce::MessageManager::getInstance()->runDispatchLoopUntil(300);
    // Ends the loop below from inside: runModalLoop returns the 5 that is passed here.
    juce::Timer::callAfterDelay(400, [&] { dialog.exitModalState(5); });
    const long before = wakes();
    EXPECT_EQ(dialog.runModalLoop(), 5);
    EXPECT_LT(wakes() - before, 60); // a look at each millisecond would be 400
}

TEST(Windowing, HandlesEventsThatCameWithTheAnswerToAQuestion) {
    if (!runs_on_display())
        return;
    juce::ScopedJuceInitialiser_GUI gui;
    Canvas canvas;
    ASSERT_TRUE(wait_until([&] { return canvas.shown; }));
    juce::MessageManager::getInstance()->runDispatchLoopUntil(300);
    click_window(canvas.getWindowHandle(), 20, 20);
    // While Xlib reads the answer, it also takes the click off the connection into its own queue.
    // A loop that then waited for the connection alone would sleep with the click unhandled.
    EXPECT_FALSE(canvas.getPeer()->isMinimised()); // asks the server
    EXPECT_TRUE(wait_until([&] { return canvas.presses > 0; }));
}

TEST(Windowing, FillsTheScreenWithoutAWindowManagerToo) {
    if (!runs_on_display())
        return;
    juce::ScopedJuceInitialiser_GUI gui;
    Canvas canvas;
    const juce::Rectangle<int> before = canvas.getBounds();
    // No window manager runs here to resize the window, so the peer has to do it by itself. The
    // checks follow without handling messages: size and callback must be there when the call
    // returns.
    canvas.getPeer()->setFullScreen(true);
    EXPECT_TRUE(canvas.fullScreen);
    EXPECT_EQ(canvas.getBounds(),
              juce::Desktop::getInstance().getDisplays().getPrimaryDisplay()->totalArea);
    canvas.getPeer()->setFullScreen(false);
    EXPECT_FALSE(canvas.fullScreen);
    EXPECT_EQ(canvas.getBounds(), before);
}

// As when two open at once: the first one hears that it has the keys when they are gone again.
TEST(Windowing, LeavesTheKeysToTheNextWindow) {
    if (!runs_on_display())
        return;
    struct Next : juce::EventContextListener {
        explicit Next(Canvas& window) : first(window) {}
        void eventContextBegin(EventContextType type, void*, int) override {
            // Runs before the event itself is handled. Moving the keys at this point means that
            // first is told of a focus it has already lost. took makes sure that this happens
            // once.
            if (type != windowEvent || took || !first.getPeer()->isFocused())
                return;
            took = true;
            canvas.getPeer()->grabFocus();
        }
        void eventContextEnd(int) override {}
        // first refers to the test's window, while canvas is a second window that opens along with
        // this object.
        Canvas &first, canvas;
        bool took = false;
    };
    juce::ScopedJuceInitialiser_GUI gui;
    Canvas first;
    first.setWantsKeyboardFocus(true);
    Next next(first);
    ASSERT_TRUE(wait_until([&] { return first.shown && next.canvas.shown; }));
    juce::MessageManager::getInstance()->addEventContextListener(&next);
    first.getPeer()->grabFocus();
    EXPECT_TRUE(wait_until([&] { return next.took; }));
    // Leaves first time to wrongly take the keys back.
    handle_messages(100);
    juce::MessageManager::getInstance()->removeEventContextListener(&next);
    EXPECT_TRUE(next.canvas.getPeer()->isFocused());
    EXPECT_FALSE(first.hasKeyboardFocus(true));
}

// A menu takes the keys from its window, and gives them back after what was chosen has run.
TEST(Windowing, LeavesTheKeysToAFieldThatAMenuOpened) {
    if (!runs_on_display())
        return;
    juce::ScopedJuceInitialiser_GUI gui;
    Canvas canvas;
    // Declared after canvas, so they are destroyed before it. The canvas doesn't own them.
    juce::TextEditor before, opened;
    for (juce::TextEditor* each : {&before, &opened}) {
        each->setSize(100, 20);
        canvas.addAndMakeVisible(each);
    }
    ASSERT_TRUE(wait_until([&] { return canvas.shown; }));
    before.grabKeyboardFocus();
    ASSERT_TRUE(wait_until([&] { return before.hasKeyboardFocus(false); }));
    // Calls the peer directly in place of real focus events. In this first round nothing else asks
    // for the keys, so they return to the same field.
    canvas.getPeer()->handleFocusLoss();
    EXPECT_FALSE(before.hasKeyboardFocus(false));
    canvas.getPeer()->handleFocusGain();
    EXPECT_TRUE(before.hasKeyboardFocus(false));
    canvas.getPeer()->handleFocusLoss();
    // Now another field asks while the window is without the keys. The gain that follows has to
    // respect this and not restore the earlier field.
    opened.grabKeyboardFocus();
    canvas.getPeer()->handleFocusGain();
    EXPECT_TRUE(opened.hasKeyboardFocus(false));
}

// The window manager may give it another size before it is painted for the first time.
TEST(Windowing, ComesBackFromAllOfTheScreenAtTheSizeBefore) {
    if (!runs_on_display())
        return;
    struct Zoomed : Canvas {
        // Gives up the large size as soon as it arrives, inside the very call that reports it. The
        // limit of 1000 tells that size from the 200 of the Canvas, so the screen has to be at
        // least that wide.
        void resized() override {
            if (getWidth() < 1000)
                return;
            getPeer()->setMaximised(false);
            getPeer()->performAnyPendingRepaintsNow();
            wasLarge = true;
        }
        bool wasLarge = false;
    };
    juce::ScopedJuceInitialiser_GUI gui;
    const WindowManager manager;
    Zoomed window;
    // Until then no event is handled. Each question sends what was asked for before.
    const auto soon = [](auto condition) {
        // Up to 1000 waits of 10 ms, about ten seconds. Unlike wait_until it leaves the window's
        // events in the queue.
        for (int i = 0; i < 1000 && !condition(); ++i)
            usleep(10000);
        return condition();
    };
    juce::ComponentPeer& peer = *window.getPeer();
    ASSERT_TRUE(soon([&] { return !peer.isMaximised() && is_on_screen(peer.getNativeHandle()); }));
    peer.setMaximised(true);
    ASSERT_TRUE(soon([&] { return peer.isMaximised(); }));
    // Here messages run again: resized sees the large width and asks for the old size.
    ASSERT_TRUE(wait_until([&] { return window.wasLarge && !peer.isMaximised(); }));
    EXPECT_TRUE(wait_until([&] { return window.getWidth() == 200 && window.getHeight() == 100; }))
        << window.getBounds().toString();
}

// Of several dialogs the last one blocks the others, and has to stay where one can answer it.
TEST(Windowing, KeepsTheDialogThatBlocksTheOthersInFront) {
    if (!runs_on_display())
        return;
    juce::ScopedJuceInitialiser_GUI gui;
    const WindowManager manager;
    Canvas first, second, last;
    int place = 100;
    for (Canvas* const each : {&first, &second, &last}) {
        // The windows lie at 150, 200 and 250, each 50 further right and down. The corner at 5, 5
        // of each stays uncovered, so the clicks below hit the window they are meant for.
        place += 50;
        each->setTopLeftPosition(place, place);
        each->setWantsKeyboardFocus(true);
        each->enterModalState(true);
        // Each dialog must have the keys before the next one opens, or their order would be left
        // to chance.
        ASSERT_TRUE(wait_until([&] { return each->shown && each->getPeer()->isFocused(); }));
    }
    // Clicks on a blocked window must neither raise it nor give it the keys. The order stays last,
    // second, first, whichever was clicked.
    for (const Canvas* const blocked : {&first, &second, &first}) {
        click_window(blocked->getWindowHandle(), 5, 5);
        handle_messages(300);
        EXPECT_TRUE(lies_in_front(last.getWindowHandle(), second.getWindowHandle()));
        EXPECT_TRUE(lies_in_front(second.getWindowHandle(), first.getWindowHandle()));
        EXPECT_TRUE(last.getPeer()->isFocused());
    }
}

// The keys that change windows are the window manager's, and so is the order of the windows.
TEST(Windowing, FeelTheMouseAsSoonAsTheyAreUncovered) {
    if (!runs_on_display())
        return;
    juce::ScopedJuceInitialiser_GUI gui;
    Canvas below, above;
    ASSERT_TRUE(wait_until([&] { return below.shown && above.shown; }));
    Display* const manager = XOpenDisplay(nullptr);
    // Both windows have the same bounds, so lowering one uncovers the other completely.
    XLowerWindow(manager, (Window)above.getWindowHandle());
    // Goes to 300 first, outside the width of 200, so that the step to 50 enters the window
    // wherever the pointer was before.
    for (const int x : {300, 50}) {
        XWarpPointer(manager, None, (Window)below.getWindowHandle(), 0, 0, 0, 0, x, 50);
        XSync(manager, False);
    }
    EXPECT_TRUE(wait_until([&] { return below.isMouseOver(); }));
    XCloseDisplay(manager);
}

TEST(Windowing, AClickThatClosesAMenuDoesNothingElse) {
    if (!runs_on_display())
        return;
    juce::ScopedJuceInitialiser_GUI gui;
    const WindowManager manager;
    Canvas canvas;
    canvas.setWantsKeyboardFocus(true);
    ASSERT_TRUE(wait_until([&] { return canvas.shown; }));
    canvas.getPeer()->grabFocus();
    ASSERT_TRUE(wait_until([&] { return canvas.getPeer()->isFocused(); }));
    juce::PopupMenu menu;
    menu.addItem(1, "Cut");
    int chosen = -1;
    // The menu opens at 400, 300, clear of the canvas, which ends at 300, 200. The click at 50, 50
    // is therefore outside the menu.
    menu.showMenuAsync(juce::PopupMenu::Options().withTargetScreenArea({400, 300, 1, 1}),
                       [&](int result) { chosen = result; });
    ASSERT_NE(juce::Component::getCurrentlyModalComponent(), nullptr);
    click_window(canvas.getWindowHandle(), 50, 50);
    EXPECT_TRUE(wait_until([&] { return chosen != -1; }));
    // A press passed on to the canvas would arrive now, after the menu has reported its end.
    handle_messages();
    EXPECT_EQ(canvas.presses + canvas.releases, 0);
    click_window(canvas.getWindowHandle(), 50, 50);
    EXPECT_TRUE(wait_until([&] { return canvas.releases > 0; }));
    // The second click shows that the canvas takes the mouse again, and that the first press
    // wasn't kept for later.
    EXPECT_EQ(canvas.presses, 1);
}

// Each press causes the next one, as windows do that take the keys from each other.
TEST(Windowing, LeavesMessagesTheirTurnWhenEventsCauseOthers) {
    if (!runs_on_display())
        return;
    struct Restless : Canvas {
        void mouseDown(const juce::MouseEvent&) override {
            // Posted at the first press, the message notes how many presses came before its turn.
            // If events always went first, it would note 50.
            if (++presses == 1)
                juce::MessageManager::callAsync([this] { pressesBefore = presses; });
            // Press 49 sends the last click, so the chain ends at 50.
            if (presses < 50)
                click_window(getWindowHandle(), 20, 20);
        }
        // This presses hides the one of Canvas, whose mouseDown no longer runs.
        int presses = 0, pressesBefore = 0;
    };
    juce::ScopedJuceInitialiser_GUI gui;
    Restless canvas;
    ASSERT_TRUE(wait_until([&] { return canvas.shown; }));
    click_window(canvas.getWindowHandle(), 20, 20);
    EXPECT_TRUE(wait_until([&] { return canvas.presses == 50 && canvas.pressesBefore; }));
    EXPECT_LT(canvas.pressesBefore, 50);
}

// Without windows nothing else sends the answer.
TEST(Windowing, AnswersProgramsThatPasteAtOnce) {
    if (!runs_on_display())
        return;
    juce::ScopedJuceInitialiser_GUI gui;
    juce::SystemClipboard::copyTextToClipboard("verse");
    EXPECT_EQ(juce::SystemClipboard::getTextFromClipboard(), "verse"); // the server knows
    Display* const other = XOpenDisplay(nullptr);
    const Window window = XCreateSimpleWindow(other, DefaultRootWindow(other), 0, 0, 1, 1, 0, 0, 0);
    // The server passes the request on to the owner of the clipboard, which is JUCE in this same
    // process. The answer can come only while messages are handled here.
    XConvertSelection(other, XInternAtom(other, "CLIPBOARD", False),
                      XInternAtom(other, "UTF8_STRING", False), XInternAtom(other, "PASTED", False),
                      window, CurrentTime);
    XSync(other, False);
    XEvent answer{};
    EXPECT_TRUE(wait_until([&] {
        // The check takes the event out of the queue, so a type other than 0 must end the wait by
        // itself.
        return answer.type || XCheckTypedWindowEvent(other, window, SelectionNotify, &answer);
    }));
    // None would mean that the owner refused to deliver the text.
    EXPECT_NE(answer.xselection.property, (Atom)None);
    XCloseDisplay(other);
}

TEST(Windowing, ShortcutsTypeNothing) {
    if (!runs_on_display())
        return;
    struct Keys : juce::KeyListener {
        // Keys go to the focused field first and reach this listener on its parent only if the
        // field leaves them.
        bool keyPressed(const juce::KeyPress& key, juce::Component*) override {
            left += key.getTextDescription() + "\n";
            return true;
        }
        juce::String left;
    } keys;
    juce::ScopedJuceInitialiser_GUI gui;
    Canvas canvas;
    canvas.addKeyListener(&keys);
    juce::TextEditor text;
    text.setSize(100, 20);
    canvas.addAndMakeVisible(text);
    ASSERT_TRUE(wait_until([&] { return canvas.shown; }));
    text.grabKeyboardFocus();
    ASSERT_TRUE(wait_until([&] { return text.hasKeyboardFocus(false); }));
    void* const window = canvas.getPeer()->getNativeHandle();
    // The bits of ControlMask and Mod1Mask.
    constexpr unsigned int ctrl = 4, alt = 8;
    press_key(window, "comma", ctrl);
    press_key(window, "1", ctrl);
    press_key(window, "x", alt);
    // A plain key comes last: once its character is there, the shortcuts before it have been
    // handled, and anything they typed would stand in front of it.
    press_key(window, "minus");
    EXPECT_TRUE(wait_until([&] { return text.getText().isNotEmpty(); }));
    EXPECT_EQ(text.getText(), "-");
    EXPECT_EQ(keys.left, "ctrl + ,\nctrl + 1\nalt + X\n");
}

TEST(Windowing, MenusHighlightWhatIsTyped) {
    if (!runs_on_display())
        return;
    juce::ScopedJuceInitialiser_GUI gui;
    int highlighted = 0;
    juce::PopupMenu menu;
    menu.addItem(1, "Cut");
    menu.addItem(2, "Copy");
    // Disabled, so typing mustn't highlight it although it begins with "co".
    menu.addItem(3, "Cove", false);
    menu.addItem(4, "Open");
    menu.addItem(5, "Options");
    int width = 0, height = 0;
    menu.getSize(width, height);
    EXPECT_GT(width, 30);
    EXPECT_GT(height, 60);

    int chosen = -1;
    menu.showMenuAsync(
        juce::PopupMenu::Options().withInitiallyHighlightedItem(4).withHighlightCallback(
            [&](const juce::PopupMenu::Item* item) { highlighted = item ? item->itemID : 0; }),
        [&](int result) { chosen = result; });
    // Checked without handling messages, so the callback has to run while the menu is being
    // opened.
    EXPECT_EQ(highlighted, 4);
    juce::Component* window = juce::Component::getCurrentlyModalComponent();
    ASSERT_NE(window, nullptr);
    // Hands the key straight to the menu's window and returns whether the menu used it.
    const auto type = [&](char key) {
        return window->keyPressed({key, {}, (juce::juce_wchar)key});
    };
    EXPECT_TRUE(type('c'));
    EXPECT_EQ(highlighted, 1);
    // Continues the word: "co" no longer fits "Cut" and moves on to "Copy".
    EXPECT_TRUE(type('o'));
    EXPECT_EQ(highlighted, 2);
    // Without the pause the next letter would make "coo". After it, "o" stands alone and finds
    // "Open".
    juce::Thread::sleep(1300); // a new word
    EXPECT_TRUE(type('o'));
    EXPECT_EQ(highlighted, 4);
    EXPECT_TRUE(type('p'));
    EXPECT_EQ(highlighted, 4);
    EXPECT_TRUE(type('u')); // nothing begins with "opu": "Options" comes nearest
    EXPECT_EQ(highlighted, 5);
    // Chooses the highlighted item. The result comes through a message, hence the wait, and window
    // isn't used after this because the menu closes.
    window->keyPressed(juce::KeyPress(juce::KeyPress::returnKey));
    EXPECT_TRUE(wait_until([&] { return chosen != -1; }));
    EXPECT_EQ(chosen, 5);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
