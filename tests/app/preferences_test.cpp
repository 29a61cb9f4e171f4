// Preferences: declared, changed, saved and read again, also when the disk or the file fails.
#include "app/settings/preferences.h"
#include "files/paths/writingthread.h"
#include "files/userfolders/preferencefolder.h"
#include "kernel/object/symbol_literal.h"
#include "packages/packagelist.h"
#include "tests/app/support/application.h"
#include "tests/support/atoms.h"
#include "tests/support/failing.h"
#include "tests/support/kept.h"
#include "ui/colour/swatches.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jcolor.h"
#include "zub/jgraphics.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <nlohmann/json.hpp>

#include <csignal>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// Some tests below have a local of the same name, which hides this one.
constexpr char file[] = "zubpreferences.zubpref";

// Filled by the client that SetUp registers, in the order of the events: 1 comes with the start, 2
// when the queue has run after a burst of changes.
std::vector<long> s_events;

// A test finds the preferences declared but not started. It calls preferences_startup itself, so
// that it can lay a file there first. TearDown shuts the preferences down while the application of
// the base class still stands.
class Preferences : public ApplicationTest {
protected:
    void SetUp() override {
        ApplicationTest::SetUp();
        // The static makes this happen once in a process. No client is ever removed here, so
        // registering one for every test would record an event several times.
        static const bool listening = [] {
            preferences_addclient([](long event, t_pathid) { s_events.push_back(event); });
            return true;
        }();
        (void)listening;
        preferences_defaults();
        // Comes after the defaults are declared, so that events from that don't reach the test.
        s_events.clear();
    }
    void TearDown() override {
        preferences_shutdown();
        ApplicationTest::TearDown();
    }

    // The text that describe makes has a letter for the type before the value: "l350" is a long,
    // "f75" a float, "savf" the symbol avf, and "s" alone an empty symbol. The atoms are allocated
    // for the caller, who frees them.
    static std::string value(const char* name) {
        long count = 0;
        atom* atoms = nullptr;
        preferences_getatoms(name, &count, &atoms);
        const std::string text = describe(count, atoms);
        sysmem_freeptr(atoms);
        return text;
    }
    // Like value, but for something that is said about the preference, such as its "label" or
    // "style", not for what it is set to.
    static std::string described(const char* name, const char* key) {
        long count = 0;
        atom* atoms = nullptr;
        class_attr_attr_getvalueof(preferences_class(), gensym(name), gensym(key), &count, &atoms);
        const std::string text = describe(count, atoms);
        sysmem_freeptr(atoms);
        return text;
    }
};

// Counts over the whole process, as nothing sets it back. The test that expects 1 must therefore
// be the first that uses setter.
long s_setcalls;
std::string s_setvalue;
long setter(void*, void*, long count, atom* atoms) {
    ++s_setcalls;
    s_setvalue = describe(count, atoms);
    return 0;
}

} // namespace

TEST_F(Preferences, StartWithDefaultsAndWriteABurstOfChangesOnce) {
    // Set before the start, and there is no file: the start must bring back the default of 350.
    preferences_setlong("wiggletime", 1);
    preferences_startup();
    EXPECT_EQ(s_events, std::vector<long>{1});
    EXPECT_EQ(value("wiggletime"), "l350");
    EXPECT_EQ(value("wheelzoomfactor"), "f75");
    EXPECT_EQ(value("defaultcachesize"), "f0.5");
    EXPECT_EQ(value("videoengine"), "savf");
    EXPECT_EQ(value("defaultglcontext"), "s");
    // Starting alone writes nothing. The file comes only with the first change.
    EXPECT_EQ(read_settings(file), "(none)");

    // Three changes before the queue runs must give one event and one file. That file has the
    // defaults in it too, for example the 72 of export_dpi, which nobody changed.
    preferences_setlong("wiggletime", 100);
    preferences_setlong("segpatchcords", 1);
    preferences_setsym("n4z_debug_log_name", gensym("a b"));
    sched_dequeue();
    EXPECT_EQ(s_events, (std::vector<long>{1, 2}));
    const std::string saved = read_settings(file);
    for (const char* entry : {"\"wiggletime\" : 100", "\"segpatchcords\" : 1",
                              "\"n4z_debug_log_name\" : \"a b\"", "\"export_dpi\" : 72"})
        EXPECT_NE(saved.find(entry), std::string::npos) << entry << " in " << saved;
    // What is written to vstscan starts a scan, so it must not be stored and come back with the
    // next start.
    EXPECT_EQ(saved.find("vstscan\""), std::string::npos);
    preferences_setlong("segpatchcords", 0);
}

