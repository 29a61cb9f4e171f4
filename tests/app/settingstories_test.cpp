// Settings and texts that were declared, changed here and in their files, kept over many starts:
// see support/toldstory.h. "$" stands in front of names that only this story has.
#include "app/settings/preferences.h"
#include "app/settings/translation.h"
#include "files/searchpath/searchpath.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "tests/app/support/application.h"
#include "tests/support/atoms.h"
#include "tests/support/objects.h"
#include "tests/support/texts.h"
#include "tests/support/toldstory.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/fileformat.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/translation.h"

#include <nlohmann/json.hpp>

#include <filesystem>
#include <map>
#include <set>

namespace {

constexpr char file[] = "zubpreferences.zubpref";
// The callbacks handed to the preferences are plain functions without captures, so they leave what
// they hear here until story.told collects it.
std::string s_heard;

class SettingStories : public ApplicationTest, public testing::WithParamInterface<std::string> {
protected:
    using Words = ToldStory::Words;

    void SetUp() override {
        // The base class comes first, as the test's folder has to exist before the support path
        // can point into it. The former path is kept for TearDown.
        ApplicationTest::SetUp();
        fileformat_init();
        support = path_getsupportpath();
        path_setsupportpath(id("support"));
        // The story calls these back while it is told: begin() for a fresh start and state() for
        // what is compared.
        story.begin = [this] { begin(); };
        story.state = [this] { return state(); };
        story.files = [] { return ToldStory::State(); };
        story.preparing = {"write"};
        story.told = [this] {
            // Taking the text also empties it, so that each call tells only what is new. What was
            // asked and posted comes after what the callbacks heard.
            std::string all = std::exchange(s_heard, {});
            for (const std::string& text : {asked(), posted()})
                all += text.empty() ? "" : "told " + text + "\n";
            return named(all);
        };
        add_verbs();
    }
    void TearDown() override {
        // Cleans up while the support path still points into the test's folder. Only then is the
        // former one put back.
        begin();
        path_setsupportpath(support);
        localize_init(); // the labels that other tests expect
        ApplicationTest::TearDown();
    }
    void begin() {
        // Shutting down comes before the settings are cleared, so that anything it still writes
        // goes with them. The folders leave the search path before they are deleted.
        preferences_shutdown();
        translation_core_map(nullptr);
        leave_folders();
        clear_settings();
        std::filesystem::remove_all(folder / "support");
        id("support");
        // These two are watched in every story. Others join when a verb names them.
        mentioned = {"wiggletime", "translation"};
        preferences_defaults();
        answer("");
    }
    static void leave_folders() {
        // The ids are gathered first because path_remove changes the list that is being walked.
        std::vector<t_pathid> all;
        for (const pathlink* each = s_pathlist_search; each; each = each->next)
            all.push_back(each->id);
        for (const t_pathid each : all)
            if (path_of(each).find("/support") != std::string::npos)
                path_remove(&s_pathlist_search, each, 0);
    }

    // --- What is compared

    std::string own(std::string text) const {
        // In the story "colours", "$size" becomes "story_colours_size". Stories run in one
        // process, and this keeps their settings apart.
        return replaced(text, "$", "story_" + GetParam() + "_");
    }
    std::string named(std::string text) const {
        // The reverse of own(), and the test's folder becomes "~", so that stored stories don't
        // depend on where they run.
        for (const auto& [longer, shorter] :
             {std::pair("story_" + GetParam() + "_", "$"), {folder.string(), "~"}})
            text = replaced(text, longer, shorter);
        return text;
    }
    static std::string path_of(t_pathid each) {
        // Starts out empty, so that an id without a path gives empty text.
        char pathname[PATH_NAME_SIZE] = "";
        path_toabsolutesystempath(each, nullptr, pathname);
        return pathname;
    }
    static std::string described(const char* name) {
        // The value comes first, then those properties of the setting that have one, such as "
        // category=Interface".
        std::string all = describe("zub"_sym->thing, name);
        for (const char* const about : {"label", "category", "style", "invisible", "save"}) {
            long count = 0;
            // Set back to null in each round, as it is freed whether or not the call delivered
            // anything.
            atom* atoms = nullptr;
            if (!class_attr_attr_getvalueof(preferences_class(), gensym(name), gensym(about),
                                            &count, &atoms) &&
                count)
                all += std::string(" ") + about + "=" + describe(count, atoms);
            sysmem_freeptr(atoms);
        }
        return all;
    }
    ToldStory::State state() const {
        ToldStory::State all;
        // Parsing without exceptions turns a damaged or missing file into a value that is no
        // object, so it simply adds no "saved" lines.
        const auto saved = nlohmann::json::parse(read_settings(file), nullptr, false);
        for (const std::string& each : mentioned) {
            // The value in use and the one in the file are separate entries, which shows a change
            // that hasn't been written yet.
            if (class_attr_get(preferences_class(), gensym(each.c_str())))
                all[named(each)] = described(each.c_str());
            if (saved.is_object() && saved.contains("preferences") &&
                saved["preferences"].contains(each))
                all["saved " + named(each)] = saved["preferences"][each].dump();
        }
        // These files appear in the state only once they exist: read_settings gives "(none)" for a
        // missing one.
        for (const char* const each : {"translation2.zubpref", "zubpreferences.zubpref.damaged"})
            if (const std::string text = read_settings(each); text != "(none)")
                all[each] = nlohmann::json::parse(text, nullptr, false).dump();
        // Fixed samples that show which translation is in force at the moment.
        for (const char* const each : {"Open", "Close", "%d boxes"})
            all[std::string("text ") + each] = str_tr(each);
        // Only folders below the test's own are listed, as others depend on the machine. They keep
        // the order of the search path.
        for (const pathlink* each = s_pathlist_search; each; each = each->next)
            if (const std::string path = path_of(each->id); path.starts_with(folder.string()))
                all["searched"] += named(path) + " ";
        return all;
    }

