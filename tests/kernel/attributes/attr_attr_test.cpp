/*
 * Tests attributes that are themselves described by attributes, such as the label or the disabled
 * state of "count", and the commands that a class publishes. Each test builds and registers a
 * class of its own and makes two objects of it: x is changed, and other shows in several tests
 * that the change stayed with x. Further tests cover frozen values, lists of enabled choices,
 * listeners that free the object in the middle of a change, and the replacement of placeholders in
 * atoms.
 */
#include "kernel/attributes/attributes.h"
#include "tests/kernel/attributes/thing.h"
#include "tests/support/atoms.h"
#include "tests/support/kernel.h"
#include "tests/support/listener.h"
#include "zub/atom.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

// Attributes of attributes. Each test has a class of its own, for it may change the class.
class AttributesOfAttributes : public KernelTest {
protected:
    void SetUp() override {
        KernelTest::SetUp();
        // Counts on through all tests of the process, so that no two of them create a class of the
        // same name.
        static int number;
        const std::string name = "test_described" + std::to_string(number++);
        // Instances have the size of a thing, which is what makes the casts below and the offset
        // of its count field valid.
        c = class_new(name.c_str(), (method)object_alloc, nullptr, sizeof(thing), nullptr,
                      ATYPE_CANT, 0);
        class_addattr(c, attr_offset_new("count", gensym("long"), 0, nullptr, nullptr,
                                         offsetof(thing, count)));
        // "grow" has an enabler and "always" has none, which is the difference that the test of
        // commands looks at.
        class_addcommand(c, (method)command, (method)enabler, nullptr, "grow");
        class_addcommand(c, (method)command, nullptr, nullptr, "always");
        ASSERT_EQ(class_attr_addattr_parse(c, "count", "label", gensym("symbol"), 0, "Count"),
                  KERR_NONE);
        class_register(gensym("nobox"), c);
        x = (thing*)object_alloc(c);
        other = (thing*)object_alloc(c);
    }
    void TearDown() override {
        object_free(x);
        object_free(other);
        KernelTest::TearDown();
    }
    // Adds the number of arguments, not their values. The new total goes into the result atom
    // while the return value is a fixed 42, so a test can tell the two ways of answering apart.
    static long command(thing* x, symbol* name, long count, atom* atoms, atom* result) {
        x->count += count;
        *result = long_atom(x->count);
        return 42;
    }
    static long enabler(thing* x, symbol* name) { return x->count < 3; }

    // With only set to 1, a value is found only while the attribute is frozen; with 0 the current
    // value is the fallback. The caller's room for four atoms is passed in, so nothing has to be
    // freed.
    std::string frozen(long only) {
        atom room[4], *atoms = room;
        long n = 4;
        return object_attr_getvalueof_frozen(x, count, only, &n, &atoms) ? "(none)"
                                                                         : describe(n, atoms);
    }

    symbol* count = gensym("count");
    zubclass* c;
    thing *x, *other;
};

// Adding "note" to the attribute of one object first gives that object its own copy of the class's
// attribute. The class and the other object therefore never see the note.
TEST_F(AttributesOfAttributes, BelongToOneObjectWhenAddedToIt) {
    symbol *label = gensym("label"), *note = gensym("note");
    EXPECT_EQ(object_attr_attr_getsym(x, count, label), gensym("Count"));
    EXPECT_EQ(object_attr_addattr_parse(x, "count", "note", gensym("long"), 0, "7"), KERR_NONE);
    EXPECT_EQ(object_attr_attr_getlong(x, count, note), 7);
    void* own = object_attr_get(x, count);
    EXPECT_NE(own, class_attr_get(c, count));
    EXPECT_EQ(class_attr_attr_get(c, count, note), nullptr);
    EXPECT_EQ(object_attr_attr_get(other, count, note), nullptr);

    // The copy knows what the class's attribute knew, works on the same value, and stays.
    EXPECT_EQ(object_attr_attr_getsym(x, count, label), gensym("Count"));
    // The copy has no storage of its own: it still writes to the count field of the object.
    object_attr_setlong(x, count, 5);
    EXPECT_EQ(x->count, 5);
    // Asking again must not make a second copy, or the note and any pointer to the first copy
    // would be lost.
    EXPECT_EQ(object_attr_enforcelocal(x, count), KERR_NONE);
    EXPECT_EQ(object_attr_get(x, count), own);

    // The message comes from object_attr_enforcelocal, as the copy has to exist before anything
    // can be added to it.
    EXPECT_EQ(object_attr_addattr_parse(x, "missing", "note", gensym("long"), 0, "7"),
              KERR_GENERIC);
    EXPECT_EQ(posted(), std::string("object_attr_enforcelocal: could not enforce missing in ") +
                            c->name->name);
}

