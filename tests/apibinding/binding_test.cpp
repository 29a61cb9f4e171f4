// The framework is bound once in a process, so most of this runs in processes of its own.
#include "apibinding/binding.h"
#include "app/startup.h"
#include "kernel/checks.h"
#include "platform/bundle.h"
#include "tests/support/folder.h"
#include "tests/support/stored.h"
#include "zub.h"

#include <gtest/gtest.h>
#include <juce_gui_basics/juce_gui_basics.h>

#include <algorithm>
#include <csignal>
#include <cstring>
#include <dlfcn.h>
#include <filesystem>
#include <fstream>
#include <map>
#include <set>
#include <span>
#include <thread>

namespace fs = std::filesystem;

namespace {

// The names in the list, group by group.
std::vector<std::pair<std::string, std::vector<std::string>>> groups() {
    // A line that ends in a colon opens a group, and any other gives a name up to its first space:
    // "gensym unexported" yields gensym. A heading must come before the first name, as back()
    // needs a group. The path is relative, so the tests have to run from the folder that holds
    // apibinding.
    std::vector<std::pair<std::string, std::vector<std::string>>> found;
    std::ifstream file("apibinding/slots.txt");
    for (std::string line; std::getline(file, line);) {
        if (line.empty() || line[0] == '#')
            continue;
        if (line.back() == ':')
            found.push_back({line.substr(0, line.size() - 1), {}});
        else
            found.back().second.push_back(line.substr(0, line.find(' ')));
    }
    return found;
}

// Puts a framework with this code into a folder; text stands for code that can't be loaded.
fs::path framework_in(const fs::path& folder, const std::string& code) {
    const fs::path place = folder / "ZubAPI.framework/Contents/Linux";
    fs::create_directories(place);
    if (code.empty())
        std::ofstream(place / "ZubAPI.so") << "no code";
    else
        fs::copy_file(code, place / "ZubAPI.so");
    return folder;
}

using heard_list = std::vector<std::pair<std::string, void (*)()>>;

// The code of the framework in that folder, if the program has loaded it.
void* loaded_from(const fs::path& folder) {
    // RTLD_NOLOAD loads nothing: the result is null unless the code is already in the process.
    // Each handle it does give raises the library's count by one.
    return dlopen((folder / "ZubAPI.framework/Contents/Linux/ZubAPI.so").c_str(),
                  RTLD_NOW | RTLD_NOLOAD);
}

// What a recording framework in that folder has heard.
const heard_list& heard_in(const fs::path& folder) {
    void* const code = loaded_from(folder);
    // Static, because a reference to it is returned when no code is loaded.
    static const heard_list nothing;
    return code ? *((const heard_list* (*)())dlsym(code, "heard"))() : nothing;
}

class Binding : public testing::Test {
protected:
    void SetUp() override {
        // In this style each death test starts the program anew and runs SetUp again, so the child
        // has not bound a framework yet and has folders of its own.
        GTEST_FLAG_SET(death_test_style, "threadsafe");
        // An array and not a literal, since mkdtemp writes the real name over the X's.
        char name[] = "/tmp/zub_binding.XXXXXX";
        home = mkdtemp(name);
        setenv("HOME", home.c_str(), 1);
        own = home / "own";
        machine = home / "machine";
        fs::create_directories(own);
        fs::create_directories(machine);
        // Kept before the folders are replaced below. A null first entry stands for the program's
        // own folder, and gets words here because a string can't be made from null.
        standard = {g_frameworkfolders[0] ? g_frameworkfolders[0] : "the program's",
                    g_frameworkfolders[1]};
        // The table keeps bare pointers into these members, so own and machine must not change
        // until TearDown has put the old entries back.
        g_frameworkfolders[0] = own.c_str();
        g_frameworkfolders[1] = machine.c_str();
    }
    void TearDown() override {
        std::copy_n(before, 2, g_frameworkfolders);
        fs::remove_all(home);
    }

