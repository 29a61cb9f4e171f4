/*
 * Drives the plug-in wrapper by messages and attributes, as a host would, with fake plug-ins
 * behind it and a small fake host in front. A test makes the wrapper with a file, an identifier
 * and a number, mostly prepares it before playing a block, and then looks at the traces: the
 * samples, the queues of events, the log of the fakes, the string the host writes to, and the
 * posted text. The settings of the fakes are shared between the fixture and the plug-ins, so the
 * fixture sets them before a wrapper is made. Where a test frees the wrapper itself, it must also
 * clear or replace the fixture's pointer, or it would be freed twice.
 */
#include "app/zubobject.h"
#include "files/userfolders/preferencefolder.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "objects/audio/jpluginwrapper.h"
#include "objects/audio/plugincache.h"
#include "patcher/views/activewindow.h"
#include "tests/audio/audiothreadrules.h"
#include "tests/objects/audio/fakeplugins.h"
#include "tests/support/folder.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "zub/attr.h"
#include "zub/fileformat.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <thread>

namespace {

// The engine's side.
struct pluginhost {
    object ob;
    // Borrowed from the fixture, which sets it right after the host is allocated; the messages
    // below write through it unchecked.
    std::string* told;
    // Null until a test sets it, which stands for a host without a time.
    itm_syncrecord* time;
    void* attached; // freed when its window closes
    char layer;     // it draws into one
};

// The text of the value is cut to four characters, so 0.75 goes from "0.750000" to "0.75" and
// parameter 1 is told as "1=0.75;".
void host_parameterchanged(pluginhost* x, int32_t index, float value) {
    *x->told += std::to_string(index) + "=" + std::to_string(value).substr(0, 4) + ";";
}
void host_processorchanged(pluginhost* x) {
    *x->told += "changed;";
}
// Hands out the record itself and no copy, so what a test changes in it is there for the next
// block.
void host_timeupdate(pluginhost* x, itm_syncrecord** record) {
    *record = x->time;
}
// The field is cleared before the object is freed, so whatever arrives while it is being freed
// finds no stale pointer here.
void host_notify(pluginhost* x, symbol*, symbol* message, void*, void*) {
    if (message == "windowclosing"_sym)
        object_free(std::exchange(x->attached, nullptr));
}

// The class is made and registered at the first call; later calls get the same pointer, so it is
// not registered twice.
zubclass* host_class() {
    static zubclass* const made = [] {
        zubclass* const c =
            class_new("pluginhost", nullptr, nullptr, sizeof(pluginhost), nullptr, 0);
        const messagerow messages[] = {
            {"parameterchanged", (method)host_parameterchanged},
            {"processorchanged", (method)host_processorchanged},
            {"timeupdate", (method)host_timeupdate},
            {"notify", (method)host_notify},
        };
        class_addmessages(c, messages);
        // The attribute works on the byte in the struct, which is why a test can simply assign to
        // the field before it opens an editor.
        class_addattr(c, attr_offset_new("viewwantslayer", "char"_sym, 0, nullptr, nullptr,
                                         offsetof(pluginhost, layer)));
        class_register("nobox"_sym, c);
        return c;
    }();
    return made;
}

class AudioPlugins : public ViewTest {
protected:
    // Settings of the fakes outlive a test, so a broken plug-in or a left-over block function
    // would spoil the next one without this. The block function matters most: those in the tests
    // capture local variables by reference.
    void SetUp() override {
        ViewTest::SetUp();
        host = (pluginhost*)object_alloc(host_class());
        host->told = &told;
        FakePlugins& fakes = fake_plugins();
        fakes.scans = 0;
        fakes.doubles = true;
        fakes.broken = fakes.keepspresets = fakes.sidechain = fakes.grows = false;
        fakes.state = "bank";
        fakes.programstate = "one";
        fakes.log.clear();
        fakes.block = nullptr;
        // The files are empty because the fakes go by the name. This one holds two plug-ins, Alto
        // with number 1 and Bass with number 2; the text file exists but fits no format.
        files.write("duo.fake", "");
        files.write("empty.txt", "");
    }
    // The wrapper was given the host when it was made, so it goes first.
    void TearDown() override {
        if (x)
            object_free(x);
        object_free(host);
        ViewTest::TearDown();
    }
    std::string place(const char* name) { return (files.folder / name).string(); }
    // Empties the posted text before the attempt, so that a posted() after it shows what this
    // attempt alone has said. The result is null if the plug-in was refused, and otherwise belongs
    // to the caller.
    void* make(const char* format, const char* name, const std::string& identifier, long id = 0) {
        posted();
        return object_new("nobox"_sym, "jpluginwrapper"_sym, gensym(format), name, (long)files.id(),
                          host, identifier.c_str(), id);
    }
    // A failed assertion leaves this function but not the test that called it, which then goes on
    // with a null wrapper.
    void load() {
        x = make("Fake", "duo.fake", "");
        ASSERT_TRUE(x);
    }
    // Starts from "unset" so that three outcomes can be told apart: the message left the pointer
    // alone, set it to null, or gave a text.
    const char* text(const char* message, long index) {
        const char* found = "unset";
        object_method(x, gensym(message), index, &found);
        return found ? found : "(null)";
    }
    std::string name() {
        const char* found = nullptr;
        object_method(x, "getpluginname"_sym, &found);
        return found ? found : "(null)";
    }
    long attribute(const char* name) { return object_attr_getlong(x, gensym(name)); }
    // Splits the samples into two channels of equal length and plays them in place: {1, 2, 3, 4}
    // becomes 1, 2 on the first channel and 3, 4 on the second, in a block of two. The result
    // lists the first channel, then the second, with three decimals.
    template <class Sample> std::string perform(std::vector<Sample> samples) {
        Sample* channels[] = {samples.data(), samples.data() + samples.size() / 2};
        // The size of a sample picks the message: four bytes for float, otherwise the one for
        // double.
        const auto message = sizeof(Sample) == 4 ? "perform"_sym : "perform64"_sym;
        object_method(x, message, channels, 2L, (long)samples.size() / 2, in, out);
        std::string result;
        for (const Sample each : samples)
            result += juce::String(each, 3).toStdString() + " ";
        return result;
    }

