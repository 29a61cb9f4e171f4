// Who takes a name, a place, a number over: boxes in place of others, remotes, banks, values that
// come late.
#include "kernel/object/class.h"
#include "kernel/object/messagerow.h"
#include "parameters/mapping/banks.h"
#include "parameters/uniquenames.h"
#include "patcher/editing/controller.h"
#include "patcher/saving/patcherfile.h"
#include "tests/parameters/support/steps.h"
#include "tests/patcher/support/records.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/objects.h"
#include "tests/support/stored.h"
#include "zub/atomarray.h"
#include "zub/attr.h"
#include "zub/clock.h"
#include "zub/dictionary.h"
#include "zub/format.h"
#include "zub/hashtab.h"
#include "zub/jpatchercontroller.h"
#include "zub/loader.h"
#include "zub/object_attr.h"
#include "zub/parameter.h"
#include "zub/sysmem.h"

using ParameterPlaces = ParameterSteps;

// Everything that differs from the usual.
static const char* const s_settings = R"(, "parameter_shortname": "short", "parameter_order": 3,
    "parameter_modmode": 4, "parameter_modmin": 5.0, "parameter_modmax": 6.0,
    "parameter_initial_enable": 1, "parameter_initial": [33.0], "parameter_unitstyle": 2,
    "parameter_exponent": 2.0, "parameter_steps": 7, "parameter_speedlim": 8.0,
    "parameter_defer": 1, "parameter_units": "Hz", "parameter_info": "what it does",
    "parameter_annotation_name": "a title", "parameter_invisible": 1, "parameter_mapping_index": 4, "parameter_enum": ["x", "y", "z"],
    "parameter_enum_icons": ["x.png"])";

// Follows a name from box to box, for three types. The first box has unusual settings and its
// successors give nothing but a name, so any of those settings seen on a successor was handed
// down.
TEST_F(ParameterPlaces, GoToTheNextBoxOfTheName) {
    for (const long type : {PARAMETER_TYPE_FLOAT, PARAMETER_TYPE_ENUM, PARAMETER_TYPE_BLOB}) {
        const std::string in = "type " + shown(type) + " ";
        step(in + "is made", [&] {
            make("a", {.name = "level", .type = type, .min = 20, .max = 120, .more = s_settings});
        });
        // For the enum, 2 is the last of its three items. For the float, it lies below the minimum
        // of 20.
        step(in + "turned", [&] { turn(dials["a"], 2); });
        step(in + "goes", [&] { remove("a"); });
        step(in + "another takes its name", [&] { make("b", {.name = "level"}); });
        // The name is in use now, while in the step before its owner was gone.
        step(in + "one more of that name", [&] { make("c", {.name = "level"}); });
        step(in + "the first takes another name",
             [&] { object_attr_setsym(dials["b"], "_parameter_longname"_sym, "free"_sym); });
        step(in + "and the other its old one",
             [&] { object_attr_setsym(dials["c"], "_parameter_longname"_sym, "level"_sym); });
        // Both ask for the same name, which has a number already, one after the other.
        step(in + "both the same", [&] {
            object_attr_setsym(dials["b"], "_parameter_longname"_sym, "level[1]"_sym);
            object_attr_setsym(dials["c"], "_parameter_longname"_sym, "level[1]"_sym);
        });
        // Within one transaction the old box goes and the new one comes, as when an edit puts a
        // box in place of another. Only d has the unusual settings.
        step(in + "an edit replaces it", [&] {
            make("d", {.name = "old", .type = type, .more = s_settings});
            jpatchercontroller_begintransaction_localized(controller, "replace"_sym);
            remove("d");
            make("e", {.name = "old"});
            jpatchercontroller_endtransaction(controller);
        });
        // Frees the names for the next type, whose first box asks for "level" again. The boxes a
        // and d are gone by now.
        for (const char* const id : {"b", "c", "e"})
            forget(id);
    }
    compare("successors");
}

