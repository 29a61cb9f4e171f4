/*
 * Checks how atoms are stored in a binbuf and in an atombuf, and how they are added, cut out,
 * saved and loaded. A binbuf keeps all types in front and all values behind them, so its functions
 * move along with two positions, and separators take a type but no value. The fixture gives each
 * binbuf test a fresh x, which append fills and held describes. An atombuf is one block that can
 * be replaced as a whole, so the functions that change its length take the address of the pointer.
 * Its tests have no fixture and start the kernel themselves.
 */
#include "kernel/text/binbuf.h"
#include "tests/support/atoms.h"
#include "tests/support/kernel.h"
#include "zub/object.h"
#include "zub/symbol.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>

class Binbuf : public KernelTest {
protected:
    void SetUp() override {
        // The kernel has to run before the binbuf is made, and TearDown frees the binbuf before
        // the kernel's own part, in reverse order.
        KernelTest::SetUp();
        x = binbuf_new();
        ASSERT_NE(x, nullptr);
    }
    void TearDown() override {
        object_free(x);
        KernelTest::TearDown();
    }

    std::string held() { return describe(atoms_of(x)); }
    void append(std::vector<atom> atoms) {
        binbuf_append(x, nullptr, long(atoms.size()), atoms.data());
    }

    binbuf* x = nullptr;
};

TEST_F(Binbuf, IsEmptyAtFirst) {
    long type_position = 0, value_position = 0;
    atom none = long_atom(7);
    EXPECT_EQ(binbuf_countatoms(x), 0);
    // At the end of a buffer the call returns 1, sets the type to 0 and leaves the positions where
    // they are.
    EXPECT_EQ(binbuf_getatom(x, &type_position, &value_position, &none), 1);
    EXPECT_EQ(none.type, 0);
    EXPECT_EQ(type_position, 0);
}

TEST_F(Binbuf, KeepsTypesBeforeValues) {
    append({long_atom(1), symbol_atom(";"), float_atom(2.5), symbol_atom("foo")});
    EXPECT_EQ(held(), "l1 ; f2.5 sfoo");
    // Four types sit at the start of an area of 8 bytes. The three values behind it take 24, as
    // the semicolon has none, which makes 32 bytes used.
    EXPECT_EQ(x->type_area, 8);
    EXPECT_EQ(x->used, 32);
    EXPECT_EQ(std::string(*x->storage, 5), std::string("\x01\x0A\x02\x03\0", 5));
    EXPECT_EQ(sysmem_handlesize(x->storage), 32u);

    binbuf_clear(x); // as a new one
    binbuf* const made = binbuf_new();
    EXPECT_EQ(x->used, made->used);
    EXPECT_EQ(x->type_area, made->type_area);
    EXPECT_EQ(x->count, made->count);
    EXPECT_EQ(sysmem_handlesize(x->storage), sysmem_handlesize(made->storage));
    EXPECT_EQ(held(), "");
    object_free(made);
}

TEST_F(Binbuf, LeavesRoomForMore) {
    append(std::vector<atom>(8, long_atom(1)));
    // A type takes one byte, so 8 atoms leave 8 bytes of the area free. Below, 40 atoms in 56
    // bytes leave 16.
    EXPECT_EQ(x->type_area, 16);
    binbuf_clear(x);
    append(std::vector<atom>(40, long_atom(1)));
    EXPECT_EQ(x->type_area, 56);
}

TEST_F(Binbuf, TakesSymbolsForWhatTheyStandFor) {
    std::vector<atom> atoms;
    for (const char* text : {"$1", "$10", "$12", "$0", "$1a", ";x", "a\\,b"})
        atoms.push_back(symbol_atom(text));
    binbuf_set(x, nullptr, long(atoms.size()), atoms.data());
    // A dollar with one digit from 1 to 9 becomes an argument, while $12 and $0 stay symbols. Of
    // ";x" just the separator is kept, and the escaped comma loses its backslash.
    EXPECT_EQ(held(), "$1 $$10 s$12 s$0 $$1a ; sa,b");

    binbuf_clear(x);
    // # works like $ here. The ? in the format takes no argument, so the third symbol goes to the
    // s after it. A semicolon closes the message.
    binbuf_vinsert(x, "ss?slf", gensym("#1"), gensym("#1-x"), gensym("#12"), -3, 0.1);
    EXPECT_EQ(held(), "$1 $$1-x s#12 l-3 f0.1 ;");
}

