// What a device shows in its host, whose window belongs to another program.
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "patcher/plugdevice.h"
#include "patcher/startupclasses.h"
#include "tests/support/atoms.h"
#include "tests/support/receiver.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "ui/windows/HostWindow.h"
#include "ui/windows/rondowind.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/eventcontext.h"
#include "zub/hashtab.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <X11/Xlib.h> // last: its macros have common names
#include <X11/Xutil.h>

#include <cstdio>
#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// Tests a device's window against a host that is a program of its own, steered through pipes. The
// fixture makes the view and hands over the native window as a host would; the tests then send
// "devicerects" and "vis". Moves, focus and visibility pass through the X server and another
// process, so results are waited for rather than read at once. The tests without a foreign window
// look at components, counts and answers and run without asking for a display.
class HostProcess {
public:
    // Starts the program with its standard input and output on two pipes and returns once it has
    // printed the number of its window. O_CLOEXEC keeps the ends held here out of the child, which
    // would otherwise hold its own input open and not see it end. If a pipe can't be made, process
    // stays 0 and end() has nothing to do.
    HostProcess() {
        int in[2], out[2];
        if (pipe2(in, O_CLOEXEC) || pipe2(out, O_CLOEXEC))
            return;
        posix_spawn_file_actions_t files;
        posix_spawn_file_actions_init(&files);
        posix_spawn_file_actions_adddup2(&files, in[0], 0);
        posix_spawn_file_actions_adddup2(&files, out[1], 1);
        char name[] = DEVICEHOST, *arguments[] = {name, nullptr};
        EXPECT_EQ(posix_spawn(&process, name, &files, nullptr, arguments, environ), 0);
        posix_spawn_file_actions_destroy(&files);
        // The child has its own copies. With the writing end still open here, the read below would
        // wait for ever if the child left without a word.
        close(in[0]);
        close(out[1]);
        input = in[1];
        FILE* const answers = fdopen(out[0], "r");
        EXPECT_EQ(fscanf(answers, "%lu", &window), 1);
        fclose(answers);
    }
    ~HostProcess() { end(); }

    void say(const char* line) const {
        EXPECT_EQ(write(input, line, strlen(line)), (ssize_t)strlen(line));
    }
    // Closing the pipe ends the child's input, which the child must take as the sign to leave,
    // because waitpid waits without a limit. Setting process to 0 lets a test call this before the
    // destructor does.
    void end() {
        if (process <= 0)
            return;
        close(input);
        waitpid(process, nullptr, 0);
        process = 0;
    }

    unsigned long window = 0;

private:
    pid_t process = 0;
    int input = -1;
};

class DeviceWindow : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        rondowind_initclass();
        static zubclass* const c = [] {
            zubclass* const made =
                class_new("rondoowner", nullptr, nullptr, sizeof(object), nullptr, 0);
            class_register("nobox"_sym, made);
            return made;
        }();
        host = object_alloc(c);
        patcher = new_patcher(R"({"rect": [10, 20, 300, 200]})");
    }
    void TearDown() override {
        ViewTest::TearDown();
        object_free(host);
    }

    // What a host does before it sends "vis".
    rondowind* open(unsigned long native = 0, bool inside = false) {
        atom arguments[3];
        atom_setobj(arguments, patcher);
        atom_setobj(arguments + 1, host);
        atom_setlong(arguments + 2, inside);
        view = (_patcherview*)object_new_typed("nobox"_sym, "patcherview"_sym, 3, arguments);
        auto* const x = (rondowind*)object_method(view, "getwind"_sym);
        EXPECT_EQ(object_classname(x), "rondowind"_sym);
        object_attr_setobj(x, "nativehandle"_sym, (void*)native);
        return x;
    }
    static void place(rondowind* x, std::initializer_list<long> numbers) {
        std::vector<atom> atoms(numbers.size());
        std::transform(numbers.begin(), numbers.end(), atoms.begin(), [](long each) {
            atom a;
            atom_setlong(&a, each);
            return a;
        });
        object_attr_setvalueof(x, "devicerects"_sym, (long)atoms.size(), atoms.data());
    }
    static std::string text(juce::Rectangle<int> r) { return r.toString().toStdString(); }

    void* host = nullptr;
    _jpatcher* patcher = nullptr;
    _patcherview* view = nullptr;
};

