// Collecting all that a project uses in its folder, and letting go of it again.
//
// Files are only ever moved to free places: first out of the way, into a working folder, then each
// to its category, and what nobody uses into "_DeletedItems". So whenever it ends, every file is
// somewhere in the project's folder.
#include "files/paths/diskname.h"
#include "files/paths/disktree.h"
#include "files/paths/pathobject.h"
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "packages/archive.h"
#include "packages/editedfiles.h"
#include "packages/files.h"
#include "packages/pagefiles.h"
#include "packages/projects/records.h"
#include "patcher/patcher.h"
#include "patcher/saving/movedfiles.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/views/activewindow.h"
#include "zub/attr.h"
#include "zub/eventcontext.h"
#include "zub/filedialog.h"
#include "zub/jpatcher.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/stringutil.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <map>
#include <string>
#include <sys/stat.h>
#include <unordered_map>

// Brings the files that a project uses into its folder, points it back to the originals outside,
// or packs a copy of it into an archive. One function does the moving for all three: it settles
// what is open, reads what patchers need, clears the folder into a working folder, gives each item
// its place and then tells everybody where the files are. One record of the run goes through the
// callbacks that are called for each item. The project is marked busy and its watchers are off
// while files move, so both have to be put right before it ends.
const char* const CONSOLIDATING_FOLDER = "_ConsolidateTemp";

// --- Patchers that are open play on, and follow their files. Other documents close first

static long project_itfn_preconsolidate(_project* x, dataspec* item, catref*, void*) {
    // Any result but 0 ends the walk, and consolidate() then gives up before it has moved
    // anything. Patchers that play on are left alone, as project_follow_items() tells them later.
    if (!item->document || project_playsitem(item))
        return 0;
    // Not closed, only saved, and only if it has a window, changes and a file. One that was never
    // saved has no file name and is passed over.
    if (item->patcher) {
        void* const view = jpatcher_get_firstview(item->patcher);
        const symbol* const file = jpatcher_get_filepath(item->patcher);
        const bool wanted = view && jpatcher_getdirty(item->patcher) && file && *file->name;
        if (void* const window = wanted ? object_method(view, "getwind"_sym) : nullptr)
            object_method(window, "save"_sym);
        return 0;
    }
    // Kept because closing may ask the user, and the item may be gone when that returns. It is
    // then looked up by this name and compared with the old pointer before that is used.
    symbol* const name = item->name;
    void* const view =
        jpatcher_is_patcher(item->document) ? jpatcher_get_firstview(item->document) : nullptr;
    // How the window looked, for open_again() to restore once the files have moved.
    item->unlocked = view && !object_attr_getlong(view, "locked"_sym);
    if (view)
        jpatcher_get_rect(item->document, &item->windowplace);
    const bool closed = project_close_dataspec(x, item);
    dataspec* now = nullptr; // the user may have been asked
    if (project_itemname_is_unique(x, name->name, &now) || now != item)
        return 0;
    // The user wants to keep it open, so the whole run is called off.
    if (!closed)
        return 2;
    // Marks what was closed here. reopen() takes the mark away again, so documents that weren't
    // open before stay closed.
    item->consolidating = true;
    return 0;
}

// Runs for collecting::files alone, while each file still lies in its old place.
static long project_itfn_takeoriginals(_project* x, dataspec* item, catref*, void*) {
    project_take_original(x, item);
    return 0;
}

// The counterpart of project_itfn_updateplaces(), which watches the items again after the move.
static long project_itfn_disablewatchers(_project* x, dataspec* item, catref*, void*) {
    project_unwatch_dataspec(x, item);
    return 0;
}

// Runs later from the queue, so it gets a name and not an item, which may have gone by then. It
// looks the item up again after each step that can run other code.
static void open_again(_project* x, symbol* name) {
    dataspec* item = nullptr;
    if (project_itemname_is_unique(x, name->name, &item) || item->document)
        return;
    // Taken before the document opens, as the item may be another one afterwards. The exchange
    // also makes sure that the flag works once.
    const bool unlocked = std::exchange(item->unlocked, false);
    const _rect place = item->windowplace;
    const AppearBehind behind; // one works with the list of files
    project_open_dataspec_vis(x, item, 0);
    if (project_itemname_is_unique(x, name->name, &item) || !item->document)
        return;
    // A width of 0 means that no place was remembered, as for documents that aren't patchers.
    if (place.width > 0 && jpatcher_is_patcher(item->document))
        jpatcher_setrect(item->document, place.x, place.y, place.width, place.height);
    object_method(item->document, "vis"_sym);
    if (unlocked && !project_itemname_is_unique(x, name->name, &item) && item->document)
        if (void* const view = jpatcher_get_firstview(item->document))
            object_attr_setlong(view, "locked"_sym, 0);
}