// Writes down which name each box gets when it asks for one that may be taken.
TEST_F(ParameterPlaces, NeverShareANumberedName) {
    std::string result;
    const auto add = [&](const char* name) {
        dial* const x = new_dial(p, {.name = name});
        // The parameter of the lambda hides the method of the same name, hence "this".
        result += std::string(name) + " is " + this->name(x) + "\n";
        return x;
    };
    std::vector<dial*> all;
    for (int i = 0; i < 12; ++i)
        all.push_back(add("a"));
    // Numbers asked for outright, one of them well past the twelve boxes so far, and names whose
    // brackets hold no number or aren't closed.
    for (const char* const name : {"a[3]", "a[20]", "a[20]", "[", "[", "b[x]", "b[x]", "b"})
        add(name);
    // Makes four holes among the first twelve. Six new boxes follow, two more than there are
    // holes.
    for (const int i : {2, 5, 6, 9})
        object_free(all[(size_t)i]);
    // The hub has to take note of the boxes that went before new ones ask for names.
    param_hub_gatherandswap(hub(p));
    for (int i = 0; i < 6; ++i)
        add("a");
    result += names(p) + "\n";
    expect_stored("tests/parameters/steps/names.txt", result);
}

// The dials are in knobs.zubpat, which song.zubpat uses as a box. What is changed on them from
// outside must be kept by the song, as the test never writes the file of the knobs again.
TEST_F(ParameterPlaces, ComeFromAFileOfTheirOwn) {
    const TestFolder folder;
    folder.write("knobs.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "dial", "id": "k-1", "parameter_enable": 1,
            "saved_attribute_attributes": {"valueof": {"parameter_longname": "shape",
                "parameter_initial_enable": 1, "parameter_initial": [5.0]}}}},
        {"box": {"zubclass": "dial", "id": "k-2", "parameter_enable": 1,
            "saved_attribute_attributes": {"valueof": {"parameter_longname": "depth"}}}}]}})");
    folder.write("song.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "obj-1", "text": "knobs"}}]}})");
    // The patcher of the fixture makes way for the one from the file. From here on p and the
    // controller are set by open().
    object_free(p);
    const auto open = [&] {
        p = (_jpatcher*)fileload("song.zubpat", folder.id());
        controller = jpatcher_get_controller(p);
        // The old pointers belong to dials of a patcher that is gone.
        dials.clear();
        // A parameter may have no box as its owner and is then passed over. The dials are kept
        // under their path, so the first one is "obj-1::k-1".
        for (const param_object* each : param_hub_parameters(hub(p)))
            if (auto* const x = (dial*)each->owner) {
                if (!x->heard)
                    x->heard = new std::vector<std::string>;
                dials[object_parameter_boxpath(x)->name] = x;
            }
    };
    step("opened", open);
    // The changes add up on the same dial: when the range comes last, the parameter has another
    // name and another type already.
    const std::pair<const char*, const char*> changes[] = {
        {"exponent", "2."}, {"initial", "12."},   {"initial_enable", "0"}, {"units", "Hz"},
        {"order", "3"},     {"longname", "form"}, {"type", "1"},           {"range", "3 40"}};
    for (const auto& [name, value] : changes)
        step(std::string(name) + " " + value, [&] {
            // The text may hold several values: "3 40" becomes two atoms, the two ends of the
            // range.
            std::vector<atom> atoms = atoms_from_text(value);
            object_attr_setvalueof(dials["obj-1::k-1"],
                                   gensym((std::string("_parameter_") + name).c_str()),
                                   (long)atoms.size(), atoms.data());
        });
    // 17 lies within the range of 3 to 40 set last and is neither the old initial value 5 nor the
    // new one 12, so it can be told from both.
    step("turned", [&] {
        for (const auto& [id, x] : dials)
            turn(x, 17);
    });
    // Overwrites the file that was opened, which is the one that the last step opens again.
    step("saved", [&] {
        say({"answers ", jpatcher_saveto(p, nullptr, "song.zubpat", folder.id(), 0)});
        _dictionary* const d = dictionary_new();
        tell("appendtodictionary", d);
        say({json(d)});
        object_free(d);
    });
    // Comes after saving, so the copy isn't in the file. The overrides of all parameters are told,
    // those of the original and of the copy.
    step("copied", [&] {
        const atom box = object_atom(jpatcher_getboxfromid(p, "obj-1"_sym));
        jpatchercontroller_duplicateboxes(controller, 1, &box);
        for (const param_object* each : param_hub_parameters(hub(p)))
            say({each->longname, " ", json(each->overrides)});
    });
    object_free(p);
    step("opened again", open);
    object_free(p);
    // These dials were in the patcher just freed, so nothing may find them here any more.
    dials.clear();
    compare("parts");
}

