/*
 * Sends messages down a short chain of receivers and checks what the message debugger records and
 * where it pauses. With tracing on, a message under way stands on the message stack, and a cord
 * with a break makes the debugger run the application's "run" method, which calls s_loop; there a
 * test looks around, then steps, continues or simply returns. What the receivers got is read with
 * heard(), which also empties it, so the order of those calls matters. The application, upcalls,
 * flags and tracing switch are global, so TearDown resets them. The last test stands apart and
 * checks the descriptor through which debuggers learn of generated code.
 */
#include "kernel/messaging/debugger.h"
#include "kernel/upcalls.h"
#include "tests/support/kernel.h"
#include "tests/support/receiver.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/connection.h"
#include "zub/debughooks.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/path.h"
#include "zub/registry.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <utility>
#include <vector>

// A chain sender -> a -> b with tracing on, and an application whose nested event loop is a
// function.
class MessageDebugger : public KernelTest {
protected:
    void SetUp() override {
        KernelTest::SetUp();
        upcalls = g_upcalls;
        g_zub_target_flags |= EDITION_PRODUCT_FOLDERS;
        for (const char* name : {"sender", "a", "b"}) {
            box.push_back(receiver_new(name));
            out.push_back(outlet_new(box.back(), nullptr));
        }
        for (int i = 0; i < 2; ++i)
            outlet_add(out[i], box[i + 1]);
        // Drops whatever was heard while the chain was built, so that a test's first heard()
        // starts from nothing.
        heard();
        g_msg_debug_tracing = 1;

        static zubclass* c = [] {
            zubclass* made =
                class_new("test_application", nullptr, nullptr, sizeof(object), nullptr, 0);
            class_addmethod(
                made, (method) + [](void*) { s_loop(); }, "run", ATYPE_CANT, 0);
            class_addmethod(
                made, (method) + [](void*, short) { ++s_quits; }, "quit", ATYPE_CANT, 0);
            return made;
        }();
        application = object_alloc(c);
        common_sym(zubapplication)->thing = application;
        s_quits = 0;
    }

    void TearDown() override {
        g_msg_debug_tracing = 0;
        common_sym(zubapplication)->thing = nullptr;
        freeobject(application);
        for (receiver* x : box)
            freeobject(x);
        g_upcalls = upcalls;
        g_zub_target_flags = edition;
        KernelTest::TearDown();
    }

    // Cord 0 runs from sender to a and cord 1 from a to b, since out[cord] is joined to box[cord +
    // 1]. The sender acts as the monitoring object for both.
    void set_break(int cord) {
        outlet_addmonitor(out[cord], box[0], box[cord + 1], gensym("monitor"), DLL_BREAK);
    }

    kernel_upcalls upcalls;
    // Initialized when the fixture is constructed, before SetUp adds EDITION_PRODUCT_FOLDERS, so
    // it holds the flags as they were.
    const uint32_t edition = g_zub_target_flags;
    std::vector<receiver*> box;
    std::vector<outlet*> out;
    void* application;
    // Static because the methods of the application are lambdas without captures, the kind that
    // converts to a plain function pointer. Each test that pauses must set it first, as it may
    // still hold a function whose captured locals are gone.
    static std::function<void()> s_loop;
    static int s_quits;
};

std::function<void()> MessageDebugger::s_loop;
int MessageDebugger::s_quits;

