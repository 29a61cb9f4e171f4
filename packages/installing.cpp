// Packages come, go and change while the program runs, or at its next start when code of theirs is
// loaded. What a user has changed is never deleted: it goes to "Packages (removed)".
#include "files/loading/extras.h"
#include "files/loading/startupfiles.h"
#include "files/loading/translated.h"
#include "files/paths/diskname.h"
#include "files/paths/disktree.h"
#include "files/paths/filestamp.h"
#include "files/paths/pathobject.h"
#include "files/searchpath/searchpath.h"
#include "files/types/filetype.h"
#include "files/userfolders/preferencefolder.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "packages/archive.h"
#include "packages/files.h"
#include "packages/packagelist.h"
#include "patcher/boxes/objectcategories.h"
#include "patcher/windowcalls.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/class.h"
#include "zub/format.h"
#include "zub/json.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/quit.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/systime.h"
#include "zub/translation.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <cctype>
#include <cstring>
#include <filesystem>
#include <memory>
#include <set>
#include <string>
#include <sys/stat.h>
#include <utility>

namespace fs = std::filesystem;

namespace {

// The folder in the preferences where archives wait for the next start, and the file in it that
// lists what is to be done. schedule fills the file, and packages_startup works through it and
// deletes it.
constexpr char WAITING[] = "packages_install", WAITING_FILE[] = "packages_install.json";
constexpr char REMOVED[] = "Packages (removed)";

using Info = Owned<_dictionary>;

// Gives the dictionary under a key, and appends an empty one first when there is none. Callers
// write into the result while it is part of `d`, so they don't free it.
_dictionary* made_entry(_dictionary* d, symbol* key) {
    if (_dictionary* const found = dictionary_in(d, key))
        return found;
    _dictionary* const made = dictionary_new();
    dictionary_appenddictionary(d, key, made);
    return made;
}

std::string disk_path(t_pathid folder) {
    pathobject record;
    return pathobject_frompath(&record, folder) ? "" : pathobject_diskpath(&record);
}

// The package's own folder, not that of its translation.
t_pathid own_folder(_dictionary* info) {
    // Without a "basevol" entry the package has just the one folder, "vol".
    return (t_pathid)info_number(info, "basevol"_sym, info_number(info, "vol"_sym));
}

// Calls use(folder) for the package's folder and that of its translation.
template <class Use> void each_place(_dictionary* info, Use use) {
    const auto place = (t_pathid)info_number(info, "vol"_sym), own = own_folder(info);
    if (place)
        use(place);
    // Where both are the same folder, `use` runs once.
    if (own && own != place)
        use(own);
}

// Links may lead to the same folder.
bool is_alsoanother(t_pathid place, const symbol* package) {
    // True when another package in use has this very folder. Its search paths are then needed
    // still, and leave_searchpath must not take them out.
    bool shared = false;
    for (symbol* const other : keys_of(packages_list()))
        if (other != package && packages_isused(other))
            each_place(packages_info(other), [&](t_pathid each) { shared |= each == place; });
    return shared;
}

// Takes the subfolders of a package out of the search path. They are found through the list of
// packages and on the disk, so this has to run while the package is still listed and its folders
// still exist: packages_removepackage calls it before delete_package, and packages_unpack before
// install_now.
void leave_searchpath(symbol* package) {
    std::vector<const char*> names{"snippets"};
    for (const char* const* name = packages_getsearchpaths(); *name; ++name)
        names.push_back(*name);
    each_place(packages_info(package), [&](t_pathid place) {
        if (is_alsoanother(place, package))
            return;
        for (const char* name : names) {
            t_pathid folder = 0;
            if (!path_getpath(place, name, &folder) && folder)
                path_remove(&s_pathlist_search, folder, 1);
        }
    });
}

// The enable mark stands in two places: the stored states, which packages_enablepackage_internal
// writes itself, and the list of packages, which this brings in line. Without a list there is
// nothing to do.
void set_listed_enable(symbol* name, long enable) {
    if (packages_list())
        dictionary_appendlong(made_entry(packages_list(), name), "enable"_sym, enable);
}

void load_startup(t_pathid package, const char* name) {
    t_pathid folder = 0;
    if (package && !path_getpath(package, name, &folder) && folder)
        startup_doload(folder);
}

// --- What a user may have changed

bool is_changed_since(t_pathid package, uint64_t installed) {
    // mark_installed takes the date first and writes package-info.json afterwards, so files may be
    // slightly newer than the date without any change by the user. With an install date of 1000, a
    // file from 1005 still passes and one from 1006 counts as changed.
    const uint64_t limit = installed + 5;
    // walk_folder answers false when the visit ends it, but also when a folder can't be opened. A
    // package that can't be looked through therefore counts as changed, and a copy of it is kept.
    return !walk_folder(package, [limit](const folderitem& item) {
        uint64_t date = 0;
        const bool folder = item.type == filetype("fold");
        if (folder && !item.inner)
            return walk::past;
        if (folder)
            path_getmoddate(item.inner, &date);
        else
            path_getfilemoddate(item.name, item.folder, &date);
        if (date <= limit)
            return walk::on;
        cpost("Modified %s %s found (mod: %llu, install: %llu\n", folder ? "folder" : "file",
              item.name, (unsigned long long)date, (unsigned long long)limit);
        return walk::end;
    });
}

// Tells the files of a package from any others by more than their newest date: somebody may have
// moved an older one there. Without its description, in which this stands.
std::string files_mark(const std::string& package) {
    // The set sorts the entries, as the order in which a folder is listed may differ from one time
    // to the next and would change the mark.
    std::set<std::string> files;
    std::error_code failed, ignored;
    fs::recursive_directory_iterator each(package, failed);
    for (; !failed && each != fs::recursive_directory_iterator(); each.increment(failed)) {
        // Names relative to the package keep the mark the same wherever its folder lies.
        const std::string name = each->path().lexically_relative(package);
        if (name == PACKAGE_INFO)
            continue;
        // Folders enter with a blank stamp, so only their names count here and not their sizes or
        // dates.
        const FileStamp stamp =
            each->is_directory(ignored) ? FileStamp() : filestamp(each->path().string());
        files.insert(name + "/" + std::to_string(stamp.size) + "/" + std::to_string(stamp.seconds) +
                     "." + std::to_string(stamp.nanoseconds));
    }
    std::string all;
    for (const std::string& file : files)
        all += file + "\n";
    // Empty when the folder couldn't be read to its end. is_untouched takes an empty stored mark
    // as no proof, so such a package is kept rather than lost.
    return failed ? "" : std::to_string(std::hash<std::string>()(all));
}

// As it came from its archive: nothing would be lost with it.
bool is_untouched(t_pathid package) {
    // All of it has to hold, and whatever can't be shown counts as touched. The mark notices files
    // that were added, taken away or given another size or date; the dates also cover
    // package-info.json, which the mark leaves out.
    const Info info(packages_readinfo(package));
    const long date = info_number(info.get(), "installdate"_sym);
    const std::string brought = info_text(info.get(), "installedfiles"_sym);
    return info && info_number(info.get(), "vx9install"_sym) && date && !brought.empty() &&
           brought == files_mark(disk_path(package)) && !is_changed_since(package, (uint64_t)date);
}

// The current date and time as part of a file name. Spaces and punctuation turn into underscores,
// so a text such as "10/5 12:30" gives "10_5_12_30": slashes and colons have a meaning in paths.
std::string now_as_name() {
    datetime now;
    char text[64] = "";
    systime_datetime(&now);
    sysdateformat_formatdatetime(&now, 0, 0, text, sizeof(text));
    std::string name = text;
    for (char& each : name)
        if (isspace((unsigned char)each) || ispunct((unsigned char)each))
            each = '_';
    return name;
}

// Where removed packages go: beside the folder of packages, else on the desktop.
t_pathid removed_folder() {
    char name[FILE_NAME_SIZE];
    t_pathid parent = 0, folder = 0;
    // package_path_user is the folder of packages itself, so its parent is asked for: kept copies
    // are not to lie among the packages.
    if (package_path_user != NO_ROOT && !path_getname(package_path_user, name, &parent) && parent &&
        !path_createfolder(parent, REMOVED, &folder) && folder)
        return folder;
    return path_desktopfolder();
}

// Grows with each install_now that kept an old package, over several installs if need be, until
// packages_tellkept takes all of it.
std::vector<std::string> s_kept; // where old packages went that new ones have replaced

// Keeps a copy of an item in the user's folder of packages, unless it is worth none. False when it
// can't be kept; when it was moved for that, nothing is left at `path`. `kept` is where it went.
bool keep_copy(const std::string& path, const std::string& name, std::string* kept = nullptr) {
    // lstat looks at the link itself. With stat a link would pass for the folder that it leads to,
    // and that folder would be archived. When there is nothing at the path, nothing can be lost,
    // and the answer is true.
    struct stat status;
    if (lstat(path.c_str(), &status) || S_ISLNK(status.st_mode))
        return true; // what a link leads to stays
    // A plain file gets 0 here. It skips both the test and the archive, and is moved as it is.
    const t_pathid package = S_ISDIR(status.st_mode) ? pathid_fromdiskpath(path) : (t_pathid)0;
    if (package && is_untouched(package))
        return true;
    const t_pathid removed = removed_folder();
    if (!removed)
        return false;
    const std::string stamped = name + "_" + now_as_name();
    const std::string archive = free_filename(removed, stamped + ".zubpack");
    // Sets `kept` before it is known whether the move works, so callers may use it only when
    // keep_copy answers true.
    const auto place = [&](const std::string& file) {
        const std::string whole = disk_join(disk_path(removed), disk_name(file));
        if (kept)
            *kept = whole;
        return whole;
    };
    char target[PATH_NAME_SIZE];
    // An archive leaves the item where it is. If it can't be made, the folder itself is moved to
    // the same place under the stamped name, without the suffix.
    if (package && !path_topotentialname(removed, archive.c_str(), target, 0) &&
        !archive_zip(absolute_name(path).c_str(), target)) {
        place(archive);
        return true;
    }
    return !disk_moveitem(path, place(free_filename(removed, stamped)));
}

// As the item is written in the user's folder of packages; empty when there is none.
std::string users_item(const std::string& name) {
    pathobject root;
    return package_path_user == NO_ROOT || pathobject_frompath(&root, package_path_user)
               ? ""
               : pathobject_finditem(&root, name.c_str());
}

// Null when it is gone, else what went wrong, and then it is still there.
const char* delete_package(t_pathid package, const std::string& name) {
    // In the user's folder of packages it may be a link to one that lies elsewhere, and others may
    // lead there, too.
    const std::string real = disk_path(package);
    // The name is only a first guess: the item may be spelled otherwise, or be a different folder.
    // It counts when its real path is that of the package; otherwise the whole folder of packages
    // is searched for an item that leads there.
    std::string item = users_item(name);
    if (item.empty() || disk_realpath(item) != real) {
        item.clear(); // the folder has another name than the package
        std::error_code failed;
        for (const auto& each : fs::directory_iterator(disk_path(package_path_user), failed))
            if (disk_realpath(each.path()) == real)
                item = each.path();
    }
    // From here on the item is used and not its real path, so a link is moved aside itself, and
    // not the folder that it leads to.
    if (item.empty())
        return "its folder is missing";
    if (!keep_copy(item, name))
        return "no copy of it can be kept";
    // Out of the way first: half of it would be a broken package.
    const std::string aside = disk_besidename(item);
    // keep_copy may have moved the item away already, and then there is nothing left to put aside.
    struct stat status;
    if (!lstat(item.c_str(), &status) && disk_moveitem(item, aside))
        return "its folder can't be deleted";
    disk_delete(aside);
    return nullptr;
}

// --- What waits for the next start

t_pathid waiting_folder() {
    // Makes the folder when it isn't there yet, and answers 0 when that fails. packages_startup
    // looks it up by itself instead, so that a start with nothing waiting creates nothing.
    t_pathid preferences = 0, folder = 0;
    return !preferences_path(nullptr, 1, &preferences) && preferences &&
                   !path_createfolder(preferences, WAITING, &folder)
               ? folder
               : (t_pathid)0;
}

// Adds a text to one of the lists: "install", "remove", and "enable" for packages that are switched
// off only while a new copy waits.
bool schedule(symbol* list, const std::string& text) {
    // Reads the whole file, adds one text and writes the whole file back, so calls for different
    // lists add up. False means that the text isn't stored, and callers then leave the package as
    // it is.
    const t_pathid folder = waiting_folder();
    if (!folder)
        return false;
    _dictionary* found = nullptr;
    if (path_exists(folder, WAITING_FILE) &&
        (dictionary_read(WAITING_FILE, folder, &found) || !found))
        return false; // it holds what others wait for
    const Info waiting(found ? found : dictionary_new());
    void* names = nullptr;
    // A nonzero answer means that the list isn't there yet. The new array is appended while it is
    // still empty and filled below, as the dictionary holds the array itself.
    if (dictionary_getatomarray(waiting.get(), list, &names)) {
        names = atomarray_new(0, nullptr);
        // The texts are string objects, which have to go together with the array that holds them.
        atomarray_flags((_atomarray*)names, ATOMARRAY_FLAG_FREECHILDREN);
        dictionary_appendatomarray(waiting.get(), list, names);
    }
    atom name;
    atom_setobj(&name, string_new(text.c_str()));
    atomarray_appendatom((_atomarray*)names, &name);
    return !dictionary_write(waiting.get(), WAITING_FILE, folder);
}

bool schedule_install(const char* file, t_pathid path) {
    const t_pathid folder = waiting_folder();
    if (!folder)
        return false;
    // The archive is copied before its name is listed, so a failed copy leaves no entry behind. A
    // free name keeps two archives apart: while "grid.zubpack" waits, another of that name is
    // stored and listed as "grid 2.zubpack". One that lies in the waiting folder already keeps its
    // name.
    std::string name = file;
    if (folder != path) {
        name = free_filename(folder, name);
        if (path_copyfile(path, file, folder, name.c_str()))
            return false;
    }
    return schedule("install"_sym, name);
}

// Copies the texts out of the dictionary. The result is empty when the key isn't there, so
// packages_startup can loop over each of its lists without asking first.
std::vector<std::string> texts_of(_dictionary* d, symbol* key) {
    long count = 0;
    atom* atoms = nullptr;
    std::vector<std::string> texts;
    if (!dictionary_getatoms(d, key, &count, &atoms))
        for (long i = 0; i < count; ++i)
            texts.emplace_back(atom_getsym(atoms + i)->name);
    return texts;
}

// --- Archives

struct PackageArchive {
    // read_archive fills these without unpacking anything; install_now and unpack_into work from
    // them.
    char pathname[PATH_NAME_SIZE] = "";
    std::string top; // the folder in it that is the package; empty when all of it is
    std::string name;
    // Comes from "package_extra" in the description. packages_unpack then waits for the next start
    // even when the installed package has no code that would call for it.
    bool forcerestart = false;
};

// Null when all is well, else what is wrong.
const char* read_archive(const char* file, t_pathid path, PackageArchive& archive) {
    if (path_topathname(path, file, archive.pathname))
        return "there is no such file";
    const Owned<_atomarray> names(archive_getfilelist(archive.pathname));
    if (!names)
        return "it is no archive";
    std::string description;
    // Takes the first description that lies at the top or one folder down. For
    // "Grid/package-info.json" the parent is "Grid", which has no parent of its own, so `top` is
    // "Grid"; "Grid/old/package-info.json" is passed over. At the very top the parent is empty,
    // and so is `top`.
    for (long i = 0; i < names->ac && description.empty(); ++i) {
        const char* const name = string_getptr((_string*)atom_getobj(names->av + i));
        const fs::path entry = fs::path(name).lexically_normal();
        if (entry.filename() == PACKAGE_INFO && !entry.parent_path().has_parent_path()) {
            // The name as the archive spells it, not the normalized path, because
            // archive_getfiledata has to find the entry by it.
            description = name;
            archive.top = entry.parent_path();
        }
    }
    char* text = nullptr;
    long size = 0;
    if (description.empty() ||
        archive_getfiledata(archive.pathname, description.c_str(), &text, &size))
        return "it holds no package-info.json";
    // The reader and the text are freed before the result is looked at, so none of the returns
    // below has to do it.
    jsonreader* const reader = jsonreader_new();
    atom value{};
    const long failed = jsonreader_parse_len(reader, text, size, &value);
    object_free(reader);
    sysmem_freeptr(text);
    // Info takes whatever object was parsed, so that it is freed on each way out. The class is
    // checked only afterwards, since an array at the top level is valid JSON as well and has no
    // keys to ask for.
    const Info info(!failed && value.type == ATYPE_OBJ ? (_dictionary*)atom_getobj(&value)
                                                       : nullptr);
    if (!info || object_classname(info.get()) != "dictionary"_sym)
        return "its package-info.json can't be read";
    archive.name = info_text(info.get(), "name"_sym);
    if (archive.name.empty())
        cpost("package installer: package-info.json is missing package name. Can't extract.\n");
    // The name becomes that of a folder in install_now. is_plainname also refuses the empty name
    // that was just reported, so the message above is followed by a refusal.
    if (!is_plainname(archive.name.c_str()) || archive.name[0] == '.')
        return "its package-info.json gives no name that a folder can have";
    archive.forcerestart =
        info_number(dictionary_in(info.get(), "package_extra"_sym), "forcerestart"_sym);
    return nullptr;
}

// Writes into package-info.json what is_untouched and packages_ismodified compare with later. It
// has to be the last step of unpack_into: the mark takes in all names in the folder, and
// ".zub-unpacked" must be gone by then.
void mark_installed(t_pathid package) {
    const Info info(packages_readinfo(package));
    if (!info)
        return;
    dictionary_appendlong(info.get(), "vx9install"_sym, 1);
    // Dates of files are in UTC and the clock is local. Without the shift, is_changed_since would
    // be wrong by the whole offset of the time zone.
    dictionary_appendlong(info.get(), "installdate"_sym, (long)date_toutc(systime_seconds()));
    dictionary_appendsym(info.get(), "installedfiles"_sym,
                         gensym(files_mark(disk_path(package)).c_str()));
    dictionary_write(info.get(), PACKAGE_INFO, package);
}

// Fills a new folder with the package.
long unpack_into(const PackageArchive& archive, const std::string& folder, bool mark) {
    // Unpacks into a folder inside the new one, then moves the package's items up, so that it
    // doesn't matter whether the archive has an outer folder. With "Grid" as `top`,
    // ".zub-unpacked/Grid/media" ends up as "media".
    const std::string unpacked = disk_join(folder, ".zub-unpacked");
    if (const long code = archive_unzip(archive.pathname, absolute_name(unpacked).c_str()))
        return code;
    std::error_code failed;
    const std::string package = archive.top.empty() ? unpacked : disk_join(unpacked, archive.top);
    // read_archive has seen the description only in the archive. This makes sure that it has
    // really arrived on the disk, in the place that is taken for the package.
    if (!fs::is_regular_file(disk_join(package, PACKAGE_INFO), failed))
        return KERR_GENERIC;
    for (const auto& each : fs::directory_iterator(package, failed))
        if (const long code =
                disk_moveitem(each.path(), disk_join(folder, each.path().filename().string())))
            return code;
    // This also deletes what lay in the archive beside the package's folder.
    if (const long code = failed ? (long)KERR_GENERIC : disk_delete(unpacked))
        return code;
    if (mark)
        mark_installed(pathid_fromdiskpath(folder));
    return KERR_NONE;
}

// Null when the package is in place, else what went wrong: then what was there before is there, or
// a copy is kept.
const char* install_now(const PackageArchive& archive, bool mark) {
    const t_pathid root = packages_makeuserroot();
    if (!root)
        return "there is no folder for packages";
    // `target` has the spelling of the new archive, `before` is the old item as it is written on
    // disk, or empty. An old package is replaced under its own spelling first and renamed at the
    // end.
    const std::string target = disk_join(disk_path(root), disk_name(archive.name));
    const std::string before = users_item(archive.name);
    const PackagesUnwatched unwatched;
    const char* problem = "it can't be unpacked";
    std::string kept;
    // The function fills the new folder, and a code other than 0 from it calls the replacement
    // off. Unpacking comes first, so a broken archive fails before anything is done to the old
    // package; only when the new one is complete is the old one kept.
    const long code = disk_replacefolder(before.empty() ? target : before, [&](const auto& folder) {
        const long failed = unpack_into(archive, folder, mark);
        if (failed || before.empty() || keep_copy(before, archive.name, &kept))
            return failed;
        problem = "the old package can't be kept";
        return (long)KERR_GENERIC;
    });
    if (code)
        return problem;
    // Only after success: when the replacement fails, packages_tellkept has nothing to report.
    if (!kept.empty())
        s_kept.push_back(kept);
    // The new package lies at the old path now, and only its name has to follow, for instance from
    // "grid" to "Grid".
    if (!before.empty() && before != target) // another case
        disk_moveitem(before, target);
    return nullptr;
}

// Reports the reason and returns the error code, so that each check in packages_unpack can end
// with it.
long refuse(const char* file, const char* reason) {
    error("can't install the package \"%s\": %s", file, reason);
    return KERR_GENERIC;
}

} // namespace

