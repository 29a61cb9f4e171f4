// What each kind of view answers to those who ask, against answers.txt.
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/jboxview.h"
#include "patcher/functions.h"
#include "tests/support/atoms.h"
#include "tests/support/objects.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/viewstories.h"
#include "view/commands/viewcommands.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/frame/PatcherTabbedComponent.h"
#include "view/inhost.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <map>

namespace {

// A tool whose window shows a patcher. It writes down what it hears.
std::string s_told;

// Makes one function for each message name. The name is a template argument because a plain method
// pointer can't carry data of its own. A call with "abc" to hear<"search"> adds " search abc" to
// s_told, and a null text adds the name alone.
template <symbol_text message> void hear(void*, const char* text) {
    s_told += " " + std::string(message.text) + (text ? " " + std::string(text) : "");
}

// The class is built and registered on the first call, and later calls return the same one. Its
// methods either answer with something recognisable, such as ".tool", or add a word to s_told, so
// that a test can tell whether a view passed a message on to its owner.
zubclass* tool_class() {
    static zubclass* const c = [] {
        zubclass* const made = class_new("tool", nullptr, nullptr, sizeof(object), nullptr, 0);
        const auto add = [made](method function, const char* name) {
            class_addmethod(made, function, name, ATYPE_CANT, 0);
        };
        // The plus sign turns the lambda into an ordinary function pointer, which can then be cast
        // to method. This works only as long as the lambda captures nothing.
        add((method) + [](void*, uint32_t* type) { *type = filetype("TOOL"); }, "getdeftype");
        add((method) + [](void*, char* suffix) { strcpy(suffix, ".tool"); }, "getdefext");
        add((method) +
                [](void*, long* count, uint32_t** types) {
                    *types = (uint32_t*)sysmem_newptr(2 * sizeof(uint32_t));
                    (*types)[0] = filetype("TOOL");
                    (*types)[1] = filetype("TEXT");
                    *count = 2;
                },
            "gettypelist");
        add(
            (method) + [](void*, const char* name, long folder, long copy) -> void* {
                s_told += " saveto " + std::string(name) + " " + std::to_string(folder) + " " +
                          std::to_string(copy);
                // A value that is easy to know again: SayWhatBelongsTogether checks that the same
                // 5 comes back through the view.
                return (void*)5;
            },
            "saveto");
        add((method) + [](void*, void*) { s_told += " patcherview_vis"; }, "patcherview_vis");
        add((method) + [](void*, void*) { s_told += " patcherview_invis"; }, "patcherview_invis");
        add((method)hear<"search">, "search");
        // Added without the helper, which marks its methods ATYPE_CANT. This one is sent with
        // object_method_typed, so it is declared as a message without arguments.
        class_addmethod(
            made, (method) + [](void*) { s_told += " onlytools"; }, "onlytools", 0);
        class_register("nobox"_sym, made);
        return made;
    }();
    return c;
}

// Writes the four bytes as characters, the highest first: 0x54455854 becomes "TEXT". The string
// always has four characters, even if some of them are zero.
std::string spelled(uint32_t type) {
    return {(char)(type >> 24), (char)(type >> 16), (char)(type >> 8), (char)type};
}

std::string spelled(const _rect& r) {
    return juce::Rectangle<double>(r.x, r.y, r.width, r.height).toString().toStdString();
}

// Opens views of several kinds and writes down in words what they answer. Addresses differ from
// run to run, so add() gives names to a view and the things around it, and who() puts these names
// in place of pointers. The tests call open_all() first, then find views by name and compare the
// collected text with a stored file.
class ViewAnswers : public ViewStoryTest {
protected:
    void SetUp() override {
        ViewStoryTest::SetUp();
        read_interface();
        load_theme("default.zubtheme");
        // The text is global and outlives a test, so what an earlier one left has to go.
        s_told.clear();
    }

