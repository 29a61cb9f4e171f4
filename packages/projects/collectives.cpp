// A project as one file: the collective that others open, and the one that a device carries.
#include "files/paths/diskname.h"
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "packages/archive.h"
#include "packages/collectives/record.h"
#include "packages/dependencies.h"
#include "packages/files.h"
#include "packages/projects/records.h"
#include "patcher/patcher.h"
#include "patcher/readpatcher.h"
#include "patcher/walkedpatcher.h"
#include "zub/attr.h"
#include "zub/eventcontext.h"
#include "zub/filedialog.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <set>
#include <string>
#include <utility>

// --- What goes in

namespace {

// What the project's patchers need is among its files meanwhile, whether these are shown or not.
class ReadNeeds {
public:
    // Members are set in the order of their declaration, so the old flag is kept and the project
    // is watched before the calls below run. The flag has to be 1 first, as they add what patchers
    // need to the project's items.
    explicit ReadNeeds(_project* x) : x(x), shown(std::exchange(x->showdependencies, 1)) {
        project_find_dependencies(x, nullptr);
        project_read_needs(x, 0);
        project_ask_objects(x);
    }
    // Nothing is put back when the project has gone or when it showed its dependencies before.
    // Members outlive the destructor's body, so the watch can still be asked here.
    ~ReadNeeds() {
        if (!there || shown)
            return;
        x->showdependencies = 0; // nobody has changed the project
        project_forget_dependent(x, nullptr);
        project_view_update(x);
    }
    ReadNeeds(const ReadNeeds&) = delete;

private:
    _project* const x;
    const ObjectWatch there{x}; // objects that are asked may do anything
    const char shown;
};

// Plain names and folders instead of pointers to items, since the dependent items may go again as
// soon as ReadNeeds ends. A file is listed under the name found on disk, a missing one under the
// name that the project has for it.
struct Items {
    std::vector<std::pair<symbol*, t_pathid>> files;
    std::vector<symbol*> missing;
};

} // namespace

// False when the project has gone.
static bool collect_items(_project* x, Items& items) {
    const ObjectWatch there(x);
    // Held to the end of the function, so that the loop below sees the dependencies too. It is
    // declared after the watch and so ends before it.
    const ReadNeeds needs(x);
    // The same Items can come here twice, before and after the user is asked in goes_on(), so
    // nothing of the first time may stay.
    items = {};
    // The watch is asked before each category is fetched, as x can't be touched once it has gone.
    // The first index without a category ends the loop.
    for (long i = 0; catref* category = there ? project_getcategoryreference(x, i) : nullptr; ++i)
        for (symbol* name : keys_of(project_category_to_dict(x, category))) {
            // Looked up afresh by its name, from a dictionary that is asked for again, so no item
            // is held over from one round to the next.
            dataspec* const item = item_at(project_category_to_dict(x, category), name);
            char file[PATH_NAME_SIZE];
            t_pathid folder = 0;
            // A copy, because the search writes to it. The item's own flag stays as it is.
            long local = item->local;
            // An item ends up in one of the lists or in neither. What is saved inside a patcher,
            // externals, and files that can't be located are passed over without a word. A located
            // file counts if its folder has a negative id, which is how folders on disk are told
            // from 0 for none.
            if (item->missing)
                items.missing.push_back(name);
            else if (item->path != PROJECT_INPATCHER &&
                     category->name != "externals"_sym && // they come with patchers that use them
                     !project_locate_dataspec(x, item, file, &folder, &local) && folder < 0)
                items.files.emplace_back(gensym(file), folder);
        }
    return (bool)there;
}

// The project's files, and the folders that its user wants in there.
static bool add_items(_project* x, xpcoll* collective, const Items& items) {
    // A copy to which the folders' files are added, so the caller's list stays as collected.
    std::vector<std::pair<symbol*, t_pathid>> files = items.files;
    // The folder of a device holds what it brought with it. A development folder is the user's.
    const bool own = x->devicepatcher && x->pluginvol && !x->devpathtype;
    // A folder goes in if the user has marked it, or if it is the device's own. An entry without a
    // path is skipped even then.
    for (const searchpathentry* entry : project_searchpath_entries(x))
        if ((entry->includeincollective || (entry->self && own)) && entry->path)
            project_each_folder(entry->path, [&](const listedfolder& folder) {
                // A folder "media" is looked up as "media/zipfolder". If the collective has such
                // an entry already, its files aren't added one by one.
                const std::string name = system_name(disk_lastname(folder.path));
                if (xpcoll_getnamedentry(collective, gensym((name + "/zipfolder").c_str())))
                    return false;
                // The id is asked for only if there are files that need it. Otherwise it is 0, and
                // both tests in the loop get that.
                const t_pathid id = folder.holdsfiles() ? folder.id() : (t_pathid)0;
                for (const folderentry& each : folder.entries)
                    if (project_isfile(each, id) && path_exists(id, each.name.c_str()))
                        files.emplace_back(gensym(each.name.c_str()), id);
                return entry->hassubfolders();
            });
    return xpcoll_addfiles(collective, x, files);
}