// --- Enabling

// Those that list what packages bring: extras, templates and snippets.
static void refresh_menus() {
    extras_update();
    if (void* const zub = "zub"_sym->thing) {
        object_method_sym(zub, "refreshmenu"_sym, "template"_sym, nullptr);
        object_method_typed(zub, "updateclippings"_sym, 0, nullptr, nullptr);
    }
}

// Brings everything in line after a package has been switched on. One that is switched off goes
// through leave_searchpath instead, without building all the paths anew.
void packages_rebuild(long notify) {
    main_thread_only();
    packages_path_build();
    objdata_addpackages();
    refresh_menus();
    if (notify)
        packages_notifymanager();
}

// A state of 1 switches the package on and 0 switches it off, and both are stored. With -1 its
// stored entry is deleted, as for a package that is removed.
void packages_enablepackage_internal(symbol* name, long state, long notify) {
    main_thread_only();
    _dictionary* const states = packages_prefdict_get();
    if (state == -1)
        dictionary_deleteentry(states, name);
    else
        dictionary_appendlong(made_entry(states, name), "enable"_sym, state == 1);
    packages_prefdict_update(states);
    set_listed_enable(name, state == 1);
    if (state && state != -1) {
        packages_rebuild(notify);
        // "init" is loaded whenever a package is switched on, "extensions" not while
        // packages_startup is at work. Both come after the rebuild, when the search path already
        // has the package's folders.
        const t_pathid package = packages_getpackagepath(name->name);
        load_startup(package, "init");
        if (!packages_instartup)
            load_startup(package, "extensions");
    } else {
        leave_searchpath(name);
        if (state == 0) // else it goes altogether
            refresh_menus();
        if (notify)
            packages_notifymanager();
    }
    // Runs for both directions, as lessons may have come or gone with the package.
    if (!packages_instartup && packages_containslesson(packages_getpackagepath(name->name)))
        g_windows.lessonbrowser_harvestlessons();
}

