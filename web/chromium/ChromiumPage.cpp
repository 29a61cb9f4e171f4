/*
 * Drives one page through DevTools calls and turns what the engine reports into PageEvents.
 * LoadURL() notes the address and asks for a target if there is none; opened() prepares that
 * target, waits for one answer and then navigates. Pictures come from the display or as screencast
 * frames, and FrameShown() lets further ones come. Scripts and input ask for signs of life, and a
 * timer reports the page as unresponsive when none comes. abandonTarget() takes the object back to
 * where it has no target, so it can load again; several callbacks compare the session to notice
 * that they are late.
 */
#include "web/chromium/ChromiumPage.h"

#include "web/chromium/input.h"
#include "web/chromium/pagescript.h"
#include "web/pagelinks.h"
#include "zub/base64.h"
#include "zub/sysmem.h"

#include <cmath>
#include <cstring>

namespace chromium {

constexpr int patience = 5000; // milliseconds in which a page gives a sign of life
constexpr int hurry = 1000;    // the same, when it was asked to go while it asked something
constexpr int trust = 250;     // milliseconds after one in which none is asked for

// Runs in the decoder's thread. The picture is cut out before the rest is parsed, so the parser
// doesn't have to go through its long text.
ScreencastFrame::ScreencastFrame(const std::string& message) {
    static constexpr std::string_view before = R"("data":")";
    // When the name isn't found, npos + 8 wraps around to 7. That is less than the 8 characters
    // searched for, which is what the check below looks at.
    const size_t begin = message.find(before) + before.size();
    const size_t end = message.find('"', begin);
    if (begin < before.size() || end == std::string::npos)
        return;
    const Value rest = parse_json(message.substr(0, begin) + message.substr(end));
    session = rest["sessionId"].string();
    // In this event, the sessionId among the parameters is the number of the screencast, which its
    // acknowledgements must name. The session of the page is the one outside of them.
    number = rest["params"]["sessionId"].integer();
    void* bytes = nullptr;
    int32_t count = 0;
    if (!b64_unencode_nonl(message.data() + begin, long(end - begin), &bytes, &count) &&
        count > 0) {
        juce::MemoryInputStream stream(bytes, count, false);
        // A picture that can't be decoded leaves a null image; screencastFrame() acknowledges such
        // a frame without showing it.
        image = juce::PNGImageFormat().decodeImage(stream).convertedToFormat(juce::Image::ARGB);
    }
    sysmem_freeptr(bytes);
}

ChromiumPage::ChromiumPage(ChromiumEngine& itsEngine, std::weak_ptr<PageEvents> listener,
                           bool isTransparent)
    : engine(itsEngine), events(std::move(listener)), transparent(isTransparent) {
}

ChromiumPage::~ChromiumPage() {
    Close();
}

// Only the first call does anything. The destructor calls it too, which makes no difference for a
// page that was closed before.
void ChromiumPage::Close() {
    if (std::exchange(closed, true))
        return;
    abandonTarget();
}

// Puts back what belongs to the target. The address, wanted and the picture stay, so a later load
// can follow and the last picture remains. opening stays as well: a target that is still on its
// way is dealt with in opened(). With mainSession empty, answers to earlier calls no longer match.
void ChromiumPage::abandonTarget() {
    stopTimer();
    sizeCheck.stopTimer();
    for (const std::string& each : frameSessions)
        engine.removeSession(each);
    frameSessions.clear();
    if (!mainSession.empty())
        engine.closeTarget(targetId, mainSession);
    targetId.clear();
    mainSession.clear();
    window = 0;
    bare = false;
    ready = begun = leaving = listening = unsure = unresponsive = moving = loading = false;
    castNumber = unseenFrames = 0;
    // Set to zero before the listener is told, so that it finds no open dialog if it calls back.
    if (std::exchange(openDialogs, 0))
        tell([](PageEvents& e) { e.OnJSDialogClosed(); });
    move = {};
    entries = place = 0;
    arriving.clear();
    // The map is emptied first, as listeners may call back while it is walked. lastContext goes on
    // counting, so a number that was released here isn't given out again.
    for (const auto& [context, frame] : std::exchange(contexts, {}))
        tell([context = context](PageEvents& e) { e.OnContextReleased(context); });
}

// --- Loading

static std::string complete_address(const std::string& url) {
    const size_t colon = url.find(':');
    const bool scheme = colon != std::string::npos && colon > 0 && isalpha((unsigned char)url[0]) &&
                        url.find_first_not_of("abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ"
                                              "0123456789+-.") == colon &&
                        !isdigit((unsigned char)url[colon + 1]); // that would be a port
    return scheme ? url : url.starts_with('/') ? "file://" + url : "http://" + url;
}

// Other addresses are for other programs.
static bool is_shown(const std::string& url) {
    // The colon belongs to the comparison, so a longer scheme that merely begins with one of these
    // doesn't pass. LoadURL() ignores an address such as "mailto:" without a word.
    for (const char* scheme : {"http", "https", "file", "data", "blob", "about", "chrome"})
        if (juce::String(url).startsWithIgnoreCase(juce::String(scheme) + ":"))
            return true;
    return false;
}

// Can be called at any time. Before the target is ready the address is only noted in wanted, so of
// several calls in a row the last one is loaded.
void ChromiumPage::LoadURL(const std::string& url) {
    if (closed || url.empty())
        return;
    if (is_page_link(url))
        return schemeRequested(url, Author::file); // the patcher asks for it, whatever it shows
    const std::string complete = complete_address(url);
    if (!is_shown(complete))
        return;
    // A page that gives no sign of life isn't asked to navigate. Its target is given up,
    // mainSession becomes empty, and the lines below ask for a new one.
    if (unresponsive)
        abandonTarget();
    wanted = complete;
    if (ready)
        navigate(wanted);
    else if (mainSession.empty() && !std::exchange(opening, true))
        engine.openTarget(shared_from_this());
}

