// Buttons with a drawing: what they show, tell and answer when patchers and users do something, as
// it stands in buttons.txt.
#include "kernel/object/symbol_literal.h"
#include "tests/painted/components.h"
#include "tests/painted/recorder.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/listener.h"
#include "tests/support/objects.h"
#include "tests/support/stored.h"
#include "tests/support/toldstory.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/offscreenwindow.h"
#include "tests/view/support/view.h"
#include "ui/buttons/CloseButton.h"
#include "ui/buttons/svgcolor.h"
#include "zub/attr.h"
#include "zub/dictobj.h"
#include "zub/jgraphics.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <optional>

namespace {

class Buttons : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        load_theme("default.zubtheme");
        path_setdefault(id(), 0);
        // The old time is kept in fades and put back in TearDown, as it is static and would reach
        // the tests that follow.
        fades = std::exchange(PatcherComponent::s_boxfadetime, 0); // which takes time
    }
    void TearDown() override {
        window.reset();
        PatcherComponent::s_boxfadetime = fades;
        ViewTest::TearDown();
    }
    // Paints the whole canvas into a recorder and joins the steps, so that a and b become "a | b".
    // Steps that begin with "without" or "rectangle 0 0" are left out.
    static std::string drawing_in(_patcherview* view) {
        DrawingRecorder recorder(view->canvas->getLocalBounds());
        juce::Graphics g(recorder);
        view->canvas->paintEntireComponent(g, true);
        std::string all;
        for (const juce::String& each : recorder.steps)
            if (!each.startsWith("without") && !each.startsWith("rectangle 0 0"))
                all += (all.empty() ? "" : " | ") + each.toStdString();
        return all;
    }

    decltype(PatcherComponent::s_boxfadetime) fades = 0;
    std::optional<OffscreenWindow> window;
};

} // namespace

