/*
 * Settles whether a collective's copy of a file or the disk file of the same name stays, and
 * writes the outcome to disk. xpcentry_initmerge looks for the disk file and leaves its date,
 * size, folder and an action in the entry; callers may change that action, and a Merging object
 * then carries it out. xpcoll_merge and xpcoll_unfreezedevice both drive such an object: folders
 * first, then single files, then reloads in open patchers. What would be overwritten is backed up
 * beforehand, and a failed backup stops that replacement.
 */
#include "packages/collectives/merging.h"

#include "files/paths/diskname.h"
#include "files/paths/disktree.h"
#include "files/paths/pathfiles.h"
#include "files/types/filetype.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "packages/collectives/record.h"
#include "packages/files.h"
#include "packages/projects/records.h"
#include "patcher/saving/movedfiles.h"
#include "patcher/views/obtrusiveerrors.h"
#include "system/diskfile.h"
#include "zub/attr.h"
#include "zub/jpatcher.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/stringutil.h"
#include "zub/symbol.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <memory>
#include <set>
#include <string>
#include <vector>

namespace fs = std::filesystem;

namespace {

constexpr uint32_t FOLDER = filetype("fold"), EXTERNAL = filetype("iLaX");

// Each one, also when what is done with it changes the list.
std::vector<xpcentry*> entries_of(const xpcoll* x) {
    std::vector<xpcentry*> all;
    for (const linklistelem* e = x->entries->head; e; e = e->next)
        if (e->thing)
            all.push_back((xpcentry*)e->thing);
    return all;
}

// `read` answers how many bytes of the next ones there are.
template <class A, class B> bool same_bytes(A read, B readother) {
    static char bytes[2][1 << 16]; // main thread
    // The 1 only lets the loop start. Both sides must give the same count in each round, and a
    // round where both give 0 ends it as equal: 70000 bytes take rounds of 65536, 4464 and 0.
    for (size_t count = 1; count;) {
        count = read(bytes[0], sizeof bytes[0]);
        if (readother(bytes[1], sizeof bytes[1]) != count || memcmp(bytes[0], bytes[1], count))
            return false;
    }
    return true;
}

// Compares the entry's content with the disk file. The steps are chained, so a file that can't be
// opened counts as different, and the loop at the end closes just those that were opened.
bool holds_file(xpcentry* entry, const char* name, t_pathid folder) {
    sysfile* files[2] = {};
    const auto reader = [](sysfile* file) {
        return [file](char* bytes, uint64_t count) {
            sysfile_read(file, &count, bytes);
            return (size_t)count;
        };
    };
    const bool same = !xpcoll_openentry(entry->owner, entry, files) &&
                      !path_opensysfile(name, folder, files + 1, SYSFILE_READ) &&
                      same_bytes(reader(files[0]), reader(files[1]));
    for (sysfile* each : files)
        if (each)
            sysfile_close(each);
    return same;
}

// --- Which one stays

long xpcentry_initmerge(xpcentry* entry, long flags) {
    // The top-level entry is left alone unless the caller asks for it. Its low priority isn't
    // reported then either, as the answer is 0.
    if (entry->flags & XPCENTRY_FLAG_TOPLEVEL && !(flags & XPCOLL_MERGE_TOPLEVEL)) {
        entry->mergeaction = XPCENTRY_MERGE_NONE;
        return 0;
    }
    // Being a bool, it serves as bit 0 of the answer. The 3 further down adds bit 1: low priority
    // and no file.
    const bool spare = entry->flags & XPCENTRY_FLAG_LOWPRIORITY;
    if (entry->type == FOLDER) {
        entry->mergeaction = XPCENTRY_MERGE_USECOLLECTIVE;
        return spare;
    }
    char name[PATH_NAME_SIZE];
    strncpy_zero(name, entry->name ? entry->name->name : "", sizeof name);
    t_pathid folder = 0;
    uint32_t type = 0;
    uint64_t date = 0, size = 0;
    // A name that isn't plain, a file that isn't found and one whose date can't be read all count
    // as no file on disk. Collectives are left out of the search, or an entry could be taken for
    // its own disk file.
    if (!is_plainname(name) ||
        locatefile_extended_flags(name, &folder, &type, &entry->type, 1, LOCATE_NO_COLLECTIVES) ||
        path_getfiledatesandsize(name, folder, nullptr, &date, nullptr, &size)) {
        // With these zeroes xpcentry_isconflict answers no, and a file that turns up later is seen
        // as changed.
        entry->diskdate = entry->disksize = 0;
        entry->diskpath = 0;
        entry->mergeaction = XPCENTRY_MERGE_USECOLLECTIVE;
        return spare ? 3 : 0;
    }
    // Entry dates are compared in local time, so the disk date is converted first. write() goes
    // the other way with date_toutc.
    date = date_tolocal(date);
    // A file may have been written when the clocks stood otherwise.
    if (date != entry->date && entry->type != EXTERNAL && size == entry->size &&
        holds_file(entry, name, folder))
        date = entry->date;
    void* const project = event_getproject(nullptr);
    const bool global =
        project && object_method(project, "filewantsglobal"_sym, gensym(entry->name->name));
    // The default is set only when the file differs from what the last call saw, so a choice
    // survives repeated calls. Say the entry has date 100, the file 200 and diskdate is 0: the
    // first call sets the default, the caller picks XPCENTRY_MERGE_USEDISK, and the second call
    // finds 200 again and leaves it.
    if (date != entry->diskdate || size != entry->disksize)
        entry->mergeaction = spare    ? XPCENTRY_MERGE_NONE
                             : global ? XPCENTRY_MERGE_USEDISK
                                      : XPCENTRY_MERGE_USECOLLECTIVE;
    entry->diskdate = date;
    entry->disksize = size;
    entry->diskpath = folder;
    // A date of 0 would pass as no conflict and the entry would not be written, so this case comes
    // first.
    if (!date)
        entry->mergeaction = XPCENTRY_MERGE_USECOLLECTIVE;
    else if (!xpcentry_isconflict(entry))
        entry->mergeaction = XPCENTRY_MERGE_NONE;
    return spare;
}

void count_conflicts(xpcoll* x) {
    // The counts are kept until something changes. xpcoll_initmerge and xpcentry_setmergeaction
    // set the mark; other code that alters an action or a date must do so too.
    if (!x->stale)
        return;
    x->conflicts = x->unresolved = 0;
    for (const xpcentry* entry : entries_of(x))
        if (xpcentry_isconflict(entry)) {
            ++x->conflicts;
            x->unresolved += entry->mergeaction == XPCENTRY_MERGE_UNKNOWN;
        }
    x->stale = 0;
}

// --- Folders

std::string full_name(t_pathid folder, const char* name) {
    char pathname[PATH_NAME_SIZE] = "";
    path_topotentialname(folder, name, pathname, 0);
    return pathname;
}

fs::path disk_path(t_pathid folder, const char* name) {
    pathobject record;
    // Only a negative id that can be resolved gives a path. Otherwise the path is empty, and
    // opening or listing it finds nothing.
    return folder < 0 && !pathobject_frompath(&record, folder) ? pathobject_itempath(&record, name)
                                                               : "";
}

bool same_files(const fs::path& a, const fs::path& b) {
    // unique_ptr doesn't call its deleter for a null pointer, so a file that failed to open needs
    // no more than the test below.
    std::unique_ptr<FILE, int (*)(FILE*)> files[] = {{fopen(a.c_str(), "rbe"), fclose},
                                                     {fopen(b.c_str(), "rbe"), fclose}};
    const auto reader = [](FILE* file) {
        return [file](char* bytes, size_t count) { return fread(bytes, 1, count, file); };
    };
    return files[0] && files[1] && same_bytes(reader(files[0].get()), reader(files[1].get()));
}

// The paths of all that lies in a folder and below it, as seen from there.
std::set<fs::path> items_in(const fs::path& folder) {
    std::set<fs::path> items;
    std::error_code failed;
    for (fs::recursive_directory_iterator i(folder, failed), end; !failed && i != end;
         i.increment(failed))
        items.insert(i->path().lexically_relative(folder));
    return items;
}

bool same_folders(const fs::path& a, const fs::path& b) {
    std::error_code unknown;
    const std::set<fs::path> items = items_in(a);
    // An empty folder and a missing one both give an empty set, so the directory test has to tell
    // them apart. Names are compared before contents, and files are read only when both trees hold
    // the same paths.
    return fs::is_directory(b, unknown) && items == items_in(b) &&
           std::all_of(items.begin(), items.end(), [&](const fs::path& each) {
               // symlink_status doesn't follow links, so a link and a regular file of the same
               // name count as different.
               const fs::file_status one = fs::symlink_status(a / each, unknown);
               return one.type() == fs::symlink_status(b / each, unknown).type() &&
                      (!fs::is_regular_file(one) || same_files(a / each, b / each));
           });
}

// --- One run

class Merging {
public:
    // Makes nothing on disk yet; both helper folders are made when they are first needed.
    Merging(xpcoll* collective, t_pathid folder, long mergeflags)
        : x(collective), project(folder), flags(mergeflags) {}
    // Removes the workshop with whatever a failed step has left in it, so nothing half made stays
    // in the project.
    ~Merging() {
        if (workshop)
            path_deletefolder(project, workshopname.c_str());
    }
    Merging(const Merging&) = delete;

