// Audio plug-ins from files, in patchers and by themselves.
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "packages/packages.h"
#include "packages/projects/records.h"
#include "patcher/boxes/objectbox.h"
#include "platform/desktop.h"
#include "tests/app/support/program.h"
#include "tests/audio/audiothreadrules.h"
#include "tests/audio/engine.h"
#include "tests/objects/audio/fakedevices.h"
#include "tests/support/folder.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/receiver.h"
#include "tests/ui/support/display.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/audioplugin.h"
#include "zub/format.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <juce_audio_processors/juce_audio_processors.h>
#include <juce_events/native/juce_linux_EventLoopInternal.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <poll.h>
#include <set>
#include <thread>
#include <vector>

namespace fs = std::filesystem;

namespace {

// With plug-ins in the user's folder.
class PluginFiles : public EngineTest {
protected:
    // Each test starts with the plug-in "gain" linked into the user's folder and already known, so
    // boxes can name it at once. Others are added by install().
    void SetUp() override {
        EngineTest::SetUp();
        fs::create_directories(folder);
        install("gain");
    }
    void TearDown() override {
        broken_audiothreadrules(); // what plug-ins do themselves is not for us to judge
        // The patcher goes first, with the plug-ins in it, and their files after that.
        EngineTest::TearDown();
        forget();
        fs::remove_all(folder);
    }
    // As on a new machine.
    void forget() {
        // Removes the link and not the plug-in that it leads to. Links to other plug-ins stay, but
        // what was noted about them goes as well.
        fs::remove_all(folder / "gain.vst3");
        char known[PATH_NAME_SIZE];
        // Anything but 0 means that there is no folder for the notes, and so none to remove.
        if (audioplugin_folder(known))
            return;
        fs::remove_all(fs::path(known) / "VST3s");
        fs::remove(fs::path(known) / "VST3_Scanned_64.xml");
    }
    void install(const std::string& name, bool known = true) {
        const fs::path place = folder / (name + ".vst3");
        // Throws if the link is there already, so "gain" can be installed again only after
        // forget().
        fs::create_symlink(fs::path(AUDIOPLUGINS) / (name + ".vst3"), place);
        if (known) // boxes have it at once
            ((void (*)(const char*)) "##setplugpath_lookinto##"_sym->thing)(place.c_str());
    }
    template <class Ready> static bool wait(Ready ready) {
        // Gives up after 20000 rounds of 2 ms, at least 40 seconds. The queue is served meanwhile,
        // as what is waited for may arrive through it.
        for (int i = 0; i < 20000 && !ready(); ++i) {
            sched_dequeue();
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
        // ready() is called once more after it has said yes, so it has to stay true. Conditions
        // that read posted() therefore add to a string that they keep.
        return ready();
    }

    void* open_gain() {
        const std::string place = (folder / "gain.vst3").string();
        // "nobox" makes the wrapper by itself, without a patcher. Whoever calls this has to free
        // it.
        void* const x = object_new("nobox"_sym, "jpluginwrapper"_sym, "VST3"_sym, "gain.vst3",
                                   (long)files.id(), nullptr, place.c_str(), 0L);
        object_method(x, "openeditor"_sym, 0L, 0L, 0L);
        return x;
    }

    TestFolder files; // makes a home folder
    // Members are made in the order of their declaration: files has to come first, or HOME would
    // be read before it names the test's own folder.
    const fs::path folder = fs::path(getenv("HOME")) / ".vst3";
};

long percent() {
    // Negative when no scan is running, which is how the tests notice that one has ended.
    return ((long (*)(long)) "##setplugpath_vstscan_percent##"_sym->thing)(0);
}

void scan() {
    atom kind;
    // Asks for a full scan and returns while it is still going on; wait() has to follow for its
    // results.
    atom_setsym(&kind, "full"_sym);
    ((void (*)(void*, symbol*, long, atom*)) "##setplugpath_fullscan##"_sym->thing)(
        nullptr, nullptr, 1, &kind);
}

} // namespace

TEST_F(PluginFiles, SoundInPatchers) {
    make("osc: cycle~ 441\n"
         "fx: vst~ gain\n"
         "out: dac~\n"
         "osc 0 -> fx 0\n"
         "fx 0 -> out 0");
    listen("fx");
    send("out", "1");
    // These frames are thrown away, as the sound has yet to reach its full level.
    render(4410);
    EXPECT_NEAR(peak(render(4410)), 1, 0.01);
    ::heard();
    // Parameter 0 at 0.5 halves the sine, whose peak was 1.
    send("fx", "0 0.5");
    render(4410);
    EXPECT_NEAR(peak(render(4410)), 0.5, 0.01);
    pass_time(1);
    EXPECT_EQ(::heard(), ""); // no echo
    send("fx", "1");          // the soft program
    render(4410);
    EXPECT_NEAR(peak(render(4410)), 0.25, 0.01);

    void* const state = object_attr_getobj((*this)["fx"], "state"_sym);
    ASSERT_TRUE(state);
    // Copied, since the text belongs to the object.
    const std::string saved = string_getptr((_string*)state);
    // Named by its path and set by nothing but the saved state. It plays into the second channel,
    // so the two boxes can be measured apart.
    add("copy", "vst~ " + (folder / "gain.vst3").string() + " @state " + saved);
    connect("osc", 0, "copy", 0);
    connect("copy", 0, "out", 1);
    render(4410);
    EXPECT_NEAR(peak(render(4410, 1)), 0.25, 0.01);
}

// This plug-in does nothing of the kind itself.
TEST_F(PluginFiles, NeverLetTheAudioThreadWait) {
    install("bare");
    make("osc: cycle~ 441\n"
         "fx: vst~ bare\n"
         "out: dac~\n"
         "osc 0 -> fx 0\n"
         "fx 0 -> out 0");
    listen("fx");
    send("out", "1");
    // Keys 0 to 99 are each pressed twice, as i % 100 runs through them two times; the loop below
    // releases them as often.
    for (int i = 0; i < 200; ++i) // from the first block on
        send("fx", "midievent 144 " + std::to_string(i % 100) + " 90");
    send("fx", "midievent 176 7 64");
    send("fx", "midievent 192 5");
    send("fx", "0 0.25");
    // Renders with the whole crowd of events waiting, which is when a lock or an allocation would
    // show up.
    render(1000);
    EXPECT_EQ(broken_audiothreadrules(), "");
    for (int i = 0; i < 200; ++i)
        send("fx", "midievent 128 " + std::to_string(i % 100) + " 0");
    // The full volume replaces the 0.25 that the parameter was set to, so a peak of 1 is expected
    // again.
    send("fx", "midievent 176 7 127");
    render(4410);
    EXPECT_NEAR(peak(render(4410)), 1, 0.01);
    EXPECT_EQ(broken_audiothreadrules(), "");
    pass_time(1);
    const std::string told = ::heard();
    // The notes also come out of the box, and one from the middle stands for the others.
    EXPECT_NE(told.find("fx 3: midievent 144 42 90"), std::string::npos) << told;
}

// The half of it that plays, which is what is saved, hears of them with its blocks.
TEST_F(PluginFiles, KeepParametersThatAreSetWhileTheyAreOff) {
    install("bare");
    make("osc: cycle~ 441\n"
         "fx: vst~ bare\n"
         "out: dac~\n"
         "osc 0 -> fx 0\n"
         "fx 0 -> out 0");
    const auto level = [&] {
        send("out", "1");
        render(22050); // sound rises slowly
        const double heard = peak(render(4410));
        // The sound has to have died away before the next round, which changes the box.
        send("out", "0");
        render(22050);
        return heard;
    };
    for (const double set : {0.5, 0.25}) { // before the first block, and between others
        send("fx", "0 " + std::to_string(set));
        // Asked while the sound is off: the state has to hold the new value although no block has
        // been played since.
        void* const state = object_attr_getobj((*this)["fx"], "state"_sym);
        ASSERT_TRUE(state);
        const std::string saved = string_getptr((_string*)state);
        // The old box goes, so the level heard afterwards can come only from the saved text.
        remove("fx");
        add("fx", "vst~ bare @state " + saved);
        connect("osc", 0, "fx", 0);
        connect("fx", 0, "out", 0);
        EXPECT_NEAR(level(), set, 0.01);
    }
}

TEST_F(PluginFiles, PlayNoNotesThatCameWhileTheyWereOff) {
    install("bare"); // each held key adds 0.1, and the volume counts
    make("fx: vst~ bare\n"
         "out: dac~\n"
         "fx 0 -> out 0");
    const auto level = [&] {
        render(22050); // sound rises slowly
        return peak(render(100));
    };
    send("out", "0");
    send("fx", "midievent 144 60 100");
    send("out", "1");
    // The key was pressed before the sound was on, so it has to stay unheard.
    EXPECT_EQ(level(), 0);
    send("fx", "midievent 144 60 100");
    send("fx", "midievent 144 62 100");
    // Two held keys at 0.1 each.
    EXPECT_NEAR(level(), 0.2, 1e-6);

    send("out", "0");
    EXPECT_EQ(level(), 0);
    send("fx", "midievent 128 60 0"); // was held
    // 9000 events without a block to take them, far more than a few notes. A note with velocity 0
    // counts as released, so key 64 adds nothing in the end.
    for (int i = 0; i < 3000; ++i) {
        send("fx", "midievent 144 64 100");
        send("fx", "midievent 144 64 0");
        send("fx", "midievent 176 7 " + std::to_string(i % 127));
    }
    // The last volume has to survive the crowd: at 0 nothing is heard, although key 62 is still
    // held.
    send("fx", "midievent 176 7 0");
    send("out", "1");
    EXPECT_EQ(level(), 0);
    // With the volume back, 0.1 is left: key 60 was released while the sound was off, and 62 was
    // not.
    send("fx", "midievent 176 7 127");
    EXPECT_NEAR(level(), 0.1, 1e-6); // the other one is held still
}

TEST_F(PluginFiles, EndNotesWithTheLastCordThatCouldEndThem) {
    install("bare");
    make("note: midiformat\n"
         "through: route other\n"
         "silence: sfplay~\n"
         "fx: vst~ bare\n"
         "out: dac~\n"
         "silence 0 -> fx 0\n" // a sound ends no note
         "through 1 -> fx 0\n"
         "fx 0 -> out 0");
    send("out", "1");
    const auto level = [&] {
        render(22050);
        return peak(render(100));
    };
    // No release is sent after the note, so the silence at the end can only come from cutting the
    // cord.
    const auto cut = [&](const char* from, long outlet, const char* to) {
        SCOPED_TRACE(from);
        connect(from, outlet, to, 0);
        send("note", "60 100");
        EXPECT_NEAR(level(), 0.1, 1e-6);
        disconnect(from, outlet, to, 0);
        EXPECT_EQ(level(), 0);
    };
    cut("note", 1, "fx"); // though another cord is left
    // Now the cord that is cut doesn't touch the plug-in: the notes reach it by way of "through",
    // which stays connected to it.
    cut("note", 1, "through");
    // cut() makes the cord that it cuts, so the one that is already there has to go first. The
    // cord from "note" to "through" is left in place this time.
    disconnect("through", 1, "fx", 0);
    connect("note", 1, "through", 0);
    cut("through", 1, "fx");
}

// The test of the test before: the framework's client takes a lock in each block.
TEST_F(PluginFiles, WouldBeCaughtWaiting) {
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
    make("fx: vst~ gain\n"
         "out: dac~\n"
         "fx 0 -> out 0");
    send("out", "1");
    render(1000);
    // Shows that waiting is noticed at all; without this, the empty results of the other tests
    // would prove nothing.
    EXPECT_NE(broken_audiothreadrules().find("pthread_mutex_lock"), std::string::npos);
#endif
}

// As it plays on a thread of its own.
TEST_F(PluginFiles, RestartWhileTheyPlay) {
    install("bare");
    FakeDevices& devices = fake_devices();
    devices.names = {"Speakers"};
    devices.pulled = false;
    // The fake devices are shared, so what an earlier test has left is set back.
    devices.peak = 0;
    object_attr_setsym(dsp(), "driver"_sym, "Fake"_sym);
    make("osc: cycle~ 441\n"
         "fx: vst~ bare\n"
         "out: dac~\n"
         "osc 0 -> fx 0\n"
         "fx 0 -> out 0");
    send("out", "1");
    ASSERT_TRUE(wait([&] { return devices.peak > 0.9f; }));
    for (int i = 0; i < 100; ++i) {
        // Switches parameter 2 back and forth a hundred times, a millisecond apart, while blocks
        // are being played. The last round, 99, leaves it at 0.
        send("fx", i % 2 ? "2 0" : "2 1");
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    // Set back so that the peak has to come from sound that is played after the last change.
    devices.peak = 0;
    EXPECT_TRUE(wait([&] { return devices.peak > 0.9f; }));
    EXPECT_EQ(broken_audiothreadrules(), "");
}

TEST_F(PluginFiles, AreScannedByAProcessThatMayCrash) {
    install("crash");
    // Takes away what was posted so far, so the lines read below are those of the scan.
    posted();
    scan();
    // The scan has to be still running when scan() returns, or the program would stand still
    // meanwhile.
    EXPECT_GE(percent(), 0);
    ASSERT_TRUE(wait([] { return percent() < 0; }));
    const std::string lines = posted();
    EXPECT_NE(lines.find("crash.vst3: the plug-in crashed"), std::string::npos) << lines;
    // A plug-in that crashes must not cast blame on the one that works.
    EXPECT_EQ(lines.find("gain.vst3"), std::string::npos) << lines;

    // Loading it would end this one.
    make("bad: vst~ crash");
    EXPECT_NE(posted().find("crash.vst3: isn't loaded"), std::string::npos);
    // A box without its plug-in has to bear messages too. What it says about them doesn't matter
    // here and is dropped.
    send("bad", "0 0.5");
    posted();

    // The name has a space, so it needs quotation marks to stay one argument. The second box uses
    // the longer form of it.
    make("fx: vst~ \"Smooth Gain\"\n" // as it calls itself
         "same: vst~ \"Vx9_VST3:/Smooth Gain\"");
    EXPECT_EQ(posted(), "");
    send("fx", "0 0.5");
    EXPECT_EQ(posted(), "");
}

// The program has just started for the first time, and opens the last song.
TEST_F(PluginFiles, ComeByTheirOwnNamesOnceTheScanHasFoundThem) {
    // The program isn't told of either plug-in, and the notes are removed as well, so the scan
    // alone can find them.
    install("bare", false);
    posted();
    forget();
    install("gain", false);
    scan();
    make("osc: cycle~ 441\n"
         "fx: vst~ \"Smooth Gain\"\n"
         "none: vst~ \"Rough Gain\"\n"
         "out: dac~\n"
         "osc 0 -> fx 0\n"
         "fx 0 -> out 0");
    // There is no plug-in yet to take this; the peak at the end shows that it was kept.
    send("fx", "0 0.25");
    // While the scan runs, a name that isn't found may still turn up, so there must be no
    // complaint yet, not even about "Rough Gain".
    EXPECT_EQ(posted(), "");
    ASSERT_TRUE(wait([] { return percent() < 0; }));
    // What the end of the scan has put off runs here: the plug-in comes into its box, and the
    // complaint is posted.
    sysqelem_dequeue();
    sched_dequeue();
    EXPECT_NE(posted().find("Rough Gain"), std::string::npos);
    send("out", "1");
    render(22050);
    EXPECT_NEAR(peak(render(4410)), 0.25, 0.01);
}

// As unknown objects do, for as long as it is so: without them there is silence.
TEST_F(PluginFiles, AndSoundsThatAreMissingTurnTheirBoxRed) {
    const char* const texts[] = {"nobody knows this", "vst~ gain", "vst~ nowhere",
                                 "sfplay~ 1 @audiofile nowhere.wav", "playlist~ nowhere.wav"};
    make("");
    // The boxes stand 40 pixels apart and are 22 high: the third reaches from y = 100 to 122, and
    // the pixel that is looked at is at 110.
    for (int i = 0; i < (int)std::size(texts); ++i)
        add_record(texts[i],
                   (R"({"box": {"zubclass": "newobj", "text": ")" + std::string(texts[i]) +
                    R"(", "patching_rect": [20, )" + std::to_string(20 + 40 * i) + ", 300, 22]}}")
                       .c_str());
    _patcherview* const view = show(p);
    const auto reds = [&] {
        // Both queues have to run before painting, or the boxes would still have their old colour.
        sched_dequeue();
        sysqelem_dequeue();
        const juce::Image image = paint(view);
        std::string all;
        for (int i = 0; i < (int)std::size(texts); ++i)
            all += image.getPixelAt(300, 30 + 40 * i) == image.getPixelAt(300, 30) ? "red " : "- ";
        return all;
    };
    EXPECT_EQ(reds(), "red - red red red ");
    // Each of the three boxes that miss something loses its reason to be red in a different way:
    // by another plug-in, by no file and by an empty list.
    send("vst~ nowhere", "plug gain");
    object_attr_setsym((*this)["sfplay~ 1 @audiofile nowhere.wav"], "audiofile"_sym, ps_);
    object_attr_setvalueof((*this)["playlist~ nowhere.wav"], "sources"_sym, 0, nullptr);
    EXPECT_EQ(reds(), "red - - - - ");
}