    // Gives the view that the patcher has after "vis" and some handling of messages. It may be
    // null, which add() reports.
    _patcherview* open(const char* json) {
        _jpatcher* const p = new_patcher(json);
        object_method(p, "vis"_sym);
        handle_messages(30);
        return (_patcherview*)jpatcher_get_firstview(p);
    }

    // The first name counts: views may share a window.
    void add(const std::string& name, _patcherview* view) {
        // A null view fails the test and leaves this function at once, before the lines below
        // follow its pointers. The caller goes on.
        ASSERT_NE(view, nullptr) << name;
        all.emplace_back(name, view);
        // The casts matter, because the names are found by address. A base class can lie at
        // another address than the whole object, and the answers are looked up as plain pointers.
        const std::pair<const void*, const char*> parts[] = {
            {view, ""},
            {view->patcher, "'s patcher"},
            {view->holder, "'s window"},
            {(juce::Component*)view->canvas, "'s canvas"},
            {(juce::Component*)view->frame, "'s frame"},
            {&view->canvas->getContentComponent(), "'s content"},
            {view->owner, "'s owner"},
            {view->box, "'s box"}};
        // emplace leaves an entry alone when the address is already there, so the order in which
        // views are added decides the name. If a later view has the window of "document", its
        // answers still say "document's window".
        for (const auto& [part, what] : parts)
            names.emplace(part, name + what);
    }
    // Null gives "none", even though add() may have stored a null part under some name. An address
    // that was never added gives "somebody", which keeps raw pointers out of the stored text.
    std::string who(const void* x) const {
        const auto found = names.find(x);
        return !x ? "none" : found == names.end() ? "somebody" : found->second;
    }
    std::string asked(void* view, const char* message) const { // which writes it there
        // Stays null if the view doesn't write an answer, and then reads as "none".
        void* answer = nullptr;
        object_method(view, gensym(message), &answer);
        return who(answer);
    }

    // Puts all answers of one view into lines of the form "  what: answer". ChangeAsTheyAreTold
    // calls it before and after an action and compares the two texts, so whatever varies by itself
    // must stay out of it.
    std::string questions(_patcherview* x) const {
        std::string said;
        const auto say = [&](const std::string& what, const std::string& answer) {
            said += "  " + what + ": " + answer + "\n";
        };
        for (const char* const each :
             {"getcomponent", "getframecomponent", "getframecomponent_nosearch", "patchercomponent",
              "patchercontentcomponent", "rootpatcherview", "currenttabpatcherview", "getholder"})
            say(each, asked(x, each));
        // These messages return their answer, while those above write it through a pointer.
        for (const char* const each :
             {"getwind", "getassoc", "forbidclose", "find_active", "getlearningfocusbox"})
            say(each, who(object_method(x, gensym(each))));
        // Starting values for views that leave a question unanswered: what is printed is then the
        // same in each run. The -1 tells a missing drawer width from a width of 0.
        uint32_t type = 0, *types = nullptr;
        long count = 0, width = -1, sx = 0, sy = 0;
        short closes = 0;
        char suffix[64] = "";
        double cx = 0, cy = 0;
        _rect rect{};
        object_method(x, "getdeftype"_sym, &type);
        object_method(x, "gettypelist"_sym, &count, &types);
        object_method(x, "getdefext"_sym, suffix);
        std::string list;
        for (long i = 0; i < count; ++i)
            list += " " + spelled(types[i]);
        sysmem_freeptr(types);
        say("saved as", spelled(type) + " of" + list + " " + suffix);
        object_method(x, "okclose"_sym, nullptr, &closes);
        say("okclose", std::to_string(closes));
        object_method(x, "getdrawerwidth"_sym, &width);
        say("getdrawerwidth", std::to_string(width));
        object_method(x, "getvisiblecanvasrect"_sym, &rect);
        say("getvisiblecanvasrect", spelled(rect));
        patcherview_getsaverect(x, &rect);
        say("getsaverect", spelled(rect));
        patcherview_canvas_to_screen(x, 30, 20, &sx, &sy);
        // Takes the whole screen coordinates from the line above back to the canvas. The cast
        // below cuts off the fraction, so a result of 29.9 would be printed as 29.
        patcherview_screen_to_canvas(x, sx, sy, &cx, &cy);
        say("30 20 on the screen", std::to_string(sx) + " " + std::to_string(sy) + ", and back " +
                                       std::to_string((int)cx) + " " + std::to_string((int)cy));
        // Uses the screen point just computed for 30 20, so the answer is the view found at that
        // place and not necessarily x.
        say("view there", who(patcherview_findpatcherview({(double)sx, (double)sy})));
        say("in a host", is_in_host(x) ? "yes" : "no");
        say("tool beside", who(patcherview_besidetool(x)));
        symbol** attributes = nullptr;
        object_attr_getnames(x, &count, &attributes);
        // Sorted by their text, so that the stored file depends neither on the order in which
        // attributes were added nor on the addresses of the symbols.
        std::sort(attributes, attributes + count,
                  [](const symbol* a, const symbol* b) { return strcmp(a->name, b->name) < 0; });
        for (long i = 0; i < count; ++i) {
            if (attributes[i] == "active"_sym) // as the display likes
                continue;
            long size = 0;
            atom* atoms = nullptr;
            object_attr_getvalueof(x, attributes[i], &size, &atoms);
            std::string value;
            // Objects are written by name through who(). For other atoms the first character of
            // the description is dropped, because the space before the value is already added
            // here.
            for (long k = 0; k < size; ++k)
                value += " " + (atoms[k].type == ATYPE_OBJ ? who(atom_getobj(atoms + k))
                                                           : describe(1, atoms + k).substr(1));
            sysmem_freeptr(atoms);
            said += std::string("  @") + attributes[i]->name + value + "\n";
        }
        sysmem_freeptr(attributes);
        return said;
    }

