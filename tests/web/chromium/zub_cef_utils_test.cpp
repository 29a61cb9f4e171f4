// Values between pages and patchers.
#include "kernel/object/symbol_literal.h"
#include "tests/support/atoms.h"
#include "tests/support/fromjson.h"
#include "tests/support/kernel.h"
#include "web/chromium/zub_cef_utils.h"
#include "zub/atomarray.h"
#include "zub/dictobj.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/zubstring.h"

#include <cmath>
#include <limits>

using namespace chromium;
using PageValues = KernelTest;

// Takes the way that a dictionary takes to a page, so that it can be compared as one line, order
// of keys included.
static std::string text_of(_dictionary* d) {
    Dictionary entries;
    SetDictionaryFromZubDictionary(d, entries);
    return to_script(entries);
}

// How many dictionaries are registered by name. A test compares this before and after to find any
// left behind. The list of names belongs to the caller and is freed here.
static long registered_dictionaries() {
    long count = 0;
    symbol** names = nullptr;
    object_register_getnames("dictionary"_sym, &count, &names);
    sysmem_freeptr(names);
    return count;
}

TEST_F(PageValues, ReadAndWriteWhatPagesSend) {
    const struct {
        const char* text;
        const char* script;
        Kind kind;
    } cases[] = {
        {"null", "null", Kind::null},
        {"true", "true", Kind::boolean},
        {"-2147483648", "-2147483648", Kind::integer},
        {"2147483648", "2147483648", Kind::floating},
        {"2147483647", "2147483647", Kind::integer},
        {"-2147483649", "-2147483649", Kind::floating},
        {"1e300", "1e+300", Kind::floating},
        {"2.5", "2.5", Kind::floating},
        {R"("\u0001Infinity")", "Infinity", Kind::floating},
        {R"("\u0001-0")", "-0", Kind::floating},
        {R"("")", R"("")", Kind::string},
        {R"("\u001f\u0000\u0020\u007f")", "\"\\u001f\\u0000 \x7f\"", Kind::string},
        {"{}", "{}", Kind::dictionary},
        {"false", "false", Kind::boolean},
        {R"("\u0001NaN")", "NaN", Kind::floating},
        {R"("\u0001-Infinity")", "-Infinity", Kind::floating},
        {R"("\u0001\u0001NaN")", R"("\u0001NaN")", Kind::string},
        {R"("a\"b\\c\n\u00e9")", "\"a\\\"b\\\\c\\u000aé\"", Kind::string},
        {R"([1,[],{"b":1,"a":[2]}])", R"([1,[],{"b":1,"a":[2]}])", Kind::list},
        {R"({"__proto__":1})", R"({["__proto__"]:1})", Kind::dictionary},
        {"[1,", "null", Kind::invalid},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        const Value value = parse_page_value(c.text);
        EXPECT_EQ(value.kind(), c.kind);
        EXPECT_EQ(to_script(value), c.script);
    }
    // One level more than 101 makes the whole value invalid; it isn't cut off at the limit.
    for (const int levels : {101, 102}) { // what a page sends, and the list around it
        const std::string deep = std::string(levels, '[') + std::string(levels, ']');
        EXPECT_EQ(parse_json(deep).kind(), levels == 101 ? Kind::list : Kind::invalid);
    }
    EXPECT_EQ(parse_json(R"("\u0001NaN")").string(), "\1NaN"); // only pages mark numbers so
    // Far beyond the limit the answer must still be "invalid", not an exhausted stack.
    EXPECT_EQ(parse_page_value(std::string(5000, '[') + std::string(5000, ']')).kind(),
              Kind::invalid);
    // This form is for reading, not for scripts: spaces around colons, six decimals, and kinds
    // without a script form in brackets.
    EXPECT_EQ(CefValueToString(parse_json(R"({"a":2.5,"b":"x","c":[true,null,-1]})")),
              R"({"a" : 2.500000, "b" : "x", "c" : [true, null, -1]})");
    EXPECT_EQ(CefListValueToString({Value::of_kind(Kind::invalid), Value::of_kind(Kind::binary),
                                    Value::of_kind(Kind::null), false, List(), Dictionary()}),
              "[(invalid), (binary), null, false, [], {}]");
    // What a value doesn't hold.
    const Value number = 5, text = "a";
    // Asking for the wrong kind gives zero, false or something empty, and an index into a text
    // gives a null value.
    EXPECT_TRUE(number.number() == 5 && !number.boolean() && number.string().empty() &&
                number.list().empty() && number.dictionary().empty());
    EXPECT_TRUE(text.integer() == 0 && text.number() == 0 && text["a"] == Value() &&
                text[0] == Value() && !(text == number));
    // Setting a key on a number turns it into a dictionary, and the 5 is lost.
    Value made = 5;
    made.set("a", 1);
    made.set("b", 2);
    EXPECT_EQ(to_script(made), R"({"a":1,"b":2})");
    EXPECT_EQ(made["b"].integer(), 2);
}

TEST_F(PageValues, KeepTheOrderOfTheirKeys) {
    // The keys are out of alphabetical order, so any sorting on the way would show.
    const char* const script = R"({"x":1,"a":2,"y":3,"b":4,"k":5})";
    _dictionary* const d = parse_record(script);
    EXPECT_EQ(text_of(d), script);
    object_free(d);
}

