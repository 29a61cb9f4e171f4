// Changes of mappings: learned, made by hand, undone, saved.
#include "parameters/mapping/parameter_map.h"
#include "parameters/mapping/sources.h"
#include "patcher/editing/editorlog.h"
#include "patcher/saving/patcherfile.h"
#include "tests/parameters/mapping/support/maps.h"
#include "tests/patcher/support/records.h"
#include "tests/patcher/support/shippedboxes.h"
#include "tests/support/folder.h"
#include "tests/support/kept.h"
#include "tests/support/objects.h"
#include "tests/support/searched.h"
#include "tests/support/usednames.h"
#include "zub/boxlists.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/systhread.h"
#include "zub/timerthread.h"

#include <array>
#include <filesystem>
#include <functional>
#include <random>
#include <tuple>

// One test points this at its own temporary folder, so that the editor log lands there, and sets
// it back to 0 at the end because the variable outlives the test.
extern short g_editorlogs_folder;

// What the method added in SetUp returns as the box with the learning focus. It is a static
// because that method is a lambda without captures, which can't reach the members of the fixture.
// Tests that learn set it before they turn learning on.
static void* s_focus;

// Adds two things to Maps: a learning focus that the tests choose through s_focus, and a check
// that an edit is exactly one undo step. The tests compare the text from maps(), one line for each
// mapping, such as "7.ctrl.0.chan.midi -> a 5..20".
class MapEdits : public Maps {
protected:
    void SetUp() override {
        Maps::SetUp();
        // The unary plus turns the lambda into a plain function pointer, which the cast to method
        // needs. A capture would make this fail to compile.
        object_addmethod(
            view, (method) + [](void*) { return s_focus; }, "getlearningfocusbox", ATYPE_CANT, 0);
    }

    // Undo leads back to where it was, redo to what the edit made.
    template <class Edit> void expect_one_step(Edit edit) {
        // Both texts are taken outside the undo system, so that undo and redo are measured by the
        // mappings themselves and not by what the controller says of them.
        const std::string before = maps();
        const long steps = jpatchercontroller_topserialnumber(controller);
        edit();
        const std::string after = maps();
        EXPECT_NE(before, after);
        // Exactly one more: an edit that changes several mappings, or replaces one by another,
        // must not leave the user with two steps to take back.
        EXPECT_EQ(jpatchercontroller_topserialnumber(controller), steps + 1);
        EXPECT_EQ(jpatchercontroller_topundocategory(controller), "parameter_map"_sym);
        // The second round shows that undo and redo leave the step as usable as they found it. The
        // loop ends with a redo, so the edit is in force when the caller goes on.
        for (int i = 0; i < 2; ++i) {
            jpatchercontroller_undo(controller);
            EXPECT_EQ(maps(), before);
            jpatchercontroller_redo(controller);
            EXPECT_EQ(maps(), after);
        }
    }
};

TEST_F(MapEdits, AreLearnedFromWhatMovesWhileABoxHasTheFocus) {
    // The range 5..20 differs from the 0..127 of a controller, so the text of the learned mapping
    // shows that it took its range from the parameter.
    dial* const a = new_dial(p, {.name = "a", .min = 5, .max = 20});
    s_focus = a;
    send_controller(7, 10); // not yet
    EXPECT_EQ(maps(), "");
    // Learning from "osc" is refused with -1. The next call with "midi" then starts from a patcher
    // that is not learning.
    EXPECT_EQ(parameter_map_mappingenabled(p, "osc"_sym, 1), -1);
    parameter_map_mappingenabled(p, "midi"_sym, 1);
    symbol* type = nullptr;
    EXPECT_EQ(parameter_map_ismapping(p, &type), 1);
    EXPECT_EQ(type, "midi"_sym);
    send_key(-2, true); // another type
    EXPECT_EQ(maps(), "");
    expect_one_step([] { send_controller(7, 10); });
    EXPECT_EQ(maps(), "7.ctrl.0.chan.midi -> a 5..20");
    // The message that is learned only names the source; it does not move the dial as well. The
    // next one does: 127 is the top of the controller and gives 20, the top of the range.
    EXPECT_EQ(a->arrived, 0);
    send_controller(7, 127); // from now on it is heard
    EXPECT_EQ(a->value, 20);

    // The lower half makes it one of 14 bits, and the upper half leaves it so.
    expect_one_step([] { send_controller(39, 1); });
    send_controller(7, 10);
    EXPECT_EQ(maps(), "7.ctrl14.0.chan.midi -> a 5..20");
    // Gives the mapping options that differ from the learned ones before another source is
    // learned. The checks after the note then show that min 11 and steps 3 outlast the change of
    // source.
    _parameter_mapinfo changed = parameter_map_getmaps(table(), "midi"_sym)[0];
    changed.min = 11;
    changed.steps = 3;
    parameter_map_setoptions(table(), &changed);
    // A note replaces the controller as the source of the same dial, in one step. The flags change
    // with it, as a note has a press besides its value, while range and steps stay.
    expect_one_step([] { send_midi(1, 60, 90); });
    const _parameter_mapinfo note = parameter_map_getmaps(table(), "midi"_sym)[0];
    EXPECT_EQ(note.flags, uint32_t(MAP_PRESS | MAP_VALUE));
    EXPECT_EQ(note.steps, 3); // its options stay
    send_midi(0, 61, 0);      // a release is no new source
    EXPECT_EQ(maps(), "60.note.0.chan.midi -> a 11..20");
    // Learning is still on for "midi" here, and yet this key gets through, unlike the one sent
    // earlier: it removes the mapping of the box with the focus, as a step of its own.
    expect_one_step([] { send_key(-7, true); }); // Backspace
    EXPECT_EQ(maps(), "");
    // The box still has the focus, so the controller that follows shows that the focus alone
    // teaches nothing once learning is off.
    parameter_map_mappingenabled(p, "midi"_sym, 0);
    send_controller(7, 10);
    EXPECT_EQ(maps(), "");
}

TEST_F(MapEdits, AreLearnedInOnePatcherAtATime) {
    _jpatcher* const other = new_patcher();
    parameter_map_mappingenabled(other, "midi"_sym, 1);
    // Turning learning on here turns it off in the other patcher, without a call for that one. The
    // last to ask has it.
    parameter_map_mappingenabled(p, "midi"_sym, 1);
    // The second argument may be null when the caller doesn't need the type that is being learned.
    EXPECT_FALSE(parameter_map_ismapping(other, nullptr));
    EXPECT_TRUE(parameter_map_ismapping(p, nullptr));
}