void ChromiumPage::opened(const std::string& target, const std::string& session, int itsWindow) {
    opening = false;
    // Close() came while the target was being made. abandonTarget() knew nothing of it then, so it
    // is closed here.
    if (closed)
        return engine.closeTarget(target, session);
    targetId = target;
    mainSession = session;
    window = itsWindow;
    author = Author::file;
    // Forgets the size that an earlier target had. WasResized() makes each side at least 1, so its
    // result differs from this empty one and the size is sent to the new target.
    view = cast = {};
    scale = 0;
    prepare(session);
    call("WebAuthn.enable", parameters("enableUI", false)); // or it asks for keys in the window
    if (transparent)
        call("Emulation.setDefaultBackgroundColorOverride",
             parameters("color", parameters("r", 0, "g", 0, "b", 0, "a", 0)));
    WasResized();
    SendFocusEvent(focus);
    if (window)
        awaitBareWindow();
    // The address may load in another process, which is only told what this one has confirmed. So
    // wait for an answer first.
    call("Runtime.evaluate", parameters("expression", ""),
         [weak = weak_from_this(), session](const Value&) {
             const auto page = weak.lock();
             if (!page || page->mainSession != session)
                 return;
             // From here on, load events count as those of a real address, and LoadURL() navigates
             // directly. The address is read only now, so it is the latest one.
             page->ready = true;
             page->navigate(page->wanted);
         });
}

// Serves the page itself and inner frames that have a process of their own. The target stands
// still until the last call here, so what is set up before that holds from its first script on.
// Moving the last call up would let the page run without the binding and the script.
void ChromiumPage::prepare(const std::string& session) {
    engine.addSession(session, weak_from_this());
    const auto ask = [&](std::string_view method, const Value& arguments = {}) {
        engine.call(session, method, arguments);
    };
    ask("Page.enable");
    ask("Runtime.enable");
    // Tells of requests in our own schemes. Without limits it keeps what was loaded.
    ask("Network.enable", parameters("maxTotalBufferSize", 0, "maxResourceBufferSize", 0));
    ask("Runtime.addBinding", parameters("name", page_binding));
    ask("Page.addScriptToEvaluateOnNewDocument", parameters("source", page_script));
    ask("Page.setInterceptFileChooserDialog", parameters("enabled", true));
    // Or the engine would ask for names and passwords, in a window that nobody can type into. It
    // tells only of servers whose requests it has shown.
    ask("Fetch.enable", parameters("patterns", List{parameters("urlPattern", "http*")},
                                   "handleAuthRequests", true));
    // Inner frames report to this session in turn; received() leads them to frameAttached(), which
    // prepares them in the same way, to any depth.
    ask("Target.setAutoAttach",
        parameters("autoAttach", true, "waitForDebuggerOnStart", true, "flatten", true, "filter",
                   List{parameters("type", "iframe")}));
    ask("Runtime.runIfWaitingForDebugger");
}

// For another page that the patcher asks for, whatever this one does.
void ChromiumPage::leave() {
    leaving = true;
    stopTimer();
    listen();
    if (openDialogs)
        engine.call(dialogSession, "Page.handleJavaScriptDialog", parameters("accept", false));
    startTimer(openDialogs ? hurry : patience);
}

void ChromiumPage::navigate(const std::string& url) {
    leave();
    call("Page.navigate", parameters("url", url),
         [weak = weak_from_this(), session = mainSession](const Value& result) {
             const auto page = weak.lock();
             // No new document is expected without a loader, after an error, or for a download.
             // leaving is then taken back, or dialogs of the page that stays would go on being
             // answered without the user.
             const bool comes = result["loaderId"].kind() == Kind::string &&
                                result["errorText"].kind() != Kind::string &&
                                !result["isDownload"].boolean();
             if (page && page->mainSession == session && !comes)
                 page->leaving = false;
         });
}

// Without a target, or with one that gives no sign, this is a load like any other. It takes the
// address that was asked for if a target is still being made or no page was ever there, and
// otherwise the one last shown.
void ChromiumPage::Reload() {
    if (mainSession.empty() || unresponsive) // nothing is left that could load again
        return LoadURL(opening || address.empty() ? wanted : address);
    // If the page doesn't answer, timerCallback() loads wanted in a new target, and that has to be
    // this address.
    wanted = address;
    leave();
    call("Page.reload");
}

// The empty page of a new window, which may still be in its history.
static bool is_beginning(const Value& entry) {
    return entry["url"].string().starts_with("about:blank?");
}

void ChromiumPage::readHistory() {
    call("Page.getNavigationHistory", {}, [weak = weak_from_this()](const Value& result) {
        const auto page = weak.lock();
        if (!page || page->closed)
            return;
        // Counts as 1 when the first entry is the empty page. With that page and two others, the
        // last of them shown, the engine says 3 entries and index 2; here it becomes 2 entries and
        // place 1.
        const int hidden = is_beginning(result["entries"][0]);
        page->entries = (int)result["entries"].list().size() - hidden;
        page->place = result["currentIndex"].integer() - hidden;
        page->tell([&](PageEvents& e) {
            e.OnLoadingStateChange(page->loading, page->CanGoBack(), page->CanGoForward());
        });
    });
}

// The distance is counted from the current entry, negative for backwards. Nothing happens before
// the first entry, past the last one, or when the step would lead to the empty page of a new
// window.
void ChromiumPage::goInHistory(int distance) {
    // What was reported last may be older than the page.
    call("Page.getNavigationHistory", {}, [=, weak = weak_from_this()](const Value& result) {
        const auto page = weak.lock();
        const int there = result["currentIndex"].integer() + distance;
        if (!page || page->closed || there < 0)
            return;
        const Value& entry = result["entries"][(size_t)there];
        if (entry.kind() != Kind::dictionary || is_beginning(entry))
            return;
        // Noted for timerCallback(), which loads this address in a new target if the old page
        // doesn't let go.
        page->wanted = entry["url"].string();
        page->leave();
        page->call("Page.navigateToHistoryEntry", parameters("entryId", entry["id"]));
    });
}

