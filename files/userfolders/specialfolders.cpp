// Known folders: the program's own, the user's, and what is put there when a version first runs.

#include "files/paths/diskname.h"
#include "files/paths/disktree.h"
#include "files/paths/fileref.h"
#include "files/paths/pathobject.h"
#include "files/searchpath/searchpath.h"
#include "files/types/filetype.h"
#include "files/userfolders/preferencefolder.h"
#include "files/userfolders/supportfolders.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/upcalls.h"
#include "platform/bundle.h"
#include "zub/dictionary.h"
#include "zub/legacy.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/symbol.h"

#include <algorithm>
#include <atomic>
#include <dirent.h>
#include <fcntl.h>
#include <fstream>
#include <mutex>
#include <string>
#include <sys/file.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>
#include <vector>

constexpr char OLD_PRODUCT[] = "Zub 7";

static bool manages_product_folders() {
    return g_zub_target_flags & (EDITION_PRODUCT_FOLDERS | EDITION_HOST);
}

// Gives 0 for a missing folder and also for a parent of 0, so calls can be nested and the first
// failure comes through.
static t_pathid subfolder(t_pathid parent, const char* name) {
    t_pathid folder = 0;
    return parent && !path_getpath(parent, name, &folder) ? folder : (t_pathid)0;
}

// ---- The user's folders

long pathobject_userfolder(pathobject* record) {
    // pathobject_fromdiskpath gives nonzero on success, while callers of this one take nonzero for
    // a failure.
    return pathobject_fromdiskpath(record, system_folder(systemfolder::home)) ? KERR_NONE
                                                                              : KERR_GENERIC;
}

long pathobject_desktopfolder(pathobject* record) {
    const std::string desktop = system_folder(systemfolder::desktop);
    struct stat status;
    return !stat(desktop.c_str(), &status) && S_ISDIR(status.st_mode) &&
                   pathobject_fromdiskpath(record, desktop)
               ? KERR_NONE
               : KERR_GENERIC;
}

t_pathid path_userfolder() {
    return pathid_fromdiskpath(system_folder(systemfolder::home));
}

// Who has no desktop finds things in the home folder.
t_pathid path_desktopfolder() {
    pathobject record;
    return pathobject_desktopfolder(&record) ? path_userfolder() : pathobject_genpath(&record);
}

t_pathid path_userdocfolder() {
    return pathid_fromdiskpath(system_folder(systemfolder::documents));
}

// ---- The temporary folder

static std::string temporary_parent_name() {
    std::string name = bundle_identifier(bundle_main());
    if (name.empty())
        name = "Tindlework";
    // Keeps what follows the last dot: "one.two.three" gives "three". Without a dot rfind gives
    // npos, and npos + 1 is 0, so the whole name stays. A name of 20 characters is kept, a longer
    // one is cut to 19.
    name = name.substr(name.rfind('.') + 1);
    if (name.size() > 20)
        name.resize(19);
    return "temp64-" + disk_name(name);
}

static int lock_folder(const std::string& path, int how) {
    // The lock lives as long as the returned descriptor, which is the caller's to close.
    // O_NOFOLLOW refuses a link in place of the folder. With LOCK_NB in how, a lock held elsewhere
    // gives -1 at once instead of a wait.
    const int folder = open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC | O_NOFOLLOW);
    if (folder >= 0 && !flock(folder, how))
        return folder;
    if (folder >= 0)
        close(folder);
    return -1;
}

// Other running instances hold the locks of their folders. Those that nobody holds are left over.
static void clean_temporary(const std::string& parent) {
    DIR* directory = opendir(parent.c_str());
    if (!directory)
        return;
    std::vector<std::string> leftover;
    while (const dirent* found = readdir(directory)) {
        if (!disk_isfilename(found->d_name))
            continue;
        const std::string path = disk_join(parent, found->d_name);
        struct stat status;
        // For lstat a link to a folder is no folder. Such links and plain files count as left over
        // in any case, as a running instance holds a folder.
        const bool isfolder = !lstat(path.c_str(), &status) && S_ISDIR(status.st_mode);
        const int locked = isfolder ? lock_folder(path, LOCK_EX | LOCK_NB) : -1;
        if (!isfolder || locked >= 0)
            leftover.push_back(path);
        if (locked >= 0)
            close(locked);
    }
    closedir(directory);
    for (const std::string& path : leftover)
        disk_delete(path);
}

