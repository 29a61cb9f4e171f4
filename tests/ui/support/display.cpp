/*
 * Gives a test an X display by running it again in a process of its own. The parent finds a
 * display, starts its own program with a filter for the current test, takes the exit status as the
 * result and returns false, so that the caller leaves the body. The child finds
 * ZUB_TEST_ON_DISPLAY set, gets true and runs the body. The helpers for windows, clicks and
 * stacking are for that child: they open connections of their own to the display named in its
 * environment.
 */
#include "tests/ui/support/display.h"

#include "tests/ui/support/fixedday.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstddef>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <memory>
#include <new>
#include <spawn.h>
#include <sstream>
#include <string>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <utility>

#include <X11/Xlib.h> // last: its macros have common names
#include <X11/Xutil.h>
#include <X11/extensions/shape.h>

// Without a display of its own, the framework would take any that other tests have started, and the
// process would end with it.
[[maybe_unused]] static const int s_hidden =
    getenv("ZUB_TEST_ON_DISPLAY") ? 0 : setenv("DISPLAY", "none", 1);

// Later calls do nothing, as the static is made once. No destructor runs for an object placed like
// this, so the framework stays up until the process ends.
void start_juce() {
    using Juce = juce::ScopedJuceInitialiser_GUI;
    alignas(Juce) static std::byte place[sizeof(Juce)]; // not on the heap: nobody keeps a pointer
    [[maybe_unused]] static auto* const started = new (place) Juce;
}

// As a server is when it starts, whatever the test before left there.
static void clean(const std::string& name) {
    Display* const server = XOpenDisplay(name.c_str());
    if (!server)
        return;
    const Window root = DefaultRootWindow(server);
    int count = 0;
    Atom* const properties = XListProperties(server, root, &count);
    for (int i = 0; i < count; ++i)
        XDeleteProperty(server, root, properties[i]);
    if (properties)
        XFree(properties);
    // The middle of the screen: (640, 400) on one of 1280x800.
    XWarpPointer(server, None, root, 0, 0, 0, 0, DisplayWidth(server, 0) / 2,
                 DisplayHeight(server, 0) / 2);
    XSetInputFocus(server, PointerRoot, RevertToPointerRoot, CurrentTime);
    XSync(server, False);
    XCloseDisplay(server);
}

// Takes the first server in the list whose lock file nobody else has locked; name stays empty if
// there is no list or none gets free in 20 passes. With "91 92" and 91 in use, the lock on 91
// fails and its file is closed, then 92 is locked and name becomes ":92".
SharedDisplay::SharedDisplay() {
    const char* const numbers = getenv("ZUB_TEST_DISPLAYS");
    // One may have become free behind the search, while another test took the next.
    for (int tries = 0; numbers && name.empty() && tries < 20; ++tries) {
        if (tries)
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
        std::istringstream read(numbers);
        for (std::string number; name.empty() && read >> number;) {
            // Without O_CREAT, a number that has no server fails to open and is passed over.
            // O_CLOEXEC keeps the file from the processes started later: a copy there would hold
            // the lock after this one is closed.
            lock =
                open(("/tmp/.X" + number + "-lock").c_str(), O_RDONLY | O_CLOEXEC); // the server's
            if (lock >= 0 && flock(lock, LOCK_EX | LOCK_NB) == 0)
                name = ":" + number;
            else if (lock >= 0)
                close(std::exchange(lock, -1));
        }
    }
    // Only once the lock is held, or this would disturb a test that is still running there.
    if (!name.empty())
        clean(name);
}

SharedDisplay::~SharedDisplay() {
    // Closing the file also gives up the lock, so the object has to live as long as the display is
    // used.
    if (lock >= 0)
        close(lock);
}

// Each test begins the search at another number: several that found the same one free would run on
// the display of the first, which refuses the others.
static std::string own_display() {
    // Process 123456 begins at 100 + 23456 = 23556; -a goes on from there to a free number.
    return "xvfb-run -n " + std::to_string(100 + getpid() % 50000) +
           " -a -s '-screen 0 1280x800x24'";
}

