// Files come into a project, and each finds its way into the folder of its category.
#include "files/paths/diskname.h"
#include "files/paths/disktree.h"
#include "files/paths/pathobject.h"
#include "files/types/filetype.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "packages/archive.h"
#include "packages/bundleproperties.h"
#include "packages/editedfiles.h"
#include "packages/files.h"
#include "packages/projects/messages.h"
#include "packages/projects/opened.h"
#include "patcher/functions.h"
#include "patcher/newpatcher.h"
#include "patcher/patcher.h"
#include "patcher/saving/movedfiles.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/patcherproject.h"
#include "patcher/saving/recovery.h"
#include "patcher/views/openwindows.h"
#include "platform/desktop.h"
#include "zub/attr.h"
#include "zub/eventcontext.h"
#include "zub/filedialog.h"
#include "zub/filekind.h"
#include "zub/jpatcher.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/quit.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/systime.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <cstring>
#include <map>
#include <string>

// --- Organising

// What was made of the project stays where its user wanted it.
bool project_may_move(const char* name) {
    // The endings are looked for anywhere in the name, so song.zubproj.bak stays put like
    // song.zubproj. The text and package files must match as a whole, and a leading dot keeps
    // hidden files where they are.
    return *name != '.' && strcmp(name, "openactions.txt") && !strstr(name, ".kdev") &&
           !strstr(name, ".zubproj") && !strstr(name, ".zubzip") && !strstr(name, ".zbf") &&
           strcmp(name, "package.json") && strcmp(name, "package-lock.json");
}

std::string date_suffix(const char* format) {
    // The format must take six unsigned numbers, from the year down to the second. The .2 in it
    // pads 7 to 07, which makes the names sort by time. Text beyond 63 characters is cut off.
    datetime now;
    char text[64];
    systime_datetime(&now);
    snprintf(text, sizeof text, format, (unsigned)now.year, (unsigned)now.month, (unsigned)now.day,
             (unsigned)now.hour, (unsigned)now.minute, (unsigned)now.second);
    return text;
}

