// The box with pages in WebKit itself: from disk, and from a server of the test.
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/jboxview.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/receiver.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "tests/web/support/server.h"
#include "web/webkit/MyWebComponent.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/binbuf.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/typedmess.h"

#include <csignal>
#include <fstream>
#include <map>

namespace fs = std::filesystem;

namespace {

// The tests follow one pattern: write pages to the folder or start a Server, open() the box on one
// of them, send it messages with say(), and collect what leaves its outlet with until(). Output
// arrives as lines that begin with "out: ", and until() takes it out of the receiver, so each call
// sees what came since the one before.
class WebKit : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        // By default, writing to a pipe or socket whose other end is gone ends the process, and
        // some tests kill the processes behind a page.
        signal(SIGPIPE, SIG_IGN); // as the program does
        webkit_setviewer(WEBKITVIEWER);
        p = new_patcher();
    }
    void TearDown() override {
        // The window goes first, while the canvas that it shows still exists. What the receiver
        // still holds is thrown away at the end, so that the next test starts with nothing heard.
        window.reset();
        ViewTest::TearDown();
        ::heard();
    }

    // Shows the box in a window that fills the upper left of the display.
    void open(const std::string& attributes) {
        // The attributes are pasted in after a comma and before the closing brace, so they must
        // hold at least one pair and end without a comma.
        box = new_box(
            p, "rudi",
            (R"({"id": "page", "patching_rect": [10, 10, 300, 200], )" + attributes + "}").c_str());
        // This leaves open() but not the test that called it.
        ASSERT_NE(box, nullptr);
        outlet_add(outlet_nth(box, 0), receiver_new("out"));
        view = show(p, 400, 300);
        window = std::make_unique<juce::Component>();
        window->setBounds(0, 0, 400, 300);
        window->addAndMakeVisible(view->canvas);
        // Without style flags the window gets no title bar, so its contents begin at its upper
        // left corner. Clicks given in places of the display rely on that.
        window->addToDesktop(0);
        window->setVisible(true);
        pass_time(500);
    }
    void say(const char* selector, const std::string& text = {}) {
        atom value;
        atom_setsym(&value, gensym(text.c_str()));
        // The number of arguments is 0 or 1: with an empty text the message goes out bare, as
        // "reload" and "back" need it.
        object_method_typed(box, gensym(selector), !text.empty(), &value, nullptr);
    }
    std::string address(const std::string& name) const {
        return "file://" + (folder / name).string();
    }
    // What came out until all these lines had: a busy machine takes its time.
    std::string until(const std::vector<std::string>& lines) {
        // The line break in front lets the first line match the same pattern as the others, a
        // whole line between two breaks. It is cut off again in the end.
        std::string all = "\n";
        const auto came = [&] {
            const std::string more = ::heard();
            all += more.empty() ? "" : more + '\n';
            return std::all_of(lines.begin(), lines.end(), [&](const std::string& each) {
                return all.find("\nout: " + each + '\n') != std::string::npos;
            });
        };
        // After five waits in vain it gives up without a failure and returns what there is, so
        // callers have to check the result.
        for (int i = 0; i < 5 && !wait_until(came); ++i) {
        }
        handle_messages(200); // nothing comes twice
        came();
        return all.substr(1);
    }

    _jpatcher* p = nullptr;
    _jbox* box = nullptr;
    _patcherview* view = nullptr;
    std::unique_ptr<juce::Component> window;
};

// With the mouse and the keyboard of the display.
void do_by_hand(const std::string& what) {
    // A failing xdotool is reported here, rather than as a page that didn't react.
    EXPECT_EQ(std::system(("xdotool " + what).c_str()), 0);
    handle_messages(50);
}

} // namespace

