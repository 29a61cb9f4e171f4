/*
 * Tests how dictionaries are copied, written to disk and read back, and shown as text. Most tests
 * build one from JSON with from(), act on it and compare text_of() with compact JSON, so the order
 * of keys counts as much as the values. Tests that write use a folder which the fixture makes
 * after the kernel is set up and removes before it is torn down. The failure tests share one
 * demand: a dictionary or file is either whole or left as it was.
 */
#include "kernel/containers/dictionary.h"
#include "kernel/containers/dictionary_files.h"
#include "tests/support/failing.h"
#include "tests/support/kernel.h"
#include "zub/atomarray.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/zubstring.h"

#include <gtest/gtest.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <sstream>
#include <string>
#include <sys/resource.h>
#include <sys/stat.h>
#include <thread>

namespace {

namespace fs = std::filesystem;

// Each test starts with an empty folder. The counts of directory entries below rely on this: a
// temporary file left behind by a write would be one too many.
class DictionaryFiles : public KernelTest {
protected:
    void SetUp() override {
        KernelTest::SetUp();
        char name[] = "/tmp/dictionary_files_XXXXXX";
        folder = mkdtemp(name);
    }
    void TearDown() override {
        fs::remove_all(folder);
        KernelTest::TearDown();
    }

    fs::path folder;
};

_dictionary* from(const char* json) {
    _dictionary* d = dictionary_fromjson(json);
    EXPECT_NE(d, nullptr) << json;
    return d;
}

// One line: blanks and line ends are for people.
std::string text_of(_dictionary* d) {
    // The text comes as a handle, hence the double dereference, and is freed here. Blanks inside
    // string values are dropped too, so expected texts must not hold any.
    sysmem_handle text;
    EXPECT_EQ(dictionary_serializeblob(d, &text), 0);
    std::string compact;
    for (const char* c = *text; *c; ++c)
        if (!isspace(*c))
            compact += *c;
    sysmem_freehandle(text);
    return compact;
}

std::string contents(const fs::path& file) {
    std::stringstream text;
    text << std::ifstream(file).rdbuf();
    return text.str();
}

} // namespace

TEST_F(DictionaryFiles, CopiesKeepTheOrderOfKeys) {
    // The list ends at the null pointer. It names c before a, yet the result has a before c: new
    // keys arrive in the order of the source.
    symbol* wanted[] = {gensym("c"), gensym("a"), nullptr};
    // Where both sides hold b, a merge puts 2 in the place b already has and appends a, giving b,
    // c, a. copyunique takes the target first and keeps its 9. A clone drops b, since it replaces
    // the whole contents.
    const struct {
        const char* source;
        const char* target;
        int (*copy)(_dictionary* source, _dictionary* target, symbol** wanted);
        const char* result;
    } cases[] = {
        {R"({"a":1,"b":2})", R"({"b":9,"c":3})",
         [](auto s, auto t, auto) { return dictionary_merge_to_existing(s, t, nullptr); },
         R"({"b":2,"c":3,"a":1})"},
        {R"({"a":1,"b":2})", R"({"b":9})",
         [](auto s, auto t, auto) { return dictionary_copyunique(t, s); }, R"({"b":9,"a":1})"},
        {R"({"a":1,"b":2,"c":3})", R"({"b":9})",
         [](auto s, auto t, auto w) { return dictionary_copyentries(s, t, w); },
         R"({"b":9,"a":1,"c":3})"},
        {R"({"a":{"x":[1,{"y":"z"}]}})", R"({"b":9})",
         [](auto s, auto t, auto) { return dictionary_clone_to_existing(s, t); },
         R"({"a":{"x":[1,{"y":"z"}]}})"},
    };
    for (const auto& c : cases) {
        _dictionary* source = from(c.source);
        _dictionary* target = from(c.target);
        EXPECT_EQ(c.copy(source, target, wanted), 0);
        EXPECT_EQ(text_of(source), c.source);
        object_free(source); // the copy is deep
        EXPECT_EQ(text_of(target), c.result);
        EXPECT_NE(dictionary_merge_to_existing(target, target, nullptr), 0);
        object_free(target);
    }
}