    bool run() {
        bool whole = true;
        const std::vector<xpcentry*> all = entries_of(x);
        // Folders go first, as unpack() notes the names it has put on disk and merge() skips
        // entries with those names. `&=` lets the loops go on after a failure, so one bad entry
        // doesn't hold back the others.
        for (xpcentry* entry : all)
            if (entry->type == FOLDER && takes_part(entry))
                whole &= unpack(entry);
        for (xpcentry* entry : all)
            if (entry->type != FOLDER && entry->type != filetype("rsrc") && takes_part(entry))
                whole &= merge(entry);
        return whole;
    }

    // Open patchers take what has replaced their files. A frozen device has it already.
    void reload_replaced() const {
        for (symbol* file : replaced)
            jpatcher_dopupdate(file);
    }

    // In the device's window, as the console may be closed.
    void tell_replaced(void* device) const {
        // As short as can be: a window cuts the end off.
        char text[PATH_NAME_SIZE + 64], shown[PATH_NAME_SIZE];
        const std::string place = full_name(project, "discarded");
        // A nonzero answer means failure: the tilde form is tried first, then the boot form, and
        // last the path is shown as it stands.
        if (path_nameconform(place.c_str(), shown, PATH_STYLE_SLASH, PATH_TYPE_TILDE) &&
            path_nameconform(place.c_str(), shown, PATH_STYLE_SLASH, PATH_TYPE_BOOT))
            strncpy_zero(shown, place.c_str(), sizeof shown);
        snprintf(text, sizeof text, format_tr("Replaced files are now in %s"), shown);
        // Stays quiet when nothing from the project folder was backed up, even if "discarded" has
        // received other files.
        if (replacedown)
            jpatcher_error_obtrusive(device, device, text, nullptr, nullptr, nullptr);
    }