    fs::path home, own, machine;
    std::vector<std::string> standard; // where the program looks

private:
    // Filled when the fixture is constructed, which is before SetUp changes the table.
    const char* const before[2] = {g_frameworkfolders[0], g_frameworkfolders[1]};
};

// A failed expectation in the child is unknown to the parent, so it travels as the exit code: 0
// for none, 1 for some. _exit also skips destructors and exit handlers.
[[noreturn]] void finish() {
    _exit(testing::Test::HasFailure());
}

} // namespace

TEST_F(Binding, HandsOverEachFunctionInTheOrderOfTheList) {
    const auto test = [&] {
        framework_in(own, APIRECORDER);
        // A second recorder that must stay unloaded: the search ends at the first folder.
        framework_in(machine, APIRECORDER);
        machoglue_init(); // before anything else in the program stands
        const heard_list& heard = heard_in(own);
        EXPECT_TRUE(heard_in(machine).empty());
        // Leaves with a code of its own before heard[0] is read from an empty list.
        if (heard.empty())
            _exit(2);
        EXPECT_EQ(heard[0].first, "abi_set 1");
        // Entry 0 is the abi_set call, so the functions start at 1.
        size_t at = 1;
        std::map<std::string, void (*)()> addresses;
        long count = 0;
        const api_slot* slot = api_slots(&count);
        for (const auto& [group, names] : groups())
            for (const std::string& name : names) {
                SCOPED_TRACE(group + ": " + name);
                EXPECT_EQ(slot->setter, "fset_" + name);
                // The slot moves on for every name in the list, but a slot without a function
                // hands nothing over, so the place in what was heard stays.
                if ((slot++)->function) {
                    EXPECT_EQ(heard.at(at).first, name);
                    // A name may stand in more than one group. insert keeps the first address, and
                    // a later one has to equal it.
                    const auto [known, isnew] = addresses.insert({name, heard[at].second});
                    EXPECT_EQ(known->second, heard[at].second);
                    ++at;
                }
            }
        // Together these show that neither the table nor what was heard holds anything beyond the
        // list.
        EXPECT_EQ(slot, api_slots(&count) + count);
        EXPECT_EQ(at, heard.size());
        EXPECT_EQ(addresses["gensym"], (void (*)())gensym);
        EXPECT_EQ(addresses["error"], (void (*)())error);
        EXPECT_EQ(addresses["setup"], (void (*)())setup);
        EXPECT_EQ(addresses["alias"], (void (*)())alias);
        // Plug-ins call it until the very end, and nobody else finds its names.
        void* const code = loaded_from(own);
        // Null as long as the framework is opened without sharing its names with the rest of the
        // program.
        EXPECT_EQ(dlsym(RTLD_DEFAULT, "heard"), nullptr);
        // More closes than the two handles this test took with loaded_from, so the code has to
        // stay for another reason than the count.
        for (int i = 0; i < 5; ++i)
            dlclose(code);
        EXPECT_TRUE(loaded_from(own));
        finish();
    };
    EXPECT_EXIT(test(), testing::ExitedWithCode(0), "");
}

TEST_F(Binding, HandsOverOnlyWhatAnOlderFrameworkKnows) {
    const auto test = [&] {
        framework_in(own, OLDERAPIRECORDER);
        machoglue_init();
        const std::map<std::string, void (*)()> known{{"atom_getlong", (void (*)())atom_getlong},
                                                      {"gensym", (void (*)())gensym}};
        std::set<std::string> heard;
        for (const auto& [name, function] : heard_in(own)) {
            // contains comes first because at would throw for an unknown name. An abi_set entry
            // would fail here too: this framework must not be sent what it lacks.
            EXPECT_TRUE(known.contains(name) && known.at(name) == function) << name;
            heard.insert(name);
        }
        // Every name heard is a known one, so equal sizes mean that both were heard. The set
        // counts a name once, however often it is handed over.
        EXPECT_EQ(heard.size(), known.size());
        finish();
    };
    EXPECT_EXIT(test(), testing::ExitedWithCode(0), "");
}