// The source is owned by the target, under the very key that the copy overwrites. In the merge,
// part turns into 1 in its old place, and b must still be read from the old part afterwards. A
// copy that let go of the old value at once would read freed memory.
TEST_F(DictionaryFiles, APartOfADictionaryCanTakeItsPlace) {
    symbol* part = gensym("part");
    symbol* keys[] = {part, nullptr};
    const struct {
        std::function<int(_dictionary* part, _dictionary* whole)> copy;
        const char* result;
    } cases[] = {
        {dictionary_clone_to_existing, R"({"part":1,"b":[{"c":2}]})"},
        {[](auto s, auto t) { return dictionary_merge_to_existing(s, t, nullptr); },
         R"({"part":1,"a":0,"b":[{"c":2}]})"},
        {[&](auto s, auto t) { return dictionary_copyentries(s, t, keys); }, R"({"part":1,"a":0})"},
    };
    for (const auto& c : cases) {
        _dictionary* whole = from(R"({"part":{"part":1,"b":[{"c":2}]},"a":0})");
        void* inner = nullptr;
        dictionary_getdictionary(whole, part, &inner);
        EXPECT_EQ(c.copy((_dictionary*)inner, whole), 0);
        EXPECT_EQ(text_of(whole), c.result);
        object_free(whole);
    }
}

// With KFLAG_REF the dictionary doesn't own itself, so freeing it doesn't come round to it again.
// Printing has to stop by itself although the contents have no end.
TEST_F(DictionaryFiles, ADictionaryMayReferToItself) {
    _dictionary* d = from(R"({"a":1})");
    for (const char* key : {"me", "again"})
        dictionary_appendobject_flags(d, gensym(key), d, KFLAG_REF);
    dictionary_dump(d, 1, 0);
    EXPECT_EQ(posted().rfind("key: a, type 1, value 1\nkey: me, type 4, value ", 0), 0u);
    char* text;
    dictionary_stringify(d, &text);
    EXPECT_EQ(std::string(text).rfind("a: 1\nme: ", 0), 0u) << text;
    sysmem_freeptr(text);

    // Half of it, or what can't be read again, must not replace a whole file.
    const std::string file = folder / "ring.json";
    std::ofstream(file) << "old";
    EXPECT_NE(dictionary_write(d, file.c_str(), 0), 0);
    EXPECT_EQ(contents(file), "old");
    EXPECT_EQ(posted(), "can't write JSON text: nested too deep");
    object_free(d);
}

TEST_F(DictionaryFiles, CopiesTakeOverTheSizeOfTheTable) {
    _dictionary* source = dictionary_new_hashsize(113);
    _dictionary* target = dictionary_new();
    dictionary_appendlong(source, gensym("a"), 1);
    dictionary_appendlong(target, gensym("b"), 1);
    dictionary_clone_to_existing(source, target);
    EXPECT_EQ(target->table->slotcount, 113);
    _dictionary* clone = dictionary_clone(source);
    EXPECT_EQ(clone->table->slotcount, 113);
    EXPECT_EQ(dictionary_hasentry(target, gensym("a")), 1);
    EXPECT_EQ(dictionary_hasentry(target, gensym("b")), 0);
    EXPECT_EQ(text_of(clone), "{\"a\":1}");
    for (_dictionary* d : {source, target, clone})
        object_free(d);
}

TEST_F(DictionaryFiles, ReferencesStayReferencesAndWhatHasNoCopyBecomesNull) {
    // Static, because the free function is passed as a plain function pointer and can't capture a
    // counter.
    static int freed;
    zubclass* c = class_new(
        "uncloneable", nullptr, (method)(void (*)(void*))[](void*) { ++freed; }, sizeof(object),
        nullptr, 0);
    void* x = object_alloc(c);
    _dictionary* source = dictionary_new();
    dictionary_appendobject_flags(source, gensym("ref"), x, KFLAG_REF);
    _dictionary* clone = dictionary_clone(source);
    void* found = nullptr;
    dictionary_getobject(clone, gensym("ref"), &found);
    EXPECT_EQ(found, x);
    object_free(clone);
    EXPECT_EQ(freed, 0);
    // x is now in source twice, as a reference and as an owned object. The clone shares the
    // reference, but x can't be copied, so the owned entry becomes null and is written as an empty
    // string. Freeing source frees x once, not once for each entry.
    dictionary_appendobject(source, gensym("owned"), x);
    clone = dictionary_clone(source);
    EXPECT_EQ(text_of(clone), R"({"ref":"uncloneable","owned":""})");
    object_free(clone);
    EXPECT_EQ(freed, 0);
    object_free(source);
    EXPECT_EQ(freed, 1);
}