// Without the plug-ins that ship with the program. Flag 4: somebody has asked what may be missing.
static long add_patcher(void* patcher, xpcoll* collective, long flags = 0) {
    // The list is made for this one patcher and freed below whether building succeeds or not.
    void* const list = dependencylist_new(patcher);
    if (!list)
        return KERR_OUT_OF_MEMORY;
    // Flag 1 is in every call. The frozen device passes nothing more and gets 1, and the
    // collective of a project passes 4 and gets 1 | 4 = 5.
    const long result = dependencylist_buildcollective(list, collective, 1 | flags);
    object_free(list);
    return result;
}

// --- The frozen device

long project_buildtohandle(_project* x, char** bytes) {
    sysfile* file = nullptr;
    xpcoll* collective = nullptr;
    // The order counts: bytes is tested before it is resized, and the handle is emptied before a
    // file is opened on it. That file grows the handle as it is written.
    if (!x->devicepatcher || !bytes || sysmem_resizehandle(bytes, 0) ||
        sysfile_openhandle(bytes, SYSFILE_MEMORY_WRITABLE | SYSFILE_MEMORY_GROWS, &file) || !file)
        return KERR_GENERIC;
    const InProject context(x);
    const ObjectWatch there(x); // its patcher may close while the user is asked
    // When this succeeds, the file goes with the collective. It is closed by hand below only in
    // the other case.
    long result = xpcoll_beginwritetofilehandle(x->name->name, x->pluginvol, file, &collective);
    if (!result && collective) {
        // This may take the project away, so the watch is asked right after it, before
        // x->devicepatcher is read.
        project_read_ownneeds(x);
        // The patcher goes in first, then the project's files and folders. Each step runs only if
        // those before it succeeded, and the end is written last, so a failed build never gets
        // one.
        result = there ? add_patcher(x->devicepatcher, collective) : (long)KERR_GENERIC;
        Items items;
        if (!result && (!there || !collect_items(x, items) || !add_items(x, collective, items)))
            result = KERR_GENERIC;
        if (!result)
            result = xpcoll_endwrite(collective);
        object_free(collective);
    } else {
        sysfile_close(file);
    }
    // Callers find an empty handle after any failure, never half a collective.
    if (result)
        sysmem_resizehandle(bytes, 0);
    return result;
}

