// Mappings and settings of parameters stay with them, whatever an edit does with their boxes, and
// whether it is undone or done again.
#include "parameters/mapping/parameter_map.h"
#include "patcher/fields.h"
#include "tests/parameters/mapping/support/maps.h"
#include "tests/patcher/support/records.h"
#include "tests/patcher/support/shippedboxes.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/searched.h"
#include "zub/boxlists.h"
#include "zub/format.h"
#include "zub/jbox.h"
#include "zub/keys.h"
#include "zub/linklist.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <functional>

// Makes two mapped dials for each test, then edits boxes through the controller of the patcher and
// compares what maps() or state() tell as text before and after. Edits may leave work on a queue,
// so run_queue() usually comes before a comparison. An edit or its undo can make a box anew, which
// is why many tests look boxes up by id or name instead of keeping a pointer. Where a subpatcher
// takes part, its controller has undo steps of its own, and the order of calls to the two
// controllers matters.
class KeptMappings : public Maps {
protected:
    void SetUp() override {
        Maps::SetUp();
        a = new_dial(p, {.name = "a", .max = 100, .id = "dial-a"});
        b = new_dial(p, {.name = "b", .id = "dial-b"});
        map("7.ctrl.0.chan.midi", "a", {.max = 100});
        map("8.ctrl.0.chan.midi", "b", {.max = 5});
    }

    // The atoms are taken by value, since the method wants an array that it may write to.
    long send(const char* message, std::vector<atom> atoms) const {
        symbol* const selector = gensym(message);
        return (long)object_method(controller, selector, selector, (long)atoms.size(),
                                   atoms.data());
    }
    // Joins the mappings in memory with the text that would be saved, so that an undo has to bring
    // back both.
    std::string state() const { return maps() + "\n" + saved(p); }

    dial *a = nullptr, *b = nullptr;
};

TEST_F(KeptMappings, ComeBackWithWhatUndoBringsBack) {
    // Each edit works on what the one before has left: a is gone after the first, and b is packed,
    // unpacked, given a new range and then switched off and on as a parameter.
    const struct {
        const char* name;
        std::function<void()> edit;
    } edits[] = {
        {"delete", [this] { send("removeobjects", {object_atom(a)}); }},
        {"pack", [this] { send("encapsulate", {object_atom(b)}); }},
        {"unpack",
         [this] {
             // Unpacking changes the list that is being walked, so the search ends with the first
             // box that holds a patcher.
             for (const linklistelem* e = jpatcher_boxlist(p)->head; e; e = e->next)
                 if (void* const held = jbox_get_object(e->thing); jpatcher_is_patcher(held))
                     return (void)send("deencapsulate", {object_atom(e->thing)});
         }},
        {"range",
         [this] {
             // The mapping of b goes up to 5, which no longer fits into 1 to 3, so this edit
             // changes the mapping along with the range.
             const atom range[] = {float_atom(1), float_atom(3)};
             jpatchercontroller_setparameterattr(controller, "b"_sym, "parameter_range"_sym, 2,
                                                 range);
         }},
        {"parameter mode",
         [this] {
             // By now the box may have been made anew, so it is asked for again instead of using
             // b.
             const atom box = object_atom(jpatcher_get_firstobject(p)), off{ATYPE_LONG, {0}};
             jpatchercontroller_setattr(controller, 1, &box, "parameter_enable"_sym, -1, 1, &off);
         }},
        {"parameter mode again",
         [this] {
             const atom box = object_atom(jpatcher_get_firstobject(p)), on{ATYPE_LONG, {1}};
             // Switching the parameter off took the mapping away. Switching it on brings the
             // mapping back, although this is a new edit and not an undo.
             EXPECT_EQ(maps().find("8.ctrl"), std::string::npos);
             jpatchercontroller_setattr(controller, 1, &box, "parameter_enable"_sym, -1, 1, &on);
             EXPECT_NE(maps().find("8.ctrl"), std::string::npos);
         }},
    };
    std::vector<std::string> states = {state()};
    // Setting endtime far back keeps an edit from joining the step before it. The loops below
    // count on exactly one step for each edit.
    for (const auto& each : edits) {
        ((jpatchercontroller*)controller)->endtime = -1000;
        each.edit();
        run_queue();
        states.push_back(state());
        // An edit that changed nothing would make the comparisons after undo and redo worthless.
        EXPECT_NE(states.back(), states[states.size() - 2]) << each.name;
    }
    // There are seven states for six edits, and edits[i - 1] leads from states[i - 1] to
    // states[i]. The second turn shows that steps which were redone can be undone just as well.
    for (int turn = 0; turn < 2; ++turn) {
        for (size_t i = states.size() - 1; i > 0; --i) {
            jpatchercontroller_undo(controller);
            run_queue();
            EXPECT_EQ(state(), states[i - 1]) << "undoing " << edits[i - 1].name;
        }
        for (size_t i = 1; i < states.size(); ++i) {
            jpatchercontroller_redo(controller);
            run_queue();
            EXPECT_EQ(state(), states[i]) << "redoing " << edits[i - 1].name;
        }
    }
}