// One parameter in the patcher, one in a subpatcher and a blob, which some questions leave out and
// others count.
TEST_F(ParameterPlaces, AreToldToWhoeverAsks) {
    _jpatcher* const inner = new_subpatcher(p);
    dial *const a = new_dial(p, {.name = "two words", .min = 3, .max = 4}), *const b = new_dial(
                                                                                inner,
                                                                                {.name = "inner"});
    new_dial(p, {.name = "text", .type = PARAMETER_TYPE_BLOB});
    param_hub* const h = hub(p);
    param_hub_gatherandswap(h);
    auto* const names = (_atomarray*)ask("api_getparamnames");
    // The "s" before each name marks a symbol. The blob "text" is missing, and "inner" comes first
    // although it was made later.
    EXPECT_EQ(describe(names->ac, names->av), "sinner stwo words");
    // The array belongs to the caller, as does the one from param_hub_getparamarray() below.
    object_free(names);
    EXPECT_EQ(ask("api_box_fromparamname", "two words"_sym), (long)a);
    EXPECT_EQ(ask("api_box_fromparamname", "inner"_sym), (long)b);
    // A blob isn't found by its name, just as it isn't in the list of names.
    EXPECT_EQ(ask("api_box_fromparamname", "text"_sym), 0);
    EXPECT_EQ((void*)ask("getscheduler"), scheduler_fromobject(p));
    long count = 0;
    param_object** all = nullptr;
    param_hub_getparamarray(h, &count, &all);
    // Here the blob does count, so there are three.
    ASSERT_EQ(count, 3);
    EXPECT_EQ(all[0], parameter(b));
    sysmem_freeptr(all);

    // Boxes that take part in mapping, at any depth.
    for (dial* const x : {a, b})
        object_addattr(x, attribute_new_atoms("learning", "long"_sym, 0, 0, nullptr));
    // Any number but 0 means on, and the boxes get it as 1: for 7 the attribute must be 1, not 7.
    for (const long on : {7, 0}) {
        tell("enablemapping", on);
        for (dial* const x : {a, b})
            EXPECT_EQ(object_attr_getlong(x, "learning"_sym), on != 0);
    }

    // What is saved as an attribute of its own isn't left among the parameter's.
    _dictionary* const d = parse(R"({"_parameter_longname": "x", "other": 3})");
    object_parameter_dictionary_process(a, d);
    EXPECT_EQ(json(d), R"({"other":3})");
    object_free(d);
}

// A patcher may have had parameters of its own before it got its place.
TEST_F(ParameterPlaces, AreInOneHubForAllPatchers) {
    _jpatcher* const inner = new_subpatcher(p);
    // The inner patcher gets a hub of its own first, and its dial signs in there before the outer
    // patcher has one.
    void* const before = parameter_get_hub_for_patcher(inner, 1);
    dial* const x = new_dial(inner, {.name = "two words", .min = 3, .max = 4});
    new_dial(p, {.name = "outer"});
    ASSERT_EQ(hub(inner), before);
    ASSERT_NE(hub(p), before);
    // The two hubs are joined only when the queue runs. Until then each patcher has its own, as
    // the two checks above say.
    run_queue();
    EXPECT_EQ(hub(inner), nullptr);
    param_hub_gatherandswap(hub(p));
    EXPECT_EQ(param_hub_parameters(hub(p)).size(), 2u);
    // The dial keeps its parameter object when it moves to the other hub, so pointers to it stay
    // good, and it can still be turned.
    EXPECT_EQ(object_parameter_get_param_object(x, "two words"_sym), parameter(x));
    turn(x, 3.5);
    EXPECT_EQ(x->value, 3.5);
    object_free(p);
    // Gives the fixture a living patcher and controller again.
    p = new_patcher();
    controller = jpatcher_get_controller(p);
}

