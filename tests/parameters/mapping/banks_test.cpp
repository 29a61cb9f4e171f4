#include "kernel/object/symbol_literal.h"
#include "parameters/mapping/banks.h"
#include "patcher/editing/controller.h"
#include "tests/parameters/support/dial.h"
#include "tests/patcher/support/records.h"
#include "tests/support/atoms.h"
#include "zub/dictionary.h"
#include "zub/typedmess.h"

// Only a device of the host has banks.
static void* new_device() {
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("rondoowner", nullptr, nullptr, sizeof(object), nullptr, 0);
        class_register("banktest"_sym, made);
        return made;
    }();
    return object_alloc(c);
}

// Each test gets one patcher with a device in it. Without the device, making a bank fails.
class Banks : public DialTest {
protected:
    void SetUp() override {
        DialTest::SetUp();
        p = new_patcher();
        device = new_device();
        // Stored as a reference before any test asks for the hub, so the patcher doesn't own the
        // device and TearDown has to free it.
        object_obex_storeflags(p, "##plugdevice##"_sym, device, KFLAG_REF);
    }
    void TearDown() override {
        DialTest::TearDown();
        object_free(device);
    }

    // "0: a - - b ..." without the empty places at the end; gaps are in brackets.
    std::string banks() {
        std::string all;
        for (const parameterbank& each : param_banks_getbanks(hub(p))) {
            std::string line = std::to_string(each.index) + ":" + each.name->name;
            long last = PARAMETERBANK_SIZE;
            // "-" marks an empty place. Only those at the end are dropped; one between two names
            // stays, so that the places can be counted.
            while (last > 0 && each.slots[last - 1] == "-"_sym)
                --last;
            for (long i = 0; i < last; ++i)
                line += std::string(" ") + each.slots[i]->name;
            all += (all.empty() ? "" : ", ") + (each.isgap ? "[" + line + "]" : line);
        }
        return all;
    }
    // Index -1 puts the bank at the end. The result is 0 for success and -1 for a refusal, not the
    // number of the new bank.
    long make(long index, const char* name, std::vector<atom> names = {}) {
        return param_banks_newbank(hub(p), nullptr, index, gensym(name), (long)names.size(),
                                   names.data());
    }

    _jpatcher* p;
    void* device;
};

TEST_F(Banks, BeginAsTheParametersAsk) {
    // Places count from 1, so place 20 is the twentieth: 19 = 2 * 8 + 3, which is bank 2, slot 3.
    // Zero means no place, and one that is far too large is ignored.
    const std::pair<const char*, long> places[] = {{"a", 1},  {"b", 8},    {"c", 9},
                                                   {"d", 20}, {"none", 0}, {"far", 1L << 40}};
    for (const auto& [name, place] : places)
        object_attr_setlong(parameter(new_dial(p, {.name = name})), "parameter_mapping_index"_sym,
                            place);
    EXPECT_EQ(banks(), "0: a - - - - - - b, 1: c, 2: - - - d");
    int32_t indices[10];
    param_hub_gatherandswap(hub(p));
    // Asks for ten places although a bank has eight. The two beyond must be filled with -1, as an
    // empty place is.
    param_banks_getbankparameters(hub(p), 0, 10, indices);
    EXPECT_EQ(indices[0], param_hub_get_param_index(hub(p), "a"_sym));
    for (const int i : {1, 8, 9})
        EXPECT_EQ(indices[i], -1);
    _jpatcher* const plain = new_patcher();
    new_dial(plain);
    EXPECT_EQ(param_banks_newbank(hub(plain), nullptr, -1, ps_, 0, nullptr), -1);
}

TEST_F(Banks, KeepTheirNumbersWithoutGaps) {
    new_dial(p, {.name = "a"});
    new_dial(p, {.name = "blob", .type = PARAMETER_TYPE_BLOB});
    make(1, "first");
    // Banks 2 and 3 don't exist yet and come into being as gaps, so that this one can have the
    // number 4.
    make(4, "fourth");
    EXPECT_EQ(banks(), "0:, 1:first, [2:], [3:], 4:fourth");
    // Number 2 is a gap, which is filled without moving the banks behind it. A blob parameter and
    // an unknown name leave their places empty, while the same parameter may stand in two.
    make(2, "second",
         {symbol_atom("a"), symbol_atom("blob"), symbol_atom("gone"), symbol_atom("a")});
    EXPECT_EQ(banks(), "0:, 1:first, 2:second a - - a, [3:], 4:fourth");
    // Number 1 is taken by a real bank, so this one is put in and all from there on move up by
    // one, the gap included.
    make(1, "new");
    EXPECT_EQ(banks(), "0:, 1:new, 2:first, 3:second a - - a, [4:], 5:fourth");
    // Pairs of a place and a name, the places counted from 0. Place 9 lies outside the eight and
    // is passed over.
    const atom place[] = {long_atom(2), symbol_atom("a"), long_atom(9), symbol_atom("a")};
    param_banks_editbank(hub(p), nullptr, 1, "edited"_sym, 4, place);
    param_banks_deletebank(hub(p), nullptr, 5); // and the gap before it
    EXPECT_EQ(banks(), "0:, 1:edited - - a, 2:first, 3:second a - - a");
    EXPECT_EQ(make(5000, "far"), -1);
    EXPECT_EQ(make(-1, "last"), 0);
    // Banks 0 to 3 were left, and one was added at the end; the refused one has made no gaps.
    EXPECT_EQ(param_banks_getbankcount(hub(p)), 5);
}

