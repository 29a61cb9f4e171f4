/*
 * Checks how file names, suffixes, first bytes and folders become four-letter types, and how
 * types, suffixes and folders become kinds. The helpers at the top wrap calls that fill codes and
 * buffers, so that a test can compare plain strings, with "(none)" where a call finds nothing.
 * Registered types, sniffers and kinds are state shared by the tests of the process, so the two
 * tests that depend on the exact registrations call begin_anew before and after their work. The
 * final test is about something else: the tags stored in an extended attribute of a file, read
 * back both raw and through the functions that write them.
 */
#include "files/paths/fileref.h"
#include "files/searchpath/searchpath.h"
#include "files/types/filesuffixes.h"
#include "files/types/filetags.h"
#include "tests/files/support/search.h"
#include "tests/support/atoms.h"
#include "tests/support/kept.h"
#include "tests/support/stored.h"
#include "zub/attr.h"
#include "zub/fileformat.h"
#include "zub/filekind.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cstring>
#include <fcntl.h>
#include <sys/xattr.h>
#include <unistd.h>

namespace {

using FileFormat = FolderTest;

// Drops kinds before types, then registers the types afresh. Whatever a test added with
// fileformat_add or filekind_define is gone afterwards, so a test has to add its own entries after
// this call, not before.
void begin_anew() { // other tests add some
    filekind_shutdown();
    fileformat_shutdown();
    fileformat_init();
}

// Asks for the type of a file in the folder id. The codes in types are the ones that will do, in
// order; with an empty list the count is 0 and no type is ruled out.
std::string type_of(const std::string& name, t_pathid id,
                    std::initializer_list<const char*> types = {}) {
    std::vector<uint32_t> codes;
    for (const char* each : types)
        codes.push_back(type_code(each));
    uint32_t type = 0;
    if (!fileformat_filetype(name.c_str(), id, &type, codes.data(), (short)codes.size(), 1))
        return "(none)";
    // Four letters and the terminating zero.
    char text[5];
    fileformat_typetostring(type, text);
    return text;
}

// Judges bytes in memory without a file. With a type, only that one is asked for, so data of
// another type gives "(none)" and not the other type's name. Without one the count is 0, and the
// pointer to wanted is passed all the same.
std::string sniffed(const std::string& data, const char* type = nullptr) {
    uint32_t found = 0;
    const uint32_t wanted = type ? type_code(type) : 0;
    if (!fileformat_sniffdata(data.data(), data.size(), &found, &wanted, type ? 1 : 0))
        return "(none)";
    char text[5];
    fileformat_typetostring(found, text);
    return text;
}

// Takes the name by value because the call shortens it in place. It goes back through c_str()
// since the string still has its old length: "x.zubpat" stays 8 characters long with a zero at
// index 1, and only the part before the zero, "x", is wanted.
std::string stripped(std::string name, std::initializer_list<const char*> types, long all = 0) {
    std::vector<uint32_t> codes;
    for (const char* each : types)
        codes.push_back(type_code(each));
    fileformat_stripsuffixnosub(name.data(), codes.data(), (short)codes.size(), all);
    return name.c_str();
}

} // namespace