namespace {

struct Organising {
    _project* x;
    bool force;             // also what is no item
    std::string duplicates; // the folder for what this run sets aside
    diskfolder top;
    leftfolders left;
    linkedfiles linked;
    std::set<std::string> open; // in text editors: patchers follow their files
    // The cache of target_of, with 0 for a folder that couldn't be made, so it isn't attempted
    // again for every file. It has to be emptied when a folder is removed, since the ids in it may
    // then be stale.
    std::map<const catref*, std::pair<t_pathid, diskfolder>> targets{};
    // Set by a move, a merge or a removed folder. project_organize then rebuilds the path cache
    // and sends open patchers after their files.
    bool moved = false;
};

// The patchers that show the file, also as parts of others. By their ids: telling one where its
// file is may close another.
std::set<symbol*> open_from(const char* name, t_pathid folder) {
    struct Wanted {
        const symbol* name;
        t_pathid folder;
        std::set<symbol*> found;
    } wanted{gensym(name), folder, {}};
    const auto look = +[](_jpatcher* each, Wanted* w) -> long {
        // Names are symbols, so comparing the pointers is enough. The traversal also reaches
        // patchers inside of others, which a look at the windows alone would miss.
        if (each->filename == w->name && each->path == w->folder)
            w->found.insert(jpatcher_patcherid(each));
        return 0;
    };
    patcher_inwindow([&](_jpatcher* each, void*) {
        jpatcher_traverse(each, (method)look, &wanted, nullptr);
        return false;
    });
    return wanted.found;
}

void set_aside(Organising& run, const diskfolder& folder, const char* name) {
    _project* const x = run.x;
    t_pathid all = 0, own = 0;
    // All files of one run share the dated folder inside of duplicates. If a folder can't be made
    // or the move fails, the file stays where it is and no warning is given.
    if (path_createfolder(x->path, "duplicates", &all) || !all ||
        path_createfolder(all, run.duplicates.c_str(), &own) || !own ||
        move_keeping(folder, name, own).empty())
        return;
    run.moved = true;
    object_warn(x,
                "Multiple files named %s were found in the project folder. The copy in the root "
                "was disabled to %s.",
                name, run.duplicates.c_str());
}

// Where files of a category go; 0 when it can't be made.
const std::pair<t_pathid, diskfolder>& target_of(Organising& run, const catref* category) {
    const auto known = run.targets.find(category);
    if (known != run.targets.end())
        return known->second;
    t_pathid folder = 0;
    // A failure is stored as folder 0, which organize_file takes as a reason to leave the file
    // alone. The returned reference stays valid while other categories are added, but not beyond
    // targets.clear().
    if (path_createfolder(run.x->path, category->name->name, &folder))
        folder = 0;
    return run.targets.emplace(category, std::pair(folder, diskfolder(folder))).first->second;
}

void organize_file(Organising& run, const diskfolder& folder, const std::string& leaf,
                   catref* category) {
    _project* const x = run.x;
    const char *const name = leaf.c_str(), *const where = category->name->name;
    dataspec* item = nullptr;
    // When the run is forced, the file may be no item of the project, and item stays null.
    project_itemname_is_unique(x, name, &item);
    const std::string path = disk_join(folder.path, disk_name(leaf));
    // Three kinds of files stay: those that links are involved with, those open in text editors,
    // and those that keep_placed noted because their name alone would lead to another file.
    if (run.linked.has(folder, name) || run.open.contains(path) || x->parts->placed.contains(path))
        return;
    const auto& [target, there] = target_of(run, category);
    if (!target || there.path == folder.path)
        return;
    if (exists_exactly(there, name)) {
        if (is_copy(folder, name, there)) {
            // The patchers are gathered and compared while the file still exists. Those that
            // differ from it are left out, so they aren't pointed to the other copy after the
            // deletion.
            std::set<symbol*> open = open_from(name, pathid_fromdiskpath(folder.path));
            std::erase_if(open, [](symbol* each) {
                return jpatcher_filediffers(jpatcher_frompatcherid(each));
            });
            if (disk_delete(path))
                return;
            // The ids are resolved one at a time, since giving one patcher its new place may close
            // the next.
            for (symbol* const each : open)
                if (_jpatcher* const patcher = jpatcher_frompatcherid(each))
                    jpatcher_filename(patcher, name, target); // it has read the other one as well
            object_warn(x,
                        "Multiple identical files named %s were found in the project folder. "
                        "Merged to %s.",
                        name, where);
        } else if (same_content(folder, name, there, name)) {
            return; // one file under two names
        } else if (folder.path == run.top.path) {
            // A different file of this name is in the category folder already. One from the root
            // is set aside, unless a patcher shows it, and one from another folder is just
            // reported. With a.zubpat in patchers, the root's a.zubpat goes to duplicates, while
            // old/a.zubpat stays.
            if (open_from(name, x->path).empty()) // it would be saved over its namesake
                set_aside(run, folder, name);
            return;
        } else {
            return object_bug(x,
                              "Multiple files named %s were found in the project folder (this one "
                              "in %s). Please remove or rename any unused copies.",
                              name, where);
        }
    } else if ((folder.path != run.top.path && run.linked.share(leaf)) ||
               move_keeping(folder, name, there).empty()) {
        return;
    }
    // Reached after a merge as well as after a move: in both cases the file is now to be found in
    // target and no longer in folder.
    run.moved = true;
    recent_filemoved(name, pathid_fromdiskpath(folder.path), target);
    // An item that was watched in the old folder is watched in the new one from now on. Its path
    // goes back to 0, as a fixed folder would point to where the file no longer is.
    if (item && item->folder && diskfolder(item->folder->path).path == folder.path) {
        item->path = 0;
        project_watch_dataspec_forfile(x, item, target);
    }
}

void project_do_organize(Organising& run, const listedfolder& folder, const char* name) {
    _project* const x = run.x;
    for (const folderentry& each : folder.entries) {
        const char* const leaf = each.name.c_str();
        if (each.link || (each.folder && !strcmp(leaf, CONSOLIDATING_FOLDER)))
            continue; // a link may lead nowhere from another folder
        if (each.folder) {
            // Subfolders are listed when their turn comes, so files that this run has just moved
            // into one turn up again. They stay, as the folder's name is then that of their
            // category.
            const listedfolder inner(folder.pathof(each));
            if (run.left.has(leaf, inner))
                continue;
            project_do_organize(run, inner, leaf);
            // This comes after the recursion, which may have emptied the folder. One that still
            // holds something isn't removed.
            if (project_folderinproject(x, leaf) && remove_emptyfolder(inner)) {
                run.moved = true;
                run.targets.clear(); // it may be one
            }
            continue;
        }
        dataspec* item = nullptr;
        // Without force just the project's items are moved, and other files in its folder stay
        // where they are.
        if (!project_may_move(leaf) || (!run.force && project_itemname_is_unique(x, leaf, &item)))
            continue;
        // The name alone is tried first, and the folder is passed along only if that gives the
        // general kind "file", so most files needn't be looked into.
        symbol* kind = kind_of_file(leaf, 0);
        if (kind == "file"_sym) // its name doesn't say
            kind = kind_of_file(leaf, folder.id());
        catref* const category = project_find_cat(kind);
        // Just the last folder's name is compared, so a patcher in old/patchers counts as sorted,
        // too.
        if (category && strcmp(category->name->name, name))
            organize_file(run, folder, each.name, category);
    }
}

} // namespace