// What no longer fits takes the whole new range, of which one end may be as it was.
TEST_F(KeptMappings, HaveTheirRangeAgainWhicheverEndChanged) {
    // A mapping over 0 to 127 becomes 0 to 50 when the range does. One that runs backwards keeps
    // its direction, so 127 to 0 becomes 50 to 0. The last case lies within the new range and
    // stays at 10 to 20.
    const struct {
        double min, max; // of the mapping, in a parameter from 0 to 127
        double low, high;
        const char* follows;
    } cases[] = {
        {0, 127, 0, 50, "0..50"}, {0, 127, 30, 127, "30..127"}, {0, 127, 30, 50, "30..50"},
        {127, 0, 0, 50, "50..0"}, {127, 0, 30, 127, "127..30"}, {10, 20, 0, 50, "10..20"},
    };
    // The dial was made with 100 as its maximum, and the mappings in the table need 127 to fit
    // before the edit.
    object_attr_setfloat(parameter(a), "parameter_mmax"_sym, 127);
    run_queue();
    for (const auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.min) + " " + c.follows);
        // Takes away the mapping of the case before, so that each one starts with a single mapping
        // for a.
        parameter_map_dodelete_direct_imp(table(), "midi"_sym, "a"_sym);
        map("7.ctrl.0.chan.midi", "a", {.min = c.min, .max = c.max});
        const std::string before = maps();
        ((jpatchercontroller*)controller)->endtime = -1000;
        const atom range[] = {float_atom(c.low), float_atom(c.high)};
        jpatchercontroller_setparameterattr(controller, "a"_sym, "parameter_range"_sym, 2, range);
        run_queue();
        const std::string after = maps();
        EXPECT_NE(after.find(std::string("-> a ") + c.follows), std::string::npos) << after;
        for (int turn = 0; turn < 2; ++turn) {
            jpatchercontroller_undo(controller);
            run_queue();
            EXPECT_EQ(maps(), before);
            jpatchercontroller_redo(controller);
            run_queue();
            EXPECT_EQ(maps(), after);
        }
        // The turns end with a redo. One more undo gives the next case the range from 0 to 127
        // again.
        jpatchercontroller_undo(controller);
        run_queue();
    }
}

