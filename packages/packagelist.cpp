// Which packages there are: the folders of the program and of the user, read into one list.
#include "packages/packagelist.h"

#include "app/settings/preferences.h"
#include "files/paths/folderplace.h"
#include "files/paths/pathobject.h"
#include "files/types/filetype.h"
#include "files/userfolders/preferencefolder.h"
#include "files/userfolders/productfolder.h"
#include "files/userfolders/settingsfile.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "packages/archive.h"
#include "patcher/windowcalls.h"
#include "zub/atom.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/semver.h"
#include "zub/stringutil.h"
#include "zub/symbol.h"
#include "zub/sysinfo.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <string>
#include <strings.h>
#include <unordered_map>
#include <unordered_set>
#include <utility>

// Builds and keeps the list of known packages, one info dictionary under each name, from the
// folders of the program, the user and a translation. packages_initpaths finds the roots.
// packages_path_build then walks them, lets packages_append_packageinfo choose between copies of a
// package, drops removed ones and has the search path joined from the result. Lookups read that
// list, while the user's choices sit in a separate state dictionary, loaded when first needed.
// While start-up is suspended or safe mode is on, no list is built, so it may still be null.
t_pathid package_path_vx9 = NO_ROOT, package_path_app = NO_ROOT, package_path_user = NO_ROOT;
std::vector<t_pathid> package_paths;
bool packages_started, packages_instartup;