// On a machine that has never seen it.
TEST_F(PluginFiles, ThatAProjectBringsComeAtItsFirstOpening) {
    if (!runs_on_display())
        return;
    // The table is filled anew below and put back at the end, since later tests use it too.
    const kernel_upcalls before = g_upcalls;
    project_init();
    packages_fillupcalls();
    for (const long devices : {0, 1})
        project_setdefaultpath(files.id("projects"), devices);
    // The project knows just its patcher. The plug-in lies in its folder without being listed in
    // the contents.
    files.write("song/patchers/main.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "fx", "text": "vst~ gain"}}]}})");
    files.write("song/song.zubproj", R"({"name": "song", "hideprojectwindow": 1, "contents": {
        "patchers": {"main.zubpat": {"kind": "patcher", "local": 1}}}})");
    fs::create_directories(files.folder / "song/other");
    // A plug-in is a folder, so it is copied with what is inside.
    fs::copy(fs::path(AUDIOPLUGINS) / "gain.vst3", files.folder / "song/other/gain.vst3",
             fs::copy_options::recursive);
    // The user's own link and the notes go, so that the plug-in can come only from the project.
    forget();
    posted();
    _project* const x = project_load("song.zubproj", files.id("song"));
    void* const song = x ? project_open_patcher(x, "main.zubpat", 0) : nullptr;
    ASSERT_TRUE(song) << posted();
    path_restoredefault(path_getapppath()); // as when another patcher was opened since
    void* const fx = jbox_get_object(jpatcher_getboxfromid((_jpatcher*)song, "fx"_sym));
    std::string lines;
    // Ends with the complaint as well as with the plug-in, so a failure needn't use up the whole
    // time; the next check tells which of the two it was.
    EXPECT_TRUE(wait([&] {
        lines += posted();
        return lines.find("find the plug-in") != lines.npos || object_method(fx, "cansnapshot"_sym);
    }));
    EXPECT_TRUE(object_method(fx, "cansnapshot"_sym)) << lines;
    project_free_open();
    for (const long devices : {0, 1})
        project_clean_defaultpath(devices);
    g_upcalls = before;
}

