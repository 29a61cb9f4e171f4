// The panel in a window, with an index behind it.
#include "browser/windows/filebrowser/owner.h"
#include "browser/windows/filebrowser/panelparts.h"
#include "browser/windows/filebrowser/patcherbrowser.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/startupclasses.h"
#include "tests/browser/support/fileindex.h"
#include "tests/browser/support/windowstory.h"
#include "tests/externals/support/externals.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/hand.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/view.h"
#include "ui/buttons/svgcolor.h"
#include "view/frame/PatcherFrameComponent.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jdrag.h"
#include "zub/jpatcher.h"
#include "zub/linklist.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <memory>

namespace {

// Drives the file browser panel through its patcher window: commands open and close it, text goes
// into its search field, and its rows are clicked or dragged. The fixture sets up an interface, a
// theme, a few externals and a small file index, which each test can extend. A test opens an
// unlocked window, runs a browser command, fetches the panel from the view and reads its results
// back as plain strings. The same command toggles the panel, so a test has to know whether it is
// open. After an action the helpers call settle, because results arrive later through the
// scheduler and the message queue.
class Panels : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        read_interface();
        load_theme("default.zubtheme");
        for (const char* name : {"comment", "radiogroup", "rslider", "rondo.line"})
            load_external(name);
        // Five objects in two packages: four from Zub tagged Time, and blur from Vurble tagged
        // Look. The tests' expected names, tabs and parts depend on exactly this set, so an entry
        // added here changes them.
        index = std::make_unique<FileIndex>();
        for (const char* name : {"countdown", "delay", "metro", "timer"})
            index->add("object", "", {{"_name", name}, {"_package", "Zub"}, {"_tags", "Time"}});
        index->add("object", "", {{"_name", "blur"}, {"_package", "Vurble"}, {"_tags", "Look"}});
        index->describe("box", "metro", R"({"digest": "Sends bangs"})");
    }
    void TearDown() override {
        // The index goes while what ViewTest set up still exists, in the reverse of the order in
        // SetUp.
        index = nullptr;
        ViewTest::TearDown();
    }

    _patcherview* open_window() {
        _jpatcher* const p = new_patcher(R"({"rect": [100, 100, 700, 560]})");
        object_method(p, "vis"_sym);
        handle_messages(50);
        auto* const view = (_patcherview*)jpatcher_get_firstview(p);
        // Unlocks the patcher, because the tests insert boxes and undo that, which is editing.
        patcherview_set_locked(view, 0);
        return view;
    }
    // The model waits a little for the next letter.
    void settle() {
        // Five rounds rather than one long wait, since a timer that fires in one round may post a
        // message or start another timer for the next. Together they let 100 ms pass for the
        // scheduler.
        for (int i = 0; i < 5; ++i) {
            pass_time(20);
            sched_dequeue();
            handle_messages(10);
        }
    }
    // Sends the command to the view as a message without arguments, then waits. For a browser
    // command this opens a closed panel and closes an open one, so two runs in a row leave things
    // as they were.
    void run(_patcherview* view, const char* command) {
        atom done;
        object_method_typed(view, gensym(command), 0, nullptr, &done);
        settle();
    }
    // Gives null when no panel is visible for this view. Tests use that to see that it has closed,
    // and fetch the pointer again after reopening.
    static _patcherbrowser* panel_of(_patcherview* view) {
        return (_patcherbrowser*)patcherbrowser_visiblefortarget(view);
    }
    // Joins the display names in row order with single spaces, stopping at the first row for which
    // there is no result. Without results it gives an empty string, and there is no space at the
    // end.
    static std::string names(const _patcherbrowser* x) {
        std::string all;
        for (long i = 0; _dictionary* const each = panel_result(x, i); ++i)
            all += (i ? " " : "") + std::string(get_text(each, "displayname"_sym));
        return all;
    }
    // Replaces the whole search text instead of adding to it, so typing "met" after "t" searches
    // for "met". An empty text brings back the unfiltered list.
    void type(_patcherbrowser* x, const char* text) {
        object_method(x->search, "set"_sym, gensym(text));
        settle();
    }
    // Lists the class names of the patcher's boxes with a space after each, so a single toggle
    // reads "toggle " and an empty patcher "". The array of atoms belongs to the caller and is
    // freed here.
    static std::string boxes(_patcherview* view) {
        std::string all;
        long count = 0;
        atom* atoms = nullptr;
        jpatcher_getboxes(view->patcher, &count, &atoms);
        for (long i = 0; i < count; ++i)
            all += object_classname(jbox_get_object((_jbox*)atom_getobj(atoms + i)))->name +
                   std::string(" ");
        sysmem_freeptr(atoms);
        return all;
    }

    // All that it answers to its lists about the first rows.
    static std::string answers(_patcherbrowser* x) {
        const auto number = [](long value) { return std::to_string(value); };
        const auto color = [](const _jrgba& c) {
            char text[32];
            // Eight hex digits for red, green, blue and alpha. The conversion cuts off rather than
            // rounds: 0.5 * 255 is 127.5, which is written as 7f.
            snprintf(text, sizeof text, " %02x%02x%02x%02x", (int)(c.red * 255),
                     (int)(c.green * 255), (int)(c.blue * 255), (int)(c.alpha * 255));
            return std::string(text);
        };
        std::string all;
        for (const std::string list : {"results", "filtertab"}) {
            // Builds the message name from the list's name, so "results" and "count" become
            // results_count. The method found is called directly with the arguments as they are,
            // so their types must match what it takes: long rows, and pointers for the answers.
            const auto ask = [&](const char* what, auto... arguments) {
                zgetfn(x, gensym((list + "_" + what).c_str()))(x, arguments...);
            };
            long height = 0, count = 0;
            ask("getrowheight", &height);
            ask("count", &count);
            all += "    " + list + ": " + number(count) + " rows of " + number(height) + "\n";
            // Goes one row further than the two it samples. With 5 results it asks about rows 0, 1
            // and 2; with 1 result row 1 is already past the end, and with none row 0 is, so short
            // lists also show how they answer for a row they don't have.
            for (long row = 0; row < std::min(count, 2L) + 1; ++row) {
                all += "      " + number(row);
                for (const long selected : {0, 1}) {
                    // The starting values show up in the story when the panel leaves an answer
                    // unset. A null info is told apart from that as "nothing".
                    const char *text = "", *second = "none", *info = "none";
                    char isnew = 0;
                    ask("getitem", row, selected, &text, &second, &info, &isnew);
                    _jrgba background{}, frame{}, letters{};
                    ask("itemcolors", row, selected, &background, &frame, &letters);
                    all += std::string(" '") + text + "' '" + second + "' " +
                           (info ? info : "nothing") + color(background) + color(frame) +
                           color(letters);
                    // The panel sets isnew when the text was allocated for this call and is now
                    // the caller's to free. Otherwise the text must not be freed here.
                    if (isnew)
                        sysmem_freeptr((void*)text);
                }
                long parts = 0;
                // The filter tabs are asked how many parts a row's submenu has. The results are
                // not asked, so their rows report 0 parts.
                if (list == "filtertab")
                    ask("itemsubmenucount", row, &parts);
                all += " in " + number(parts) + " parts\n";
            }
        }
        // Row 0 is the first result, if there is one, and 99 lies far past the end of these small
        // lists.
        for (const long row : {0, 99}) {
            const char* name = "";
            // Starts with a size and a path already present, so that the story shows whether
            // adding metadata keeps, replaces or extends them.
            _dictionary* const known = parse(R"({"size": 5, "path": "of the list"})");
            // Starts at 7, which makes a count that was left alone differ from an empty menu. The
            // loop below reads as many items as the count says, so the two answers have to agree.
            long count = 7;
            symbol** items = nullptr;
            object_method(x, "results_rowfilename"_sym, row, &name);
            object_method(x, "results_addmetadata"_sym, row, known);
            object_method(x, "results_getcontextmenu"_sym, row, &count, &items);
            all += std::string("    '") + name + "' " + json(known) + ", menu";
            for (long i = 0; i < count; ++i)
                all += std::string(" '") + items[i]->name + "'";
            all += "\n";
            sysmem_freeptr(items);
            object_free(known);
        }
        return all;
    }

    std::unique_ptr<FileIndex> index;
};

} // namespace