// The exchange clears the mark, so an item that comes here more than once is queued once. Opening
// waits until the run is over and the files lie where they are to stay.
static void reopen(_project* x, dataspec* item) {
    if (std::exchange(item->consolidating, false))
        defer_low(x, (method)open_again, item->name, 0, nullptr);
}

// Tells open patchers where their files are now. First all are collected, those that the project
// plays along with their items and then the patchers inside them without, and after that each is
// compared with what the project knows.
void project_follow_items(_project* x) {
    std::vector<std::pair<_jpatcher*, dataspec*>> all;
    const auto add = +[](_jpatcher* each, std::vector<std::pair<_jpatcher*, dataspec*>>* all) {
        // Patchers without a file of their own have nothing to follow.
        if (each->path < 0 && each->filename != ps_)
            all->emplace_back(each, nullptr);
        return 0L;
    };
    for (const auto& [lower, item] : x->parts->byname)
        if (project_playsitem(item)) {
            all.emplace_back((_jpatcher*)item->document, item);
            jpatcher_traverse(item->document, (method)add, &all, nullptr);
        }
    std::set<const _jpatcher*> known;
    // Copies of the pairs, since item is filled in below for patchers that came without one.
    for (auto [patcher, item] : all) {
        char name[PATH_NAME_SIZE];
        const char* const before = patcher->filename->name;
        // A patcher may be in the list twice. The first entry wins, and where a project's item is
        // known, that comes before the walk through its patcher. One whose file isn't among the
        // project's items is skipped.
        if (!known.insert(patcher).second ||
            (!item && project_itemname_is_unique(x, before, &item)))
            continue;
        const auto old = (t_pathid)patcher->path;
        const t_pathid now = project_dataspec_topath(x, item, name).path;
        // The name is compared too, for a file that was renamed within its folder. If the old
        // place still has a file, it must have the same content as the new one. Otherwise the
        // patcher was opened from another file that happens to have this name, and it stays with
        // that.
        if (now < 0 && (now != old || strcmp(name, before) != 0) &&
            (!path_exists(old, before) || same_content(old, before, now, name)))
            jpatcher_filemoved(patcher, name, now);
    }
}

// Comes after project_follow_items(), so patchers that have moved know their new files before
// their ids are updated.
static long project_itfn_updateplaces(_project* x, dataspec* item, catref*, void*) {
    project_watch_dataspec(x, item);
    if (item->patcher)
        object_method(item->patcher, "updatepathids"_sym);
    return 0;
}

// Those that lie where others can open them, by their names.
static std::map<std::string, t_pathid> files_of(_project* x) {
    // The key is the name found on disk. If two items lead to one name, the first keeps its
    // folder, as emplace() doesn't replace it.
    std::map<std::string, t_pathid> all;
    for (const auto& [lower, item] : x->parts->byname) {
        char name[PATH_NAME_SIZE];
        if (const t_pathid folder = project_dataspec_topath(x, item, name).path; folder < 0)
            all.emplace(name, folder);
    }
    return all;
}

// Compares the places from before the run with those of now. A file counts as moved only if
// nothing is left in its old place, so one that was copied into the project keeps its entry. A
// renamed file isn't found under its old name and is passed over.
static void tell_moved(_project* x, const std::map<std::string, t_pathid>& before) {
    for (const auto& [name, now] : files_of(x))
        if (const auto known = before.find(name); known != before.end() && now != known->second &&
                                                  !path_exists(known->second, name.c_str()))
            recent_filemoved(name.c_str(), known->second, now);
}

// --- Out of the way