TEST_F(MapEdits, AreLearnedWhileTheSchedulerRunsOnAnotherThread) {
    dial* const a = new_dial(p, {.name = "a"});
    s_focus = a;
    parameter_map_mappingenabled(p, "midi"_sym, 1);
    // Five messages arrive before the main thread gets to any of them, and still the edit must be
    // one step: the first teaches the mapping, the others are played through it.
    expect_one_step([&] {
        elsewhere([] {
            // Holds the global critical region around the messages, as the scheduler does while it
            // runs. Learning must therefore work without waiting for the main thread.
            critical_enter(nullptr);
            for (int value = 0; value < 5; ++value)
                send_controller(7, value);
            critical_exit(nullptr);
        });
        // Nothing is learned on the other thread itself: the mapping appears only when the main
        // thread runs its queue.
        EXPECT_EQ(maps(), "");
        run_queue();
    });
    // The values sent were 0 to 4, and the dial's range of 0..127 passes them on unchanged, so 4
    // means that the last one sent also arrived last.
    EXPECT_EQ(a->value, 4); // the messages keep their order
    const auto learned = [&] { return parameter_map_getmaps(table(), "midi"_sym)[0]; };
    EXPECT_EQ(learned().flags, uint32_t(MAP_VALUE));
    elsewhere([] {
        critical_enter(nullptr);
        // The last argument is the channel, counted from 0 as in the name of the source: 3 gives
        // "3.chan". The flags must follow from a note to a mapping of a controller on this path
        // too.
        send_midi(1, 60, 90, 3);
        critical_exit(nullptr);
    });
    run_queue();
    EXPECT_EQ(maps(), "60.note.3.chan.midi -> a 0..127");
    EXPECT_EQ(learned().flags, uint32_t(MAP_PRESS | MAP_VALUE));
    parameter_map_mappingenabled(p, "midi"_sym, 0);
}

// It becomes a parameter for the document around it alone, whose file says so: the part's own file
// stays as it is.
TEST_F(MapEdits, StayWithAControlInAPart) {
    load_shippedboxes();
    const TestFolder folder;
    // Puts other boxes in front of the slider. What is passed has to end with a comma, or be
    // empty, for the file to stay valid JSON.
    const auto write_part = [&](const char* more) {
        folder.write("part.zubpat", std::string(R"({"patcher": {"fileversion": 1, "boxes": [)") +
                                        more + R"({"box": {"zubclass": "slider", "id": "k"}}]}})");
    };
    write_part("");
    const Searched searched(folder.id());
    new_box(p, R"({"id": "part", "name": "part.zubpat"})", "bpatcher");
    const _jbox* const other = // by chance it has the same id
        new_box(p, R"({"id": "k", "patching_rect": [300, 200, 40, 90]})", "slider");
    const auto inner = [](_jpatcher* in) {
        return jpatcher_subpatcherfrombox_withindex(jpatcher_getboxfromid(in, "part"_sym), 0);
    };
    // Sends a value and returns where the slider in the part has gone, or -1 when it has no value
    // to give. The atoms belong to the caller and are freed here. The queue runs in between, as
    // the value may arrive late.
    const auto turned = [&](_jpatcher* in, int to) { // where that leads the control
        send_controller(7, to);
        run_queue();
        long count = 0;
        atom* atoms = nullptr;
        object_getvalueof(jpatcher_getboxfromid(inner(in), "k"_sym), &count, &atoms);
        const long now = count ? atom_getlong(atoms) : -1;
        sysmem_freeptr(atoms);
        return now;
    };
    run_queue();
    // The slider is no parameter yet. Learning makes it one and maps it in a single step, which
    // has to be found again by a path through the part.
    s_focus = jpatcher_getboxfromid(inner(p), "k"_sym);
    parameter_map_mappingenabled(p, "midi"_sym, 1);
    expect_one_step([] { send_controller(7, 10); });
    parameter_map_mappingenabled(p, "midi"_sym, 0);
    s_focus = nullptr;
    // Undo and redo must reach the slider inside the part. The one outside with the same id "k"
    // would show a step that was applied to the wrong patcher, so its rectangle is checked in
    // between.
    jpatchercontroller_undo(controller);
    EXPECT_EQ(other->patching_rect.x, 300);
    EXPECT_EQ(other->patching_rect.width, 40);
    jpatchercontroller_redo(controller);
    EXPECT_EQ(turned(p, 127), 127);
    // What was learned belongs to the outer document, so only that one has something to save.
    EXPECT_FALSE(jpatcher_getdirty(inner(p)));
    EXPECT_TRUE(jpatcher_getdirty(p));

    // The part's file still holds a plain slider. After the document is closed and opened again,
    // the parameter and its mapping can come from hall.zubpat alone.
    ASSERT_EQ(jpatcher_saveto(p, nullptr, "hall.zubpat", folder.id(), 0), 0);
    object_free(p);
    p = (_jpatcher*)fileload("hall.zubpat", folder.id());
    ASSERT_TRUE(p);
    run_queue();
    EXPECT_FALSE(jpatcher_getdirty(p));
    // Both ends of the range are tried each time, so that a value left from before can't pass for
    // one that has just arrived.
    EXPECT_EQ(turned(p, 0), 0);
    EXPECT_EQ(turned(p, 127), 127);
    // Changes the part's file while the document is open and tells the part so. The new dial shows
    // that the file was really read again, and the slider, made anew by this, must still be the
    // one that is mapped.
    write_part(R"({"box": {"zubclass": "dial", "id": "new"}}, )");
    object_method(inner(p), "filechanged"_sym);
    run_queue();
    ASSERT_TRUE(jpatcher_getboxfromid(inner(p), "new"_sym));
    EXPECT_EQ(turned(p, 0), 0);
    EXPECT_EQ(turned(p, 127), 127);
    atom part;
    atom_setobj(&part, jpatcher_getboxfromid(p, "part"_sym));
    // The controller is asked of p again, since the fixture's one belonged to the patcher that was
    // freed above. Undo then makes the part and its slider once more, and the mapping has to find
    // them.
    object_method_typed(jpatcher_get_controller(p), "removeobjects"_sym, 1, &part, nullptr);
    run_queue();
    EXPECT_EQ(jpatchercontroller_undo(jpatcher_get_controller(p)), 0);
    run_queue();
    EXPECT_EQ(turned(p, 0), 0);
    EXPECT_EQ(turned(p, 127), 127);
    object_free(p);
}