// --- What the page is told

void ChromiumPage::evaluate(const std::string& script) {
    call("Runtime.evaluate", parameters("expression", script, "silent", true));
}

void ChromiumPage::ExecuteJavaScript(const std::string& script) {
    // The added line makes the engine name the page's address as the source of the script. It
    // begins with a line break, so a script that ends in a comment can't swallow it.
    evaluate(script + "\n//# sourceURL=" + address);
    listen();
}

// One script for each context: to begin one takes the engine far longer than what it does.
void ChromiumPage::SendProcessMessages(const std::vector<ProcessMessage>& messages) {
    const auto write = [&](const auto& isFor) {
        std::string script;
        for (const ProcessMessage& each : messages) {
            if (!isFor(each.context))
                continue;
            script += page_receiver;
            script += "(\"" + each.name + "\",";
            append_script(script, each.arguments);
            script += ");";
        }
        return script;
    };
    // signOfLife() is asked for with each script, but once it has begun to wait it returns an
    // empty answer, so no more than one of these calls is awaited.
    if (std::string script = write([](Context c) { return c == main_context; }); !script.empty())
        call("Runtime.evaluate", parameters("expression", std::move(script), "silent", true),
             signOfLife());
    for (const auto& [context, frame] : contexts) {
        std::string script =
            write([here = context](Context c) { return c == all_contexts || c == here; });
        if (!script.empty())
            engine.call(
                frame.session, "Runtime.evaluate",
                parameters("expression", std::move(script), "silent", true, "contextId", frame.id),
                signOfLife());
    }
}

void ChromiumPage::Find(const std::string& text, bool forward, bool matchCase, bool findNext) {
    // A new search may find what is found already: the text has grown by a letter.
    std::string script =
        findNext ? "" : "getSelection().rangeCount&&getSelection().collapseToStart();";
    script += "find(";
    append_script(script, text);
    script += matchCase ? ",true" : ",false";
    // The last two arguments of find() are the direction, where true means backwards, and whether
    // to go on at the other end of the page.
    script += forward ? ",false,true)" : ",true,true)";
    evaluate(script);
}

void ChromiumPage::StopFinding() {
    evaluate("getSelection().removeAllRanges()");
}

// Pasted text is handed over by the caller and inserted as it is. The other commands are sent as
// their usual key, so that the page's own key handlers see them, with the editing command
// attached.
void ChromiumPage::Edit(EditCommand command, const std::string& pasted) {
    if (command == EditCommand::paste) {
        call("Input.insertText", parameters("text", pasted));
        return listen();
    }
    // Indexed by EditCommand, so the order must be that of the enumeration. The empty entry stands
    // in the place of paste, which has returned above. Modifiers are the protocol's bits: 2 is
    // Ctrl and 8 is Shift, so redo has 10.
    static const struct {
        const char* command;
        const char* key;
        int number;
        int modifiers;
    } keys[] = {{"cut", "x", 'X', 2},        {"copy", "c", 'C', 2}, {},
                {"delete", "Delete", 46, 0}, {"undo", "z", 'Z', 2}, {"redo", "Z", 'Z', 10},
                {"selectAll", "a", 'A', 2}};
    const auto& key = keys[(int)command];
    Value event = parameters("type", "rawKeyDown", "key", key.key, "windowsVirtualKeyCode",
                             key.number, "modifiers", key.modifiers, "commands", List{key.command});
    call("Input.dispatchKeyEvent", event);
    call("Input.dispatchKeyEvent",
         parameters("type", "keyUp", "key", key.key, "windowsVirtualKeyCode", key.number,
                    "modifiers", key.modifiers));
    listen();
}

// --- Signs of life

// To be given with a call: it begins to wait, unless something is awaited already or the page gave
// a sign just now. Then the timer asks.
ChromiumEngine::Answer ChromiumPage::signOfLife() {
    if (mainSession.empty())
        return {};
    // The call that is being made now gets no answer of its own. unsure remembers that, and
    // timerCallback() or dialogClosed() asks again later, so a page that stops because of this
    // very call is still noticed.
    unsure = listening || isTimerRunning(); // what is awaited may be older than this call
    if (unsure)
        return {};
    listening = true;
    // A page with an open dialog can't answer. The wait is noted in listening, but its time begins
    // to run only in dialogClosed().
    if (!openDialogs)
        startTimer(patience);
    return [weak = weak_from_this(), session = mainSession](const Value& result) {
        const auto page = weak.lock();
        if (!page || page->mainSession != session)
            return;
        page->listening = false;
        // A refused call while the page is leaving shows only that its document is gone, not that
        // a page is alive. So the question is put again, with one second for the answer.
        if (page->leaving && result.kind() == Kind::invalid) { // the engine answers for it
            page->stopTimer();
            page->listen();
            return page->startTimer(hurry);
        }
        page->unresponsive = false;
        // While this timer runs, further calls are not awaited. With an answer at 10 ms and a key
        // at 100 ms, the key only sets unsure; the timer fires at 260 ms and asks then. A burst of
        // input thus costs few questions.
        page->startTimer(trust);
    };
}

// Evaluates an empty script, whose only use is that the page has to answer it. Input and other
// calls that don't carry an awaited answer themselves are followed by this.
void ChromiumPage::listen() {
    if (ChromiumEngine::Answer answer = signOfLife())
        call("Runtime.evaluate", parameters("expression", ""), std::move(answer));
}

// The timer has two meanings. If nothing is awaited, the time of trust is over, and a question
// follows if a call went unobserved. If something is awaited, the page has missed its time.
void ChromiumPage::timerCallback() {
    stopTimer();
    if (!listening) {
        if (unsure)
            listen();
        return;
    }
    // The listener may give up its last pointer to this page while it is told, and members are
    // used after that.
    const auto keep = shared_from_this();
    // Told once. The flag stays until an answer comes or the target is given up, so a page that
    // goes on being silent isn't reported again.
    if (!std::exchange(unresponsive, true))
        tell([](PageEvents& e) { e.OnRenderProcessTerminated(Termination::unresponsive); });
    // unresponsive is set by now, so LoadURL() gives up the target and opens a new one for the
    // address.
    if (leaving) // the next page needn't wait for this one
        LoadURL(std::string(wanted));
}

