// Boxes with pages, told by users, patchers and the engine what happens: pagebox.txt. The engine is
// a fake one, which only says what it is asked for.
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/jboxview.h"
#include "tests/painted/recorder.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/fromjson.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/objects.h"
#include "tests/support/receiver.h"
#include "tests/support/texts.h"
#include "tests/support/toldstory.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/offscreenwindow.h"
#include "tests/view/support/view.h"
#include "tests/web/support/fakeengine.h"
#include "tests/web/support/findtext.h"
#include "web/pagebox.h"
#include "web/pagecomponents.h"
#include "zub/attr.h"
#include "zub/binbuf.h"
#include "zub/class.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <optional>

using namespace chromium;

namespace {

// Each test gets a fake engine and, as its story asks, a patcher, a box and an open view. Verbs
// act on these as a user, a patcher or the engine would; the engine's verbs call the events of the
// fake page. After a step, put-off work is settled, then the texts gathered from several sources
// are joined, and the lasting state is read from the box and its view. Changes to settings that
// outlive a test are made in SetUp and undone in TearDown, after the objects that use them are
// closed where that matters.
class PageBox : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        engine = &use_fake_engine();
        fades = std::exchange(PatcherComponent::s_boxfadetime, 0); // which takes time
        zubclass* const views = class_findbyname("nobox"_sym, "patcherview"_sym);
        // The class's own method is fetched before it is replaced, or there would be nothing to
        // put back.
        getfindtext = class_method(views, "getfindtext"_sym);
        class_replacemethod(views, (method)view_getfindtext, "getfindtext", ATYPE_CANT, 0);
    }
    void TearDown() override {
        class_replacemethod(class_findbyname("nobox"_sym, "patcherview"_sym), getfindtext,
                            "getfindtext", ATYPE_CANT, 0);
        close();
        PatcherComponent::s_boxfadetime = fades;
        ViewTest::TearDown();
        // The engine goes last, when the box and its view have been closed. Text still waiting
        // after that is read and dropped, so that the next test does not start with it.
        set_engine(nullptr);
        ::heard();
    }

    // The window goes before the view it was built on, and the box before its patcher. Both
    // pointers are already null when the first object is freed, so code that runs meanwhile finds
    // no half-freed box here, and closing twice does no harm.
    void close() {
        window.reset();
        for (void* const each :
             {(void*)std::exchange(box, nullptr), (void*)std::exchange(p, nullptr)})
            if (each)
                object_free(each);
        view = nullptr;
    }
    // Steps that were put off are done.
    void settle() {
        // Work done in one round may put off more, which a single round would miss. Three rounds
        // cover chains of that length.
        for (int i = 0; i < 3; ++i) {
            handle_messages(1);
            pass_time(0);
        }
    }

    // What an open view draws in the box's place.
    std::string drawing() const {
        std::string all;
        // The canvas paints into a recorder instead of onto a screen, so the result is a list of
        // steps that can be compared as text.
        DrawingRecorder recorder(view->canvas->getLocalBounds());
        juce::Graphics g(recorder);
        view->canvas->paintEntireComponent(g, true);
        // Steps about clipping are left out and the rest are joined: "clip a", "fill b", "text c"
        // would give "fill b | text c".
        for (const juce::String& each : recorder.steps)
            if (!each.startsWith("without") && !each.startsWith("clip"))
                all += (all.empty() ? "" : " | ") + each.toStdString();
        return all;
    }

    method getfindtext = nullptr; // its own
    decltype(PatcherComponent::s_boxfadetime) fades = 0;
    FakeEngine* engine = nullptr;
    _jpatcher* p = nullptr;
    _jbox* box = nullptr;
    // Null while no view is open; the state then leaves out the entries that need one.
    _patcherview* view = nullptr;
    std::optional<OffscreenWindow> window;
};

} // namespace

