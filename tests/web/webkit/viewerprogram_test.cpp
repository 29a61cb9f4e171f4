// The program that shows pages with WebKit, asked without ours: what it tells of each page, as it
// stands in viewer/.
//
//     tell 1 load MACHINE/titled
//       1 address http://...     its events, sorted, as the engine has no order of its own
//
// MACHINE and WEB are servers, the second one a stranger's. Of how many parts have come, only the
// last is told.
#include "tests/support/folder.h"
#include "tests/support/stored.h"
#include "tests/support/texts.h"
#include "tests/support/toldstory.h"
#include "tests/ui/support/display.h"
#include "tests/web/support/server.h"
#include "web/PipedProgram.h"

#include <gtest/gtest.h>
#include <juce_gui_extra/juce_gui_extra.h>

#include <X11/extensions/shape.h>

#include <csignal>
#include <deque>
#undef KeyPress

namespace {

// What the two servers hand out, by path. WEB and FILE inside a page are filled in for MACHINE and
// for the copies on disk, while the stranger's server gets the texts as they stand here. The
// address of MACHINE is not known until its pages are fixed, so those that need it take it from
// behind the "#". Many scripts act 50 milliseconds late, which sets what they do apart from the
// loading of the page.
const std::map<std::string, std::string> s_pages = {
    {"/titled", "<title>Titled</title><img src=/there><img src=/missing>"},
    {"/there", "some text"},
    {"/untitled", "text"},
    {"/to-titled", "302 /titled"},
    {"/to-link", "302 zub:from/server"},
    {"/go", "302"},
    {"/401", "401"},
    {"/file.bin", "attachment"},
    {"/renamed", "<title>First</title><script>setTimeout(() => document.title = 'Second', 50)"
                 "</script>"},
    {"/moves", "<title>Moves</title><script>setTimeout(() => history.pushState(0, '', '/moved'), "
               "50)</script>"},
    {"/links", "<title>Links</title><iframe src='zubmessage:a/b'></iframe>"
               "<iframe src='zub:from/page'></iframe>"},
    {"/mixed", "<title>Mixed</title><iframe src='WEB/untitled'></iframe><script>"
               "setTimeout(() => location = 'zub:from/mixed', 300)</script>"},
    {"/opens",
     "<title>Opens</title><body style='height: 100vh' onclick=\"window.open('/titled')\">"},
    {"/opens-link", "<title>Opens</title><body style='height: 100vh' "
                    "onclick=\"window.open('zubmessage:opened')\">"},
    {"/opens-file",
     "<title>Opens</title><body style='height: 100vh' onclick=\"window.open('FILE/page.html')\">"},
    {"/to-file", "<title>To a file</title><script>setTimeout(() => { location = 'FILE/page.html';"
                 "if (location.protocol != 'file:') setTimeout(() => document.title = 'stays', 50)"
                 "}, 50)</script>"},
    // Frames from MACHINE, for "/framed#MACHINE", by both names of the machine.
    {"/framed",
     R"(<title>Framed</title><body><script>for (const host of ['127.0.0.1', 'localhost']) {
    const frame = document.createElement('iframe');
    frame.src = location.hash.slice(1).replace('127.0.0.1', host) + '/noted';
    document.body.appendChild(frame);
}</script>)"},
    {"/noted",
     "<script>document.write(`<iframe src='zubmessage:from/${location.hostname}'></iframe>`)"
     "</script>"},
    {"/leads", "<title>Leads</title><script>"
               "setTimeout(() => { location = location.hash.slice(1) }, 50)</script>"},
    {"/prints", "<title>Prints</title><script>"
                "setTimeout(() => { print(); document.title = 'goes on' }, 50)</script>"},
    {"/copies", R"(<title>Copies</title><body style="margin: 0"><a href="/titled"
style="position: absolute; top: 0; font-size: 60px">titled</a><textarea
style="position: absolute; top: 150px; width: 200px; height: 100px"
oninput="document.title = 'has ' + value"></textarea>)"},
    {"/asks", "<title>Asks</title><script>setTimeout(alert, 50)</script>"},
    {"/keeps", "<title>Keeps</title><body style='height: 100vh' onbeforeunload=\"return 'stay'\" "
               "onclick=\"document.title = 'clicked'\">"},
    {"/never", "never"},
    {"/steps", "<title>Steps</title><body style='height: 100vh' "
               "onclick=\"history.pushState(0, '', '/step')\">"},
    {"/reads", "<title>Reads</title><script>const other = new XMLHttpRequest();"
               "try { other.open('GET', 'page.html', false); other.send();"
               "document.title = 'has ' + other.responseText.length"
               "} catch { document.title = 'refused' }</script>"},
    {"/pictures", R"(<title>Pictures</title><body style="margin: 0"><a href="/titled"><img
style="position: absolute; top: 0; width: 300px; height: 100px"
src="data:image/gif;base64,R0lGODlhAQABAAAAACwAAAAAAQABAAA="></a><textarea
style="position: absolute; top: 170px; width: 200px; height: 100px"
oninput="document.title = 'has ' + value; value = ''"></textarea>)"},
    {"/fields", R"(<title>Fields</title><textarea id=a>lines</textarea><input id=b type=checkbox>
<input id=c type=email value=a@b><input id=d disabled value=word><textarea id=e readonly>lines</textarea>
<script>
const pause = () => new Promise(done => setTimeout(done, 50));
setTimeout(async () => {
    for (const id of ['a', 'b', 'c', 'd', 'e']) {
        const field = document.getElementById(id);
        field.focus();
        if (field.select) field.select();
        await pause();
        field.blur();
        await pause();
    }
    document.title = 'all seen';
}, 50);
</script>)"},
    {"/where", "<title>Where</title><script>navigator.geolocation.getCurrentPosition("
               "() => document.title = 'here', e => document.title = 'error ' + e.code)</script>"},
    {"/selects", R"(<title>Selects</title><input id=field value=word><input id=fixed readonly
value=word><input id=secret type=password value=word><p id=text>some text</p>
<p id=own contenteditable>own text</p><script>
const pause = () => new Promise(done => setTimeout(done, 50));
setTimeout(async () => {
    for (const field of [field_, fixed_, secret_]) {
        field.focus(); field.select(); await pause();
        field.setSelectionRange(1, 1); await pause();
        field.blur(); await pause();
    }
    for (const part of [text_, own_]) {
        getSelection().selectAllChildren(part); await pause();
        getSelection().collapseToStart(); await pause();
    }
    document.title = 'selected';
}, 50);
const [field_, fixed_, secret_, text_, own_] =
    ['field', 'fixed', 'secret', 'text', 'own'].map(id => document.getElementById(id));
</script>)"},
};