// Makes a folder named after the process inside one that the program's instances share. The order
// matters: the shared folder is locked, leftovers go, the own folder is made and locked, and only
// then does the next instance get its turn.
static std::string make_temporary() {
    t_pathid settings = 0, parent = 0;
    if (preferences_path(nullptr, 1, &settings) ||
        path_createfolder(settings, temporary_parent_name().c_str(), &parent))
        return {};
    pathobject record;
    if (pathobject_frompath(&record, parent))
        return {};
    const std::string shared = pathobject_diskpath(&record);
    // One instance at a time looks for leftovers: a new folder isn't locked yet.
    const int turn = lock_folder(shared, LOCK_EX);
    clean_temporary(shared);
    // A folder left by an earlier process with the same number should be gone by now; if it is
    // still there, mkdir fails.
    std::string own = disk_join(shared, std::to_string(getpid()));
    // The descriptor from lock_folder isn't kept, so no later code here can close it and give up
    // the lock. The mode 0700 gives access to the owner alone.
    if (mkdir(own.c_str(), 0700) || lock_folder(own, LOCK_EX | LOCK_NB) < 0)
        own.clear();
    if (turn >= 0)
        close(turn);
    return own; // stays locked until the process ends
}

long pathobject_tempfolder(pathobject* record) {
    static std::mutex lock; // guards the path
    static std::string path;
    std::lock_guard hold(lock);
    // Makes a new folder when the known one can't be found any more. After a failure the path is
    // empty, so the next call tries again.
    if (path.empty() || !pathobject_fromdiskpath(record, path))
        path = make_temporary();
    return pathobject_fromdiskpath(record, path) ? KERR_NONE : KERR_GENERIC;
}

t_pathid path_tempfolder() {
    pathobject record;
    return pathobject_tempfolder(&record) ? (t_pathid)0 : pathobject_genpath(&record);
}

// ---- Folders named after the product

const char* path_userzubfoldername() {
    // Worked out once, and static so that the returned pointer stays valid. "Thing.app" loses its
    // last four characters and gives "Thing".
    static const std::string bundlename = [] {
        const std::string name = disk_lastname(bundle_folder(bundle_main()));
        return system_name(name.ends_with(".app") ? name.substr(0, name.size() - 4) : name);
    }();
    return manages_product_folders() ? "Zub 8" : bundlename.c_str();
}

// A nonzero mustexist only looks. With 0 a missing folder is created, but just in the editions
// that manage product folders; the others get 0.
t_pathid path_dozubfolder(t_pathid parent, long mustexist) {
    t_pathid folder = subfolder(parent, path_userzubfoldername());
    if (!folder && parent && !mustexist && manages_product_folders())
        path_createfolder(parent, path_userzubfoldername(), &folder);
    return folder;
}

t_pathid path_userzubfolder_zub7(long) {
    return g_zub_target_flags & EDITION_PRODUCT_FOLDERS
               ? subfolder(path_userdocfolder(), OLD_PRODUCT)
               : (t_pathid)0;
}

long path_userzubfolder_zub7_haspackages() {
    const t_pathid packages = subfolder(path_userzubfolder_zub7(1), "Packages");
    folderstate* state =
        packages ? path_openfolder_flags(packages, OPENFOLDER_PACKAGES_AS_FOLDERS) : nullptr;
    if (!state)
        return 0;
    char name[FILE_NAME_SIZE];
    uint32_t type = 0;
    // Ends at the first folder or when no entry is left. The type is tested before the next entry
    // is read, so it still tells afterwards which of the two it was.
    while (type != filetype("fold") && path_foldernextfile(state, &type, name, 0)) {
    }
    path_closefolder(state);
    return type == filetype("fold");
}

// Called through defer, so the startup that path_userzubfolder suspended goes on in the main
// thread and not in the one that copies.
static void* resume_packages(void*, symbol*, long, atom*) {
    g_upcalls.packages_resume_startup();
    return nullptr;
}