// As one that was installed while the program ran. Nobody waits for the process that looks into it.
TEST_F(PluginFiles, ThatNobodyKnowsComeOnceTheyAreSafe) {
    // Neither is announced, so the boxes meet plug-ins that are new to the program.
    install("crash", false);
    install("bare", false);
    posted();
    make("bad: vst~ crash\n"
         "osc: cycle~ 441\n"
         "fx: vst~ bare\n"
         "out: dac~\n"
         "osc 0 -> fx 0\n"
         "fx 0 -> out 0");
    send("fx", "0 0.25");
    // The box says what it is going to hold while the plug-in is still being looked into.
    EXPECT_EQ(object_attr_getsym((*this)["fx"], "plugin"_sym), "bare"_sym);
    EXPECT_EQ(posted(), "");
    std::string lines;
    // Waits for both outcomes, since they may come in either order: the crash is reported, and the
    // other plug-in is there.
    EXPECT_TRUE(wait([&] {
        lines += posted();
        return lines.find("crash.vst3: isn't loaded") != std::string::npos &&
               object_method((*this)["fx"], "cansnapshot"_sym);
    })) << lines;
    sysqelem_dequeue();
    sched_dequeue();
    send("out", "1");
    render(22050);
    EXPECT_NEAR(peak(render(4410)), 0.25, 0.01); // as it was told before
}

