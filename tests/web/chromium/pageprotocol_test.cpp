// What pages ask of the engine and make of what it says: protocol/. The engine's place takes a
// program whose pipes are the test's.
//
//     page load /a.html
//       S1 Page.navigate {"url":"file:///a.html"}     asked of the engine, in that session
//     event S1 Page.frameNavigated {"frame":{"id":"T1","url":"http://x/"}}
//       page: address http://x/ main                  reported to whoever shows the page
//
// Where it draws into windows, "client" asks for these, as tests/web/chromium/display/ does. Asking
// for a sign of life is left out: when that happens depends on the time.
#include "tests/support/folder.h"
#include "tests/support/texts.h"
#include "tests/support/toldstory.h"
#include "tests/ui/support/display.h"
#include "tests/web/support/displayclient.h"
#include "web/chromium/ChromiumEngine.h"
#include "web/chromium/pagescript.h"

#include <gtest/gtest.h>

#include <csignal>
#include <fcntl.h>
#include <sstream>
#include <unistd.h>

using namespace chromium;

namespace {

// Its pipes are the test's, and it ends with the test.
constexpr char s_program[] = R"(#!/bin/sh
cd "${0%/*}"
echo "$@" >arguments
echo $$ >started
mv started process
exec tail --pid=$PPID -f /dev/null
)";

// Each rectangle follows a space, in brackets, as x, y, width and height. An empty list gives no
// text at all, so a paint without changed areas ends at its colour.
std::string list_of(const std::vector<juce::Rectangle<int>>& all) {
    std::string text;
    for (const juce::Rectangle<int>& each : all)
        text += " (" + each.toString().toStdString() + ")";
    return text;
}

// Writes down what is reported.
class Listener : public PageEvents {
public:
    // The log is the fixture's `reports`, held by reference, so it has to outlive the listener.
    // The name in front of each line tells pages apart that write into the same log.
    explicit Listener(std::string itsName, std::string& itsLog)
        : name(std::move(itsName)), log(itsLog) {}

    void OnAddressChange(const std::string& url, bool isMain) override {
        write("address " + url + (isMain ? " main" : ""));
    }
    void OnLoadStart() override { write("load starts"); }
    void OnLoadEnd(int httpStatus) override { write("load ends " + std::to_string(httpStatus)); }
    void OnTitleChange(const std::string& title) override { write("title " + title); }
    void OnLoadingStateChange(bool isLoading, bool back, bool forward) override {
        write(std::string(isLoading ? "loading" : "loaded") + (back ? ", can go back" : "") +
              (forward ? ", can go forward" : ""));
    }
    void OnRenderProcessTerminated(Termination how) override {
        write("terminated " + std::to_string((int)how));
    }
    void OnBeforePopup(const std::string& url) override { write("popup " + url); }
    // The question stays open after this returns: its answer function is kept, and the verb "say"
    // calls it later. A second question replaces the function of the first.
    void OnJSDialog(const PageQuestion& question) override {
        write("asks " + std::to_string((int)question.type) + " '" + question.text + "' '" +
              question.proposed + "' of " + question.address);
        answer = question.answer;
    }
    void OnJSDialogClosed() override { write("question closed"); }
    void OnDownload(const std::string& url) override { write("download " + url); }
    // As with questions, the function is kept and the verb "choose" calls it with the names of
    // files.
    void OnFileDialog(bool several,
                      std::function<void(const std::vector<std::string>&)> itsAnswer) override {
        write(several ? "asks for files" : "asks for a file");
        choose = std::move(itsAnswer);
    }
    void OnCustomScheme(const std::string& url, bool allowed) override {
        write("link " + url + (allowed ? "" : " refused"));
    }
    void OnProcessMessageReceived(Context context, const std::string& message,
                                  const List& arguments) override {
        write("message from " + std::to_string(context) + " " + message + " " +
              to_script(arguments));
    }
    void OnContextReleased(Context context) override {
        write("context " + std::to_string(context) + " is gone");
    }
    void OnCopy(const std::string& text) override { write("copies " + text); }
    void OnKeyUnused(const std::string& key) override { write("key " + key); }
    juce::Rectangle<int> GetViewRect() override { return view; }
    float GetScaleFactor() override { return scale; }
    // The picture is shared, so its lock is held while it is read. One pixel is enough, because
    // the verb "picture" fills the whole image with one colour: a red one of 200 by 100 reads
    // "paints 200 x 100 ffff0000". A null image has no pixel to ask for and is told as "nothing".
    void OnPaint(const std::shared_ptr<PagePicture>& picture,
                 const std::vector<juce::Rectangle<int>>& changed) override {
        const std::lock_guard hold(picture->lock);
        write("paints " + std::to_string(picture->image.getWidth()) + " x " +
              std::to_string(picture->image.getHeight()) + " " +
              (picture->image.isNull()
                   ? "nothing"
                   : picture->image.getPixelAt(1, 1).toDisplayString(true).toStdString()) +
              list_of(changed));
    }
    void OnCursorChange(const juce::MouseCursor& cursor) override {
        write(cursor == juce::MouseCursor::PointingHandCursor ? "cursor hand" : "cursor");
    }