// Returns 0 when the domain is in effect, and 1 when it is only stored because the package holds
// code: the search path and the list then stay as they are for now. Any other code means that
// nothing was stored.
long packages_setactivedomain(symbol* name, long domain) {
    main_thread_only();
    _dictionary* const states = packages_prefdict_get();
    if (!states)
        return KERR_GENERIC;
    dictionary_appendlong(made_entry(states, name), "domain"_sym, domain);
    packages_prefdict_update(states);
    _dictionary* const info = packages_info(name);
    if (info && !packages_instartup &&
        packages_needsrestart((t_pathid)info_number(info, "vol"_sym)))
        return 1;
    if (packages_list())
        dictionary_appendlong(made_entry(packages_list(), name), "domain"_sym, domain);
    // It is never stored as disabled in between: the program may end there.
    leave_searchpath(name);
    packages_enablepackage_internal(name, 1, 0);
    return 0;
}

// Whether the folders that a package adds to the search path hold code, at any depth. It goes by
// the types of the files and doesn't ask whether they were loaded. For package 0 the answer is 0.
long packages_needsrestart(t_pathid package) {
    main_thread_only();
    for (const char* const* name = packages_getsearchpaths(); package && *name; ++name) {
        t_pathid folder = 0;
        if (path_getpath(package, *name, &folder) || !folder)
            continue;
        bool found = false;
        walk_folder(folder, [&found](const folderitem& item) {
            found = item.type == filetype("iLaX") || item.type == filetype("jar ");
            return found ? walk::end : walk::on;
        });
        if (found)
            return 1;
    }
    return 0;
}

