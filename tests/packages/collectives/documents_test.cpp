// Patchers that are packed with all that they need, as collectives and as frozen devices, opened,
// changed and brought back into files: see support/toldstory.h.
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collectives/merging.h"
#include "packages/collectives/record.h"
#include "packages/dependencies.h"
#include "packages/files.h"
#include "packages/packages.h"
#include "packages/projects/records.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/patcherproject.h"
#include "platform/desktop.h"
#include "tests/packages/reportingpatchers.h"
#include "tests/support/atoms.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/searched.h"
#include "tests/support/stored.h"
#include "tests/support/texts.h"
#include "tests/support/toldstory.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/eventcontext.h"
#include "zub/legacy.h"
#include "zub/linklist.h"
#include "zub/loader.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/quit.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <cstring>
#include <filesystem>
#include <map>
#include <memory>
#include <regex>

namespace fs = std::filesystem;

namespace {

// Runs told stories against packed documents. Each word line of a story names a verb from the
// story's table, and the verbs change files in the test's folder, open, build, freeze or unfreeze
// documents, or set what the next question is answered with. Documents are held by name between
// verbs, so that one verb works on what another has opened. After that state() and told() put
// files, documents and messages into plain text that is the same on each machine and day. begin()
// sets all of this back, and has to run before the folder is used anew.
std::string s_asked;
// One answer serves all questions until the verb answer changes it or begin() puts it back to
// ADVISE_FIRST.
long s_answer; // to questions

class PackedDocuments : public ReportingPatchers, public testing::WithParamInterface<std::string> {
protected:
    using Words = ToldStory::Words;

    void SetUp() override {
        ReportingPatchers::SetUp();
        start_packages();
        // No dialog opens: the question goes into s_asked for told() and gets the prepared answer
        // at once. An explanation may be null, so it is checked before it is added.
        g_desktop.advise = [](void*, const char* message, const char* explanation, const char*,
                              const char*, const char*, long, long, long) {
            s_asked +=
                "asks " + std::string(message) + " " + (explanation ? explanation : "") + "\n";
            return s_answer;
        };
        story.begin = [this] { begin(); };
        story.state = [this] { return state(); };
        story.files = [this] { return files(); };
        // These only set the scene: files, searched folders and what is reported. All six are
        // defined in add_files() and none of them opens a document.
        story.preparing = {"write", "patcher", "erase", "move", "search", "report"};
        story.told = [this] {
            // Taking the text leaves s_asked empty, so that a question is told once and not again
            // with the next step.
            std::string all = std::exchange(s_asked, {});
            if (const std::string lines = posted(); !lines.empty())
                all += "posted " + lines + "\n";
            // Tells only that a loadbang came, not how many there were.
            if (banged().find("loadbang") != std::string::npos)
                all += "loadbangs\n";
            return masked(all);
        };
        add_files();
        add_documents();
        add_devices();
    }
    // begin() ends by making home the default path again, so that has to be cleaned once more
    // before the base class tears down.
    void TearDown() override {
        begin();
        project_clean_defaultpath(1);
        ReportingPatchers::TearDown();
    }

    // Goes from the top down: documents first, then the folders they were found in, then what is
    // still queued, and the files last, when nothing open uses them.
    void begin() {
        // The map is emptied before the first document is freed, so whatever runs during the
        // freeing can't find a freed one in it.
        for (const auto& [name, x] : std::exchange(documents, {}))
            object_free(x);
        searched.clear();
        reports.clear();
        s_answer = ADVISE_FIRST;
        turn();
        path_restoredefault(path_getapppath());
        pass_time(2000); // folders that were watched
        // The passed time can make more work due, which has to run while the files are still
        // there.
        turn();
        project_clean_defaultpath(1);
        // The folder itself stays, as the fixture goes on using its path.
        for (const auto& each : fs::directory_iterator(folder))
            fs::remove_all(each);
        // Comes after the loop, which removes home with all the rest.
        project_setdefaultpath(id("home"), 1);
    }
    // Work that runs may queue more work, so one round isn't enough. The fixed number ends the
    // loop even if something keeps queueing itself.
    static void turn() {
        for (int i = 0; i < 20; ++i)
            sched_dequeue();
    }

