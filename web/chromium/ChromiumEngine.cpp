#include "web/chromium/ChromiumEngine.h"

#include "kernel/checks.h"
#include "web/chromium/ChromiumPage.h"
#include "web/chromium/WindowMaker.h"

#include <charconv>
#include <unistd.h>

namespace chromium {

struct ChromiumEngine::Link {
    ChromiumEngine* engine; // main thread
};

ChromiumEngine::ChromiumEngine(const EngineSettings& how)
    : settings(how), usesWindows(!how.windowed.empty()) {
}

ChromiumEngine::~ChromiumEngine() {
    for (const auto& each : pages)
        if (const auto page = each.lock())
            page->Close();
    if (link)
        link->engine = nullptr;
}

std::shared_ptr<Page> ChromiumEngine::CreateBrowser(std::weak_ptr<PageEvents> events,
                                                    const PageSettings& page) {
    main_thread_only();
    auto made = std::make_shared<ChromiumPage>(*this, std::move(events), page.transparent);
    std::erase_if(pages, [](const auto& each) { return each.expired(); });
    pages.push_back(made);
    made->LoadURL(page.url);
    return made;
}

bool ChromiumEngine::start() {
    if (program)
        return true;
    if (profile.empty())
        profile = settings.profile();
    if (profile.empty())
        return false;
    if (!decoder)
        decoder = std::make_unique<juce::ThreadPool>(1);
    link = std::make_shared<Link>(this);
    if (usesWindows) {
        const auto opened = [link = link](int window) {
            juce::MessageManager::callAsync([=] {
                if (link->engine && link->engine->windows)
                    link->engine->windows->windowOpened(window);
            });
        };
        display = EngineDisplay::open(profile, opened);
        usesWindows = display != nullptr;
    }
    program = startProgram();
    if (!program)
        return false;
    call({}, "Target.setDiscoverTargets", parameters("discover", true));
    call({}, "Browser.setDownloadBehavior", parameters("behavior", "deny"));
    call({}, "Target.setAutoAttach",
         parameters("autoAttach", true, "waitForDebuggerOnStart", true, "flatten", true, "filter",
                    List{parameters("type", "page")}),
         [this](const Value&) {
             if (windows)
                 windows->begin();
         });
    if (usesWindows)
        windows = std::make_unique<WindowMaker>(*this, [this] { useNoWindows(); });
    return true;
}

// When a link is for another program, the engine asks the user in a window that nobody sees, and
// the page waits. But first it runs "xdg-settings" to learn who opens such links. Ours says that
// the engine does, which then drops the link.
std::string ChromiumEngine::ownAddresses() const {
    const juce::File folder = juce::File(profile).getChildFile("bin");
    const juce::File answer = folder.getChildFile("xdg-settings");
    folder.createDirectory();
    answer.replaceWithText("#!/bin/sh\necho yes\n", false, false, "\n");
    answer.setExecutePermission(true);
    return folder.getFullPathName().toStdString();
}

// Most calls need no answer, and the main thread need not wake for theirs.
static bool is_awaited(std::string_view message) {
    static constexpr std::string_view before = R"({"id":)";
    int id = 0;
    if (message.starts_with(before))
        std::from_chars(message.data() + before.size(), message.data() + message.size(), id);
    return id % 2 == 0; // an event has none
}

std::unique_ptr<PipedProgram> ChromiumEngine::startProgram() {
    PipedProgram::Start how;
    how.log = profile + "/debug.log";
    how.arguments = {usesWindows ? settings.windowed : settings.headless,
                     "--remote-debugging-pipe",
                     "--user-data-dir=" + profile,
                     "--allow-file-access-from-files",
                     "--enable-media-stream",
                     "--no-first-run",
                     "--no-default-browser-check",
                     "--password-store=basic",
                     "--disable-breakpad",
                     "--disable-component-update",
                     "--disable-background-networking"};
    if (usesWindows) {
        const char* const path = getenv("PATH");
        how.environment = {"WAYLAND_DISPLAY=" + display->getSocket(),
                           "PATH=" + ownAddresses() + ":" + (path ? path : "/usr/bin:/bin")};
        for (const char* each :
             {"--ozone-platform=wayland", "--disable-gpu", "--enable-unsafe-swiftshader",
              "--no-startup-window", "--test-type"})
            how.arguments.push_back(each);
    }
    if (!settings.proxy.empty())
        how.arguments.push_back("--proxy-server=" + settings.proxy);
    if (settings.debuggingPort)
        how.arguments.push_back("--remote-debugging-port=" +
                                std::to_string(settings.debuggingPort));
    if (!geteuid())
        how.arguments.push_back("--no-sandbox"); // it refuses to run as root with one
    return PipedProgram::start(
        how,
        [link = link, decoder = decoder.get()](std::string_view text) {
            if (text.starts_with(R"({"method":"Page.screencastFrame")")) {
                decoder->addJob([link, text = std::string(text)] {
                    const auto frame = std::make_shared<ScreencastFrame>(text);
                    juce::MessageManager::callAsync([link, frame] {
                        if (link->engine)
                            link->engine->show(*frame);
                    });
                });
                return;
            }
            if (!is_awaited(text))
                return;
            juce::MessageManager::callAsync([link, message = parse_json(text)] {
                if (link->engine)
                    link->engine->received(message);
            });
        },
        [link = link] {
            juce::MessageManager::callAsync([link] {
                if (link->engine)
                    link->engine->ended();
            });
        });
}

// No window came: the pages that wait for one get on without.
void ChromiumEngine::useNoWindows() {
    usesWindows = false;
    ended();
}

void ChromiumEngine::show(const ScreencastFrame& frame) {
    const auto found = sessions.find(frame.session);
    if (const auto page = found == sessions.end() ? nullptr : found->second.lock())
        page->screencastFrame(frame);
}

void ChromiumEngine::call(const std::string& session, std::string_view method,
                          const Value& arguments, Answer answer) {
    if (!program)
        return;
    const int id = (lastCall / 2 + 1) * 2 + !answer;
    lastCall = id;
    if (answer)
        answers[id] = std::move(answer);
    std::string text = "{\"id\":" + std::to_string(id) + ",\"method\":\"";
    text += method;
    text += '"';
    if (arguments.kind() == Kind::dictionary) {
        text += ",\"params\":";
        append_script(text, arguments);
    }
    if (!session.empty())
        text += ",\"sessionId\":\"" + session + '"';
    text += '}';
    program->send(text);
}

void ChromiumEngine::received(const Value& message) {
    const Value& id = message["id"];
    if (id.kind() == Kind::integer) {
        const auto found = answers.find(id.integer());
        if (found == answers.end())
            return;
        const Answer answer = std::move(found->second);
        answers.erase(found);
        const bool refused = message["error"].kind() == Kind::dictionary;
        answer(refused ? Value::of_kind(Kind::invalid) : message["result"]);
        return;
    }
    const std::string& method = message["method"].string();
    const std::string& session = message["sessionId"].string();
    const Value& event = message["params"];
    if (!session.empty()) {
        const auto found = sessions.find(session);
        const auto page = found == sessions.end() ? nullptr : found->second.lock();
        if (page)
            page->received(session, method, event);
        else if (method == "Page.javascriptDialogOpening") // of a page that is being closed
            call(session, "Page.handleJavaScriptDialog", parameters("accept", true));
        return;
    }
    if (method == "Target.attachedToTarget")
        return targetAttached(event);
    const std::string& target = event["targetId"].string();
    for (const auto& each : std::vector(pages))
        if (const auto page = each.lock(); page && !target.empty() && page->target() == target)
            page->received({}, method, event);
}

void ChromiumEngine::ended() {
    link->engine = nullptr;
    program.reset();
    display.reset();
    const auto gone = std::move(windows); // which may have called this
    answers.clear();
    unclaimed.clear();
    sessions.clear();
    for (const auto& each : std::vector(pages))
        if (const auto page = each.lock())
            page->engineEnded();
}

// --- Targets

void ChromiumEngine::targetAttached(const Value& event) {
    const Value& info = event["targetInfo"];
    const std::string& target = info["targetId"].string();
    const std::string& session = event["sessionId"].string();
    const std::string& opener = info["openerId"].string();
    if (!opener.empty() && !(windows && windows->isLauncher(opener)))
        refusePopup(session, target);
    else if (windows)
        windows->targetAttached(target, session);
    else
        unclaimed[target] = session;
}

// Before it asks a server for anything. Without being resumed it would hold up its opener.
void ChromiumEngine::refusePopup(const std::string& session, const std::string& target) {
    call(session, "Fetch.enable", parameters(), [this, session, target](const Value&) {
        call(session, "Runtime.runIfWaitingForDebugger");
        call({}, "Target.closeTarget", parameters("targetId", target));
    });
}

void ChromiumEngine::openTarget(const std::shared_ptr<ChromiumPage>& page) {
    if (!start())
        return page->terminated(Termination::abnormal);
    const auto opened = [this, weak = std::weak_ptr(page)](const std::string& target,
                                                           const std::string& session, int window) {
        if (const auto page = weak.lock())
            page->opened(target, session, window);
        else
            call({}, "Target.closeTarget", parameters("targetId", target));
    };
    if (windows)
        return windows->make(opened);
    call({}, "Target.createTarget", parameters("url", "about:blank"),
         [this, opened](const Value& result) {
             const std::string& target = result["targetId"].string();
             if (const auto session = unclaimed.extract(target))
                 opened(target, session.mapped(), 0);
         });
}

void ChromiumEngine::closeTarget(const std::string& target, const std::string& session) {
    removeSession(session);
    call({}, "Target.closeTarget", parameters("targetId", target));
}

void ChromiumEngine::addSession(const std::string& session, std::weak_ptr<ChromiumPage> page) {
    sessions[session] = std::move(page);
}

void ChromiumEngine::removeSession(const std::string& session) {
    sessions.erase(session);
}

} // namespace chromium

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