// One thread copies a into b while the other copies b into a. If a copy held one dictionary's lock
// while waiting for the other's, both threads could wait for good and join() wouldn't return. Each
// side ends with its own 50 keys and the other's 50.
TEST_F(DictionaryFiles, TwoThreadsCopyInOppositeDirections) {
    _dictionary* a = dictionary_new();
    _dictionary* b = dictionary_new();
    for (int i = 0; i < 50; ++i) {
        dictionary_appendlong(a, gensym(("a" + std::to_string(i)).c_str()), i);
        dictionary_appendlong(b, gensym(("b" + std::to_string(i)).c_str()), i);
    }
    auto copy = [](_dictionary* from, _dictionary* to) {
        for (int i = 0; i < 500; ++i) {
            dictionary_merge_to_existing(from, to, nullptr);
            dictionary_copyunique(to, from);
        }
    };
    std::thread other(copy, a, b);
    copy(b, a);
    other.join();
    EXPECT_EQ(dictionary_getentrycount(a), 100);
    EXPECT_EQ(dictionary_getentrycount(b), 100);
    object_free(a);
    object_free(b);
}

TEST_F(DictionaryFiles, AreReadFromArguments) {
    // A word with @ opens a key, which takes the atoms up to the next @. One atom is stored as
    // itself, several become a list, as for size. Atoms before the first key, like the 9, are
    // dropped, and a key without atoms makes no entry.
    const struct {
        const char* text;
        const char* result;
    } cases[] = {
        {"@name foo @size 3 4", R"({"name":"foo","size":[3,4]})"},
        {"1 2 three", "{}"},
        {"9 @none @one 1.5", R"({"one":1.5})"},
        {"", "{}"},
    };
    for (const auto& c : cases) {
        _dictionary* d = dictionary_sprintf("%s", c.text);
        ASSERT_NE(d, nullptr);
        EXPECT_EQ(text_of(d), c.result) << c.text;
        object_free(d);
    }
}

TEST_F(DictionaryFiles, ComeBackFromTheirFiles) {
    const std::string file = folder / "verse.json";
    _dictionary* d = from(R"({"a":[1,2.5,"x"],"b":{"c":"\u00e9"}})");
    EXPECT_EQ(dictionary_write(d, file.c_str(), 0), 0);
    _dictionary* again;
    ASSERT_EQ(dictionary_read(file.c_str(), 0, &again), 0);
    // Checked apart from the code, because a read can answer 0 and still give null, as for the
    // list [1] further down.
    ASSERT_NE(again, nullptr);
    EXPECT_EQ(text_of(again), text_of(d));
    object_free(again);

    // Names of files on disk are any bytes, and one of them changes no other.
    dictionary_appendsym(d, gensym("older"), gensym("\xE9t\xE9.wav"));
    EXPECT_EQ(dictionary_write(d, file.c_str(), 0), 0);
    ASSERT_EQ(dictionary_readunconverted(file.c_str(), 0, &again), 0);
    EXPECT_EQ(text_of(again), text_of(d));
    object_free(again);
    dictionary_deleteentry(d, gensym("older"));

    // The mode and a link to the file survive.
    const std::string link = folder / "link.json";
    fs::create_symlink(file, link);
    chmod(file.c_str(), 0640);
    dictionary_appendlong(d, gensym("new"), 1);
    // Written through the link, the text must end up in the file behind it. Were the link replaced
    // by a new file, is_symlink() would be false and the old file would lack the new key.
    EXPECT_EQ(dictionary_write(d, link.c_str(), 0), 0);
    EXPECT_TRUE(fs::is_symlink(link));
    EXPECT_NE(contents(file).find("\"new\" : 1"), std::string::npos);
    struct stat status;
    stat(file.c_str(), &status);
    EXPECT_EQ(status.st_mode & 0777, 0640u);
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 2); // nothing is left beside them

    const std::string missing = folder / "missing" / "verse.json";
    EXPECT_EQ(dictionary_write(d, missing.c_str(), 0), -1);
    EXPECT_EQ(posted(), "error -1 writing " + missing);
    EXPECT_NE(dictionary_read(missing.c_str(), 0, &again), 0);
    EXPECT_EQ(again, nullptr);
    object_free(d);

    // [1] is valid JSON but no dictionary, so the read succeeds and yields null. The missing colon
    // below is a syntax error and gives -1. Callers must look at the pointer, not at the code
    // alone.
    std::ofstream(file) << "[1]";
    EXPECT_EQ(dictionary_read(file.c_str(), 0, &again), 0);
    EXPECT_EQ(again, nullptr);
    std::ofstream(file) << "{\"a\" 1}";
    EXPECT_EQ(dictionary_read(file.c_str(), 0, &again), -1);
    EXPECT_EQ(again, nullptr);
}

