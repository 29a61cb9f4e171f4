// What the box says to the program that shows its pages, and what it makes of the answers. Here
// that program is a script: it says back all that it is told, and answers each "load" with the
// events of a file, and "open" with the window whose number stands in another one.
#include "kernel/object/symbol_literal.h"
#include "patcher/dragging/jdrag.h"
#include "patcher/functions.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/objects.h"
#include "tests/support/receiver.h"
#include "tests/support/stored.h"
#include "tests/support/texts.h"
#include "tests/support/toldstory.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/offscreenwindow.h"
#include "tests/view/support/view.h"
#include "tests/web/support/findtext.h"
#include "web/cweb.h"
#include "web/pagebox.h"
#include "web/pagecomponents.h"
#include "web/webkit/MyWebComponent.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <X11/Xlib.h>

#include <algorithm>
#include <csignal>
#include <cstddef>
#include <cstring>
#include <memory>
#include <vector>
#undef KeyPress

namespace {

constexpr char script[] = R"(#!/bin/bash
while IFS= read -r -d '' line <&3; do
    view=${line%% *}
    printf '%s failure %s\0' "$view" "told ${line#* }" >&4
    [[ $line == *' open '* && -e ${0%/*}/window ]] && read -r window < "${0%/*}/window" &&
        printf '%s window %s\0' "$view" "$window" >&4
    [[ $line == *' load '* ]] && while IFS= read -r event; do
        printf '%s %s\0' "$view" "$event" >&4
    done < "${0%/*}/events"
done
)";

// Gives each test a folder with the script and its events, and a box to talk to. What a test
// writes into "events" is read at the next "load", so it has to be there before the command that
// causes one.
class ViewerOfPages : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        // Without this, a write to a script that has already ended would kill the test itself.
        signal(SIGPIPE, SIG_IGN); // as the program does
        write("viewer", script);
        // There from the start, though empty, since a "load" opens it in any case.
        write("events", "");
        // The script can be started only with the right to execute it.
        std::filesystem::permissions(folder / "viewer", std::filesystem::perms::owner_all);
        webkit_setviewer((folder / "viewer").c_str());
    }
    void TearDown() override {
        // The canvas of the view is a child of this window but not owned by it, so the window lets
        // go of it before the base class tears down the rest.
        window.reset();
        ViewTest::TearDown();
    }

    void open() {
        _jpatcher* const p = new_patcher();
        box = new_box(p, "rudi", R"({"id": "page", "patching_rect": [10, 10, 300, 200]})");
        // The receiver is connected before there is a view, so that nothing sent while the page
        // comes up is lost.
        outlet_add(outlet_nth(box, 0), out = receiver_new("out"));
        view = show(p, 400, 300);
        window = std::make_unique<juce::Component>();
        window->setBounds(0, 0, 400, 300);
        window->addAndMakeVisible(view->canvas);
        window->addToDesktop(0);
        window->setVisible(true);
    }

    // All that came of it, once the program has heard of a last command.
    void tell(const std::string& step, const std::string& message) {
        const std::vector<atom> atoms = atoms_from_text(message);
        object_method_typed(box, atom_getsym(atoms.data()), (long)atoms.size() - 1,
                            (atom*)atoms.data() + 1, nullptr);
        note(step);
    }
    void note(const std::string& step) {
        // This reload is a marker. The script answers in order, so when its echo arrives, what the
        // step itself brought has arrived before it.
        object_method_typed(box, "reload"_sym, 0, nullptr, nullptr);
        std::string said;
        const auto came = [&] {
            pass_time(0);
            const std::string more = posted();
            // Kept from one poll to the next, so the marker is found even if it comes in the midst
            // of other lines or polls later than they do.
            said += more.empty() ? "" : more + "\n";
            return said.find("told reload") != said.npos;
        };
        // Five waits at most. If the marker never comes, the step is written down with what there
        // is, and the comparison with the stored text shows what is missing.
        for (int i = 0; i < 5 && !wait_until(came); ++i) { // a busy machine takes its time
        }
        text += step + "\n";
        // What was posted comes first, then what left the outlet. Within each the order is kept,
        // but the text does not show how the two were mixed in time.
        for (const std::string& all : {said, ::heard()})
            for (std::string line : lines_of(all)) {
                if (line.starts_with("out: history http")) // ends with the time
                    line.resize(line.rfind(' '));
                // The echo of the marker is left out by comparing the whole line. The space at its
                // end belongs to it, as the script repeats what follows the view, blanks included.
                text += line == "told reload " ? "" : "  " + line + "\n";
            }
        text += "  url " + describe(box, "url");
        for (const char* const question :
             {"canback", "canforward", "cancut", "cancopy", "canpaste", "canselectall"}) {
            // Set back for each question, so that one left unanswered counts as a no and does not
            // inherit the answer before it.
            char answer = 0;
            object_method(box, gensym(question), &answer);
            text += answer ? std::string(" ") + question : "";
        }
        text += "\n";
    }

    // Grows with each step and is compared once, at the end of the test.
    std::string text;
    _jbox* box = nullptr;
    receiver* out = nullptr;
    _patcherview* view = nullptr;
    std::unique_ptr<juce::Component> window;
};

} // namespace

// Leads one box through a history of pages, failures and odd events and compares the whole account
// with a stored one. The steps build on each other: "back" means something only after the pages
// read before it, so a step moved or added changes those that follow.
TEST_F(ViewerOfPages, HearsAndIsHeardAsStored) {
    if (!runs_on_display())
        return;
    open();
    tell("a first page", "read http://127.0.0.1/one");
    // For each step its name in the account, the events that answer its next load, and the message
    // that is sent to the box.
    const struct {
        const char *step, *events, *message;
    } steps[] = {
        {"a page with a title", "title One\naddress http://127.0.0.1/one/",
         "read http://127.0.0.1/one"},
        {"a second", "title Two\naddress http://127.0.0.1/two?a#b", "read http://127.0.0.1/two"},
        {"a third", "title Three\naddress http://127.0.0.1/three", "read http://127.0.0.1/three"},
        {"back", "title Two\naddress http://127.0.0.1/two?a#b", "back"},
        {"back again", "title One\naddress http://127.0.0.1/one/", "back"},
        {"forward", "title Two\naddress http://127.0.0.1/two?a#b", "forward"},
        {"back to one that is gone", "error no such server", "back"},
        {"one that fails", "error no such server", "read http://nowhere/"},
        {"resources, not asked for", "resources 3 2 1", "read http://127.0.0.1/one"},
        {"resources", "resources 3 2 1\nresources 4 3 1", "read http://127.0.0.1/one"},
        {"something is selected", "selection 1", "read http://127.0.0.1/one"},
        {"links", "link zubmessage:a/1/b%20c\nlink zubmessage:%00\nlink zubmessage:x%zz\nlink none",
         "read http://127.0.0.1/one"},
        {"links that are refused", "refusedlink zub:quit\nrefusedlink zub:quit",
         "read http://127.0.0.1/one"},
        {"keys", "key 65470 4\nkey 97 1", "read http://127.0.0.1/one"},
        {"nonsense", "\nnothing\nnothing at all\n", "read http://127.0.0.1/one"},
        {"no address", "", "read"},
        {"the history", "", "gethistory"},
    };
    for (const auto& each : steps) {
        // The newline at the end is needed: the "read" of the shell reports failure for a last
        // line without one, and the loop in the script would drop that event. With no events at
        // all it leaves one empty line, which is an empty event if a load follows.
        write("events", each.events + std::string("\n"));
        // Matches the whole name, so "resources, not asked for" still runs with the report off.
        // From here on it stays on, also for the later steps.
        if (!strcmp(each.step, "resources"))
            object_attr_setchar(box, "res_report"_sym, 1);
        tell(each.step, each.message);
    }
    // These go to the box without arguments, and each gets an entry of its own in the account.
    for (const char* const edit : {"bcut", "bcopy", "bpaste", "selectall"}) {
        object_method(box, gensym(edit));
        note(edit);
    }
    // The view writes the component into a variable that starts as null. A cast of null gives null
    // again, so the check below catches both a missing component and one of another kind.
    auto* const page = dynamic_cast<MyWebComponent*>([&] {
        juce::Component* found = nullptr;
        object_method(view, "getcontainedcomponent"_sym, box, &found);
        return found;
    }());
    ASSERT_NE(page, nullptr);
    // The same word twice, then backwards, then another word backwards, and one more search after
    // the end: the changes of word and direction that a search can meet. One note gathers them, so
    // their order shows in the account.
    page->searchNext("word");
    page->searchNext("word");
    page->searchPrev("word");
    page->searchPrev("other");
    page->endSearch();
    page->searchNext("other");
    note("searches");
    expect_stored("tests/web/webkit/viewer.txt", text);
}

// The commands ask the box that has the keys, here one that shows no page yet.
TEST_F(ViewerOfPages, SaysWhatCanBeEdited) {
    _jpatcher* const p = new_patcher();
    box = new_box(p, "rudi", R"({"id": "page"})");
    view = show(p);
    patcherview_set_locked(view, 1);
    // The box needs the focus before the commands are asked about, and the check that follows
    // makes sure it got it. Otherwise a no could come from there being no box to ask.
    view->canvas->setFocusBox(box);
    ASSERT_EQ(view->canvas->getFocusBox(), box);
    // Kept to compare with after each question. The answer travels through a pointer, and one that
    // pointed at the view would overwrite its head.
    const auto* const messages = view->header.entry;
    for (const char* const command : {"cut", "copy", "paste", "selectall"}) {
        EXPECT_FALSE(object_commandenabled(view, gensym(command))) << command;
        // Stops the test at once, as a view with a changed head cannot be asked again.
        ASSERT_EQ(view->header.entry, messages) << "the answer was written into the view";
    }
}

// Each view has a page of its own. Here only that of the second has something selected.
TEST_F(ViewerOfPages, EditsThePageThatHasTheKeys) {
    _jpatcher* const p = new_patcher();
    box = new_box(p, "rudi", R"({"id": "page", "url": "http://127.0.0.1/one"})");
    // Holds both windows until the end of the test, so that both pages still exist when the box is
    // asked.
    std::vector<std::unique_ptr<OffscreenWindow>> windows;
    std::vector<MyWebComponent*> pages;
    for (const char* const events : {"", "selection 1\n"}) {
        // Written before the view is shown, as its page loads by itself. Both pages read the same
        // file, so the first must be done before the second round changes it, and the wait below
        // sees to that.
        write("events", events);
        _patcherview* const each = show(p);
        patcherview_set_locked(each, 1);
        windows.push_back(std::make_unique<OffscreenWindow>(each));
        pass_time(600); // the address of the file waits for a view
        pages.push_back(component_in<MyWebComponent>(box, each));
        ASSERT_TRUE(pages.back() && pages.back()->getWeb());
        pages.back()->getWeb()->reload(); // answered after the events
        // New for each page, or the echo from the first would end the wait for the second.
        std::string said;
        for (int i = 0; i < 5 && !wait_until([&] {
                            said += posted();
                            return said.find("told reload") != said.npos;
                        });
             ++i) {
        }
    }
    const auto can_copy = [this] {
        char answer = 0;
        object_method(box, "cancopy"_sym, &answer);
        return answer != 0;
    };
    // No page has the keys yet, so the selection in the second one does not count.
    EXPECT_FALSE(can_copy());
    // A JUCE component takes the focus itself only if it wants it, so this has to come before the
    // grab.
    pages[1]->setWantsKeyboardFocus(true);
    pages[1]->grabKeyboardFocus();
    EXPECT_TRUE(can_copy());
}

// What inspectors are told of the attributes that only this box has: class.txt.
TEST_F(ViewerOfPages, DescribesItsAttributesAsStored) {
    box = new_box(new_patcher(), "rudi", R"({"id": "page"})");
    std::string all;
    for (const char* const name :
         {"autosize", "autosize_margins", "enablefind", "ignoreclick", "patcher_title",
          "patcher_title_prefix", "patching_rect", "res_report", "scrollbars", "url"}) {
        // The attribute is an object with attributes of its own, and those are what is listed
        // under its name and type.
        void* const attribute = object_attr_get(box, gensym(name));
        ASSERT_NE(attribute, nullptr) << name;
        all += std::string(name) + " " + ((_attr*)attribute)->type->name + "\n";
        long count = 0;
        symbol** names = nullptr;
        object_attr_getnames(attribute, &count, &names);
        std::vector<std::string> lines;
        for (long i = 0; i < count; ++i)
            lines.push_back("  " + std::string(names[i]->name) + " " +
                            describe(attribute, names[i]->name) + "\n");
        // The array came from the call above and is freed here, once the names have been copied
        // into the lines.
        sysmem_freeptr(names);
        // Sorted, so that the stored text does not depend on the order in which the attributes
        // were added.
        std::sort(lines.begin(), lines.end());
        for (const std::string& each : lines)
            all += each;
    }
    const _jbox* const x = box;
    all += "ports " + std::to_string(x->drawfirstin) + ", border " + std::to_string(x->drawborder) +
           ", grows " + std::to_string(x->growboth) + ", highlight " +
           std::to_string(x->canhilite) + "\n";
    expect_stored("tests/web/webkit/class.txt", all);
}

// This engine has neither a proxy of its own nor a port for debugging, and nothing to end.
TEST(EngineOfPages, HasNoSettings) {
    // Holds a text beforehand, to show that the failing call leaves the buffer as it was.
    char url[] = "as before";
    cweb_setproxyurltofile("localhost:1");
    EXPECT_EQ(cweb_getproxyurlfromfile(url, sizeof url), -1);
    EXPECT_STREQ(url, "as before");
    // The port is set to 5 and still read as 0, so the setting has no effect.
    cweb_setremotedebuggingport(5);
    EXPECT_EQ(cweb_getremotedebuggingport(), 0);
    EXPECT_EQ(zub_cef_shutdown(0), 0);
    EXPECT_EQ(zub_cef_shutdown(1), 0);
}

// Three outcomes are told apart: escapes that are decoded, such as "%41" to "A"; those that stay
// as written, for slash, percent, plus and the zero byte; and texts that are refused. Refused are
// an escape cut short, one with a digit that is not hexadecimal, and "%C3" alone, which starts a
// UTF-8 character and does not finish it.
TEST(EngineOfPages, ReadsWhatItsLinksSay) {
    const struct {
        const char *path, *text; // null: it is none
    } cases[] = {
        {"", ""},
        {"a/b c", "a/b c"},
        {"a%20b%41", "a bA"},
        {"%2f%2F%25%2b", "%2f%2F%25%2b"}, // for those who read its parts
        {"%C3%a4", "ä"},
        {"%00a", "%00a"},
        {"%C3", nullptr},
        {"a%", nullptr},
        {"a%4", nullptr},
        {"%4g", nullptr},
        {"%g4", nullptr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.path);
        // Not empty, so that the case "" proves that the result is written. After a refusal the
        // text is not looked at.
        std::string text = "before";
        EXPECT_EQ(unescape_link(c.path, &text), c.text != nullptr);
        if (c.text) {
            EXPECT_EQ(text, c.text);
        }
    }
}

namespace {

// Something to drag over the box.
struct draggedthing {
    // Comes first, so that a pointer to the thing is also one to its object.
    object header;
    symbol *dragrole, *name;
};

zubclass* things() {
    // The class is made and registered at the first call, and later calls give back the same one,
    // so it is never registered twice.
    static zubclass* const c = [] {
        // There is no constructor, so whoever allocates a thing has to fill in its role and name
        // before using it.
        zubclass* const made =
            class_new("draggedthing", nullptr, nullptr, sizeof(draggedthing), nullptr, 0);
        class_addattr(made, attr_offset_new("dragrole", "symbol"_sym, 0, nullptr, nullptr,
                                            offsetof(draggedthing, dragrole)));
        class_addmethod(
            made,
            (method) + [](draggedthing* x, symbol** name) -> void* {
                // The name is returned in any case, and also written to the caller's pointer if
                // there is one.
                if (name)
                    *name = x->name;
                return x->name;
            },
            "getname", ATYPE_CANT, 0);
        class_register("nobox"_sym, made);
        return made;
    }();
    return c;
}

// Stands for whatever in the window would hear the keys that a page passes on. It notes each by
// its description, one to a line, and claims it, so that it goes no further.
struct HeardKeys : juce::KeyListener {
    bool keyPressed(const juce::KeyPress& key, juce::Component*) override {
        all += key.getTextDescription().toStdString() + "\n";
        return true;
    }
    std::string all;
};

} // namespace

// What patchers and users do with the box: patcher.txt.
TEST_F(ViewerOfPages, ShowsTheBoxAsStored) {
    // Runs the steps of a stored story: the verbs below act on the box, and after them "told"
    // gathers what was said and "state" tells how things stand.
    if (!runs_on_display())
        return;
    using Words = ToldStory::Words;
    zubclass* const views = class_findbyname("nobox"_sym, "patcherview"_sym);
    // Fetched before the replacement, so that the last line of the test can put it back. The class
    // is shared with other tests in this process.
    const method getfindtext = class_method(views, "getfindtext"_sym);
    class_replacemethod(views, (method)view_getfindtext, "getfindtext", ATYPE_CANT, 0);
    // Looked up anew at each use, as showing, reopening and beginning again replace the page.
    const auto page = [&]() -> MyWebComponent* {
        return view ? component_in<MyWebComponent>(box, view) : nullptr;
    };
    ToldStory story;
    story.begin = [&] {
        // The window goes first, then the view, then the box. The members are set to null before
        // the objects are freed, so that nothing below takes them for living ones.
        window.reset();
        for (void* const each :
             {(void*)std::exchange(view, nullptr), (void*)std::exchange(box, nullptr)})
            if (each)
                object_free(each);
        ::heard();
        // A number left from an earlier story would answer the next "open" with a window that does
        // not belong to it.
        std::filesystem::remove(folder / "window");
    };
    story.told = [&] {
        std::string said;
        const auto listen = [&] {
            pass_time(0);
            const std::string more = posted();
            said += more.empty() ? "" : more + "\n";
        };
        handle_messages(1);
        pass_time(600);                   // what waits for a view
        if (page() && page()->getWeb()) { // it says back all that it is told
            // Where it has a window, that leads to more.
            for (int left = std::filesystem::exists(folder / "window") ? 2 : 1; left > 0; --left) {
                // The second round searches from here, or the echo of the first would end it at
                // once. It is there because the window that came in the first leads the box to
                // send more.
                const size_t before = said.size();
                page()->getWeb()->reload();
                for (int i = 0; i < 5 && !wait_until([&] {
                                    listen();
                                    return said.find("told reload", before) != said.npos;
                                });
                     ++i) {
                }
            }
        }
        listen();
        // Both forms go, with and without the space at the end, wherever they stand, so the number
        // of reloads used for waiting does not show.
        for (const char* const each : {"told reload \n", "told reload\n"})
            for (size_t at; (at = said.find(each)) != said.npos;) // a step may reload it, too
                said.erase(at, strlen(each));
        const std::string out = ::heard();
        std::string all = said + out + (out.empty() ? "" : "\n");
        // The folder differs from run to run, so stored texts hold a word in its place.
        return replaced(all, folder.string(), "FOLDER");
    };
    story.state = [&] {
        // Grows with what exists: empty without a box, then the facts of the box, and those of the
        // page once there is a view.
        ToldStory::State state;
        if (!box)
            return state;
        const auto* const x = (pagebox*)box;
        state["url"] = object_attr_getsym(box, "url"_sym)->name;
        state["url"] = replaced(state["url"], folder.string(), "FOLDER");
        state["follows"] = x->watcher ? x->watchedname->name : "no file";
        state["patcher"] = jpatcher_get_title(jbox_get_patcher(box))->name;
        const _rect& r = box->patching_rect;
        state["box"] =
            juce::Rectangle<double>(r.x, r.y, r.width, r.height).toString().toStdString();
        if (!view)
            return state;
        state["find bar"] = x->findview ? "searches the page" : "";
        // A page that does not exist is told as one that hides.
        state["page"] = page() && page()->isVisible() ? "shows" : "hides";
        return state;
    };
    const auto atoms_behind = [&](const Words& w) {
        std::string text;
        // Starts at 1, as the first word is the name of the message or attribute. "FOLDER" becomes
        // the real path before the text is split into atoms.
        for (size_t i = 1; i < w.size(); ++i)
            text += w[i] + " ";
        text = replaced(text, "FOLDER", folder.string());
        return atoms_from_text(text);
    };
    story.verbs["file"] = [&](const Words& w) { write(w[0], w[1]); };
    // Two events, each with the newline that the script needs to see it.
    story.verbs["events"] = [&](const Words& w) { write("events", w[0] + "\n" + w[1] + "\n"); };
    story.verbs["box"] = [&](const Words& w) {
        // Clears the events of an earlier story, which would otherwise answer the first load of
        // this box.
        write("events", "");
        // The word is set into the braces right after the rectangle, so it is either empty or
        // begins with a comma, as in: , "url": "x".
        box = new_box(new_patcher(), "rudi",
                      (R"({"patching_rect": [10, 10, 300, 200])" + w[0] + "}").c_str());
        outlet_add(outlet_nth(box, 0), receiver_new("out"));
    };
    story.verbs["reopen"] = [&](const Words&) { // from what its file would hold
        _dictionary* const saved = dictionary_new();
        void* contents = nullptr;
        jpatcher_appendtodictionary((_jpatcher*)jbox_get_patcher(box), saved);
        dictionary_getdictionary(saved, "patcher"_sym, &contents);
        // The text is made before the dictionary that holds the contents is freed, and before the
        // old box goes. The new patcher is then built from that text alone.
        const std::string file = json((_dictionary*)contents);
        object_free(saved);
        story.begin();
        box = (_jbox*)jpatcher_get_firstobject(new_patcher(file.c_str()));
        outlet_add(outlet_nth(box, 0), receiver_new("out"));
    };
    story.verbs["show"] = [&](const Words&) {
        view = ViewTest::show((_jpatcher*)jbox_get_patcher(box), 400, 300);
        patcherview_set_locked(view, 1);
        window = std::make_unique<juce::Component>();
        window->setBounds(0, 0, 400, 300);
        window->addAndMakeVisible(view->canvas);
        window->addToDesktop(0);
        window->setVisible(true);
    };
    story.verbs["lock"] = [&](const Words&) { patcherview_set_locked(view, 1); };
    story.verbs["unlock"] = [&](const Words&) { patcherview_set_locked(view, 0); };
    story.verbs["resize"] = [&](const Words& w) {
        view->canvas->setSize(std::stoi(w[0]), std::stoi(w[1]));
        // The news of the changed rectangle is sent by hand, after the size is set, so that
        // whoever hears it finds the new one.
        object_notify(view, "attr_modified"_sym, object_attr_get(view, "visiblecanvasrect"_sym));
    };
    // The next page draws into a window, as that of another program.
    Display* const server = XOpenDisplay(nullptr);
    ASSERT_TRUE(server);
    story.verbs["embed"] = [&](const Words&) {
        const Window made =
            XCreateSimpleWindow(server, DefaultRootWindow(server), 0, 0, 10, 10, 0, 0, 0);
        // Xlib holds requests back, so without this the number could reach others before the
        // server has made the window.
        XSync(server, False);
        // Needs its newline, too: otherwise the script would take the read as failed and not
        // answer with the window.
        write("window", std::to_string(made) + "\n");
    };
    story.verbs["scroll"] = [&](const Words& w) {
        view->canvas->scrollTo(std::stoi(w[0]), std::stoi(w[1]), false);
    };
    story.verbs["cut"] = [&](const Words& w) { // what stands around it leaves that room
        view->canvas->setBounds(std::stoi(w[0]), std::stoi(w[1]), std::stoi(w[2]), std::stoi(w[3]));
    };
    story.verbs["left"] = [&](const Words& w) { // a key that the page has no use for
        HeardKeys keys;
        window->addKeyListener(&keys);
        // The listener is there just for this key and is removed before it goes out of scope. If
        // the key is not passed on, an empty line is told.
        page()->pressKey(std::stol(w[0]), std::stol(w[1]));
        window->removeKeyListener(&keys);
        story.say(keys.all.substr(0, keys.all.find('\n')));
    };
    story.verbs["drag"] = [&](const Words& w) {
        auto* const thing = (draggedthing*)object_alloc(things());
        thing->dragrole = gensym(w[0].c_str());
        thing->name = gensym(replaced(w[1], "FOLDER", folder.string()).c_str());
        _jdrag* const drag = jdrag_new();
        jdrag_addsource(drag, thing, nullptr);
        for (const char* const message : {"acceptsdrag_locked", "acceptsdrag_unlocked"}) {
            const long accepts = (long)object_method(box, gensym(message), drag, view);
            std::string line = std::to_string(accepts);
            // For example, an answer of 1 with one action gives: 1 'label' message, followed by
            // "for each" if it is iterated and "of another" if its target is not this box.
            for (const dropaction& each : *drag->actions)
                line += " '" + replaced(each.label, folder.string(), "FOLDER") + "' " +
                        each.message->name + (each.iterated ? " for each" : "") +
                        (each.target == (void*)box ? "" : " of another");
            story.say(line);
            // Empties the list, so that the second question does not show the actions of the
            // first.
            jdrag_clearactions(drag);
        }
        object_method(box, "drag_drag"_sym, drag, 0L);
        // Lets messages that the drop has queued run while the thing still exists.
        pass_time(0);
        object_free(thing);
    };
    story.verbs["say"] = [&](const Words& w) {
        std::vector<atom> atoms = atoms_behind(w);
        object_method_typed(box, gensym(w[0].c_str()), (long)atoms.size(), atoms.data(), nullptr);
    };
    story.verbs["set"] = [&](const Words& w) {
        std::vector<atom> atoms = atoms_behind(w);
        object_attr_setvalueof(box, gensym(w[0].c_str()), (long)atoms.size(), atoms.data());
    };
    story.verbs["call"] = [&](const Words& w) { object_method(box, gensym(w[0].c_str())); };
    story.verbs["find"] = [&](const Words& w) {
        // Set before the box is told, as the message itself carries no text.
        s_findtext = w[0];
        object_method(box, "findtextchanged"_sym);
    };
    story.verbs["showfind"] = [&](const Words&) {
        // A value that is neither yes nor no, so that a box that leaves it alone can be told from
        // one that answers.
        long shows = 7;
        object_method(box, "showfind"_sym, &shows);
        story.say(std::to_string(shows));
    };
    story.verbs["drop"] = [&](const Words& w) {
        std::vector<atom> atoms = atoms_behind(w); // the first word says how it ends
        typedef long (*drops)(void*, void*, _pt, long, atom*);
        // Called through its exact type because the point is passed by value.
        const auto drop = (drops)zgetfn(box, "dropfiles"_sym);
        story.say(std::to_string(drop(box, nullptr, {}, (long)atoms.size(), atoms.data())));
    };
    story.tell("tests/web/webkit/patcher.txt");
    // Clears away the last story while the connection is still open. Closing it destroys the
    // windows that "embed" made, so the page in one has to go first.
    story.begin();
    XCloseDisplay(server);
    class_replacemethod(views, getfindtext, "getfindtext", ATYPE_CANT, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