namespace {

// Domains are bits, so this mask tests for either one, and "domains" in an info can hold several
// at once.
constexpr long SHIPPED = PACKAGE_DOMAIN_CORE | PACKAGE_DOMAIN_APPLICATION;
// These are listed even when no folder for them is found. Under a program root, an exact match
// with one of them makes a package core.
constexpr const char* BASE_PACKAGES[] = {"Zub", "Kwt", "Vurble", "Zub for Rondo", "Fexo"};
constexpr char STATE_FILE[] = "zubpackages.json";

// s_list is replaced as a whole by each build, s_translated is filled once and then only cloned
// from, and s_state belongs to this code until packages_prefdict_update swaps it.
_dictionary *s_list, *s_translated, *s_state;
std::unordered_map<t_pathid, symbol*> s_names; // of the packages, by their folders
// Consulted only while the list is built, so a change shows after the next packages_path_build.
std::unordered_set<const symbol*> s_removed;
bool s_delayed;

_dictionary* state_of(symbol* name) {
    return dictionary_in(packages_prefdict_get(), name);
}

void add_place(_dictionary* info, symbol* pathkey, symbol* volkey, t_pathid folder) {
    char pathname[PATH_NAME_SIZE] = "";
    path_topathname(folder, "", pathname);
    dictionary_appendstring(info, pathkey, pathname);
    dictionary_appendlong(info, volkey, folder);
}

_dictionary* named_info(symbol* name) {
    _dictionary* const info = dictionary_new();
    dictionary_appendstring(info, "name"_sym, name->name);
    return info;
}

// --- Roots

void add_root(t_pathid folder) {
    if (std::find(package_paths.begin(), package_paths.end(), folder) == package_paths.end())
        package_paths.push_back(folder);
}

// The pathname has to resolve to a folder with no file name left over. On failure the root stays
// NO_ROOT and the next call tries again; once found, it is not looked up again.
void find_program_root(const char* pathname, t_pathid& root) {
    t_pathid folder = 0;
    char name[FILE_NAME_SIZE] = "";
    if (root != NO_ROOT || path_frompathname(pathname, &folder, name) || *name || !folder)
        return;
    root = folder;
    add_root(folder);
}

void find_user_root() {
    if (package_path_user != NO_ROOT)
        return;
    const t_pathid folder = product_findsubfolder("Packages");
    if (!folder)
        return;
    package_path_user = folder;
    add_root(folder);
}

// The root decides first and the name only tells core from application packages under the
// program's roots. A root of 0, as used for packages found only in the translation, gives the
// domain for others.
long packages_pathtodomain(const symbol* name, t_pathid root) {
    if (!root || (root != package_path_vx9 && root != package_path_app))
        return root && root == package_path_user ? PACKAGE_DOMAIN_USER : PACKAGE_DOMAIN_OTHER;
    const bool core = std::any_of(std::begin(BASE_PACKAGES), std::end(BASE_PACKAGES),
                                  [&](const char* base) { return !strcmp(base, name->name); });
    return core ? PACKAGE_DOMAIN_CORE : PACKAGE_DOMAIN_APPLICATION;
}

// --- What a package asks of the system

bool is_newer_than_system(const char* wanted) {
    semver needed{};
    long major = 0, minor = 0, patch = 0;
    sysinfo_getosversion(&major, &minor, &patch);
    const semver here{(int32_t)major, (int32_t)minor, (int32_t)patch, nullptr, nullptr};
    const bool newer = !semver_parse(wanted, &needed) && semver_compare(needed, here) > 0;
    semver_free(&needed);
    return newer;
}

// Each condition applies only if the info states it: without "os" a package fits everywhere, but
// once "os" is there it must have a "macintosh" part.
bool packages_verifyversions(const symbol* name, _dictionary* info) {
    _dictionary* const systems = dictionary_in(info, "os"_sym);
    if (!systems)
        return true;
    _dictionary* const system = dictionary_in(systems, "macintosh"_sym);
    if (!system) {
        warn("Could not load package '%s', unsupported platform '%s'.", name->name, "macintosh");
        return false;
    }
    const std::string least = info_text(system, "min_version"_sym);
    if (!least.empty() && least != "none" && is_newer_than_system(least.c_str())) {
        warn("Could not load package '%s', OS version unsupported.", name->name);
        return false;
    }
    long count = 0;
    atom* platforms = nullptr;
    // A missing "platform" entry passes. If present, it must be readable and hold x64 among its
    // atoms, whatever else it lists.
    if (!dictionary_hasentry(system, "platform"_sym) ||
        (!dictionary_getatoms(system, "platform"_sym, &count, &platforms) &&
         std::any_of(platforms, platforms + count,
                     [](const atom& each) { return atom_getsym(&each) == "x64"_sym; })))
        return true;
    warn("Could not load package '%s', %s architecture unsupported.", name->name, "64-bit");
    return false;
}

// --- The list

void packages_validate_packageinfo(symbol* key, _dictionary* info, t_pathid root) {
    // Stamps the info with what follows from its root and the user's state. Only packages under
    // the user's root become removable.
    const long domain = packages_pathtodomain(key, root);
    if (domain & SHIPPED)
        dictionary_appendlong(info, "vx9install"_sym, 1);
    dictionary_appendlong(info, "domain"_sym, domain);
    dictionary_appendlong(info, "removable"_sym, domain == PACKAGE_DOMAIN_USER);
    dictionary_appendlong(info, "enable"_sym, packages_getenable(key));
    dictionary_appendsym(info, "type"_sym, "package"_sym);
}

// Of several copies of a package one is listed. Takes the description over.
void packages_append_packageinfo(symbol* key, _dictionary* info, t_pathid root) {
    // Has to come first, as the comparison below reads the "domain" it writes.
    packages_validate_packageinfo(key, info, root);
    const long domain = info_number(info, "domain"_sym);
    _dictionary* const listed = packages_info(key);
    // Gathers the domains of all copies met so far, and the winner carries them on, so the list
    // still tells where the dropped copies were.
    const long domains = domain | info_number(listed, "domains"_sym);
    // A copy from outside the program gives way to the listed one if the program's folder holds a
    // higher version.
    const bool outdated =
        listed && !(domain & SHIPPED) &&
        packages_is_domain_newer_than_info(key, PACKAGE_DOMAIN_APPLICATION, info, nullptr);
    // Otherwise the copy with the lower domain number stays, unless the user chose the new one's
    // domain. Copies of equal domain replace each other, which lets a folder found later take over
    // from the bare entry of a base package.
    const bool loses = listed && dictionary_hasentry(listed, "domain"_sym) &&
                       domain != packages_getactivedomain(key) &&
                       info_number(listed, "domain"_sym) < domain;
    dictionary_appendlong(outdated || loses ? listed : info, "domains"_sym, domains);
    if (outdated || loses)
        object_free(info);
    else
        dictionary_appenddictionary(s_list, key, info);
}

// The name in the info goes before the folder's name, which serves when the info is missing or
// names nothing. Every path through here either hands the info to the list or frees it.
void add_package(t_pathid root, const char* foldername, t_pathid folder) {
    _dictionary* info = packages_readinfo(folder);
    std::string name = info_text(info, "name"_sym);
    // Leaves room for the terminating zero in a buffer of FILE_NAME_SIZE.
    if (name.size() >= FILE_NAME_SIZE)
        name.resize(FILE_NAME_SIZE - 1);
    if (name.empty()) {
        name = foldername;
    } else {
        if (strcasecmp(name.c_str(), foldername))
            cpost("packages: package name (%s) is different from folder name (%s)\n", name.c_str(),
                  foldername);
        symbol* const listed = packages_checkduplicatepackagename(gensym(name.c_str()));
        _dictionary* const other = packages_info(listed);
        // This only reports; the copy is still added below. Asking for "vol" leaves out the bare
        // entries of base packages, which have no folder.
        if (other && info_number(other, "domain"_sym) == packages_pathtodomain(listed, root) &&
            dictionary_hasentry(other, "vol"_sym))
            cpost("packages: package of the same name (%s) is already installed\n", name.c_str());
    }
    // Takes over the spelling already listed, so "Foo" and "foo" from two roots compete for one
    // entry.
    symbol* const key = packages_checkduplicatepackagename(gensym(name.c_str()));
    s_names[folder] = key;
    if (_dictionary* const translated = dictionary_in(s_translated, key)) {
        // The translated info replaces the package's own, with "vol" still naming the
        // translation's folder and "basevol" this one. A clone is needed because the list owns its
        // infos and later builds use s_translated again.
        object_free(info);
        info = dictionary_clone(translated);
        add_place(info, "basepath"_sym, "basevol"_sym, folder);
        // Both folders must lead to the name, since packages_getpackagename_frompath may be asked
        // about either.
        s_names[(t_pathid)info_number(info, "vol"_sym)] = key;
    } else {
        if (!info)
            info = named_info(key);
        add_place(info, "path"_sym, "vol"_sym, folder);
    }
    if (packages_verifyversions(key, info))
        packages_append_packageinfo(key, info, root);
    else
        object_free(info);
}

// Calls found(name, folder) for the packages in a folder. Hidden ones are being made, or kept by
// other programs.
template <class Found> void each_package(t_pathid root, Found found) {
    // One buffer serves all names, so found must copy the name if it needs it after returning. A
    // folder that can't be opened yields no calls.
    folderstate* const state = path_openfolder(root);
    char name[FILE_NAME_SIZE];
    uint32_t type = 0;
    while (state && path_foldernextfile(state, &type, name, 0)) {
        t_pathid folder = 0;
        if (type == filetype("fold") && *name != '.' && !path_getpath(root, name, &folder) &&
            folder)
            found((const char*)name, folder);
    }
    if (state)
        path_closefolder(state);
}

// Orders by the "name" inside each info, without case, and not by the key. All values in the list
// must be dictionaries here.
long name_isbefore(_dictionary_entry* a, _dictionary_entry* b) {
    const auto name = [](_dictionary_entry* entry) {
        return info_text((_dictionary*)entry->value.value.as_obj, "name"_sym);
    };
    return strcasecmp(name(a).c_str(), name(b).c_str()) <= 0;
}

// An exact match wins over one that differs in case; among the latter, the first in list order is
// taken.
symbol* find_name(symbol* name) {
    if (!s_list || !name)
        return nullptr;
    if (dictionary_hasentry(s_list, name))
        return name;
    for (const linklistelem* e = s_list->order->head; e; e = e->next)
        if (const auto* const entry = (_dictionary_entry*)e->thing)
            if (!strncasecmp(entry->key->name, name->name, FILE_NAME_SIZE))
                return entry->key;
    return nullptr;
}

} // namespace