    // The device takes the files that stay instead of its own.
    void reload_chosen(void* device) const {
        const ObjectWatch there(device); // something may close it
        for (symbol* file : chosen)
            if (there)
                object_method(device, "classupdate"_sym, file);
    }

private:
    bool takes_part(xpcentry* entry) const {
        // Entries without a name are dropped here, so the later steps can use entry->name
        // unchecked.
        return entry->name && !xpcentry_ismachosubfile(entry) &&
               (!(entry->flags & XPCENTRY_FLAG_TOPLEVEL) || flags & XPCOLL_MERGE_TOPLEVEL);
    }

    // For what is replaced, one folder for each run. 0 when it can't be made: nothing is replaced.
    t_pathid get_discarded() {
        t_pathid all = 0;
        const std::string name = date_suffix("discarded_%.4u-%.2u-%.2u_%.2u-%.2u-%.2u");
        // Both levels are made once, and the id is kept for the rest of the run. After a failure
        // it is 0, so the next call tries again.
        if (!discarded && (path_createfolder(project, "discarded", &all) || !all ||
                           path_createfolder(all, name.c_str(), &discarded)))
            discarded = 0;
        return discarded;
    }

    // Where items are made before they take the place of others.
    t_pathid get_workshop() {
        // Made once, inside the project folder. When that fails the callers get 0 and give up on
        // the item instead of writing it elsewhere.
        if (!workshop) {
            workshopname = disk_lastname(disk_besidename(disk_path(project, "item")));
            if (path_createfolder(project, workshopname.c_str(), &workshop))
                workshop = 0;
        }
        return workshop;
    }