TEST_F(Binding, BearsFrameworksThatAreMissingOrBroken) {
    const struct {
        bool own, ownloads, machine, heard;
    } cases[] = {
        {false, false, false, false},
        {false, false, true, true}, // only the machine has one
        {true, false, true, false}, // the first that is found counts, whatever it holds
    };
    for (const auto& c : cases) {
        const auto test = [&] {
            if (c.own)
                framework_in(own, "");
            if (c.machine)
                framework_in(machine, APIRECORDER);
            machoglue_init();
            // In the third case the machine's recorder would load, but must stay silent because
            // the broken framework in the first folder has already been chosen.
            EXPECT_EQ(!heard_in(machine).empty(), c.heard);
            finish();
        };
        EXPECT_EXIT(test(), testing::ExitedWithCode(0), "") << c.own << c.machine;
        fs::remove_all(own / "ZubAPI.framework");
        fs::remove_all(machine / "ZubAPI.framework");
    }
}

// Each function of the framework, looked up in the framework itself, passes on whatever it gets.
TEST_F(Binding, ForwardsEachFunction) {
    void* const framework = dlopen(APIFRAMEWORK, RTLD_NOW | RTLD_LOCAL);
    ASSERT_TRUE(framework) << dlerror();
    using any = double (*)(long, const char*, double);
    // Static, so that the probe needs no capture and can become a plain function pointer.
    static const char* passed;
    const any probe = [](long a, const char* text, double b) {
        passed = text;
        return a + b;
    };
    // The framework has these three under other symbols, while their setters keep the plain name.
    const std::map<std::string, std::string> linked{
        {"error", "zub_error"}, {"setup", "zub_setup"}, {"alias", "zub_alias"}};
    std::set<std::string> seen;
    for (const auto& [group, names] : groups())
        for (const std::string& name : names) {
            // A name in a second group has its probe already, and would fail the check for 0
            // below.
            if (!seen.insert(name).second)
                continue;
            const auto link = linked.find(name);
            const auto function =
                (any)dlsym(framework, link == linked.end() ? name.c_str() : link->second.c_str());
            const auto set = (void (*)(any))dlsym(framework, ("fset_" + name).c_str());
            ASSERT_TRUE(function && set) << name;
            EXPECT_EQ(function(1, "x", 2.5), 0) << name << " was never handed over";
            // Asked again as a whole number, because common calling conventions return a long and
            // a double in different registers and both must be 0.
            EXPECT_EQ(((long (*)(long, const char*))function)(1, "x"), 0) << name;
            set(probe);
            // Cleared so that the pointer from the last name can't pass for this one.
            passed = nullptr;
            // The probe adds the first and last arguments, 1 + 2.5 = 3.5, which shows that whole
            // numbers and doubles both arrive. The text is compared by address, as it must be the
            // same pointer.
            EXPECT_EQ(function(1, name.c_str(), 2.5), 3.5) << name;
            EXPECT_EQ(passed, name.c_str());
        }
    EXPECT_EQ(seen.size(), 1925u);
    // Macros of these names complete the arguments.
    for (const std::string name : {"object_method", "object_super_method", "object_this_method",
                                   "object_new", "class_super_construct", "linklist_methodall",
                                   "linklist_methodindex", "hashtab_methodall"}) {
        // The name with _imp has to be the very same function, not just one that behaves alike.
        void* const plain = dlsym(framework, name.c_str());
        EXPECT_TRUE(plain && plain == dlsym(framework, (name + "_imp").c_str())) << name;
    }
}

TEST_F(Binding, IsMadeOnTheMainThread) {
    const auto test = [] {
        // The thread check has to be on, and systhread_init run on this thread first, so that the
        // new thread counts as another one. If the call came back, the test would fail, since it
        // expects SIGABRT and the message.
        g_checks = true;
        systhread_init();
        std::thread(machoglue_init).join();
    };
    EXPECT_EXIT(test(), testing::KilledBySignal(SIGABRT), "machoglue_init.*another thread");
}