// With more variables for the process.
static bool runs_in_process(const std::string& variables) {
    if (getenv("ZUB_TEST_ON_DISPLAY")) {
        // As in the program: without a window manager, the framework's windows cause some.
        XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });
        return true;
    }
    const testing::TestInfo* test = testing::UnitTest::GetInstance()->current_test_info();
    const std::string program = std::filesystem::read_symlink("/proc/self/exe");
    // Lives until the return below, so the display stays locked until the child has ended.
    const SharedDisplay shared;
    // On its own display the variables follow "env", so that they reach the test program but not
    // xvfb-run and the server, which matters for LD_PRELOAD. On a shared one they are plain
    // assignments before the program.
    const std::string command = "ZUB_TEST_ON_DISPLAY=1 " +
                                (shared.name.empty() ? own_display() : "DISPLAY=" + shared.name) +
                                (shared.name.empty() ? " env " : " ") + variables + " '" + program +
                                "' --gtest_filter=" + test->test_suite_name() + "." + test->name() +
                                " 2>&1";
    std::string output;
    FILE* run = popen(command.c_str(), "r");
    // Read to the end before pclose(), as a child that writes more than the pipe holds would
    // otherwise never finish. The output is shown only if the child failed.
    for (int c; run && (c = fgetc(run)) != EOF;)
        output += static_cast<char>(c);
    EXPECT_TRUE(run && pclose(run) == 0) << output;
    return false;
}

bool runs_on_display() {
    return runs_in_process("");
}

bool runs_on_fixedday(long start) {
    const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe");
    // Time zone and language are set too, so that dates as text are the same on each machine.
    // AddressSanitizer would refuse to start with another library loaded before it, hence the
    // option about link order.
    return runs_in_process("ZUB_TEST_DAY=" + std::to_string(start) +
                           " TZ=UTC LC_ALL=C.UTF-8 LD_PRELOAD='" +
                           (program.parent_path() / "painted/day.so").string() +
                           "' ASAN_OPTIONS=detect_leaks=0:verify_asan_link_order=0");
}

void handle_messages(int milliseconds) {
    // A message posted during one round comes before the mark of the next, so five rounds also
    // cover such chains. The first runs for the given time at least, even if its mark comes
    // sooner. The flag is shared because a mark may still be waiting when 1000 tries are over.
    for (int round = 0; round < 5; ++round) { // those that came before, and what they lead to
        const auto handled = std::make_shared<bool>(false);
        juce::MessageManager::callAsync([handled] { *handled = true; });
        for (int i = 0; i < 1000 && (i == 0 || !*handled); ++i)
            juce::MessageManager::getInstance()->runDispatchLoopUntil(round ? 0 : milliseconds);
    }
}

void click_window(void* nativehandle, int x, int y, unsigned int modifiers) {
    Display* const server = XOpenDisplay(nullptr);
    for (const int type : {ButtonPress, ButtonRelease}) {
        XEvent event{};
        event.xbutton.type = type;
        event.xbutton.window = (Window)nativehandle;
        event.xbutton.button = Button1;
        event.xbutton.state = modifiers;
        event.xbutton.x = x;
        event.xbutton.y = y;
        event.xbutton.same_screen = True;
        XSendEvent(server, event.xbutton.window, False, NoEventMask, &event);
    }
    // The server has both events when this returns, but the window's process must still handle its
    // messages to see them.
    XSync(server, False);
    XCloseDisplay(server);
}

void stop_server(const char* seconds) {
    Display* const display = XOpenDisplay(nullptr);
    // The process at the other end of the socket is the server itself. The connection is closed
    // before the stop, since closing waits for an answer.
    ucred server{};
    socklen_t size = sizeof(server);
    getsockopt(ConnectionNumber(display), SOL_SOCKET, SO_PEERCRED, &server, &size);
    XCloseDisplay(display);
    const std::string id = std::to_string(server.pid);
    const std::string command =
        "kill -STOP " + id + "; (sleep " + seconds + "; kill -CONT " + id + ") &";
    // If the id couldn't be read it is 0, and "kill -STOP 0" would stop the whole process group of
    // the test; the check comes first, so nothing is run then.
    EXPECT_TRUE(server.pid > 1 && std::system(command.c_str()) == 0);
}

// It may lose windows that appear while it starts: it is there once it has shown one.
WindowManager::WindowManager() {
    char name[] = "openbox", *arguments[] = {name, nullptr};
    EXPECT_EQ(posix_spawnp(&process, name, nullptr, nullptr, arguments, environ), 0);
    Display* const server = XOpenDisplay(nullptr);
    const Atom property = XInternAtom(server, "WM_STATE", False);
    EXPECT_TRUE(wait_until([=] {
        const Window window =
            XCreateSimpleWindow(server, DefaultRootWindow(server), 0, 0, 1, 1, 0, 0, 0);
        XWMHints hints{};
        hints.flags = InputHint; // it takes no keys
        XSetWMHints(server, window, &hints);
        XMapWindow(server, window);
        bool there = false;
        // Up to 20 times 10 ms for the window manager to put WM_STATE on the window, which marks
        // it as managed. After that the window goes and the next try maps a new one.
        for (int i = 0; i < 20 && !there; ++i) {
            XSync(server, False);
            usleep(10000);
            int count = 0;
            Atom* const properties = XListProperties(server, window, &count);
            there = std::find(properties, properties + count, property) != properties + count;
            XFree(properties);
        }
        XDestroyWindow(server, window);
        return there;
    }));
    XCloseDisplay(server);
}

