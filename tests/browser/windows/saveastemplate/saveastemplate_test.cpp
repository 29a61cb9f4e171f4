// The panel that saves a patcher as a template, told whole: see tests/support/toldstory.h.
#include "browser/windows/saveastemplate/saveastemplatewindow.h"
#include "files/paths/writingthread.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/defaults/templates.h"
#include "tests/browser/support/fakeview.h"
#include "tests/support/folder.h"
#include "tests/support/kept.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/listener.h"
#include "tests/support/stored.h"
#include "tests/support/toldstory.h"
#include "tests/view/support/view.h"
#include "ui/following.h"
#include "zub/atom.h"
#include "zub/jpatcher.h"
#include "zub/quit.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <filesystem>
#include <map>
#include <memory>

namespace fs = std::filesystem;

namespace {

// A switch that nobody sees.
struct Toggle {
    // The header has to come first, since a Toggle is handed around as a plain object.
    object header;
    long value;
};
// Hands out a newly allocated atom with the value and keeps no pointer to it, so freeing it falls
// to whoever asked.
void toggle_getvalue(const Toggle* x, long* count, atom** atoms) {
    *count = 1;
    *atoms = (atom*)sysmem_newptr(sizeof(atom));
    atom_setlong(*atoms, x->value);
}
zubclass* toggle_class() {
    // Made on first use and kept, so both tests share one class. Its size is that of Toggle, which
    // leaves room for the value behind the header in what object_alloc returns.
    static zubclass* const made = [] {
        zubclass* const c =
            class_new("faketoggle", nullptr, nullptr, sizeof(Toggle), nullptr, ATYPE_CANT, 0);
        class_addmethod(c, (method)toggle_getvalue, "getvalueof", ATYPE_CANT, 0);
        return c;
    }();
    return made;
}

// What happened since the last step, and what the next question gets as its answer. They stand
// outside the fixture so that the function put into g_desktop needs to capture nothing.
std::string s_told;
std::function<long()> s_answer;

// Keeps the panels and views of a story by name and hears when a panel or its patcher is freed.
// The verbs of the story work on the panel made last.
class TemplatePanel : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        documents = fs::path(getenv("HOME")) / "Documents";
        fs::create_directories(documents);
        saveastemplatewindow_initclass();
        g_desktop.advise = [](void*, const char* question, const char*, const char*, const char*,
                              const char*, long, long, long) -> long {
            s_told += std::string("asked ") + question + "\n";
            // Without an answer from the story, each question gets the first button.
            return s_answer ? s_answer() : (long)ADVISE_FIRST;
        };
    }
    void TearDown() override {
        // Clears panels, views and files while the base class still has everything set up.
        begin();
        fs::remove_all(documents);
        ViewTest::TearDown();
    }

    void begin() {
        // Goes over a copy: freeing a panel makes the listener below erase it from panels, which
        // would break a loop over the map itself.
        for (const auto& [name, panel] : std::map(panels))
            object_free(panel);
        views.clear();
        // Files still waiting to be written must be finished first, or they could turn up after
        // the directory was emptied.
        writing_finish();
        if (const fs::path all = templates(); !all.empty())
            for (const auto& each : fs::directory_iterator(all))
                fs::remove_all(each);
        templates_setdefaultname(ps_, "box"_sym);
        s_answer = nullptr;
        // Comes after the panels are freed, because that adds lines of its own. Calling posted
        // likewise throws away what was posted so far.
        s_told.clear();
        posted();
    }
    static fs::path templates() {
        // Begins as an empty string, and begin takes an empty path to mean that there is nothing
        // to clear.
        char path[PATH_NAME_SIZE] = "";
        path_toabsolutesystempath(templates_getlibrarypath(), "", path);
        return path;
    }

    saveastemplatewindow* make(const std::string& name) {
        auto* const x = (saveastemplatewindow*)object_new("box"_sym, "saveastemplatewindow"_sym);
        // From here on the verbs mean this panel, even if an older one is still open.
        last = x;
        panels[name] = x;
        listener.attach(x);
        return x;
    }
    void open(const std::string& name, const std::string& viewname) {
        // A view is made when its name first comes up and used again after that, so two panels can
        // open over the same one. Its title is its name.
        std::unique_ptr<FakeView>& view = views[viewname];
        if (!view) {
            _jpatcher* const shown = new_patcher();
            jpatcher_set_title(shown, gensym(viewname.c_str()));
            view = std::make_unique<FakeView>(viewname, shown, s_told);
        }
        saveastemplatewindow* const x = make(name + " over " + viewname);
        x->patcher = (object*)new_patcher();
        // Both parts are Toggles, the save button too, as they only need to be objects that can
        // notify. object_follow puts each into its place in the panel and lets the panel hear from
        // it.
        for (object** const place : {&x->savebutton, &x->toggle}) {
            auto* const part = (object*)object_alloc(toggle_class());
            object_follow(x, *place, part);
        }
        // Attached so that the story can tell when the patcher goes. Only the patcher of the panel
        // opened last is told of.
        listener.attach(x->patcher);
        patcher = x->patcher;
        saveastemplatewindow_open(x, (object*)view->object());
    }

    ToldStory::State state() {
        // Lets the writing thread finish, so that the files listed below are there and whole.
        writing_finish();
        ToldStory::State all;
        for (const auto& [name, panel] : panels)
            all["panel " + name] = "is open";
        for (const auto& each : fs::directory_iterator(templates()))
            all["file " + each.path().filename().string()] = title_in(each.path());
        all["new patchers begin with"] = templates_getdefaultname("box"_sym)->name;
        return all;
    }
    static std::string title_in(const fs::path& file) {
        // Looks for the key as text, with exactly these spaces, and takes what stands up to the
        // next quote: "title" : "first" gives first. A title with a quote in it would be cut short
        // there.
        const std::string text = read_file(file), key = R"("title" : ")";
        const size_t at = text.find(key);
        return at == text.npos ? "untitled"
                               : text.substr(at + key.size(),
                                             text.find('"', at + key.size()) - at - key.size());
    }

    const KeptDesktop desktop;
    fs::path documents;
    std::map<std::string, saveastemplatewindow*> panels;
    std::map<std::string, std::unique_ptr<FakeView>> views;
    saveastemplatewindow* last = nullptr;
    object* patcher = nullptr; // of the last one
    // Declared last and so destroyed first, while the members that its function uses still exist.
    Listener listener{[this](symbol* message, void* sender, void*) {
        if (message != "free"_sym)
            return;
        if (sender == patcher) {
            s_told += "its patcher goes\n";
            patcher = nullptr;
        }
        // The sender is known by its address only, so the entry is found by value and not by name.
        std::erase_if(panels, [&](const auto& each) { return each.second == sender; });
        // An empty last is what lets the verbs say that there is no panel instead of using a freed
        // one.
        if (sender == last)
            last = nullptr;
    }};
};

} // namespace