// Its box may have been mistyped, or its file be away while the document opens: the mapping waits,
// and no other control gets the name.
TEST_F(MapEdits, WaitForAPartThatIsMissing) {
    load_shippedboxes();
    const TestFolder folder;
    const auto write_part = [&] {
        folder.write("part.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "slider", "id": "k", "parameter_enable": 1}}]}})");
    };
    // Does what a user does who types into the box: begins the text, enters it and lets the queue
    // make the object. The box is looked up by its id each time and not kept from one call to the
    // next.
    const auto type = [&](const char* text) {
        _jbox* const box = jpatcher_getboxfromid(p, "part"_sym);
        controller = jpatcher_get_controller(p);
        jpatchercontroller_beginentertext(controller, box);
        jpatchercontroller_entertext(controller, box, 0, text);
        run_queue();
    };
    const auto name_in = [](_jpatcher* in) {
        return object_parameter_getparameter(jpatcher_getboxfromid(in, "k"_sym))->longname;
    };
    const auto part = [&] {
        return (_jpatcher*)jbox_get_object(jpatcher_getboxfromid(p, "part"_sym));
    };
    // Makes one more slider with a parameter of its own. It would be called "slider" if that name
    // were free, so any other name shows that the missing part still holds it.
    const auto expect_another = [&](const char* id) {
        const _jbox* const other = new_box(
            p, (std::string(R"({"parameter_enable": 1, "id": ")") + id + "\"}").c_str(), "slider");
        EXPECT_NE(object_parameter_getparameter((void*)other)->longname, "slider"_sym) << id;
    };
    write_part();
    std::optional<Searched> searched(folder.id());
    new_box(p, R"({"id": "part", "text": "p other"})", "newobj");
    type("part");
    ASSERT_EQ(name_in(part()), "slider"_sym);
    map("7.ctrl.0.chan.midi", "slider");
    const std::string before = maps();
    // No file has this name, so the box makes no part. The mapping keeps its place in the table
    // though its parameter is gone, and typing the right name again connects the two.
    type("partt");
    EXPECT_EQ(maps(), before);
    expect_another("new");
    type("part");
    EXPECT_EQ(name_in(part()), "slider"_sym);
    EXPECT_EQ(maps(), before);
    // This text is a valid subpatcher without the slider, unlike the mistyped name. The part was
    // replaced and isn't missing, so its mapping goes, and undo brings it back.
    type("p other"); // is what somebody wanted
    EXPECT_EQ(maps(), "");
    jpatchercontroller_undo(controller);
    EXPECT_EQ(maps(), before);

    ASSERT_EQ(jpatcher_saveto(p, nullptr, "hall.zubpat", folder.id(), 0), 0);
    // The first pass opens the document without the part's file and saves it in that state; the
    // second puts the file back and opens what was saved. So the waiting mapping must also survive
    // a save made while the part is missing.
    for (const bool away : {true, false}) {
        object_free(p);
        if (away)
            std::filesystem::remove(folder.folder / "part.zubpat");
        else
            write_part();
        searched.reset();
        searched.emplace(folder.id());
        p = (_jpatcher*)fileload("hall.zubpat", folder.id());
        ASSERT_TRUE(p);
        run_queue();
        EXPECT_EQ(maps(), before);
        // Leaves before another slider is made and the document is saved again, so that p is still
        // the patcher in which the slider's name is checked below.
        if (!away)
            break;
        expect_another("newer");
        ASSERT_EQ(jpatcher_saveto(p, nullptr, "hall.zubpat", folder.id(), 0), 0);
    }
    EXPECT_EQ(name_in(part()), "slider"_sym);
    object_free(p);
    posted();
}

// Whoever works in a subpatcher meanwhile has steps of their own there.
TEST_F(MapEdits, LeaveAloneWhatOthersHaveChangedSince) {
    for (const char* name : {"a", "b", "c"})
        new_dial(p, {.name = name, .max = 100});
    map("7.ctrl.0.chan.midi", "a", {.max = 100});
    // Returns the table's own entry, or null when no mapping leads to that name. The caller has to
    // look it up again after each edit.
    const auto of = [this](const char* name) {
        return parameter_map_lookup_dst(table(), "midi"_sym, gensym(name));
    };
    const auto switch_off = [&](const char* name) {
        const _parameter_mapinfo m = *of(name);
        EXPECT_EQ(parameter_map_doactive(table(), &m, 0), 0);
    };

    // A copy of a's mapping under another destination: one source may lead to several parameters,
    // and b keeps the range 0..100 of a.
    _parameter_mapinfo made = *of("a");
    made.dstname = "b"_sym;
    parameter_map_docreate(table(), &made);
    // Switching off makes no step, so the undo that follows takes back the creation. Redo must
    // bring b back switched off, as it was last, and not as it was created.
    switch_off("b");
    jpatchercontroller_undo(controller);
    EXPECT_FALSE(of("b"));
    jpatchercontroller_redo(controller);
    ASSERT_TRUE(of("b"));
    EXPECT_FALSE(of("b")->active);

    ((jpatchercontroller*)controller)->endtime = -1000;
    // Null stands for all mappings. With endtime set far back, this can't join the step before it,
    // as quick changes of one name otherwise do.
    parameter_map_dodeletemaps(table(), nullptr);
    EXPECT_EQ(maps(), "");
    // Made after the deletion, and without a step of its own. Undo and redo of that deletion must
    // leave it alone: putting a whole earlier table back would lose it.
    map("9.ctrl.0.chan.midi", "c", {.max = 50});
    for (int turns = 2; turns--;) {
        jpatchercontroller_undo(controller);
        EXPECT_EQ(maps(), "7.ctrl.0.chan.midi -> a 0..100\n7.ctrl.0.chan.midi -> b 0..100\n"
                          "9.ctrl.0.chan.midi -> c 0..50");
        EXPECT_FALSE(of("b")->active);
        jpatchercontroller_redo(controller);
        EXPECT_EQ(maps(), "9.ctrl.0.chan.midi -> c 0..50");
    }
    jpatchercontroller_undo(controller);
    // Switched off between undo and redo. The redo has to take a's state as it is at that moment,
    // or the last undo would bring it back switched on.
    switch_off("a");
    jpatchercontroller_redo(controller);
    jpatchercontroller_undo(controller);
    EXPECT_FALSE(of("a")->active);
}