TEST_F(WebKit, TellsOfEachPageOnce) {
    if (!runs_on_display())
        return;
    const Server server(
        {{"/to", "302 /moved"}, {"/moved", "<title>Moved</title>"}, {"/untitled", "hello"}});
    write("next.html", "<title>Next</title>");
    write("script.html", "<script>document.title = ZubScript.exec(1)</script>");
    write("first.html", R"(<title>First</title><img src="there.svg"><img src="missing.png">
<a href="next.html" target="_blank" style="position: absolute; left: 0; top: 50px; font-size: 50px">next</a>
<iframe src="zubmessage:note/a%20b/5/c%2Fd%2Be" style="display: none"></iframe>)");
    write("there.svg", R"(<svg xmlns="http://www.w3.org/2000/svg"/>)");
    open(R"("res_report": 1, "url": ")" + address("first.html") + '"');
    // The address of the frame is split at its slashes before the escapes are resolved. So a%20b
    // becomes one argument with a space, and c%2Fd%2Be becomes c/d+e without being split.
    const std::vector<std::string> lines = {"resource 3 2 1", "zubmessage note a b 5 c/d+e",
                                            "title First", "url " + address("first.html")};
    const std::string all = until(lines);
    // The first and the last place of a line are the same if it came once.
    for (const std::string& line : lines)
        EXPECT_EQ(all.find(line), all.rfind(line)) << line << " in\n" << all;
    // From here on the output is compared as a whole, and reports on resources would get in
    // between.
    object_attr_setlong(box, "res_report"_sym, 0);

    // The box begins at 10, 10 and the link 50 pixels down in the page, thus at about 60 on the
    // display. The large letters reach past 90.
    do_by_hand("mousemove 30 90 click 1"); // a link that wants a window of its own
    EXPECT_EQ(until({"url " + address("next.html")}),
              "out: title Next\nout: url " + address("next.html") + '\n');

    // A redirected page is reported under the address where it ended, and one without a title has
    // its address for a title. The last row differs from the one before by the fragment alone, and
    // is still reported in full.
    const struct {
        std::string url, title, reported;
    } cases[] = {
        {server.url("/to"), "Moved", server.url("/moved")},
        {server.url("/untitled"), server.url("/untitled"), server.url("/untitled")},
        {address("script.html"), "A String", address("script.html")},
        {address("next.html"), "Next", address("next.html")},
        {address("next.html") + "#part", "Next", address("next.html") + "#part"},
    };
    for (const auto& c : cases) {
        say("read", c.url);
        // Comparing the whole output also fixes the order, title before address, and leaves no
        // room for a second report.
        EXPECT_EQ(until({"url " + c.reported}),
                  "out: title " + c.title + "\nout: url " + c.reported + '\n');
    }

    binbuf* const reports = binbuf_new(); // what goes into a collective
    object_method(box, "fileusage"_sym, reports);
    EXPECT_NE(describe(atoms_of(reports)).find("next.html"), std::string::npos);
    object_free(reports);

    // Not all of this page comes from here.
    write("foreign.html", R"(<title>Foreign</title><iframe src="http://nowhere.invalid/"></iframe>
<script>setTimeout(() => { location = 'zub:quitnow' }, 300)</script>)");
    // Names that end in .invalid never resolve, so the frame stays empty. That the page asks for
    // it is enough to refuse the command.
    say("read", address("foreign.html"));
    std::string refusal;
    // posted() hands out each text once, so the pieces are gathered here.
    EXPECT_TRUE(wait_until([&] { return !(refusal += posted()).empty(); }));
    EXPECT_EQ(refusal, "a page of another site may not command the program: zub:quitnow");
    ::heard();
    // This puts a known page in place before the failure below.
    say("read", address("next.html") + "#part");
    until({"url " + address("next.html") + "#part"});

    // What was there before a failure is still there.
    say("read", address("gone.html"));
    const std::string error = "error Error opening file " + (folder / "gone.html").string() +
                              ": No such file or directory";
    // The error comes alone, without a title or an address, and the attribute still names the
    // earlier page.
    EXPECT_EQ(until({error}), "out: " + error + '\n');
    EXPECT_EQ(object_attr_getsym(box, "url"_sym)->name, address("next.html") + "#part");
}

TEST_F(WebKit, FindsOneMatchAfterTheOther) {
    if (!runs_on_display())
        return;
    // The page puts the selected text and the id of its paragraph into its title. "match2" thus
    // tells both which match was found and how it is spelled there.
    write("find.html", R"(<title>Find</title><p id="1">Match<p id="2">match<p id="3">match
<script>document.onselectionchange = () => {
    const found = getSelection();
    if (String(found)) document.title = found + found.anchorNode.parentNode.id;
}</script>)");
    open(R"("url": ")" + address("find.html") + '"');
    until({"title Find"});
    MyWebComponent* page = nullptr;
    object_method(view, "getcontainedcomponent"_sym, box, &page);
    // Case doesn't matter, and the search goes round: backward from Match1 it comes to match3. The
    // last two rows change the text between two searches.
    const struct {
        bool next;
        const char *text, *found;
    } cases[] = {{true, "match", "Match1"},  {true, "match", "match2"},  {true, "match", "match3"},
                 {false, "match", "match2"}, {false, "match", "Match1"}, {false, "match", "match3"},
                 {true, "mat", "Mat1"},      {false, "atch", "atch3"}};
    for (const auto& c : cases) {
        c.next ? page->searchNext(c.text) : page->searchPrev(c.text);
        const std::string line = std::string("title ") + c.found;
        EXPECT_NE(until({line}).find(line), std::string::npos) << line;
    }
    // The next search after the bar has closed begins anew.
    for (const char* found : {"title Match1", "title match2", "title Match1"}) {
        page->searchNext("MATCH");
        EXPECT_NE(until({found}).find(found), std::string::npos) << found;
        // The character after "title " is a small m in the second round alone. The search is ended
        // there, so the third one finds Match1 again and not match3.
        if (found[6] == 'm')
            object_method(box, "finddoneclicked"_sym);
    }
}

// Also within another patcher, whose boxes couldn't be reached below the page.
TEST_F(WebKit, HidesWhileItsWindowIsEdited) {
    // The box with the page sits in the patcher inside the holder, so its component has to be
    // asked for from the inner view.
    _jbox* const holder = new_box(p, "bpatcher", R"({"id": "holder", "embed": 1,
"patching_rect": [10, 10, 300, 200], "patcher": {"boxes": [{"box": {"zubclass": "rudi",
"id": "page", "patching_rect": [0, 0, 200, 100]}}]}})");
    view = show(p);
    auto* const inner = (_patcherview*)jboxview_find_containedview(holder, view);
    ASSERT_NE(inner, nullptr);
    MyWebComponent* page = nullptr;
    object_method(inner, "getcontainedcomponent"_sym,
                  jpatcher_getboxfromid(inner->patcher, "page"_sym), &page);
    ASSERT_NE(page, nullptr);
    for (const bool locked : {false, true, false}) {
        // The lock is set on the outer view, yet the page inside the holder has to follow, both
        // when it is locked and when it is unlocked again.
        object_attr_setchar(view, "locked"_sym, locked);
        EXPECT_EQ(page->isVisible(), locked);
    }
}