    using keeping = std::string (*)(const diskfolder&, const char*, const diskfolder&, const char*);
    // `keep` decides whether the original stays: the default copies it, while put() passes
    // move_keeping to clear the place. Callers must stop on false, as the old file then has no
    // backup.
    bool back_up(t_pathid folder, const char* file, keeping keep = copy_keeping) {
        const std::string source = full_name(folder, file);
        const t_pathid target = get_discarded();
        const std::string copy = target ? keep(folder, file, target, nullptr) : "";
        if (copy.empty())
            error("error copying original disk file from %s to %s", source.c_str(),
                  full_name(target ? target : project, file).c_str());
        else
            post("copied original disk file from %s to %s", source.c_str(),
                 full_name(target, copy.c_str()).c_str());
        replacedown |= !copy.empty() && path_inpath(folder, project); // others stay where they are
        return !copy.empty();
    }

    // What was made in the workshop comes where it belongs.
    bool put(const char* file, t_pathid target) {
        // Whatever has this exact name goes to the discarded folder first. The move counts only
        // when move_keeping answers with `file` itself, not with another name.
        return (!exists_exactly(target, file) || back_up(target, file, move_keeping)) &&
               move_keeping(workshop, file, target) == file;
    }

    // --- Entries

    bool unpack(xpcentry* entry) {
        const std::string name = xpcentry_storedfolder(entry);
        if (name.empty())
            return true;
        const char* const folder = name.c_str();
        // The name comes out of the collective, so it has to be plain before it becomes part of a
        // path.
        const bool made =
            is_plainname(folder) && get_workshop() && xpcoll_unzipfolder(x, folder, workshop);
        // The folder is unpacked in the workshop and compared from there. An equal one in the
        // project stays untouched and needs no backup; otherwise put() brings in the new one as a
        // whole.
        const bool written =
            made && (same_folders(disk_path(workshop, folder), disk_path(project, folder)) ||
                     put(folder, project));
        // Items of any depth are noted by their last name alone, in lower case: "sub/Kick.wav"
        // makes merge() skip an entry called "KICK.wav".
        if (written)
            for (const fs::path& each : items_in(disk_path(project, folder)))
                unpacked.insert(lower_name(system_name(each.filename().native()).c_str()));
        const std::string target = full_name(project, folder);
        written ? post("folder written to %s", target.c_str())
                : error("error writing folder to %s", target.c_str());
        return written;
    }

    bool merge(xpcentry* entry) {
        const char* const file = entry->name->name;
        if (unpacked.count(lower_name(file))) {
            cpost("xpcentry_merge: %s will be skipped, already resolved in the device's project "
                  "folder\n",
                  file);
            return true;
        }
        if (entry->mergeaction == XPCENTRY_MERGE_UNKNOWN)
            bug("xpcentry_merge: mergeaction is unknown");
        // XPCENTRY_MERGE_NONE leaves the disk as it is and counts as success. An unknown action
        // ends the same way once it has been reported.
        if (entry->mergeaction != XPCENTRY_MERGE_USECOLLECTIVE &&
            entry->mergeaction != XPCENTRY_MERGE_USEDISK)
            return true;
        if (!is_plainname(file)) {
            error("\"%s\" can't be the name of a file", file);
            return false;
        }
        return entry->mergeaction == XPCENTRY_MERGE_USEDISK ? keep_disk(entry, file)
                                                            : use_collective(entry, file);
    }