t_pathid packages_makeuserroot() {
    find_user_root();
    // The second look is what stores the id and adds the root, after product_subfolder has been
    // asked for the folder.
    if (package_path_user == NO_ROOT && product_subfolder("Packages"))
        find_user_root();
    const pathobject* const root =
        package_path_user == NO_ROOT ? nullptr : path_indexlookup(package_path_user);
    if (!root)
        return 0;
    std::error_code failed;
    // An existing directory is no error for create_directory, so the usual case passes through
    // unchanged.
    std::filesystem::create_directory(place_lastpath(root->ref.folder), failed); // when it has gone
    return failed ? (t_pathid)0 : package_path_user;
}

_dictionary* packages_list() {
    return s_list;
}

_dictionary* packages_info(symbol* name) {
    return dictionary_in(s_list, name);
}

bool packages_held() {
    return s_delayed || g_zub_safemode;
}

// The caller owns the result, which is null if the description can't be read.
_dictionary* packages_readinfo(t_pathid package) {
    _dictionary* info = nullptr;
    return dictionary_read(PACKAGE_INFO, package, &info) ? nullptr : info;
}

// Returns a copy, so the text stays valid after the info is freed. A null info, a missing key and
// an empty text all give "".
std::string info_text(_dictionary* info, symbol* key) {
    const char* text = nullptr;
    return info && !dictionary_getstring(info, key, &text) && text ? text : "";
}

