/*
 * Runs one Chromium process and speaks the DevTools protocol with it over a pipe. Calls go out as
 * numbered JSON texts; the pipe's thread answers paused requests itself, hands pictures to a
 * decoder, drops answers that nobody awaits and posts the rest to the main thread. There
 * received() gives answers to their callbacks and events to the page of their session. A page gets
 * a target through openTarget(), which starts the program if needed. Callbacks hold the Link and
 * find a null engine in it once the program or the engine is gone. After that, ended() clears the
 * state and tells the pages, which may start the program again.
 */
#include "web/chromium/ChromiumEngine.h"

#include "kernel/checks.h"
#include "web/chromium/ChromiumPage.h"
#include "web/chromium/WindowMaker.h"

#include <charconv>
#include <mutex>
#include <set>
#include <unistd.h>

namespace chromium {

// Callbacks of the pipe and jobs of the decoder share this object instead of pointing at the
// engine, so it outlives both the program and the engine as long as a message is under way.
struct ChromiumEngine::Link {
    explicit Link(ChromiumEngine* owner) : engine(owner) {}

    // The answers to a request that waits: the main thread may be busy. None for those of refused
    // targets, which never go out.
    std::vector<std::string> letPass(const Value& message);

    // Null once the engine is destroyed or its program has ended. Posted messages look at it on
    // the main thread before they touch the engine, so late ones do nothing.
    ChromiumEngine* engine; // main thread