// Makes the device's file anew in a temporary folder and zips it. The head is copied from the file
// on disk, up to and including the header of the patcher's chunk, and a freshly frozen collective
// from project_buildtohandle() follows it. The result is 0 only if all of it was built, written,
// closed and zipped.
long project_freezedevice_and_ziptofile(_project* x, const char* innername, short folder,
                                        const char* archive) {
    constexpr uint32_t chunk = filetype("ptch"); // read from the other end, as numbers are stored
    // Stays 0 for a project that isn't a device, which the test for a negative id below then turns
    // away.
    long vol = project_is_device(x) ? object_attr_getlong(x->devicepatcher, "vol"_sym) : 0;
    // A positive value isn't the folder on disk, so the one that was stored with the patcher
    // replaces it. If there is none, vol stays positive and the function gives up.
    if (vol > 0) // still frozen
        object_obex_lookuplong(x->devicepatcher, "###pluginvol###"_sym, &vol);
    if (vol >= 0)
        return KERR_GENERIC;
    // The file's chunks up to the patcher: what kind of device it is.
    sysfile* file = nullptr;
    if (path_opensysfile(x->name->name, (t_pathid)vol, &file, SYSFILE_READ) || !file)
        return KERR_GENERIC;
    std::string head;
    uint64_t size = 0;
    sysfile_geteof(file, &size);
    bool found = false;
    // Chunk by chunk, with an 8 byte header of type and length before the contents. If the first
    // chunk has 4 bytes of contents, head grows to 8 and then to 12. If the next header is the
    // patcher's, head ends at 20, and its last 4 bytes are that chunk's length. Each way out but
    // that one leaves found false.
    while (!found && head.size() + 8 <= size) {
        uint32_t header[2];
        // The read takes the wanted size from count and writes back what it got, so count is set
        // before each read and compared after it.
        uint64_t count = sizeof header;
        if (sysfile_read(file, &count, header) || count != sizeof header)
            break;
        // The letters p, t, c, h lie in the file as 70 74 63 68. Read as one number they are
        // 0x68637470, and swapped 0x70746368.
        found = __builtin_bswap32(header[0]) == chunk;
        head.append((const char*)header, sizeof header);
        if (found)
            break;
        // Checked before head is resized, so a broken length can't ask for more memory than the
        // file has bytes. The difference can't fall below 0, as the loop's condition has made sure
        // of these 8 bytes.
        if (header[1] > size - head.size())
            break;
        const size_t start = head.size();
        count = header[1];
        head.resize(start + count);
        if (sysfile_read(file, &count, head.data() + start) || count != header[1])
            break;
    }
    sysfile_close(file);
    // Null both when no patcher's chunk was found and when there is no memory, so one test does
    // for the two.
    const sysmem_handle device = found ? sysmem_newhandle(0) : nullptr;
    if (!device)
        return KERR_GENERIC;
    long result = project_buildtohandle(x, device);
    const long length = sysmem_handlesize(device);
    // An empty handle counts as a failure too. From here on, result alone decides what is still
    // done.
    result = result || !length ? (long)KERR_GENERIC : (long)KERR_NONE;

    t_pathid temp = 0;
    const std::string tempname = symbol_unique()->name;
    // A folder with a name of its own lets the file inside have exactly innername, whatever else
    // lies in the temporary folder.
    if (!result && (path_createfolder(path_tempfolder(), tempname.c_str(), &temp) || !temp))
        result = KERR_GENERIC;
    if (!result) {
        const auto stored = (uint32_t)length;
        // Puts the new length over the last 4 bytes of head, which held that of the patcher on
        // disk. The chunks before it stay as they were.
        memcpy(head.data() + head.size() - 4, &stored, 4);
        sysfile* out = nullptr;
        result = path_createsysfile(innername, temp, filetype("kdev"), &out);
        if (!result && out) {
            // Both sizes are overwritten with what was really written. A short write is an error,
            // even if the call reports none.
            uint64_t first = head.size(), second = (uint64_t)length;
            result = sysfile_write(out, &first, head.data());
            result = result ? result : sysfile_write(out, &second, *device);
            result =
                first != head.size() || second != (uint64_t)length ? (long)KERR_GENERIC : result;
            // Closed after a failed write too. An error in closing counts, but doesn't replace an
            // earlier one.
            const long closed = sysfile_close(out);
            result = result ? result : closed;
        }
        char source[PATH_NAME_SIZE], target[PATH_NAME_SIZE];
        if (!result && (path_topathname(temp, innername, source) ||
                        path_topotentialname(folder, archive, target, 0)))
            result = KERR_GENERIC;
        if (!result)
            result = archive_zip(source, target);
        // Reached whenever the folder was made, so it goes whether or not the archive was written.
        path_deletefolder(path_tempfolder(), tempname.c_str());
    }
    sysmem_freehandle(device);
    return result;
}

// --- A collective of what opens with the project

namespace {

// As it is open, or else from its file.
class ToplevelPatcher {
public:
    // Ends in one of three ways: with the id of an open patcher, with one read from its file, or
    // with neither, when the project has no such item or its file has no folder. In the last case
    // get() gives null.
    ToplevelPatcher(_project* x, symbol* name) {
        dataspec* item = nullptr;
        char file[PATH_NAME_SIZE];
        if (project_itemname_is_unique(x, name->name, &item))
            return;
        if (item->document && jpatcher_is_patcher(item->document))
            open = ((_jpatcher*)item->document)->patcherid;
        else if (const t_pathid folder = project_dataspec_topath(x, item, file).path; folder < 0)
            read = std::make_unique<ReadPatcher>(file, folder);
    }

    // Asks for the open patcher by its id each time, so one that has closed meanwhile gives null
    // instead of a stale pointer.
    _jpatcher* get() const {
        return open ? jpatcher_frompatcherid(open) : read ? read->get() : nullptr;
    }

private:
    symbol* open = nullptr; // its id: somebody may close it
    std::unique_ptr<ReadPatcher> read;
};

using ToplevelPatchers = std::vector<std::unique_ptr<ToplevelPatcher>>;

} // namespace

