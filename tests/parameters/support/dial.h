// For tests of parameters: patchers with boxes of the class "dial", which hold a number.
//
//     using Names = DialTest;
//     TEST_F(Names, AreUnique) {
//         _jpatcher* p = new_patcher();
//         dial* a = new_dial(p, {.name = "level"});
//         turn(a, 5); // as a person does
#pragma once

#include "parameters/hub.h"
#include "parameters/parameters.h"
#include "tests/patcher/support/patcher.h"
#include "zub/jbox.h"

#include <atomic>
#include <functional>
#include <string>
#include <vector>

struct dial {
    _jbox box;
    std::atomic<double> value;
    std::atomic<long> arrived;          // how many values others have set
    std::function<void(double)>* react; // runs when a value arrives
    std::vector<std::string>* heard;    // values that arrived, as "5 at 1000.4"; null: not kept
};

struct dialsettings {
    const char* name = "level";
    long type = PARAMETER_TYPE_FLOAT;
    double min = 0, max = 127;
    const char* more = ""; // further settings in JSON: `, "parameter_exponent": 2.`
    const char* id = nullptr;
};

class DialTest : public PatcherTest {
protected:
    void SetUp() override;

public:
    static dial* new_dial(_jpatcher* patcher, const dialsettings& settings = {});
    static dial* plain_dial(_jpatcher* patcher, const char* json = "{}"); // no parameter
    static void turn(dial* x, double value);
    static param_object* parameter(void* x) { return object_parameter_getparameter(x); }
    static param_hub* hub(_jpatcher* patcher) {
        return (param_hub*)parameter_get_hub_for_patcher(patcher, 0);
    }
    static long set(void* x, double real); // as others do
    static std::string name(void* x) { return parameter(x)->longname->name; }
    static std::string names(_jpatcher* patcher);          // of all, in their order
    static std::string setting(void* x, const char* name); // as text
    void run_queue() const;                                // what waits for the main thread
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
