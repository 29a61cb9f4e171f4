/*
 * Exercises dictionaries that are shared under names, reached through paths, and turned into text
 * or atoms and back. The cases run on the KernelTest fixture, feed in JSON or typed text, and
 * compare the outcome as JSON, as a description of atoms, or as what was posted or heard. Two
 * kinds of ownership meet here: an unregistered dictionary has one owner and ends with
 * object_free, while a registered one counts its references and is given back with
 * dictobj_release. Two cases add a second thread, to show that a name or a held path stays valid
 * while others work on the same dictionary.
 */
#include "kernel/containers/dictionary.h"
#include "kernel/containers/dictobj.h"
#include "kernel/containers/heldpath.h"
#include "tests/support/atoms.h"
#include "tests/support/kernel.h"
#include "tests/support/receiver.h"
#include "tests/support/scheduler.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/commonsyms.h"
#include "zub/compression.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <memory>
#include <thread>

namespace {
// For dictionaries with a single owner. One that was registered is let go with dictobj_release
// instead, because others may still hold a reference.
struct Free {
    void operator()(_dictionary* d) const { object_free(d); }
};
using Dictionary = std::unique_ptr<_dictionary, Free>;

// The result code and the message are dropped: a text that can't be parsed leaves the pointer
// null, and json() shows that as "(none)". The unique_ptr skips its deleter for null, so callers
// need no check.
Dictionary parsed(const std::string& text, bool isjson = false) {
    _dictionary* d = nullptr;
    char message[256];
    dictobj_dictionaryfromstring(&d, text.c_str(), isjson, message);
    return Dictionary(d);
}
} // namespace

using DictionaryNames = KernelTest;

TEST_F(DictionaryNames, BelongToTheFirstUntilItsLastReferenceIsGone) {
    symbol* name = gensym("dictnames");
    _dictionary* const first = dictobj_register(dictionary_new(), &name);
    dictionary_appendlong(first, gensym("a"), 1);
    // The name is taken, so the caller gets the first dictionary back in place of the one it
    // brought, and must go on with the returned pointer.
    EXPECT_EQ(dictobj_register(dictionary_new(), &name), first); // retained once more
    EXPECT_EQ(dictobj_findregistered_retain(name), first);
    const Dictionary copy(dictobj_findregistered_clone(name));
    EXPECT_NE(copy.get(), first);
    EXPECT_EQ(json(copy.get()), "{\"a\":1}");
    // Three references exist by now: two from registering and one from the lookup that retains.
    // The clone has its own owner and counts for none. So the name must still answer before the
    // third release and be gone after it.
    for (int references = 3; references > 0; --references) {
        EXPECT_EQ(dictobj_namefromptr(first), name);
        dictobj_release(first);
    }
    EXPECT_EQ(dictobj_findregistered_retain(name), nullptr);

    // A null symbol asks for a made-up name, which comes back through the same pointer.
    symbol* made = nullptr;
    _dictionary* const unnamed = dictobj_register(dictionary_new(), &made);
    ASSERT_TRUE(made);
    EXPECT_EQ(std::string(made->name).size(), 10u);
    EXPECT_EQ(made->name[0], 'u');
    dictobj_release(unnamed);
}

TEST_F(DictionaryNames, StayUsableWhileOthersLetGo) {
    symbol* name = gensym("dictnames threads");
    std::atomic<bool> done = false;
    std::thread other([&] {
        // The lookup yields null whenever the main thread has just let go of the last reference,
        // so a miss is normal here and the loop simply tries again.
        while (!done)
            if (_dictionary* const d = dictobj_findregistered_retain(name)) {
                dictionary_appendlong(d, gensym("b"), 2);
                dictobj_release(d);
            }
    });
    for (int i = 0; i < 2000; ++i) {
        // Depending on timing this makes a new dictionary or joins the one that the other thread
        // still holds. Either way it adds one reference, which the release below gives back.
        _dictionary* const d = dictobj_register(dictionary_new(), &name);
        dictionary_appendlong(d, gensym("a"), i);
        dictobj_release(d);
    }
    // Must come before the join, since the other thread loops until it sees the flag.
    done = true;
    other.join();
    EXPECT_EQ(dictobj_findregistered_retain(name), nullptr);
}

