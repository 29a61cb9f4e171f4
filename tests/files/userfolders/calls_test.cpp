// What the functions for known folders, settings and dialogs answer and change, as calls.txt tells.
#include "files/loading/openers.h"
#include "files/paths/diskname.h"
#include "files/searchpath/searchpath.h"
#include "files/userfolders/dialogfolders.h"
#include "files/userfolders/fontmap.h"
#include "files/userfolders/originals.h"
#include "files/userfolders/preferencefolder.h"
#include "files/userfolders/productfolder.h"
#include "files/userfolders/supportfolders.h"
#include "files/userfolders/zubcache.h"
#include "kernel/upcalls.h"
#include "platform/bundle.h"
#include "platform/desktop.h"
#include "tests/files/support/calls.h"
#include "tests/support/atoms.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/texts.h"
#include "zub/class.h"
#include "zub/filedialog.h"
#include "zub/fileformat.h"
#include "zub/nametab.h"
#include "zub/sysmem.h"
#include "zub/textpreferences.h"
#include "zub/timerthread.h"

#include <cstring>
#include <fstream>

namespace fs = std::filesystem;

namespace {

// Replays the calls told in calls.txt and compares what they answer and change. The entries put
// into g_desktop and g_upcalls here open nothing: they log what they were asked for, so the log
// shows which opener or dialog a call ended in. They capture nothing and reach the running test
// through present, which is why it is set before them.
class FolderCalls : public CallStories {
protected:
    void SetUp() override {
        CallStories::SetUp();
        present = this;
        fileformat_add(gensym(".testproject"), gensym("mPrj"), 0, gensym(""), gensym("x"));
        zubclass* const c =
            class_new("foldercallszub", nullptr, nullptr, sizeof(object), nullptr, 0);
        class_addmethod(c, (method)recent_recentfile, "recentfile", ATYPE_SYM, ATYPE_SYM,
                        ATYPE_DEFLONG, 0);
        // A settings file holds messages such as "zub recentfile ...", and these go to whatever
        // object the symbol zub points to. This one understands recentfile, so the recent
        // documents of a story can be read back.
        gensym("zub")->thing = object_alloc(c);
        // The earlier function is copied first and called from the new one. Calling story.begin
        // inside the new function instead would call itself without end.
        const auto begin = story.begin;
        story.begin = [this, begin] {
            begin();
            // The verb "configuration" may have set this in the story before, and the settings
            // would then be looked for in the wrong place.
            unsetenv("XDG_CONFIG_HOME");
            // Whatever lies in HOME is deleted when a story begins, so HOME must already point to
            // a folder made for tests.
            for (const auto& each : fs::directory_iterator(getenv("HOME")))
                fs::remove_all(each);
            // The verbs "edition", "support" and "cancels" change these three, so they go back to
            // their first values before the next story.
            g_zub_target_flags = edition;
            path_setsupportpath(0);
            answer = 0;
        };
        const auto state = story.state;
        // Adds to the state what a call may leave behind besides its answer: the setting for
        // Command-period, and the files and folders below HOME.
        story.state = [this, state] {
            ToldStory::State all = state();
            // The setting can only be read by setting it: the call returns the value from before.
            // If that was 1, it is put back at once and reported, so looking at the state doesn't
            // change it. A dialog function that forgets to restore the setting shows up here.
            if (const long ignored = sched_ignorecancel(0)) {
                sched_ignorecancel(ignored);
                all["Command-period"] = "is ignored";
            }
            const fs::path home = getenv("HOME");
            for (const auto& each : fs::recursive_directory_iterator(home)) {
                const std::string name = each.path().lexically_relative(home);
                // The name is relative to HOME and has no slash in front, so this matches
                // temporary folders that lie in some other folder. What is inside them is left out
                // too, as its path holds the same text.
                if (name.find("/temp64-") == name.npos) // named after the process
                    all[masked("HOME/" + name)] = each.is_directory() ? "folder" : "file";
            }
            return all;
        };
        g_desktop.getfile = [](char* name, short* path, uint32_t* type, const uint32_t* types,
                               long count, short start, const char* message, const char* prompt) {
            // The list of types may be null or empty, and then 0 is logged in place of its first
            // type.
            log("asks for one of " + std::to_string(count) + " types, " +
                typed(types && count > 0 ? *types : 0) + ", in " + present->named(start) + ": " +
                message + ", " + prompt);
            return chosen(name, path, type);
        };
        g_desktop.savefile = [](char* name, short* path, uint32_t* type, const uint32_t* types,
                                long count, short start, const char* proposed, const char* prompt,
                                const char* message, long autosuffix) {
            // *type is logged before chosen() overwrites it, so the log holds the type that the
            // caller had preselected.
            log("asks where to save " + std::string(proposed) + " as " + typed(*type) + " of " +
                std::to_string(count) + " types, " + typed(*types) + ", in " +
                present->named(start) + ": " + message + ", " + prompt +
                (autosuffix ? ", with a suffix" : ""));
            return chosen(name, path, type);
        };
        g_desktop.choosefolder = [](short* path, short start) {
            // Sets the value to 1 and gets the one from before. A 0 means that the caller opened
            // the dialog without first ignoring Command-period, and that is logged.
            if (!sched_ignorecancel(1))
                log("Command-period is for others");
            log("asks for a folder in " + present->named(start));
            *path = present->answer ? *path : present->folder_of("chosen");
            return present->answer;
        };
        g_upcalls.zubdb_update_setready = [] { log("lets the database begin"); };
        // Answers with different folders for devices and for projects, so a story can tell which
        // of the two a caller asked for.
        g_upcalls.project_getdefaultpotentialvol = [](long devices) {
            return present->folder_of(devices ? "devices" : "projects");
        };
        // This and the openers below return null after logging, so a caller has no opened document
        // to go on with.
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
        // Answers 1 for the name "open" and 0 for others, so that a story can take either branch
        // by the name it uses.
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

    // Of the settings and documents of a program that manages no product folders.
    static std::string own_name() { return disk_lastname(bundle_folder(bundle_main())); }

    // The common end of both file dialogs. With an answer of 0 it fills in the name, folder and
    // type; with another it leaves them as they came, so a story can see what the caller makes of
    // untouched values. The name must have room for the 11 bytes of "chosen.txt" and its end.
    static long chosen(char* name, short* path, uint32_t* type) {
        if (!sched_ignorecancel(1))
            log("Command-period is for others");
        if (!present->answer) {
            strcpy(name, "chosen.txt");
            *path = present->folder_of("chosen");
            *type = type_code("TEXT");
        }
        return present->answer;
    }

    // Points to the test that runs now, for the functions that cannot capture it. SetUp sets it
    // anew for each test.
    static inline FolderCalls* present;
    const KeptDesktop desktop;
    // Read while the fixture is constructed, before a story can change the flags.
    const uint32_t edition = g_zub_target_flags;
    long answer = 0; // of dialogs: 0 when something is chosen
};

} // namespace

// Registers the functions that a story may call, adds verbs that set the scene or report
// something, and then plays the file. What a call opens or asks is in the log, and what it changes
// is in the state.
TEST_F(FolderCalls, AreAsStored) {
// The macros take a function once, for both its name and its address: ADD(getfolder) becomes
// add("getfolder", getfolder). The word in calls.txt is therefore the same as the name in the
// code.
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
    ADD(zub_debug_is_debugger_attached);
    ADD(fontmap_addsavegeneric);
    ADD(recent_initializing);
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
    // These are written out because they need a third argument, which the macros don't pass.
    add("open_dialog", open_dialog, true);
    add("saveas_dialog", saveas_dialog, true);
    add("saveasdialog_extended", saveasdialog_extended, true);
    // The flags are written in decimal. std::stoi throws for a number above 2147483647, so the
    // highest bit can't be set this way.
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
    // The word is turned round: "1" clears the variable, and another word sets it.
    story.verbs["starts_anywhere"] = [](const ToldStory::Words& w) {
        g_zub_setdlgtofilepath = w[0] != "1";
    };
    story.verbs["home"] = [this](const ToldStory::Words& w) { // a file or folder in there
        const fs::path place = fs::path(getenv("HOME")) / replaced(w[0], "PROGRAM", own_name());
        // An empty second word asks for a folder, another one for a file with that text. "a/b"
        // with "" makes the folder a/b; "a/b" with "hi" makes the folder a and writes hi to the
        // file a/b.
        fs::create_directories(w[1].empty() ? place : place.parent_path());
        if (!w[1].empty())
            std::ofstream(place) << replaced(w[1], "~", folder);
    };
    // The 1 lets this replace an earlier value. It holds until the next story begins, where the
    // variable is removed.
    story.verbs["configuration"] = [this](const ToldStory::Words& w) { // where the system says
        setenv("XDG_CONFIG_HOME", replaced(w[0], "~", folder).c_str(), 1);
    };
    story.verbs["recents"] = [this](const ToldStory::Words&) {
        for (const auto get : {recent_getlist, recent_project_getlist}) {
            long count = 0;
            // The getter allocates the list and hands it over, so it is freed here once its names
            // have been described.
            atom* names = nullptr;
            get(&count, &names);
            story.say("lists " + masked(describe(count, names)));
            sysmem_freeptr(names);
        }
    };
    // Says two numbers together for each place: "10" is a known location that the second function
    // doesn't count as in a project folder.
    story.verbs["known_places"] = [this](const ToldStory::Words&) {
        for (const t_pathid id : {path_getapppath(), path_getsupportpath(), path_desktopfolder(),
                                  path_tempfolder(), path_userfolder(), path_userdocfolder(),
                                  path_appsupport_vx9folder(), path_appsupport_zubfolder()})
            story.say(std::to_string(path_isknownlocation(id)) +
                      std::to_string(path_inprojectfolder_test(id)));
    };
    story.verbs["mode_of"] = [this](const ToldStory::Words& w) {
        char text[8];
        // Prints the permissions in octal, such as 755. A file that doesn't exist has the value
        // perms::unknown, which prints as 177777 and still fits into the 8 bytes.
        snprintf(text, sizeof text, "%o", (unsigned)fs::status(folder / w[0]).permissions());
        story.say(text);
    };
    story.preparing.insert("home");
    // Comes last, because a story can use just those functions and verbs that are registered by
    // now.
    tell("tests/files/userfolders/calls.txt");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
