// What the dictionaries of patchers hold besides boxes and cords: colours, places, versions.
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/snippetinfo.h"
#include "tests/patcher/support/patcher.h"
#include "tests/patcher/support/records.h"
#include "tests/support/atoms.h"
#include "tests/support/counted.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/object.h"

#include <utility>
#include <vector>

// Gives a test an empty dictionary that belongs to it and is freed afterwards. Tests that write
// several entries into it rely on their order in the JSON text.
class PatcherDictionary : public PatcherTest {
protected:
    void SetUp() override {
        PatcherTest::SetUp();
        d = dictionary_new();
    }
    void TearDown() override {
        object_free(d);
        PatcherTest::TearDown();
    }
    _dictionary* d = nullptr;
};

TEST_F(PatcherDictionary, HoldsColors) {
    const _jrgba usual{0.1, 0.2, 0.3, 0.4}, set{0.5, 0.25, 0.75, 0.125};
    // Without an entry the usual colour is taken. Three numbers get an alpha of 1, and a single 1
    // gives red 1 and alpha 1 with the rest 0. The case without atoms has to come first, because
    // the others leave an entry in the same dictionary.
    const std::pair<std::vector<atom>, _jrgba> cases[] = {
        {{}, usual},
        {{float_atom(0.5), float_atom(0.25), float_atom(0.75), float_atom(0.125)}, set},
        {{float_atom(0.5), float_atom(0.25), float_atom(0.75)}, {0.5, 0.25, 0.75, 1}},
        {{long_atom(1)}, {1, 0, 0, 1}},
    };
    // The pair is copied, as dictionary_appendatoms takes atoms that aren't const. The result is
    // nonzero just where the usual colour had to be used.
    for (auto [atoms, expected] : cases) {
        if (!atoms.empty())
            dictionary_appendatoms(d, "color"_sym, (long)atoms.size(), atoms.data());
        _jrgba color{};
        EXPECT_EQ(dictionary_getdefjrgba(d, "color"_sym, &color, &usual) != 0, atoms.empty());
        EXPECT_EQ(color.red, expected.red);
        EXPECT_EQ(color.green, expected.green);
        EXPECT_EQ(color.blue, expected.blue);
        EXPECT_EQ(color.alpha, expected.alpha);
    }
    forget_entries(d, {"color"_sym, "nothing"_sym});
    dictionary_appendjrgba(d, "other"_sym, &set);
    EXPECT_EQ(json(d), R"({"other":[0.5,0.25,0.75,0.125]})");
}

TEST_F(PatcherDictionary, HoldsPlacesWithAllTheirNumbers) {
    const _rect set{1, 2, 30, 40};
    const _pt point{5, 6};
    dictionary_appendtrect(d, "rect"_sym, &set);
    dictionary_appendtpt(d, "point"_sym, &point);
    EXPECT_EQ(json(d), R"({"rect":[1.0,2.0,30.0,40.0],"point":[5.0,6.0]})");
    _rect rect{};
    _pt place{};
    EXPECT_EQ(dictionary_gettrect(d, "rect"_sym, &rect), 0);
    // Puts the four numbers into one, so that an exchanged or lost one shows: 1 + 10 * 2 + 100 *
    // 30 + 1000 * 40 is 43021. The point does the same with 5 + 10 * 6.
    EXPECT_EQ(rect.x + 10 * rect.y + 100 * rect.width + 1000 * rect.height, 43021);
    EXPECT_EQ(dictionary_gettpt(d, "point"_sym, &place), 0);
    EXPECT_EQ(place.x + 10 * place.y, 65);
    for (symbol* const each : {"point"_sym, "nothing"_sym}) { // too few
        // A point has two numbers where a rect needs four, and "nothing" has no entry. Both fail
        // and leave the height that was read before, so a caller may set a default first.
        EXPECT_NE(dictionary_gettrect(d, each, &rect), 0);
        EXPECT_EQ(rect.height, 40);
    }
    EXPECT_NE(dictionary_gettpt(d, "nothing"_sym, &place), 0);
    EXPECT_EQ(place.y, 6);
}