WindowManager::~WindowManager() {
    if (process > 0) {
        kill(process, SIGTERM);
        // Waits until it is really gone, so that it can't act on the windows of whoever uses the
        // display next.
        waitpid(process, nullptr, 0);
    }
}

// Owning this selection is how a compositing manager makes itself known on screen 0; nothing is
// composited here. Window and selection last only as long as the connection, which is therefore
// kept until the destructor.
Compositing::Compositing() : server(XOpenDisplay(nullptr)) {
    Display* const display = (Display*)server;
    const Window window =
        XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 1, 1, 0, 0, 0);
    XSetSelectionOwner(display, XInternAtom(display, "_NET_WM_CM_S0", False), window, CurrentTime);
    XSync(display, False);
}

Compositing::~Compositing() {
    XCloseDisplay((Display*)server);
}

static bool lets_clicks_through(Display* display, Window window) {
    int rectangles = 0, order = 0;
    XRectangle* const clicked =
        XShapeGetRectangles(display, window, ShapeInput, &rectangles, &order);
    if (clicked)
        XFree(clicked);
    // A window whose input shape was never set reports one rectangle, its whole area; none means
    // that the shape was emptied on purpose.
    return rectangles == 0;
}

bool lets_clicks_through(void* window) {
    Display* const display = XOpenDisplay(nullptr);
    const bool through = lets_clicks_through(display, (Window)window);
    XCloseDisplay(display);
    return through;
}

bool has_shadow(void* window) {
    Display* const display = XOpenDisplay(nullptr);
    Window root = 0, parent = 0, *windows = nullptr;
    unsigned int count = 0;
    XQueryTree(display, DefaultRootWindow(display), &root, &parent, &windows, &count);
    Window* const place = std::find(windows, windows + count, (Window)window);
    bool found = false;
    // The list runs from back to front, so place[-1] is the window right behind. The backmost has
    // none and one that isn't a child of the root isn't found; both must be ruled out before that
    // index is used.
    if (place != windows && place != windows + count) {
        XWindowAttributes menu{}, behind{};
        XGetWindowAttributes(display, place[0], &menu);
        XGetWindowAttributes(display, place[-1], &behind);
        // A shadow has transparency (32 bits), sticks out on all four sides and takes no clicks.
        // For a menu of 200x300 at (100, 100), one of 220x320 at (90, 90) fits: it ends at 310 and
        // 410, the menu at 300 and 400.
        found = behind.map_state == IsViewable && behind.depth == 32 && behind.x < menu.x &&
                behind.y < menu.y && behind.x + behind.width > menu.x + menu.width &&
                behind.y + behind.height > menu.y + menu.height &&
                lets_clicks_through(display, place[-1]);
    }
    if (windows)
        XFree(windows);
    XCloseDisplay(display);
    return found;
}

// The window manager may have put a frame around it.
static Window outermost(Display* display, Window window) {
    for (;;) {
        Window root = 0, parent = 0, *children = nullptr;
        unsigned int count = 0;
        if (!XQueryTree(display, window, &root, &parent, &children, &count))
            return 0;
        if (children)
            XFree(children);
        // Directly below the root is the top: either the window itself or its frame. No parent
        // means that it is the root.
        if (!parent || parent == root)
            return window;
        window = parent;
    }
}

bool lies_in_front(void* window, void* other) {
    Display* const display = XOpenDisplay(nullptr);
    if (!display)
        return false;
    const Window ours[] = {outermost(display, (Window)window), outermost(display, (Window)other)};
    Window root = 0, parent = 0, *windows = nullptr;
    unsigned int count = 0;
    long places[] = {-1, -1}; // the backmost is the first
    XQueryTree(display, DefaultRootWindow(display), &root, &parent, &windows, &count);
    for (unsigned int i = 0; i < count; ++i)
        for (const int which : {0, 1})
            if (windows[i] == ours[which])
                places[which] = i;
    if (windows)
        XFree(windows);
    XCloseDisplay(display);
    // If the first wasn't found, its -1 can't exceed a real place, so only the second needs a
    // check: 4 and 2 give true, -1 and 2 false.
    return places[1] != -1 && places[0] > places[1];
}

bool is_on_screen(void* window) {
    Display* const display = XOpenDisplay(nullptr);
    if (!display)
        return false;
    XWindowAttributes attributes{};
    const bool found = XGetWindowAttributes(display, (Window)window, &attributes);
    XCloseDisplay(display);
    // A mapped window counts even if a parent is unmapped, another window covers it or it lies
    // beyond the edge.
    return found && attributes.map_state != IsUnmapped;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
