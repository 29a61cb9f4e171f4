// What the functions for known folders, settings and dialogs answer and change, as calls.txt tells.
#include "files/loading/openers.h"
#include "files/searchpath/searchpath.h"
#include "files/userfolders/dialogfolders.h"
#include "files/userfolders/fontmap.h"
#include "files/userfolders/originals.h"
#include "files/userfolders/preferencefolder.h"
#include "files/userfolders/productfolder.h"
#include "files/userfolders/supportfolders.h"
#include "files/userfolders/zubcache.h"
#include "kernel/upcalls.h"
#include "platform/desktop.h"
#include "tests/files/support/calls.h"
#include "tests/support/keptdesktop.h"
#include "zub/filedialog.h"
#include "zub/fileformat.h"
#include "zub/nametab.h"
#include "zub/textpreferences.h"

#include <cstring>
#include <fstream>

namespace fs = std::filesystem;

namespace {

class FolderCalls : public CallStories {
protected:
    void SetUp() override {
        CallStories::SetUp();
        present = this;
        fileformat_add(gensym(".testproject"), gensym("mPrj"), 0, gensym(""), gensym("x"));
        const auto begin = story.begin;
        story.begin = [this, begin] {
            begin();
            for (const auto& each : fs::directory_iterator(getenv("HOME")))
                fs::remove_all(each);
            g_zub_target_flags = edition;
            path_setsupportpath(0);
            answer = 0;
        };
        const auto state = story.state;
        story.state = [this, state] {
            ToldStory::State all = state();
            const fs::path home = getenv("HOME");
            for (const auto& each : fs::recursive_directory_iterator(home)) {
                const std::string name = each.path().lexically_relative(home);
                if (name.find("/temp64-") == name.npos) // named after the process
                    all[masked("HOME/" + name)] = each.is_directory() ? "folder" : "file";
            }
            return all;
        };
        g_desktop.getfile = [](char* name, short* path, uint32_t* type, const uint32_t* types,
                               long count, short start, const char* message, const char* prompt) {
            log("asks for one of " + std::to_string(count) + " types, " +
                typed(types && count > 0 ? *types : 0) + ", in " + present->named(start) + ": " +
                message + ", " + prompt);
            return chosen(name, path, type);
        };
        g_desktop.savefile = [](char* name, short* path, uint32_t* type, const uint32_t* types,
                                long count, short start, const char* proposed, const char* prompt,
                                const char* message, long autosuffix) {
            log("asks where to save " + std::string(proposed) + " as " + typed(*type) + " of " +
                std::to_string(count) + " types, " + typed(*types) + ", in " +
                present->named(start) + ": " + message + ", " + prompt +
                (autosuffix ? ", with a suffix" : ""));
            return chosen(name, path, type);
        };
        g_desktop.choosefolder = [](short* path, short start) {
            log("asks for a folder in " + present->named(start));
            *path = present->answer ? *path : present->folder_of("chosen");
            return present->answer;
        };
        g_upcalls.project_load = [](const char* name, short) {
            log("opens the project " + std::string(name));
            return (void*)nullptr;
        };
        g_upcalls.project_unpack = [](const char* name, short) {
            log("unpacks " + std::string(name));
            return (void*)nullptr;
        };
        g_upcalls.lesson_open = [](const char* name, short, long show) {
            log("opens the lesson " + std::string(name) + " " + std::to_string(show));
            return (void*)nullptr;
        };
        g_upcalls.xpcoll_open = [](const char* name, short, uint32_t type, long load, long count,
                                   atom*) {
            log("opens the collective " + std::string(name) + " " + typed(type) + " " +
                std::to_string(load) + " " + std::to_string(count));
            return (void*)nullptr;
        };
        g_show_collective = [](const char* name, short) { return (long)!strcmp(name, "open"); };
        g_open_package = [](const char* name, short) {
            log("installs " + std::string(name));
            return 0L;
        };
        g_upcalls.jed_openfile = [](const char* name, short) {
            log("edits " + std::string(name));
            return 0L;
        };
    }