TEST_F(AttributesOfAttributes, TakeFloatsByFormat) {
    // Takes any owner, for an attribute is an object too and can be asked like one. Read as a
    // single float the value is the first of the three, 0.5; read as an array it has all three.
    const auto check = [](void* owner, const char* name) {
        EXPECT_EQ(object_attr_getfloat(owner, gensym(name)), 0.5);
        double three[3] = {};
        EXPECT_EQ(object_attr_getdouble_array(owner, gensym(name), 3, three), 3);
        EXPECT_EQ(three[2], 2.5);
    };
    // The four format functions are tried in turn: on a class, on an attribute of the class, on an
    // object and on an attribute of the object. A separate class is needed since the attributes
    // are added before it is registered.
    zubclass* open = class_new("test_format", (method)object_alloc, nullptr, sizeof(thing), nullptr,
                               ATYPE_CANT, 0);
    symbol* type = gensym("float64");
    EXPECT_EQ(class_addattr_format(open, "a", type, 0, "fff", 0.5, 1.5, 2.5), KERR_NONE);
    EXPECT_EQ(class_attr_addattr_format(open, "a", "b", type, 0, "fff", 0.5, 1.5, 2.5), KERR_NONE);
    check(class_attr_get(open, gensym("a")), "b");
    class_register(gensym("nobox"), open);
    void* instance = object_alloc(open);
    check(instance, "a");
    EXPECT_EQ(object_addattr_format(instance, "own", type, 0, "fff", 0.5, 1.5, 2.5), KERR_NONE);
    check(instance, "own");
    EXPECT_EQ(object_attr_addattr_format(instance, "own", "b", type, 0, "fff", 0.5, 1.5, 2.5),
              KERR_NONE);
    check(object_attr_get(instance, gensym("own")), "b");
    // TearDown knows only x and other, so this object has to be freed here.
    object_free(instance);
}

// The state can come from an attribute named "disabled" on the object's own copy or from
// object_attr_setdisabled. The second wins: after it is given 0, the answer is 0 although the
// attribute still says 1.
TEST_F(AttributesOfAttributes, RememberWhatIsDisabled) {
    atom one = long_atom(1);
    object_attr_addattr_atoms(x, "count", "disabled", gensym("long"), 0, 1, &one);
    EXPECT_EQ(object_attr_getdisabled(x, count), 1);
    EXPECT_EQ(object_attr_getdisabled(other, count), 0);
    // What the object was told counts more than what the attribute says.
    EXPECT_EQ(object_attr_setdisabled(x, count, 0), KERR_NONE);
    EXPECT_EQ(object_attr_getdisabled(x, count), 0);
    // Any nonzero value counts as disabled and reads back as 1.
    EXPECT_EQ(object_attr_setdisabled(x, count, 5), KERR_NONE);
    EXPECT_EQ(object_attr_getdisabled(x, count), 1);
    EXPECT_EQ(object_attr_setdisabled(x, gensym("missing"), 1), KERR_GENERIC);
}

