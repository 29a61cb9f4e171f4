/*
 * Drives the object bound to the name zub with messages, mostly as text through send(), and checks
 * what comes of them. Answers go to the receiver bound to the name answers and are read with
 * heard(); lines for the console are read with posted(). Both also empty what they return, so a
 * check sees just what came since the last one. The settings, names and preferences touched here
 * are global to the process, which is why tests put values back and why the order of their steps
 * matters.
 */
#include "app/commands.h"
#include "app/keycommands.h"
#include "app/settings/preferences.h"
#include "files/types/filetype.h"
#include "files/userfolders/dialogfolders.h"
#include "kernel/codecs/fontinfo.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/functions.h"
#include "tests/app/support/application.h"
#include "tests/support/atoms.h"
#include "tests/support/listener.h"
#include "tests/support/ports.h"
#include "tests/support/receiver.h"
#include "tests/support/scheduler.h"
#include "ui/windows/jclue.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/attr.h"
#include "zub/bus.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/dictionary.h"
#include "zub/fileformat.h"
#include "zub/format.h"
#include "zub/itm.h"
#include "zub/jcolor.h"
#include "zub/jgraphics.h"
#include "zub/legacy.h"
#include "zub/linklist.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/remote.h"
#include "zub/retired.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/systemclip.h"
#include "zub/timerthread.h"
#include "zub/typedmess.h"

#include <juce_core/juce_core.h>

#include <cstring>
#include <thread>
#include <utility>
#include <vector>

namespace {

// Binds the receiver that the getters answer to, and keeps the three throttles over each test. The
// base class is set up first and torn down last.
class Zub : public ApplicationTest {
protected:
    void SetUp() override {
        ApplicationTest::SetUp();
        "answers"_sym->thing = answers = receiver_new("answers");
        pollthrottle = sched_getpollthrottle();
        // A value of -1 is refused as a setting, so this call only returns the throttle in force.
        // The same is done for the sysqelem throttle below.
        queuethrottle = sched_setqueuethrottle(-1, nullptr);
        sysqelemthrottle = sysqelem_setthrottle(-1, nullptr);
        heard();
    }
    // The name is unbound before the receiver is freed, so that no later message to answers
    // reaches freed memory.
    void TearDown() override {
        "answers"_sym->thing = nullptr;
        freeobject(answers);
        sched_setpollthrottle(pollthrottle, nullptr);
        sched_setqueuethrottle(queuethrottle, nullptr);
        sysqelem_setthrottle(sysqelemthrottle, nullptr);
        ApplicationTest::TearDown();
    }

    // Static, so that a std::thread can run it as a plain function. The name of the message is the
    // first word of the text, and no answer is asked for.
    static void send(const std::string& message) {
        object_method_parse("zub"_sym->thing, nullptr, message.c_str(), nullptr);
    }

    receiver* answers;
    long pollthrottle, queuethrottle, sysqelemthrottle;
};

} // namespace

// The rows build on each other: a value outside the limits is refused and the getter must still
// give the one set before. So 0.5 and 25 leave the interval at 5, while 20 and 1 are taken. The
// last row of each scheduler setting leaves the value that later tests also go back to.
TEST_F(Zub, TakesSettingsOfTheSchedulerWithinTheirLimits) {
    // Other rows show how values are changed on the way in. A switch set to 7 reads as 1, and the
    // height 65700 comes back as 164, since 65700 - 65536 = 164 is what fits into 16 bits.
    const struct {
        const char* set;
        const char* get;
        const char* answer;
    } cases[] = {
        {"interval 5", "sendinterval", "float 5"},
        {"interval 0.5", "sendinterval", "float 5"},
        {"interval 25", "sendinterval", "float 5"},
        {"interval 20", "sendinterval", "float 20"},
        {"interval 1", "sendinterval", "float 1"},
        {"seteventinterval 5", "geteventinterval", "int 5"},
        {"seteventinterval 0", "geteventinterval", "int 5"},
        {"seteventinterval 2", "geteventinterval", "int 2"},
        {"setslop 30", "getslop", "float 30"},
        {"setslop 0.5", "getslop", "float 30"},
        {"setslop 25", "getslop", "float 25"},
        {"setpollthrottle 17", "getpollthrottle", "int 17"},
        {"setpollthrottle 0", "getpollthrottle", "int 17"},
        {"setpollthrottle 20", "getpollthrottle", "int 20"},
        {"setqueuethrottle 12", "getqueuethrottle", "int 12"},
        {"setqueuethrottle -1", "getqueuethrottle", "int 12"},
        {"setqueuethrottle 10", "getqueuethrottle", "int 10"},
        {"setsysqelemthrottle 900", "getsysqelemthrottle", "int 900"},
        {"setsysqelemthrottle 0", "getsysqelemthrottle", "int 900"},
        {"setsysqelemthrottle 1000", "getsysqelemthrottle", "int 1000"},
        {"refreshrate 50", "getrefreshrate", "float 50"},
        {"refreshrate 0", "getrefreshrate", "float 50"},
        {"refreshrate 30", "getrefreshrate", "float 30"},
        {"enablerefresh 0", "getenablerefresh", "int 0"},
        {"enablerefresh 7", "getenablerefresh", "int 1"},
        {"setmirrortoconsole 0", "getmirrortoconsole", "int 0"},
        {"setmirrortoconsole 7", "getmirrortoconsole", "int 1"},
        {"setdlgtofilepath 0", "getsetdlgtofilepath", "int 0"},
        {"setdlgtofilepath 1", "getsetdlgtofilepath", "int 1"},
        {"autoboxedit 3", "getautoboxedit", "int 1"},
        {"autoboxedit_patching 0", "getautoboxedit_patching", "int 0"},
        {"selecttextonclick_patching 1", "getselecttextonclick_patching", "int 1"},
        {"selecttextonclick_patching 0", "getselecttextonclick_patching", "int 0"},
        {"setdefaultpatcherwidth 100", "getdefaultpatcherwidth", "int 600"},
        {"setdefaultpatcherheight 65700", "getdefaultpatcherheight", "int 164"},
        {"enablepathcache 0", "getenablepathcache", "int 1"},
        {"importfontscale 2", "getimportfontscale", "float 1"},
        {"preempt 3", "checkpreempt", "int 1"},
        {"preempt 0", "checkpreempt", "int 0"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.set);
        send(c.set);
        send(std::string(c.get) + " answers");
        EXPECT_EQ(heard(), std::string("answers: ") + c.answer);
        // Nothing is bound to this name. The question must be dropped without a line in the
        // console, which the check after the loop would show, as it would show a complaint about a
        // refused value.
        send(std::string(c.get) + " nobody");
    }
    EXPECT_EQ(posted(), "");
}