TEST_F(Binbuf, CutsLongMessages) {
    std::vector<atom> atoms(5000, long_atom(1));
    binbuf_insert(x, nullptr, 5000, atoms.data());
    // The limit belongs to binbuf_insert and not to the buffer: binbuf_text takes far more atoms.
    // What is too long is cut and reported in a post.
    EXPECT_EQ(binbuf_countatoms(x), 4097);
    EXPECT_EQ(posted(), "message too long");
}

TEST_F(Binbuf, DeletesAnyAtoms) {
    // Every stretch of a buffer, and an atom appended afterwards.
    for (long first = 0; first < 6; ++first)
        for (long end = first; end <= 6; ++end) {
            binbuf_clear(x);
            std::vector<atom> atoms = {long_atom(1), typed_atom(ATYPE_SEMI, 0),  long_atom(2),
                                       long_atom(3), typed_atom(ATYPE_COMMA, 0), long_atom(4)};
            binbuf_insq(x, 6, atoms.data(), 0, 0);
            // The place of a value cannot be computed from the index of its atom, because
            // separators have none. For first = 1 and end = 3 the semicolon and the 2 go: the
            // values before them end at byte 8 and the walk stops at byte 16.
            long type_position = 0, value_position = 0, first_value = 0;
            for (atom next; type_position < end;) {
                if (type_position == first)
                    first_value = value_position;
                binbuf_getatom(x, &type_position, &value_position, &next);
            }
            // For an empty stretch the walk ends before it reaches first, so the start is set here
            // to equal the end.
            if (first == end)
                first_value = value_position;
            binbuf_delete(x, first, end, first_value, value_position);
            atoms.erase(atoms.begin() + first, atoms.begin() + end);
            EXPECT_EQ(held(), describe(atoms)) << first << " to " << end;
            atoms.push_back(long_atom(5));
            // An append after the deletion shows that the ends of both areas were moved correctly.
            append({long_atom(5)});
            EXPECT_EQ(held(), describe(atoms)) << first << " to " << end;
        }
}

TEST_F(Binbuf, TakesNumbersFromAHandle) {
    sysmem_handle numbers = sysmem_newhandle(1000 * 8);
    for (long i = 0; i < 1000; ++i)
        reinterpret_cast<int64_t*>(*numbers)[i] = i;
    binbuf_inshandle(x, numbers, 1000);
    // The handle is freed before the atoms are looked at, so the buffer must hold copies of the
    // numbers.
    sysmem_freehandle(numbers);
    const std::vector<atom> atoms = atoms_of(x);
    ASSERT_EQ(atoms.size(), 1000u);
    EXPECT_EQ(atoms[999].value.as_long, 999);
}

TEST_F(Binbuf, ReportsAFileThatIsMissing) {
    append({long_atom(1)});
    EXPECT_EQ(binbuf_read(x, "no such file", 0, 0), -1);
    // A failed read also empties the buffer, so the atom appended before is gone.
    EXPECT_EQ(binbuf_countatoms(x), 0);
    EXPECT_EQ(posted().substr(0, 33), "no such file: can't load, error -");
}

