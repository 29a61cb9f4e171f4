// YAML files, and what a dict box takes from a coll and gives it.
#include "kernel/codecs/yaml.h"
#include "kernel/containers/dictobj.h"
#include "tests/externals/support/externals.h"
#include "tests/support/folder.h"
#include "tests/support/objects.h"
#include "zub/dictionary.h"
#include "zub/json.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/zubstring.h"

#include <cmath>

// ObjectTest::SetUp has to come before the externals are loaded, and it must be called by hand
// because this SetUp hides it. The coll is needed for the last test, which exchanges rows with it.
class Yaml : public ObjectTest, public TestFolder {
protected:
    void SetUp() override {
        ObjectTest::SetUp();
        load_external("yaml");
        load_external("coll");
    }

    // The JSON text without blanks, "(none)" when the file can't be read.
    std::string read_as_json(const std::string& name) {
        _dictionary* d = nullptr;
        const long code = dictionary_read_yaml(name.c_str(), id(), &d);
        // The return code and the pointer must agree: a failed read may not hand out a dictionary,
        // and a good one may not leave it null.
        EXPECT_EQ(code == 0, d != nullptr);
        if (!d)
            return "(none)";
        char** text = nullptr;
        jsonwriter* const writer = jsonwriter_new();
        jsonwriter_writedictionary(writer, d);
        jsonwriter_getoutput(writer, &text);
        std::string result = *text;
        object_free(writer);
        object_free(d);
        // Blanks inside strings go as well: "x: y" comes out as "x:y", and the expected texts have
        // to be written that way.
        std::erase_if(result, [](char c) { return isspace((unsigned char)c); });
        return result;
    }
};

TEST_F(Yaml, ReadsFiles) {
    // Quotes keep '3' a string, while true becomes 1 and an alias becomes a copy of its anchor.
    // 9223372036854775807 is the largest signed 64-bit number, so one more is kept as text instead
    // of losing digits. A list at the top has no keys and can't become a dictionary, and neither
    // can an empty file.
    const struct {
        const char* yaml;
        const char* json;
    } cases[] = {
        {"a: 1\nb: -2.5\nc: word\nd: '3'\ne: true\nf: ~\n",
         R"({"a":1,"b":-2.5,"c":"word","d":"3","e":1,"f":null})"},
        {"list: [1, x, [2, 3], {y: 4}]\nempty: {}\n",
         R"({"list":[1,"x",[2,3],{"y":4}],"empty":{}})"},
        {"base: &b {x: 1}\ncopy: *b\n", R"({"base":{"x":1},"copy":{"x":1}})"},
        {"a: 9223372036854775807\nb: 9223372036854775808\n",
         R"({"a":9223372036854775807,"b":"9223372036854775808"})"},
        {"- 1\n- 2\n", "(none)"},
        {"a: [1, 2\n", "(none)"},
        {"a: &a [*a]\n", "(none)"}, // a list inside itself
        {"", "(none)"},
    };
    for (const auto& c : cases) {
        write("given.yaml", c.yaml);
        EXPECT_EQ(read_as_json("given.yaml"), c.json) << c.yaml;
    }
    std::string bomb = "a0: &a0 [x,x,x,x,x,x,x,x,x,x]\n";
    // Each line holds ten aliases of the line before. a0 has 10 items, a1 has 100, and a11 would
    // have 10 to the power of 12, all from fewer than a thousand characters. Reading must give up
    // before it has unfolded them.
    for (int i = 1; i < 12; ++i) {
        const std::string before = "*a" + std::to_string(i - 1);
        bomb += "a" + std::to_string(i) + ": &a" + std::to_string(i) + " [";
        for (int n = 0; n < 10; ++n)
            bomb += before + (n < 9 ? ", " : "]\n");
    }
    write("bomb.yaml", bomb);
    EXPECT_EQ(read_as_json("bomb.yaml"), "(none)");
    // This one has no nesting: 1001 aliases of a text of 10000 characters make ten million
    // characters from a small file. Counting the depth or the entries alone wouldn't stop it.
    bomb = "text: &t " + std::string(10000, 'x') + "\nall: [*t";
    for (int i = 0; i < 1000; ++i)
        bomb += ", *t";
    write("bomb.yaml", bomb + "]\n");
    EXPECT_EQ(read_as_json("bomb.yaml"), "(none)");
    posted();
}