// Also the parts that open patchers show: one saves these, too. What lay beside a patcher is
// elsewhere now, where only the project finds it, so patchers that are none of its items join it.
void project_follow_files(_project* x) {
    struct Moved {
        _project* x;
        std::vector<symbol*> all; // by their ids, as above
    } moved{x, {}};
    const auto look = +[](_jpatcher* each, Moved* m) -> long {
        const auto folder = (t_pathid)each->path;
        // A part counts as moved if its folder is in the project but its file is no longer there.
        // Parts whose files lie elsewhere or are unchanged are left alone.
        if (folder < 0 && path_inpath(folder, m->x->path) &&
            !path_exists(folder, each->filename->name))
            m->all.push_back(jpatcher_patcherid(each));
        return 0;
    };
    std::vector<symbol*> documents, strangers;
    patcher_inwindow([&](_jpatcher* each, void*) {
        // Patchers in boxes are skipped here because the traversal from their outermost patcher
        // reaches them.
        if (each->box)
            return false;
        jpatcher_traverse(each, (method)look, &moved, nullptr);
        const bool inside = each->path < 0 && path_inpath((t_pathid)each->path, x->path);
        if (inside || patcher_project(each) == &x->header)
            documents.push_back(jpatcher_patcherid(each));
        if (!inside)
            return false;
        dataspec* item = nullptr;
        if (!patcher_project(each) && project_itemname_is_unique(x, each->filename->name, &item))
            strangers.push_back(jpatcher_patcherid(each));
        return false;
    });
    // The lists hold ids, so a patcher that an earlier call has closed is simply passed over.
    const auto each_there = [](const std::vector<symbol*>& all, const auto& function) {
        for (symbol* const id : all)
            if (_jpatcher* const each = jpatcher_frompatcherid(id))
                function(each);
    };
    // The order matters: parts first learn where their files are now, then strangers join the
    // project, and only then do the documents look for their files, with the project as context.
    // The names are resolved through the project, so its path cache must be rebuilt before this
    // function is called.
    each_there(moved.all, [x](_jpatcher* each) {
        if (t_pathid now = 0; !project_doresolvefile(x, each->filename->name, &now, 0))
            jpatcher_filemoved(each, each->filename->name, now);
    });
    each_there(strangers, [x](_jpatcher* each) { jpatcher_setproject(each, x); });
    const InProject context(x);
    each_there(documents, [](_jpatcher* each) { jpatcher_filesmoved(each); });
}

// Once the documents that come back are open, which follow their files.
static void organize_later(_project* x) {
    project_organize(x, 1);
}

long project_organize(_project* x, long force) {
    // Without force nothing moves while items are open. A project without a folder, or one that is
    // busy, isn't organised even with force.
    if (!project_has_path(x) || x->busy || (!force && x->openitemcount > 0))
        return 0;
    // The watchers would report the project's own moves. From here on there must be no return
    // before they are started again.
    project_filewatchers_stop(x);
    const diskfolder top(x->path);
    Organising run{x,
                   force != 0,
                   date_suffix("duplicates_%.4u-%.2u-%.2u_%.2u-%.2u-%.2u"),
                   top,
                   leftfolders(x),
                   linkedfiles(top),
                   files_ineditors()};
    // While recovery is still opening files, nothing is moved, since those documents couldn't be
    // told. A forced run is repeated later, an ordinary one is dropped, and a quiet project isn't
    // touched.
    if (!x->quiet && !rescue_opensfiles())
        project_do_organize(run, listedfolder(top), x->name->name);
    else if (!x->quiet && force)
        defer_low(x, (method)organize_later, nullptr, 0, nullptr);
    if (run.moved) {
        // The rebuild has to come first, as project_follow_files resolves the moved names through
        // the project.
        project_pathcache_rebuild(x);
        project_follow_files(x);
    }
    project_filewatchers_start(x);
    return run.moved;
}

