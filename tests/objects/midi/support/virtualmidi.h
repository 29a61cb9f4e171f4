// MIDI without devices: a driver whose ports live in this process, and a MIDI system that has it.
//
//     using Notes = MidiTest;
//     TEST_F(Notes, ...) {
//         midi->plug_in("Piano");
//         play("Piano", {0x90, 60, 100});
//
// Nothing passes by itself: `play` lets the scheduler deliver what it queued.
#pragma once

#include "objects/midi/sysmidi.h"
#include "tests/support/folder.h"
#include "tests/support/objects.h"

#include <map>
#include <string>
#include <vector>

class VirtualMidi {
public:
    enum { INPUT = 1, OUTPUT = 0 };

    // What is there when the driver starts. A change is told to the system.
    VirtualMidi(const std::string& name, const std::vector<std::string>& inputs,
                const std::vector<std::string>& outputs);
    ~VirtualMidi(); // the driver itself belongs to the system it was added to

    _midiportinfo* plug_in(const std::string& port, long direction = INPUT,
                           long flags = MIDIPORT_ENABLED | MIDIPORT_PERSISTENT);
    void unplug(const std::string& port, long direction = INPUT);
    void loop(const std::string& output, const std::string& input); // what goes out comes in

    std::string sent(); // since the last call: "Synth: 144 60 100"
    std::string told(); // the messages of the system, since the last call

    struct driver;
    driver* object = nullptr;

    // For the driver's messages.
    std::vector<std::string> starting[2];
    std::map<std::string, std::string> loops;
    std::string out, asked;
    bool deletes = true; // ports, when asked to
};

// Starts and ends a MIDI system of its own for each test.
class MidiTest : public ObjectTest, public TestFolder {
protected:
    void SetUp() override;
    void TearDown() override;

    void start_midi(const std::vector<std::string>& inputs = {},
                    const std::vector<std::string>& outputs = {},
                    const std::string& driver = "virtual");
    void end_midi(bool quit = false); // with `quit` as at the end of the program

    static _midiportinfo* input(const std::string& name);
    static _midiportinfo* output(const std::string& name);
    static void tell_midi(const std::string& message); // to the system: "autosetup"
    void play(const std::string& port, const std::vector<uint8_t>& bytes);

    std::unique_ptr<VirtualMidi> midi;

private:
    void* application = nullptr;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