    // Takes out what differs between machines and runs. The temporary folder is replaced before
    // the test's folder: if it lay inside of that, its path would already begin with "~" and no
    // longer be found.
    std::string masked(std::string text) const {
        char temporary[PATH_NAME_SIZE] = "";
        path_topathname(path_tempfolder(), "", temporary);
        text = replaced(text, temporary, "(temporary)");
        text = replaced(text, folder.string(), "~");
        // Digits, hyphens and underscores after "discarded_" all belong to the match, so
        // "discarded_10-20_30" becomes "discarded_today", and "_coll_u12" becomes "_coll_".
        static const std::regex dates(R"(discarded_[-0-9_]+)"), unique(R"(_coll_u\d+)");
        text = std::regex_replace(text, dates, "discarded_today");
        return std::regex_replace(text, unique, "_coll_");
    }

    // --- What is compared

    ToldStory::State files() const {
        ToldStory::State all;
        for (const auto& each : fs::recursive_directory_iterator(folder)) {
            const std::string name = each.path().lexically_relative(folder);
            if (!each.is_regular_file() || each.path().filename().string().starts_with("."))
                continue;
            const std::string text = read(name);
            // Up to 39 characters are shown as they are. From 40 on there is only "long", so a
            // change from one long text to another doesn't show; stories need short texts where
            // the contents matter.
            all["file " + masked(name)] = text.size() < 40 ? text : "long";
        }
        return all;
    }
    // A path can stand for an open collective instead of a folder, which is why that is asked
    // first. Zero, and a path that has no name, give "nowhere".
    std::string place_of(t_pathid path) const {
        if (path > 0 && xpcoll_fromvolid(path))
            return "in " + std::string(xpcoll_fromvolid(path)->filename->name);
        char pathname[PATH_NAME_SIZE] = "";
        return path && !path_topathname(path, "", pathname) ? masked(pathname) : "nowhere";
    }
    // The boxes in it, and where the patchers in them come from.
    std::string describe(_jpatcher* x) const {
        std::string all = place_of(x->path) + " (";
        // Goes from the tail to the head, so the order in the stories is the reverse of the
        // list's.
        for (const linklistelem* e = x->boxes->tail; e; e = e->prev) {
            auto* const box = (_jbox*)e->thing;
            // The index starts at 0 and the call isn't repeated, so only the first patcher of an
            // object is followed.
            long index = 0;
            all += std::string(" ") + box->id->name;
            if (void* const inner = object_subpatcher(jbox_get_object(box), &index, nullptr))
                all += " " + describe((_jpatcher*)inner);
        }
        return all + " )";
    }
    // Files and documents share one map; the "file " in front of file names keeps them apart. A
    // document without file, place and boxes that can be saved reads "no file nowhere ( )".
    ToldStory::State state() const {
        ToldStory::State all = files();
        for (const auto& [name, x] : documents) {
            auto* const held = (xpcoll*)patcher_collective(x);
            all[name] = std::string(x->filename ? x->filename->name : "no file") + " " +
                        describe(x) +
                        (object_attr_getlong(x, "cansave"_sym) ? "" : " can't be saved") +
                        (held ? " out of " + std::string(held->filename->name) : "");
            // Conflicts exist only while a document has its collective, so this entry vanishes
            // once it is unfrozen.
            if (held)
                all[name + " conflicts"] = std::to_string(xpcoll_numconflicts(held)) + ", open " +
                                           std::to_string(xpcoll_numunresolvedconflicts(held));
        }
        return all;
    }

    // --- What is done

    void add_files() {
        auto& verbs = story.verbs;
        verbs["write"] = [this](const Words& w) { write(w[0], w[1]); };
        verbs["patcher"] = [this](const Words& w) { // its file, and the objects in it
            std::string boxes;
            // Boxes are numbered from 1, as w[0] is the file: "a.zubpat adder slider" gives o1
            // with adder and o2 with slider. Each starts with a comma because it follows what
            // patcher() has in its list already. An empty word ends the list.
            for (size_t i = 1; i < w.size() && !w[i].empty(); ++i)
                boxes += R"(, {"box": {"zubclass": "newobj", "id": "o)" + std::to_string(i) +
                         R"(", "text": ")" + w[i] + "\"}}";
            write(w[0], patcher(boxes));
        };
        verbs["erase"] = [this](const Words& w) { fs::remove_all(folder / w[0]); };
        verbs["move"] = [this](const Words& w) { fs::rename(folder / w[0], folder / w[1]); };
        verbs["search"] = [this](const Words& w) {
            // Held by name, so that forget or begin() can destroy the object again.
            searched[w[0]] = std::make_unique<Searched>(id(w[0]));
        };
        verbs["forget"] = [this](const Words& w) { searched.erase(w[0]); };
        verbs["report"] = [this](const Words& w) { // what all patchers need: a name, its folder
            if (w[0].empty())
                reports.clear();
            else
                reports.emplace_back(w[0], w[1]);
        };
        verbs["turn"] = [](const Words&) { turn(); }; // what waits until documents have opened
        verbs["answer"] = [](const Words& w) { s_answer = std::stol(w[0]); };
    }