TEST_F(PluginFiles, ComeInPlaceOfOthersWithWhatTheyWereTold) {
    // Unannounced, so "plug bare" can't be done at once, and there is time to act in between.
    install("bare", false);
    make("osc: cycle~ 441\n"
         "kept: vst~ gain\n"
         "fx: vst~ gain\n"
         "out: dac~\n"
         "osc 0 -> fx 0\n"
         "fx 0 -> out 0");
    const auto plugin = [&](const char* box) {
        return std::string(object_attr_getsym((*this)[box], "plugin"_sym)->name);
    };
    send("kept", "plug bare");
    send("fx", "plug bare");
    // Sent while "gain" is still in the box, but the peak at the end shows that the newcomer has
    // it too.
    send("fx", "0 0.25");
    EXPECT_EQ(plugin("fx"), "gain");
    // This takes back the wish for "bare", which must not arrive later and undo the choice.
    object_attr_setsym((*this)["kept"], "plugin"_sym, "gain"_sym); // as when it is undone
    EXPECT_TRUE(wait([&] { return plugin("fx") == "bare"; }));
    sysqelem_dequeue();
    sched_dequeue();
    // Both boxes asked for the same plug-in, so by now it would have come into this one as well.
    EXPECT_EQ(plugin("kept"), "gain");
    send("out", "1");
    render(22050);
    EXPECT_NEAR(peak(render(4410)), 0.25, 0.01);
}

