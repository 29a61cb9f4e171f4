// What runs through the cord under the mouse.
#include "app/zubobject.h"
#include "kernel/messaging/debugger.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/cords/probes.h"
#include "tests/audio/engine.h"
#include "tests/support/objects.h"
#include "tests/ui/support/display.h"
#include "ui/viewers/wiretap.h"
#include "view/bubbles/CordProbe.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <cmath>

namespace {

// An empty string stands for no bubble as well as for a hidden one, so callers can poll this
// without looking for null first.
juce::String text() {
    const MyBubbleMessageComponent* const bubble = CordProbe::getInstance().getBubble();
    return bubble && bubble->isShowing() ? bubble->getText() : juce::String();
}

class CordProbes : public ViewTest {
protected:
    void TearDown() override {
        // The switch is global and would otherwise stay on for the tests that follow, also when
        // this one ended early.
        g_outlet_cache = 0;
        ViewTest::TearDown();
    }
};

class SignalProbes : public EngineTest {
protected:
    void SetUp() override {
        EngineTest::SetUp();
        m_obj_init(); // which makes "zub"
    }
    void TearDown() override {
        // Both settings are global and outlast the patcher, so they are put back here and not at
        // the end of the tests that change them.
        preferences_setchar("probeenable", 0);
        g_msg_debug_tracing = 0;
        EngineTest::TearDown();
    }
    // The content is pasted into the record as it is, so it has to be valid JSON members without
    // braces around them, such as "text": "int".
    void add_box(const std::string& name, const std::string& content, int y) {
        add_record(name, (R"({"zubclass": "newobj", "patching_rect": [10, )" + std::to_string(y) +
                          ", 60, 22], " + content + "}")
                             .c_str());
    }
    // Takes the first line of the patcher right after connecting, and so relies on new lines being
    // put at the front of the list. Nothing else may be connected in between.
    _jpatchline* cord(const std::string& from, const std::string& to, long inlet = 0) {
        connect(from, 0, to, inlet);
        return (_jpatchline*)jpatcher_get_firstline(p);
    }
    // What a probe tells, or NaN.
    double look(_jpatchline* line) {
        // The probe has to be running before the audio is rendered, and has to be read before it
        // is ended.
        jpatchline_startprobe(line, nullptr);
        render(4000);
        atom value;
        atom* place = &value;
        // There is room for a single atom, on the stack. If the count comes back as anything but 1
        // there was no value, and the result is NaN, which equals nothing and so also fails the
        // comparisons made with it.
        long count = 1;
        jpatchline_getprobevalue(line, nullptr, &count, &place);
        jpatchline_endprobe(line);
        return count == 1 ? atom_getfloat(&value) : NAN;
    }
};

} // namespace

TEST_F(CordProbes, ShowTheLastMessageAlsoWhileOnePlays) {
    if (!runs_on_display())
        return;
    _jpatcher* const patcher = new_patcher();
    _jbox* const from =
        new_box(patcher, "viewbox", R"({"id": "from", "patching_rect": [10, 10, 50, 20]})");
    _jbox* const to =
        new_box(patcher, "viewbox", R"({"id": "to", "patching_rect": [10, 90, 50, 20]})");
    _jpatchline* const line = connect(from, 0, to, 0);
    _patcherview* const view = show(patcher);
    view->canvas->setTopLeftPosition(200, 200);
    view->canvas->setVisible(true);
    view->canvas->addToDesktop(0);
    paint(view);

    // This message passes before g_outlet_cache is set, so nothing may be shown when the mouse
    // reaches the cord. The point at height 60 is halfway between the boxes, which end at 30 and
    // begin at 90.
    outlet_int(line->outlet, 1);
    move(view, 20, 60);
    EXPECT_EQ(text(), ""); // messages aren't probed
    g_outlet_cache = 1;
    for (const char locked : {0, 1}) {
        SCOPED_TRACE((int)locked);
        patcherview_set_locked(view, locked);
        // The mouse leaves first, so that 5 passes while no bubble is open. It can then only be
        // shown if it was kept until the mouse came back.
        move(view, 300, 200);
        EXPECT_EQ(text(), "");
        outlet_int(line->outlet, 5);
        move(view, 20, 60);
        EXPECT_EQ(text(), "5");
        // Taken while "5" is shown, to see below that an open bubble grows with its text.
        const int width = CordProbe::getInstance().getBubble()->getWidth();
        atom words[2];
        atom_setsym(words, gensym("a longer"));
        atom_setsym(words + 1, gensym("message"));
        outlet_anything(line->outlet, gensym("set"), 2, words);
        // An open bubble follows later and not within the call that sends the message, hence the
        // waiting.
        EXPECT_TRUE(wait_until([] { return text() == "set a longer message"; })) << text();
        EXPECT_GT(CordProbe::getInstance().getBubble()->getWidth(), width);
        // Numbers and lists speak for themselves. Of long messages their beginning is kept.
        const std::vector<std::pair<const char*, const char*>> messages = {
            {"list 1 2.5 three", "1 2.5 three"},
            {"bang", "bang"},
            {"float 0.25", "0.25"},
            {"list", "list"},
            {"symbol word", "symbol word"},
            {"int -7", "-7"},
            {"list 1 2 3 4 5 6 7 8 9 10", "1 2 3 4 5 6 7 8 9 10"},
            {"set 1 2 3 4 5 6 7 8 9 10 11", "set 1 2 3 4 5 6 7 8 9 10 ..."}};
        for (const auto& [message, shown] : messages) {
            // The first atom is the selector and the others are its arguments: "list 1 2.5 three"
            // gives four atoms, of which three are sent as arguments from the second one on.
            std::vector<atom> atoms = atoms_from_text(message);
            outlet_anything(line->outlet, atom_getsym(atoms.data()), (long)atoms.size() - 1,
                            atoms.data() + 1);
            EXPECT_TRUE(wait_until([&] { return text() == shown; })) << text() << " for " << shown;
        }
    }
    // The mouse is still over the cord here. The bubble has to go together with it, or it would be
    // left pointing at a line that is freed.
    object_free(line);
    EXPECT_EQ(CordProbe::getInstance().getBubble(), nullptr);
}