    TestFolder files;
    pluginhost* host = nullptr;
    std::string told;
    void* x = nullptr;
    // Sized for 16 events of four bytes, the form in which the tests push and pop them. Both
    // queues are freed in the destructor, which runs after TearDown, so they outlast the wrapper
    // that was given them.
    lockfreequeue* const in = lockfreequeue_new(16, 4);
    lockfreequeue* const out = lockfreequeue_new(16, 4);
    ~AudioPlugins() override {
        lockfreequeue_free(in);
        lockfreequeue_free(out);
    }
};

} // namespace

TEST_F(AudioPlugins, TellWhyTheyDontLoad) {
    // The last case spells the format in lower case and still gets as far as making the plug-in,
    // where "Tape" is turned away at once. Its message repeats the format as it was asked for.
    const struct {
        const char *format, *name;
        bool broken;
        const char* message;
    } cases[] = {
        {"Tape", "duo.fake", false, "Tape: not a valid plug-in format"},
        {"VST", "duo.fake", false, "VST: not a valid plug-in format"},
        {"Fake", "trio.fake", false, "trio.fake: plugin file not found"},
        {"Fake", "empty.txt", false, "empty.txt: no format Fake exists"},
        {"fake", "duo.fake", true,
         "duo.fake (format fake): failed to instantiate, error: out of tune"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.message);
        fake_plugins().broken = each.broken;
        EXPECT_EQ(make(each.format, each.name, ""), nullptr);
        // Has to come after the attempt, since make() throws away what was posted before.
        EXPECT_NE(posted().find(each.message), std::string::npos);
    }
}

// The scan of plug-ins takes each for bad until it has looked into it.
TEST_F(AudioPlugins, WaitForTheirScanButNotOnceItCrashed) {
    // Static because the two functions below are turned into plain function pointers, and a lambda
    // that captures something can't be.
    static int s_looks; // until it is through
    static juce::File s_plugin, s_cache;
    s_plugin = juce::File(place("duo.fake"));
    char path[PATH_NAME_SIZE];
    t_pathid preferences = 0;
    ASSERT_EQ(preferences_path(nullptr, 1, &preferences), 0);
    ASSERT_EQ(
        path_toabsolutesystempath(preferences, plugincache_filename("Fake").toRawUTF8(), path), 0);
    s_cache = juce::File(path);
    symbol *const percent = "##setplugpath_vstscan_percent##"_sym,
                  *const progress = "##setplugpath_vstscan_progressmsg##"_sym;
    void *const before = percent->thing, *const textbefore = progress->thing;
    // Answers 0 while looks remain, as a scan that is still running, and -1 once there are none.
    percent->thing = (void*)+[](long) -> void* { return (void*)(s_looks ? 0L : -1L); };
    // Counts down at each call, and the call that reaches zero takes the plug-in off the list of
    // bad ones. From 3 the count goes to 2, 1 and 0, so the third call lifts the ban.
    progress->thing = (void*)+[](long) -> void* {
        // Static, so that the pointer handed back still holds after the return.
        static std::string s_text;
        s_text = "Scanning " + s_plugin.getFullPathName().toStdString();
        if (!--s_looks)
            plugincache_change(s_cache, [](juce::KnownPluginList& list) {
                list.removeFromBlacklist(s_plugin.getFullPathName());
            });
        return s_text.data();
    };
    // With 3 the scan is under way and the wrapper has to wait for its verdict; with 0 no scan
    // runs, so the ban stands and is reported as a crash.
    for (const int looks : {3, 0}) {
        SCOPED_TRACE(looks);
        // Needed in both rounds, because the first one ends with the ban lifted.
        plugincache_change(s_cache, [](juce::KnownPluginList& list) {
            list.addToBlacklist(s_plugin.getFullPathName());
        });
        s_looks = looks;
        x = make("Fake", "duo.fake", "");
        EXPECT_EQ(x != nullptr, looks > 0);
        EXPECT_EQ(posted().find("crashed when the plug-ins were scanned") == std::string::npos,
                  looks > 0);
        // For 3 this shows that the wrapper asked until the ban was gone and no longer. For 0 it
        // shows that it didn't ask for the text at all, since one call would have left -1.
        EXPECT_EQ(s_looks, 0);
        if (x)
            object_free(std::exchange(x, nullptr));
    }
    s_cache.deleteFile();
    percent->thing = before;
    progress->thing = textbefore;
}