    // One of each kind, the first one with more boxes when that is wanted.
    void open_all(const std::string& more = "") {
        // The text in more goes straight into the list of boxes after the second one. It therefore
        // has to begin with a comma, or be empty.
        _patcherview* const document = open((R"({"rect": [60, 60, 500, 300], "boxes": [
            {"box": {"zubclass": "bpatcher", "id": "in", "patching_rect": [20, 20, 100, 80],
                     "embed": 1, "patcher": {"title": "shown", "boxes": []}}},
            {"box": {"zubclass": "newobj", "id": "p", "text": "p inner",
                     "patching_rect": [20, 120, 60, 22], "patcher": {"boxes": []}}})" +
                                             more + "]}")
                                                .c_str());
        add("document", document);
        _jpatcher* const p = document->patcher;
        // This view lies inside the box "in" of the document, so it is found through that box and
        // the view around it.
        add("box", (_patcherview*)jboxview_find_containedview(jpatcher_getboxfromid(p, "in"_sym),
                                                              document));
        // The object of the box "p" is itself a patcher. It is sent "vis" and then asked for its
        // first view, just as open() does.
        auto* const inner = (_jpatcher*)jbox_get_object(jpatcher_getboxfromid(p, "p"_sym));
        object_method(inner, "vis"_sym);
        handle_messages(30);
        add("subpatcher", (_patcherview*)jpatcher_get_firstview(inner));
        add("bare view", show(new_patcher(), 200, 100));
        _patcherview* const window = open(R"({"rect": [80, 80, 400, 300], "showrootpatcherontab": 1,
            "boxes": [{"box": {"zubclass": "newobj", "id": "a", "text": "p a",
                "patching_rect": [20, 20, 60, 22], "patcher": {"showontab": 1, "title": "first",
                "boxes": []}}}]})");
        add("window", window);
        // Without tabs no "tab" names are added, and ChangeAsTheyAreTold then stops at its check
        // for "tab 1".
        if (PatcherTabbedComponent* const tabs = window->frame->getTabs()) {
            for (int i = 0; i < tabs->getNumTabs(); ++i)
                if (tabs->getPatcherviewForTab(i) != window)
                    add("tab " + std::to_string(i), tabs->getPatcherviewForTab(i));
            tabs->setCurrentTabIndex(tabs->getNumTabs() - 1);
        }
        _patcherview* const tool = open(R"({"rect": [100, 100, 300, 200], "noedit": 1})");
        auto* const owner = (object*)object_alloc(tool_class());
        // Has to come before add(), which reads view->owner to name it. The object is allocated
        // here, and each test frees it when it has no more use for it.
        object_attr_setobj(tool, "owner"_sym, owner);
        add("tool", tool);
        atom done;
        object_method_typed(document, "dialog"_sym, 0, nullptr, &done);
        // The page needn't be there as soon as "dialog" returns, so messages are handled until the
        // frame has one. If none comes, this fails and add() below reports the null view.
        EXPECT_TRUE(wait_until([=] { return document->frame->getSidebarPage() != nullptr; }));
        handle_messages(300);
        add("page", document->frame->getSidebarPage());
    }
    // Null if no view was added under that name.
    _patcherview* named(const std::string& name) const {
        for (const auto& [each, view] : all)
            if (each == name)
                return view;
        return nullptr;
    }

    std::vector<std::pair<std::string, _patcherview*>> all;
    std::map<const void*, std::string> names;
};

} // namespace