TEST_F(CordProbes, ForgetWhatPassedBeforeTheyWereSwitchedOff) {
    m_obj_init(); // which makes "zub"
    _jpatcher* const patcher = new_patcher();
    _jpatchline* const line = connect(new_box(patcher, "viewbox", R"({"id": "from"})"), 0,
                                      new_box(patcher, "viewbox", R"({"id": "to"})"), 0);
    // The selector stays null if nothing was recorded, and 0 is returned. That is why the numbers
    // sent in this test are never 0.
    const auto last = [=]() -> long {
        symbol* selector = nullptr;
        atom value = {};
        atom* place = &value;
        long count = 1;
        jpatchline_eventprobe_getdata(line, &selector, &count, &place);
        return selector ? atom_getlong(&value) : 0;
    };
    const auto probe = [](long on) {
        preferences_setlong("eventprobing", on);
        sched_dequeue();
    };
    probe(1);
    outlet_int(line->outlet, 5);
    EXPECT_EQ(last(), 5);
    // Setting the preference to the value it already has must not throw away what was recorded.
    probe(1); // it was on before
    EXPECT_EQ(last(), 5);
    probe(0);
    // The 6 passes while probing is off. Afterwards neither it nor the older 5 may turn up, as
    // both would be taken for something recent.
    outlet_int(line->outlet, 6);
    probe(1);
    EXPECT_EQ(last(), 0);
    outlet_int(line->outlet, 7);
    EXPECT_EQ(last(), 7);
}

TEST_F(SignalProbes, TellWhatReallyRunsThroughEachCord) {
    make("osc: cycle~ 441\n"
         "low: cycle~ 0\n"
         "out: dac~");
    // Inside, the inlet is wired straight to the outlet, so what low sends into sub comes out
    // unchanged and can be looked at on three cords in a row.
    add_box("sub", R"("text": "p", "patcher": {"boxes": [
        {"box": {"zubclass": "inlet", "id": "in"}}, {"box": {"zubclass": "outlet", "id": "out"}}],
        "lines": [{"patchline": {"source": ["in", 0], "destination": ["out", 0]}}]})",
            50);
    _jpatchline* const wave = cord("osc", "out");
    _jpatchline* const through = cord("sub", "out", 1);
    _jpatchline* const steady = cord("low", "sub");
    paint(show(p));
    // The box sub makes no signal of its own. Its cord is expected to count as a signal cord
    // because of what is led through it.
    EXPECT_TRUE(jpatchline_issignaltype(through));
    // At frequency 0 the oscillator stands still, and its phase alone decides the steady value it
    // puts out, which is expected to be -1 here.
    send("low", "0.75", 1);
    send("out", "0");
    // While out is at 0 a probe still delivers a value. It must be 0 and not NaN, which is kept
    // for cords without a signal.
    EXPECT_EQ(look(wave), 0);
    send("out", "1");
    EXPECT_NEAR(look(wave), 1, 0.001);
    // The moving wave reads as its highest value, 1, but the steady signal keeps its sign, so a
    // probe doesn't tell a mere amount.
    EXPECT_NEAR(look(steady), -1, 0.001);
    EXPECT_NEAR(look(through), -1, 0.001);
    EXPECT_NEAR(look((_jpatchline*)jpatcher_get_firstline((*this)["sub"])), -1, 0.001);
    // Without low nothing feeds the inlet of sub any more, and the cord behind it has no value to
    // tell, not even 0.
    disconnect("low", 0, "sub", 0);
    EXPECT_TRUE(std::isnan(look(through)));
}

