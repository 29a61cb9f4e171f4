// What a tour's stops show, light and let through, told whole: see tests/support/toldstory.h.
#include "browser/lessons/tour.h"
#include "browser/windows/tour/TourHolderComponent.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "tests/browser/support/tourasnew.h"
#include "tests/painted/repaints.h"
#include "tests/support/folder.h"
#include "tests/support/listener.h"
#include "tests/support/objects.h"
#include "tests/support/stored.h"
#include "tests/support/toldstory.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/hand.h"
#include "tests/ui/support/interface.h"
#include "tests/ui/support/shown.h"
#include "tests/view/support/view.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/frame/sidebarcontroller.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <cstring>
#include <filesystem>

namespace {

// Most helpers are static and find the tour anew at each call, since a step may have ended it or
// put another shade in its place. The fixture itself keeps only the old default path.
class TourHolder : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        before = path_getdefault();
        path_setdefault(id(), 0);
    }
    // The tour that a test leaves is looked at while its folder is still the default path, as it
    // may yet read files from there.
    void TearDown() override {
        expect_asanew();
        path_setdefault(before, 0);
        ViewTest::TearDown();
    }

    // Hands the four ways to look at a tour and move it to the shared check. Serves as the
    // beginning of each part of the story and, through TearDown(), after the last one.
    static void expect_asanew() {
        const auto shown = [] { return shade() ? guide_of(*shade()) : nullptr; };
        expect_tour_asanew<ToldStory::State>(shown, state, follow, settle);
    }
    // Sends the guide what a button of the stop would, with the button's identifier as the data.
    // Needs a tour that is running.
    static void follow(const char* identifier) { // as its button
        object_method(guide_of(*shade()), "notify"_sym, nullptr, "tour_mouseup"_sym, nullptr,
                      gensym(identifier));
        settle();
    }

    // As it is now: a tour may end at any step.
    static TourHolderComponent* shade() {
        for (int i = 0; i < juce::TopLevelWindow::getNumTopLevelWindows(); ++i)
            if (auto* const found =
                    find_within<TourHolderComponent>(*juce::TopLevelWindow::getTopLevelWindow(i)))
                if (guide_of(*found))
                    return found;
        return nullptr;
    }
    // The stop is the shade's child that shows a patcher; null if it has none.
    static _patcherview* stop_in(const TourHolderComponent& shade) {
        for (juce::Component* const each : shade.getChildren())
            if (auto* const canvas = dynamic_cast<PatcherComponent*>(each))
                return canvas->getView();
        return nullptr;
    }
    static _tourguide* guide_of(const TourHolderComponent& shade) {
        const _patcherview* const stop = stop_in(shade);
        return stop ? (_tourguide*)stop->owner : nullptr;
    }
    static void settle() {
        for (int i = 0; i < 4; ++i) { // the button, then the window, then what it held
            sched_dequeue();
            handle_messages(10);
            // With true the components jump to where they were going, so the places told
            // afterwards are the last ones and don't depend on how fast the test ran.
            juce::Desktop::getInstance().getAnimator().cancelAllAnimations(true); // at their ends
        }
    }
    // Left, top, width and height, as in "10 20 300 200".
    static std::string place(juce::Rectangle<int> r) { return r.toString().toStdString(); }
    // Begins with a space so that several can be put in a row. Opaque red reads "
    // 1.00,0.00,0.00,1.00"; two decimals keep small rounding differences out of the stored text.
    static std::string color(void* patcher, const char* name) {
        _jrgba c{};
        object_attr_getcolor(patcher, gensym(name), &c);
        char text[64];
        snprintf(text, sizeof text, " %.2f,%.2f,%.2f,%.2f", c.red, c.green, c.blue, c.alpha);
        return text;
    }

    // What has to look different in the window, but that nobody had painted.
    static std::string left_as_it_was() {
        // Looks at the whole window around the shade and not only at the shade, as a stop also
        // changes what lies behind it. Without a tour there is nothing to tell.
        const TourHolderComponent* const shown = shade();
        if (!shown)
            return "";
        juce::Component& frame = *shown->getParentComponent();
        std::vector<ShownComponent> seen = shown_in(frame);
        // Marked against what was seen before, and only at the end kept as seen. The other way
        // round, the window would be compared with itself.
        mark_stale(frame, seen);
        std::string all;
        for (const ShownComponent& each : seen)
            if (each.isStale)
                all += "not painted anew: " + each.line.trimStart().toStdString() + "\n";
        have_seen(frame, seen);
        return all;
    }

    // An empty result means that there is no tour. Otherwise two views are told: root is the
    // window's own, behind the shade, and stop is the one that the shade holds.
    static ToldStory::State state() {
        ToldStory::State all;
        TourHolderComponent* const shown = shade();
        if (!shown)
            return all;
        const _tourguide* const x = guide_of(*shown);
        auto* const root = (_patcherview*)x->view;
        _patcherview* const stop = stop_in(*shown);
        PatcherFrameComponent& frame = *root->frame;
        all["window"] = std::string(object_attr_getsym(x->patcher, "title"_sym)->name) + " " +
                        std::to_string(frame.getWidth()) + " " + std::to_string(frame.getHeight()) +
                        (root->locked ? " locked" : "") +
                        (root->presentation ? " presentation" : "") +
                        (object_attr_getchar(x->patcher, "noedit"_sym) ? " noedit" : "");
        all["window's background"] =
            color(x->patcher, "locked_bgcolor") + color(x->patcher, "editing_bgcolor");
        // The bounds are those within the shade, not on the screen.
        all["stop"] = std::to_string(x->stop) + " in " + place(stop->canvas->getBounds()) +
                      (stop->locked ? " locked" : "") +
                      (object_attr_getchar(stop->patcher, "noedit"_sym) ? " noedit" : "") +
                      color(stop->patcher, "locked_bgcolor");
        // Told in words if it fits, so the text stays the same when the window and the shade are
        // resized together.
        all["shade"] = shown->getBounds() == frame.getLocalBounds() ? "covers the window"
                                                                    : place(shown->getBounds());
        // In JUCE later children lie in front of earlier ones. Each visible one after the shade
        // adds its words, so two of them say it twice.
        for (int i = frame.getIndexOfChildComponent(shown) + 1; i < frame.getNumChildComponents();
             ++i)
            if (frame.getChildComponent(i)->isVisible())
                all["shade"] += " below others";
        if (!shown->isShowing())
            all["shade"] += " unseen";
        // Calls only the shade's own paint(), without its children, so what the stop draws isn't
        // in here. The line ends become semicolons to keep the value on one line.
        all["draws"] = drawn(shown->getWidth(), shown->getHeight(),
                             [=](juce::Graphics& g) { shown->paint(g); });
        std::replace(all["draws"].begin(), all["draws"].end(), '\n', ';');
        // What can be clicked around the stop.
        std::string reached;
        // Asks the frame what lies at the middle of each item. The item itself is found only where
        // the shade lets the mouse through; an item that the toolbar lacks is left out.
        for (const char* const command : {"lock", "presentation", "lessonbrowser", "grid"})
            if (const juce::Component* const item =
                    (const juce::Component*)frame.getToolbarItemForCommand(gensym(command)))
                if (frame.getComponentAt(
                        frame.getLocalPoint(item, item->getLocalBounds().getCentre())) == item)
                    reached += std::string(" ") + command;
        // Weaker than the test for the toolbar: the middle of the page may belong to some child of
        // it, so it is enough that the shade isn't what is found there.
        if (const _patcherview* const page = frame.getSidebarPage())
            if (juce::Component* const at = frame.getComponentAt(
                    frame.getLocalPoint(page->canvas, page->canvas->getLocalBounds().getCentre()));
                at != shown)
                reached += " sidebar";
        all["reaches"] = reached;
        all["holder"] = holder_of(stop);
        return all;
    }
    // Asks the stop's holder what a view asks of it, and compares the answers with where the stop
    // really is.
    static std::string holder_of(_patcherview* stop) {
        _rect screen{}, within{};
        juce::Component* focus = nullptr;
        juce::ComponentPeer* peer = nullptr;
        // Begins as 1, so that only a holder that says no is told without "helps".
        char help = 1;
        object* const holder = stop->holder;
        object_method(holder, "getrect"_sym, &screen);
        object_method(holder, "getpatcherrect"_sym, &within);
        object_method(holder, "getdefaultfocuscomponent"_sym, &focus);
        object_method(holder, "getcomponentpeer"_sym, &peer);
        object_method(holder, "helpok"_sym, &help);
        const juce::Rectangle<int> bounds = stop->canvas->getScreenBounds();
        // The window may stand anywhere on the screen, so its place is told as right or wrong.
        // Only the corner is compared, not the size. The rectangle within the patcher doesn't
        // depend on the screen and is told in whole numbers.
        return std::string(screen.x == bounds.getX() && screen.y == bounds.getY() ? "right"
                                                                                  : "wrong") +
               " on the screen, " + std::to_string((long)within.x) + " " +
               std::to_string((long)within.y) + " " + std::to_string((long)within.width) + " " +
               std::to_string((long)within.height) + (focus ? ", takes keys" : "") +
               (peer == stop->canvas->getPeer() ? "" : ", in another window") +
               (help ? ", helps" : "") +
               (object_method(holder, "paintsbackground"_sym) ? ", paints behind" : "");
    }

    t_pathid before = 0;
};

} // namespace