// --- Remotes: boxes that a host moves without parameters

namespace {
// Stands for a box that a host can move. The object comes first, so that a pointer to the remote
// is also one to its object. The string belongs to the test and must outlive the remote, which
// adds to it what it is told.
struct remote {
    object ob;
    long lastindex;
    std::string* told;
};
} // namespace

static remote* new_remote(long index, std::string* told) {
    // Made and registered by the first call alone. Later calls use the same class.
    static zubclass* const c = [] {
        zubclass* made = class_new("fakeremote", nullptr, nullptr, sizeof(remote), nullptr, 0);
        // Others can read the index by its name this way, without knowing the struct.
        class_addattr(made, attr_offset_new("lastindex", "long"_sym, 0, nullptr, nullptr,
                                            offsetof(remote, lastindex)));
        class_addmessages(made, {{"index", (method) +
                                               [](remote* x, long index) {
                                                   x->lastindex = index;
                                                   *x->told += " index " + std::to_string(index);
                                               }},
                                 {"relink", (method) + [](remote* x) { *x->told += " relink"; }}});
        class_register("remotes"_sym, made);
        return made;
    }();
    auto* const x = (remote*)object_alloc(c);
    // Both fields must be set before any message comes, as the methods use the string without a
    // check.
    x->lastindex = index;
    x->told = told;
    return x;
}

TEST_F(ParameterPlaces, BelongToRemotesToo) {
    // Makes the hub, which must be there before the messages to it below.
    parameter_get_hub_for_patcher(p, 1);
    std::string heard[3];
    remote* remotes[3];
    _hashtab* const table = hashtab_new(0);
    // The table only refers to the remotes, and the patcher only to the table. The test therefore
    // frees both itself.
    hashtab_flags(table, KFLAG_REF);
    object_obex_storeflags(p, param_sym(_remote_hash), table, KFLAG_REF);
    const auto all = [&] {
        // The -7 shows up in the record if the message doesn't write a count. The same goes for
        // the index further down.
        long count = -7;
        tell("getremotecount", &count);
        say({"count ", count});
        for (int i = 0; i < 3; ++i)
            say({i, ":", std::exchange(heard[i], {})});
    };
    step("three of them", [&] {
        for (int i = 0; i < 3; ++i) {
            // The remotes start with the indices 9, 8 and 7, against the order of their keys 0, 1
            // and 2, so the record shows which of the two orders decides.
            remotes[i] = new_remote(9 - i, heard + i);
            hashtab_store(table, gensym(std::to_string(i).c_str()), remotes[i]);
        }
        param_hub_gatherandswap(hub(p));
        all();
    });
    step("linked anew", [&] {
        tell("resendremotes");
        all();
    });
    step("updated", [&] {
        object_notify(p, "pupdate"_sym, nullptr);
        all();
    });
    // Starts with an entry for a remote that doesn't exist and then saves into the same
    // dictionary, so the record shows what becomes of that entry. Each way is also tried with
    // null.
    step("restored", [&] {
        _dictionary* const d = parse(R"({"nobody": 5})");
        say({"answers ", ask("restoreremotesfromdictionary", d)});
        say({"nowhere ", ask("restoreremotesfromdictionary", (_dictionary*)nullptr)});
        all();
        say({"saved ", ask("saveremotestodictionary", d), " ", json(d)});
        say({"nowhere ", ask("saveremotestodictionary", (_dictionary*)nullptr)});
        object_free(d);
        char** text = nullptr;
        // The list is evaluated from left to right, so the text is there by the time it is read.
        // It is fed back in the next line and freed by the test.
        say({"as text ", ask("saveremotestojson", &text), " ", *text});
        say({"from text ", ask("restoreremotesfromjson", (const char*)*text)});
        sysmem_freehandle(text);
        long index = -7;
        tell("getremoteindex", "nobody"_sym, &index);
        say({"nobody has ", index});
        all();
    });
    step("one goes", [&] {
        // Taken out of the table before it is freed, or the hub would be handed a remote that no
        // longer exists.
        hashtab_chuckkey(table, "1"_sym);
        object_free(remotes[1]);
        tell("resendremotes");
        all();
    });
    step("gathered", [&] {
        param_hub_gatherandswap(hub(p));
        all();
    });
    compare("remotes");
    // The patcher must let go of the table before it is freed. The remote with the key 1 is gone
    // already, so two are left to free.
    object_obex_chuck(p, param_sym(_remote_hash));
    object_free(table);
    for (const int i : {0, 2})
        object_free(remotes[i]);
}

