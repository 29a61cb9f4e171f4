/*
 * Tests names to which one object is bound while others refer to it, even before the binding
 * exists. Referrers get the bound object from globalsymbol_reference and are told of bindings,
 * unbindings and custom messages through their notify method until they dereference. Here that
 * method logs to s_heard, may run a reaction, and records where the holder of the name is
 * registered, so that tests can see when it goes. A holder lasts as long as something is bound or
 * a reference is left.
 */
#include "tests/support/kernel.h"
#include "zub/class.h"
#include "zub/globalsymbol.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <atomic>
#include <functional>
#include <string>
#include <thread>

namespace {

std::string s_heard;
std::function<void(symbol* message)> s_react;
symbol *s_space, *s_registered; // of the holder that was heard last

void* hear(void*, symbol*, symbol* message, void* holder, void* data) {
    EXPECT_EQ(object_method(holder, gensym("getname")), gensym("x"));
    // Done before the reaction, which may bring the holder to its end. The two symbols can still
    // be used afterwards to ask whether it is registered.
    object_findregisteredbyptr(&s_space, &s_registered, holder);
    // A plus marks a message that came with data: changed, sent with null, is logged plain, and
    // moved, sent with an object, as moved+.
    s_heard += std::string(message->name) + (data ? "+ " : " ");
    if (s_react)
        s_react(message);
    return nullptr;
}

zubclass* make_class(const char* name) {
    zubclass* c = class_new(name, nullptr, nullptr, sizeof(object), nullptr, 0);
    // ATYPE_CANT hands the arguments over as raw C values, which hear needs for its holder and
    // data pointers.
    class_addmethod(c, (method)hear, "notify", ATYPE_CANT, 0);
    class_register(nullptr, c);
    return c;
}

struct GlobalSymbols : KernelTest {
    // Runs before the first SetUp, so it starts the kernel itself before it makes classes. These
    // are kept in statics for all tests of the suite.
    static void SetUpTestSuite() {
        start_kernel();
        globalsymbol_initclass();
        data_class = make_class("gstest_data");
        other_class = make_class("data"); // "x_gstest" and this join to the same key
    }
    void SetUp() override {
        KernelTest::SetUp();
        s_heard.clear();
        client = object_alloc(data_class);
        first = object_alloc(data_class);
        second = object_alloc(data_class);
    }
    void TearDown() override {
        for (void* x : {client, first, second})
            freeobject(x);
        KernelTest::TearDown();
    }