// By another process, before its code is loaded here: not again, nor when that has crashed.
TEST_F(AudioPlugins, AreLookedIntoOnce) {
    static std::string s_looked;
    char path[PATH_NAME_SIZE];
    ASSERT_EQ(audioplugin_folder(path), 0);
    const juce::File cache = juce::File(path).getChildFile("Fake_Scanned_64.xml");
    cache.deleteFile();
    symbol* const looks = "##setplugpath_lookinto##"_sym;
    // Stands in for the other process: it notes the file's name and returns, which counts as a
    // look that went well.
    void* const before = std::exchange(
        looks->thing, (object*)+[](const char* file) {
            s_looked += juce::File(file).getFileName().toStdString() + " ";
        });
    // Gives the files looked into since the last call, then the outcome. "duo.fake made" means a
    // look and a plug-in, a bare "made" that the list sufficed, and a bare "refused" that the ban
    // came before any look.
    const auto make_one = [&](const char* name) {
        void* const made = make("Fake", name, place(name));
        if (made)
            object_free(made);
        return std::exchange(s_looked, {}) + (made ? "made" : "refused");
    };
    EXPECT_EQ(make_one("duo.fake"), "duo.fake made");
    EXPECT_EQ(make_one("duo.fake"), "made");
    files.write("solo.fake", "");
    // One of these has been made before and the other is new, so a ban must outweigh what is known
    // and also stop a first look.
    plugincache_change(cache, [&](juce::KnownPluginList& list) {
        list.addToBlacklist(place("duo.fake"));
        list.addToBlacklist(place("solo.fake"));
    });
    EXPECT_EQ(make_one("duo.fake"), "refused");
    EXPECT_EQ(make_one("solo.fake"), "refused");
    // The ban was for the file as it was. With other contents it is looked into afresh, and after
    // that look it is made.
    files.write("solo.fake", "another version");
    EXPECT_EQ(make_one("solo.fake"), "solo.fake made");
    cache.deleteFile();
    looks->thing = (object*)before;
    posted();
}

TEST_F(AudioPlugins, AreChosenByIdAndKnownTheNextTime) {
    t_pathid settings;
    ASSERT_EQ(preferences_path(nullptr, 1, &settings), 0);
    // The fixture's pointer is set because name() asks through it, and cleared afterwards so that
    // TearDown doesn't free the wrapper again.
    const auto name_of = [&](const std::string& identifier, long id) -> std::string {
        void* const made = x = make("Fake", "duo.fake", identifier, id);
        const std::string called = made ? this->name() : "none";
        if (made)
            object_free(made);
        x = nullptr;
        return called;
    };
    // Nothing is at this place, so the file of that name in the folder is taken, and the number 2
    // picks Bass from it. That costs the first scan.
    EXPECT_EQ(name_of("/no/such/place", 2), "Bass"); // by the name in the folder, then
    EXPECT_EQ(fake_plugins().scans, 1);
    EXPECT_EQ(name_of(place("duo.fake"), 2), "Bass");
    EXPECT_EQ(fake_plugins().scans, 1);               // the list knew it
    // Number 1 would be Alto, but so far the list holds just Bass for this file, and a known entry
    // is preferred to another scan.
    EXPECT_EQ(name_of(place("duo.fake"), 1), "Bass"); // as does its file's first in the list
    files.write("other.fake", "");
    EXPECT_EQ(name_of(place("other.fake"), 7), "Alto"); // there is none such

    char folder[PATH_NAME_SIZE];
    ASSERT_EQ(audioplugin_folder(folder), 0);
    const juce::File cache = juce::File(folder).getChildFile("Fake_Scanned_64.xml");
    EXPECT_TRUE(cache.existsAsFile());
    // With the list unreadable, number 1 now finds Alto by a new scan, where the same request gave
    // Bass above. The request after it needs no scan, so the list has been written again.
    cache.replaceWithText("<KNOWNPLUGINS><PLUG"); // damaged: as if it were missing
    // Counted from here, because the file added above may have cost a scan of its own.
    const int scans = fake_plugins().scans;
    EXPECT_EQ(name_of(place("duo.fake"), 1), "Alto");
    EXPECT_EQ(fake_plugins().scans, scans + 1);
    EXPECT_EQ(name_of(place("duo.fake"), 0), "Alto");
    EXPECT_EQ(fake_plugins().scans, scans + 1);
    cache.deleteFile();

    load();
    _hashtab* ids = nullptr;
    object_method(x, "getidtab"_sym, &ids);
    // Starts at 0, so a name missing from the table fails the comparison below.
    long id = 0;
    ASSERT_TRUE(ids);
    hashtab_lookuplong(ids, "Bass"_sym, &id);
    EXPECT_EQ(id, 2);
}

