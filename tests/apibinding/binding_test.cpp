// The framework is bound once in a process, so most of this runs in processes of its own.
#include "apibinding/binding.h"
#include "app/startup.h"
#include "tests/support/folder.h"
#include "zub.h"

#include <gtest/gtest.h>
#include <juce_gui_basics/juce_gui_basics.h>

#include <dlfcn.h>
#include <filesystem>
#include <fstream>
#include <map>
#include <set>

namespace fs = std::filesystem;

namespace {

std::string read(const fs::path& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

// The names in the list, group by group.
std::vector<std::pair<std::string, std::vector<std::string>>> groups() {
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
    return dlopen((folder / "ZubAPI.framework/Contents/Linux/ZubAPI.so").c_str(),
                  RTLD_NOW | RTLD_NOLOAD);
}

// What a recording framework in that folder has heard.
const heard_list& heard_in(const fs::path& folder) {
    void* const code = loaded_from(folder);
    static const heard_list nothing;
    return code ? *((const heard_list* (*)())dlsym(code, "heard"))() : nothing;
}

class Binding : public testing::Test {
protected:
    void SetUp() override {
        GTEST_FLAG_SET(death_test_style, "threadsafe");
        char name[] = "/tmp/zub_binding.XXXXXX";
        home = mkdtemp(name);
        setenv("HOME", home.c_str(), 1);
        own = home / "own";
        machine = home / "machine";
        fs::create_directories(own);
        fs::create_directories(machine);
        g_frameworkfolders[0] = own.c_str();
        g_frameworkfolders[1] = machine.c_str();
    }
    void TearDown() override { fs::remove_all(home); }

    fs::path home, own, machine;
};

[[noreturn]] void finish() {
    _exit(testing::Test::HasFailure());
}

} // namespace

TEST_F(Binding, HandsOverEachFunctionInTheOrderOfTheList) {
    const auto test = [&] {
        framework_in(own, APIRECORDER);
        framework_in(machine, APIRECORDER);
        machoglue_init(); // before anything else in the program stands
        const heard_list& heard = heard_in(own);
        EXPECT_TRUE(heard_in(machine).empty());
        if (heard.empty())
            _exit(2);
        EXPECT_EQ(heard[0].first, "abi_set 1");
        size_t at = 1;
        std::map<std::string, void (*)()> addresses;
        long count = 0;
        const api_slot* slot = api_slots(&count);
        for (const auto& [group, names] : groups())
            for (const std::string& name : names) {
                SCOPED_TRACE(group + ": " + name);
                EXPECT_EQ(slot->setter, "fset_" + name);
                if ((slot++)->function) {
                    EXPECT_EQ(heard.at(at).first, name);
                    const auto [known, isnew] = addresses.insert({name, heard[at].second});
                    EXPECT_EQ(known->second, heard[at].second);
                    ++at;
                }
            }
        EXPECT_EQ(at, heard.size());
        EXPECT_EQ(addresses["gensym"], (void (*)())gensym);
        EXPECT_EQ(addresses["error"], (void (*)())error);
        machoglue_close();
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
            EXPECT_EQ(!heard_in(machine).empty(), c.heard);
            machoglue_close();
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
    static const char* passed;
    const any probe = [](long a, const char* text, double b) {
        passed = text;
        return a + b;
    };
    const std::map<std::string, std::string> linked{
        {"error", "zub_error"}, {"setup", "zub_setup"}, {"alias", "zub_alias"}};
    std::set<std::string> seen;
    for (const auto& [group, names] : groups())
        for (const std::string& name : names) {
            if (!seen.insert(name).second)
                continue;
            const auto link = linked.find(name);
            const auto function =
                (any)dlsym(framework, link == linked.end() ? name.c_str() : link->second.c_str());
            const auto set = (void (*)(any))dlsym(framework, ("fset_" + name).c_str());
            ASSERT_TRUE(function && set) << name;
            EXPECT_EQ(function(1, "x", 2.5), 0) << name << " was never handed over";
            set(probe);
            passed = nullptr;
            EXPECT_EQ(function(1, name.c_str(), 2.5), 3.5) << name;
            EXPECT_EQ(passed, name.c_str());
        }
    EXPECT_EQ(seen.size(), 1925u);
}

TEST_F(Binding, LetsLinkedPluginsLoadAndPlay) {
    const auto test = [&] {
        juce::ScopedJuceInitialiser_GUI juce;
        framework_in(own, APIFRAMEWORK);
        zub_early_startup();
        zub_startup();

        // One that the program doesn't export, and one with a variable number of arguments.
        void* const framework = loaded_from(own);
        const auto count = (long (*)(void*))dlsym(framework, "path_listcount");
        EXPECT_EQ(dlsym(RTLD_DEFAULT, "path_listcount"), nullptr);
        EXPECT_TRUE(count && count(nullptr) == 0);
        const auto line = (void (*)(const char*, ...))dlsym(framework, "cpost");
        line("%s %d %g\n", "through the framework", 7, 0.5);

        void* const plugin = dlopen(LINKEDPLUGIN, RTLD_NOW | RTLD_LOCAL);
        if (!plugin) {
            fputs(dlerror(), stderr);
            _exit(3);
        }
        ((void (*)(void*))dlsym(plugin, "ext_main"))(nullptr);
        void* const x = object_new(gensym("box"), gensym("linked"), 0, nullptr);
        EXPECT_TRUE(x);
        atom value;
        atom_setlong(&value, 5);
        object_method_typed(x, gensym("int"), 1, &value, nullptr);
        object_free(x);
        finish();
    };
    EXPECT_EXIT(test(), testing::ExitedWithCode(0), "through the framework 7 0.5");
}

// What plug-ins ask for must be there: a list of names that still wait may only get shorter.
TEST(PluginInterface, HoldsEveryFunction) {
    std::string neutral;
    if (fs::exists("unbuilt"))
        for (const auto& file : fs::directory_iterator("unbuilt"))
            neutral += read(file.path());
    std::set<std::string> waiting, known;
    std::ifstream list("tests/apibinding/waiting.txt");
    for (std::string name; std::getline(list, name);)
        known.insert(name);
    const auto check = [&](const std::string& name, bool exists) {
        if (!exists || neutral.find(' ' + name + '(') != std::string::npos ||
            neutral.find('*' + name + '(') != std::string::npos)
            waiting.insert(name);
    };
    long count = 0;
    const api_slot* const slots = api_slots(&count);
    for (long i = 0; i < count; ++i)
        check(slots[i].setter + strlen("fset_"), slots[i].function);
    std::ifstream exported("tests/apibinding/exported.txt");
    for (std::string name; std::getline(exported, name);)
        check(name, dlsym(RTLD_DEFAULT, name.c_str()));
    for (const std::string& name : waiting)
        EXPECT_TRUE(known.count(name)) << name << " is gone or neutral";
    for (const std::string& name : known)
        if (!waiting.count(name))
            std::cout << name << " is built: take it out of waiting.txt\n";
}
