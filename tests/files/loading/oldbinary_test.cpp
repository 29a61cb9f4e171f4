/*
 * Writes atoms in a binary format with the bf_ functions, reads bytes back into a binbuf, and
 * evaluates such files and memory. After a header of four bytes each atom begins with a byte whose
 * high half is its kind and whose low half is a small value, an index or the number of bytes that
 * follow, least significant first. Symbols are spelled out at their first use and then named by
 * index. Damaged input is tried by joining the header, or a wrong one, with bytes made by hand.
 */
#include "files/loading/oldbinary.h"
#include "kernel/upcalls.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/kept.h"
#include "tests/support/receiver.h"
#include "zub/binbuf.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <cstring>
#include <utility>

class OldBinary : public FolderTest {
protected:
    // bf_putatom is given no file and writes to the one that bf_opentowrite opened, so the three
    // steps must keep this order. The header is cut off the result.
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

// The length is given because the text holds zero bytes, at the first of which a plain C string
// would end.
static const std::string header("\2\0\0\0", 4);

TEST_F(OldBinary, WritesTheShortestForm) {
    using namespace std::string_literals;
    // 300 is 0x012C and becomes 12 2C 01, two bytes; 5 fits in its first byte, 55. One byte holds
    // 0 to 255 without a sign, so 200 is 11 C8 but -1 takes two. The first foo is 70 with its
    // letters, the second 70 alone, as index 0 is known by then.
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
        {{long_atom(0), long_atom(15), long_atom(16), long_atom(255), long_atom(256),
          typed_atom(ATYPE_DOLLAR, 9)},
         "\x50\x5F\x11\x10\x11\xFF\x12\x00\x01\xC9"s},
        {{long_atom(32767), long_atom(32768), long_atom(-32768), long_atom(-32769)},
         "\x12\xFF\x7F\x14\x00\x80\x00\x00\x12\x00\x80\x14\xFF\x7F\xFF\xFF"s},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(written(c.atoms), c.bytes);
        EXPECT_EQ(readback(header + c.bytes), describe(c.atoms));
    }
    std::vector<atom> many;
    for (int i = 0; i < 3000; ++i)
        many.push_back(symbol_atom(("s" + std::to_string(i % 1500)).c_str()));
    const std::string bytes = written(many);
    // Only 1500 names are different. Index 15 is the last to fit in the first byte, so s16 is
    // written as 31 with the index, 10 in hexadecimal, in a byte of its own.
    EXPECT_NE(bytes.find("\x31\x10s16"), std::string::npos);
    EXPECT_EQ(readback(header + bytes), describe(many));
    const std::string letters(5000, 'a');
    EXPECT_EQ(readback(header + "\x70" + letters + '\0' + "\x52"),
              "s" + letters.substr(0, 4095) + " l2");
}