TEST_F(TourHolder, DoesAsStored) {
    if (!runs_on_display())
        return;
    read_interface(); // with the toolbars
    load_theme("default.zubtheme");
    path_setdefault(id(), 0);
    ToldStory story;
    using Words = ToldStory::Words;
    story.begin = expect_asanew; // what the last part left
    story.state = state;
    story.files = [] { return ToldStory::State(); };
    story.preparing = {"file"};
    // Settles first, so that what is posted late and what is painted late both count for the step
    // that caused them. "posted" stands once before all the lines.
    story.told = [this] {
        settle();
        const std::string lines = posted();
        return (lines.empty() ? "" : "posted " + lines + "\n") + left_as_it_was();
    };
    // From where the next stop comes.
    const auto say_start = [&] {
        // Only the queue runs here, without settle(), which would end the animation. A stop that
        // is about to slide in is still 1 wide: at the left edge, with x at 0, it comes from the
        // left, and at any other x from the right.
        sched_dequeue();
        sched_dequeue();
        if (const TourHolderComponent* const next = shade())
            if (next->getWidth() == 1)
                story.say(next->getX() ? "comes from the right" : "comes from the left");
    };
    story.verbs = {
        {"file", [this](const Words& w) { write(w[0], w[1]); }},
        {"show", [](const Words& w) { zub_showtour(nullptr, gensym(w[0].c_str())); }},
        {"try",
         [](const Words&) {
             object_method(object_new("box"_sym, "tourguide"_sym, ps_), "dblclick"_sym);
         }},
        {"follow",
         [&](const Words& w) {
             // The same message as in follow(), but without its settle(), so that say_start() can
             // still see where the next stop begins.
             object_method(guide_of(*shade()), "notify"_sym, nullptr, "tour_mouseup"_sym, nullptr,
                           gensym(w[0].c_str()));
             say_start();
         }},
        {"click", // on the stop
         [&](const Words& w) {
             // Counted from the stop's own corner, while "hit" counts from the shade's and "point"
             // from the window's.
             click(*stop_in(*shade())->canvas, {std::stoi(w[0]), std::stoi(w[1])});
             say_start();
         }},
        {"key", // in the window, whose other stops have to be deaf
         [&](const Words& w) {
             juce::ComponentPeer* const peer = shade()->getPeer();
             // The focus goes to the frame and not to the stop, so the key has to find its way to
             // the tour from the window.
             shade()->getParentComponent()->grabKeyboardFocus();
             const bool taken = peer->handleKeyPress(juce::KeyPress::createFromDescription(w[0]));
             story.say(taken ? "taken" : "left to others");
             say_start();
         }},
        {"point", // at a place of the window
         [&](const Words& w) {
             // The order decides: the shade itself, then anything within it, then a shade that
             // isn't the current one. Nothing at all at that place also counts as what is below.
             TourHolderComponent& shown = *shade();
             const juce::Component* const at =
                 shown.getParentComponent()->getComponentAt(std::stoi(w[0]), std::stoi(w[1]));
             story.say(at == &shown                                   ? "the shade"
                       : at && shown.isParentOf(at)                   ? "the stop"
                       : dynamic_cast<const TourHolderComponent*>(at) ? "another shade"
                                                                      : "what is below");
         }},
        {"hit", // the shade: which masks hear of it
         [&](const Words& w) {
             const auto& masks = guide_of(*shade())->parts->masks;
             // The listener is attached to the masks alone, so whoever sends is one of them, and
             // its left edge says which. It has to live until the click is done.
             Listener ear([&](symbol* message, void* sender, void*) {
                 story.say(std::string(message->name) + " of " +
                           std::to_string(((const tourmask*)sender)->box.patching_rect.x));
             });
             for (tourmask* const each : masks)
                 ear.attach(each);
             click(*shade(), {std::stoi(w[0]), std::stoi(w[1])});
         }},
        {"guide", // the holder gets none, or its own again
         [&](const Words& w) {
             const _patcherview* const stop = stop_in(*shade());
             object_method(stop->holder, "setguide"_sym, w[0] == "none" ? nullptr : stop->owner);
         }},
        {"closesidebar",
         [](const Words&) {
             object_handlecommand(guide_of(*shade())->view, "closesidebar"_sym, 0, nullptr,
                                  nullptr);
         }},
        {"sidebar",
         [](const Words&) {
             drawercontroller_clicked(((_patcherview*)guide_of(*shade())->view)->drawer,
                                      sidebar_tabname(LESSONS_TAB));
         }},
        {"resize",
         [](const Words& w) {
             shade()->getTopLevelComponent()->setSize(std::stoi(w[0]), std::stoi(w[1]));
         }},
        {"delete",
         [](const Words& w) {
             object_free(jpatcher_getboxfromid(stop_in(*shade())->patcher, gensym(w[0].c_str())));
         }},
        {"send",
         [](const Words& w) {
             std::string message;
             // The words are joined and read as atoms, so "3" arrives as a number. The first atom
             // is the message and the rest are its arguments: "paper set 3" sends set with the one
             // argument 3. At least one word has to follow the box's name.
             for (size_t i = 1; !w[i].empty(); ++i)
                 message += w[i] + " ";
             _jbox* const box =
                 jpatcher_getboxfromid(stop_in(*shade())->patcher, gensym(w[0].c_str()));
             std::vector<atom> atoms = atoms_from_text(message);
             object_method_typed(jbox_get_object(box), atom_getsym(atoms.data()),
                                 (long)atoms.size() - 1, atoms.data() + 1, nullptr);
         }},
        {"connect", // and away again
         [](const Words&) {
             _jpatcher* const p = stop_in(*shade())->patcher;
             // The new line is freed at once, so the stop hears of a connection that comes and of
             // one that goes.
             object_free(connect(jpatcher_getboxfromid(p, "other"_sym), 0,
                                 jpatcher_getboxfromid(p, "paper"_sym), 0));
         }},
    };
    // All verbs but these three use what shade() returns without asking, so they are wrapped to
    // say when the tour is over. The old function is copied into the new one; by reference, it
    // would call itself.
    for (auto& [verb, act] : story.verbs)
        if (verb != "file" && verb != "show" && verb != "try")
            act = [&story, act = act](const Words& w) {
                if (shade())
                    act(w);
                else
                    story.say("there is no tour");
            };
    // Each stop has boxes of its own.
    for (const char* const verb : {"delete", "send", "connect"})
        story.verbs[verb] = [&story, verb, act = story.verbs[verb]](const Words& w) {
            const TourHolderComponent* const around = shade();
            const char* const name = strcmp(verb, "connect") == 0 ? "paper" : w[0].c_str();
            if (around && !jpatcher_getboxfromid(stop_in(*around)->patcher, gensym(name)))
                story.say("there is no such box");
            else
                act(w);
        };
    story.tell("tests/browser/windows/tour/tour.txt");
}