    // What GetViewRect and GetScaleFactor answer. The verb "resize" changes both before it tells
    // the page.
    juce::Rectangle<int> view{200, 100};
    float scale = 1;
    // Empty until a question has come, and calling an empty function throws. A story therefore
    // needs the question before its "say".
    std::function<void(bool, const std::string&)> answer;
    std::function<void(const std::vector<std::string>&)> choose;

private:
    void write(const std::string& line) { log += name + ": " + line + "\n"; }

    const std::string name;
    std::string& log;
};

// Plays the engine's process in the test's own thread. A real ChromiumEngine starts the shell
// script, and the fixture opens the script's two pipes through /proc: `asked` carries requests
// from the engine's user, `said` carries replies and events back. listen() reads, notes and
// answers requests, event() speaks unasked, and told() runs both sides until nothing more happens
// and hands over what was noted. A program has to be there, taken over by start(), before anything
// can be said.
class PageProtocol : public testing::TestWithParam<const char*>, public TestFolder {
protected:
    void SetUp() override {
        start_juce();
        // Without this, writing to a pipe whose reader has been killed would end the whole test
        // program instead of failing with an error.
        signal(SIGPIPE, SIG_IGN); // as the program does
        write("engine", s_program);
        // The script is started as a program, which takes the right to execute it.
        std::filesystem::permissions(folder / "engine", std::filesystem::perms::owner_all);
    }
    void TearDown() override { stop(); }

    // Runs at the end of a test and before each new beginning. Without a program, `asked` is -1
    // and end() is passed over: `process` may still be 0 then, and kill() with 0 would hit the
    // test's own process group. The fixture lets go of pages and client before the engine.
    void stop() {
        if (asked >= 0)
            end();
        pages.clear();
        client = nullptr;
        engine = nullptr;
    }
    // Starts from nothing: counting targets from 0 again makes the first page of each beginning S1
    // and T1, which stories rely on. The program itself isn't awaited here but in start(), after a
    // page has been asked for. With windows, the same script serves as both kinds of engine.
    void begin(bool inWindows) {
        stop();
        answers.clear();
        targets = 0;
        EngineSettings settings;
        settings.headless = (folder / "engine").string();
        if (inWindows)
            settings.windowed = settings.headless;
        settings.profile = [this] { return folder.string(); };
        settings.proxy = "localhost:1";
        engine = std::make_unique<ChromiumEngine>(settings);
    }

