// Pages in Chromium itself, with and without windows. No display is needed.
#include "tests/support/folder.h"
#include "tests/support/receiver.h"
#include "tests/support/texts.h"
#include "tests/support/toldstory.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "tests/web/support/server.h"
#include "web/chromium/ChromiumEngine.h"
#include "web/chromium/startup.h"
#include "zub/object.h"
#include "zub/outlet.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <csignal>

using namespace chromium;

namespace {

// Writes down what the engine reports, and keeps the latest picture.
class Listener : public PageEvents {
public:
    // The fields below hold the last value reported or a running text. The tests poll them and
    // clear them between steps, so that an earlier report can't satisfy a later check.
    void OnAddressChange(const std::string& url, bool) override { address = url; }
    void OnLoadStart() override { loads += "start "; }
    void OnLoadEnd(int httpStatus) override {
        // A 0 leaves the last status in place, so the 200 of a page survives the end of a frame
        // inside it.
        if (httpStatus) // frames have none when their addresses lead nowhere
            status = httpStatus;
        // Each start and end adds a word, so a test can compare the whole course of a load, as in
        // "start end ".
        loads += "end ";
    }
    void OnTitleChange(const std::string& newTitle) override { title = newTitle; }
    void OnLoadingStateChange(bool, bool, bool) override {}
    void OnRenderProcessTerminated(Termination how) override { ended = (int)how; }
    void OnBeforePopup(const std::string& url) override { popup = url; }
    // The answer is given within the call: true, and "typed" for a prompt. With answers set to
    // false nobody calls question.answer, and the page stays in its dialog until it is left or
    // closed.
    void OnJSDialog(const PageQuestion& question) override {
        asked = question.address + ": " + question.text;
        if (answers)
            question.answer(true, "typed");
    }
    // An empty text therefore means that no dialog is open.
    void OnJSDialogClosed() override { asked.clear(); }
    void OnDownload(const std::string& url) override { download = url; }
    // The dialog is answered within the call and with exactly one path, so chosenFile has to be
    // set before the click that opens it.
    void OnFileDialog(bool, std::function<void(const std::vector<std::string>&)> answer) override {
        answer({chosenFile});
    }
    // Addresses are joined by spaces in the order they came, and one that wasn't allowed gets a
    // suffix: "zub:quitnow refused".
    void OnCustomScheme(const std::string& url, bool allowed) override {
        links += (links.empty() ? "" : " ") + url + (allowed ? "" : " refused");
    }
    // Each message becomes its name followed directly by its arguments as script, such as
    // zub_color["#ff0000"], with a line break between messages. Comparing the whole text also
    // finds a message too many or in the wrong order.
    void OnProcessMessageReceived(Context context, const std::string& name,
                                  const List& arguments) override {
        sender = context;
        messages += (messages.empty() ? "" : "\n") + name + to_script(arguments);
    }
    void OnContextReleased(Context) override {}
    void OnCopy(const std::string& text) override { copied = text; }
    void OnKeyUnused(const std::string& name) override { unused += name; }
    // The height is fixed at 100, so pages are laid out in 200 by 100 at first. A test that
    // changes width has to call WasResized afterwards.
    juce::Rectangle<int> GetViewRect() override { return {width, 100}; }
    float GetScaleFactor() override { return scale; }
    void OnPaint(const std::shared_ptr<PagePicture>& newPicture,
                 const std::vector<juce::Rectangle<int>>&) override {
        picture = newPicture;
        // The page is told that its picture was taken. While CreateBrowser is still running there
        // is no page to tell, because open() stores the pointer only when that call returns.
        if (page)
            page->FrameShown();
    }
    void OnCursorChange(const juce::MouseCursor& newCursor) override { cursor = newCursor; }

    // Without a picture this is a transparent colour, so a check for transparency proves something
    // only after another pixel has shown that the page was drawn.
    juce::Colour pixel(int x, int y) const {
        if (!picture)
            return {};
        // The picture is shared with the side that delivered it, so its lock is held for as long
        // as the image is read.
        std::lock_guard hold(picture->lock);
        return picture->image.getPixelAt(x, y);
    }
    int pictureWidth() const {
        if (!picture)
            return 0;
        std::lock_guard hold(picture->lock);
        return picture->image.getWidth();
    }