// Blocks pass through unchanged until the wrapper is prepared; after that the fake halves each
// sample, which makes its work visible.
TEST_F(AudioPlugins, PlayOncePrepared) {
    load();
    // An event takes four bytes whatever its length, and the status byte tells how many count: 3,
    // 2, 2, 3 and 1 here. The bytes beyond hold junk, such as 99, to show that it doesn't get
    // through.
    const uint8_t events[][4] = {
        {0x90, 60, 100, 0}, {0xc5, 7, 99, 0}, {0xd1, 8, 99, 0}, {0xe2, 1, 2, 0}, {0xf8, 1, 2, 0}};
    ASSERT_EQ(object_attr_setlong(x, "numinputs"_sym, 2), 0); // which prepares nothing
    for (const auto& each : events)
        lockfreequeue_push(in, each);
    EXPECT_EQ(perform<float>({1, 2, 3, 4}), "1.000 2.000 3.000 4.000 ");
    // Five events move the counter by 2 each, so a difference of 10 means that the unprepared
    // wrapper has taken none of them.
    EXPECT_EQ(in->written - in->read, 2 * std::size(events)); // both are odd during a copy

    std::string lengths;
    // Runs inside the block of the fake. It measures what came in before it adds two exclusive
    // messages; the shorter has four bytes and would fill an entry exactly, yet it must not come
    // out either.
    fake_plugins().block = [&](juce::MidiBuffer& midi) {
        for (const juce::MidiMessageMetadata each : midi)
            lengths += std::to_string(each.numBytes) + " ";
        const uint8_t exclusive[] = {0xf0, 1, 2, 3, 0xf7}, shorter[] = {0xf0, 1, 2, 0xf7};
        midi.addEvent(exclusive, sizeof exclusive, 0);
        midi.addEvent(shorter, sizeof shorter, 0);
    };
    // The numbers are the sample rate, the size of the block and whether the samples will be
    // double.
    object_method(x, "prepare"_sym, 48000L, 2L, 0L);
    EXPECT_EQ(perform<float>({1, 2, 3, 4}), "0.500 1.000 1.500 2.000 ");
    EXPECT_EQ(lengths, "3 2 2 3 1 ");
    std::string heard;
    // The queue answers 0 when it has given an event, so the loop ends at the first other answer.
    for (uint8_t event[4]; !lockfreequeue_pop(out, event);)
        heard += juce::String::toHexString(event, 4).toStdString() + ";";
    EXPECT_EQ(heard,
              "90 3c 64 00;c5 07 00 00;d1 08 00 00;e2 01 02 00;f8 00 00 00;"); // and no half of the
                                                                               // long ones

    EXPECT_EQ(perform<double>({1, 2, 3, 4}), "0.500 1.000 1.500 2.000 ");
    // A plug-in that can't do doubles is still prepared for them: the wrapper says that it was
    // asked for them and that the plug-in can't, and the samples come out as they went in.
    fake_plugins().doubles = false;
    object_method(x, "prepare"_sym, 48000L, 2L, 1L);
    EXPECT_TRUE(object_method(x, "usingperform64"_sym));
    EXPECT_FALSE(object_method(x, "canperform64"_sym));
    EXPECT_EQ(perform<double>({1, 2, 3, 4}), "1.000 2.000 3.000 4.000 ");
    // Preparing again releases first, so there is one release between the two and none before the
    // first.
    EXPECT_EQ(fake_plugins().log, "prepare;release;prepare;");
}

TEST_F(AudioPlugins, KeepTheRulesOfTheAudioThread) {
    load();
    object_method(x, "prepare"_sym, 48000L, 2L, 0L);
    itm_syncrecord time{};
    host->time = &time;
    const uint8_t event[] = {0x90, 60, 100, 0};
    // Fills the queue before the first block, so that passing on many events at once is held to
    // the rules as well.
    for (int i = 0; i < 16; ++i)
        lockfreequeue_push(in, event);
    float samples[] = {1, 2}, *channels[] = {samples, samples + 1};
    // Looked up beforehand, so that nothing but the call itself falls into the stretch marked as
    // the audio thread.
    const auto call = (audioplugin_perform)object_method_direct_getmethod(x, "perform"_sym);
    systhread_markasaudiothread_begin();
    for (int i = 0; i < 3; ++i)
        call(x, channels, 2, 1, in, out);
    systhread_markasaudiothread_end();
    EXPECT_EQ(broken_audiothreadrules(), "");
    // An event at the other end shows that the blocks did pass events on, and didn't keep the
    // rules by doing nothing.
    uint8_t last[4];
    EXPECT_EQ(lockfreequeue_pop(out, last), 0);

    constexpr long many = 40;
    ASSERT_EQ(object_attr_setlong(x, "numinputs"_sym, many), 0);
    object_method(x, "prepare"_sym, 48000L, 2L, 0L);
    // Fewer channels than were asked for, and on both sides of 32, so that a limit there would
    // show.
    for (const long count : {many, 33L, 32L, 31L}) {
        SCOPED_TRACE(count);
        float values[many], *wide[many];
        // A channel has one sample, worth its own number. With a count of 31, channel 30 must
        // become 15 while channel 31 stays 31, because it wasn't handed over.
        for (long i = 0; i < many; ++i)
            *(wide[i] = values + i) = (float)i;
        systhread_markasaudiothread_begin();
        call(x, wide, (long)count, 1, in, out);
        systhread_markasaudiothread_end();
        EXPECT_EQ(broken_audiothreadrules(), "");
        for (long i = 0; i < many; ++i)
            EXPECT_EQ(values[i], i < count ? (float)i / 2 : (float)i) << i;
    }
}