TEST_F(Panels, FillAndFilterWhileOneTypes) {
    // Without a display the test ends here and passes without having checked anything, as do the
    // others that begin this way.
    if (!runs_on_display())
        return;
    _patcherview* const view = open_window();
    run(view, "browser_objects");
    _patcherbrowser* const x = panel_of(view);
    ASSERT_NE(x, nullptr);
    EXPECT_EQ(names(x), "blur countdown delay metro timer");
    // Matching goes by the beginning of the name: countdown and metro also contain a t, but timer
    // is the one that starts with it. The tag Time, which four of the objects share, doesn't bring
    // in the others either.
    type(x, "t");
    EXPECT_EQ(names(x), "timer");
    type(x, "met");
    EXPECT_EQ(names(x), "metro");
    type(x, "nothing");
    EXPECT_EQ(names(x), "");
    type(x, "");
    EXPECT_EQ(names(x), "blur countdown delay metro timer");
    run(view, "browser_objects");
    EXPECT_EQ(panel_of(view), nullptr);
}

TEST_F(Panels, InsertWhatIsClickedTwiceInOneStep) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open_window();
    run(view, "browser_objects");
    ASSERT_NE(panel_of(view), nullptr);
    // Added while the panel is already open. The search typed below finds it, so the results come
    // from a fresh query and not from what was known at opening.
    index->add("object", "", {{"_name", "toggle"}, {"_tags", "Boxes"}});
    load_external("toggle");
    type(panel_of(view), "toggle");
    ASSERT_EQ(names(panel_of(view)), "toggle");
    // The row is passed as 0L because the untyped call expects arguments of pointer size. Row 0 is
    // toggle, as the assertion before has made sure.
    object_method(panel_of(view), "results_itemdblclick"_sym, 0L);
    settle();
    EXPECT_EQ(boxes(view), "toggle ");
    // A single undo has to empty the patcher again. If inserting took several steps, something
    // would be left of them.
    run(view, "undo");
    EXPECT_EQ(boxes(view), "");
}