TEST_F(ViewAnswers, SayWhatBelongsTogether) {
    setenv("FONTCONFIG_FILE", "tests/painted/fonts.conf", 1); // for this process
    // With no display the test ends here, and nothing is compared.
    if (!runs_on_display())
        return;
    open_all();
    _patcherview* const tool = named("tool");
    object* const owner = tool->owner;
    std::string said;
    for (const auto& [name, view] : all)
        said += name + "\n" + questions(view);
    // What the tool does instead of its view.
    said += "to the tool\n";
    // Runs the action, then takes s_told and leaves it empty, so a line shows only what its own
    // action caused. The first line also gets whatever the tool heard since SetUp.
    const auto tell = [&](const std::string& what, auto action) {
        action();
        said += "  " + what + ":" + std::exchange(s_told, {}) + "\n";
    };
    // The long literals match the long parameters of the tool's method, as object_method can't
    // convert arguments it knows nothing of.
    tell("saveto", [=] { EXPECT_EQ(object_method(tool, "saveto"_sym, "name", 3L, 1L), (void*)5); });
    tell("onlytools", [=] { object_method_typed(tool, "onlytools"_sym, 0, nullptr, nullptr); });
    // The tool has no method of this name, so the line shows what happens to a message it doesn't
    // know.
    tell("nobody", [=] { object_method_typed(tool, "nobody"_sym, 0, nullptr, nullptr); });
    tell("hidden", [=] { object_attr_setchar(tool, "visible"_sym, 0); });
    tell("shown", [=] { object_attr_setchar(tool, "visible"_sym, 1); });
    object_free(owner);
    // The freed address still has its name in names. The text would say "tool's owner" if the view
    // had kept the pointer, and "none" if it had let go of it.
    said += "  without it: " + who(tool->owner) + "\n" + posted();
    expect_stored("tests/view/answers.txt", said);
}

