// The driver with the system's own sequencer, where there is one.
#include "objects/midi/sysmidi.h"
#include "tests/support/folder.h"
#include "tests/support/objects.h"
#include "tests/support/soon.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <alsa/asoundlib.h>
#include <dlfcn.h>
#include <unistd.h>

namespace {

// Another program with one port.
class OtherProgram {
public:
    // The boxes below know the port by both names together, such as "Test Synth port". The
    // capabilities say whether others may read from it or write to it.
    OtherProgram(const char* name, unsigned capabilities) {
        snd_seq_open(&handle, "default", SND_SEQ_OPEN_DUPLEX, 0);
        snd_seq_set_client_name(handle, name);
        port = snd_seq_create_simple_port(handle, "port", capabilities,
                                          SND_SEQ_PORT_TYPE_MIDI_GENERIC);
    }
    ~OtherProgram() { quit(); }

    void quit() {
        // Tests call this, and the destructor does so again, so the handle is emptied as it is
        // closed.
        if (handle)
            snd_seq_close(std::exchange(handle, nullptr));
    }

    void play(int channel, int note) {
        snd_seq_event_t event;
        snd_seq_ev_clear(&event);
        snd_seq_ev_set_noteon(&event, channel, note, 100);
        snd_seq_ev_set_source(&event, port);
        // For whoever has subscribed to the port, and with the next line past the queue, so that
        // the note goes out at once.
        snd_seq_ev_set_subs(&event);
        snd_seq_ev_set_direct(&event);
        snd_seq_event_output_direct(handle, &event);
    }

    // "60 100, " for each note, "(5 bytes), " for a piece of a system-exclusive message.
    std::string heard() {
        std::string all;
        snd_seq_event_t* event;
        // The handle would block with nothing to read, so input is asked for while some is
        // pending. The 1 also fetches what the sequencer has not handed over yet.
        while (snd_seq_event_input_pending(handle, 1) > 0 &&
               snd_seq_event_input(handle, &event) >= 0)
            if (event->type == SND_SEQ_EVENT_NOTEON)
                all += std::to_string(event->data.note.note) + " " +
                       std::to_string(event->data.note.velocity) + ", ";
            else if (event->type == SND_SEQ_EVENT_SYSEX)
                all += "(" + std::to_string(event->data.ext.len) + " bytes), ";
        return all;
    }

private:
    snd_seq_t* handle = nullptr;
    int port = 0;
};

class SystemSequencer : public ObjectTest, public TestFolder {
protected:
    static void start_driver() {
        void* const code =
            dlopen(EXTERNALS_FOLDER "/../mididrivers/coremidi.zbo/Contents/Linux/coremidi.so",
                   RTLD_NOW | RTLD_LOCAL);
        ASSERT_TRUE(code) << dlerror();
        ((void (*)(void*))dlsym(code, "ext_main"))(nullptr);
        sysmidi_initclass();
        sysmidi_createinstance();
        // Set just while the driver is made, so objects made later don't meet it.
        gensym("#SM_DI")->thing = sysmidi_getinstance();
        void* const driver = object_new_typed(common_sym(box), gensym("coremidi"), 0, nullptr);
        gensym("#SM_DI")->thing = nullptr;
        object_method(driver, gensym("mididriverinfo"));
        object_method(sysmidi_getinstance(), gensym("adddriver"), driver);
    }
};

} // namespace

TEST_F(SystemSequencer, BringsAndTakesWhatProgramsAndDevicesPlay) {
    if (access("/dev/snd/seq", R_OK | W_OK))
        GTEST_SKIP() << "there is no sequencer";
    // This one is there before the driver starts, while the keys below come and go as it runs.
    OtherProgram synth("Test Synth", SND_SEQ_PORT_CAP_WRITE | SND_SEQ_PORT_CAP_SUBS_WRITE);
    start_driver();
    Network net("in: notein \"Test Keys port\"\nout: noteout \"Test Synth port\"\n"
                "bytes: midiout \"Test Synth port\"\nin 1 -> out 1\nin 0 -> out 0");
    // The second turn brings a client of the same name back after the first has gone.
    for (int turn = 0; turn < 2; ++turn) {
        OtherProgram keys("Test Keys", SND_SEQ_PORT_CAP_READ | SND_SEQ_PORT_CAP_SUBS_READ);
        const auto there = [] {
            return sysmidi_nametoport(gensym("Test Keys port"), 1) != nullptr;
        };
        ASSERT_TRUE(soon(*this, there));
        send_text(net["in"], 0, "port \"Test Keys port\"");
        keys.play(0, 60);
        keys.play(0, 64);
        std::string heard;
        // Notes may arrive one by one and heard() empties what is there, so the parts are added
        // up. "60 100, " has 8 characters, which makes 16 for both.
        soon(*this, [&] { return (heard += synth.heard()).size() >= 16; });
        EXPECT_EQ(heard, "60 100, 64 100, ");
        keys.quit(); // with both keys held
        EXPECT_TRUE(soon(*this, [&] { return !there(); }));
        // The other program never sent a release. These endings are made on this side when its
        // port vanishes, as note-ons of velocity 0.
        EXPECT_EQ(synth.heard(), "60 0, 64 0, ");
    }
    std::string message = "240";
    for (int i = 0; i < 300; ++i)
        message += " 5";
    net.send("bytes", message + " 247 144 61 1");
    // 240, 300 data bytes and 247 make 302 bytes, which arrive in pieces of 256 and 46. The note
    // behind them shows that the message has ended.
    EXPECT_EQ(synth.heard(), "(256 bytes), (46 bytes), 61 1, ");
    sysmidi_stop();
    object_free(sysmidi_getinstance());
    posted();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