// Undo takes a control's parameter away again. Its name may be another one by then, or when it is
// back.
TEST_F(MapEdits, FindAParameterThatRedoMakesAnew) {
    load_shippedboxes();
    // Has no parameter at first. Learning gives it one, and the step holds both the parameter and
    // the mapping, so undo takes both away and redo has to make the parameter anew.
    void* const slider = new_box(p, R"({"id": "s"})", "slider");
    dial* const other = new_dial(p, {.name = "other"});
    s_focus = slider;
    parameter_map_mappingenabled(p, "midi"_sym, 1);
    send_controller(7, 10);
    parameter_map_mappingenabled(p, "midi"_sym, 0);
    s_focus = nullptr;
    // Renaming this way leaves no step, so the undo below takes back the learning. Redo must
    // restore the new name, though the step was made under the old one.
    object_attr_setsym(slider, "_parameter_longname"_sym, "Cutoff"_sym);
    const std::string mapped = maps();
    EXPECT_NE(mapped.find("-> Cutoff "), std::string::npos);
    jpatchercontroller_undo(controller);
    EXPECT_EQ(maps(), "");
    jpatchercontroller_redo(controller);
    EXPECT_EQ(maps(), mapped);
    jpatchercontroller_undo(controller);
    // The dial takes the name while the slider has no parameter. Two parameters can't share it, so
    // redo gives the slider another one, and the mapping has to follow the slider and not the
    // name.
    object_attr_setsym(parameter(other), "parameter_longname"_sym, "Cutoff"_sym);
    jpatchercontroller_redo(controller);
    const std::string name = object_attr_getsym(slider, "_parameter_longname"_sym)->name;
    EXPECT_NE(name, parameter(other)->longname->name);
    EXPECT_NE(maps().find("-> " + name + " "), std::string::npos) << maps();
}

TEST_F(MapEdits, ChangeOneMappingInOneStep) {
    new_dial(p, {.name = "a", .max = 100});
    new_dial(p, {.name = "b"});
    map("7.ctrl.0.chan.midi", "a", {.max = 100, .exponent = 2, .steps = 5});
    map("8.ctrl.0.chan.midi", "b");
    const auto first = [this] { return parameter_map_getmaps(table(), "all"_sym)[0]; };
    const _parameter_mapinfo before = first();
    _parameter_mapinfo now = before;
    // An update that changes nothing answers -1 and makes no step. UndoJustWhatEachStepChanged
    // relies on this answer to know whether there is a step to count.
    EXPECT_EQ(parameter_map_doupdate(table(), &before, &now), -1); // nothing new
    // Two fields in one update are one step. The max of 500 is cut to the dial's 100, so 0..100
    // becomes 10..100.
    now.min = 10;
    now.max = 500;
    expect_one_step([&] { parameter_map_doupdate(table(), &before, &now); });
    EXPECT_EQ(first().max, 100); // never beyond the parameter
}

TEST_F(MapEdits, ChangeAndUndoEachOptionAlone) {
    new_dial(p, {.name = "a", .max = 100});
    map("7.ctrl.0.chan.midi", "a", {.min = 10, .max = 90, .exponent = 2, .steps = 5});
    // Each entry changes one option to a value other than the one it starts with, such as steps
    // from 5 to 0.
    const std::pair<const char*, std::function<void(_parameter_mapinfo&)>> changes[] = {
        {"min", [](auto& m) { m.min = 20; }},
        {"max", [](auto& m) { m.max = 80; }},
        {"exponent", [](auto& m) { m.exponent = 3; }},
        {"steps", [](auto& m) { m.steps = 0; }},
        {"relative", [](auto& m) { m.relative = RELATIVE_OFF + 1; }},
        {"trigger", [](auto& m) { m.trigger = TRIGGER_CYCLE; }},
        {"pickup", [](auto& m) { m.pickup = PICKUP_OFF + 1; }},
    };
    const auto now = [this] { return parameter_map_getmaps(table(), "all"_sym).at(0); };
    // Covers flags and active too, which no entry changes, so an undo that restores one option and
    // moves another is noticed.
    const auto options = [](const _parameter_mapinfo& m) {
        return std::tuple(m.min, m.max, m.exponent, m.steps, m.relative, m.trigger, m.pickup,
                          m.flags, m.active);
    };
    for (const auto& [name, change] : changes) {
        SCOPED_TRACE(name);
        systimer_settime(systimer_gettime() + 1000); // quick changes of one name are one step
        const _parameter_mapinfo before = now();
        _parameter_mapinfo changed = before;
        change(changed);
        // Guards the test itself: a change to the value already there would make no step, and the
        // undo below would take back the one before.
        ASSERT_NE(options(changed), options(before));
        EXPECT_EQ(parameter_map_doupdate(table(), &before, &changed), 0);
        for (int turn = 0; turn < 2; ++turn) {
            EXPECT_EQ(options(now()), options(changed));
            jpatchercontroller_undo(controller);
            EXPECT_EQ(options(now()), options(before));
            jpatchercontroller_redo(controller);
        }
        // The loop ended with a redo, so each change stays and the next option is tried on top of
        // it.
        EXPECT_EQ(options(now()), options(changed));
    }
}

TEST_F(MapEdits, MoveMappingsToOtherSourcesAndParameters) {
    new_dial(p, {.name = "a"});
    new_dial(p, {.name = "b"});
    map("7.ctrl.0.chan.midi", "a", {.max = 100, .exponent = 2, .steps = 5});
    map("8.ctrl.0.chan.midi", "b");
    const auto of = [this](const char* name) {
        return *parameter_map_lookup_dst(table(), "midi"_sym, gensym(name));
    };
    _parameter_mapinfo made, m = of("a");
    // The typed text counts channels from 1 and the source's name from 0, so "CC#9/2" becomes
    // "9.ctrl.1.chan.midi". The 0 after it says that the text names a source; a 1 says that it
    // names a parameter.
    expect_one_step(
        [&] { EXPECT_EQ(parameter_map_updatesrcdst(table(), &m, "CC#9/2"_sym, 0, &made), 0); });
    EXPECT_STREQ(made.srcname->name, "9.ctrl.1.chan.midi");
    EXPECT_EQ(of("a").exponent, 2);
    m = of("a");
    // b already has a mapping from controller 8. Moving a's mapping there replaces it, and both
    // changes must come back with one undo.
    expect_one_step([&] { // which has one already
        EXPECT_EQ(parameter_map_updatesrcdst(table(), &m, "b"_sym, 1, &made), 0);
    });
    EXPECT_EQ(maps(), "9.ctrl.1.chan.midi -> b 0..100");
    new_dial(p, {.name = "small", .min = 0, .max = 1});
    m = of("b");
    // The range 0..100 of the mapping is cut to the 0..1 of the new parameter.
    EXPECT_EQ(parameter_map_updatesrcdst(table(), &m, "small"_sym, 1, &made), 0);
    EXPECT_EQ(maps(), "9.ctrl.1.chan.midi -> small 0..1"); // else it would only switch
    jpatchercontroller_undo(controller);
    m = of("b");
    const std::string same = maps();
    // Controller numbers end at 127 in MIDI, and no parameter is called "nobody". Both are refused
    // with -1, and the mapping stays as it was.
    EXPECT_EQ(parameter_map_updatesrcdst(table(), &m, "CC#999"_sym, 0, &made), -1);
    EXPECT_EQ(parameter_map_updatesrcdst(table(), &m, "nobody"_sym, 1, &made), -1);
    EXPECT_EQ(maps(), same);
}