// Locks are counted, and a lock that wants overdrive on wins over one that wants it off. With
// overdrive off before, lock(1) gives 1, lock(0) leaves 1, the first unlock leaves 1 and the
// second returns to 0. As long as a lock is held, the menu command is disabled.
TEST_F(Zub, KeepsOverdriveAsLongAsOneLockWantsIt) {
    void* const zub = "zub"_sym->thing;
    const auto lock = [&](long on) { object_method(zub, "lockoverdrive"_sym, on); };
    const auto unlock = [&] { object_method(zub, "unlockoverdrive"_sym, 0); };
    const auto may_choose = [&] { // in the menu
        return object_method(zub, "updatecommand"_sym, "overdrive"_sym) != nullptr;
    };
    // Starting from both states shows that the last unlock returns to what was there before and
    // not to a fixed value.
    for (long before : {0, 1}) {
        SCOPED_TRACE(before);
        preferences_setlong("overdrive", before);
        lock(1);
        EXPECT_EQ(g_zub_preempt, 1);
        lock(0);
        EXPECT_EQ(g_zub_preempt, 1);
        unlock();
        EXPECT_EQ(g_zub_preempt, 1);
        EXPECT_FALSE(may_choose());
        unlock();
        EXPECT_EQ(g_zub_preempt, before);
        EXPECT_TRUE(may_choose());
        // Must change nothing. If the count fell below zero here, the locks of the next round
        // would no longer add up.
        unlock(); // one too many
        EXPECT_EQ(preferences_getlong("overdrive"), before);
    }
    preferences_setlong("overdrive", 0);
}

// Its window may be open.
TEST_F(Zub, ShowsInThePreferencesWhatMessagesSet) {
    preferences_startup();
    std::string told;
    Listener window([&](symbol* message, void*, void* attribute) {
        // The data of the notification is the attribute itself and may be null, so it is tested
        // before its name is read.
        if (message == "attr_modified"_sym && attribute)
            told += " " + std::string(static_cast<_attr*>(attribute)->name->name) + " ";
    });
    window.attach("zub"_sym->thing);
    const struct {
        const char *message, *back, *row;
    } cases[] = {
        {"interval 5", "interval 1", "setinterval"},
        {"setslop 30", "setslop 25", "setslop"},
        {"refreshrate 50", "refreshrate 30", "refreshrate"},
        {"seteventinterval 5", "seteventinterval 2", "seteventinterval"},
        {"setpollthrottle 17", "setpollthrottle 20", "setpollthrottle"},
        {"setqueuethrottle 12", "setqueuethrottle 10", "setqueuethrottle"},
        {"setsysqelemthrottle 900", "setsysqelemthrottle 1000", "setsysqelemthrottle"},
        {"mixerlatency 45", "mixerlatency 30", "setmixerlatency"},
        {"scrollbarmode 1", "scrollbarmode 2", "setscrollbarmode"},
    };
    // The names are stored with a space on both sides, so the search finds whole names only:
    // scrollbarmode alone would not pass for setscrollbarmode. The old value is sent after the
    // check, and what that reports is cleared at the start of the next round.
    for (const auto& each : cases) {
        told.clear();
        send(each.message);
        EXPECT_NE(told.find(" " + std::string(each.row) + " "), told.npos) << each.message << told;
        send(each.back);
    }
    preferences_shutdown();
}

// Watching messages locks it, and one may quit before that ends.
TEST_F(Zub, SavesTheOverdriveThatTheUserWantsWhileItIsLocked) {
    void* const zub = "zub"_sym->thing;
    preferences_setlong("overdrive", 1);
    object_method(zub, "lockoverdrive"_sym, 0L);
    EXPECT_EQ(g_zub_preempt, 0);
    // Writes the preferences and reads the number back from the file. A missing entry would read
    // as 0 too, so the checks that expect 1 are the ones that prove the entry is there.
    const auto saved = [this] {
        preferences_savenow();
        const juce::var file = juce::JSON::parse(read_settings("zubpreferences.zubpref"));
        return (int)file["preferences"]["overdrive"];
    };
    EXPECT_EQ(saved(), 1);
    // Choices made under the lock are saved at once. The last one is 0, unlike the 1 from before
    // the lock, so the checks after the unlock show that the newest choice is kept.
    for (const long chosen : {0, 1, 0}) {
        preferences_setlong("overdrive", chosen);
        EXPECT_EQ(saved(), chosen);
    }
    object_method(zub, "unlockoverdrive"_sym, 0L);
    EXPECT_EQ(preferences_getlong("overdrive"), 0);
    EXPECT_EQ(saved(), 0);
}