TEST_F(WebKit, IsCutOffOnlyWhereThereIsNoRoom) {
    if (!runs_on_display())
        return;
    // The title tells how far down in the page the mouse was pressed, and the red shows from
    // outside where the page is drawn.
    write("click.html",
          R"(<title>Click</title><body style="margin: 0; height: 100vh; background: #f00"
onmousedown="document.title = 'at ' + event.clientY">)");
    open(R"("url": ")" + address("click.html") + '"');
    until({"title Click"});
    // As when a bar above the patcher comes and goes: what is around the canvas moves, and then
    // gets its size.
    juce::Component around;
    window->addAndMakeVisible(around);
    // With a height of 100, the surroundings cut off the box, which reaches from 10 to 210 in the
    // patcher.
    around.setBounds(0, 100, 400, 100);
    around.addAndMakeVisible(view->canvas);
    handle_messages(200);
    // Moving and resizing are two steps on purpose: after the first there is still no room for the
    // whole box, and the page must grow with the second.
    around.setTopLeftPosition(0, 0);
    around.setSize(400, 300);
    // At 180 nothing of the page could show while the surroundings ended at 100, so red there
    // means that the page has grown. The wait gives it time to be drawn.
    EXPECT_TRUE(wait_until([&] {
        return juce::createSnapshotOfNativeWindow(window->getWindowHandle()).getPixelAt(50, 180) ==
               juce::Colours::red;
    }));
    const auto place = window->getScreenPosition();
    do_by_hand("mousemove " + std::to_string(place.x + 50) + " " + std::to_string(place.y + 180) +
               " click 1");
    // The click at 180 is 170 in the page, as the box begins at 10. Another number would mean that
    // the page is drawn in one place and takes the mouse in another.
    EXPECT_NE(until({"title at 170"}).find("title at 170"), std::string::npos);
    // The canvas has to leave the surroundings before these go at the end of the function.
    window->addAndMakeVisible(view->canvas);
}