// The part has a knob, which the patcher around maps.
TEST_F(KeptMappings, StayWhenAPartIsReadAnewOrEmbedded) {
    load_shippedboxes();
    const TestFolder folder;
    // The text in more goes in front of the slider, so it has to end with a comma unless it is
    // empty.
    const auto write_part = [&](const char* more) {
        folder.write("part.zubpat", std::string(R"({"patcher": {"fileversion": 1, "boxes": [)") +
                                        more +
                                        R"({"box": {"zubclass": "slider", "id": "k",
                "parameter_enable": 1,
                "saved_attribute_attributes": {"valueof": {"parameter_longname": "knob"}}}}]}})");
    };
    write_part("");
    const Searched searched(folder.id());
    new_box(p, R"({"id": "part", "name": "part.zubpat"})", "bpatcher");
    _jbox* const part = jpatcher_getboxfromid(p, "part"_sym);
    // Both are looked up on each call, because reading the part again replaces the patcher in it
    // and the boxes there. The box around it stays the same, so part can be kept.
    const auto inner = [&] { return jpatcher_subpatcherfrombox_withindex(part, 0); };
    const auto knob = [&] { return jpatcher_getboxfromid(inner(), "k"_sym); };
    // The caller owns the atoms it gets here and has to free them. A knob without a value counts
    // as -1, which can't be mistaken for the 42 below.
    const auto value = [&] {
        long count = 0;
        atom* atoms = nullptr;
        object_getvalueof(knob(), &count, &atoms);
        const long now = count ? atom_getlong(atoms) : -1;
        sysmem_freeptr(atoms);
        return now;
    };
    ASSERT_TRUE(inner() && knob());
    run_queue();
    map("9.ctrl.0.chan.midi", "knob", {.max = 3});
    // The file holds no value for the knob, so 42 can only come through a new reading if it is
    // carried over.
    object_method_long(knob(), "int"_sym, 42, nullptr);
    const std::string before = maps();
    // The assertion leaves only this function when it fails, and the test goes on after it.
    const auto expect_same = [&](const char* when) {
        run_queue();
        ASSERT_TRUE(inner() && knob()) << when;
        EXPECT_EQ(maps(), before) << when;
        EXPECT_EQ(name(knob()), "knob") << when;
        EXPECT_EQ(value(), 42) << when;
    };
    // The additional dial proves that the file was really read again, and that the knob wasn't
    // just left alone. Writing the part without it does the same for the next way of reading.
    write_part(R"({"box": {"zubclass": "dial", "id": "new"}}, )");
    object_method(inner(), "filechanged"_sym);
    expect_same("file");
    ASSERT_TRUE(jpatcher_getboxfromid(inner(), "new"_sym));
    write_part("");
    object_method(p, "classupdate"_sym, "part.zubpat"_sym); // as a device does that is unfrozen
    expect_same("class");
    ASSERT_FALSE(jpatcher_getboxfromid(inner(), "new"_sym));

    const atom box = object_atom(part), on = long_atom(1), argument = long_atom(7);
    jpatchercontroller_setattr(controller, 1, &box, "args"_sym, -1, 1, &argument);
    expect_same("args");
    ((jpatchercontroller*)controller)->endtime = -1000;
    // The endtime set back makes this a step of its own. Otherwise the undo below might take back
    // the arguments too.
    jpatchercontroller_setattr(controller, 1, &box, "embed"_sym, -1, 1, &on);
    expect_same("embed");
    for (int turn = 0; turn < 2; ++turn) {
        jpatchercontroller_undo(controller);
        expect_same("undo");
        jpatchercontroller_redo(controller);
        expect_same("redo");
    }
}

// As a message may bring them back. The next edit, and its undo, leave them alone.
TEST_F(KeptMappings, WaitWhenAMessageBringsAPartWithoutTheirParameters) {
    load_shippedboxes();
    const TestFolder folder;
    const char* const bare = R"({"patcher": {"fileversion": 1, "boxes": []}})";
    const char* const full = R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "slider", "id": "k", "parameter_enable": 1,
                "saved_attribute_attributes": {"valueof": {"parameter_longname": "knob"}}}}]}})";
    for (const char* const each : {"bare.zubpat", "part.zubpat"})
        folder.write(each, bare);
    const Searched searched(folder.id());
    // With "name" the box changes to the other file. With "args" it keeps part.zubpat, and the new
    // argument only makes it read that file again, whatever it holds by then. This is why
    // part.zubpat itself is rewritten before each change.
    for (const char* const attribute : {"name", "args"}) {
        SCOPED_TRACE(attribute);
        folder.write("part.zubpat", full);
        new_box(p, R"({"id": "part", "name": "part.zubpat"})", "bpatcher");
        run_queue();
        ASSERT_NE(names(p).find("knob"), std::string::npos);
        map("9.ctrl.0.chan.midi", "knob", {.max = 3});
        const std::string before = maps();
        folder.write("part.zubpat", bare);
        _jbox* const part = jpatcher_getboxfromid(p, "part"_sym);
        object_attr_setsym(part, gensym(attribute), "bare.zubpat"_sym);
        run_queue();
        // The parameter is gone while its mapping still stands in the list, waiting for the name
        // to return.
        EXPECT_FALSE(parameter_api_verify_paramname(p, "knob"_sym));
        EXPECT_EQ(maps(), before);
        // An edit elsewhere and its undo must neither drop the waiting mapping nor add it twice.
        // The dial is looked up by id, since the undo in the first round may have made it anew.
        send("cut", {object_atom(jpatcher_getboxfromid(p, "dial-a"_sym))});
        run_queue();
        jpatchercontroller_undo(controller);
        run_queue();
        EXPECT_EQ(maps(), before);
        folder.write("part.zubpat", full);
        object_attr_setsym(part, gensym(attribute), "part.zubpat"_sym);
        run_queue();
        // Being listed isn't enough, the mapping has to move the new slider. The full 127 gives
        // the upper end of the mapping, 3.
        send_controller(9, 127);
        void* const inner = jpatcher_subpatcherfrombox_withindex(part, 0);
        EXPECT_EQ(object_attr_getfloat(jpatcher_getboxfromid(inner, "k"_sym), "valueof"_sym), 3);
        // Frees the id and the parameter name for the second round.
        object_free(part);
    }
}