TEST_F(Binbuf, IsSavedAsTextOverAnOlderFile) {
    // mkdtemp writes the final name into this array, which is why it cannot be a pointer to a
    // literal.
    char folder[] = "/tmp/binbuf_test.XXXXXX";
    ASSERT_NE(mkdtemp(folder), nullptr);
    const std::filesystem::path path(folder), file = path / "text";
    std::ofstream(file) << "old";
    // The older file gets unusual permissions, so the check below can tell whether saving over it
    // keeps them.
    std::filesystem::permissions(file, std::filesystem::perms(0640));
    append({long_atom(1), symbol_atom("a b"), symbol_atom(";"), symbol_atom("c")});
    EXPECT_EQ(binbuf_write(x, file.c_str(), 0, 0), 0);
    std::stringstream written;
    written << std::ifstream(file).rdbuf();
    // In a file a line feed follows the semicolon, where binbuf_totext puts a carriage return.
    EXPECT_EQ(written.str(), "1 \"a b\";\nc");
    EXPECT_EQ(std::filesystem::status(file).permissions(), std::filesystem::perms(0640));

    binbuf_clear(x);
    EXPECT_EQ(binbuf_read(x, file.c_str(), 0, 0), 0);
    EXPECT_EQ(held(), "l1 sa b ; sc");
    EXPECT_EQ(posted(), "");
    EXPECT_NE(binbuf_write(x, (path / "missing" / "text").c_str(), 0, 0), 0);
    EXPECT_NE(posted().find("creating file"), std::string::npos);
    const auto files = std::filesystem::directory_iterator(path);
    EXPECT_EQ(std::distance(begin(files), end(files)), 1); // nothing is left beside it
    std::filesystem::remove_all(path);
}

TEST(Atombuf, IsReplacedAsAWhole) {
    start_kernel();
    // A negative count gives an empty atombuf, not a null pointer.
    atombuf* x = atombuf_new(-3, nullptr);
    atom first;
    EXPECT_EQ(x->count, 0);
    EXPECT_EQ(atombuf_firstatom(x, &first), 1);

    const std::vector<atom> middle = {symbol_atom("$1"), symbol_atom(",")};
    const atom front = symbol_atom("\\$1"), back = long_atom(9);
    atombuf_replace(&x, nullptr, 2, middle.data());
    atombuf_prepend(&x, nullptr, 1, &front);
    atombuf_append(&x, nullptr, 1, &back);
    // Symbols are read for what they stand for: "$1" and "," turn into special atoms, while the
    // backslash in front of the other $1 keeps it a symbol.
    EXPECT_EQ(describe(x->count, x->atoms), "s$1 $1 , l9");
    // The new atoms may be those of the old block.
    atombuf_replace(&x, nullptr, 2, x->atoms + 2);
    EXPECT_EQ(describe(x->count, x->atoms), ", l9");
    // Places count from 0, so 2 lies past the two atoms and changes nothing.
    atombuf_subst(x, &front, 2);
    atombuf_subst(x, &back, 0);
    EXPECT_EQ(describe(x->count, x->atoms), "l9 l9");
    atombuf_free(x);
}

TEST(Atombuf, TellsSubpatchersAndSeparators) {
    start_kernel();
    const atom semi = typed_atom(ATYPE_SEMI, 0), comma = typed_atom(ATYPE_COMMA, 0);
    const struct {
        std::vector<atom> atoms;
        long misc;
    } cases[] = {
        {{}, 0},
        {{symbol_atom("p"), long_atom(3)}, 1},
        {{symbol_atom("foo"), semi, symbol_atom("bar")}, 2},
        {{symbol_atom("patcher"), symbol_atom("a"), comma, symbol_atom("b")}, 3},
    };
    for (const auto& c : cases) {
        atombuf* x = atombuf_new(long(c.atoms.size()), c.atoms.data());
        EXPECT_EQ(atombuf_misc(x), c.misc);
        atombuf_free(x);
    }
}

TEST(Atombuf, IsSavedWithoutSpecialAtoms) {
    start_kernel();
    const std::vector<atom> atoms = {long_atom(1),
                                     symbol_atom("a;b"),
                                     typed_atom(ATYPE_SEMI, 0),
                                     typed_atom(ATYPE_DOLLAR, 2),
                                     dollar_symbol_atom("1,x"),
                                     dollar_symbol_atom("1-x")};
    atombuf* x = atombuf_new(long(atoms.size()), atoms.data());
    std::vector<atom> saved(atoms.size());
    atombuf_save(x, saved.data(), 6);
    // Special atoms come out as ordinary symbols. So that they can be told apart, separators
    // inside a symbol get a backslash: "a;b" is saved as a\;b, and the separator itself as a bare
    // semicolon.
    EXPECT_EQ(describe(saved), "l1 sa\\;b s; s$2 s$1\\,x s$1-x");
    atombuf_free(x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