TEST_F(WebKit, GoesBackAndForward) {
    if (!runs_on_display())
        return;
    for (const char* name : {"a", "b", "c"})
        write(std::string(name) + ".html", std::string("<title>") + name + "</title>");
    open(R"("url": ")" + address("a.html") + '"');
    until({"url " + address("a.html")});
    const auto can = [&](const char* what) {
        char answer = 0;
        // The box answers by writing to the char that it gets a pointer to.
        object_method(box, gensym(what), &answer);
        return answer != 0;
    };
    const auto go = [&](const char* how, const char* name, const char* where) {
        say(how, name);
        // The title is the first letter of the file name, as the pages were written above. Title
        // and address must come once each and in this order.
        return until({"url " + address(where)}) ==
               "out: title " + std::string(where, 1) + "\nout: url " + address(where) + '\n';
    };
    EXPECT_FALSE(can("canback"));
    // An address and a plain path, with "read" or "readfile", all end in the same kind of file
    // address. The pages seen are now a, b, c, b.
    EXPECT_TRUE(go("read", address("b.html").c_str(), "b.html"));
    EXPECT_TRUE(go("readfile", (folder / "c.html").c_str(), "c.html"));
    EXPECT_TRUE(go("read", (folder / "b.html").c_str(), "b.html"));
    EXPECT_TRUE(go("back", "", "c.html"));
    EXPECT_TRUE(go("back", "", "b.html"));
    EXPECT_TRUE(go("back", "", "a.html"));
    EXPECT_FALSE(can("canback"));
    EXPECT_TRUE(go("forward", "", "b.html"));
    EXPECT_TRUE(can("canforward"));
    // A page read anew while c lies ahead drops c, so there is no way forward afterwards.
    EXPECT_TRUE(go("read", address("a.html").c_str(), "a.html"));
    EXPECT_FALSE(can("canforward"));
    say("gethistory");
    const std::string history = ::heard();
    // The page seen last comes first. It counts three views: when the box opened, when going back,
    // and when read again.
    EXPECT_EQ(history.find("out: history " + address("a.html") + " a 3 "), 0u) << history;
    EXPECT_TRUE(history.ends_with("out: history done"));
}

// The processes below this one with that name.
static std::vector<int> processes(const std::string& name) {
    std::map<int, int> parents;
    std::vector<int> found;
    for (const auto& each : fs::directory_iterator("/proc")) {
        int process = 0, parent = 0;
        char program[64] = "", state;
        std::ifstream file(each.path() / "stat");
        std::string line;
        // The line in stat begins with the number, the name in parentheses, the state and the
        // parent's number. Entries of /proc that aren't processes have no such line and are passed
        // over.
        if (std::getline(file, line) &&
            sscanf(line.c_str(), "%d (%63[^)]) %c %d", &process, program, &state, &parent) == 4) {
            parents[process] = parent;
            // Linux keeps 15 characters of a name, so WebKitWebProcess appears as WebKitWebProces.
            // Processes in state Z have ended and merely wait to be collected by their parent.
            if (program == name.substr(0, 15) && state != 'Z')
                found.push_back(process);
        }
    }
    std::erase_if(found, [&](int each) {
        // This climbs from parent to parent until it meets this process or the top. An unknown
        // parent reads as 0, which ends the climb too, so programs of the same name started
        // elsewhere aren't counted.
        while (each > 1 && each != getpid())
            each = parents[each];
        return each != getpid();
    });
    return found;
}

