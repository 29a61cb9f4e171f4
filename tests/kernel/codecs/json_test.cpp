/*
 * Turns JSON text into atoms and atoms back into text, and compares both directions with exact
 * expectations. Most checks go through a few helpers: one parses with a fresh reader, one writes
 * with a fresh writer, one chains the two, and one describes an atom as a short string. Objects
 * that come out of a parse belong to the test, which frees them after use. Later tests reach the
 * same classes by message, skip or cut out parts of a text without building objects, and compare
 * written floats with those of the C library.
 */
#include "kernel/codecs/json.h"
#include "kernel/codecs/jsonlists.h"
#include "kernel/containers/dictionary.h"
#include "tests/support/atoms.h"
#include "tests/support/kernel.h"
#include "zub/atomarray.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <string>

namespace {

using Json = KernelTest;

// A new reader for each text keeps one failure from affecting the next parse. On failure the
// caller gets ATYPE_NOTHING whatever the reader left in the result, so looking at the type is
// enough to know whether there is an object to free.
atom parse(const std::string& text, long* code = nullptr, std::string* message = nullptr) {
    jsonreader* reader = jsonreader_new();
    atom result = {ATYPE_NOTHING, {0}};
    const long returned = jsonreader_parse_len(reader, text.data(), (long)text.size(), &result);
    if (code)
        *code = returned;
    // The message has to be fetched before the reader is freed, because the reader holds the
    // error. The text is passed again since the message quotes a part of it.
    if (message) {
        char buffer[256];
        jsonreader_errorstring(reader, text.data(), buffer);
        *message = buffer;
    }
    // The stack of open lists and dictionaries has to be gone after a failed parse too, not just
    // after a complete one.
    EXPECT_EQ(reader->stack, nullptr);
    freeobject(reader);
    return returned ? atom{ATYPE_NOTHING, {0}} : result;
}

// The atom is copied because the writer takes a pointer that is not const.
std::string written(const atom& value) {
    jsonwriter* writer = jsonwriter_new();
    atom copy = value;
    jsonwriter_writeatom(writer, &copy);
    char** output;
    EXPECT_EQ(jsonwriter_getoutput(writer, &output), 0);
    // The output still belongs to the writer here, so the text is copied before the writer is
    // freed.
    std::string text = *output;
    // The handle has room for the text and its closing zero and no more: "null" needs 5 bytes.
    EXPECT_EQ(text.size() + 1, sysmem_handlesize(output));
    freeobject(writer);
    return text;
}

// What a text means, written again.
std::string reread(const std::string& text) {
    // Atoms that are not objects give "nothing" just as errors do, so callers wrap single values
    // in a list.
    atom value = parse(text);
    if (value.type != ATYPE_OBJ)
        return "nothing";
    std::string again = written(value);
    object_free(value.value.as_obj);
    return again;
}

// The type is part of the description, so that "long 1" and "float 1.000000" differ. A string
// object shows its content and other objects show their class. A symbol has no case and gives "?",
// so a reader that made symbols out of strings would fail the tests.
std::string shown(const atom& a) {
    switch (a.type) {
    case ATYPE_NOTHING:
        return "nothing";
    case ATYPE_LONG:
        return "long " + std::to_string(a.value.as_long);
    case ATYPE_FLOAT:
        return "float " + std::to_string(a.value.as_float);
    case ATYPE_SEMI:
        return "semi";
    case ATYPE_COMMA:
        return "comma";
    case ATYPE_DOLLAR:
        return "dollar " + std::to_string(a.value.as_long);
    case ATYPE_DOLLSYM:
        return std::string("dollsym ") + a.value.as_sym->name;
    case ATYPE_OBJ:
        if (object_classname(a.value.as_obj) == gensym("string"))
            return std::string("string ") + string_getptr((_string*)a.value.as_obj);
        return object_classname(a.value.as_obj)->name;
    }
    return "?";
}

} // namespace