TEST_F(Preferences, KeepWhatAnotherProgramChangedMeanwhile) {
    preferences_startup();
    // Takes the place of another program that saves while this one runs. Saving must merge into
    // the file: 10 stays although this process still holds the default of 75 for wheelzoomfactor,
    // and only wiggletime, which was changed here, is replaced.
    write_settings(file, R"({"preferences": {"wheelzoomfactor": 10, "theirs": 1}})");
    preferences_setlong("wiggletime", 100);
    sched_dequeue();
    preferences_shutdown();
    const std::string saved = read_settings(file);
    for (const char* entry : {"\"wheelzoomfactor\" : 10", "\"theirs\" : 1", "\"wiggletime\" : 100"})
        EXPECT_NE(saved.find(entry), std::string::npos) << entry << " in " << saved;
}

// An entry that nobody has declared keeps its value through start, save and shutdown, and is
// handed over when a declaration comes. An exception is politeautocompletion, which the next save
// drops.
TEST_F(Preferences, KeepWhatNobodyDeclaresUntilSomebodyDoes) {
    write_settings(file, R"({"preferences": {
        "wiggletime": 20, "politeautocompletion": 1, "mystery": [1, "two words", 3.5],
        "fromthefuture": 17, "plain": "x" }})");
    preferences_startup();
    EXPECT_EQ(value("wiggletime"), "l20");
    EXPECT_EQ(value("export_dpi"), "l72");
    atom stored;
    EXPECT_EQ(preferences_getatomforkey("fromthefuture"_sym, &stored), 0);
    EXPECT_EQ(describe(1, &stored), "l17");

    preferences_savenow();
    const std::string before = value("mystery");
    preferences_shutdown();
    // After the shutdown the kept values are gone from memory. They come back only from the file.
    EXPECT_EQ(preferences_getatomforkey("fromthefuture"_sym, &stored), -1);
    EXPECT_EQ(read_settings(file).find("politeautocompletion"), std::string::npos);
    // Set while the preferences are shut down, so it must not count: the next start reads the old
    // three values from the file.
    preferences_setlong("mystery", 0);
    preferences_startup();
    EXPECT_EQ(value("mystery"), before);
    EXPECT_EQ(before, "l1 stwo words f3.5");

    // The value from the file has waited for this declaration. The setter must run once during it,
    // with 17, and again for later changes.
    void* attribute = preferences_define("fromthefuture", "long", "Future Things", nullptr,
                                         "Interface", 0, nullptr, (method)setter, 0);
    EXPECT_EQ(s_setcalls, 1);
    EXPECT_EQ(s_setvalue, "l17");
    EXPECT_EQ(object_attr_getlong(attribute, "invisible"_sym), 0);
    EXPECT_EQ(described("fromthefuture", "label"), "s\"Future Things\"");
    preferences_setlong("fromthefuture", 5);
    EXPECT_EQ(s_setvalue, "l5");
    preferences_define("plain", "symbol", "Plain", nullptr, nullptr, 0, nullptr, nullptr,
                       PREFERENCE_INVISIBLE);
    EXPECT_EQ(described("plain", "label"), "sPlain");
    EXPECT_EQ(described("plain", "invisible"), "l1");
    EXPECT_EQ(value("plain"), "sx");
}