TEST_F(DictionaryFiles, AFullDiskLeavesTheOldFile) {
    const std::string file = folder / "verse.json";
    std::ofstream(file) << "{\"old\":1}";
    _dictionary* d = dictionary_new();
    dictionary_appendsym(d, gensym("a"), gensym(std::string(20000, 'x').c_str()));

    struct rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    // Only the soft limit is lowered, as a lowered hard limit couldn't be raised again without
    // privileges. The 20000 characters exceed these 8192 bytes. SIGXFSZ would end the process, so
    // it is ignored and the write fails with an error instead.
    const struct rlimit tight = {8192, before.rlim_max};
    auto* handler = signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &tight);
    // Checked only later: the limit holds for the whole process and must be lifted before anything
    // else writes.
    const int code = dictionary_write(d, file.c_str(), 0);
    setrlimit(RLIMIT_FSIZE, &before);
    signal(SIGXFSZ, handler);

    EXPECT_NE(code, 0);
    EXPECT_EQ(contents(file), "{\"old\":1}");
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 1);
    object_free(d);
}

TEST_F(DictionaryFiles, BlobsReplaceTheContents) {
    _dictionary* d = from(R"({"a":1})");
    char** blob;
    ASSERT_EQ(dictionary_serializeblob(d, &blob), 0);
    EXPECT_EQ(sysmem_handlesize(blob), strlen(*blob) + 1);
    _dictionary* other = dictionary_new();
    dictionary_appendlong(other, gensym("gone"), 1);
    EXPECT_EQ(dictionary_deserializeblob(other, 0, *blob), 0);
    EXPECT_EQ(text_of(other), R"({"a":1})");
    EXPECT_EQ(dictionary_hasentry(other, gensym("a")), 1);
    EXPECT_EQ(dictionary_hasentry(other, gensym("gone")), 0);
    // Neither broken text nor a list touches the contents, though only the first counts as an
    // error.
    EXPECT_NE(dictionary_deserializeblob(other, 0, "{x"), 0);
    EXPECT_EQ(dictionary_deserializeblob(other, 0, "[1]"), 0);
    EXPECT_EQ(text_of(other), R"({"a":1})");
    sysmem_freehandle(blob);
    object_free(other);
    object_free(d);
    for (const char* bad : {"[1]", "{\"a\":1", "", "{"})
        EXPECT_EQ(dictionary_fromjson(bad), nullptr) << bad;
}

TEST_F(DictionaryFiles, ShowNestedContents) {
    _dictionary* d = from(R"({"a":1,"b":{"c":2},"d":[3,{"e":4}]})");
    dictionary_dump(d, 0, 0);
    EXPECT_EQ(posted().rfind("key: a, type 1, value 1\nkey: b, type 4, value ", 0), 0u);
    dictionary_dump(d, 1, 0);
    const std::string lines = posted();
    // The fragments stop where the value of an object would follow, and so don't depend on it.
    // List items are numbered from 0.
    for (const char* part :
         {"\n--begin--\nkey: c, type 1, value 2\n--end--\nkey: d, type 4",
          "\n-> atomarray (2 items)\n0: 3\n1: ", "\n--begin--\nkey: e, type 1, value 4\n--end--"})
        EXPECT_NE(lines.find(part), std::string::npos) << lines;
    object_free(d);
}