// Asks over a connection of its own, so the answer is the server's and not what the toolkit last
// heard.
unsigned long focused_window() {
    Display* const server = XOpenDisplay(nullptr);
    Window window = 0;
    int revert = 0;
    XGetInputFocus(server, &window, &revert);
    XCloseDisplay(server);
    return window;
}

} // namespace

TEST_F(DeviceWindow, ShowsTheVisiblePartOfTheDevice) {
    rondowind* const x = open();
    object_method(x, "vis"_sym);
    // The first four numbers place the device in the host, the last four say which part of it is
    // visible. The window covers just that part: 100 + 20 = 120 and 50 + 10 = 60. The canvas keeps
    // the full 300 by 200 and is shifted by -20 and -10, so the visible part fills the window.
    place(x, {100, 50, 300, 200, 20, 10, 150, 120});
    EXPECT_EQ(text(x->component->getBounds()), "120 60 150 120");
    EXPECT_EQ(text(view->canvas->getBounds()), "-20 -10 300 200");
    // Four numbers instead of eight are refused, and the window stays where it was.
    place(x, {1, 2, 3, 4});
    EXPECT_EQ(text(x->component->getBounds()), "120 60 150 120");
    object_attr_setfloat(x, "scalefactor"_sym, 1.5);
    EXPECT_EQ(view->zoomfactor, 1.5);
    // The host's place and zoom aren't those of the document.
    object_free(view);
    EXPECT_EQ(patcher->defrect.width, 300);
    EXPECT_EQ(patcher->zoomfactor, 1);
}

TEST_F(DeviceWindow, ShowsPatchersThatAreCounted) {
    const long before = jpatcher_count_in_rondo();
    _hashtab* const prototype = hashtab_new(0);
    hashtab_storeflags(prototype, "##plugdevice##"_sym, host, KFLAG_REF);
    // The patcher made next takes this prototype, whose "##plugdevice##" entry makes it count as a
    // device. The former one is put back at once, so later patchers aren't counted.
    _hashtab* const next = jpatcher_setnextobexprototype(prototype);
    _jpatcher* const device = new_patcher();
    jpatcher_setnextobexprototype(next);
    EXPECT_EQ(jpatcher_count_in_rondo(), before + 1);
    object_free(device);
    EXPECT_EQ(jpatcher_count_in_rondo(), before);
}

TEST_F(DeviceWindow, FollowsTheWindowOfTheHost) {
    if (!runs_on_display())
        return;
    const WindowManager manager;
    HostProcess other;
    HostWindow seen((void*)other.window, [] {});
    ASSERT_TRUE(wait_until([&] { return !seen.getContentBounds().isEmpty(); }));
    rondowind* const x = open(other.window);
    place(x, {100, 50, 300, 200, 20, 10, 150, 120});
    object_method(x, "vis"_sym);
    // This is about the canvas, not the window. With a device at 100, 50 and a visible part from
    // 20, 10, the window is at 120, 60 and the canvas begins 20 and 10 before it, at 100, 50.
    const auto lies_there = [&](int left, int top) {
        const juce::Rectangle<int> around = seen.getContentBounds();
        return !around.isEmpty() &&
               view->canvas->getScreenPosition() == around.getPosition() + juce::Point(left, top);
    };
    EXPECT_TRUE(wait_until([&] { return lies_there(100, 50); }));
    void* const own = object_method(x, "getsyswind"_sym);
    EXPECT_TRUE(wait_until([&] { return is_on_screen(own); }));
    EXPECT_TRUE(wait_until([&] { return lies_in_front(own, (void*)other.window); }));
    EXPECT_NE(focused_window(), (unsigned long)own); // the host goes on typing

    const juce::Point<int> before = seen.getContentBounds().getPosition();
    other.say("move 333 222\n");
    // Without the first condition the wait could end before the move, while both windows still lie
    // at the old place.
    EXPECT_TRUE(wait_until(
        [&] { return seen.getContentBounds().getPosition() != before && lies_there(100, 50); }));
    place(x, {0, 0, 300, 200, 0, 0, 150, 120});
    EXPECT_TRUE(wait_until([&] { return lies_there(0, 0); }));
    other.say("hide\n");
    EXPECT_TRUE(wait_until([&] { return !is_on_screen(own); }));
    other.say("show\n");
    EXPECT_TRUE(wait_until([&] { return is_on_screen(own) && lies_there(0, 0); }));

    // The keyboard comes with a click, and goes back.
    view->canvas->getPeer()->grabFocus();
    EXPECT_TRUE(wait_until([&] { return focused_window() == (unsigned long)own; }));
    // Focus in the X server and focus inside the window are two steps: the peer must have the
    // first before the canvas can take the second, and the view becomes active with it.
    view->canvas->grabKeyboardFocus();
    EXPECT_TRUE(wait_until([&] { return view->active != 0; }));
    object_method(x, "unselectdevice"_sym);
    EXPECT_TRUE(wait_until([&] { return focused_window() == other.window; }));

    object_method(x, "vis"_sym); // again
    // Showing it a second time replaces the native window: the old one goes and "getsyswind" gives
    // another.
    EXPECT_TRUE(wait_until([&] { return !is_on_screen(own); }));
    EXPECT_NE(object_method(x, "getsyswind"_sym), own);
    other.end();
    EXPECT_TRUE(wait_until([&] { return seen.getContentBounds().isEmpty(); }));
    handle_messages(100);
    EXPECT_FALSE(view->canvas->isShowing());
    object_method(x, "invis"_sym);
}

