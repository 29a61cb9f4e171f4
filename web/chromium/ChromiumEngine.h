// Debian's Chromium, driven from outside over its pipe.
//
// Main thread. What the engine says is handled there, in the order in which it came.
#pragma once

#include "web/PipedProgram.h"
#include "web/chromium/display/EngineDisplay.h"
#include "web/chromium/engine.h"

#include <map>
#include <unordered_map>

namespace chromium {

class ChromiumPage;
class WindowMaker;
struct ScreencastFrame;

// A dictionary of names and values in turn.
template <class... Rest> Value parameters(Rest&&... rest) {
    Value made = Dictionary();
    if constexpr (sizeof...(rest) > 0) {
        const auto add = [&](auto& self, std::string_view name, auto&& value, auto&&... more) {
            made.set(name, Value(std::forward<decltype(value)>(value)));
            if constexpr (sizeof...(more) > 0)
                self(self, std::forward<decltype(more)>(more)...);
        };
        add(add, std::forward<Rest>(rest)...);
    }
    return made;
}

struct EngineSettings {
    std::string windowed; // the path of the program that draws into windows; empty: there is none
    std::string headless; // of the one that sends pictures as texts
    std::function<std::string()> profile; // takes a folder that no other process uses
    std::string proxy;                    // empty: none
    int debuggingPort = 0;                // 0: none
};

class ChromiumEngine : public Engine {
public:
    explicit ChromiumEngine(const EngineSettings& how);
    ~ChromiumEngine() override;

    std::shared_ptr<Page> CreateBrowser(std::weak_ptr<PageEvents> events,
                                        const PageSettings& page) override;

    // --- For pages

    // A session is what a page or one of its frames is talked to through; empty: the engine itself.
    using Answer = std::function<void(const Value& result)>; // invalid when it was refused
    void call(const std::string& session, std::string_view method, const Value& arguments = {},
              Answer answer = {});

    // Makes a target and tells the page its name and session. Starts the engine when needed.
    void openTarget(const std::shared_ptr<ChromiumPage>& page);
    void closeTarget(const std::string& target, const std::string& session);
    // Takes title bar and shadow off its window. In vain while the engine still builds that.
    void makeBare(const std::string& target);
    EngineDisplay* getDisplay() const { return display.get(); } // null: pages have no windows
    void addSession(const std::string& session, std::weak_ptr<ChromiumPage> page);
    void removeSession(const std::string& session);

private:
    // What the thread of the pipe knows of this object, until it is gone or starts another process.
    struct Link;

    bool start();
    std::unique_ptr<PipedProgram> startProgram();
    std::string ownAddresses() const; // the folder of programs that it finds first
    void useNoWindows();
    void show(const ScreencastFrame& frame);
    void received(const Value& message);
    void ended();
    void targetAttached(const Value& event);
    void refuseTarget(const std::string& session, const std::string& target);

    const EngineSettings settings;
    std::string profile;                       // taken with the first start
    std::unique_ptr<juce::ThreadPool> decoder; // of pictures, which would hold up all else
    bool usesWindows;
    std::unique_ptr<EngineDisplay> display;
    std::unique_ptr<WindowMaker> windows;
    std::unique_ptr<PipedProgram> program;
    std::shared_ptr<Link> link;
    int lastCall = 0;                               // odd numbers: nobody awaits an answer
    std::unordered_map<int, Answer> answers;        // that are awaited
    std::vector<std::weak_ptr<ChromiumPage>> pages; // all that were made and may live
    std::map<std::string, std::weak_ptr<ChromiumPage>> sessions;
    std::map<std::string, std::string> unclaimed; // sessions of new targets, by target
    int creating = 0;                             // targets that were asked for without a window
};

} // namespace chromium

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