    // --- What is done

    void add_verbs() {
        auto& verbs = story.verbs;
        // Words are taken by position, so a story has to give each verb as many as it reads here,
        // empty ones included.
        verbs["write"] = [this](const Words& w) { write("support/" + w[0], w[1]); };
        // The content goes through own() as well, so that a file can hold settings written with
        // "$".
        verbs["file"] = [this](const Words& w) { write_settings(w[0], own(w[1])); };
        // With "end" this makes up one run of the program, and a story may repeat the two to see
        // what outlasts a restart.
        verbs["start"] = [](const Words&) {
            translation_init();
            translation_initpreferences();
            preferences_startup();
        };
        verbs["end"] = [](const Words&) { preferences_shutdown(); };
        verbs["replace"] = [this](const Words&) { // the program's folders by translated ones
            // The folders have to be on the search path before translation_initpaths can exchange
            // them. Those that the story didn't write are left out.
            for (const char* const name : {"help", "docs", "tours"})
                if (std::filesystem::exists(folder / "support" / name))
                    path_addpath(id(std::string("support/") + name), 1, 0);
            translation_initpaths();
        };
        verbs["define"] = [this](const Words& w) { // name, type, label, flags, and whether it hears
            mentioned.insert(own(w[0]));
            const auto set = [](void*, void*, long count, atom* atoms) -> long {
                s_heard += "sets " + describe(count, atoms) + "\n";
                return 0;
            };
            // An empty label also leaves out the category, and an empty fifth word the setter. The
            // plus turns the lambda into a plain function pointer, which can then be cast.
            preferences_define(own(w[0]).c_str(), w[1].c_str(),
                               w[2].empty() ? nullptr : w[2].c_str(), nullptr,
                               w[2].empty() ? nullptr : "Interface", 0, nullptr,
                               w[4].empty() ? nullptr : (method) + set, std::stol(w[3]));
        };
        verbs["option"] = [this](const Words& w) { // name, label, flags
            // The preferences are given the address of the value, so it has to outlive the story.
            // Entries of a std::map don't move when others are added.
            static std::map<std::string, int8_t> options;
            mentioned.insert(own(w[0]));
            const auto tell = [](void*, long value) {
                s_heard += "switched to " + std::to_string(value) + "\n";
            };
            preferences_defineoption(own(w[0]).c_str(), w[1].c_str(), "Interface",
                                     &options[own(w[0])], (method) + tell, std::stol(w[2]));
        };
        verbs["set"] = [this](const Words& w) {
            mentioned.insert(own(w[0]));
            std::vector<atom> atoms = atoms_from_text(w[1]);
            preferences_setatoms(own(w[0]).c_str(), (long)atoms.size(), atoms.data());
        };
        verbs["get"] = [this](const Words& w) { // by each function
            const std::string name = own(w[0]);
            mentioned.insert(name);
            symbol* const text = preferences_getsym(name.c_str());
            atom stored{};
            // Here a result other than 0 means that nothing was found, whereas
            // preferences_getstored below says so with 0. The two conditions are therefore
            // opposite.
            const long unknown = preferences_getatomforkey(gensym(name.c_str()), &stored);
            story.say(std::to_string(preferences_getlong(name.c_str())) + " " +
                      std::to_string(preferences_getchar(name.c_str())) + " " +
                      std::to_string(preferences_getfloat(name.c_str())) + " " +
                      (text ? text->name : "none") + ", restored " +
                      (unknown ? "none" : describe(1, &stored)));
            atom now{};
            story.say("in the file " + (preferences_getstored(gensym(name.c_str()), &now)
                                            ? describe(1, &now)
                                            : std::string("none")));
        };
        verbs["turn"] = [](const Words&) {
            // Several rounds, so that work which is put off again in one of them can still run.
            for (int i = 0; i < 3; ++i)
                sched_dequeue();
        };
        verbs["save"] = [](const Words&) { preferences_savenow(); };
        verbs["language"] = [](const Words& w) { translation_set(gensym(w[0].c_str())); };
        verbs["answer"] = [this](const Words& w) { answer(w[0]); };
        verbs["label"] = [this](const Words& w) { // of an element
            // The labels are loaded anew, so that the lookup follows the language set by then.
            localize_init();
            const char* label = nullptr;
            localize_lookupstring(gensym(w[0].c_str()), gensym(w[1].c_str()), &label);
            story.say(label);
        };
        verbs["interface"] = [this](const Words& w) {
            t_pathid place = 0;
            translation_getinterfacepath(w[0].c_str(), &place);
            // Without its folders: the program may lie anywhere.
            story.say(std::filesystem::path(path_of(place)).filename().string());
        };
    }

    ToldStory story;
    // Full names, after own(), of the settings that state() describes. The set keeps them sorted
    // and single, so the order in which verbs name them doesn't matter.
    std::set<std::string> mentioned;
    t_pathid support = 0;
};

} // namespace

TEST_P(SettingStories, EndAsTheyDid) {
    // The parameter is the name of the story's file without its ending.
    story.tell("tests/app/settings/stories/" + GetParam() + ".txt");
}

// Each file in the folder becomes a test of its own, so a new story needs no code. Its name
// becomes the test's name, for which gtest accepts only letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(, SettingStories,
                         testing::ValuesIn(stories_in("tests/app/settings/stories")),
                         [](const auto& each) { return each.param; });

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