void ChromiumPage::terminated(Termination how) {
    const auto keep = shared_from_this();
    opening = false;
    abandonTarget();
    // A new object instead of an emptied one, because the display's callback may still hold the
    // old one and draw into it. Listeners get the empty picture first and then the reason.
    picture = std::make_shared<PagePicture>();
    tell([&](PageEvents& e) { e.OnPaint(picture, {}); });
    tell([&](PageEvents& e) { e.OnRenderProcessTerminated(how); });
}

// Pages that nobody saw yet are begun once more.
void ChromiumPage::engineEnded() {
    const auto keep = shared_from_this();
    // A page that has neither a target nor one on its way has lost nothing and needn't hear of it.
    if (closed || (mainSession.empty() && !opening))
        return;
    if (!opening)
        return terminated(Termination::abnormal);
    // Must be false before LoadURL(), which otherwise takes the target for one that is still
    // coming and asks for none. A page that meets this a second time is reported as ended, so an
    // engine that can't run isn't started over and over.
    opening = false;
    if (std::exchange(retried, true))
        return terminated(Termination::abnormal);
    LoadURL(wanted);
}

// --- Pictures

void ChromiumPage::WasResized() {
    // The listener says how large the page is. If nobody does, it is 1 by 1 at scale 1. An
    // unchanged size sends nothing, so this may be called often.
    juce::Rectangle<int> now;
    float pixels = 1;
    tell([&](PageEvents& e) {
        now = e.GetViewRect();
        pixels = e.GetScaleFactor();
    });
    now.setSize(std::max(1, now.getWidth()), std::max(1, now.getHeight()));
    if (mainSession.empty() || (now == view && pixels == scale))
        return;
    view = now;
    scale = pixels;
    // A page in a window takes its size from the window itself. Only one without a window needs
    // the size to be set by the protocol, and a new screencast along with it.
    if (window)
        return engine.getDisplay()->resize(window, view.getWidth(), view.getHeight(), scale);
    call("Emulation.setDeviceMetricsOverride",
         parameters("width", view.getWidth(), "height", view.getHeight(), "deviceScaleFactor",
                    (double)scale, "mobile", false));
    castAnew();
}

// What comes as texts: pages without a window, and transparent ones, as windows are opaque. The
// engine may drop the first picture in another size, and a page that stands still draws no second.
void ChromiumPage::castAnew(int patience) {
    call("Page.stopScreencast");
    call("Page.startScreencast", parameters("format", "png", "everyNthFrame", 1));
    // This patience counts tries and hides the constant of that name, which is in milliseconds.
    // Each try leaves one fewer for the next; at 0 the timer stops and the picture is taken as it
    // is.
    sizeCheck.patience = patience - 1;
    if (patience > 0)
        sizeCheck.startTimer(1000);
    else
        sizeCheck.stopTimer();
}

// On a busy machine the engine may draw no picture in a new size at all, unless it has to show one.
void ChromiumPage::drawAnew(int patience) {
    // The size in pixels that the picture should have; it hides the address of the same name. A
    // view of 301 by 200 at 0, 0 with scale 1.5 gives 451.5 by 300, rounded outwards to 452 by
    // 300. One pixel more or less is let pass below, as the engine may round in another way.
    const juce::Rectangle<int> wanted =
        window ? cast : (view.toFloat() * scale).getSmallestIntegerContainer();
    {
        // Held only for the comparison, and released before anything is sent. Without a picture,
        // or while a dialog is open, there is nothing to compare.
        std::lock_guard hold(picture->lock);
        if (mainSession.empty() || !begun || openDialogs || picture->image.isNull() ||
            (std::abs(picture->image.getWidth() - wanted.getWidth()) <= 1 &&
             std::abs(picture->image.getHeight() - wanted.getHeight()) <= 1))
            return;
    }
    // Nobody reads the screenshot. Asking for it makes the engine draw, and the new screencast
    // then has something to send.
    call("Page.captureScreenshot");
    castAnew(patience);
}

namespace {
// What changed since the main thread last looked.
struct Changes {
    std::mutex lock; // guards what follows
    std::vector<juce::Rectangle<int>> pixels;
    juce::Rectangle<int> whole;
};
} // namespace

// The lock keeps painting out while pixels change. Only the rectangles in changed are written and
// a new image isn't cleared, so a frame in another size has to name its whole area as changed.
static void copy_frame(const EngineDisplay::Frame& frame, PagePicture& picture) {
    std::lock_guard hold(picture.lock);
    juce::Image& image = picture.image;
    if (image.getWidth() != frame.width || image.getHeight() != frame.height)
        image = juce::Image(juce::Image::ARGB, frame.width, frame.height, false,
                            juce::SoftwareImageType());
    const juce::Image::BitmapData pixels(image, juce::Image::BitmapData::readWrite);
    // Rows are copied one by one, since both sides have their own row length. With 4 bytes for a
    // pixel and a stride of 400, a rectangle at x 10, y 2 begins at byte 2 * 400 + 10 * 4 = 840.
    for (const EngineDisplay::Rect& r : frame.changed)
        for (int y = r.y; y < r.y + r.height; ++y)
            memcpy(pixels.getPixelPointer(r.x, y),
                   frame.pixels + (size_t)y * frame.stride + (size_t)r.x * 4, (size_t)r.width * 4);
}

