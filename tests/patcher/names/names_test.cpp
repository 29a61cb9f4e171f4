// Boxes found by name and by path.
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/patcher.h"
#include "tests/patcher/support/patcher.h"
#include "zub/class.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <functional>
#include <random>
#include <set>
#include <string>
#include <vector>

using Names = PatcherTest;

// A missing box gets a text too, so a comparison with an expected name fails with a readable
// message instead of dereferencing null.
static std::string name_of(const _jbox* box) {
    return box ? box->varname->name : "(none)";
}

// Ids tell boxes apart where several patchers hold a box of the same name.
static std::string id_of(const _jbox* box) {
    return box ? box->id->name : "(none)";
}

TEST_F(Names, AreMadeUnique) {
    _jpatcher* p = new_patcher();
    _jbox *a = new_box(p), *b = new_box(p), *c = new_box(p);
    // The order matters: a takes the bare name, b then finds it held and gets [1], and c finds
    // both held and gets [2].
    for (_jbox* box : {a, b, c})
        jbox_setname(box, "osc"_sym);
    EXPECT_EQ(name_of(a) + " " + name_of(b) + " " + name_of(c), "osc osc[1] osc[2]");
    jbox_setname(b, "osc"_sym); // it has its number already
    EXPECT_EQ(name_of(b), "osc[1]");
    // The number asked for is not kept. osc[1] belongs to b and osc[2] to c, so counting from 1 on
    // the stem osc ends at 3. The bare name that a gives up must then lead nowhere.
    jbox_setname(a, "osc[1]"_sym); // one more of the same stem
    EXPECT_EQ(name_of(a), "osc[3]");
    EXPECT_EQ(jpatcher_getnamedbox(p, "osc"_sym), nullptr);
    // Taking a name away must also remove it from the patcher's lookup, not just from the box.
    jbox_setname(c, ps_);
    EXPECT_EQ(jpatcher_getnamedbox(p, "osc[2]"_sym), nullptr);
    // Unlike jbox_setname, which counts on from the stem, a number is put after the whole name
    // here: osc[1] is held by b and becomes osc[1][1].
    EXPECT_STREQ(jpatcher_uniqueboxname(p, "osc[1]"_sym)->name, "osc[1][1]");
    EXPECT_STREQ(jpatcher_uniqueboxname(p, "new"_sym)->name, "new");

    long count;
    symbol** names;
    ASSERT_EQ(jpatcher_getboxnames(p, &count, &names), 0);
    // A set, because the order of the names is not part of what is promised. The unnamed c adds no
    // entry.
    std::set<std::string> all;
    for (long i = 0; i < count; ++i)
        all.insert(names[i]->name);
    // The array belongs to the caller, while the symbols in it do not.
    sysmem_freeptr(names);
    EXPECT_EQ(all, (std::set<std::string>{"osc[1]", "osc[3]"}));
}

