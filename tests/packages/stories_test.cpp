// Which packages and collections there are after each change, whole: see support/toldstory.h.
#include "files/userfolders/preferencefolder.h"
#include "files/userfolders/productfolder.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collections.h"
#include "patcher/windowcalls.h"
#include "tests/packages/archives.h"
#include "tests/packages/packagestest.h"
#include "tests/support/fromjson.h"
#include "tests/support/listener.h"
#include "tests/support/texts.h"
#include "tests/support/toldstory.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/class.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <regex>

namespace fs = std::filesystem;

namespace {

// Filled by hear() and emptied by story.told, so each telling holds only what was said since the
// one before.
std::string s_said; // to those who show packages

void hear(const std::string& line) {
    s_said += line + "\n";
}

// The class is made and registered once, in the initializer of a static, since every test asks for
// a new manager in the same process. Its objects need no room beyond the object header.
object* new_manager() {
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("testmanager", nullptr, nullptr, sizeof(::object), nullptr, 0);
        class_addmethod(
            made, (method) + [](void*) { hear("tells the package manager"); }, "package_changed",
            ATYPE_CANT, 0);
        class_register("nobox"_sym, made);
        return made;
    }();
    return (object*)object_alloc(c);
}

// The verbs change packages and collections, state() describes everything as it then stands, and
// the "told" hook gives what was said on the way. SetUp() ties the three to the story and puts
// listeners where the program would have its package manager and windows.
class PackageStories : public PackagesTest, public testing::WithParamInterface<std::string> {
protected:
    using Words = ToldStory::Words;

    void SetUp() override {
        PackagesTest::SetUp();
        collection_initclass();
        // These lambdas capture nothing, because they become plain function pointers. That is why
        // hear() writes to a static and not to a field.
        g_windows.lessonbrowser_harvestlessons = [] { hear("looks for lessons"); };
        g_windows.unibrowser_search_dosearch = [](const char* text, _dictionary* result) -> long {
            hear(std::string("searches ") + text);
            // The answer is the same for any text: one record with a "_filename" and one without.
            // It is cloned into the caller's dictionary, so the parsed one can be freed here.
            _dictionary* const found =
                parse_record(R"({"sqlresult": [{"_filename": "loud.wav"}, {"other": 1}]})");
            dictionary_clone_to_existing(found, result);
            object_free(found);
            return 0;
        };
        // The manager that was there is kept in the field, to be put back by TearDown().
        manager = std::exchange("##zidozozev_pman##"_sym->thing, (void*)new_manager());
        listener.attach("##collectionmanager##"_sym->thing);
        story.begin = [this] { begin(); };
        story.state = [this] { return state(); };
        story.files = [this] { return files(); };
        story.preparing = {"package", "write", "erase"};
        // What was heard comes first and what was posted after it, whatever their real order. A
        // quiet step gives an empty text, as the word "posted" is left out when there are no
        // lines.
        story.told = [this] {
            std::string all = std::exchange(s_said, {});
            if (const std::string lines = posted(); !lines.empty())
                all += "posted " + lines + "\n";
            return masked(all);
        };
        add_packageverbs();
        add_collectionverbs();
    }
    // The clearing comes first, while the test's manager and window calls are still in place. The
    // old manager is back in its symbol before the test's own is freed, so the symbol never points
    // to a freed object.
    void TearDown() override {
        begin();
        object_free(std::exchange("##zidozozev_pman##"_sym->thing, manager));
        g_windows = windows;
        PackagesTest::TearDown();
    }

    // Files go before packages_path_build(), so that it reads folders that are already empty.
    // TearDown() calls this too, and so leaves nothing of the last story behind.
    void begin() {
        fs::remove_all(folder / "user/Packages (removed)");
        // Only the contents go. The folders themselves must stay, as directory_iterator throws
        // when one is missing.
        for (const char* const each : {"program", "beside", "user/Packages"})
            for (const auto& item : fs::directory_iterator(folder / each))
                fs::remove_all(item);
        // Goes by the list as the last story left it, before the folders are read again.
        for (symbol* const name : keys_of(packages_list()))
            packages_setremoved(name, false);
        packages_prefdict_update(dictionary_new());
        packages_path_build();
        path_deletefolder(product_folder(), "collections");
    }

    // Takes out what differs between runs or machines, so that the texts can be compared.
    std::string masked(std::string text) const {
        text = replaced(text, folder.string(), "~");
        // With these, {"vol":-3,"a":1} becomes {"a":1}, and loud_Jan_5__1030_x.zubpack becomes
        // loud.zubpack, since the lookahead keeps the ending. The raw string needs its delimiter x
        // because the pattern itself has a parenthesis followed by a quote, which would end it
        // early.
        static const std::regex dates(
            R"x("(vol|basevol)":-?\d+,?|,"installdate":\d+|,"installedfiles":"\d+"|_[A-Z][a-z]{2}_\d+__\d{4}_[^ /]*(?=\.zubpack))x");
        return std::regex_replace(text, dates, "");
    }