TEST_F(MessageDebugger, RecordsMessagesInProgress) {
    // More than a record holds: of these 300 arguments the node keeps 256, as the count below
    // shows.
    std::vector<atom> atoms(300);
    for (atom& a : atoms)
        atom_setlong(&a, 7);
    receiver_react(box[1], [&] { outlet_int(out[1], 5); });
    receiver_react(box[2], [&] {
        EXPECT_EQ(msg_stack_objectcount(), 2);
        EXPECT_EQ(msg_stack_contains_object(box[0]), 1); // the first sender
        EXPECT_EQ(msg_stack_contains_object(box[1]), 1);
        EXPECT_EQ(msg_stack_contains_object(box[2]), 1);
        EXPECT_EQ(msg_stack_contains_object(application), 0);
        EXPECT_EQ(msg_debug_canpause(), 1);
        msg_stack_node* base = msg_stack_getstackbase(msg_stack_current());
        EXPECT_EQ(base->count, 256);
        EXPECT_EQ(object_attr_getsym(base, gensym("messagesym")), gensym("go"));
        EXPECT_EQ(object_attr_getsym(base, gensym("classsym")), gensym("everything"));
        EXPECT_EQ(object_attr_getsym(base, gensym("patchersym")), gensym("<none>"));
        // Nodes are counted from the base: 0 is sender to a, 1 is a to b, which is the top while b
        // is being called.
        msg_stack_node* top = msg_stack_node_getindex(base, 1);
        EXPECT_EQ(top, msg_stack_getstacktop(msg_stack_current()));
        EXPECT_EQ(object_method(top, gensym("getsrc")), box[1]);
        EXPECT_EQ(object_method(top, gensym("getdst")), box[2]);
        EXPECT_EQ(object_method(base, gensym("getdst")), box[1]);
        long count = 0;
        atom* arguments = nullptr;
        object_attr_getvalueof(top, gensym("arguments"), &count, &arguments);
        ASSERT_EQ(count, 1);
        EXPECT_EQ(atom_getlong(arguments), 5);
        // The attribute getter allocated this array, and the caller has to free it.
        sysmem_freeptr(arguments);
    });
    outlet_anything(out[0], gensym("go"), 300, atoms.data());
    EXPECT_EQ(msg_stack_objectcount(), 0);
    EXPECT_EQ(msg_debug_canpause(), 0);

    g_msg_debug_tracing = 0;
    // With tracing off nothing is recorded, even while the message is on its way.
    receiver_react(box[2], [&] { EXPECT_EQ(msg_stack_objectcount(), 0); });
    outlet_bang(out[0]);
}

TEST_F(MessageDebugger, PausesBeforeTheReceiverIsCalled) {
    set_break(0);
    receiver* const zub = receiver_new("zub");
    // The debugger finds whom to tell through the symbol's thing. The old value goes back before
    // the receiver is freed, so the symbol doesn't point at a dead object.
    void* const before = std::exchange(gensym("zub")->thing, zub);
    int pauses = 0;
    s_loop = [&] {
        ++pauses;
        EXPECT_EQ(heard(), "zub: showdebugger 0 1"); // its window, in front
        EXPECT_EQ(g_msg_debug_intraceloop, 1);
        EXPECT_EQ(msg_debug_canstep(), 1);
        EXPECT_EQ(outlet_bang(out[0]), 0); // nothing runs meanwhile
        EXPECT_EQ(heard(), "");
        msg_debug_step();
    };
    outlet_bang(out[0]);
    EXPECT_EQ(pauses, 1);
    // "quit" is there to end a real event loop. Here the loop returns by itself, so the message is
    // just counted.
    EXPECT_EQ(s_quits, 1);
    EXPECT_EQ(heard(), "a: bang");
    EXPECT_EQ(g_msg_debug_intraceloop, 0);
    EXPECT_EQ(g_msg_debug_tracing, 1);

    // The break is still on the cord, but with the earlier flags the message goes through without
    // a pause, and pauses stays at 1.
    g_zub_target_flags = edition;
    outlet_bang(out[0]);
    EXPECT_EQ(pauses, 1);
    gensym("zub")->thing = before;
    freeobject(zub);
}

TEST_F(MessageDebugger, ForgetsACordThatIsDeletedDuringThePause) {
    static void* cord;
    receiver* const patcher = receiver_new("patcher");
    object_addmethod(
        patcher, (method) + [] { return cord; }, "linefromobjects", ATYPE_CANT, 0);
    // This is how the debugger gets from a to the patcher, which it asks for the line to light up.
    // The entry is removed at the end, before the patcher is freed.
    object_obex_storeflags(box[1], gensym("#P"), patcher, KFLAG_REF);
    set_break(0);
    for (const bool deleted : {false, true}) {
        cord = receiver_new("cord");
        s_loop = [&] {
            EXPECT_EQ(heard(), "cord: pulsate 1");
            if (deleted) {
                freeobject(cord);
                // An address alone can't tell the new object from the deleted one. Had the
                // debugger just kept the pointer, "next" would get the closing pulsate, and
                // heard() would show more than "a: bang".
                cord = receiver_new("next"); // most likely in its place
            }
            msg_debug_step();
        };
        outlet_bang(out[0]);
        EXPECT_EQ(heard(), deleted ? "a: bang" : "cord: pulsate\na: bang");
        freeobject(cord);
    }
    object_obex_storeflags(box[1], gensym("#P"), nullptr, KFLAG_REF);
    freeobject(patcher);
}