// What callers' variables held before is neither an answer nor written to.
TEST_F(Names, ReplaceWhatVariablesHeld) {
    // One patcher with a named box and one without any; the loop adds a null patcher as a third
    // case.
    _jpatcher *const p = new_patcher(), *const empty = new_patcher();
    new_box(p, R"({"varname": "osc"})");
    // Stands for leftovers in a caller's variable: a valid array that must be neither returned nor
    // changed.
    symbol* old[] = {"old"_sym, "old"_sym};
    for (_jpatcher* const each : {p, empty, (_jpatcher*)nullptr}) {
        long count = 2;
        symbol** names = old;
        jpatcher_getboxnames(each, &count, &names);
        // The comparison gives the count itself: 1 for p, which has one named box, and 0 for the
        // empty and the null patcher.
        EXPECT_EQ(count, each == p);
        // Has to stop the test, since names is freed below and old lies on the stack.
        ASSERT_NE(names, old);
        EXPECT_TRUE(!count || names[0] == "osc"_sym);
        if (names)
            sysmem_freeptr(names);
    }
    EXPECT_EQ(old[0], "old"_sym);

    _pt offset{5, 6};
    jpatcher_getoffset(nullptr, &offset);
    EXPECT_TRUE(!offset.x && !offset.y);

    // The first part names no box, so the whole path must fail although p does have a box called
    // osc.
    symbol* const nowhere = "none::osc"_sym;
    // Components come without a count, so the null pointer marks their end.
    symbol* components[] = {"none"_sym, "osc"_sym, nullptr};
    using Lookup = std::function<void(_jpatcher*, void**)>;
    // Wraps functions with different result types in one signature, so that a single loop can give
    // them the same stale pointer. The casts are there just for that.
    const std::pair<const char*, Lookup> lookups[] = {
        {"a name's instance",
         [&](_jpatcher* x, void** result) { jpatcher_getnamedbox_ex(x, nowhere, result); }},
        {"an id's instance",
         [&](_jpatcher* x, void** result) { jpatcher_getboxfromid_ex(x, nowhere, result); }},
        {"components",
         [](_jpatcher*, void** result) { jpatcher_namepath_symarray_new(ps_, (symbol***)result); }},
        {"the attribute of components",
         [&](_jpatcher* x, void** result) {
             jpatcher_resolvebox_symarray_ex(x, components, (symbol**)result, nullptr);
         }},
        {"the holder of components",
         [&](_jpatcher* x, void** result) {
             jpatcher_resolvebox_symarray_ex(x, components, nullptr, result);
         }},
        {"the attribute of a path",
         [&](_jpatcher* x, void** result) {
             jpatcher_resolvebox_ex(x, nowhere, (symbol**)result, nullptr);
         }},
        {"the holder of a path",
         [&](_jpatcher* x, void** result) { jpatcher_resolvebox_ex(x, ps_, nullptr, result); }},
        {"an object's attribute",
         [&](_jpatcher* x, void** result) { jpatcher_resolveobj(x, nowhere, (symbol**)result); }},
        {"new boxes",
         [](_jpatcher* x, void** result) {
             // Starts at 2 so that a count left untouched is noticed.
             long count = 2;
             jpatcher_getnewobjects(x, &count, (atom**)result);
             EXPECT_EQ(count, 0);
         }},
    };
    for (const auto& [what, look_up] : lookups)
        for (_jpatcher* const each : {p, (_jpatcher*)nullptr}) {
            // A pointer that is not null: a function that returns early without writing its result
            // fails the check.
            void* result = old;
            look_up(each, &result);
            EXPECT_EQ(result, nullptr) << what << (each ? "" : " without a patcher");
        }
}

// However many boxes there are, and whatever they were called before.
TEST_F(Names, GetTheFirstNumberThatIsFree) {
    _jpatcher* p = new_patcher();
    std::vector<_jbox*> boxes;
    for (int i = 0; i < 40; ++i)
        boxes.push_back(new_box(p));
    // Searches the boxes' own names one by one, so the expected name does not depend on the
    // patcher's lookup that is being tested.
    const auto holder = [&](const std::string& name) -> _jbox* {
        const auto found = std::find_if(boxes.begin(), boxes.end(),
                                        [&](const _jbox* each) { return name_of(each) == name; });
        return found == boxes.end() ? nullptr : *found;
    };
    // The fixed seed makes each run take the same steps, so the step number in a failure can be
    // found again.
    std::minstd_rand random(9);
    for (int i = 0; i < 3000; ++i) {
        _jbox* const box = boxes[random() % boxes.size()];
        // The third stem ends in brackets without a number in them, which must not be mistaken for
        // a count.
        const char* const stems[] = {"osc", "lfo", "osc[a]"};
        const std::string stem = stems[random() % 3];
        // Zero means that no number is asked for. Half of the draws give it outright, and one in
        // twenty of the others does too.
        const long number = random() % 2 ? 0 : (long)(random() % 20);
        const std::string asked = number ? stem + "[" + std::to_string(number) + "]" : stem;
        std::string expected = asked;
        // Asking for osc[a] while it is taken counts on from osc, giving osc[1] if that is free.
        // Asking for osc[a][3] counts from osc[a], since there the last brackets hold a number.
        const std::string counted = number || stem != "osc[a]" ? stem : "osc";
        // Counting starts at 1 whatever number was asked for, and also stops at a name the box
        // itself holds. If another box has osc[7] and osc[1] is free, asking for osc[7] gives
        // osc[1]. This has to run before the box is renamed, because holder reads the current
        // names.
        for (int n = 1; holder(expected) && holder(expected) != box; ++n)
            expected = counted + "[" + std::to_string(n) + "]";
        // Now and then a box loses its name, which opens gaps in the numbers that later steps must
        // fill.
        if (random() % 10 == 0)
            jbox_setname(box, ps_);
        else if (jbox_setname(box, gensym(asked.c_str())); name_of(box) != expected)
            FAIL() << asked << " gave " << name_of(box) << " for " << expected << ", step " << i;
    }
}

