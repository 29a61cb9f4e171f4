/*
 * Evaluates text and atom buffers and checks which messages arrive, in what order, and which
 * errors are posted. A test class takes ints, floats, lists and other selectors in one function,
 * which appends them to the shared string heard. The fixture binds an instance to the symbol foo,
 * so messages reach it by name or as the receiver passed in. Through on_message a test can change
 * or free things while an evaluation is under way. The last tests cover the calls that judge
 * whether a buffer can be loaded and take the numbers out of a table.
 */
#include "kernel/text/binbuf.h"
#include "kernel/text/evaluate.h"
#include "tests/support/atoms.h"
#include "tests/support/kernel.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/symbol.h"

#include <functional>
#include <utility>

namespace {

struct listener {
    object ob;
};

std::string heard;                // what listeners got: "selector atoms|..."
std::function<void()> on_message; // called before it is noted

void* listener_anything(listener* x, symbol* selector, long argc, atom* argv) {
    // The callback may free x, so x is not dereferenced after it, only returned.
    if (on_message)
        on_message();
    heard += (heard.empty() ? "" : "|") + std::string(selector->name);
    if (argc)
        heard += " " + describe(argc, argv);
    return x;
}

} // namespace

class Evaluate : public KernelTest {
protected:
    void SetUp() override {
        KernelTest::SetUp();
        // Built once for the process: the static keeps the class between tests, while each test
        // gets a fresh instance.
        static zubclass* const listeners = [] {
            zubclass* c =
                class_new("test_listener", nullptr, nullptr, sizeof(listener), nullptr, 0);
            // With one function for all four, the selector it receives tells how a message was
            // classed: 5 comes as int, 6 7 as list, 2.5 as float.
            for (const char* name : {"int", "float", "list", "anything"})
                class_addmethod(c, reinterpret_cast<method>(listener_anything), name, ATYPE_GIMME,
                                0);
            class_register(gensym("nobox"), c);
            return c;
        }();
        receiver = object_alloc(listeners);
        gensym("foo")->thing = receiver;
        x = binbuf_new();
        heard.clear();
    }
    void TearDown() override {
        // Dropped first, since it may hold references to locals of the test body, which are gone
        // by now.
        on_message = nullptr;
        gensym("foo")->thing = nullptr;
        object_free(receiver);
        object_free(x);
        KernelTest::TearDown();
    }

    // Parses the text into x and evaluates it with args as the values of $1, $2 and so on. Without
    // a receiver, the first atom of the text has to name one.
    std::string evaluated(std::string text, bool with_receiver = true,
                          std::vector<atom> args = {}) {
        heard.clear();
        char* characters = text.data();
        binbuf_text(x, &characters, long(text.size()));
        binbuf_eval(x, long(args.size()), args.data(), with_receiver ? receiver : nullptr);
        return heard;
    }

    void* receiver = nullptr;
    binbuf* x = nullptr;
};

TEST_F(Evaluate, SendsMessagesToTheirReceivers) {
    // The arguments are 7 and foo. After a semicolon the next atom names a new receiver, while a
    // comma keeps the old one, so in "foo 5, 6 7" both messages go to foo. $3 has no argument and
    // becomes 0; $2 can name the receiver. A message without a usable receiver is skipped, and the
    // one after the semicolon still runs.
    const struct {
        const char* text;
        bool with_receiver;
        const char *heard, *posted;
    } cases[] = {
        {"; foo bar 1", true, "bar l1", ""},
        {"foo bar 1; foo 5, 6 7; foo 2.5", false, "bar l1|int l5|list l6 l7|float f2.5", ""},
        {"set 1, 2", true, "set l1|int l2", ""},
        {"nobody bar 1; foo baz", false, "baz", "nobody: no such object"},
        {"12 bar; foo baz", false, "baz", "12: not a symbol"},
        {"$1 $2 $3", true, "list l7 sfoo l0", ""},
        {"$2-x 1", true, "foo-x l1", ""},
        {"$2 hello", false, "hello", ""},
        {"$1 hello; foo baz", false, "baz", "7: not a symbol"},
        {"set $0", true, "set s$0", "\"$\" variable out of range"},
        {"", true, "", ""},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(evaluated(c.text, c.with_receiver, {long_atom(7), symbol_atom("foo")}), c.heard)
            << c.text;
        EXPECT_EQ(posted(), c.posted) << c.text;
    }
}