static void path_copyuserfolder_fromzub7() {
    const t_pathid documents = path_userdocfolder();
    const t_pathid packages = subfolder(path_userzubfolder_zub7(1), "Packages");
    if (documents && packages) {
        t_pathid product = 0, settings = 0;
        const bool copied = !path_createfolder(documents, path_userzubfoldername(), &product) &&
                            !path_copyfolder(packages, product, "Packages", 1, nullptr);
        const t_pathid old = subfolder(path_appsupport_vx9folder(), OLD_PRODUCT);
        if (old && !preferences_path(nullptr, 1, &settings))
            path_copyfile(old, "zubpackages.json", settings, "zubpackages.json");
        if (copied) {
            warn("Zub copied your Zub 7 Packages to '~/Documents/%s/Packages'.",
                 path_userzubfoldername());
            warn("Restart Zub to complete the transition process.");
        }
    }
    // This and the next call happen even if nothing was copied: path_userzubfolder no longer
    // reports readiness once copying is set, and the startup of the packages would stay suspended.
    g_upcalls.zubdb_update_setready();
    defer(gensym("zub")->thing, (method)resume_packages, nullptr, 0, nullptr);
}

t_pathid path_userzubfolder() {
    static std::atomic<bool> copying = false;
    const t_pathid documents = path_userdocfolder();
    // Looks first without creating, because only a folder that is missing now can lead to the
    // copying of old packages.
    t_pathid folder = path_dozubfolder(documents, 1);
    if (!folder && manages_product_folders()) {
        folder = path_dozubfolder(documents, 0);
        if (!folder) {
            error("could not create '%s' folder in the documents folder", path_userzubfoldername());
            return 0;
        }
        // The exchange comes last and lets one thread through, even if several get here together.
        // copying is never set back, so the old packages are copied at most once in a run.
        if (g_zub_target_flags & EDITION_PRODUCT_FOLDERS && !copying &&
            path_userzubfolder_zub7_haspackages() && !g_upcalls.packages_suspend_startup() &&
            !copying.exchange(true))
            std::thread(path_copyuserfolder_fromzub7).detach();
    }
    if (!copying)
        g_upcalls.zubdb_update_setready();
    return folder;
}

t_pathid path_systemzubfolder() {
    // Only a folder that was found is remembered; after a failure the next call looks again.
    static std::atomic<t_pathid> known = 0;
    if (known)
        return known;
    t_pathid shared = 0;
    cocoa_utils_usersharedfolderpath(&shared);
    if (!shared) {
        error("could not locate shared folder");
        return 0;
    }
    known = path_dozubfolder(shared, 0);
    if (!known && g_zub_target_flags & EDITION_PRODUCT_FOLDERS)
        error("could not create 'Zub/%s' folder in the shared folder", path_userzubfoldername());
    return known;
}

t_pathid path_appsupport_vx9folder() {
    t_pathid support = 0;
    cocoa_utils_appsupportfolderpath(&support);
    return subfolder(support, MAKER);
}

t_pathid path_appsupport_zubfolder() {
    return manages_product_folders() ? path_dozubfolder(path_appsupport_vx9folder(), 0)
                                     : (t_pathid)0;
}

// As the program ships them, beside its support folder.
static t_pathid shipped_examples() {
    char name[FILE_NAME_SIZE];
    t_pathid beside = 0;
    return path_getname(path_getsupportpath(), name, &beside) ? (t_pathid)0
                                                              : subfolder(beside, "Examples");
}

// path_copyexamples fills this folder only with EDITION_PRODUCT_FOLDERS; a host without that flag
// finds what is there already, or gets 0.
t_pathid path_examplesfolder() {
    return manages_product_folders() ? subfolder(path_appsupport_zubfolder(), "Examples")
                                     : shipped_examples();
}

t_pathid path_resourcespath() {
    pathobject* record = path_getresourcespathobject();
    return record->ref.folder ? pathobject_genpath(record) : (t_pathid)0;
}

// ---- Which folder is it?

long path_isapplicationfolder(t_pathid id) {
    return id && id == pathid_fromdiskpath(system_folder(systemfolder::applications));
}