TEST_F(PluginFiles, StayAsTheyWereSetWhenTheirBoxGetsAnotherText) {
    make("fx: vst~ gain");
    send("fx", "0 0.25");
    const auto state = [](void* box) {
        void* const text = object_attr_getobj(jbox_get_object(box), "state"_sym);
        return std::string(string_getptr((_string*)text));
    };
    auto* box = (_jbox*)jpatcher_get_firstobject(p);
    const std::string before = state(box);
    const auto type = [&](const char* text) {
        object_method(box->textfield, "settext"_sym, text);
        jnewobj_enter((_jnewobj*)box);
        // Entering a text may replace the box, so it is fetched again before anything else is done
        // with it.
        box = (_jbox*)jpatcher_get_firstobject(p);
    };
    // Two ways to name the same plug-in: by its file, and with an argument that means nothing to
    // it.
    for (const char* const text : {"vst~ gain.vst3", "vst~ gain @nonsense 1"}) {
        SCOPED_TRACE(text);
        type(text);
        EXPECT_EQ(state(box), before);
        // Three wrong texts in a row, as in typing. The state can't be that of the plug-in now,
        // but it has to come back with the next right name.
        type("vst~ gai");
        type("vst gain");
        type("vst~ gan");
        EXPECT_NE(state(box), before);
    }
    type("vst~ gain");
    EXPECT_EQ(state(box), before);
    posted();
}

TEST_F(PluginFiles, AreInSnapshotsOfTheirOwnAndOfTheirPatcher) {
    make("fx: vst~ gain");
    void* const controller = jpatcher_get_controller(p);
    // The object is looked for anew each time, inside subpatchers too, because typing, packing and
    // undoing may replace it or move it.
    const auto held = [&] {
        void* found = nullptr;
        jpatcher_traverse(
            p,
            (method) + [](void* patcher, void** plugin) -> long {
                for (_jbox* box = jpatcher_get_firstobject(patcher); box;
                     box = jbox_get_nextobject(box))
                    if (object_classname_compare(jbox_get_object(box), "vst~"_sym))
                        *plugin = jbox_get_object(box);
                return 0;
            },
            &found, nullptr);
        return found;
    };
    const auto tell = [](void* x, const char* message, const char* arguments) {
        object_method_parse(x, gensym(message), arguments, nullptr);
    };
    const auto level = [&] {
        const std::string state = string_getptr((_string*)object_attr_getobj(held(), "state"_sym));
        // The value is found by trial: the one that brings the same state again is the one that
        // was set. If it is one of these three, the plug-in is left as it was; otherwise it ends
        // at 0.75.
        for (const char* const value : {"0.25", "0.5", "0.75"}) {
            tell(held(), "list", (std::string("0 ") + value).c_str());
            if (state == string_getptr((_string*)object_attr_getobj(held(), "state"_sym)))
                return std::string(value);
        }
        return std::string("another");
    };
    const auto restored = [&](void* from, const char* number) {
        // 0.1 is not among the values that level() tries, so a restore that does nothing is told
        // as "another".
        tell(held(), "list", "0 0.1");
        tell(from, "restore", number);
        return level();
    };

    // Three snapshots are made: the plug-in's own 0 holds 0.25 and its 1 holds 0.75, while the
    // patcher's 0 holds 0.25.
    tell(held(), "list", "0 0.25");
    tell(held(), "addsnapshot", "0 soft");
    tell(p, "addsnapshot", "0 verse");
    tell(held(), "list", "0 0.75");
    tell(held(), "addsnapshot", "1 loud");
    EXPECT_EQ(object_attr_getlong(held(), "snapshotvalid"_sym), 1);
    tell(held(), "list", "0 0.5");
    // A snapshot counts as valid until something is changed after it.
    EXPECT_EQ(object_attr_getlong(held(), "snapshotvalid"_sym), 0);
    EXPECT_EQ(restored(held(), "0"), "0.25");
    EXPECT_EQ(restored(held(), "1"), "0.75");
    EXPECT_EQ(restored(p, "0"), "0.25");

    // They go along when the box is typed anew and packed.
    auto* const box = (_jbox*)jpatcher_get_firstobject(p);
    object_method(box->textfield, "settext"_sym, "vst~ gain.vst3");
    jnewobj_enter((_jnewobj*)box);
    EXPECT_EQ(restored(held(), "1"), "0.75");
    EXPECT_EQ(restored(p, "0"), "0.25");
    atom packed;
    atom_setobj(&packed, jpatcher_get_firstobject(p));
    // Moves the box into a new subpatcher, where held() has to find it and the outer patcher's
    // snapshot has to reach it.
    object_method(controller, "encapsulate"_sym, "encapsulate"_sym, 1L, &packed);
    EXPECT_EQ(restored(held(), "1"), "0.75");
    EXPECT_EQ(restored(p, "0"), "0.25");
    jpatchercontroller_undo(controller);
    EXPECT_EQ(restored(p, "0"), "0.25");

    // What was set since comes with the file, not what the snapshot had.
    tell(held(), "list", "0 0.5");
    const std::string now = string_getptr((_string*)object_attr_getobj(held(), "state"_sym));
    ASSERT_EQ(jpatcher_saveto(p, nullptr, "set.zubpat", files.id(), 0), 0);
    const std::string saved = files.read("set.zubpat");
    ASSERT_NE(saved.find(now), std::string::npos);
    // The first place where the state is found is also the last, so it is in the file a single
    // time.
    EXPECT_EQ(saved.find(now), saved.rfind(now)); // once: they may be large
    object_free(p);
    // p is the patcher that was loaded, so the fixture's helpers work on it from here on.
    p = (_jpatcher*)jpatcher_load("set.zubpat", files.id(), 0, nullptr);
    jpatcher_loadbang(p);
    sched_dequeue();
    EXPECT_EQ(level(), "0.5");
    EXPECT_EQ(restored(held(), "1"), "0.75");
    EXPECT_EQ(restored(p, "0"), "0.25");
}