long project_organize_setup(_project* x, long force) {
    // Without a path cache nothing happens. If the project doesn't organise itself, its watchers
    // are released here rather than just stopped.
    if (!x->pathcache)
        return 0;
    if (x->autoorganize)
        return project_organize(x, force);
    project_filewatchers_free(x);
    return 0;
}

// --- Adding

// A factory plug-in is everywhere, and some refuse to be taken along.
static bool refused_external(_project* x, const char* name) {
    static constexpr struct {
        const char *property, *format;
    } rows[] = {
        {"vx9factoryexternal", "%s: cannot add Vx9 factory externals to projects"},
        {"vx9excludefromcollectives", "%s: cannot add excluded external to projects"},
    };
    for (const auto& row : rows) {
        // A missing property counts as consent. The first one set to yes gives the warning and
        // ends the check.
        const symbol* const value = classfilename_getproperty(gensym(name), gensym(row.property));
        if (value && !strcmp(value->name, "yes")) {
            object_warn(x, row.format, name);
            return true;
        }
    }
    return false;
}

void project_tell(const char* message, const std::string& names) {
    g_desktop.advise(nullptr, message, names.c_str(), str_tr("OK"), nullptr, nullptr, 1, 0, 0);
}

static void tell_refused(_project* x) {
    std::string names;
    // The set is emptied before the message is shown. A name refused while the user reads it then
    // starts a new set, and with that a new message.
    for (const std::string& each : std::exchange(x->parts->refused, {}))
        names += (names.empty() ? "" : "\n") + each;
    if (!names.empty())
        project_tell(str_tr("The project already has other files of these names. Rename them to "
                            "add them, too:"),
                     names);
}

// Told soon: a whole folder may be on its way.
static void refuse_namesake(_project* x, dataspec* item, const char* name, t_pathid folder) {
    char known[PATH_NAME_SIZE];
    // Silent if the known file can't be located, lies in this folder or has the same content: then
    // no other file is being turned away.
    const t_pathid there = project_dataspec_topath(x, item, known).path;
    if (there >= 0 || there == folder || same_content(there, known, folder, name))
        return;
    // Just the first refusal schedules the message. Those that follow, perhaps from the same
    // folder, are collected for it.
    if (x->parts->refused.empty())
        defer_low(x, (method)tell_refused, nullptr, 0, nullptr);
    x->parts->refused.insert(disk_join(diskfolder(folder).path, disk_name(name)));
}