long path_isknownlocation(t_pathid id) {
    if (!id)
        return 0;
    // Asking can create folders: path_tempfolder, path_appsupport_zubfolder and
    // path_systemzubfolder may make theirs when it is missing. A match further left ends the
    // search before they are called.
    return id == path_getapppath() || id == path_getsupportpath() || id == path_desktopfolder() ||
           id == path_tempfolder() || id == path_userfolder() || id == path_userdocfolder() ||
           id == path_appsupport_vx9folder() || id == path_appsupport_zubfolder() ||
           id == path_systemzubfolder();
}

// Looks for a project file directly in the folder. Known locations don't count, so a project file
// lying on the desktop doesn't make the desktop a project folder.
long path_inprojectfolder_test(t_pathid id) {
    if (!id || path_isknownlocation(id))
        return 0;
    folderstate* state = path_openfolder(id);
    char name[FILE_NAME_SIZE];
    uint32_t type = 0;
    while (state && type != filetype("mPrj") && path_foldernextfile(state, &type, name, 0)) {
    }
    if (state)
        path_closefolder(state);
    return type == filetype("mPrj");
}

long path_inprojectfolder(t_pathid id) {
    if (!id || path_isknownlocation(id)) // 0 is no folder here, not the default one
        return 0;
    for (const long devices : {0, 1})
        if (path_inpath(id, g_upcalls.project_getdefaultpotentialvol(devices)))
            return 1;
    char name[FILE_NAME_SIZE];
    t_pathid parent = 0;
    // Outside those volumes only the folder and the one directly above it are tested: with a
    // project file in P, both P and P/code count, but P/code/more doesn't.
    return path_inprojectfolder_test(id) ||
           (!path_getname(id, name, &parent) && path_inprojectfolder_test(parent));
}

// ---- The examples

static std::string date_of(t_pathid folder) {
    uint64_t seconds = 0;
    path_getmoddate(folder, &seconds);
    return std::to_string(seconds);
}

static std::string version_text() {
    char text[16];
    // Only the low 16 bits, in hexadecimal without leading zeros: 0x0812 gives "812".
    snprintf(text, sizeof text, "%x", (unsigned)(uint16_t)zubversion());
    return text;
}

// What the copy looks like now.
static _dictionary* describe_examples(t_pathid examples) {
    // Takes in each direct subfolder with its date. Such a date changes when something is added
    // to, removed from or renamed in that folder itself, not when a file in it is merely edited in
    // place.
    _dictionary* contents = dictionary_new();
    if (folderstate* state = path_openfolder(examples)) {
        char name[FILE_NAME_SIZE];
        uint32_t type;
        t_pathid folder;
        while (path_foldernextfile(state, &type, name, NEXTFILE_PACKAGES_AS_FOLDERS))
            if (type == filetype("fold") && !path_getpath(examples, name, &folder))
                dictionary_appendstring(contents, gensym(name), date_of(folder).c_str());
        path_closefolder(state);
    }
    _dictionary* info = dictionary_new();
    dictionary_appendstring(info, gensym("version"), version_text().c_str());
    dictionary_appendstring(info, gensym("signature"), date_of(examples).c_str());
    dictionary_appenddictionary(info, gensym("contents"), contents);
    return info;
}

static bool same_text(_dictionary* a, _dictionary* b, symbol* key) {
    // A text that is missing on either side counts as a difference. The characters are compared
    // and not the pointers, which lead into two dictionaries.
    const char *first = nullptr, *second = nullptr;
    return !dictionary_getstring(a, key, &first) && !dictionary_getstring(b, key, &second) &&
           first && second && std::string_view(first) == second;
}

static bool is_unchanged(t_pathid examples, t_pathid settings) {
    _dictionary* stored = nullptr;
    if (!path_exists(settings, "examples_info.json") ||
        dictionary_read("examples_info.json", settings, &stored) || !stored)
        return false;
    _dictionary* now = describe_examples(examples);
    _dictionary* const before = dictionary_in(stored, gensym("contents"));
    _dictionary* const contents = dictionary_in(now, gensym("contents"));
    const std::vector<symbol*> keys = keys_of(contents);
    // all_of holds for an empty list, hence the test of keys. Only folders that exist now are
    // compared one by one; a removed one shows in the signature, which is the date of the folder
    // above.
    const bool same = same_text(stored, now, gensym("version")) &&
                      same_text(stored, now, gensym("signature")) && !keys.empty() &&
                      std::all_of(keys.begin(), keys.end(),
                                  [=](symbol* key) { return same_text(before, contents, key); });
    object_free(now);
    object_free(stored);
    return same;
}