TEST_F(PageBox, DoesWhatIsStored) {
    using Words = ToldStory::Words;
    const KeptDesktop desktop;
    // Static, because the desktop's hooks are plain function pointers and a lambda that captures
    // cannot become one.
    static std::string s_copied;
    g_desktop.putclipboardtext = [](const char* text, long length) -> long {
        // The length is taken from the caller, so the text need not end in a zero.
        s_copied.assign(text, (size_t)length);
        return 0;
    };
    ToldStory story;
    story.begin = [&] {
        close();
        p = new_patcher();
    };
    story.told = [&] {
        // Settling comes first, so that the effects of a step are told with that step and not with
        // the next.
        settle();
        std::string all;
        // A braced list is evaluated from left to right, which keeps the order of the four sources
        // fixed.
        for (std::string part :
             {::heard(), engine->heard(), posted(), std::exchange(s_copied, {})}) {
            // The temporary folder's path is no part of what is stored, so a fixed word stands in
            // for it.
            part = replaced(part, folder.string(), "FOLDER");
            all += part + (part.empty() ? "" : "\n");
        }
        return all;
    };
    story.state = [&] {
        ToldStory::State state;
        // Entries are added as far as there are objects to ask: none without a box, and three
        // without a view.
        if (!box)
            return state;
        const auto* const x = (pagebox*)box;
        state["url"] = object_attr_getsym(box, "url"_sym)->name;
        state["follows"] = x->watcher ? x->watchedname->name : "no file";
        state["patcher"] = jpatcher_get_title(p)->name;
        state["url"] = replaced(state["url"], folder.string(), "FOLDER");
        if (!view)
            return state;
        state["window"] = object_attr_getsym(view, "title"_sym)->name;
        state["find bar"] = x->findview ? "searches the page" : "";
        state["draws"] = drawing();
        // A page's component need not exist even in an open view, and then there is no entry for
        // it.
        if (const auto* const page = component_in<juce::Component>(box, view))
            state["page"] =
                page->getBounds().toString().toStdString() + (page->isVisible() ? "" : ", hidden");
        return state;
    };
    // Words are joined again and parsed as one text, so numbers become numbers: "size 3 4" from
    // index 1 gives two atoms. A word with spaces in it may become several.
    const auto atoms_in = [&](const Words& w, size_t from) {
        std::string text;
        for (size_t i = from; i < w.size(); ++i)
            text += w[i] + " ";
        text = replaced(text, "FOLDER", folder.string());
        return atoms_from_text(text);
    };

    // --- The user
    story.verbs["file"] = [&](const Words& w) { write(w[0], w[1]); };
    story.verbs["remove"] = [&](const Words& w) { std::filesystem::remove(folder / w[0]); };
    story.verbs["box"] = [&](const Words& w) {
        // The first word holds further JSON members, which are put behind the fixed ones. If it is
        // empty, no comma is added, as that would break the record.
        std::string record = R"({"id": "page", "patching_rect": [10, 10, 200, 100])" +
                             (w[0].empty() ? "" : ", " + w[0]) + "}";
        record = replaced(record, "FOLDER", folder.string());
        box = new_box(p, "jweb", record.c_str());
        ASSERT_NE(box, nullptr);
        outlet_add(outlet_nth(box, 0), receiver_new("out"));
    };
    story.verbs["show"] = [&](const Words&) {
        view = ViewTest::show(p);
        patcherview_set_locked(view, 1);
        window.emplace(view);
    };
    // Only the window and the view go. The box and patcher stay, so the story can show them again.
    story.verbs["close"] = [&](const Words&) {
        window.reset();
        object_free(std::exchange(view, nullptr));
    };
    // The pointer is cleared before the object is freed, so the state is empty from here on.
    story.verbs["free"] = [&](const Words&) { object_free(std::exchange(box, nullptr)); };
    story.verbs["visible"] = [&](const Words& w) {
        object_attr_setchar(view, "visible"_sym, w[0] == "on");
    };
    story.verbs["painted"] = [&](const Words&) { // since this was asked last
        // Repaints may come from put-off work, which has to be done before they are counted.
        settle();
        story.say(window->take_repaints() ? "anew" : "nothing");
    };
    story.verbs["kind"] = [&](const Words&) {
        const std::pair<const char*, int> all[] = {
            {"ports", box->drawfirstin}, {"highlight", box->canhilite},
            {"border", box->drawborder}, {"grows", box->growboth},
            {"grows down", box->growy},  {"ignores clicks", box->ignoreclick}};
        for (const auto& [name, value] : all)
            story.say(name + std::string(" ") + std::to_string(value));
    };
    // What is chosen in the next file dialogs: a name in the folder, nothing, or the box goes.
    static std::string s_chosen;
    static t_pathid s_folder;
    static _jbox** s_box;
    // Assigned apart from the declarations, since a static's initialiser runs just once while the
    // folder and the fixture are new in each run. The hook gets the address of the member, as the
    // box itself is made later and may be replaced.
    s_folder = id();
    s_box = &box;
    g_desktop.getfile = [](char* name, short* path, uint32_t*, const uint32_t*, long, short,
                           const char*, const char*) -> long {
        // The box is freed while its dialog is open, and the hook still answers with a chosen
        // file. The caller therefore comes back to a box that no longer exists.
        if (s_chosen == "gone")
            object_free(std::exchange(*s_box, nullptr));
        // A name that is too long is cut to fit the caller's buffer, with its ending zero.
        snprintf(name, FILE_NAME_SIZE, "%s", s_chosen.c_str());
        *path = (short)s_folder;
        // An empty choice is a cancelled dialog.
        return s_chosen.empty() ? -1 : 0;
    };
    // The choice holds for later dialogs too, until the story sets another.
    story.verbs["dialog"] = [&](const Words& w) { s_chosen = w[0]; };
    story.verbs["lock"] = [&](const Words&) { patcherview_set_locked(view, 1); };
    story.verbs["unlock"] = [&](const Words&) { patcherview_set_locked(view, 0); };
    story.verbs["click"] = [&](const Words& w) {
        window->click({std::stof(w[0]), std::stof(w[1])});
    };

    story.verbs["find"] = [&](const Words& w) { // types into the bar
        // The text is set before the message is sent, so that whoever asks for it on that message
        // gets the new one.
        s_findtext = w[0];
        object_method(box, "findtextchanged"_sym);
    };

    // --- Patchers
    story.verbs["say"] = [&](const Words& w) {
        // The first word is the message's name and the rest are its arguments. The vector has to
        // live until the call is over, since only a pointer to its atoms is passed.
        std::vector<atom> atoms = atoms_in(w, 1);
        object_method_typed(box, gensym(w[0].c_str()), (long)atoms.size(), atoms.data(), nullptr);
    };
    story.verbs["set"] = [&](const Words& w) {
        std::vector<atom> atoms = atoms_in(w, 1);
        object_attr_setvalueof(box, gensym(w[0].c_str()), (long)atoms.size(), atoms.data());
    };
    story.verbs["call"] = [&](const Words& w) { object_method(box, gensym(w[0].c_str())); };
    story.verbs["may"] = [&](const Words& w) { // each of these
        for (const std::string& each : w) {
            // The answer starts as 9, neither yes nor no, so a method that leaves it untouched can
            // be told from one that answers 0.
            char answer = 9;
            if (!each.empty()) {
                object_method(box, gensym(each.c_str()), &answer);
                story.say(each + " " + std::to_string(answer));
            }
        }
    };
    story.verbs["is"] = [&](const Words& w) {
        for (const std::string& each : w)
            if (!each.empty())
                story.say(each + " " +
                          std::to_string((long)object_method(box, gensym(each.c_str()))));
    };
    story.verbs["files"] = [&](const Words&) {
        binbuf* const reports = binbuf_new();
        object_method(box, "fileusage"_sym, reports);
        std::vector<atom> atoms = atoms_of(reports);
        // Negative numbers are replaced by a word, as a folder's number is no fixed value to
        // store. Other numbers stay as they are.
        for (atom& each : atoms)
            if (each.type == ATYPE_LONG && each.value.as_long < 0) // the number of a folder
                each = symbol_atom("there");
        story.say(describe(atoms));
        object_free(reports);
    };
    story.verbs["send"] = [&](const Words& w) { // as an owner does
        std::vector<atom> atoms = atoms_in(w, 1);
        object_method(box, "send_message"_sym, 7L, w[0].c_str(), (long)atoms.size(), atoms.data());
    };

    // --- The engine
    const auto add = [&](const char* verb,
                         const std::function<void(PageEvents&, const Words&)>& report) {
        // The report is captured by value, as the verb outlives add's parameter. The words are
        // copied, since they come as const and their folder has to be filled in.
        story.verbs[verb] = [this, report](const Words& words) {
            Words w = words;
            for (std::string& each : w)
                each = replaced(each, "FOLDER", folder.string());
            // With no page, or a page that has no events, the step does nothing. A story can thus
            // let the engine speak after the box is gone.
            if (const auto events = engine->pages.empty() ? nullptr : engine->page().events())
                report(*events, w);
        };
    };
    // The flag is turned around: an empty second word means true, and any text there means false.
    add("address", [](PageEvents& e, const Words& w) { e.OnAddressChange(w[0], w[1].empty()); });
    add("title", [](PageEvents& e, const Words& w) { e.OnTitleChange(w[0]); });
    add("begins", [](PageEvents& e, const Words&) { e.OnLoadStart(); });
    add("ends", [](PageEvents& e, const Words& w) { e.OnLoadEnd(std::stoi(w[0])); });
    add("changes", [](PageEvents& e, const Words&) { e.OnLoadingStateChange(true, true, true); });
    add("link", [](PageEvents& e, const Words& w) { e.OnCustomScheme(w[0], w[1].empty()); });
    add("popup", [](PageEvents& e, const Words& w) { e.OnBeforePopup(w[0]); });
    add("copies", [](PageEvents& e, const Words& w) { e.OnCopy(w[0]); });
    add("downloads", [](PageEvents& e, const Words& w) { e.OnDownload(w[0]); });
    add("ended", [](PageEvents& e, const Words& w) {
        e.OnRenderProcessTerminated((Termination)std::stoi(w[0]));
    });
    // The third word is JSON and has to be a list, which becomes the message's arguments.
    add("message", [](PageEvents& e, const Words& w) {
        e.OnProcessMessageReceived(std::stoi(w[0]), w[1], parse_json(w[2]).list());
    });
    add("released", [](PageEvents& e, const Words& w) { e.OnContextReleased(std::stoi(w[0])); });
    add("paints", [](PageEvents& e, const Words& w) {
        const auto picture = std::make_shared<PagePicture>();
        // The picture starts out cleared, and its whole area is reported as changed: 20 and 10
        // give one rectangle of 20 x 10 at the origin.
        picture->image = juce::Image(juce::Image::ARGB, std::stoi(w[0]), std::stoi(w[1]), true);
        e.OnPaint(picture, {picture->image.getBounds()});
    });
    // The answer may be given after this step, when the words are gone, so the callback captures
    // nothing and adds to the static text. It is then told with copied text, for example as
    // "answers yes Ann".
    add("asks", [](PageEvents& e, const Words& w) {
        e.OnJSDialog({(DialogType)std::stoi(w[0]), "http://localhost/a", w[1], w[2],
                      [](bool success, const std::string& typed) {
                          s_copied += (success ? "answers yes " : "answers no ") + typed;
                      }});
    });
    add("asked", [](PageEvents& e, const Words&) { e.OnJSDialogClosed(); });
    // The story runs here, while the locals that the verbs capture by reference still exist.
    story.tell("tests/web/chromium/pagebox.txt");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