long info_number(_dictionary* info, symbol* key, long otherwise) {
    long value = otherwise;
    return info && !dictionary_getlong(info, key, &value) ? value : otherwise;
}

void packages_setremoved(symbol* name, bool removed) {
    if (removed)
        s_removed.insert(name);
    else
        s_removed.erase(name);
}

// --- Start-up

void packages_initpaths() {
    main_thread_only();
    if (packages_held())
        return;
    packages_initclass();
    zubzlib_initclass();
    find_program_root("Vx9:/packages/", package_path_vx9);
    find_program_root("./packages/", package_path_app);
    static bool looked; // without a folder for documents, each look ends with an error
    // Only the first call looks here; packages_path_build makes its own look at each build.
    if (!std::exchange(looked, true))
        find_user_root(); // which may hold packages back: see packages_suspend_startup
    packagewatcher_update();
}

// The first path with a "packages" folder is used and later ones are ignored, while a path without
// one leaves the choice open. Entries are keyed by folder name, not by the name in the info.
void packages_settranslation(symbol*, t_pathid path) {
    main_thread_only();
    t_pathid folder = 0;
    if (s_translated || path_getpath(path, "packages", &folder))
        return;
    s_translated = dictionary_new();
    each_package(folder, [](const char* name, t_pathid package) {
        _dictionary* info = packages_readinfo(package);
        if (!info)
            info = named_info(gensym(name));
        add_place(info, "path"_sym, "vol"_sym, package);
        dictionary_appenddictionary(s_translated, gensym(name), info);
    });
}

// Works only until packages_started is set; after that the request is refused.
long packages_suspend_startup() {
    main_thread_only();
    if (packages_started)
        return KERR_GENERIC;
    s_delayed = true;
    return KERR_NONE;
}

void packages_resume_startup() {
    main_thread_only();
    // Must be cleared before the calls below, because packages_path_build returns at once while
    // packages are held.
    s_delayed = false;
    packages_startup();
    packages_path_build();
}