TEST_F(MapEdits, TakeTheKindOfTheirNewSource) {
    new_dial(p, {.name = "a"});
    map("60.note.0.chan.midi", "a", {.flags = MAP_PRESS | MAP_VALUE});
    // Goes from a note to a controller and from there back to a note, so the press flag has to be
    // dropped and then added again. Both the mapping handed back and the one in the table must
    // show it.
    for (const auto& [typed, flags] : {std::pair("CC#9", uint32_t(MAP_VALUE)),
                                       std::pair("NOTE#61", uint32_t(MAP_PRESS | MAP_VALUE))}) {
        const _parameter_mapinfo m = parameter_map_getmaps(table(), "midi"_sym)[0];
        _parameter_mapinfo made;
        EXPECT_EQ(parameter_map_updatesrcdst(table(), &m, gensym(typed), 0, &made), 0);
        EXPECT_EQ(made.flags, flags) << typed;
        EXPECT_EQ(parameter_map_getmaps(table(), "midi"_sym)[0].flags, flags) << typed;
    }
}

TEST_F(MapEdits, RemoveSeveralAtOnce) {
    for (const char* name : {"a", "b", "c"}) {
        new_dial(p, {.name = name});
        map("7.ctrl.0.chan.midi", name, {.max = 3, .trigger = TRIGGER_CYCLE});
        map("0.modifiers.-2.code.key", name);
    }
    const std::vector<_parameter_mapinfo> all = parameter_map_getmaps(table(), "midi"_sym);
    // All but the first: of the three MIDI mappings two go with this call, and the next call
    // removes the remaining one together with the three of keys.
    const std::vector<_parameter_mapinfo> some(all.begin() + 1, all.end());
    const long steps = jpatchercontroller_topserialnumber(controller);
    parameter_map_dodeletemaps(table(), &some);
    EXPECT_EQ(parameter_map_mapcount_forsource(p, "midi"_sym), 1);
    parameter_map_dodeletemaps(table(), nullptr);
    EXPECT_EQ(maps(), "");
    // Each deletion is one step however many mappings it removed. The first undo brings back one
    // MIDI mapping and three of keys, the second the other two with their options, and the serial
    // number is then where it began.
    jpatchercontroller_undo(controller);
    EXPECT_EQ(parameter_map_mapcount_forsource(p, "midi"_sym), 1);
    EXPECT_EQ(parameter_map_mapcount_forsource(p, "key"_sym), 3);
    jpatchercontroller_undo(controller);
    EXPECT_EQ(parameter_map_mapcount_forsource(p, "midi"_sym), 3);
    EXPECT_EQ(parameter_map_lookup_dst(table(), "midi"_sym, "c"_sym)->trigger, TRIGGER_CYCLE);
    EXPECT_EQ(jpatchercontroller_topserialnumber(controller), steps);
}

TEST_F(MapEdits, SwitchOffWithoutUndo) {
    dial* const a = new_dial(p, {.name = "a"});
    map("7.ctrl.0.chan.midi", "a");
    const _parameter_mapinfo m = parameter_map_getmaps(table(), "all"_sym)[0];
    EXPECT_EQ(parameter_map_doactive(table(), &m, 0), 0);
    // Also shows that the helper map() leaves no step behind, which the tests that count or undo
    // steps depend on. The document still has to be saved, so it is dirty.
    EXPECT_FALSE(jpatchercontroller_canundo(controller));
    EXPECT_TRUE(jpatcher_getdirty(p));
    EXPECT_EQ(send_controller(7, 100), 0);
    EXPECT_EQ(a->arrived, 0);
}

// Options change with undo, and whether a mapping is on changes without: neither moves the other.
TEST_F(MapEdits, UndoJustWhatEachStepChanged) {
    const std::vector<const char*> names = {"a", "b", "c"};
    for (const char* name : names) {
        new_dial(p, {.name = name});
        map("7.ctrl.0.chan.midi", name);
    }
    const auto of = [this](const char* name) {
        return *parameter_map_lookup_dst(table(), "midi"_sym, gensym(name));
    };
    // A model of the undo history: row s holds the three pickups after step s, and row 0 the zeros
    // they start with. The switches are kept apart in a single array, as they have no history.
    std::vector<std::array<long, 3>> steps(1); // the pickup of each after each step
    size_t now = 0;
    std::array<bool, 3> on = {true, true, true};
    // A fixed seed gives the same sequence on every run, so a failure can be repeated; the turn i
    // is printed with it.
    std::mt19937 random(1);
    for (int i = 0; i < 300; ++i) {
        const size_t which = random() % 3;
        const _parameter_mapinfo before = of(names[which]);
        _parameter_mapinfo changed = before;
        // May be the value already there. The update then makes no step, and the model must not
        // add a row either.
        changed.pickup = int32_t(random() % 3);
        systimer_settime(systimer_gettime() + 1000); // quick changes of one name are one step
        switch (random() % 4) {
        case 0:
            on[which] = !on[which];
            EXPECT_EQ(parameter_map_doactive(table(), &before, on[which]), 0);
            break;
        case 1:
            if (parameter_map_doupdate(table(), &before, &changed))
                break; // nothing new
            // A new step drops what could have been redone. With now at 2 and five rows, now
            // becomes 3, rows 0 to 2 stay, and a copy of row 2 is added as row 3, in which only
            // the changed pickup differs.
            steps.resize(++now);
            steps.push_back(steps.back());
            steps[now][which] = changed.pickup;
            break;
        case 2:
            // Undo and redo are called only where the model has a step to go to, so that both
            // sides move together.
            if (now > 0) {
                --now;
                jpatchercontroller_undo(controller);
            }
            break;
        default:
            if (now + 1 < steps.size()) {
                ++now;
                jpatchercontroller_redo(controller);
            }
        }
        // All three are compared after every turn, not just the one that was picked, so a step
        // that touches a neighbour is caught at once.
        for (size_t n = 0; n < names.size(); ++n) {
            ASSERT_EQ(of(names[n]).pickup, steps[now][n]) << i;
            ASSERT_EQ(of(names[n]).active != 0, on[n]) << i;
        }
    }
}