namespace {

// What one run knows. It lives in consolidate() and reaches the callbacks as their data pointer,
// so it is good for that run only.
struct Consolidation {
    _project* x;
    diskfolder temp; // the working folder; none in a copy of the project, which keeps its files
    leftfolders left;
    linkedfiles linked;
    std::set<std::string> open;           // the files that windows show
    std::vector<std::string> unchanged{}; // names of files that stay, against the user's wish
    // Filled only on the way back to the originals, after files have gone to the working folder,
    // so it may lead there.
    std::unordered_map<std::string, std::string> own{}; // the folder of each file of the project
    bool pages = false;                                 // only these, which bring what they show
    std::vector<std::string> shown{};                   // by them, and where it is now
};

} // namespace

// Patchers may name it with its folder, which then is all that tells it from others.
static bool is_oneofseveral(Consolidation& run, const std::string& name) {
    // Only names that the project has an item for count.
    dataspec* item = nullptr;
    return run.linked.share(name) && !project_itemname_is_unique(run.x, name.c_str(), &item);
}

// All that may move, each below a folder of its old name. What is left alone stays in its place.
// True when that is nothing.
static bool gather(Consolidation& run, const listedfolder& from, const std::string& to) {
    // left becomes true once anything stays, which tells the caller not to count on an empty
    // folder. made puts off creating the folder below the working folder until a first file moves,
    // so folders without such files leave no trace there.
    bool left = false, made = false;
    for (const folderentry& each : from.entries) {
        const char* const name = each.name.c_str();
        const std::string written = disk_name(each.name);
        // The working folder lies inside the folder that is being gathered. Without this test it
        // would be moved into itself.
        if (each.link || !strcmp(name, CONSOLIDATING_FOLDER)) {
            left = true;
        } else if (each.folder) {
            // A file "a.wav" in "media" goes to "media/a.wav" below the working folder. The right
            // side of |= runs even if left is already true, so later folders are gathered too.
            // Within it, a folder that has to be left alone is neither entered nor removed.
            const listedfolder inner(from.pathof(each));
            left |= run.left.has(name, inner) || !gather(run, inner, disk_join(to, written)) ||
                    !remove_emptyfolder(inner);
        } else if (!project_may_move(name) || run.open.contains(disk_join(from.path, written)) ||
                   run.x->parts->placed.contains(disk_join(from.path, written)) ||
                   run.linked.has(from, name) || is_oneofseveral(run, each.name)) {
            // Stays because its kind may not move, a window shows it, it was placed there on
            // purpose, links lead to it, or patchers tell it from others by its folder.
            left = true;
        } else {
            std::error_code failed; // told by the move
            if (!std::exchange(made, true))
                std::filesystem::create_directories(to, failed);
            // An empty name means that the move failed. The file then still lies here, and so does
            // its folder.
            left |= move_keeping(from, name, diskfolder(to)).empty();
        }
    }
    return !left;
}

// Those that files have left.
static void remove_emptyfolders_in(const listedfolder& folder) {
    // The innermost folders go first, so one that held nothing but empty folders is empty itself
    // when its turn comes. The folder passed in stays, and consolidate() removes it.
    for (const folderentry& each : folder.entries)
        if (each.folder) {
            const listedfolder inner(folder.pathof(each));
            remove_emptyfolders_in(inner);
            remove_emptyfolder(inner);
        }
}

// --- And back

static bool lies_in(t_pathid folder, const diskfolder& around) {
    // A copy of a project has no working folder. Its path is empty then, and nothing counts as
    // lying in it.
    return !around.path.empty() && disk_isinside(diskfolder(folder).path, around.path);
}

// Every copy of the program has these.
static bool ships_with_program(t_pathid folder) {
    return path_inpath(folder, path_getapppath());
}

// Beside a page that has brought it already, or else in the folder of its category.
static t_pathid target_of(const Consolidation& run, catref* category, const char* wanted,
                          const char* name, t_pathid from) {
    // If a page has brought "logo.png" into its own folder, an item of that name with the same
    // content goes there, not into a second folder for images. This works because pages are placed
    // in an earlier round.
    for (const std::string& each : run.shown)
        if (const diskfolder folder(disk_foldername(each));
            disk_lastname(each) == disk_name(wanted) && same_content(from, name, folder, wanted))
            return pathid_fromdiskpath(folder.path);
    return project_targetfor(run.x, category, from, name);
}

