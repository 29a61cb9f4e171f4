/*
 * Fills arrays of atoms, changes, copies and serializes them, and mostly compares the content as a
 * string with one letter for each atom. The fixture gives each test an empty array and a count of
 * living objects at zero. An array copies its atoms but frees the objects in them only when its
 * flag says so, which some tests follow through that count. Memory can be made to run out by a
 * global hook, which has to be taken back before the next test.
 */
#include "kernel/containers/atomarray.h"
#include "kernel/containers/atomlist.h"
#include "kernel/object/sysmem.h"
#include "tests/support/counted.h"
#include "tests/support/kernel.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/symbol.h"

#include <string>
#include <vector>

namespace {

// "abc" becomes three symbols. The vector is often a temporary, so the pointer from data() holds
// only until the end of the full call, and the array has to copy from it.
std::vector<atom> letters(const std::string& text) {
    std::vector<atom> atoms(text.size());
    for (size_t i = 0; i < text.size(); ++i)
        atom_setsym(&atoms[i], gensym(text.substr(i, 1).c_str()));
    return atoms;
}

std::string text_of(_atomarray* array) {
    std::string text;
    for (long i = 0; i < array->ac; ++i)
        text += atom_string(&array->av[i]);
    return text;
}

struct AtomArray : KernelTest {
    void SetUp() override {
        KernelTest::SetUp();
        counted::class_of();
        // The count is shared by all tests, so what an earlier one left must not be added to this
        // one's.
        counted::alive = 0;
        array = atomarray_new(0, nullptr);
    }
    void TearDown() override {
        // The hook goes first; a test that ended with it set would otherwise have the cleanup run
        // without memory.
        g_sysmem_refuse = nullptr;
        object_free(array);
        KernelTest::TearDown();
    }
    void fill(const char* text) { atomarray_setatoms(array, strlen(text), letters(text).data()); }
    _atomarray* array;
};

} // namespace

TEST_F(AtomArray, HoldsACopyOfItsAtoms) {
    // Both start with wrong values, to show that an empty array overwrites them with 0 and null.
    long ac = 5;
    atom* av = array->av + 1;
    EXPECT_EQ(atomarray_getatoms(array, &ac, &av), KERR_NONE);
    EXPECT_EQ(ac, 0);
    EXPECT_EQ(av, nullptr);
    fill("abc");
    atom* const block = array->av;
    fill("xyz");
    EXPECT_EQ(array->av, block); // callers may keep the address while the count stays
    atom a;
    EXPECT_EQ(atomarray_getindex(array, 2, &a), KERR_NONE);
    EXPECT_EQ(a.value.as_sym, gensym("z"));
    // Indexes run from 0 to 2. The two failing reads must leave `a` alone, since the next call
    // writes its "z" to the front and makes "zyz".
    EXPECT_EQ(atomarray_getindex(array, 3, &a), KERR_GENERIC);
    EXPECT_EQ(atomarray_getindex(array, -1, &a), KERR_GENERIC);
    EXPECT_EQ(atomarray_setindex(array, 0, &a), KERR_NONE);
    EXPECT_EQ(atomarray_setindex(array, 3, &a), KERR_GENERIC);
    EXPECT_EQ(text_of(array), "zyz");
    long copied = 0;
    atom* copy = nullptr;
    EXPECT_EQ(atomarray_copyatoms(array, &copied, &copy), KERR_NONE);
    // The copy has a block of its own, so turning the array into "qqq" leaves the "y" in it.
    EXPECT_NE(copy, array->av);
    atomarray_funall(
        array, (method) + [](atom* each, const char* text) { atom_setsym(each, gensym(text)); },
        (void*)"q");
    EXPECT_EQ(text_of(array), "qqq");
    ASSERT_EQ(copied, 3);
    EXPECT_EQ(copy[1].value.as_sym, gensym("y"));
    sysmem_freeptr(copy);
    // Setting no atoms empties the array although the code is an error, so the code doesn't tell
    // that the old content is still there.
    EXPECT_EQ(atomarray_setatoms(array, 0, nullptr), KERR_GENERIC);
    EXPECT_EQ(atomarray_getsize(array), 0);
    fill("abc");
    atomarray_clear(array);
    EXPECT_EQ(array->av, nullptr);
    // Clearing twice must do no harm, and the append after it has to start from no block at all.
    atomarray_clear(array);
    atomarray_appendatom(array, letters("d").data());
    EXPECT_EQ(text_of(array), "d");
}