    ToldStory::State files() const {
        ToldStory::State all;
        for (const char* const each : {"program", "beside", "user"})
            all["files " + std::string(each)] = masked(listing(each));
        return all;
    }
    ToldStory::State state() {
        ToldStory::State all = files();
        for (symbol* const name : keys_of(packages_list())) {
            // A clone, because the entries deleted below must stay in the info that the packages
            // themselves use.
            _dictionary* const info = dictionary_clone(packages_info(name));
            // The date changes with each run, but whether there is one matters. It is noted before
            // the entry is deleted, and shows as the word "installed" after the dictionary.
            const bool dated = dictionary_hasentry(info, "installdate"_sym);
            dictionary_deleteentry(info, "installdate"_sym);
            dictionary_deleteentry(info, "installedfiles"_sym);
            all["package " + std::string(name->name)] =
                masked(json(info)) + (dated ? " installed" : "");
            object_free(info);
        }
        std::string searched;
        // The order of the search path is kept, as it is part of the result. Folders outside the
        // test's own are passed over, since they depend on the machine.
        for (const pathlink* each = s_pathlist_search; each; each = each->next) {
            char pathname[PATH_NAME_SIZE] = "";
            path_topathname(each->id, "", pathname);
            if (strstr(pathname, folder.c_str()))
                searched += masked(pathname) + " ";
        }
        all["searched"] = searched;
        all["chosen"] = json(packages_prefdict_get());
        for (symbol* const name : collection_names(COLLECTIONS_USER | COLLECTIONS_PACKAGES))
            all["collection " + std::string(name->name)] = describe(name);
        return all;
    }
    // Gives the collection's dictionary and then the one of the files it stands for. Both are
    // turned to text before anything is freed, and all three objects belong to this function.
    static std::string describe(symbol* name) {
        collection* const found =
            collection_findnamed(name, COLLECTIONS_USER | COLLECTIONS_PACKAGES);
        if (!found)
            return "none";
        _dictionary *const d = collection_todictionary(found), *files = nullptr;
        collection_maketestdictionary(found, &files);
        const std::string all = json(d) + " stands for " + json(files);
        object_free(files);
        object_free(d);
        object_free(found);
        return all;
    }

    void answer(long value) { story.say("answers " + std::to_string(value)); }

    // Verbs take their words by place and test for an empty word, not for the number of words.
    void add_packageverbs() {
        auto& verbs = story.verbs;
        verbs["package"] = [this](const Words& w) { add(w[0], w[1].empty() ? "{}" : w[1]); };
        verbs["write"] = [this](const Words& w) { write(w[0], w[1]); };
        verbs["erase"] = [this](const Words& w) { fs::remove_all(folder / w[0]); };
        // The link comes first in the story and its target second, the reverse of what
        // create_symlink() takes.
        verbs["link"] = [this](const Words& w) {
            fs::create_symlink(folder / w[1], folder / w[0]);
        };
        verbs["read"] = [](const Words&) { packages_path_build(); };
        verbs["rebuild"] = [](const Words&) { packages_rebuild(1); };
        verbs["enable"] = [](const Words& w) {
            packages_enablepackage_internal(gensym(w[0].c_str()), std::stol(w[1]), 1);
        };
        verbs["choose"] = [this](const Words& w) {
            answer(packages_setactivedomain(gensym(w[0].c_str()), std::stol(w[1])));
        };
        verbs["remove"] = [this](const Words& w) {
            answer(packages_removepackage(gensym(w[0].c_str())));
        };
        verbs["install"] = [this](const Words& w) { // its description and a file
            make_zip(folder / "new.zubpack",
                     {{"it/package-info.json", w[0]}, {"it/" + w[1], "text"}});
            // Both flags are on unless the story says otherwise: "new" as third word turns off the
            // first, "unmarked" as fourth the second. Any other word, or an empty one, leaves them
            // on.
            answer(packages_unpack("new.zubpack", id(), w[2] != "new", w[3] != "unmarked"));
            fs::remove(folder / "new.zubpack");
        };
        verbs["about"] = [this](const Words& w) {
            symbol* const name = gensym(w[0].c_str());
            const t_pathid place = packages_getpackagepath(w[0].c_str());
            story.say("at " + masked(pathname_of(place)));
            story.say("in any case " +
                      masked(pathname_of(packages_getpackagepath_caseinsensitive(w[0].c_str()))));
            story.say("called " + std::string(packages_checkduplicatepackagename(name)->name) +
                      ", " + packages_verifypackagename(name)->name + ", " +
                      packages_getlogicalname(name)->name);
            story.say("enabled " + std::to_string(packages_getenable(name)) + " chosen " +
                      std::to_string(packages_getactivedomain(name)) + " modified " +
                      std::to_string(packages_ismodified(name)) + " code " +
                      std::to_string(packages_needsrestart(place)) + " lessons " +
                      std::to_string(packages_containslesson(place)));
            // A domain that has no info adds no line. The info is freed here, unlike that of
            // packages_info(), which state() only clones.
            for (const long domain : {1, 4, 16, 32}) {
                _dictionary* const info = packages_getinfo_fordomain(name, domain);
                if (info)
                    story.say("of " + std::to_string(domain) + " " + masked(json(info)));
                object_free(info);
            }
        };
        verbs["folders"] = [this](const Words& w) {
            _linklist* const all =
                packages_createsubpathlist(w[0].c_str(), w[1].empty() ? 0L : (long)id(w[1]));
            // The list holds path ids in place of pointers, so each item is cast back to a number
            // and never followed.
            for (long i = 0; i < linklist_getsize(all); ++i)
                story.say(masked(pathname_of((t_pathid)(intptr_t)linklist_getindex(all, i))));
            object_free(all);
        };
        verbs["ask"] = [this](const Words& w) { // the same by a message, as scripts do
            void* const packages = object_new("nobox"_sym, "packages"_sym);
            atom name, result{};
            atom_setsym(&name, gensym(w[0].c_str()));
            object_method_typed(packages, "getsubpaths"_sym, 1, &name, &result);
            // Null when the answer is not an atomarray, and then nothing is said.
            auto* const all = (_atomarray*)atom_getobjclass(&result, "atomarray"_sym);
            for (long i = 0; all && i < all->ac; ++i)
                story.say(masked(atom_getsym(all->av + i)->name));
            object_free(all);
            object_free(packages);
        };
        verbs["versions"] = [this](const Words&) {
            _dictionary* const all = packages_cloneinfo(1);
            story.say(json(all));
            object_free(all);
        };
    }
    // Both a zero id and a failed conversion, which path_topathname() reports by a result other
    // than zero, give "nowhere".
    static std::string pathname_of(t_pathid place) {
        char pathname[PATH_NAME_SIZE] = "";
        return place && !path_topathname(place, "", pathname) ? pathname : "nowhere";
    }