TEST_F(PluginFiles, ThatComeLateAreAsTheirSnapshotsSay) {
    make("fx: vst~ gain");
    send("fx", "0 0.25");
    const std::string state =
        string_getptr((_string*)object_attr_getobj((*this)["fx"], "state"_sym));
    // The same plug-in in another place: the state fits it, yet the program has to look into it
    // first.
    const fs::path late = folder / "late/gain.vst3"; // which nobody knows
    fs::create_directories(late.parent_path());
    fs::create_symlink(fs::path(AUDIOPLUGINS) / "gain.vst3", late);
    make("fx: vst~ " + late.string() + " @state " + state + "\nnext: vst~ " + late.string());
    // The snapshot is added while the box has no plug-in yet.
    object_method_parse((*this)["fx"], "addsnapshot"_sym, "0 soft", nullptr);
    // Makes sure that the plug-ins are indeed late, as the test would show nothing otherwise.
    ASSERT_FALSE(object_method((*this)["next"], "cansnapshot"_sym));
    // "next" names the same file and has no snapshot of its own, so it tells when the plug-in has
    // come.
    EXPECT_TRUE(wait([&] { return object_method((*this)["next"], "cansnapshot"_sym); }));
    EXPECT_EQ(object_attr_getlong((*this)["fx"], "snapshotvalid"_sym), 1);
    // A change has to end it as usual, which shows that the 1 before wasn't simply stuck.
    send("fx", "0 0.5");
    EXPECT_EQ(object_attr_getlong((*this)["fx"], "snapshotvalid"_sym), 0);
}

TEST_F(PluginFiles, OfOneNameAreBothKnownAndNotScannedAgain) {
    fs::create_directories(folder / "older");
    // A second link to the same plug-in, so two files call themselves "Smooth Gain".
    fs::create_symlink(fs::path(AUDIOPLUGINS) / "gain.vst3", folder / "older/gain.vst3");
    scan();
    ASSERT_TRUE(wait([] { return percent() < 0; }));
    char home[PATH_NAME_SIZE];
    ASSERT_EQ(audioplugin_folder(home), 0);
    std::set<std::string> notes;
    for (const auto& each : fs::directory_iterator(fs::path(home) / "VST3s"))
        notes.insert(each.path().filename());
    // The second gets a number, for with one name for both its note would replace that of the
    // first.
    EXPECT_EQ(notes, (std::set<std::string>{"Smooth Gain.vst3info", "Smooth Gain 2.vst3info"}));

    const std::string command = "'" PLUGINSCANNER "' list '" + std::string(home) + "'";
    FILE* const left = popen(command.c_str(), "r");
    char line[PATH_NAME_SIZE] = "";
    std::string lines;
    while (fgets(line, sizeof line, left))
        lines += line;
    EXPECT_EQ(pclose(left), 0);
    // After a full scan there is nothing left for the scanner to list, neither of the two
    // plug-ins.
    EXPECT_EQ(lines, "");
}

TEST_F(PluginFiles, KeepStatesInFiles) {
    const std::string place = (folder / "gain.vst3").string();
    void* const x = object_new("nobox"_sym, "jpluginwrapper"_sym, "VST3"_sym, "gain.vst3",
                               (long)files.id(), nullptr, place.c_str(), 0L);
    ASSERT_TRUE(x);
    const auto get = [&] {
        double value = -1;
        object_method(x, "getparameter"_sym, 0L, &value);
        return value;
    };
    // The value is a double, so the method is fetched and called by its own type instead of
    // through object_method().
    const auto set =
        (audioplugin_setparameter)object_method_direct_getmethod(x, "setparameter"_sym);
    // How names become files: a missing suffix is added, dots at the end go, a suffix that is
    // there isn't doubled, and a dot in the middle stays. A bank gets another ending than a single
    // preset.
    const struct {
        const char* name;
        long bank;
        const char* file;
    } cases[] = {
        {"piano", 0, "piano.vst3preset"},
        {"harp...", 0, "harp.vst3preset"},
        {"tuba.vst3preset", 0, "tuba.vst3preset"},
        {"a.b", 0, "a.b.vst3preset"},
        {"organ", 1, "organ."},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        set(x, 0, 0.25);
        // Saved at 0.25 and then set to 1, so only the file can bring the value back.
        object_method(x, "savepresetfile"_sym, each.name, (long)files.id(), each.bank);
        EXPECT_TRUE(fs::exists(files.folder / each.file)) << files.listing();
        set(x, 0, 1);
        object_method(x, "loadpresetfile"_sym, each.file, (long)files.id(), each.bank);
        EXPECT_NEAR(get(), 0.25, 1e-6);
    }
    // A file that isn't there leaves the parameter as it was.
    object_method(x, "loadpresetfile"_sym, "missing", (long)files.id(), 0L);
    EXPECT_NEAR(get(), 0.25, 1e-6);
    uint32_t types[2] = {};
    symbol* extensions[2] = {};
    int16_t count = 0;
    object_method(x, "presetfiletypes"_sym, types, extensions, &count);
    EXPECT_EQ(count, 1);
    EXPECT_EQ(types[0], 0x56337073u);
    EXPECT_EQ(extensions[0], "vst3preset"_sym);
    object_free(x);
}