// In overdrive, clocks send from the timer thread. What touches windows waits for the main thread,
// and is dropped here.
TEST_F(Zub, TakesMessagesOnAnyThread) {
    void* const zub = "zub"_sym->thing;
    atom atoms[4];
    atom_setsym(atoms, "foo"_sym);
    atom_setlong(atoms + 1, 1);
    atom_setfloat(atoms + 2, 0.5);
    atom_setsym(atoms + 3, "bar"_sym);
    // The lambda uses the atoms of this function by reference, so it has to be done before the
    // function goes on.
    elsewhere([&] {
        for (const auto& rows :
             {document_commands(), desktop_commands(), menu_commands(), documentation_commands(),
              appearance_commands(), option_commands(), audio_commands(), device_commands(),
              menustate_commands(), pastefrom_commands(), key_commands(), file_commands()})
            for (const command& each : rows) {
                // Commands of these two types cannot be called with typed arguments and no place
                // for an answer.
                if (each.types[0] == ATYPE_CANT || each.types[0] == ATYPE_GIMMEBACK)
                    continue;
                // Each command gets two lists: foo 1 0.5 bar, which begins with a symbol, and 1
                // 0.5 bar, which begins with a number.
                object_method_typed(zub, gensym(each.name), 4, atoms, nullptr);
                object_method_typed(zub, gensym(each.name), 3, atoms + 1, nullptr);
            }
        atom nothing{}; // is what these answer
        for (const char* const name :
             {"extra", "extrapackage", "example", "window", "subwindow", "subwindow2"})
            object_method_typed(zub, gensym(name), 4, atoms, &nothing);
        atom names[2] = {atoms[0], atoms[3]};
        object_method_typed(zub, "printproperty"_sym, 2, names, nullptr); // looks for a plug-in
    });
    // Drops the calls that were put off for the main thread, before something runs them. What was
    // sent and posted until then is thrown away, so that the next test does not find it.
    sched_purgeqelems(zub);
    heard();
    posted();
}

// The scheduler's thread sends it, and the menus follow.
TEST_F(Zub, SwitchesOverdriveForEveryThread) {
    for (const auto& [message, state] : {std::pair("preempt 1", 1), std::pair("overdrive 0", 0)}) {
        SCOPED_TRACE(message);
        std::thread(send, message).join();
        sched_dequeue();
        EXPECT_EQ(g_zub_preempt, state);
    }
}

// Only the last message of the list is unknown. As its complaint is the single line posted, the
// others must have been swallowed in silence.
TEST_F(Zub, IgnoresRetiredMessagesAndReportsUnknownOnes) {
    for (const char* message :
         {"zub a 1 2.5", "db.search", "db.search x", "v2", "stop", "stop 1", "newobj_border 1 2",
          "setzubwindowsize 1 2 3 4", "setencrypt a", "db.reset", "userdb.purge", "exportobjects",
          "exportobjects a", "fontinfomake", "enablefontfallback 0", "vbl.nothing"})
        send(message);
    EXPECT_EQ(posted(), "doesn't understand \"vbl.nothing\"");
    typedmess("vbl"_sym->thing, "start"_sym, 0, nullptr);
    EXPECT_EQ(posted(), "") << "the video library is missing";
    send("debugrepaints 1");
    EXPECT_EQ(posted(), "debugrepaints message is no longer supported!");
    send("setmaxdeferredpaintrects 5");
    EXPECT_EQ(posted(), "deferred paint rectangles: 5");
    send("goto 1 1 1904");
    EXPECT_EQ(posted(), "0");
}

// The first message to the video library loads it. It takes the name over.
TEST_F(Zub, HandsMessagesToTheVideoLibrary) {
    symbol *const library = "vurble"_sym, *const matrix = "vbl.matrix"_sym;
    void* const stub = "vbl"_sym->thing;
    path_setdefault(id(), 0);
    // An empty file of that name lies in the default folder, so that a search for the library
    // finds one. The class itself comes from the registration below.
    write("vbl.matrix.zbo", "");
    // These are static because the constructor has to be a plain function and so cannot capture
    // them.
    static receiver* video;
    static bool binds;
    zubclass* const c = class_new(
        matrix->name,
        (method) + []() -> void* {
            // With binds false the object is made but the name stays free, which plays a library
            // that does not start.
            if (binds)
                "vurble"_sym->thing = video;
            return object_alloc(class_findbyname("box"_sym, "vbl.matrix"_sym));
        },
        nullptr, sizeof(object), nullptr, 0);
    class_register("box"_sym, c);
    video = receiver_new("video");
    binds = false;
    // Sends one word with the number 5 and returns what was posted, then what the receiver heard,
    // with a bar between them if something was posted.
    const auto tell = [&](const char* word) {
        atom five;
        atom_setlong(&five, 5);
        typedmess(stub, gensym(word), 1, &five);
        const std::string said = posted();
        return said + (said.empty() ? "" : "|") + heard();
    };
    // Nothing took the name over, so the message is lost with one complaint. The next start tries
    // again and gets through, so a failed attempt is not final.
    EXPECT_EQ(tell("start"), "vurbledummy: could not initialize Vurble|");
    binds = true;
    EXPECT_EQ(tell("start"), "video: start 5");
    EXPECT_EQ(tell("stop"), "video: stop 5");
    // Now the name leads back to the stub. It must drop the message, as passing it on to itself
    // would never end.
    library->thing = stub;
    EXPECT_EQ(tell("stop"), "");
    freeobject(video);
    path_restoredefault(0);
}