// The engine's windows begin with a title and an address, which nobody is to see.
void ChromiumPage::awaitBareWindow(int patience) {
    // The script looks up to 60 times, 16 ms apart, which is a little under a second. It gives 1
    // when the window is at most 8 higher than the page in it, and waits for two drawn frames
    // before it says so, so that the bare window is on the picture too. A height of 0 counts as
    // not yet built.
    static constexpr char script[] = R"(new Promise(done => {
        let looks = 60;
        const look = () => {
            if (outerHeight && outerHeight - innerHeight <= 8)
                requestAnimationFrame(() => requestAnimationFrame(() => done(1)));
            else if (--looks)
                setTimeout(look, 16);
            else
                done(0);
        };
        look();
    }))";
    call("Runtime.evaluate",
         parameters("expression", script, "awaitPromise", true, "returnByValue", true),
         [patience, weak = weak_from_this(), session = mainSession](const Value& result) {
             const auto page = weak.lock();
             if (!page || page->mainSession != session)
                 return;
             const Value& isBare = result["result"]["value"];
             // The promise is lost with its document, and then there is no number. That says
             // nothing about the window, so the new look doesn't use up a try.
             if (isBare.kind() != Kind::integer) // another document came
                 return page->awaitBareWindow(patience);
             if (!isBare.integer() && patience > 0) {
                 page->engine.makeBare(page->targetId);
                 return page->awaitBareWindow(patience - 1);
             }
             // Also reached when all tries are used up: the page is then shown with its title
             // rather than never. If no real page has begun yet, frameNavigated() comes back here
             // later.
             page->bare = true;
             if (page->begun && !page->openDialogs) // an empty page would only flash
                 page->watchWindow();
         });
}

// The display's callback gathers what changed, and a message brings it to the main thread. Many
// frames between two looks become one message with all their rectangles.
void ChromiumPage::watchWindow() {
    const auto changes = std::make_shared<Changes>();
    const auto tell_page = [changes, weak = weak_from_this(), itsWindow = window] {
        juce::MessageManager::callAsync([=] {
            std::vector<juce::Rectangle<int>> pixels;
            juce::Rectangle<int> whole;
            {
                std::lock_guard hold(changes->lock);
                // Leaves the shared list empty, which is the sign for the display's callback that
                // the next change needs a new message.
                pixels.swap(changes->pixels);
                whole = changes->whole;
            }
            const auto page = weak.lock();
            // The page may have got another window while the message waited; changes of the old
            // one are then dropped.
            if (page && page->window == itsWindow && !pixels.empty())
                page->windowDrawn(pixels, whole);
        });
    };
    // An opaque page has its pixels copied right here. For a transparent one the pointer is null,
    // and the window only tells that something was drawn and how large it is.
    engine.getDisplay()->watch(
        window, [=, into = transparent ? nullptr : picture](const EngineDisplay::Frame& frame) {
            if (into)
                copy_frame(frame, *into);
            std::lock_guard hold(changes->lock);
            // Has to come before the rectangles are added: an empty list means that no message is
            // under way. The lock is held, so the message can't take the list before this frame is
            // in it.
            if (changes->pixels.empty())
                tell_page();
            changes->whole = {frame.width, frame.height};
            for (const EngineDisplay::Rect& r : frame.changed)
                changes->pixels.emplace_back(r.x, r.y, r.width, r.height);
        });
}

void ChromiumPage::windowDrawn(const std::vector<juce::Rectangle<int>>& changed,
                               juce::Rectangle<int> whole) {
    if (!transparent)
        return tell([&](PageEvents& e) { e.OnPaint(picture, changed); });
    // The window has reached another size, so the screencast is begun anew in that size.
    if (std::exchange(cast, whole) != whole)
        castAnew();
    // The pictures come another way. While nobody looks at them, the window rests, too.
    if (unseenFrames < 2)
        engine.getDisplay()->frameShown(window);
}

// Runs on the main thread after the decoder. A screencast has one number for all its frames, and a
// later one has a higher number, which is how frames of an earlier one are recognised.
void ChromiumPage::screencastFrame(const ScreencastFrame& frame) {
    if (frame.number < castNumber) // in an earlier size
        return;
    // The acknowledgements still owed belonged to the earlier screencast, so counting begins again
    // with this one.
    if (std::exchange(castNumber, frame.number) != frame.number)
        unseenFrames = 0;
    ++unseenFrames;
    // Nobody will paint this frame, so nobody would acknowledge it. That is done here, or the
    // engine would stop sending.
    if (frame.image.isNull() || !begun)
        return FrameShown();
    {
        std::lock_guard hold(picture->lock);
        picture->image = frame.image;
    }
    tell([&](PageEvents& e) { e.OnPaint(picture, {frame.image.getBounds()}); });
}

// The engine sends a few frames ahead, and no more until they are acknowledged.
void ChromiumPage::FrameShown() {
    // The views call this when they have shown a picture. Each frame counted in unseenFrames is
    // acknowledged once, so two pictures that were painted together send two acknowledgements.
    if (window)
        engine.getDisplay()->frameShown(window);
    for (; unseenFrames > 0; --unseenFrames)
        call("Page.screencastFrameAck", parameters("sessionId", castNumber));
}

// --- Input

void ChromiumPage::SendFocusEvent(bool focused) {
    // Kept because there may be no target yet; opened() sends it again to a new one.
    focus = focused;
    if (window)
        engine.getDisplay()->activate(window, focused);
    else
        call("Emulation.setFocusEmulationEnabled", parameters("enabled", focused));
}

// One move at a time, as pages look at them once for each picture. The latest one counts.
void ChromiumPage::SendMouseMoveEvent(int x, int y, int modifiers, bool leaves) {
    // Overwrites a move that still waits. If moves to 1, 2 and 3 come while the first is
    // unanswered, the page gets 1 and then 3. A pointer that leaves is sent to -1, -1, outside of
    // the page.
    move = parameters("type", "mouseMoved", "x", leaves ? -1 : x, "y", leaves ? -1 : y, "modifiers",
                      protocol_modifiers(modifiers), "button", protocol_button(modifiers),
                      "buttons", protocol_buttons(modifiers));
    if (!moving)
        sendMove();
}

