// The box with a page, and what pages find in it. The engine is a fake one.
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/jboxview.h"
#include "patcher/editing/undomanager.h"
#include "patcher/patcher.h"
#include "platform/desktop.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/fromjson.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/listener.h"
#include "tests/support/receiver.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/offscreenwindow.h"
#include "tests/view/support/view.h"
#include "tests/web/support/fakeengine.h"
#include "ui/colour/JColourSelector.h"
#include "view/canvas/keyspressed.h"
#include "web/chromium/CefComponent.h"
#include "web/chromium/PageQuestionComponent.h"
#include "web/chromium/ZubCefClient.h"
#include "web/pagebox.h"
#include "zub/attr.h"
#include "zub/dictobj.h"
#include "zub/eventcontext.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/typedmess.h"

using namespace chromium;

namespace {

// Drives a page box from both ends: tests send messages and attributes to the box, and call the
// page's events as an engine would. Two logs tell what came of it: engine->heard() has what the
// box asked of the engine, ::heard() what left the box through its outlet. Reading a log empties
// it, so each expectation covers just what happened since the last reading. Much of the work is
// put off, which is why handle_messages(1) stands between a cause and its check.
class WebBox : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        engine = &use_fake_engine();
        p = new_patcher();
    }
    // The base goes first, so that whatever it closes still finds the fake engine. The last call
    // drops outlet lines that a test left unread, which would otherwise turn up in the next one.
    void TearDown() override {
        ViewTest::TearDown();
        set_engine(nullptr);
        ::heard();
    }

    // The attributes are pasted into the JSON of the box, so they need their own quotes and commas
    // but no braces. The receiver is called "out", hence the "out: " before each line in
    // ::heard().
    void make(const std::string& attributes = R"("url": "http://localhost/a")") {
        box = new_box(
            p, "jweb",
            (R"({"id": "page", "patching_rect": [10, 10, 200, 100], )" + attributes + "}").c_str());
        // A failed ASSERT leaves only this helper, not the test that called it; the same goes for
        // open().
        ASSERT_NE(box, nullptr);
        listener = receiver_new("out");
        outlet_add(outlet_nth(box, 0), listener);
    }
    void open() { // shows the box and waits for its page
        view = show(p);
        handle_messages(1);
        pass_time(0);
        ASSERT_FALSE(engine->pages.empty());
        // Drops the "open ..." line, so tests that use open() begin with an empty log.
        engine->heard();
    }
    void say(const char* selector, std::vector<atom> atoms = {}) {
        object_method_typed(box, gensym(selector), (long)atoms.size(), atoms.data(), nullptr);
    }
    std::shared_ptr<PageEvents> events() { return engine->page().events(); }
    // What the page sends, as JSON; the answer to it.
    std::string send(const char* name, const char* values, Context context = 1) {
        // The values have to be a JSON array, as they are handed on as a list. Engine lines that
        // were still unread before the call come back together with the answer.
        events()->OnProcessMessageReceived(context, name, parse_json(values).list());
        return engine->heard();
    }

    FakeEngine* engine = nullptr;
    _jpatcher* p = nullptr;
    _jbox* box = nullptr;
    receiver* listener = nullptr;
    _patcherview* view = nullptr;
};

} // namespace

TEST_F(WebBox, LoadsWithTheFirstView) {
    auto* const empty = new_box(p, "rudi", R"({"id": "new"})");
    ASSERT_NE(empty, nullptr);
    // Without a patching_rect the box takes its own default size.
    EXPECT_EQ(empty->patching_rect.width, 320);
    EXPECT_EQ(empty->patching_rect.height, 240);
    make();
    handle_messages(1);
    // An address alone opens nothing, even after messages were handled: the page waits for a view.
    EXPECT_EQ(engine->heard(), "");
    view = show(p);
    handle_messages(1);
    EXPECT_EQ(engine->heard(), "open http://localhost/a");
    // A second view shows the same page as it is.
    _patcherview* const other = show(p);
    handle_messages(1);
    EXPECT_EQ(engine->heard(), "");
    say("read", {symbol_atom("http://localhost/b")});
    handle_messages(1);
    EXPECT_EQ(engine->heard(), "load http://localhost/b");
    EXPECT_EQ(object_attr_getsym(box, "url"_sym), gensym("http://localhost/b"));
    // The two frees together give one "close", so a page shown in two views is still closed just
    // once.
    object_free(other);
    object_free(box);
    EXPECT_EQ(engine->heard(), "close");
}

// A form may be half filled in, and a script may play.
TEST_F(WebBox, GoesOnWhereAnEditMakesItAnew) {
    make();
    open();
    // The client is kept across the edits, to show that the box made anew takes over this very
    // page instead of getting another.
    const auto client = std::dynamic_pointer_cast<ZubCefClient>(events());
    // The page has gone on to /b by itself, while the attribute of the box still says /a. The end
    // of the test depends on this difference.
    client->OnAddressChange("http://localhost/b", true);
    // Encapsulating moves the box into a patcher of its own, which replaces the box object. The
    // empty log below means that the page was neither closed nor opened again.
    atom self = object_atom(box);
    tell_editor(p->controller, "encapsulate"_sym, 1, &self);
    handle_messages(1);
    EXPECT_EQ(engine->heard(), "");
    EXPECT_TRUE(client->GetClientDelegate());
    jpatchercontroller_undo(p->controller);
    handle_messages(1);
    EXPECT_EQ(engine->heard(), "");
    // After an edit the old box pointer may be stale, so the box is looked up by its id each time.
    const auto now = [this] { return jpatcher_getboxfromid(p, "page"_sym); };
    ASSERT_TRUE(now());
    EXPECT_EQ(client->GetClientDelegate(), &now()->header);
    juce::Component* page = nullptr;
    object_method(view, "getcontainedcomponent"_sym, now(), &page);
    ASSERT_TRUE(page);
    // The component in the view has to show the same client too, not just the box.
    EXPECT_EQ(&((CefComponent*)page)->getClient(), client.get());

    // A page that nobody sees would play on.
    self = object_atom(now());
    jpatchercontroller_removeobjects(p->controller, 1, &self);
    // Unlike the encapsulation, a removal closes the page once messages were handled.
    handle_messages(1);
    EXPECT_EQ(engine->heard(), "close");
    jpatchercontroller_undo(p->controller);
    handle_messages(1);
    // Undo brings back the page where it last was, /b, although the attribute of the restored box
    // still reads /a.
    EXPECT_EQ(engine->heard(), "open http://localhost/b");
    EXPECT_EQ(object_attr_getsym(now(), "url"_sym), "http://localhost/a"_sym);
}