TEST_F(Zub, AsksTheAudioEngine) {
    void* const zub = "zub"_sym->thing;
    void*& engine = "dsp"_sym->thing;
    // The variable is a reference to the slot of the symbol, so the exchange puts the receiver in
    // the place of the engine, and the assignment below brings the engine back.
    void* const before = std::exchange(engine, answers);
    send("dspstatus");
    EXPECT_EQ(heard(), "answers: status");
    engine = before;

    // These two symbols hold functions and not objects. Without them the progress is -1 and the
    // tooltip null; with them the results of the functions are passed through.
    void*& percent = "##setplugpath_vstscan_percent##"_sym->thing;
    void*& text = "##setplugpath_vstscan_progressmsg##"_sym->thing;
    void* const kept[] = {percent, text};
    percent = text = nullptr;
    EXPECT_EQ((long)object_method(zub, "vstscan_getprogress"_sym), -1);
    EXPECT_EQ(object_method(zub, "vstscan_gettooltip"_sym), nullptr);
    // The plus turns the lambda into a function pointer, which the cast to void* needs.
    percent = (void*)+[](long) -> long { return 37; };
    text = (void*)+[](long) { return "looks into two of them"; };
    EXPECT_EQ((long)object_method(zub, "vstscan_getprogress"_sym), 37);
    EXPECT_STREQ((const char*)object_method(zub, "vstscan_gettooltip"_sym),
                 "looks into two of them");
    percent = kept[0];
    text = kept[1];
}

TEST_F(Zub, LearnsTheNumbersOfOldFonts) {
    send("fontinfo 29999 Fraktur");
    // The name was given as Fraktur and is looked up in small letters, so case does not count.
    EXPECT_EQ(fontinfo_getnumber("fraktur"_sym), 29999);
}

TEST_F(Zub, IsToldWhetherTheConsoleOpens) {
    preferences_setchar("zubatstartup", 1);
    // Without a number the option counts as 1.
    send("setoption zubwindowvisible");
    EXPECT_EQ(preferences_getchar("zubatstartup"), 1);
    send("setoption zubwindowvisible 0");
    EXPECT_EQ(preferences_getchar("zubatstartup"), 0);
}

TEST_F(Zub, TakesOptionsByName) {
    // The option says the opposite of the flag: 0 makes the collective exclusive, 1 lifts that.
    send("setoption searchformissingfiles 0");
    EXPECT_TRUE(g_collective_exclusive);
    send("setoption searchformissingfiles 1");
    EXPECT_FALSE(g_collective_exclusive);
    // A number other than 0 and 1 still turns the option on.
    send("setoption noloadbangdisable 2");
    EXPECT_TRUE(noloadbangdisable_get());
    send("setoption noloadbangdisable 0");
    send("setoption overdrive 1");
    EXPECT_EQ(preferences_getlong("overdrive"), 1);
    send("setoption overdrive 0");
    // An option without its number and one with an unknown name pass in silence, as the check at
    // the end shows.
    send("setoption overdrive");
    send("setoption elsewhere 1");
    send("setpbs development");
    EXPECT_EQ(object_method("zub"_sym->thing, "getpbs"_sym), "development"_sym);
    // Only development is known here by its own name. Staging falls back to production, and no
    // complaint is posted.
    send("setpbs staging");
    EXPECT_EQ(object_method("zub"_sym->thing, "getpbs"_sym), "production"_sym);
    EXPECT_EQ(posted(), "");
}

TEST_F(Zub, TellsWhatItKnowsToWhoeverLooksForFaults) {
    // These have no result to compare. The program must simply still run after them.
    for (const char* message : {"debugbreak", "crash", "mempagetest", "notypeinfo 0"})
        send(message);
    // The rows run in order, and the second depends on the first: debug without a number turns off
    // what debug 1 turned on. A symbol with nothing bound to it prints 0 twice, and properties of
    // an unknown box print nothing.
    const struct {
        const char* message;
        const char* lines;
    } cases[] = {
        {"debug 1", "turning on debugging"},
        {"debug", "turning off debugging"},
        {"test2floats 1 2.5", "f1=1.000000, f2=2.500000"},
        {"test5floats 1 2 3 4 5",
         "f1=1.000000, f2=2.000000, f3=3.000000, f4=4.000000, f5=5.000000"},
        {"printsymvalue nobodyisboundtothis", "nobodyisboundtothis value 0 (0)"},
        {"printproperty nobox nothing", ""},
        {"externs", "Installed external objects"},
        {"reportnonfactoryexternals", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.message);
        send(c.message);
        EXPECT_EQ(posted(), c.lines);
    }
    // The folders differ from one machine to the next, so only the titles are looked for. The
    // count of symbols below is treated alike.
    send("paths");
    const std::string paths = posted();
    for (const char* title :
         {"-- search paths:", "-- help paths:", "-- action paths:", "-- current default paths:"})
        EXPECT_NE(paths.find(title), std::string::npos) << title;
    send("size");
    EXPECT_NE(posted().find(" symbols in memory"), std::string::npos);
    send("testschedulepurge");
}

// Twice: the second copy replaces the first.
TEST_F(Zub, GivesHelpersJsonWithoutSecrets) {
    preferences_setlong("eventprobing", 0);
    // A password lies in the settings, so the copied text can be searched for both the key and its
    // value.
    write_settings("zuburlpreferences.json", R"({"password": "opensesame"})");
    // The throttle differs between the rounds, so the second round would fail if the clipboard
    // still held the first text.
    for (const long throttle : {11, 12}) {
        sched_setqueuethrottle(throttle, nullptr);
        send("copysupportinfotoclipboard");
        // The handle starts empty and is filled by systemclip_gettext. The string is made from
        // text and length and holds its own copy, so the handle can be freed before the JSON is
        // parsed.
        const sysmem_handle text = sysmem_newhandle(0);
        long length = 0;
        ASSERT_EQ(systemclip_gettext(&length, text), 0);
        const juce::String json(*text, (size_t)length);
        sysmem_freehandle(text);
        const juce::var info = juce::JSON::parse(json);
        ASSERT_TRUE(info.isObject()) << json;
        EXPECT_EQ((int)info["queuethrottle"], throttle);
        EXPECT_EQ(info["overdrive"].toString(), "off");
        EXPECT_TRUE(info["packages"].isObject());
        EXPECT_FALSE(json.containsIgnoreCase("password") || json.contains("opensesame"));
    }
    EXPECT_TRUE("#zub:supportinfo"_sym->thing);
}