TEST_F(WebKit, OutlivesItsPages) {
    if (!runs_on_display())
        return;
    write("well.html", "<title>Well</title>");
    // The endless loop starts 300 ms after loading, so the title gets out first. The 400 ms of
    // waiting below make sure that the page hangs before the next one is asked for.
    write("hangs.html",
          "<title>Hangs</title><script>setTimeout(() => { for (;;); }, 300)</script>");
    const std::string well = "out: title Well\nout: url " + address("well.html") + '\n';
    open(R"("url": ")" + address("hangs.html") + '"');
    until({"title Hangs"});
    handle_messages(400);
    say("read", address("well.html"));
    EXPECT_EQ(until({"url " + address("well.html")}), well);
    EXPECT_NE(posted().find("the page doesn't answer"), std::string::npos);

    write("asks.html",
          "<title>Asks</title><script>setTimeout(() => { for (;;) alert(1); }, 300)</script>");
    say("read", address("asks.html"));
    until({"title Asks"});
    handle_messages(400);
    // At this point the page shows one question after the other, and reloading has to get past
    // them.
    say("reload");
    EXPECT_NE(until({"title Asks"}), "");
    // Without a delay the question comes about when the title does, so the reloads below meet it
    // at changing moments.
    write("asks.html",
          "<title>Asks</title><script>setTimeout(() => { for (;;) alert(1); }, 0)</script>");
    for (int i = 0; i < 3; ++i) { // also while the question is about to come
        say("reload");
        EXPECT_NE(until({"title Asks"}), "") << i;
    }
    handle_messages(400);
    say("read", address("well.html"));
    EXPECT_EQ(until({"url " + address("well.html")}), well);

    for (const char* program : {"WebKitWebProcess", "webkitviewer"}) {
        for (const int each : processes(program))
            kill(each, SIGKILL);
        std::string told;
        // The reload waits until the box has told of the loss. Sent earlier, it could still go to
        // the process that was just killed.
        EXPECT_TRUE(wait_until([&] { return !(told += posted()).empty(); })) << program;
        say("reload");
        // The box has kept the address: a bare reload brings the page back in new processes.
        EXPECT_EQ(until({"url " + address("well.html")}), well) << told;
    }

    object_free(box); // and nothing stays behind
    // The processes end in their own time, hence the wait.
    EXPECT_TRUE(wait_until(
        [] { return processes("WebKitWebProcess").empty() && processes("webkitviewer").empty(); }));
}

// The rule about frames needs room on the disk.
TEST_F(WebKit, RefusesStrangersWhatItHasNoRuleFor) {
    if (!runs_on_display())
        return;
    const char* const kept = getenv("TMPDIR");
    // The value is copied before setenv, which may invalidate what getenv returned.
    const std::string before = kept ? kept : "";
    // Nothing here creates this folder, so what is to be stored in it can't be written.
    setenv("TMPDIR", (folder / "none").c_str(), 1);
    // One server is this machine and the other plays a stranger. The stranger's page holds a frame
    // from each, and both frames try to send a message.
    const Server machine({{"/in", "<iframe src='zubmessage:from/machine'></iframe>"}}, "127.0.0.1");
    const Server web({{"/in", "<iframe src='zubmessage:from/web'></iframe>"},
                      {"/page", "<title>Page</title><iframe src='" + machine.url("/in") +
                                    "'></iframe><iframe src='/in'></iframe>"}},
                     stranger());
    open(R"("url": ")" + web.url("/page") + '"');
    // The message from the stranger's own frame shows that frames work at all. Without it, the
    // silence of the other one would prove nothing.
    const std::string told = until({"title Page", "zubmessage from web"});
    // The environment belongs to the whole program, so it is put back before anything is checked.
    kept ? setenv("TMPDIR", before.c_str(), 1) : unsetenv("TMPDIR");
    EXPECT_NE(told.find("from web"), std::string::npos);
    EXPECT_EQ(told.find("from machine"), std::string::npos) << told;
}