TEST_F(Buttons, DoWhatIsStored) {
    using Words = ToldStory::Words;
    _jpatcher* p = nullptr;
    _jbox* box = nullptr;
    std::vector<_patcherview*> views;
    std::string heard;
    Listener listener{[&](symbol* message, void*, void*) {
        if (message != "attr_modified"_sym)
            heard += "tells " + std::string(message->name) + "\n";
    }};
    symbol* name = "buttondata"_sym;
    _dictionary* const d = dictobj_register(parse(R"({"a": 1})"), &name);

    ToldStory story;
    // The window goes before the patcher whose view it shows. Freeing the patcher also frees its
    // box, so both pointers start afresh.
    story.begin = [&] {
        window.reset();
        views.clear();
        if (p)
            object_free(p);
        p = new_patcher();
        box = nullptr;
    };
    story.told = [&] {
        for (int i = 0; i < 3; ++i) { // what is put off may put off more
            handle_messages(1);
            pass_time(0);
            sched_dequeue();
        }
        const std::string said = posted();
        // The exchange empties heard, so each answer holds only what came since the last one.
        // Posted words come after what the box told.
        return std::exchange(heard, {}) + said + (said.empty() ? "" : "\n");
    };
    std::string shown; // in the first view
    story.state = [&] {
        ToldStory::State state;
        for (size_t i = 0; i < views.size(); ++i) {
            std::string& drawing = state["view " + std::to_string(i + 1)] = drawing_in(views[i]);
            juce::Component* button = nullptr;
            object_method(views[i], "getcontainedcomponent"_sym, box, &button);
            if (button && button->getMouseClickGrabsKeyboardFocus())
                drawing += " | takes the keys";
            if (i)
                continue;
            // Asked in each round, since the question also clears the requests. A drawing that
            // changed without a request to paint is marked, and the mark is added after shown is
            // set, so it does not count as a difference next time.
            const bool isOld = !window->take_repaints(), isOther = drawing != shown;
            shown = drawing;
            if (isOld && isOther)
                drawing += " | not painted anew";
        }
        return state;
    };
    story.preparing = {"file"};
    story.files = [] { return ToldStory::State(); };
    story.verbs["file"] = [&](const Words& w) { write(w[0], w[1]); };
    // w[0] is the class of the box and w[1] the further members of its record. A failed ASSERT
    // leaves this verb only, not the test.
    story.verbs["button"] = [&](const Words& w) {
        const std::string record = R"({"patching_rect": [10, 10, 40, 20], )" + w[1] + "}";
        box = new_box(p, w[0].c_str(), record.c_str());
        ASSERT_NE(box, nullptr);
        listener.attach(box);
    };
    // Views are locked, so that the mouse works the button instead of editing the patcher. The
    // window belongs to the first view shown.
    story.verbs["show"] = [&](const Words&) {
        views.push_back(ViewTest::show(p, 100, 60));
        patcherview_set_locked(views.back(), 1);
        if (!window)
            window.emplace(views.back());
    };
    story.verbs["hide"] = [&](const Words&) { // the last view
        object_free(views.back());
        views.pop_back();
    };
    // Joins the words after the first and reads them as atoms: from "int 1" the text is "1 ". With
    // a single word the list is made from an empty text.
    const auto atoms_behind = [](const Words& w) {
        std::string text;
        for (size_t i = 1; i < w.size(); ++i)
            text += w[i] + " ";
        return atoms_from_text(text);
    };
    story.verbs["say"] = [&](const Words& w) {
        std::vector<atom> atoms = atoms_behind(w);
        object_method_typed(box, gensym(w[0].c_str()), (long)atoms.size(), atoms.data(), nullptr);
    };
    story.verbs["set"] = [&](const Words& w) {
        std::vector<atom> atoms = atoms_behind(w);
        object_attr_setvalueof(box, gensym(w[0].c_str()), (long)atoms.size(), atoms.data());
    };
    story.verbs["get"] = [&](const Words& w) { story.say(describe(box, w[0].c_str())); };
    story.verbs["recolor"] = [&](const Words& w) { // as windows of the program do
        // The same change goes to the box and to null, so a call without a box must be borne too.
        svgcolor_recolor(box, gensym(w[0].c_str()), std::stod(w[1]), gensym(w[2].c_str()));
        svgcolor_recolor(nullptr, gensym(w[0].c_str()), std::stod(w[1]), gensym(w[2].c_str()));
    };
    story.verbs["remaps"] = [&](const Words&) {
        for (long state = 0; state < SVG_STATES; ++state) {
            long count = 0;
            // Room for the largest count a state may have, as getremap writes into both without
            // being told their size.
            _jrgba from[svgremap::most], to[svgremap::most];
            object_method(box, "getremap"_sym, state, &count, from, to);
            for (long i = 0; i < count; ++i) {
                std::string line = std::to_string(state) + ":";
                // A line holds the state and eight numbers, first the four parts of the colour to
                // be replaced, then those of its successor.
                for (const _jrgba& c : {from[i], to[i]})
                    for (const double part : {c.red, c.green, c.blue, c.alpha})
                        line += " " + written((float)part).toStdString();
                story.say(line);
            }
        }
    };
    story.verbs["dragged"] = [&](const Words&) {
        // The casts are not checked, so this verb is only for a box of the class svgcolor.
        const auto* const dragged = (symbol*)object_method(box, "getname"_sym);
        story.say(std::string(dragged->name) + " as " + ((svgcolor*)box)->dragrole->name +
                  (((svgcolor*)box)->dictionary ? ", a dictionary" : ""));
    };
    const auto at = [](const Words& w) { return juce::Point(std::stof(w[0]), std::stof(w[1])); };
    story.verbs["move"] = [&](const Words& w) { window->move(at(w)); };
    story.verbs["press"] = [&](const Words& w) { window->press(at(w)); };
    story.verbs["release"] = [&](const Words& w) { window->release(at(w)); };
    story.verbs["click"] = [&](const Words& w) {
        window->click(at(w));
        juce::MessageManager::getInstance()->runDispatchLoopUntil(20);
    };
    story.tell("tests/ui/buttons/buttons.txt");
    window.reset();
    object_free(p); // and all that it held
    object_free(d);
    // With the patcher freed and the test's own hold given up, the name must find nothing. A
    // button that kept the dictionary would show here.
    EXPECT_EQ(dictobj_findregistered_retain(name), nullptr);
}

TEST_F(Buttons, CloseWithoutABoxAsStored) {
    std::string all;
    // 13 is the width that a closebutton box has by itself; the others are a smaller and a much
    // larger one.
    for (const int size : {10, 13, 40}) {
        CloseButton button("Close");
        button.setSize(size, size);
        button.setVisible(true);
        all += drawing_of(button);
    }
    expect_stored("tests/ui/buttons/closebuttons.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