TEST_F(FileFormat, TakesSomeFoldersForFiles) {
    const struct {
        const char *name, *extension; // null: a folder
        const char* type;
    } cases[] = {{"countdown.zbo", "zbo", "iLaX"}, {"synth.component", "component", "AUpi"},
                 {"editor.app", "app", "APPL"},    {"kernel.framework", "framework", "FMWK"},
                 {"songs", nullptr, "fold"},       {"songs.old", nullptr, "fold"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        std::filesystem::create_directory(folder / c.name);
        fileref ref;
        ASSERT_EQ(fileref_fromdiskpath(&ref, (folder / c.name).string()), 0);
        char* extension = nullptr;
        uint32_t type = 0;
        EXPECT_EQ(fileformat_ispackage(&ref, &extension, &type) != 0, c.extension != nullptr);
        // For a plain folder both sides are null, which EXPECT_STREQ takes as equal. The extension
        // belongs to the caller, who frees it below, null included.
        EXPECT_STREQ(extension, c.extension);
        sysmem_freeptr(extension);
        EXPECT_EQ(fileref_getfiletype(&ref, 0), type_code(c.type));
        // The same fileref goes from folder to file as the flag changes, even "songs", which has
        // no extension to make it a package.
        for (const long forced : {0, 1}) { // whoever opens it decides
            fileref_forcepackage(&ref, forced);
            EXPECT_EQ(fileref_isfolder(&ref) != 0, !forced);
        }
        // The type from fileformat_ispackage is compared for packages alone; that a plain folder
        // is "fold" was asked of fileref_getfiletype above.
        if (c.extension) {
            EXPECT_EQ(type, type_code(c.type));
        }
    }
}

TEST_F(FileFormat, LooksIntoFilesWhoseSuffixSeveralTypesShare) {
    const struct {
        const char* name;
        std::string content;
        const char* type;
    } cases[] = {
        {"text.pat", "zub v2;", "TEXT"},
        {"binary.PAT", std::string("\2\0\0\0pzub", 8), "zubb"},
        {"neither.pat", std::string("\1\0\0\0", 4), "zubb"}, // the first that has the suffix
        {"sound.txt", "RIFF....WAVE", "TEXT"},               // the suffix decides
        {"wave", std::string("RIFF\0\0\0\0WAVE", 12), "WAVE"},
        {"x.unknown", "GIF\1", "GIFf"},
        {"nothing", "\1\2\3", "(none)"},
        {"folder.x/file", "", "(none)"},
    };
    for (const auto& c : cases) {
        write(c.name, c.content);
        // Writing "folder.x/file" is a way to make a folder with a dot in its name. The question
        // is then about the folder, and the "(none)" of that row is not used.
        if (strchr(c.name, '/'))
            EXPECT_EQ(type_of("folder.x", id()), "fold");
        else
            EXPECT_EQ(type_of(c.name, id()), c.type) << c.name;
    }
    // Here the folder comes into being through a file deep inside it, and still has the type of
    // its suffix.
    write("p.zbo/Contents/x", "");
    EXPECT_EQ(type_of("p.zbo", id()), "iLaX");
}

TEST_F(FileFormat, KnowsTypesByTheirFirstBytes) {
    const std::string cut = "FORM";
    // The four bytes are plain letters, so they pass as text when no type is asked for, yet are
    // enough for AIFF when that is the one wanted.
    EXPECT_EQ(sniffed(cut), "TEXT");
    EXPECT_EQ(sniffed(cut, "AIFF"), "AIFF");
    // Empty data counts as text, but not as a type that has to show a signature.
    EXPECT_EQ(sniffed(""), "TEXT");
    EXPECT_EQ(sniffed("", "AIFF"), "(none)");
    // The byte E9 is no complete UTF-8 here, but passes as a single-byte letter. The byte 80
    // alone, on the next line, does not.
    EXPECT_EQ(sniffed("caf\xE9\t\r\n"), "TEXT");
    EXPECT_EQ(sniffed("\x80"), "(none)");
    // Sixteen bytes are looked at, as the lines with the spaces show. The first nine characters
    // take 15 bytes (2+1+2+1+3+2+2+2), so the sixteenth is the first half of the next letter. Such
    // a half at the end must not turn text into something unknown.
    EXPECT_EQ(sniffed("\u00C9t\u00E9 \u201CПесня\u201D"), "TEXT"); // cut inside a character
    // C3 89 is a whole letter, and the second 89 has nothing before it to belong to.
    EXPECT_EQ(sniffed("\u00C9\x89"), "(none)");
    EXPECT_EQ(sniffed("\xFF\xD8\xFF\xE0\x01\x10JFIF"), "JPEG");
    EXPECT_EQ(sniffed(std::string(16, ' ') + "\1"), "TEXT"); // only the beginning counts
    EXPECT_EQ(sniffed(std::string(15, ' ') + "\1"), "(none)");
    // Each row has bytes that pass for a type and bytes that just miss it. Lengths are given where
    // the data has zeros in it.
    const struct {
        const char* type;
        std::string is, isnot;
    } cases[] = {
        {"TEXT", "\t\v\r ~\xA0\xFF", "a\x7F"},
        {"TEXT", "\xE2\x82\x80 \xF0\x9D\x84\x80", "\xE2\x82\x80\x80"},
        {"TEXT", "\xC2\x80", "\xC1\x80"},
        {"TEXT", "\xEF\xBF\x80", "\xDF\xBF\x80"},
        {"zubb", std::string("\2\0\0\0p", 5), std::string("\2\0\0\0", 4)},
        {"zubb", std::string("\3\0\0\0p", 5), std::string("\4\0\0\0p", 5)},
        {"zb@c", "zb@c\1", "zb@d"},
        {"AIFF", "FORM\1\2\3\4AIFC", "FORM\1\2\3\4AIGC"},
        {"NxTS", ".snd\1", ".sne"},
        {"WAVE", "RIFF\1\2\3\4WAVE", "RIFF\1\2\3\4AVI "},
        {"Midi", "MThd\1", "MTrk"},
        {"GIFf", "GIF\1", "GIG"},
        {"JPEG", "\xFF\xD8\xFF\1\2\3\4\5\6\7", "\xFF\xD8\xFE\1\2\3\4\5\6\7"},
        {"MooV", "\1\2\3\4moov", "moov\1\2\3\4"},
    };
    for (const auto& c : cases) {
        // PrintToString makes the control bytes readable when a row fails.
        EXPECT_EQ(sniffed(c.is, c.type), c.type) << testing::PrintToString(c.is);
        EXPECT_EQ(sniffed(c.isnot, c.type), "(none)") << testing::PrintToString(c.isnot);
    }

    // More positions than a file is read for.
    std::vector<atom> pattern{symbol_atom("long"), long_atom(1), symbol_atom("b"),
                              symbol_atom("*")};
    // After the name of the type there is one atom for each byte: 1 for the byte \1, "b" for the
    // letter, "*" for whatever is there, then "z" 996 times.
    pattern.resize(1000, symbol_atom("z"));
    fileformat_definesniffer(nullptr, nullptr, (long)pattern.size(), pattern.data());
    // 403 bytes against 999 positions: data that ends before the pattern does can still match.
    EXPECT_EQ(sniffed("\1b?" + std::string(400, 'z')), "long");
    // The "y" is the 24th byte, where the pattern wants a "z".
    EXPECT_EQ(sniffed("\1b?" + std::string(20, 'z') + "y"), "(none)");
    // The first for a type stays.
    for (const char* letter : {"x", "y"}) {
        // A float holds a place without naming its byte: 7 stands here, and "*", which is 42,
        // passes below.
        atom once[] = {symbol_atom("once"), long_atom(2), float_atom(7), symbol_atom(letter)};
        fileformat_definesniffer(nullptr, nullptr, 4, once);
    }
    // Had the second definition replaced the first, "x" would fail here and "y" would pass; had it
    // been added, both would pass.
    EXPECT_EQ(sniffed("\2*x", "once"), "once");
    EXPECT_EQ(sniffed("\2*y", "once"), "(none)");
    EXPECT_EQ(sniffed("\2*z", "once"), "(none)");
}

// Whoever looks into files itself gets their beginning, and how long they are.
TEST_F(FileFormat, AsksWhoeverKnowsAType) {
    // Both are static so that the lambda can use them without a capture, which leaves it
    // convertible to a plain function pointer.
    static std::string s_asked;
    static const char pattern[] = "mine";
    const auto answer = [](sysfile* file, const uint8_t* bytes, long count, uint64_t size,
                           const void* given) {
        // Logs how many bytes were handed over, the whole size, the last of the bytes and whether
        // there is a file. With a count of 0 it looks at bytes[0], so the pointer has to be good
        // even then.
        s_asked += std::to_string(count) + " of " + std::to_string(size) + ", " +
                   (char)bytes[count ? count - 1 : 0] + (file ? " in a file" : "") +
                   (given == pattern ? "" : " without its pattern") + "; ";
        // Says yes only to more than five bytes, so Sht2, which asks for three, never matches.
        return (long)(count > 5);
    };
    // The number is how many bytes the sniffer would like. The log below shows what it gets: 1000
    // comes down to 256, 3 stays, and -5 becomes 0.
    fileformat_installsniffer(type_code("Lng1"), answer, 1000, pattern);
    fileformat_installsniffer(type_code("Sht2"), answer, 3, pattern);
    fileformat_installsniffer(type_code("Non3"), answer, -5, pattern);
    // 1 + 254 + 3 + 42 is 300 bytes, and the byte at index 255 is the "b". The last byte in the
    // log thus tells exactly where the data was cut.
    const std::string text = "\1" + std::string(254, 'a') + "bcd" + std::string(42, 'e');
    write("long", text);
    EXPECT_EQ(sniffed(text, "Lng1"), "Lng1");
    // Sht2 is asked first and refuses, so the log has two entries for this one call, in the order
    // of the list.
    EXPECT_EQ(type_of("long", id(), {"Sht2", "Lng1"}), "Lng1");
    EXPECT_EQ(sniffed(text, "Non3"), "(none)");
    EXPECT_EQ(s_asked, "256 of 300, b; 3 of 300, a in a file; 256 of 300, b in a file; "
                       "0 of 300, \1; ");
    // Stands after the log has been compared, because this call makes the sniffer write to it
    // again.
    EXPECT_FALSE(keeps_something([this] { type_of("long", id(), {"Lng1"}); }));
}

TEST_F(FileFormat, StripsSuffixesThatNamesMayGoWithout) {
    EXPECT_EQ(stripped("x.zubpat", {"JSON"}), "x");
    EXPECT_EQ(stripped("x.ZubPat", {"JSON"}), "x");
    // .zubhelp belongs to JSON as .zubpat does, but is taken off only when all suffixes are asked
    // for, as on the next line.
    EXPECT_EQ(stripped("x.zubhelp", {"JSON"}), "x.zubhelp");
    EXPECT_EQ(stripped("x.zubhelp", {"JSON"}, 1), "x");
    EXPECT_EQ(stripped("x.zubpat", {"TEXT"}), "x.zubpat");
    // An empty list means any type, and only the last suffix goes.
    EXPECT_EQ(stripped("x.y.txt", {}), "x.y");
    EXPECT_EQ(stripped("x", {"JSON"}), "x");
    char any[] = "x.zubpat";
    const uint32_t none = 0;
    fileformat_stripsuffix(any, &none, 0); // no types are all of them
    EXPECT_STREQ(any, "x");

    char suffix[64], base[FILE_NAME_SIZE];
    // ".a" and 40 letters of two bytes are 82 bytes, while the buffer takes 63 and a zero. Cutting
    // at 63 would split the 31st letter, so 62 remain: 2 and 30 times 2.
    std::string accents = ".a";
    for (int i = 0; i < 40; ++i)
        accents += "\u00E9";
    fileformat_suffix(accents.c_str(), suffix);
    EXPECT_EQ(suffix, accents.substr(0, 62)); // no half of a letter
    // A name that is nothing but a suffix keeps it as its base, so that no file ends up without a
    // name.
    fileformat_divide(".txt", suffix, base);
    EXPECT_STREQ(base, ".txt");
    // The suffix starts at the last dot and has 201 bytes. With one byte to a letter the buffer is
    // filled to its last place.
    fileformat_suffix((".txt." + std::string(200, 'x')).c_str(), suffix);
    EXPECT_EQ(strlen(suffix), 63u);
    const uint32_t text = type_code("TEXT");
    // From here on one type has a suffix of two parts, which has to win over the shorter one that
    // ends the same way.
    fileformat_add(gensym(".zubref.xml"), gensym("TEXT"), 0, nullptr, gensym("reffile"));
    fileformat_typesuffix("a.zubref.xml", suffix, &text, 1);
    EXPECT_STREQ(suffix, ".zubref.xml");
    // ".other.xml" is not registered, so the short suffix is found, and it comes back in small
    // letters whatever the name has.
    fileformat_typesuffix("a.other.XML", suffix, &text, 1);
    EXPECT_STREQ(suffix, ".xml");
    fileformat_add(gensym(".xml"), gensym("XMLt"), 0, nullptr, nullptr);
    EXPECT_EQ(stripped("a.other.xml", {"XMLt"}), "a.other");
    // Both parts go at once; taking off only ".xml" would leave "a.zubref".
    EXPECT_EQ(stripped("a.zubref.xml", {"TEXT"}), "a");
}

TEST_F(FileFormat, RegistersASuffixOnceForEachType) {
    // Neither capitals nor the spaces that fill a type up to four letters make a new entry. The
    // second call changes the description of the first.
    fileformat_add(gensym(".one"), gensym("ab"), 0, gensym("first"), nullptr);
    fileformat_add(gensym(".ONE"), gensym("ab  "), 0, gensym("second"), nullptr);
    symbol *suffixes[8], *descriptions[8];
    long count;
    fileformat_typetosuffix_description(type_code("ab"), suffixes, descriptions, &count);
    ASSERT_EQ(count, 1);
    EXPECT_STREQ(descriptions[0]->name, "second");
    symbol* name;
    fileformat_filetypetosym(type_code("ab"), &name);
    EXPECT_STREQ(name->name, "ab");
    // The bytes are "a", "b", a space and a zero; neither of the last two shows in the name.
    fileformat_filetypetosym(0x61622000, &name);
    EXPECT_STREQ(name->name, "ab");
    fileformat_add(gensym(".untold"), gensym("unto"), 0, nullptr, nullptr);
    fileformat_typetosuffix_description(type_code("unto"), suffixes, descriptions, &count);
    ASSERT_EQ(count, 1);
    // A missing description is given back as an empty symbol, not as null, so it can be read
    // without a check.
    EXPECT_STREQ(descriptions[0]->name, "");
}

// What is tried when a name has no suffix, and which names have one.
TEST_F(FileFormat, KnowsWhichSuffixesNamesGoWithout) {
    begin_anew();
    const uint32_t types[] = {type_code("JSON"), type_code("zubb"), type_code("nope"),
                              type_code("mSnp")};
    // most limits the suffixes of each type, not the whole list: with 2 types and 1 each, JSON
    // gives .zubpat and zubb gives .pat. An unknown type such as "nope" adds nothing.
    const auto tried = [&](short count, long most) {
        std::string all;
        for (const symbol* each : suffixes_tried(types, count, most))
            all += each->name;
        return all;
    };
    // .zubhelp is absent although JSON has it, since a name may not go without it.
    EXPECT_EQ(tried(4, 64), ".zubpat.pat.zbb.zubsnip");
    EXPECT_EQ(tried(2, 1), ".zubpat.pat");
    EXPECT_EQ(tried(1, 0), "");
    fileformat_add(gensym(".whole.xml"), gensym("whol"), 0, nullptr, nullptr);
    const uint32_t whole = type_code("whol");
    const struct {
        const char* name;
        // Where the suffix begins, or the length of the name if there is none.
        size_t start;
        bool json, page, ambiguous;
    } cases[] = {{"a.ZUBPAT", 1, true, false, false},      {"a.zubhelp", 1, true, false, false},
                 {"a.pat", 1, false, false, true},         {"a.whole.xml", 1, false, true, false},
                 {"a.b.whole.XML", 3, false, true, false}, {"a.other.xml", 1, false, false, false},
                 {"xml", 3, false, false, false},          {".xml", 0, false, false, false},
                 {"a.", 1, false, false, false},           {"", 0, false, false, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(suffix_start(c.name), c.start);
        EXPECT_EQ(has_suffix_of(c.name, types, 1), c.json);
        EXPECT_EQ(has_suffix_of(c.name, &whole, 1), c.page);
        // For a name without a suffix this points at the terminating zero, so the question is put
        // about an empty string.
        EXPECT_EQ(suffix_isambiguous(c.name + c.start), c.ambiguous);
    }
    // Takes .whole.xml away again, so that it is not there for the tests that follow.
    begin_anew();
}

TEST_F(FileFormat, ListsTypesInTheirOrder) {
    uint32_t types[TYPELIST_MOST];
    short count;
    // Fills types and count of the test itself, not copies, which is why the checks at the end can
    // look into the list made last.
    const auto listed = [&](long flags) {
        typelist_make(types, flags, &count);
        std::string names;
        for (short i = 0; i < count; ++i) {
            char text[5];
            fileformat_typetostring(types[i], text);
            names += text + std::string(" ");
        }
        return names;
    };
    EXPECT_EQ(listed(TYPELIST_PATCHERS), "JSON zubb TEXT FxoX mPrj mZip mLsn mPak ");
    EXPECT_EQ(listed(TYPELIST_EXTERNALS), "iLaX ");
    EXPECT_EQ(listed(TYPELIST_COLLECTIVES), "zb@c ");
    EXPECT_EQ(listed(TYPELIST_DEVICES), "kdev ");
    EXPECT_EQ(listed(TYPELIST_SNAPSHOTS), "zb@s ");
    EXPECT_EQ(listed(TYPELIST_CODE), "fDSP fVBL ");
    EXPECT_EQ(listed(TYPELIST_SNIPPETS), "mSnp ");
    EXPECT_EQ(listed(0), "");
    // 79 is 64 + 8 + 4 + 2 + 1, five flags at once. The groups have an order of their own, with
    // the externals before the patchers.
    EXPECT_EQ(listed(79), "iLaX JSON zubb TEXT FxoX mPrj mZip mLsn mPak zb@c kdev mSnp ");
    EXPECT_TRUE(typelist_included(type_code("kdev"), types, count));
    EXPECT_FALSE(typelist_included(type_code("zb@s"), types, count));
    // A count of 0 stands for no restriction, so even a type that was just found missing is
    // included.
    EXPECT_TRUE(typelist_included(type_code("zb@s"), types, 0));
}

TEST_F(FileFormat, KindsHoldForSmallAndCapitalLetters) {
    fileformat_add(gensym(".shot"), gensym("SHOT"), 0, nullptr, gensym("shotfile"));
    fileformat_add(gensym(".REEL"), gensym("REEL"), 0, nullptr, gensym("reelfile"));
    fileformat_add(gensym(".cue.xml"), gensym("CUES"), 1, nullptr, gensym("cuefile"));
    // A type shorter and a type longer than four letters have to lead to their kinds just the
    // same.
    fileformat_add(gensym(".brief"), gensym("br"), 0, nullptr, gensym("brieffile"));
    fileformat_add(gensym(".verbose"), gensym("verbose"), 0, nullptr, gensym("verbosefile"));
    const struct {
        const char *name, *type, *kind;
    } cases[] = {
        {"one.shot", nullptr, "shotfile"},   {"TWO.SHOT", nullptr, "shotfile"},
        {"Three.Shot", nullptr, "shotfile"}, {"four.reel", nullptr, "reelfile"},
        {"FIVE.REEL", nullptr, "reelfile"},  {"SIX.SHOT", "REEL", "shotfile"}, // the suffix decides
        {"SEVEN", "REEL", "reelfile"},       {"EIGHT", nullptr, "file"},
        {"NINE.SHOTS", nullptr, "file"},     {"ten.cue.xml", nullptr, "cuefile"},
        {"Ten.Cue.XML", nullptr, "cuefile"}, {"cue.xml", nullptr, "file"},
        {"a.brief", nullptr, "brieffile"},   {"a.verbose", nullptr, "verbosefile"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // A failing call still sets the kind, to "file", so the name below can be read either way.
        const long missing = strcmp(c.kind, "file") ? 0 : -1;
        symbol* kind = nullptr;
        const uint32_t type = c.type ? type_code(c.type) : 0;
        EXPECT_EQ(filekind_getname_fromfilename(c.name, type, &kind), missing);
        EXPECT_STREQ(kind->name, c.kind);
        // A type handed in by the caller has no counterpart in a file on the disk, so these rows
        // end here.
        if (c.type)
            continue;
        // The byte 1 is no text, so the content cannot supply a type that the name alone does not
        // have.
        write(c.name, "\1"); // a file on the disk says the same
        EXPECT_EQ(filekind_getname(c.name, id(), &kind), missing);
        EXPECT_STREQ(kind->name, c.kind);
    }
}

TEST_F(FileFormat, KindsOfAFolderReachThreeLevelsDown) {
    const std::vector<atom> definition{symbol_atom("example"), symbol_atom("@parent"),
                                       symbol_atom("patcher"), symbol_atom("@folder"),
                                       symbol_atom("examples")};
    filekind_define(nullptr, nullptr, (long)definition.size(), (atom*)definition.data());
    const struct {
        const char *folder, *kind;
    } cases[] = {
        {"examples", "example"},
        {"examples/1/2/3", "example"},
        {"examples/1/2/3/4", "patcher"},
        {"other", "patcher"},
    };
    symbol* kind;
    for (const auto& c : cases) {
        write(std::string(c.folder) + "/a.zubpat", "{}");
        EXPECT_EQ(filekind_getname("a.zubpat", id(c.folder), &kind), 0);
        EXPECT_STREQ(kind->name, c.kind) << c.folder;
    }
    filekind* example = nullptr;
    ASSERT_EQ(filekind_getobj("a.zubpat", id("examples"), &example), 0);
    // The folder has to be on the search list for its name to be found. It is taken off again
    // below, so that later lookups do not search it.
    path_build(&s_pathlist_search, id("examples"), 0);
    t_pathid known = 0; // of that name, wherever it is searched
    EXPECT_EQ(path_sysnameinpath("examples", &known), 0);
    EXPECT_EQ(object_attr_getlong(example, gensym("definedpath")), known);
    path_removefromlist(&s_pathlist_search, id("examples"));
    EXPECT_EQ(object_attr_getsym(example, gensym("parent")), gensym("patcher"));
    // The kind that does not depend on a folder has 0 for the path and an empty symbol, not null,
    // for the parent.
    ASSERT_EQ(filekind_getobj("a.zubpat", id("other"), &example), 0);
    EXPECT_EQ(object_attr_getlong(example, gensym("definedpath")), 0);
    EXPECT_EQ(object_attr_getsym(example, gensym("parent")), gensym(""));
    // A folder is no kind of file, so the call fails, but the name it sets says what was found.
    EXPECT_EQ(filekind_getname("examples", id(), &kind), -1);
    EXPECT_STREQ(kind->name, "folder");
    write("x.nothing", "\1");
    EXPECT_EQ(filekind_getname("x.nothing", id(), &kind), -1);
    EXPECT_STREQ(kind->name, "file");
    EXPECT_EQ(filekind_getname_fromfilename("a.help", 0, &kind), 0);
    EXPECT_STREQ(kind->name, "helpfile");
}

// All that is known about types, suffixes and kinds, and what it makes of names and files.
TEST_F(FileFormat, TellsAllOfNamesAndFiles) {
    begin_anew();
    std::string result;
    const auto as_text = [](uint32_t type) {
        char text[5];
        fileformat_typetostring(type, text);
        return std::string(type ? text : "none");
    };
    symbol* kinds[] = {gensym("soundfile"), gensym("take"), gensym("textfile")};
    // Two types share one suffix that differs only in capitals. The second passes a count of 0, so
    // the kinds in its array are not to be used.
    fileformat_addmulti(gensym(".Take"), gensym("TAKE"), 0, gensym("Take"), 3, kinds);
    fileformat_addmulti(gensym(".take"), gensym("TAK2"), FILEFORMAT_KEEP_SUFFIX, nullptr, 0, kinds);
    fileformat_add(gensym(".a.xml"), gensym("AXML"), 0, nullptr, gensym("page"));
    // Definitions with nothing in them, with an empty name, given twice, with themselves as
    // parent, and with a chain of parents: "other" leads to "take", which was redefined before.
    // Their order matters, since later ones meet what earlier ones left.
    const std::vector<std::vector<const char*>> definitions{
        {},
        {""},
        {"take", "@parent", "soundfile", "@folder", "takes", "@showextension", "1"},
        {"other", "@parent", "soundfile", "@folder", "others"},
        {"take", "@parent", "none"},
        {"soundfile", "@parent", "soundfile"},
        {"other", "@parent", "take"},
        {"alone"},
    };
    for (const auto& definition : definitions) {
        std::vector<atom> atoms;
        for (const char* each : definition)
            atoms.push_back(*each == '1' ? long_atom(1) : symbol_atom(each));
        filekind_define(nullptr, nullptr, (long)atoms.size(), atoms.data());
    }
    filekind_seticonfileforname(gensym("other"), gensym("own.png"));
    filekind_seticonfileforname(gensym("no such"), gensym("own.png"));
    // Called only to get rid of messages posted so far, so that the text collected below begins
    // with the two listings.
    posted();
    fileformat_printlist();
    filekind_dump();
    result += posted() + "\n";

    long count;
    symbol** names;
    // The array of names and each array of types are the caller's to free; the symbols in them are
    // not.
    filekind_getnames(&count, &names);
    for (long i = 0; i < count; ++i) {
        uint32_t* types;
        long number;
        char suffixes;
        const long code = filekind_getfiletypes(names[i], &number, &types, &suffixes);
        result += "kind " + std::string(names[i]->name) + ", icon " +
                  filekind_geticonfileforname(names[i])->name + ", " + std::to_string(code) +
                  (suffixes ? " with suffixes" : "");
        for (long k = 0; k < number; ++k)
            result += " " + as_text(types[k]);
        result += "\n";
        sysmem_freeptr(types);
    }
    sysmem_freeptr(names);
    // The sevens show that a failing call clears its results and does not just leave them alone.
    long none = 7;
    uint32_t* types;
    char suffixes = 7;
    EXPECT_EQ(filekind_getfiletypes(gensym("no such"), &none, &types, &suffixes), -1);
    EXPECT_EQ(none, 0);
    EXPECT_EQ(suffixes, 0);
    EXPECT_EQ(filekind_geticonfileforname(gensym("no such")), nullptr);

    for (const char* text : {"TEXT", "JSON", "zubb", "TAKE", "none"}) {
        symbol *found[8], *first;
        fileformat_typetosuffix(type_code(text), found, &count);
        fileformat_typetofirstsuffix(type_code(text), &first);
        result += std::string("type ") + text + ", first " + first->name + ", all";
        for (long i = 0; i < count; ++i)
            result += std::string(" ") + found[i]->name;
        result += "\n";
    }
    const uint32_t wanted[] = {type_code("JSON"), type_code("TAKE"), type_code("AXML")};
    for (const char* name : {"", "a", ".txt", "a.txt", "a.b.TXT", "a.", "a.pat", "a.zubpat",
                             "a.zubhelp", "a.TAKE", "b.a.xml", "b.c.xml", ".xml", "a.none"}) {
        char suffix[64], base[FILE_NAME_SIZE], shortened[FILE_NAME_SIZE], same[64];
        // The 7 would show up if it were used, so the type counts only when fileformat_type says
        // it found one; otherwise 0 is printed as "none".
        uint32_t type = 7;
        fileformat_divide(name, suffix, base);
        result += "name \"" + std::string(name) + "\": " + base + " and " + suffix;
        fileformat_suffix(name, suffix);
        const long has = fileformat_type(name, &type);
        result += ", suffix \"" + std::string(suffix) + "\" of " + as_text(has ? type : 0) + " " +
                  as_text(fileformat_suffixtotype(suffix)) + ", flags " +
                  std::to_string(fileformat_getflags(name)) +
                  (fileformat_subok(suffix) ? ", may go without" : "");
        fileformat_typesuffix(name, same, wanted, 3);
        // Worked on as a copy, since the suffix is cut off in place and name is needed again
        // below.
        strcpy(shortened, name);
        fileformat_stripsuffix(shortened, wanted, 3);
        result += "\n  of three types: \"" + std::string(same) + "\", without " + shortened +
                  ", could be " + std::to_string(fileformat_suffixcouldmap(name, wanted[1]));
        // The same name without a type, with one of its own and with a foreign one, to show when
        // the type has a say. A question mark stands for a call that failed.
        for (const char* given : {"", "TEXT", "TAK2"}) {
            symbol* kind;
            const long code =
                filekind_getname_fromfilename(name, *given ? type_code(given) : 0, &kind);
            result += std::string(", kind ") + kind->name + (code ? "?" : "");
        }
        result += "\n";
    }
    for (const char* name :
         {"a.take", "takes/a.take", "takes/x/y/z/a.take", "takes/x/y/z/0/a.take", "others/a.Take",
          "takes/others/a.take", "others/takes/a.take", "text", "a.txt", "bare"}) {
        // "bare" has neither a suffix nor text in it, so nothing gives it a type.
        write(name, strcmp(name, "bare") ? "text" : std::string("\1\2"));
        const std::filesystem::path path = name;
        const std::string file = path.filename();
        const t_pathid where = id(path.parent_path());
        symbol *type, *suffix, *kind;
        filekind_gettypeandsuffix(file.c_str(), where, &type, &suffix);
        const long code = filekind_getname(file.c_str(), where, &kind);
        result += "file " + std::string(name) + ": " + type->name + " " + suffix->name + " " +
                  kind->name + (code ? "?" : "");
        filekind* found = nullptr;
        if (!filekind_getobj(file.c_str(), where, &found))
            for (const char* attribute : {"parent", "name", "showextension", "definedpath",
                                          "definedfoldername", "iconfile"}) {
                result += ", " + std::string(attribute) + " " + describe(found, attribute);
                if (!strcmp(name, "bare") || !strcmp(name, "a.txt"))
                    result +=
                        object_method(object_attr_get(found, gensym(attribute)), gensym("canset"))
                            ? ""
                            : " (fixed)";
            }
        result += "\n";
    }
    // Takes the whole text at once, so the order and the wording of what is appended above are
    // part of the expectation.
    expect_stored("tests/files/types/fileformat.txt", result);
    begin_anew();
}

// On disks that go from one machine to another.
TEST_F(FileFormat, IsKeptBesideTheContentTheHighestByteFirst) {
    write("a.txt", "text");
    const std::string path = folder / "a.txt";
    // Reads the attribute past the functions under test, to see the bytes themselves. They have no
    // terminating zero, so the size makes the string, and "none" stands for an absent attribute.
    const auto stored = [&] {
        char bytes[32];
        const ssize_t size = getxattr(path.c_str(), "user.zub.tags", bytes, sizeof bytes);
        return size < 0 ? "none" : std::string(bytes, (size_t)size);
    };
    EXPECT_TRUE(filetags_write(path, {})); // nothing to remove
    ASSERT_TRUE(filetags_write(path, {type_code("TEXT"), type_code("zub2"), 0x0102030405060708}));
    // Writing was reported as a success although nothing was kept, so only the raw attribute tells
    // whether the rest can be tested here.
    if (stored() == "none")
        GTEST_SKIP() << "the disk keeps no attributes";
    // Four bytes of type, four of creator and eight of date, which make 16. The \10 is octal for
    // 8.
    EXPECT_EQ(stored(), "TEXTzub2\1\2\3\4\5\6\7\10");
    const filetags back = filetags_read(path);
    EXPECT_EQ(back.type, type_code("TEXT"));
    EXPECT_EQ(back.creator, type_code("zub2"));
    EXPECT_EQ(back.created, 0x0102030405060708u);
    const int file = open(path.c_str(), O_RDWR | O_CLOEXEC);
    // Tags that are all zero take the attribute away and do not store 16 zeros. From here on the
    // open file is used in place of the path.
    filetags_write(file, {});
    EXPECT_EQ(stored(), "none");
    filetags_write(file, {0, 0, 5}); // one of the three is worth it
    EXPECT_EQ(stored(), std::string(15, 0) + "\5");
    write("b.txt", "text");
    const int other = open((folder / "b.txt").c_str(), O_RDWR | O_CLOEXEC);
    filetags_copy(file, other);
    EXPECT_EQ(filetags_read(folder / "b.txt").created, 5u);
    EXPECT_TRUE(filetags_write(path, {}));
    // A source without tags leaves those of the target alone: the 5 copied before is still there.
    filetags_copy(file, other); // there is nothing to copy
    EXPECT_EQ(filetags_read(folder / "b.txt").created, 5u);
    close(other);
    EXPECT_TRUE(filetags_write("/proc/self/comm", {1, 2, 3})); // where nothing is kept
    EXPECT_EQ(filetags_read("/proc/self/comm").type, 0u);
    close(file);
    // An absent attribute is fine, an absent file is not, even with nothing to write.
    EXPECT_FALSE(filetags_write(folder / "missing", {}));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