// Some attributes can be set by a message and others only from code. The latency takes 45 from a
// message. The font name answers a message with a complaint and stays as it was, while
// object_attr_setsym does change it.
TEST_F(Zub, LetsMessagesSetOnlyWhatIsForThem) {
    void* const zub = "zub"_sym->thing;
    send("mixerlatency 45");
    EXPECT_EQ(object_attr_getfloat(zub, "mixerlatency"_sym), 45);
    send("mixerlatency 30");
    EXPECT_EQ(posted(), "");
    send("fontpanelfontname Courier");
    EXPECT_NE(posted(), "");
    EXPECT_EQ(object_attr_getsym(zub, "fontpanelfontname"_sym), ""_sym);
    object_attr_setsym(zub, "fontpanelfontname"_sym, "Courier"_sym);
    EXPECT_EQ(object_attr_getsym(zub, "fontpanelfontname"_sym), "Courier"_sym);
}

TEST_F(Zub, LearnsWhatFilesAre) {
    send("fileformat .verse VERS 0 \"A Verse\"");
    EXPECT_EQ(fileformat_suffixtotype(".verse"), filetype("VERS"));
    // Without a type the line teaches nothing: the suffix stays unknown, which gives 0, and no
    // complaint is posted.
    send("fileformat .half");
    EXPECT_EQ(fileformat_suffixtotype(".half"), 0u);
    // Links the name of an object to the file that holds it, so looking up rhyme gives verses.
    send("objectfile rhyme verses");
    char filename[FILE_NAME_SIZE];
    EXPECT_EQ(nametab_filename(filename, "rhyme"_sym), 1);
    EXPECT_STREQ(filename, "verses");
    EXPECT_EQ(posted(), "");
}

// The folder is saved, then changed in memory alone. Reading the preferences anew must bring back
// the saved folder, which proves that it comes from the file and not from memory.
TEST_F(Zub, RemembersTheFoldersOfDialogsForTheNextRun) {
    t_pathid folder = 0;
    fileutils_savedialogpath(filetype("mopn"), id("my songs"), 0);
    fileutils_saveprefs();
    fileutils_savedialogpath(filetype("mopn"), id("other"), 0); // not saved
    fileutils_init();
    EXPECT_EQ(fileutils_getdialogpath(filetype("mopn"), &folder), 0);
    EXPECT_EQ(folder, id("my songs"));
    EXPECT_EQ(posted(), "");
}

// When the system time jumps, waiting clocks and the transport have to move with it. A clock due
// at 1005000 would otherwise fire at once after a jump to 20000000, or wait far too long after one
// to 0.
TEST_F(Zub, KeepsTheDistanceOfClocksWhenItSetsTheTime) {
    systimer_settime(1000000);
    struct clock* const waiting = clock_new(nullptr, (method)nullfn);
    double now = 1000000;
    // Brings the scheduler to the same time as the system timer before the clock is set, so that
    // its 5000 ms count from 1000000.
    sched_takepoll(1, &now);
    clock_fdelay(waiting, 5000);
    itm_initclass();
    itm* const transport = itm_getglobal();
    itm_seek(transport, itm_getticks(transport), 480);
    itm_resume(transport);
    constexpr double minute = 60000; // ticks, too: nearly so
    // One jump goes far ahead and one back to 0. The clock must then be due at 20005000 and at
    // 5000, within a second. The transport must stay near tick 480, where it was started.
    for (const double time : {20000000., 0.}) {
        SCOPED_TRACE(time);
        send("set " + std::to_string((long)time));
        EXPECT_NEAR(waiting->time, time + 5000, 1000);
        EXPECT_NEAR(itm_getticks(transport), 480, minute);
        EXPECT_NEAR(clock_returntime(), time, minute) << "what is set now waits from here";
    }
    // The global transport outlives this test, so it is stopped and put back to 0.
    itm_pause(transport);
    itm_seek(transport, itm_getticks(transport), 0);
    freeobject(waiting);
}

// The poll that runs it goes on with its own time.
TEST_F(Zub, SetsTheTimeBehindTheClockThatAsksForIt) {
    systimer_settime(1000000);
    struct clock* const asks = clock_new(nullptr, (method) + [](void*) { send("set 0"); });
    clock_fdelay(asks, 0);
    // The poll is asked for a moment 1000 ms ahead, so that the clock with no delay is due in it.
    double now = systimer_gettime() + 1000;
    sched_takepoll(1, &now);
    // The clock has fired by now, but the time is still near 1000000. Only running the queue sets
    // it to 0, and 900000 lies between the two.
    EXPECT_GT(systimer_gettime(), 900000);
    sched_dequeue();
    EXPECT_LT(systimer_gettime(), 900000);
    freeobject(asks);
}