    std::mutex lock;               // guards those below
    std::set<std::string> refused; // sessions of targets that are closed before they load anything
    std::set<std::string> trusted; // servers that have camera and microphone
};

// Called by the pipe's callback for each paused request. The result is sent as it stands, in this
// order; an empty result leaves the request paused.
std::vector<std::string> ChromiumEngine::Link::letPass(const Value& message) {
    const Value &session = message["sessionId"], &request = message["params"];
    std::lock_guard hold(lock);
    // A refused target's request is never continued, so it stays where it is until
    // Target.closeTarget takes the page away.
    if (refused.contains(session.string()))
        return {};
    std::vector<std::string> answers;
    const std::string& url = request["request"]["url"].string();
    const std::string server = url.substr(0, url.find('/', url.find("//") + 2));
    // The insertion comes last in the condition, so a server is noted only when a document of this
    // machine is asked for, and the rights are sent just once for it in the life of this Link.
    if (request["resourceType"].string() == "Document" && is_local_address(url) &&
        trusted.insert(server).second)
        for (const char* right : {"camera", "microphone"})
            answers.push_back(
                to_script(parameters("id", 1, "method", "Browser.setPermission", "params",
                                     parameters("permission", parameters("name", right), "setting",
                                                "granted", "origin", server))));
    // Last in the list, so that the rights are with the engine before the document goes on
    // loading. The number 1 may repeat: it is odd, so is_awaited() drops the answers, and call()
    // begins at 2.
    answers.push_back(
        to_script(parameters("id", 1, "method", "Fetch.continueRequest", "params",
                             parameters("requestId", request["requestId"]), "sessionId", session)));
    return answers;
}

// A path for the windowed program is only the first condition. usesWindows turns false later when
// no display opens or no window comes, and then the headless program is used.
ChromiumEngine::ChromiumEngine(const EngineSettings& how)
    : settings(how), usesWindows(!how.windowed.empty()) {
}

ChromiumEngine::~ChromiumEngine() {
    // Pages are closed while the program still runs, so that their targets are closed with them.
    // Each is marked as closed by this, and so the destructor of a page that lives longer no
    // longer turns to the engine.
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
    // Entries of pages that are gone are dropped here, so the list doesn't grow with each page
    // that ever was.
    std::erase_if(pages, [](const auto& each) { return each.expired(); });
    pages.push_back(made);
    // Only after make_shared has returned and the page is in the list: LoadURL() may call
    // shared_from_this(), and ended() reaches only pages that are listed.
    made->LoadURL(page.url);
    return made;
}

// Does nothing when the program runs. After a failure it can be called again: the profile and the
// decoder are kept, while link and display are made anew.
bool ChromiumEngine::start() {
    if (program)
        return true;
    if (profile.empty())
        profile = settings.profile();
    if (profile.empty())
        return false;
    // One thread, so pictures are decoded and shown in the order in which they came.
    if (!decoder)
        decoder = std::make_unique<juce::ThreadPool>(1);
    // A new one for each start. Messages of an earlier program hold the old Link, whose engine is
    // null, and can't be taken for messages of this one.
    link = std::make_shared<Link>(this);
    if (usesWindows) {
        const auto titled = [link = link](int window, const std::string& title) {
            juce::MessageManager::callAsync([=] {
                if (link->engine && link->engine->windows)
                    link->engine->windows->windowTitled(window, title);
            });
        };
        // Before the program starts, as startProgram() hands it the socket of the display. Without
        // a display, usesWindows is false from here on and the headless program is chosen.
        display = EngineDisplay::open(profile, titled);
        usesWindows = display != nullptr;
    }
    program = startProgram();
    if (!program)
        return false;
    call({}, "Target.setDiscoverTargets", parameters("discover", true));
    call({}, "Browser.setDownloadBehavior", parameters("behavior", "deny"));
    // New pages attach by themselves and stand still until Runtime.runIfWaitingForDebugger. This
    // leaves time to prepare them, or to close one that nobody here asked for before it loads
    // anything.
    call({}, "Target.setAutoAttach",
         parameters("autoAttach", true, "waitForDebuggerOnStart", true, "flatten", true, "filter",
                    List{parameters("type", "page")}),
         [this](const Value&) {
             if (windows)
                 windows->begin();
         });
    // Made after the call above, and still in time for its answer: answers come through the
    // message queue, which gets its turn when this function has returned.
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
    // The line end is given because JUCE would write a carriage return as well, and the first line
    // would then name an interpreter that doesn't exist.
    answer.replaceWithText("#!/bin/sh\necho yes\n", false, false, "\n");
    answer.setExecutePermission(true);
    return folder.getFullPathName().toStdString();
}

// Most calls need no answer, and the main thread need not wake for theirs.
static bool is_awaited(std::string_view message) {
    // Reads the number without parsing the message, which works because it stands first. {"id":6
    // is awaited and {"id":7 is not; an event begins with "method", leaves the 0 and so counts as
    // awaited.
    static constexpr std::string_view before = R"({"id":)";
    int id = 0;
    if (message.starts_with(before))
        std::from_chars(message.data() + before.size(), message.data() + message.size(), id);
    return id % 2 == 0; // an event has none
}

// What pages may have: camera and microphone, when they are of this machine. Its servers get them
// with their first page, as a rule can't name all their addresses. All else that the engine would
// ask for is refused before, as nobody can answer it, and so is printing.
static bool write_rights(const juce::File& profile) {
    static constexpr char rights[] = R"({
"printing": {"enabled": false},
"credentials_enable_service": false,
"translate": {"enabled": false},
"profile": {
    "default_content_setting_values": {
        "media_stream_camera": 2, "media_stream_mic": 2, "camera_pan_tilt_zoom": 2,
        "geolocation": 2, "notifications": 2, "midi": 2, "midi_sysex": 2, "clipboard": 2,
        "usb_guard": 2, "serial_guard": 2, "bluetooth_guard": 2, "hid_guard": 2,
        "bluetooth_scanning": 2, "idle_detection": 2, "window_placement": 2, "local_fonts": 2,
        "local_network_access": 2, "local_network": 2, "loopback_network": 2,
        "storage_access": 2, "top_level_storage_access": 2, "protocol_handler": 2,
        "protected_media_identifier": 2, "vr": 2, "ar": 2, "hand_tracking": 2,
        "captured_surface_control": 2, "payment_handler": 2},
    "content_settings": {"exceptions": {
        "media_stream_camera": {"file:///*,*": {"setting": 1}},
        "media_stream_mic": {"file:///*,*": {"setting": 1}}}}}
})";
    // Written before each start, so what the engine has stored in this file in the meantime is
    // replaced. If it can't be written, startProgram() gives up and no program runs without these
    // settings.
    const juce::File file = profile.getChildFile("Default/Preferences");
    return file.create().wasOk() && file.replaceWithText(rights, false, false, "\n");
}