// The panel makes room for the drop, and closes after it.
TEST_F(Panels, LetGoOfWhatIsDragged) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open_window();
    run(view, "browser_objects");
    _patcherbrowser* const x = panel_of(view);
    ASSERT_NE(x, nullptr);
    load_external("toggle");
    index->add("object", "", {{"_name", "toggle"}, {"_tags", "Boxes"}});
    type(x, "toggle");
    object* dragged = nullptr;
    // Asks for what a drag of row 0 carries. Each request makes a new object, as the second one
    // below shows, so the pointers differ though the row is the same.
    object_method(x, "results_getdrag"_sym, 0L, &dragged);
    ASSERT_NE(dragged, nullptr);
    object* another = nullptr; // of the same drag, which may bring many
    object_method(x, "results_getdrag"_sym, 0L, &another);
    ASSERT_NE(another, nullptr);
    EXPECT_NE(another, dragged);
    _jdrag* const drag = jdrag_new();
    jdrag_addsource(drag, dragged, nullptr);
    // The order follows a real drag: the view says that one is active, the panel shrinks, the drop
    // inserts the box, and the view says that the drag is over. The panel is still open after that
    // and closes at mouseup.
    object_method(view, "dragactive"_sym, 1L);
    EXPECT_TRUE(x->shrunk);
    object_method(view->patcher, "insertdrag"_sym, drag, view);
    object_method(view, "dragactive"_sym, 0L);
    EXPECT_EQ(panel_of(view), x);
    object_method(x, "mouseup"_sym);
    EXPECT_EQ(panel_of(view), nullptr);
    // The panel is gone by now, so the dragged object must hold its name itself and not rely on
    // the panel's results.
    EXPECT_STREQ(jdrag_getitemstring(drag, 0, 0, 0), "toggle"); // still there for the patcher
    EXPECT_EQ(boxes(view), "toggle ");
    run(view, "undo");
    EXPECT_EQ(boxes(view), "");
}