// Keeps what the program says and the windows it draws in, for one story per run. Events reach it
// on the message thread, so they are taken in only while messages are handled.
class ViewerProgram : public testing::TestWithParam<const char*>, public TestFolder {
protected:
    void listen(std::string event) {
        // The number of the window differs from run to run, so it is used here and cut off: "1
        // window 4194310" embeds window 4194310 and is noted as "1 window".
        if (const size_t at = event.find(" window "); at != std::string::npos) {
            const auto id = std::stoul(event.substr(at + strlen(" window ")));
            // Kept in the order of arrival, by which "seen" finds them.
            plugs.push_back(id);
            auto& page = pages.emplace_back(std::make_unique<juce::XEmbedComponent>(id));
            page->setBounds(0, 0, 400, 300);
            window->addAndMakeVisible(*page); // or scripts would wait
            event.resize(at + strlen(" window"));
        }
        // Reports noted earlier in this step are dropped for the new one, whichever page they are
        // of, as how many come depends on timing.
        if (event.find(" resources ") != std::string::npos)
            std::erase_if(events, [](const std::string& each) {
                return each.find(" resources ") != std::string::npos;
            });
        events.push_back(event);
    }

    std::vector<std::string> events; // since the last step
    std::unique_ptr<juce::Component> window;
    std::vector<std::unique_ptr<juce::XEmbedComponent>> pages;
    std::vector<Window> plugs; // in which they are drawn
};