    static inline zubclass *data_class, *other_class;
    void *client, *first, *second;
};

TEST_F(GlobalSymbols, LinkReferrersToWhatIsBoundLater) {
    // Nothing is bound yet, but the call counts as a reference all the same, so client hears of
    // both bindings that follow.
    EXPECT_EQ(globalsymbol_reference(client, "x", "gstest_data"), nullptr);
    EXPECT_EQ(globalsymbol_bind(first, "x"), 0);
    EXPECT_EQ(globalsymbol_bind(second, "x"), 0);
    EXPECT_EQ(s_heard, "globalsymbol_binding+ globalsymbol_binding+ ");
    // The latest binding wins, and first does not come back once second is unbound.
    EXPECT_EQ(globalsymbol_reference(client, "x", "gstest_data"), second);
    s_heard.clear();
    // The sender need not be the object bound at the moment: second is, and client still hears
    // this.
    globalsymbol_notify(first, "x", gensym("changed"), nullptr);
    globalsymbol_notify(first, "x", gensym("moved"), second);
    globalsymbol_notify(first, "y", gensym("unheard"), nullptr);
    globalsymbol_notify(first, "", gensym("unheard"), nullptr);
    globalsymbol_unbind(second, "x");
    EXPECT_EQ(s_heard, "changed moved+ globalsymbol_unbinding+ ");
    EXPECT_EQ(globalsymbol_reference(client, "x", "gstest_data"), nullptr);
    EXPECT_NE(object_findregistered(s_space, s_registered), nullptr);

    // The last reference takes the empty holder with it: nobody hears of the next binding.
    for (int i = 0; i < 3; ++i)
        globalsymbol_dereference(client, "x", "gstest_data");
    EXPECT_EQ(object_findregistered(s_space, s_registered), nullptr);
    s_heard.clear();
    globalsymbol_bind(first, "x");
    globalsymbol_unbind(first, "x");
    EXPECT_EQ(s_heard, "");
}

// Though others keep the name.
TEST_F(GlobalSymbols, TellNothingMoreToThoseWhoLeft) {
    globalsymbol_bind(first, "x");
    globalsymbol_reference(client, "x", "gstest_data");
    globalsymbol_reference(second, "x", "gstest_data");
    // Two referrers log this twice. Once both have left, the binding of first alone keeps the
    // holder, until the unbinding below.
    globalsymbol_notify(first, "x", gensym("both"), nullptr);
    globalsymbol_dereference(client, "x", "gstest_data");
    globalsymbol_notify(first, "x", gensym("one"), nullptr);
    globalsymbol_dereference(second, "x", "gstest_data");
    globalsymbol_notify(first, "x", gensym("none"), nullptr);
    EXPECT_EQ(s_heard, "both both one ");
    globalsymbol_unbind(first, "x");
    EXPECT_EQ(object_findregistered(s_space, s_registered), nullptr);
    for (const char* const name : {(const char*)nullptr, ""}) {
        EXPECT_EQ(globalsymbol_reference(client, name, "gstest_data"), nullptr);
        EXPECT_EQ(globalsymbol_bind(first, name), -1);
        globalsymbol_dereference(client, name, "gstest_data");
        globalsymbol_unbind(first, name);
        globalsymbol_notify(first, name, gensym("none"), nullptr);
    }
    EXPECT_EQ(globalsymbol_reference(client, "x", nullptr), nullptr);
    globalsymbol_dereference(client, "x", nullptr);
}

TEST_F(GlobalSymbols, CountNoReferenceThatWasNotTaken) {
    globalsymbol_bind(first, "x");
    // There is no reference to give back. If this took a count to -1, the next reference would
    // only bring it to 0, and the unbinding would drop the holder while client still waits.
    globalsymbol_dereference(client, "x", "gstest_data");
    EXPECT_EQ(globalsymbol_reference(client, "x", "gstest_data"), first);
    globalsymbol_unbind(first, "x"); // the reference keeps the holder
    globalsymbol_bind(second, "x");
    EXPECT_EQ(s_heard, "globalsymbol_unbinding+ globalsymbol_binding+ ");
    globalsymbol_unbind(second, "x");
    globalsymbol_dereference(client, "x", "gstest_data");
}

TEST_F(GlobalSymbols, OutliveWhatTheirClientsDo) {
    // Both reactions run inside globalsymbol_unbind. The first gives up the last reference and
    // unbinds again, so the outer call has to cope with a holder that nobody keeps. The second
    // binds another object, which the outer call must not clear as it finishes.
    const struct {
        const char* name;
        std::function<void()> react;
        bool rebound;
    } cases[] = {
        {"unbinds as well",
         [&] {
             globalsymbol_dereference(client, "x", "gstest_data");
             globalsymbol_unbind(first, "x");
         },
         false},
        {"binds the next", [&] { globalsymbol_bind(second, "x"); }, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        globalsymbol_bind(first, "x");
        globalsymbol_reference(client, "x", "gstest_data");
        s_react = [&](symbol*) {
            s_react = nullptr;
            c.react();
        };
        globalsymbol_unbind(first, "x");
        EXPECT_EQ(globalsymbol_reference(client, "x", "gstest_data"), c.rebound ? second : nullptr);
        // Two references are taken in each round. After the first reaction, which has released one
        // already, the second call here finds none and changes nothing.
        for (int i = 0; i < 2; ++i)
            globalsymbol_dereference(client, "x", "gstest_data");
        globalsymbol_unbind(second, "x");
        EXPECT_EQ(posted(), "");
    }
}

TEST_F(GlobalSymbols, TellFromAnyThread) {
    std::atomic<bool> done{false};
    // No client refers to x in this test, so hear, whose globals have no lock, is not called. What
    // is tried is looking up a holder while the other thread makes and removes it.
    std::thread teller([&] {
        while (!done)
            globalsymbol_notify(second, "x", gensym("changed"), nullptr);
    });
    for (int i = 0; i < 5000; ++i) {
        globalsymbol_bind(first, "x");
        globalsymbol_unbind(first, "x");
    }
    done = true;
    // The thread uses done by reference and second through the fixture, so it must end before the
    // test does.
    teller.join();
    EXPECT_EQ(posted(), "");
}

TEST_F(GlobalSymbols, RefuseAnotherClassUnderTheSameKey) {
    void* other = object_alloc(other_class);
    EXPECT_EQ(globalsymbol_bind(first, "x"), 0);
    // "x" with "gstest_data" and "x_gstest" with "data" both join to "x_gstest_data". The class
    // that came first keeps the key.
    EXPECT_EQ(globalsymbol_bind(other, "x_gstest"), -1);
    EXPECT_EQ(posted(), "x_gstest: already bound to a gstest_data");
    EXPECT_EQ(globalsymbol_reference(client, "x_gstest", "data"), nullptr);
    // This names the same key, yet it must leave the binding of first alone, as the next reference
    // shows.
    globalsymbol_unbind(other, "x_gstest");
    EXPECT_EQ(globalsymbol_reference(client, "x", "gstest_data"), first);
    EXPECT_EQ(globalsymbol_bind(first, ""), -1);
    globalsymbol_unbind(first, "x");
    globalsymbol_dereference(client, "x", "gstest_data");
    freeobject(other);
}

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
