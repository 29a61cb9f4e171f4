/*
 * Checks how messages reach kernel objects, both as typed sends that convert atoms to the declared
 * argument types and as plain sends that pass machine words. The handlers write what they were
 * given into the shared s_received, and posted() hands over the console text gathered since it was
 * last asked, so a test sends something and then compares both. The fixture builds two classes
 * before its first test, keeps them in statics for the later ones, and gives each test fresh
 * objects x and plain. Some later tests build further classes for decorators and super calls.
 */
#include "kernel/object/class.h"
#include "kernel/object/typedmess.h"
#include "tests/support/atoms.h"
#include "tests/support/kernel.h"
#include "zub/attr.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/registry.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

extern "C" void* send_from_c(void* target, symbol* selector);

namespace {

// The object header has to stay the first member, because the kernel is handed probe pointers as
// plain objects. Classes in this file that need no fields of their own use this layout too.
struct probe {
    object ob;
    // Shared storage: the attributes "level", "secret" and "mood" are all declared at this one
    // offset, so setting one changes what the others read.
    long level;
    void* decorator;
};

// Most handlers overwrite this, but probe_notify and the climbing methods append to it, so their
// tests clear it before they send.
std::string s_received;
zubclass* s_plain_class; // knows nothing but what it needs
// Doubles as the mark that the classes exist: SetUp builds them while this is still null.
zubclass* s_class;

void* probe_new() {
    return object_alloc(s_class);
}
// std::to_string prints a double with six decimals, so a long 2 that was converted for f shows up
// as "2.000000".
void* probe_mixed(probe*, long i, double f) {
    s_received = "mixed " + std::to_string(i) + " " + std::to_string(f);
    return nullptr;
}
// The angle brackets make an empty symbol visible: with no arguments at all the text is "optional
// 0 0.000000 <>".
void* probe_optional(probe*, long i, double f, symbol* s) {
    s_received = "optional " + std::to_string(i) + " " + std::to_string(f) + " <" + s->name + ">";
    return nullptr;
}
void* probe_named(probe*, symbol* s) {
    s_received = std::string("named ") + s->name;
    return nullptr;
}
// Gives its argument back, so that the sender can compare the object a name was resolved to with
// the one it bound.
void* probe_other(probe*, void* other) {
    s_received = "other";
    return other;
}
// Receives selectors for which the class has no method. The selector comes first, so "unheard"
// with 4 and a is recorded as "anything unheard l4 sa".
void* probe_anything(probe*, symbol* s, long count, atom* atoms) {
    s_received = "anything " + std::string(s->name) + " " + describe(count, atoms);
    return (void*)count;
}
void* probe_list(probe*, symbol* s, long count, atom* atoms) {
    s_received = std::string(s->name) + " " + describe(count, atoms);
    return nullptr;
}
// Answers through the extra result atom that ATYPE_GIMMEBACK adds, not through its return value.
// It writes there unconditionally, and TypedCallsAnswerWithACode expects a send without a result
// atom to be refused.
void* probe_square(probe*, symbol*, long, atom* atoms, atom* result) {
    *result = long_atom(atoms[0].value.as_long * atoms[0].value.as_long);
    return nullptr;
}
// Reads eight longs however few the sender wrote, so the record also shows what arrives in the
// places that were left out.
void* probe_words(probe* x, long a1, long a2, long a3, long a4, long a5, long a6, long a7,
                  long a8) {
    s_received.clear();
    for (long a : {a1, a2, a3, a4, a5, a6, a7, a8})
        s_received += std::to_string(a) + " ";
    return x;
}
void* probe_wrapped(probe*, long i) {
    s_received = "wrapped " + std::to_string(i);
    return nullptr;
}
void* probe_decorator(probe* x, symbol*) {
    return x->decorator;
}
// Appends rather than overwrites, so a second notification would show as a second bracketed name.
void* probe_notify(probe*, symbol*, symbol* message, void*, void*) {
    s_received += std::string("[") + message->name + "]";
    return nullptr;
}

class Typedmess : public KernelTest {
protected:
    void SetUp() override {
        KernelTest::SetUp();
        if (!s_class)
            make_classes();
        x = (probe*)object_alloc(s_class);
        plain = (probe*)object_alloc(s_plain_class);
        s_received.clear();
        // Called for its effect: it throws away what setting up has posted, so that the test
        // starts with an empty console.
        posted();
    }
    void TearDown() override {
        freeobject(x);
        freeobject(plain);
        KernelTest::TearDown();
    }

