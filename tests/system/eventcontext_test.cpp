/*
 * Opens and ends event contexts, which say what a thread is busy with and for which object, and
 * checks what the eventreporter makes of them. Contexts form a stack on each thread:
 * eventcontext_begin pushes, eventcontext_get shows the top and eventcontext_end pops, so calls
 * have to be paired. The last test covers user gestures, whose subscribers are called when the
 * gesture ends.
 */
#include "kernel/upcalls.h"
#include "tests/support/receiver.h"
#include "tests/support/scheduler.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/eventcontext.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <cstddef>
#include <string>
#include <thread>
#include <vector>

using EventContexts = SchedulerTest;

TEST_F(EventContexts, NestOnEveryThread) {
    // More than the pool holds.
    const auto nest = [] {
        // Uses i as the variant, so that each context can be recognised when the stack is taken
        // down from 299 to 0.
        std::vector<eventcontext*> open;
        uint64_t serial = 0;
        for (uint64_t i = 0; i < 300; ++i) {
            open.push_back(eventcontext_begin(EVENTCONTEXT_UI, i, nullptr, nullptr));
            // Serials must grow within a thread, though they need not be consecutive, as another
            // thread opens contexts at the same time.
            EXPECT_GT(open.back()->serial, serial);
            serial = open.back()->serial;
        }
        for (uint64_t i = 300; i > 0; --i) {
            // ASSERT stops before the next line would read through a null pointer.
            ASSERT_EQ(eventcontext_get(), open[i - 1]);
            ASSERT_EQ(eventcontext_get()->variant, i - 1);
            eventcontext_end();
        }
        EXPECT_EQ(eventcontext_get(), nullptr);
        eventcontext_end(); // one too many does no harm
    };
    std::thread other(nest);
    // Runs beside the other thread; each must see its own contexts alone.
    nest();
    other.join();
    for (int i = 0; i < 300; ++i) // threads give their records back when they end
        std::thread([] {
            eventcontext_begin(EVENTCONTEXT_MIDI, 0, nullptr, nullptr);
            eventcontext_end();
        }).join();
}

// The object belongs to the outer context while another one is on top, so freeing it has to clear
// the whole stack and not just the current entry.
TEST_F(EventContexts, ForgetObjectsThatAreFreed) {
    void* receiver = new_receiver();
    eventcontext* outer = eventcontext_begin(EVENTCONTEXT_LOADING, 0, nullptr, receiver);
    eventcontext_begin(EVENTCONTEXT_UI, 0, nullptr, nullptr);
    freeobject(receiver);
    EXPECT_EQ(outer->object, nullptr);
    eventcontext_end();
    eventcontext_end();
}

TEST_F(EventContexts, ReplaceEachOtherWithoutALink) {
    eventcontext* carried = eventcontext_new(EVENTCONTEXT_LOADING, 0, nullptr, nullptr);
    eventcontext* before = eventcontext_begin(EVENTCONTEXT_UI, 0, nullptr, nullptr);
    // Puts carried on top without linking it to before, which is returned for the caller to keep.
    EXPECT_EQ(eventcontext_set(carried), before);
    eventcontext_end();
    // Ending carried doesn't bring before back, so it must be set again by hand, or it would never
    // be ended.
    EXPECT_EQ(eventcontext_get(), nullptr);
    eventcontext_set(before);
    eventcontext_end();
}

namespace {
struct place {
    // Has to come first, since the kernel treats a pointer to the whole struct as one to an
    // object.
    object ob;
    symbol* name;
    void* project;
};
void* s_top;

void* place_new(const char* type, const char* name, void* project) {
    zubclass* const c = class_new(type, nullptr, nullptr, sizeof(place), nullptr, 0);
    class_addattr(
        c, attr_offset_new("name", gensym("symbol"), 0, nullptr, nullptr, offsetof(place, name)));
    class_addattr(c, attr_offset_new("filename", gensym("symbol"), 0, nullptr, nullptr,
                                     offsetof(place, name)));
    class_addattr(c, attr_offset_new("project", gensym("object"), 0, nullptr, nullptr,
                                     offsetof(place, project)));
    auto* const made = (place*)object_alloc(c);
    made->name = gensym(name);
    made->project = project;
    return made;
}
} // namespace