// What becomes different in each of them when it is told something: changes.txt.
TEST_F(ViewAnswers, ChangeAsTheyAreTold) {
    setenv("FONTCONFIG_FILE", "tests/painted/fonts.conf", 1); // for this process
    if (!runs_on_display())
        return;
    open_all(
        R"(, {"box": {"zubclass": "viewbox", "id": "far", "patching_rect": [900, 700, 50, 20]}})");
    std::string said;
    // Compares the answers before and after an action and writes down the differences. The heading
    // is written in any case, so an action without effect is recorded too.
    const auto tell = [&](const std::string& what, _patcherview* view, const auto& action) {
        const std::string before = questions(view);
        action();
        handle_messages(20);
        const std::string now = changes(before, questions(view));
        said += "  " + what + "\n";
        for (const std::string& each : lines_of(now))
            said += "    " + each + "\n";
    };
    // Applied from top to bottom to the same view, with nothing reset in between, so the order is
    // part of the stored result: "zoomfactor 1000" starts from what "zoomfactor 2" left. Empty and
    // short texts, such as "1 2" for a rectangle, show what becomes of incomplete values.
    const std::pair<const char*, const char*> settings[] = {
        {"locked", "0"},
        {"locked", ""},
        {"rect", "90 80 510 320"},
        {"rect", "1 2"},
        {"rect", "60 78 500 300"},
        {"windowrect", "95 85 1020 430"},
        {"windowrect", "5"},
        {"visiblecanvasrect", "300 200 400 300"},
        {"visiblecanvasrect", ""},
        {"zoomfactor", "2"},
        {"zoomfactor", "1000"},
        {"zoomfactor", ""},
        {"minimumviewspan", "0 0 2000 1500"},
        {"minimumviewspan", "0 0"},
        {"minimumviewspan", "0 0 0 0"},
        {"presentation", "1"},
        {"presentation", ""},
        {"enablehscroll", "0"},
        {"enablehscroll", "1"},
        {"enablevscroll", ""},
        {"enablevscroll", "1"},
        {"hashorizscroll", "0"},
        {"hashorizscroll", "1"},
        {"hasvertscroll", "0"},
        {"hasvertscroll", "1"},
        {"title", "Mine"},
        {"title", ""},
        {"dirty", "1"},
        {"dirty", ""},
        {"toolbarid", "mappings"},
        {"toolbarid", "patcher"},
        {"gridsnap", "1"},
        {"gridvisible", "1"},
        {"objectsnap", "0"},
        {"listwindow", "0"},
        {"locked", "1"},
    };
    // The views are all open together and keep what was done to them, so the box is questioned
    // after its document has been changed.
    for (const char* const name : {"document", "box", "subpatcher", "bare view", "tab 1", "page"}) {
        _patcherview* const view = named(name);
        ASSERT_NE(view, nullptr) << name;
        said += name + std::string("\n");
        for (const auto& [attribute, text] : settings)
            tell(std::string(attribute) + " " + text, view,
                 [&, attribute = attribute, text = text] {
                     std::vector<atom> atoms = atoms_from_text(text);
                     object_attr_setvalueof(view, gensym(attribute), (long)atoms.size(),
                                            atoms.data());
                 });
        // Always sends two numbers, which are 0 unless given. The second "scrollto" thus asks for
        // 0 0, after the first went to 40 30.
        const auto call = [&](const char* message, long first = 0, long second = 0) {
            tell(std::string(message) + " " + std::to_string(first) + " " + std::to_string(second),
                 view, [&] { object_method(view, gensym(message), first, second); });
        };
        call("scrollto", 40, 30);
        call("scrollto");
        call("fullscreenchanged", 1);
        call("fullscreenchanged");
        call("refreshscrollbarmode");
        // Only a view that owns its window is told to hide it, and "vis" follows directly, before
        // the next view has its turn.
        if (view->canvas && view->ownswindow) {
            call("hidewindow");
            call("vis");
        }
    }
    // A percentage for each step of the menu.
    long count = 0;
    const long* steps = nullptr;
    // Asked without a view. The table is only read here and not freed, unlike the lists in
    // questions().
    patcherview_get_zoomtable(nullptr, &count, &steps);
    said += "zoom steps";
    for (long i = 0; i < count; ++i)
        said += " " + std::to_string(steps[i]);
    // Freed before posted() is called below, so anything posted on that occasion is in the stored
    // text as well.
    object_free(named("tool")->owner);
    expect_stored("tests/view/changes.txt", said + "\n" + posted());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