// Once for all patchers, before anything is written. False when the user cancels, or the project
// has gone. The patchers stay for what follows, unless somebody has to be asked, who may take long.
static bool goes_on(_project* x, const std::vector<symbol*>& toplevel, ToplevelPatchers& patchers,
                    Items& items) {
    const ObjectWatch there(x); // its objects run
    // A set, so a file that two patchers miss is named once, and the list is in order.
    std::set<std::string> problems;
    for (symbol* name : toplevel) {
        // Kept in the caller's vector, in the order of toplevel, so that the patcher at an index
        // there belongs to the name at the same index.
        const auto& top = patchers.emplace_back(std::make_unique<ToplevelPatcher>(x, name));
        // The watch is asked before the patcher, as reading the one before may have ended the
        // project.
        if (void* const list = there && top->get() ? dependencylist_new(top->get()) : nullptr) {
            for (std::string& each : dependencylist_problems(list, 1))
                problems.insert(std::move(each));
            object_free(list);
        }
        if (!there)
            return false;
    }
    if (!collect_items(x, items))
        return false;
    for (const symbol* name : items.missing)
        problems.insert("\"" + std::string(name->name) + "\" " + str_tr("can't be found"));
    if (problems.empty())
        return true;
    // An empty vector tells project_build_collective() to read the patchers again.
    patchers.clear();
    // Files may have come or gone while the user was thinking, so the items are collected a second
    // time. The watch is asked first, because that needs x.
    return collective_goeson(x, {problems.begin(), problems.end()}) && there &&
           collect_items(x, items);
}

// Errors were posted, unless the user has cancelled, and the last one is the problem.
long project_build_collective(_project* x, const char* name, t_pathid folder,
                              std::string* problem) {
    std::string ignored;
    // With somewhere to write in any case, no line below has to test whether the caller wants the
    // problem.
    std::string& why = problem ? *problem : ignored;
    std::vector<symbol*> toplevel;
    for (const auto& [lower, item] : x->parts->byname)
        if (item->toplevel && project_spec_ispatcher(item))
            toplevel.push_back(item->name);
    if (toplevel.empty()) {
        why = "project " + std::string(x->name->name) + " has no patcher that opens with it";
        object_error(x, "%s", why.c_str());
        return KERR_GENERIC;
    }
    // The patchers go in by name, so their order doesn't depend on how the project keeps its
    // items.
    std::sort(toplevel.begin(), toplevel.end(),
              [](const symbol* a, const symbol* b) { return strcmp(a->name, b->name) < 0; });
    const InProject context(x);
    const ObjectWatch there(x); // events are handled on the way
    ToplevelPatchers patchers;
    Items items;
    // Nothing has been put into why yet, so an empty problem tells the caller that the user
    // cancelled or that the project has gone.
    if (!goes_on(x, toplevel, patchers, items))
        return KERR_GENERIC;
    xpcoll* collective = nullptr;
    const std::string unwritten = "\"" + std::string(name) + "\" can't be written";
    if (xpcoll_beginwrite(name, folder, &collective) || !collective) {
        why = unwritten;
        return KERR_GENERIC;
    }
    long result = KERR_NONE;
    // The vector is either full or empty here. With three patchers kept, i never equals its size.
    // After it was cleared, i = 0 meets size 0 and reads the first, then i = 1 meets size 1, and
    // so on.
    for (size_t i = 0; !result && there && i < toplevel.size(); ++i) {
        if (i == patchers.size())
            patchers.push_back(std::make_unique<ToplevelPatcher>(x, toplevel[i]));
        _jpatcher* const patcher = patchers[i]->get();
        if (!patcher) {
            why = "\"" + std::string(toplevel[i]->name) + "\" can't be opened";
            object_error(x, "can't build the collective: %s", why.c_str());
        }
        result = patcher ? add_patcher(patcher, collective, 4) : (long)KERR_GENERIC;
        patchers[i].reset(); // until then no patcher that is opened begins
    }
    if (!result && (!there || !add_items(x, collective, items)))
        result = KERR_GENERIC;
    // Taken from the collective before it is freed, and only if no step has told anything more
    // exact.
    if (result && why.empty())
        why = collective->tables->problem;
    // Called only if everything has gone in. The assignment in the condition is meant: result is
    // also what the function returns.
    if (!result && (result = xpcoll_endwrite(collective))) { // else an older one stays
        why = unwritten;
        object_error(there.x, "can't write the collective \"%s\"", name);
    }
    object_free(collective);
    return result;
}