TEST_F(TemplatePanel, DoesAsStored) {
    ToldStory story;
    using Words = ToldStory::Words;
    story.begin = [this] { begin(); };
    story.state = [this] { return state(); };
    story.told = [this] {
        const std::string lines = posted();
        // Takes the lines and leaves none, so each is told with the step that caused it.
        return std::exchange(s_told, {}) + (lines.empty() ? "" : "posted " + lines + "\n");
    };
    story.verbs = {
        {"make", [this](const Words& w) { make(w[0]); }},
        {"open", [this](const Words& w) { open(w[0], w[1]); }},
        {"name",
         [this](const Words& w) {
             // An empty word is sent as a null symbol, not as an empty one.
             object_method(last, "notify"_sym, nullptr, "searchtext"_sym, nullptr,
                           w[0].empty() ? nullptr : gensym(w[0].c_str()));
         }},
        {"switch",
         [this](const Words& w) {
             if (!last->toggle)
                 return;
             ((Toggle*)last->toggle)->value = std::stol(w[0]);
             object_notify(last->toggle, "modified"_sym, nullptr);
         }},
        {"othertoggle", // which the panel follows for another reason
         [this](const Words&) {
             // The switch is on now, but the message comes from the save button. A panel that
             // didn't look at the sender would take it for a change of the switch.
             if (last->toggle)
                 ((Toggle*)last->toggle)->value = 1;
             if (last->savebutton)
                 object_notify(last->savebutton, "modified"_sym, nullptr);
         }},
        {"click",
         [this](const Words& w) {
             if (w[0] == "beside")
                 object_method(last, "clickinscreen"_sym);
             else
                 object_method(last, "clickscreen_mouseup"_sym,
                               w[0] == "save"        ? last->savebutton
                               : w[0] == "elsewhere" ? last->toggle
                                                     : nullptr);
         }},
        {"answer",
         [this](const Words& w) {
             // Runs later, in the middle of the question, so the word is copied. That way the view
             // can close, or the panel be freed, while the panel still waits for its answer.
             // Anything but "no" then returns the second button.
             s_answer = [this, what = w[0]]() -> long {
                 if (what == "closeview" && views["second"])
                     views["second"]->close();
                 else if (what == "freepanel")
                     object_free(last);
                 return what == "no" ? ADVISE_FIRST : ADVISE_SECOND;
             };
         }},
        {"closeview", [this](const Words& w) { views.erase(w[0]); }},
        {"closepatcher",
         [this](const Words&) {
             if (patcher)
                 object_free(patcher);
         }},
        {"freebutton",
         [this](const Words&) {
             if (last->savebutton)
                 object_free(last->savebutton);
         }},
        {"freetoggle",
         [this](const Words&) {
             if (last->toggle)
                 object_free(last->toggle);
         }},
    };
    // All verbs that use last are wrapped in a check for it. The four left out don't need a panel
    // when they are called.
    for (auto& [verb, act] : story.verbs)
        if (verb != "open" && verb != "make" && verb != "answer" && verb != "closeview")
            act = [this, &story, act = act](const Words& w) {
                if (last)
                    act(w);
                else
                    story.say("there is no panel");
            };
    story.tell("tests/browser/windows/saveastemplate/panel.txt");
}

TEST_F(TemplatePanel, LeavesNothingBehind) {
    // The view and the switch are made outside of what is measured, so that only what a panel
    // leaves behind counts.
    const FakeView view("first", new_patcher(), s_told);
    auto* const toggle = (object*)object_alloc(toggle_class());
    EXPECT_FALSE(keeps_something([&] {
        auto* const x = (saveastemplatewindow*)object_new("box"_sym, "saveastemplatewindow"_sym);
        object_follow(x, x->toggle, toggle);
        saveastemplatewindow_open(x, (object*)view.object());
        object_notify(toggle, "modified"_sym, nullptr);
        // Nothing here frees the panel, so this click beside it has to, or it would be found as
        // kept.
        object_method(x, "clickinscreen"_sym);
        // The lines told would otherwise grow with each run and look like something kept.
        s_told.clear();
    }));
    object_free(toggle);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
