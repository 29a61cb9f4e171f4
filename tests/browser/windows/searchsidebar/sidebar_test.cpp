// The search page of sidebars, told whole: see tests/support/toldstory.h. The engine of the page
// and the script that it asks are stand-ins, which write down what they are told.
#include "browser/search/searchserver.h"
#include "browser/windows/searchsidebar/sidebarsearch.h"
#include "files/types/filetype.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/startupclasses.h"
#include "tests/painted/components.h"
#include "tests/support/folder.h"
#include "tests/support/receiver.h"
#include "tests/support/stored.h"
#include "tests/support/texts.h"
#include "tests/support/toldstory.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/view.h"
#include "tests/web/support/fakeengine.h"
#include "view/frame/PatcherFrameComponent.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jpatcher.h"
#include "zub/linklist.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cstddef>
#include <cstring>
#include <regex>
#include <utility>

namespace {

// Kept outside the fixture because the script's handlers are plain functions without a test
// object. They append whole lines, and told() takes them out again, so that no line is told twice.
std::string s_told;

// Gives the atoms as one text with a space before it, or nothing at all when there are none, so
// that a bare message leaves no space at the end of its line. The text is copied before its buffer
// goes back to sysmem.
std::string text_of(long count, const atom* atoms) {
    long size = 0;
    char* text = nullptr;
    if (count > 0)
        atom_gettext(count, atoms, &size, &text, 0);
    const std::string all = text ? std::string(" ") + text : "";
    sysmem_freeptr(text);
    return all;
}

// Stands for "node.script".
struct Script {
    // Has to be the first member: the pointer from object_alloc() serves as the object and as the
    // Script.
    object header;
    void* obex;
    // Both are reached by offset through the attributes below, without getters or setters, so
    // whoever asks for "running" reads what hear() or the story has put here.
    long running, autostart;
    void* outs[2];
};
// The script made last, or null once it has been freed. The story reaches through it to end a
// script without freeing its object.
Script* s_script;

// One handler for five messages. Only "script" turns running on, whatever its arguments; the
// others leave it as it is. The message "folder" with the atoms lessons and /x is written down as
// "script folder lessons /x".
void hear(Script* x, symbol* message, long count, atom* atoms) {
    x->running |= message == "script"_sym;
    s_told += std::string("script ") + message->name + text_of(count, atoms) + "\n";
}
zubclass* define_script() {
    static zubclass* c;
    // c is static so that the constructor below can use it without a capture. Only a lambda that
    // captures nothing turns into a plain function pointer by +, and class_new() wants one. By the
    // time an object is made, c has its value.
    c = class_new(
        "node.script",
        (method) + [](symbol*, long count, atom* atoms) -> void* {
            s_script = (Script*)object_alloc(c);
            for (void*& each : s_script->outs)
                each = outlet_new(s_script, nullptr);
            s_told += "script made" + text_of(count, atoms) + "\n";
            return s_script;
        },
        (method) + [](Script*) { s_script = nullptr; }, sizeof(Script), nullptr, ATYPE_GIMME, 0);
    class_obexoffset_set(c, offsetof(Script, obex));
    // ATYPE_GIMME hands over the name of the message with its atoms, which is how hear() tells the
    // five apart.
    for (const char* const each : {"script", "token", "nofolders", "folder", "recent"})
        class_addmethod(c, (method)hear, each, ATYPE_GIMME, 0);
    class_addattr(
        c, attr_offset_new("running", "long"_sym, 0, nullptr, nullptr, offsetof(Script, running)));
    class_addattr(c, attr_offset_new("autostart", "long"_sym, 0, nullptr, nullptr,
                                     offsetof(Script, autostart)));
    class_register("box"_sym, c);
    return c;
}

class SearchPage : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        read_interface();
        load_theme("default.zubtheme");
        define_script();
        recent_init();
        write("there.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [], "lines": []}})");
        write("two.zubsnip", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "viewbox", "id": "one", "patching_rect": [10, 10, 50, 20]}},
            {"box": {"zubclass": "viewbox", "id": "two", "patching_rect": [10, 40, 50, 20]}}]}})");
        write("picture.png", "");
        path_setdefault(id(), 0);
        sidebarsearch_initclass();
        program = receiver_new("program");
        // While a test runs, whatever is sent to the object behind the symbol "zub" reaches this
        // receiver. The old one is kept for TearDown() to put back.
        before = std::exchange("zub"_sym->thing, (void*)program);
        engine = &use_fake_engine();
        engine->numbers = true; // each sidebar has a page of its own
    }
    // begin() comes first because it still reads the engine through told(), and because what it
    // frees may still speak to the program and the engine. Only then are these taken away.
    void TearDown() override {
        begin();
        "zub"_sym->thing = before;
        object_free(program);
        chromium::set_engine(nullptr);
        ViewTest::TearDown();
    }

    // Leaves nothing of the last part: the patcher goes first, then what it had queued runs, then
    // the server goes. Both pointers are null before their objects are freed, so that nothing here
    // finds a half-freed one. It does as well before the first open(), when both are null.
    void begin() {
        if (p)
            object_free(std::exchange(p, nullptr));
        settle();
        if (server)
            object_free(std::exchange(server, nullptr));
        // Called only to empty the logs: what was said while things were freed doesn't belong to
        // the next part.
        told();
        engine->pages.clear();
    }
    // Queued work may send messages, and these may queue more work, so both take turns. Four
    // rounds let such a chain come to its end before anybody looks.
    void settle() {
        for (int i = 0; i < 4; ++i) {
            sched_dequeue();
            handle_messages(1);
        }
    }
    // Everything said since the last call, ordered by who said it and not by when: the script, the
    // page, the program, then what was posted. What differs between machines and runs is masked,
    // so that the text can be compared with a stored one.
    std::string told() {
        settle();
        std::string all = std::exchange(s_told, {});
        // Puts the speaker before every line and not just before the first: "a" and "b" on two
        // lines from the engine become "page a" and "page b".
        const auto add = [&](const std::string& who, const std::string& lines) {
            for (const std::string& each : lines_of(lines))
                all += who + each + "\n";
        };
        add("page ", engine->heard());
        add("", ::heard());
        add("posted ", posted());
        const auto mask = [&](const std::string& from, const char* to) {
            all = replaced(all, from, to);
        };
        // There may be no token yet, or an empty one, and an empty text can't be looked for.
        if (server && server->token && !server->token->empty())
            mask(*server->token, "(token)");
        // The paths go from the special to the general. If the home folder were replaced first, a
        // working directory below it would no longer be found by its full path.
        mask(folder.string(), "...");
        // The first group is greedy and runs to the last space of the line, so only the last word
        // is dropped: "recentfile my file.zubpat 123" becomes "recentfile my file.zubpat".
        all = std::regex_replace(all, std::regex("(recentfile .*) \\S+\n"), "$1\n"); // the time
        mask(std::filesystem::current_path().string(), "(program)");
        mask(getenv("HOME"), "~");
        mask(std::string("/") + path_userzubfoldername(), "/(own)");
        return all;
    }

    // May be called again: the patcher is made once and keeps its state, while the page is made
    // anew each time. The sidebar's owner and the server are looked up after the page has been
    // made, and then the page is handed to the drawer of the patcher's window.
    void open() {
        if (!p) {
            p = new_patcher(R"({"rect": [100, 100, 700, 400]})");
            object_method(p, "vis"_sym);
            patcherview_set_locked(jpatcher_get_firstview(p), 0);
        }
        auto* const view = (_patcherview*)jpatcher_get_firstview(p);
        page = (_patcherview*)sidebarsearch_create_and_make_view();
        sidebar = page->owner;
        server = sidebarsearchserver_get();
        object_method(view, "opendrawerwithpatcherview"_sym, page);
        settle();
    }
    // The first box whose object is of this class, or null if there is none or no patcher. Symbols
    // are unique, so comparing pointers compares names.
    _jbox* box_in(void* patcher, const char* name) const {
        for (_jbox* each = patcher ? jpatcher_get_firstobject(patcher) : nullptr; each;
             each = jbox_get_nextobject(each))
            if (object_classname(jbox_get_object(each)) == gensym(name))
                return each;
        return nullptr;
    }
    object* handler_in(void* patcher, const char* name) const {
        return (object*)jbox_get_object(box_in(patcher, name));
    }
    // Speaks for the script, through the handler in the server's own patcher. Needs open() before
    // it, which sets server.
    void begin_script(long number = 9000) { // it says where it listens
        atom port;
        atom_setlong(&port, number);
        object_method_typed(handler_in(server->patcher, "searchserverhandler"), "port"_sym, 1,
                            &port, nullptr);
        settle();
    }

    // Of the sidebar, as long as it is there, and of the patcher beside it.
    ToldStory::State state() const {
        // Grows step by step and returns early: without a patcher only the server is told, and
        // without the search page nothing about its keys and commands. A server on port 9000 whose
        // status is set reads "9000 ready".
        ToldStory::State all;
        if (server)
            all["server"] = std::to_string(server->port) + (server->status ? " ready" : "");
        if (!p)
            return all;
        std::string boxes;
        for (_jbox* each = jpatcher_get_firstobject(p); each; each = jbox_get_nextobject(each)) {
            const _rect& r = each->patching_rect;
            boxes += std::string(object_classname(each)->name) + " " + std::to_string((long)r.x) +
                     " " + std::to_string((long)r.y) + " ";
        }
        all["patcher"] = boxes;
        for (juce::Component* const each : shown_windows()) // why something can't be done
            if (kind_of(*each) != "ZubTopLevelWindow")
                for (const ShownComponent& part : shown_in(*each))
                    all["beside the window"] += part.line.toStdString() + " ";
        const auto* const view = (_patcherview*)jpatcher_get_firstview(p);
        const _patcherview* const shown = view->frame->getSidebarPage();
        all["sidebar"] = shown ? shown == page ? "search" : "another" : "closed";
        // Comparing with page alone wouldn't do: before the first open() page is null, and a
        // closed sidebar would pass for the search page.
        if (!shown || shown != page)
            return all;
        const object* const jweb = handler_in(page->patcher, "rudi"); // its class's other name
        if (jweb) {
            _rect r{};
            jbox_get_rect_for_view((void*)jweb, (void*)page, &r);
            // The size is told against the canvas and not in numbers, so a page that fills its
            // sidebar reads "0 0 as wide and high" at any size of the window.
            all["page"] = std::to_string((long)r.x) + " " + std::to_string((long)r.y) +
                          (r.width == page->canvas->getWidth() ? " as wide" : " not as wide") +
                          (r.height == page->canvas->getHeight() ? " and high" : " or high") +
                          (jbox_get_hidden((void*)jweb) ? " hidden" : "");
            juce::Component* component = nullptr;
            object_method((void*)page, "getcontainedcomponent"_sym, jweb, &component);
            const juce::Component* const focused = juce::Component::getCurrentlyFocusedComponent();
            // A child of the page's component with the focus counts as the page. If nothing has
            // the focus, the keys go elsewhere.
            all["keys"] =
                focused && component && (focused == component || component->isParentOf(focused))
                    ? "go to the page"
                : focused == &page->canvas->getContentComponent() ? "are kept for it"
                                                                  : "go elsewhere";
        }
        // Two answers for each command: whether the owner answers updatecommand with anything but
        // 0, and whether it sets the flag. If it answers for cut and copy but sets only the flag
        // of copy, this reads " cut copy itself: copy".
        std::string can, flags;
        for (const char* const each :
             {"selectall", "cut", "copy", "paste", "clr", "undo", "redo", "find"}) {
            long flag = 0;
            if (object_method(page->owner, "updatecommand"_sym, gensym(each), &flag))
                can += std::string(" ") + each;
            flags += flag ? std::string(" ") + each : "";
        }
        all["knows"] = can + " itself:" + flags;
        return all;
    }

    FakeEngine* engine = nullptr;
    receiver* program = nullptr;
    void* before = nullptr;
    _jpatcher* p = nullptr;
    _patcherview* page = nullptr;
    void* sidebar = nullptr; // outlives its view
    sidebarsearchserver* server = nullptr;
};

} // namespace