// The file of search paths is shared with other running programs, so it is followed through
// loading, saving and single changes. Loading must not rewrite it, and a change must touch its own
// entry and leave those of others alone.
TEST_F(Zub, KeepsTheFoldersThatAreSearched) {
    const auto line = [](int slot, const std::string& name) {
        return "zub setsearchpath " + std::to_string(slot) + " /" + name + " " + name + ";\n";
    };
    // Two folders claim slot 5. Saving keeps the first there and moves the second to the free slot
    // 6, while slot 9 stays although 7 and 8 are empty.
    const std::string written = line(5, "a") + line(5, "b") + line(9, "d"); // by hand
    write_settings("zubsearchpaths.txt", written);
    path_initprefs();
    EXPECT_EQ(read_settings("zubsearchpaths.txt"), written) << "it must stay whole";
    path_saveprefpaths();
    EXPECT_EQ(read_settings("zubsearchpaths.txt"), line(5, "a") + line(6, "b") + line(9, "d"));

    const std::string another =
        line(5, "a") + line(7, "other"); // of a program that ended meanwhile
    write_settings("zubsearchpaths.txt", another);
    // Nothing was changed here since the last save, so what the other program wrote must stay.
    path_saveprefpaths();
    EXPECT_EQ(read_settings("zubsearchpaths.txt"), another);

    // Slots 5 and 7 are taken in the file, and the new folder goes behind the last of them, to 8.
    send("setsearchpath /c c"); // goes to what that program has left, and replaces nothing
    EXPECT_EQ(read_settings("zubsearchpaths.txt"), another + line(8, "c"));
    // With a slot given, the folder in it is replaced: /e takes the place of /a.
    send("setsearchpath 5 /e e");
    EXPECT_EQ(read_settings("zubsearchpaths.txt"), line(5, "e") + line(7, "other") + line(8, "c"));
    send("setsearchpath 7 <none>"); // it is "c" here, and not what the other has in that slot
    EXPECT_EQ(read_settings("zubsearchpaths.txt"), line(5, "e") + line(7, "other"));
}

// The root folder gets a warning at the first start and is still saved with the others. The second
// start reads the same file and must say nothing.
TEST_F(Zub, SaysOnceThatNotAllFoldersCanBeSearched) {
    write_settings("zubsearchpaths.txt", "zub setsearchpath 5 / all;\n");
    path_initprefs();
    EXPECT_NE(posted().find("from root directory /"), std::string::npos);
    path_saveprefpaths();
    EXPECT_NE(read_settings("zubsearchpaths.txt").find(" / all;"), std::string::npos);
    path_initprefs(); // the next start
    EXPECT_EQ(posted(), "");
    // Takes the root folder out again for later tests. It goes from the last slot to the first, so
    // that a removal cannot shift a slot that is still to come. path_getprefstring returns 0 when
    // it finds a folder.
    for (long slot = path_getprefsize(1); slot > 0; --slot)
        if (symbol* folder = nullptr; !path_getprefstring(1, slot, &folder) && folder == "/"_sym)
            send("setsearchpath " + std::to_string(slot) + " <none>");
    path_removenamed(1, "/");
}

// As patchers send them, which expect no answer.
TEST_F(Zub, TakesDocumentationCommandsFromPatchers) {
    for (symbol* each : {"showdoc"_sym, "opendoc"_sym}) {
        // Empties what was posted before, so the line compared is the one for this message alone.
        // Without arguments both names give the same line, which speaks of showdoc.
        posted();
        typedmess("zub"_sym->thing, each, 0, nullptr);
        EXPECT_EQ(posted(), "zub showdoc needs URL/filename and optional style arg");
    }
}

TEST_F(Zub, AnswersQuestionsAndPassesMessagesOn) {
    const std::string version = "answers: int " + std::to_string(zubversion());
    through_initclass();
    through* const bus = through_new("zubtestbus"_sym);
    ASSERT_NE(bus, nullptr);
    // Repeats until through_add returns 0, and only then goes on to use the bus.
    while (through_add(bus, nullptr, answers)) {
    }
    // The words system and runtime put a condition before a message: the rest runs if the
    // condition holds and is dropped in silence if not. So system macintosh getarch answers gives
    // x64, while system windows gives nothing. A condition with no message behind it does nothing.
    const struct {
        const char* message;
        std::string answer;
    } cases[] = {
        {"getversion answers", version},
        {"getruntime answers", "answers: int 1"},
        {"getsystem answers", "answers: macintosh"},
        {"getarch answers", "answers: x64"},
        {"getarch nobody", ""},
        {"system macintosh getarch answers", "answers: x64"},
        {"system windows getarch answers", ""},
        {"system macintosh", ""},
        {"runtime 1 getarch answers", "answers: x64"},
        {"runtime 0 getarch answers", ""},
        {"sendtonamed answers store 1 two", "answers: store 1 two"},
        {"sendtonamed nobody store 1", ""},
        {"handleremotesend zubtestbus store 5", "answers: store 5"},
        {"handleremotesend answers store 5", ""}, // that is no bus
    };
    for (const auto& c : cases) {
        send(c.message);
        EXPECT_EQ(heard(), c.answer) << c.message;
    }
    // The receiver is freed when the test is torn down, so it has to leave the bus before that.
    through_rm(bus, nullptr, answers);
    through_detach(bus);
    EXPECT_STREQ((char*)object_method("zub"_sym->thing, "getpattr_separator"_sym), "::");
}

