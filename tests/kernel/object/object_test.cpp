/*
 * Follows objects through their whole life: made by name, filled, cloned, watched by clients and
 * freed. The classes' free and notify functions append to s_calls, so one string shows what ran
 * and in which order; the fixture empties it before each test. Several tests build classes of
 * their own to check construction from typed atoms or a dictionary, through a chain of
 * superclasses, and inside a patcher. Reference counts decide when a free function runs, so
 * retains and frees have to balance exactly.
 */
#include "kernel/object/class.h"
#include "kernel/object/obex.h"
#include "tests/support/kernel.h"
#include "zub/attr.h"
#include "zub/commonsyms.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <string>

namespace {

std::string s_calls; // what the test classes' functions did, in order

// header comes first because the kernel handles a sample as an object. The offset of obex is what
// sample_class declares for the extension.
struct sample {
    object header;
    _hashtab* obex;
    long value;
};

void note_free(void*) {
    s_calls += "free ";
}

void* note_notify(void*, symbol*, symbol* message, void*, void*) {
    s_calls += std::string(message->name) + " ";
    return nullptr;
}

// Declared ahead because sample_class names it as constructor, while it allocates from
// sample_class itself.
void* sample_new(long value);

zubclass* sample_class() {
    // Initialized once, on the first call, so the class is registered a single time however many
    // tests use it.
    static zubclass* const c = [] {
        zubclass* made = class_new("objecttest", (method)sample_new, (method)note_free,
                                   sizeof(sample), nullptr, ATYPE_LONG, 0);
        class_obexoffset_set(made, offsetof(sample, obex));
        class_addmethod(made, (method)object_clone_generic, "object_clone", ATYPE_CANT, 0);
        class_addmethod(made, (method)note_notify, "notify", ATYPE_CANT, 0);
        class_register(nullptr, made);
        return made;
    }();
    return c;
}

void* sample_new(long value) {
    auto* x = (sample*)object_alloc(sample_class());
    x->value = value;
    return x;
}

struct Objects : KernelTest {
    void SetUp() override {
        KernelTest::SetUp();
        s_calls.clear();
        // Registers the class before the first test looks it up by its name.
        sample_class();
    }
};

TEST_F(Objects, AreMadeByNameWithPlainOrTypedArguments) {
    auto* x = (sample*)object_new(nullptr, gensym("objecttest"), 7);
    ASSERT_NE(x, nullptr);
    EXPECT_EQ(x->value, 7);
    atom argument = {ATYPE_FLOAT, {.as_float = 9.5}};
    auto* y = (sample*)object_new_typed(nullptr, gensym("objecttest"), 1, &argument);
    ASSERT_NE(y, nullptr);
    // The constructor takes a long, so the float 9.5 is cut down to 9.
    EXPECT_EQ(y->value, 9);
    EXPECT_EQ(object_new(nullptr, gensym("no such class")), nullptr);
    // The long is required, and without it no object is made.
    EXPECT_EQ(object_new_typed(nullptr, gensym("objecttest"), 0, nullptr), nullptr);
    freeobject(x);
    freeobject(y);
}

TEST_F(Objects, StartWithZerosUnlessTheClassSaysOtherwise) {
    for (int i = 0; i < 20; ++i) { // memory comes back used
        auto* x = (sample*)object_alloc(sample_class());
        EXPECT_EQ(x->value, 0);
        // Leaves a value other than zero behind, so that a reused block which wasn't cleared would
        // show in the next round.
        x->value = -1;
        freeobject(x);
    }
}

TEST_F(Objects, AreFreedOnceAndOnlyWhenNobodyHoldsThem) {
    void* x = sample_new(1);
    // With one extra hold, the first freeobject only drops that hold and the second one really
    // frees.
    object_retain(x);
    freeobject(x);
    EXPECT_EQ(s_calls, "");
    EXPECT_FALSE(object_isnogood(x));
    freeobject(x);
    EXPECT_EQ(s_calls, "free ");

    EXPECT_EQ(object_free(nullptr), KERR_INVALID_PTR);
    // x is already gone, so this must be refused with a posted complaint and must not run the free
    // function again.
    freeobject(x);
    EXPECT_NE(posted().find("bad object"), std::string::npos);
    freeobject(nullptr);
    EXPECT_EQ(posted(), "freeobject: 0: bad object");
    uint64_t foreign[8] = {};
    freeobject(foreign);
    EXPECT_NE(posted().find("bad object"), std::string::npos);
    // The count of running frees has to be back at zero, also after the calls that were refused.
    EXPECT_EQ(within_freeobject(), 0);
}

// By a client that hears of it, and by the free function itself.
TEST_F(Objects, AreFreedOnceThoughSomebodyFreesThemMeanwhile) {
    static zubclass* const eager = [] {
        zubclass* c = class_new(
            "objecttest eager", nullptr,
            (method) +
                [](void* x) {
                    s_calls += "gone ";
                    // Taking and dropping a hold on an object that is being freed must not start
                    // another round of freeing.
                    object_retain(x);
                    object_release(x);
                },
            sizeof(object), nullptr, 0);
        class_addmethod(
            c,
            (method) +
                [](void*, symbol*, symbol* message, void* sender) {
                    s_calls += std::string(message->name) + " ";
                    // The client frees the server from within the server's own notification, which
                    // must not lead to a second run of the free function.
                    freeobject(sender);
                },
            "notify", ATYPE_CANT, 0);
        class_register(nullptr, c);
        return c;
    }();
    void* server =
        object_register(common_sym(nobox), gensym("objecttest server"), object_alloc(eager));
    void* client = object_alloc(eager);
    object_attach_byptr(client, server);
    freeobject(server);
    // The first three words are messages the client heard, and "gone" is the server's free
    // function, which runs once.
    EXPECT_EQ(s_calls, "willfree free willfree gone ");
    s_calls.clear();
    freeobject(client);
    EXPECT_EQ(s_calls, "gone ");
    EXPECT_EQ(posted(), "");
    EXPECT_EQ(within_freeobject(), 0);
}

TEST_F(Objects, TellTheirClientsBeforeTheyGo) {
    void* server = object_register(common_sym(nobox), gensym("objecttest server"), sample_new(1));
    void* client = sample_new(2);
    object_attach_byptr(client, server);
    freeobject(server);
    // One "free" is the message to the client, the other comes from note_free when the server
    // itself goes.
    EXPECT_EQ(s_calls, "willfree free free ");
    EXPECT_EQ(object_mobex_get(client)->server_count, 0);

    // A client that goes first leaves nothing behind.
    server = object_register(common_sym(nobox), gensym("objecttest server"), sample_new(1));
    object_attach_byptr(client, server);
    freeobject(client);
    // Drops what freeing the client wrote, so the string stays empty only if the notification
    // reaches nobody.
    s_calls.clear();
    object_notify(server, gensym("hello"), nullptr);
    EXPECT_EQ(s_calls, "");
    freeobject(server);
}

TEST_F(Objects, CloneTheirOwnAttributesToo) {
    auto* x = (sample*)sample_new(5);
    symbol* name = gensym("mark");
    object_addattr(x, attribute_new("mark", common_sym(long), 0, nullptr, nullptr));
    object_attr_setlong(x, name, 1);
    auto* clone = (sample*)object_clone(x);
    ASSERT_NE(clone, nullptr);
    EXPECT_EQ(clone->value, 5);
    // The clone needs a table of its own. If both shared one, setting the mark to 2 in the clone
    // would change x, and freeing the clone would take the attribute away from x.
    EXPECT_NE(clone->obex, x->obex);
    object_attr_setlong(clone, name, 2);
    EXPECT_EQ(object_attr_getlong(x, name), 1);
    freeobject(clone);
    EXPECT_EQ(object_attr_getlong(x, name), 1);
    freeobject(x);
}

TEST_F(Objects, OfAnUntypedConstructorNeedAWrapperForAtoms) {
    zubclass* c = class_new("objecttest untyped", (method)sample_new, nullptr, sizeof(sample),
                            nullptr, ATYPE_CANT, 0);
    class_register(nullptr, c);
    atom seven = {ATYPE_LONG, {.as_long = 7}};
    // With ATYPE_CANT the constructor's parameters are unknown, so atoms can't be turned into
    // arguments. The message differs depending on whether atoms were given.
    EXPECT_EQ(object_new_typed(nullptr, c->name, 1, &seven), nullptr);
    EXPECT_EQ(posted(), "unknown message argument type\n"
                        "bad arguments for message \"objecttest untyped\"");
    EXPECT_EQ(object_new_typed(nullptr, c->name, 0, nullptr), nullptr);
    EXPECT_EQ(posted(), "missing arguments for message \"objecttest untyped\"");
    // The wrapper describes the same function as taking a long, which is all the typed call needs
    // to pass the 7 on.
    class_addtypedwrapper(c, (method)sample_new, "new", ATYPE_LONG, 0);
    auto* x = (sample*)object_new_typed(nullptr, c->name, 1, &seven);
    ASSERT_NE(x, nullptr);
    EXPECT_EQ(x->value, 7);
    freeobject(x);
}

_dictionary* s_received;
std::string s_standard;

void* from_dictionary(symbol*, long count, atom* atoms) {
    s_received = object_dictionaryarg(count, atoms);
    // The retain lets the dictionary outlive the construction, so the test can read it afterwards;
    // the test also has to free it.
    object_retain(s_received);
    return object_alloc(sample_class());
}

void* take_standard(_dictionary*, symbol* name, long count, atom*) {
    s_standard = name->name + (" " + std::to_string(count));
    return nullptr;
}

// The constructor gets its arguments packed into a dictionary, and the stdargs method gets the
// plain ones separately. @size 30 is found under "size" in both rounds.
TEST_F(Objects, MayBeBuiltFromADictionary) {
    zubclass* c = class_new("objecttest dict", (method)from_dictionary, nullptr, sizeof(sample),
                            nullptr, ATYPE_GIMME, 0);
    c->flags |= CLASS_FLAG_NEWDICTIONARY;
    class_addmethod(c, (method)take_standard, "stdargs", ATYPE_CANT, 0);
    class_register(nullptr, c);
    atom atoms[] = {{ATYPE_LONG, {.as_long = 1}},
                    {ATYPE_LONG, {.as_long = 2}},
                    {ATYPE_SYM, {.as_sym = gensym("@size")}},
                    {ATYPE_LONG, {.as_long = 30}}};
    for (long flags : {0, 1}) {
        void* x = object_new_typed_flags(nullptr, c->name, 4, atoms, flags);
        ASSERT_NE(x, nullptr);
        // With flags 0 the plain arguments end at @size, which leaves 1 and 2; with flags 1 all
        // four atoms count as plain.
        EXPECT_EQ(s_standard, flags ? "objecttest dict 4" : "objecttest dict 2");
        long size = 0;
        dictionary_getlong(s_received, gensym("size"), &size);
        EXPECT_EQ(size, 30);
        freeobject(s_received); // kept by its retain, and by nothing else
        EXPECT_TRUE(object_isnogood(s_received));
        freeobject(x);
    }

    // A dictionary of the caller's is used itself, and left to the caller.
    _dictionary* own = dictionary_new();
    // The caller's dictionary comes first, and @size 30 is to be merged into it.
    atom given[] = {{ATYPE_OBJ, {.as_obj = own}}, atoms[2], atoms[3]};
    freeobject(object_new_typed(nullptr, c->name, 3, given));
    EXPECT_EQ(s_received, own);
    EXPECT_TRUE(dictionary_hasentry(own, gensym("size")));
    // own has two holds, the caller's and the constructor's retain. This call drops one, so the
    // dictionary is still good, and the next one ends it.
    freeobject(own);
    EXPECT_FALSE(object_isnogood(own));
    freeobject(own);
}

// A family of classes whose constructors call their superclass's.
struct descendant {
    sample inherited;
    // Six longs cover the 16 * 3 bytes that the class of level 3 adds to a sample, where a long
    // has 8 bytes.
    long own[6];
};
zubclass* s_family[4];

// Level 0 is the only one that allocates, and it asks for the root class. The object still has to
// come out as the class that was requested, which class_super_construct takes care of.
template <int level> void* family_new(long value) {
    if constexpr (level == 0) {
        auto* x = (sample*)object_alloc(s_family[0]);
        x->value = value;
        freeobject(object_alloc(s_family[0])); // not the instance that was asked for
        return x;
    } else {
        // Each level above the root adds one: 10 goes in at level 3 and reaches the root as 13.
        return class_super_construct(s_family[level], value + 1);
    }
}

template <int level> void family_free(void*) {
    s_calls += std::to_string(level);
}

// Has to run in rising order, since each level above 0 subclasses the one stored before it. The
// root alone declares where the extension lives.
template <int level> void add_to_family() {
    zubclass* c =
        class_new(("objecttest family" + std::to_string(level)).c_str(), (method)family_new<level>,
                  (method)family_free<level>, sizeof(sample) + 16 * level, nullptr, ATYPE_LONG, 0);
    if (level)
        class_subclass(s_family[level - 1], c);
    else
        class_obexoffset_set(c, offsetof(sample, obex));
    class_register(nullptr, c);
    s_family[level] = c;
}

TEST_F(Objects, OfASubclassAreBuiltByAllConstructorsAndFreedByAllFreeFunctions) {
    add_to_family<0>();
    add_to_family<1>();
    add_to_family<2>();
    add_to_family<3>();
    auto* x = (descendant*)object_new(nullptr, gensym("objecttest family3"), 10);
    ASSERT_NE(x, nullptr);
    EXPECT_EQ(object_class(x), s_family[3]);
    EXPECT_EQ(x->inherited.value, 13);
    // The last of the added longs must lie inside the block and be zero, so the full size of the
    // subclass was allocated and cleared.
    EXPECT_EQ(x->own[5], 0);
    EXPECT_EQ(class_inheritance_stack_get(), nullptr);
    // The spare object that the root constructor freed has already written a 0, which must not mix
    // with the digits below.
    s_calls.clear();
    freeobject(x);
    // Free functions run from the most derived class up to the root.
    EXPECT_EQ(s_calls, "3210");
}

TEST_F(Objects, RunAnInheritedFreeFunctionOnce) {
    zubclass* child = class_new("objecttest heir", nullptr, nullptr, sizeof(sample), nullptr, 0);
    class_subclass(sample_class(), child);
    freeobject(object_alloc(child));
    // The child has no free function of its own, so the inherited one runs, and only once.
    EXPECT_EQ(s_calls, "free ");
}

TEST_F(Objects, InABoxKnowTheirPatcherAndBox) {
    zubclass* plain = class_new("objecttest box", nullptr, nullptr, sizeof(object), nullptr, 0);
    zubclass* ui = class_new("objecttest ui", nullptr, nullptr, sizeof(object), nullptr, 0);
    class_set_ui(ui);
    class_register(common_sym(box), plain);
    class_register(common_sym(box), ui);
    void* patcher = sample_new(1);
    void* box = sample_new(2);
    for (zubclass* c : {plain, ui}) {
        // While these symbols are set, object_alloc picks up the patcher and the box from them.
        common_sym(hash_P)->thing = patcher;
        common_sym(hash_B)->thing = box;
        gensym("##fresh_#B##")->thing = box;
        void* x = object_alloc(c);
        // Allocation uses up the fresh box by clearing the symbol, so the next object can't take
        // it by mistake.
        EXPECT_EQ(gensym("##fresh_#B##")->thing, nullptr);
        // Reset before the lookups, so what they find must have been kept by the object itself.
        common_sym(hash_P)->thing = common_sym(hash_B)->thing = nullptr;
        void* found = nullptr;
        EXPECT_EQ(object_obex_lookup(x, common_sym(hash_P), &found), KERR_NONE);
        EXPECT_EQ(found, patcher);
        EXPECT_EQ(object_obex_lookup(x, common_sym(hash_B), &found), KERR_NONE);
        // found still holds the patcher from above, so for the ui class the lookup must have
        // overwritten it with null while reporting success.
        EXPECT_EQ(found, c == ui ? nullptr : box);
        freeobject(x);
    }
    freeobject(patcher);
    freeobject(box);
}

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