// A shade that belongs to no tour: over the first window that it gets, without its sidebar.
TEST_F(TourHolder, CoversOneWindow) {
    if (!runs_on_display())
        return;
    read_interface();
    load_theme("default.zubtheme");
    // Shows a patcher in a window of its own and returns its view.
    const auto open = [this] {
        _jpatcher* const p = new_patcher(R"({"rect": [100, 100, 500, 400]})");
        object_method(p, "vis"_sym);
        handle_messages(10);
        return (_patcherview*)jpatcher_get_firstview(p);
    };
    _patcherview *const first = open(), *const second = open(),
                        *const stop = show(new_patcher(), 100, 60);
    // The addresses are kept now because the first window is freed below, when first can no longer
    // be asked for its frame. They are only compared, never followed.
    const juce::Component *const firstframe = first->frame, *const secondframe = second->frame;
    std::string all;
    {
        // In a block of its own, so that the shade is destroyed before the stop is looked at for
        // the last time.
        TourHolderComponent over(stop);
        const auto tell = [&](const std::string& when) {
            const juce::Component* const around = over.getParentComponent();
            all += when + ": " +
                   (around == firstframe    ? "first"
                    : around == secondframe ? "second"
                                            : "no") +
                   " window, " + place(over.getBounds()) + ", stop at " +
                   place(stop->canvas->getBounds());
            // Tries a point every 100 pixels along the middle: "x" where the shade takes the mouse
            // and "-" where it lets it through. A shade 250 wide is tried at 0, 100 and 200.
            for (int x = 0; x < over.getWidth(); x += 100)
                all += over.hitTest(x, over.getHeight() / 2) ? " x" : " -";
            all += "\n";
        };
        tell("new");
        over.setOwnerView(nullptr);
        tell("without a window");
        over.setOwnerView(first);
        tell("with one");
        over.setOwnerView(second);
        tell("with another");
        // The same tab both times: the second round begins with what closing the first has left.
        for (const char* const when : {"beside a sidebar", "beside another one"}) {
            drawercontroller_clicked(first->drawer, sidebar_tabname(LESSONS_TAB));
            settle();
            tell(when);
            object_handlecommand(first, "closesidebar"_sym, 0, nullptr, nullptr);
            settle();
            tell("when that is closed");
        }
        // Left open this time, so the window grows and then goes while its sidebar is beside the
        // shade.
        drawercontroller_clicked(first->drawer, sidebar_tabname(LESSONS_TAB));
        settle();
        first->canvas->getTopLevelComponent()->setSize(1100, 700);
        tell("in a larger window");
        // Takes the first window away while the shade, which lives on the stack here, goes on.
        // tell() then names the window that it is in, if any.
        object_free(first->patcher);
        settle();
        tell("when that is gone");
    }
    // The shade is gone by now, but the stop's canvas has to be there still. Whether it has a
    // parent tells if the shade let go of it.
    all += stop->canvas->getParentComponent() ? "the stop is kept\n" : "the stop is free\n";
    expect_stored("tests/browser/windows/tour/window.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
