// Where the documentation's pages are and what their windows do, told whole: see
// tests/support/toldstory.h.
#include "app/zubobject.h"
#include "browser/search/searchserver.h"
#include "browser/windows/documentation/unibrowser.h"
#include "files/searchpath/searchpath.h"
#include "files/userfolders/preferencefolder.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/kept.h"
#include "tests/support/listener.h"
#include "tests/support/start_kernel.h"
#include "tests/support/toldstory.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "ui/dialogs/about.h"
#include "ui/following.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cstddef>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>

namespace fs = std::filesystem;

namespace {

// What the fake page, window and guide are sent, a line for each message. It is emptied after each
// step.
std::string s_told;
// What the fakes answer, by the name of the message. A name that nobody set gives 0, as [] makes a
// zero entry for it.
std::map<std::string, long> s_answers;

// The text has a blank in front and is empty when there are no atoms, so it can follow a name
// directly: "read" with 3 and 4 gives "read 3 4". The buffer is allocated by atom_gettext and
// freed here.
std::string text_of(long count, const atom* atoms) {
    long size = 0;
    char* text = nullptr;
    if (count > 0)
        atom_gettext(count, atoms, &size, &text, 0);
    const std::string all = text ? std::string(" ") + text : "";
    sysmem_freeptr(text);
    return all;
}

void hear(object*, symbol* message, long count, atom* atoms) {
    s_told += message->name + text_of(count, atoms) + "\n";
}
// The name comes as a template argument, because a method of this form isn't told which message
// called it. Such an argument has to be an array with static storage, not a literal, hence the
// constants below.
template <const char* name> long hear_call(object*) {
    s_told += std::string(name) + "\n";
    return s_answers[name];
}
// Answers through the pointer and leaves no line in s_told, unlike hear_call.
template <const char* name> void answer_byte(object*, char* answer) {
    *answer = (char)s_answers[name];
}
constexpr char canback[] = "canback", canforward[] = "canforward", next[] = "findnextclicked",
               previous[] = "findprevclicked", selects[] = "select";

long is_finding(object*) {
    return s_answers["find_active"];
}

// Stands for the one that leads within pages that are open already.
object* new_guide() {
    // The class is made at the first call, and later guides are objects of the same class.
    static zubclass* const made = [] {
        zubclass* const c =
            class_new("fakedocuments", nullptr, nullptr, sizeof(object), nullptr, ATYPE_CANT, 0);
        // The plus turns the lambda into a plain function pointer, which the cast to `method`
        // needs.
        class_addmethod(
            c, (method) + [](object*, _dictionary* place) { s_told += "to " + json(place) + "\n"; },
            "goto_url", ATYPE_CANT, 0);
        return c;
    }();
    return (object*)object_alloc(made);
}

// Has the layout of the real server's struct, so whoever reads `port` or `status` from the struct
// finds what was set as an attribute. Nothing is served.
object* new_server() {
    static zubclass* const made = [] {
        zubclass* const c = class_new("fakesearchserver", nullptr, nullptr,
                                      sizeof(sidebarsearchserver), nullptr, ATYPE_CANT, 0);
        class_addattr(c, attr_offset_new("port", "atom_long"_sym, 0, nullptr, nullptr,
                                         offsetof(sidebarsearchserver, port)));
        class_addattr(c, attr_offset_new("status", "atom_long"_sym, 0, nullptr, nullptr,
                                         offsetof(sidebarsearchserver, status)));
        return c;
    }();
    return (object*)object_alloc(made);
}

// Holds at most one window in `x`, with its fake server beside it, and the steps of the story work
// on these two. The support folder is moved into the test's own folder meanwhile. The updates lie
// under the preferences instead, so their folder is emptied separately.
class Pages : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        start_kernel();
        m_obj_init(); // whose attributes are the preferences: before they are defined
        ViewTest::SetUp();
        // Kept for TearDown, as the support path outlives the test.
        before = path_getsupportpath();
        path_setsupportpath(id("my files/support")); // with a blank, which addresses don't have
        t_pathid settings = 0, place = 0;
        char path[PATH_NAME_SIZE] = "";
        // Asked of the preferences and kept as a system path, since the tests write files there
        // directly.
        ASSERT_EQ(preferences_path(nullptr, 1, &settings), 0);
        ASSERT_EQ(preferences_subpath("Updates", settings, 1, &place), 0);
        ASSERT_EQ(path_toabsolutesystempath(place, "", path), 0);
        updates = path;
        unibrowser_initclass();
    }
    void TearDown() override {
        // Closes the window and empties the folders before the old support path comes back.
        begin();
        path_setsupportpath(before);
        ViewTest::TearDown();
    }
    // Makes a clean start: no window, no pages, no answers. The base paths are asked for last,
    // when the folders are empty already, so that no page of an earlier story is found.
    void begin() {
        if (x)
            close();
        for (const fs::path& each : {folder / "my files/support/docs", updates}) {
            fs::create_directories(each);
            for (const auto& file : fs::directory_iterator(each))
                fs::remove_all(file);
        }
        s_answers.clear();
        s_told.clear();
        unibrowser_getbasepaths();
    }
    fs::path place_of(const std::string& place, const std::string& kind,
                      const std::string& file) const {
        // "updates" leads to the updates folder, "support/docs/own" to the folder named after the
        // running version, and any other place lies below "my files". With version 1.2,
        // "support/docs/own", "docs" and "a.html" give "my
        // files/support/docs/1.2/unibrowser/docs/a.html".
        const fs::path start = place == "updates" ? updates
                               : place == "support/docs/own"
                                   ? folder / "my files/support/docs" / version()
                                   : folder / "my files" / place;
        return start / "unibrowser" / kind / file;
    }
    static std::string version() {
        char text[512] = "";
        sysabout_getversion(text);
        // Takes the word behind "Version ": from "Version 1.2.3 (x)" it is "1.2.3", as strcspn
        // counts up to the next blank or the end.
        return std::string(text).substr(strlen("Version "),
                                        strcspn(text + strlen("Version "), " "));
    }

    // Nobody can make a window yet: it is put together here.
    void open(const std::string& kind) {
        x = (unibrowser*)object_alloc(class_findbyname("nobox"_sym, "unibrowser"_sym));
        // No kind is told as null, not as an empty symbol.
        x->kind = kind.empty() ? nullptr : gensym(kind.c_str());
        _jpatcher* const p = new_patcher();
        _jbox* const box = new_box(p, "viewbox", R"({"patching_rect": [10, 10, 50, 20]})");
        _patcherview* const view = show(p);
        // The methods are added to this one box, and below to this one view, not to their classes,
        // so other boxes and views stay as they are.
        for (const char* const each : {"back", "forward", "read", "port"})
            object_addmethod(box, (method)hear, each, ATYPE_GIMME, 0);
        object_addmessages(
            box, std::initializer_list<messagerow>{{canback, (method)answer_byte<canback>},
                                                   {canforward, (method)answer_byte<canforward>},
                                                   {next, (method)hear_call<next>},
                                                   {previous, (method)hear_call<previous>}});
        object_addmessages(
            view, std::initializer_list<messagerow>{{"find_active", (method)is_finding},
                                                    {selects, (method)hear_call<selects>},
                                                    {"rawfind", (method)hear, {ATYPE_GIMME}}});
        server = new_server();
        // Attached from the start, so the end of the window is heard whichever way it comes.
        listener.attach(x);
        // Each of these calls also fills the field it names, which the steps read later.
        object_follow(x, x->patcher, p);
        object_follow(x, x->view, view);
        object_follow(x, x->webbox, box);
        object_follow(x, x->server, server);
    }
    void close() {
        // Read before the window goes, because the field goes with it. The patcher is freed after
        // the window, and the server last, as the window only follows it.
        object* const p = x->patcher;
        object_free(std::exchange(x, nullptr));
        if (p)
            object_free(p);
        object_free(server);
    }

    // Everything that can be seen from outside, as names with values. Pages, styles and
    // preferences are always there, the rest only while a window is open.
    ToldStory::State state() const {
        ToldStory::State all;
        for (const char* const kind : {"docs", "file", "pman"}) {
            std::string url = unibrowser_basepath(gensym(kind));
            // Folders and version differ from one machine or build to the next, so the first
            // mention of each gives way to a fixed word; "/1.2/" becomes "/own/".
            for (const auto& [from, to] : {std::pair(folder.string(), std::string("...")),
                                           {updates.string(), "updates"},
                                           {"/" + version() + "/", "/own/"}})
                if (const size_t at = url.find(from); at != url.npos)
                    url.replace(at, from.size(), to);
            all[std::string("pages of ") + kind] = url;
            const unistyle& style = *unibrowser_style(gensym(kind));
            const _rect &r = style.rect, &place = *style.place;
            std::string line;
            for (const double each : {r.x, r.y, r.width, r.height})
                line += std::to_string((long)each) + " ";
            // Words are added only for what is out of the ordinary: a `place` that differs from
            // `rect`, or a color that isn't opaque white.
            if (r.x != place.x || r.y != place.y || r.width != place.width ||
                r.height != place.height)
                line += "but another place";
            const _jrgba& c = style.color;
            all[std::string("window of ") + kind] =
                line + "of " + style.kind->name + " " + std::to_string(style.flag) +
                (c.red == 1 && c.green == 1 && c.blue == 1 && c.alpha == 1 ? "" : " not white");
            for (const char* const what : {"rect", "open"}) {
                // Gives names such as "unibrowser_docsrect" and "unibrowser_docsopen".
                const std::string name = std::string("unibrowser_") + kind + what;
                long count = 0;
                atom* atoms = nullptr;
                preferences_getatoms(name.c_str(), &count, &atoms);
                all["preference " + name] = text_of(count, atoms);
                sysmem_freeptr(atoms);
            }
        }
        if (!x)
            return all;
        std::string can, menus;
        for (const char* const each :
             {"browser_fwd", "browser_back", "find", "findnext", "findprev", "browser_home", "cut",
              "copy", "paste", "selectall", "clr", "redo", "undo", "other"}) {
            // "can" lists the commands for which the call returns something other than 0, "knows
            // of" those whose flag isn't 0 afterwards. As the flag begins at -1, a command that
            // leaves it alone is listed too.
            long flag = -1;
            if (object_method(x, "updatecommand"_sym, gensym(each), &flag))
                can += std::string(each) + " ";
            menus += flag ? std::string(each) + " " : "";
        }
        all["can"] = can;
        all["knows of"] = menus;
        // A step may have freed either of them, and then there is no place to tell.
        if (x->webbox && x->view) {
            _rect r{};
            jbox_get_rect_for_view(x->webbox, x->view, &r);
            all["page"] = std::to_string((long)r.x) + " " + std::to_string((long)r.y) + " " +
                          std::to_string((long)r.width) + " " + std::to_string((long)r.height);
        }
        return all;
    }

    Listener listener{[](symbol* message, void*, void*) {
        if (message == "free"_sym)
            s_told += "the window goes\n";
    }};
    t_pathid before = 0;
    fs::path updates;
    // Null while no window is open.
    unibrowser* x = nullptr;
    // Belongs to the test, not to the window: `close` frees it, unless a step did so before.
    object* server = nullptr;
};

} // namespace