static std::string saved(_jpatcher* p) {
    _dictionary* const d = dictionary_new();
    parameter_map_appendtodictionary(p, d);
    const std::string text = json(d);
    object_free(d);
    return text;
}

// Whoever has renamed them: the steps of a subpatcher are its own.
TEST_F(MapEdits, ComeBackForParametersThatHaveNewNames) {
    dial* const a = new_dial(p, {.name = "a"});
    new_dial(p, {.name = "b"});
    // A rename that makes no step in this history, as one made elsewhere would be: the next undo
    // goes straight to the edit of the mapping.
    const auto rename = [=](const char* to) {
        object_attr_setsym(parameter(a), "parameter_longname"_sym, gensym(to));
    };
    const auto first = [this] { return parameter_map_getmaps(table(), "midi"_sym)[0]; };
    // Three ways to lose or change a's mapping, and each of them stores the parameter's name at
    // that time in its step.
    const std::function<void()> edits[] = {
        [&] {
            const _parameter_mapinfo m = first();
            parameter_map_dodelete(table(), &m);
        },
        [&] { parameter_map_dodeletemaps(table(), nullptr); },
        [&] {
            const _parameter_mapinfo before = first();
            _parameter_mapinfo now = before;
            now.max = 0.5;
            parameter_map_doupdate(table(), &before, &now);
        },
    };
    for (const auto& edit : edits) {
        map("7.ctrl.0.chan.midi", "a");
        map("8.ctrl.0.chan.midi", "b");
        const std::string before = maps();
        ((jpatchercontroller*)controller)->endtime = -1000;
        edit();
        const std::string after = maps();
        EXPECT_NE(before, after);
        // The step was made for "a". Undo has to bring the mapping back under "c"; the redo and
        // the second undo then check the way back once the old name is there again.
        rename("c");
        jpatchercontroller_undo(controller);
        EXPECT_EQ(maps(), "7.ctrl.0.chan.midi -> c 0..1\n8.ctrl.0.chan.midi -> b 0..1");
        jpatchercontroller_redo(controller);
        rename("a");
        EXPECT_EQ(maps(), after);
        jpatchercontroller_undo(controller);
        EXPECT_EQ(maps(), before);
    }
}

// What another one that got the name has learned is its own.
TEST_F(MapEdits, ComeBackThoughAnotherControlHadTheNameSince) {
    load_shippedboxes();
    const auto name = [](void* slider) {
        return std::string(object_attr_getsym(slider, "_parameter_longname"_sym)->name);
    };
    // Turns the slider into a mapped parameter and leaves learning off and the focus empty.
    // Setting endtime back keeps the next edit from joining this step.
    const auto learn = [this](void* slider, int number) {
        s_focus = slider;
        parameter_map_mappingenabled(p, "midi"_sym, 1);
        send_controller(number, 10);
        parameter_map_mappingenabled(p, "midi"_sym, 0);
        s_focus = nullptr;
        ((jpatchercontroller*)controller)->endtime = -1000;
    };
    const auto undo = [this] { jpatchercontroller_undo(controller); };
    const auto redo = [this] { jpatchercontroller_redo(controller); };
    const auto mapped = [](int number, const std::string& to) {
        return std::to_string(number) + ".ctrl.0.chan.midi -> " + to + " 0..127";
    };
    enum { TURNED_ON, AFTER_A_SAVE, LEARNED };
    // In each way another slider gets the name that the removed one had: by being made a parameter
    // at once, after the names were gathered, or by learning a mapping of its own.
    for (const int way : {TURNED_ON, AFTER_A_SAVE, LEARNED}) {
        SCOPED_TRACE(way);
        void *const first = new_box(p, R"({"id": "first"})", "slider"), *const other = new_box(
                                                                            p, R"({"id": "other"})",
                                                                            "slider");
        learn(first, 7);
        const std::string old = name(first);
        EXPECT_EQ(maps(), mapped(7, old));
        atom box = symbol_atom("first");
        jpatchercontroller_removeobjects(controller, 1, &box);
        EXPECT_EQ(maps(), "");
        if (way == AFTER_A_SAVE)
            param_hub_gatherandswap(hub(p));
        if (way == LEARNED)
            learn(other, 8);
        else
            object_attr_setlong(other, "parameter_enable"_sym, 1);
        // Without this the rest would prove nothing: the name must really have passed from the
        // first slider to the other.
        ASSERT_EQ(name(other), old);
        // Frees the old name again, so the first slider can have it back when undo restores it.
        // The mapping learned meanwhile has to move on to "Volume".
        object_attr_setsym(other, "_parameter_longname"_sym, "Volume"_sym);
        if (way == LEARNED) {
            EXPECT_EQ(maps(), mapped(8, "Volume"));
            undo();
            EXPECT_EQ(maps(), "");
            redo();
            EXPECT_EQ(maps(), mapped(8, "Volume"));
            // Takes the other slider's step away, so that the removal of the first one is next to
            // be undone, as it is in the other two ways.
            undo();
        }
        // Undoes the removal and then the learning, and redoes both. After the last redo the first
        // slider is gone again, and only the other one is left to be freed before the next way.
        for (int turns = 2; turns--;) {
            undo(); // the first one is back
            EXPECT_EQ(maps(), mapped(7, old));
            undo();
            EXPECT_EQ(maps(), "");
            redo();
            EXPECT_EQ(maps(), mapped(7, old));
            redo();
            EXPECT_EQ(maps(), "");
        }
        object_free(other);
        param_hub_gatherandswap(hub(p));
    }
}