TEST_F(OldBinary, TouchesNoOtherFile) {
    write("patch", "old");
    // The file beside it is named with a rising number: if probe's was probe4, the next is patch5.
    // A file put there first must survive, so the writer has to pick another name.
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
    // Bytes missing at the end read as FF: 14 01 becomes FFFFFF01, which is -255. An index that
    // was never told gives the first symbol, or an empty one if there is none. An unknown kind
    // like 45 ends the reading, while the wrong size 3 gives 0 and the next atom is still read.
    const struct {
        std::string bytes, atoms, posted;
    } cases[] = {
        {header + "\x51\x45\x52"s, "l1", "bad file byte 69"},
        {header + "\x7F"s, "s", ""}, // a symbol that was never told
        {header + "\x34\xFF\xFF\xFF\xFF"s, "s", ""},
        {header + "\x70x\0\x75"s, "sx sx", ""},
        {header + "\x70x\0\x71y\0\x75"s, "sx sy sx", ""},
        {header + "\x14\x01"s, "l-255", ""},
        {header + "\x13\x52"s, "l0 l2", "bf_getlong: data size error 3"},
        {header + "\x28\x00\x00\xC0\x3F"s, "f1.5", "unknown floating-point size"},
        {header + "\xD1\0001-x\0"s, describe({dollar_symbol_atom("1-x")}), ""},
        {"\0\0\0\1abc"s, "", "given: can't read old format files"},
        {"\4\0\0\0\x51"s, "", "given: bad magic number"},
        {"\2"s, "", "given: error 0 reading file"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(readback(c.bytes), c.atoms);
        EXPECT_EQ(posted(), c.posted);
    }
    for (const char mark : {2, 3}) { // 3: what it makes stays closed
        readback(mark + "\0\0\0\x51"s);
        EXPECT_EQ(std::exchange(g_zub_no_unlock, 0), mark == 3);
    }
}

TEST_F(OldBinary, WarnsOfWhatDoesNotFit) {
    // 5000000000 less 2 to the 32nd is 705032704. The object can't be written at all and is left
    // out, so one atom comes back.
    const std::string bytes = written({long_atom(5000000000), typed_atom(ATYPE_OBJ, 0)});
    const std::string told = posted();
    EXPECT_NE(told.find("atom contains value too big"), std::string::npos) << told;
    EXPECT_NE(told.find("bf_putatom"), std::string::npos) << told;
    EXPECT_EQ(readback(header + bytes), "l705032704"); // its lower half
    // The file beside it is called like it, and has no more than 31 letters.
    std::filesystem::remove(folder / "given");
    for (size_t length = 26; length < 33; ++length) {
        const std::string own(length, 'n');
        ASSERT_EQ(bf_opentowrite(own.c_str(), id(), 1), 0);
        std::string beside = listing();
        beside = beside.substr(0, beside.find(" patch"));
        EXPECT_EQ(bf_closewrite(), 0);
        const std::string serial = beside.substr(beside.find_first_of("0123456789"));
        // With a number of two digits a name of 29 letters is kept, 31 in all, and one of 30 gives
        // way to "binary".
        EXPECT_EQ(beside, (length + serial.size() < 32 ? own : "binary") + serial);
        std::filesystem::remove(folder / own);
    }
    const t_pathid before = path_getdefault();
    path_restoredefault(id("default"));
    ASSERT_EQ(bf_opentowrite("there", 0, 1), 0);
    EXPECT_EQ(bf_closewrite(), 0);
    EXPECT_EQ(read("default/there"), header);
    path_restoredefault(before);
    std::filesystem::remove_all(folder / "default");
    const char* const name = "a name of more than thirty-two letters";
    ASSERT_EQ(bf_opentowrite(name, id(), 1), 0);
    EXPECT_EQ(listing().find("binary"), 0u); // beside it, until it is whole
    EXPECT_EQ(bf_closewrite(), 0);
    EXPECT_EQ(read(name), header);
    long newform = 7;
    EXPECT_EQ(bf_newformat(name, id(), &newform), 0);
    EXPECT_EQ(newform, 1);
    write("old", std::string("\0\0\0\1", 4));
    EXPECT_EQ(bf_newformat("old", id(), &newform), 0);
    EXPECT_EQ(newform, 0);
    posted();
    EXPECT_EQ(bf_newformat("missing", id(), &newform), 1);
    EXPECT_NE(posted().find("missing: error"), std::string::npos);
}

TEST_F(OldBinary, EvaluatesAFile) {
    receiver* const ear = receiver_new("ear");
    heard(); // what others left
    gensym("oldbinary ear")->thing = ear;
    written({symbol_atom("oldbinary ear"), symbol_atom("hear"), typed_atom(ATYPE_DOLLAR, 1)});
    const atom arguments[] = {long_atom(1000), long_atom(7)}; // the first one is "$0"
    bf_fastload("patch", id(), 1, 2, arguments);
    EXPECT_EQ(heard(), "ear: hear 7");
    // The same in memory, as in old collectives, and in a file that is protected.
    const std::string bytes = read("patch");
    const sysmem_handle memory = sysmem_newhandle(bytes.size());
    memcpy(*memory, bytes.data(), bytes.size());
    bf_singlefast(memory, (long)bytes.size(), 2, arguments);
    EXPECT_EQ(heard(), "ear: hear 7");
    EXPECT_EQ(g_zub_no_unlock, 0);
    EXPECT_EQ(bf_singlefast(memory, -1, 2, arguments), nullptr);
    **memory = 9;
    EXPECT_EQ(bf_singlefast(memory, (long)bytes.size(), 2, arguments), nullptr);
    EXPECT_EQ(heard(), "");
    sysmem_freehandle(memory);
    // Files have the letters of an old system, those in memory no more.
    written({symbol_atom("oldbinary ear"), symbol_atom("caf\x8E")});
    // 8E is é in Mac Roman, so the file's text arrives as U+00E9, while the same bytes in memory
    // stay as they are.
    const std::string accents = read("patch");
    bf_fastload("patch", id(), 1, 0, nullptr);
    const sysmem_handle kept = sysmem_newhandle(accents.size());
    memcpy(*kept, accents.data(), accents.size());
    char closed = 0;
    // Looks at the flag during the evaluation, since it is back at 0 after one from memory. A
    // protected file leaves it at 1, which is why it is reset by hand further down.
    receiver_react(ear, [&] { closed = g_zub_no_unlock; });
    bf_singlefast(kept, (long)accents.size(), 0, nullptr);
    EXPECT_EQ(closed, 1);
    receiver_react(ear, nullptr);
    sysmem_freehandle(kept);
    EXPECT_EQ(heard(), "ear: caf\u00E9\near: caf\x8E");
    write("protected", "\3" + bytes.substr(1));
    bf_fastload("protected", id(), 1, 2, arguments);
    EXPECT_EQ(heard(), "ear: hear 7");
    EXPECT_EQ(std::exchange(g_zub_no_unlock, 0), 1);

    static std::string s_table;
    // Atoms after the word table go to the upcall as 64-bit numbers, here 5 and -6 with a count of
    // 2, and what it returns is the result of the load. The former upcall is put back, as it is
    // shared.
    const auto before =
        std::exchange(g_upcalls.tabfromhandle, [](char** numbers, long count) -> void* {
            s_table = std::to_string(count) + ": " + std::to_string(((int64_t*)*numbers)[1]);
            return &s_table;
        });
    written({symbol_atom("table"), long_atom(5), long_atom(-6)});
    EXPECT_EQ(bf_fastload("patch", id(), 1, 0, nullptr), &s_table);
    EXPECT_EQ(s_table, "2: -6");
    EXPECT_FALSE(keeps_something([this] { bf_fastload("patch", id(), 1, 0, nullptr); }));
    g_upcalls.tabfromhandle = before;
    posted();
    EXPECT_EQ(bf_fastload("missing", id(), 1, 0, nullptr), nullptr);
    EXPECT_NE(posted().find("missing: can't open, error"), std::string::npos);
    write("bad", "\4\1\1\1");
    EXPECT_EQ(bf_fastload("bad", id(), 1, 0, nullptr), nullptr);
    EXPECT_EQ(posted(), "bad: can't open, bad header.");
    // The symbol outlives the receiver, so its pointer is taken away before the object is freed.
    gensym("oldbinary ear")->thing = nullptr;
    object_free(ear);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
