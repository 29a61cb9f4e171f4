// What the Preferences window offers for the sound. The object "zub" is there before the engine, as
// in the program.
#include "app/zubobject.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/quittasks.h"
#include "tests/audio/engine.h"
#include "tests/objects/audio/fakedevices.h"
#include "tests/support/atoms.h"
#include "tests/support/stored.h"
#include "zub/attr.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"

namespace {

// Gathers in one long text what the object "zub" offers for the sound, next to what the engine
// itself reports, and compares it with a stored file. The text grows by a section for each state
// of the fake devices: two, none, and one that is chosen. prepare() sets up "zub" and marks that
// it ran; if it didn't, the test is skipped. Settings are made first, then the queue is run, then
// the state is told.
class SoundSettings : public EngineTest {
protected:
    void prepare() override {
        first = true;
        m_obj_init();
    }

    static std::string about(const char* setting, const char* what) {
        long count = 0;
        atom* atoms = nullptr;
        object_attr_attr_getvalueof("zub"_sym->thing, gensym(setting), gensym(what), &count,
                                    &atoms);
        // Which drivers there are depends on how the framework was built.
        const bool drivers = !strcmp(setting, "audiodriver") && count > 2;
        // With 5 drivers only the first and the fifth are written, joined by " ... ", so the
        // stored text doesn't depend on those between. Up to 2 are written in full, as are the
        // values of the other settings.
        const std::string text = drivers
                                     ? describe(1, atoms) + " ... " + describe(1, atoms + count - 1)
                                     : describe(count, atoms);
        // The atoms belong to this function, and the text has been made from them by now.
        sysmem_freeptr(atoms);
        return text;
    }

    bool first = false;
};

} // namespace

TEST_F(SoundSettings, OfferWhatThereIs) {
    if (!first)
        GTEST_SKIP() << "the engine was loaded by another test";
    void* const zub = "zub"_sym->thing;
    std::string all;
    const auto tell = [&](const std::string& title) {
        all += title + "\n";
        for (const char* const each :
             {"audiodriver", "audiooutput", "audiosamplerate", "audiovectorsize", "audioclock"}) {
            all += std::string("  ") + each + " " + describe(zub, each) + "\n";
            // What a setting lacks leaves no line, so the stored text also shows which of these
            // are absent.
            for (const char* const what : {"label", "style", "category", "enumvals"})
                if (const std::string text = about(each, what); !text.empty())
                    all += std::string("    ") + what + " " + text + "\n";
        }
        void* flags = nullptr;
        object_obex_lookup(zub, "enumenabled"_sym, &flags);
        all += "  can be chosen " + json((_dictionary*)flags) + "\n";
        // Read from the engine and not from "zub", so a choice that didn't get through shows as a
        // difference within the section.
        all += "  the engine has " + describe(dsp(), "driver") + " " + describe(dsp(), "output") +
               " " + describe(dsp(), "samplerate") + " " + describe(dsp(), "vectorsize") + " " +
               describe(dsp(), "audioclock") + "\n";
    };
    // A reference, so changing the names below changes the devices themselves and not a copy.
    FakeDevices& devices = fake_devices();
    devices.names = {"Speakers", "Headphones"};
    object_attr_setsym(zub, "audiodriver"_sym, "Fake"_sym);
    // Must come before tell(), or work still waiting in the queue would be missing from the
    // section.
    sched_dequeue();
    tell("two devices");
    devices.names.clear();
    tell("none");
    // The device is back in the list before it is chosen by name.
    devices.names = {"Speakers"};
    object_attr_setsym(zub, "audiooutput"_sym, "Speakers"_sym);
    object_attr_setlong(zub, "audiosamplerate"_sym, 48000);
    object_attr_setlong(zub, "audiovectorsize"_sym, 64);
    object_attr_setlong(zub, "audioclock"_sym, 1);
    sched_dequeue();
    tell("one, which is chosen");
    // The last section has been told with 1 by now, so this doesn't show in it, and the setting
    // isn't left at 1.
    object_attr_setlong(zub, "audioclock"_sym, 0);
    for (const char* const each : {"setmixergbitmode", "setmixerlatency", "setmixerparallel",
                                   "setmixerramptime", "setmixercrossfade"})
        all += std::string(each) +
               (object_attr_getdisabled(zub, gensym(each)) ? " can't" : " can") + " be set\n";
    // Nothing was checked up to here: a change in any label, value or order shows up in this one
    // comparison.
    expect_stored("tests/audio/settings.txt", all);
    quittask_exec(); // plug-ins would be looked for soon
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