// The first click beside them ends a drag that led nowhere.
TEST_F(Panels, CloseAtAClickBesideThemAlsoAfterADrag) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open_window();
    // Both rounds use the same view. The first has to leave the panel closed, because the command
    // at the start of the second would otherwise close it instead of opening it.
    for (const bool dragged : {false, true}) {
        SCOPED_TRACE(dragged);
        run(view, "browser_objects");
        _patcherbrowser* const x = panel_of(view);
        ASSERT_NE(x, nullptr);
        // A point 30 pixels from the right edge at half height, which has to stay outside the
        // panel for the click to count as beside it.
        const juce::Point<int> beside{view->canvas->getWidth() - 30, view->canvas->getHeight() / 2};
        if (dragged) {
            object* dragger = nullptr;
            object_method(x, "results_getdrag"_sym, 0L, &dragger);
            ASSERT_NE(dragger, nullptr);
            // Frees the dragged object without a drop or a mouseup, so the panel has been told of
            // a drag but not of its end. The next click is used up by that and leaves the same
            // panel open; the one after it closes the panel.
            object_free(dragger);
            click(*view->canvas, beside);
            settle();
            ASSERT_EQ(panel_of(view), x);
        }
        click(*view->canvas, beside);
        settle();
        EXPECT_EQ(panel_of(view), nullptr);
    }
}

TEST_F(Panels, RememberTheirTab) {
    if (!runs_on_display())
        return;
    index->add("object", "", {{"_name", "glow"}, {"_package", "Vurble"}, {"_tags", "Light"}});
    _patcherview* const view = open_window();
    run(view, "browser_objects");
    _patcherbrowser* x = panel_of(view);
    ASSERT_NE(x, nullptr);
    atom second;
    atom_setlong(&second, 1);
    // Tabs count from 0, so 1 is the second. It leaves blur and glow, the two objects of the
    // Vurble package.
    object_attr_setvalueof(x->filtertabs, "selected"_sym, 1, &second);
    settle();
    EXPECT_EQ(names(x), "blur glow"); // Vurble
    // Closes the panel and opens it again. The former pointer must not be used after this, which
    // is why callers take the one returned.
    const auto open_again = [&] {
        run(view, "browser_objects");
        run(view, "browser_objects");
        return panel_of(view);
    };
    x = open_again();
    ASSERT_NE(x, nullptr);
    EXPECT_EQ(names(x), "blur glow");

    // Prepares the answer to the menu before it opens: the popup call below picks the item during
    // the call, so choosing afterwards would come too late.
    choose("Light"); // and the part of it
    using popup = void (*)(void*, long, _rect);
    ((popup)zgetfn(x, "filtertab_itemsubmenupopup"_sym))(x, 1, {200, 200, 80, 20});
    settle();
    EXPECT_EQ(names(x), "glow");
    x = open_again();
    ASSERT_NE(x, nullptr);
    EXPECT_EQ(names(x), "glow");
}

// What plays in a grid plays on when somebody chooses the grid again.
TEST_F(Panels, MakeResultsAnewOnlyForAnotherView) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open_window();
    run(view, "browser_images");
    _patcherbrowser* const x = panel_of(view);
    ASSERT_NE(x, nullptr);
    // Presses the click area of one choice, checks that its icon alone is switched on, and returns
    // the class of the object that now shows the results. It reads x->results after settling,
    // because a change of view may have replaced that object.
    const auto show_as = [&](panelview which) {
        object_method(x, "clickscreen_mousedown"_sym, x->choices[which].area);
        settle();
        for (int i = 0; i < VIEW_COUNT; ++i)
            EXPECT_EQ(((const svgcolor*)x->choices[i].icon)->state, i == which);
        return object_classname(x->results)->name;
    };
    save(paint(x->view, 2), "panel.png");
    for (const viewchoice& each : x->choices) { // an icon and a name
        juce::Component* icon = nullptr;
        object_method(x->view, "getcontainedcomponent"_sym, each.icon, &icon);
        ASSERT_NE(icon, nullptr);
        const juce::Image drawn = icon->createComponentSnapshot(icon->getLocalBounds());
        int pixels = 0;
        for (int i = 0; i < drawn.getWidth() * drawn.getHeight(); ++i)
            pixels += drawn.getPixelAt(i % drawn.getWidth(), i / drawn.getWidth()).getAlpha() > 0;
        EXPECT_GT(pixels, 10);
    }
    EXPECT_STREQ(show_as(VIEW_LIST), "results");
    EXPECT_STREQ(show_as(VIEW_GRID), "photogrid");
    // An unusual size serves as a mark on this very grid. A grid made anew would start with its
    // own size, so finding 77 after the second choice shows that the object was kept.
    object_attr_setlong(x->results, "itemsize"_sym, 77);
    EXPECT_STREQ(show_as(VIEW_GRID), "photogrid");
    EXPECT_EQ(object_attr_getlong(x->results, "itemsize"_sym), 77);
}