TEST_F(Names, KeepTheirNumbersHoweverLong) {
    _jpatcher* p = new_patcher();
    _jbox *a = new_box(p), *b = new_box(p);
    // The number goes at the very end, so a name cut short on the way would lose it and collide
    // with the first.
    symbol* const longest = gensym(std::string(40000, 'y').c_str());
    jbox_setname(a, longest);
    EXPECT_TRUE(std::string(jpatcher_uniqueboxname(p, longest)->name).ends_with("y[1]"));
    // Asking for a unique name reserves nothing, so b still gets the number 1 that was just
    // proposed.
    jbox_setname(b, longest);
    EXPECT_TRUE(name_of(b).ends_with("y[1]"));
}

// A name that stayed behind would lead to a box that is gone.
TEST_F(Names, ChangeWithMessagesFromOtherThreads) {
    _jpatcher* p = new_patcher();
    _jbox* box = new_box(p, R"({"varname": "osc"})");
    // The attribute is set away from the main thread, so the names are checked after the queue has
    // run.
    elsewhere([&] { object_attr_setsym(box, "varname"_sym, "lfo"_sym); });
    sched_dequeue();
    EXPECT_EQ(jpatcher_getnamedbox(p, "osc"_sym), nullptr);
    EXPECT_EQ(jpatcher_getnamedbox(p, "lfo"_sym), box);
    // Freeing the box must take out the new name, not the one it was created with.
    object_free(box);
    EXPECT_EQ(jpatcher_getnamedbox(p, "lfo"_sym), nullptr);
}

