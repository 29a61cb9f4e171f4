// A message from a page out of the box, and back to the page; a click, until it is seen.
#include "bench/support/yardstick.h"
#include "bench/view/benchcanvas.h"
#include "kernel/object/symbol_literal.h"
#include "view/canvas/PatcherComponent.h"
#include "web/chromium/ChromiumEngine.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/inlet.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/typedmess.h"

#include <X11/Xlib.h> // last: its macros have common names
#include <X11/Xutil.h>

#include <atomic>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <thread>

using namespace chromium;

// As the program waits for events: the loop that ends after a time sleeps between them.
namespace juce {
// Declared by hand, so it has to match the framework's own definition. With false it waits until
// there is a message; with true it returns false at once if there is none.
bool dispatchNextMessageOnSystemQueue(bool returnIfNoPendingMessages);
}

namespace {

// One round is this many numbers there and back, on both sides of the comparison.
constexpr int messages = 200; // there and back

// Each browser is given a folder of its own, because a Chromium profile belongs to one process at
// a time.
std::string profile(const char* name) {
    const auto folder = std::filesystem::temp_directory_path() / "zub-bench" / name;
    std::filesystem::create_directories(folder);
    return folder.string();
}

std::string write_page(const char* name, const std::string& script) {
    const std::string path = profile("pages") + "/" + name;
    // The temporary stream is closed at the end of the statement, which writes out the page before
    // its address is returned.
    std::ofstream(path) << "<title>Messages</title><script>" << script << "</script>";
    return "file://" + path;
}

// Makes a box for the page at url. The dictionary only carries the arguments and is freed once the
// box exists; the box belongs to the caller, who frees it before taking the engine away.
void* new_box(const _patcherview* view, const std::string& url) {
    _dictionary* const d = dictionary_new();
    dictionary_appendobject_flags(d, gensym("#P"), view->patcher, KFLAG_REF);
    dictionary_appendsym(d, "url"_sym, gensym(url.c_str()));
    atom argument;
    atom_setobj(&argument, d);
    void* const box = object_new_typed("box"_sym, "jweb"_sym, 1, &argument);
    object_free(d);
    return box;
}

// --- Through a box

struct echo {
    object header;
    void* box;
};

std::atomic<long> s_last;

// Notes the number for the loop that waits, then sends it back as pong. With a limit of 200 the
// page goes on to 200 and doesn't answer the last pong.
void echo_int(echo* x, long value) {
    s_last = value;
    atom back;
    atom_setlong(&back, value);
    object_method_typed(x->box, "pong"_sym, 1, &back, nullptr);
}

void through_box(benchmark::State& state) {
    signal(SIGPIPE, SIG_IGN);
    static _patcherview* const view = new_canvas(0, 0);
    set_engine(std::make_unique<ChromiumEngine>(EngineSettings{
        "", "/usr/lib/chromium/chromium-headless-shell", [] { return profile("a"); }, "", 0}));
    const std::string url = write_page("box.html", R"(
        zub.bindInlet('start', n => { last = n; zub.outlet(0) });
        zub.bindInlet('pong', i => { if (i < last) zub.outlet(i + 1) });
        zub.outlet(-1);)");
    void* const box = new_box(view, url);

    static zubclass* const c = [] {
        zubclass* const made = class_new("echo", nullptr, nullptr, sizeof(echo), nullptr, 0);
        class_addmethod(made, (method)echo_int, "int", ATYPE_LONG, 0);
        return made;
    }();
    auto* const listener = (echo*)object_alloc(c);
    listener->box = box;
    // Connected before messages are handled, or the page's first report, -1, could get lost and
    // the wait below would not end.
    outlet_add(outlet_nth(box, 0), listener);

    // The value is set to 0 first because a former run ended with 200. The page sends -1 when its
    // inlets are bound, so start can't come too early.
    for (s_last = 0; s_last != -1;)
        juce::dispatchNextMessageOnSystemQueue(false);
    for (auto _ : state) {
        s_last = 0;
        atom count;
        atom_setlong(&count, messages);
        object_method_typed(box, "start"_sym, 1, &count, nullptr);
        // Sleeps until there is a message and handles it at once, so no fixed waiting time is
        // added to a trip.
        while (s_last != messages)
            juce::dispatchNextMessageOnSystemQueue(false);
    }
    object_free(listener);
    object_free(box);
    set_engine(nullptr);
}

// --- Through a program that only reads the number and answers

void through_pipe(benchmark::State& state) {
    signal(SIGPIPE, SIG_IGN);
    const std::string url =
        write_page("pipe.html", "start = n => { last = n; out('0') };"
                                "pong = i => { if (i < last) out('' + (i + 1)) }; out('-1')");
    static std::atomic<long> last;
    static std::string session;
    static std::atomic<bool> there;
    // Left over from an earlier run, these would pass for a page that is already attached and has
    // finished.
    last = 0;
    there = false;
    std::unique_ptr<PipedProgram> program;
    // Gives the rest of the text after the name, or an empty view if it isn't found. In 17","name"
    // the number is then read by strtol, which stops at the quote.
    const auto value = [](std::string_view text, std::string_view name) {
        const size_t begin = text.find(name);
        return begin == std::string_view::npos ? std::string_view()
                                               : text.substr(begin + name.size());
    };
    static std::atomic<int> calls; // the engine refuses a number that still waits for its answer
    // Each call takes the next id, whichever thread it comes from; the counter is atomic because
    // the answers are sent from the reading callback. The session's id is added once it is known.
    const auto call = [&](const std::string& method, const std::string& arguments) {
        program->send("{\"id\":" + std::to_string(++calls) + ",\"method\":\"" + method +
                      "\",\"params\":" + arguments +
                      (there ? ",\"sessionId\":\"" + session + "\"}" : "}"));
    };
    PipedProgram::Start how;
    how.arguments = {"/usr/lib/chromium/chromium-headless-shell", "--remote-debugging-pipe",
                     "--user-data-dir=" + profile("b")};
    // As root, Chromium refuses to run with its sandbox.
    if (!geteuid())
        how.arguments.push_back("--no-sandbox");
    program = PipedProgram::start(
        how,
        [&](PipedProgram&, std::string_view text) {
            if (!there) {
                if (const auto found = value(text, "\"sessionId\":\""); !found.empty()) {
                    session = found.substr(0, found.find('"'));
                    // Set only after session is filled, since the thread that waits for it uses
                    // the id right away.
                    there = true;
                }
                return;
            }
            const auto payload = value(text, "\"payload\":\"");
            if (payload.empty())
                return;
            // The text isn't terminated by a zero, so strtol gets a copy that is.
            const long number = strtol(std::string(payload).c_str(), nullptr, 10);
            last = number;
            // Numbers from 0 up are sent back to the page. The -1 is only its report that it is
            // loaded.
            if (number >= 0)
                call("Runtime.evaluate",
                     "{\"expression\":\"pong(" + std::to_string(number) + ")\"}");
        },
        [] {});
    call("Target.setAutoAttach",
         "{\"autoAttach\":true,\"waitForDebuggerOnStart\":false,\"flatten\":true}");
    call("Target.createTarget", "{\"url\":\"about:blank\"}");
    while (!there)
        std::this_thread::yield();
    call("Runtime.enable", "{}");
    // The binding has to be there before the page's script calls out, so it is added before the
    // page is opened.
    call("Runtime.addBinding", "{\"name\":\"out\"}");
    while (last != -1) { // the empty page may still be on its way, and come last
        call("Page.navigate", "{\"url\":\"" + url + "\"}");
        // Waits up to a second, 100 times 10 ms, and leaves early when the page reports. If it
        // doesn't, the address is opened once more.
        for (int i = 0; i < 100 && last != -1; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    for (auto _ : state) {
        last = 0;
        call("Runtime.evaluate", "{\"expression\":\"start(" + std::to_string(messages) + ")\"}");
        while (last != messages)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
}

// --- To the display

constexpr int clicks = 10;
// The label of the yardstick below says 30 ms too; the two have to be changed together.
constexpr std::chrono::milliseconds soon(30);

// Sends a press and a release to the window itself, without moving the real pointer. Fields not
// set here are zero. Xlib keeps requests in a buffer, so without the flush the click could wait
// there while the clock runs.
void click(Display* server, Window window) {
    for (const int type : {ButtonPress, ButtonRelease}) {
        XEvent event{};
        event.xbutton.type = type;
        event.xbutton.window = window;
        event.xbutton.button = Button1;
        event.xbutton.x = event.xbutton.y = 100;
        event.xbutton.same_screen = True;
        XSendEvent(server, window, False, NoEventMask, &event);
    }
    XFlush(server);
}

// Reads a single pixel of what the window shows. The page is either #fff or #000, so one colour
// channel is enough: 0xff lies above 0x80 and 0 below. If no picture can be had, the answer is no.
bool is_white(Display* server, Window window) {
    XImage* const image = XGetImage(server, window, 50, 50, 1, 1, AllPlanes, ZPixmap);
    const bool white = image && (XGetPixel(image, 0, 0) & 0xff) > 0x80;
    if (image)
        XDestroyImage(image);
    return white;
}

// Handles events as they come and looks at the condition after each. Only when nothing is waiting
// does it sleep, for 100 microseconds, which limits both the load of asking and the error added to
// the time.
template <class Condition> void handle_events_until(const Condition& condition) {
    while (!condition())
        if (!juce::dispatchNextMessageOnSystemQueue(true))
            std::this_thread::sleep_for(std::chrono::microseconds(100));
}

void click_to_pixel(benchmark::State& state) {
    signal(SIGPIPE, SIG_IGN);
    Display* const server = XOpenDisplay(nullptr);
    if (!server)
        return state.SkipWithError("there is no display");
    // As in the program: without a window manager, the framework's windows cause some.
    XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });
    static _patcherview* const view = new_canvas(0, 0);
    set_engine(std::make_unique<ChromiumEngine>(
        EngineSettings{"/usr/lib/chromium/chromium", "", [] { return profile("c"); }, "", 0}));
    // The page turns its background from white to black and back with each press, which is what
    // is_white looks for.
    void* const box = new_box(view, write_page("click.html", R"(let white = true;
        const paint = () => { document.documentElement.style.background = white ? '#fff' : '#000' };
        onmousedown = () => { white = !white; paint() };
        paint();)"));
    patcherview_set_locked(view, 1);
    juce::Component around;
    around.setBounds(0, 0, 400, 300);
    around.addAndMakeVisible(view->canvas);
    around.addToDesktop(0);
    around.setVisible(true);
    // The window exists only after addToDesktop, so its handle is asked for here and not earlier.
    const auto window = (Window)around.getWindowHandle();
    // Lets time pass while events are still handled, so that the page goes on being shown.
    const auto rest = [](int milliseconds) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
        handle_events_until([=] { return std::chrono::steady_clock::now() >= end; });
    };
    // Clicks on the page that is still on its way are lost.
    for (bool white = false; !white || is_white(server, window);) {
        white = is_white(server, window);
        click(server, window);
        rest(500);
    }
    for (auto _ : state)
        for (int i = 0; i < clicks; ++i) {
            state.PauseTiming();
            // The pauses grow from 60 to 123 ms, so that the clicks don't all fall at the same
            // point between two pictures. They aren't timed.
            rest(60 + 7 * i); // people meet the engine's pictures at any moment
            // The colour is read before the click, and the wait ends at the first change in either
            // direction.
            const bool white = is_white(server, window);
            state.ResumeTiming();
            click(server, window);
            handle_events_until([&] { return is_white(server, window) != white; });
        }
    object_free(box);
    set_engine(nullptr);
    // The canvas belongs to the static view and is used again in the next run, so it is taken out
    // before its parent goes.
    around.removeAllChildren();
    XCloseDisplay(server);
}

// Ten waits of 30 ms make 300 ms a round, as many as there are clicks on the other side. With a
// ratio of 1.0, clicks may take 30 ms each on average.
void wait_as_long(benchmark::State& state) {
    for (auto _ : state)
        for (int i = 0; i < clicks; ++i)
            std::this_thread::sleep_for(soon);
}

YARDSTICK("a click on a page until it is seen", click_to_pixel, "30 ms", wait_as_long, 1.0);
YARDSTICK("a page's message out of the box and back", through_box,
          "the same through the pipe alone", through_pipe, 1.5);

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