    // Reads the list when a collector asks, so a later report also counts for documents that are
    // open already. Without a place only the name is told. With one, the disk decides: "kit" in
    // "source" is told as a folder if source/kit is one at that moment, and as a file otherwise,
    // even if nothing is there.
    void tell_needs(void* collector) const {
        for (const auto& [name, place] : reports)
            if (place.empty())
                fileusage_addfilename(collector, 0, name.c_str());
            else if (fs::is_directory(folder / place / name))
                fileusage_addfolder(collector, id(place + "/" + name), 0);
            else
                fileusage_addfile(collector, 0, name.c_str(), id(place));
    }
    static std::string describe_attributes(void* entry) {
        std::string all;
        // The member describe() hides the free function of that name, hence the "::" below.
        for (const char* const each : {"name", "type", "flags", "sources"})
            all += (all.empty() ? "" : " ") + ::describe(entry, each);
        return all;
    }
    // From here on the map owns the document, and close or begin() frees it. Null is told in the
    // story and not stored.
    void keep(const std::string& name, _jpatcher* x) {
        if (!x)
            return story.say("no document");
        documents[name] = x;
        // Only a document with a box "t" reports needs; others have nothing in them that could
        // speak for the list.
        if (jpatcher_getboxfromid(x, "t"_sym))
            let_report(x, [this](void* collector) { tell_needs(collector); });
    }

    void add_documents() {
        auto& verbs = story.verbs;
        verbs["load"] = [this](const Words& w) { // name, file, folder
            keep(w[0], (_jpatcher*)fileload(w[1].c_str(), id(w[2])));
        };
        verbs["needs"] = [this](const Words& w) { // all that is said of each file
            // Made anew each time, so it shows the document as it is now. at() throws for a name
            // that isn't held instead of going on with null.
            void* const list = dependencylist_new(documents.at(w[0]));
            for (long i = 0; i < dependencylist_getsize(list); ++i) {
                void* const each = dependencylist_getindex(list, i);
                story.say(masked(describe_attributes(each)) + " " +
                          place_of((t_pathid)object_attr_getlong(each, "path"_sym)));
            }
            for (const std::string& each : dependencylist_problems(list, 1))
                story.say("problem " + masked(each));
            object_free(list);
        };
        verbs["build"] = [this](const Words& w) { // file, flags, documents
            xpcoll* x = nullptr;
            long code = xpcoll_beginwrite(w[0].c_str(), id(), &x);
            // Stops at the first code that isn't 0, so documents after a failing one aren't added.
            for (size_t i = 2; !code && !w[i].empty(); ++i) {
                void* const list = dependencylist_new(documents.at(w[i]));
                code = dependencylist_buildcollective(list, x, std::stol(w[1]));
                object_free(list);
            }
            if (code)
                xpcoll_cancelwrite(x);
            // Ends the writing after a cancel as well, and its answer goes into the story either
            // way.
            story.say("answers " + std::to_string(xpcoll_endwrite(x)));
            // The problem text belongs to the collective, so it has to be read before that is
            // freed.
            if (!x->tables->problem.empty())
                story.say("problem " + masked(x->tables->problem));
            object_free(x);
        };
        verbs["open"] = [this](const Words& w) { // what its documents are called, and its file
            xpcoll* const x = xpcoll_open(w[1].c_str(), id(), filetype("zb@c"), 0, 0, nullptr);
            if (!x)
                return story.say("no collective");
            // Told before anything is loaded, so the entries show even if no document comes out.
            for (const linklistelem* e = xpcoll_getentries(x)->head; e; e = e->next) {
                const auto* const entry = (xpcentry*)e->thing;
                story.say(std::string(entry->name->name) + " flags " +
                          std::to_string(entry->flags));
            }
            // The callback below has no captures and reaches the list through this static pointer.
            // It is set at each call, since the list it points to ends with the verb.
            static std::vector<_jpatcher*>* taken;
            std::vector<_jpatcher*> loaded;
            taken = &loaded;
            const auto take = [](void*, xpcoll* from, void* document) {
                taken->push_back((_jpatcher*)document);
                // Ties the document to the collective it came from, which patcher_collective()
                // gives back later.
                jpatcher_setcoll(document, from);
            };
            // The plus turns the lambda into a plain function pointer, as only that can be cast to
            // method.
            xpcoll_setclientcallback(x, this, (method) + take);
            xpcoll_load(x, 0, nullptr);
            // With no document there is nothing that holds the collective, so it is freed here.
            if (loaded.empty())
                object_free(x);
            // The first has the plain name and the others count from 2: "a", "a2", "a3".
            for (size_t i = 0; i < loaded.size(); ++i)
                keep(w[0] + (i ? std::to_string(i + 1) : ""), loaded[i]);
        };
        verbs["close"] = [this](const Words& w) {
            object_free(documents.at(w[0]));
            documents.erase(w[0]);
        };
        verbs["find"] = [this](const Words& w) { // for a document
            // The search runs on behalf of the named document, or of none. It has to be ended
            // below, or later verbs would still search for this one.
            eventcontext_begin(EVENTCONTEXT_UNKNOWN, EVENTVARIANT_NONE, nullptr,
                               w[1].empty() ? nullptr : documents.at(w[1]));
            // The search gets a writable buffer of full size, and the name is told from there
            // afterwards, not from the story's word.
            char name[PATH_NAME_SIZE];
            snprintf(name, sizeof name, "%s", w[0].c_str());
            t_pathid path = 0;
            uint32_t type = 0;
            story.say(locatefile_extended(name, &path, &type, nullptr, 0)
                          ? "none"
                          : name + std::string(" ") + place_of(path));
            eventcontext_end();
        };
    }