void path_copyexamples() {
    if (!(g_zub_target_flags & EDITION_PRODUCT_FOLDERS))
        return;
    t_pathid settings = 0, copy = 0;
    const t_pathid source = shipped_examples();
    const t_pathid product = path_appsupport_zubfolder();
    if (!source || !product || preferences_path(nullptr, 1, &settings))
        return;
    // An existing copy stays if it is as it was described after the last copying. A missing or
    // changed one, or one of another version, is copied anew.
    const t_pathid old = path_examplesfolder();
    if (old && is_unchanged(old, settings))
        return;
    if (path_copyfolder(source, product, "Examples", 1, &copy))
        return;
    // Describes the copy and not the source, since the next run compares with the dates of the
    // copy. After a failed copy no description is written.
    _dictionary* info = describe_examples(copy);
    dictionary_write(info, "examples_info.json", settings);
    object_free(info);
    path_build(&s_pathlist_search, copy, 1);
}

// ---- Where the program is when its code runs inside another one

static std::string s_hosted_name; // of the program that path_qdv_apppath found

static bool is_product(const std::string& path) {
    bundle* found = path.ends_with(".app") ? bundle_get(path) : nullptr;
    return found && BundleIsZub(found);
}

// Climbs from the running bundle to the root. In each folder above it the entries are searched
// too, so a program beside the bundle, or beside one of its parents, is found.
long path_qdv_apppath(pathobject* folder) {
    std::string path = bundle_folder(GetCurrentlyExecutingBundle());
    while (!path.empty()) {
        if (is_product(path)) {
            s_hosted_name = disk_lastname(path);
            return pathobject_fromdiskpath(folder, disk_foldername(path)) ? KERR_NONE
                                                                          : KERR_GENERIC;
        }
        if (path == "/")
            break;
        path = disk_foldername(path);
        std::string found;
        if (DIR* directory = opendir(path.c_str())) {
            while (const dirent* entry = readdir(directory))
                if (is_product(disk_join(path, entry->d_name)))
                    found = disk_join(path, entry->d_name);
            closedir(directory);
        }
        // The next round tests the found program with is_product again, and there the name is set
        // and the folder returned.
        if (!found.empty())
            path = found;
    }
    cpost("Could not locate the Zub executable. The Zub installation is probably broken.\n");
    *folder = {};
    s_hosted_name.clear();
    return KERR_GENERIC;
}

long path_qdv_getapppath(char* pathname) {
    pathobject folder;
    *pathname = 0;
    // path_qdv_apppath has to run first, as it sets s_hosted_name. If it fails, pathname stays the
    // empty text.
    return path_qdv_apppath(&folder)
               ? (long)KERR_GENERIC
               : pathobject_topotentialname(&folder, system_name(s_hosted_name).c_str(), pathname,
                                            0);
}

long path_qdv_appl_iszub(const char* pathname) {
    bundle* found = bundle_get(disk_name(pathname));
    return found && BundleIsZub(found);
}

long path_getpluginlibpath(t_pathid* id) {
    char name[FILE_NAME_SIZE];
    std::string place;
    std::ifstream file("/Vx9PlugInLibraryLocation.txt");
    *id = 0;
    // The first line of the file names the place. Without a file, a line or a path that can be
    // resolved, the default of the edition is used.
    if (!std::getline(file, place) || path_frompathname(place.c_str(), id, name)) {
        place = g_zub_target_flags & EDITION_HOST
                    ? "/Library/Application Support/Vx9 Trundle Support"
                    : "/Library/Application Support/Vx9 Plug-In Support";
        if (path_frompathname(place.c_str(), id, name))
            return KERR_GENERIC;
    }
    // A name left over from the split is looked up inside *id; an empty one means that *id is the
    // place already.
    return *name ? path_getpath(*id, name, id) : (long)KERR_NONE;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