// To where it belongs, under the name that patchers know. False when it stays where it is.
static bool place(Consolidation& run, dataspec* item, catref* category, const char* name,
                  t_pathid from) {
    // Gives the item a file in the project and makes the project watch it. It chooses between
    // using what is there, moving from the working folder and copying from outside, and takes over
    // the name that comes out.
    _project* const x = run.x;
    const t_pathid target = target_of(run, category, item->name->name, name, from);
    if (!target)
        return false;
    const char* const wanted = item->name->name;
    std::string now = wanted;
    const bool there = target != from && exists_exactly(target, wanted);
    // The same content is there already, so nothing is brought. If the other one lies in the
    // working folder, it is left there and ends in "_DeletedItems".
    if (there && same_content(from, name, target, wanted)) {
        // A link would lead nowhere on another machine.
        if (is_link(target, wanted) && !copy_over(from, name, target, wanted))
            now.clear();
    } else if (target != from) {
        // Files from the working folder belong to the project and move. Those from elsewhere are
        // somebody else's and are copied. Either way the result is the name that the file got, or
        // empty if that failed.
        now = lies_in(from, run.temp) ? move_keeping(from, name, target)
                                      : copy_keeping(from, name, target, wanted);
    }
    if (now.empty()) {
        run.unchanged.emplace_back(wanted);
        object_error(x, "could not bring %s into the project", name);
        return false;
    }
    // Another file had the wanted name, so the item takes the one that was free.
    if (now != wanted)
        project_rename_dataspec(x, item, now.c_str());
    // Remembers which original the copy came from, by its full path, for a later run that returns
    // to the originals.
    if (target != from && !lies_in(from, run.temp))
        project_note_copy(x, full_pathname(from) + "/" + name, now);
    // The files that a page shows are noted with their places here, which is where target_of()
    // looks for them in the second round.
    if (const std::string folder = diskfolder(target).path; is_webpage(now))
        for (const std::string& each : files_ofpage(disk_join(folder, disk_name(now))))
            run.shown.push_back(disk_join(folder, each));
    item->path = 0;
    item->missing = false;
    project_watch_dataspec_forfile(x, item, target);
    reopen(x, item);
    return true;
}

static long project_itfn_postconsolidate(_project* x, dataspec* item, catref* category,
                                         void* data) {
    // Brings one item into the project. Files that come with the program stay where they are,
    // files that were left in the project's folder are just watched again, and the others go
    // through place().
    auto& run = *(Consolidation*)data;
    char name[PATH_NAME_SIZE];
    t_pathid found = 0;
    long local = item->local;
    // Each item is dealt with in one of the two rounds, as a page or not. What is saved inside a
    // patcher has no file to bring.
    if (item->path == PROJECT_INPATCHER || is_webpage(item->name->name) != run.pages)
        return 0;
    // Without a folder on disk there is nothing to move. The user is told of it only if nothing
    // was found at all.
    if (project_locate_dataspec(x, item, name, &found, &local) || found >= 0) {
        if (!found)
            run.unchanged.emplace_back(item->name->name);
        reopen(x, item);
        return 0;
    }
    if (ships_with_program(found)) {
        reopen(x, item);
        return 0;
    }
    // In a copy of the project nothing lies in a working folder, so each file that is already
    // inside ends here and keeps its place.
    if (path_inpath(found, x->path) && !lies_in(found, run.temp)) { // it was to stay there
        project_watch_dataspec_forfile(x, item, found);
        reopen(x, item);
    } else if (!place(run, item, category, name, found)) {
        return 0;
    }
    item->local = true;
    item->localchanged = false;
    item->path = 0;
    return 0;
}

// Copies by their places in the project, as others have their names.
static std::string place_of(const _project* x, t_pathid folder, const std::string& name) {
    // With the project in "/work/Song", a file "a.wav" in "/work/Song/media" gives "/media/a.wav",
    // and one at the top gives "/a.wav". The folder must lie in the project, as the length of the
    // project's path is simply cut off the front.
    return full_pathname(folder).substr(full_pathname(x->path).size()) + "/" + name;
}