    void add_devices() {
        auto& verbs = story.verbs;
        verbs["freeze"] = [this](const Words& w) { // into a file
            _jpatcher* const x = documents.at(w[0]);
            // A document that already has a project keeps it. Otherwise it is marked as a device
            // first and then gets its project, in the same order as in merging_test.cpp.
            if (!patcher_project(x)) {
                object_obex_storelong(x, "##kdev##"_sym, 1);
                project_newfromdevicepatcher(w[1].c_str(), x);
            }
            // Has to be set before the save, which then packs the files into the device.
            object_obex_storelong(x, "frozen"_sym, 1);
            story.say("answers " +
                      std::to_string(jpatcher_saveto(x, nullptr, w[1].c_str(), id("devices"), 0)));
        };
        verbs["compare"] = [this](const Words& w) {
            _jpatcher* const x = documents.at(w[0]);
            auto* const held = (xpcoll*)patcher_collective(x);
            if (!held)
                return story.say("isn't frozen");
            // Names are looked up in the document's own project while this lives, which is until
            // the verb ends.
            const InProject context((_project*)patcher_project(x));
            xpcoll_initmerge(held, 0);
        };
        verbs["choose"] = [this](const Words& w) { // an entry, and which one stays
            auto* const held = (xpcoll*)patcher_collective(documents.at(w[0]));
            // No collective and no such entry both end as "none".
            xpcentry* const entry =
                held ? xpcoll_getnamedentry(held, gensym(w[1].c_str())) : nullptr;
            if (!entry)
                return story.say("none");
            xpcentry_setmergeaction(entry, std::stol(w[2]));
        };
        verbs["unfreeze"] = [this](const Words& w) { jpatcher_unfreeze(documents.at(w[0])); };
        verbs["update"] = [this](const Words& w) { // a file that was edited
            // Takes the plain file name, such as "adder.zubpat", without a folder.
            object_method(documents.at(w[0]), "classupdate"_sym, gensym(w[1].c_str()));
        };
    }

    ToldStory story;
    // Plain pointers that this map owns.
    std::map<std::string, _jpatcher*> documents;
    std::map<std::string, std::unique_ptr<Searched>> searched;
    // Name and place. The place is relative to the test's folder, and an empty one means that only
    // the name is known.
    std::vector<std::pair<std::string, std::string>> reports;
    // Made with the fixture, and so before SetUp() replaces advise.
    const KeptDesktop desktop;
};

} // namespace

TEST_P(PackedDocuments, EndAsTheyDid) {
    story.tell("tests/packages/collectives/documents/" + GetParam() + ".txt");
}

// The story's name is also the name of the test, so GoogleTest needs it to be unique and of
// letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(, PackedDocuments,
                         testing::ValuesIn(stories_in("tests/packages/collectives/documents")),
                         [](const auto& each) { return each.param; });

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