// Goes by dates alone, unlike is_untouched. Without an install date there is nothing to compare
// with and the answer is 0, though keep_copy would still keep such a package.
long packages_ismodified(symbol* name) {
    main_thread_only();
    _dictionary* const info = packages_info(name);
    const long date = info_number(info, "installdate"_sym);
    const t_pathid package = own_folder(info);
    return date && package && is_changed_since(package, (uint64_t)date);
}

long packages_containslesson(t_pathid package) {
    main_thread_only();
    t_pathid folder = 0;
    bool found = false;
    if (package && !path_getpath(package, "lessons", &folder) && folder)
        walk_folder(folder, [&found](const folderitem& item) {
            // Answering `past` keeps the search to what lies directly in "lessons";
            // packages_needsrestart answers `on` and goes into subfolders.
            found = item.type == filetype("mLsn");
            return found ? walk::end : walk::past;
        });
    return found;
}

// --- Removing

void packages_removepackage_infodict(symbol* name) {
    main_thread_only();
    // Has to come before the entry is deleted: it finds the folders to take from the search path
    // through the list, and its enable mark would create the entry anew.
    packages_enablepackage_internal(name, -1, 0);
    packages_setremoved(name, true);
    if (packages_list())
        dictionary_deleteentry(packages_list(), name);
    // Switching off with -1 leaves the menus alone, so they are brought up to date once, here,
    // when the package is off the list.
    refresh_menus();
}

