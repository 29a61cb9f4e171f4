// Patchers that sound, without a device: tests take the samples that come out. The sound is on.
//
//     using Gain = EngineTest;
//     TEST_F(Gain, IsHeard) {
//         make("osc: cycle~ 441\n"
//              "out: dac~\n"
//              "osc 0 -> out 0"); // from outlet 0 to inlet 0
//         EXPECT_NEAR(peak(render(4410)), 1, 0.001);
//
// With ZUB_TEST_OTHERRATE in the environment the device has another rate for a moment, between the
// first message to an object and what is heard of it: nothing that tests look at may change.
#pragma once

#include "tests/view/support/view.h"

#include <map>
#include <string>
#include <vector>

class EngineTest : public ViewTest {
protected:
    void SetUp() override;
    void TearDown() override;
    virtual void prepare() {} // before the engine is loaded, once in a process

public:
    void make(const std::string& lines, const char* patcher = "{}");
    void* operator[](const std::string& name) const; // the object
    void add(const std::string& name, const std::string& text);
    void add_record(const std::string& name, const char* json); // a box as files hold it
    void remove(const std::string& name);
    void connect(const std::string& from, long outlet, const std::string& to, long inlet);
    void disconnect(const std::string& from, long outlet, const std::string& to, long inlet);
    void send(const std::string& name, const std::string& message, long inlet = 0);
    void listen(const std::string& name); // heard() tells what its outlets send

    // What waits on the main thread happens first. Frames of the left channel, or of another one.
    std::vector<double> render(long frames, long channel = 0);
    static double peak(const std::vector<double>& samples);
    static void change_rate();           // and back
    void keep_rate() { changed = true; } // for tests of the first sample: a device's sound rises
    // The steepest second difference: a click stands out of a smooth tone.
    static double roughness(const std::vector<double>& samples);

    static void* dsp();
    _jpatcher* p = nullptr;

protected:
    std::map<std::string, _jbox*> boxes;

private:
    void expect_asanew();

    bool asked = false, changed = false; // an object for something, and the rate since
    std::vector<void*> listeners;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
