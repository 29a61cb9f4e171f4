/*
 * Checks the colour panel in its two forms: a window of its own, reached through proxies or acting
 * on the selection, and a colorselector box in a patcher. A proxy reports to its callback, which
 * writes into s_told, and told returns that text and empties it, so each expectation sees only
 * what is new. One proxy at a time is linked to the window. When none is, changes go to what is
 * selected in the front window. The box tests compare its views and the panel object that it
 * belongs to.
 */
#include "graphics/context.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/atoms.h"
#include "tests/support/receiver.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "ui/colour/JColourSelector.h"
#include "ui/colour/colorpanel.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/jpatchercontroller.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <optional>

namespace {

std::string s_told;

// data is the name given to colorproxy_new, and event is the index into the words, so it must lie
// within 0 to 4. A colour is added only if there is one: begin and change bring it, end and stop
// don't.
void tell(void* data, long event, const _jrgba* color) {
    static constexpr const char* events[] = {"", "begin", "change", "end", "stop"};
    s_told += (s_told.empty() ? "" : ", ") + std::string((const char*)data) + " " + events[event];
    if (color)
        s_told += std::string(" ") + jgraphics_jrgba_tohexstring(*color, 0);
}

// The program's object knows the window in front.
struct fronter {
    object header;
    void* obex;
    object* window;
};

// The class is made and registered on the first call only, and later calls reuse it. The caller
// frees the object.
void* new_fronter(object* window) {
    static zubclass* const c = [] {
        zubclass* const made = class_new("fronter", nullptr, nullptr, sizeof(fronter), nullptr, 0);
        class_obexoffset_set(made, offsetof(fronter, obex));
        class_addrow(made, {.name = "activenonfloatingwindow",
                            .type = "object",
                            .offset = offsetof(fronter, window)});
        class_register("nobox"_sym, made);
        return made;
    }();
    auto* const x = (fronter*)object_alloc(c);
    x->window = window;
    return x;
}

class ColorPanel : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        s_told.clear();
    }

    static std::string told() { return std::exchange(s_told, {}); }

    // In the window that the last proxy has opened.
    static JColourSelector* selector() {
        const juce::Desktop& desktop = juce::Desktop::getInstance();
        for (int i = 0; i < desktop.getNumComponents(); ++i)
            if (auto* const window = dynamic_cast<juce::DocumentWindow*>(desktop.getComponent(i)))
                if (auto* const found =
                        dynamic_cast<JColourSelector*>(window->getContentComponent()))
                    return found;
        return nullptr;
    }
};

} // namespace

TEST_F(ColorPanel, TellsOneClientOfEachChange) {
    if (!runs_on_display())
        return;
    // Arrays rather than literals, because the proxy takes its data as a void pointer, to which a
    // const string doesn't convert.
    char first_name[] = "a", second_name[] = "b";
    void* const first = colorproxy_new(tell, first_name);
    void* const second = colorproxy_new(tell, second_name);
    const _jrgba grey{0.5, 0.5, 0.5, 1}, red{1, 0, 0, 1};
    colorproxy_enable(first, &grey, 1);
    ASSERT_TRUE(selector());
    EXPECT_EQ(told(), ""); // what the program sets is no news
    EXPECT_EQ(selector()->getCurrentColour(), juce::Colour(0xff808080));
    colorproxy_setcolor(first, &red);
    colorproxy_setcolor(second, &grey); // isn't linked
    EXPECT_EQ(selector()->getCurrentColour(), juce::Colours::red);

    // The first change of a row is told as begin and those after it as change, both at once. The
    // end comes later, when the colour has rested, so it has to be waited for.
    selector()->setCurrentColour(juce::Colours::lime);
    selector()->setCurrentColour(juce::Colours::blue);
    EXPECT_EQ(told(), "a begin 00FF00, a change 0000FF");
    wait_until([] { return !s_told.empty(); }); // no button is held
    EXPECT_EQ(told(), "a end");
    selector()->setCurrentColour(juce::Colours::red);
    // Linking the second proxy takes the window from the first, which is told the end of its open
    // row and then stop. The grey that comes with the link is told to nobody.
    colorproxy_enable(second, &grey, 0);
    EXPECT_EQ(told(), "a begin FF0000, a end, a stop");
    selector()->setCurrentColour(juce::Colours::lime);
    // Freeing the linked proxy ends its row in the same way. The first one lost its link earlier,
    // so it goes in silence.
    object_free(second);
    EXPECT_EQ(told(), "b begin 00FF00, b end, b stop");
    object_free(first);
    EXPECT_EQ(told(), "");
}