// Returns 0 when the package is gone, 1 when it goes at the next start, and an error code when it
// stays. Only packages marked "removable" are taken.
long packages_removepackage(symbol* name) {
    main_thread_only();
    _dictionary* const info = packages_info(name);
    const t_pathid package = own_folder(info);
    if (!info || !info_number(info, "removable"_sym) || !package)
        return KERR_GENERIC;
    long result = 0;
    // During packages_startup it is deleted at once, code or not; otherwise it would be scheduled
    // again at every start. Scheduling comes before any other change, so a failure leaves the
    // package in use.
    if (!packages_instartup && packages_needsrestart(package)) {
        if (!schedule("remove"_sym, name->name)) {
            error("can't remove the package \"%s\": what waits for the next start can't be written",
                  name->name);
            return KERR_GENERIC;
        }
        cpost("package installer: scheduling for deletion on restart\n");
        result = 1;
    } else {
        const PackagesUnwatched unwatched;
        leave_searchpath(name);
        if (const char* const problem = delete_package(package, name->name)) {
            error("can't remove the package \"%s\": %s", name->name, problem);
            // leave_searchpath has already taken out the folders of a package that is still there,
            // so the paths are built again.
            packages_path_build();
            return KERR_GENERIC;
        }
    }
    // Done for a scheduled removal, too: the package leaves the list and the menus now, though its
    // files stay until the next start.
    packages_removepackage_infodict(name);
    packages_notifymanager();
    return result;
}