static void tell_places(_project* x, const std::string& name) {
    dataspec* item = nullptr;
    char found[PATH_NAME_SIZE];
    // A folder of 0 stands for no such item, and then nothing is changed.
    const t_pathid folder = project_itemname_is_unique(x, name.c_str(), &item)
                                ? (t_pathid)0
                                : project_dataspec_topath(x, item, found).path;
    if (folder < 0 && path_inpath(folder, x->path))
        for (auto& [original, copy] : x->parts->copied)
            if (copy == name)
                copy = place_of(x, folder, found);
}

// Another file has its name, so it gets a free one. A page that shows others keeps its own, by
// which these may lead back, in a folder of its own.
static void place_apart(Consolidation& run, const std::string& original, symbol* dependent) {
    // Copies a file whose name another one already has, and notes where the copy came from. If
    // that can't be done, the original's path goes into the list that the user sees.
    _project* const x = run.x;
    char name[PATH_NAME_SIZE];
    t_pathid from = 0;
    if (path_frompathname(original.c_str(), &from, name))
        return;
    const std::string path = disk_join(diskfolder(from).path, disk_name(name));
    const bool showsfiles = is_webpage(name) && !files_ofpage(path).empty();
    catref* const category = project_find_cat(kind_of_file(name, from));
    // No target unless the project can keep the two apart. The copy is then not tried, and now
    // stays empty.
    const t_pathid target = project_tells_apart(x, original)
                                ? project_targetfor(x, category, from, name, true)
                                : (t_pathid)0;
    // A name is taken if an item has it or if a file in the project's folder does. For a page that
    // shows files no name counts as taken, so free_name() can leave it as it is.
    const auto taken = [=](const std::string& each) {
        dataspec* item = nullptr;
        t_pathid there = 0;
        return !showsfiles && (!project_itemname_is_unique(x, each.c_str(), &item) ||
                               !project_path_resolvefile_recursive(each.c_str(), x->path, &there));
    };
    const std::string now =
        target ? copy_keeping(from, name, target, free_name(name, taken).c_str()) : "";
    if (now.empty()) {
        run.unchanged.push_back(path);
    } else if (showsfiles) {
        // The first file's notes are changed before the new one is added. Later, its bare name
        // could mean either.
        tell_places(x, name);
        project_note_copy(x, original, place_of(x, target, now));
    } else {
        project_note_copy(x, original, now);
        // The copy under its new name becomes an item of the project, tied to the patcher that
        // needs it.
        project_add_needed(x, now.c_str(), target, dependent);
    }
}

// Where it is outside, by its place in the search path, not by what the project knows of it.
static t_pathid original_of(_project* x, dataspec* item, char* name, bool& searched) {
    // The default folder is changed only for this search and restored below, whatever was found.
    // Until then nothing may return early.
    const t_pathid before = path_getdefault();
    t_pathid found = 0;
    uint32_t type = 0;
    path_setdefault(path_getapppath(), 0);
    // The search may change the name, so it works on a copy in the caller's buffer.
    strncpy_zero(name, item->name->name, PATH_NAME_SIZE);
    // Tells the caller which way it was found: true if the search path alone leads there, false if
    // the project had to be asked.
    searched =
        !locatefile_extended_flags_internal(name, &found, &type, nullptr, 0, LOCATE_NO_DEFAULT);
    if (!searched && project_doresolvefile(x, name, &found, 0))
        found = 0;
    path_restoredefault(before);
    // A file in the project's own folder isn't an original, so it counts as not found.
    return found < 0 && !path_inpath(found, x->path) ? found : (t_pathid)0;
}

