/*
 * Turns text into atoms and atoms into text, and checks that the two directions agree. Reading
 * goes through the read helper, which pulls one atom after another from a text, or through the
 * buffer struct, which fills a binbuf and can give back its atoms or its text. The results are
 * compared as describe strings, where a letter in front tells the type: l for an integer, f for a
 * float, s for a symbol. The old way of reading is a global switch, so a test that changes it has
 * to put it back.
 */
#include "kernel/text/atomtext.h"
#include "tests/support/atoms.h"
#include "tests/support/kernel.h"
#include "tests/support/locale.h"
#include "zub/atom.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/symbol.h"

#include <memory>

using AtomText = KernelTest;

// The text is taken by value because the reader wants a writable pointer. readatom_flags moves
// position on by itself and the loop ends when it returns 0, so an empty or blank text gives no
// atoms.
static std::string read(std::string text, long flags = 0) {
    std::vector<char> token(READATOM_TOKEN_SIZE);
    char* characters = text.data();
    long position = 0;
    std::vector<atom> atoms;
    for (atom next;
         readatom_flags(token.data(), &characters, &position, long(text.size()), &next, flags);)
        atoms.push_back(next);
    return describe(atoms);
}

TEST_F(AtomText, ReadsEveryForm) {
    // Text that is not wholly a number stays a symbol: 5. is a float, but +5, 1e5 and 1.2.3 are
    // symbols. Integers too large for 64 bits stop at the limits. Flag 1 keeps commas inside
    // symbols, and 3 keeps semicolons as well.
    const struct {
        const char *text, *atoms;
        long flags = 0;
    } cases[] = {
        {"42 -7 0x1F 0xff -0", "l42 l-7 l31 l255 l0"},
        {"1.5 5. .25 -0.5 -.5 -.", "f1.5 f5 f0.25 f-0.5 f-0.5 f0"},
        {"foo +5 1e5 12abc 0X1F -0x10 0x - . .. 1.2.3 inf nan",
         "sfoo s+5 s1e5 s12abc s0X1F s-0x10 s0x s- s. s.. s1.2.3 sinf snan"},
        {"0x1.5 0x1g 0xg1 0x 00x1 0xa", "s0x1.5 s0x1g s0xg1 s0x s00x1 l10"},
        {"99999999999999999999 -99999999999999999999",
         "l9223372036854775807 l-9223372036854775808"},
        {"a b;c,d", "sa sb ; sc , sd"},
        {"a b;c,d", "sa sb;c,d", 3},
        {"a,b;c", "sa,b ; sc", 1},
        {"$1 $0 $9 $1x $10 $12 \\$1 $ $x", "$1 $0 $9 $$1x $$10 s$12 s$1 s$ s$x"},
        {"\"a b\"c \"\" \"12\" \"a;b\" x\"y z\"", "sa bc s s12 sa;b sxy z"},
        {"\\;x a\\ b c\\\\", "s;x sa b sc\\"},
        {"\"12", "l12"},
        {"\"a b", "sa b"},
        {"  \t\r\n", ""},
        {"", ""},
    };
    for (const auto& c : cases)
        EXPECT_EQ(read(c.text, c.flags), c.atoms) << c.text;
}

TEST_F(AtomText, ReadsOldPatchersTheirWay) {
    // The call returns the setting it replaces, which is what makes the restoring at the end
    // possible.
    const long before = cmdlex_setoldreadatom(1);
    EXPECT_EQ(read("\"abc\" \"a b\" a\"b\"c"), "s\"abc\" sa b sa\"b\"c");
    EXPECT_EQ(read("a;,\"b\""), "sa ; , s\"b\"");
    // In the old way a semicolon separates even between quotes, and quotes around a word without
    // blanks stay part of the symbol.
    EXPECT_EQ(read("\"a;b\""), "sa ; sb");
    EXPECT_EQ(read("x\";"), "sx  ;");
    EXPECT_EQ(read("12 $1 \"12"), "l12 $1 l12");
    EXPECT_EQ(cmdlex_setoldreadatom(before), 1);
}