void ChromiumPage::sendMove() {
    // Taken out as it is sent, so each move goes once. With nothing waiting this returns, which
    // ends the chain that the answer below continues.
    const Value next = std::exchange(move, {});
    if (next.kind() != Kind::dictionary || mainSession.empty())
        return;
    moving = true;
    call("Input.dispatchMouseEvent", next,
         [weak = weak_from_this(), session = mainSession](const Value&) {
             const auto page = weak.lock();
             if (!page || page->mainSession != session)
                 return;
             page->moving = false;
             page->sendMove();
         });
    listen();
}

void ChromiumPage::SendMouseClickEvent(int x, int y, int modifiers, Modifier button, bool up,
                                       int clickCount) {
    // A move that still waits goes first, even if the last one is unanswered, so the page knows
    // the pointer at its place before the button changes. The wheel does the same.
    sendMove();
    call("Input.dispatchMouseEvent",
         parameters("type", up ? "mouseReleased" : "mousePressed", "x", x, "y", y, "modifiers",
                    protocol_modifiers(modifiers), "button", protocol_button(button), "buttons",
                    protocol_buttons(modifiers), "clickCount", clickCount));
    listen();
}

void ChromiumPage::SendMouseWheelEvent(int x, int y, int modifiers, int deltaX, int deltaY) {
    sendMove();
    // The signs are turned round, as the protocol counts downwards and to the right as positive
    // and the caller the other way.
    call("Input.dispatchMouseEvent",
         parameters("type", "mouseWheel", "x", x, "y", y, "modifiers",
                    protocol_modifiers(modifiers), "deltaX", -deltaX, "deltaY", -deltaY));
    listen();
}

// One key comes here as separate events: down and up carry only the key, and character carries the
// text. A key that writes nothing has no character event to send.
void ChromiumPage::SendKeyEvent(KeyEvent event, const juce::KeyPress& key) {
    const PageKey pressed = page_key(key);
    if (event == KeyEvent::character && pressed.text.empty())
        return;
    Value sent = parameters("type",
                            event == KeyEvent::down        ? "rawKeyDown"
                            : event == KeyEvent::character ? "char"
                                                           : "keyUp",
                            "key", pressed.key, "code", pressed.code, "windowsVirtualKeyCode",
                            pressed.number, "modifiers",
                            protocol_modifiers(modifiers_from_juce(key.getModifiers())));
    if (event == KeyEvent::character)
        sent.set("text", pressed.text);
    call("Input.dispatchKeyEvent", sent);
    listen();
}

void ChromiumPage::SendDragEvent(DragEvent event, int x, int y,
                                 const std::vector<std::string>& files) {
    // Indexed by DragEvent, so the order must be that of the enumeration.
    static const char* const names[] = {"dragEnter", "dragOver", "dragCancel", "drop"};
    List paths;
    for (const std::string& each : files)
        paths.push_back(each);
    call("Input.dispatchDragEvent",
         parameters("type", names[(int)event], "x", x, "y", y, "data",
                    parameters("items", List(), "files", paths, "dragOperationsMask", 1)));
}

// --- What the engine says

void ChromiumPage::received(const std::string& session, const std::string& method,
                            const Value& event) {
    // Handlers can rely on the page not being closed when they begin. Methods that aren't in the
    // table are ignored. The session is empty for events that were matched by target.
    if (closed)
        return;
    typedef void (ChromiumPage::*handler)(const std::string&, const Value&);
    static const std::unordered_map<std::string_view, handler> handlers = {
        {"Runtime.bindingCalled", &ChromiumPage::bindingCalled},
        {"Runtime.executionContextCreated", &ChromiumPage::contextCreated},
        {"Runtime.executionContextDestroyed", &ChromiumPage::contextDestroyed},
        {"Runtime.executionContextsCleared", &ChromiumPage::contextsCleared},
        {"Network.requestWillBeSent", &ChromiumPage::requestSent},
        {"Network.responseReceived", &ChromiumPage::responseReceived},
        {"Page.frameStartedLoading", &ChromiumPage::loadingStarted},
        {"Page.frameStoppedLoading", &ChromiumPage::loadingStopped},
        {"Page.frameNavigated", &ChromiumPage::frameNavigated},
        {"Page.navigatedWithinDocument", &ChromiumPage::navigatedWithin},
        {"Page.javascriptDialogOpening", &ChromiumPage::dialogOpened},
        {"Page.javascriptDialogClosed", &ChromiumPage::dialogClosed},
        {"Page.fileChooserOpened", &ChromiumPage::fileChooserOpened},
        {"Page.windowOpen", &ChromiumPage::windowAsked},
        {"Page.frameRequestedNavigation", &ChromiumPage::navigationAsked},
        {"Page.downloadWillBegin", &ChromiumPage::downloadRefused},
        {"Fetch.authRequired", &ChromiumPage::signInAsked},
        {"Target.attachedToTarget", &ChromiumPage::frameAttached},
        {"Target.detachedFromTarget", &ChromiumPage::frameDetached},
        {"Target.targetCrashed", &ChromiumPage::crashed},
        {"Target.targetDestroyed", &ChromiumPage::vanished},
    };
    if (const auto found = handlers.find(method); found != handlers.end())
        (this->*found->second)(session, event);
}

// An inner frame with a process of its own.
void ChromiumPage::frameAttached(const std::string&, const Value& event) {
    const std::string& session = event["sessionId"].string();
    frameSessions.insert(session);
    prepare(session);
}

void ChromiumPage::frameDetached(const std::string&, const Value& event) {
    const std::string& session = event["sessionId"].string();
    // Only sessions that frameAttached() has noted are handled; the engine's table and the
    // contexts of any other are left alone.
    if (!frameSessions.erase(session))
        return;
    engine.removeSession(session);
    contextsCleared(session, event);
}