TEST_F(ColorPanel, LetsItsClientGoWhenItIsClosed) {
    if (!runs_on_display())
        return;
    char name[] = "a";
    void* const client = colorproxy_new(tell, name);
    const _jrgba grey{0.5, 0.5, 0.5, 1};
    for (int i = 0; i < 2; ++i) { // it may come back
        colorproxy_enable(client, &grey, 1);
        ASSERT_TRUE(selector());
        juce::Component* const window = selector()->getTopLevelComponent();
        EXPECT_TRUE(window->isVisible());
        window->userTriedToCloseWindow();
        EXPECT_FALSE(window->isVisible());
        EXPECT_EQ(told(), "a stop");
        // Closing has removed the client, so neither a change nor closing again is told to anyone.
        selector()->setCurrentColour(juce::Colours::lime);
        window->userTriedToCloseWindow();
        EXPECT_EQ(told(), "");
    }
    object_free(client);
}

TEST_F(ColorPanel, ColorsWhatIsSelectedInOneStep) {
    if (!runs_on_display())
        return;
    _jpatcher* const patcher = new_patcher();
    _jbox* const boxes[] = {
        new_box(patcher, "viewbox", R"({"id": "a", "patching_rect": [10, 10, 50, 20]})"),
        new_box(patcher, "viewbox", R"({"id": "b", "patching_rect": [10, 80, 50, 20]})"),
        new_box(patcher, "viewbox", R"({"id": "c", "patching_rect": [90, 80, 50, 20]})")};
    _jpatchline* const cord = connect(boxes[0], 0, boxes[1], 0);
    atom argument;
    atom_setobj(&argument, patcher);
    auto* const view =
        (_patcherview*)object_new_typed("nobox"_sym, "patcherview"_sym, 1, &argument);
    object_attr_setlong(view, "locked"_sym, 0);
    // The panel finds the front window through the object bound to this symbol. The old one is
    // kept and put back at the end, since the symbol outlives the test.
    void* const before = "zub"_sym->thing;
    void* const front = new_fronter(view->holder);
    "zub"_sym->thing = front;

    const _jrgba grey{0.5, 0.5, 0.5, 1};
    char name[] = "a";
    void* const proxy = colorproxy_new(tell, name);
    colorproxy_enable(proxy, &grey, 1);
    // The proxy was needed only to open the window. With it gone there is no client, and colours
    // go to the selection.
    object_free(proxy);
    void* const controller = jpatcher_get_controller(patcher);
    selector()->setCurrentColour(juce::Colours::lime); // nothing is selected
    EXPECT_EQ(jpatchercontroller_canundo(controller), 0);

    atom selected[2], line;
    atom_setobj(selected, boxes[0]);
    atom_setobj(selected + 1, boxes[1]);
    atom_setobj(&line, cord);
    view->canvas->setSelectedBoxes(2, selected);
    view->canvas->setSelectedLines(1, &line);
    _jrgba first_color{};
    object_attr_getjrgba(cord, "patchlinecolor"_sym, &first_color);
    EXPECT_EQ(selector()->getCurrentColour(), juce_color_from_jrgba(first_color)); // shown at once
    // Gives six digits and a space for each of a, b, c and the cord, so the part of c, which isn't
    // selected, is the 7 characters from 14 on.
    const auto colors = [&] {
        std::string all;
        for (void* each : {(void*)boxes[0], (void*)boxes[1], (void*)boxes[2], (void*)cord}) {
            _jrgba color{};
            object_attr_getjrgba(each, each == cord ? "patchlinecolor"_sym : "color"_sym, &color);
            all += jgraphics_jrgba_tohexstring(color, 0) + std::string(" ");
        }
        return all;
    };
    const std::string first = colors();
    selector()->setCurrentColour(juce::Colours::red);
    // Even after this pause, the second colour must join the transaction that the first has
    // opened.
    juce::Thread::sleep(250); // a slow hand
    selector()->setCurrentColour(juce::Colours::blue);
    EXPECT_TRUE(wait_until([&] { return !jpatchercontroller_insidetransaction(controller); }));
    EXPECT_EQ(colors(), "0000FF 0000FF " + first.substr(14, 7) + "0000FF ");
    // One undo takes back red and blue together on both boxes and the cord. The panel follows, and
    // no second step is left.
    EXPECT_EQ(jpatchercontroller_undo(controller), 0);
    EXPECT_EQ(colors(), first);
    EXPECT_EQ(selector()->getCurrentColour(), juce_color_from_jrgba(first_color));
    EXPECT_EQ(jpatchercontroller_canundo(controller), 0);
    "zub"_sym->thing = before;
    object_free(front);
}