TEST_F(Evaluate, SkipsABadMessageAlone) {
    // The null object spoils only the message it stands in; after the comma, evaluation goes on
    // with the same receiver.
    std::vector<atom> atoms = {symbol_atom("set"),         typed_atom(ATYPE_OBJ, 0), long_atom(1),
                               typed_atom(ATYPE_COMMA, 0), symbol_atom("set"),       long_atom(2)};
    binbuf_set(x, nullptr, long(atoms.size()), atoms.data());
    binbuf_eval(x, 0, nullptr, receiver);
    EXPECT_EQ(heard, "set l2");
    EXPECT_EQ(posted(), "NULL: bad argument");
}

TEST_F(Evaluate, CountsItsRuns) {
    // Read beforehand, as earlier evaluations may have moved the counter. A run uses the current
    // value and raises it by one: from 1000, the two runs give 1000-x and 1001-x.
    const long serial = g_zub_dollzerocount;
    EXPECT_GE(serial, 1000);
    EXPECT_EQ(evaluated("$0-x"), std::to_string(serial) + "-x");
    EXPECT_EQ(evaluated("$0-x"), std::to_string(serial + 1) + "-x");
}

TEST_F(Evaluate, SendsWhatTheBufferHeldAtTheStart) {
    // Clears the buffer during the first message; b 2 and c 3 must still come, so the run can't
    // depend on what x holds by then.
    on_message = [&] { binbuf_clear(x); };
    EXPECT_EQ(evaluated("a 1, b 2, c 3"), "a l1|b l2|c l3");

    const std::vector<atom> atoms = {symbol_atom("a"), typed_atom(ATYPE_COMMA, 0),
                                     symbol_atom("b")};
    atombuf* text = atombuf_new(3, atoms.data());
    // Replaces the atoms while atombuf_eval is still working on them, so the old ones must last
    // until the run ends.
    on_message = [&] { atombuf_replace(&text, nullptr, 0, nullptr); };
    heard.clear();
    atombuf_eval(text, 0, nullptr, receiver);
    EXPECT_EQ(heard, "a|b");
    atombuf_free(text);
}

TEST_F(Evaluate, SendsNoMoreToAReceiverThatAMessageFreed) {
    outlet* const out = outlet_new(receiver, nullptr);
    outlet_add(out, receiver);
    void* const other = object_alloc(object_class(receiver));
    void* const named = object_alloc(object_class(receiver));
    symbol* const name = gensym("named");
    // Each case frees its target during the first message. What follows after a comma is dropped,
    // but a semicolon names a new receiver and sending resumes: with other, b and c are lost while
    // d and e reach foo. A null first makes the text look up its target by name.
    const struct {
        void* first;
        std::function<void()> free;
        const char *text, *heard;
    } cases[] = {
        {out, [=] { outlet_delete(out); }, "a, b; foo c", "a|c"},
        {other, [=] { object_free(other); }, "a, b, c; foo d, e", "a|d|e"},
        {nullptr, [=] { object_free(named); }, "named a, b; foo c", "a|c"},
    };
    name->thing = named;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        bool freed = false;
        on_message = [&] {
            // Later messages come through here too, and the target may be freed only once.
            if (!std::exchange(freed, true))
                c.free();
        };
        heard.clear();
        std::string text = c.text;
        char* characters = text.data();
        binbuf_text(x, &characters, long(text.size()));
        binbuf_eval(x, 0, nullptr, c.first);
        EXPECT_EQ(heard, c.heard);
        EXPECT_EQ(posted(), "");
    }
    name->thing = nullptr;
}