TEST_F(WebKit, TakesTheKeyboardWhenClicked) {
    if (!runs_on_display())
        return;
    const WindowManager manager;
    write("type.html", R"(<title>Type</title><body style="margin: 0">
<input style="width: 200px; height: 100px" oninput="document.title = 'typed ' + value"
    onblur="document.title = 'left'"><script>
onkeydown = event => { if (event.key == 'e') event.preventDefault() }</script>)");
    open(R"("url": ")" + address("type.html") + '"');
    until({"title Type"});
    juce::TextEditor text; // as others in the patcher
    // The editor lies beyond the box, which ends at 310, 210, so a click reaches one or the other.
    text.setBounds(320, 230, 80, 70);
    window->addAndMakeVisible(text);
    const auto title = [&](const std::string& text) {
        // The line break keeps "typed ab" from matching a longer title such as "typed abd".
        return until({"title " + text}).find("title " + text + '\n') != std::string::npos;
    };
    const auto place = window->getScreenPosition();
    const auto click = [&](int x, int y) {
        do_by_hand("mousemove " + std::to_string(place.x + x) + " " + std::to_string(place.y + y) +
                   " click 1");
    };
    // This is 40, 50 in the page, well within the input field.
    click(50, 60);
    do_by_hand("type ab");
    EXPECT_TRUE(title("typed ab"));
    click(350, 280);
    EXPECT_TRUE(title("left"));
    do_by_hand("type c");
    EXPECT_TRUE(wait_until([&] { return text.getText() == "c"; }));
    click(50, 60);
    do_by_hand("type d");
    // The field still has its ab and goes on with d. The c went to the editor alone.
    EXPECT_TRUE(title("typed abd"));

    // The edit menu knows what can be done.
    const auto can = [&](const char* what) {
        char answer = 0;
        object_method(box, gensym(what), &answer);
        return answer != 0;
    };
    EXPECT_TRUE(can("canpaste"));
    // Nothing is selected yet, so there is nothing to copy.
    EXPECT_FALSE(can("cancopy"));
    object_method(box, "selectall"_sym);
    // The selection is made in the page's own process, so the answers change a little later.
    EXPECT_TRUE(wait_until([&] { return can("cancopy") && can("cancut"); }));
    object_method(box, "bcut"_sym);
    // The script sets "typed " with nothing after it, and a document's title is stripped of spaces
    // at its ends.
    EXPECT_TRUE(title("typed"));
    object_method(box, "bpaste"_sym);
    object_method(box, "bpaste"_sym);
    // The second paste goes in after the first, which gives abd twice.
    EXPECT_TRUE(title("typed abdabd"));
}

TEST_F(WebKit, KeepsNoKeysOfOthers) {
    if (!runs_on_display())
        return;
    const WindowManager manager;
    // The 1500 ms leave time to click on the editor before the question comes. The title changes
    // 100 ms ahead of it, as an alert would hold up the script.
    write("asks.html", R"(<title>Asks</title><script>
setTimeout(() => { document.title = 'asking'; setTimeout(alert, 100) }, 1500)</script>)");
    write("hangs.html", R"(<title>Hangs</title><body onmousedown="document.title = 'hanging';
setTimeout(() => { for (;;); }, 100);" style="height: 100vh">)");
    open(R"("url": ")" + address("asks.html") + '"');
    until({"title Asks"});
    struct Menus : juce::KeyListener {
        bool keyPressed(const juce::KeyPress& key, juce::Component*) override {
            saves += key == juce::KeyPress('s', juce::ModifierKeys::ctrlModifier, 0);
            // It counts ctrl+s alone but claims every key that gets to it, so that none goes
            // further.
            return true;
        }
        int saves = 0;
    } menus;
    juce::TextEditor text;
    text.setBounds(320, 230, 80, 70);
    window->addAndMakeVisible(text);
    const auto place = window->getScreenPosition();
    do_by_hand("mousemove " + std::to_string(place.x + 350) + " " + std::to_string(place.y + 280) +
               " click 1");
    until({"title asking"});
    handle_messages(500); // the question wants the keys when it shows
    do_by_hand("type a");
    EXPECT_TRUE(wait_until([&] { return text.getText() == "a"; }));
    // A page held up by its question must not be taken for one that doesn't answer, so nothing may
    // be posted in this time.
    handle_messages(4000); // a page that asks isn't one that hangs
    EXPECT_EQ(posted(), "");

    say("read", address("hangs.html"));
    until({"title Hangs"});
    window->addKeyListener(&menus);
    // The click gives the page the keyboard and also starts its endless loop, 100 ms later. The
    // wait below lasts beyond that, so the key arrives when the page can no longer handle it.
    do_by_hand("mousemove " + std::to_string(place.x + 50) + " " + std::to_string(place.y + 60) +
               " click 1");
    until({"title hanging"});
    handle_messages(200);
    do_by_hand("key ctrl+s");
    // The shortcut has to reach the window although the page holds the keyboard.
    EXPECT_TRUE(wait_until([&] { return menus.saves == 1; }));
    // The window outlives this function and keeps a plain pointer to the listener, so it has to
    // let go of it first.
    window->removeKeyListener(&menus);
    posted();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
