/*
 * Turns lines of text into objects, cords and messages, so that a test can write them much as a
 * patch shows them. Text passes through a binbuf to become atoms, which then either make an object
 * or travel through a short-lived outlet into an inlet. What objects send ends in receivers, one
 * for each outlet, and these share the one record that heard() empties. So receivers must be
 * attached before the messages are sent, and objects are freed before the receivers that hear
 * them.
 */
#include "tests/support/objects.h"

#include "objects/builtin.h"
#include "tests/support/atoms.h"
#include "tests/support/texts.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/legacy.h"
#include "zub/object.h"

#include <sstream>

void start_objects() {
    static const bool started = [] {
        for (auto* step : {internals_initclass, key_initclass, keyup_initclass})
            step();
        return true;
    }();
    EXPECT_TRUE(started);
}

void ObjectTest::SetUp() {
    SchedulerTest::SetUp();
    start_objects();
    heard();
    posted();
}

std::vector<atom> atoms_from_text(std::string text) {
    binbuf* b = binbuf_new();
    char* first = text.data();
    binbuf_text(b, &first, (long)text.size());
    std::vector<atom> atoms = atoms_of(b);
    object_free(b);
    return atoms;
}

void* object_from_text(const std::string& text) {
    std::vector<atom> atoms = atoms_from_text(text);
    // Empty text names no class, nor does text that begins with a number, such as "5 foo".
    if (atoms.empty() || atoms[0].type != ATYPE_SYM)
        return nullptr;
    symbol* name = atoms[0].value.as_sym;
    const long count = (long)atoms.size() - 1;
    // A class found under box gets its arguments with a long count; other names go to newinstance,
    // which takes a short. The name isn't counted: "+ 3" has one argument.
    if (class_getifloaded(common_sym(box), name))
        return object_new_typed(common_sym(box), name, count, atoms.data() + 1);
    return newinstance(name, (short)count, atoms.data() + 1);
}

void send_text(void* target, long inlet, const std::string& message) {
    outlet* cord = outlet_new(nullptr, nullptr);
    std::vector<atom> atoms = atoms_from_text(message);
    if (outlet_add(cord, inlet_nth(target, inlet)))
        ADD_FAILURE() << "no inlet " << inlet;
    outlet_atoms(cord, (short)atoms.size(), atoms.data());
    freeobject(cord);
}

// Hears what all outlets of an object send.
static void listen_to(void* x, const std::string& prefix, std::vector<void*>& listeners) {
    for (long i = 0; i < outlet_count(x); ++i) {
        listeners.push_back(receiver_new(prefix + std::to_string(i)));
        EXPECT_EQ(outlet_add(outlet_nth(x, i), listeners.back()), 0);
    }
}

std::string ObjectTest::answers(const std::string& box, const std::string& messages) {
    void* x = object_from_text(box);
    if (!x)
        return "no object";
    std::vector<void*> listeners;
    listen_to(x, "", listeners);
    heard();
    std::istringstream parts(messages);
    for (std::string message; std::getline(parts, message, ';');) {
        long inlet = 0;
        // "5; 1: 7" parts into "5" and " 1: 7". The second has a colon: stol skips the space and
        // reads inlet 1, and " 7" is left as the message. What stands before a colon must begin
        // with a number, or stol throws.
        if (const size_t colon = message.find(':'); colon != std::string::npos) {
            inlet = std::stol(message);
            message.erase(0, colon + 1);
        }
        send_text(x, inlet, message);
    }
    // The object goes before its listeners, so that what it sends while it is freed is still in
    // the result.
    freeobject(x);
    for (void* listener : listeners)
        freeobject(listener);
    std::string result = heard();
    return replaced(result, "\n", ", ");
}

Network::Network(const std::string& lines) {
    std::istringstream all(lines);
    for (std::string line; std::getline(all, line);) {
        const size_t arrow = line.find("->");
        if (arrow != std::string::npos) {
            // "start 0 -> step 0" is read as the four words start, 0, step and 0. The cord is made
            // at once, so the lines of both objects must come before it.
            std::istringstream cord(line.replace(arrow, 2, " "));
            std::string from, to;
            long outlet = 0, inlet = 0;
            cord >> from >> outlet >> to >> inlet;
            connect(from, outlet, to, inlet);
        } else if (const size_t colon = line.find(':'); colon != std::string::npos) {
            const size_t start = line.find_first_not_of(' ');
            void*& made = objects[line.substr(start, colon - start)];
            made = object_from_text(line.substr(colon + 1));
            EXPECT_NE(made, nullptr) << line;
        }
    }
}

Network::~Network() {
    for (auto& [name, x] : objects)
        if (x)
            freeobject(x);
    for (void* listener : listeners)
        freeobject(listener);
}

void* Network::operator[](const std::string& name) const {
    auto found = objects.find(name);
    return found == objects.end() ? nullptr : found->second;
}

void Network::connect(const std::string& from, long outlet, const std::string& to, long inlet) {
    EXPECT_EQ(outlet_add(outlet_nth((*this)[from], outlet), inlet_nth((*this)[to], inlet)), 0)
        << from << ' ' << outlet << " -> " << to << ' ' << inlet;
}

void Network::send(const std::string& name, const std::string& message, long inlet) {
    send_text((*this)[name], inlet, message);
}

void Network::listen(const std::string& name) {
    listen_to((*this)[name], name + ' ', listeners);
}

void Network::free(const std::string& name) {
    // The name keeps a null, so neither a second call nor the destructor frees the object again.
    if (void* x = std::exchange(objects[name], nullptr))
        freeobject(x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