// An attribute is sent as its name and value, here mixerlatency 45, and an unknown one sends
// nothing. Engines that are installed have to turn up among the values that their preference
// offers.
TEST_F(Zub, TellsItsAttributesAndTakesEngines) {
    send("mixerlatency 45");
    send("sendattr mixerlatency answers");
    EXPECT_EQ(heard(), "answers: mixerlatency 45");
    send("mixerlatency 30");
    send("sendattr nothingofthekind answers");
    EXPECT_EQ(heard(), "");

    // Reads the list of values that belongs to the attribute itself. The call allocates the atoms,
    // so they are described first and then freed here.
    const auto engines = [](symbol* preference) {
        long count = 0;
        atom* names = nullptr;
        object_attr_attr_getvalueof("zub"_sym->thing, preference, "enumvals"_sym, &count, &names);
        const std::string all = describe(count, names);
        sysmem_freeptr(names);
        return all;
    };
    const std::string gl = engines("glengine"_sym), video = engines("videoengine"_sym);
    // Only one name may be added to the list of GL engines: testgl is installed twice but must
    // appear once, and other is meant for Windows. An engine without a system counts for this one.
    for (const char* const message :
         {"installglengine testgl mac", "installglengine testgl", "installglengine other windows",
          "installvideoengine testfilm"})
        send(message);
    EXPECT_EQ(engines("glengine"_sym), gl + " stestgl");
    EXPECT_EQ(engines("videoengine"_sym), video + " stestfilm");
    // Kept as a string of its own and put back at the end, as the test selects an engine that does
    // not exist.
    const std::string before = preferences_getsym("glengine")->name;
    send("glengine testgl");
    send("getglengine answers");
    EXPECT_EQ(heard(), "answers: testgl");
    preferences_setsym("glengine", gensym(before.c_str()));
}

// The palette of boxes, the interface, and what new patchers begin with.
TEST_F(Zub, ChangesColoursAndKeepsThemInAFile) {
    uint16_t before[3]{};
    palette_getcolor(nullptr, 5, before);
    // Slot 5 takes the colour. Slot 16 is out of range, so neither setting nor asking has an
    // effect, and just one answer is heard.
    for (const char* const message : {"boxcolor 5 255 128 1 0", "boxcolor 16 9 9 9 0",
                                      "getboxcolor 5 answers", "getboxcolor 16 answers"})
        send(message);
    EXPECT_EQ(heard(), "answers: list 255 128 1");
    boxcolor_setcolor(5, before, 0);
    posted();

    jcolor_initclass();
    if (!class_findbyname("nobox"_sym, "jpatcher"_sym))
        jpatcher_initclass();
    _dictionary* const theme = dictionary_new(); // the first one, to whose colours one comes back
    style_defaultcolors_fromdictionary(theme);
    object_free(theme);
    const _jrgba black{0, 0, 0, 1};
    jcolor_new("testlamp"_sym, &black, nullptr, JCOLOR_SINGLE, nullptr, nullptr);
    // Puts the lamp and the default colour of elements into one string, so a single comparison
    // covers both. The atoms are described before the dictionary they came from is freed.
    const auto colors = [] {
        _jrgba lamp{};
        jcolor_getcolor("testlamp"_sym, &lamp, nullptr);
        _dictionary* const d = dictionary_new();
        style_defaultcolors_appendtodictionary(d);
        long count = 0;
        atom* atoms = nullptr;
        dictionary_getatoms(d, "elementcolor"_sym, &count, &atoms);
        atom shown[4];
        jrgba_to_atoms(&lamp, shown);
        const std::string all = describe(4, shown) + ", " + describe(count, atoms);
        object_free(d);
        return all;
    };
    const std::string first = colors();
    send("setcolor testlamp 0.25 0.5 0.75 1.");
    // With three numbers the message is ignored. The lamp stays at the colour of the line before
    // and does not turn white.
    send("setcolor testlamp 1. 1. 1."); // too few
    send("setdefaultstylecolor elementcolor 0.5 0.25 0. 1.");
    const std::string changed = "f0.25 f0.5 f0.75 f1, f0.5 f0.25 f0 f1";
    EXPECT_EQ(colors(), changed);
    std::filesystem::create_directories(folder / "themes");
    send("savetheme \"" + (folder / "themes/mine.zubtheme").string() + "\"");
    EXPECT_EQ(listing("themes"), "mine.zubtheme");

    // Both colours are moved away from the saved theme, back to what they were at first. The check
    // after loading can then only succeed if the file brings them back.
    send("setcolor testlamp 0. 0. 0. 1.");
    send("resetdefaultstyle");
    EXPECT_EQ(colors(), first);
    static t_pathid package; // that brings the theme
    package = id();
    // Puts a function in the place of the one that lists the folders of packages. It names the
    // folder of this test for interfaces and gives an empty list for other names. Being a plain
    // function, it reads the folder from a static variable.
    const auto usual =
        std::exchange(g_upcalls.packages_createsubpathlist, [](const char* name, long) {
            _linklist* const folders = linklist_new();
            // The entries are numbers cast to pointers, so the list must treat them as plain data
            // and not as objects.
            linklist_flags(folders, KFLAG_DATA);
            if (!strcmp(name, "interfaces"))
                linklist_append(folders, (void*)(intptr_t)package);
            return folders;
        });
    send("loadtheme mine.zubtheme");
    // Put back as soon as the theme is loaded, before the checks, so that later code gets the real
    // packages again.
    g_upcalls.packages_createsubpathlist = usual;
    EXPECT_EQ(colors(), changed);
    send("setcolor testlamp 0. 0. 0. 1.");
    send("resetdefaultstyle");
    // Runs what the changes of colour have put off, so that it does not reach into the next test.
    sched_dequeue();
    posted();
}