// Hiding sets an attribute "invisible" on the object's own copy of "count". For the other object,
// which has no such attribute, the same question gives 0.
TEST_F(AttributesOfAttributes, HideOneObjectsAttribute) {
    symbol* invisible = gensym("invisible");
    EXPECT_EQ(object_attr_setinvisible(x, count, 1), KERR_NONE);
    EXPECT_EQ(object_attr_attr_getlong(x, count, invisible), 1);
    EXPECT_EQ(object_attr_attr_getlong(other, count, invisible), 0);
    EXPECT_EQ(object_attr_setinvisible(x, count, 0), KERR_NONE);
    EXPECT_EQ(object_attr_attr_getlong(x, count, invisible), 0);
    EXPECT_EQ(object_attr_setinvisible(x, gensym("missing"), 1), KERR_GENERIC);
}

// Freezing keeps the value of that moment: 3 is still read after the field became 4. Thawing drops
// it, and freezing again takes the then current 4, not the earlier 3.
TEST_F(AttributesOfAttributes, KeepAFrozenValueReadable) {
    x->count = 3;
    // Thawing what isn't frozen is an error.
    EXPECT_EQ(object_attr_freeze(x, count, 0), KERR_GENERIC);
    EXPECT_EQ(frozen(1), "(none)");
    EXPECT_EQ(object_attr_freeze(x, count, 1), KERR_NONE);
    // Written past the attribute on purpose, so the field changes while the frozen value doesn't.
    x->count = 4;
    EXPECT_EQ(frozen(1), "l3");
    EXPECT_EQ(frozen(0), "l3");
    EXPECT_EQ(object_attr_freeze(x, count, 0), KERR_NONE);
    EXPECT_EQ(frozen(0), "l4");
    EXPECT_EQ(frozen(1), "(none)");
    EXPECT_EQ(object_attr_freeze(x, count, 1), KERR_NONE);
    x->count = 5;
    EXPECT_EQ(frozen(1), "l4");
}

// The atom holds only a pointer to the string, so freezing has to copy the text. Otherwise the
// append would show in the frozen value, and after the free it would point to released memory.
TEST_F(AttributesOfAttributes, KeepAFrozenTextThoughItsOwnerChangesOrFreesIt) {
    symbol* const name = gensym("held");
    _string* held = string_new("first");
    atom value;
    atom_setobj(&value, held);
    ASSERT_EQ(object_addattr_atoms(x, "held", gensym("atom"), 0, 1, &value), KERR_NONE);
    const auto frozen_text = [&]() -> std::string {
        atom room, *atoms = &room;
        long n = 1;
        return object_attr_getvalueof_frozen(x, name, 1, &n, &atoms)
                   ? "(none)"
                   : string_getptr((_string*)room.value.as_obj);
    };
    // The second round freezes without thawing first, so "second" has to replace the kept "first".
    for (const char* const text : {"first", "second"}) {
        EXPECT_EQ(object_attr_freeze(x, name, 1), KERR_NONE);
        string_append(held, " and more");
        EXPECT_EQ(frozen_text(), text);
        object_free(held);
        EXPECT_EQ(frozen_text(), text);
        // The attribute must point to a live string again before the next round freezes it. The
        // test owns each of these strings and frees it itself.
        atom_setobj(&value, held = string_new("second"));
        object_attr_setvalueof(x, name, 1, &value);
    }
    object_free(held);
}

// Both functions add an attribute to the object's copy of "count", which sends "attr_added" while
// they are still at work. They have to notice that the object is gone and return an error instead
// of going on with it.
TEST_F(AttributesOfAttributes, SurviveAListenerThatFreesTheObject) {
    Listener listener([](symbol* message, void* sender, void*) {
        if (message == gensym("attr_added"))
            object_free(sender);
    });
    for (const auto change : {object_attr_setinvisible, object_attr_freeze}) {
        // Not x, which TearDown would free a second time.
        void* const victim = object_alloc(c);
        listener.attach(victim);
        EXPECT_EQ(change(victim, count, 1), KERR_GENERIC);
    }
}