    // Takes the place of the engine's process once that is there.
    void start() {
        // The script writes its number into "started" and then renames that to "process". The file
        // so appears with its content complete, and stoi can't meet an empty one.
        ASSERT_TRUE(wait_until([&] { return std::filesystem::exists(folder / "process"); }));
        process = std::stoi(read("process"));
        // Removed so that the next wait, here or in "giveup", is for a newly started program and
        // not for this one.
        std::filesystem::remove(folder / "process");
        const std::string pipes = "/proc/" + std::to_string(process) + "/fd/";
        // Descriptor 3 is where an engine reads its requests and 4 where it writes. Opening them
        // through /proc gives the test ends of its own. Reading mustn't block, because listen()
        // reads until the pipe is empty.
        asked = open((pipes + "3").c_str(), O_RDONLY | O_NONBLOCK);
        said = open((pipes + "4").c_str(), O_WRONLY);
        ASSERT_TRUE(asked >= 0 && said >= 0);
    }
    // Kills the program and closes the test's ends as well, since the other side sees the end of a
    // pipe only when no one holds it open. The -1 left behind says that there is no engine. Half a
    // message from the old one must not be put before the first of the next.
    void end() {
        kill(process, SIGKILL);
        close(std::exchange(asked, -1));
        close(std::exchange(said, -1));
        arrived.clear();
    }

    // Messages in the pipe are separated by zero bytes. The one that c_str() ends with is sent
    // along, so a text of 10 bytes writes 11. The global write is meant, not the one that writes
    // files.
    void say(const Value& message) {
        const std::string text = to_script(message);
        EXPECT_EQ(::write(said, text.c_str(), text.size() + 1), (ssize_t)text.size() + 1);
    }
    // What the engine says of its own accord. No session: the engine itself.
    void event(const std::string& session, const std::string& method, const Value& more) {
        Value message = parameters("method", method, "params", more);
        if (session != "-")
            message.set("sessionId", session);
        say(message);
    }

    // An answer prepared by the story comes first, then what a plain engine would say: an empty
    // result, or for a new target its number. The first Target.createTarget leads to the event
    // with S1 and T1, then to a reply with T1.
    void answer(const Value& request) {
        const std::string& method = request["method"].string();
        const int id = request["id"].integer();
        const bool isWaiting = request["params"]["awaitPromise"].boolean();
        // Requests that wait for a promise are looked up as "bare" whatever their method, so a
        // story can answer them without catching others of that method.
        const auto given = answers.find(isWaiting ? "bare" : method);
        if (given != answers.end()) {
            const std::string text = given->second;
            // Each prepared answer serves one request. Its text is copied before, since erasing
            // destroys it.
            answers.erase(given);
            return text == "refused" ? say(parameters("id", id, "error", parameters("code", 1)))
                                     : say(parameters("id", id, "result", parse_json(text)));
        }
        Value result = Dictionary();
        if (method == "Target.createTarget") {
            const std::string number = std::to_string(++targets);
            // Written ahead of the reply, so the session is announced before the request for the
            // target is answered.
            event("-", "Target.attachedToTarget",
                  parameters("sessionId", "S" + number, "targetInfo",
                             parameters("targetId", "T" + number)));
            result.set("targetId", "T" + number);
        }
        if (isWaiting) // whether the window has lost its frame
            result.set("result", parameters("value", 1));
        say(parameters("id", id, "result", result));
    }