    std::shared_ptr<Page> page;
    std::shared_ptr<PagePicture> picture;
    // Width counts before scaling, while pictureWidth() counts the picture's own pixels: 300 at a
    // scale of 1.5 gives 450.
    int width = 200;
    float scale = 1;
    bool answers = true; // what the page asks
    std::string address, title, popup, asked, links, messages, copied, chosenFile, loads, download,
        unused;
    // Here -1 means that nothing was reported yet. That is why ended is an int and not a
    // Termination.
    int status = -1, ended = -1;
    Context sender = 0;
    juce::MouseCursor cursor;
};

// Pages and browser profiles both lie in the test's own folder. Its path is also how processes()
// tells the browsers of this test from others on the machine.
class Chromium : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        // By default, writing to a pipe or socket whose other end is gone would end the whole test
        // process. Ignored, it comes back to the writer as an ordinary error.
        signal(SIGPIPE, SIG_IGN); // as the program does
    }

    // The engine with windows, or without.
    std::unique_ptr<Engine> start(bool windows) {
        EngineSettings settings;
        settings.windowed = windows ? "/usr/lib/chromium/chromium" : "";
        settings.headless = "/usr/lib/chromium/chromium-headless-shell";
        // The folder is made when the engine asks for it. The function keeps a pointer to this
        // fixture, so the engine has to be gone before the fixture is. Each mode has a profile of
        // its own, because one test runs both in the same folder.
        settings.profile = [this, windows] {
            const auto profile = folder / (windows ? "windowed" : "headless");
            std::filesystem::create_directories(profile);
            return profile.string();
        };
        return std::make_unique<ChromiumEngine>(settings);
    }
    // Every page is written to the same page.html, so a second call replaces the file under the
    // first page, which shows the new text when it is reloaded. The call doesn't wait for the page
    // to load; callers wait for a title, a pixel or a picture.
    std::shared_ptr<Listener> open(Engine& engine, const std::string& page,
                                   bool transparent = false) {
        write("page.html", page);
        auto made = std::make_shared<Listener>();
        made->page = engine.CreateBrowser(made, {address("page.html"), transparent});
        return made;
    }
    std::string address(const std::string& name) const {
        // The path goes in as it is, without escaping, so names have to consist of characters that
        // are plain in an address.
        return "file://" + (folder / name).string();
    }
    // A busy machine takes its time.
    template <class Condition> static bool eventually(Condition condition) {
        // Up to nine rounds of wait_until, ending as soon as the condition holds. The condition is
        // evaluated at least twice, even if it is true at once, so it should only look and change
        // nothing.
        for (int i = 0; i < 9 && !condition(); ++i)
            wait_until(condition);
        return condition();
    }
    static void click(const Listener& shown, int x, int y) {
        // Focus comes first so that keys sent afterwards reach the page, and the move puts the
        // mouse over the target before the button goes down.
        shown.page->SendFocusEvent(true);
        shown.page->SendMouseMoveEvent(x, y, 0, false);
        // The third argument says which buttons are down at that moment, so it is LEFT_BUTTON for
        // the press and 0 for the release. The fourth is the button that changed.
        shown.page->SendMouseClickEvent(x, y, LEFT_BUTTON, LEFT_BUTTON, false, 1);
        shown.page->SendMouseClickEvent(x, y, 0, LEFT_BUTTON, true, 1);
    }
    // The engine's pages, without the one that opens windows.
    static long targets(Engine& engine) {
        // It stays -1 until the answer is in, and that is also the result if none comes, which
        // equals no count that a test expects.
        long count = -1;
        const auto counted = [&](const Value& result) {
            count = 0;
            for (const Value& each : result["targetInfos"].list())
                count += each["type"].string() == "page";
            // The page that opens windows is of type "page" as well. With it and one page of a
            // test the engine lists two, and the result is 1.
            count -= 1;
        };
        // This asks through the DevTools protocol, which the Engine interface doesn't offer. The
        // cast to a reference throws if the engine is of another class.
        dynamic_cast<ChromiumEngine&>(engine).call({}, "Target.getTargets", {}, counted);
        eventually([&] { return count >= 0; });
        return count;
    }
    // The processes that were started with this folder, and whose command has that part.
    std::vector<pid_t> processes(const juce::String& part = "") const {
        std::vector<pid_t> found;
        for (const auto& each : std::filesystem::directory_iterator("/proc")) {
            const juce::String number(each.path().filename().string());
            const juce::File file((each.path() / "cmdline").string());
            // Besides a directory for each process, /proc holds entries such as "cpuinfo" and
            // "self", which are no process numbers.
            if (!number.containsOnly("0123456789"))
                continue;
            // A process may end during the walk. Its command then reads as empty, doesn't contain
            // the folder and isn't counted.
            const juce::String command = file.loadFileAsString();
            if (command.contains(folder.string()) && command.contains(part))
                found.push_back(number.getIntValue());
        }
        return found;
    }
};

} // namespace

// The tests rely on these places: the link is hit at (10, 28), the field at (110, 30), and (5, 90)
// lies below both and shows the plain background. Hidden overflow keeps scroll bars out of the
// picture.
static const char s_page[] = R"(<!DOCTYPE html><title>First</title>
<style>body { margin: 0; background: #f00; overflow: hidden } input { position: absolute; left: 100px; top: 20px }</style>
<a href="zubmessage:from/link" style="position: absolute; left: 0; top: 20px">link here</a>
<iframe src="zubmessage:from/frame" width=1 height=1></iframe>
<input id=field><script>
zub.outlet(1, 'two', { three: [3.5] });
ZubAPI.addHandler('paint', colour => document.body.style.background = colour);
function twice(x) { return 2 * x }
</script>)";