TEST_F(AttributesOfAttributes, StoreWhichValuesCanBeChosen) {
    long n = 0;
    atom* atoms = nullptr;
    EXPECT_EQ(object_attr_getenumenabled(x, count, &n, &atoms), KERR_GENERIC);
    for (long round = 1; round < 3; ++round) { // the second list replaces the first
        atom enabled[] = {long_atom(round), long_atom(0)};
        EXPECT_EQ(object_attr_setenumenabled(x, count, 2, enabled), KERR_NONE);
        // A count of 0 and a null pointer ask for a newly allocated array, which the caller frees.
        // The pointer of the round before is already freed and must not be passed in again.
        n = 0;
        atoms = nullptr;
        EXPECT_EQ(object_attr_getenumenabled(x, count, &n, &atoms), KERR_NONE);
        EXPECT_EQ(describe(n, atoms), describe(2, enabled));
        sysmem_freeptr(atoms);
    }
}

// The enabler allows "grow" while count is below 3. Two arguments raise it from 0 to 2, two more
// through the typed message to 4, and from then on the command counts as disabled.
TEST_F(AttributesOfAttributes, PublishCommandsWithEnablers) {
    symbol *grow = gensym("grow"), *always = gensym("always"), *unknown = gensym("unknown");
    atom atoms[] = {long_atom(1), long_atom(1)}, result;
    EXPECT_EQ(object_commandenabled(x, grow), 1);
    EXPECT_EQ(object_handlecommand(x, grow, 2, atoms, &result), 42);
    EXPECT_EQ(describe(1, &result), "l2");
    EXPECT_EQ(object_method_typed(x, grow, 2, atoms, &result), 42); // the message of that name
    EXPECT_EQ(describe(1, &result), "l4");
    EXPECT_EQ(object_commandenabled(x, grow), 0);
    EXPECT_EQ(object_commandenabled(x, always), 0); // nobody says that it is
    // A return of 0 is all that tells of an unknown command here; object_getcommand gives an error
    // instead.
    EXPECT_EQ(object_handlecommand(x, unknown, 0, nullptr, &result), 0);
    method found;
    EXPECT_EQ(object_getcommand(x, unknown, &found), KERR_GENERIC);
    EXPECT_EQ(object_getenabler(x, always, &found), KERR_GENERIC);
}

TEST_F(AttributesOfAttributes, AreSetOnTheObjectByTypedMessagesOnTheClassByOthers) {
    // An attribute of the object's own beside the class's of the same name.
    atom value = long_atom(0);
    // Unlike a copy made by object_attr_enforcelocal, this attribute keeps its value inside
    // itself, so two separate values now go by the name "count".
    object_addattr_atoms(x, "count", gensym("long"), 0, 1, &value);
    value = long_atom(7);
    object_method_typed(x, count, 1, &value, nullptr);
    EXPECT_EQ(x->count, 0);
    EXPECT_EQ(object_attr_getlong(x, count), 7);

    // Attribute arguments go to the class's attribute and write the field, while a read by name
    // still finds the object's own, which stays 7.
    std::vector<atom> arguments = {symbol_atom("@count"), long_atom(8)};
    attr_args_process(x, arguments.size(), arguments.data());
    EXPECT_EQ(x->count, 8);
    EXPECT_EQ(object_attr_getlong(x, count), 7);
}

// Placeholders are replaced in place and numbered from 0 here: with the arguments a and b, "#1"
// becomes b and "#0x" becomes ax. The number 3 is no symbol and stays.
TEST_F(AttributesOfAttributes, ReplacePlaceholdersByThePatchersArguments) {
    std::vector<atom> atoms = {symbol_atom("#1"), long_atom(3), symbol_atom("#0x")};
    // Nothing is stored under "#P" yet, so there is nowhere to take arguments from and the atoms
    // stay as they are.
    EXPECT_EQ(object_replaceargs(x, atoms.size(), atoms.data(), '#', 0), KERR_GENERIC);
    EXPECT_EQ(describe(atoms), "s#1 l3 s#0x");

    object_addattr_parse(other, "arguments", gensym("atom"), 0, "a b");
    object_obex_store(x, gensym("#P"), other);
    EXPECT_EQ(object_replaceargs(x, atoms.size(), atoms.data(), '#', 0), KERR_NONE);
    EXPECT_EQ(describe(atoms), "sb l3 sax");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