std::unique_ptr<PipedProgram> ChromiumEngine::startProgram() {
    if (!write_rights(juce::File(profile)))
        return nullptr;
    PipedProgram::Start how;
    how.log = profile + "/debug.log";
    how.arguments = {usesWindows ? settings.windowed : settings.headless, "--remote-debugging-pipe",
                     "--user-data-dir=" + profile, "--allow-file-access-from-files",
                     "--enable-media-stream", "--no-first-run", "--no-default-browser-check",
                     "--password-store=basic", "--disable-breakpad", "--disable-component-update",
                     "--disable-background-networking",
                     "--disable-back-forward-cache", // pages of it tell of no load
                     // They open windows of their own, which nobody sees.
                     "--disable-blink-features=FileSystemAccessLocal,GetDisplayMedia,"
                     "DocumentPictureInPictureAPI,EyeDropperAPI,FedCm"};
    // display isn't null here, as start() has just set usesWindows by it. The folder of
    // ownAddresses() goes to the front of PATH so that its xdg-settings is found before the
    // system's.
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
    // This callback captures the link and a plain pointer to the decoder, not the engine. The
    // decoder is declared before program in the class, so it is destroyed after it. Messages are
    // told apart by how they begin, which spares parsing those that are dropped.
    return PipedProgram::start(
        how,
        [link = link, decoder = decoder.get()](PipedProgram& engine, std::string_view text) {
            if (text.starts_with(R"({"method":"Fetch.requestPaused")")) {
                for (const std::string& answer : link->letPass(parse_json(text)))
                    engine.send(answer);
                return;
            }
            if (text.starts_with(R"({"method":"Page.screencastFrame")")) {
                // The job runs later and so takes a copy of the text. Decoding takes time: a
                // picture may reach the main thread after messages that the engine sent later.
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
            // Parsed here, on the pipe's thread, so that the main thread gets a finished value.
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
    // Set before ended(), because that tells the pages, and a page may start the program again at
    // once, which then has to be the headless one.
    usesWindows = false;
    ended();
}

void ChromiumEngine::show(const ScreencastFrame& frame) {
    const auto found = sessions.find(frame.session);
    if (const auto page = found == sessions.end() ? nullptr : found->second.lock())
        page->screencastFrame(frame);
}

// Without a program the call is dropped and its answer never comes. An answer gets an invalid
// value when the engine reports an error.
void ChromiumEngine::call(const std::string& session, std::string_view method,
                          const Value& arguments, Answer answer) {
    if (!program)
        return;
    // Even numbers mark calls with an answer, odd ones those without. From lastCall 0, a call with
    // an answer gets 2, a following one without gets 5, and the next with one gets 6. So numbers
    // always grow and none is used twice.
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
        // Taken out of the map before it runs: the answer may make further calls, which add to the
        // map, or lead to ended(), which clears it.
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
    if (windows && (method == "Target.targetCrashed" || method == "Target.targetDestroyed"))
        windows->targetEnded(target);
    // Events without a session are matched by target. The list is copied because a handler may
    // lead to a new page. An empty target is left out, as pages that have none yet would match it.
    for (const auto& each : std::vector(pages))
        if (const auto page = each.lock(); page && !target.empty() && page->target() == target)
            page->received({}, method, event);
}

void ChromiumEngine::ended() {
    // First of all, so that messages of the ended program which still wait in the queue are
    // dropped. All else is cleared before the pages are told, since a page may call start() from
    // within engineEnded(). Answers that were awaited are not called; engineEnded() takes their
    // place.
    link->engine = nullptr;
    program.reset();
    display.reset();
    const auto gone = std::move(windows); // which may have called this
    answers.clear();
    unclaimed.clear();
    creating = 0;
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
    // With windows, WindowMaker knows which openers are its own. Without them, a target is ours
    // only if no page opened it and a Target.createTarget still waits for its answer. The session
    // is then kept in unclaimed until that answer names the target.
    if (windows ? !windows->isExpected(opener) : !opener.empty() || !creating)
        refuseTarget(session, target);
    else if (windows)
        windows->targetAttached(target, session);
    else
        unclaimed[target] = session;
}

// A page opened it. It is closed before it asks a server for anything. Without being resumed it
// would hold up its opener.
void ChromiumEngine::refuseTarget(const std::string& session, const std::string& target) {
    {
        // The session is noted before Fetch.enable goes out. The pipe's thread then knows it when
        // the first request is paused and leaves that request unanswered.
        std::lock_guard hold(link->lock);
        link->refused.insert(session);
    }
    // The page is resumed only when the engine has confirmed that it holds requests back; resumed
    // earlier, it could send one.
    call(session, "Fetch.enable", parameters(), [this, session, target](const Value&) {
        call(session, "Runtime.runIfWaitingForDebugger");
        call({}, "Target.closeTarget", parameters("targetId", target));
    });
}

void ChromiumEngine::openTarget(const std::shared_ptr<ChromiumPage>& page) {
    if (!start())
        return page->terminated(Termination::abnormal);
    // Making a target takes a while. If the page is gone by then, the new target has no owner and
    // is closed.
    const auto opened = [this, weak = std::weak_ptr(page)](const std::string& target,
                                                           const std::string& session, int window) {
        if (const auto page = weak.lock())
            page->opened(target, session, window);
        else
            call({}, "Target.closeTarget", parameters("targetId", target));
    };
    if (windows)
        return windows->make(opened);
    ++creating;
    call({}, "Target.createTarget", parameters("url", "about:blank"),
         [this, opened, weak = std::weak_ptr(page)](const Value& result) {
             const std::string& target = result["targetId"].string();
             // A refused call has no targetId, so nothing is found and the page is told that it
             // ended. Ours is taken out before the rest is refused.
             const auto mine = unclaimed.extract(target);
             // While other creations wait, an unclaimed target may belong to one of them. With the
             // last answer, whatever is left belongs to nobody.
             if (!--creating)
                 for (const auto& [other, session] : std::exchange(unclaimed, {}))
                     refuseTarget(session, other);
             if (mine)
                 opened(target, mine.mapped(), 0);
             else if (const auto page = weak.lock())
                 page->terminated(Termination::abnormal); // the next load tries again
         });
}

void ChromiumEngine::makeBare(const std::string& target) {
    // The window's number has to be asked for first. When the engine refuses that, nothing more is
    // sent, and the caller finds out by looking at the window again.
    call({}, "Browser.getWindowForTarget", parameters("targetId", target),
         [this](const Value& result) {
             if (result["windowId"].kind() == Kind::integer)
                 call({}, "Browser.setWindowBounds",
                      parameters("windowId", result["windowId"], "bounds",
                                 parameters("windowState", "fullscreen")));
         });
}

void ChromiumEngine::closeTarget(const std::string& target, const std::string& session) {
    // Removed first, so further events of this session no longer reach the page. A dialog that
    // opens during the closing is then accepted in received() and can't hold it up.
    removeSession(session);
    call({}, "Target.closeTarget", parameters("targetId", target));
}

void ChromiumEngine::addSession(const std::string& session, std::weak_ptr<ChromiumPage> page) {
    // A weak pointer: the table doesn't keep a page alive.
    sessions[session] = std::move(page);
}

void ChromiumEngine::removeSession(const std::string& session) {
    sessions.erase(session);
}

} // namespace chromium

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