TEST_F(Chromium, ShowsPagesThatTalk) {
    for (const bool windows : {true, false}) {
        SCOPED_TRACE(windows ? "windowed" : "headless");
        const auto engine = start(windows);
        const auto page = open(*engine, s_page);
        EXPECT_TRUE(eventually([&] { return page->pixel(5, 90) == juce::Colours::red; }));
        EXPECT_TRUE(eventually([&] { return page->title == "First"; }));
        EXPECT_TRUE(eventually([&] { return page->status == 200; }));
        EXPECT_EQ(page->address, address("page.html"));
        EXPECT_TRUE(eventually([&] {
            return page->messages == R"(zub_outlet_call[1,"two",{"three":[3.5]}])";
        })) << page->messages;
        EXPECT_TRUE(eventually([&] { return page->links == "zubmessage:from/frame"; }));
        // The frame's address is dropped here, so that the link clicked further down can be
        // compared alone.
        page->links.clear();

        page->messages.clear();
        // The 7 comes back with the result, so a caller can tell which call was answered:
        // twice(21) returns as [7,42]. The next message goes to every context and reaches the
        // handler that the page added for 'paint', which turns the background blue.
        page->page->SendProcessMessage(main_context, "zub_v8_message", {7, "twice", 21});
        page->page->SendProcessMessage(all_contexts, "OnAnything", {"paint", "#00f"});
        EXPECT_TRUE(eventually([&] { return page->pixel(5, 90) == juce::Colours::blue; }));
        EXPECT_TRUE(
            eventually([&] { return page->messages == "zub_v8_message_return_value[7,42]"; }));

        // Mouse and keys.
        click(*page, 10, 28);
        EXPECT_TRUE(eventually([&] { return page->links == "zubmessage:from/link"; }));
        // A click on such a link is reported to the program and leads the page nowhere.
        EXPECT_EQ(page->address, address("page.html"));
        click(*page, 110, 30);
        // The backspace removes the x, which leaves "aé". The last key, 0xe9, is é and shows that
        // letters beyond ASCII arrive whole.
        for (const juce::KeyPress key :
             {juce::KeyPress('a', 0, 'a'), juce::KeyPress('x', 0, 'x'),
              juce::KeyPress(juce::KeyPress::backspaceKey), juce::KeyPress(0xe9, 0, 0xe9)})
            for (const KeyEvent event : {KeyEvent::down, KeyEvent::character, KeyEvent::up})
                page->page->SendKeyEvent(event, key);
        page->page->Edit(EditCommand::selectAll);
        page->page->Edit(EditCommand::copy);
        EXPECT_TRUE(eventually([&] { return page->copied == "aé"; })) << page->copied;

        // Another size, sharp on a finer display.
        page->width = 300;
        // Only the mode with windows is tried at a finer scale: 300 times 1.5 makes 450 pixels
        // there, and 300 without windows.
        page->scale = windows ? 1.5f : 1;
        page->page->WasResized();
        EXPECT_TRUE(eventually([&] { return page->pictureWidth() == (windows ? 450 : 300); }));
    }
    // Each engine went out of scope at the end of its round. There is no waiting here, so
    // destroying an engine has to last until its processes are gone.
    EXPECT_TRUE(processes().empty());
}

// Also one that stands still, and while somebody drags the corner of its box.
TEST_F(Chromium, DrawsPagesInTheSizeOfTheirBoxes) {
    const struct {
        bool windows, transparent;
    } cases[] = {{false, false}, {true, false}, {true, true}};
    for (const auto& each : cases) {
        SCOPED_TRACE(std::string(each.windows ? "windowed" : "headless") +
                     (each.transparent ? ", transparent" : ""));
        const auto engine = start(each.windows);
        const auto page = open(*engine, s_page, each.transparent);
        // The first picture has to be there before the resizing starts, so that every later width
        // is an answer to WasResized.
        ASSERT_TRUE(eventually([&] { return page->pictureWidth() == 200; }));
        // Widths grow by 10 up to 300 and then jump back to 150, so that both growing and
        // shrinking are covered.
        const auto resize = [&](int width) {
            page->width = width;
            page->page->WasResized();
        };
        for (int i = 0; i < 10; ++i) {
            // Even rounds take nine quick steps, like a drag, and odd rounds a single one. From
            // 200 the first round ends at 290, the second at 300, and the third jumps to 150 and
            // ends at 230.
            for (int step = 0; step < (i % 2 ? 1 : 9); ++step) {
                resize(page->width == 300 ? 150 : page->width + 10);
                // A short turn of the message loop lets the engine begin with one size before the
                // next one comes. Only the last size of a round has to be reached.
                handle_messages(5);
            }
            ASSERT_TRUE(eventually([&] { return page->pictureWidth() == page->width; })) << i;
        }
    }
}

// What pages find in their windows, and what they get: pagescript.txt. A line that begins with "do"
// runs in the page, and "send" is what the program says to it.
TEST_F(Chromium, GivesPagesWhatIsStored) {
    const auto engine = start(false);
    const auto page = open(*engine, "<title>Calls</title>");
    // The steps of the story run scripts in this one page, so it has to be loaded before the first
    // of them.
    ASSERT_TRUE(eventually([&] { return page->title == "Calls"; }));
    ToldStory story;
    story.begin = [] {};
    story.state = [&] {
        // The folder differs from run to run, so the title gets a fixed word in its place before
        // it is compared with the story.
        return ToldStory::State{{"title", replaced(page->title, folder.string(), "FOLDER")},
                                {"links", page->links}};
    };
    story.told = [&] {
        constexpr std::string_view end = R"(zub_outlet_call["the end"])";
        // The timer runs after the current script and the promises it has settled, so their
        // messages come before this mark. Whatever stands before the mark belongs to the step.
        page->page->ExecuteJavaScript("setTimeout(() => zub.outlet('the end'))");
        EXPECT_TRUE(eventually([&] { return page->messages.ends_with(end); }));
        std::string all = std::exchange(page->messages, {});
        // This cuts the mark off the end. If the mark didn't come, the text may be shorter than
        // the mark, and std::min keeps the subtraction from going below zero.
        all.resize(all.size() - std::min(all.size(), end.size()));
        return all;
    };
    // What a line throws comes back as a message, so the story can tell it too. The braces are a
    // block, so let and const of one line aren't known to the next. A line that can't be parsed
    // fails as a whole and isn't caught.
    story.verbs["do"] = [&](const ToldStory::Words& w) {
        page->page->ExecuteJavaScript("try {" + w[0] +
                                      "} catch (e) { zub.outlet('throws', '' + e) }");
    };
    // The second word is a JSON list whose items become the arguments of the message.
    story.verbs["send"] = [&](const ToldStory::Words& w) {
        page->page->SendProcessMessage(main_context, w[0], parse_json(w[1]).list());
    };
    story.tell("tests/web/chromium/pagescript.txt");
}