// Where nothing is known yet, files are found beside the patcher: if it has one.
TEST_F(Panels, ShowTheFolderOfThePatcherWhileTheyAreEmpty) {
    if (!runs_on_display())
        return;
    const TestFolder files;
    files.write("song.zubpat", "{}");
    _patcherview* const view = open_window();
    // Static, so that the function below can count without capturing anything; a lambda with
    // captures couldn't be turned into a plain method pointer.
    static int s_shown;
    // Gives the window's holder a method of the test's own for showinfinder, so that a press is
    // counted here.
    object_addmethod(
        view->holder, (method) + [](void*) { ++s_shown; }, "showinfinder", ATYPE_CANT, 0);
    // Opens the category, finds out whether its empty message acts as a button, presses it and
    // closes the panel again. The press must send showinfinder once if it is a button and not at
    // all if it isn't, which is why the count is compared with a bool.
    const auto offers = [&](const char* category) {
        run(view, category);
        const _patcherbrowser* const x = panel_of(view);
        handle_messages(300); // it slides out
        save(paint(x->view), (std::string(category) + ".png").c_str());
        const auto message = x->parts->empty->message.createAccessibilityHandler();
        const bool button = message->getRole() == juce::AccessibilityRole::button;
        // The counter outlives each call, so it starts from 0 before the press.
        s_shown = 0;
        message->getActions().invoke(juce::AccessibilityActionType::press);
        EXPECT_EQ(s_shown, button);
        run(view, category);
        return button;
    };
    EXPECT_FALSE(offers("browser_images"));
    // From here the patcher has a file in the test folder. Images and audio then offer that
    // folder, while plugins still don't.
    jpatcher_filename(view->patcher, "song.zubpat", files.id());
    EXPECT_TRUE(offers("browser_images"));
    load_theme("light.zubtheme");
    EXPECT_TRUE(offers("browser_audio"));
    EXPECT_FALSE(offers("browser_plugin"));
}

TEST_F(Panels, CloseWithWhatTheyServe) {
    if (!runs_on_display())
        return;
    _patcherview* view = open_window();
    run(view, "browser_objects");
    ASSERT_NE(panel_of(view), nullptr);
    juce::ComponentPeer* const peer = view->canvas->getPeer();
    // This click goes to the native window and not straight to a component, so it arrives at some
    // later time and the test waits for it.
    click_window(peer->getNativeHandle(), view->frame->getWidth() - 40,
                 view->frame->getHeight() - 60);
    EXPECT_TRUE(wait_until([&] { return !panel_of(view); }));

    run(view, "browser_objects");
    ASSERT_NE(panel_of(view), nullptr);
    object_method(view, "wclose"_sym);
    handle_messages(50);
    EXPECT_EQ(panel_of(view), nullptr);
    // The symbol must not keep pointing to something that went with the window.
    EXPECT_EQ("__patcherbrowser__"_sym->thing, nullptr);

    view = open_window();
    run(view, "browser_objects");
    _patcherbrowser* const x = panel_of(view);
    ASSERT_NE(x, nullptr);
    object_method(x, "mouseup"_sym); // nothing was dragged
    EXPECT_EQ(panel_of(view), x);
    // Shrinks twice on purpose: the second time must not undo the first. The mouseup then closes
    // the panel, as it did not do before anything had shrunk.
    object_method(x, "shrink"_sym);
    object_method(x, "shrink"_sym);
    object_method(x, "mouseup"_sym);
    EXPECT_EQ(panel_of(view), nullptr);
}

