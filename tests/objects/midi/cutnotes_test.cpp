// Notes end where they sound when an edit cuts what would have ended them.
#include "kernel/object/symbol_literal.h"
#include "tests/objects/midi/support/virtualmidi.h"
#include "tests/patcher/support/textbox.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <array>

class CutNotes : public CordTest {
protected:
    void SetUp() override {
        CordTest::SetUp();
        start_objects();
        sysmidi_initclass();
        gensym("zub")->thing = application = receiver_new("zub");
        sysmidi_createinstance();
        midi = std::make_unique<VirtualMidi>("notes", std::vector<std::string>{},
                                             std::vector<std::string>{"Synth"});
        patcher = new_patcher();
    }
    void TearDown() override {
        // Freed before sysmidi, since its boxes may still have notes to end. It is null when a
        // test has freed it already.
        if (patcher)
            object_free(patcher);
        object_free(sysmidi_getinstance());
        midi.reset();
        gensym("zub")->thing = nullptr;
        freeobject(application);
        CordTest::TearDown();
    }
    _jbox* box(const std::string& text) const {
        return newobject_fromboxtext(patcher, text.c_str());
    }
    static void send(_jbox* to, const std::string& message) {
        send_text(jbox_get_object(to), 0, message);
    }
    std::string sent() const {
        // Endings wait for the scheduler instead of going out with the cut itself; these passes
        // let them run before the output is read.
        for (int i = 0; i < 3; ++i)
            sched_dequeue();
        return midi->sent();
    }

    void* application = nullptr;
    std::unique_ptr<VirtualMidi> midi;
    _jpatcher* patcher = nullptr;
};

TEST_F(CutNotes, EndWithTheLastCord) {
    _jbox *const out = box("noteout"), *const a = box("int"), *const b = box("int"),
                 *const velocity = box("int");
    _jpatchline *const first = connect(a, 0, out, 0), *const second = connect(b, 0, out, 0);
    connect(velocity, 0, out, 1);
    send(velocity, "100");
    send(a, "60");
    EXPECT_EQ(sent(), "Synth: 144 60 100");
    object_free(first);
    EXPECT_EQ(sent(), ""); // the other one may end it
    // No sent() may come between this and the new cord: its passes would end the note, while now
    // they find a cord again.
    object_free(second);
    _jpatchline* again = connect(a, 0, out, 0); // as edits do that move a cord
    EXPECT_EQ(sent(), "");
    object_free(again);
    EXPECT_EQ(sent(), "Synth: 128 60 64");
    connect(a, 0, out, 0);
    send(a, "60");
    sent();
    // The note still sounds here, so freeing the whole patcher has to end it. The null keeps
    // TearDown from freeing it again.
    object_free(std::exchange(patcher, nullptr));
    EXPECT_EQ(sent(), "Synth: 128 60 64");
}

// Cords of its own lead from and to the ports of a subpatcher: what counts is where they come from
// and where they go.
TEST_F(CutNotes, EndWithTheLastCordOutsideASubpatcher) {
    _jbox* const sub = box("p");
    auto* const inside = (_jpatcher*)jbox_get_object(sub);
    _jbox *const in = newobject_fromboxtext(inside, "inlet"),
                 *const out = newobject_fromboxtext(inside, "noteout"),
                 *const velocity = newobject_fromboxtext(inside, "int"), *const a = box("int"),
                 *const b = box("int");
    connect(in, 0, out, 0);
    connect(velocity, 0, out, 1);
    send(velocity, "100");
    // Both cords share the one cord inside that leads from the inlet to noteout and stays to the
    // end. So it would not be enough to count the cords at noteout.
    _jpatchline *const first = connect(a, 0, sub, 0), *const second = connect(b, 0, sub, 0);
    send(a, "60");
    EXPECT_EQ(sent(), "Synth: 144 60 100");
    object_free(first);
    EXPECT_EQ(sent(), "");
    object_free(second);
    EXPECT_EQ(sent(), "Synth: 128 60 64");
}

TEST_F(CutNotes, EndWithTheSubpatcherThatPlaysThem) {
    _jbox *const sub = box("p"), *const out = box("midiout"), *const other = box("int");
    auto* const inside = (_jpatcher*)jbox_get_object(sub);
    _jbox *const seq = newobject_fromboxtext(inside, "seq"), *const port = newobject_fromboxtext(
                                                                 inside, "outlet");
    connect(seq, 0, port, 0);
    // This cord stays, but unlike the second int of the first test it does not keep the note
    // going: what seq plays ends when its own way out is cut.
    connect(other, 0, out, 0);
    _jpatchline* const cord = connect(sub, 0, out, 0);
    send(seq, "record");
    for (const char* const byte : {"144", "60", "100"})
        send(seq, byte);
    pass_time(2000); // with the key down
    const auto play = [&] {
        send(seq, "start");
        pass_time(1000);
        // midiout sends each number by itself, so one note makes three entries.
        EXPECT_EQ(sent(), "Synth: 144\nSynth: 60\nSynth: 100");
    };
    play();
    object_free(cord);
    EXPECT_EQ(sent(), "Synth: 128\nSynth: 60\nSynth: 64");
    send(seq, "stop");
    connect(sub, 0, out, 0);
    play();
    // Takes the seq, the outlet and the outer cord along at once, while the note sounds.
    object_free(sub);
    EXPECT_EQ(sent(), "Synth: 128\nSynth: 60\nSynth: 64");
}