TEST_F(AtomArray, GrowsAndShrinksAnywhere) {
    for (const atom& a : letters("bcdefghij"))
        atomarray_appendatom(array, const_cast<atom*>(&a));
    atomarray_insertatom(array, letters("a").data());
    EXPECT_EQ(text_of(array), "abcdefghij");
    // The last index goes first, while there are still ten atoms; 99 is out of range and changes
    // nothing.
    atomarray_chuckindex(array, 9);
    atomarray_chuckindex(array, 0);
    atomarray_chuckindex(array, 99);
    EXPECT_EQ(text_of(array), "bcdefghi");
    atomarray_clear(array);
    fill("abc");
    // The source lies in the block that has to grow and may move, so it must be read correctly all
    // the same. "abcabc" gets its c in front, then the a now at index 1, giving "acabcabc".
    atomarray_appendatoms(array, 3, array->av); // its own atoms
    atomarray_insertatom(array, &array->av[5]);
    atomarray_insertatom(array, &array->av[1]);
    EXPECT_EQ(text_of(array), "acabcabc");
    // Source and target overlap here: the atoms at 1 and 2 of the old content become the whole new
    // one.
    atomarray_setatoms(array, 2, array->av + 1);
    EXPECT_EQ(text_of(array), "ca");
    // The count stays at 4. With -1 the atoms behind the index move down over it and the last
    // stands twice; with 1 they move up, the last falls out and the one at the index stands twice.
    // No direction, nothing behind the index, or an index out of range changes nothing.
    const struct {
        long index, direction;
        const char* after;
    } shifts[] = {{1, -1, "acdd"}, {1, 1, "abbc"}, {1, 0, "abcd"}, {3, -1, "abcd"}, {9, 1, "abcd"}};
    for (const auto& s : shifts) {
        fill("abcd");
        atomarray_shift(array, s.index, s.direction);
        EXPECT_EQ(text_of(array), s.after);
    }
}

TEST_F(AtomArray, StaysAsItIsWhenMemoryRunsOut) {
    fill("abcd");
    g_sysmem_refuse = [](uint64_t) { return true; };
    // Five atoms don't fit into the block for four, so memory is asked for and refused. The old
    // atoms must not be given up before the new block is there.
    EXPECT_EQ(atomarray_setatoms(array, 5, letters("vwxyz").data()), KERR_GENERIC);
    atomarray_appendatoms(array, 4, letters("wxyz").data());
    atomarray_insertatom(array, letters("x").data());
    EXPECT_EQ(text_of(array), "abcd");
}

TEST_F(AtomArray, FreesObjectsOnlyWithItsFlag) {
    for (const long flags : {0, 1}) {
        atom a;
        atom_setobj(&a, counted::make());
        _atomarray* const owner = atomarray_new(1, &a);
        atomarray_flags(owner, flags);
        _atomarray* const other = atomarray_duplicate(owner);
        // The copy names the same object but doesn't take over the flag; with two owners it would
        // be freed twice.
        EXPECT_EQ(atomarray_getflags(other), 0);
        object_free(other);
        EXPECT_EQ(counted::alive, 1);
        object_free(owner);
        // With flag 0 the object outlives its array, 1 - 0 = 1, and has to be freed below; with
        // flag 1 it is gone.
        EXPECT_EQ(counted::alive, 1 - flags);
        if (!flags)
            object_free(a.value.as_obj);
    }
}

TEST_F(AtomArray, ClonesItsObjects) {
    atom atoms[3];
    _dictionary* const d = dictionary_new();
    dictionary_appendlong(d, gensym("a"), 5);
    atom_setobj(&atoms[0], d);
    atom_setobj(&atoms[1], counted::make()); // can't be cloned
    atom_setlong(&atoms[2], 7);
    _atomarray* const owner = atomarray_new(3, atoms);
    atomarray_flags(owner, 1);
    _atomarray* const clone = atomarray_clone(owner);
    // The owner frees its objects here, so the 5 read afterwards can come only from a dictionary
    // of the clone's own.
    object_free(owner);
    EXPECT_EQ(counted::alive, 0);
    long value = 0;
    EXPECT_EQ(dictionary_getlong((_dictionary*)clone->av[0].value.as_obj, gensym("a"), &value), 0);
    EXPECT_EQ(value, 5);
    // An object that can't be cloned leaves an atom of the same type with null in it, so the
    // others keep their index. Whoever walks a clone has to expect that null.
    EXPECT_EQ(clone->av[1].type, ATYPE_OBJ);
    EXPECT_EQ(clone->av[1].value.as_obj, nullptr);
    EXPECT_EQ(clone->av[2].value.as_long, 7);
    object_free(clone);
}

TEST_F(AtomArray, GoesThroughText) {
    atom atoms[3];
    atom_setlong(&atoms[0], 1);
    atom_setfloat(&atoms[1], 2.5);
    atom_setsym(&atoms[2], gensym("some text"));
    atomarray_setatoms(array, 3, atoms);
    char** text = nullptr;
    ASSERT_EQ(atomarray_serializeblob(array, &text), KERR_NONE);

    // What the receiver held without owning it stays alive.
    void* const kept = counted::make();
    atom a;
    atom_setobj(&a, kept);
    // This array has no flag set, so replacing its atom must not free the object.
    _atomarray* const other = atomarray_new(1, &a);
    ASSERT_EQ(atomarray_deserializeblob(other, 0, *text), KERR_NONE);
    EXPECT_EQ(counted::alive, 1);
    ASSERT_EQ(other->ac, 3);
    for (int i = 0; i < 3; ++i)
        EXPECT_TRUE(atom_equal(&other->av[i], &atoms[i])) << i;
    // Broken text, and text that holds a dictionary instead of a list, must leave the three atoms
    // standing.
    atomarray_deserializeblob(other, 0, "[ 1, ");
    EXPECT_EQ(other->ac, 3);
    atomarray_deserializeblob(other, 0, "{ \"a\" : 1 }");
    EXPECT_EQ(other->ac, 3);
    object_free(other);
    object_free(kept);
    // The text came as a handle, a pointer to a pointer, and needs the matching call to free both.
    sysmem_freehandle(text);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