TEST_F(PluginFiles, WriteNewPresetsWhereTheyAreTold) {
    const KeptDesktop desktop;
    make("fx: vst~ gain");
    send("fx", "0 0.25");
    const fs::path named = files.folder / "named.vst3preset";
    send("fx", "write " + named.string());
    ASSERT_TRUE(fs::exists(named)) << files.listing();
    EXPECT_GT(fs::file_size(named), 0u);

    // Static, so that the lambda can use it without a capture and still be a plain function
    // pointer. It is assigned on its own, as an initializer would run just once.
    static t_pathid place;
    place = files.id();
    g_desktop.savefile = [](char* name, short* path, uint32_t*, const uint32_t* types, long count,
                            short, const char*, const char*, const char*, long) -> long {
        EXPECT_EQ(count, 1);
        EXPECT_EQ(types[0], 0x56337073u); // not a patcher, whose suffix would be added
        // Chosen without a suffix; the file that is looked for below has one.
        strcpy(name, "chosen");
        *path = place;
        return 0;
    };
    send("fx", "write");
    EXPECT_TRUE(fs::exists(files.folder / "chosen.vst3preset")) << files.listing();

    posted();
    send("fx", "read " + named.string());
    EXPECT_EQ(posted(), "");
    // The folder doesn't exist, so writing has to fail and say so.
    send("fx", "write /nowhere/else");
    EXPECT_NE(posted().find("can't write \"/nowhere/else\""), std::string::npos);
}

TEST_F(PluginFiles, EditedByHandWantToBeSaved) {
    if (!runs_on_display())
        return;
    install("bare");
    make("fx: vst~ bare");
    listen("fx");
    jpatcher_set_dirty(p, 0);
    send("fx", "0 0.5"); // a patcher that plays itself isn't edited
    EXPECT_FALSE(jpatcher_getdirty(p));
    send("fx", "open");
    juce::AudioProcessorEditor* editor = nullptr;
    // The editor has no name to ask for here, so the open windows are searched for one that holds
    // a plug-in's editor.
    for (int i = 0; i < juce::TopLevelWindow::getNumTopLevelWindows(); ++i)
        if (auto* const window =
                dynamic_cast<juce::DocumentWindow*>(juce::TopLevelWindow::getTopLevelWindow(i)))
            editor = dynamic_cast<juce::AudioProcessorEditor*>(window->getContentComponent());
    ASSERT_TRUE(editor);
    // The parameter belongs to the processor and not to the editor, so it can still be used when
    // the window is closed.
    juce::AudioProcessorParameter* const level = editor->getAudioProcessor()->getParameters()[0];
    send("fx", "close");
    // A gesture while no editor is open can't come from the user's hand, so the patcher has to
    // stay unchanged.
    level->beginChangeGesture(); // by itself
    level->endChangeGesture();
    EXPECT_FALSE(jpatcher_getdirty(p));
    send("fx", "open");
    // The same with the window open and a new value counts as an edit.
    level->beginChangeGesture();
    level->setValueNotifyingHost(0.7f);
    level->endChangeGesture();
    EXPECT_TRUE(jpatcher_getdirty(p));
    ::heard();
    // 0.75 is exact as a float, so it is told without a tail of digits.
    level->setValueNotifyingHost(0.75f);
    pass_time(1);
    EXPECT_EQ(::heard(), "fx 2: list 0 0.75"); // also while the sound is off
}

TEST_F(PluginFiles, ShowTheirOwnEditor) {
    if (!runs_on_display())
        return;
    void* const x = open_gain();
    juce::Component* shown = nullptr;
    object_method(x, "getcomponent"_sym, &shown);
    ASSERT_TRUE(shown);
    // The framework can show a plain editor for any plug-in; this has to be the one that the
    // plug-in brings, at its own size.
    EXPECT_FALSE(dynamic_cast<juce::GenericAudioProcessorEditor*>(shown));
    EXPECT_EQ(shown->getWidth(), 260);
    EXPECT_EQ(shown->getHeight(), 120);
    object_free(x);
}

TEST_F(PluginFiles, GoOnInOneWindowWhenAnotherCloses) {
    if (!runs_on_display())
        return;
    // Three windows of one plug-in. The middle one is watched while the one opened before it goes,
    // and then the one after it.
    void* const before = open_gain();
    void* const open = open_gain();
    void* const after = open_gain();
    juce::AudioProcessorEditor* shown = nullptr;
    object_method(open, "getcomponent"_sym, &shown);
    ASSERT_TRUE(shown);
    const auto grows = [&](bool more) {
        // Parameter 1 makes the editor 400 wide instead of 260. The steps alternate, so each has
        // to bring a real change, which arrives only if messages still reach this window.
        shown->getAudioProcessor()->getParameters()[1]->setValueNotifyingHost(more);
        return wait_until([&] { return shown->getWidth() == (more ? 400 : 260); });
    };
    EXPECT_TRUE(grows(true));
    object_free(before);
    EXPECT_TRUE(grows(false));
    object_method(after, "closeeditor"_sym);
    EXPECT_TRUE(grows(true));
    object_free(after);
    object_free(open);
}

