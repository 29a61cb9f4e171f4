#include "tests/support/scheduler.h"
#include "zub/eventcontext.h"
#include "zub/object.h"

#include <string>
#include <thread>
#include <vector>

using EventContexts = SchedulerTest;

TEST_F(EventContexts, NestOnEveryThread) {
    // More than the pool holds.
    const auto nest = [] {
        std::vector<eventcontext*> open;
        uint64_t serial = 0;
        for (uint64_t i = 0; i < 300; ++i) {
            open.push_back(eventcontext_begin(EVENTCONTEXT_UI, i, nullptr, nullptr));
            EXPECT_GT(open.back()->serial, serial);
            serial = open.back()->serial;
        }
        for (uint64_t i = 300; i > 0; --i) {
            ASSERT_EQ(eventcontext_get(), open[i - 1]);
            ASSERT_EQ(eventcontext_get()->variant, i - 1);
            eventcontext_end();
        }
        EXPECT_EQ(eventcontext_get(), nullptr);
        eventcontext_end(); // one too many does no harm
    };
    std::thread other(nest);
    nest();
    other.join();
    for (int i = 0; i < 300; ++i) // threads give their records back when they end
        std::thread([] {
            eventcontext_begin(EVENTCONTEXT_MIDI, 0, nullptr, nullptr);
            eventcontext_end();
        }).join();
}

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
    EXPECT_EQ(eventcontext_set(carried), before);
    eventcontext_end();
    EXPECT_EQ(eventcontext_get(), nullptr);
    eventcontext_set(before);
    eventcontext_end();
}

TEST_F(EventContexts, EndGesturesWithTheirSubscribers) {
    static std::string log;
    log.clear();
    const auto append = [](void* text) {
        log += static_cast<const char*>(text);
        usergesture_end(); // harmless
    };
    char a[] = "a", b[] = "b";
    EXPECT_EQ(usergesture_add_rondo_undo_subscriber(append, a), 0);
    usergesture_begin(USERGESTURE_MOUSE);
    EXPECT_TRUE(usergesture_isopen(USERGESTURE_MOUSE));
    EXPECT_EQ(usergesture_add_rondo_undo_subscriber(append, b), 1);
    EXPECT_EQ(usergesture_add_rondo_undo_subscriber(append, a), 1);
    EXPECT_EQ(usergesture_add_rondo_undo_subscriber(append, b), 0);
    usergesture_end();
    EXPECT_EQ(log, "ba");
    EXPECT_FALSE(usergesture_isopen(USERGESTURE_MOUSE));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