static long project_itfn_deconsolidate(_project* x, dataspec* item, catref* category, void* data) {
    // Lets one item go back to its original outside. The copy in the project stays in use if there
    // is no original, or if the two differ.
    auto& run = *(Consolidation*)data;
    char name[PATH_NAME_SIZE];
    bool searched = false;
    if (item->path == PROJECT_INPATCHER || is_webpage(item->name->name) != run.pages)
        return 0;
    const t_pathid original = original_of(x, item, name, searched);
    const char* const ownname = item->name->name;
    const auto known = run.own.find(ownname);
    const t_pathid own = known == run.own.end() ? (t_pathid)0 : pathid_fromdiskpath(known->second);
    // If "a.wav" outside equals the project's copy, the item points outside, and the copy stays in
    // the working folder until it goes to "_DeletedItems". If they differ, the copy may hold work
    // that the original lacks, so it is kept and its name is noted.
    if (original && (!own || same_content(original, name, own, ownname))) {
        // What the search path doesn't lead to has to be remembered by the project as its own.
        item->local = !searched;
        item->path = 0;
        item->missing = false;
        project_watch_dataspec_forfile(x, item, original);
        reopen(x, item);
    } else {
        if (original)
            run.unchanged.emplace_back(ownname);
        // It was moved out of the way before anybody knew that it had to stay, so it goes back to
        // its category.
        if (own && lies_in(own, run.temp)) {
            place(run, item, category, ownname, own);
        } else {
            // It never left its place, so it only needs its watcher back.
            if (own)
                project_watch_dataspec_forfile(x, item, own);
            reopen(x, item);
            return 0;
        }
    }
    item->localchanged = false;
    return 0;
}

static void tell_unchanged(const Consolidation& run, const char* message) {
    if (run.unchanged.empty())
        return;
    // One name to a line, with no break before the first.
    std::string names;
    for (const std::string& each : run.unchanged)
        names += (names.empty() ? "" : "\n") + each;
    project_tell(message, names);
}

enum class collecting { originals, files, copies }; // copies: what is there stays in its place