TEST_F(Binding, FindsFrameworksInTheFirstFolderThatHasThem) {
    EXPECT_EQ(standard, (std::vector<std::string>{"the program's", "/usr/local/lib/zub"}));
    EXPECT_EQ(machoglue_get("ZubAPI.framework"), nullptr);
    // Text will do here: the framework is only looked for, not loaded.
    framework_in(machine, "");
    EXPECT_EQ(machoglue_get("ZubAPI.framework"), bundle_get(machine / "ZubAPI.framework"));
    framework_in(own, "");
    // The first folder wins although the other one was found a moment ago, so an earlier answer
    // must not be kept.
    EXPECT_EQ(machoglue_get("ZubAPI.framework"), bundle_get(own / "ZubAPI.framework"));
    EXPECT_EQ(machoglue_get("Other.framework"), nullptr);
    // With no main bundle set, this entry leads to nothing and the search goes on to the machine's
    // folder. Once there is a bundle, its Contents/Frameworks comes first.
    g_frameworkfolders[0] = nullptr; // the program's own
    EXPECT_EQ(machoglue_get("ZubAPI.framework"), bundle_get(machine / "ZubAPI.framework"));
    const fs::path program = home / "Program", frameworks = program / "Contents/Frameworks";
    framework_in(frameworks, "");
    g_mainbundle = bundle_get(program);
    EXPECT_EQ(machoglue_get("ZubAPI.framework"), bundle_get(frameworks / "ZubAPI.framework"));
    // TearDown restores only the folders, and later tests in this process would otherwise see a
    // bundle whose files are gone.
    g_mainbundle = nullptr;
}