// As patchers do whenever they open. Nobody has removed the mapping, so the file keeps it.
TEST_F(KeptMappings, WaitForABoxThatAScriptMakesAnew) {
    load_shippedboxes();
    const auto script = [this](const char* text) {
        object_method_parse(p, "script"_sym, text, nullptr);
        run_queue();
    };
    const char* const make = "newobject slider @varname s1 @parameter_enable 1 @size 11";
    const auto value = [this] {
        return object_attr_getfloat(jpatcher_getnamedbox(p, "s1"_sym), "valueof"_sym);
    };
    script(make);
    // The script gives no long name, so the test asks for the one that the parameter got.
    symbol* const name =
        object_attr_getsym(parameter(jpatcher_getnamedbox(p, "s1"_sym)), "parameter_longname"_sym);
    map("0.modifiers.-2.code.key", name->name, {.max = 10});
    // The record has the same code, -2, and the same lack of modifiers as the source of the
    // mapping.
    const keyrecord key{0, 0, 0, -2};
    const std::string before = maps();
    EXPECT_TRUE(parameter_map_iskeymapped(p, &key));
    // Deleting by script doesn't count as removing the mapping, unlike the removal through the
    // controller further down.
    script("delete s1");
    EXPECT_EQ(maps(), before);
    EXPECT_NE(saved(p).find(R"("0.modifiers.-2.code.key")"), std::string::npos);
    EXPECT_FALSE(parameter_map_iskeymapped(p, &key)); // it moves nothing: the editor has it
    // The new slider gets the same scripting name, and the waiting mapping finds it without being
    // made again.
    script(make);
    EXPECT_TRUE(parameter_map_iskeymapped(p, &key));
    send_key(-2, true);
    EXPECT_EQ(value(), 10);
    // Now the mapping goes with the box, and comes back with the undo.
    send("removeobjects", {object_atom(jpatcher_getnamedbox(p, "s1"_sym))}); // by hand
    EXPECT_NE(maps(), before);
    jpatchercontroller_undo(controller);
    EXPECT_EQ(maps(), before);
}

// Also when the file had no parameter as it was saved.
TEST_F(KeptMappings, AreReadForBoxesThatAScriptMakesOnceThePatcherIsOpen) {
    load_shippedboxes();
    const TestFolder folder;
    // In the first file the box is there and the script replaces it. In the second there are no
    // boxes, so the delete finds nothing and the mapping has had no parameter since it was read.
    for (const char* const box :
         {R"({"box": {"zubclass": "slider", "varname": "s1", "parameter_enable": 1}})", ""}) {
        SCOPED_TRACE(box);
        folder.write("song.zubpat", std::string(R"({"patcher": {"fileversion": 1, "boxes": [)") +
                                        box + R"(], "parameter_map": {"key": {"s1": {
                "srcname": "0.modifiers.-2.code.key", "min": 0, "max": 10, "flags": 1}}}}})");
        auto* const opened = (_jpatcher*)fileload("song.zubpat", folder.id());
        ASSERT_TRUE(opened);
        // Both messages come before the queue runs, so what loading has left there meets the new
        // box and not the one that was saved.
        for (const char* const each :
             {"delete s1", "newobject slider @varname s1 @parameter_enable 1"})
            object_method_parse(opened, "script"_sym, each, nullptr);
        run_queue();
        send_key(-2, true);
        EXPECT_EQ(object_attr_getfloat(jpatcher_getnamedbox(opened, "s1"_sym), "valueof"_sym), 10);
        // The key is let go before the next patcher opens, so that the second round begins with a
        // real press.
        send_key(-2, false);
        object_free(opened);
    }
}