// The wrapper asks the host anew for each block, so changing the record between blocks is enough.
// What the flags don't announce must be missing in what the plug-in hears, even though the record
// has numbers for it.
TEST_F(AudioPlugins, HearOfTheTime) {
    load();
    object_method(x, "prepare"_sym, 48000L, 1L, 0L);
    itm_syncrecord time{};
    time.quarters = 9.5;
    time.units = 1.5;
    time.numerator = 3;
    time.denominator = 8;
    time.tempo = 90;
    const juce::AudioPlayHead::PositionInfo& heard = fake_plugins().time;
    perform<float>({0, 0});
    EXPECT_FALSE(heard.getTimeInSeconds()); // the host has no time
    // The flags are still zero, so the plug-in gets a time in seconds and nothing of the tempo,
    // metre or position.
    host->time = &time;
    perform<float>({0, 0});
    EXPECT_TRUE(heard.getTimeInSeconds());
    EXPECT_FALSE(heard.getBpm() || heard.getTimeSignature() || heard.getPpqPosition() ||
                 heard.getIsPlaying());
    time.flags =
        AUDIOPLUGIN_POSITION | AUDIOPLUGIN_TIMESIGNATURE | AUDIOPLUGIN_TEMPO | AUDIOPLUGIN_PLAYING;
    perform<float>({0, 0});
    EXPECT_EQ(heard.getBpm(), 90.0);
    EXPECT_EQ(heard.getTimeSignature()->numerator, 3);
    EXPECT_EQ(heard.getTimeSignature()->denominator, 8);
    EXPECT_EQ(heard.getPpqPosition(), 9.5);
    // The bar began as many units before the position as the record says: 9.5 - 1.5 = 8.0. The
    // denominator of 8 doesn't scale them.
    EXPECT_EQ(heard.getPpqPositionOfLastBarStart(), 8.0);
    EXPECT_TRUE(heard.getIsPlaying());
}

TEST_F(AudioPlugins, AnswerForTheirParametersAndPrograms) {
    load();
    EXPECT_EQ(attribute("parametercount"), 2);
    EXPECT_EQ(attribute("programcount"), 2);
    EXPECT_EQ(attribute("issynth"), 1);
    // Fetched as a typed function, so that the value is passed as the type it declares.
    const auto set =
        (audioplugin_setparameter)object_method_direct_getmethod(x, "setparameter"_sym);
    set(x, 1, 0.75);
    set(x, 2, 1); // there is none
    // The host has heard of the first change and of nothing for index 2, which is one past the
    // end.
    EXPECT_EQ(told, "1=0.75;");
    const struct {
        long index;
        double value;
        const char *name, *text, *label;
    } cases[] = {
        {0, 0.5, "Volume", "0.50", "dB"},
        {1, 0.75, "Tone", "0.75", "dB"},
        {2, 0, "", "", ""},
        {-1, 0, "", "", ""},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.index);
        // Starts at a value that no case expects, so an index out of range must really write 0 and
        // not just leave the variable alone.
        double value = 7;
        object_method(x, "getparameter"_sym, each.index, &value);
        EXPECT_EQ(value, each.value);
        EXPECT_STREQ(text("getparametername", each.index), each.name);
        EXPECT_STREQ(text("getparametertext", each.index), each.text);
        EXPECT_STREQ(text("getparameterlabel", each.index), each.label);
    }
    EXPECT_EQ((long)object_method(x, "getparameterindex"_sym, "Tone"_sym), 1);
    // Names are matched with their case, and -1 stands for no such parameter.
    EXPECT_EQ((long)object_method(x, "getparameterindex"_sym, "tone"_sym), -1);
    // Renaming applies to the current program, so program 1 has to be chosen first; program 0
    // keeps its name.
    object_method(x, "setprogram"_sym, 1L);
    object_method(x, "setprogramname"_sym, "Warm"_sym);
    EXPECT_STREQ(text("getprogramname", 0L), "First");
    EXPECT_STREQ(text("getprogramname", 1L), "Warm");
    // Drops what the parameter has told, so that the last line sees the change of latency alone.
    told.clear();
    object_method(x, "setlatency"_sym, 32L);
    EXPECT_EQ(attribute("initialdelay"), 32);
    EXPECT_EQ(told, "changed;");
}

TEST_F(AudioPlugins, TakeAsManyChannelsAsTheyCan) {
    load();
    object_method(x, "prepare"_sym, 48000L, 2L, 0L);
    // A number that the plug-in refuses goes down to the next one it takes: 5 becomes 4, and 3
    // becomes 2, both without an error. Zero is an error and leaves the 2 of the case before, so
    // the order of the cases counts, also for the block of two channels at the end.
    const struct {
        long wanted, result, got;
    } cases[] = {{5, 0, 4}, {1, 0, 1}, {3, 0, 2}, {0, -1, 2}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.wanted);
        EXPECT_EQ(object_attr_setlong(x, "numinputs"_sym, each.wanted), each.result);
        EXPECT_EQ(attribute("numinputs"), each.got);
        EXPECT_EQ(attribute("nummaininputs"), each.got);
    }
    // The 24 characters are the first three entries of eight each; the later cases add more of
    // them.
    EXPECT_EQ(fake_plugins().log.substr(0, 24), "prepare;release;prepare;"); // only in between
    EXPECT_EQ(perform<float>({1, 2, 3, 4}), "0.500 1.000 1.500 2.000 ");     // and plays on
}