// Integers too large for a long become floats, as twenty nines do. A string that is just ";" or
// "," or a placeholder like "$2" becomes a special atom, but the same character written as an
// escape stays a string.
TEST_F(Json, ReadsEveryFormOfValue) {
    const struct {
        const char* text;
        const char* value;
    } cases[] = {
        {"1", "long 1"},
        {"-0", "long 0"},
        {"-17", "long -17"},
        {"99999999999999999999", "float 100000000000000000000.000000"},
        {"-99999999999999999999", "float -100000000000000000000.000000"},
        {"2.5", "float 2.500000"},
        {"1.", "float 1.000000"},
        {"-0.5e1", "float -5.000000"},
        {"1e5", "float 100000.000000"},
        {"1E+2", "float 100.000000"},
        {"1e999", "float inf"},
        {"1e-999", "float 0.000000"},
        {"true", "long 1"},
        {"false", "long 0"},
        {"null", "nothing"},
        {"{}", "dictionary"},
        {"[]", "atomarray"},
        {R"("a")", "string a"},
        {R"("")", "string "},
        {R"("a\"\\\/\b\f\n\r\tz")", "string a\"\\/\b\f\n\r\tz"},
        {R"("\u00e9\u20AC")", "string \u00e9\u20ac"},
        {R"("\ud83d\ude00!")", "string \U0001F600!"},
        {R"("\ud83dx\ude00")", "string \uFFFDx\uFFFD"},
        {R"("\ud83d\ud83d\ude00")", "string \uFFFD\U0001F600"},
        {R"("a\u0000b")", "string a"},
        {R"(";")", "semi"},
        {R"(",")", "comma"},
        {R"("\u003b")", "string ;"},
        {R"(";;")", "string ;;"},
        {R"("$2")", "dollar 2"},
        {R"("$2x")", "dollsym 2x"},
        {R"("$10")", "dollsym 10"},
        {R"("$12")", "string $12"},
        {R"("$0")", "string $0"},
        {R"("$x")", "string $x"},
        {R"("\u00242")", "string $2"},
        {"\"a\x01\x02z\"", "string az"},
        {"\"\\u00\001e9z\"", "string \uFFFDz"}, // no digits any more
        {"\xA0 1", "long 1"},                   // a lone no-break space of Latin-1 is a blank
        {"\"\xC3\xA0\"", "string \xC3\xA0"},
        {"\"\xA0 a\xA0\"", "string \xA0 a\xA0"}, // what is written has to be read back
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        // A number or word ends where something else begins, so each value is tried right before
        // the bracket, before a space and before other blanks.
        for (const char* end : {"]", " ]", "\t\r\n]"}) {
            atom value = parse("[" + std::string(c.text) + end);
            ASSERT_EQ(shown(value), "atomarray");
            auto list = (_atomarray*)value.value.as_obj;
            ASSERT_EQ(list->ac, 1);
            EXPECT_EQ(shown(list->av[0]), c.value);
            object_free(list);
        }
    }
    atom marked = parse("\xEF\xBB\xBF{\"a\": 1}"); // as some editors begin a file
    EXPECT_EQ(shown(marked), "dictionary");
    object_free(marked.value.as_obj);
}

// The second "a" replaces the value 1 but keeps its position, so "a" is still written before "b".
TEST_F(Json, KeepsTheFirstPlaceAndTheLastValueOfAKey) {
    atom value = parse(R"({"a":1,"b":"x","a":{"c":null}})");
    ASSERT_EQ(shown(value), "dictionary");
    EXPECT_EQ(written(value), "{\n\t\"a\" : \t{\n\t\t\"c\" : null\n\t}\n,\n\t\"b\" : \"x\"\n}\n");
    object_free(value.value.as_obj);
}