TEST_F(PluginFiles, GoWhileTheirWindowHasEvents) {
    if (!runs_on_display())
        return;
    // Remembered so that the descriptors that come with the plug-in's window can be told from the
    // program's own.
    const std::vector<int> others = juce::LinuxEventLoopInternal::getRegisteredFds();
    void* const x = open_gain();
    std::vector<pollfd> own;
    for (const int each : juce::LinuxEventLoopInternal::getRegisteredFds())
        if (!std::ranges::count(others, each))
            own.push_back({each, POLLIN, 0});
    ASSERT_FALSE(own.empty());
    // Handles what is waiting already, so that the poll below sees events that are new.
    handle_messages();
    std::vector<std::string> memory;      // that was theirs
    juce::MessageManager::callAsync([&] { // the program's messages come first
        object_free(x);
        // Ten strings each of 127 sizes, from 16 to 1024 bytes, are likely to take the place of
        // what was just freed, so using that memory afterwards meets "?" instead of the old
        // contents.
        for (size_t size = 16; size <= 1024; size += 8)
            memory.insert(memory.end(), 10, std::string(size, '?'));
    });
    // Waits up to ten seconds until the window has an event. Then the object goes first, and the
    // event finds its receiver gone.
    ASSERT_GT(poll(own.data(), own.size(), 10000), 0);
    handle_messages();
}

// Packed, typed again and brought back.
TEST_F(PluginFiles, KeepTheirWindowInTheNextBox) {
    if (!runs_on_display())
        return;
    make("fx: vst~ " + (folder / "gain.vst3").string());
    void* const controller = jpatcher_get_controller(p);
    // Lists the place of each window with this name, so the result shows both that it hasn't moved
    // and that there is just one.
    const auto shown = [] {
        std::string all;
        for (int i = 0; i < juce::TopLevelWindow::getNumTopLevelWindows(); ++i) {
            const juce::TopLevelWindow* const each = juce::TopLevelWindow::getTopLevelWindow(i);
            if (each->getName() == "Smooth Gain")
                all += each->getPosition().toString().toStdString() + ";";
        }
        return all;
    };
    send("fx", "open");
    sched_dequeue();
    ASSERT_EQ(shown(), "100, 100;");
    atom box;
    atom_setobj(&box, jpatcher_get_firstobject(p));
    // The box goes into a subpatcher, and the window has to stay open where it was.
    object_method(controller, "encapsulate"_sym, "encapsulate"_sym, 1L, &box);
    EXPECT_EQ(shown(), "100, 100;");
    jpatchercontroller_undo(controller);
    EXPECT_EQ(shown(), "100, 100;");
    // Fetched again, since undoing may have put another box in the place of the old one.
    atom_setobj(&box, jpatcher_get_firstobject(p));
    jpatchercontroller_removeobjects(controller, 1, &box);
    EXPECT_EQ(shown(), "");
    jpatchercontroller_undo(controller);
    // Bringing the box back also brings back its window, in the same place.
    EXPECT_EQ(shown(), "100, 100;");
}

// Its editor gets them from the server as long as the mouse is over it.
TEST(PluginWindows, LeaveTheProgramItsKeys) {
    if (!Program::isBuilt())
        GTEST_SKIP() << "the program is not built";
    const TestFolder files;
    // Opens the plug-in's window by itself half a second after loading: loadbang, delay 500, then
    // the message "open". Keys that reach the program are printed behind "typed".
    files.write("keys.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "a", "text": "key"}},
        {"box": {"zubclass": "newobj", "id": "b", "text": "print typed"}},
        {"box": {"zubclass": "newobj", "id": "c", "text": "loadbang"}},
        {"box": {"zubclass": "newobj", "id": "d", "text": "delay 500"}},
        {"box": {"zubclass": "message", "id": "e", "text": "open"}},
        {"box": {"zubclass": "newobj", "id": "f", "text": "vst~ )" AUDIOPLUGINS
                               R"(/gain.vst3"}}],
        "lines": [{"patchline": {"source": ["a", 0], "destination": ["b", 0]}},
                  {"patchline": {"source": ["c", 0], "destination": ["d", 0]}},
                  {"patchline": {"source": ["d", 0], "destination": ["e", 0]}},
                  {"patchline": {"source": ["e", 0], "destination": ["f", 0]}}]}})");
    Program zub({files.folder / "keys.zubpat"});
    // The click and the pause put the mouse over the editor before the key is pressed.
    ASSERT_TRUE(zub.play("Smooth Gain", "mousemove 30 0 click 1 sleep 0.5 key space sleep 0.2"))
        << zub.log;
    // 32 is the code of the space, so the key came through to the patcher.
    EXPECT_TRUE(zub.logs("typed: 32\n")) << zub.log;
    ASSERT_TRUE(zub.play("Smooth Gain", "key ctrl+n"));
    // Shortcuts have to work from there too: ctrl+n makes a new patcher.
    EXPECT_TRUE(zub.shows("Untitled1")) << zub.log;
    zub.end(SIGTERM);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