TEST_F(KeptMappings, GoWithABoxThatIsCutAndPasted) {
    const std::string before = maps();
    send("cut", {object_atom(b)});
    run_queue();
    // The mapping has left the patcher with the box, so only the paste can bring it back.
    EXPECT_NE(maps(), before);
    jpatchercontroller_paste(controller);
    run_queue();
    EXPECT_EQ(maps(), before);
    // The mapping stays with the first box that was pasted, and isn't copied for the second.
    jpatchercontroller_paste(controller); // one more: another parameter
    run_queue();
    EXPECT_EQ(maps(), before);
    // Two pastes and the cut make three steps. They are undone in one go, and the queue runs only
    // after the last.
    for (int steps = 3; steps--;)
        jpatchercontroller_undo(controller);
    run_queue();
    EXPECT_EQ(maps(), before);
}

// ... with what it holds, which can still be undone in there.
TEST_F(KeptMappings, GoWithASubpatcherThatIsCutAndPasted) {
    newobject_sprintf(p, "@zubclass newobj @text p @id s");
    // Each paste or redo makes a subpatcher anew, so it is searched for on every call.
    const auto inside = [this]() -> void* {
        for (const linklistelem* e = jpatcher_boxlist(p)->head; e; e = e->next)
            if (void* const held = jbox_get_object(e->thing); jpatcher_is_patcher(held))
                return held;
        return nullptr;
    };
    const atom inner = object_atom(new_dial((_jpatcher*)inside(), {.name = "inner", .id = "c"})),
               hint = symbol_atom("loud");
    map("9.ctrl.0.chan.midi", "inner", {.max = 3});
    run_queue();
    // Goes to the controller of the subpatcher, so the hint becomes a step in there and not in the
    // patcher around it.
    jpatchercontroller_setattr(jpatcher_get_controller(inside()), 1, &inner, "hint"_sym, -1, 1,
                               &hint);
    const std::string before = maps(),
                      step = jpatchercontroller_topundoname(jpatcher_get_controller(inside()));
    send("cut", {object_atom(jpatcher_getboxfromid(p, "s"_sym))});
    run_queue();
    EXPECT_NE(maps(), before);
    jpatchercontroller_paste(controller);
    // The first turn sees the pasted subpatcher, and the later ones see it after an undo and redo
    // of the paste.
    for (int turn = 0; turn < 3; ++turn) {
        run_queue();
        EXPECT_EQ(maps(), before);
        void* const editor = jpatcher_get_controller(inside());
        // The name alone would show only that a step is listed. Undoing it must also take the hint
        // off the dial that is there now, which shows that the step reaches the new box.
        EXPECT_EQ(jpatchercontroller_topundoname(editor), step);
        EXPECT_EQ(jpatchercontroller_undo(editor), 0);
        EXPECT_EQ(object_attr_getsym(jpatcher_getboxfromid(inside(), "c"_sym), "hint"_sym), ps_);
        EXPECT_EQ(jpatchercontroller_redo(editor), 0);
        jpatchercontroller_undo(controller);
        run_queue();
        EXPECT_NE(maps(), before);
        jpatchercontroller_redo(controller);
    }
}

TEST_F(KeptMappings, ComeBackFromASubpatcherWhereTheirBoxWasPasted) {
    newobject_sprintf(p, "@zubclass newobj @text p @id s");
    // The order of the names is compared as well, since a parameter that comes back at the end of
    // the list would be in the wrong place.
    const std::string before = state(), order = names(p);
    const std::string mapped = maps();
    void* const inside =
        jpatcher_get_controller(jbox_get_object(jpatcher_getboxfromid(p, "s"_sym)));
    send("cut", {object_atom(a)});
    jpatchercontroller_paste(inside);
    run_queue();
    EXPECT_EQ(maps(), mapped);
    const std::string pasted = state();
    // The steps lie with two controllers, so the test keeps their order: the paste is undone
    // before the cut, and the cut is redone before the paste.
    jpatchercontroller_undo(inside);
    jpatchercontroller_undo(controller);
    run_queue();
    EXPECT_EQ(state(), before);
    EXPECT_EQ(names(p), order);
    jpatchercontroller_redo(controller);
    jpatchercontroller_redo(inside);
    run_queue();
    EXPECT_EQ(state(), pasted);
}