TEST_F(AtomText, CutsLongTokens) {
    const std::string long_word(40000, 'x');
    // A token holds 32767 bytes. Of 40000 the remaining 7233 become a second symbol, but inside
    // quotes the rest is dropped up to the closing quote.
    EXPECT_EQ(read(long_word), "s" + std::string(32767, 'x') + " s" + std::string(7233, 'x'));
    // Quoted ones are read to their end.
    EXPECT_EQ(read("\"" + long_word + "\" y"), "s" + std::string(32767, 'x') + " sy");
    // Between two characters, also behind a quote.
    std::string accents;
    // 16383 characters of two bytes fill 32766 bytes. One more would need 32768, so the cut comes
    // a byte early and the whole character goes to the next symbol.
    for (int i = 0; i < 16383; ++i)
        accents += "\u00e4";
    for (const char* quotes : {"", "\"\""})
        EXPECT_EQ(read(quotes + accents + "\u00e4b"), "s" + accents + " s\u00e4b") << quotes;
    for (const long old : {0, 1}) {
        const long before = cmdlex_setoldreadatom(old);
        EXPECT_EQ(read(std::string(32766, 'x') + "\xC3\xA4"),
                  "s" + std::string(32766, 'x') + " s\xC3\xA4");
        cmdlex_setoldreadatom(before);
    }
}

namespace {

// Owns a binbuf and frees it through object_free. The conversion below lets a buffer be passed
// wherever a binbuf pointer is wanted.
struct buffer {
    std::unique_ptr<binbuf, void (*)(binbuf*)> held{binbuf_new(),
                                                    [](binbuf* x) { object_free(x); }};

    explicit buffer(std::string text = "") {
        char* characters = text.data();
        EXPECT_EQ(binbuf_text(held.get(), &characters, long(text.size())), 0);
    }
    operator binbuf*() const { return held.get(); }
    std::vector<atom> atoms() const { return atoms_of(held.get()); }
    std::string text() const {
        // The result is copied by its size, before the handle that holds the characters is freed.
        sysmem_handle handle = sysmem_newhandle(1);
        long size = -1;
        EXPECT_EQ(binbuf_totext(held.get(), handle, &size), 0);
        std::string result(*handle, size);
        sysmem_freehandle(handle);
        return result;
    }
};

} // namespace

TEST_F(AtomText, WritesTextThatReadsBack) {
    EXPECT_EQ(buffer("1 2.5 foo;bar, 3").text(), "1 2.5 foo;\rbar, 3");
    // Among these are symbols that would read back as something else if written bare, such as 12,
    // -1.5 or $1. The float 3 must be written with its point, or it would come back as an integer.
    const std::vector<atom> atoms = {
        long_atom(-5),
        float_atom(3),
        float_atom(0.125),
        symbol_atom("a b"),
        symbol_atom("12"),
        symbol_atom("-1.5"),
        symbol_atom("-."),
        symbol_atom("a;b,c"),
        symbol_atom("say \"hi\" \\"),
        symbol_atom("$1"),
        symbol_atom("$1;x"),
        typed_atom(ATYPE_DOLLAR, 3),
        dollar_symbol_atom("1-x"),
        dollar_symbol_atom("1 two words"),
        typed_atom(ATYPE_COMMA, 0),
        symbol_atom("x"),
        typed_atom(ATYPE_SEMI, 0),
        symbol_atom("y"),
    };
    buffer written;
    // With both flags zero the atoms go in as they are: a symbol $1 stays a symbol, whereas
    // binbuf_set would make a dollar atom of it.
    binbuf_insq(written, long(atoms.size()), atoms.data(), 0, 0);
    const std::string text = written.text();
    EXPECT_EQ(describe(buffer(text).atoms()), describe(atoms)) << text;
    EXPECT_EQ(text.substr(0, 24), "-5 3. 0.125 \"a b\" \"12\" \"");
}

TEST_F(AtomText, KeepsThePointInEveryLocale) {
    // Stays in force to the end of the test, so writing, reading, posting and atom_gettext all run
    // under a locale that writes a decimal comma.
    const DecimalComma comma;
    EXPECT_EQ(buffer("1.5").text(), "1.5");
    EXPECT_EQ(read("2.5"), "f2.5");
    post("%.1f", 0.5);
    EXPECT_EQ(posted(), "0.5");
    long size = 0;
    char* text = nullptr;
    const atom half = float_atom(0.5);
    atom_gettext(1, &half, &size, &text, 0);
    EXPECT_STREQ(text, "0.5");
    sysmem_freeptr(text);
}

TEST_F(AtomText, TakesOtherTextAsMacRoman) {
    // A lone 0x8A is not valid UTF-8. In Mac Roman it is a small a with two dots, and 0xD4 and
    // 0xD5 are curly quotes, which here hold "a b" together.
    EXPECT_EQ(describe(buffer("\x8A").atoms()), "s\xC3\xA4");
    EXPECT_EQ(describe(buffer("\xD4"
                              "a b\xD5 c")
                           .atoms()),
              "sa b sc");
}