TEST_F(Evaluate, LimitsMessagesOfBuffersOnly) {
    // 5000 atoms are too many for binbuf_eval, but not for binbuf_eval_dynamic or aeval.
    const std::vector<atom> atoms(5000, long_atom(1));
    binbuf_insq(x, 5000, atoms.data(), 0, 0);
    binbuf_eval(x, 0, nullptr, receiver);
    EXPECT_EQ(heard, "");
    EXPECT_EQ(posted(), "Message stack overflow");
    binbuf_eval_dynamic(x, 0, nullptr, receiver, 0);
    EXPECT_EQ(heard.substr(0, 10), "list l1 l1");
    heard.clear();
    aeval(5000, atoms.data(), 0, nullptr, receiver);
    // The selector list has 4 characters and each atom adds 3, a space and l1: 15004 in all.
    EXPECT_EQ(heard.size(), 4 + 5000 * 3u);

    // More than a message can carry.
    const std::vector<atom> too_many(40000, long_atom(1));
    heard.clear();
    aeval(40000, too_many.data(), 0, nullptr, receiver);
    EXPECT_EQ(heard, "");
    EXPECT_EQ(posted(), "list: message too long");
}

TEST_F(Evaluate, ReadsOldPlaceholdersInLists) {
    // No arguments are given, so each placeholder becomes a zero of the type its letter asks for:
    // l0 for #i1, f0 for #f2.
    const std::vector<atom> atoms = {symbol_atom("set"), symbol_atom("#i1"), symbol_atom("#f2")};
    aeval(3, atoms.data(), 0, nullptr, receiver);
    EXPECT_EQ(heard, "set l0 f0");
}

TEST_F(Evaluate, TellsWhatCanBeLoaded) {
    const struct {
        const char* text;
        long loadable;
    } cases[] = {{"#N vpatcher", 1}, {"table 1 2", 1}, {"1 2", 0}, {"", 0}, {"foo", 0}};
    for (const auto& c : cases) {
        std::string text = c.text;
        char* characters = text.data();
        binbuf_text(x, &characters, long(text.size()));
        EXPECT_EQ(binbuf_chkload(x), c.loadable) << c.text;
    }
}

TEST_F(Evaluate, TakesTheNumbersOfATable) {
    std::string text = "table 1 2 3 foo";
    char* characters = text.data();
    binbuf_text(x, &characters, long(text.size()));
    sysmem_handle numbers = nullptr;
    long count = 0;
    // A result of 1 means that the first atom is not the name asked for. After a 0 the caller owns
    // the handle and must free it.
    EXPECT_EQ(binbuf_gethandle(x, &numbers, &count, gensym("bag")), 1);
    ASSERT_EQ(binbuf_gethandle(x, &numbers, &count, gensym("table")), 0);
    ASSERT_EQ(count, 3);
    // A handle points to a pointer, so one dereference gives the block of 64-bit numbers, which
    // leaves out the name.
    EXPECT_EQ(reinterpret_cast<int64_t*>(*numbers)[2], 3);
    EXPECT_EQ(posted(), "extra baggage after table");
    sysmem_freehandle(numbers);

    const atom atoms[] = {symbol_atom("table"), long_atom(4), long_atom(-5), float_atom(6)};
    EXPECT_EQ(atombuf_gethandle(0, atoms, &numbers, &count, gensym("table")), 1);
    EXPECT_EQ(atombuf_gethandle(4, atoms, &numbers, &count, gensym("bag")), 1);
    EXPECT_EQ(atombuf_gethandle(4, atoms + 1, &numbers, &count, gensym("table")), 1);
    // Numbers are taken up to the first atom of another kind: 4 or 3 atoms give 4 and -5, and the
    // name alone succeeds with a count of 0.
    for (const long given : {4, 3, 1}) { // the float is too much
        ASSERT_EQ(atombuf_gethandle(given, atoms, &numbers, &count, gensym("table")), 0);
        ASSERT_EQ(count, given == 1 ? 0 : 2);
        if (count) {
            EXPECT_EQ(reinterpret_cast<int64_t*>(*numbers)[0], 4);
            EXPECT_EQ(reinterpret_cast<int64_t*>(*numbers)[1], -5);
        }
        EXPECT_EQ(posted(), given == 4 ? "extra baggage after table" : "");
        sysmem_freehandle(numbers);
    }
    EXPECT_EQ(binbuf_loadeval(x, 0, nullptr, nullptr), nullptr); // no class holds them
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