// The patcher's file and its project, with what both are called before they have a name.
TEST_F(EventContexts, TellWhereTheirObjectIs) {
    eventreporter_init();
    void* const reporter = object_new_typed(gensym("box"), gensym("eventreporter"), 0, nullptr);
    receiver* const ear = receiver_new("ear");
    outlet_add(outlet_nth(reporter, 0), ear);
    const auto upcalls = g_upcalls;
    g_upcalls.jpatcher_get_toppatcher = [](void*) { return s_top; };
    // Has the reporter describe a context for x and cuts off the part that is the same each time,
    // leaving class, file and project. If the beginning differs, the whole text is returned, so
    // that the failure shows it.
    const auto tell = [=](void* x) {
        eventcontext_begin(EVENTCONTEXT_UI, EVENTVARIANT_MOUSE, nullptr, x);
        object_method_typed(reporter, gensym("hello"), 0, nullptr, nullptr);
        eventcontext_end();
        const std::string text = heard(), before = "ear: event class_ui variant_mouse 0 ";
        return text.starts_with(before) ? text.substr(before.size()) : text;
    };
    void *const project = place_new("project", "song", nullptr),
                *const unnamed = place_new("project", "", nullptr),
                *const alone = place_new("jpatcher", "alone.zubpat", nullptr),
                *const patcher = place_new("jpatcher", "verse.zubpat", project),
                *const fresh = place_new("jpatcher", "", unnamed);
    void* const x = new_receiver();
    EXPECT_EQ(tell(project), "project <none> song");
    EXPECT_EQ(tell(unnamed), "project <none> project_untitled");
    EXPECT_EQ(tell(x), "testreceiver <none> <none>");
    // From here on the upcall names alone as the top patcher. It has no project, which is why the
    // project of fresh isn't reported.
    s_top = alone;
    EXPECT_EQ(tell(fresh), "jpatcher alone.zubpat <none>"); // the one around all others counts
    // Places x inside fresh. The file and project told are nonetheless those of the patcher in
    // s_top.
    object_obex_storeflags(x, gensym("#P"), fresh, KFLAG_REF);
    s_top = patcher;
    EXPECT_EQ(tell(x), "testreceiver verse.zubpat song");
    s_top = fresh;
    EXPECT_EQ(tell(x), "testreceiver patcher_untitled project_untitled");
    g_upcalls = upcalls;
    // x goes before fresh, to which it holds a reference.
    for (void* each : {x, reporter, (void*)ear, project, unnamed, alone, patcher, fresh})
        object_free(each);
}

TEST_F(EventContexts, EndGesturesWithTheirSubscribers) {
    static std::string log;
    log.clear();
    // Ends the gesture from within a callback, while it is already ending; this must neither call
    // the subscribers again nor recurse.
    const auto append = [](void* text) {
        log += static_cast<const char*>(text);
        usergesture_end(); // harmless
    };
    char a[] = "a", b[] = "b";
    // Without an open gesture the subscriber is refused and not kept for the next one.
    EXPECT_EQ(usergesture_add_rondo_undo_subscriber(append, a), 0);
    usergesture_begin(USERGESTURE_MOUSE);
    EXPECT_TRUE(usergesture_isopen(USERGESTURE_MOUSE));
    EXPECT_EQ(usergesture_add_rondo_undo_subscriber(append, b), 1);
    EXPECT_EQ(usergesture_add_rondo_undo_subscriber(append, a), 1);
    // The same function with the same argument is taken once per gesture, so this returns 0.
    EXPECT_EQ(usergesture_add_rondo_undo_subscriber(append, b), 0);
    usergesture_end();
    // They are called in the order in which they subscribed, each once.
    EXPECT_EQ(log, "ba");
    EXPECT_FALSE(usergesture_isopen(USERGESTURE_MOUSE));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