// Which parts are seen of the window around that one, "gone" without any.
std::string visible_around(Window plug) {
    // A connection of its own, opened and closed with each look, so that it does not disturb the
    // one JUCE uses.
    Display* const server = XOpenDisplay(nullptr);
    // The window may vanish between two requests, and the handler that Xlib has by default would
    // end the process on such an error.
    XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });
    Window root = 0, around = 0, *children = nullptr;
    unsigned number = 0;
    std::string all;
    // Fails for a window that no longer exists, which leaves the text empty and so gives "gone".
    // Otherwise it finds the window around this one, whose shape is what is asked for.
    if (XQueryTree(server, plug, &root, &around, &children, &number)) {
        int count = 0, order = 0;
        XRectangle* const seen = XShapeGetRectangles(server, around, ShapeBounding, &count, &order);
        // One rectangle gives "0 0 400 300" as x, y, width and height, and further ones follow
        // after a comma. A shape without any gives "gone", too.
        for (int i = 0; i < count; ++i)
            all += (i ? ", " : "") + std::to_string(seen[i].x) + " " + std::to_string(seen[i].y) +
                   " " + std::to_string(seen[i].width) + " " + std::to_string(seen[i].height);
        XFree(seen);
        XFree(children);
    }
    XCloseDisplay(server);
    return all.empty() ? "gone" : all;
}

} // namespace

// Each name is both the end of the test's name and the file of its story, so a new story needs an
// entry here.
INSTANTIATE_TEST_SUITE_P(, ViewerProgram,
                         testing::Values("asking", "leading", "loading", "menus", "several"),
                         [](const auto& each) { return std::string(each.param); });