TEST_F(Yaml, WritesWhatItReadsBack) {
    _dictionary* d = nullptr;
    // The strings "3", "true", "#1" and "" would come back as a number, a truth value, a comment
    // or null if they were written without quotes. 2.0 has to stay a float and not become 2.
    const std::string json =
        R"({"a":1,"b":2.0,"c":"3","d":"true","e":[1],"f":[[],{"g":"x: y"}],"h":"","i":"#1"})";
    char message[256];
    ASSERT_EQ(dictobj_dictionaryfromstring(&d, json.c_str(), 1, message), 0);
    EXPECT_EQ(dictionary_write_yaml(d, "out.yaml", id()), 0);
    const std::string first = read_as_json("out.yaml");
    EXPECT_EQ(first, R"({"a":1,"b":2.0,"c":"3","d":"true","e":[1],"f":[[],{"g":"x:y"}],)"
                     R"("h":"","i":"#1"})");

    // Others take these for something else without their quotes.
    std::string texts;
    // Readers of older YAML take some of these for truth values, for numbers with other bases,
    // underscores or base 60, for dates, or for the key that merges maps.
    for (const char* text : {"yes", "No", "ON", "y", "null", "0x1F", "0o17", "1_000", "12:30",
                             "+.5", "2026-12-29", "~", "<<"})
        texts += std::string(texts.empty() ? "\"" : ", \"") + text + "\"";
    write("texts.yaml", "all: [" + texts + "]\nyes: word\n");
    dictionary_clear(d);
    object_free(d);
    ASSERT_EQ(dictionary_read_yaml("texts.yaml", id(), &d), 0);
    EXPECT_EQ(dictionary_write_yaml(d, "texts.yaml", id()), 0);
    std::string written = read("texts.yaml");
    // The writer puts each item on a line of its own. The first "\n- " stands at 4, right behind
    // "all:", and becomes " [", the later ones become ", ". The closing bracket is never added, so
    // the expected text has none either.
    for (size_t at; (at = written.find("\n- ")) != std::string::npos;)
        written.replace(at, 3, at == 4 ? " [" : ", ");
    // The key yes stood bare in the file that was read and comes back in quotes, so keys are
    // guarded like values.
    EXPECT_EQ(written, "all: [" + texts + "\n\"yes\": word\n");

    dictionary_clear(d);
    // JSON has no numbers for infinity and NaN, so this part asks for the values by key instead of
    // using read_as_json. The string ".inf" goes along to show that it isn't taken for the number.
    dictionary_appendfloat(d, gensym("a"), INFINITY);
    dictionary_appendfloat(d, gensym("b"), -INFINITY);
    dictionary_appendfloat(d, gensym("c"), NAN);
    dictionary_appendstring(d, gensym("d"), ".inf");
    dictionary_appendobject(d, gensym("e"), string_new(nullptr));
    EXPECT_EQ(dictionary_write_yaml(d, "out.yaml", id()), 0);
    object_free(d);
    ASSERT_EQ(dictionary_read_yaml("out.yaml", id(), &d), 0);
    double a = 0, b = 0, c = 0;
    dictionary_getfloat(d, gensym("a"), &a);
    dictionary_getfloat(d, gensym("b"), &b);
    dictionary_getfloat(d, gensym("c"), &c);
    EXPECT_EQ(a, INFINITY);
    EXPECT_EQ(b, -INFINITY);
    // NaN is unequal even to itself, so EXPECT_EQ would fail here.
    EXPECT_TRUE(std::isnan(c));
    for (const auto& [key, text] : {std::pair("d", ".inf"), std::pair("e", "")}) {
        // A key that isn't found leaves this null, which EXPECT_STREQ tells apart from the empty
        // text expected for "e".
        const char* read = nullptr;
        dictionary_getstring(d, gensym(key), &read);
        EXPECT_STREQ(read, text);
    }
    object_free(d);
}

TEST_F(Yaml, DictsKnowTheFormByTheSuffixInAnyLetterCase) {
    write("ONE.YML", "a: 1\n");
    write("TWO.JSON", "{\"a\":2}");
    Network net("dict: dict\n");
    net.listen("dict");
    for (const char* const name : {"ONE.YML", "TWO.JSON"}) {
        // The quotes keep the path one argument even if the folder has a blank in its name.
        net.send("dict", "read \"" + folder.string() + "/" + name + "\"");
        net.send("dict", "get a");
    }
    EXPECT_EQ(heard(), "dict 1: a 1\ndict 1: a 2");
    net.send("dict", "write \"" + folder.string() + "/THREE.YAML\"");
    // Written as YAML because of the suffix, although the entry was last read from a JSON file.
    // The value is 2 since the second read replaced the first.
    EXPECT_EQ(read("THREE.YAML"), "a: 2\n");
    EXPECT_EQ(posted(), "");
}

TEST_F(Yaml, DictsExchangeTheirEntriesWithColls) {
    Network net("rows: coll shelf 1\n"
                "dict: dict\n");
    net.listen("rows");
    net.listen("dict");
    net.send("rows", "store 5 1 2");
    net.send("rows", "store name x");
    net.send("dict", "pull_from_coll shelf");
    net.send("dict", "getkeys");
    net.send("dict", "get 5");
    // The keys leave outlet 2, and an entry leaves outlet 1 with its key in front. The row number
    // 5 has become a key like "name".
    EXPECT_EQ(heard(), "dict 2: 5 name\ndict 1: 5 1 2");
    net.send("dict", "set new 7 8");
    net.send("dict", "push_to_coll shelf");
    net.send("rows", "new");
    EXPECT_EQ(heard(), "rows 1: new\nrows 0: list 7 8");
    net.send("dict", "set 5 3 4");
    net.send("dict", "push_to_coll shelf");
    net.send("rows", "5");
    // The push replaces the row 5 that was there, and its address is a number again, not the text
    // "5".
    EXPECT_EQ(heard(), "rows 1: int 5\nrows 0: list 3 4");

    // Rows have no room for dictionaries: these stay when their row comes back.
    net.send("dict", R"(parse "{\"inner\":{\"x\":1},\"list\":[{\"x\":2},3],\"a\":4}")");
    net.send("dict", "push_to_coll shelf");
    // The coll now holds a newer value than the dict, so "a 5" below proves that the pull really
    // took the row.
    net.send("rows", "store a 5");
    net.send("dict", "get inner"); // gives it a name
    heard();
    // The second round shows that a push after a pull doesn't lose the nested dictionaries either.
    for (int i = 0; i < 2; ++i) {
        net.send("dict", "pull_from_coll shelf");
        for (const char* message : {"get inner::x", "get list[0]::x", "get a"})
            net.send("dict", message);
        EXPECT_EQ(heard(), "dict 1: inner::x 1\ndict 1: list[0]::x 2\ndict 1: a 5");
        net.send("dict", "push_to_coll shelf");
    }
    net.send("dict", "pull_from_coll nothing");
    // This is also the whole of what the test may have posted, so the exchanges above must have
    // been silent.
    EXPECT_EQ(posted(), "nothing is not an object reference");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