void project_savecoll(_project* x) {
    const ObjectWatch there(x);
    if (!project_save_edits(x) || !there)
        return;
    const uint32_t types[] = {filetype("zb@c")};
    char name[PATH_NAME_SIZE];
    t_pathid folder = 0;
    uint32_t type = types[0];
    snprintf(name, sizeof name, "%s.zbf", x->name->name);
    saveas_autoextension(1);
    dialog_setkey(filetype("zb@c"));
    eventcontext_watch(x);
    const short cancelled = saveasdialog_extended(name, &folder, &type, types, 1);
    // The watch on x is ended before the answer is looked at, so that it ends when the user
    // cancels as well.
    if (!eventcontext_unwatch() || cancelled)
        return;
    // Read before the build, after which x may have gone. The message then uses there.x for the
    // same reason.
    const symbol* const project = x->name;
    std::string problem;
    if (!project_build_collective(x, name, folder, &problem))
        object_post(there.x, "Successfully built project %s to %s.", project->name, "collective");
    // Also called after a success, with an empty text.
    collective_tellproblem(problem); // the console may be closed
}

// --- A device

long project_do_exportkdev(_project* x) {
    // Makes a device of the only top-level patcher: a second project is set up around that patcher
    // with the settings of this one, and the patcher is saved as frozen. An error is returned only
    // if there isn't exactly one such patcher. Cancelling and a failed save return KERR_NONE.
    const ObjectWatch watch(x);
    if (!project_save_edits(x) || !watch)
        return KERR_NONE;
    dataspec* const only = only_toplevel(x);
    if (!only) {
        object_error(x, "Project needs to have exactly one top-level patcher.");
        return KERR_GENERIC;
    }
    // The substitute goes to the new device alone, so the project's own setting stays empty and
    // the warning comes again next time.
    long type = x->kdevtype;
    if (!type) {
        object_warn(x, "No Zub for Rondo device type specified in the Project Inspector, exporting "
                       "as Audio Effect");
        type = filetype("aaaa");
    }
    void* const patcher = project_spec_getfilepatcher(x, only);
    if (!patcher)
        return KERR_NONE;
    const WalkedPatcher walked((_jpatcher*)patcher); // it may close itself, as it plays already
    const uint32_t types[] = {filetype("kdev")};
    char name[PATH_NAME_SIZE];
    t_pathid folder = 0;
    uint32_t chosen = types[0];
    snprintf(name, sizeof name, "%s.kdev", x->name->name);
    saveas_promptset(str_tr("Export as Zub for Rondo Device..."));
    saveas_autoextension(1);
    saveas_setselectedtype(types[0]);
    dialog_setkey(types[0]);
    eventcontext_watch(x);
    const short cancelled = saveasdialog_extended(name, &folder, &chosen, types, 1);
    saveas_promptset(nullptr);
    const bool there = eventcontext_unwatch();
    _project* device = nullptr;
    // The order of tests matters: x is used for the message only if the project is still there,
    // and cancelling says nothing, whatever has become of the patcher.
    if (there && !cancelled && !walked.there()) {
        object_error(x, "can't export the project: %s", collective_patcherless);
    } else if (there && !cancelled) {
        // Both are copies of what the first project has, made before the device exists. They are
        // freed below even if it couldn't be made.
        _dictionary *const contents = project_serialize_contents(x, 1),
                           *const searchpath = project_serialize_searchpath(x);
        device = project_newfromdevicepatcher(name, patcher);
        if (device) {
            device->path = x->path;
            device->kdevtype = type;
            device->browsertext = x->browsertext;
            device->readonly = x->readonly;
            device->devpathtype = x->devpathtype;
            device->devpath = x->devpath;
            device->autoorganize = 0;                          // the folder is the first project's
            object_obex_storelong(patcher, "##kdev##"_sym, 0); // that it is there says enough
            // The search path comes first, then the project's own folder and the cache, and the
            // contents last, so the items are read into a project that knows its folders.
            project_deserialize_searchpath(device, searchpath);
            project_searchpath_addself(device);
            project_pathcache_rebuild(device);
            project_deserialize_contents(device, contents);
            object_obex_storelong(patcher, "frozen"_sym, 1);
            jpatcher_saveto(patcher, nullptr, name, folder, 0); // says why it can't
        }
        object_free(contents);
        object_free(searchpath);
    }
    // The patcher was opened for this export and is freed here after a cancelled dialog too,
    // unless it has closed itself.
    if (walked.there())
        object_free(patcher);
    return KERR_NONE;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