    static void make_classes() {
        s_plain_class =
            class_new("plainprobe", (method)probe_new, nullptr, sizeof(probe), nullptr, 0);
        class_addmethod(s_plain_class, (method)probe_words, "words", ATYPE_CANT, 0);
        class_addmethod(s_plain_class, (method)probe_wrapped, "wrapped", ATYPE_CANT, 0);
        // The same name is added twice, first as an untyped method and then as a typed wrapper.
        // Typed sends need the wrapper, since they refuse a method declared ATYPE_CANT.
        class_addtypedwrapper(s_plain_class, (method)probe_wrapped, "wrapped", ATYPE_LONG, 0);
        class_register(gensym("nobox"), s_plain_class);

        s_class = class_new("probe", (method)probe_new, nullptr, sizeof(probe), nullptr, 0);
        class_addmethod(s_class, (method)probe_mixed, "mixed", ATYPE_LONG, ATYPE_FLOAT, 0);
        // The DEF types let arguments be left out. Missing ones arrive as 0, 0.0 and the empty
        // symbol, whereas "mixed" refuses a message that is too short.
        class_addmethod(s_class, (method)probe_optional, "optional", ATYPE_DEFLONG, ATYPE_DEFFLOAT,
                        ATYPE_DEFSYM, 0);
        class_addmethod(s_class, (method)probe_named, "named", ATYPE_SYM, 0);
        class_addmethod(s_class, (method)probe_other, "other", ATYPE_OBJ, 0);
        class_addmethod(s_class, (method)probe_list, "list", ATYPE_GIMME, 0);
        class_addmethod(s_class, (method)probe_square, "square", ATYPE_GIMMEBACK, 0);
        class_addmethod(s_class, (method)probe_words, "words", ATYPE_CANT, 0);
        // The plain class has no such method, which is why an unknown selector is reported there
        // but lands here when it is sent to x.
        class_addmethod(s_class, (method)probe_anything, "anything", ATYPE_GIMME, 0);
        class_addmethod(s_class, (method)probe_notify, "notify", ATYPE_CANT, 0);
        // Named after a class: takes the registered name of an object of that class.
        class_addmethod(s_class, (method)probe_named, "plainprobe", ATYPE_SYM, 0);
        class_addattr(s_class, attr_offset_new("level", gensym("long"), 0, nullptr, nullptr,
                                               offsetof(probe, level)));
        // Same storage as "level", but the flag keeps users from setting it, so a typed send of
        // "secret" ends in probe_anything and leaves the field alone.
        class_addattr(s_class, attr_offset_new("secret", gensym("long"), ATTR_FLAG_USER_NOSET,
                                               nullptr, nullptr, offsetof(probe, level)));
        class_register(gensym("nobox"), s_class);
    }

    probe* x;
    probe* plain;
};

} // namespace