// In the running program, through the framework itself: other ways lead past it.
TEST_F(Binding, ReachesEachGroup) {
    struct window {
        object header;
        object* patcher;
    };
    const auto test = [&] {
        juce::ScopedJuceInitialiser_GUI juce;
        // In place before the startup, which is when the framework is looked for and bound.
        framework_in(own, APIFRAMEWORK);
        zub_early_startup();
        zub_startup();
        void* const framework = loaded_from(own);
        std::set<std::string> called;
        const auto through = [&](const char* name) {
            called.insert(name);
            return dlsym(framework, name);
        };
// Takes the type from the program's declaration but the address from the framework, and notes the
// name for the check of the groups below.
#define THROUGH(name) ((decltype(&name))through(#name))
        EXPECT_EQ(THROUGH(gensym)("a name"), gensym("a name"));
        // One is added because the time may still be 0 right after the start.
        EXPECT_GT(THROUGH(gettime)() + 1, 0);
        EXPECT_STREQ(object_classname(THROUGH(binbuf_new)())->name, "binbuf");
        EXPECT_GT(THROUGH(zubversion)(), 0);
        EXPECT_STREQ(object_classname(THROUGH(quickmap_new)())->name, "quickmap");
        EXPECT_EQ(THROUGH(wind_advise_explain)(nullptr, nullptr, "", "", "", ""), 0);
        pathlink last{}, first{};
        first.next = &last;
        EXPECT_EQ(THROUGH(path_listcount)(&first), 2);
        EXPECT_GT(THROUGH(systime_seconds)(), 0u);
        EXPECT_EQ(THROUGH(systhread_ismainthread)(), 1);
        EXPECT_STREQ(object_classname(THROUGH(linklist_new)())->name, "linklist");
        atom five;
        atom_setlong(&five, 5);
        EXPECT_STREQ(THROUGH(atom_string)(&five), "5");
        EXPECT_TRUE(THROUGH(class_findbyname)(gensym("nobox"), gensym("hashtab")));
        EXPECT_EQ(THROUGH(atom_getlong)(&five), 5);

        zubclass* const c = class_new("window", nullptr, nullptr, sizeof(window), nullptr, 0);
        class_addattr(c, attr_offset_new("patcher", gensym("object"), 0, nullptr, nullptr,
                                         offsetof(window, patcher)));
        class_register(gensym("nobox"), c);
        auto* const x = (window*)object_alloc(c);
        x->patcher = (object*)object_new_typed(gensym("nobox"), gensym("jpatcher"), 0, nullptr);
        // Set first, so that the 0 read after wind_clean shows that the call arrived through the
        // window's patcher attribute.
        object_attr_setchar(x->patcher, gensym("dirty"), 1);
        THROUGH(wind_clean)(x);
        EXPECT_EQ(object_attr_getchar(x->patcher, gensym("dirty")), 0);

        EXPECT_EQ(THROUGH(bitwrap_box_filter)(0.25), 1);
        uint32_t types[TYPELIST_MOST];
        short typecount = 0;
        THROUGH(typelist_make)(types, -1, &typecount);
        EXPECT_GT(typecount, 0);
        THROUGH(noloadbangdisable_set)(1);
        // Read with the program's own function: what was set through the framework must reach the
        // same state.
        EXPECT_EQ(noloadbangdisable_get(), 1);
        _jm* const menu = sysmenu_new(0, "Menu");
        sysmenu_setreference(menu, 7, x);
        EXPECT_EQ(THROUGH(sysmenu_getreference)(menu, 7), x);
        long count = 0;
        atom* atoms = nullptr;
        THROUGH(atom_setparse)(&count, &atoms, "1 two");
        EXPECT_EQ(count, 2);
        EXPECT_STREQ(object_classname(THROUGH(xmltree_document_new)(nullptr, 0, nullptr))->name,
                     "xmltree_document");
        char text[32];
        // Checks that a variable number of arguments gets through, whole numbers and doubles
        // mixed. %g writes 1e9 as 1e+09.
        THROUGH(snprintf_zero)(text, sizeof text, "%s %d %g %g", "through", 7, 0.5, 1e9);
        EXPECT_STREQ(text, "through 7 0.5 1e+09");
        _jrgba color{};
        THROUGH(jrgba_set)(&color, 0.1, 0.2, 0.3, 0.4);
        EXPECT_EQ(color.alpha, 0.4);
        atom owner;
        atom_setobj(&owner, x);
        void* const field = object_new_typed(gensym("nobox"), gensym("textfield"), 1, &owner);
        EXPECT_EQ((void*)THROUGH(textfield_get_owner)(field), x);
        EXPECT_EQ(THROUGH(jgraphics_round)(2.6), 3);
        qd_rect rect{};
        // The four values are all different, so a mixed up order would show in bottom.
        THROUGH(qd_SetRect)(&rect, 1, 2, 3, 4);
        EXPECT_EQ(rect.bottom, 4);
        EXPECT_EQ(THROUGH(jdataview_getnumrows)(jdataview_new()), 0);
        EXPECT_EQ(THROUGH(itm_getglobal)(), itm_getglobal());
        EXPECT_EQ(THROUGH(sysprocess_getcurrentid)(), getpid());
        EXPECT_TRUE(THROUGH(usergesture_begin)(1));
        EXPECT_EQ(THROUGH(rescopy)(0, 0), -1);
        const uint16_t white[] = {65535, 65535, 65535};
        EXPECT_EQ(THROUGH(boxcolor_rgb2index)(white), 0);
        EXPECT_EQ(THROUGH(eventcontext_get)(), eventcontext_get());
#undef THROUGH
        // A group passes if at least one of its names was called above. Whoever adds a group to
        // the list has to add a call here.
        for (const auto& [group, names] : groups())
            EXPECT_TRUE(std::any_of(names.begin(), names.end(), [&](const std::string& name) {
                return called.count(name);
            })) << group;
        // The program doesn't export these, so the calls above can't have reached them by a plain
        // lookup in the program.
        for (const char* name : {"path_listcount", "wind_clean", "sysmenu_getreference"})
            EXPECT_EQ(dlsym(RTLD_DEFAULT, name), nullptr) << name << " is exported";
        finish();
    };
    EXPECT_EXIT(test(), testing::ExitedWithCode(0), "");
}