// The subpatcher has steps of its own, and knows nothing of those that map its parameters.
TEST_F(KeptMappings, ComeBackAsTheyWereLastWhenASubpatcherMakesTheirBoxAgain) {
    newobject_sprintf(p, "@zubclass newobj @text p @id s");
    void* const inner = jbox_get_object(jpatcher_getboxfromid(p, "s"_sym));
    void* const inside = jpatcher_get_controller(inner);
    _dictionary* const box = parse(R"({"box": {"id": "k", "zubclass": "dial", "parameter_enable": 1,
        "saved_attribute_attributes": {"valueof": {"parameter_longname": "knob"}}}})");
    const atom record = object_atom(box);
    // Made through the controller of the subpatcher, so that it has a step to undo. The record
    // still belongs to the test, which frees it afterwards.
    jpatchercontroller_newobjects(inside, 0, 1, &record);
    object_free(box);
    run_queue();
    const std::string others = maps();
    // The first call takes the knob away and the second brings it back. The expected text is
    // worked out before the function is entered, so the mapping it describes is already made by
    // then.
    const auto turn_back = [&](auto first, auto second, const std::string& expected) {
        first(inside);
        run_queue();
        EXPECT_EQ(maps(), others);
        second(inside);
        run_queue();
        EXPECT_EQ(maps(), expected);
    };
    const auto undo = jpatchercontroller_undo, redo = jpatchercontroller_redo;
    const auto map_knob = [&](double most) {
        map("9.ctrl.0.chan.midi", "knob", {.max = most});
        return maps();
    };
    // Undo and redo run once with 3 as the upper end and once with 4. The second redo has to bring
    // back 4, although the step was made before either mapping.
    for (const double most : {3, 4}) // made
        turn_back(undo, redo, map_knob(most));
    // The redo made the knob again, so it is looked up only now.
    const atom knob = object_atom(jpatcher_getboxfromid(inner, "k"_sym));
    ((jpatchercontroller*)inside)->endtime = -1000;
    // Here the removal itself is the first call, and maps() is read while the knob still has its
    // mapping up to 4.
    turn_back([&](void* x) { return jpatchercontroller_removeobjects(x, 1, &knob); }, undo, maps());
    for (const double most : {5, 6}) // deleted
        turn_back(redo, undo, map_knob(most));
    // A mapping that was deleted in the meantime must stay deleted when the knob returns.
    parameter_map_dodelete_direct_imp(table(), "midi"_sym, "knob"_sym);
    turn_back(redo, undo, others);
    // Meanwhile another one has the name.
    map_knob(7);
    // The knob goes while its mapping reaches to 7. A new dial outside then takes the name and
    // gets a mapping up to 8, which the returning knob must neither replace nor share.
    redo(inside);
    run_queue();
    new_dial(p, {.name = "knob", .id = "other"});
    const std::string taken = map_knob(8);
    undo(inside);
    run_queue();
    EXPECT_EQ(maps(), taken);
}

// Whoever pastes the text of a whole patcher adds it to the document.
TEST_F(KeptMappings, ArePastedBesideThoseThatAreThere) {
    const std::string before = maps(), old = saved(p);
    // The ids and names clash on purpose. The box dial-b is called a here, as another dial in the
    // document already is, and dial-a has a name but no box in the text.
    _dictionary* const d = parse(R"({
        "boxes": [{"box": {"id": "dial-b", "zubclass": "dial", "parameter_enable": 1}},
                  {"box": {"id": "dial-c", "zubclass": "dial", "parameter_enable": 1}}],
        "parameters": {"dial-b": ["a", "a", 0], "dial-c": ["c", "c", 0], "dial-a": ["x", "x", 0]},
        "parameter_map": {"midi": {"a": {"srcname": "9.ctrl.0.chan.midi", "min": 0, "max": 1},
                                   "c": {"srcname": "9.ctrl.0.chan.midi", "min": 0, "max": 1}}}})");
    jpatchercontroller_pastefromdictionary(controller, d, 0);
    object_free(d);
    run_queue();
    // Entries in the text apply to the pasted boxes and not to those in the document with the same
    // id, so a doesn't turn into x, nor b into a.
    EXPECT_EQ(name(a), "a");
    EXPECT_EQ(name(b), "b");
    const std::string now = maps();
    // The pasted a becomes a[1] because the name is taken, and its mapping follows the new name.
    // The old mapping of a stays as it was.
    EXPECT_EQ(now, before + "\n9.ctrl.0.chan.midi -> a[1] 0..1\n9.ctrl.0.chan.midi -> c 0..1");
    jpatchercontroller_undo(controller);
    run_queue();
    EXPECT_EQ(maps(), before);
    // The saved text must also match again, so that no name or box from the paste is left behind.
    EXPECT_EQ(saved(p), old);
    jpatchercontroller_redo(controller);
    run_queue();
    EXPECT_EQ(maps(), now);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