// --- Installing

long packages_unpack(const char* file, t_pathid path, long replace, long mark) {
    main_thread_only();
    PackageArchive archive;
    if (const char* const problem = read_archive(file, path, archive))
        return refuse(file, problem);
    symbol* const name = packages_checkduplicatepackagename(gensym(archive.name.c_str()));
    _dictionary* const listed = packages_info(name);
    // An entry in the list without a folder doesn't stand in the way.
    if (!replace && info_number(listed, "vol"_sym))
        return refuse(file, "a package of that name is installed");

    bool loaded = archive.forcerestart;
    // It is the installed package that is looked at, in its own folder and in that of its
    // translation: its code may be in use and can't be exchanged now. A new package with code
    // needn't wait for that reason.
    each_place(listed, [&](t_pathid folder) { loaded = loaded || packages_needsrestart(folder); });
    if (loaded && !packages_instartup) {
        if (!schedule_install(file, path))
            return refuse(file, "it has to wait for the next start, and can't be kept until then");
        cpost("package installer: scheduling '%s' for installation on restart\n", name->name);
        // The old package is switched off until the new one takes its place, but only once its
        // name is on the "enable" list. Without that entry nothing would switch it on again if the
        // new copy failed to install.
        if (listed && packages_getenable(name) && schedule("enable"_sym, name->name))
            packages_enablepackage_internal(name, 0, 0);
        return 1;
    }

    leave_searchpath(name); // folders that the new one lacks
    if (const char* const problem = install_now(archive, mark)) {
        packages_path_build();
        return refuse(file, problem);
    }
    packages_setremoved(name, false);
    // `name` is what packages_checkduplicatepackagename answered and may differ from the name in
    // the archive. The removed mark is cleared for both, and the package goes on under the
    // archive's name.
    symbol* const key = gensym(archive.name.c_str());
    packages_setremoved(key, false);
    // An answer other than 0 means that packages_setactivedomain returned before it enabled
    // anything, so that is done here.
    if (packages_setactivedomain(key, PACKAGE_DOMAIN_USER))
        packages_enablepackage_internal(key, 1, 0);
    packages_notifymanager();
    return 0;
}