// Runs the steps of the stored story against the fakes. Each verb below acts on the window or on
// the files, `told` collects what the fakes heard, and `state` gives what is to be seen
// afterwards.
TEST_F(Pages, AreFoundAndLedAsStored) {
    if (!runs_on_display()) // a process in which nobody has defined preferences
        return;
    ToldStory story;
    using Words = ToldStory::Words;
    // Reads words up to the first empty one. A word that strtol reads to its end becomes a number,
    // any other a symbol: "12" is 12, "12a" stays text.
    const auto atoms_of = [](const Words& w, size_t from) {
        std::vector<atom> all;
        for (size_t i = from; i < w.size() && !w[i].empty(); ++i) {
            char* end = nullptr;
            const long value = strtol(w[i].c_str(), &end, 10);
            if (*end)
                atom_setsym(&all.emplace_back(), gensym(w[i].c_str()));
            else
                atom_setlong(&all.emplace_back(), value);
        }
        return all;
    };
    story.begin = [this] { begin(); };
    story.state = [this] { return state(); };
    story.files = [] { return ToldStory::State(); };
    story.preparing = {"put", "erase", "answer"};
    story.told = [this] {
        // Lets work that was put off run first, in several rounds, so that what it sets going in
        // turn still counts to this step.
        for (int i = 0; i < 5; ++i)
            sched_dequeue();
        const std::string lines = posted();
        // Takes the text and empties it in one go, so the next step begins with nothing told.
        std::string told = std::exchange(s_told, {});
        for (const auto& [place, name] : {std::pair(folder.string(), "..."), {updates, "updates"}})
            if (const size_t at = told.find(place); at != told.npos)
                told.replace(at, place.size(), name);
        return told + (lines.empty() ? "" : "posted " + lines + "\n");
    };
    story.verbs = {
        {"put",
         [this](const Words& w) {
             const fs::path file = place_of(w[0], w[1], w[2]);
             // The folders may be missing, as `begin` empties what lies above them.
             fs::create_directories(file.parent_path());
             std::ofstream(file) << w[3];
         }},
        {"erase", [this](const Words& w) { fs::remove(place_of(w[0], w[1], w[2])); }},
        {"answer", [](const Words& w) { s_answers[w[0]] = std::stol(w[1]); }},
        {"find", [](const Words&) { unibrowser_getbasepaths(); }},
        {"everything", // also what no step changes
         [&](const Words&) {
             // Says all values, whether or not they differ from those of the step before.
             for (const auto& [what, value] : state())
                 story.say(what + ": " + value);
         }},
        {"window", [this](const Words& w) { open(w[0]); }},
        {"close", [this](const Words&) { close(); }},
        {"do",
         [&](const Words& w) {
             // The first word is the command and the others are its arguments.
             std::vector<atom> atoms = atoms_of(w, 1);
             // Zeroed, so that the answer is defined even if the command sets none.
             atom result{};
             object_handlecommand(x, gensym(w[0].c_str()), (long)atoms.size(), atoms.data(),
                                  &result);
             story.say("answers" + text_of(1, &result));
         }},
        {"port",
         [this](const Words& w) {
             // Without a number the view reports a change that names no attribute; with one, the
             // port of the server is set.
             if (w[0].empty())
                 object_notify(x->view, "attr_modified"_sym, nullptr);
             else
                 object_attr_setlong(server, "port"_sym, std::stol(w[0]));
         }},
        {"guide",
         [](const Words&) { // comes or goes
             // A reference to the symbol's slot, where the guide is kept. The slot is emptied
             // before the object is freed, so nobody finds one that is going.
             void*& guide = (void*&)"##zidozozev_docs##"_sym->thing;
             if (guide)
                 object_free(std::exchange(guide, nullptr));
             else
                 guide = new_guide();
         }},
        {"loaded",
         [this](const Words&) {
             // Calls the window's own "notify" with the page as sender, as if the page had just
             // finished loading.
             object_method(x, "notify"_sym, ps_, "onloadend"_sym, x->webbox, nullptr);
         }},
        {"resize",
         [this](const Words& w) {
             // The corner stays at 5, 5 and only the size is given; "place" gives all four.
             const _rect place{5, 5, std::stod(w[0]), std::stod(w[1])};
             patcherview_set_rect(x->view, &place);
         }},
        {"place",
         [this](const Words& w) {
             const _rect place{std::stod(w[0]), std::stod(w[1]), std::stod(w[2]), std::stod(w[3])};
             patcherview_set_rect(x->view, &place);
         }},
        {"free",
         [this](const Words& w) {
             if (w[0] == "patcher") {
                 // Only the patcher is freed here. The test lets go of the window first and
                 // doesn't touch it again.
                 unibrowser* const gone = std::exchange(x, nullptr);
                 object_free(gone->patcher);
                 object_free(server);
             } else {
                 // Any word but "view" and "server" means the page.
                 object*& place = w[0] == "view"     ? x->view
                                  : w[0] == "server" ? x->server
                                                     : x->webbox;
                 // Forgotten here as well, or `close` would free it a second time.
                 if (w[0] == "server")
                     server = nullptr;
                 object_free(place);
             }
         }},
        {"set",
         [&](const Words& w) {
             std::vector<atom> atoms = atoms_of(w, 1);
             // Says what the call returns, so that a refused preference can be seen in the story.
             story.say("answers " + std::to_string(preferences_setatoms(
                                        w[0].c_str(), (long)atoms.size(), atoms.data())));
         }},
    };
    // What a line needs may have gone in an earlier one.
    const auto needs = [&](const char* verb, const std::function<bool(const Words&)>& there) {
        story.verbs[verb] = [&story, there, act = story.verbs[verb]](const Words& w) {
            if (there(w))
                act(w);
            else
                story.say("there is none");
        };
    };
    // The other way round: a second window would take the place of the first in `x`, and nobody
    // could free that one.
    needs("window", [this](const Words&) { return !x; });
    for (const char* const verb : {"close", "do", "loaded"})
        needs(verb, [this](const Words&) { return x != nullptr; });
    for (const char* const verb : {"resize", "place"})
        needs(verb, [this](const Words&) { return x && x->view; });
    // Needs what the step will use: the view when no number is given, otherwise the server.
    needs("port", [this](const Words& w) { return x && (w[0].empty() ? x->view : server); });
    // Chooses by the same words as the step itself, so the field that is checked is the one that
    // is freed.
    needs("free", [this](const Words& w) {
        return x && (w[0] == "patcher"  ? x->patcher
                     : w[0] == "view"   ? x->view
                     : w[0] == "server" ? x->server
                                        : x->webbox);
    });
    story.tell("tests/browser/windows/documentation/pages.txt");
}

// Who leads within pages that are open gets a place each time, and doesn't keep it.
TEST_F(Pages, AreGivenBack) {
    // Stays open to the end of the test; TearDown closes it through `begin`.
    open("docs");
    void* const guide = "##zidozozev_docs##"_sym->thing = new_guide();
    const auto go_home = [this] {
        object_handlecommand(x, "browser_home"_sym, 0, nullptr, nullptr);
        // Emptied each time, so that the record of what was told doesn't grow from one run to the
        // next.
        s_told.clear();
    };
    EXPECT_FALSE(keeps_something(go_home));
    "##zidozozev_docs##"_sym->thing = nullptr;
    // Freed only when the symbol no longer leads to it.
    object_free(guide);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