TEST_F(Panels, AreOfferedOnlyWithAnIndex) {
    if (!runs_on_display())
        return;
    const auto offered = [&] {
        // Opens a new window for each question, so the toolbar is built with the index as it is at
        // that moment.
        _patcherview* const view = open_window();
        return view->frame->getToolbarItemForCommand("browser_objects"_sym) != nullptr;
    };
    EXPECT_TRUE(offered());
    index = nullptr;
    EXPECT_FALSE(offered());
}

// It stands among the boxes, and has no owner, view or patcher there.
TEST_F(Panels, LiveAndDieInABoxThatWasTyped) {
    _jpatcher* const p = new_patcher();
    _jbox* const box = newobject_sprintf(p, "@zubclass newobj @text patcherbrowser");
    ASSERT_NE(box, nullptr);
    void* const x = jbox_get_object(box);
    // Each message goes out with a zero argument, which for clickscreen_mousedown means no click
    // area. Every one has to cope with the missing owner and view.
    for (const char* message : {"clickscreen_mousedown", "initquery", "sendquery",
                                "updatefiltertabs", "shrink", "mouseup", "enableclickscreen"})
        object_method(x, gensym(message), 0L);
    // Starts at -1 so that the 0 expected below must have been written by the panel.
    long count = -1;
    object_method(x, "results_count"_sym, &count);
    EXPECT_EQ(count, 0);
}

// All categories, while one opens them, types, chooses a tab and a result.
TEST_F(Panels, LookAsStored) {
    if (!runs_on_display())
        return;
    load_externals();
    index->add("audiofile", "drum.wav",
               {{"_name", "drum"}, {"_path", "~/sounds"}, {"_meta", R"({"duration": 1500.})"}});
    index->add("audiofile", "harp.wav",
               {{"_name", "harp"}, {"_path", "~/sounds"}, {"_meta", R"({"duration": 5500.})"}});
    index->add("imagefile", "sea.png", {{"_path", "~/pictures"}});
    index->add("imagefile", "sky.png", {{"_path", "~/pictures"}});
    index->add("moviefile", "waves.mp4", {{"_path", "~/films"}});
    index->add("snippetfile", "strum.zubsnip", {{"_path", "~/snippets"}, {"_desc", "A chord"}});
    index->add("audioplugin", "Smooth Gain.vst3", {{"_path", "~/plugins"}});
    _patcherview* const view = open_window();
    WindowStory story;
    for (const char* const category :
         {"browser_objects", "browser_audio", "browser_images", "browser_video", "browser_snippet",
          "browser_plugin", "browsecollections"}) {
        run(view, category);
        // Fetches the panel anew at each step, since after the last one it is closed and there is
        // nothing to list.
        const auto tell = [&](const std::string& step) {
            const _patcherbrowser* const x = panel_of(view);
            story.tell(std::string(category) + ", " + step);
            story.text += x ? "    finds " + names(x) + "\n" : "";
            story.text += x && x->parts->empty ? "    says that there is nothing\n" : "";
        };
        tell("open");
        _patcherbrowser* const x = panel_of(view);
        ASSERT_NE(x, nullptr) << category;
        object_method(x, "results_itemselected"_sym, 0L);
        settle();
        tell("the first result");
        story.text += answers(x);
        // Types the first letter of the first result. For a category without results this is an
        // empty text, because substr at the end of an empty string is allowed.
        type(x, names(x).substr(0, 1).c_str());
        tell("typed its first letter");
        type(x, "no such thing");
        tell("typed what isn't there");
        type(x, "");
        tell("typed nothing");
        // Not every category has tabs or a choice of views, so both are looked for before they are
        // used. Skipped steps simply don't appear in the story.
        if (x->filtertabs) {
            atom second;
            atom_setlong(&second, 1);
            object_attr_setvalueof(x->filtertabs, "selected"_sym, 1, &second);
            settle();
            tell("the second tab");
        }
        if (x->choices[VIEW_LIST].area) {
            object_method(x, "clickscreen_mousedown"_sym, x->choices[VIEW_LIST].area);
            settle();
            tell("as a list");
            object_method(x, "clickscreen_mousedown"_sym, x->choices[VIEW_GRID].area);
            settle();
            tell("as a grid");
        }
        // Closes this category before the next one opens, so each starts from a closed panel.
        run(view, category);
        tell("closed");
    }
    expect_stored("tests/browser/windows/filebrowser/panels.txt", story.text);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