TEST_F(Banks, FollowTheNamesOfTheirParameters) {
    dial* const x = new_dial(p, {.name = "a"});
    make(0, "one", {symbol_atom("a"), symbol_atom("a")});
    object_attr_setsym(x, "_parameter_longname"_sym, "b"_sym);
    EXPECT_EQ(banks(), "0:one b b, 1:");
}

TEST_F(Banks, FollowTheNamesInStepsToo) {
    dial* const x = new_dial(p, {.name = "a"});
    make(0, "one", {symbol_atom("a")});
    void* const controller = jpatcher_get_controller(p);
    // An empty text, the bank's number and its new name. The bank is named "a" on purpose, like
    // the parameter, to see that a renaming touches the places alone.
    std::vector<atom> atoms{symbol_atom(""), long_atom(0), symbol_atom("a")};
    object_method_typed(controller, "parameterbanks_editbank"_sym, (long)atoms.size(), atoms.data(),
                        nullptr);
    object_attr_setsym(parameter(x), "parameter_longname"_sym, "b"_sym);
    // Takes back the edit of the bank and not the renaming, which is no step. The state kept for
    // the undo was written with the old name "a", so its places must be turned into "b".
    jpatchercontroller_undo(controller);
    EXPECT_EQ(banks(), "0:one b, 1:");
    jpatchercontroller_redo(controller);
    EXPECT_EQ(banks(), "0:a b, 1:"); // a is the name of the bank
}

// Without the host they stay as the file has them, but for the name.
TEST_F(Banks, FollowTheNamesInFilesToo) {
    new_dial(p, {.name = "a"});
    make(0, "one", {symbol_atom("-"), symbol_atom("a")});
    _jpatcher* const plain = new_patcher();
    dial* const same = new_dial(plain, {.name = "a"});
    _dictionary *const file = dictionary_new(), *const written = dictionary_new();
    dictionary_appenddictionary(file, "parameterbanks"_sym, param_banks_todictionary(hub(p)));
    object_method(hub(plain), "restorefromdictionary"_sym, file);
    object_attr_setsym(parameter(same), "parameter_longname"_sym, "b"_sym);
    object_method(hub(plain), "appendtodictionary"_sym, written);
    const std::string text = json(written);
    // The places beside it are part of the search, so "b" must stand in the second place and not
    // just somewhere in the file.
    EXPECT_NE(text.find(R"("-","b","-")"), std::string::npos) << text;
    for (_dictionary* d : {file, written})
        object_free(d);
}

TEST_F(Banks, KeepThePlacesOfParametersThatComeBack) {
    dial* const owner = new_dial(p, {.name = "a", .id = "mine"});
    new_dial(p, {.name = "b"});
    make(0, "one", {symbol_atom("a"), symbol_atom("b")});
    void* const x = jpatcher_get_controller(p);
    const std::string before = banks();
    atom deleted;
    atom_setobj(&deleted, owner);
    jpatchercontroller_removeobjects(x, 1, &deleted);
    // Gathering while the parameter is away makes the hub drop it from its list, which must not
    // cost it its place in the bank for good.
    param_hub_gatherandswap(hub(p)); // as the host asks for them
    ASSERT_EQ(names(p), "b");
    ((jpatchercontroller*)x)->endtime = -1000;
    // A second step on top of the removal, made while "a" is missing. Undoing both must bring back
    // the bank's old name and the place of "a".
    std::vector<atom> atoms{symbol_atom(""), long_atom(0), symbol_atom("named")};
    object_method_typed(x, "parameterbanks_editbank"_sym, (long)atoms.size(), atoms.data(),
                        nullptr);
    jpatchercontroller_undo(x);
    jpatchercontroller_undo(x);
    EXPECT_EQ(banks(), before);
}