void packages_path_build() {
    main_thread_only();
    packages_initpaths();
    if (!packages_held())
        find_user_root();
    // Checked again because looking for the user's root can lead to suspension. The old list then
    // stays in place.
    if (packages_held())
        return;
    _dictionary* const before = s_list;
    // The new dictionary has to be in s_list before filling begins, since add_package and
    // packages_append_packageinfo search it for earlier copies.
    s_list = dictionary_new();
    s_names.clear();
    // These entries have a name but no "vol", so they add no folders until a real copy replaces
    // them.
    for (const char* base : BASE_PACKAGES)
        packages_append_packageinfo(gensym(base), named_info(gensym(base)), package_path_vx9);
    for (const t_pathid root : package_paths)
        each_package(
            root, [root](const char* name, t_pathid folder) { add_package(root, name, folder); });
    // Packages that only the translation holds are added last and never replace one found under a
    // root.
    for (symbol* const name : keys_of(s_translated))
        if (!dictionary_hasentry(s_list, name))
            packages_append_packageinfo(name, dictionary_clone(dictionary_in(s_translated, name)),
                                        0);
    // Runs over a separate set of keys, so entries can be deleted on the way, and after the
    // translated packages, so those can be removed too.
    for (symbol* const name : keys_of(s_list))
        if (s_removed.count(name))
            dictionary_deleteentry(s_list, name);
    object_free(before);
    // The search path is joined before the sort, while the list still has the order in which it
    // was filled. Later walks over the list see it sorted by name.
    packages_joinsearchpath();
    linklist_sort(s_list->order, (method)name_isbefore);
    packagewatcher_update();
}

// --- Looking up

t_pathid packages_getpackagepath(const char* name) {
    main_thread_only();
    return (t_pathid)info_number(packages_info(gensym(name)), "vol"_sym);
}

t_pathid packages_getpackagepath_caseinsensitive(const char* name) {
    main_thread_only();
    return packages_getpackagepath(packages_verifypackagename(gensym(name))->name);
}

symbol* packages_verifypackagename(symbol* name) {
    main_thread_only();
    if (symbol* const found = find_name(name))
        return found;
    cpost("packages: unknown package root found: '%s'\n", name->name);
    return ps_;
}

// Unlike packages_verifypackagename, an unknown name comes back as it is, without a message.
symbol* packages_checkduplicatepackagename(symbol* name) {
    main_thread_only();
    symbol* const found = find_name(name);
    return found ? found : name;
}

// Takes a folder directly inside a package: the first step up finds the package, the second its
// folder name, which overwrites the first name in the buffer.
symbol* packages_getpackagename_frompath(t_pathid path) {
    main_thread_only();
    char name[FILE_NAME_SIZE];
    t_pathid package = 0, root = 0;
    if (path_getname(path, name, &package) || path_getname(package, name, &root))
        return ps_;
    if (const auto known = s_names.find(package); known != s_names.end())
        return packages_verifypackagename(known->second);
    // For a folder the last build didn't record, the description is read from disk. The name found
    // must still be listed, or ps_ is returned.
    _dictionary* const info = packages_readinfo(package);
    const std::string described = info_text(info, "name"_sym);
    object_free(info);
    return packages_verifypackagename(gensym(described.empty() ? name : described.c_str()));
}

// The caller owns the copy. With a flag of 0 it holds the full infos; otherwise each info is
// replaced by its version as a symbol, and s_list stays as it was.
_dictionary* packages_cloneinfo(long flag) {
    main_thread_only();
    _dictionary* const copy = s_list ? dictionary_clone(s_list) : dictionary_new();
    for (symbol* const name : flag ? keys_of(copy) : std::vector<symbol*>{}) {
        _dictionary* const info = dictionary_in(copy, name);
        const std::string version = info_text(info, "version"_sym);
        atom value{};
        if (!version.empty())
            atom_setsym(&value, gensym(version.c_str()));
        else if (info_number(info, "vx9install"_sym) == 1 &&
                 !info_number(info, "removable"_sym, 1)) {
            dictionary_deleteentry(copy, name);
            continue;
        }
        dictionary_appendatom(copy, name, &value);
    }
    return copy;
}