// The browser itself takes the selection back by a second click.
TEST_F(Chromium, CopiesTheLinesOfALessonAfterAnyClick) {
    const auto engine = start(true);
    // The lesson's script is looked up from the working directory, so the tests have to be run
    // from the root of the sources.
    const juce::File script = juce::File::getCurrentWorkingDirectory().getChildFile(
        "resources/packages/Zub/lessons/lesson.js");
    const auto page = open(*engine, "<title>Lines</title><style>* { margin: 0 } "
                                    "pre { height: 90px; user-select: all }</style><pre>to copy"
                                    "</pre><script>" +
                                        script.loadFileAsString().toStdString() + "</script>");
    ASSERT_TRUE(eventually([&] { return page->title == "Lines" && page->pictureWidth() == 200; }));
    // Both clicks hit the same page without a reload, so the second one meets the selection that
    // the first one made.
    for (int clicks = 1; clicks <= 2; ++clicks) {
        SCOPED_TRACE(clicks);
        click(*page, 10, 5);
        // Without this, the text copied in the first round would let the second round pass.
        page->copied.clear();
        page->page->Edit(EditCommand::copy);
        EXPECT_TRUE(eventually([&] { return page->copied == "to copy"; })) << page->copied;
    }
}

TEST_F(Chromium, ShowsTheCursorsThatPagesAskFor) {
    const auto engine = start(true);
    const auto page = open(*engine, R"page(<title>Cursors</title><style>
* { margin: 0 } div { position: fixed; top: 0; width: 40px; height: 90px }</style>
<div style="cursor: pointer"></div><div style="left: 40px"><p>text text text text text text</div>
<div style="left: 80px; cursor: crosshair"></div><div style="left: 120px"></div>)page");
    ASSERT_TRUE(
        eventually([&] { return page->title == "Cursors" && page->pictureWidth() == 200; }));
    // The page has four columns of 40 pixels, and each place lies in one of them. The second has
    // no cursor style of its own: its I-beam comes from the text under the mouse.
    const std::pair<int, juce::MouseCursor::StandardCursorType> places[] = {
        {20, juce::MouseCursor::PointingHandCursor},
        {50, juce::MouseCursor::IBeamCursor},
        {100, juce::MouseCursor::CrosshairCursor},
        {140, juce::MouseCursor::NormalCursor},
        {20, juce::MouseCursor::PointingHandCursor}};
    // Each place expects another cursor than the one before, and the first differs from the
    // listener's initial one, so no check can pass on an old report.
    for (const auto& [x, cursor] : places) {
        page->page->SendMouseMoveEvent(x, 10, 0, false);
        EXPECT_TRUE(eventually([&] { return page->cursor == cursor; })) << x;
    }
}