// A block is held open on a second thread while this one prepares or frees the wrapper. The order
// in the log tells whether the call waited for the block to end.
TEST_F(AudioPlugins, AreNeverChangedOrFreedInABlock) {
    load();
    object_method(x, "prepare"_sym, 48000L, 2L, 0L);
    // Atomic because the audio thread sets it while the test thread is polling it.
    std::atomic<bool> inside{false};
    fake_plugins().block = [&](juce::MidiBuffer&) {
        inside = true;
        // Long enough for the other thread to reach its call meanwhile. The entry is written after
        // the sleep, so a call that didn't wait would put "release;" in front of "block;".
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        FakePlugin::log("block");
    };
    const auto play_block = [&] {
        fake_plugins().log.clear();
        inside = false;
        std::thread audio([&] { perform<float>({1, 2}); });
        // Without this wait the caller could be done before the block has begun, and the test
        // would show nothing.
        while (!inside)
            std::this_thread::yield();
        return audio;
    };
    std::thread audio = play_block();
    object_method(x, "prepare"_sym, 44100L, 2L, 0L);
    EXPECT_EQ(fake_plugins().log, "block;release;prepare;");
    audio.join();
    audio = play_block();
    object_free(x);
    EXPECT_EQ(fake_plugins().log, "block;release;gone;");
    audio.join();
    // Cleared after the join, since the audio thread reads this member too, and before TearDown,
    // which would free it again.
    x = nullptr;
}

TEST_F(AudioPlugins, KeepStatesInTexts) {
    load();
    uint64_t length = 0;
    char* blob = nullptr;
    // The wrapper allocates the text and the caller frees it, so it is copied first. The 1 asks
    // for the whole bank, where 0 stands for a single program.
    object_method(x, "getpresetblobbase64"_sym, 1L, &length, &blob);
    ASSERT_TRUE(blob);
    const std::string bank = blob;
    sysmem_freeptr(blob);
    // The length includes the closing zero. The text starts with the number of bytes encoded, 4
    // for "bank", and a dot.
    EXPECT_EQ(length, bank.size() + 1);
    EXPECT_EQ(bank.substr(0, 2), "4.");
    // The flag decides where a text goes, so the same one lands in the state or in the program's.
    // A text that can't be decoded, or whose leading number is huge or negative, arrives as an
    // empty state and must not lead to an allocation of that size.
    const struct {
        std::string text;
        long bank;
        const char *state, *programstate;
    } cases[] = {
        {bank, 0, "changed", "bank"},    {bank, 1, "bank", "changed"},
        {"no state", 1, "", "changed"},  {"2000000000.AA", 1, "", "changed"}, // lies
        {"-4.AAAAAA", 1, "", "changed"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.text);
        // Set to a word that no text holds, so that the one left alone can be recognised.
        fake_plugins().state = fake_plugins().programstate = "changed";
        object_method(x, "setpresetblobbase64"_sym, each.bank, each.text.c_str());
        EXPECT_EQ(fake_plugins().state, each.state);
        EXPECT_EQ(fake_plugins().programstate, each.programstate);
    }
}

TEST_F(AudioPlugins, HaveFilesOfTheirFormat) {
    const _presetformatinfo* const format = pluginpresets_format("VST3"_sym);
    ASSERT_TRUE(format);
    EXPECT_FALSE(format->hasbank);
    // The extension is kept without its dot, while the type is looked up and given back with it.
    EXPECT_EQ(format->programextension, "vst3preset"_sym);
    EXPECT_EQ(format->programtype, fileformat_suffixtotype(".vst3preset"));
    symbol *suffix = nullptr, *description = nullptr;
    long count = 1;
    fileformat_typetosuffix_description(format->programtype, &suffix, &description, &count);
    EXPECT_EQ(suffix, ".vst3preset"_sym);
    EXPECT_EQ(description, "Plug-in Preset"_sym);
    // A format without preset files of its own gives null.
    EXPECT_FALSE(pluginpresets_format("Fake"_sym));
}

TEST_F(AudioPlugins, MayKeepPresetsThemselves) {
    load();
    EXPECT_EQ(attribute("presetcount"), 0);
    EXPECT_EQ(attribute("savesuserpresets"), 0);
    object_free(x);
    // Has to be set before the second load, since the new plug-in is to have it from the start.
    fake_plugins().keepspresets = true;
    load();
    EXPECT_EQ(attribute("savesuserpresets"), 1);
    // A folder is passed as for ordinary files, but the plug-in stores the preset itself, so the
    // folder's listing must not show it.
    object_method(x, "savepresetfile"_sym, "Glow", (long)files.id(), 0L);
    object_method(x, "loadpresetfile"_sym, "Glow", (long)files.id(), 0L);
    EXPECT_EQ(attribute("presetcount"), 1);
    EXPECT_STREQ(text("getpresetname", 0L), "Glow");
    EXPECT_STREQ(text("getpresetname", 1L), "(null)");
    EXPECT_TRUE(fake_plugins().log.ends_with("load Glow;"));
    EXPECT_EQ(files.listing().find("Glow"), std::string::npos);
}