TEST_F(Banks, AreEditedInStepsAndSaved) {
    new_dial(p, {.name = "a"});
    make(0, "one");
    make(3, "three");
    void* const x = jpatcher_get_controller(p);
    // The edits build on each other, as each is left redone before the next begins.
    const struct {
        const char* message;
        std::vector<atom> atoms;
    } edits[] = {
        {"parameterbanks_newbank", {long_atom(-1), symbol_atom("last"), symbol_atom("a")}},
        {"parameterbanks_newbank", {long_atom(1), symbol_atom("one more")}},
        {"parameterbanks_newbank", {long_atom(9), symbol_atom("far")}},
        {"parameterbanks_editbank", {long_atom(1), symbol_atom("named"), symbol_atom("a")}},
        {"parameterbanks_deletebank", {long_atom(1)}},
        {"parameterbanks_deletebank", {long_atom(3)}},
        {"parameterbanks_deletebank", {long_atom(3)}}, // before a gap
        {"parameterbanks_newbank", {long_atom(4), symbol_atom("in a gap")}},
        {"parameterbanks_editbank", {long_atom(5), symbol_atom("edited gap")}},
    };
    for (const auto& edit : edits) {
        SCOPED_TRACE(&edit - edits);
        std::vector<atom> atoms = edit.atoms;
        atoms.insert(atoms.begin(), symbol_atom("")); // nobody asks
        const std::string before = banks();
        object_method_typed(x, gensym(edit.message), (long)atoms.size(), atoms.data(), nullptr);
        const std::string after = banks();
        // An edit that changed nothing would make the checks of undo and redo below pass without
        // meaning anything.
        EXPECT_NE(before, after);
        jpatchercontroller_undo(x);
        EXPECT_EQ(banks(), before);
        jpatchercontroller_redo(x);
        EXPECT_EQ(banks(), after);
    }
    // By numbers, as boxes do: an empty name clears a place, and there is no ninth one.
    std::vector<atom> places = {symbol_atom(""),  long_atom(0),     symbol_atom("one"),
                                long_atom(7),     symbol_atom("a"), long_atom(8),
                                symbol_atom("a"), long_atom(-1),    symbol_atom("a")};
    const auto place = [&](long index) { return param_banks_getbanks(hub(p))[0].slots[index]; };
    object_method_typed(x, "parameterbanks_editbank"_sym, (long)places.size(), places.data(),
                        nullptr);
    EXPECT_EQ(place(7), "a"_sym);
    places[4] = symbol_atom("");
    // Passes the first five atoms only: the bank, its name and the one pair that clears place 7.
    object_method_typed(x, "parameterbanks_editbank"_sym, 5, places.data(), nullptr);
    EXPECT_EQ(place(7), "-"_sym);
    const std::string before = banks();
    long count = 0;
    atom* state = nullptr;
    // Gives one atom with a dictionary. Both the dictionary and the array around it are the
    // caller's to free, and setting the state below takes neither over.
    object_attr_getvalueof(hub(p), "parameterbanks_state"_sym, &count, &state);
    ASSERT_EQ(count, 1);
    param_banks_deletebank(hub(p), nullptr, 0);
    object_attr_setvalueof(hub(p), "parameterbanks_state"_sym, 1, state);
    // The text has one colon for each bank, as none of the names contains one, so counting them
    // gives the number of banks before the deletion.
    EXPECT_EQ(param_banks_getbankcount(hub(p)),
              (long)std::count(before.begin(), before.end(), ':'));
    object_free(atom_getobj(state));
    sysmem_freeptr(state);
}

// A number in a file mustn't fill the memory.
TEST_F(Banks, AreReadAsFarAsTheyMayGo) {
    new_dial(p, {.name = "a"});
    // Index 1023 is the highest allowed and makes 1024 banks with the gaps before it. The last
    // text has entries that lack a name, an index or the parameters, or are no dictionary; each is
    // skipped, and no bank is left.
    const std::pair<const char*, long> cases[] = {
        {R"({"x": {"index": 1023, "name": "last", "parameters": ["a", "", 5]}})", 1024},
        {R"({"x": {"index": 1024, "name": "far", "parameters": ["a"]}})", 0},
        {R"({"x": {"index": -1, "name": "before", "parameters": ["a"]}})", 0},
        {R"({"x": {"index": 0, "parameters": ["a"]}, "y": {"name": "b", "parameters": ["a"]},
             "z": {"index": 0, "name": "c"}, "w": 5})",
         0},
    };
    for (const auto& [text, count] : cases) {
        _dictionary* const d = parse(text);
        atom a = object_atom(d);
        // Succeeds even when no entry can be used: bad entries are skipped and aren't an error.
        EXPECT_EQ(object_attr_setvalueof(hub(p), "parameterbanks_state"_sym, 1, &a), 0);
        EXPECT_EQ(param_banks_getbankcount(hub(p)), count) << text;
        if (count) {
            atom names[PARAMETERBANK_SIZE];
            param_banks_getbankparamnames(hub(p), count - 1, PARAMETERBANK_SIZE, names);
            // The empty name and the number 5 leave their places empty, so "a" is the only one in
            // the bank.
            EXPECT_EQ(describe(PARAMETERBANK_SIZE, names), "sa s- s- s- s- s- s- s-");
        }
        object_free(d);
    }
    // The same limit holds for banks made by a call: 1023 is the last number that is accepted.
    EXPECT_EQ(make(1024, "far"), -1);
    EXPECT_EQ(make(1023, "last"), 0);
    EXPECT_EQ(param_banks_getbankcount(hub(p)), 1024);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