TEST_F(DictionaryFiles, ArgumentsTakeThePlaceOfPlaceholders) {
    _dictionary* d = from(R"({"list":["#1",5,"plain"],"one":"#1x","none":[1,"a"]})");
    // #1 picks the second atom, foo, and not the 0 in front of it. The first item of the list thus
    // becomes foo, and #1x, where the placeholder is part of a longer text, becomes foox.
    atom arguments[] = {{ATYPE_LONG, {.as_long = 0}}, {ATYPE_SYM, {.as_sym = gensym("foo")}}};
    const struct {
        const char* key;
        int changed;
        const char* before;
    } cases[] = {{"list", 1, "#1 5 plain "}, {"one", 1, "#1x "}, {"none", 0, ""}, {"no", 0, ""}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.key);
        long count = 0;
        atom* atoms = nullptr;
        EXPECT_EQ(dictionary_replaceargs(d, gensym(c.key), 2, arguments, '#', 0, &count, &atoms),
                  c.changed);
        std::string before;
        for (long i = 0; i < count; ++i)
            before += (atoms[i].type == ATYPE_LONG ? std::to_string(atoms[i].value.as_long)
                                                   : atoms[i].value.as_sym->name) +
                      " ";
        EXPECT_EQ(before, c.before);
        if (atoms)
            sysmem_freeptr(atoms);
    }
    EXPECT_EQ(text_of(d), R"({"list":["foo",5,"plain"],"one":"foox","none":[1,"a"]})");

    _string* const other = string_new("#1"); // belongs to somebody else
    // The entry only refers to the string, so the replacement must go into the dictionary and
    // leave the string itself as it is.
    dictionary_appendobject_flags(d, gensym("one"), other, KFLAG_REF);
    long count;
    atom* atoms;
    EXPECT_EQ(dictionary_replaceargs(d, gensym("one"), 2, arguments, '#', 0, &count, &atoms), 1);
    sysmem_freeptr(atoms);
    EXPECT_STREQ(string_getptr(other), "#1");
    object_free(other);
    object_free(d);
}

TEST_F(DictionaryFiles, WithoutMemoryThereIsNoDictionaryRatherThanHalfAOne) {
    const char text[] = R"({"a":[1,"x",{"b":2.5}],"c":{"d":"e","f":null},"g":"h","i":[]})";
    // Null is a fair result here. A dictionary that does come back must be whole: the keys a, c, g
    // and i, and three items in the list.
    for_each_failing_allocation([&] {
        if (_dictionary* d = dictionary_fromjson(text)) {
            long count;
            atom* atoms;
            EXPECT_EQ(dictionary_getentrycount(d), 4);
            EXPECT_EQ(dictionary_getatoms_ext(d, gensym("a"), 0, &count, &atoms), 0);
            EXPECT_EQ(count, 3);
            const char* string = nullptr;
            EXPECT_EQ(dictionary_getstring(d, gensym("g"), &string), 0);
            EXPECT_STREQ(string, "h");
            object_free(d);
        }
    });
}

TEST_F(DictionaryFiles, WithoutMemoryTheOldFileStays) {
    const std::string file = folder / "verse.json";
    _dictionary* d = dictionary_new();
    for (int i = 0; i < 100; ++i)
        dictionary_appendlong(d, gensym(("key" + std::to_string(i)).c_str()), i);
    for_each_failing_allocation([&] {
        std::ofstream(file) << "old";
        const int code = dictionary_write(d, file.c_str(), 0);
        const std::string now = contents(file);
        // The old text is three characters long, like the line end, brace and line end that close
        // complete JSON. The last three characters thus tell the two apart, and text cut short
        // fails as well.
        EXPECT_EQ(now.substr(now.size() - 3), code ? "old" : "\n}\n");
    });
    object_free(d);
}

TEST_F(DictionaryFiles, AreListedForPeople) {
    // Plain list items share the line of their key, while a dictionary goes below it, three blanks
    // in, even when it sits in a list like f. The empty d leaves just its key, and y z is quoted
    // because of its blank.
    _dictionary* d = from(R"({"a":[1,2],"b":{"c":"x","d":{}},"e":["y z",{"f":1.5}]})");
    char* text;
    dictionary_stringify(d, &text);
    EXPECT_STREQ(text, "a: 1 2\nb: \n   c: x\n   d: \ne: \"y z\"\n   f: 1.5");
    sysmem_freeptr(text);
    object_free(d);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