// --- Banks

TEST_F(ParameterPlaces, StandInBanks) {
    _jpatcher* const other = new_patcher();
    parameter_get_hub_for_patcher(other, 1);
    // Before host() is called, a hub without parameters takes no bank: it answers with an error
    // and the count stays 0.
    EXPECT_EQ(param_banks_newbank(hub(other), nullptr, 0, "no"_sym, 0, nullptr), KERR_GENERIC);
    EXPECT_EQ(param_banks_getbankcount(hub(other)), 0);
    host();
    step("parameters with places", [&] {
        for (const auto& [name, place] : {std::pair("a", 1), {"b", 8}, {"c", 9}, {"d", 25}})
            make(name, {.name = name,
                        .more = (R"(, "parameter_mapping_index": )" + shown(place)).c_str()});
        make("e", {.name = "e", .type = PARAMETER_TYPE_BLOB});
    });
    // Goes from one below the first bank to one past the last: with two banks, it asks for -1, 0,
    // 1 and 2.
    const auto questions = [&] {
        param_hub_gatherfirst(hub(p));
        for (long i = -1; i <= ask("getbankcount"); ++i) {
            // Neither array has values yet and both are told in full, so the two calls must fill
            // all ten places, even for a bank that doesn't exist.
            int32_t indices[10];
            atom names[10];
            ask("getbankparameters", i, 10L, indices);
            ask("getbankparamnames", i, 10L, names);
            std::string numbers;
            for (const int32_t each : indices)
                numbers += " " + std::to_string(each);
            say({i, " ", (symbol*)ask("getbankname", i), param_banks_isgap(hub(p), i) ? " gap" : "",
                 numbers, " ", describe(10, names)});
        }
        _dictionary* const d = param_banks_todictionary(hub(p));
        say({json(d)});
        object_free(d);
    };
    step("asked", questions);
    // Makes each change twice, first on the hub itself and then as an edit through the controller,
    // which is undone and redone. The second works on what the first has left, so deleting bank 0
    // may take two different banks.
    const auto change = [&](const char* message, long index, const char* name,
                            std::vector<atom> names) {
        for (const bool undoable : {false, true})
            step(std::string(undoable ? "edit " : "") + message + " " + shown(index) + " " + name +
                     " " + describe(names),
                 [&] {
                     // The edit gets its arguments as atoms, with an empty symbol where the direct
                     // call passes null.
                     std::vector<atom> atoms = {symbol_atom(""), long_atom(index),
                                                symbol_atom(name)};
                     atoms.insert(atoms.end(), names.begin(), names.end());
                     symbol* const edit =
                         gensym((std::string("parameterbanks_") + message).c_str());
                     if (undoable)
                         say({(long)object_method(controller, edit, edit, (long)atoms.size(),
                                                  atoms.data())});
                     else if (!strcmp(message, "deletebank"))
                         say({ask(message, (void*)nullptr, index)});
                     else
                         say({ask(message, (void*)nullptr, index, gensym(name), (long)names.size(),
                                  names.data())});
                 });
        step("undone", [&] { say({jpatchercontroller_undo(controller)}); });
        step("redone", [&] { say({jpatchercontroller_redo(controller)}); });
    };
    // The indices are -1, one inside, one past the end and one far too high. The names include a
    // blob and a parameter that doesn't exist.
    change("newbank", -1, "last", {symbol_atom("a"), symbol_atom("e"), symbol_atom("nobody")});
    change("newbank", 1, "second", {symbol_atom("-"), symbol_atom("b")});
    change("newbank", 9, "far", {});
    change("newbank", 5000, "too far", {});
    // Parameters may be given by number or by name, and both are mixed here.
    change("editbank", 0, "-", {long_atom(3), symbol_atom("c"), long_atom(9), symbol_atom("a")});
    change("editbank", 1, "other", {symbol_atom("d"), symbol_atom("")});
    change("editbank", 77, "none", {symbol_atom("d")});
    change("deletebank", 9, "", {});
    change("deletebank", 0, "", {});
    change("deletebank", 77, "", {});
    change("deletebank", -1, "", {});
    step("asked again", questions);
    // The new name "aa" is the one that the first bank of the next step asks for.
    step("a has another name",
         [&] { object_attr_setsym(dials["a"], "_parameter_longname"_sym, "aa"_sym); });
    step("read", [&] {
        // Only some of these entries are complete: one has a negative index, one has neither index
        // nor parameters, and one isn't a dictionary.
        _dictionary* const d = parse(R"({"0": {"index": 1, "name": "one", "parameters": ["aa", 5]},
            "1": {"index": -1, "name": "no", "parameters": []}, "2": {"name": "none"},
            "3": {"index": 3, "name": "three", "parameters": ["b", "", "nobody"]}, "4": 5})");
        // The atom only refers to the dictionary, which is therefore freed after both calls. The
        // second call sets the state with no value at all.
        atom a = object_atom(d);
        say({object_attr_setvalueof(hub(p), "parameterbanks_state"_sym, 1, &a), " ",
             object_attr_setvalueof(hub(p), "parameterbanks_state"_sym, 0, nullptr)});
        object_free(d);
    });
    step("asked at last", questions);
    compare("banks");
}

