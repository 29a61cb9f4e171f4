// What comes of files that are opened in every way there is, as calls.txt tells.
#include "files/loading/extras.h"
#include "files/loading/openers.h"
#include "files/loading/startupfiles.h"
#include "files/loading/wholefile.h"
#include "files/loading/xmlfile.h"
#include "files/userfolders/preferencefolder.h"
#include "kernel/upcalls.h"
#include "platform/desktop.h"
#include "tests/files/support/calls.h"
#include "tests/support/atoms.h"
#include "tests/support/failing.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/receiver.h"
#include "tests/support/stored.h"
#include "zub/attr.h"
#include "zub/binbuf.h"
#include "zub/class.h"
#include "zub/fileformat.h"
#include "zub/format.h"
#include "zub/linklist.h"
#include "zub/loader.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"
#include "zub/xmltree.h"

#include <cstring>
#include <regex>
#include <utility>

namespace {

class LoadingCalls : public CallStories {
protected:
    struct program { // the object "zub"
        object ob;
        symbol* translation;
    };
    struct window {
        object ob;
        long listed;
    };

    void SetUp() override {
        CallStories::SetUp();
        xmlfile_init();
        zubclass* const zub =
            class_new("loadingzub", nullptr, nullptr, sizeof(program), nullptr, 0);
        class_addmethod(zub, (method)recent_recentfile, "recentfile", ATYPE_SYM, ATYPE_SYM,
                        ATYPE_DEFLONG, 0);
        class_addmethod(
            zub,
            (method) +
                [](void*, long major, long minor, long revision) {
                    log("made by version " + std::to_string(major) + "." + std::to_string(minor) +
                        "." + std::to_string(revision));
                },
            "checkpatcherversion", ATYPE_CANT, 0);
        class_addattr(zub, attr_offset_new("translation", gensym("symbol"), 0, nullptr, nullptr,
                                           offsetof(program, translation)));
        own = (program*)object_alloc(zub);
        own->translation = gensym("English (en)");
        gensym("zub")->thing = own;
        zubclass* const windows =
            class_new("loadingwindow", nullptr, nullptr, sizeof(window), nullptr, 0);
        class_addattr(windows, attr_offset_new("listwindow", gensym("long"), 0, nullptr, nullptr,
                                               offsetof(window, listed)));
        s_window = (window*)object_alloc(windows);
        g_upcalls.jpatcher_get_firstview = [](void*) { return (void*)s_window; };
        settings = {"recentitems.txt"};
        const auto begin = story.begin;
        story.begin = [begin] {
            t_pathid place = 0;
            if (!preferences_path(nullptr, 0, &place))
                path_deletefile("recentitems.txt", place);
            s_window->listed = 1;
            begin();
        };
        const auto state = story.state;
        story.state = [state] {
            static const std::regex date(" -?[0-9]{8,};");
            ToldStory::State all = state();
            std::string& recent = all["settings recentitems.txt"];
            recent = std::regex_replace(recent, date, ";");
            all["the window's name"] = s_window->listed ? "is listed" : "isn't listed";
            if (g_zub_no_unlock)
                all["new patchers"] = "stay closed";
            if (gensym("#P")->thing || gensym("inhibit_subpatcher_vis")->thing)
                all["a patcher"] = "is being made";
            return all;
        };
        for (const auto& [suffix, type] : {std::pair{".testproj", "mPrj"},
                                           {".testzip", "mZip"},
                                           {".testlesson", "mLsn"},
                                           {".testpack", "mPak"},
                                           {".testcoll", "zb@c"},
                                           {".testdev", "kdev"},
                                           {".json", "JSON"}})
            fileformat_add(gensym(suffix), gensym(type), 0, gensym(""), gensym("x"));
        g_upcalls.project_load = [](const char* name, short) { return opened("project", name); };
        g_upcalls.project_unpack = [](const char* name, short) { return opened("archive", name); };
        g_upcalls.lesson_open = [](const char* name, short, long show) {
            return opened(show ? "lesson" : "hidden lesson", name);
        };
        g_upcalls.opened_load = [](const char* name, short, uint32_t type) -> long {
            log("offers " + std::string(name) + " " + typed(type));
            return 0;
        };
        g_upcalls.jed_openfile = [](const char* name, short) -> long {
            log("edits " + std::string(name));
            return 0;
        };
        g_upcalls.jed_binbuf = [](binbuf*) { log("edits messages"); };
        g_upcalls.xpcoll_open = [](const char* name, short, uint32_t type, long load, long count,
                                   atom*) {
            log("opens the collective " + std::string(name) + " " + typed(type) + " " +
                std::to_string(load) + " " + std::to_string(count));
            return (void*)nullptr;
        };
        g_show_collective = [](const char* name, short) {
            return (long)!strcmp(name, "shown.testcoll");
        };
        g_open_package = [](const char* name, short) -> long {
            log("installs " + std::string(name));
            return 0;
        };
        g_open_device = [](const char* name, short) { return opened("device", name); };
        g_desktop.advise = [](void*, const char* message, const char*, const char*, const char*,
                              const char*, long, long, long) {
            log("warns: " + std::string(message));
            return 1L;
        };
        g_desktop.getfile = [](char* name, short* path, uint32_t* type, const uint32_t*, long count,
                               short, const char*, const char*) {
            log("asks for one of " + std::to_string(count) + " types");
            strcpy(name, present->chosen.c_str());
            *path = present->folder_of(".");
            *type = 0;
            return (long)present->chosen.empty();
        };
        g_desktop.savefile = [](char* name, short* path, uint32_t* type, const uint32_t*, long,
                                short, const char* proposed, const char*, const char*, long) {
            log("asks where to save " + std::string(proposed));
            strcpy(name, present->chosen.c_str());
            *path = present->folder_of(".");
            *type = 0;
            return (long)present->chosen.empty();
        };
        // The Extras menu: its third item is "tool.zubpat", in the folder that was listed last.
        g_upcalls.jmenu_enumerate_path = [](void*, void*, short path, long options,
                                            long (*skip)(uint32_t, const char*), void*, _hashtab*,
                                            const char*) {
            s_listed = path;
            log("lists " + present->named(path) + " " + std::to_string(options) + ", but " +
                (skip(0, "a.zubpat") ? "no patchers" : "") +
                (skip(0, "a.zubhelp") ? "no help" : ""));
        };
        g_upcalls.jmenu_enumerate_getfile = [](_hashtab*, long item, uint32_t*, char* name,
                                               short* path, long*) {
            *path = s_listed;
            strcpy(name, item == 3 ? "tool.zubpat" : "");
            return 0L;
        };
        g_upcalls.jmenu_enumerate_getfilebyname = [](_hashtab*, const char* item, uint32_t*,
                                                     char* name, short* path, long*) {
            *path = s_listed;
            strcpy(name, item);
            return (long)strcmp(item, "tool.zubpat");
        };
        g_upcalls.packages_createsubpathlist = [](const char* name, long) {
            _linklist* const folders = linklist_new();
            linklist_flags(folders, KFLAG_DATA);
            for (const char* const package : {"one/", "two/"})
                if (const t_pathid id =
                        pathid_fromdiskpath(present->folder / (package + std::string(name))))
                    linklist_append(folders, (void*)(intptr_t)id);
            return folders;
        };
        present = this;
    }