// Two places can hold the proxy, and proxyurl.pref wins over the preferences file. The preference
// zuburlproxyname has its text as it stands, with the line end; zuburlproxy gets it without.
TEST_F(Preferences, KeepTheProxyInAFileThatPeopleMayWrite) {
    write_settings("proxyurl.pref", "http://byhand:1\n");
    preferences_startup(); // for the first time
    EXPECT_EQ(value("zuburlproxy"), "shttp://byhand:1");
    preferences_shutdown();
    // The attribute belongs to an object that outlives the shutdown. Emptied here, it can have the
    // address again only from the next start.
    object_attr_setsym("zub"_sym->thing, "zuburlproxy"_sym, ""_sym);

    write_settings(file, R"({"preferences": {"zuburlproxyname": "http://older:1"}})");
    preferences_startup();
    EXPECT_EQ(value("zuburlproxyname"), "shttp://byhand:1\n");
    EXPECT_EQ(value("zuburlproxy"), "shttp://byhand:1");

    preferences_setsym("zuburlproxyname", gensym("http://chosen:2"));
    EXPECT_EQ(value("zuburlproxyname"), "shttp://chosen:2");
    EXPECT_EQ(value("zuburlproxy"), "shttp://chosen:2");
    // An empty name takes the file away as well, otherwise the old proxy would be back at the next
    // start.
    preferences_setsym("zuburlproxyname", ""_sym);
    EXPECT_EQ(value("zuburlproxyname"), "s");
    EXPECT_EQ(read_settings("proxyurl.pref"), "(none)");
}

TEST_F(Preferences, LetTheUserChooseATheme) {
    // The themes differ in a single colour. Its parts go from 0 to 255 in the file and from 0 to 1
    // in memory, so 255 is read as 1 and 51 as 51 / 255 = 0.2.
    for (const auto& [name, blue] : {std::pair{"default", "255"}, std::pair{"dusk", "51"}})
        write(std::string("themes/") + name + ".zubtheme",
              std::string(R"({"styledefaults": {}, "colors": [{"id": "sky", "oncolor": [0, 0, )") +
                  blue + "]}]}");
    jcolor_initthemes(id());
    const auto sky = [] {
        _jrgba color{};
        jcolor_getcolor("sky"_sym, &color, nullptr);
        return color.blue;
    };
    EXPECT_EQ(sky(), 1);
    preferences_setsym("colortheme", "dusk"_sym);
    EXPECT_EQ(sky(), 0.2);
    // Another one was loaded by a message: then the chosen one can be chosen again.
    jcolor_loadtheme("default.zubtheme", id("themes"), 0);
    // The preference already says "dusk" here, so setting it must load the theme even though the
    // value doesn't change.
    preferences_setsym("colortheme", "dusk"_sym);
    EXPECT_EQ(sky(), 0.2);
    EXPECT_EQ(value("colortheme"), "sdusk");
}

TEST_F(Preferences, GiveARestoredOptionToTheByteThatIsDeclaredLater) {
    write_settings(file, R"({"preferences": {"late_option": 1}})");
    preferences_startup();
    // Static, because the preference keeps the address of the byte after this test has ended.
    static int8_t option = 0;
    static long notified = 0;
    preferences_defineoption(
        "late_option", "Late", nullptr, &option, (method) + [](void*, long on) { notified += on; },
        0);
    // Declaring the option must write the restored 1 into the byte and notify once, though nobody
    // has set anything since the start.
    EXPECT_EQ(option, 1);
    EXPECT_EQ(notified, 1);
    preferences_setlong("late_option", 0);
    EXPECT_EQ(option, 0);
    // Written past the preference. Asking for the value must look at the byte itself and not at a
    // copy from the last change.
    option = 1;
    EXPECT_EQ(value("late_option"), "l1");
}

TEST_F(Preferences, KeepTheLastOfManySavesInARowAndTellWhatFails) {
    preferences_startup();
    // Every turn starts a save while an earlier one may still be under way. They must reach the
    // disk in order, so that 50 is what stays.
    for (long i = 1; i <= 50; ++i) {
        preferences_setlong("wiggletime", i);
        sched_dequeue();
    }
    const std::string saved = read_settings(file);
    EXPECT_NE(saved.find("\"wiggletime\" : 50,"), std::string::npos) << saved;

    t_pathid settings = 0;
    char path[PATH_NAME_SIZE];
    preferences_path(nullptr, 0, &settings);
    path_toabsolutesystempath(settings, file, path);
    // Now the file can't be written. The old content has to remain whole, and the failure has to
    // be posted with the name of the file.
    std::filesystem::permissions(path, std::filesystem::perms::owner_read);
    preferences_setlong("wiggletime", 51);
    sched_dequeue();
    EXPECT_EQ(read_settings(file), saved);
    EXPECT_NE(posted().find(std::string("writing ") + file), std::string::npos);
}

TEST_F(Preferences, FallBackToDefaultsWhenTheFileIsBroken) {
    // Some of these are no JSON, others are valid but have no dictionary called "preferences".
    // Both kinds count as broken.
    for (const char* text : {"", "{", "[1, 2]", R"({"preferences": 5})", R"({"other": {}})"}) {
        SCOPED_TRACE(text);
        write_settings(file, text);
        // Gives the preference another value than the default, so that 350 can come only from the
        // start below and not from the round before.
        preferences_setlong("wiggletime", 1);
        preferences_startup();
        EXPECT_EQ(value("wiggletime"), "l350");
        EXPECT_EQ(posted().find(std::string("can't read \"") + file + "\": "), 0u);
        preferences_shutdown();
        // The text is set aside under another name, where the next save doesn't replace it. An
        // empty file has nothing to mend, so nothing is asked of it.
        if (*text) { // somebody may still mend it
            EXPECT_EQ(read_settings((std::string(file) + ".damaged").c_str()), text);
        }
    }
}

TEST_F(Preferences, SurviveAFullDisk) {
    preferences_startup();
    preferences_setlong("wiggletime", 77);
    preferences_savenow();
    const std::string old = read_settings(file);
    preferences_setlong("wiggletime", 78);
    // Throws away what was posted so far, so that the first round below sees only its own
    // messages.
    posted();
    const std::string failure = std::string("error -34 writing ") + file + ": the disk is full";
    long failures = 0;
    for_each_full_disk([&](const FullDisk& full) {
        preferences_savenow(); // others keep something beside it, and may fail as well
        const bool failed = posted().find(failure) != std::string::npos;
        // All or nothing: the file is the old one exactly when the failure was posted. Once a save
        // gets through, old and new differ by 77 and 78.
        EXPECT_EQ(read_settings(file) == old, failed);
        EXPECT_FALSE(failed && !full.happened());
        failures += failed;
    });
    // Without this the test would also pass if no round had hit the preferences file at all.
    EXPECT_GT(failures, 0);
    EXPECT_NE(read_settings(file).find("78"), std::string::npos);
}

// The child saves without end and is killed at some point, perhaps in the middle of writing.
// Whatever it was doing, the file must then be complete and readable.
TEST_F(Preferences, SurviveTheEndOfTheProcessAtAnyMoment) {
    preferences_startup();
    for (int i = 1; i <= 20; ++i) {
        int ready[2];
        ASSERT_EQ(pipe(ready), 0);
        const pid_t child = fork();
        if (!child) {
            preferences_savenow();
            // Tells the parent that one save is finished. Killed before that, the child might
            // leave no file, and this would say nothing about interrupted saves. The loop has no
            // end, so the child never gets to the code of the parent.
            [[maybe_unused]] const ssize_t told = ::write(ready[1], "", 1);
            for (long n = 0;; ++n) {
                preferences_setlong("wiggletime", n);
                preferences_savenow();
            }
        }
        char byte;
        ASSERT_EQ(::read(ready[0], &byte, 1), 1);
        // From 137 to 2740 microseconds, so that the signal falls into different phases of a save.
        usleep(i * 137);
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
        close(ready[0]);
        close(ready[1]);
        _dictionary* saved = nullptr;
        EXPECT_EQ(preferences_readdictionary(file, &saved), 0);
        ASSERT_NE(saved, nullptr);
        EXPECT_TRUE(dictionary_entryisdictionary(saved, "preferences"_sym));
        object_free(saved);
    }
}

TEST_F(Preferences, BindOptionsToBytes) {
    // The neighbours are 1 so that a read wider than one byte gives a wrong number: only a read of
    // the single byte makes -3.
    alignas(8) static int8_t bytes[8] = {-3, 1, 1, 1, 1, 1, 1, 1}; // others lie beside it
    int8_t& option = bytes[0];
    static std::vector<long> notified;
    preferences_defineoption(
        "test_option", "Test", nullptr, &option,
        (method) + [](void*, long on) { notified.push_back(on); }, 0);
    EXPECT_EQ(value("test_option"), "l-3");
    EXPECT_EQ(preferences_getlong("test_option"), -3);
    // More than a byte can hold: of 0x1fe the low byte 0xfe stays, which is -2 when signed.
    // Whoever is notified gets this -2 and not 510.
    preferences_setlong("test_option", 0x1fe);
    EXPECT_EQ(option, -2);
    EXPECT_EQ(notified, std::vector<long>{-2});
    EXPECT_EQ(described("test_option", "style"), "sonoff");
    EXPECT_EQ(preferences_getlong("no_such_preference"), 0);
    for (const long small : {0, 5, -2}) {
        preferences_setchar("test_option", small);
        EXPECT_EQ(option, small);
        EXPECT_EQ(preferences_getchar("test_option"), small);
    }
}

TEST_F(Preferences, SaveAnyObjectAllOrOnlyWhatDiffers) {
    // Static, since a class is registered once in a process. The defaults are 5, 1 and 7, and only
    // "changed" has the "save" attribute.
    static zubclass* c = [] {
        zubclass* made = class_new("saved", nullptr, nullptr, sizeof(object), nullptr, 0);
        class_addattr_parse(made, "usual", "long"_sym, 0, "5");
        class_addattr_parse(made, "longer", "long"_sym, 0, "1");
        class_addattr_parse(made, "changed", "long"_sym, 0, "7");
        class_attr_addattr_parse(made, "changed", "save", "long"_sym, 0, "1");
        class_register("nobox"_sym, made);
        return made;
    }();
    // Holds the defaults with which values are compared when only differences are to be saved.
    _dictionary* prototype = dictionary_prototypefromclass(c);
    ASSERT_NE(prototype, nullptr);
    dictionary_appendlong(prototype, "usual"_sym, 5);
    dictionary_appendlong(prototype, "longer"_sym, 1);
    dictionary_appendlong(prototype, "changed"_sym, 7);
    void* x = object_alloc(c);
    // The first value equals the default of 1, so "longer" differs only by having two of them. A
    // comparison that stops at the end of the default would miss it.
    atom two[] = {long_atom(1), long_atom(2)};
    object_attr_setvalueof(x, "longer"_sym, 2, two);
    object_attr_setlong(x, "changed"_sym, 8);

    // Without flags only what has the "save" attribute is written. SAVE_ALL adds the others, and
    // SAVE_DIFFERENT then leaves out "usual", whose value is still the default of 5.
    const struct {
        long flags;
        const char* keys;
    } cases[] = {
        {0, "changed"},
        {PREFERENCES_SAVE_ALL, "changed longer usual"},
        {PREFERENCES_SAVE_ALL | PREFERENCES_SAVE_DIFFERENT, "changed longer"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.flags);
        preferences_savefile(x, "defaults"_sym, "some.json", id(), each.flags);
        _dictionary *file, *values;
        ASSERT_EQ(preferences_restore(x, "some.json", "defaults"_sym, id(), &file, &values), 0);
        long count = 0;
        symbol** keys = nullptr;
        dictionary_getkeys_ordered(values, &count, &keys);
        std::string names;
        for (long i = 0; i < count; ++i)
            names += (i ? " " : "") + std::string(keys[i]->name);
        EXPECT_EQ(names, each.keys);
        dictionary_freekeys(values, count, keys);
        // Freeing the file is enough, for the values are a dictionary inside it. They must not be
        // used after this.
        object_free(file);
        sysmem_handle text = nullptr; // the same, for those who keep it elsewhere
        ASSERT_EQ(preferences_savetohandle(x, "defaults"_sym, &text, each.flags), 0);
        EXPECT_EQ(nlohmann::json::parse(*text), nlohmann::json::parse(read("some.json")));
        sysmem_freehandle(text);
    }
    preferences_savesoon(x, "defaults"_sym, "later.json", id(), 0);
    // The writing thread does this save, so the file can be read only after it has finished.
    writing_finish();
    EXPECT_EQ(nlohmann::json::parse(read("later.json"))["defaults"]["changed"], 8);
    EXPECT_FALSE(keeps_something([x] {
        sysmem_handle text = nullptr;
        preferences_savetohandle(x, "defaults"_sym, &text, PREFERENCES_SAVE_ALL);
        sysmem_freehandle(text);
    }));
    write("newer.json", R"({"defaults": {"changed": 9, "unheard": [1, 2]}})");
    _dictionary *file, *values;
    // The class has no attribute "unheard", yet the object must have it afterwards. The two texts
    // are joined without a blank: "l9" and "l1 l2".
    ASSERT_EQ(preferences_restore(x, "newer.json", "defaults"_sym, id(), &file, &values), 0);
    object_free(file);
    EXPECT_EQ(describe(x, "changed") + describe(x, "unheard"), "l9l1 l2"); // kept, too
    object_free(x);
}

// Tracing locks it for a while, and the program may end meanwhile.
TEST_F(Preferences, SaveOverdriveAsTheUserChoseIt) {
    preferences_startup();
    // Saves and reads the entry back from the file, so that it shows what the next start would
    // find.
    const auto saved = [this] {
        preferences_savenow();
        return nlohmann::json::parse(read_settings(file))["preferences"]["overdrive"].get<long>();
    };
    EXPECT_EQ(saved(), 0);
    // Holds the user's choice while overdrive is locked, and is saved in place of the present
    // state. With -1 nothing is held, and the present state is saved again, which is 0 here.
    g_zub_savepreempt = 1;
    EXPECT_EQ(saved(), 1);
    g_zub_savepreempt = -1;
    EXPECT_EQ(saved(), 0);
}

TEST_F(Preferences, GiveBackWhatTheyTook) {
    preferences_startup();
    preferences_savenow();
    EXPECT_FALSE(keeps_something([] {
        preferences_define("given_back", "long", "Given", nullptr, "Interface", 0, nullptr,
                           (method)setter, 0);
    }));
    EXPECT_FALSE(keeps_something([] {
        atom stored;
        preferences_getstored("wiggletime"_sym, &stored);
    }));
}

TEST_F(Preferences, ReadAndWriteTheSettingsTheyBelongTo) {
    write("folder/inside", "");
    write("tools/scribe.sh", "#!/bin/sh\n"); // its name alone wouldn't start it
    const std::string tool = folder / "tools/scribe.sh", kept = "s" + tool;
    std::filesystem::permissions(tool, std::filesystem::perms::owner_all);
    const std::string file = folder / "folder/inside", logs = folder / "folder", shown = "s" + logs,
                      projects = "sRoot:" + logs + "/Projects",
                      devices = "sRoot:" + logs + "/Zub for Rondo Devices";
    // The cases run in this order and build on one another. A value that is refused leaves the one
    // before it: 0 after 30 still gives 30, and -5 after 100 gives 100. Others are changed on the
    // way, as an interval of 0 becomes 1. An editor loses its folder and the ending .app, but
    // vim.gtk stays whole, and the script in the tools folder keeps its path. The log folder must
    // exist and be a folder, otherwise it is empty.
    const struct {
        const char* name;
        atom set;
        const char* get;
    } cases[] = {
        {"seteventinterval", long_atom(0), "l1"},
        {"seteventinterval", long_atom(2), "l2"},
        {"setpollthrottle", long_atom(30), "l30"},
        {"setpollthrottle", long_atom(0), "l30"},
        {"setqueuethrottle", long_atom(100), "l100"},
        {"setqueuethrottle", long_atom(-5), "l100"},
        {"refreshrate", float_atom(33.333333), "f33.3333"},
        {"externaleditor", symbol_atom("/opt/some.d/gedit"), "sgedit"},
        {"externaleditor", symbol_atom("/Applications/Text.app"), "sText"},
        {"externaleditor", symbol_atom("vim.gtk"), "svim.gtk"},
        {"externaleditor", symbol_atom("/bin/sh"), "ssh"},
        {"externaleditor", symbol_atom(tool.c_str()), kept.c_str()},
        {"externaleditor", symbol_atom(""), "s"},
        {"crashrecovery", symbol_atom("Never"), "sNever"},
        {"crashrecovery", symbol_atom("Always"), "sAlways"},
        {"n4z_debug_log_folder", symbol_atom("no such folder"), "s"},
        {"n4z_debug_log_folder", symbol_atom(file.c_str()), "s"},
        {"n4z_debug_log_folder", symbol_atom(logs.c_str()), shown.c_str()},
        {"glengine", symbol_atom("gl2"), "sgl2"},
        {"setmixerlatency", float_atom(45), "f45"},
        {"setmixerlatency", float_atom(30), "f30"},
        {"setscrollbarmode", long_atom(1), "l1"},
        {"setscrollbarmode", long_atom(0), "l0"},
        {"defaultprojectsfolder", symbol_atom(logs.c_str()), projects.c_str()},
        {"defaulttnkdevicesfolder", symbol_atom(logs.c_str()), devices.c_str()},
        {"defaultprojectsfolder", symbol_atom(""), projects.c_str()},
        {"default_template", symbol_atom("sketch"), "ssketch"},
        {"default_template", symbol_atom("<none>"), "s"},
    };
    for (const auto& each : cases) {
        atom set = each.set;
        preferences_setatoms(each.name, 1, &set);
        EXPECT_EQ(value(each.name), each.get) << each.name;
        // Checked after every case, so the flag must follow "Never" and "Always" and mustn't be
        // touched by the other preferences.
        EXPECT_EQ(g_zubapp_disablecrashrecovery, value("crashrecovery") == "sNever");
    }
    EXPECT_EQ(described("setscrollbarmode", "enumvals"), "sDynamically sAlways sSystem Default");
    EXPECT_EQ(posted(), "");

    const long port = preferences_getlong("jwebremotedebuggingport");
    preferences_setlong("jwebremotedebuggingport", port + 9);
    EXPECT_EQ(value("jwebremotedebuggingport"), "l" + std::to_string(port + 9));
    EXPECT_EQ(posted(), "rudi: Remote Debugging Port will update on Zub restart");
    // The same number again is no change, so the note about restarting must not be posted a second
    // time.
    preferences_setlong("jwebremotedebuggingport", port + 9);
    EXPECT_EQ(posted(), "");
    preferences_setlong("jwebremotedebuggingport", port);
    posted();
}

// The same names are set in two ways: through the preferences, which is allowed, and by messages
// to the zub object, which must change nothing. Otherwise a patcher could pick the program that is
// started, or turn crash recovery off.
TEST_F(Preferences, LetNoMessageChooseWhatIsForPeopleToChoose) {
    preferences_setsym("externaleditor", "gedit"_sym);
    atom other = symbol_atom("/tmp/script"), on = long_atom(1);
    typedmess("zub"_sym->thing, "externaleditor"_sym, 1, &other);
    typedmess("zub"_sym->thing, "useexternaleditor"_sym, 1, &on);
    EXPECT_EQ(value("externaleditor"), "sgedit");
    EXPECT_EQ(preferences_getlong("useexternaleditor"), 0);
    atom never = symbol_atom("Never");
    typedmess("zub"_sym->thing, "crashrecovery"_sym, 1, &never);
    EXPECT_FALSE(g_zubapp_disablecrashrecovery);
    posted();
    preferences_setsym("externaleditor", ps_);
}

TEST_F(Preferences, StartOneScanWhileItsButtonIsPressedTwice) {
    static long scans;
    // Static for the sake of the lambda below, which is used as a plain function and can't
    // capture. So it has to be set back by hand.
    scans = 0;
    symbol* const hook = "##setplugpath_fullscan##"_sym;
    // The function bound to this symbol is what a scan calls. It counts only calls whose sole
    // argument is "full".
    hook->thing = (void*)+[](void*, symbol*, long count, atom* atoms) {
        scans += describe(count, atoms) == "sfull";
    };
    preferences_setsym("vstscan", "scan"_sym);
    preferences_setsym("vstscan", "scan"_sym);
    // A scan from the button is still running, so this leaves the value alone. After the reset
    // below, the same word shows "scanning..." and starts nothing.
    preferences_setsym("vstscan", "inscan"_sym);
    EXPECT_EQ(value("vstscan"), "sscan");
    EXPECT_EQ(scans, 1);
    preferences_setsym("vstscan", ps_);
    preferences_setsym("vstscan", "inscan"_sym);
    EXPECT_EQ(value("vstscan"), "sscanning...");
    EXPECT_EQ(scans, 1);
    preferences_setsym("vstscan", ps_);
    // The symbol outlives the test, and a later scan would otherwise still call the function here.
    hook->thing = nullptr;
}

TEST_F(Preferences, NameTheFontsOfTheSystem) {
    // Only 1 means bold. A 2 gives the regular font, as 0 does.
    const struct {
        long bold, italic;
        const char* name;
    } cases[] = {{0, 0, "Lato Regular"},
                 {1, 0, "Lato Heavy"},
                 {0, 1, "Lato Italic"},
                 {1, 1, "Lato Heavy Italic"},
                 {2, 0, "Lato Regular"}};
    for (const auto& each : cases)
        EXPECT_STREQ(preferences_getsystemfontname_style(each.bold, each.italic)->name, each.name);
}

using SimplePreferences = ApplicationTest;

TEST_F(SimplePreferences, WriteThemselvesAfterABurstAndAtTheEnd) {
    write_settings("zubsimplepreferences.json", R"({"visualizer_index": 3})");
    simpleprefs_init();
    _dictionary* const prefs = simpleprefs_dictionary();
    long value = 0;
    dictionary_getdeflong(prefs, "visualizer_index"_sym, &value, 0);
    EXPECT_EQ(value, 3);

    // Nobody asks for a save: the dictionary itself tells of its changes, and the queue writes
    // both at once when it runs.
    dictionary_appendlong(prefs, "one"_sym, 1);
    dictionary_appendlong(prefs, "two"_sym, 2);
    const std::string old = read_settings("zubsimplepreferences.json");
    EXPECT_EQ(old.find("one"), std::string::npos);
    sched_dequeue();
    EXPECT_NE(read_settings("zubsimplepreferences.json").find("\"two\" : 2"), std::string::npos);

    // Another program that runs keeps something there, too.
    write_settings("zubsimplepreferences.json", R"({"visualizer_index": 3, "theirs": 7})");
    dictionary_appendlong(prefs, "one"_sym, 11); // and a value that changes
    simpleprefs_shutdown();
    const std::string last = read_settings("zubsimplepreferences.json");
    for (const char* const entry : {"\"one\" : 11", "\"theirs\" : 7", "\"visualizer_index\" : 3"})
        EXPECT_NE(last.find(entry), std::string::npos) << entry << " in " << last;
    // An empty file shows whether the second shutdown writes. It must not, because everything was
    // saved by the first one.
    write_settings("zubsimplepreferences.json", "");
    simpleprefs_shutdown(); // nothing is new
    EXPECT_EQ(read_settings("zubsimplepreferences.json"), "");

    static const FullDisk* full; // as the thread that writes finds it
    // The disk is made full and free again on the writing thread, and the order of its jobs puts
    // the save between the two. That save fails, and "late" must count as unsaved still, so that
    // the shutdown tries again.
    writing_add([] { full = new FullDisk(1); });
    dictionary_appendlong(prefs, "late"_sym, 5);
    sched_dequeue();
    writing_add([] { delete full; });
    writing_finish();
    EXPECT_EQ(read_settings("zubsimplepreferences.json").find("late"), std::string::npos);
    simpleprefs_shutdown(); // there is room again
    EXPECT_NE(read_settings("zubsimplepreferences.json").find("\"late\" : 5"), std::string::npos);
}

TEST_F(SimplePreferences, KeepADamagedFileForWhoeverMayMendIt) {
    const auto start = [this] {
        constexpr char damaged[] = R"({"one": 1, "two")";
        // Three files with the same rule. The functions take their part through reading, one
        // change and saving, and the last text shows that the change arrived.
        const struct {
            const char* file;
            void (*change)();
            const char* kept;
        } cases[] = {
            {"zubsimplepreferences.json",
             [] {
                 simpleprefs_init();
                 dictionary_appendlong(simpleprefs_dictionary(), "one"_sym, 2);
                 simpleprefs_shutdown();
             },
             "\"one\" : 2"},
            {"swatches.zubswatches",
             [] {
                 const _jrgba odd{0.125, 1, 0, 1};
                 swatches_init();
                 swatches_set(0, &odd);
                 swatches_shutdown();
             },
             "0.125"},
            {"zubpackages.json",
             [] {
                 dictionary_appendlong(packages_prefdict_get(), "one"_sym, 2);
                 packages_prefdict_update(packages_prefdict_get());
             },
             "\"one\" : 2"},
        };
        for (const auto& [file, change, kept] : cases) {
            // Must come before the change, which is the first to read the file in this process.
            write_settings(file, damaged);
            change();
            EXPECT_NE(read_settings(file).find(kept), std::string::npos) << read_settings(file);
            EXPECT_EQ(read_settings(std::string(file) + ".damaged"), damaged) << file;
        }
        // Failed expectations in the child don't reach the parent by themselves. They become the
        // exit code, which is 0 only if none failed.
        _exit(HasFailure());
    };
    // In a process of its own, for a process reads them once.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(start(), testing::ExitedWithCode(0), "");
}

TEST_F(SimplePreferences, HoldTheBoxColorsThatTheUserChanged) {
    simpleprefs_init();
    boxcolor_init();
    // With 1 as the last argument a colour is stored, with 0 it is only tried and lasts until the
    // next start.
    const uint16_t saved[] = {1, 2, 3}, tried[] = {4, 5, 6};
    boxcolor_setcolor(7, saved, 1);
    boxcolor_setcolor(8, tried, 0);
    boxcolor_setcolor(16, tried, 1); // there is none
    // Finds 8 and not 16, as there is no colour with that number and the call above had no effect.
    EXPECT_EQ(boxcolor_rgb2index(tried), 8);
    boxcolor_init(); // as at the next start
    EXPECT_EQ(boxcolor_rgb2index(saved), 7);
    EXPECT_EQ(boxcolor_rgb2index(tried), -1);
    // Without the stored entry the next start has only the built-in colours, so the saved one is
    // no longer found either.
    dictionary_deleteentry(simpleprefs_dictionary(), "boxcolors"_sym);
    boxcolor_init();
    EXPECT_EQ(boxcolor_rgb2index(saved), -1);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