    static long chosen(char* name, short* path, uint32_t* type) {
        if (!present->answer) {
            strcpy(name, "chosen.txt");
            *path = present->folder_of("chosen");
            *type = type_code("TEXT");
        }
        return present->answer;
    }

    static inline FolderCalls* present;
    const KeptDesktop desktop;
    const uint32_t edition = g_zub_target_flags;
    long answer = 0; // of dialogs: 0 when something is chosen
};

} // namespace

TEST_F(FolderCalls, AreAsStored) {
#define ADD(function) add(#function, function)
#define ADD_FOLDER(function) add_folder(#function, function)
    ADD_FOLDER(path_userdocfolder);
    ADD_FOLDER(path_userzubfolder);
    ADD_FOLDER(path_dozubfolder);
    ADD_FOLDER(path_userzubfolder_zub7);
    ADD_FOLDER(path_appsupport_vx9folder);
    ADD_FOLDER(path_appsupport_zubfolder);
    ADD_FOLDER(path_examplesfolder);
    ADD_FOLDER(path_userfolder);
    ADD_FOLDER(path_desktopfolder);
    ADD_FOLDER(product_folder);
    ADD_FOLDER(product_subfolder);
    ADD_FOLDER(product_findsubfolder);
    ADD_FOLDER(zubcache_getpath);
    ADD(path_userzubfoldername);
    ADD(path_userzubfolder_zub7_haspackages);
    ADD(path_isapplicationfolder);
    ADD(path_isknownlocation);
    ADD(path_inprojectfolder);
    ADD(path_inprojectfolder_test);
    ADD(path_copyexamples);
    ADD(path_getpluginlibpath);
    ADD(path_qdv_appl_iszub);
    ADD(path_isoriginal);
    ADD(preferences_path);
    ADD(preferences_subpath);
    ADD(preferences_savefolder);
    ADD(textpreferences_read);
    ADD(cocoa_utils_appsupportfolderpath);
    ADD(cocoa_utils_do_appsupportfolderpath);
    ADD(cocoa_utils_usersharedfolderpath);
    ADD(cocoa_utils_path_deletefolder);
    ADD(cocoa_utils_path_copyfolder);
    ADD(fontmap_init);
    ADD(fontmap_add);
    ADD(fontmap_addgeneric);
    ADD(fontmap_addsave);
    ADD(fontmap_getmapping);
    ADD(zubcache_checkfile);
    ADD(zubcache_usefile);
    ADD(fileutils_savedialogpath);
    ADD(fileutils_getdialogpath);
    ADD(getfolder);
    ADD(dialog_setkey);
    ADD(saveasdialog_pathset);
    ADD(saveas_setselectedtype);
    ADD(saveas_autoextension);
    ADD(open_promptset);
    ADD(open_messageset);
    ADD(saveas_promptset);
    ADD(saveas_messageset);
    ADD(recent_openfile);
#undef ADD
#undef ADD_FOLDER
    add("open_dialog", open_dialog, true);
    add("saveas_dialog", saveas_dialog, true);
    add("saveasdialog_extended", saveasdialog_extended, true);
    story.verbs["edition"] = [](const ToldStory::Words& w) {
        g_zub_target_flags = (uint32_t)std::stoi(w[0]);
    };
    story.verbs["support"] = [this](const ToldStory::Words& w) {
        path_setsupportpath(folder_of(w[0]));
    };
    story.verbs["cancels"] = [this](const ToldStory::Words& w) { answer = w[0] == "1"; };
    story.verbs["suppresses"] = [](const ToldStory::Words& w) {
        g_zub_testing_dialogsuppress = w[0] == "1";
    };
    story.verbs["starts_anywhere"] = [](const ToldStory::Words& w) {
        g_zub_setdlgtofilepath = w[0] != "1";
    };
    story.verbs["home"] = [](const ToldStory::Words& w) { // a file or folder in there
        const fs::path place = fs::path(getenv("HOME")) / w[0];
        fs::create_directories(w[1].empty() ? place : place.parent_path());
        if (!w[1].empty())
            std::ofstream(place) << w[1];
    };
    story.preparing.insert("home");
    tell("tests/files/userfolders/calls.txt");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