TEST_F(DeviceWindow, BelongsToTheOutermostWindowAroundItsPlace) {
    if (!runs_on_display())
        return;
    const HostProcess other;
    Display* const server = XOpenDisplay(nullptr);
    // Lies at 30, 40 inside the host's window. The XSync below waits until the server knows the
    // new window, since others may ask for it over another connection.
    const Window inner = XCreateSimpleWindow(server, other.window, 30, 40, 500, 300, 0, 0, 0);
    XMapWindow(server, inner);
    XSync(server, False);
    HostWindow seen((void*)inner, [] {});
    ASSERT_TRUE(wait_until([&] { return !seen.getContentBounds().isEmpty(); }));
    rondowind* const x = open(inner);
    place(x, {100, 50, 300, 200, 20, 10, 150, 120});
    object_method(x, "vis"_sym);
    const auto lies_there = [&] {
        return view->canvas->getScreenPosition() ==
               seen.getContentBounds().getPosition() + juce::Point(100, 50);
    };
    EXPECT_TRUE(wait_until(lies_there));
    Window owner = 0;
    // Window managers look for this hint among outermost windows, so it must name the host's
    // window and not the inner one that was handed over.
    XGetTransientForHint(server, (Window)object_method(x, "getsyswind"_sym), &owner);
    EXPECT_EQ(owner, other.window);

    // The inner window stays where it is in the outer one.
    const juce::Point<int> before = seen.getContentBounds().getPosition();
    // Seen from its parent the inner window doesn't move, so X reports no move for it; the device
    // must notice the outer one.
    other.say("move 333 222\n");
    EXPECT_TRUE(wait_until(
        [&] { return seen.getContentBounds().getPosition() != before && lies_there(); }));
    // Comes before XCloseDisplay, which destroys the inner window along with the connection that
    // made it.
    object_method(x, "invis"_sym);
    XCloseDisplay(server);
}

TEST_F(DeviceWindow, LiesInsideAWindowThatTheHostGives) {
    if (!runs_on_display())
        return;
    const HostProcess other;
    rondowind* const x = open(other.window, true);
    place(x, {100, 50, 300, 200, 20, 10, 150, 120});
    object_method(x, "vis"_sym);
    // Given a window as its place, the device starts at its corner and is shown in full: neither
    // the 100, 50 nor the visible part applies.
    EXPECT_EQ(text(x->component->getBounds()), "0 0 300 200");
    EXPECT_EQ(text(view->canvas->getBounds()), "0 0 300 200");
    void* const own = object_method(x, "getsyswind"_sym);
    ASSERT_TRUE(own);
    EXPECT_TRUE(wait_until([&] { return is_on_screen(own); }));
    Display* const server = XOpenDisplay(nullptr);
    Window root = 0, parent = 0, *children = nullptr;
    unsigned count = 0;
    XQueryTree(server, (Window)own, &root, &parent, &children, &count);
    XFree(children);
    XCloseDisplay(server);
    EXPECT_EQ(parent, other.window);
    object_attr_setobj(x, "nativehandle"_sym, nullptr);
    object_method(x, "vis"_sym);
    EXPECT_FALSE(x->component->isOnDesktop());
}

