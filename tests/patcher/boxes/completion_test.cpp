// What an object box offers while its text is typed.
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/completion.h"
#include "tests/patcher/support/edits.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/hashtab.h"
#include "zub/json.h"
#include "zub/object.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <set>

namespace {

// Gives each test an empty object box, made from a dictionary that names just the class. The tests
// talk to it by messages, whose results come back through pointers, and whatever is handed out
// this way has to be freed by the caller.
class Completion : public EditingTest {
protected:
    void SetUp() override {
        EditingTest::SetUp();
        _dictionary* const d = dictionary_new();
        dictionary_appendsym(d, "zubclass"_sym, "newobj"_sym);
        box = newobject_fromdictionary(p, d);
        // The dictionary stays the test's own and is freed whether or not a box came out of it. A
        // failed assertion here keeps the test body from running with a null box.
        object_free(d);
        ASSERT_NE(box, nullptr);
    }

    // Asks the box for completions and returns their names. The insertion fails on a name that is
    // already in the set, so a name offered twice is reported, and each name must come with a
    // kind.
    std::set<std::string> names(const char* text, long kind) const {
        long count = 0;
        symbol **found = nullptr, **kinds = nullptr;
        _hashtab* history = nullptr;
        object_method(box, "autocompletion_query"_sym, text, kind, &count, &found, &kinds,
                      &history);
        std::set<std::string> all;
        for (long i = 0; i < count; ++i) {
            EXPECT_TRUE(all.insert(found[i]->name).second) << found[i]->name;
            EXPECT_NE(kinds[i], nullptr);
        }
        // The arrays belong to the caller, but the symbols in them do not, so just the arrays are
        // freed. They may be null when nothing was found.
        for (symbol** const array : {found, kinds})
            if (array)
                sysmem_freeptr(array);
        if (history)
            object_free(history);
        return all;
    }

    _jbox* box = nullptr;
};

} // namespace

TEST_F(Completion, NamesWhatGoesOnLikeTheText) {
    // The names differ in where "compl" stands: at the start of one and inside the other. Case is
    // ignored for the first kind of match. The second kind finds the text inside a name and leaves
    // out those that begin with it, so no name is offered by both.
    for (const char* name : {"completable", "incompletable"}) {
        zubclass* const c = class_new(name, nullptr, nullptr, sizeof(object), nullptr, 0);
        class_register("box"_sym, c);
    }
    EXPECT_TRUE(names("compl", COMPLETE_PREFIX).contains("completable"));
    EXPECT_TRUE(names("COMPL", COMPLETE_PREFIX).contains("completable"));
    EXPECT_FALSE(names("compl", COMPLETE_PREFIX).contains("incompletable"));
    EXPECT_TRUE(names("compl", COMPLETE_DESCRIPTION).contains("incompletable"));
    EXPECT_FALSE(names("compl", COMPLETE_DESCRIPTION).contains("completable"));
    EXPECT_TRUE(names("@_kind patcher", COMPLETE_PREFIX).empty());
    for (const char* internal : {"newobj", "jbogus"})
        EXPECT_FALSE(names(internal, COMPLETE_PREFIX).contains(internal));
}

TEST_F(Completion, KnowsWhereTheCaretStands) {
    // A caret directly behind the name still belongs to it when the text ends there, as in
    // "metro", but counts as an argument when more follows, as in "pack 1 2" at 4. At 6 in the
    // last case it stands before the space in front of "@x" and is already among the attributes.
    // The start is the index of the name's first letter, so two leading spaces give 2.
    const struct {
        const char* text;
        long caret, mode, start;
    } cases[] = {
        {"", 0, TOKEN_NAME, 0},
        {"metro", 5, TOKEN_NAME, 0},
        {"  pack 1 2", 3, TOKEN_NAME, 2},
        {"pack 1 2", 3, TOKEN_NAME, 0},
        {"pack 1 2", 4, TOKEN_ARGUMENTS, 0}, // behind the name
        {"  pack 1 2", 9, TOKEN_ARGUMENTS, 2},
        {"pack 1 @x 2", 6, TOKEN_ATTRIBUTES, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        // The message must write the start even when it is 0, which this value would reveal.
        long start = -1;
        EXPECT_EQ((long)object_method(box, "tokenmode"_sym, c.text, c.caret, &start), c.mode);
        EXPECT_EQ(start, c.start);
    }
}

TEST_F(Completion, KeepsTheArgumentsOfAReplacedName) {
    // Leading spaces are dropped, while everything behind the old name is kept, even when a line
    // break and not a space divides them.
    const struct {
        const char *text, *result;
    } cases[] = {
        {"pak 1 2", "pack 1 2"}, {"pak", "pack"}, {"  pak", "pack"}, {"  pak\n1", "pack\n1"}};
    for (const auto& c : cases) {
        char* text = nullptr;
        long start = 0, end = 0;
        object_method(box, "replacenametext"_sym, "pack"_sym, c.text, nullptr, &text, &start, &end);
        EXPECT_STREQ(text, c.result);
        // Both ends are 4, the length of "pack", so the caret stands behind the new name and
        // nothing is selected.
        EXPECT_EQ(start, 4);
        EXPECT_EQ(end, 4);
        sysmem_freeptr(text);
    }
}

TEST_F(Completion, ReadsArgumentsAndSettings) {
    jsonreader* const reader = jsonreader_new();
    atom parsed;
    ASSERT_EQ(jsonreader_parse(reader, R"({
        "objargs": {"interval": {"type": "float", "digest": "Time", "optional": 0},
                    "unit": {"optional": 1}, "odd": 5},
        "attributes": {"active": {"type": "int", "size": 1, "default_value": "0"},
                       "fixed": {"set": 0}, "free": {"set": 1}}})",
                               &parsed),
              0);
    // The parsed result outlives its reader, and is freed on its own at the end.
    object_free(reader);
    auto* const info = (_dictionary*)atom_getobj(&parsed);
    argumentinfo* arguments = nullptr;
    ASSERT_EQ(read_argumentinfo(info, &arguments), 3);
    EXPECT_STREQ(arguments[0].digest, "Time");
    EXPECT_EQ(arguments[0].optional, 0);
    EXPECT_EQ(arguments[1].optional, 1);
    // The entry "odd" is a number and not a dictionary. It still takes its place in the array, as
    // an optional argument without a type.
    EXPECT_EQ(arguments[2].optional, 1);
    EXPECT_EQ(arguments[2].type, nullptr);
    attributeinfo* attributes = nullptr;
    // Three attributes are described, but "fixed" cannot be set and is left out, so "free" moves
    // up to index 1.
    ASSERT_EQ(read_attributeinfo(info, &attributes), 2);
    EXPECT_EQ(attributes[0].name, "active"_sym);
    EXPECT_STREQ(attributes[0].defaultvalue, "0");
    EXPECT_EQ(attributes[1].name, "free"_sym);
    // Each array is one block that the caller frees.
    sysmem_freeptr(arguments);
    sysmem_freeptr(attributes);
    EXPECT_EQ(read_attributeinfo(nullptr, &attributes), 0);
    object_free(info);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
