/*
 * Checks helpers that find out about an object by calling its methods. object_subpatcher walks the
 * subpatchers an object reports, isnewex and newex_knows single out object boxes, and the version
 * is cut to 16 bits. The thing methods come in two calling styles, one returning a pointer and one
 * filling a result atom, and the walk has to treat both alike.
 */
#include "kernel/messaging/legacy.h"
#include "tests/support/atoms.h"
#include "tests/support/kernel.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

namespace {

struct thing {
    object ob;
    void* found[4];
};

// A classic answer: the subpatcher itself.
void* thing_subpatcher(thing* x, long index, void*) {
    return index < 4 ? x->found[index] : nullptr;
}

void typed_subpatcher(thing* x, symbol*, long, atom* argv, atom* result) {
    atom_setobj(result, thing_subpatcher(x, argv[0].value.as_long, nullptr));
}

void thing_understands(thing*, symbol*, long, atom* argv, atom* result) {
    atom_setlong(result, argv[0].value.as_sym == gensym("bang"));
}

zubclass* make_class(const char* name) {
    return class_new(name, nullptr, nullptr, sizeof(thing), nullptr, 0);
}

} // namespace

using Legacy = KernelTest;

TEST_F(Legacy, WalksSubpatchersOneByOne) {
    static zubclass* const classic = [] {
        zubclass* c = make_class("test_classicpatchers");
        class_addmethod(c, reinterpret_cast<method>(thing_subpatcher), "subpatcher", ATYPE_CANT, 0);
        class_register(nullptr, c);
        return c;
    }();
    static zubclass* const typed = [] {
        zubclass* c = make_class("test_typedpatchers");
        class_addmethod(c, reinterpret_cast<method>(typed_subpatcher), "subpatcher",
                        ATYPE_GIMMEBACK, 0);
        class_register(nullptr, c);
        return c;
    }();
    static zubclass* const none = [] {
        zubclass* c = make_class("test_nopatchers");
        class_register(nullptr, c);
        return c;
    }();
    auto* found = static_cast<thing*>(object_alloc(none));
    for (zubclass* c : {classic, typed}) {
        auto* x = static_cast<thing*>(object_alloc(c));
        x->found[0] = found;
        x->found[1] = nullptr;
        long index = 0;
        // Each call moves index on, even the one that finds nothing, so it goes from 0 to 1 to 2.
        EXPECT_EQ(object_subpatcher(x, &index, nullptr), found);
        EXPECT_EQ(object_subpatcher(x, &index, nullptr), nullptr);
        EXPECT_EQ(index, 2);
        object_free(x);
    }
    long index = 0;
    // Without a subpatcher method there is nothing to step through, and index stays where it was.
    EXPECT_EQ(object_subpatcher(found, &index, nullptr), nullptr);
    EXPECT_EQ(index, 0);
    object_free(found);
}

TEST_F(Legacy, AsksObjectBoxesOnly) {
    // Both classes say yes to bang through the same method, so the 0 for test_othername can come
    // only from its name. A yes from newex_knows is -1, not 1.
    for (const char* name : {"newobj", "test_othername"}) {
        zubclass* c = make_class(name);
        class_addmethod(c, reinterpret_cast<method>(thing_understands), "understands",
                        ATYPE_GIMMEBACK, 0);
        class_register(gensym("test_space"), c);
        void* x = object_alloc(c);
        const bool box = !strcmp(name, "newobj");
        EXPECT_EQ(isnewex(x), box);
        EXPECT_EQ(newex_knows(x, gensym("bang")), box ? -1 : 0);
        EXPECT_EQ(newex_knows(x, gensym("int")), 0);
        object_free(x);
    }
    EXPECT_EQ(ispatcher(nullptr), 0);
}

TEST_F(Legacy, KeepsTheVersionInSixteenBits) {
    // Only the low 16 bits are kept: 0x10812 & 0xffff is 0x0812.
    zubversion_set(0x10812);
    EXPECT_EQ(zubversion(), 0x0812);
}