TEST_F(DictionaryNames, TravelThroughOutlets) {
    outlet* const out = outlet_new(nullptr, nullptr);
    receiver* const ear = receiver_new("ear");
    outlet_add(out, ear);
    // Empties what the receiver has collected so far, so that the next call returns only what the
    // message below brings.
    heard();
    const Dictionary holder(dictionary_new());
    _dictionary* const inner = dictionary_new();
    // From here on the holder owns the inner dictionary, which has no name yet. The outlet calls
    // have to find one for it.
    dictionary_appenddictionary(holder.get(), gensym("inner"), inner);
    atom atoms[] = {typed_atom(ATYPE_OBJ, (long)inner), long_atom(5)};

    dictobj_outlet_atoms(out, 1, atoms);
    // The name was for this message only.
    const std::string once = heard();
    // The name is made up and can't be predicted, so only the part before it is compared: "ear: "
    // has 5 characters and "dictionary " has 11, which makes 16.
    EXPECT_EQ(once.substr(0, 16), "ear: dictionary ");

    // With a second atom beside it the dictionary travels as one symbol, "obj:dictionary:" and its
    // name. Unlike above, the name stays registered after the call, and somebody has to release
    // it.
    dictobj_outlet_atoms(out, 2, atoms);
    symbol* const name = dictobj_namefromptr(inner);
    ASSERT_TRUE(name); // for those who look it up later
    const std::string single = std::string("obj:dictionary:") + name->name;
    EXPECT_EQ(heard(), "ear: " + single + " 5");

    atom in[] = {symbol_atom(single.c_str()), symbol_atom("x")}, converted[2];
    // The symbol turns back into an object, but into another one than the inner dictionary, so it
    // is freed separately below. The plain symbol "x" passes unchanged.
    dictobj_convertatoms(2, in, nullptr, converted);
    EXPECT_EQ(dictobj_atomtotype(converted), common_sym(dictionary));
    EXPECT_NE(converted[0].value.as_obj, inner);
    EXPECT_EQ(describe({converted[1]}), "sx");
    object_free(converted[0].value.as_obj);
    object_free(ear);
    object_free(out);
    // The holder still owns the dictionary and goes out of scope only after this.
    dictobj_release(inner); // what the list kept
}

TEST_F(DictionaryNames, PathsReachAnyDepth) {
    const Dictionary d = parsed(R"({"a":{"b":{"c":7}},"list":[1,{"x":2}],"n":[1,2]})", true);
    // The cases share one dictionary and depend on their order: the last one creates "q" and "r",
    // which the earlier "q::r" must still find missing. The last part of a path is only handed
    // back as the key and needn't exist, as "s" shows. An index with a leading zero is read as
    // octal, so [010] gives 8. 4294967296 is 2 to the power of 32 and would wrap to 0 in 32 bits;
    // it ends at INT32_MAX instead.
    const struct {
        const char* path;
        char create;
        const char* key; // null: an error about `missing`
        int index;
        const char* missing;
        const char* where;
    } cases[] = {
        {"a", 0, "a", -1, "", nullptr},
        {"a::b::c", 0, "c", -1, "", "{\"c\":7}"},
        {"list[1]::x", 0, "x", -1, "", "{\"x\":2}"},
        {"a::b::c[010]", 0, "c", 8, "", "{\"c\":7}"},
        {"n[4294967296]", 0, "n", INT32_MAX, "", nullptr}, // not the first one
        {"q::r", 0, nullptr, -1, "q", nullptr},
        {"list[0]::x", 1, nullptr, -1, "list[0]", nullptr}, // not into the list's owner
        {"list[9]::x", 1, nullptr, -1, "list[9]", nullptr},
        {"q::r::s", 1, "s", -1, "", "{}"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.path);
        _dictionary* found = nullptr;
        symbol* key = nullptr;
        // Preset to what a path without an index is expected to give, so it passes whether the
        // call writes -1 or leaves the variable alone.
        int32_t index = -1;
        atom path = symbol_atom(c.path);
        EXPECT_EQ(dictobj_key_parse(nullptr, d.get(), &path, c.create, &found, &key, &index),
                  c.key ? 0 : -1);
        // Reading also empties the posted text, so an error from one case can't show up in the
        // next.
        EXPECT_EQ(posted(), c.key ? ""
                                  : std::string("no dictionary named ") + c.missing +
                                        ", cannot access values");
        if (!c.key)
            continue;
        EXPECT_STREQ(key->name, c.key);
        EXPECT_EQ(index, c.index);
        if (c.where) {
            EXPECT_EQ(json(found), c.where);
        }
    }
}