TEST_F(Binding, LetsLinkedPluginsLoadAndPlay) {
    const auto test = [&] {
        juce::ScopedJuceInitialiser_GUI juce;
        framework_in(own, APIFRAMEWORK);
        zub_early_startup();
        zub_startup();

        for (const char* name : {"linked", "linkedcpp", "metro", "delay"}) {
            SCOPED_TRACE(name);
            const std::string file = std::string(LINKEDPLUGINS) + "/" + name + ".so";
            // RTLD_NOW resolves the functions at once, so one that is missing fails here, with its
            // name in dlerror, and not in the middle of a call.
            void* const plugin = dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
            if (!plugin) {
                fputs(dlerror(), stderr);
                _exit(3);
            }
            ((void (*)(void*))dlsym(plugin, "ext_main"))(nullptr);
            // Only after ext_main, which is where a plug-in registers its class. The plug-in is
            // not closed afterwards, as the class still points into its code.
            void* const x = object_new(gensym("box"), gensym(name), 0, nullptr);
            EXPECT_TRUE(x);
            atom value;
            atom_setlong(&value, 5);
            object_method_typed(x, gensym("int"), 1, &value, nullptr);
            object_free(x);
        }
        finish();
    };
    EXPECT_EXIT(test(), testing::ExitedWithCode(0), "");
}

TEST(PluginInterface, HoldsEveryFunction) {
    long count = 0;
    const api_slot* const slots = api_slots(&count);
    for (long i = 0; i < count; ++i)
        EXPECT_TRUE(slots[i].function) << slots[i].setter;
    std::ifstream exported("tests/apibinding/exported.txt");
    long found = 0;
    for (std::string name; std::getline(exported, name); ++found)
        EXPECT_TRUE(dlsym(RTLD_DEFAULT, name.c_str())) << name;
    // A file that is missing or cut short would otherwise pass with little or nothing checked.
    EXPECT_EQ(found, 407);

    // Those that the program exports are what the framework is given under their names.
    long known = 0;
    for (const api_slot& slot : std::span(slots, count)) {
        const std::string name = slot.setter + strlen("fset_");
        // A lookup by these names may find something else: the C library, for one, can have an
        // error function of its own.
        if (name == "error" || name == "setup" || name == "alias")
            continue;
        void* const function = dlsym(RTLD_DEFAULT, name.c_str());
        // Null is fine and means that the program doesn't export the name. If it does, both ways
        // must lead to the same function.
        EXPECT_TRUE(!function || function == (void*)slot.function) << name;
        known += function != nullptr;
    }
    // Keeps the loop from passing just because hardly any name was found.
    EXPECT_GT(known, 1500);
}

// None of them goes, nor to where it can't be reached. A number for each group: how many there are,
// and how many of these can be reached in no other way.
TEST(PluginInterface, IsAsStored) {
    std::ifstream file("apibinding/slots.txt");
    std::string told;
    long names = 0, unexported = 0;
    // Completes the line that the heading began: "x:" with three names, one of them unexported,
    // becomes "x: 3 1". Before the first heading there are no names, so nothing is written.
    const auto end_group = [&] {
        if (names)
            told += " " + std::to_string(names) + " " + std::to_string(unexported) + "\n";
        names = unexported = 0;
    };
    for (std::string line; std::getline(file, line);) {
        if (line.empty() || line[0] == '#')
            continue;
        if (line.back() == ':') {
            end_group();
            told += line;
        } else {
            ++names;
            unexported += line.ends_with(" unexported");
        }
    }
    // No heading follows the last group, so it is closed here.
    end_group();
    expect_stored("tests/apibinding/groups.txt", told);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