    // What came through the pipe.
    void listen() {
        char piece[1 << 16];
        // Ends when the pipe is empty, as the read then fails instead of waiting. Without an
        // engine the descriptor is -1, which fails in the same way.
        for (ssize_t count; (count = ::read(asked, piece, sizeof piece)) > 0;)
            arrived.append(piece, (size_t)count);
        // A read may stop in the middle of a message. What follows the last zero byte stays in
        // `arrived` until a later call brings the rest.
        for (size_t end; (end = arrived.find('\0')) != std::string::npos;
             arrived.erase(0, end + 1)) {
            const Value request = parse_json(arrived.substr(0, end));
            answer(request);
            // The closing call of told() doesn't count, or no round could ever be quiet.
            count += request["method"].string() != "Test.end";
            const Value& what = request["params"];
            const std::string &method = request["method"].string(),
                              &script = what["expression"].string();
            // Evaluating an empty script is the sign of life. It has been answered and counted by
            // now and is merely kept out of the story.
            if (method == "Test.end" || (method == "Runtime.evaluate" && script.empty()))
                continue;
            // Hides the member of that name: within this loop `said` is text for the story, not
            // the pipe.
            std::string said = what.kind() == Kind::dictionary ? " " + to_script(what) : "";
            // The first 20 characters are enough to recognise the script, and stories needn't
            // change with the rest of it.
            if (method == "Page.addScriptToEvaluateOnNewDocument")
                said = what["source"].string().starts_with(std::string_view(page_script, 20))
                           ? " the script of pages"
                           : " another script";
            else if (what["awaitPromise"].boolean())
                said = " until the window is bare";
            // The address ends at the next single quote: from open('about:blank?7') it takes
            // about:blank?7. The story shows NEWEST in its place, and the verb "window" uses the
            // kept address as a title.
            const size_t place = script.find("about:blank?");
            if (place != std::string::npos) { // nobody knows it before
                newest = script.substr(place, script.find('\'', place) - place);
                said.replace(said.find(newest), newest.size(), "NEWEST");
            }
            const std::string& session = request["sessionId"].string();
            requests += (session.empty() ? "-" : session) + " " + method + said + "\n";
        }
    }

    // All that was asked and said until now is over, with all that this led to.
    std::string told() {
        if (client)
            client->finish();
        // What one round leads to may be asked after the next one has begun.
        for (int quiet = 0; asked >= 0 && quiet < 2; ++quiet) {
            // A round is one call sent after everything asked so far. Two rounds in a row must
            // pass without a new request. If the first brings one, `quiet` falls to -1 and the
            // loop raises it to 0, so two more rounds follow at least. Without an engine there is
            // no one to answer, and the loop is left out.
            const long before = count;
            bool isOver = false;
            engine->call({}, "Test.end", {}, [&](const Value&) { isOver = true; });
            // Both sides share this thread, so they take turns: listen() answers as the engine,
            // then the message loop lets the program act on it. At about a millisecond each, the
            // turns last a minute or more before the test gives up.
            for (int i = 0; i < 60'000 && !isOver; ++i) { // a busy machine takes its time
                listen();
                juce::MessageManager::getInstance()->runDispatchLoopUntil(1);
            }
            EXPECT_TRUE(isOver);
            if (count != before)
                quiet = -1;
        }
        // Reports come before requests whatever their order in time was; within each kind the
        // order is kept. Taking them out leaves both empty for the next step.
        std::string all = std::exchange(reports, {}) + std::exchange(requests, {});
        if (client) {
            client->finish();
            all += std::exchange(client->heard, {});
        }
        // The path of the test's folder is no part of the story, so a fixed word stands for it.
        return replaced(all, folder.string(), "FOLDER");
    }

    // What the fixture holds of one page. The verb "free" drops both at once, while "close" leaves
    // them in place.
    struct Shown {
        std::shared_ptr<Listener> listener;
        std::shared_ptr<Page> page;
    };
    std::unique_ptr<ChromiumEngine> engine;
    std::unique_ptr<DisplayClient> client; // of its display
    std::map<std::string, Shown> pages;
    std::map<std::string, std::string> answers;     // to the next request with that method
    std::string reports, requests, arrived, newest; // the last one: address of a new window
    int process = 0, asked = -1, said = -1; // the engine's, and its pipes; -1: there is none
    int targets = 0;
    long count = 0; // of requests
};

// A number left out of a story counts as 0. Other words that aren't numbers make stoi throw.
int number(const std::string& word) {
    return word.empty() ? 0 : std::stoi(word);
}

} // namespace

// Each value names a file of stories and also the test, as in PageProtocol.IsAsStored/faults.
INSTANTIATE_TEST_SUITE_P(, PageProtocol,
                         testing::Values("faults", "loading", "messages", "windows"),
                         [](const auto& each) { return std::string(each.param); });