TEST_F(DictionaryNames, PathsStayLockedWhileTheyAreHeld) {
    const Dictionary d = parsed(R"({"a":{"b":{"c":7}}})", true);
    atom path = symbol_atom("a::b::c");
    _dictionary* inner = nullptr;
    symbol* key = nullptr;
    // Finds the innermost dictionary beforehand, because the round that reads a value doesn't set
    // this pointer and the other thread needs it in both rounds.
    ASSERT_EQ(dictobj_key_parse(nullptr, d.get(), &path, 0, &inner, &key, nullptr), 0);
    for (const bool reads : {false, true}) {
        std::atomic<bool> changed = false;
        // Declared outside the block so that it can be joined after the held path has ended.
        // Joined inside, it would wait for a lock that this thread still keeps.
        std::thread other;
        {
            HeldPath held;
            long count = 0;
            atom* atoms = nullptr;
            if (reads)
                dictionary_get_held(held, d.get(), gensym("a::b::c"), &count, &atoms, nullptr);
            else
                dictobj_key_parse_held(held, nullptr, d.get(), &path, 0, &inner, &key, nullptr);
            other = std::thread([&] {
                dictionary_transaction_lock(inner);
                dictionary_appendlong(inner, gensym("c"), 8);
                changed = true;
                dictionary_transaction_unlock(inner);
            });
            // Gives the other thread time to reach the lock. If it starts later than this, the
            // check below still passes, so a slow machine can't make the test fail.
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
            EXPECT_FALSE(changed);
        }
        other.join();
    }
    EXPECT_EQ(json(d.get()), R"({"a":{"b":{"c":8}}})");
}

// What people may see in place of an object, which others may free at any time.
TEST_F(DictionaryNames, StandForObjectsInMessages) {
    symbol* name = gensym("dictshown");
    _dictionary* const named = dictobj_register(dictionary_new(), &name);
    const Dictionary plain(dictionary_new());
    _atomarray* const array = atomarray_new(0, nullptr);
    _string* const string = string_new("text");
    // The first letter of the shown text is the kind of atom: l, f or s. Plain values stay as they
    // are. A registered dictionary becomes a symbol that leads back to it, other objects only name
    // their class.
    const struct {
        atom value;
        const char *type, *shown;
    } cases[] = {
        {long_atom(3), "int", "l3"},
        {float_atom(2.5), "float", "f2.5"},
        {symbol_atom("a"), "symbol", "sa"},
        {object_atom(named), "dictionary", "sobj:dictionary:dictshown"},
        {object_atom(plain.get()), "dictionary", "s<dictionary-object>"},
        {object_atom(array), "array", "s<atomarray-object>"},
        {object_atom(string), "string", "s<string-object>"},
    };
    for (const auto& c : cases) {
        EXPECT_STREQ(dictobj_atomtotype(&c.value)->name, c.type);
        atom shown = c.value;
        // The answer tells whether the atom had to be replaced, which is so just for objects.
        EXPECT_EQ(dictobj_atom_safety(&shown), c.value.type == ATYPE_OBJ);
        EXPECT_EQ(describe(1, &shown), c.shown);
    }
    // Whoever asks for it keeps the dictionary until it lets go.
    atom shown = object_atom(named), held = shown;
    // The flag 1 takes a reference along with the replacement, so the name survives the release
    // that follows.
    dictobj_atom_safety_flags(&shown, 1);
    dictobj_release(named);
    EXPECT_EQ(dictobj_namefromptr(named), name);
    // Needs the copy that was made above: the other atom now holds text and no longer the object
    // whose reference is given back.
    dictobj_atom_release(&held);
    EXPECT_EQ(dictobj_findregistered_retain(name), nullptr);
    object_free(array);
    object_free(string);
}

TEST_F(DictionaryNames, ValidateByTypeAndValue) {
    // A "*" in the pattern accepts any value, and keys that only the candidate has don't matter. A
    // key of the pattern that is absent fails, and so does another type: 1 and 1.0 differ.
    const struct {
        const char* pattern;
        const char* candidate;
        long valid;
    } cases[] = {
        {R"({"a":"*"})", R"({"a":[1,2],"b":1})", 1}, {R"({"a":1})", R"({"a":1})", 1},
        {R"({"a":1})", R"({"a":1.0})", 0},           {R"({"a":[1,2]})", R"({"a":1})", 0},
        {R"({"a":"*","b":"*"})", R"({"a":1})", 0},
    };
    for (const auto& c : cases)
        EXPECT_EQ(dictobj_validate(parsed(c.pattern, true).get(), parsed(c.candidate, true).get()),
                  c.valid)
            << c.pattern << " " << c.candidate;
}