// --- Values that come later

TEST_F(ParameterPlaces, GetTheirValuesInTime) {
    // Without any delay, with a speed limit, deferred, and with both, each on a new dial of the
    // same name.
    for (const char* const settings :
         {"", R"(, "parameter_speedlim": 15.0)", R"(, "parameter_defer": 1)",
          R"(, "parameter_speedlim": 15.0, "parameter_defer": 1)"}) {
        step(std::string("with") + settings, [&] { make("a", {.name = "a", .more = settings}); });
        dial* const x = dials["a"];
        const auto now_has = [&] { say({"has ", (double)x->value}); };
        step("set quickly", [&] {
            for (const double value : {1., 2., 3.})
                set(x, value);
            // Longer than the limit of 15, so the last of the three values has had its time to
            // arrive.
            pass_time(20);
            now_has();
            // Drops what came on the way, so the record of this step has just the value it ended
            // with.
            x->heard->clear();
        });
        step("set on another thread", [&] {
            elsewhere([&] { set(x, 7); });
            // Asked without any time passing, so the record shows whether the value is there as
            // soon as the other thread has set it.
            now_has();
        });
        step("silently", [&] {
            double real = 9, normalised = 0;
            // The two numbers disagree on purpose of the mode: it names the real value, so 9 is
            // the one meant and the 0 is not.
            object_parameter_value_set(x, PARAMETER_SET_REAL_SILENTLY, &normalised, &real, 0);
            now_has();
        });
        step("sets itself to what it gets", [&] {
            // Each value below 30 makes the dial set itself one higher while it is still being
            // told. From 20 it climbs by ten sets to 30, where it stops. Without that bound it
            // would never end.
            x->react = new std::function<void(double)>([&, x](double value) {
                if (value < 30)
                    set(x, value + 1);
            });
            set(x, 20);
        });
        // The next settings need the name "a" to be free, and the reaction above must not stay on
        // a dial in use.
        forget("a");
    }
    compare("times");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