void ChromiumPage::contextCreated(const std::string& session, const Value& event) {
    const Value& context = event["context"];
    // Only the context of a frame's own scripts counts. Numbers of the engine can repeat between
    // processes, so each gets one of ours, with session and number kept behind it.
    if (context["auxData"]["isDefault"].boolean())
        contexts[++lastContext] = {session, context["id"].integer()};
}

void ChromiumPage::contextDestroyed(const std::string& session, const Value& event) {
    releaseContexts(session, event["executionContextId"].integer());
}

void ChromiumPage::contextsCleared(const std::string& session, const Value&) {
    releaseContexts(session, 0);
}

// All of a session, or the one with that number.
void ChromiumPage::releaseContexts(const std::string& session, int id) {
    // Gathered first and erased afterwards, since the listener may call back and change the map. 0
    // stands for all contexts of the session.
    std::vector<Context> gone;
    for (const auto& [context, frame] : contexts)
        if (frame.session == session && (!id || frame.id == id))
            gone.push_back(context);
    for (const Context each : gone) {
        contexts.erase(each);
        tell([=](PageEvents& e) { e.OnContextReleased(each); });
    }
}

// The page's script sends a list with a name first and its arguments after it. Names of our own
// script are handled here; any other goes to the patcher, together with the context that it came
// from.
void ChromiumPage::bindingCalled(const std::string& session, const Value& event) {
    const Value message = parse_page_value(event["payload"].string());
    if (message.list().empty())
        return; // a page found the way itself, and sends anything
    const std::string& name = message[0].string();
    if (name == message_scheme)
        return schemeRequested(message[1].string(), author);
    if (name == message_window)
        return refuseWindow(message[1].string());
    if (name == message_copy)
        return tell([&](PageEvents& e) { e.OnCopy(message[1].string()); });
    if (name == message_title)
        return tell([&](PageEvents& e) { e.OnTitleChange(message[1].string()); });
    if (name == message_cursor)
        return tell([&](PageEvents& e) { e.OnCursorChange(cursor_named(message[1].string())); });
    if (name == message_key)
        return tell([&](PageEvents& e) { e.OnKeyUnused(message[1].string()); });
    const int id = event["executionContextId"].integer();
    // Sent back to the same context through the receiver. Messages are handled in order, so when
    // the page hears its mark again, those that it sent before have been handled.
    if (name == message_mark)
        return engine.call(session, "Runtime.evaluate",
                           parameters("expression",
                                      std::string(page_receiver) + "(\"zub_heard\",[" +
                                          to_script(message[1]) + "])",
                                      "silent", true, "contextId", id));
    // The listener needs our number for the context, not the engine's. A message from a context
    // that isn't in the map is dropped. The loop ends with the call, as the listener may change
    // the map.
    for (const auto& [context, frame] : contexts)
        if (frame.id == id && frame.session == session) {
            const List arguments(message.list().begin() + 1, message.list().end());
            return tell([&, sender = context](PageEvents& e) {
                e.OnProcessMessageReceived(sender, name, arguments);
            });
        }
}

void ChromiumPage::requestSent(const std::string&, const Value& event) {
    const Value& request = event["request"];
    if (!is_page_link(request["url"].string()))
        return;
    // A server that sends its visitors on speaks for itself, whoever shows its picture.
    const std::string& sender = event["redirectResponse"]["url"].string();
    // The smaller of both authors counts, so being redirected can only lower what a link may do,
    // never raise it. The fragment is reported apart from the address and is put back here.
    schemeRequested(request["url"].string() + request["urlFragment"].string(),
                    sender.empty() ? author : std::min(author, author_of(sender)));
}

void ChromiumPage::schemeRequested(const std::string& url, Author from) {
    tell([&](PageEvents& e) { e.OnCustomScheme(url, may_lead(from, url)); });
}

void ChromiumPage::downloadRefused(const std::string&, const Value& event) {
    tell([&](PageEvents& e) { e.OnDownload(event["url"].string()); });
}

void ChromiumPage::signInAsked(const std::string& session, const Value& event) {
    // The request is held until it is answered. Cancelling lets it go on to whatever the server
    // shows to those who don't sign in.
    engine.call(session, "Fetch.continueWithAuth",
                parameters("requestId", event["requestId"], "authChallengeResponse",
                           parameters("response", "CancelAuth")));
}

void ChromiumPage::responseReceived(const std::string&, const Value& event) {
    // Kept by frame until loadingStopped() hands it to the listener. Pictures, scripts and other
    // parts of a page don't count.
    if (event["type"].string() == "Document")
        statuses[event["frameId"].string()] = event["response"]["status"].integer();
}

void ChromiumPage::loadingStarted(const std::string&, const Value& event) {
    if (!ready) // the empty page of a new target
        return;
    // A status from the last load must not be reported for this one if no response comes.
    statuses.erase(event["frameId"].string());
    if (event["frameId"].string() == targetId)
        loading = true;
}

void ChromiumPage::loadingStopped(const std::string&, const Value& event) {
    if (!ready)
        return;
    const auto found = statuses.find(event["frameId"].string());
    // 0 when no response for the frame's document was seen.
    const int status = found == statuses.end() ? 0 : found->second;
    if (event["frameId"].string() == targetId) {
        loading = false;
        readHistory();
    }
    // Only frames for which OnLoadStart was told are in arriving, so each end that is told has had
    // its beginning.
    if (arriving.erase(event["frameId"].string()))
        tell([=](PageEvents& e) { e.OnLoadEnd(status); });
}