TEST_F(DictionaryNames, ReadTheTypedForm) {
    // A word directly before a colon is a key. In "a : b : 2" that makes b a key, so a has no
    // value and gets "*". Several values form an array. Quotes keep a colon from separating, but a
    // quoted number still becomes a number. An exponent counts only beside a decimal point and
    // with digits after it: 1.5e-3 is 0.0015, while 1e5 and 2.5e stay text.
    const struct {
        std::string text;
        const char* json;
    } cases[] = {
        {"a : 1 b : 2", R"({"a":1,"b":2})"},
        {"{ a : 1 b : 2 }", R"({"a":1,"b":2})"},
        {"a:1 b:x", R"({"a":1,"b":"x"})"},
        {"a : b : 2", R"({"a":"*","b":2})"},
        {"a : \"helloworld\" b : \":\"", R"({"a":"helloworld","b":":"})"},
        {"a : 1 2.5 foo", R"({"a":[1,2.5,"foo"]})"},
        {"a : 1e5", R"({"a":"1e5"})"},
        {"a : 1 1.5e-3 -.5E2 2.5e 1e5", R"({"a":[1,0.0015,-50.0,"2.5e","1e5"]})"},
        {"a : \"5\" b : \"1.5\" x", R"({"a":5,"b":[1.5,"x"]})"},
        {"sub : { a : 1 } b : { }", R"({"sub":{"a":1},"b":{}})"},
        {"{ s : { t : { a : 1 } } }", R"({"s":{"t":{"a":1}}})"},
        {"a : \"\" b : \"\" 1", R"({"a":"","b":["",1]})"},
        {"path : c\\new", R"({"path":"c\\new"})"},
        {"a : 007 b : .5 c : -.5 d : . e : 0", R"({"a":7,"b":0.5,"c":-0.5,"d":".","e":0})"},
        {"a : \"two\nlines\"", R"({"a":"two\nlines"})"},
        {"}}} : {{{", "{}"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(json(parsed(c.text).get()), c.json) << c.text;
    // The braces are balanced, so it is the depth alone that makes the parser give up. It has to
    // do so without running out of stack.
    std::string deep;
    for (int i = 0; i < 100000; ++i)
        deep += "a : { ";
    deep += std::string(100000, '}');
    EXPECT_EQ(json(parsed(deep).get()), "(none)");
}

TEST_F(DictionaryNames, WriteTheTypedForm) {
    const Dictionary d = parsed(R"({"a":1,"b":["x",":"],"c":{"d":2,"e":{}}})", true);
    long count = 0;
    atom* atoms = nullptr;
    ASSERT_EQ(dictobj_dictionarytoatoms(d.get(), &count, &atoms), 0);
    // The outermost dictionary has no braces, nested ones do. The value ":" is written with
    // quotes, or it would be read back as a separator.
    EXPECT_EQ(describe(count, atoms), "sa s: l1 sb s: sx s\":\" sc s: s{ sd s: l2 se s: s{ s} s}");
    _dictionary* back = nullptr;
    EXPECT_EQ(dictobj_dictionaryfromatoms(&back, count, atoms), 0);
    EXPECT_EQ(json(back), json(d.get()));
    // The array of atoms belongs to the caller, and is needed until it has been read back.
    sysmem_freeptr(atoms);
    object_free(back);
}

TEST_F(DictionaryNames, ParseWhatAMessageBrings) {
    sysmem_handle packed = sysmem_newhandle(0);
    const std::string text = "{\"packed\":1}";
    compression_compressjson_headless(text.c_str(), (long)text.size(), packed);
    const struct {
        std::vector<atom> atoms;
        const char* json;
    } cases[] = {
        {{symbol_atom("{\"a\":[1]}")}, R"({"a":[1]})"},
        {{symbol_atom("a : 1")}, R"({"a":1})"},
        {{symbol_atom(*packed)}, R"({"packed":1})"},
        // A key that begins with a digit is no packed text.
        {{symbol_atom("1st"), symbol_atom(":"), long_atom(4)}, R"({"1st":4})"},
        {{symbol_atom("{"), symbol_atom("a"), symbol_atom(":"), long_atom(4), symbol_atom("}")},
         R"({"a":4})"},
        {{symbol_atom("{]")}, "(none)"},
    };
    for (const auto& c : cases) {
        _dictionary* d = nullptr;
        // The call returns 0 even for "{]", from which no dictionary comes. Callers have to look
        // at the pointer to learn whether they got one.
        EXPECT_EQ(
            dictobj_dictionaryfromatoms_extended(&d, nullptr, (long)c.atoms.size(), c.atoms.data()),
            0);
        EXPECT_EQ(json(d), c.json);
        if (d)
            object_free(d);
    }
    sysmem_freehandle(packed);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
