// Steps with parameters, each with all that came of it: what their settings and values became, what
// their owners got, what the hub, the host and others were told, what was posted.
//
//     TEST_F(ParameterSteps, Turn) {
//         make("a", {.max = 10});
//         step("a turned", [&] { turn(dials["a"], 5); });
//         compare("turn");
//
// The stored text beside the tests says of a parameter only what differs from a dial with the usual
// settings, and afterwards what has changed.
#pragma once

#include "tests/parameters/mapping/support/maps.h"
#include "tests/support/listener.h"

#include <functional>
#include <initializer_list>
#include <map>
#include <memory>
#include <string>
#include <vector>

class ParameterSteps : public Maps {
protected:
    void SetUp() override;
    void TearDown() override;

public:
    dial* make(const char* id, dialsettings settings = {}, _jpatcher* patcher = nullptr);
    void remove(const char* id); // the box goes
    void forget(const char* id); // and its parameter, of which nothing is said any more
    void step(const std::string& title, const std::function<void()>& work);
    // The same, then goes back, and says what isn't as it was.
    void step_and_back(const std::string& title, const std::function<void()>& work,
                       const std::function<void()>& back);
    void follow(void* x, const std::string& name); // writes down what it tells
    void host();                                   // p is a device in one, from now on
    void compare(const char* name);                // with tests/parameters/steps/NAME.txt

    // An answer, in the step that gives it. Numbers are rounded. The parts are evaluated in order.
    struct Part {
        template <class Value> Part(const Value& value) : text(shown(value)) {}
        std::string text;
    };
    void say(std::initializer_list<Part> parts);
    static std::string shown(double value);
    static std::string shown(long value) { return std::to_string(value); }
    static std::string shown(int value) { return std::to_string(value); }
    static std::string shown(const char* text) { return text ? text : "(none)"; }
    static std::string shown(const symbol* text) { return text ? text->name : "(none)"; }
    static const std::string& shown(const std::string& text) { return text; }

    // Messages of the hub, with arguments of exactly these types.
    template <class... Arguments> long ask(const char* message, Arguments... arguments) const {
        param_hub* const h = hub(p);
        return ((long (*)(void*, Arguments...))zgetfn(h, gensym(message)))(h, arguments...);
    }
    template <class... Arguments> void tell(const char* message, Arguments... arguments) const {
        param_hub* const h = hub(p);
        ((void (*)(void*, Arguments...))zgetfn(h, gensym(message)))(h, arguments...);
    }

    std::map<std::string, dial*> dials; // by their ids

private:
    using State = std::map<std::string, std::string>; // "a mmax" is "f127"

    State state() const;
    void settle();
    void compare(const State& now);

    State last;
    std::string result;
    std::string told;
    std::unique_ptr<Listener> listener;
    std::map<void*, std::string> followed;
    void* device = nullptr;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