TEST_F(SignalProbes, ShowTheValueAndMoveTheDashes) {
    if (!runs_on_display())
        return;
    make("");
    add_box("osc", R"("text": "cycle~ 441")", 10);
    add_box("out", R"("text": "dac~")", 90);
    _jpatchline* const line = cord("osc", "out");
    _patcherview* const view = show(p);
    view->canvas->setTopLeftPosition(200, 200);
    view->canvas->setVisible(true);
    view->canvas->addToDesktop(0);
    paint(view);
    send("out", "1");
    double x, y;
    jpatchline_getstartpoint(line, &x, &y);
    move(view, x, 60);
    render(4000);
    EXPECT_EQ(text(), ""); // signals aren't probed
    preferences_setchar("probeenable", 1);
    // The mouse leaves and returns so that the cord is entered anew with the preference switched
    // on.
    move(view, 300, 200);
    move(view, x, 60);
    EXPECT_TRUE(wait_until([&] {
        // Audio only runs when it is asked for here, so each round of waiting has to render some,
        // or the value would never change.
        render(441);
        return text().getDoubleValue() > 0.99;
    })) << text();
    EXPECT_GT(line->probephase, 0);
    send("osc", "0"); // it stays where it is
    // The phase at which the oscillator stopped isn't known, so four offsets a quarter of a turn
    // apart are tried. One of them always lands within an eighth of a turn of the lowest point,
    // where the value is at most -0.707, and so passes the limit of -0.6.
    for (const char* const phase : {"0", "0.25", "0.5", "0.75"}) {
        send("osc", phase, 1);
        if (render(4410).back() < -0.6)
            break;
    }
    move(view, 300, 200);
    // Leaving the cord puts the dashes back to their start at once, without any more audio.
    EXPECT_EQ(line->probephase, 0);
    move(view, x, 60);
    EXPECT_TRUE(wait_until([&] {
        render(441);
        // The dashes have to move on for a negative value too, as their phase is checked to be
        // above 0 again.
        return text().getDoubleValue() < -0.5 && line->probephase > 0;
    })) << text();
    move(view, 300, 200);
    EXPECT_EQ(text(), "");
    EXPECT_EQ(line->probephase, 0);
    EXPECT_FALSE(line->probing);
    patcherview_set_locked(view, 1); // also while one plays
    move(view, x, 60);
    EXPECT_TRUE(wait_until([&] {
        render(441);
        return text().getDoubleValue() < -0.5;
    })) << text();
}

// Their sources send no messages.
TEST_F(SignalProbes, AreThereWhereWatchpointsRecordNothing) {
    make("osc: cycle~ 441\n"
         "out: dac~");
    add_box("number", R"("text": "int")", 50);
    atom signal, message;
    // Each atom holds the line that was first in the list when its cord was made, so these two
    // calls have to stay apart and in this order.
    atom_setobj(&signal, cord("osc", "out"));
    atom_setobj(&message, cord("number", "osc"));
    _patcherview* const view = show(p);
    patcherview_set_locked(view, 0);
    view->canvas->setSelectedLines(1, &signal);
    EXPECT_FALSE(object_commandenabled(view, "addwiretap_watch"_sym));
    view->canvas->setSelectedLines(1, &message);
    EXPECT_TRUE(object_commandenabled(view, "addwiretap_watch"_sym));
    for (const int8_t tracing : {1, 0}) {
        g_msg_debug_tracing = tracing;
        // Called for its effect: what was posted before is dropped, so that the search below sees
        // just the answer to this command.
        posted();
        atom done;
        object_method_typed(view, "addwiretap_print"_sym, 0, nullptr, &done);
        // The hint to switch on "Trace Messages" has to appear while tracing is off, and must be
        // missing while it is on.
        EXPECT_EQ(posted().find("Trace Messages") == std::string::npos, tracing);
    }

    auto* const line = (_jpatchline*)atom_getobj(&signal); // watched in a file from elsewhere
    jpatchline_addwiretap(line, 3, WIRETAP_WATCH | WIRETAP_PRINT);
    g_msg_debug_tracing = 1;
    send("out", "1");
    EXPECT_NEAR(peak(render(4000)), 1, 0.001);
    // The wiretap has its record, but a signal puts nothing into it. The peak of 1 above shows
    // that the sound still gets through a cord watched in this way.
    EXPECT_EQ(((wiretap*)line->wiretap)->record->count, 0);
    jpatchline_removewiretap(line);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