// Each row is one typed send to x with the record and the console text it must leave. A refused
// send leaves the record empty, while surplus arguments are dropped with a complaint and the call
// still happens. Floats are cut towards zero (-3.7 gives -3), 1e300 ends at the lowest long, and
// "#1" counts as 0 where another symbol is refused.
TEST_F(Typedmess, ConvertsAtomsToTheDeclaredTypes) {
    const struct {
        const char* selector;
        std::vector<atom> atoms;
        const char* received;
        const char* posted;
    } cases[] = {
        {"mixed", {float_atom(3.7), long_atom(2)}, "mixed 3 2.000000", ""},
        {"mixed", {float_atom(-3.7), float_atom(.5)}, "mixed -3 0.500000", ""},
        {"mixed", {float_atom(1e300), long_atom(0)}, "mixed -9223372036854775808 0.000000", ""},
        {"mixed", {symbol_atom("#1"), symbol_atom("#2")}, "mixed 0 0.000000", ""},
        {"mixed", {symbol_atom("no"), long_atom(2)}, "", "bad arguments for message \"mixed\""},
        {"mixed", {long_atom(1)}, "", "missing arguments for message \"mixed\""},
        {"mixed",
         {long_atom(1), long_atom(2), long_atom(3)},
         "mixed 1 2.000000",
         "probe: extra arguments for message \"mixed\""},
        {"optional", {}, "optional 0 0.000000 <>", ""},
        {"optional", {long_atom(4)}, "optional 4 0.000000 <>", ""},
        {"named", {long_atom(4)}, "", "bad arguments for message \"named\""},
        {"named", {}, "", "missing arguments for message \"named\""},
        {"other",
         {symbol_atom("unbound-name")},
         "",
         "unbound-name: no such object\nbad arguments for message \"other\""},
        {"words",
         {long_atom(4)},
         "",
         "unknown message argument type\nbad arguments for message \"words\""},
        {"unheard", {long_atom(4), symbol_atom("a")}, "anything unheard l4 sa", ""},
    };
    // Copies each row, because cases is const and data() of the copy gives atoms that may be
    // written to.
    for (auto c : cases) {
        SCOPED_TRACE(std::string(c.selector) + " " + describe(c.atoms));
        s_received.clear();
        typedmess(x, gensym(c.selector), (short)c.atoms.size(), c.atoms.data());
        EXPECT_EQ(s_received, c.received);
        EXPECT_EQ(posted(), c.posted);
    }
}

TEST_F(Typedmess, FindsObjectArgumentsByTheNameTheyAreBoundTo) {
    gensym("bound-probe")->thing = plain;
    atom name = symbol_atom("bound-probe");
    EXPECT_EQ(typedmess(x, gensym("other"), 1, &name), plain);

    // A zeroed header belongs to no class, so the name is bound to something that has to be
    // recognised as no live object.
    object corpse = {};
    gensym("bound-probe")->thing = &corpse;
    EXPECT_EQ(typedmess(x, gensym("other"), 1, &name), nullptr);
    EXPECT_EQ(posted(), "bound-probe: garbage object\nbad arguments for message \"other\"");
    // The symbol outlives this test and corpse does not, so the binding must go before the
    // function returns.
    gensym("bound-probe")->thing = nullptr;
}

// The lookups differ in what they give back and in whether they complain. For an unknown name
// getfn posts and returns nullfn, zgetfn quietly returns null, and egetfn quietly returns nullfn.
TEST_F(Typedmess, ReportsOnceWhatNothingAnswers) {
    EXPECT_EQ(typedmess(plain, gensym("unheard"), 0, nullptr), nullptr);
    EXPECT_EQ(posted(), "doesn't understand \"unheard\"");
    EXPECT_EQ(getfn(plain, gensym("unheard")), (method)nullfn);
    EXPECT_EQ(posted(), "doesn't understand \"unheard\"");
    EXPECT_EQ(zgetfn(plain, gensym("unheard")), nullptr);
    EXPECT_EQ(egetfn(plain, gensym("unheard")), (method)nullfn);
    EXPECT_EQ(posted(), "");

    object corpse = {};
    EXPECT_EQ(typedmess(&corpse, gensym("x"), 0, nullptr), nullptr);
    EXPECT_EQ(typedmess(nullptr, gensym("x"), 0, nullptr), nullptr);
    // With no object at all zgetfn gives nullfn instead of null, and it does post, unlike its
    // answer for a mere unknown name above.
    EXPECT_EQ(zgetfn(nullptr, gensym("x")), (method)nullfn);
    EXPECT_EQ(object_method(nullptr, gensym("x")), nullptr);
    EXPECT_EQ(object_method(plain, nullptr), nullptr);
    EXPECT_EQ(posted(), "typedmess: x: corrupt object\ntypedmess: x: corrupt object\n"
                        "zgetfn (x): corrupt object\nmethod x called on invalid object\n"
                        "trying to call NULL method");
}

TEST_F(Typedmess, ReachesUntypedMethodsThroughTheirTypedWrapper) {
    // The wrapper declares a long, so 5.5 has to arrive as 5.
    atom value = float_atom(5.5);
    typedmess(plain, gensym("wrapped"), 1, &value);
    EXPECT_EQ(s_received, "wrapped 5");
}