// Other boxes lie between, and have cords of their own.
TEST_F(CutNotes, EndWithTheSequenceThatPlaysThem) {
    _jbox *const seq = box("seq"), *const parse = box("midiparse"),
                 *const format = box("midiformat"), *const out = box("midiout"),
                 *const other = box("int");
    connect(seq, 0, parse, 0);
    connect(parse, 0, format, 0);
    connect(format, 0, out, 0);
    connect(other, 0, out, 0);
    send(seq, "record");
    for (const char* const byte : {"144", "60", "100"})
        send(seq, byte);
    pass_time(2000); // with the key down
    send(seq, "start");
    pass_time(1000);
    EXPECT_EQ(sent(), "Synth: 144\nSynth: 60\nSynth: 100");
    object_free(seq);
    // Velocity 0 under 144 is also how seq ends a note on "stop", as the next test shows. After a
    // cut cord the ending is 128 60 64 instead.
    EXPECT_EQ(sent(), "Synth: 144\nSynth: 60\nSynth: 0");
}

// An edit makes boxes anew, as packing does. When undo brings one back later, its notes have ended.
TEST_F(CutNotes, GoOnInTheBoxesThatAnEditMakesAnew) {
    struct Chain {
        _jbox *seq, *parse, *format, *out;
    };
    const auto make = [&] {
        const Chain x{box("seq"), box("midiparse"), box("midiformat"), box("midiout")};
        connect(x.seq, 0, x.parse, 0);
        connect(x.parse, 0, x.format, 0);
        connect(x.format, 0, x.out, 0);
        return x;
    };
    const auto each = [](const Chain& x) { return std::array{x.seq, x.parse, x.format, x.out}; };
    // Saves the state of each box and hands it to the box in the same place of a new chain.
    // Without later, the old boxes live until the new ones have taken over, and the note goes on.
    // With later, they are freed first, which ends it.
    const auto remake = [&](const Chain& old, bool later) {
        std::vector<_dictionary*> progress;
        for (_jbox* const one : each(old))
            object_method(jbox_get_object(one), "appendprogress"_sym,
                          progress.emplace_back(dictionary_new()));
        if (later) {
            for (_jbox* const one : each(old))
                object_free(one);
            EXPECT_EQ(sent(), "Synth: 128 60 64");
        }
        const Chain next = make();
        for (size_t i = 0; i < progress.size(); ++i) {
            object_method(jbox_get_object(each(next)[i]), "takeprogress"_sym, progress[i]);
            object_free(progress[i]);
        }
        // With later, these pointers lead to boxes that were freed above.
        for (_jbox* const one : each(old))
            if (!later)
                object_free(one);
        return next;
    };
    Chain x = make();
    send(x.seq, "record");
    for (const char* const byte : {"144", "60", "100"})
        send(x.seq, byte);
    pass_time(1000);
    for (const char* const byte : {"144", "62", "100"})
        send(x.seq, byte);
    send(x.seq, "start");
    // Half a second into playing, the second note is not due yet, as it was recorded a second
    // after the first. So 60 is the one that is held.
    pass_time(500);
    EXPECT_EQ(sent(), "Synth: 144\nSynth: 60\nSynth: 100");
    x = remake(x, false);
    EXPECT_EQ(sent(), "");
    // Once more, because boxes that have taken over must be able to pass their state on as well.
    x = remake(x, false);
    EXPECT_EQ(sent(), "");
    send(x.seq, "stop");
    // The newest seq knows which note it has to end, though another one started it.
    EXPECT_EQ(sent(), "Synth: 144\nSynth: 60\nSynth: 0");
    send(x.seq, "start");
    pass_time(500);
    sent();
    x = remake(x, true);
    send(x.seq, "stop");
    // The note ended with the old boxes, so the stop has nothing left to end.
    EXPECT_EQ(sent(), "");
}

// A newer file of the patcher has the box, but not what would end its notes.
TEST_F(CutNotes, EndInABoxThatIsMadeAnewWithoutTheirCord) {
    _jbox *const note = box("pack 60 100"), *const out = box("midiout"), *const other = box("int");
    connect(other, 0, out, 0);
    _jbox *const before = box("midiformat"), *const after = box("midiformat");
    connect(note, 0, before, 0);
    connect(before, 0, out, 0);
    send(note, "bang");
    EXPECT_EQ(sent(), "Synth: 144\nSynth: 60\nSynth: 100");
    _dictionary* const d = dictionary_new();
    object_method(jbox_get_object(before), "appendprogress"_sym, d);
    connect(after, 0, out, 0);
    // The new box takes over a held note, but has no cord through which its end could come, and
    // the old box goes next. So the note must end, even though midiout keeps its cord from the
    // int.
    object_method(jbox_get_object(after), "takeprogress"_sym, d);
    object_free(d);
    object_free(before);
    EXPECT_EQ(sent(), "Synth: 128\nSynth: 60\nSynth: 64");
}

TEST_F(CutNotes, EndWithWhatMadeMessagesOfThem) {
    _jbox *const note = box("pack 60 100"), *const out = box("midiout"), *const other = box("int");
    connect(other, 0, out, 0);
    for (const bool cut : {true, false}) {
        SCOPED_TRACE(cut);
        _jbox* const format = box("midiformat");
        _jpatchline* const cord = connect(note, 0, format, 0);
        connect(format, 0, out, 0);
        send(note, "bang");
        EXPECT_EQ(sent(), "Synth: 144\nSynth: 60\nSynth: 100");
        object_free(cut ? (void*)cord : format);
        EXPECT_EQ(sent(), "Synth: 128\nSynth: 60\nSynth: 64");
        if (cut)
            object_free(format);
        // After a cut, the box goes when its note has already ended, and must not end it a second
        // time.
        EXPECT_EQ(sent(), ""); // once
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