// Patchers go on while their windows are closed.
TEST_F(WebBox, LoadsLaterWhatNoViewCouldLoad) {
    make();
    open();
    // With its only view gone the box keeps its page, but has nowhere to load the next address.
    object_free(view);
    say("read", {symbol_atom("http://localhost/b")});
    handle_messages(1);
    // Whatever was logged up to here is dropped; what counts is that the new view makes up for the
    // missed load.
    engine->heard();
    view = show(p);
    handle_messages(1);
    EXPECT_EQ(engine->heard(), "load http://localhost/b");
    show(p); // which has nothing to load
    handle_messages(1);
    EXPECT_EQ(engine->heard(), "");

    // Freeing a view takes it out of the patcher's list, so asking for the first one again walks
    // through them all until none is left.
    while (void* const each = jpatcher_get_firstview(p))
        object_free(each);
    engine->heard();
    object_attr_setlong(box, "rendermode"_sym, 2);
    handle_messages(1);
    // The page of the old mode closes even without a view. Only opening in the new mode waits for
    // one, and it then uses /b, the address read last.
    EXPECT_EQ(engine->heard(), "close");
    view = show(p);
    handle_messages(1);
    EXPECT_EQ(engine->heard(), "open http://localhost/b transparent");
}

// What was typed into it would be lost.
TEST_F(WebBox, LoadsAnOnscreenPageOnceForAllItsWindows) {
    make(R"("url": "http://localhost/a", "rendermode": 1)");
    // Two views, but no window yet: in rendermode 1 a view alone doesn't open the page.
    _patcherview* const views[] = {show(p), show(p)};
    OffscreenWindow first(views[0]);
    handle_messages(1);
    EXPECT_EQ(engine->heard(), "open http://localhost/a");
    OffscreenWindow second(views[1]);
    handle_messages(1);
    EXPECT_EQ(engine->heard(), "");

    // This view has no window when the address arrives. The load happens once for the views that
    // have one, and must not be repeated when this view gets its window below.
    _patcherview* const later = show(p);
    say("read", {symbol_atom("http://localhost/b")});
    handle_messages(1);
    EXPECT_EQ(engine->heard(), "load http://localhost/b");
    OffscreenWindow third(later);
    handle_messages(1);
    EXPECT_EQ(engine->heard(), "");
}

// An onscreen page waits until one sees it, others don't.
TEST_F(WebBox, LoadsWhatWaitedForAWindowOnceItNeedsNone) {
    make(R"("url": "http://localhost/a", "rendermode": 1)");
    view = show(p);
    handle_messages(1);
    EXPECT_EQ(engine->heard(), "");
    // Mode 0 needs no window, so the view that is already there is enough to open the page.
    object_attr_setlong(box, "rendermode"_sym, 0);
    handle_messages(1);
    EXPECT_EQ(engine->heard(), "open http://localhost/a");
}

TEST_F(WebBox, IsGreyWithoutAnAddressAndShowsThePicture) {
    make(R"("bgcolor": [1, 0, 0, 1])");
    view = show(p);
    // The box covers 10, 10 to 210, 110, so this point lies inside it, near its lower edge.
    const auto pixel = [&] { return paint(view).getPixelAt(30, 95); };
    // The grey wins over the red bgcolor as long as there is no address.
    EXPECT_EQ(pixel(), juce::Colour(0xffdddddd));
    say("read", {symbol_atom("http://localhost/a")});
    handle_messages(1);
    EXPECT_EQ(pixel(), paint(view).getPixelAt(390, 290)); // the patcher: white would flash on stage
    const auto picture = std::make_shared<PagePicture>();
    // The picture has the size of the box, 200 by 100, so the red covers the tested point.
    picture->image = juce::Image(juce::Image::ARGB, 200, 100, true);
    picture->image.clear(picture->image.getBounds(), juce::Colours::red);
    events()->OnPaint(picture, {picture->image.getBounds()});
    EXPECT_EQ(pixel(), juce::Colours::red);

    // An onscreen page hides while its patcher is edited.
    object_attr_setlong(box, "rendermode"_sym, 1);
    handle_messages(1);
    juce::Component* page = nullptr;
    object_method(view, "getcontainedcomponent"_sym, box, &page);
    ASSERT_NE(page, nullptr);
    // Unlocking is what starts editing, so the component is hidden while unlocked and comes back
    // with the lock.
    patcherview_set_locked(view, 0);
    EXPECT_FALSE(page->isVisible());
    patcherview_set_locked(view, 1);
    EXPECT_TRUE(page->isVisible());
}

// As when a sidebar covers it. The page draws no further until its last picture was seen.
TEST_F(WebBox, GoesOnWhenOnlyACutOffPartChanged) {
    // Without a display the test passes unchecked, since the frames counted below need real
    // painting.
    if (!runs_on_display())
        return;
    make();
    open();
    juce::Component window;
    // The window shows 100 by 80 of the canvas. The second change begins at 150, 50 in the page,
    // which is 160, 60 in the canvas and so beyond the right edge.
    window.setBounds(0, 0, 100, 80);
    window.addAndMakeVisible(view->canvas);
    window.addToDesktop(0);
    window.setVisible(true);
    const auto picture = std::make_shared<PagePicture>();
    picture->image = juce::Image(juce::Image::ARGB, 200, 100, true);
    for (const juce::Rectangle<int> changed : {picture->image.getBounds(), {150, 50, 20, 20}}) {
        // Gives painting from the round before time to finish. A late frame counted after the
        // reset would let the check pass for the wrong change.
        handle_messages(200);
        engine->page().framesShown = 0;
        events()->OnPaint(picture, {changed});
        EXPECT_TRUE(wait_until([&] { return engine->page().framesShown > 0; }));
    }
}

TEST_F(WebBox, HidesAnOnscreenPageWhileTheWindowAroundItIsEdited) {
    _jbox* const holder = new_box(p, "bpatcher", R"({"id": "holder", "embed": 1,
"patching_rect": [10, 10, 300, 200], "patcher": {"boxes": [{"box": {"zubclass": "rudi",
"id": "page", "rendermode": 1, "patching_rect": [0, 0, 200, 100]}}]}})");
    view = show(p);
    // The page lives in the view inside the holder, so both the component and the box have to be
    // looked up in that inner view and its patcher.
    auto* const inner = (_patcherview*)jboxview_find_containedview(holder, view);
    ASSERT_NE(inner, nullptr);
    juce::Component* page = nullptr;
    object_method(inner, "getcontainedcomponent"_sym,
                  jpatcher_getboxfromid(inner->patcher, "page"_sym), &page);
    ASSERT_NE(page, nullptr);
    // Only the outer view is locked and unlocked, yet the page inside must follow. Ending on false
    // checks that it also hides again after it was shown.
    for (const bool locked : {false, true, false}) {
        object_attr_setchar(view, "locked"_sym, locked);
        EXPECT_EQ(page->isVisible(), locked);
    }
}

TEST_F(WebBox, ReloadsInAnotherMode) {
    make();
    open();
    object_attr_setlong(box, "rendermode"_sym, 2);
    handle_messages(1);
    // The mode can't be changed on a living page: it is closed, then opened at the same address.
    EXPECT_EQ(engine->heard(), "close\nopen http://localhost/a transparent");
    // Setting the value it already has must not cost the user the page.
    object_attr_setlong(box, "rendermode"_sym, 2);
    handle_messages(1);
    EXPECT_EQ(engine->heard(), "");

    // Once, also for a view that isn't on the screen yet.
    _patcherview* const hidden = show(p);
    OffscreenWindow window(view);
    object_attr_setlong(box, "rendermode"_sym, 1);
    handle_messages(1);
    EXPECT_EQ(engine->heard(), "close\nopen http://localhost/a");
    OffscreenWindow later(hidden);
    handle_messages(1);
    EXPECT_EQ(engine->heard(), "");
}

TEST_F(WebBox, ShowsPagesAsOtherProgramsWriteThem) {
    const TestFolder files;
    files.write("page.html", "<p>one");
    make(R"("url": "file://)" + (files.folder / "page.html").string() + "\"");
    open();
    ASSERT_NE(((pagebox*)box)->watcher, nullptr);
    // What is typed into the page stays when the same is written again.
    for (const auto& [written, heard] :
         {std::pair{"<p>one", ""}, {"<p>two", "reload"}, {"<p>two", ""}}) {
        files.write("page.html", written);
        // The notice is sent by hand with the name and folder of the file, so the test doesn't
        // wait for the system to report the change.
        object_method(box, "filechanged"_sym, "page.html", (long)files.id());
        // The content is compared with what was seen last, not with the first version: "two"
        // reloads once, and writing "two" again does nothing.
        EXPECT_EQ(engine->heard(), heard) << written;
    }

    // The watch follows the page, but not what it shows in frames.
    const auto address = [&](const char* name) {
        return "file://" + (files.folder / name).string();
    };
    // Gives the name of the watched file, or an empty text when there is no watcher.
    const auto watched = [&] {
        const auto* const x = (pagebox*)box;
        return std::string(x->watcher ? x->watchedname->name : "");
    };
    files.write("form.html", "<input>");
    const auto* const first = ((pagebox*)box)->watcher;
    // Only the part after "#" is new, so the file is the same and the very same watcher has to
    // stay.
    events()->OnAddressChange(address("page.html#end"), true);
    EXPECT_EQ(((pagebox*)box)->watcher, first);
    // The flag tells the main page from a frame. With false the address is that of a frame, and
    // the watch stays on page.html.
    events()->OnAddressChange(address("form.html"), false);
    EXPECT_EQ(watched(), "page.html");
    events()->OnAddressChange(address("form.html"), true);
    EXPECT_EQ(watched(), "form.html");
    // A page from a server has no file to watch, so the watcher goes. It comes back with the next
    // file address.
    events()->OnAddressChange("http://localhost/a", true);
    EXPECT_EQ(watched(), "");
    events()->OnAddressChange(address("page.html"), true);
    EXPECT_EQ(watched(), "page.html");

    say("read", {symbol_atom("http://localhost/b")});
    // The watch ends as soon as the new address is read, before messages are handled, so a change
    // to the old file can't reload the new page.
    EXPECT_EQ(((pagebox*)box)->watcher, nullptr);
}

TEST_F(WebBox, TellsInspectorsOfItsAddress) {
    make();
    std::string told;
    // The attribute is read inside the notice, so this also checks that the new address is already
    // set when inspectors are told.
    Listener inspector{[&](symbol* message, void* x, void*) {
        if (message == "attr_modified"_sym)
            told += std::string(object_attr_getsym(x, "url"_sym)->name) + " ";
    }};
    inspector.attach(box);
    // The second read repeats the first address and must stay silent: three reads, two notices.
    for (const char* const url : {"http://localhost/b", "http://localhost/b", "http://localhost/c"})
        say("read", {symbol_atom(url)});
    EXPECT_EQ(told, "http://localhost/b http://localhost/c ");
}

TEST_F(WebBox, TellsOfThePage) {
    make(R"("url": "http://localhost/a", "patcher_title": 1, "patcher_title_prefix": "Docs")");
    open();
    events()->OnLoadStart();
    events()->OnAddressChange("http://localhost/b", true);
    events()->OnTitleChange("Help");
    events()->OnLoadEnd(404);
    // The part before the slash becomes the message and the rest its argument, so "note/60" leaves
    // the outlet as note with the number 60.
    events()->OnCustomScheme("zubmessage:note/60", true);
    // All five events are compared as one text, which also fixes their order.
    EXPECT_EQ(::heard(), "out: onloadstart\nout: url http://localhost/b\nout: title Help\n"
                         "out: onloadend 404\nout: zubmessage note 60");
    // The title is the prefix, a colon and a space, then what the page calls itself.
    EXPECT_STREQ(jpatcher_get_title(p)->name, "Docs: Help");
}

TEST_F(WebBox, ObeysOnlyPagesOfThisMachine) {
    // The receiver stands in for the program object only during this test. The old one is put back
    // before the receiver is freed, so the symbol never points to a freed object.
    void* const before = "zub"_sym->thing;
    receiver* const program = receiver_new("program");
    make();
    open();
    "zub"_sym->thing = program;
    // With false the page is from another site. Neither spelling reaches the program, and one line
    // is posted for the two.
    events()->OnCustomScheme("zub:quitnow", false);
    events()->OnCustomScheme("ZUB:quitnow", false);
    EXPECT_EQ(::heard(), "");
    EXPECT_EQ(posted(), "a page of another site may not command the program: zub:quitnow");
    // With true the text after the colon reaches the program as a message.
    events()->OnCustomScheme("zub:preferences", true);
    EXPECT_EQ(::heard(), "program: preferences");
    "zub"_sym->thing = before;
    object_free(program);
}

// Kept outside the test because the desktop takes a plain function pointer, so the lambda that
// counts can't capture anything.
static int s_dialogs;

// A page could lock the program with them.
TEST_F(WebBox, ShowsOneFileDialogUntilTheUserDoesSomething) {
    make();
    view = show(p);
    patcherview_set_locked(view, 1);
    handle_messages(1);
    OffscreenWindow window(view);
    // A copy of the whole table, put back at the end so that later tests get the real file dialog.
    const auto kept = g_desktop;
    g_desktop.getfile = [](char*, short*, uint32_t*, const uint32_t*, long, short, const char*,
                           const char*) {
        ++s_dialogs;
        return -1L; // cancelled
    };
    // Returns how many dialogs this request opened, 0 or 1, and resets the count. The page must
    // get exactly one answer with no files either way, whether the user cancelled or no dialog was
    // shown.
    const auto ask = [&] {
        long answers = 0;
        events()->OnFileDialog(false, [&](const auto& files) { answers += files.empty(); });
        EXPECT_EQ(answers, 1);
        return std::exchange(s_dialogs, 0);
    };
    EXPECT_EQ(ask(), 1);
    EXPECT_EQ(ask(), 0);
    EXPECT_EQ(ask(), 0);
    // A key in the page counts as the user doing something and allows one more dialog, not any
    // number of them.
    window.under({30, 20})->keyPressed(juce::KeyPress('a', 0, 'a'));
    EXPECT_EQ(ask(), 1);
    EXPECT_EQ(ask(), 0);
    // A key that goes to the canvas instead of the page allows one as well.
    view->canvas->keyPressedFromContentComponent(juce::KeyPress('a', 0, 'a'));
    juce::Component menu;
    menu.enterModalState(false);
    // While something else is modal no dialog opens. The refusal doesn't use up the key pressed
    // before, so the request after the menu is gone opens one.
    EXPECT_EQ(ask(), 0);
    menu.exitModalState(0);
    EXPECT_EQ(ask(), 1);
    g_desktop = kept;
}

TEST_F(WebBox, AsksInThePage) {
    make();
    view = show(p);
    patcherview_set_locked(view, 1);
    handle_messages(1);
    OffscreenWindow window(view);
    std::string answers;
    const auto ask = [&](DialogType type) {
        events()->OnJSDialog({type, "http://localhost/a", "Sure?", "me",
                              [&](bool success, const std::string& typed) {
                                  answers += (success ? "yes " : "no ") + typed;
                              }});
    };
    // The box begins at 10, 10, so 12, 12 lies just inside the page. The result is null when the
    // topmost component there is not a question.
    const auto asked = [&] { // in the page's upper left corner
        return dynamic_cast<PageQuestionComponent*>(window.under({12, 12}));
    };
    const struct {
        DialogType type;
        int key;
        const char* answer;
    } cases[] = {
        {DialogType::alert, juce::KeyPress::returnKey, "yes "},
        {DialogType::confirm, juce::KeyPress::escapeKey, "no "},
        {DialogType::prompt, juce::KeyPress::returnKey, "yes me"},
    };
    for (const auto& c : cases) {
        ask(c.type);
        ASSERT_NE(asked(), nullptr);
        // A shortcut that the question has no use for is left to others, and doesn't close it.
        EXPECT_FALSE(asked()->keyPressed(juce::KeyPress('s', juce::ModifierKeys::ctrlModifier, 0)));
        EXPECT_TRUE(asked()->keyPressed(juce::KeyPress(c.key)));
        handle_messages(1);
        // Taking the answers out empties them for the next case. For the prompt, Return hands back
        // the suggested "me", as nothing else was typed.
        EXPECT_EQ(std::exchange(answers, ""), c.answer);
        EXPECT_EQ(asked(), nullptr);
    }
    ask(DialogType::alert);
    // The question disappears at once, without handling messages, and its callback is not called:
    // a page that is gone expects no answer.
    events()->OnJSDialogClosed(); // the page went
    EXPECT_EQ(asked(), nullptr);
    EXPECT_EQ(answers, "");
}

TEST_F(WebBox, SendsWhatThePageHandsOut) {
    make();
    open();
    // A single number or word leaves as itself, several values leave as a list, and null sends
    // nothing at all.
    const struct {
        const char* values;
        const char* heard;
    } cases[] = {
        {"[2.5]", "out: float 2.5"},         {"[7]", "out: int 7"}, {R"(["foo"])", "out: foo"},
        {R"([1,2,"x"])", "out: list 1 2 x"}, {"[null]", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.values);
        send("zub_outlet_call", c.values);
        EXPECT_EQ(::heard(), c.heard);
    }
    // The same outlet reached as a query: here the page also gets an answer with its query number,
    // 3.
    EXPECT_EQ(send("sendQueryToBrowser", R"([3,"outlet",["bang"]])"),
              "send 1 sendQueryToRenderer [3,true,null]");
    EXPECT_EQ(::heard(), "out: bang");
    send("zub_outlet_call", R"([{"a":1}])");
    // An object goes out as the name of a dictionary that is made for it. The name differs from
    // run to run, so only its beginning is compared.
    EXPECT_EQ(::heard().find("out: list dictionary u"), 0u);
}

// As a "loadbang": a 0 is no order to stop what plays, and a 1 starts the sound.
TEST_F(WebBox, OpensWithItsPatcher) {
    make();
    bool opens = false;
    // Runs while the message is on its way out. The event context has to be looked at right here,
    // as it is gone once the call returns.
    receiver_take(listener, [&](const std::string& message, long, const atom*) {
        if (message == "int")
            opens =
                eventcontext_isloading() && eventcontext_get()->variant == EVENTVARIANT_LOADBANG;
    });
    open();
    // The flag is cleared first, so a zero that never arrives counts as false and not as the
    // result of the call before.
    const auto says_zero = [&] {
        opens = false;
        send("zub_outlet_call", "[0]");
        return opens;
    };
    EXPECT_TRUE(says_zero());
    // Any key pressed since the page began to load ends the loading state, as the user is already
    // working.
    ++g_keyspressed; // somebody doesn't wait for the rest
    EXPECT_FALSE(says_zero());
    // With the count back at its old value the state returns too, and other tests find the counter
    // as it was.
    --g_keyspressed;
    EXPECT_TRUE(says_zero());
    // The end of the load ends the state for good: from now on a zero is an ordinary value.
    events()->OnLoadEnd(200);
    EXPECT_FALSE(says_zero());
}

static long s_sent; // how many values the owner got

// The name counts as a value too, so ["greet",3] arrives as 2.
static void owner_send(void*, long count, atom*) {
    s_sent = count;
}

TEST_F(WebBox, TalksWithItsOwnerWhileThereIsOne) {
    make();
    open();
    receiver* const owner = receiver_new("owner");
    // ATYPE_CANT marks a method without typed arguments, so its C signature has to fit the way the
    // box calls it.
    object_addmethod(owner, (method)owner_send, "send", ATYPE_CANT, 0);
    object_attr_setobj(box, "owner"_sym, owner);
    s_sent = 0;
    send("zub_send_call", R"(["greet",3])");
    EXPECT_EQ(s_sent, 2);
    object_free(owner);
    // Freeing the owner clears the attribute, so the next send finds nobody. The count stays 2,
    // where a delivered ["greet"] would have made it 1.
    EXPECT_EQ(object_attr_getobj(box, "owner"_sym), nullptr);
    send("zub_send_call", R"(["greet"])");
    EXPECT_EQ(s_sent, 2);
}

TEST_F(WebBox, AnswersQueries) {
    symbol* name = "shared"_sym;
    _dictionary* const d = dictobj_register(parse_record(R"({"a": [1, 2]})"), &name);
    // Counts just "modified", as other notices from the dictionary may come as well.
    int changes = 0; // that those who show it were told of
    Listener viewer{[&](symbol* message, void*, void*) { changes += message == "modified"_sym; }};
    viewer.attach(d);
    make();
    open();
    // Drops what was posted while the page opened, so that the check below sees only the output of
    // the queries.
    posted();
    // The order matters: query 5 replaces the content of "shared", and the calls after the loop
    // expect to find {"b":1} there.
    const struct {
        const char* query;
        const char* answer;
    } cases[] = {
        {R"([0,"outlet",[]])", "[0,false,null]"},
        {R"([1,"getDict",["shared"]])", R"([1,true,{"a":[1,2]}])"},
        {R"([2,"getDict",["other"]])", R"([2,false,"unknown dictionary other"])"},
        {R"([3,"getDict",[5]])", R"([3,false,"getDict: bad argument"])"},
        {R"([4,"setDict",["shared",[1]]])",
         R"([4,false,"setDict: bad arguments, needs name and dictionary value"])"},
        {R"([5,"setDict",["shared",{"b":true}]])", R"([5,true,{"b":1}])"},
        {R"([6,"fly",[]])", "[6,false,null]"},
        {R"([7,"post",["100%d"]])", "[7,true,null]"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.query);
        // The answer goes to context 4, which sent the query, and carries the number of the query.
        // A refused query has false and a reason, or null where there is none to give.
        EXPECT_EQ(send("sendQueryToBrowser", c.query, 4),
                  std::string("send 4 sendQueryToRenderer ") + c.answer);
    }
    // The text is posted as it is: the "%d" in it must not be taken for a format.
    EXPECT_EQ(posted(), "\"100%d\"");
    // Two queries tried to set the dictionary, but the one with a bad value changed nothing and so
    // told nobody.
    EXPECT_EQ(changes, 1);
    EXPECT_EQ(send("zub_getDict_call", R"([8,"shared"])"),
              R"(send 1 zub_v8_callback [8,true,{"b":1}])");
    // Unlike the query, this call answers an unknown name with true and an empty dictionary.
    EXPECT_EQ(send("zub_getDict_call", R"([9,"other"])"), "send 1 zub_v8_callback [9,true,{}]");
    send("zub_setDict_call", R"(["shared",{"c":2}])");
    send("zub_setDict_call", R"(["shared",[1]])");
    EXPECT_EQ(send("zub_getDict_call", R"([10,"shared"])"),
              R"(send 1 zub_v8_callback [10,true,{"c":2}])");
    // The list [1] is no dictionary: it neither replaces {"c":2} nor tells the viewer, so only one
    // more change is counted.
    EXPECT_EQ(changes, 2);
    object_free(d);
}

TEST_F(WebBox, HandsMessagesToThePagesThatAskedForThem) {
    symbol* name = "d"_sym;
    _dictionary* const d = dictobj_register(parse_record(R"({"k": 1})"), &name);
    make();
    open();
    // Both contexts ask for "foo", and the later one, context 2 with callback 0, gets it alone.
    send("zub_bindInlet_call", R"([5,"foo"])", 1);
    send("zub_bindInlet_call", R"([0,"foo"])", 2);
    say("foo", {long_atom(1), symbol_atom("dictionary"), symbol_atom("d")});
    // The bound callback gets the arguments as they were sent, with the word "dictionary" and the
    // name. OnAnything gets the content of the dictionary in their place.
    EXPECT_EQ(engine->heard(), R"(send 2 zub_v8_callback [0,false,1,"dictionary","d"])"
                               "\n"
                               R"(send -1 OnAnything ["foo",1,{"k":1}])");
    events()->OnContextReleased(2); // the next page counts from 0 again
    // With context 2 gone nobody is bound to "foo" any more: the earlier request of context 1
    // doesn't come back.
    say("foo");
    EXPECT_EQ(engine->heard(), R"(send -1 OnAnything ["foo"])");
    say("executejavascript", {symbol_atom("1 + 1")});
    EXPECT_EQ(engine->heard(), "run 1 + 1");
    object_free(d);
}

TEST_F(WebBox, KeepsPagesInTheLightOfTheTheme) {
    make();
    open();
    const std::string theme = send("zub_getTheme_call", "[3]");
    // Only the frame of the answer is compared, since the colours depend on the theme.
    EXPECT_EQ(theme.find("send 1 zub_v8_callback [3,true,{"), 0u) << theme;
    send("zub_onThemeChange_call", "[4]");
    // A page has one callback for this. The second takes its place, and the page is told to let go
    // of number 4.
    EXPECT_EQ(send("zub_onThemeChange_call", "[5]"), "send 1 zub_remove_v8_callback [4]");
}

// The engine's own would open where nobody sees it.
TEST_F(WebBox, PicksColorsInTheColorPanel) {
    if (!runs_on_display())
        return;
    make();
    open();
    EXPECT_EQ(send("zub_color", R"(["#ff0000"])"), "");
    const juce::Desktop& desktop = juce::Desktop::getInstance();
    JColourSelector* selector = nullptr;
    // The panel is a window of its own, not part of the patcher, so it is looked for among the
    // components on the desktop.
    for (int i = 0; i < desktop.getNumComponents(); ++i)
        if (auto* const window = dynamic_cast<juce::DocumentWindow*>(desktop.getComponent(i)))
            if (auto* const found = dynamic_cast<JColourSelector*>(window->getContentComponent()))
                selector = found;
    ASSERT_NE(selector, nullptr);
    EXPECT_EQ(selector->getCurrentColour(), juce::Colours::red);
    selector->setCurrentColour(juce::Colours::lime);
    // The page hears of the colour as soon as it changes, in the notation it used itself.
    EXPECT_EQ(engine->heard(), R"(send 1 zub_color ["#00ff00",false])");
    events()->OnContextReleased(1); // the page is another one now
    engine->heard();
    // The panel is still open, but the context that asked is gone, so the new colour must not
    // reach the page that came after it.
    selector->setCurrentColour(juce::Colours::blue);
    EXPECT_EQ(engine->heard(), "");
}

TEST_F(WebBox, DescribesDraggedFiles) {
    make();
    open();
    auto* const client = dynamic_cast<ZubCefClient*>(events().get());
    // The second path doesn't exist, and its quotes and backslash would spoil the JSON if it were
    // written without escapes.
    client->OnDragEnter({"/tmp", "/tmp/a \"b\"\\c.wav"});
    const std::string files = send("zub_getDraggedFiles_call", "[1]");
    // The answer is JSON within JSON: the part from the first bracket is [1,true,"..."], and the
    // text in its third place is parsed once more to get the list of files.
    const Value answer = parse_json(files.substr(files.find('[')));
    const Value list = parse_json(answer[2].string());
    ASSERT_EQ(list.list().size(), 1u) << files; // the other one isn't there
    EXPECT_EQ(list[0]["kind"].string(), "folder");
    // Asking for the dragged files leaves them in place, so the drop still finds them. Asking for
    // the dropped ones takes them, and the next request gets an empty text.
    EXPECT_EQ(send("zub_getDroppedFiles_call", "[1]"), files);
    EXPECT_EQ(send("zub_getDroppedFiles_call", "[1]"), R"(send 1 zub_v8_callback [1,true,""])");
}

TEST_F(WebBox, MayGoInAnyMessage) {
    // Each of these events sends something out of the box, so whoever receives it can delete the
    // box in the middle of the event.
    const std::function<void(PageEvents&)> reports[] = {
        [](PageEvents& e) { e.OnAddressChange("http://localhost/b", true); },
        [](PageEvents& e) { e.OnTitleChange("Title"); },
        [](PageEvents& e) { e.OnLoadStart(); },
        [](PageEvents& e) { e.OnLoadEnd(200); },
        [](PageEvents& e) { e.OnCustomScheme("zubmessage:a/b", true); },
        [](PageEvents& e) {
            e.OnProcessMessageReceived(1, "zub_outlet_call", {1, 2});
        },
        [](PageEvents& e) {
            e.OnProcessMessageReceived(1, "sendQueryToBrowser", {0, "outlet", List{"bang"}});
        },
    };
    for (const auto& report : reports) {
        make();
        open();
        // Frees the box while its own message is still being delivered. The exchange sets the
        // pointer to null first, so a further message would not free it twice.
        receiver_react(listener, [this] { object_free(std::exchange(box, nullptr)); });
        // The events are held here, because freeing the box may drop its share while one of their
        // methods is still running.
        const auto keep = events();
        report(*keep);
        EXPECT_EQ(box, nullptr);
        EXPECT_TRUE(engine->page().isClosed);
        // Each round begins with a new box and view in the same patcher.
        object_free(view);
    }
}

TEST_F(WebBox, GivesThePageMouseAndKeys) {
    make();
    view = show(p);
    patcherview_set_locked(view, 1);
    handle_messages(1);
    OffscreenWindow window(view);
    engine->heard();
    window.click({30, 20}); // the box begins at 10, 10
    const std::string log = engine->heard();
    // 30, 20 in the window less the corner of the box is 20, 10 in the page. Only this line is
    // looked for, as the click may log movements around it.
    EXPECT_NE(log.find("down 20 10 16 16 1"), std::string::npos) << log;
    EXPECT_NE(log.find("up 20 10 0 16 1"), std::string::npos) << log;
    juce::Component* const page = window.under({30, 20});
    ASSERT_NE(page, nullptr);
    EXPECT_TRUE(page->keyPressed(juce::KeyPress('a', 0, 'a')));
    // One pressed key gives two events, both with 97, the code of "a".
    EXPECT_EQ(engine->heard(), "key 0 97 97\nkey 1 97 97");
    // The page leaves this shortcut to the patcher: it returns false and the engine hears nothing.
    EXPECT_FALSE(page->keyPressed(juce::KeyPress('c', juce::ModifierKeys::commandModifier, 0)));
    EXPECT_EQ(engine->heard(), "");

    // What the page has no use for is the patcher's.
    page->grabKeyboardFocus();
    const long before = g_keyspressed;
    events()->OnKeyUnused("a");
    EXPECT_EQ(g_keyspressed, before + 1);
    // The key must not be sent to the page again, which would hand it back as unused once more.
    EXPECT_EQ(engine->heard().find("key 0"), std::string::npos);
}

TEST_F(WebBox, SearchesFromTheFindBar) {
    make(R"("url": "http://localhost/a", "rendermode": 1)");
    view = show(p);
    patcherview_set_locked(view, 1);
    handle_messages(1);
    long shows = 0;
    object_method(box, "showfind"_sym, &shows);
    EXPECT_EQ(shows, 1);
    // Also once it is switched to that mode.
    for (const long mode : {0, 1}) {
        object_attr_setlong(box, "rendermode"_sym, mode);
        handle_messages(1);
        EXPECT_EQ(view->findmaster, mode ? &box->header : nullptr);
    }
}

// Each letter searches anew, and Return goes on.
TEST_F(WebBox, SearchesWhatIsTyped) {
    if (!runs_on_display())
        return;
    make(R"("url": "http://localhost/a", "rendermode": 1)");
    // Opens a real window for the patcher, unlike show() in the other tests.
    object_method(p, "vis"_sym);
    view = (_patcherview*)jpatcher_get_firstview(p);
    ASSERT_NE(view, nullptr);
    ASSERT_TRUE(wait_until([&] { return !engine->pages.empty(); }));
    // Sets the text of the find bar first and drops what that logs, then sends the messages of the
    // bar to the box in turn.
    const auto find = [this](const char* text, std::initializer_list<const char*> messages) {
        atom typed = symbol_atom(text);
        object_method_typed(view, "rawfind"_sym, 1, &typed, nullptr);
        engine->heard();
        for (const char* const each : messages)
            object_method(box, gensym(each));
        return engine->heard();
    };
    // Only the first search for a text starts afresh. Those that follow are marked "next" and go
    // on from the last match.
    EXPECT_EQ(find("no", {"findtextchanged", "findreturnkeypressed", "findnextclicked",
                          "findprevclicked"}),
              "find no forward\nfind no forward next\nfind no forward next\nfind no backward next");
    EXPECT_EQ(find("", {"findtextchanged"}), "stop finding");
    // After the bar was closed there is nothing to go on from, so Return searches from the start,
    // without "next".
    EXPECT_EQ(find("yes", {"findtextchanged", "finddoneclicked", "findreturnkeypressed"}),
              "find yes forward\nstop finding\nfind yes forward");

    // The bar doesn't go on to ask the box, which may be deleted then.
    find("no", {});
    EXPECT_NE(object_method(view, "find_active"_sym), nullptr);
    object_attr_setlong(box, "rendermode"_sym, 0);
    // Leaving the mode has to end the search in the bar itself, not just in the page.
    EXPECT_EQ(object_method(view, "find_active"_sym), nullptr);
}

TEST_F(WebBox, HandsTheFindBarOn) {
    make(R"("rendermode": 1)");
    _jbox* const other = new_box(p, "jweb", R"({"id": "other", "rendermode": 1})");
    view = show(p);
    // Either of the two boxes may have got the find bar, so the test takes whichever has it and
    // frees that one.
    auto* const searched = (_jbox*)view->findmaster;
    ASSERT_TRUE(searched == box || searched == other);
    // From here on box is the one that stays, and the bar has to pass to it.
    box = searched == box ? other : box;
    object_free(searched);
    EXPECT_EQ(view->findmaster, &box->header);

    _patcherview* const second = show(p);
    // The box already has a find bar in the first view. The second view gets it only when the
    // first is freed.
    EXPECT_EQ(second->findmaster, nullptr);
    object_free(view);
    EXPECT_EQ(second->findmaster, &box->header);
}

TEST_F(WebBox, TakesThePageAlongItsWay) {
    make();
    open();
    for (const auto& [selector, asked] :
         {std::pair("back", "back"), {"forward", "forward"}, {"reload", "reload"}}) {
        say(selector);
        EXPECT_EQ(engine->heard(), asked);
    }
    // Both start with the opposite of what is expected, so a method that writes nothing fails the
    // test.
    char back = 0, forward = 1;
    object_method(box, "canback"_sym, &back);
    object_method(box, "canforward"_sym, &forward);
    EXPECT_TRUE(back && !forward);
    atom words[] = {long_atom(3), symbol_atom("four")};
    object_method(box, "send_message"_sym, 7L, "note", 2L, words);
    EXPECT_EQ(engine->heard(), R"(send 0 zub_v8_message [7,"note",3,"four"])");

    events()->OnBeforePopup("http://localhost/popup"); // there is no other window for it
    // The popup is loaded into the page itself, but only once messages are handled, not inside the
    // event.
    handle_messages(1);
    EXPECT_EQ(engine->heard(), "load http://localhost/popup");
    posted();
    for (const auto& [how, told] : {std::pair(Termination::crashed, "crashed"),
                                    {Termination::killed, "was killed"},
                                    {Termination::abnormal, "terminated abnormally"},
                                    {Termination::outOfMemory, "ran out of memory"},
                                    {Termination::unresponsive, "doesn't answer"}}) {
        events()->OnRenderProcessTerminated(how);
        EXPECT_EQ(posted(), std::string("Zub CEF Helper ") + told);
    }
    events()->OnDownload("http://localhost/a.zip");
    EXPECT_EQ(posted(), "pages can't download anything here: http://localhost/a.zip");
    const KeptDesktop desktop;
    // Static, because the function put into the desktop table can't capture.
    static std::string s_copied;
    g_desktop.putclipboardtext = [](const char* text, long length) -> long {
        s_copied.assign(text, (size_t)length);
        return 0;
    };
    events()->OnCopy("from the page");
    EXPECT_EQ(s_copied, "from the page");
}

TEST_F(WebBox, GivesThePageWheelAndFiles) {
    make();
    view = show(p);
    patcherview_set_locked(view, 1);
    handle_messages(1);
    OffscreenWindow window(view);
    juce::Component* const page = window.under({30, 20});
    ASSERT_NE(page, nullptr);
    engine->heard();
    // The position is given in the page's own coordinates, so 20, 10 shows up unchanged in the
    // log.
    const juce::MouseEvent at(juce::Desktop::getInstance().getMainMouseSource(), {20, 10}, {}, 0, 0,
                              0, 0, 0, page, page, {}, {20, 10}, {}, 1, false);
    // One click of a wheel is 50/256, and scrolls as far as in a browser. Halves add up.
    for (int i = 0; i < 2; ++i)
        page->mouseWheelMove(at, {0, 0.5f * 50 / 256, false, false, false});
    // The two equal halves give 26 and then 27: what the first loses in rounding is carried over
    // to the second.
    EXPECT_EQ(engine->heard(), "wheel 20 10 0 0 26\nwheel 20 10 0 0 27");
    page->mouseExit(at);
    EXPECT_EQ(engine->heard(), "leave 0 0 0");

    auto* const target = dynamic_cast<juce::FileDragAndDropTarget*>(page);
    ASSERT_NE(target, nullptr);
    const juce::StringArray files{"/tmp", "/"};
    EXPECT_TRUE(target->isInterestedInFileDrag(files));
    target->fileDragEnter(files, 3, 4);
    target->fileDragMove(files, 5, 6);
    target->filesDropped(files, 7, 8);
    target->fileDragExit(files);
    const auto line = [](DragEvent event, const char* place) {
        return "drag " + std::to_string((int)event) + place;
    };
    EXPECT_EQ(engine->heard(),
              line(DragEvent::enter, " 3 4 2\n") + line(DragEvent::over, " 5 6 2\n") +
                  line(DragEvent::drop, " 7 8 2\n") + line(DragEvent::leave, " 0 0 2"));
    // The leave that follows the drop must not discard the files, as the page asks for them only
    // afterwards.
    EXPECT_NE(send("zub_getDroppedFiles_call", "[1]").find("/tmp"), std::string::npos);
}

TEST_F(WebBox, ActivatesTheWindowThatItIsClickedIn) {
    make(R"("url": "http://localhost/a", "rendermode": 1)");
    show(p);
    show(p);
    auto* const first = (_patcherview*)jpatcher_get_firstview(p);
    auto* const second = (_patcherview*)patcherview_get_nextview(first);
    ASSERT_NE(second, nullptr);
    patcherview_set_locked(first, 1);
    patcherview_set_locked(second, 1);
    // Each view has its own window, and the click goes to the second. The page is shared, so the
    // activation has to follow the window and not the page.
    OffscreenWindow behind(first), front(second);
    handle_messages(1);
    front.click({30, 20});
    EXPECT_TRUE(second->active);
    EXPECT_FALSE(first->active);
}

// In the presentation the box may have another size, and the page is stretched there.
TEST_F(WebBox, IsClickedWhereOneSeesThePage) {
    make(R"("url": "http://localhost/a", "presentation": 1,
            "presentation_rect": [0, 0, 100, 25])");
    open(); // 200 by 100
    _patcherview* const presentation = show(p);
    patcherview_set_presentation(presentation, 1);
    patcherview_set_locked(presentation, 1);
    handle_messages(1);
    OffscreenWindow window(presentation);
    engine->heard();
    window.click({30, 20});
    const std::string log = engine->heard();
    // The page of 200 by 100 is shown in 100 by 25, so the click is scaled by 2 across and by 4
    // down: 30, 20 becomes 60, 80.
    EXPECT_NE(log.find("down 60 80 16 16 1"), std::string::npos) << log;
    EXPECT_NE(log.find("up 60 80 0 16 1"), std::string::npos) << log;

    // What changes in the picture is painted anew in both.
    const auto picture = std::make_shared<PagePicture>();
    picture->image = juce::Image(juce::Image::ARGB, 200, 100, true);
    events()->OnPaint(picture, {picture->image.getBounds()});
    // Forgets the repaints of the whole picture, so that only the small change counts below.
    window.take_repaints();
    // Scaled to the presentation this is 90, 20 with 5 by 2.5, inside the box. Without the scaling
    // it would lie outside and nothing would be repainted.
    events()->OnPaint(picture, {{180, 80, 10, 10}});
    EXPECT_TRUE(window.take_repaints());
}

// --- Without a box

static std::string s_asked;

// Fractions on purpose: the page works in whole pixels, and each number is rounded to the nearest,
// giving 2, -4, 64 and 48.
static void owner_getviewrect(void*, void*, double* x, double* y, double* width, double* height) {
    *x = 2.4;
    *y = -3.6;
    *width = 63.6;
    *height = 47.5;
}

static void owner_onpaint(void*, void* browser, long, long count, const _rect* rects,
                          const uint8_t* pixels, long width, long height) {
    for (long i = 0; i < count; ++i)
        s_asked += juce::Rectangle(rects[i].x, rects[i].y, rects[i].width, rects[i].height)
                       .toString()
                       .toStdString() +
                   ", ";
    // The first and third byte of the first pixel tell blue from red, so a swapped order of the
    // colours would show.
    s_asked += std::to_string(width) + " " + std::to_string(height) + " " +
               std::to_string(pixels[0]) + " " + std::to_string(pixels[2]);
}

TEST_F(WebBox, IsNotNeededByObjectsThatDrawThemselves) {
    receiver* const owner = receiver_new("owner");
    object_addmethod(owner, (method)owner_getviewrect, "getviewrect", ATYPE_CANT, 0);
    object_addmethod(owner, (method)owner_onpaint, "onpaint", ATYPE_CANT, 0);
    void* const browser = object_new("nobox"_sym, "zubcefbrowser"_sym, owner);
    ASSERT_NE(browser, nullptr);
    object_method(browser, "loadurl"_sym, "http://localhost/c"_sym);
    handle_messages(1);
    EXPECT_EQ(engine->heard(), "open http://localhost/c");
    EXPECT_EQ(events()->GetViewRect(), juce::Rectangle(2, -4, 64, 48));
    const auto picture = std::make_shared<PagePicture>();
    picture->image = juce::Image(juce::Image::ARGB, 64, 48, true);
    picture->image.clear(picture->image.getBounds(), juce::Colours::blue);
    events()->OnPaint(picture, {{1, 2, 3, 4}, {5, 6, 7, 8}});
    const std::string painted = "1 2 3 4, 5 6 7 8, 64 48 255 0";
    EXPECT_EQ(s_asked, painted);
    // The owner has painted by the time the call returns, so the frame counts as shown at once.
    EXPECT_EQ(engine->page().framesShown, 1);

    // The methods are called through plain pointers, so these types have to match the real
    // parameters exactly, including the point passed by value.
    typedef void (*mouse)(void*, void*, _pt, long);
    typedef void (*wheel)(void*, void*, _pt, long, double, double);
    const auto send = [&](const char* name, long modifiers) {
        ((mouse)zgetfn(browser, gensym(name)))(browser, nullptr, {5.7, 6.2}, modifiers);
    };
    // By the table checked below, 16 stays 16, 32 becomes 64 and 128 adds nothing, hence 80. One
    // message gives two lines here, one with 16 and one with 64.
    send("mousedown", 16 | 32 | 128); // a context click says nothing about Alt
    send("mouseleave", 2);
    ((wheel)zgetfn(browser, "mousewheel"_sym))(browser, nullptr, {1, 2}, 0, 1.5, -2);
    object_method(browser, "key"_sym, nullptr, -9, 0, 30);
    const int up = juce::KeyPress::upKey;
    EXPECT_EQ(engine->heard(),
              "down 5 6 80 16 1\ndown 5 6 80 64 1\nleave 5 6 2\nwheel 1 2 0 10 -20\n"
              "key 0 " +
                  std::to_string(up) + " 0\nkey 1 " + std::to_string(up) + " 0");
    // All that is held, and all that a mouse does.
    for (const long modifiers : {1, 2, 4, 8, 16, 32, 64, 128, 256})
        send("mousemove", modifiers);
    // Entering and dragging are both logged as movements. 1 becomes 128 and 16 stays, so they
    // carry 144, while the release carries 128, as 16 is no longer held.
    for (const char* const name : {"mouseenter", "mousedrag", "mouseup"})
        send(name, 1 | 16);
    EXPECT_EQ(engine->heard(), "move 5 6 128\nmove 5 6 2\nmove 5 6 4\nmove 5 6 8\nmove 5 6 16\n"
                               "move 5 6 64\nmove 5 6 32\nmove 5 6 0\nmove 5 6 1\n"
                               "move 5 6 144\nmove 5 6 144\nup 5 6 128 16 1");
    object_method(browser, "keyup"_sym, nullptr, -9, 0, 30);
    object_method(browser, "focusgained"_sym);
    object_method(browser, "focuslost"_sym);
    EXPECT_EQ(engine->heard(), "key 2 " + std::to_string(up) + " 0\nfocus\nno focus");
    // The count is taken first, because opening the page may have resized it already.
    const int resizes = engine->page().resizes;
    object_method(browser, "resized"_sym);
    EXPECT_EQ(engine->page().resizes, resizes + 1);
    EXPECT_EQ(events()->GetScaleFactor(), 1);
    // Nobody sees questions: only those whether the page may go are answered with yes.
    std::string answers;
    for (const DialogType type :
         {DialogType::alert, DialogType::confirm, DialogType::prompt, DialogType::leave})
        events()->OnJSDialog({type, "", "", "me", [&](bool success, const std::string& typed) {
                                  answers += (success ? "yes " : "no ") + typed;
                              }});
    events()->OnJSDialogClosed();
    // None of the answers carries the suggested "me": a refusal, and the yes to leaving, come with
    // an empty text.
    EXPECT_EQ(answers, "no no no yes ");

    // Keeps the events alive beyond the browser, as an engine may do. A picture that arrives late
    // must no longer reach the owner, so the recorded text stays the same.
    const auto late = events();
    object_free(browser);
    late->OnPaint(picture, {{0, 0, 1, 1}});
    EXPECT_EQ(s_asked, painted);
    object_free(owner);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