void ChromiumPage::frameNavigated(const std::string& session, const Value& event) {
    const Value& frame = event["frame"];
    const std::string& unreachable = frame["unreachableUrl"].string(); // the page tells of it
    const std::string url =
        unreachable.empty() ? frame["url"].string() + frame["urlFragment"].string() : unreachable;
    // An inner frame in the same process has a parent, and one with its own process has another
    // session. Neither counts as the main one.
    const bool isMain = session == mainSession && frame["parentId"].kind() != Kind::string;
    if (isMain) {
        // The main document starts the account anew. Further down, each document that loads, inner
        // frames included, can only lower the author, so the page as a whole counts as its least
        // author until it is replaced.
        author = Author::file;
        leaving = false;
        address = url;
        // True once for each target. awaitBareWindow() doesn't watch the window while begun is
        // false, so if the window was bare before the first page came, the wait is taken up again
        // here; otherwise the one that is running will see begun.
        if (ready &&
            !std::exchange(begun, true)) { // with an empty page, which is nobody's business
            call("Page.resetNavigationHistory");
            if (bare)
                awaitBareWindow(); // until it has drawn something
        }
    }
    author = std::min(author, author_of(url));
    // A frame that navigates again before it has stopped loading is already in the set, and no
    // second start is told.
    if (ready && arriving.insert(frame["id"].string()).second)
        tell([](PageEvents& e) { e.OnLoadStart(); });
    tell([&](PageEvents& e) { e.OnAddressChange(url, isMain); });
}

// The document stays, so there are no load events and the author doesn't change. A navigation to
// another place in the same page ends here, which is why leaving is taken back.
void ChromiumPage::navigatedWithin(const std::string&, const Value& event) {
    const std::string& url = event["url"].string();
    const bool isMain = event["frameId"].string() == targetId;
    if (isMain) {
        address = url;
        leaving = false;
    }
    readHistory();
    tell([&](PageEvents& e) { e.OnAddressChange(url, isMain); });
}

void ChromiumPage::crashed(const std::string&, const Value& event) {
    // Without a session after this, the next load or reload opens a new target.
    const std::string& status = event["status"].string();
    terminated(status == "crashed"         ? Termination::crashed
               : status == "killed"        ? Termination::killed
               : status.starts_with("oom") ? Termination::outOfMemory
                                           : Termination::abnormal);
}

// It closed itself. Its last picture stays.
void ChromiumPage::vanished(const std::string&, const Value&) {
    abandonTarget();
}

// New windows never open: the engine object closes them. The page goes there itself, if it may.
void ChromiumPage::refuseWindow(const std::string& url) {
    // Page links are handled as if the page had followed them, without a window. Other addresses
    // reach the listener only if this author may lead there, and are otherwise dropped.
    if (is_page_link(url))
        schemeRequested(url, author);
    else if (!url.empty() && may_lead(author, url))
        tell([&](PageEvents& e) { e.OnBeforePopup(url); });
}

void ChromiumPage::windowAsked(const std::string&, const Value& event) {
    refuseWindow(event["url"].string());
}

// A link that was clicked with the middle button, or with a key held, opens a window, too, when the
// page's own scripts keep the click from ours.
void ChromiumPage::navigationAsked(const std::string&, const Value& event) {
    const std::string& place = event["disposition"].string();
    if (place == "newTab" || place == "newWindow")
        refuseWindow(event["url"].string());
}

// --- Questions of the page

void ChromiumPage::dialogOpened(const std::string& session, const Value& event) {
    const std::string& type = event["type"].string();
    // Leaving is agreed to, and any other question is declined, without the listener hearing of
    // either. The dialog isn't counted as open.
    if (leaving) // what the patcher asks for needs nobody's leave
        return engine.call(session, "Page.handleJavaScriptDialog",
                           parameters("accept", type == "beforeunload"));
    ++openDialogs;
    dialogSession = session;
    // The page can't answer while it asks. listening keeps its value, and dialogClosed() sets the
    // timer again from the beginning.
    stopTimer();
    if (window) // where the engine asks, too
        engine.getDisplay()->watch(window, {});
    const DialogType asked = type == "alert"     ? DialogType::alert
                             : type == "confirm" ? DialogType::confirm
                             : type == "prompt"  ? DialogType::prompt
                                                 : DialogType::leave;
    // May be called long after the event, so it holds the page weakly. It names the session that
    // asked, as the question may be that of an inner frame.
    const auto answer = [weak = weak_from_this(), session](bool success, const std::string& text) {
        const auto page = weak.lock();
        if (page && !page->closed)
            page->engine.call(session, "Page.handleJavaScriptDialog",
                              parameters("accept", success, "promptText", text));
    };
    tell([&](PageEvents& e) {
        e.OnJSDialog({asked, event["url"].string(), event["message"].string(),
                      event["defaultPrompt"].string(), answer});
    });
}

void ChromiumPage::dialogClosed(const std::string&, const Value&) {
    // The count is already 0 if the target was given up in the meantime, which has told the
    // listener; then nothing is told twice. With several dialogs only the last one tells.
    if (openDialogs && !--openDialogs)
        tell([](PageEvents& e) { e.OnJSDialogClosed(); });
    // The page can answer again, so an interrupted wait begins anew, and a call that went
    // unobserved is asked about now.
    if (listening)
        startTimer(leaving ? hurry : patience);
    else if (unsure)
        listen();
    constexpr int fading = 150; // milliseconds that the engine's own question takes to go
    if (window && !openDialogs)
        juce::Timer::callAfterDelay(fading, [weak = weak_from_this()] {
            // Everything is looked at again after the delay: the page may be gone, in a new
            // target, or asking its next question.
            const auto page = weak.lock();
            if (page && page->bare && !page->openDialogs)
                page->watchWindow();
        });
}

void ChromiumPage::fileChooserOpened(const std::string& session, const Value& event) {
    const auto answer = [weak = weak_from_this(), session,
                         field = event["backendNodeId"]](const std::vector<std::string>& files) {
        const auto page = weak.lock();
        // Choosing nothing sends nothing, and the field keeps what it had.
        if (!page || page->closed || files.empty())
            return;
        List paths;
        for (const std::string& each : files)
            paths.push_back(each);
        // The field is named by the number that came with the event, and only the session that
        // asked knows it.
        page->engine.call(session, "DOM.setFileInputFiles",
                          parameters("files", paths, "backendNodeId", field));
    };
    tell(
        [&](PageEvents& e) { e.OnFileDialog(event["mode"].string() == "selectMultiple", answer); });
}

} // namespace chromium

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