// Goes through the life of the editor's window: opening, moving, closing by message or by its
// button, and closing while the wrapper is freed. Without a display it ends at once and counts as
// passed.
TEST_F(AudioPlugins, ShowAnEditor) {
    if (!runs_on_display())
        return;
    load();
    juce::Component* shown = nullptr;
    // Gives left, top, width and height as one text. While no editor is open that is the fixed "0
    // 0 500 200".
    const auto place = [&] {
        double r[4] = {};
        object_attr_getdouble_array(x, "windowrect"_sym, 4, r);
        return juce::Rectangle<double>(r[0], r[1], r[2], r[3]).toString();
    };
    EXPECT_EQ(place(), "0 0 500 200");
    object_method(x, "openeditor"_sym, 0L, 0L, 0L);
    object_method(x, "getcomponent"_sym, &shown);
    ASSERT_TRUE(dynamic_cast<juce::GenericAudioProcessorEditor*>(shown));
    auto* const window = dynamic_cast<juce::DocumentWindow*>(shown->getTopLevelComponent());
    ASSERT_TRUE(window);
    EXPECT_EQ(window->getName(), "Alto");
    // Two zeros mean that no place was asked for, and a new window then goes to 100, 100.
    EXPECT_EQ(window->getPosition(), juce::Point<int>(100, 100));
    EXPECT_TRUE(window->getDesktopWindowStyleFlags() & 0x8000);
    EXPECT_EQ(window->getWidth(), shown->getWidth()); // as large as it wants to be
    EXPECT_EQ(window->getHeight(), shown->getHeight());
    EXPECT_NE(window->getWidth(), 400);
    EXPECT_TRUE(window->isBroughtToFrontOnMouseClick());
    EXPECT_FALSE(shown->isBroughtToFrontOnMouseClick());
    object_method(x, "openeditor"_sym, 0L, 300L, 200L);
    EXPECT_EQ(window->getPosition(), juce::Point<int>(300, 200));
    // One zero alone is a real place at the edge of the screen; just the pair of zeros means none.
    // The last pair puts the window where the next check expects it.
    for (const auto& [left, top] : {std::pair(0L, 50L), {50L, 0L}, {300L, 200L}}) {
        object_method(x, "openeditor"_sym, 0L, left, top);
        EXPECT_EQ(window->getPosition(), juce::Point<int>((int)left, (int)top));
    }
    object_method(x, "openeditor"_sym, 0L, 0L, 0L); // stays where it is
    EXPECT_EQ(window->getPosition(), juce::Point<int>(300, 200));
    const std::string before = place().toStdString();
    EXPECT_EQ(before, window->getBounds().toDouble().toString().toStdString());
    const double elsewhere[] = {10, 10, 300, 300};
    // Setting the rectangle reports success but moves nothing, while three numbers instead of four
    // are an error.
    EXPECT_EQ(object_attr_setdouble_array(x, "windowrect"_sym, 4, elsewhere), 0);
    EXPECT_EQ(place().toStdString(), before);
    EXPECT_NE(object_attr_setdouble_array(x, "windowrect"_sym, 3, elsewhere), 0);
    window->closeButtonPressed();
    object_method(x, "getcomponent"_sym, &shown);
    EXPECT_EQ(shown, nullptr);
    EXPECT_EQ(place(), "0 0 500 200");

    // When the host wants a layer, the window lacks the style bit that the first one had. The
    // field is read at opening, so it is set before and put back after.
    host->layer = 1;
    object_method(x, "openeditor"_sym, 0L, 0L, 0L);
    object_method(x, "getcomponent"_sym, &shown);
    const auto* const layered = dynamic_cast<juce::DocumentWindow*>(shown->getTopLevelComponent());
    ASSERT_TRUE(layered);
    EXPECT_FALSE(layered->getDesktopWindowStyleFlags() & 0x8000);
    object_method(x, "closeeditor"_sym);
    host->layer = 0;

    // Where it was kept, also at the edges of the screen.
    for (const juce::Point<int> kept : {juce::Point(300, 200), {0, 200}, {300, 0}}) {
        object_method(x, "openeditor"_sym, 0L, (long)kept.x, (long)kept.y);
        object_method(x, "getcomponent"_sym, &shown);
        ASSERT_TRUE(shown);
        juce::Component* const again = shown->getTopLevelComponent();
        EXPECT_EQ(again->getPosition(), kept);
        dynamic_cast<juce::DocumentWindow*>(again)->closeButtonPressed();
    }

    object_method(x, "openeditor"_sym, 0L, 0L,
                  0L); // and whoever hears of its end frees the plug-in
    object_method(x, "getcomponent"_sym, &shown);
    // Becomes null when the window is deleted, so it can be asked safely after the click.
    const juce::Component::SafePointer<juce::Component> last(shown->getTopLevelComponent());
    // Makes the host hear the wrapper's notifications, among them the one that its window is
    // closing.
    object_attach_byptr(host, x);
    // Hands the wrapper to the host, which frees it on that notification. The fixture's pointer is
    // cleared at the same time, so TearDown leaves it alone.
    host->attached = std::exchange(x, nullptr);
    // The wrapper is freed in the middle of this call, while its own window is still handling the
    // click. Window and plug-in must both be gone when it returns.
    dynamic_cast<juce::DocumentWindow*>(last.getComponent())->closeButtonPressed();
    EXPECT_FALSE(last);
    EXPECT_FALSE(fake_plugins().last);
}