static long consolidate(_project* x, collecting what) {
    // True for copies as well. Apart from this, they differ in that nothing is gathered and no
    // originals are taken.
    const bool collect = what != collecting::originals;
    // busy also keeps a second run from starting while files are moving.
    if (!project_has_path(x) || x->busy || x->unreadable)
        return 0;
    project_take_savedfiles();
    project_save_now(x);
    const ObjectWatch there(x);
    // The last point at which the user can call it off. Nothing has moved yet, so returning needs
    // no repair.
    if (!project_save_played(x) || !there ||
        project_iterate_specs(x, project_itfn_preconsolidate, nullptr))
        return 0;
    // What patchers need goes with them.
    const char shown = std::exchange(x->showdependencies, 1);
    // What earlier readings of the project have found is dropped, as the steps below fill it again
    // and its lists are worked through after the items are placed.
    x->parts->namesakes.clear();
    x->parts->same.clear();
    x->parts->apart.clear();
    x->parts->words.clear();
    x->parts->placed.clear();
    project_find_dependencies(x, nullptr);
    project_read_needs(x, 0);
    if (collect)
        project_ask_objects(x);
    project_read_needs(x, 0); // of patchers that only these have named
    if (what == collecting::files)
        project_iterate_specs(x, project_itfn_takeoriginals, nullptr);

    // Has to be taken before the first move, as tell_moved() compares it with the places at the
    // end.
    const std::map<std::string, t_pathid> before = files_of(x);
    x->busy = 1;
    project_filewatchers_free(x);
    // Watchers would otherwise report the moves that the run makes itself.
    project_iterate_specs(x, project_itfn_disablewatchers, nullptr);
    const diskfolder top(x->path), temp(disk_join(top.path, CONSOLIDATING_FOLDER));
    // A run that didn't come to its end has left files there.
    if (listedfolder(temp).there)
        merge_keeping(temp, top);
    const bool gathers = what != collecting::copies;
    // Built after leftovers of an earlier run are back in the folder, so that the links and the
    // folders to be left are read from all files in their places.
    Consolidation run{.x = x,
                      .temp = gathers ? temp : diskfolder(""),
                      .left = leftfolders(x),
                      .linked = linkedfiles(top),
                      .open = files_inwindows()};
    // A patcher that plays on can be told of its new place, so its window is no reason to leave
    // the file.
    for (const auto& [lower, item] : x->parts->byname)
        if (project_playsitem(item))
            run.open.erase(project_playedfile(item)); // it follows
    // A copy needs no working folder, so none is made. mkdir() also fails if one is still there,
    // and then no file is touched.
    if (!gathers || !mkdir(temp.path.c_str(), 0777)) {
        if (gathers)
            gather(run, listedfolder(top), temp.path);
        auto* const self = (searchpathentry*)linklist_getindex(x->searchpaths, 0);
        // Looking for originals must not find the project's own copies, so its own folder is taken
        // out of the search path until the items are done.
        const bool hide = !collect && self && self->self;
        if (hide)
            self->enabled = false;
        // Built after gathering, so "a.wav" that was in "media" is found below the working folder.
        // Of several files with one name the first counts.
        if (!collect)
            project_each_folder(top, [&](const listedfolder& folder) {
                for (const folderentry& each : folder.entries)
                    if (!each.folder && !each.link)
                        run.own.try_emplace(each.name, folder.path);
                return true;
            });
        // The files have moved and the search path may be shorter, so the old cache would lead to
        // wrong places.
        project_pathcache_rebuild(x);
        // Pages first, because what they bring with them decides where other files go.
        for (const bool pages : {true, false}) {
            run.pages = pages;
            project_iterate_specs(
                x, collect ? project_itfn_postconsolidate : project_itfn_deconsolidate, &run);
        }
        if (collect) {
            // Originals with the same content as a file that the project has get no second copy,
            // only a note that leads to that file.
            for (const auto& [original, name] : x->parts->same)
                project_note_copy(x, original, name);
            // Comes after the items, when the names in use and the places of the first files are
            // settled.
            for (const auto& [original, dependent] : x->parts->apart)
                place_apart(run, original, dependent);
        }
        if (hide)
            self->enabled = true;
        project_pathcache_free(x);
        if (gathers) {
            remove_emptyfolders_in(listedfolder(temp));
            // Something is left that no item has taken. It is kept in a folder that the user can
            // look through, which may be there from an earlier run.
            if (!remove_emptyfolder(temp)) {
                const diskfolder left(disk_join(top.path, "_DeletedItems"));
                if (!mkdir(left.path.c_str(), 0777) || errno == EEXIST)
                    merge_keeping(temp, left);
                // Tried again, as the folder can only be removed once it is empty.
                remove_emptyfolder(temp);
            }
        }
    } else {
        object_error(x, "could not make a folder for the files of the project");
    }
    x->busy = 0;
    // Built once more with the project's own folder back in the search path, since the steps below
    // look for files again.
    project_pathcache_rebuild(x);
    // Copies that couldn't be returned join the list, but a name that is there already isn't told
    // twice.
    if (!collect)
        for (const std::string& each : project_return_copies(x))
            if (std::ranges::find(run.unchanged, each) == run.unchanged.end())
                run.unchanged.push_back(each);
    // First the list of recent files, then open patchers and other files, and last the watchers,
    // which are set on the final places.
    tell_moved(x, before);
    project_follow_items(x);
    project_follow_files(x);
    project_iterate_specs(x, project_itfn_updateplaces, nullptr);
    if (!shown)
        project_set_showdependencies(x, 0);
    project_organize_setup(x, 0);
    // Set by hand so that the new places are saved even if nothing else has marked the project as
    // changed.
    x->unsaved = 1;
    project_save_now(x);
    project_view_update(x);
    // Files that share their name with others are told together with those that couldn't be moved,
    // in one message.
    run.unchanged.insert(run.unchanged.end(), x->parts->namesakes.begin(),
                         x->parts->namesakes.end());
    tell_unchanged(run, str_tr(collect ? "These files couldn't be collected:"
                                       : "These files differ from the originals, and stay in the "
                                         "project:"));
    return 0;
}

// --- Archives

// Their edits aren't on disk yet. False when the user cancels.
bool project_save_edits(_project* x) {
    // Asks about the project's files wherever they lie, and about all others in its folder.
    // Without a folder only the first kind counts.
    std::set<std::string> files;
    for (const auto& [name, folder] : files_of(x))
        files.insert(disk_join(diskfolder(folder).path, disk_name(name)));
    const std::string top = diskfolder(x->path).path;
    return save_editedfiles([&](const std::string& path) {
        return files.contains(path) || (!top.empty() && disk_isinside(path, top));
    });
}