TEST_F(PageValues, BecomeAtomsAndBack) {
    _string* const text = string_new("object");
    const atom string = typed_atom(ATYPE_OBJ, (long)text);
    // Long atoms keep their lowest 32 bits: 4294967297 is 2^32 + 1 and becomes 1, 2147483648
    // becomes the lowest negative number. A lone byte ef that isn't UTF-8 reaches the page as ï
    // and returns as the same single byte.
    const struct {
        atom value;
        const char* script;
        const char* back;
    } cases[] = {
        {long_atom(-5), "-5", "l-5"},
        {long_atom(4294967297), "1", "l1"},
        {long_atom(2147483648), "-2147483648", "l-2147483648"},
        {float_atom(2.5), "2.5", "f2.5"},
        {symbol_atom("naïve"), "\"naïve\"", "snaïve"},
        {symbol_atom("na\xefve"), "\"naïve\"", "sna\xefve"}, // a device sent it
        {string, "\"object\"", "sobject"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.script);
        List list;
        // Starting at index 2 fills the places before it with null. Reading back from 2 passes
        // over them, so one atom returns.
        SetListFromAtoms(1, &c.value, list, 2);
        EXPECT_EQ(to_script(list), std::string("[null,null,") + c.script + "]");
        Atoms back = SetAtomsFromList(list, 2);
        EXPECT_EQ(describe(back.count(), back.get()), c.back);
    }
    object_free(text);
    // An atom without a counterpart in pages leaves its place in the list as it was.
    List kept = {1, 2};
    const atom nothing = typed_atom(ATYPE_COMMA, 0);
    SetListFromAtoms(1, &nothing, kept, 0);
    EXPECT_EQ(to_script(kept), "[1,2]");
    Atoms flags = SetAtomsFromList({true, false});
    EXPECT_EQ(describe(flags.count(), flags.get()), "l1 l0");
}

TEST_F(PageValues, FillDictionaries) {
    // Filling replaces all there was: "old" is gone, and an empty source empties the dictionary.
    _dictionary* const d = parse_record(R"({"old": 1})");
    const char* const script = R"({"a":[1,2,{"c":"x"},{},0.5]})";
    SetZubDictionaryFromDictionary(parse_json(script).dictionary(), d);
    EXPECT_EQ(text_of(d), script);
    SetZubDictionaryFromDictionary({}, d);
    EXPECT_EQ(text_of(d), "{}");
    object_free(d);
}

// Lists within lists, as far as pages know them.
TEST_F(PageValues, EndAtTheDeepestLevel) {
    // The list around the arrays counts as a level too. With 100 arrays there are 101 and the 5
    // arrives; with 101 the innermost array is one too deep and becomes null.
    for (const int levels : {100, 101}) {
        _atomarray* all = nullptr;
        atom value = long_atom(5);
        for (int i = 0; i < levels; ++i) {
            all = atomarray_new(1, &value);
            // Each array owns the one inside it, so freeing the outermost, which `all` ends up
            // holding, frees them all.
            atomarray_flags(all, ATOMARRAY_FLAG_FREECHILDREN);
            atom_setobj(&value, all);
        }
        List list;
        SetListFromAtoms(1, &value, list, 0);
        const std::string deep =
            std::string(101, '[') + (levels == 100 ? "5" : "null") + std::string(101, ']');
        EXPECT_EQ(to_script(list), deep) << levels;
        object_free(all);
    }
}

TEST_F(PageValues, TravelAsNamesAndLeaveNothingBehind) {
    const long before = registered_dictionaries();
    const Value sent = parse_json(R"([1,"a",[2,3],{"k":true}])");
    // The list and the dictionary each become the word "dictionary" and a name, so four values
    // make 2 + 2 + 2 = 6 atoms. Only the first round turns the names back into objects. The others
    // leave them unused, and still nothing may stay registered.
    for (int i = 0; i < 10000; ++i) {
        Atoms atoms = ReplaceObjectsWithNamedReferences(SetAtomsFromList(sent.list()));
        ASSERT_EQ(atoms.count(), 6);
        if (i)
            continue;
        EXPECT_EQ(registered_dictionaries(), before + 2);
        Atoms objects = ReplaceNamedDictReferencesWithObjects(atoms.count(), atoms.get());
        List back;
        SetListFromAtoms(objects.count(), objects.get(), back, 0);
        // A list travels inside a dictionary under "array" and isn't unwrapped here. True comes
        // back as 1.
        EXPECT_EQ(to_script(back), R"([1,"a",{"array":[2,3]},{"k":1}])");
    }
    EXPECT_EQ(registered_dictionaries(), before);
}

TEST_F(PageValues, LeaveTheDictionariesOfOthersAlone) {
    symbol* name = "mine"_sym;
    _dictionary* const d = dictobj_register(parse_record(R"({"a": 1})"), &name);
    // The page's text happens to name a dictionary that a patcher owns. Dropping the result, round
    // after round, must not free it.
    for (int i = 0; i < 3; ++i) {
        ReplaceObjectsWithNamedReferences(SetAtomsFromList({"dictionary", "mine"}));
        const atom words[] = {symbol_atom("dictionary"), symbol_atom("mine"),
                              symbol_atom("dictionary"), symbol_atom("nobody's"),
                              symbol_atom("dictionary")};
        // A known name and the word before it become one object. An unknown name keeps both words,
        // as does a last "dictionary" with nothing after it, so five atoms become four.
        Atoms found = ReplaceNamedDictReferencesWithObjects(5, words);
        EXPECT_EQ(describe(found.count(), found.get()), "o sdictionary snobody's sdictionary");
    }
    EXPECT_EQ(object_findregistered("dictionary"_sym, name), d);
    EXPECT_EQ(text_of(d), R"({"a":1})");
    object_free(d);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