// One that comes back behind the window in front leaves that the keyboard.
TEST_F(AudioPlugins, ShowTheirEditorBehindTheWindowInFront) {
    if (!runs_on_display())
        return;
    load();
    // Holds until the end of the test, so it covers the opening of the window.
    const AppearBehind behind;
    object_method(x, "openeditor"_sym, 0L, 120L, 130L);
    juce::Component* shown = nullptr;
    object_method(x, "getcomponent"_sym, &shown);
    ASSERT_TRUE(shown);
    // Lets the pending messages through first; otherwise the window might be inactive just because
    // its activation hadn't arrived yet.
    handle_messages(200);
    EXPECT_TRUE(shown->getTopLevelComponent()->isVisible());
    EXPECT_FALSE(((juce::DocumentWindow*)shown->getTopLevelComponent())->isActiveWindow());
    object_method(x, "closeeditor"_sym);
}

// The program knows which window has the keyboard, also when that closes.
TEST_F(AudioPlugins, AreTheActiveWindowWhileTheirEditorIs) {
    if (!runs_on_display())
        return;
    m_obj_init(); // which makes "zub"
    load();
    // Tells for both attributes whether they name the wrapper, something else or nothing. The
    // wrapper itself is expected there, not its window.
    const auto active = [&] {
        std::string all;
        for (const char* const each : {"activewindow", "activenonfloatingwindow"}) {
            void* const window = object_attr_getobj("zub"_sym->thing, gensym(each));
            all += !window ? "none " : window == x ? "it " : "another ";
        }
        return all;
    };
    const auto open = [&] {
        juce::Component* shown = nullptr;
        object_method(x, "openeditor"_sym, 0L, 0L, 0L);
        object_method(x, "getcomponent"_sym, &shown);
        return dynamic_cast<juce::DocumentWindow*>(shown->getTopLevelComponent());
    };
    open();
    // The keyboard arrives by way of messages, so this has to wait; after closing, the answer must
    // be right at once.
    EXPECT_TRUE(wait_until([&] { return active() == "it it "; })) << active();
    object_method(x, "closeeditor"_sym);
    EXPECT_EQ(active(), "none none ");
    juce::DocumentWindow* const again = open();
    EXPECT_TRUE(wait_until([&] { return active() == "it it "; })) << active();
    again->closeButtonPressed();
    EXPECT_EQ(active(), "none none ");
}

// Two views of one plug-in are made. One is freed before the plug-in and the other after it, so
// neither order may leave a dangling pointer.
TEST_F(AudioPlugins, GiveViewsThatMayOutliveThem) {
    load();
    void* const view = object_method(x, "geteditor"_sym);
    void* const other = object_method(x, "geteditor"_sym);
    juce::Component* component = nullptr;
    object_method(view, "patchercomponent"_sym, &component);
    auto* const viewport = dynamic_cast<juce::Viewport*>(component);
    ASSERT_TRUE(viewport && viewport->getViewedComponent());
    ((void (*)(void*, double, double))object_method_direct_getmethod(view, "updateoffset"_sym))(
        view, -10.9, -5.5);
    // The fractions are cut off towards zero: -10.9 becomes -10, where rounding down would give
    // -11.
    EXPECT_EQ(viewport->getViewedComponent()->getPosition(), juce::Point<int>(-10, -5));
    // Any number but zero counts as on, so 3 reads back as 1. The two directions are independent.
    object_attr_setlong(view, "enablehscroll"_sym, 3);
    EXPECT_EQ(object_attr_getlong(view, "enablehscroll"_sym), 1);
    EXPECT_TRUE(viewport->isHorizontalScrollBarShown());
    EXPECT_FALSE(viewport->isVerticalScrollBarShown());
    object_attr_setlong(view, "enablevscroll"_sym, 1);
    object_attr_setlong(view, "enablehscroll"_sym, 0);
    EXPECT_FALSE(viewport->isHorizontalScrollBarShown());
    EXPECT_TRUE(viewport->isVerticalScrollBarShown());
    object_free(other);
    const juce::Component::SafePointer<juce::Component> list(viewport->getViewedComponent());
    // The view stays valid but loses its contents, which are deleted along with the plug-in; the
    // view itself remains for the test to free.
    object_free(std::exchange(x, nullptr));
    EXPECT_EQ(viewport->getViewedComponent(), nullptr);
    EXPECT_FALSE(list); // it shows what the plug-in has
    object_free(view);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