TEST_F(Typedmess, RefusesListsThatACountOf16BitsCannotHold) {
    // Holds enough atoms for the largest list that is accepted. The count 70000 claims more than
    // there are, so it must be refused before the atoms are read.
    std::vector<atom> atoms(40000, long_atom(1));
    // Cut to 16 bits, 40000 would become -25536 and 70000 would become 4464, which looks like a
    // valid count. The negative one is wrong from the start.
    for (long count : {40000L, 70000L, -5L}) {
        EXPECT_EQ(object_method_typed(x, gensym("list"), count, atoms.data(), nullptr), -1);
        EXPECT_NE(posted(), "");
    }
    // Here the cast itself wraps: 40000 arrives as -25536, and probe_anything must not be called
    // with it.
    typedmess(x, gensym("unheard"), (short)atoms.size(), atoms.data());
    EXPECT_NE(posted(), "");
    EXPECT_EQ(s_received, "");
    EXPECT_EQ(object_method_typed(x, gensym("list"), 32767, atoms.data(), nullptr), 0);
    // The record is "list" followed by " l1" for each atom, hence 4 characters plus 3 for each of
    // the 32767.
    EXPECT_EQ(s_received.size(), 4 + 3 * 32767u);
}

TEST_F(Typedmess, TypedCallsAnswerWithACode) {
    // Starts as 7, so that the 9 expected below can only come from the call.
    atom result = long_atom(7);
    atom three = long_atom(3);
    EXPECT_EQ(object_method_typed(x, gensym("square"), 1, &three, &result), 0);
    EXPECT_EQ(result.value.as_long, 9);
    EXPECT_EQ(object_method_typed(x, gensym("square"), 1, &three, nullptr), -1);
    // "words" cannot be called with types. The failure also resets the result to ATYPE_NOTHING, so
    // the 9 of the earlier call does not linger.
    EXPECT_EQ(object_method_typed(x, gensym("words"), 1, &three, &result), -1);
    EXPECT_EQ(result.type, ATYPE_NOTHING);
    EXPECT_EQ(object_method_typed(x, nullptr, 0, nullptr, nullptr), -1);

    // Without a selector the first atom decides. A symbol there is taken as the selector and the
    // rest as its arguments; a number makes the whole array a "list", as the second call shows.
    atom message[] = {symbol_atom("named"), symbol_atom("pipe")};
    EXPECT_EQ(object_method_typed(x, nullptr, 2, message, nullptr), 0);
    EXPECT_EQ(s_received, "named pipe");
    message[0] = long_atom(1);
    EXPECT_EQ(object_method_typed(x, nullptr, 2, message, nullptr), 0);
    EXPECT_EQ(s_received, "list l1 spipe");
}

TEST_F(Typedmess, PlainCallsPassEightWholeWords) {
    // An int and a char are narrower than a word and have to be widened with their sign: -1 must
    // not arrive as 4294967295. The five places not given must be 0.
    const int minus = -1;
    EXPECT_EQ(object_method(x, gensym("words"), minus, (char)2, 3L), x);
    EXPECT_EQ(s_received, "-1 2 3 0 0 0 0 0 ");
    EXPECT_EQ(send_from_c(x, gensym("words")), x);
    EXPECT_EQ(s_received, "-1 2 3 0 0 0 0 0 ");
    object_method(x, gensym("words"), 1, 2, 3, 4, 5, 6, 7, 8);
    EXPECT_EQ(s_received, "1 2 3 4 5 6 7 8 ");
}

TEST_F(Typedmess, AttributeNamesReadAndSet) {
    object_attach_byptr_register(x, x, gensym("nobox")); // hears itself
    // Cleared after the attachment, so that the record holds just what setting the attribute
    // brings about.
    s_received.clear();
    atom five = long_atom(5);
    object_method(x, gensym("level"), 1, &five);
    EXPECT_EQ(x->level, 5);
    EXPECT_EQ(s_received, "[attr_modified]");
    long count = 0;
    atom* atoms = nullptr;
    // Atoms goes in as null, so the getter allocates the array, and the caller has to free it.
    object_method(x, gensym("getlevel"), &count, &atoms);
    ASSERT_EQ(count, 1);
    EXPECT_EQ(atoms[0].value.as_long, 5);
    sysmem_freeptr(atoms);
    // Unchanged, since reading an attribute notifies nobody.
    EXPECT_EQ(s_received, "[attr_modified]");

    five = long_atom(6);
    typedmess(x, gensym("level"), 1, &five);
    EXPECT_EQ(x->level, 6);
    // The user may not set this one: it is an unknown message.
    typedmess(x, gensym("secret"), 1, &five);
    EXPECT_EQ(s_received, "anything secret l6");
    // Undone before TearDown frees x, so that x is not still attached to itself by then.
    object_detach_byptr(x, x);
}