TEST_F(MapEdits, ComeBackForNobodyWhenAnotherParameterTookTheName) {
    load_shippedboxes();
    dial* const other = new_dial(p, {.name = "Resonance"});
    new_box(p, R"({"id": "s", "parameter_enable": 1, "saved_attribute_attributes":
        {"valueof": {"parameter_longname": "level"}}})",
            "slider");
    map("7.ctrl.0.chan.midi", "level");
    atom box = symbol_atom("s");
    jpatchercontroller_removeobjects(controller, 1, &box);
    // While the slider is removed, the dial takes over its name, so the name in the removed
    // mapping now leads to a different control.
    object_attr_setsym(parameter(other), "parameter_longname"_sym, "level"_sym);
    jpatchercontroller_undo(controller);
    EXPECT_EQ(maps().find("Resonance"), std::string::npos) << maps();
}

// In one window the control was learned, in the other it got another range.
TEST_F(MapEdits, StayWhenUndoAndRedoGoBackAndForthInTwoWindows) {
    start_objects();
    load_shippedboxes();
    newobject_sprintf(p, "@zubclass newobj @id part @text \"p part\"");
    auto* const part = (_jpatcher*)jbox_get_object(jpatcher_getboxfromid(p, "part"_sym));
    show(part);
    void* const slider = new_box(part, R"({"id": "s"})", "slider");
    // The subpatcher has a history of its own: the learning is a step of the outer controller, the
    // range a step of this one.
    void* const inner = jpatcher_get_controller(part);
    s_focus = slider;
    parameter_map_mappingenabled(p, "midi"_sym, 1);
    send_controller(7, 10);
    parameter_map_mappingenabled(p, "midi"_sym, 0);
    s_focus = nullptr;
    symbol* const name = object_attr_getsym(slider, "_parameter_longname"_sym);
    const atom range[] = {float_atom(20), float_atom(90)};
    jpatchercontroller_setparameterattr(inner, name, "parameter_range"_sym, 2, range);
    const std::string before = maps();
    EXPECT_NE(before, "");
    // Undoes the learning first, though the range was set after it, so the range is undone on a
    // slider whose parameter has already gone. After both redos the parameter, its range 20..90
    // and the mapping must be as before.
    for (int turns = 2; turns--;) {
        for (void* const each : {controller, inner})
            EXPECT_EQ(jpatchercontroller_undo(each), 0);
        for (void* const each : {controller, inner})
            EXPECT_EQ(jpatchercontroller_redo(each), 0);
        EXPECT_TRUE(object_attr_getlong(slider, "parameter_enable"_sym));
        EXPECT_EQ(setting(slider, "parameter_range"), "20 90");
        EXPECT_EQ(maps(), before);
    }
}

// A script renames a parameter: the log hears what its steps hold now.
TEST_F(MapEdits, ComeBackForParametersThatHadNewNamesWhenTheProgramEnded) {
    const TestFolder folder;
    g_editorlogs_folder = folder.id();
    dial* const a = new_dial(p, {.name = "a"});
    _parameter_mapinfo m{};
    m.srctype = "midi"_sym;
    m.srcname = "7.ctrl.0.chan.midi"_sym;
    m.dstname = "a"_sym;
    m.flags = MAP_VALUE;
    EXPECT_EQ(parameter_map_docreate(table(), &m), 0);
    // Leaves the creation as a step that can only be redone, and that is what the log has to carry
    // over to the next start.
    jpatchercontroller_undo(controller);
    editorlog_writeall();
    object_attr_setsym(parameter(a), "parameter_longname"_sym, "b"_sym);
    // Written a second time after the rename. The log already has the step for "a", and must now
    // say "b" for the redo to find its parameter.
    editorlog_writeall();
    char log[512];
    jpatchercontroller_getlogfilepath(controller, nullptr, log);
    const Owned<_dictionary> whole(editorlog_whole(log));
    ASSERT_TRUE(whole);
    // Stands for the next start of the program: the patcher is built from the log alone, and its
    // controller gets the name of the log before it is asked to restore the steps from it.
    p = (_jpatcher*)jpatcher_load_fromdictionary("", 0, whole.get(), 0, nullptr);
    show(p);
    controller = jpatcher_get_controller(p);
    jpatchercontroller_setlogfilename(controller, log);
    jpatchercontroller_restorependingchanges(controller);
    jpatcher_loadbang(p);
    run_queue();
    EXPECT_EQ(names(p), "b");
    EXPECT_EQ(jpatchercontroller_redo(controller), 0);
    EXPECT_NE(maps().find("-> b "), std::string::npos) << maps();
    // The folder goes when the test ends, so later tests must not write their logs there.
    g_editorlogs_folder = 0;
}

TEST_F(MapEdits, AreSavedWithWhatDiffersFromTheUsual) {
    for (const char* name : {"a", "b"})
        new_dial(p, {.name = name});
    // Without mappings there is not even an empty "parameter_map" in the file.
    EXPECT_EQ(saved(p), "{}");
    map("0.modifiers.-2.code.key", "b");
    map("7.ctrl.0.chan.midi", "a",
        {.exponent = 2, .steps = 4, .active = 0, .relative = 1, .trigger = 2, .pickup = 2});
    // Grouped by the type of the source and then by parameter. The mapping of b has the usual
    // options and stores just its source, range and flags; that of a also has what differs, with
    // the exponent under "scale".
    EXPECT_EQ(
        saved(p),
        R"({"parameter_map":{"key":{"b":{"srcname":"0.modifiers.-2.code.key","min":0.0,"max":1.0,)"
        R"("flags":1}},"midi":{"a":{"srcname":"7.ctrl.0.chan.midi","min":0.0,"max":1.0,)"
        R"("scale":2.0,"steps":4.0,"flags":2,"active":0,"relative":1,"trigger":2,"pickup":2}}}})");
    const std::vector<_parameter_mapinfo> before = parameter_map_getmaps(table(), "all"_sym);
    _dictionary* const d = dictionary_new();
    parameter_map_appendtodictionary(p, d);
    // Emptied in between, so that whatever is found afterwards was read from the dictionary.
    parameter_map_clear(table());
    parameter_map_fromdictionary_direct(p, d, 0);
    object_free(d);
    const std::vector<_parameter_mapinfo> after = parameter_map_getmaps(table(), "all"_sym);
    ASSERT_EQ(after.size(), 2u);
    for (int i = 0; i < 2; ++i) {
        const auto all = [](const _parameter_mapinfo& m) {
            return std::tie(m.srctype, m.srcname, m.dstname, m.min, m.max, m.exponent, m.steps,
                            m.flags, m.active, m.relative, m.trigger, m.pickup);
        };
        EXPECT_TRUE(all(before[i]) == all(after[i]));
    }
}

