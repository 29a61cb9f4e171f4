// A message from a page out of the box, and back to the page.
#include "bench/support/yardstick.h"
#include "bench/view/benchcanvas.h"
#include "kernel/object/symbol_literal.h"
#include "web/chromium/ChromiumEngine.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/inlet.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/typedmess.h"

#include <atomic>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <thread>

using namespace chromium;

namespace {

constexpr int messages = 2000; // there and back

// Makes a folder under the temporary one, if it isn't there yet, and returns its path. The two
// browsers get different ones, as two Chromium processes can't share a profile.
std::string profile(const char* name) {
    const auto folder = std::filesystem::temp_directory_path() / "zub-bench" / name;
    std::filesystem::create_directories(folder);
    return folder.string();
}

std::string write_page(const char* name, const std::string& script) {
    const std::string path = profile("pages") + "/" + name;
    // The stream is a temporary, closed at the end of this statement, so the page is complete on
    // disk before anyone gets its address.
    std::ofstream(path) << "<title>Messages</title><script>" << script << "</script>";
    return "file://" + path;
}

// --- Through a box

struct echo {
    object header;
    void* box;
};

// The last number that came from the page: -1 once its script has run to the end, then 0 up to
// messages in each round.
std::atomic<long> s_last;

// Answers each number with the same number. After start with 2000 the page sends 0, gets pong 0,
// sends 1, and so on; pong 2000 is no longer below the limit, and the exchange ends.
void echo_int(echo* x, long value) {
    s_last = value;
    atom back;
    atom_setlong(&back, value);
    object_method_typed(x->box, "pong"_sym, 1, &back, nullptr);
}

void through_box(benchmark::State& state) {
    // Writing to a pipe whose reader has gone would otherwise end the whole program by a signal;
    // now the write fails with an error.
    signal(SIGPIPE, SIG_IGN);
    static _patcherview* const view = new_canvas(0, 0);
    set_engine(std::make_unique<ChromiumEngine>(EngineSettings{
        "", "/usr/lib/chromium/chromium-headless-shell", [] { return profile("a"); }, "", 0}));
    const std::string url = write_page("box.html", R"(
        zub.bindInlet('start', n => { last = n; zub.outlet(0) });
        zub.bindInlet('pong', i => { if (i < last) zub.outlet(i + 1) });
        zub.outlet(-1);)");
    _dictionary* const d = dictionary_new();
    dictionary_appendobject_flags(d, gensym("#P"), view->patcher, KFLAG_REF);
    dictionary_appendsym(d, "url"_sym, gensym(url.c_str()));
    atom argument;
    atom_setobj(&argument, d);
    void* const box = object_new_typed("box"_sym, "jweb"_sym, 1, &argument);
    object_free(d);

    // The function runs several times, but the class is made once.
    static zubclass* const c = [] {
        zubclass* const made = class_new("echo", nullptr, nullptr, sizeof(echo), nullptr, 0);
        class_addmethod(made, (method)echo_int, "int", ATYPE_LONG, 0);
        return made;
    }();
    auto* const listener = (echo*)object_alloc(c);
    listener->box = box;
    // The listener is attached before the message loop runs below, so that the -1 with which the
    // page reports isn't missed.
    outlet_add(outlet_nth(box, 0), listener);

    juce::MessageManager& loop = *juce::MessageManager::getInstance();
    // Any value but -1 will do to begin with, as a run before this one leaves 2000 behind. The
    // page sends -1 last, when both inlets are bound.
    for (s_last = 0; s_last != -1;)
        loop.runDispatchLoopUntil(10);
    for (auto _ : state) {
        s_last = 0;
        atom count;
        atom_setlong(&count, messages);
        object_method_typed(box, "start"_sym, 1, &count, nullptr);
        while (s_last != messages)
            loop.runDispatchLoopUntil(1);
    }
    // The objects go before the engine that the box works with.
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
    // These are static and still hold the values of an earlier run, so they are set back before
    // the program starts.
    last = 0;
    there = false;
    std::unique_ptr<PipedProgram> program;
    // Returns everything that follows the name, not only the value, or nothing if the name isn't
    // in the text. The caller cuts it off: at the next quote for the session, or through strtol,
    // which reads 17 from 17", and stops.
    const auto value = [](std::string_view text, std::string_view name) {
        const size_t begin = text.find(name);
        return begin == std::string_view::npos ? std::string_view()
                                               : text.substr(begin + name.size());
    };
    // Before there is a session, commands go to the browser as a whole; afterwards each carries
    // the id of the page's session.
    const auto call = [&](const std::string& method, const std::string& arguments) {
        program->send("{\"id\":1,\"method\":\"" + method + "\",\"params\":" + arguments +
                      (there ? ",\"sessionId\":\"" + session + "\"}" : "}"));
    };
    PipedProgram::Start how;
    how.arguments = {"/usr/lib/chromium/chromium-headless-shell", "--remote-debugging-pipe",
                     "--user-data-dir=" + profile("b")};
    // Chromium doesn't start as root with its sandbox on.
    if (!geteuid())
        how.arguments.push_back("--no-sandbox");
    program = PipedProgram::start(
        how,
        [&](std::string_view text) {
            if (!there) {
                if (const auto found = value(text, "\"sessionId\":\""); !found.empty()) {
                    // The id is stored before the flag is set, because the waiting thread reads
                    // session as soon as it sees there.
                    session = found.substr(0, found.find('"'));
                    there = true;
                }
                return;
            }
            const auto payload = value(text, "\"payload\":\"");
            if (payload.empty())
                return;
            const long number = strtol(std::string(payload).c_str(), nullptr, 10);
            last = number;
            // The -1 only reports that the page is loaded. It gets no answer, since the page knows
            // its limit only after start.
            if (number >= 0)
                call("Runtime.evaluate",
                     "{\"expression\":\"pong(" + std::to_string(number) + ")\"}");
        },
        [] {});
    // Flat sessions share the one pipe and are told apart by the sessionId in each message. This
    // is asked for before the page is made, so that it is attached by itself.
    call("Target.setAutoAttach",
         "{\"autoAttach\":true,\"waitForDebuggerOnStart\":false,\"flatten\":true}");
    call("Target.createTarget", "{\"url\":\"about:blank\"}");
    while (!there)
        std::this_thread::yield();
    call("Runtime.enable", "{}");
    // The binding must exist before the page is loaded, as its script calls out at the end. It
    // takes only strings, which is why the page sends its numbers as text.
    call("Runtime.addBinding", "{\"name\":\"out\"}");
    call("Page.navigate", "{\"url\":\"" + url + "\"}");
    while (last != -1)
        std::this_thread::yield();
    for (auto _ : state) {
        last = 0;
        call("Runtime.evaluate", "{\"expression\":\"start(" + std::to_string(messages) + ")\"}");
        while (last != messages)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
}

// Both sides send the same 2000 numbers there and back, so the ratio shows what the box and the
// message loop add to the browser's own time.
YARDSTICK("a page's message out of the box and back", through_box,
          "the same through the pipe alone", through_pipe, 1.5);

} // namespace