// As any window does.
TEST_F(DeviceWindow, AnswersWhoeverAsksIt) {
    // Static, because the functions below are captureless lambdas turned into plain function
    // pointers and can reach nothing local.
    static std::string told;
    static std::vector<const void*> visited;
    receiver* owners[2];
    rondowind* windows[2];
    for (int i = 0; i < 2; ++i) {
        owners[i] = receiver_new("owner");
        object_addmethod(
            owners[i],
            (method) +
                [](void*, long left, long top) {
                    told += "scrollto " + std::to_string(left) + " " + std::to_string(top) + ", ";
                },
            "scrollto", ATYPE_CANT, 0);
        object_addmethod(
            owners[i], (method) + [](void*) { told += "close, "; }, "close", ATYPE_CANT, 0);
        atom argument = object_atom(owners[i]);
        windows[i] = (rondowind*)object_new_typed("nobox"_sym, "rondowind"_sym, 1, &argument);
    }
    rondowind* const x = windows[0];
    EXPECT_EQ(object_method(x, "getassoc"_sym), owners[0]);
    EXPECT_EQ(object_attr_getobj(x, "assoc"_sym), owners[0]);
    EXPECT_EQ(object_method(x, "getwind"_sym), x);
    EXPECT_EQ(object_method(x, "getsyswind"_sym), nullptr); // there is none yet
    // Starts as some non-null pointer, so the null afterwards proves that the method has written
    // to it.
    auto* peer = (juce::ComponentPeer*)x;
    object_method(x, "getcomponentpeer"_sym, &peer);
    EXPECT_EQ(peer, nullptr);
    object_method(x, "scrollto"_sym, 12L, 34L);
    object_method(x, "close"_sym);
    EXPECT_EQ(std::exchange(told, {}), "scrollto 12 34, close, ");

    const _rect wanted{10.4, 20.6, 99, 98};
    _rect rect{};
    // The place is rounded to whole pixels, 10.4 to 10 and 20.6 to 21, though both methods return
    // -1.
    EXPECT_EQ((long)object_method(x, "setrect"_sym, &wanted), -1);
    EXPECT_EQ((long)object_method(x, "getrect"_sym, &rect), -1);
    EXPECT_EQ((std::vector{rect.x, rect.y, rect.width, rect.height}),
              (std::vector<double>{10, 21, 99, 98}));
    double left = 0, top = 0;
    long screenx = 0, screeny = 0;
    using ToCanvas = void (*)(void*, long, long, double*, double*);
    using ToScreen = void (*)(void*, long*, long*, double, double);
    ((ToCanvas)zgetfn(x, "screentocanvas"_sym))(x, 110, 122, &left, &top);
    ((ToScreen)zgetfn(x, "canvastoscreen"_sym))(x, &screenx, &screeny, 1.6, 2.2);
    // Both go by the rounded corner 10, 21: 110 - 10 = 100 and 122 - 21 = 101, and the other way
    // 1.6 + 10 = 11.6 gives 12 and 2.2 + 21 = 23.2 gives 23.
    EXPECT_EQ(std::pair(left, top), std::pair(100.0, 101.0));
    EXPECT_EQ(std::pair(screenx, screeny), std::pair(12L, 23L));
    EXPECT_EQ(x->component->createComponentSnapshot({0, 0, 1, 1}).getPixelAt(0, 0),
              juce::Colours::white);

    // A result other than 0 ends the iteration, so the walk stops after the owner given as last;
    // null matches no owner and lets it run through.
    const method visit = (method) + [](const void* owner, const void* last, const void* window) {
        visited.insert(visited.end(), {owner, window});
        return owner == last ? 1L : 0L;
    };
    const auto visits = [&](const void* last) {
        object_method(x, "iterate"_sym, visit, last);
        return std::exchange(visited, {});
    };
    EXPECT_EQ(visits(nullptr),
              (std::vector<const void*>{owners[0], windows[0], owners[1], windows[1]}));
    EXPECT_EQ(visits(owners[0]), (std::vector<const void*>{owners[0], windows[0]}));
    object_free(owners[0]); // before its window
    // A window whose owner is gone answers null, passes nothing on and is left out of the
    // iteration.
    EXPECT_EQ(object_method(x, "getassoc"_sym), nullptr);
    object_method(x, "scrollto"_sym, 1L, 2L);
    object_method(x, "close"_sym);
    EXPECT_EQ(told, "");
    EXPECT_EQ(visits(nullptr), (std::vector<const void*>{owners[1], windows[1]}));
    for (rondowind* const each : windows)
        object_free(each);
    object_free(owners[1]);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