TEST_F(MessageDebugger, StepsUntilTheMessageIsOverOrTheUserContinues) {
    set_break(0);
    receiver_react(box[1], [&] { outlet_int(out[1], 5); });
    int pauses = 0;
    s_loop = [&] {
        ++pauses;
        msg_debug_step();
    };
    outlet_bang(out[0]);
    // Only the first cord has a break. The step from there pauses again at a to b, and the step
    // after that lets the message finish.
    EXPECT_EQ(pauses, 2);

    pauses = 0;
    static std::string s_told;
    // Static, so that lambdas without captures can reach it, and therefore cleared in case the
    // test is run more than once.
    s_told.clear();
    g_upcalls.wiretap_redraw = [] { s_told += "redraw "; };
    g_upcalls.zub_unlockoverdrive = [](void* x, long flag) {
        s_told += (x ? "unlock something " : "unlock ") + std::to_string(flag);
    };
    s_loop = [&] {
        ++pauses;
        msg_debug_autocontinue();
    };
    outlet_bang(out[0]);
    EXPECT_EQ(pauses, 1);
    EXPECT_EQ(s_told, "redraw unlock 0");
    EXPECT_EQ(g_msg_debug_tracing, 0); // continuing switched it off
}

TEST_F(MessageDebugger, SendsNothingMoreWhenTheApplicationQuitsDuringAPause) {
    set_break(1);
    receiver_react(box[1], [&] {
        outlet_int(out[1], 5);
        EXPECT_EQ(outlet_int(out[1], 6), 0);
    });
    // The loop returns with neither a step nor a continue, which the debugger takes as the
    // application quitting.
    s_loop = [] {};
    outlet_bang(out[0]);
    EXPECT_EQ(heard(), "a: bang");
    EXPECT_EQ(msg_stack_objectcount(), 0);
    // Without its reaction a sends nothing on, so the break on the second cord isn't met and
    // sending works as usual again.
    receiver_react(box[1], nullptr);
    EXPECT_EQ(outlet_bang(out[0]), 1);
    EXPECT_EQ(heard(), "a: bang");
}

// Messages that are sent through the cords of others pause, too.
TEST_F(MessageDebugger, PausesWhereAnswersAreGrabbed) {
    set_break(0);
    receiver_react(box[1], [&] { outlet_int(out[1], 5); });
    outlet* const grab = outlet_new(box[2], nullptr);
    outlet_add(grab, box[0]);
    for (const bool goeson : {true, false}) {
        int pauses = 0;
        s_loop = [&] {
            // Only the first pause looks, since heard() empties the record and a later look would
            // take away the lines expected at the end.
            if (!pauses++) {
                EXPECT_EQ(heard(), "");
            }
            if (goeson)
                msg_debug_step();
        };
        outlet_substmess(out[0], grab, gensym("go"), 0, nullptr);
        EXPECT_GE(pauses, 1);
        // The answer of a goes through grab to the sender and not to b. Without a step, neither
        // the message nor an answer arrives.
        EXPECT_EQ(heard(), goeson ? "a: go\nsender: int 5" : "");
    }
}

extern "C" jitdescriptor __jit_debug_descriptor;

TEST(DebugHooks, ShowNewCodeToDebuggers) {
    int first = 0, entry = 0;
    const jitdescriptor before = __jit_debug_descriptor;
    EXPECT_EQ(before.version, 1u);
    jitdebugcallback({3, 2, &entry, &first});
    EXPECT_EQ(__jit_debug_descriptor.version, 3u);
    EXPECT_EQ(__jit_debug_descriptor.action, 2u);
    EXPECT_EQ(__jit_debug_descriptor.entry, &entry);
    EXPECT_EQ(__jit_debug_descriptor.first, &first);
    // The descriptor holds addresses of locals, so it must be put back before they go, or a
    // debugger would follow dangling pointers.
    jitdebugcallback(before);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