TEST_F(AtomText, KeepsLongTextsWhole) {
    std::string text;
    for (int i = 0; i < 10000; ++i)
        text += std::to_string(i) + " ";
    char* characters = text.data();
    atombuf* x = nullptr;
    atombuf_text(&x, &characters, long(text.size()));
    ASSERT_EQ(x->count, 10000);
    EXPECT_EQ(x->atoms[0].value.as_long, 0);
    EXPECT_EQ(x->atoms[9999].value.as_long, 9999);
    sysmem_handle handle = sysmem_newhandle(1);
    long size = 0;
    EXPECT_EQ(atombuf_totext(x, handle, &size), 0);
    // The written text has no blank after its last atom, while the source has one after each
    // number.
    EXPECT_EQ(std::string(*handle, size) + " ", text);
    sysmem_lockhandle(handle, 1);
    EXPECT_EQ(atombuf_totext(x, handle, &size), 0);
    EXPECT_NE(sysmem_lockhandle(handle, 0), 0); // as it was
    sysmem_freehandle(handle);
    atombuf_free(x);
    EXPECT_EQ(buffer(text).atoms().size(), 10000u);
    EXPECT_EQ(posted(), "");
}

TEST_F(AtomText, ShowsAtomsInOneLine) {
    const std::vector<atom> numbers = {long_atom(1), float_atom(2.5), symbol_atom("foo")};
    const struct {
        std::vector<atom> atoms;
        long options;
        long precision;
        const char* text;
    } cases[] = {
        {numbers, 0, -1, "1 2.5 foo"},
        {numbers, ATOM_GETTEXT_COMMA_DELIM, -1, "1, 2.5, foo"},
        {numbers, ATOM_GETTEXT_KEEP_ZEROS, 3, "1 2.500 foo"},
        {{symbol_atom("a b")}, 0, -1, "\"a b\""},
        {{symbol_atom("a b")}, ATOM_GETTEXT_SYM_NO_QUOTE, -1, "a b"},
        {{symbol_atom("a")}, ATOM_GETTEXT_SYM_FORCE_QUOTE, -1, "\"a\""},
        {{symbol_atom("a;b")}, 0, -1, "a\\;b"},
        {{symbol_atom("a;b")}, ATOM_GETTEXT_NO_ESCAPE, -1, "a;b"},
        {{dollar_symbol_atom("1x")}, 0, -1, "$1x"},
        {{symbol_atom("foo"), typed_atom(ATYPE_COMMA, 0), symbol_atom("bar")}, 0, -1, "foo, bar"},
        {{symbol_atom("a"), typed_atom(ATYPE_SEMI, 0), symbol_atom("b")}, 0, -1, "a ; b"},
        {{symbol_atom("a"), symbol_atom("\n"), symbol_atom("b")},
         ATOM_GETTEXT_LINEBREAK_NODELIM,
         -1,
         "a\nb"},
        {{float_atom(100), float_atom(2.75)}, 0, 0, "100 3"},
        {{typed_atom(ATYPE_OBJ, 0)}, 0, -1, "<nogood_object>"},
    };
    for (const auto& c : cases) {
        long size = 0;
        char* text = nullptr;
        EXPECT_EQ(atom_gettext_precision(long(c.atoms.size()), c.atoms.data(), &size, &text,
                                         c.options, c.precision),
                  KERR_NONE);
        EXPECT_STREQ(text, c.text);
        // The size counts the terminating zero: "1 2.5 foo" has 9 characters and gives 10.
        EXPECT_EQ(size, long(strlen(c.text)) + 1);
        sysmem_freeptr(text);
    }
}

TEST_F(AtomText, ShowsNoMoreThanTheCallerHasRoomFor) {
    const std::vector<atom> atoms = {long_atom(1), float_atom(1e300)};
    char room[] = "......";
    char* text = room;
    long size = 4;
    EXPECT_EQ(atom_gettext(2, atoms.data(), &size, &text, 0), KERR_NONE);
    // Room for 4 holds three characters and the zero, so the large number is cut to its first
    // digit. The two dots behind show that nothing was written past the room.
    EXPECT_EQ(std::string(room, 6), std::string("1 1\0..", 6));
    size = 0;
    text = nullptr;
    EXPECT_EQ(atom_gettext_precision(2, atoms.data(), &size, &text, ATOM_GETTEXT_KEEP_ZEROS, 1000),
              KERR_NONE);
    // "1 " takes 2, the whole part of 1e300 has 301 digits, then come the point, 256 decimals and
    // the zero: 561. The 1000 decimals asked for are thus limited to 256.
    EXPECT_EQ(size, 2 + 301 + 1 + 256 + 1);
    sysmem_freeptr(text);
    EXPECT_EQ(atom_gettext(-1, atoms.data(), &size, &text, 0), KERR_GENERIC);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