    bool use_collective(xpcentry* entry, const char* file) {
        // The disk file is replaced where it lies, unless XPCOLL_MERGE_INSIDEPROJECT is set and it
        // lies outside. With project /p and disk file /a/kick.wav, the flag leaves /a/kick.wav
        // alone, puts a copy of it into the discarded folder and writes /p/kick.wav.
        const bool inside = entry->diskpath && (!(flags & XPCOLL_MERGE_INSIDEPROJECT) ||
                                                path_inpath(entry->diskpath, project));
        const t_pathid target = inside ? entry->diskpath : project;
        if (entry->diskpath < 0 && !inside && !back_up(entry->diskpath, file))
            return false;
        // A plug-in may be in use, and what a link leads to belongs to others.
        std::error_code unknown;
        const bool moves =
            entry->type == EXTERNAL || fs::is_symlink(disk_path(target, file), unknown);
        const bool replaces = exists_exactly(target, file);
        if (replaces && !moves && !back_up(target, file))
            return false;
        // When the item is moved, put() deals with the old one, so the copy above is skipped.
        // Otherwise write() puts the new content straight under the old name, and the copy has to
        // exist by then.
        if (!(moves ? write(entry, file, get_workshop()) && put(file, target)
                    : write(entry, file, target))) {
            error("error writing file to %s", full_name(target, file).c_str());
            return false;
        }
        post("file written to %s", full_name(target, file).c_str());
        if (replaces && entry->type == filetype("JSON"))
            replaced.push_back(entry->name);
        // Takes back what xpcentry_initmerge asks for with "filewantsglobal", so that the next
        // look doesn't default to the disk file.
        if (void* const current = event_getproject(nullptr))
            object_method(current, "setfilewantsglobal"_sym, entry->name, 0L);
        return true;
    }

    // The reverse of use_collective: the disk file stays, and the entry's content goes to the
    // discarded folder under a name that is free there. Without that folder, the project's path
    // only serves the error message.
    bool keep_disk(xpcentry* entry, const char* file) {
        const t_pathid folder = get_discarded();
        const std::string name = folder ? free_filename(folder, file) : file;
        const std::string target = full_name(folder ? folder : project, name.c_str());
        if (folder)
            post("backing up file: %s", target.c_str());
        if (!folder || !write(entry, name.c_str(), folder)) {
            error("unable to open file for writing: %s", target.c_str());
            return false;
        }
        if (entry->type == filetype("JSON"))
            chosen.push_back(entry->name);
        return true;
    }

    // The old file stays when this fails.
    bool write(xpcentry* entry, const char* file, t_pathid folder) {
        if (!folder)
            return false;
        // The writer gets the entry's own name besides the target name, as keep_disk may pass a
        // different one.
        if (entry->type == EXTERNAL)
            return !xpcoll_writemachoextern(x, entry, entry->name->name, file, folder, 1);
        sysfile* from = nullptr;
        if (xpcoll_openentry(x, entry, &from)) {
            error("xpcentry_merge: can't open entry %s", entry->name->name);
            return false;
        }
        const long failed = path_replacecontent(file, folder, entry->type, [&](int to) {
            // Copies at most 1 MiB at a time, with `done` as the offset to write at: 2500000 bytes
            // take 1048576, 1048576 and 402848 when each read is full. A read of 0 bytes before
            // entry->size is reached is an error, or the loop would never end. Size 0 gives an
            // empty file.
            std::vector<char> bytes(1 << 20);
            long code = KERR_NONE;
            for (uint64_t done = 0; !code && done < entry->size;) {
                uint64_t count = bytes.size();
                size_t put = 0;
                sysfile_read(from, &count, bytes.data());
                code = count ? disk_write(to, bytes.data(), count, done, &put) : (long)KERR_GENERIC;
                done += count;
            }
            return code;
        });
        sysfile_close(from);
        // With the entry's date on the file, a later look finds the two equal and no conflict. A
        // date of 0 is not passed on.
        if (!failed && entry->date)
            path_setfilemoddate(file, folder, date_toutc(entry->date));
        return !failed;
    }

    xpcoll* const x;
    const t_pathid project;
    const long flags;
    t_pathid discarded = 0, workshop = 0;
    bool replacedown = false; // files of the user
    std::string workshopname;
    // Compared by address, which relies on a name having just one symbol.
    std::set<const symbol*> unpacked;      // names in lower case
    std::vector<symbol*> replaced, chosen; // patchers
};

} // namespace

// --- Conflicts

long xpcoll_initmerge(xpcoll* x, long flags) {
    main_thread_only();
    long found = 0;
    // Gathers the bits of all entries, so a single one of low priority without a file is enough
    // for 3.
    for (xpcentry* entry : entries_of(x))
        found |= xpcentry_initmerge(entry, flags);
    x->stale = 1;
    return found;
}

// A diskdate of 0 stands for no file and can't conflict. Date 100 with 10 bytes against date 100
// with 12 is a conflict, except for EXTERNAL, where only the date counts.
long xpcentry_isconflict(const xpcentry* entry) {
    return entry->diskdate && (entry->diskdate != entry->date ||
                               (entry->type != EXTERNAL && entry->disksize != entry->size));
}