// The verbs below are the words that the stored story can use; state() and told() say what came of
// each. Without a display nothing is checked.
TEST_F(SearchPage, DoesAsStored) {
    if (!runs_on_display())
        return;
    juce::Desktop::setMousePosition({5000, 5000}); // the last corner
    ToldStory story;
    using Words = ToldStory::Words;
    story.begin = [this] { begin(); };
    story.state = [this] { return state(); };
    story.told = [this] { return told(); };
    // Takes the words up to the first empty one. Each becomes a symbol, even one that looks like a
    // number.
    const auto list_of = [](const Words& w) {
        std::vector<atom> all;
        for (size_t i = 0; i < w.size() && !w[i].empty(); ++i)
            atom_setsym(&all.emplace_back(), gensym(w[i].c_str()));
        return all;
    };
    story.verbs = {
        {"open", [this](const Words&) { open(); }},
        {"port", // as the script says it
         [this](const Words& w) { begin_script(std::stol(w[0])); }},
        {"script",
         [this](const Words& w) {
             if (w[0] == "ends")
                 s_script->running = 0;
             else
                 object_free(server->patcher);
         }},
        {"load",
         [this](const Words& w) {
             engine->page().events()->OnLoadEnd(200);
             if (w[0] == "shown") { // once more, before anybody has heard of it
                 // Nothing settles between the end of loading and these two lines, so work that
                 // the loading has queued is still waiting when the page is hidden and shown.
                 object_attr_setchar(page, "visible"_sym, 0);
                 object_attr_setchar(page, "visible"_sym, 1);
             }
         }},
        {"patcher", // gets the keys
         [this](const Words&) {
             ((_patcherview*)jpatcher_get_firstview(p))
                 ->canvas->getContentComponent()
                 .grabKeyboardFocus();
         }},
        {"show", // once more
         [this](const Words&) {
             object_attr_setchar(page, "visible"_sym, 0);
             object_attr_setchar(page, "visible"_sym, 1);
         }},
        {"type",
         [this](const Words& w) {
             const juce::String letter = juce::String::fromUTF8(w[0].c_str());
             // A single letter, space and delete carry their character with them. Other keys are
             // named as JUCE describes them, with the second word added if there is one: "ctrl"
             // and "a" make "ctrl a".
             const juce::KeyPress key =
                 letter.length() == 1 ? juce::KeyPress((int)letter[0], {}, letter[0])
                 : w[0] == "space"    ? juce::KeyPress(' ', {}, ' ')
                 : w[0] == "delete"   ? juce::KeyPress(juce::KeyPress::deleteKey, {}, 127)
                                      : juce::KeyPress::createFromDescription(
                                            w[0] + (w[1].empty() ? "" : " ") + w[1]);
             // Given to the window's peer and not to the page, so that the key goes wherever the
             // focus is.
             page->canvas->getPeer()->handleKeyPress(key);
         }},
        {"search",
         [this](const Words& w) {
             std::string text = w[0];
             // Stops at an empty word, so one has to follow the last.
             for (size_t i = 1; !w[i].empty(); ++i)
                 text += " " + w[i];
             // Sent to the sidebar and not to its view, so a story can still search when the view
             // has been freed.
             object_method(sidebar, "search"_sym, text.c_str());
         }},
        {"wish",
         [&](const Words& w) {
             std::vector<atom> words = list_of(w);
             object_method_typed(handler_in(page->patcher, "searchhandler"), "list"_sym,
                                 (long)words.size(), words.data(), nullptr);
         }},
        {"say",
         [this](const Words& w) {
             object_method_typed(handler_in(page->patcher, "searchhandler"), gensym(w[0].c_str()),
                                 0, nullptr, nullptr);
         }},
        {"typed", // the same by somebody's own object, in a patcher
         [&](const Words& w) {
             std::vector<atom> words = list_of(w);
             _jbox* const box = newobject_sprintf(p, "@zubclass newobj @text searchhandler");
             // "closesidebar" goes as a message of that name, and anything else as a list. The box
             // is freed at once, so state() doesn't find it among the patcher's boxes.
             object_method_typed(jbox_get_object(box),
                                 w[0] == "closesidebar" ? "closesidebar"_sym : "list"_sym,
                                 (long)words.size(), words.data(), nullptr);
             object_free(box);
         }},
        {"lock",
         [this](const Words&) { object_attr_setchar(jpatcher_get_firstview(p), "locked"_sym, 1); }},
        {"window", // another size
         [this](const Words&) {
             ((_patcherview*)jpatcher_get_firstview(p))
                 ->canvas->getTopLevelComponent()
                 ->setSize(900, 600);
         }},
        {"free",
         [this](const Words& w) {
             if (w[0] == "handler")
                 object_free(box_in(page->patcher, "searchhandler"));
             else if (w[0] == "view")
                 object_free(page);
             else if (w[0] == "patcher")
                 object_free(page->patcher);
             else
                 object_free(std::exchange(server, nullptr));
         }},
    };
    story.tell("tests/browser/windows/searchsidebar/sidebar.txt");
}