long project_add_file(_project* x, const char* name, short folder, symbol* before,
                      dataspec** made) {
    // Cleared first, so a caller that gets 0 doesn't find an old item here.
    if (made)
        *made = nullptr;
    if (folder > 0 || !folder || !is_plainname(name) || !path_exists(folder, name))
        return 0;
    catref* const category = project_find_cat(kind_of_file(name, folder));
    _dictionary* const items = category ? project_category_to_dict(x, category) : nullptr;
    if (!items || (category->name == "externals"_sym && refused_external(x, name)))
        return 0;
    dataspec* item = nullptr;
    if (!project_itemname_is_unique(x, name, &item)) {
        // An item whose file is there isn't added twice. If it was listed only as a dependency, it
        // becomes explicit and stays when its dependents go, yet the result is 0 as nothing new
        // was made. A missing one is replaced further down.
        if (!item->missing) {
            refuse_namesake(x, item, name, folder);
            if (!item->isexplicit) {
                item->isexplicit = true;
                project_changed(x);
                project_view_update(x);
            }
            return 0;
        }
    }
    std::string itemname = name;
    t_pathid fixed = 0, there = 0;
    bool local = true;
    if (project_has_path(x) && x->autolocalize) {
        // No copy is made if the project has the file already, here or with the same content. With
        // a different kick.wav inside, copy_keeping brings in the new one and returns the name it
        // got, which may not be kick.wav, so the item uses itemname from here on.
        if (project_path_resolvefile_recursive(name, x->path, &there) ||
            (there != folder && !same_content(there, name, folder, name))) { // a namesake
            there = project_targetfor(x, category, folder, name);
            if (there)
                itemname = copy_keeping(folder, name, there);
            if (!there || itemname.empty()) {
                object_error(x, "could not copy %s into the project", name);
                return 0;
            }
            project_pathcache_rebuild(x);
        }
        if (there != folder)
            project_bring_opened(x, name, folder, itemname.c_str(), there);
    } else {
        char found[PATH_NAME_SIZE];
        uint32_t type = 0;
        strncpy_zero(found, name, sizeof found);
        // What was saved since the start is found only until the program ends.
        local = !path_insearchpath(folder) ||
                locatefile_extended_flags_internal(found, &there, &type, nullptr, 0,
                                                   LOCATE_NO_DEFAULT) ||
                there != folder;
        // fixed only matters as zero or not. If the name leads the project to this folder, it
        // stays 0 and the item is found by name. If it leads nowhere or to another file, the item
        // must keep its folder.
        if (local && (project_doresolvefile(x, name, &fixed, 1) || fixed != folder)) {
            fixed = folder; // nobody else would find it
            there = folder;
        } else if (local) {
            there = folder;
            fixed = 0;
        }
    }
    // In the place of a missing one, which patchers may need, and which may open with the project.
    Owned<_hashtab> dependents;
    bool toplevel = false;
    if (!project_itemname_is_unique(x, name, &item)) {
        // Taken out of the old item before it is deleted, so the table survives. Until the new
        // item gets it, dependents owns it and frees it if no item can be made.
        dependents.reset(std::exchange(item->dependents, nullptr));
        toplevel = item->toplevel;
        project_delete_dataspec(x, item, 1);
    }
    // The first patcher of a project opens with it. Entries are counted after the missing item was
    // deleted, so the replacement of the sole patcher counts as the first as well.
    toplevel |= category->name == "patchers"_sym && !dictionary_getentrycount(items);
    item =
        project_create_dataspec_forfile(x, itemname.c_str(), there, 1, local, toplevel, fixed != 0);
    if (!item)
        return 0;
    item->dependents = dependents.release();
    if (project_add_dataspec(x, item)) {
        project_free_dataspec(x, item);
        return 0;
    }
    if (before && before != ps_) {
        // The new item is in the list already and moves to the place of before. With a, b, c and
        // the new one, before b gives index 1, and b moves behind it.
        const std::vector<symbol*> names = keys_of(items);
        for (size_t i = 0; i < names.size(); ++i)
            if (names[i] == before)
                project_reorderitem(x, items, item->name, (long)i);
    }
    project_changed(x);
    project_view_update(x);
    if (made)
        *made = item;
    return 1;
}

long project_addfolder(_project* x, short folder) {
    if (folder >= 0)
        return KERR_GENERIC;
    project_each_folder(folder, [&](const listedfolder& each) {
        // The id is asked for just where a folder holds files, and 0 is passed for the others.
        // Results of the single files are ignored, so one that is refused doesn't stop the rest.
        const t_pathid id = each.holdsfiles() ? each.id() : (t_pathid)0;
        for (const folderentry& file : each.entries)
            if (project_isfile(file, id))
                project_add_file(x, file.name.c_str(), id, nullptr, nullptr);
        return true;
    });
    return KERR_NONE;
}

bool project_write_newpatcher(const char* name, t_pathid folder) {
    _jpatcher* const patcher = newpatcher_fromtemplate();
    if (!patcher)
        return false;
    // The patcher exists just to be written and is freed whether or not that worked.
    const long failed = jpatcher_saveto(patcher, nullptr, name, folder, 0);
    object_free(patcher);
    return !failed;
}

static void tell_unmade(_project* x, const char* name) {
    object_error(x, "could not create file %s", name);
    project_tell(str_tr("This file can't be made. Perhaps the project has one of that name:"),
                 name);
}