TEST_F(MapEdits, KeepWithinTheRangeOfTheirParameter) {
    new_dial(p, {.name = "a", .min = 10, .max = 50});
    // An end outside the parameter's 10..50 moves to the nearest limit: 70..90 becomes 50..50 and
    // -5..3 becomes 10..10. A range that runs backwards, such as 45..15, is kept as it is.
    map("7.ctrl.0.chan.midi", "a", {.min = 10, .max = 50});
    const struct {
        double min, max;
        const char* maps;
    } cases[] = {{70, 90, "7.ctrl.0.chan.midi -> a 50..50"},
                 {-5, 3, "7.ctrl.0.chan.midi -> a 10..10"},
                 {45, 15, "7.ctrl.0.chan.midi -> a 45..15"}};
    for (const auto& each : cases) {
        const _parameter_mapinfo before = parameter_map_getmaps(table(), "all"_sym).front();
        _parameter_mapinfo now = before;
        now.min = each.min;
        now.max = each.max;
        parameter_map_doupdate(table(), &before, &now);
        EXPECT_EQ(maps(), each.maps);
    }
}

// As commands on the files of a project tell all patchers.
TEST_F(MapEdits, StayWhenFilesAreLookedForAgain) {
    use_up_names();
    const TestFolder folder;
    new_dial(p, {.name = "a"});
    new_dial(p, {.name = "b"});
    map("7.ctrl.0.chan.midi", "a");
    const std::string file = (folder.folder / "show.zubmap").string();
    // The file holds the first mapping alone. The second is made after the box has read the file,
    // so only the table has it.
    parameter_map_dosavemappings(table(), file.c_str());
    new_box(p, (R"({"id": "file", "text": "mappings @file \")" + file + R"(\""})").c_str(),
            "newobj");
    sched_dequeue();
    map("8.ctrl.0.chan.midi", "b");
    // Makes the boxes look for their files again. If the box then read its file once more, the
    // table would be replaced by what is in it and the second mapping would be lost.
    object_method(p, "updatepathids"_sym);
    sched_dequeue();
    EXPECT_EQ(parameter_map_getmaps(table(), "all"_sym).size(), 2u);
}

TEST_F(MapEdits, GiveBackWhatTheyTake) {
    use_up_names();
    const TestFolder folder;
    new_dial(p, {.name = "a"});
    new_dial(p, {.name = "b"});
    map("7.ctrl.0.chan.midi", "a");
    const std::string file = (folder.folder / "show.zubmap").string();
    parameter_map_dosavemappings(table(), file.c_str());
    const _parameter_mapinfo first = parameter_map_getmaps(table(), "all"_sym).front();
    // The calls run in this order on one patcher, so each starts with the table that the one
    // before has left.
    const std::pair<const char*, std::function<void()>> calls[] = {
        {"made",
         [&] {
             map("8.ctrl.0.chan.midi", "b");
             parameter_map_clear(table());
             map("7.ctrl.0.chan.midi", "a");
         }},
        {"changed",
         [&] {
             _parameter_mapinfo now = first;
             now.max = 50;
             parameter_map_doupdate(table(), &first, &now);
             jpatchercontroller_undo(controller);
         }},
        {"removed",
         [&] {
             parameter_map_dodeletemaps(table(), nullptr);
             jpatchercontroller_undo(controller);
         }},
        {"written", [&] { parameter_map_dosavemappings(table(), file.c_str()); }},
        {"read",
         [&] {
             // Emptied first so that loading changes something: a file that equals the table makes
             // no step, and the undo would then take back something else.
             parameter_map_clear(table());
             parameter_map_doloadmappings(table(), file.c_str());
             jpatchercontroller_undo(controller);
         }},
        {"used",
         [&] {
             send_controller(7, 64);
             send_controller(7, 65);
             run_queue();
         }},
        {"saved",
         [&] {
             _dictionary* const d = dictionary_new();
             jpatcher_appendtodictionary(p, d);
             object_free(d);
         }},
    };
    for (const auto& [what, call] : calls)
        EXPECT_FALSE(keeps_something(call, 20)) << what;
}

TEST_F(MapEdits, GoIntoFilesAndBack) {
    const TestFolder folder;
    new_dial(p, {.name = "a"});
    new_dial(p, {.name = "b"});
    map("7.ctrl.0.chan.midi", "a", {.max = 9});
    map("8.ctrl.0.chan.midi", "b");
    const std::string all = maps();
    // The second name has a dot in it, and what follows must not be taken for a file's extension.
    for (const char* name : {"show", "show 1.5"}) {
        parameter_map_dosavemappings(table(), name);
        parameter_map_clear(table());
        parameter_map_doloadmappings(table(), name);
        EXPECT_EQ(maps(), all) << name;
    }
    parameter_map_dosavemappings(table(), folder.folder.c_str()); // no file's name
    EXPECT_FALSE(std::filesystem::exists(folder.folder / ".zubmap"));
    const std::string file = (folder.folder / "show.zubmap").string();
    parameter_map_dosavemappings(table(), file.c_str());
    parameter_map_clear(table());
    // Something else is in the table, so the next load has to remove this mapping and add two, all
    // in one step.
    map("1.ctrl.0.chan.midi", "b");
    expect_one_step([&] { parameter_map_doloadmappings(table(), file.c_str()); });
    EXPECT_EQ(maps(), all);

    // Only what has its parameter here, within its range. One that was there before comes back also
    // without.
    p = new_patcher();
    // expect_one_step reads the controller from the fixture, so it has to follow p to the new
    // patcher.
    controller = jpatcher_get_controller(p);
    new_dial(p, {.name = "a", .min = 2, .max = 5});
    map("9.ctrl.0.chan.midi", "missing");
    expect_one_step([&] { parameter_map_doloadmappings(table(), file.c_str()); });
    // Controller 7 comes in with 0..9 cut to the 2..5 of this dial. The mapping of b is left out,
    // as there is no such parameter here, and the one to "missing" has been replaced.
    EXPECT_EQ(maps(), "7.ctrl.0.chan.midi -> a 2..5");
    // A box reads them whenever its patcher opens: that alone is no change.
    const long steps = jpatchercontroller_topserialnumber(controller);
    parameter_map_doloadmappings(table(), file.c_str());
    EXPECT_EQ(jpatchercontroller_topserialnumber(controller), steps);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