// Fills a table of verbs and lets the story run at the very end. Many verbs refer to `story` and
// the fixture by reference, which is sound because tell() returns before either goes.
TEST_P(PageProtocol, IsAsStored) {
    using Words = ToldStory::Words;
    ToldStory story;
    story.begin = [this] { begin(false); };
    story.told = [this] { return told(); };
    // For each open page, where it can go: "back", " forward", both or nothing.
    story.state = [this] {
        ToldStory::State state;
        for (const auto& [name, shown] : pages)
            state[name] = std::string(shown.page->CanGoBack() ? "back" : "") +
                          (shown.page->CanGoForward() ? " forward" : "");
        return state;
    };

    // --- The engine
    story.verbs["event"] = [&](const Words& w) {
        // A left-out third word means no parameters. The check catches mistyped JSON in a story,
        // which would otherwise be sent as something else.
        const Value more = parse_json(w[2].empty() ? "{}" : w[2]);
        EXPECT_EQ(more.kind(), Kind::dictionary) << w[2];
        event(w[0], w[1], more);
    };
    // From the page's script.
    story.verbs["hear"] = [&](const Words& w) {
        event(
            w[0], "Runtime.bindingCalled",
            parameters("name", page_binding, "payload", w[2], "executionContextId", number(w[1])));
    };
    story.verbs["picture"] = [&](const Words& w) { // of that colour, or one that can't be read
        // The third word is the colour in hexadecimal with its opacity first, so ffff0000 is
        // opaque red. A fourth word is sent instead of the image's data. The "sessionId" among the
        // parameters is the picture's number, not the session that event() adds outside them.
        juce::Image image(juce::Image::ARGB, 200, 100, true, juce::SoftwareImageType());
        image.clear(image.getBounds(), juce::Colour((juce::uint32)std::stoul(w[2], nullptr, 16)));
        juce::MemoryOutputStream png;
        juce::PNGImageFormat().writeImageToStream(image, png);
        const std::string text =
            juce::Base64::toBase64(png.getData(), png.getDataSize()).toStdString();
        event(w[0], "Page.screencastFrame",
              parameters("data", w[3].empty() ? text : w[3], "sessionId", number(w[1])));
        // Either a report or a new request shows that the picture has been dealt with. Listening
        // meanwhile is what lets a request be seen.
        const long before = count; // a thread of its own reads it
        wait_until([&] {
            listen();
            return !reports.empty() || count != before;
        });
    };
    story.verbs["answer"] = [&](const Words& w) { answers[w[0]] = w[1]; };
    story.verbs["die"] = [&](const Words&) {
        // Waits for the death to be reported, since told() has no engine left to run rounds with.
        end();
        wait_until([&] { return !reports.empty(); });
    };
    story.verbs["started"] = [&](const Words&) {
        // One argument to a line. The preferences are read and written again, so their spacing
        // doesn't matter.
        std::istringstream arguments(read("arguments"));
        for (std::string each; arguments >> each;)
            if (each != "--no-sandbox") // as root
                requests += each + "\n";
        requests += to_script(parse_json(read("Default/Preferences"))) + "\n";
    };

    // --- Who shows pages
    const auto add = [&](const char* verb, const std::function<void(Shown&, const Words&)>& act) {
        // Takes the page's name off the front, so the verbs below count their words from 0. `act`
        // refers to a temporary that is gone when `add` returns, hence the capture by copy. A page
        // that was never opened makes at() throw.
        story.verbs[verb] = [=, this](const Words& w) {
            act(pages.at(w[0]), Words(w.begin() + 1, w.end()));
        };
    };
    story.verbs["open"] = [&](const Words& w) {
        // The first page needs the program's pipes taken over; later ones share them.
        Shown& made = pages[w[0]];
        made.listener = std::make_shared<Listener>(w[0], reports);
        made.page = engine->CreateBrowser(made.listener, {w[1], w[2] == "transparent"});
        if (asked < 0)
            start();
    };
    story.verbs["have"] = [&](const Words& w) { // the same, but nothing is said of it
        // Both calls of told() throw away what they return. As S1 and T1 are fixed, this suits
        // only the first page after a beginning. Any third word, "transparent" included, leaves
        // out the navigation.
        story.verbs["open"](w);
        told();
        if (w[2].empty()) // or it has loaded nothing yet
            event("S1", "Page.frameNavigated",
                  parameters("frame", parameters("id", "T1", "url", w[1])));
        told();
    };
    add("restart", [this](Shown& s, const Words&) {
        // For a page whose engine has ended: reloading has a new program started, and its pipes
        // must be taken over before anything is said.
        s.page->Reload();
        start();
    });
    add("close", [](Shown& s, const Words&) { s.page->Close(); });
    story.verbs["free"] = [&](const Words& w) { pages.erase(w[0]); };
    add("load", [](Shown& s, const Words& w) { s.page->LoadURL(w[0]); });
    add("back", [](Shown& s, const Words&) { s.page->GoBack(); });
    add("forward", [](Shown& s, const Words&) { s.page->GoForward(); });
    add("reload", [](Shown& s, const Words&) { s.page->Reload(); });
    add("find", [](Shown& s, const Words& w) {
        // With nothing but the text, it searches forwards, without regard to case and not for the
        // next place.
        s.page->Find(w[0], w[1] != "backwards", w[2] == "case", w[3] == "next");
    });
    add("stop", [](Shown& s, const Words&) { s.page->StopFinding(); });
    add("edit", [](Shown& s, const Words& w) { s.page->Edit((EditCommand)number(w[0]), w[1]); });
    add("run", [](Shown& s, const Words& w) { s.page->ExecuteJavaScript(w[0]); });
    add("send", [](Shown& s, const Words& w) { // pairs of a context and a name, each with a number
        // The number sent along is the position of the pair's first word, so two pairs carry 0 and
        // 2. The first empty word ends the list.
        std::vector<ProcessMessage> all;
        for (size_t i = 0; !w[i].empty(); i += 2)
            all.push_back({number(w[i]), w[i + 1], {(int)i, "word"}});
        s.page->SendProcessMessages(all);
    });
    add("resize", [](Shown& s, const Words& w) {
        // Set first, because the page learns its size by asking the listener. The scale can't be
        // left out, as stof throws on an empty word.
        s.listener->view = {number(w[0]), number(w[1])};
        s.listener->scale = std::stof(w[2]);
        s.page->WasResized();
    });
    add("seen", [](Shown& s, const Words&) { s.page->FrameShown(); });
    add("focus", [](Shown& s, const Words& w) { s.page->SendFocusEvent(w[0] == "on"); });
    add("move", [](Shown& s, const Words& w) { // several at once
        for (size_t i = 0; !w[i].empty(); i += 3)
            s.page->SendMouseMoveEvent(number(w[i]), number(w[i + 1]), number(w[i + 2]), false);
    });
    add("leave", [](Shown& s, const Words&) { s.page->SendMouseMoveEvent(5, 6, 0, true); });
    add("press", [](Shown& s, const Words& w) {
        s.page->SendMouseClickEvent(number(w[0]), number(w[1]), number(w[2]),
                                    (Modifier)number(w[3]), false, 2);
    });
    add("release", [](Shown& s, const Words& w) {
        s.page->SendMouseClickEvent(number(w[0]), number(w[1]), number(w[2]),
                                    (Modifier)number(w[3]), true, 1);
    });
    add("wheel", [](Shown& s, const Words& w) {
        s.page->SendMouseWheelEvent(number(w[0]), number(w[1]), number(w[2]), number(w[3]),
                                    number(w[4]));
    });
    add("type", [](Shown& s, const Words& w) {
        // A character serves as its own key code, which takes its first byte and so suits ASCII.
        // With "-" the second word is the code of a key that has no character.
        const juce::KeyPress key = w[0] != "-" ? juce::KeyPress(w[0][0], number(w[2]), w[0][0])
                                               : juce::KeyPress(number(w[1]), number(w[2]), 0);
        for (const KeyEvent each : {KeyEvent::down, KeyEvent::character, KeyEvent::up})
            s.page->SendKeyEvent(each, key);
    });
    add("drag", [](Shown& s, const Words& w) {
        // The names end at the first empty word. All four events are sent in a row, the drop even
        // after leaving.
        const std::vector<std::string> files(w.begin(), std::find(w.begin(), w.end(), ""));
        for (const DragEvent each :
             {DragEvent::enter, DragEvent::over, DragEvent::leave, DragEvent::drop})
            s.page->SendDragEvent(each, 3, 4, files);
    });
    add("say", [](Shown& s, const Words& w) { s.listener->answer(w[0] == "yes", w[1]); });
    add("choose", [](Shown& s, const Words& w) {
        std::vector<std::string> files(w.begin(), std::find(w.begin(), w.end(), ""));
        s.listener->choose(files);
    });

    // --- Windows
    story.verbs["windows"] = [&](const Words&) { begin(true); };
    story.verbs["connect"] = [&](const Words&) {
        // The pool's 400000 bytes hold 100000 pixels of 4 bytes, which bounds the size that "draw"
        // can ask for. What was heard while connecting is dropped, so stories begin after it.
        client = std::make_unique<DisplayClient>((folder / "display").string());
        client->finish();
        client->bind("compositor", "wl_compositor", 4);
        client->bind("shm", "wl_shm", 1);
        client->bind("shell", "xdg_wm_base", 3);
        client->request("shm", "create_pool", {"pool", "400000"});
        client->finish();
        client->heard.clear();
    };
    story.verbs["client"] = [&](const Words& w) {
        client->request(w[0], w[1], Words(w.begin() + 2, w.end()));
    };
    story.verbs["window"] = [&](const Words& w) { // opens, with that title
        // One word names all three objects: "a" gives the surface a, then xa and topa. The closing
        // commit carries no picture, as xdg-shell wants before the first one is attached.
        client->request("compositor", "create_surface", {w[0]});
        client->request("shell", "get_xdg_surface", {"x" + w[0], w[0]});
        client->request("x" + w[0], "get_toplevel", {"top" + w[0]});
        client->request("top" + w[0], "set_title", {w[1] == "NEWEST" ? newest : w[1]});
        client->request(w[0], "commit", {});
    };
    story.verbs["draw"] = [&](const Words& w) { // a picture of that size, changed at its corner
        // A row takes 4 bytes for each pixel, so 20 pixels make 80. The buffer is destroyed at the
        // end to free the name "picture" for the next drawing.
        client->request("pool", "create_buffer",
                        {"picture", "0", w[1], w[2], std::to_string(number(w[1]) * 4), "0"});
        client->request(w[0], "attach", {"picture", "0", "0"});
        client->request(w[0], "damage", {"0", "0", "5", "5"});
        client->request(w[0], "frame", {w[0]});
        client->request(w[0], "commit", {});
        client->request("picture", "destroy", {});
    };
    // The engine's own question takes a while to go, and nobody is to see that.
    // No window came, though the engine answers: it is started anew without them.
    story.verbs["giveup"] = [&](const Words&) {
        // Requests are answered all the while, so it is the missing window and not silence that
        // leads to the new start. The old program must be ended before start() overwrites its
        // number and pipes.
        EXPECT_TRUE(wait_until([&] {
            listen();
            return std::filesystem::exists(folder / "process");
        }));
        end();
        start();
    };
    story.verbs["again"] = [&](const Words& w) {
        // Draws until something is reported. How many tries that takes depends on the time, so all
        // that came of them is cleared away.
        EXPECT_TRUE(wait_until([&] {
            story.verbs["draw"]({w[0], "20", "10"});
            client->finish();
            return !reports.empty();
        }));
        handle_messages(1);
        reports.clear();
        client->rest();
        client->heard.clear();
    };
    story.verbs["rest"] = [&](const Words&) { client->rest(); };
    story.tell(std::string("tests/web/chromium/protocol/") + GetParam() + ".txt");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
