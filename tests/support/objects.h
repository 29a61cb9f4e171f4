// Objects and their connections from a few lines of text, without a patcher or a window.
//
//     using Counter = ObjectTest;
//     TEST_F(Counter, CountsInSteps) {
//         Network net("start: int\n"
//                     "step: + 3\n"
//                     "start 0 -> step 0\n" // from outlet 0 to inlet 0
//                     "step 0 -> start 1");
//         net.listen("start");
//         net.send("start", "bang");
//         net.send("start", "bang");
//         EXPECT_EQ(heard(), "start 0: int 0\nstart 0: int 3");
//
// and for a single object:
//
//         EXPECT_EQ(answers("+ 1", "5; 1: 7; bang"), "0: int 6, 0: int 12");
#pragma once

#include "tests/support/receiver.h"
#include "tests/support/scheduler.h"

#include <map>
#include <string>
#include <vector>

// Starts the kernel with the built-in object classes.
class ObjectTest : public SchedulerTest {
protected:
    void SetUp() override;

public:
    // Makes the object, sends it the messages, which semicolons part, and tells what came out of
    // which outlet: "1: int 7, 0: bang". A message begins with its inlet unless that is the
    // leftmost: "1: 7".
    static std::string answers(const std::string& box, const std::string& messages);
};

void start_objects(); // once the kernel runs

std::vector<atom> atoms_from_text(std::string text); // as messages are read

// The way of an object box: null when the text makes no object.
void* object_from_text(const std::string& text);

// Through a cord, as another object would send it. "foo 1 2", "5", "2.5 x" and so on.
void send_text(void* target, long inlet, const std::string& message);

class Network {
public:
    explicit Network(const std::string& lines);
    ~Network(); // frees the objects that are left
    Network(const Network&) = delete;
    Network& operator=(const Network&) = delete;

    void* operator[](const std::string& name) const; // null when it wasn't made, or was freed
    void connect(const std::string& from, long outlet, const std::string& to, long inlet);
    void send(const std::string& name, const std::string& message, long inlet = 0);
    void listen(const std::string& name); // heard() tells what each outlet sends: "name 0: bang"
    void free(const std::string& name);

private:
    std::map<std::string, void*> objects;
    std::vector<void*> listeners;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