long xpcentry_mergeaction(const xpcentry* entry) {
    return entry->mergeaction;
}

void xpcentry_setmergeaction(xpcentry* entry, long action) {
    entry->mergeaction = (int32_t)action;
    entry->owner->stale = 1;
}

long xpcoll_numconflicts(xpcoll* x) {
    count_conflicts(x);
    return x->conflicts;
}

long xpcoll_numunresolvedconflicts(xpcoll* x) {
    count_conflicts(x);
    return x->unresolved;
}

// Walks the list on each call; only the two conflict counts are cached.
long xpcoll_nummergeaction(xpcoll* x, long action) {
    const std::vector<xpcentry*> all = entries_of(x);
    return std::count_if(all.begin(), all.end(),
                         [=](const xpcentry* entry) { return entry->mergeaction == action; });
}

// --- Into files

long xpcoll_merge(xpcoll* x, void* patcher, t_pathid parent, const char* name, long flags) {
    main_thread_only();
    t_pathid folder = 0;
    if (!parent || !is_plainname(name) || path_createfolder(parent, name, &folder) || !folder) {
        error("can't make the folder \"%s\"", name ? name : "");
        return KERR_GENERIC;
    }
    const CollectiveInUse use(x);
    // run() goes by the actions and disk folders already in the entries and doesn't search again,
    // so xpcoll_initmerge has to come before this.
    Merging merging(x, folder, flags);
    if (!merging.run())
        return KERR_GENERIC;
    x->hidden |= 1; // the files are on disk now
    merging.reload_replaced();
    if (patcher)
        merging.reload_chosen(patcher);
    // The bit is needed only while patchers reload. The returns above come before it is set, so it
    // can't be left on.
    x->hidden &= ~1L;
    return KERR_NONE;
}

// The collective is let go of last: when a file can't be written, the device goes on with it.
long xpcoll_unfreezedevice(xpcoll* x, void* patcher, void* project) {
    main_thread_only();
    // Messages and reloads can close the device. The watch is asked again after such steps, before
    // going on with it.
    const ObjectWatch device(patcher);
    const std::string name = object_attr_getsym(patcher, "name"_sym)->name;
    post("unfreezing device...");
    const t_pathid folder = project_makefolder((_project*)project);
    if (!folder) {
        error("%s has no folder for its files and cannot be unfrozen", name.c_str());
        return KERR_GENERIC;
    }
    // Flags of 0 keep the top-level entry out, so the device's own patcher isn't written as a
    // file. Earlier choices hold for files that haven't changed, and an unresolved conflict stops
    // everything before an entry is written.
    xpcoll_initmerge(x, 0);
    if (xpcoll_numunresolvedconflicts(x)) {
        error("%s has new unresolved conflicts and cannot be unfrozen", name.c_str());
        return KERR_GENERIC;
    }
    // The device may drop its hold on the collective at "setcoll", while x is used until the end.
    // This reference keeps it alive until then.
    xpcoll_reference(x);
    // As a lambda, so that each early return still reaches the steps after it, and `merging`
    // deletes its workshop while the collective is still held.
    const bool complete = [&] {
        Merging merging(x, folder, XPCOLL_MERGE_INSIDEPROJECT);
        const bool whole = merging.run();
        x->hidden |= 1; // from here on, files are looked for on disk
        // Also called when some entries failed, as the others have been written by then.
        project_folderfilled((_project*)project);
        if (!whole)
            return false;
        merging.reload_replaced();
        if (!device)
            return false;
        object_method(patcher, "setcoll"_sym, nullptr);
        jpatcher_leavevolume((_jpatcher*)patcher, xpcoll_getvol(x));
        if (device)
            merging.reload_chosen(patcher);
        if (device)
            merging.tell_replaced(patcher);
        return true;
    }();
    x->hidden &= ~1L;
    xpcoll_dereference(x);
    if (!complete || !device)
        return KERR_GENERIC;
    // Reached only when all entries were dealt with and the device is still open; until then
    // saving isn't enabled here.
    object_attr_setchar(patcher, "cansave"_sym, 1);
    post("unfreeze complete");
    return KERR_NONE;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