// Reads from disk, not from the list, so it can describe a copy that lost its place there. The
// folder must bear the given name, and the caller owns the result.
_dictionary* packages_getinfo_fordomain(symbol* name, long domain) {
    main_thread_only();
    const bool shipped = domain == PACKAGE_DOMAIN_CORE || domain == PACKAGE_DOMAIN_APPLICATION;
    const bool users = domain == PACKAGE_DOMAIN_USER || domain == 16;
    const t_pathid root = shipped ? package_path_vx9 : users ? package_path_user : (t_pathid)0;
    t_pathid folder = 0;
    return root && root != NO_ROOT && !path_getpath(root, name->name, &folder)
               ? packages_readinfo(folder)
               : nullptr;
}

long packages_is_domain_newer_than_info(symbol* name, long domain, _dictionary* info,
                                        _dictionary** newer) {
    main_thread_only();
    _dictionary* const other = packages_getinfo_fordomain(name, domain);
    const std::string a = info_text(info, "version"_sym), b = info_text(other, "version"_sym);
    // A copy without a version is never newer, but any version beats an info that has none: ""
    // against "1.0" gives true.
    const bool found = !b.empty() && (a.empty() || versioncmp(a.c_str(), b.c_str()) == 1);
    // The other info passes to the caller only if it is newer and asked for; in all other cases it
    // is freed here.
    if (found && newer) {
        dictionary_appendlong(other, "domain"_sym, PACKAGE_DOMAIN_APPLICATION);
        *newer = other;
    } else if (other) {
        object_free(other);
    }
    return found;
}

void* packages_getserverpackages() {
    return nullptr;
}

long packages_hasupdates() {
    return 0;
}

void packages_notifymanager() {
    main_thread_only();
    if (void* const manager = "##zidozozev_pman##"_sym->thing)
        object_method(manager, "package_changed"_sym);
    g_windows.lessonbrowser_harvestlessons(); // they come and go with their packages
}

// --- What the user chose

_dictionary* packages_prefdict_get() {
    // The dictionary stays owned here, so callers must not free it. If nothing can be read it
    // starts empty, which leaves every package enabled.
    main_thread_only();
    t_pathid folder = 0;
    if (s_state)
        return s_state;
    const bool found = !preferences_path(nullptr, 1, &folder);
    if (found)
        preferences_readdictionary(STATE_FILE, &s_state);
    if (!s_state)
        s_state = dictionary_new();
    // A clone is handed over, which keeps s_state under this code's control.
    if (found)
        settings_begin(STATE_FILE, folder, dictionary_clone(s_state));
    return s_state;
}

// Takes over the dictionary passed in, so the caller must not free it afterwards.
_dictionary* packages_prefdict_update(_dictionary* preferences) {
    main_thread_only();
    t_pathid folder = 0;
    if (!preferences_path(nullptr, 1, &folder))
        settings_save(STATE_FILE, folder, nullptr, dictionary_clone(preferences));
    // Passing the current state back only saves it; without this test it would be freed while
    // still in use.
    if (preferences != s_state) {
        object_free(s_state);
        s_state = preferences;
    }
    return s_state;
}

// A package the user's state doesn't mention counts as enabled.
long packages_getenable(symbol* name) {
    main_thread_only();
    return info_number(state_of(name), "enable"_sym, 1);
}

// Gives 0 if the user has chosen no domain for the package.
long packages_getactivedomain(symbol* name) {
    main_thread_only();
    return info_number(state_of(name), "domain"_sym);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