    static inline t_pathid s_listed;
    static inline window* s_window;
    program* own = nullptr;

    static void* opened(const char* what, const char* name) {
        log("opens the " + std::string(what) + " " + name);
        return nullptr;
    }
    static std::vector<atom> atoms_of(const std::string& text) {
        long count = 0;
        atom* atoms = nullptr;
        atom_setparse(&count, &atoms, text.c_str());
        const std::vector<atom> all(atoms, atoms + count);
        sysmem_freeptr(atoms);
        return all;
    }
    void made(void* x) {
        story.say(x ? "answers an object" : "answers none");
        if (x)
            object_free(x);
    }

    static inline LoadingCalls* present;
    const KeptDesktop desktop;
    std::string chosen; // in dialogs
};

} // namespace

TEST_F(LoadingCalls, AreAsStored) {
#define ADD(function) add(#function, function)
    ADD(open_chosen);
    ADD(loader_holdspatcher);
    ADD(menuload);
    ADD(menuload_doload);
    ADD(dropload);
    ADD(fileload);
    ADD(fileload_type);
    ADD(fileload_unique);
    ADD(primload);
    ADD(primload_type);
    ADD(stringload);
    ADD(stringload_unique);
    ADD(jpatcher_dictionaryfile_isjpatcher);
    ADD(startupfile);
    ADD(startup_load_one);
    ADD(startup_doload);
    ADD(startup_load);
    ADD(onecopy_fileload);
    ADD(extras_openfile);
    ADD(extras_setpath);
    ADD(extras_enumerate);
    ADD(extras_packages_enumerate);
    ADD(extras_fromcmd);
    ADD(extras_packages_fromcmd);
    ADD(extras_fromname);
    ADD(extras_update);
    ADD(jpatcher_bulk_load_begin);
    ADD(jpatcher_bulk_load_end);
    ADD(force_install);
    ADD(external_load);
    ADD(external_fragload);
    ADD(external_loadfailset);
    ADD(external_loadfailcheck);
    ADD(external_loadfailclear);
    ADD(nametab_objectcount);
    ADD(nametab_objectname);
    ADD(nametab_helptab);
    ADD(nametab_filename_for_helpname);
    ADD(path_createsysfile);
    ADD(path_fileinfo);
    ADD(auxtable_checksym);
#undef ADD
    auto& verbs = story.verbs;
    verbs["nametab_add"] = [](const ToldStory::Words& w) {
        nametab_add(gensym(w[0].c_str()), gensym(w[1].c_str()), gensym(w[2].c_str()),
                    gensym(w[3].c_str()));
    };
    verbs["new"] = [this](const ToldStory::Words& w) { // CLASS ARGUMENTS
        std::vector<atom> atoms = atoms_of(w[1]);
        made(newload(gensym(w[0].c_str()), (long)atoms.size(), atoms.data()));
    };
    verbs["preset"] = [this](const ToldStory::Words& w) {
        loader_setpath(w[0] == "0" ? 0 : type_code(w[0].c_str()), folder_of(w[1]));
    };
    verbs["nameload"] = [this](const ToldStory::Words& w) { // NAME ARGUMENTS VISIBLE
        std::vector<atom> atoms = atoms_of(w[1]);
        made(nameload(w[0].c_str(), (long)atoms.size(), atoms.data(), w[2] == "1"));
    };
    verbs["intload"] = [this](const ToldStory::Words& w) { // NAME FOLDER ARGUMENTS EDITS
        std::vector<atom> atoms = atoms_of(w[2]);
        made(intload(w[0].c_str(), folder_of(w[1]), 0, (long)atoms.size(), atoms.data(),
                     w[3] == "1"));
    };
    verbs["to_zub"] =
        [this](const ToldStory::Words& w) { // a line, and what that object hears of it
            receiver* const zub = receiver_new("zub");
            heard();
            void* const before = std::exchange(gensym("zub")->thing, (void*)zub);
            story.verbs[w[0]]({w.begin() + 1, w.end()});
            gensym("zub")->thing = before;
            for (const std::string& each : lines_of(masked(heard())))
                story.say(each);
            object_free(zub);
        };
    verbs["nameload_unique"] = [this](const ToldStory::Words& w) { // NAME VISIBLE
        made(nameload_unique(w[0].c_str(), 0, nullptr, w[1] == "1", 1));
    };
    verbs["full_disk"] = [this](const ToldStory::Words& w) { // a line
        const FullDisk full(1);
        story.verbs[w[0]]({w.begin() + 1, w.end()});
    };
    verbs["whole"] = [this](const ToldStory::Words& w) { // NAME FOLDER
        const sysmem_handle bytes =
            wholefile_read(w[0] == "null" ? nullptr : w[0].c_str(), folder_of(w[1]));
        story.say(bytes ? "reads " + in_line(std::string(*bytes, sysmem_handlesize(bytes)))
                        : "reads nothing");
        if (bytes)
            sysmem_freehandle(bytes);
    };
    verbs["translation"] = [this](const ToldStory::Words& w) {
        own->translation = gensym(w[0].c_str());
    };
    verbs["chooses"] = [this](const ToldStory::Words& w) { chosen = w[0]; };
    // Reads messages, tells them, and writes them again.
    verbs["messages"] = [this](const ToldStory::Words& w) { // NAME FOLDER BINARY NEWNAME BINARY
        binbuf* const x = binbuf_new();
        story.say("reading answers " +
                  std::to_string(binbuf_read(x, w[0].c_str(), folder_of(w[1]), w[2] == "1")));
        const sysmem_handle text = sysmem_newhandle(0);
        long size = 0;
        if (!binbuf_totext(x, text, &size))
            story.say("holds " + in_line(std::string(*text, (size_t)size)));
        sysmem_freehandle(text);
        if (!w[3].empty())
            story.say("writing answers " +
                      std::to_string(binbuf_write(x, w[3].c_str(), folder_of(w[1]), w[4] == "1")));
        object_free(x);
    };
    verbs["xml"] = [this](const ToldStory::Words& w) { // reads a file, and writes another one
        auto* const x = (xmltree_document*)object_new(gensym("nobox"), gensym("xmltree_document"));
        for (const auto& [message, name] :
             {std::pair{"read", w[0]}, {"read", w[2]}, {"write", w[1]}}) {
            atom file = symbol_atom(name.c_str());
            if (name.empty())
                continue;
            const auto answer = (long)typedmess(x, gensym(message), name != "asks", &file);
            story.say(message + (" answers " + std::to_string(answer)) + ", is " +
                      (x->filename ? x->filename->name : "nothing") + " in " + named(x->path));
        }
        object_free(x);
    };
    tell("tests/files/loading/calls.txt");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
