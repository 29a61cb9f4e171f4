// The way of rows from the threads that post them: who is told, and what is dropped.
#include "ui/console/postqueue.h"

#include "kernel/messaging/debugger.h"
#include "tests/support/toldcalls.h"
#include "tests/ui/console/support/console.h"
#include "ui/console/postrow.h"
#include "zub/object.h"

#include <memory>
#include <utility>

namespace {

using Postqueues = ToldCalls<ConsoleTest>;

// Notes both notices as text in the order they come, so that a transcript shows which call caused
// which.
struct Reader : Postqueue::Reader {
    void rowsWait() override { told += "rows wait\n"; }
    void rowsWereDropped() override { told += "rows were dropped\n"; }
    std::string told;
};

} // namespace

TEST_F(Postqueues, TellTheirReaderAndDropWhatHasNoRoom) {
    void* const poster = new_receiver();
    tell_calls("tests/ui/console/calls/postqueue.txt", [&] {
        // Stands before the queue, so it is destroyed after it: the queue is given its address and
        // must not outlive it.
        Reader reader;
        auto queue = std::make_unique<Postqueue>(4);
        // A name in place of the address, which would differ from run to run.
        names_of_pointers()[poster] = "the poster";
        // Empties the text as it reads it, so that a notice isn't told again with the next call.
        happened = [&] { return std::exchange(reader.told, {}); };
        state = [&] {
            return std::to_string(queue->errorcount) + " errors" +
                   (queue->isFull() ? ", full" : "") + (queue->isEmpty() ? ", empty" : "");
        };
        const auto add = [&](const char* text, long kind = 0, void* by = nullptr) {
            queue->add(postrow_new(by, kind, POSTFLAG_LINE, text, 0));
        };
        // The rows taken belong to the caller, so their text is copied out before they are
        // deleted.
        const auto take = [&](long most) {
            std::string rows;
            for (Postrow* const row : queue->take(most)) {
                rows += row->text + (row->loop ? " in a loop, " : ", ");
                delete row;
            }
            return rows;
        };
        title("Nobody reads it yet");
        CALL(add("one"));
        CALL(add("two", 1));
        CALL(queue->setReader(&reader));
        title("It has room for one less than its size");
        CALL(add("three"));
        // Size 4 leaves room for three: one, two and three fill it, so four is dropped and its
        // poster is the one asked for next.
        CALL(add("four", 1, poster));
        CALL(queue->getDroppedPoster().first);
        CALL(add("five"));
        CALL(queue->drop(nullptr, 2));
        CALL(queue->getDroppedPoster().first);
        CALL(take(2));
        CALL(add("six"));
        CALL(add("seven"));
        title("Another reader hears of the flood, too");
        CALL(queue->setReader(nullptr));
        CALL(queue->drop(poster, 0));
        CALL(queue->setReader(&reader));
        CALL(queue->floodIsOver());
        CALL(queue->setReader(&reader));
        CALL(queue->drop(nullptr, 0));
        CALL(queue->getDroppedPoster().first);
        title("The newest go when it shrinks");
        CALL(queue->resize(3));
        CALL(queue->resize(3));
        CALL(take(9));
        CALL(take(9));
        CALL(queue->resize(5));
        for (const char* const each : {"a", "b", "c"})
            CALL(add(each));
        CALL(take(2));
        // Size 5 holds four rows. Of a, b and c one is left after take(2), so d, e and f fill the
        // queue and g finds no room.
        for (const char* const each : {"d", "e", "f", "g"})
            CALL(add(each));
        CALL(queue->resize(9));
        title("Rows know the loop in which they were posted");
        CALL(queue->setLoop((object*)poster));
        CALL(queue->getLoop());
        CALL(add("h"));
        CALL(queue->setLoop(nullptr));
        CALL(add("i"));
        // c, d, e and f still wait before h and i; of these six, h alone was posted while a loop
        // was set.
        CALL(take(9));
        title("Each is told of while messages are traced");
        // Keeps the old value, since the flag is global and would reach later tests.
        const auto tracing = g_msg_debug_tracing.exchange(1);
        CALL(add("j"));
        CALL(add("k"));
        g_msg_debug_tracing = tracing;
        CALL(add("l"));
        title("Closed");
        CALL(queue->floodIsOver());
        CALL(queue->close());
        CALL(add("m", 1));
        CALL(queue->drop(poster, 0));
        CALL(take(9));
    });
    object_free(poster);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