// The position is the one after the last character read, counted from 1: in "[01]" the reader
// stops after three characters and reports char=4. A line break starts the count again on the next
// line and is quoted as a blank.
TEST_F(Json, DescribesWhereATextGoesWrong) {
    const struct {
        const char* text;
        const char* message;
    } cases[] = {
        {"x", "parsing object, possible missing initial '{' character: line=1, char=2, "
              "text='...x'"},
        {"{x", "parsing object: line=1, char=3, text='...{x'"},
        {"[x", "parsing array: line=1, char=3, text='...[x'"},
        {"{\"a\n", "parsing key, possible missing quote: line=2, char=1, text='...{\"a '"},
        {"[\"a\t", "parsing string, possible missing quote: line=1, char=5, text='...[\"a '"},
        {"[\"\\x", "parsing string, possible missing quote: line=1, char=5, text='...[\"\\x'"},
        {"[\"\\u00g", "parsing unicode escape: line=1, char=8, text='...[\"\\u00g'"},
        {"{\"a\":\"b\" x", "',' or '}' character expected after value for key 'a': line=1, "
                           "char=11, text='...{\"a\":\"b\" x'"},
        {"[\"b\" x", "',' or ']' character expected in array: line=1, char=7, text='...[\"b\" x'"},
        {"{} x", "',' or ']' or '}' character expected: line=1, char=5, text='...{} x'"},
        {"[tru\r\n \ne", "parsing boolean: line=2, char=1, text='...[tru '"},
        {"[nil", "parsing null: line=1, char=4, text='...[ni'"},
        {"{\"a\" 1", "':' character expected after key: line=1, char=7, text='...{\"a\" 1'"},
        {"{\"a\":}", "value expected for key 'a': line=1, char=7, text='...{\"a\":}'"},
        {"[1,]", "value expected in array, possible extra comma or missing ']': line=1, char=5, "
                 "text='...[1,]'"},
        {"{\"a\":1,}", "key expected, possible extra comma or missing '}': line=1, char=9, "
                       "text='...{\"a\":1,}'"},
        {"{\"a\":01}", "syntax error in value for key 'a': line=1, char=8, text='...{\"a\":01'"},
        {"[01]", "syntax error in array: line=1, char=4, text='...[01'"},
        {"[1}", "'}' character unexpected: line=1, char=4, text='...[1}'"},
        {"{\"a\":1]", "']' character unexpected: line=1, char=8, text='...{\"a\":1]'"},
        {"{}", "error: none"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        std::string message;
        long code;
        atom value = parse(c.text, &code, &message);
        EXPECT_EQ(message, c.message);
        // The code and the message have to agree: zero goes with "error: none" and with nothing
        // else.
        EXPECT_EQ(code == 0, message == "error: none");
        // Just the last row yields an object to free.
        if (value.type == ATYPE_OBJ)
            object_free(value.value.as_obj);
    }
}

// The buffer in parse holds 256 bytes, and a key of 5000 bytes cannot fit. The start of the
// message, the position and the closing quote have to survive, so the shortening must happen
// inside the key and the quoted text.
TEST_F(Json, KeepsTheWholeMessageInTheCallersBuffer) {
    for (int length : {10, 100, 200, 300, 5000}) {
        std::string key;
        // Each é takes two bytes, so length 10 means five letters.
        while ((int)key.size() < length)
            key += "\u00e9";
        std::string message;
        parse("{\"" + key + "\" : \"b\" " + std::string(80, ' ') + "x", nullptr, &message);
        EXPECT_LT(message.size(), 256u);
        EXPECT_EQ(message.rfind("',' or '}' character expected after value for key '\u00e9", 0),
                  0u);
        EXPECT_NE(message.find("': line=1, char="), std::string::npos);
        EXPECT_EQ(message.back(), '\'');
    }
}

TEST_F(Json, TextsThatEndTooEarlyGiveNoObject) {
    const std::string text =
        R"({"a" : [1, 2.5, "x\u00e9", true, null, {"b" : {}}], "c" : {"d" : "e"}, "f" : 12})";
    // The loop stops one short of the full length, so even a text that lacks just its last brace
    // must give nothing. The helper also checks each time that the reader's stack was cleared.
    for (size_t length = 0; length < text.size(); ++length) {
        SCOPED_TRACE(text.substr(0, length));
        EXPECT_EQ(parse(text.substr(0, length)).type, ATYPE_NOTHING);
    }
    EXPECT_NE(reread(text), "nothing");
}

TEST_F(Json, NestsDeepButNotWithoutEnd) {
    for (const char* pair : {"[]", "{}"}) {
        // For depth 3 this gives [[[]]] or {"a":{"a":{}}}. The first brace has no key before it,
        // which is why i is tested.
        auto nested = [&](int depth) {
            std::string text;
            for (int i = 0; i < depth; ++i)
                text += i && *pair == '{' ? "\"a\":{" : std::string(1, *pair);
            return text + std::string(depth, pair[1]);
        };
        // Reading again also writes the value, so the writer has to manage the same depth as the
        // reader.
        EXPECT_NE(reread(nested(1000)), "nothing");
        EXPECT_NE(reread(nested(2000)), "nothing");
        long code;
        std::string message;
        // The result needs no freeing, as parse gives ATYPE_NOTHING on failure. The limit lies
        // between 2000 and 100000 levels, and this test does not fix it more closely.
        parse(nested(100000), &code, &message);
        EXPECT_EQ(code, -1);
        EXPECT_EQ(message.rfind("nested too deep: line=1", 0), 0u);
    }
}

TEST_F(Json, SizesTheTablesOfLargeObjects) {
    auto object_of = [](int members) {
        std::string text = "{";
        for (int i = 0; i < members; ++i)
            text += (i ? ",\"key" : "\"key") + std::to_string(i) + "\":" + std::to_string(i);
        return text + "}";
    };
    // The slot count changes no lookup result, so it has to be read from the table itself.
    auto slots = [](void* d) { return ((_dictionary*)d)->table->slotcount; };
    const std::string filler = "\"" + std::string(300000, 'x') + "\"";

    atom value = parse("{\"filler\":" + filler + ",\"few\":" + object_of(499) +
                       ",\"many\":" + object_of(500) + ",\"most\":" + object_of(10000) + "}");
    ASSERT_EQ(shown(value), "dictionary");
    auto d = (_dictionary*)value.value.as_obj;
    const struct {
        const char* key;
        long slots;
    } cases[] = {{"few", 59}, {"many", 113}, {"most", 557}};
    // One member more, 500 instead of 499, moves a dictionary from 59 to 113 slots. The inner
    // dictionaries belong to the outer one, so freeing that one is enough.
    for (const auto& c : cases) {
        void* inner;
        ASSERT_EQ(dictionary_getdictionary(d, gensym(c.key), &inner), 0);
        EXPECT_EQ(slots(inner), c.slots) << c.key;
    }
    object_free(d);
}

// Blanks and empty lines count here. A dictionary used as a value ends with its own line break,
// which puts the following comma on a line of its own, or leaves an empty line if no member
// follows.
TEST_F(Json, LaysOutTextByteForByte) {
    EXPECT_EQ(reread(R"({"a":1,"b":{"c":2.5},"d":[1,"x"],"e":{}})"), "{\n"
                                                                     "\t\"a\" : 1,\n"
                                                                     "\t\"b\" : \t{\n"
                                                                     "\t\t\"c\" : 2.5\n"
                                                                     "\t}\n"
                                                                     ",\n"
                                                                     "\t\"d\" : [ 1, \"x\" ],\n"
                                                                     "\t\"e\" : \t{\n"
                                                                     "\n"
                                                                     "\t}\n"
                                                                     "\n"
                                                                     "}\n");
    // The break after the opening brace and the one before the closing brace are both written
    // without members too, hence the empty line.
    EXPECT_EQ(reread("{}"), "{\n\n}\n");
    EXPECT_EQ(reread("{\"k\":1}"), "{\n\t\"k\" : 1\n}\n");
    EXPECT_EQ(reread("[]"), "[  ]");
    // A dictionary in a list is indented by one tab, although the brackets themselves add no line
    // breaks.
    EXPECT_EQ(reread("[[1,2],{\"a\":[]},{}]"), "[ [ 1, 2 ], \t{\n"
                                               "\t\t\"a\" : [  ]\n"
                                               "\t}\n"
                                               ", \t{\n"
                                               "\n"
                                               "\t}\n"
                                               " ]");
}

// What is written has to be read back as the same kind of atom. So the float 3 keeps its ".0", as
// "3" would come back as a long, and infinity is written as 1e999, which the reader turns into
// infinity again. The symbol ";" is escaped, because a bare ";" means the separator atom. "$12"
// needs no escape, since the reader takes it for a plain string.
TEST_F(Json, WritesEveryKindOfAtom) {
    auto number = [](double value) { return atom{ATYPE_FLOAT, {.as_float = value}}; };
    const struct {
        atom value;
        std::string text;
    } cases[] = {
        {{ATYPE_NOTHING, {0}}, "null"},
        {{ATYPE_LONG, {.as_long = -7}}, "-7"},
        {number(2.5), "2.5"},
        {number(3), "3.0"},
        {number(-0.0), "-0.0"},
        {number(0.1), "0.1"},
        {number(0.05), "0.05"},
        {number(0.000001), "0.000001"},
        {number(-1e-20), "-1e-20"},
        {number(0.0123456789012345678), "0.012345678901234568"},
        {number(INFINITY), "1e999"},
        {number(-INFINITY), "-1e999"},
        {number(-0.5), "-0.5"},
        {number(1.0 / 3), "0.333333333333333"},
        {number(1e15), "1000000000000000.0"},
        {number(1e22), "10000000000000000000000.0"},
        {number(1e300 / 1e300 * 123456789.125), "123456789.125"},
        {symbol_atom("a\"\\\b\t\n\r/\f\u00e9"), "\"a\\\"\\\\\\b\\t\\n\\r/\f\u00e9\""},
        {{ATYPE_SYM, {.as_sym = nullptr}}, "\"\""},
        {symbol_atom(";"), "\"\\u003b\""},
        {symbol_atom(","), "\"\\u002c\""},
        {symbol_atom("$"), "\"\\u0024\""},
        {symbol_atom(";;"), "\";;\""},
        {symbol_atom("$5 off"), "\"\\u00245 off\""}, // no placeholder
        {symbol_atom("$1\""), "\"\\u00241\\\"\""},
        {symbol_atom("$12"), "\"$12\""},
        {{ATYPE_SEMI, {0}}, "\";\""},
        {{ATYPE_COMMA, {0}}, "\",\""},
        {{ATYPE_DOLLAR, {.as_long = 3}}, "\"$3\""},
        {{ATYPE_DOLLSYM, {.as_sym = gensym("1x\"")}}, "\"$1x\\\"\""},
        {{ATYPE_DOLLSYM, {.as_sym = nullptr}}, "\"\""},
        {{ATYPE_OBJ, {.as_obj = nullptr}}, "\"\""},
    };
    for (const auto& c : cases)
        EXPECT_EQ(written(c.value), c.text);
    // None of the rows may post a message, not even the infinities. The checks below each expect
    // just the message of the write before them.
    EXPECT_EQ(posted(), "");

    // NaN has no spelling that the reader knows, so it becomes zero and is reported.
    EXPECT_EQ(written(number(NAN)), "0.0");
    EXPECT_EQ(posted(), "detected out-of-range float value (inf or nan) when writing JSON file, "
                        "replacing with 0");
    // An atom type the writer does not know still yields valid JSON.
    EXPECT_EQ(written({99, {0}}), "null");
    EXPECT_EQ(posted(), "jsonwriter_writeatom: unsupported atom type: 99");

    // The largest doubles are written in full, and read back.
    const std::string large = written(number(1.7976931348623157e308));
    // The number has 309 digits before the point, and ".0" adds two characters.
    EXPECT_EQ(large.size(), 309u + 2);
    EXPECT_EQ(std::stod(large), 1.7976931348623157e308);
}

TEST_F(Json, WhatIsWrittenReadsBackTheSame) {
    // The values differ from run to run. The trace shows the seed, which can be put here to repeat
    // a failure.
    const unsigned seed = std::random_device()();
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::mt19937 random(seed);
    // Both ends are included: up_to(3) gives 0, 1, 2 or 3.
    auto up_to = [&](int n) { return (int)(random() % (n + 1)); };
    auto text = [&] {
        static const char* const pieces[] = {"a",  "Z", " ",      "\"",         "\\", "\n",
                                             "\t", "/", "\u00e9", "\U0001F600", "{",  "}",
                                             "[",  ":", "#1",     "\u00a0"};
        std::string s = "t"; // so that no text is a special one
        for (int i = up_to(12); i > 0; --i)
            s += pieces[up_to(15)];
        return s;
    };
    // A lambda cannot name itself, so it receives itself as an argument in order to recurse.
    auto value = [&](auto&& self, int depth) -> atom {
        // At depth 0 just the cases 0 to 3 can come up, which are the ones without children, so
        // the recursion ends. Above that, 4 makes a list and 5 leaves the switch and makes a
        // dictionary.
        switch (up_to(depth ? 5 : 3)) {
        case 0:
            return {ATYPE_LONG, {.as_long = (long)random() - 0x7fffffff}};
        case 1:
            // Dividing a whole number by 1024 leaves at most ten decimals, so these floats fit in
            // the fifteen that are written and lose nothing.
            return {ATYPE_FLOAT, {.as_float = ((double)random() - 2e9) / 1024}};
        case 2:
            return {ATYPE_OBJ, {.as_obj = string_new(text().c_str())}};
        case 3:
            return {ATYPE_NOTHING, {0}};
        case 4: {
            std::vector<atom> list(up_to(5));
            for (atom& a : list)
                a = self(self, depth - 1);
            _atomarray* array = atomarray_new((long)list.size(), list.data());
            // The array takes over its elements with this flag. Without it, freeing the outermost
            // array would leave the nested objects behind.
            atomarray_flags(array, ATOMARRAY_FLAG_FREECHILDREN);
            return {ATYPE_OBJ, {.as_obj = array}};
        }
        }
        _dictionary* d = dictionary_new();
        for (int i = up_to(8); i > 0; --i) {
            atom a = self(self, depth - 1);
            // Keys may repeat, since a text without further pieces is just "t".
            dictionary_appendatom(d, gensym(text().c_str()), &a);
        }
        return {ATYPE_OBJ, {.as_obj = d}};
    };
    for (int round = 0; round < 200; ++round) {
        atom inner = value(value, 4);
        // The value may be a plain number or null, which reread would report as "nothing", so it
        // goes into a list first.
        _atomarray* array = atomarray_new(1, &inner);
        atomarray_flags(array, ATOMARRAY_FLAG_FREECHILDREN);
        const atom original = {ATYPE_OBJ, {.as_obj = array}};
        const std::string once = written(original);
        // Texts are compared instead of atoms: what was written is read, written a second time and
        // must not differ by a byte.
        ASSERT_EQ(reread(once), once);
        object_free(original.value.as_obj);
    }
}

TEST_F(Json, AnswersByMessage) {
    // The classes have to be registered before objects can be made by their names.
    jsonreader_initclass();
    jsonwriter_initclass();
    void* reader = object_new(gensym("nobox"), gensym("jsonreader"));
    void* writer = object_new(gensym("nobox"), gensym("jsonwriter"));
    ASSERT_NE(reader, nullptr);
    ASSERT_NE(writer, nullptr);
    atom value = {ATYPE_NOTHING, {0}};
    // The length 7 covers exactly {"a":1}, so the characters after it are not read and cause no
    // error.
    EXPECT_EQ(object_method(reader, gensym("parse_len"), "{\"a\":1}garbage", 7, &value), nullptr);
    ASSERT_EQ(shown(value), "dictionary");
    object_method(writer, gensym("writedictionary"), value.value.as_obj);
    char** output;
    object_method(writer, gensym("getoutput"), &output);
    // Once detached, the output no longer belongs to the writer. It outlives the writer and has to
    // be freed by the test.
    object_method(writer, gensym("detachoutput"), 1);
    object_free(writer);
    EXPECT_STREQ(*output, "{\n\t\"a\" : 1\n}\n");
    sysmem_freehandle(output);
    object_free(value.value.as_obj);

    char message[256];
    // A text that merely stops is not reported as an error, while a wrong bracket is. The position
    // counts from the start of the second text: two characters read give char=3.
    EXPECT_EQ(object_method(reader, gensym("parse"), "[", &value), nullptr);
    EXPECT_NE(object_method(reader, gensym("parse"), "[}", &value), nullptr);
    object_method(reader, gensym("errorstring"), "[}", message);
    EXPECT_STREQ(message, "parsing array: line=1, char=3, text='...[}'");
    object_free(reader);
}

// The result points just behind the bracket that closes the first one. Brackets inside strings do
// not count, and an escaped quote does not end a string. A text that starts with something else or
// ends before the closing bracket gives null, even when it stops right after a backslash.
TEST_F(Json, SkipsSections) {
    const char text[] = R"({"a":{"b":"}\"}"},"c":[1]} rest)";
    EXPECT_STREQ(json_skipobject(text), " rest");
    EXPECT_STREQ(json_skipsection("[1,[2]]!", '[', ']'), "!");
    for (const char* bad : {"", "x{}", "{", "{\"}", "{\"\\"})
        EXPECT_EQ(json_skipobject(bad), nullptr) << bad;
    EXPECT_EQ(json_skipobject(nullptr), nullptr);
}