void project_do_add_newfile(_project* x, catref* category) {
    static constexpr uint32_t types[] = {filetype("JSON"), filetype("TEXT")};
    char name[PATH_NAME_SIZE];
    strncpy_zero(name,
                 free_name("New File.zubpat",
                           [x](const std::string& each) {
                               dataspec* item = nullptr;
                               return !project_itemname_is_unique(x, each.c_str(), &item);
                           })
                     .c_str(),
                 sizeof name);
    t_pathid folder = 0;
    uint32_t type = 0;
    if (project_has_path(x))
        saveasdialog_pathset(category ? project_getpathforcategory(x, category) : x->path, 1);
    dialog_setkey(filetype("pspj"));
    // The dialog lets other things happen, and the project may be gone when it returns.
    // eventcontext_unwatch comes first in the test so that the watch also ends after a cancel, and
    // x must not be used if it fails.
    eventcontext_watch(x);
    const short cancelled =
        saveasdialog_extended(name, &folder, &type, types, (short)std::size(types));
    if (!eventcontext_unwatch() || cancelled)
        return;
    symbol* kind = nullptr;
    if (filekind_getname_fromfilename(name, type, &kind) || !kind || kind == ps_)
        kind = "file"_sym;
    // A file saved to the root goes straight to the folder of its category. The dialog asked about
    // overwriting in the root, not there, so an existing file stops this instead of being
    // replaced.
    if (project_has_path(x) && folder == x->path) {
        folder = project_getpathforcategory(x, project_find_cat(kind));
        if (!folder || exists_exactly(folder, name)) // the user wasn't asked about that one
            return tell_unmade(x, name);
    }
    project_filewatchers_stop(x);
    bool written;
    if (kind == "patcher"_sym || kind == "helpfile"_sym) {
        written = project_write_newpatcher(name, folder);
    } else {
        sysfile* file = nullptr;
        // Setting the end to 0 empties a file that the user agreed to replace. Other kinds than
        // patchers start out empty, without a template.
        written = folder && !path_createsysfile(name, folder, type, &file) && file &&
                  !sysfile_seteof(file, 0);
        if (file)
            sysfile_close(file);
    }
    project_filewatchers_start(x);
    if (!written)
        return tell_unmade(x, name);
    project_pathcache_rebuild(x);
    dataspec* item = nullptr;
    if (!project_add_file(x, name, folder, nullptr, &item))
        return;
    // Organising may move the file or replace the item, so just its name is kept and the item is
    // looked up again. Opening may do the same, hence the second lookup below.
    symbol* const itemname = item->name;
    project_organize_setup(x, 0);
    if (project_itemname_is_unique(x, itemname->name, &item))
        return;
    project_open_dataspec(x, item);
    if (!project_itemname_is_unique(x, itemname->name, &item) && item->document &&
        jpatcher_is_patcher(item->document))
        if (void* const view = jpatcher_get_firstview(item->document))
            object_attr_setlong(view, "locked"_sym, 0);
    project_view_update(x);
}

// --- Packed projects

_project* project_unpack(const char* archive, short folder) {
    char source[PATH_NAME_SIZE], target[PATH_NAME_SIZE], pathname[PATH_NAME_SIZE] = "";
    t_pathid found = 0;
    const t_pathid projects = project_get_defaultpath(nullptr);
    if (!projects || path_topathname(folder, archive, source) ||
        path_topathname(projects, "", target) ||
        archive_unzubzip(source, target, pathname, &found) || !found || !*pathname) {
        error("%s: could not unpack the project", archive);
        ouchstring(format_tr("%s is damaged and can't be opened, or the disk is full."), archive);
        return nullptr;
    }
    void* const application = "zub"_sym->thing;
    // If the application's openzubzip is off, the project stays unpacked but isn't opened. So null
    // isn't always a failure, and just real failures give a message. Without that attribute it is
    // opened.
    if (application && object_attr_get(application, "openzubzip"_sym) &&
        !object_attr_getlong(application, "openzubzip"_sym))
        return nullptr;
    char name[PATH_NAME_SIZE];
    path_lastname(pathname, name);
    _project* const x = project_load(name, found);
    if (x)
        recent_add(name, found, filetype("mPrj"), 0);
    return x;
}

// --- What objects report as needed

void project_fileusage_addfiletype(_project* x, long flags, symbol* name, long folder, symbol*) {
    if (flags & 1 || !folder || !is_plainname(name->name))
        return;
    catref* const category = project_find_cat(kind_of_file(name->name, (t_pathid)folder));
    const t_pathid target = project_getpathforcategory(x, category);
    const diskfolder from((t_pathid)folder);
    // A file of this name in the category folder is kept, whatever it contains. The cache is
    // rebuilt only after a copy was really made.
    if (!target || exists_exactly(target, name->name) ||
        copy_keeping(from, name->name, project_targetfor(x, category, from, name->name)).empty())
        return;
    project_pathcache_rebuild(x);
}

void project_fileusage_addfile(_project* x, long flags, symbol* name, long folder) {
    project_fileusage_addfiletype(x, flags, name, folder, nullptr);
}

void project_fileusage_addfilename(_project* x, long flags, symbol* name) {
    char found[PATH_NAME_SIZE];
    t_pathid folder = 0;
    uint32_t type = 0;
    strncpy_zero(found, name->name, sizeof found);
    // The search may change the name in the buffer, so that one is passed on, together with the
    // folder it found. A name that isn't found is ignored.
    if (!project_locatefile_flags(x, found, &folder, &type, nullptr, 0, nullptr, 0))
        project_fileusage_addfiletype(x, flags, gensym(found), folder, nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
