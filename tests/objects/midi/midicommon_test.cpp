// Boxes in patchers follow their devices.
#include "kernel/object/symbol_literal.h"
#include "tests/objects/midi/support/virtualmidi.h"
#include "tests/patcher/support/patcher.h"
#include "zub/jbox.h"
#include "zub/object.h"
#include "zub/outlet.h"

#include <utility>

// Opens a patcher with a notein box, sends bytes into the port of a virtual device, and checks
// that the box still hears them after the device was unplugged and came back. SetUp makes the
// application object and the MIDI system before the devices, and the patcher last. TearDown goes
// the other way, so that the box is gone before the ports that it listens to.
class MidiBoxes : public PatcherTest {
protected:
    void SetUp() override {
        PatcherTest::SetUp();
        start_objects();
        sysmidi_initclass();
        gensym("zub")->thing = application = receiver_new("zub");
        sysmidi_createinstance();
        midi = std::make_unique<VirtualMidi>("boxes", std::vector<std::string>{"Piano"},
                                             std::vector<std::string>{"Synth"});
        patcher = new_patcher();
        heard();
    }
    void TearDown() override {
        if (patcher)
            object_free(patcher);
        object_free(sysmidi_getinstance());
        midi.reset();
        gensym("zub")->thing = nullptr;
        freeobject(application);
        PatcherTest::TearDown();
    }
    void play(const char* port, const std::vector<uint8_t>& bytes) {
        sysmidi_enqbigpacket(sysmidi_nametoport(gensym(port), 1), bytes.data(), (long)bytes.size(),
                             1, 0);
        pass_time(1);
    }

    void* application = nullptr;
    std::unique_ptr<VirtualMidi> midi;
    _jpatcher* patcher = nullptr;
};

// A plug comes loose on stage, and the patcher that plays has no window.
TEST_F(MidiBoxes, HearADeviceThatComesBack) {
    void* const notes = jbox_get_object(newobject_fromboxtext(patcher, "notein Piano 1"));
    receiver* const out = receiver_new("pitch");
    outlet_add(outlet_nth(notes, 0), out);
    // The second round is the real check: its note arrives through the port that was plugged in
    // again at the end of the first.
    for (int i = 0; i < 2; ++i) {
        play("Piano", {0x90, 60, 100});
        EXPECT_EQ(heard(), "pitch: int 60");
        play("Piano", {0x80, 60, 0});
        heard();
        midi->unplug("Piano");
        midi->plug_in("Piano");
    }
    // The exchange leaves null behind, so that TearDown doesn't free the patcher a second time.
    object_free(std::exchange(patcher, nullptr));
    freeobject(out);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