TEST_F(Json, TakesLongListsOutOfAText) {
    // The element is full of traps: brackets and escaped quotes inside a string, a second "id" one
    // level deeper, and inner members called "boxes" and "lines".
    const std::string element =
        R"({"box": {"id": "verse", "x": {"id": 1}}, "a": [1, -20.5e33, "]},\\\"\u1234\"5"], )"
        R"("boxes": [{}], "b": {"lines": null}})";
    std::string boxes = element;
    for (int i = 0; i < 1000; ++i)
        boxes += " ,\n" + element;
    // The lists with 7, 8 and 9 have the wanted names but lie outside "patcher" or deeper within
    // it, so they must stay in the text.
    const auto document = [&](const std::string& list, const char* after = "") {
        return R"({"boxes": [7], "patcher": {"x": [[true]], "boxes": [)" + list +
               R"(], "lines": [], "y": {"boxes": [8]}}, "lines": [9]})" + after;
    };
    // The ids are views that own no characters, so the text is kept in a variable for as long as
    // they are used.
    const std::string text = document(boxes, " \n");
    std::vector<jsonlist> lists;
    // What remains is the same document with the list emptied. "lines" was empty from the start.
    EXPECT_EQ(json_takelists(text, "patcher", {"boxes", "lines"}, lists), document("", " \n"));
    ASSERT_EQ(lists.size(), 2);
    EXPECT_GT(lists[0].pieces.size(), 3);
    EXPECT_EQ(lists[0].ids, std::vector<std::string_view>(1001, "verse"));
    std::string joined;
    // Each piece has to be a run of whole elements, as it parses between brackets of its own. Just
    // the comma between two pieces is dropped; the blanks around it stay, so joining with ","
    // restores the list exactly.
    for (const std::string_view piece : lists[0].pieces) {
        EXPECT_NE(reread("[" + std::string(piece) + "]"), "nothing");
        joined += (joined.empty() ? "" : ",") + std::string(piece);
    }
    EXPECT_EQ(joined, boxes);

    // Whatever the reader refuses.
    for (const char* const wrong : {"{]", "{} {}", "{},", "01", "tru", "{\"a\"}", "{\"a\": }",
                                    "\"\\x\"", "\"\n\"", "[1}", "}"}) {
        SCOPED_TRACE(wrong);
        // An empty result means refusal. The assignment empties the lists left by the call before
        // and passes them on in one step.
        EXPECT_EQ(json_takelists(document(wrong), "patcher", {"boxes"}, lists = {}), "");
        EXPECT_EQ(reread(document(wrong)), "nothing");
    }
    // The text ends with a blank and a line break, so leaving out three characters is the smallest
    // cut that removes the closing brace.
    for (const size_t length : {text.size() - 3, text.size() / 2, size_t(1), size_t(0)})
        EXPECT_EQ(json_takelists(text.substr(0, length), "patcher", {"boxes"}, lists = {}), "");
    // An empty name means the outermost object, so here the list inside "patcher" is the one that
    // stays.
    EXPECT_EQ(
        json_takelists(R"({"boxes": [1], "patcher": {"boxes": [2]}})", "", {"boxes"}, lists = {}),
        R"({"boxes": [], "patcher": {"boxes": [2]}})");
    // Of two the last one counts, which only reading all of it does.
    EXPECT_EQ(json_takelists(R"({"patcher": {"boxes": [1], "boxes": [2]}})", "patcher", {"boxes"},
                             lists = {}),
              "");
}