static void pack_snapshot(_project* x) {
    const ObjectWatch there(x);
    if (!project_save_edits(x) || !there)
        return;
    const bool device = project_is_device(x);
    const symbol* const project = x->name;
    const std::string suffix = device ? ".zip" : ".zubzip", inner = device ? ".kdev" : "";
    std::string stem = x->name->name;
    // A device project "Echo.kdev" gives the stem "Echo". With the date added, the file inside
    // ends in ".kdev" and the archive in ".kdev.zip".
    if (device && stem.find(".kdev") != std::string::npos)
        stem.resize(stem.find(".kdev"));
    stem += date_suffix("_%4u%02u%02u_%02u%02u%02u");
    char name[PATH_NAME_SIZE];
    strncpy_zero(name, (stem + inner + suffix).c_str(), sizeof name);
    const uint32_t types[] = {device ? filetype("zip ") : filetype("mZip")};
    t_pathid folder = 0;
    uint32_t type = types[0];
    dialog_setkey(filetype("pZIP"));
    eventcontext_watch(x);
    const short cancelled = saveasdialog_extended(name, &folder, &type, types, 1);
    // The watch is ended first in any case. A folder of 0 is treated like a cancelled dialog.
    if (!eventcontext_unwatch() || cancelled || !folder)
        return;
    std::string archive = name;
    // The user may have typed a name without it, and the stem below is cut off at this suffix.
    if (archive.find(suffix) == std::string::npos)
        archive += suffix;
    long failed;
    // For "Song.zubzip" the copy inside is named "Song", after the archive that the user chose and
    // not after the project.
    if (!device)
        failed = project_pack(x, archive.substr(0, archive.find(suffix)).c_str(), folder,
                              archive.c_str());
    else if ((failed = project_freezedevice_and_ziptofile(x, (stem + inner).c_str(), folder,
                                                          archive.c_str())))
        object_error(there.x, "%s: could not create device project snapshot", project->name);
    // Told for both kinds. The device's function posts nothing itself, so its error is also put in
    // the console above.
    if (failed)
        project_tell(str_tr("The project wasn't archived. This file can't be written:"), archive);
}

// Files outside that links in a folder lead to stand in the place of the links.
static void bring_linked(const listedfolder& folder, const std::string& top) {
    // Goes through subfolders as well. Links that lead into the folder stay, as they work wherever
    // it is unpacked, and so do those whose target is gone or isn't a regular file.
    for (const folderentry& each : folder.entries) {
        const std::string path = folder.pathof(each);
        const std::string target = each.link ? disk_realpath(path) : "";
        struct stat status;
        if (each.folder)
            bring_linked(listedfolder(path), top);
        else if (!target.empty() && !disk_isinside(target, top) && !stat(target.c_str(), &status) &&
                 S_ISREG(status.st_mode))
            disk_copyitem(target, path);
    }
}

long project_pack(_project* x, const char* clonename, short folder, const char* archive) {
    // In a folder of its own: an earlier one may be left there.
    t_pathid temp = 0;
    char source[PATH_NAME_SIZE], target[PATH_NAME_SIZE];
    if (path_createfolder(path_tempfolder(), symbol_unique()->name, &temp) || !temp)
        return KERR_GENERIC;
    // Stays an error until the archive is written, so a copy that couldn't be made needs no line
    // of its own.
    long result = KERR_GENERIC;
    project_take_savedfiles();
    if (_project* const clone = project_clone_forothers(x, clonename, temp)) {
        // Read from the copy's own folder and kept after the copy is freed, since its id is still
        // needed to name what is zipped.
        const listedfolder made(clone->path);
        // Before consolidating, which leaves links alone and would take what is inside for
        // settled.
        bring_linked(made, made.path);
        consolidate(clone, collecting::copies);
        // Freed before zipping, so that no open project holds the folder while it is read.
        object_free(clone);
        if (!path_topathname(made.id(), "", source) &&
            !path_topotentialname(folder, archive, target, 0))
            result = archive_zip(source, target);
    }
    if (result)
        object_error(x, "could not pack project %s into %s", x->name->name, archive);
    char own[PATH_NAME_SIZE];
    t_pathid parent = 0;
    // The folder's name and parent are asked from its id. Reached after a failure too, so no copy
    // stays behind.
    if (!path_getname(temp, own, &parent) && parent)
        path_deletefolder(parent, own); // copies only
    return result;
}

long project_consolidate(_project* x, long collect, long snapshot) {
    // A snapshot leaves the project's files in their places, so collect means nothing then. The
    // result is 0 even after a failure, which has already been told to the user.
    if (snapshot)
        pack_snapshot(x);
    else
        consolidate(x, collect ? collecting::files : collecting::originals);
    return 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