TEST_F(ColorPanel, IsOneBoxInAllViews) {
    if (!runs_on_display())
        return;
    _jpatcher* const patcher = new_patcher();
    _jbox* const box = new_box(patcher, "colorselector", R"({"color": [1, 0, 0, 1]})");
    _patcherview *const one = show(patcher), *const other = show(patcher);
    // Each view has its own component for the box. The cast is to a reference, so a component of
    // another type throws and fails the test.
    const auto in = [box](_patcherview* view) -> JColourSelector& {
        juce::Component* found = nullptr;
        object_method(view, "getcontainedcomponent"_sym, box, &found);
        return dynamic_cast<JColourSelector&>(*found);
    };
    in(other).setCurrentColour(juce::Colours::lime);
    EXPECT_EQ(in(one).getCurrentColour(), juce::Colours::lime);
    in(one).setCurrentColour(juce::Colours::blue);
    EXPECT_EQ(in(other).getCurrentColour(), juce::Colours::blue);
    // With one view gone, the box must still bring its colour to the view that is left.
    object_free(other);
    const _jrgba red{1, 0, 0, 1};
    object_attr_setjrgba(box, "color"_sym, &red);
    EXPECT_EQ(in(one).getCurrentColour(), juce::Colours::red);
    elsewhere([box] { // with overdrive on
        const _jrgba lime{0, 1, 0, 1};
        object_attr_setjrgba(box, "color"_sym, &lime);
    });
    // A colour set from elsewhere isn't shown at once. The view keeps red until the queue is run
    // here.
    EXPECT_EQ(in(one).getCurrentColour(), juce::Colours::red);
    sched_dequeue();
    EXPECT_EQ(in(one).getCurrentColour(), juce::Colours::lime);
    object_free(one);
}

TEST_F(ColorPanel, AsABoxTellsWhoeverItBelongsTo) {
    if (!runs_on_display())
        return;
    _jpatcher* const patcher = new_patcher();
    EXPECT_EQ(
        describe(new_box(patcher, "colorselector", R"({"color": [0, 0.5, 1, 0.25]})"), "color"),
        "f0 f0.5 f1 f0.25");
    _jbox* const box = new_box(patcher, "colorselector", "{}");
    EXPECT_EQ(describe(box, "color"), "f1 f1 f1 f1");
    receiver* const panel = receiver_new("panel");
    object_addmethod(
        panel,
        (method) +
            [](void*, const _jrgba* color) {
                s_told += jgraphics_jrgba_tohexstring(*color, 0) + std::string(" ");
            },
        "colorchanged", ATYPE_CANT, 0);
    // Sends a list to the box and returns what the panel was told, if anything, followed by the
    // colour that the box has afterwards.
    const auto send = [&](const std::vector<double>& parts) {
        std::vector<atom> atoms(parts.size());
        for (size_t i = 0; i < parts.size(); ++i)
            atom_setfloat(&atoms[i], parts[i]);
        object_method_typed(box, "list"_sym, (long)atoms.size(), atoms.data(), nullptr);
        pass_time(0);
        _jrgba color{};
        object_attr_getjrgba(box, "color"_sym, &color);
        return told() + "is " + jgraphics_jrgba_tohexstring(color, 0);
    };
    EXPECT_EQ(send({1, 0, 0, 1}), "is FF0000"); // it belongs to nobody
    object_method(box, "setpanel"_sym, panel);
    EXPECT_EQ(send({0, 1, 0, 1}), "00FF00 is 00FF00");
    // Three numbers are no colour: the box stays green and the panel hears nothing.
    EXPECT_EQ(send({0, 0, 1}), "is 00FF00");
    object_method(box, "setpanel"_sym, nullptr);
    EXPECT_EQ(send({0, 0, 1, 1}), "is 0000FF");
    object_method(box, "setpanel"_sym, panel);
    // The panel is freed while the box still belongs to it. The next list must change the colour
    // without calling the freed object.
    object_free(panel);
    EXPECT_EQ(send({1, 0, 0, 1}), "is FF0000");
    object_free(new_box(patcher, "colorselector", "{}"));
    EXPECT_EQ(posted(), "");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
