#include "files/loading/oldbinary.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/receiver.h"
#include "zub/binbuf.h"
#include "zub/object.h"
#include "zub/symbol.h"

#include <cstring>

class OldBinary : public FolderTest {
protected:
    std::string written(const std::vector<atom>& atoms) {
        EXPECT_EQ(bf_opentowrite("patch", id(), 1), 0);
        for (const atom& a : atoms)
            bf_putatom(&a);
        EXPECT_EQ(bf_closewrite(), 0);
        return read("patch").substr(4);
    }

    std::string readback(const std::string& bytes) {
        write("given", bytes);
        binbuf* const b = binbuf_new();
        binbuf_read(b, "given", id(), 1);
        const std::string result = describe(atoms_of(b));
        object_free(b);
        return result;
    }
};

static const std::string header("\2\0\0\0", 4);

TEST_F(OldBinary, WritesTheShortestForm) {
    using namespace std::string_literals;
    const struct {
        std::vector<atom> atoms;
        std::string bytes;
    } cases[] = {
        {{long_atom(5), long_atom(300), long_atom(-1), long_atom(70000), symbol_atom("foo"),
          symbol_atom("foo"), typed_atom(ATYPE_SEMI, 0)},
         "\x55\x12\x2C\x01\x12\xFF\xFF\x14\x70\x11\x01\x00\x70"
         "foo\0\x70\xA0"s},
        {{long_atom(200), long_atom(40000), long_atom(-40000)},
         "\x11\xC8\x14\x40\x9C\x00\x00\x14\xC0\x63\xFF\xFF"s},
        {{float_atom(1.5), typed_atom(ATYPE_DOLLAR, 3), typed_atom(ATYPE_COMMA, 0)},
         "\x24\x00\x00\xC0\x3F\xC3\xB0"s},
        {{dollar_symbol_atom("1-x")}, "\x90\x31-x\0"s},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(written(c.atoms), c.bytes);
        EXPECT_EQ(readback(header + c.bytes), describe(c.atoms));
    }
    std::vector<atom> many;
    for (int i = 0; i < 3000; ++i)
        many.push_back(symbol_atom(("s" + std::to_string(i % 1500)).c_str()));
    const std::string bytes = written(many);
    EXPECT_NE(bytes.find("\x31\x10s16"), std::string::npos);
    EXPECT_EQ(readback(header + bytes), describe(many));
}

TEST_F(OldBinary, TouchesNoOtherFile) {
    write("patch", "old");
    const std::string next = [&] { // where the next temporary file would be
        bf_opentowrite("probe", id(), 1);
        const std::string files = listing();
        bf_closewrite();
        return "patch" + std::to_string(atoi(files.c_str() + files.find("probe") + 5) + 1);
    }();
    write(next, "mine");
    written({long_atom(1)});
    EXPECT_EQ(read(next), "mine");
    EXPECT_EQ(read("patch"), header + "\x51");
    EXPECT_EQ(listing(), "patch " + next + " probe");
}

TEST_F(OldBinary, BearsDamagedFiles) {
    using namespace std::string_literals;
    const struct {
        std::string bytes, atoms, posted;
    } cases[] = {
        {header + "\x51\x45\x52"s, "l1", "bad file byte 69"},
        {header + "\x7F"s, "s", ""}, // a symbol that was never told
        {header + "\x34\xFF\xFF\xFF\xFF"s, "s", ""},
        {header + "\x70x\0\x75"s, "sx sx", ""},
        {header + "\x14\x01"s, "l-255", ""},
        {"\0\0\0\1abc"s, "", "given: can't read old format files"},
        {"\4\0\0\0\x51"s, "", "given: bad magic number"},
        {"\2"s, "", "given: error 0 reading file"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(readback(c.bytes), c.atoms);
        EXPECT_EQ(posted(), c.posted);
    }
}

TEST_F(OldBinary, EvaluatesAFile) {
    receiver* const ear = receiver_new("ear");
    heard(); // what others left
    gensym("oldbinary ear")->thing = ear;
    written({symbol_atom("oldbinary ear"), symbol_atom("hear"), typed_atom(ATYPE_DOLLAR, 1)});
    const atom arguments[] = {long_atom(1000), long_atom(7)}; // the first one is "$0"
    bf_fastload("patch", id(), 1, 2, arguments);
    EXPECT_EQ(heard(), "ear: hear 7");
    write("bad", "\4\1\1\1");
    EXPECT_EQ(bf_fastload("bad", id(), 1, 0, nullptr), nullptr);
    EXPECT_EQ(posted(), "bad: can't open, bad header.");
    gensym("oldbinary ear")->thing = nullptr;
    object_free(ear);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