TEST_F(PatcherDictionary, SaysWhichVersionMadeIt) {
    const long version = jpatcher_dictionary_version();
    EXPECT_EQ(jpatcher_appendappversiontodictionary(d), 0);
    EXPECT_NE(jpatcher_appendappversiontodictionary(nullptr), 0);
    const std::string text = json(d);
    EXPECT_EQ(text.find(R"({"appversion":{"major":)" + std::to_string(version) + ",\"minor\":"), 0u)
        << text;
    EXPECT_TRUE(text.ends_with(R"(,"architecture":"x64","modernui":1}})")) << text;
    _dictionary* const old = jpatcher_fallback_version();
    EXPECT_EQ(json(old), R"({"major":5,"minor":0,"revision":0,"architecture":"x86"})");
    // What is pasted has one of its own.
    EXPECT_EQ(jpatcher_dictionary_modernui(nullptr), 1);
    EXPECT_EQ(jpatcher_dictionary_modernui(d), 1);
    EXPECT_EQ(jpatcher_dictionary_modernui(old), 0);
    _dictionary* const pasted = parse(R"({"appversion": {"major": 6, "minor": 1}})");
    // While the symbol "#PD" holds a dictionary, its version is the one that counts: major is 6,
    // and modernui is 0 as the entry lacks it. The former value goes back before the dictionary is
    // freed, since the symbol outlives it.
    void* const before = std::exchange("#PD"_sym->thing, (void*)pasted);
    EXPECT_EQ(jpatcher_dictionary_version(), 6);
    EXPECT_EQ(jpatcher_dictionary_modernui(nullptr), 0);
    "#PD"_sym->thing = before;
    object_free(pasted);
    object_free(old);
}

TEST_F(PatcherDictionary, FreesRecordsThatFindNoPlace) {
    const long alive = counted::alive;
    // The records are made after the count was taken. There is no dictionary to hold them, so
    // add_records fails, and it has to free both for the count to be the same again.
    std::vector<atom> records = {object_atom(counted::make()), object_atom(counted::make())};
    EXPECT_FALSE(add_records(nullptr, "styles"_sym, 2, records.data()));
    EXPECT_EQ(counted::alive, alive);
    EXPECT_TRUE(add_record(d, "one"_sym, parse(R"({"a": 1})")));
    EXPECT_EQ(json(d), R"({"one":{"a":1}})");
}

TEST_F(PatcherDictionary, KnowsTheTypeOfItsFile) {
    _jpatcher* const p = new_patcher();
    // Names with a dot give the first letter behind it and then the three characters before it in
    // capitals: "Ab9.x" becomes "xAB9". "box" has a type of its own, and "dsp" without a dot has
    // none.
    const std::pair<const char*, const char*> cases[] = {
        {"box", "JSON"}, {"dsp.fexo", "fDSP"}, {"jit.gen", "gJIT"}, {"Ab9.x", "xAB9"}, {"dsp", ""}};
    symbol* const usual = p->classnamespace;
    for (const auto& [space, type] : cases) {
        p->classnamespace = gensym(space);
        EXPECT_STREQ(jpatcher_getfiletype(p)->name, type) << space;
    }
    EXPECT_EQ(jpatcher_filetype(p), 0x20202020u); // four blanks
    p->classnamespace = usual;
    EXPECT_EQ(jpatcher_filetype(p), 0x4a534f4eu);
    EXPECT_STREQ(jpatcher_getfiletype(nullptr)->name, "");
    // The patcher has the usual namespace, which alone would give "JSON"; what it says about being
    // a snippet comes first.
    _jpatcher* const snippet = new_patcher(R"({"snippetinfo": {"name": "one"}})");
    EXPECT_STREQ(jpatcher_getfiletype(snippet)->name, "mSnp");
}

// Its own texts count before those, which it keeps with all that others have written there.
TEST_F(PatcherDictionary, HoldsWhatASnippetSaysOfItself) {
    const char* const first = R"({"snippetinfo": {"name": "one", "description": "first words",
        "tags": "loud", "more": 5}})";
    _jpatcher* const p = new_patcher(first);
    EXPECT_STREQ(p->description->name, "first words");
    EXPECT_STREQ(p->tags->name, "loud");
    _dictionary* const second =
        parse(R"({"snippetinfo": {"name": "two", "description": "other words"}})");
    // The second record replaces the first one as a whole, so "more" and "tags" aren't written
    // below. The description that the patcher already has stays as it is, though.
    patcher_takesnippetinfo(p, second);
    EXPECT_STREQ(p->description->name, "first words");
    patcher_takesnippetinfo(p, d); // which says nothing
    // What is written comes from the record that was kept: "other words" stands both beside it and
    // in it, though the patcher's own description still reads "first words". The empty dictionary
    // taken before has not erased it.
    patcher_appendsnippetinfo(p, d);
    EXPECT_EQ(json(d), R"({"description":"other words","snippetinfo":{"name":"two",)"
                       R"("description":"other words"}})");
    object_free(second);
    _dictionary* const plain = dictionary_new();
    patcher_appendsnippetinfo(new_patcher(), plain);
    EXPECT_EQ(json(plain), "{}");
    object_free(plain);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