TEST_F(Typedmess, ObjectNamesReachTheMethodNamedAfterTheirClass) {
    object_register(gensym("nobox"), gensym("piano"), plain);
    // The name spells out a registered object: "nobox" is the namespace and "piano" the name. As
    // the object is of class "plainprobe", x's method of that name is called with the symbol
    // piano.
    symbol* single = gensym("obj:nobox:piano");
    typedmess(x, single, 0, nullptr);
    EXPECT_EQ(s_received, "named piano");
    // Without a registered object it is a message like any other.
    typedmess(x, gensym("obj:nobox:nobody"), 0, nullptr);
    EXPECT_EQ(s_received, "anything obj:nobox:nobody ");
}

TEST_F(Typedmess, DecoratorsAnswerForAnObject) {
    // This class has no "words" of its own. A send to it goes to whatever probe_decorator returns,
    // and the lookups below must lead to that same object.
    zubclass* c = class_new("decorated", nullptr, nullptr, sizeof(probe), nullptr, 0);
    class_addmethod(c, (method)probe_decorator, "decorator", ATYPE_CANT, 0);
    auto front = (probe*)object_alloc(c);
    EXPECT_EQ(object_method(front, gensym("words"), 1), nullptr); // nobody behind it yet
    front->decorator = x;
    EXPECT_EQ(object_method(front, gensym("words"), 1), x);
    EXPECT_EQ(object_getmethod(front, gensym("words")), (method)probe_words);
    EXPECT_EQ(object_method_direct_getmethod(front, gensym("words")), (method)probe_words);
    EXPECT_EQ(object_method_direct_getobject(front, gensym("words")), x);
    EXPECT_EQ(object_method_direct_getobject(x, gensym("words")), x);
    long count = 0;
    atom* value = nullptr;
    EXPECT_EQ(object_getvalueof_ext(front, &count, &value, nullptr), 0);
    ASSERT_EQ(count, 1);
    // The value is that of x behind the decorator; the front itself would have named its class
    // "decorated".
    EXPECT_STREQ(value[0].value.as_sym->name, "object (probe)");
    sysmem_freeptr(value);
    // Frees just the front: x belongs to the fixture, which frees it in TearDown.
    freeobject(front);
}

TEST_F(Typedmess, EveryObjectHasAValue) {
    long count = 0;
    atom* atoms = nullptr;
    EXPECT_EQ(object_getvalueof(plain, &count, &atoms), 0);
    ASSERT_EQ(count, 1);
    EXPECT_STREQ(atoms[0].value.as_sym->name, "object (plainprobe)");
    sysmem_freeptr(atoms);
    EXPECT_EQ(object_getvalueof(plain, nullptr, &atoms), KERR_INVALID_PTR);
}