TEST_P(ViewerProgram, TellsOfItsPagesAsStored) {
    if (!runs_on_display())
        return;
    start_juce();
    // Without this, sending to a program that has ended would kill the test instead of failing it.
    signal(SIGPIPE, SIG_IGN); // as the program does
    const std::string file = "file://" + folder.string();
    const std::string story_file = std::string("tests/web/webkit/viewer/") + GetParam() + ".txt";
    // Started first, since the pages of the other server contain its address.
    const Server web(s_pages, stranger());
    std::map<std::string, std::string> own = s_pages;
    for (auto& [path, page] : own) {
        page = replaced(page, "WEB", web.url(""));
        page = replaced(page, "FILE", file);
        // The same pages also lie in the folder, so that they can be opened as files: "/titled"
        // becomes "titled.html".
        write(path.substr(1) + ".html", page);
    }
    write("page.html", "<title>Page</title>");
    const Server machine(own);
    const std::pair<std::string, std::string> names[] = {
        {"MACHINE", machine.url("")},
        {"WEB", web.url("")},
        {"FILE", file},
        {"FOLDER", folder.string()},
        // Machines without a network say:
        {"Name or service not known", "Temporary failure in name resolution"}};

    // What each step brings, in turn.
    std::deque<std::vector<std::string>> expected;
    // A line without a space in front opens a step, and the indented ones below it are its events,
    // less their two spaces. Empty lines are passed over. The first line with text must be a step,
    // as there is nothing yet to add an event to.
    for (const std::string& line : lines_of(read_file(story_file)))
        if (line.starts_with(" "))
            expected.back().push_back(line.substr(2));
        else if (!line.empty())
            expected.emplace_back();

    const auto all_events = [&] {
        std::vector<std::string> all = events;
        for (std::string& each : all)
            for (const auto& [name, address] : names)
                each = replaced(each, address, name);
        // Sorted after the names are put in, as they change the order. The search for the awaited
        // events relies on it.
        std::sort(all.begin(), all.end());
        return all;
    };
    bool isOver = false;
    const auto program = PipedProgram::start(
        {{WEBKITVIEWER}, {}, {}},
        [this](PipedProgram&, std::string_view text) {
            // Handed to the message thread, where the events and windows are used. The text is
            // copied first, as the view of it need not outlast this call.
            juce::MessageManager::callAsync([this, event = std::string(text)] { listen(event); });
        },
        [&] { juce::MessageManager::callAsync([&] { isOver = true; }); });
    ASSERT_TRUE(program);

    // Events can be waiting already, but none is handled before the story runs, so the window is
    // there when the first page is put into it.
    window = std::make_unique<juce::Component>();
    window->setBounds(0, 0, 400, 300);
    window->addToDesktop(0);
    window->setVisible(true);

    ToldStory story;
    // Nothing is cleared between stories, so pages opened in one are still there in the next.
    story.begin = [] {};
    story.state = [] { return ToldStory::State(); };
    story.told = [&] {
        // When the text is to be written anew, there is nothing to wait for by name, so silence
        // has to serve as the end of a step. Four seconds are given for a first event.
        if (stores_anew()) {
            wait_until([&, end = juce::Time::getMillisecondCounter() + 4000] {
                return !events.empty() || juce::Time::getMillisecondCounter() > end;
            });
            for (size_t before = 1; before;) { // until nothing more comes for a while
                before = events.size();
                handle_messages(1500);
                // Holds how many events came in the last second and a half: from 3 to 5 gives 2
                // and another round, from 5 to 5 gives 0 and ends it.
                before = events.size() - before;
            }
        } else {
            const std::vector<std::string>& awaited = expected.front();
            const auto came = [&] {
                const auto now = all_events();
                // True once the awaited events are among those that came, each as often as it is
                // stored. Others do not hinder it, but they are told as well and so show up in the
                // comparison.
                return std::includes(now.begin(), now.end(), awaited.begin(), awaited.end());
            };
            for (int i = 0; i < 6 && !wait_until(came); ++i) { // a busy machine takes its time
            }
        }
        // One entry for each step, so the story and this list move on together.
        expected.pop_front();
        std::string all;
        for (const std::string& each : all_events())
            all += each + "\n";
        // What arrives from now on belongs to the next step.
        events.clear();
        return all;
    };
    // The words are the page, the command and its text: "1", "load" and "MACHINE/titled" are sent
    // as "1 load", followed by the real address.
    story.verbs["tell"] = [&](const ToldStory::Words& w) {
        std::string text = w[2];
        for (const auto& [name, address] : names)
            text = replaced(text, name, address);
        program->send(w[0] + " " + w[1] + " " + text);
    };
    // With the mouse and the keys of the display, as xdotool takes them.
    story.verbs["hand"] = [](const ToldStory::Words& w) {
        std::string all = "xdotool";
        for (const std::string& each : w)
            all += " " + each;
        // Blocks until xdotool has ended, so the events it causes are taken in afterwards, when
        // the step is told.
        EXPECT_EQ(std::system(all.c_str()), 0);
    };
    // The menu of the right button there, until it takes keys.
    story.verbs["menu"] = [](const ToldStory::Words& w) {
        // The search waits until a menu window is visible, and the timeout ends that wait after a
        // minute, which then counts as a failure here.
        const std::string all =
            "timeout 60 xdotool mousemove " + w[0] + " " + w[1] +
            " click 3 search --sync --onlyvisible --maxdepth 1 --class zub-webkit"
            " > /dev/null";
        EXPECT_EQ(std::system(all.c_str()), 0);
    };
    // What is seen of a page's window, once it is as told.
    story.verbs["seen"] = [&](const ToldStory::Words& w) {
        // Pages count from 1 in the stories. A number without a window throws here instead of
        // reading past the end.
        const Window plug = plugs.at(std::stoul(w[0]) - 1);
        wait_until([&] { return visible_around(plug) == w[1]; });
        // Looks again and notes what is really there, so after a wait in vain the comparison shows
        // the actual shape.
        events.push_back("seen " + visible_around(plug));
    };
    story.tell(story_file);
    // The program has to outlive the whole story, whatever its pages did.
    EXPECT_FALSE(isOver);
    // The embedded windows go before the one that holds them, and both while the program that
    // draws in them still runs.
    pages.clear();
    window = nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