// Whoever opens the page finds what packages have brought since the script began.
TEST_F(SearchPage, SearchesPackagesThatComeLater) {
    if (!runs_on_display())
        return;
    open();
    begin_script();
    // Throws away what was said before, so that the result holds only what showing the page has
    // caused.
    const auto show_again = [this] {
        told();
        object_attr_setchar(page, "visible"_sym, 0);
        object_attr_setchar(page, "visible"_sym, 1);
        return told();
    };
    std::string lines = show_again();
    EXPECT_EQ(lines.find("script folder"), std::string::npos) << lines; // it knows them

    write("pack/lessons/new.zublesson", "{}");
    // The function below replaces a plain pointer and can't capture, so the folder's number has to
    // be static. It is set on a line of its own because an initializer would run only once.
    static t_pathid s_lessons;
    s_lessons = id("pack/lessons");
    const auto packages = std::exchange(
        g_upcalls.packages_createsubpathlist, +[](const char* name, long) {
            _linklist* const list = linklist_new();
            // The entries are numbers in the place of pointers, not objects, and the list has to
            // treat them so.
            linklist_flags(list, KFLAG_DATA);
            if (strcmp(name, "lessons") == 0)
                linklist_append(list, (void*)(intptr_t)s_lessons);
            return list;
        });
    lines = show_again();
    // Put back before anything is checked, and so that the next showing finds the package gone.
    g_upcalls.packages_createsubpathlist = packages;
    EXPECT_NE(lines.find("script nofolders\n"), std::string::npos) << lines;
    EXPECT_NE(lines.find("script folder lessons .../pack/lessons"), std::string::npos) << lines;
    // A folder that goes is a change as well: the script is told to forget all folders, and this
    // one isn't named again.
    lines = show_again(); // it has gone
    EXPECT_NE(lines.find("script nofolders\n"), std::string::npos) << lines;
    EXPECT_EQ(lines.find("pack/lessons"), std::string::npos) << lines;
}

// The page may stay open all day. It says when somebody is about to type.
TEST_F(SearchPage, SearchesFilesThatAreOpenedBesideIt) {
    if (!runs_on_display())
        return;
    open();
    begin_script();
    // Added after the page was shown, and the page isn't shown again: only the message that
    // follows can bring the file to the script.
    recent_add("there.zubpat", id(), filetype("JSON"), 0);
    object_method_typed(handler_in(page->patcher, "searchhandler"), "onfocus"_sym, 0, nullptr,
                        nullptr);
    const std::string lines = told();
    EXPECT_NE(lines.find("script recent .../there.zubpat"), std::string::npos) << lines;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