TEST_F(Typedmess, SuperCallsOfSeveralThreadsKeepTheirOwnPlace) {
    // Static, so that the lambdas can use it without a capture; one that captured could not become
    // the plain function pointer a method needs.
    static symbol* selector = gensym("descend");
    // Each level answers its number, counted from the top.
    static auto top = [](probe*) -> void* { return (void*)1; };
    // Adds one to what the level above answers, so the lowest of the four classes yields 1 + 1 + 1
    // + 1 = 4. A thread that lost its place on the way would return another number or fail to end.
    static auto below = [](probe* x) -> void* {
        return (void*)((long)object_super_method(x, selector) + 1);
    };
    zubclass* c = nullptr;
    for (int i = 0; i < 4; ++i) {
        zubclass* above = c;
        c = class_new(("diver" + std::to_string(i)).c_str(), nullptr, nullptr, sizeof(probe),
                      nullptr, 0);
        if (above)
            class_subclass(above, c);
        class_addmethod(c, i ? (method)(void* (*)(probe*))below : (method)(void* (*)(probe*))top,
                        "descend", ATYPE_CANT, 0);
        class_register(gensym("nobox"), c);
    }
    for (int round = 0; round < 50;
         ++round) { // the first calls on each object are the delicate ones
        // A fresh object each round lets the four threads race for its first calls again.
        auto diver = (probe*)object_alloc(c);
        std::atomic<int> wrong = 0;
        std::vector<std::thread> running;
        for (int t = 0; t < 4; ++t)
            running.emplace_back([&] {
                for (int i = 0; i < 20; ++i)
                    wrong += object_method(diver, selector) != (void*)4;
            });
        // The threads use wrong and diver by reference, so they must have ended before the count
        // is read and the object freed.
        for (auto& each : running)
            each.join();
        EXPECT_EQ(wrong, 0);
        freeobject(diver);
    }
}

TEST_F(Typedmess, SuperCallsClimbOneClassAtATime) {
    // Each level adds its name, then calls the level above.
    static symbol* selector = gensym("climb");
    static auto top = [](probe*) -> void* {
        s_received += "top";
        return (void*)1;
    };
    // A super call is given only the object, whose class stays that of the lowest level. If it
    // started from that class each time, it would reach this function again and never get to the
    // top.
    static auto middle = [](probe* x) -> void* {
        s_received += "middle ";
        return object_super_method(x, selector);
    };
    static auto bottom = [](probe* x) -> void* {
        s_received += "bottom ";
        return object_super_method(x, selector);
    };
    zubclass* classes[3];
    void* (*functions[])(probe*) = {top, middle, bottom};
    for (int i = 0; i < 3; ++i) {
        const std::string name = "climber" + std::to_string(i);
        classes[i] = class_new(name.c_str(), nullptr, nullptr, sizeof(probe), nullptr, 0);
        if (i)
            class_subclass(classes[i - 1], classes[i]);
        class_addmethod(classes[i], (method)functions[i], "climb", ATYPE_CANT, 0);
        class_register(gensym("nobox"), classes[i]);
    }
    auto climber = (probe*)object_alloc(classes[2]);
    // Sent twice, because the place reached by the first climb must be forgotten once it is over.
    for (int i = 0; i < 2; ++i) {
        s_received.clear();
        EXPECT_EQ(object_method(climber, selector), (void*)1);
        EXPECT_EQ(s_received, "bottom middle top");
    }
    object_super_method(climber, gensym("unheard"));
    EXPECT_EQ(posted(), "object_super_method: no super class or method for unheard");
    object_this_method(climber, gensym("unheard"));
    EXPECT_EQ(posted(), "object_this_method: no method for unheard");
    freeobject(climber);
}

TEST_F(Typedmess, AttributesMayBeSetByCallingAMethod) {
    // The setter does no storing itself: it passes the atoms to a method object kept in the
    // attribute's own "typedfun", which is absent at first and leads to the complaint below.
    void* attribute = attr_offset_new("mood", gensym("long"), 0, nullptr, (method)attr_typedfun_set,
                                      offsetof(probe, level));
    object_addattr(x, attribute);
    atom two[] = {long_atom(2), long_atom(3)};
    object_attr_setvalueof(x, gensym("mood"), 2, two);
    EXPECT_EQ(posted(), "attr_typedfun_set: no method object");

    // An attribute is an object too and can bear attributes of its own.
    object_addattr(attribute, attribute_new("typedfun", gensym("object"), 0, nullptr, nullptr));
    // Bundles the function with its argument types, so the atoms 2 and 3 reach probe_mixed as the
    // long 2 and the double 3.0.
    void* holder = method_object_new((method)probe_mixed, "mixed", ATYPE_LONG, ATYPE_FLOAT, 0);
    object_attr_setobj(attribute, gensym("typedfun"), holder);
    object_attr_setvalueof(x, gensym("mood"), 2, two);
    EXPECT_EQ(s_received, "mixed 2 3.000000");
    freeobject(holder);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