TEST_F(Names, LeadThroughPatchers) {
    _jpatcher* top = new_patcher();
    // Both inner patchers sit in boxes with the id obj-1, which is unique just within the patcher
    // around it. The boxes called osc differ in id, so the id found tells which patcher a path led
    // to.
    _jpatcher* inner = new_subpatcher(top, "{}", R"({"varname": "sub", "id": "obj-1"})");
    _jpatcher* deepest = new_subpatcher(inner, "{}", R"({"varname": "deep", "id": "obj-1"})");
    new_box(top, R"({"varname": "osc", "id": "top"})");
    new_box(inner, R"({"varname": "osc", "id": "inner"})");
    new_box(deepest, R"({"varname": "osc", "id": "deepest"})");
    new_box(inner, R"({"varname": "a.2", "id": "dotted"})");
    // Runs of colons count as one separator, and parent climbs one level, which fails at the top.
    // A path cannot go through osc, which holds no patcher. The literal name a.2 is found as it
    // stands, whereas osc.2 falls back to the box osc with an instance number; these start at 1,
    // so osc.0 finds nothing. A leading separator asks for a global name, and nowhere is none.
    const struct {
        _jpatcher* from;
        const char* path;
        const char* found;
    } cases[] = {
        {top, "osc", "top"},
        {top, "sub::osc", "inner"},
        {top, "sub:osc", "inner"},
        {top, "sub::::osc", "inner"},
        {top, "sub::deep::osc", "deepest"},
        {deepest, "parent::osc", "inner"},
        {deepest, "parent::parent::osc", "top"},
        {top, "parent::osc", "(none)"},
        {top, "sub::none", "(none)"},
        {top, "osc::osc", "(none)"},
        {inner, "a.2", "dotted"},
        {inner, "osc.2", "inner"}, // no poly~: the box itself
        {inner, "osc.0", "(none)"},
        {inner, "", "(none)"},
        {inner, "::nowhere::osc", "(none)"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(id_of(jpatcher_resolvebox(c.from, gensym(c.path), nullptr)), c.found) << c.path;

    EXPECT_EQ(jpatcher_resolvepatcher(top, "sub::deep"_sym), deepest);
    EXPECT_EQ(jpatcher_resolvepatcher(deepest, "parent::parent"_sym), top);
    // An instance number is accepted for a plain subpatcher as well, and may stand in the middle
    // of a path.
    EXPECT_EQ(jpatcher_resolvepatcher(top, "sub.1::deep"_sym), deepest);
    EXPECT_EQ(jpatcher_resolvepatcher(top, "sub.1::osc"_sym), nullptr); // which is no patcher
    // Box paths go by id instead of name, so the same obj-1 leads first into inner and then into
    // deepest.
    EXPECT_EQ(id_of(jpatcher_resolvebox_boxpath(top, "obj-1::obj-1::deepest"_sym)), "deepest");
    EXPECT_EQ(id_of(jpatcher_resolvebox_boxpath(top, "obj-1::none"_sym)), "(none)");
}

TEST_F(Names, ReachPatchersThatAreKnownEverywhere) {
    _jpatcher *p = new_patcher(), *other = new_patcher();
    // The two patchers are not nested, so the global name is the way from p to other.
    object_attr_setsym(other, "globalpatchername"_sym, "mixer"_sym);
    new_box(other, R"({"varname": "osc", "id": "there"})");
    EXPECT_EQ(id_of(jpatcher_resolvebox(p, "::mixer::osc"_sym, nullptr)), "there");
    EXPECT_EQ(id_of(jpatcher_resolvebox(p, "global::mixer::osc"_sym, nullptr)), "there");
    EXPECT_EQ(jpatcher_resolvepatcher(p, "::mixer"_sym), other);
    // The answer depends on who asks: for p the name is taken, while other already holds it and
    // may keep it.
    EXPECT_STREQ(jpatcher_uniqueglobalpatchername(p, "mixer"_sym)->name, "mixer[1]");
    EXPECT_STREQ(jpatcher_uniqueglobalpatchername(other, "mixer"_sym)->name, "mixer");
}

TEST_F(Names, MayEndWithAnAttribute) {
    _jpatcher* p = new_patcher();
    new_box(p, R"({"varname": "osc", "id": "obj-1"})");
    symbol* attribute;
    void* holder;
    // No box is called hidden, so the last part is taken as an attribute of osc. The box is
    // returned, and holder is the patcher that contains it.
    EXPECT_EQ(id_of(jpatcher_resolvebox_ex(p, "osc::hidden"_sym, &attribute, &holder)), "obj-1");
    EXPECT_EQ(attribute, "hidden"_sym);
    EXPECT_EQ(holder, p);
    // nothing is neither a box nor an attribute. The result is null, and the attribute left from
    // the call before is cleared.
    EXPECT_EQ(jpatcher_resolvebox(p, "osc::nothing"_sym, &attribute), nullptr);
    EXPECT_EQ(attribute, nullptr);
}

// --- Several patchers in one object

namespace {
// Plays an object like poly~ that keeps two patchers behind one box. The header has to come first,
// since the kernel handles a Voices as an object.
struct Voices {
    object header;
    void* patcher; // around it
    _jpatcher* instances[2];
};
} // namespace

// The class is made on the first call and kept in a static, so later calls share it.
static zubclass* voices_class() {
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("poly~", nullptr, nullptr, sizeof(Voices), nullptr, ATYPE_CANT, 0);
        // Indices count from zero here, while names count from one: my.voices.2 reaches
        // instances[1]. Null tells the caller that there is no such instance.
        class_addmethod(
            made,
            (method) + [](Voices* x, long index, void*) -> void* {
                return index >= 0 && index < 2 ? x->instances[index] : nullptr;
            },
            "subpatcher", ATYPE_CANT, 0);
        class_addmethod(
            made, (method) + [](Voices* x) { return x->patcher; }, "parentpatcher", ATYPE_CANT, 0);
        // Gives 1 for the second instance and 0 for anything else.
        class_addmethod(
            made,
            (method) +
                [](Voices* x, void* instance) { return (long)(instance == x->instances[1]); },
            "getindex", ATYPE_CANT, 0);
        return made;
    }();
    return c;
}

TEST_F(Names, LeadIntoEachOfSeveralPatchers) {
    _jpatcher* const p = new_patcher();
    _jbox *const first = new_box(p, R"({"id": "f", "varname": "first"})"),
                 *const holder = new_box(p, R"({"id": "v.x", "varname": "my.voices"})");
    auto* const voices = (Voices*)object_alloc(voices_class());
    voices->patcher = p;
    _jbox* inner[2];
    for (int i = 0; i < 2; ++i) {
        voices->instances[i] = new_patcher();
        // Leads from an instance back to the object around it, which paths with parent need in
        // order to climb out.
        voices->instances[i]->owner = (object*)voices;
        inner[i] = new_box(voices->instances[i], R"({"id": "o", "varname": "osc"})");
    }
    // The box gets voices in place of its own object, which is kept so that it can be put back at
    // the end.
    object* const own = std::exchange(holder->firstin, (object*)voices);
    object_obex_storeflags(voices, "#B"_sym, holder, KFLAG_REF);
    // Turns pointers into words, so that the tables below stay readable and a failure says what
    // was found. A pointer it does not know becomes "something".
    const auto called = [&](const void* x) {
        const std::pair<const void*, const char*> all[] = {{nullptr, "none"},
                                                           {p, "outside"},
                                                           {first, "first"},
                                                           {holder, "holder"},
                                                           {inner[0], "osc 1"},
                                                           {inner[1], "osc 2"},
                                                           {voices->instances[0], "patcher 1"},
                                                           {voices->instances[1], "patcher 2"}};
        for (const auto& [each, name] : all)
            if (each == x)
                return std::string(name);
        return std::string("something");
    };
    // A name of 256 characters is found as it stands, but with .2 after it nothing is found.
    const std::string far = std::string(256, 'x');
    new_box(p, ("{\"id\": \"" + far + "\", \"varname\": \"" + far + "\"}").c_str());
    // The dot in my.voices starts no number and belongs to the name. Without a number the first
    // instance is used. A number past the last, such as 3, still finds the box, with the patcher
    // outside as holder and the first instance as patcher, while 0 and -1 find nothing. A path
    // ending in parent gives a patcher but no box.
    const struct {
        std::string name;
        const char *box, *holder, *patcher;
    } names[] = {
        {"my.voices", "holder", "outside", "patcher 1"},
        {"my.voices.1", "holder", "patcher 1", "patcher 1"},
        {"my.voices.2", "holder", "patcher 2", "patcher 2"},
        {"my.voices.3", "holder", "outside", "patcher 1"},
        {"my.voices.0", "none", "none", "none"},
        {"my.voices.-1", "none", "none", "none"},
        {"my.voices::osc", "osc 1", "patcher 1", "none"},
        {"my.voices.2::osc", "osc 2", "patcher 2", "none"},
        {"my.voices.2::parent", "none", "outside", "outside"},
        {"my.voices.2::parent::first", "first", "outside", "none"},
        {"my.voices.2::nothing", "none", "none", "none"},
        {"first.2", "first", "outside", "none"},
        {far, "something", "outside", "none"},
        {far + ".2", "none", "none", "none"},
    };
    for (const auto& c : names) {
        SCOPED_TRACE(c.name);
        symbol* const name = gensym(c.name.c_str());
        void* in = nullptr;
        EXPECT_EQ(called(jpatcher_resolvebox_ex(p, name, nullptr, &in)), c.box);
        EXPECT_EQ(called(in), c.holder);
        EXPECT_EQ(called(jpatcher_resolvepatcher(p, name)), c.patcher);
    }
    // Ids are stricter than names: v.x.3 finds nothing, where my.voices.3 still finds the box. An
    // instance is reported just for a path that ends in a valid number, so v.x alone gives none.
    const struct {
        const char *path, *box, *instance;
    } paths[] = {
        {"v.x", "holder", "none"},     {"v.x.2", "holder", "patcher 2"},
        {"v.x.3", "none", "none"},     {"v.x::o", "osc 1", "none"},
        {"v.x.2::o", "osc 2", "none"}, {"v.x.3::o", "none", "none"},
        {"v.x.2::q", "none", "none"},
    };
    for (const auto& c : paths) {
        SCOPED_TRACE(c.path);
        EXPECT_EQ(called(jpatcher_resolvebox_boxpath(p, gensym(c.path))), c.box);
        void* instance = nullptr;
        jpatcher_getboxfromid_ex(p, gensym(c.path), &instance);
        EXPECT_EQ(called(instance), c.instance);
    }
    // The number matches what getindex answers, so it counts from zero.
    EXPECT_EQ(jpatcher_get_boxpath(voices->instances[0]), "v.x.0"_sym);
    EXPECT_EQ(jpatcher_get_boxpath(voices->instances[1]), "v.x.1"_sym);
    // The box gets its own object back before voices is freed, so it is not left pointing at freed
    // memory. The instances drop their owner for the same reason.
    holder->firstin = own;
    for (_jpatcher* const each : voices->instances)
        each->owner = nullptr;
    object_free(voices);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