TEST_F(Chromium, TakesTheColorThatWasPicked) {
    const auto engine = start(true);
    const auto page = open(*engine, R"page(<title>Color</title><input type=color id=field
value="#ff0000" style="position: fixed; left: 0; top: 0; width: 90px; height: 90px">
<input type=color disabled style="position: fixed; left: 100px; top: 0; width: 90px; height: 90px">
<script>for (const type of ['input', 'change'])
    addEventListener(type, event => zub.outlet(type, event.target.value))</script>)page");
    ASSERT_TRUE(eventually([&] { return page->title == "Color" && page->pictureWidth() == 200; }));
    // A colour that isn't the last reaches the page as an input event, and the last one as a
    // change event.
    const auto tell = [&](const char* color, bool isLast) {
        page->page->SendProcessMessage(main_context, "zub_color", {color, isLast});
    };
    // The field at 150 is disabled and must not ask for a colour. The exact comparison after the
    // second click would show a request from it.
    click(*page, 150, 50);
    click(*page, 50, 50);
    ASSERT_TRUE(eventually([&] { return page->messages == R"(zub_color["#ff0000"])"; }))
        << page->messages;
    tell("#00ff00", false);
    tell("#0000ff", true);
    const std::string last = R"(zub_outlet_call["change","#0000ff"])";
    EXPECT_TRUE(eventually([&] { return page->messages.ends_with(last); }));
    // The whole course is compared: one request, one input event for the green and one change
    // event for the blue, without another input event for the blue.
    EXPECT_EQ(page->messages,
              "zub_color[\"#ff0000\"]\nzub_outlet_call[\"input\",\"#00ff00\"]\n" + last);
}

TEST_F(Chromium, LeavesWhatIsTransparentToThePatcher) {
    const auto engine = start(true);
    const auto page = open(*engine, R"(<body style="margin: 0"><div style="background: #0f0;
                                       width: 50px; height: 50px">)",
                           true);
    // The lime has to be seen first. Without any picture pixel() is transparent too, and the check
    // below would pass before the page was drawn.
    EXPECT_TRUE(eventually([&] { return page->pixel(10, 10) == juce::Colours::lime; }));
    EXPECT_EQ(page->pixel(100, 80).getAlpha(), 0);
}

TEST_F(Chromium, TakesFilesAndGivesTexts) {
    const auto engine = start(true);
    const auto page = open(*engine, R"page(<body style="margin: 0; height: 100px"
        ondragover="event.preventDefault()"
        ondrop="event.preventDefault(); zub.outlet(event.dataTransfer.files[0].name)"
        onclick="navigator.clipboard.writeText('from a script')"><title>Drop</title>)page");
    EXPECT_TRUE(eventually([&] { return page->title == "Drop"; }));
    // A page gets a drop only if it accepted the drag before, which this one does in its dragover
    // handler, so the order matters. The file dropped is the page itself, which open() wrote.
    for (const DragEvent event : {DragEvent::enter, DragEvent::over, DragEvent::drop})
        page->page->SendDragEvent(event, 50, 50, {(folder / "page.html").string()});
    EXPECT_TRUE(eventually([&] { return page->messages == R"(zub_outlet_call["page.html"])"; }));
    click(*page, 50, 50);
    // A text that a script puts on the clipboard arrives the same way as one copied by an edit
    // command.
    EXPECT_TRUE(eventually([&] { return page->copied == "from a script"; }));
}

TEST_F(Chromium, FindsAndScrollsAndTakesWhatWasChosen) {
    const auto engine = start(true);
    write("second.html", "<title>Second</title>");
    // The page reports each selection as its text and the offset where it starts. In "some words,
    // more words" the two matches of "words" start at 5 and 17.
    const auto page = open(*engine, R"page(<title>First</title>
        <body style="margin: 0; height: 3000px"><p>some words, more words</p>
        <input type=file id=field onchange="zub.outlet(field.files[0].name)"
               style="position: fixed; left: 0; top: 50px; width: 100px; height: 30px">
        <script>document.onselectionchange = () => {
            const s = getSelection();
            zub.outlet(s.isCollapsed ? 'none' : s.toString() + s.getRangeAt(0).startOffset);
        }; onscroll = () => { if (scrollY == 60) zub.outlet('scrolled') }</script>)page");
    EXPECT_TRUE(eventually([&] { return page->title == "First"; }));
    // Only the end of the messages is compared, since a step may cause several selection changes.
    // They are cleared even after a failure, so that the next step starts afresh.
    const auto hears = [&](const std::string& last) {
        const bool heard = eventually(
            [&] { return page->messages.ends_with("zub_outlet_call[\"" + last + "\"]"); });
        EXPECT_TRUE(heard) << last << " isn't what came: " << page->messages;
        page->messages.clear();
    };
    page->page->Find("word", true, false, false);
    hears("word5");
    page->page->Find("words", true, false, false); // a letter more, at the same place
    hears("words5");
    // The last argument asks for the next match instead of a new search, and the second one gives
    // the direction: forward from 5 to 17, and below backward to 5 again.
    page->page->Find("words", true, false, true);
    hears("words17");
    page->page->Find("words", false, false, true);
    hears("words5");
    page->page->StopFinding();
    hears("none");
    // The page speaks up only at exactly 60, so the positions that a smooth scroll passes on its
    // way stay silent.
    page->page->SendMouseWheelEvent(150, 50, 0, 0, -60);
    hears("scrolled");
    page->chosenFile = (folder / "second.html").string();
    click(*page, 20, 65);
    hears("second.html");

    page->page->LoadURL(address("second.html"));
    // The title and the history may arrive one after the other, so both are awaited before going
    // back.
    EXPECT_TRUE(eventually([&] { return page->title == "Second" && page->page->CanGoBack(); }));
    page->page->GoBack();
    EXPECT_TRUE(eventually([&] { return page->title == "First" && page->page->CanGoForward(); }));
    page->page->GoForward();
    EXPECT_TRUE(eventually([&] { return page->title == "Second"; }));
}

// What the engine shows in windows of its own nobody sees.
TEST_F(Chromium, ShowsTheListsOfFieldsWhateverTheyLookLike) {
    const auto engine = start(true);
    const std::string select =
        "<select onchange='zub.outlet(this.value)'><option>one<option>two</select>";
    // The same field appears plain, without its native look, in a page that empties its adopted
    // style sheets, and in a shadow root. Styles of the document don't reach into a shadow root,
    // so the last one repeats the size.
    const std::string pages[] = {
        select,
        "<style>select { appearance: none }</style>" + select,
        "<script>document.adoptedStyleSheets = []</script>" + select,
        "<div id=shadow></div><script>shadow.attachShadow({ mode: 'open' }).innerHTML = `<style>"
        "select { width: 180px; height: 40px }</style>" +
            select + "`</script>",
    };
    for (const std::string& each : pages) {
        SCOPED_TRACE(each);
        const auto page =
            open(*engine, "<title>Fields</title><style>* { margin: 0 } html { background:"
                          "#f00 } select { width: 180px; height: 40px }</style>" +
                              each);
        // The field is 40 high, so (10, 60) shows the red page until the open list covers it. The
        // click at (20, 76) then hits the second option.
        EXPECT_TRUE(eventually([&] { return page->pixel(10, 60) == juce::Colours::red; }));
        click(*page, 15, 20);
        EXPECT_TRUE(eventually([&] { return page->pixel(10, 60) != juce::Colours::red; }));
        click(*page, 20, 76);
        EXPECT_TRUE(eventually([&] { return page->messages == R"(zub_outlet_call["two"])"; }));
    }
}

TEST_F(Chromium, HandsBackTheKeysThatAPageHasNoUseFor) {
    const auto engine = start(true);
    const auto page = open(*engine, R"page(<title>Keys</title><style>
body { margin: 0; overflow: hidden } * { position: fixed; top: 0; width: 30px; height: 90px }</style>
<button>go</button><input style="left: 30px"><p contenteditable style="left: 60px">text</p>
<div style="left: 90px"></div>
<script>addEventListener('keydown', event => { if (event.key === 'q') event.preventDefault() })
document.querySelector('div').attachShadow({ mode: 'closed' }).innerHTML =
    '<input style="width: 20px; height: 80px">'
</script>)page");
    EXPECT_TRUE(eventually([&] { return page->title == "Keys" && page->pictureWidth() == 200; }));
    // At 15 is a button, at 45 a field, at 75 editable text, at 100 a field in a closed shadow
    // root, and at 175 nothing. The button leaves the letter but takes the space; the three that
    // take text leave only F6. The q is missing everywhere, because the page itself uses it up.
    const struct {
        int x;
        const char* unused;
    } clicks[] = {{15, "aF6z"}, {45, "F6z"}, {75, "F6z"}, {100, "F6z"}, {175, "a F6z"}};
    for (const auto& [x, unused] : clicks) {
        page->unused.clear();
        click(*page, x, 50);
        for (const char c : std::string_view("aq "))
            for (const KeyEvent event : {KeyEvent::down, KeyEvent::character, KeyEvent::up})
                page->page->SendKeyEvent(event, juce::KeyPress(c, 0, (juce::juce_wchar)c));
        page->page->SendKeyEvent(KeyEvent::down, juce::KeyPress(juce::KeyPress::F6Key));
        click(*page, 175, 50); // where nothing has the focus
        // With nothing focused the z is always handed back, so it marks the end. Once it is there,
        // the keys sent before it have been decided and the whole text can be compared.
        page->page->SendKeyEvent(KeyEvent::down, juce::KeyPress('z', 0, 'z'));
        EXPECT_TRUE(eventually([&] { return page->unused.ends_with("z"); }));
        EXPECT_EQ(page->unused, unused) << x;
    }
}

TEST_F(Chromium, TakesDatesAsTheyAreTyped) {
    const auto engine = start(true);
    // The indicator that opens the calendar is stretched invisibly over the whole field, so the
    // click lands on it. The typed digits still have to reach the field.
    const auto page = open(*engine, R"page(<title>Dates</title><body style="margin: 0">
<style>::-webkit-calendar-picker-indicator { display: block; position: fixed; inset: 0; width: auto;
height: auto; opacity: 0 }</style>
<input type=date onchange="zub.outlet(value)" style="width: 180px; height: 40px">)page");
    EXPECT_TRUE(eventually([&] { return page->title == "Dates"; }));
    click(*page, 15, 20);
    for (const char c : std::string_view("12 24 2026"))
        for (const KeyEvent event : {KeyEvent::down, KeyEvent::character, KeyEvent::up})
            page->page->SendKeyEvent(event, juce::KeyPress(c, 0, (juce::juce_wchar)c));
    // The year is typed digit by digit, and an unfinished one may already make a valid date and a
    // change event, so only the last message counts.
    EXPECT_TRUE(eventually([&] {
        return page->messages.ends_with(R"(zub_outlet_call["2026-12-24"])");
    })) << page->messages;
}

// The engine's own panels and menus open where nobody sees them, and take all that is typed.
TEST_F(Chromium, OpensNothingOfItsOwnWhereAPageStopsClicks) {
    const auto engine = start(true);
    const auto page = open(*engine, R"page(<title>Colors</title><style>
body { margin: 0 } input, p { position: fixed; margin: 0; top: 0; width: 50px; height: 90px }</style>
<div onclick="event.stopPropagation()" oncontextmenu="event.stopImmediatePropagation()">
<input type=color value="#ff0000">
<p style="left: 50px" onclick="field.click()"><p style="left: 100px" onclick="field.showPicker()">
<p style="left: 150px" onclick="zub.outlet(1)"></div>
<input type=color id=field value="#00ff00" style="left: 300px">)page");
    EXPECT_TRUE(eventually([&] { return page->title == "Colors" && page->pictureWidth() == 200; }));
    // Unlike the fixture's click, this one takes the button and sends neither focus nor a move. It
    // clears the messages first, so each check sees those of its own click.
    const auto click = [&](int x, Modifier button) {
        page->messages.clear();
        page->page->SendMouseClickEvent(x, 50, button, button, false, 1);
        page->page->SendMouseClickEvent(x, 50, 0, button, true, 1);
    };
    // At 25 the field itself is clicked; at 75 and 125 a script opens the one that lies outside
    // the view at 300, hence its green. The last row shows that clicks still reach the page after
    // all of these.
    const struct {
        int x;
        const char* message;
    } clicks[] = {{25, R"(zub_color["#ff0000"])"},
                  {75, R"(zub_color["#00ff00"])"},
                  {125, R"(zub_color["#00ff00"])"},
                  {175, "zub_outlet_call[1]"}};
    for (const auto& [x, message] : clicks) {
        // The right click goes first: a menu opened by it would take the left click that follows.
        click(x, RIGHT_BUTTON);
        click(x, LEFT_BUTTON);
        EXPECT_TRUE(eventually([&] { return page->messages == message; }))
            << x << " " << page->messages;
    }
}

TEST_F(Chromium, AsksAndIsAnswered) {
    const auto engine = start(false);
    const auto page = open(*engine, R"(<script>
setTimeout(() => {
    alert('Careful');
    document.title = confirm('Sure?') + prompt('Who?', 'me');
    open('http://localhost:1/elsewhere');
});</script>)");
    // This is confirm's true joined with prompt's "typed", which replaces the suggested 'me'. The
    // title can be set only after the alert before it was answered as well.
    EXPECT_TRUE(eventually([&] { return page->title == "truetyped"; })) << page->title;
    EXPECT_TRUE(eventually([&] { return page->popup == "http://localhost:1/elsewhere"; }));
    EXPECT_EQ(page->address, address("page.html"));
}

// It may go on asking for as long as it likes.
TEST_F(Chromium, LeavesAPageThatAsksWithoutEnd) {
    const auto engine = start(true);
    write("next.html", "<title>Next</title>");
    const auto page = open(*engine, "<title>Asks</title><script>setTimeout(() => { for (;;) "
                                    "alert('again') }, 100)</script>");
    // The page waits 100 milliseconds before its first question, which leaves time to set this
    // after open() returned.
    page->answers = false;
    const std::string question = address("page.html") + ": again";
    EXPECT_TRUE(eventually([&] { return page->asked == question; })) << page->asked;
    page->page->LoadURL(address("next.html"));
    EXPECT_TRUE(eventually([&] { return page->title == "Next"; }));
    // Leaving the page has to close its dialog as well, and OnJSDialogClosed then empties the
    // text.
    EXPECT_EQ(page->asked, "");
    page->page->LoadURL(address("page.html"));
    EXPECT_TRUE(eventually([&] { return page->asked == question; }));
    // Closing has to work while the question is still open. Afterwards only the page that opens
    // windows is left, which targets() doesn't count.
    page->page->Close();
    EXPECT_TRUE(eventually([&] { return targets(*engine) == 0; }));
}

TEST_F(Chromium, TellsOfPagesThatComeBack) {
    const auto engine = start(true);
    write("next.html", "<title>Next</title>");
    const auto page = open(*engine, "<title>First</title>");
    EXPECT_TRUE(eventually([&] { return page->title == "First" && page->status == 200; }));
    page->page->LoadURL(address("next.html"));
    EXPECT_TRUE(eventually([&] { return page->title == "Next" && page->page->CanGoBack(); }));
    page->loads.clear();
    page->page->GoBack();
    // Going back has to report a start and an end like any other load, whether or not the engine
    // fetches the page again.
    EXPECT_TRUE(eventually([&] { return page->title == "First" && page->loads == "start end "; }))
        << page->title << ", " << page->loads;

    // A load that fails has the address that was asked for.
    const std::string nowhere = "http://127.0.0.1:48399/nowhere";
    page->page->LoadURL(nowhere);
    EXPECT_TRUE(eventually([&] { return page->address == nowhere; })) << page->address;
}

// What the engine would ask the user for, in windows that nobody sees.
TEST_F(Chromium, GivesCameraAndMicrophoneToPagesOfThisMachineOnly) {
    // The title lists the five rights in order and then the types of two functions, which pages
    // are not to find. It is set after print(), so a print dialog that held up the page would keep
    // the title from coming.
    const std::string asks = R"(<script>
const rights = ['camera', 'microphone', 'geolocation', 'notifications', 'midi'];
Promise.all(rights.map(name => navigator.permissions.query({ name }))).then(all => {
    print();
    document.title = all.map(each => each.state).join(' ') + ' ' + typeof showOpenFilePicker +
        ' ' + typeof Element.prototype.requestPointerLock;
});</script>)";
    const std::map<std::string, std::string> pages = {
        {"/asks", asks}, {"/in", "401"}, {"/file", "attachment"}};
    const Server web(pages, stranger()), machine(pages, "127.0.0.2");
    const auto engine = start(true);
    const auto page = open(*engine, asks);
    const std::string allowed = "granted granted denied denied denied undefined undefined",
                      denied = "denied denied denied denied denied undefined undefined";
    EXPECT_TRUE(eventually([&] { return page->title == allowed; })) << page->title;
    // The next page is expected to give the same title, so the old one has to go first. The page
    // after that gives another one and needs no clearing.
    page->title.clear();
    page->page->LoadURL(machine.url("/asks"));
    EXPECT_TRUE(eventually([&] { return page->title == allowed; })) << page->title;
    page->page->LoadURL(web.url("/asks"));
    EXPECT_TRUE(eventually([&] { return page->title == denied; })) << page->title;
    page->page->LoadURL(web.url("/in"));
    EXPECT_TRUE(eventually([&] { return page->status == 401; })) << page->status;
    page->page->LoadURL(web.url("/file"));
    EXPECT_TRUE(eventually([&] { return page->download == web.url("/file"); })) << page->download;
}

TEST_F(Chromium, KeepsNoPageThatNobodySees) {
    const auto engine = start(true);
    write("next.html", "<title>Next</title>");
    const auto page = open(*engine, R"(<title>Link</title><body style="margin: 0">
<a href="next.html" style="position: fixed; inset: 0">next</a><script>
const link = document.querySelector('a'), quiet = event => event.stopPropagation();
onkeydown = () => { link.onclick = link.onauxclick = quiet; document.title = 'Quiet' }</script>)");
    EXPECT_TRUE(eventually([&] { return page->title == "Link" && page->pictureWidth() == 200; }));
    // These are the clicks with which a browser opens a link in a new tab or window. Here each has
    // to be reported as a popup instead, even where the page stops the event on its way.
    const struct {
        Modifier button;
        int held;
        bool isQuiet; // the page lets no other script see the click
    } clicks[] = {{MIDDLE_BUTTON, 0, false},
                  {LEFT_BUTTON, CONTROL_DOWN, false},
                  {LEFT_BUTTON, SHIFT_DOWN, false},
                  {MIDDLE_BUTTON, 0, true},
                  {LEFT_BUTTON, SHIFT_DOWN, true}};
    for (const auto& [button, held, isQuiet] : clicks) {
        if (isQuiet) {
            // Going back brings the page with its first title and without the quiet handlers, so
            // the key is pressed anew in every quiet round.
            page->page->SendKeyEvent(KeyEvent::down, juce::KeyPress('a', 0, 'a'));
            EXPECT_TRUE(eventually([&] { return page->title == "Quiet"; }));
        }
        page->popup.clear();
        // The press carries the held key together with the button, such as CONTROL_DOWN with
        // LEFT_BUTTON, and the release only the held key.
        page->page->SendMouseClickEvent(50, 50, held | button, button, false, 1);
        page->page->SendMouseClickEvent(50, 50, held, button, true, 1);
        EXPECT_TRUE(eventually([&] { return page->popup == address("next.html"); }));
        page->page->LoadURL(page->popup); // as the box does
        EXPECT_TRUE(eventually([&] { return page->title == "Next"; }));
        page->page->GoBack();
        EXPECT_TRUE(eventually([&] { return page->title == "Link"; }));
        // The page itself is the one that may remain. A higher number would mean that the click
        // left a second page behind.
        EXPECT_TRUE(eventually([&] { return targets(*engine) == 1; }));
    }
    // The next page gets the window that belongs to it.
    const auto other = open(*engine, R"(<body style="background: #f00">)");
    EXPECT_TRUE(eventually([&] { return other->pixel(5, 90) == juce::Colours::red; }));
}

TEST_F(Chromium, ObeysNoServerThatAPictureComesFrom) {
    const Server web({{"/picture", "302 zub:quitnow"}}, stranger());
    const auto engine = start(true);
    const auto page = open(*engine, "<img src=\"" + web.url("/picture") + "\">");
    // The picture's server redirects to an address that would speak to the program. It is
    // reported, but as refused.
    EXPECT_TRUE(eventually([&] { return page->links == "zub:quitnow refused"; })) << page->links;
}

TEST_F(Chromium, TellsOfLoadsOnlyWhenADocumentCame) {
    const auto engine = start(false);
    const auto page = open(*engine, R"(<title>One</title><script>
onload = () => setTimeout(() => {
    history.pushState({}, '', '#there');
    setTimeout(() => document.title = 'Two', 50);
}, 50);</script>)");
    EXPECT_TRUE(eventually([&] { return page->title == "Two"; }));
    EXPECT_EQ(page->address, address("page.html#there"));
    // pushState changed the address without a new document, so the one load stays the only one.
    // The title came 50 milliseconds after that change, which gave a wrong report time to arrive.
    EXPECT_EQ(page->loads, "start end ");
}

TEST_F(Chromium, GoesOnAfterAPageCrashed) {
    const auto engine = start(true);
    const auto page = open(*engine, "<title>One</title>");
    const auto other = open(*engine, "<title>Two</title>");
    // Both pages use the same file, and the second open() may replace it before the first page has
    // read it. The first title may therefore be either of the two.
    EXPECT_TRUE(eventually([&] { return page->title != "" && other->title == "Two"; }));
    page->page->LoadURL("chrome://crash");
    EXPECT_TRUE(eventually([&] { return page->ended == (int)Termination::crashed; }));
    // The crash of one page must not be reported to the other.
    EXPECT_EQ(other->ended, -1);
    page->title.clear();
    page->page->Reload();
    // The reload goes to page.html and not to the address that crashed. The title is "Two" because
    // the second open() rewrote that file.
    EXPECT_TRUE(eventually([&] { return page->title == "Two"; })); // what was there before
    write("next.html", "<title>Three</title>");
    page->page->LoadURL(address("next.html"));
    EXPECT_TRUE(eventually([&] { return page->title == "Three"; }));
    // The one that opens windows, too.
    page->title.clear();
    page->ended = -1;
    // This ends the renderers of all pages at once, and processes() keeps it to browsers that were
    // started with this test's folder.
    for (const pid_t each : processes("--type=renderer"))
        kill(each, SIGKILL);
    EXPECT_TRUE(eventually([&] { return page->ended == (int)Termination::killed; }));
    page->page->Reload();
    EXPECT_TRUE(eventually([&] { return page->title == "Three"; }));
}

TEST_F(Chromium, TellsOfAPageThatHangs) {
    const auto engine = start(true);
    const auto page = open(*engine, "<title>One</title>");
    EXPECT_TRUE(eventually([&] { return page->title == "One"; }));
    // The sign of life that is awaited then was asked for before.
    const auto rested = juce::Time::getMillisecondCounter() + 500;
    // The wait goes through eventually() so that the engine's messages are handled meanwhile.
    EXPECT_TRUE(eventually([=] { return juce::Time::getMillisecondCounter() > rested; }));
    page->page->ExecuteJavaScript("document.title");
    // The script never returns, so the page can't answer any more. The engine has to notice this
    // by itself and report it.
    page->page->ExecuteJavaScript("for (;;);");
    EXPECT_TRUE(eventually([&] { return page->ended == (int)Termination::unresponsive; }));
    // The new title shows that the reload brought a fresh document, not the old one set free.
    write("page.html", "<title>Two</title>");
    page->page->Reload();
    EXPECT_TRUE(eventually([&] { return page->title == "Two"; }));
}

// A patch may delete the box that it hears.
TEST_F(Chromium, LosesItsBoxAtAnyTime) {
    write("page.html", R"(<title>Page</title><iframe src="zubmessage:from/frame"></iframe>
<script>zub.outlet(7)</script>)");
    set_engine(start(true));
    _jpatcher* const p = new_patcher();
    // Most of these are looked for in what the box sends. "loading" is for a box that goes after a
    // short while, at whatever point its load has reached.
    for (const std::string moment :
         {"onloadstart", "url", "title", "int 7", "zubmessage", "onloadend", "loading"}) {
        SCOPED_TRACE(moment);
        _jbox* box = new_box(p, "jweb",
                             (R"({"id": "page", "url": ")" + address("page.html") + "\"}").c_str());
        ASSERT_NE(box, nullptr);
        receiver* const listener = receiver_new("out");
        outlet_add(outlet_nth(box, 0), listener);
        // The box is deleted while it is still sending from its own outlet. std::exchange empties
        // the pointer before object_free runs, so a message sent during the deletion can't free
        // the same box twice.
        receiver_react(listener, [&] {
            if (::heard().find(moment) != std::string::npos)
                object_free(std::exchange(box, nullptr));
        });
        // Two views show the same box, so its deletion has to be taken by both. They are freed
        // only after the box is gone.
        _patcherview* const first = show(p);
        _patcherview* const second = show(p);
        if (moment == "loading") {
            handle_messages(30);
            object_free(std::exchange(box, nullptr));
        }
        EXPECT_TRUE(eventually([&] { return !box; }));
        object_free(first);
        object_free(second);
    }
    // Reports that are still on their way for deleted boxes get time to arrive while the engine
    // exists. Then the engine is given up, before the fixture and the folder with its profile go.
    handle_messages(100);
    set_engine(nullptr);
    EXPECT_EQ(posted(), "");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