// Single keys of the patcher editor.
TEST_F(Zub, LearnsKeysAndWhatTheyAreFor) {
    // Asks with a context and a key and returns the atom that comes back. It stays empty if the
    // call writes nothing.
    const auto ask = [](const char* question, const char* context, const char* key) {
        atom asked[] = {symbol_atom(context), symbol_atom(key)}, answer{};
        object_method_typed("zub"_sym->thing, gensym(question), 2, asked, &answer);
        return answer;
    };
    send("definecommand q testcontext insertobj zubtestlamp 3");
    send("definecommandinstructions testcontext q \"Makes a lamp\"");
    // This key has instructions but no command, so at the end of the test both questions about it
    // must find nothing.
    send("definecommandinstructions testcontext w \"Nothing\"");
    const atom record = ask("lookupcommand", "testcontext", "q");
    long count = 0;
    atom* atoms = nullptr;
    // The stored record keeps the command and its arguments in order after two numbers: insertobj,
    // the name of the box, and the 3.
    atomarray_getatoms((_atomarray*)atom_getobj(&record), &count, &atoms);
    EXPECT_EQ(describe(count, atoms), "l2 l0 sinsertobj szubtestlamp l3");
    // The way back, from the box to the key that makes it. A box without a key gives null.
    EXPECT_EQ(interface_lookupinsertobj("zubtestlamp"_sym), "q"_sym);
    EXPECT_EQ(interface_lookupinsertobj("zubtestlight"_sym), nullptr);
    // Keys work where the box is known that they make, others as they are needed.
    const struct {
        const char *command, *where;
        long works;
    } keys[] = {
        {"insertobj zubtestlamp", "nobox", 0},
        {"insertobj zubtestlamp", "box", 1},
        {"insertobj hashtab", "nobox", 1},
        {"insertobj", "nobox", 0},
        {"zoomkey 1", "nobox", 1},
        {"keycommandmenu", "nobox", 1},
        {"anotherkey hashtab", "nobox", 0},
    };
    // The same key is defined anew in each round, and the latest definition must count. The lamp
    // works in box alone, hashtab already in nobox, and insertobj without a name nowhere. An
    // unknown command stays off even with the name of a known box.
    for (const auto& each : keys) {
        send(std::string("definecommand k testcontext ") + each.command);
        const atom made = ask("lookupcommand", "testcontext", "k");
        EXPECT_EQ(interface_keycommand_enabled(atom_getobj(&made), gensym(each.where)), each.works)
            << each.command << " in " << each.where;
    }
    // Defining the other key seven times has left the instructions for q as they were.
    const atom told = ask("lookupcommandinstructions", "testcontext", "q");
    EXPECT_STREQ(atom_getsym(&told)->name, "Makes a lamp");
    for (const char* const question : {"lookupcommand", "lookupcommandinstructions"}) {
        const atom none = ask(question, "testcontext", "w");
        EXPECT_EQ(atom_getsym(&none), ""_sym) << question;
    }
}

// The first word after definejargon is the term, and the rest explains it. A term without an
// explanation shows nothing, the word clear takes the shown one away, and after killjargon the
// known term is unknown again.
TEST_F(Zub, ExplainsWords) {
    send("definejargon cord what leads from one box to the next");
    send("jargon box"); // nobody has said what that is
    EXPECT_TRUE(jclue_isclear());
    send("jargon cord");
    EXPECT_FALSE(jclue_isclear());
    send("jargon clear");
    EXPECT_TRUE(jclue_isclear());
    send("killjargon");
    send("jargon cord");
    EXPECT_TRUE(jclue_isclear());
}

// One server serves the whole program. A second start, even on another port, must keep the first
// one, and a second stop must do no harm.
TEST_F(Zub, StartsOneServerForOtherPrograms) {
    const OwnPorts ports, others;
    const auto start = [&](long port) { send("startzubserver " + std::to_string(port)); };
    // The address for others names the port after the one given: a start on 7400 would be reached
    // at 7401.
    const std::string peer = "zubremote://127.0.0.1:" + std::to_string(ports.first + 1);
    start(ports.first);
    void* const server = "s_zubserver_instance"_sym->thing;
    ASSERT_NE(server, nullptr);
    EXPECT_EQ(zubserver_getremoteurl()->name, peer);
    start(others.first);
    // The same object is still bound and its address still has the first port, so the second start
    // was ignored and did not replace the server.
    EXPECT_EQ("s_zubserver_instance"_sym->thing, server);
    EXPECT_EQ(zubserver_getremoteurl()->name, peer);
    send("stopzubserver");
    EXPECT_EQ("s_zubserver_instance"_sym->thing, nullptr);
    EXPECT_EQ(zubserver_getremoteurl(), nullptr);
    send("stopzubserver");
}

TEST_F(Zub, WarnsOfDocumentsThatANewerVersionWrote) {
    void* const zub = "zub"_sym->thing;
    // The version packs three numbers into four bits each, so 0x912 would mean 9.1.2. The first of
    // them decides about the warning.
    const long version = zubversion(), own = version >> 8 & 15;
    // The highest possible numbers behind the same main version give no warning, so only the main
    // version is compared. The values are written as long because object_method takes them without
    // converting them.
    object_method(zub, "checkpatcherversion"_sym, own, 15L, 15L);
    EXPECT_EQ(posted(), "");
    // The next main version is enough for the warning, even with zeros behind it. The text names
    // the version of the document first and then the three numbers of the running program.
    object_method(zub, "checkpatcherversion"_sym, own + 1, 0L, 0L);
    EXPECT_EQ(posted(),
              "You are opening a patcher or device created with Zub " + std::to_string(own + 1) +
                  " in an older\nversion of the software (" + std::to_string(own) + "." +
                  std::to_string(version >> 4 & 15) + "." + std::to_string(version & 15) +
                  "). It's possible that everything\nwill work just fine, but please be aware that "
                  "some functionality\nmay not be backward-compatible. The newest version of the "
                  "software\ncomes from where you got this one.");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
