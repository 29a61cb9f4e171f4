/*
 * Checks that an error box turns posted error lines into messages from its outlet for as long as
 * it listens. SetUp makes a receiver whose error method appends the selector and atoms to the
 * shared string heard, and new_box wires a box's first outlet to it. The tests post with error and
 * compare heard, so heard has to be emptied before a post that is judged on its own.
 */
#include "kernel/messaging/post.h"
#include "tests/support/atoms.h"
#include "tests/support/goingon.h"
#include "tests/support/kernel.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

namespace {

struct listener {
    object ob;
};

std::string heard;

void listener_error(listener*, symbol* selector, long argc, atom* argv) {
    heard += std::string(selector->name) + " " + describe(argc, argv) + "|";
}

} // namespace

class ErrorBox : public KernelTest {
protected:
    void SetUp() override {
        KernelTest::SetUp();
        // The static keeps the class for the later tests of the same process, so its name is
        // registered once.
        static zubclass* const listeners = [] {
            if (!class_getifloaded(gensym("box"), gensym("error")))
                error_initclass();
            zubclass* c =
                class_new("test_boxlistener", nullptr, nullptr, sizeof(listener), nullptr, 0);
            class_addmethod(c, reinterpret_cast<method>(listener_error), "error", ATYPE_GIMME, 0);
            class_register(gensym("nobox"), c);
            return c;
        }();
        receiver = object_alloc(listeners);
        heard.clear();
    }
    void TearDown() override {
        object_free(receiver);
        KernelTest::TearDown();
    }

    void* new_box(long flag) {
        atom argument = long_atom(flag);
        void* box = object_new_typed(gensym("box"), gensym("error"), 1, &argument);
        EXPECT_NE(box, nullptr);
        EXPECT_EQ(outlet_add(outlet_nth(box, 0), receiver), 0);
        return box;
    }

    void* receiver = nullptr;
};

TEST_F(ErrorBox, SendsErrorLinesWhileItListens) {
    void* box = new_box(0);
    error("one");
    // Numbers are cut to integers before they switch the box: 0.7 counts as 0 and silences it,
    // while -1.5 counts as -1 and turns it on.
    const struct {
        atom message;
        const char* heard;
    } cases[] = {
        {long_atom(1), "error stwo l2|"},
        {long_atom(5), "error stwo l2|"}, // not twice
        {float_atom(0.7), ""},
        {float_atom(-1.5), "error stwo l2|"},
        {long_atom(0), ""},
    };
    for (atom message; const auto& c : cases) {
        message = c.message;
        typedmess(box, message.type == ATYPE_LONG ? ps_int : ps_float, 1, &message);
        heard.clear();
        error("two 2");
        EXPECT_EQ(heard, c.heard);
    }
    object_free(box);
}

TEST_F(ErrorBox, GoesOnListeningWhenAnEditMakesItAnew) {
    for (const long listening : {1, 0}) {
        // Both boxes start with the opposite of the wanted state. With listening 1 the new box has
        // flag 0, so it can hear "two" only through what go_on carries over.
        void* const before = new_box(!listening);
        atom message = long_atom(listening);
        typedmess(before, ps_int, 1, &message);
        void* const after = new_box(!listening);
        go_on(before, after);
        object_free(before);
        heard.clear();
        error("two");
        EXPECT_EQ(heard, listening ? "error stwo|" : "");
        object_free(after);
    }
}

TEST_F(ErrorBox, StopsListeningWhenItIsFreed) {
    void* box = new_box(1);
    object_error(box, "x");
    EXPECT_EQ(heard, "error serror: sx|");
    object_free(box);
    // heard isn't cleared first, so the unchanged string shows that this line went nowhere.
    error("nobody is left");
    EXPECT_EQ(heard, "error serror: sx|");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