TEST_F(Json, WritesFloatsAsTheCLibraryDoesButSmallOnesWhole) {
    const unsigned seed = std::random_device()();
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::mt19937_64 random(seed);
    auto check = [](double value) {
        char expected[400];
        snprintf(expected, sizeof(expected), "%0.15f", value);
        size_t length = strlen(expected);
        // One digit stays after the point: 2.500000000000000 becomes 2.5, and 3.000000000000000
        // becomes 3.0.
        while (expected[length - 1] == '0' && expected[length - 2] != '.')
            expected[--length] = 0;
        const std::string text = written({ATYPE_FLOAT, {.as_float = value}});
        if (std::abs(value) < 0.1) {
            ASSERT_EQ(std::strtod(text.c_str(), nullptr), value) << text;
        }
        if (std::abs(value) >= 0.1 || std::strtod(expected, nullptr) == value) {
            ASSERT_EQ(text, expected);
        }
    };
    // Ties, a carry into the whole part, and both sides of the range of exact integers.
    for (double value : {0x1p-16, 0x3p-16, 0x5p-17, 0.9999999999999999, 1.9999999999999998, 5e-16,
                         4.9e-16, 0x1p53, 0x1p53 - 1, 0x1p52 + .5, 1e-300, 5e-324})
        for (double signed_value : {value, -value})
            check(signed_value);
    for (int i = 0; i < 20000; ++i) {
        // The exponent runs from -80 to 79. Subtracting 63 makes up for the size of the random
        // integer, so the values stay within 2 to the power of that exponent, with either sign.
        const int exponent = (int)(random() % 160) - 80;
        check(std::ldexp((double)(int64_t)random(), exponent - 63));
        check((double)(random() % 100000) / 1000);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