    void add_collectionverbs() {
        auto& verbs = story.verbs;
        verbs["collect"] = [this](const Words& w) {
            _dictionary* const d = parse_record(w[0].c_str());
            answer(collection_updatefromdictionary(d));
            object_free(d);
        };
        verbs["recollect"] = [this](const Words& w) {
            answer(collection_renamenamed(gensym(w[0].c_str()), gensym(w[1].c_str())));
        };
        verbs["uncollect"] = [this](const Words& w) {
            answer(collection_deletenamed(gensym(w[0].c_str())));
        };
        // Speaks through hear() and not story.say(), so its lines stand in order among the
        // messages that the listener hears.
        verbs["all"] = [](const Words&) {
            _atomarray* all = nullptr;
            collection_getall(&all, COLLECTIONS_USER | COLLECTIONS_PACKAGES);
            for (long i = 0; i < all->ac; ++i)
                hear(json((_dictionary*)atom_getobj(all->av + i)));
            object_free(all);
        };
        // Reads the same file in two ways, first name by name and then as one array, so a story
        // shows whether they agree.
        verbs["list"] = [this](const Words& w) { // a file of many, in a folder
            long count = 0;
            symbol** names = nullptr;
            answer(collection_getnamesinvol(w[0].c_str(), id(w[1]), &count, &names));
            for (long i = 0; i < count; ++i) {
                collection* const each = collection_getnamedinvol(w[0].c_str(), id(w[1]), names[i]);
                // A name may have no collection. Null then goes on to json() and object_free().
                _dictionary* const d = each ? collection_todictionary(each) : nullptr;
                story.say(std::string(names[i]->name) + " " + json(d));
                object_free(d);
                object_free(each);
            }
            sysmem_freeptr(names);
            _atomarray* const all = collection_getatomarrayforvol(w[0].c_str(), id(w[1]));
            for (long i = 0; all && i < all->ac; ++i)
                story.say("whole " + json((_dictionary*)atom_getobj(all->av + i)));
            object_free(all);
        };
    }

    ToldStory story;
    void* manager = nullptr;
    // Copied when the fixture is made, before SetUp() replaces any of the calls.
    const window_calls windows = g_windows;
    // The data of each message is taken to be the symbol that names the collection, without a
    // check.
    Listener listener{[](symbol* message, void*, void* data) {
        hear("collection " + std::string(message->name) + " " + ((symbol*)data)->name);
    }};
};

} // namespace

TEST_P(PackageStories, EndAsTheyDid) {
    story.tell("tests/packages/stories/" + GetParam() + ".txt");
}

// Each story in the folder is a test of its own, so a new one needs no code. The file's name
// becomes the test's, as in EndAsTheyDid/loud for loud.txt, so it may have only letters, digits
// and underscores.
INSTANTIATE_TEST_SUITE_P(, PackageStories, testing::ValuesIn(stories_in("tests/packages/stories")),
                         [](const auto& each) { return each.param; });

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