// Taking the list and leaving an empty one means that each kept package is told of once. The text
// is empty when there is none.
std::string packages_tellkept() {
    std::string files;
    for (const std::string& each : std::exchange(s_kept, {}))
        files += "\n" + each;
    return files.empty()
               ? ""
               : translated("Files that you had changed in the old one are kept in: %s", files);
}

// --- Start-up

// An archive that can't be installed isn't tried again, and isn't lost. False when it has to stay.
static bool put_aside(const char* file, t_pathid folder) {
    // Comes first because removed_folder puts its folder beside this one, and falls back to the
    // desktop without it.
    packages_makeuserroot();
    const t_pathid removed = removed_folder();
    const std::string kept = removed ? free_filename(removed, file) : "";
    char pathname[PATH_NAME_SIZE] = "";
    if (!removed || path_movefile(folder, file, removed, kept.c_str())) {
        error("the package \"%s\" couldn't be installed", file);
        return false;
    }
    path_topathname(removed, kept.c_str(), pathname);
    error("the package \"%s\" couldn't be installed: its archive is now \"%s\"", file, pathname);
    return true;
}

void packages_startup() {
    main_thread_only();
    if (packages_held())
        return;
    packages_started = true;
    packages_initpaths();
    t_pathid preferences = 0, folder = 0;
    // With nothing waiting there is no such folder, and the start is done.
    if (preferences_path(nullptr, 0, &preferences) || path_getpath(preferences, WAITING, &folder))
        return;
    // While this is set, packages_unpack and packages_removepackage act at once instead of
    // scheduling again. There is no return before it is cleared below.
    packages_instartup = true;
    _dictionary* found = nullptr;
    // If the list can't be read, `found` stays null and the three loops are skipped; the archives
    // then go through put_aside.
    dictionary_read(WAITING_FILE, folder, &found);
    if (const Info waiting(found); waiting) {
        // Removing comes before installing, so a package that is on both lists ends up installed.
        for (const std::string& name : texts_of(found, "remove"_sym))
            packages_removepackage(gensym(name.c_str()));
        // An archive is deleted only when packages_unpack answers 0. One that failed stays in the
        // folder for put_aside.
        for (const std::string& file : texts_of(found, "install"_sym))
            if (is_plainname(file.c_str()) && path_exists(folder, file.c_str()) &&
                !packages_unpack(file.c_str(), folder, 1, 1))
                path_deletefile(file.c_str(), folder);
        // packages_unpack has already enabled the packages whose new copy arrived, so only the
        // others are still off here.
        for (const std::string& name : texts_of(found, "enable"_sym))
            if (symbol* const old = gensym(name.c_str()); !packages_getenable(old))
                packages_enablepackage_internal(old, 1, 0); // the new copy hasn't come
    }
    // Has to go before the walk, which would otherwise put the list aside as if it were an
    // archive.
    path_deletefile(WAITING_FILE, folder);
    bool empty = true;
    walk_folder(folder, [&empty](const folderitem& item) {
        // put_aside stands before `empty`, so it runs for the remaining items even after one has
        // failed. A single failure is enough to keep the folder.
        empty = put_aside(item.name, item.folder) && empty;
        return walk::past;
    });
    if (empty)
        path_deletefolder(preferences, WAITING);
    packages_instartup = false;
    if (const std::string kept = packages_tellkept(); !kept.empty())
        ouchstring("%s", (std::string(str_tr("New packages are installed.")) + " " + kept).c_str());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
