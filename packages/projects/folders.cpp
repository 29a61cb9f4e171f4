// Where projects are: their own folder, the default folders for new ones, and the development
// folder of a device.
#include "files/paths/relativepath.h"
#include "files/userfolders/productfolder.h"
#include "kernel/containers/dictionary_files.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "packages/files.h"
#include "packages/projects/opened.h"
#include "packages/projects/records.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherproject.h"
#include "patcher/views/openwindows.h"
#include "zub/attr.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/quit.h"
#include "zub/registry.h"
#include "zub/stringutil.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <cstring>
#include <unistd.h>
#include <utility>

// --- The folder of a project

static bool has_name(const _project* x, const char* function) {
    // A null name and ps_ are treated alike. The warning carries the caller's name, so the log
    // shows which of the path functions met the nameless project.
    if (x->name && x->name != ps_)
        return true;
    warn("project has invalid name (%s()): what went wrong?", function);
    return false;
}

// True for a project with a folder on disk. PROJECT_INPATCHER also sits in path but is a marker
// and not a folder, so callers must ask here before they use x->path as one.
long project_has_path(_project* x) {
    return has_name(x, "project_has_path") && x->path && x->path != PROJECT_INPATCHER;
}

// Fills a buffer that must hold PATH_NAME_SIZE characters. An empty result means that no subfolder
// is wanted: a device with a development folder that can be found lives right in that folder.
void project_getprojectfoldername(_project* x, char* name) {
    *name = 0;
    const bool device = project_is_device(x);
    if (device && x->devpathtype > 0 && project_get_devpath(x))
        return;
    std::string text = x->name->name;
    if (device) {
        // A device "Echo.kdev" loses its five last characters and becomes "Echo Project". A plain
        // project keeps its name unchanged.
        if (text.size() >= 5 && !text.compare(text.size() - 5, 5, ".kdev"))
            text.resize(text.size() - 5);
        text += " Project";
    }
    strncpy_zero(name, text.c_str(), PATH_NAME_SIZE);
}

// A path that is already known wins. Otherwise the folder is worked out as the development folder,
// or the default one, plus the name from project_getprojectfoldername. The answer is 0 when that
// folder isn't there. Even this lookup can create the default folder, because
// project_get_defaultpath makes it when needed.
short project_getprojectfolder(_project* x) {
    if (!has_name(x, "project_getprojectfolder"))
        return 0;
    if (x->path && x->path != PROJECT_INPATCHER)
        return x->path;
    const t_pathid development = project_get_devpath(x);
    const t_pathid ground = development ? development : project_get_defaultpath(x);
    if (!ground)
        return 0;
    char name[PATH_NAME_SIZE];
    project_getprojectfoldername(x, name);
    t_pathid folder = ground;
    // With an empty name the ground itself stays the answer. A name that isn't plain is refused
    // before it is joined to a folder.
    if (*name && (!is_plainname(name) || path_getpath(ground, name, &folder)))
        return 0;
    // The default folder is shared by many projects, so it doesn't count as the folder of one.
    // This matters when a device's development folder is the default folder itself and the name is
    // therefore empty.
    return folder == project_get_defaultpath(x) ? (t_pathid)0 : folder;
}

// Returns the folder that project_getprojectfolder finds, and creates one only when there is none.
// It returns 0 when the ground is unknown, the name isn't plain or creating fails. It does not
// store the result in x->path.
t_pathid project_makefolder(_project* x) {
    if (const t_pathid there = project_getprojectfolder(x))
        return there;
    const t_pathid development = project_get_devpath(x);
    t_pathid folder = development ? development : project_get_defaultpath(x);
    char name[PATH_NAME_SIZE];
    project_getprojectfoldername(x, name);
    // path_createfolder takes folder as the parent and writes the new folder into the same
    // variable. An empty name creates nothing and leaves the ground as the result.
    if (folder && *name && (!is_plainname(name) || path_createfolder(folder, name, &folder)))
        folder = 0;
    return folder;
}

void project_folderfilled(_project* x) {
    // The event context names this project until the function returns, so it covers the five calls
    // below. The path comes first, then the search path and then its cache, the same order as in
    // project_set_devpath.
    const InProject context(x);
    project_updateprojectpath(x);
    project_searchpath_addself(x);
    project_pathcache_rebuild(x);
    project_check_missing(x);
    project_filewatchers_start(x);
}

// Works out a device's folder afresh. Other projects keep the path they have.
void project_updateprojectpath(_project* x) {
    if (!project_is_device(x))
        return;
    // Both stored ids must be cleared first. project_getprojectfolder would otherwise hand back
    // the old path, and project_get_devpath the old development folder, without looking at the
    // text again.
    x->devpathid = 0;
    x->path = 0;
    const t_pathid folder = project_getprojectfolder(x);
    // A device without a folder gets the marker and not 0, and project_has_path answers false for
    // it.
    x->path = folder ? folder : PROJECT_INPATCHER;
}

// Finds the category's subfolder in the project folder, or makes it on first use. The answer is 0
// without a category, without a project folder or when creating fails.
short project_getpathforcategory(_project* x, catref* category) {
    t_pathid folder = 0;
    if (!category || !project_has_path(x))
        return 0;
    if (!path_getpath(x->path, category->name->name, &folder))
        return folder;
    // The watchers are off while the folder is made, so that the project's own change isn't
    // reported to it. They start again whether or not the creation worked.
    project_filewatchers_stop(x);
    if (path_createfolder(x->path, category->name->name, &folder))
        folder = 0;
    project_filewatchers_start(x);
    return folder;
}

// --- Where new projects and devices go

static struct {
    // The name of the folder itself. Slot 0 is for projects and slot 1 for devices, which is why
    // isdevice is reduced to 0 or 1 before it is used as an index.
    const char* folder;
    // Is 0 while the folder is unknown, not made yet or removed again. The pathname can be set all
    // the same.
    t_pathid id;
    symbol* pathname; // also of a folder that is still to be made
} s_defaults[] = {{"Projects", 0, nullptr}, {"Zub for Rondo Devices", 0, nullptr}};

constexpr const char* OLD_PROJECTS = "Zub 6 Projects";

// Id and pathname are set together so that they speak of the same folder. An id of 0 with a
// pathname stands for a folder that project_get_defaultpath will make later.
static void record(long isdevice, t_pathid id, const char* pathname) {
    s_defaults[isdevice != 0].id = id;
    s_defaults[isdevice != 0].pathname = gensym(pathname);
}

// Takes the parent in which the default folder should lie, or the default folder itself, and
// creates and records it. The answer is 0 when folder is 0.
short project_setdefaultpath(short folder, long isdevice) {
    if (!folder)
        return 0;
    const char* target = s_defaults[isdevice != 0].folder;
    char name[PATH_NAME_SIZE], pathname[PATH_NAME_SIZE];
    t_pathid parent = 0, made = 0;
    // When folder already bears the target name, it is replaced by its parent. Given
    // ".../Projects", the call below then asks for "Projects" in "..." and not for
    // ".../Projects/Projects". A projects folder with the old name stays in use under that name.
    if (!path_getname(folder, name, &parent) && parent) {
        if (!isdevice && !strcmp(name, OLD_PROJECTS))
            target = OLD_PROJECTS;
        if (!strcmp(name, target))
            folder = parent;
    }
    // When creating fails, the recorded default stays as it was. A folder whose pathname can't be
    // had is still returned, but it isn't recorded.
    if (path_createfolder(folder, target, &made) || !made || path_topathname(made, "", pathname))
        return made;
    record(isdevice, made, pathname);
    return made;
}

// A null project means the default for projects. The stored id is tried first, then the recorded
// pathname, then the product folder. The last two go through project_setdefaultpath, so a folder
// is made and recorded on the way.
short project_get_defaultpath(_project* x) {
    const long isdevice = x && project_is_device(x);
    const auto& slot = s_defaults[isdevice];
    if (slot.id && !access(diskfolder(slot.id).path.c_str(), F_OK)) // nobody has deleted it
        return slot.id;
    t_pathid folder = 0;
    char name[PATH_NAME_SIZE];
    if (slot.pathname && *slot.pathname->name) {
        // A leaf left in name means that the path leads to something other than a folder, so it is
        // dropped.
        if (path_frompathname(slot.pathname->name, &folder, name) || *name)
            folder = 0;
        // The recorded folder isn't there, but the one around it is: folder is now that parent and
        // name the missing last part, which is created here.
        if (!folder && !path_frompotentialpathname(slot.pathname->name, &folder, name) && folder &&
            *name && path_createfolder(folder, name, &folder))
            folder = 0;
        if (folder)
            return project_setdefaultpath(folder, isdevice);
    }
    return project_setdefaultpath(product_folder(), isdevice);
}

// Joins a folder and a name that needn't exist yet. The empty string stands for failure, also when
// folder is 0.
static std::string inside(t_pathid folder, const char* name) {
    char pathname[PATH_NAME_SIZE];
    return folder && !path_topotentialname(folder, name, pathname, 0) ? pathname : "";
}

// pathname goes in as the user's choice and comes out as the full path of the default folder, so
// the buffer must hold PATH_NAME_SIZE characters. Nothing is created here. The folder is made when
// project_get_defaultpath is asked for it.
void project_setdefaultpotentialpath(char* pathname, long isdevice) {
    if (!pathname || !*pathname)
        return;
    const char* target = s_defaults[isdevice != 0].folder;
    t_pathid folder = 0, parent = 0;
    char leaf[PATH_NAME_SIZE], name[PATH_NAME_SIZE];
    std::string result;
    // The choice is an existing folder. "/a/Music" becomes "/a/Music/Projects", while
    // "/a/Projects" stays as it is, because its name is already the target.
    if (!path_frompathname(pathname, &folder, leaf) && folder && !*leaf) {
        const bool named = !path_getname(folder, name, &parent);
        if (named && !isdevice && !strcmp(name, OLD_PROJECTS))
            target = OLD_PROJECTS;
        result = named && !strcmp(name, target) ? full_pathname(folder) : inside(folder, target);
    } else if (!path_frompotentialpathname(pathname, &folder, leaf) && folder && *leaf) {
        // The last part doesn't exist yet. Two known names lead to the product folder, and with
        // others the target takes the place of that last part in the same parent.
        const bool ours = !strcmp(leaf, OLD_PROJECTS) ||
                          (!strcmp(leaf, s_defaults[1].folder) && folder == path_userdocfolder());
        result = inside(ours ? product_folder() : folder, target);
    } else {
        *pathname = 0;
        return;
    }
    if (result.empty())
        return;
    strncpy_zero(pathname, result.c_str(), PATH_NAME_SIZE);
    // The former default folder goes if it is empty. This comes before the new one is recorded,
    // since project_clean_defaultpath works on the id that is still in the slot.
    project_clean_defaultpath(isdevice);
    // Looked up after the cleaning, which may have removed this very folder. The id is then 0, and
    // the pathname alone is kept.
    if (path_frompathname(pathname, &folder, leaf) || *leaf)
        folder = 0;
    record(isdevice, folder, pathname);
}

// Reports the recorded pathname even if its folder isn't made yet. When nothing is recorded and no
// folder is found, the buffer stays as it came, so callers should fill it beforehand.
void project_getdefaultpotentialpath(char* pathname, long isdevice) {
    auto& slot = s_defaults[isdevice != 0];
    if (!slot.pathname) {
        const t_pathid folder = slot.id ? slot.id : product_findsubfolder(slot.folder);
        char found[PATH_NAME_SIZE];
        if (!folder || path_topathname(folder, "", found))
            return;
        record(isdevice, folder, found);
    }
    strncpy_zero(pathname, slot.pathname->name, PATH_NAME_SIZE);
}

// Gives the stored id without checking the disk or making a folder, unlike
// project_get_defaultpath. It is 0 when none is known.
short project_getdefaultpotentialvol(long isdevice) {
    return s_defaults[isdevice != 0].id;
}

// The id goes once the folder is removed, but the pathname stays, so that project_get_defaultpath
// can make the folder again in the same place.
void project_clean_defaultpath(long isdevice) {
    auto& slot = s_defaults[isdevice != 0];
    if (slot.id && remove_emptyfolder(slot.id))
        slot.id = 0;
}

// --- The development folder of a device

void project_set_devpathtype(_project* x, long type) {
    // Types run from 0 to 2. Anything else, and any type on a project that isn't a device, becomes
    // 0, which means no development folder.
    if (type < 0 || type > 2 || !project_is_device(x))
        type = 0;
    // autoorganize is saved only on the step from 0 to another type and restored on the step back.
    // Going from 1 to 2 must not save again, or the 0 set here would replace the user's own
    // setting.
    if (type && !x->devpathtype) {
        x->autoorganizesaved = x->autoorganize;
        x->autoorganize = 0;
    } else if (!type && x->devpathtype) {
        x->autoorganize = x->autoorganizesaved;
    }
    x->devpathtype = type;
    // Comes after the new type and the changed autoorganize are in place. The devpath attribute
    // can be edited only while a type is set.
    project_organize_setup(x, 0);
    object_attr_setdisabled(x, "devpath"_sym, !type);
}

// Stores the text in the form the type asks for: absolute for type 2, relative to pluginvol for
// type 1. Missing text, or a project that isn't a device, gives ".". When a conversion fails, the
// text is kept as it was given.
void project_set_devpath(_project* x, const char* text, long rebuild) {
    const bool device = project_is_device(x);
    std::string stored = device && text && *text ? text : ".";
    char found[PATH_NAME_SIZE], name[PATH_NAME_SIZE];
    t_pathid folder = 0;
    if (device && x->devpathtype == 2) {
        if (path_isrelativepath(stored.c_str()) && x->pluginvol) {
            if (!path_fromrelativepath(x->pluginvol, stored.c_str(), name, &folder, 0) &&
                !path_topathname(folder, name, found))
                stored = found;
        } else if (!path_nameconform(stored.c_str(), found, PATH_STYLE_SLASH, PATH_TYPE_ABSOLUTE)) {
            stored = found;
        }
    } else if (device && x->devpathtype == 1 && !path_isrelativepath(stored.c_str()) &&
               x->pluginvol && !path_torelativepath(x->pluginvol, stored.c_str(), found)) {
        stored = found;
    }
    x->devpath = gensym(stored.c_str());
    if (!device)
        return;
    // Needed after every change of the text, because it drops the folder ids that were worked out
    // from the old one. With rebuild at 0 the search path and its cache are left alone.
    project_updateprojectpath(x);
    if (rebuild) {
        project_searchpath_addself(x);
        project_pathcache_rebuild(x);
    }
}

// Turns the stored text into a folder id and keeps it in devpathid until project_updateprojectpath
// clears that. The answer is 0 for a project that isn't a device, for type 0 and for an empty
// path.
short project_get_devpath(_project* x) {
    if (!project_is_device(x) || !x->devpathtype || x->devpath == ps_)
        return 0;
    if (x->devpathid)
        return x->devpathid;
    char name[PATH_NAME_SIZE];
    t_pathid folder = 0;
    const char* const text = x->devpath->name;
    // Relative text is tried from pluginvol first, then as a pathname below. The name must come
    // back empty, since the result has to be a folder and not a file. A failure leaves devpathid
    // at 0, so the next call tries again.
    if (path_isrelativepath(text) && x->pluginvol &&
        !path_fromrelativepath(x->pluginvol, text, name, &folder, 1) && folder && !*name)
        return x->devpathid = folder;
    if (!path_frompathname(text, &folder, name) && folder && !*name)
        x->devpathid = folder;
    return x->devpathid;
}

// --- Opening

static _linklist*& open_projects() {
    // The list hangs on a symbol that is the same wherever it is asked for. A reference is
    // returned so that callers can set the pointer. It is null before the first project opens and
    // after the last one is gone.
    return (_linklist*&)"##currently_open_projects##"_sym->thing;
}

// Looks for the pointer in the list and doesn't read the project, so project_each_open can ask
// about one that an earlier visit has freed.
bool project_isopen(const void* x) {
    return open_projects() && linklist_objptr2index(open_projects(), (void*)x) >= 0;
}

// Goes through a copy, because a visit may open or close projects and so change the list. Those
// closed meanwhile are skipped, and those opened meanwhile aren't visited.
void project_each_open(const std::function<void(_project*)>& visit) {
    std::vector<_project*> all;
    for (const linklistelem* e = open_projects() ? open_projects()->head : nullptr; e; e = e->next)
        all.push_back((_project*)e->thing);
    for (_project* x : all)
        if (project_isopen(x))
            visit(x);
}

static long project_load_find(_project* x, const std::string& filename, t_pathid folder) {
    return project_filename(x) == filename && project_getprojectfolder(x) == folder;
}

// project_itemname_is_unique answers false when an item is found, hence the negation. It ignores
// case, so folder and exact spelling are compared afterwards: a namesake elsewhere is not this
// patcher.
static bool has_patcher(_project* x, const char* name, t_pathid folder) {
    dataspec* item = nullptr;
    char found[PATH_NAME_SIZE];
    t_pathid path = 0;
    long local = 1;
    return !project_itemname_is_unique(x, name, &item) && is_own(item) &&
           project_spec_ispatcher(item) &&
           !project_locate_dataspec(x, item, found, &path, &local) && path == folder &&
           !strcmp(found, name);
}

// Creates the project and enters it in the list. Only from then on do project_isopen and
// project_load find it. If the list can't be made, the project is returned all the same.
static _project* begin(const char* name, t_pathid folder, long flags) {
    auto* const x =
        (_project*)object_new("nobox"_sym, "project"_sym, gensym(name), (long)folder, flags);
    if (!x)
        return nullptr;
    if (!open_projects() && (open_projects() = linklist_new()))
        linklist_flags(open_projects(), KFLAG_REF);
    if (open_projects())
        linklist_append(open_projects(), x);
    // Called with the new count here and in project_unload, the two places where projects join and
    // leave the list.
    project_watch_savedfiles(linklist_getsize(open_projects()));
    return x;
}

// Reads the project file alone, without opening a project. It looks up contents, then patchers,
// then the exact name, the structure that project_create_named writes.
static bool lists_patcher(const char* file, t_pathid folder, const char* name) {
    _dictionary* d = nullptr;
    if (dictionary_readunconverted(file, folder, &d) || !d)
        return false;
    _dictionary* const patchers = dictionary_in(dictionary_in(d, "contents"_sym), "patchers"_sym);
    const bool listed = patchers && dictionary_hasentry(patchers, gensym(name));
    object_free(d);
    return listed;
}

// The one around that folder which lists this patcher, without its window and its other patchers.
// It stays as long as something of it is open.
static _project* begin_around(const char* name, t_pathid path) {
    char own[PATH_NAME_SIZE];
    t_pathid parent = 0;
    // Climbs from the patcher's folder towards the root. For a patcher in "Song/patchers" it looks
    // for a project file named after "patchers" in there, then for one named after "Song" in
    // "Song". parent is set back to 0 at each step, so the loop ends if no further parent is
    // given.
    for (t_pathid folder = path; folder < 0 && !path_getname(folder, own, &parent);
         folder = std::exchange(parent, 0)) {
        const std::string file = std::string(own) + PROJECT_SUFFIX;
        // The nearest folder with its own project file decides. If that project doesn't list the
        // patcher, the search ends there and doesn't go on to an outer project.
        if (path_exists(folder, file.c_str()))
            return lists_patcher(file.c_str(), folder, name) ? begin(own, folder, PROJECT_QUIET)
                                                             : nullptr;
    }
    return nullptr;
}

// Asks the open projects first and then a closed one around the folder. Null means that no project
// claims the patcher or that it couldn't be opened.
void* project_open_ownfile(const char* name, short path) {
    for (const linklistelem* e = open_projects() ? open_projects()->head : nullptr; e; e = e->next)
        if (auto* const x = (_project*)e->thing; x && !x->freeing && has_patcher(x, name, path))
            return project_open_patcher(x, name, 0);
    _project* const closed = begin_around(name, path);
    if (!closed)
        return nullptr;
    void* const patcher =
        has_patcher(closed, name, path) ? project_open_patcher(closed, name, 0) : nullptr;
    // The project was opened just for this patcher, so it goes again if the patcher didn't open.
    // It may already be gone by now, hence the question to project_isopen.
    if (!patcher && project_isopen(closed))
        project_free_later(closed);
    return patcher;
}

_project* project_load(const char* filename, short folder) {
    // A project that is already open isn't loaded twice. If it was opened quietly by
    // project_open_ownfile, it stops being quiet here and may show its window.
    for (const linklistelem* e = open_projects() ? open_projects()->head : nullptr; e; e = e->next)
        if (auto* const x = (_project*)e->thing;
            x && !x->freeing && project_load_find(x, filename, folder)) {
            if (!project_endquiet(x) || project_showswindow(x))
                object_method(x, "vis"_sym);
            return x;
        }
    std::string name = filename;
    if (name.ends_with(PROJECT_SUFFIX)) // the folder's name may have it, too
        name.resize(name.size() - strlen(PROJECT_SUFFIX));
    char foldername[PATH_NAME_SIZE];
    t_pathid parent = 0;
    if (!path_getname(folder, foldername, &parent)) {
        const std::string a = lower_name(foldername)->name, b = lower_name(name.c_str())->name;
        // Case is ignored, and one name must begin with the other. The folder "Song Project" suits
        // "song", and so does "Son", but "Demo" doesn't. If the folder's name can't be read, the
        // test is skipped.
        if (a.compare(0, b.size(), b) && b.compare(0, a.size(), a)) {
            error("project '%s' is probably not in its project folder (which should have the same "
                  "name)",
                  filename);
            error("to avoid unwanted side effects, project '%s' will not be loaded.", filename);
            ouchstring(format_tr("%s can't be opened: its folder is called \"%s\". Give both the "
                                 "same name."),
                       filename, foldername);
            return nullptr;
        }
    }
    _project* const x = begin(name.c_str(), folder, 0);
    if (x && project_showswindow(x))
        object_method(x, "vis"_sym);
    return x;
}

// Takes the project off the list without freeing it. A project that isn't listed gives
// KERR_GENERIC.
long project_unload(_project* x) {
    _linklist*& list = open_projects();
    if (!project_isopen(x))
        return KERR_GENERIC;
    linklist_chuckobject(list, x);
    project_watch_savedfiles(linklist_getsize(list));
    // list refers to the symbol's own pointer, so the exchange sets that to null before the empty
    // list is freed. The next project then starts a new one.
    if (!linklist_getsize(list))
        object_free(std::exchange(list, nullptr));
    return KERR_NONE;
}

long projects_may_close() {
    bool all = true;
    // After the first refusal the remaining projects are no longer asked, because the && stops
    // before project_may_close.
    project_each_open([&](_project* x) { all = all && project_may_close(x); });
    return all;
}

void project_free_open() {
    // The first one is taken each time, as freeing must take a project off the list for the loop
    // to end. The list itself is looked up again on every turn, because it disappears with its
    // last project.
    while (open_projects() && linklist_getsize(open_projects()))
        object_free(linklist_getindex(open_projects(), 0));
}

// 2 when the user keeps one open. Patchers play on, and join the project again.
static long close_document(_project* x, dataspec* item, catref*, void*) {
    if (project_playsitem(item))
        return 0;
    // Kept from before the close, which may take the item away. Afterwards the item is looked up
    // by this name and only its address is compared. If it is gone, the answer is 0 and the round
    // goes on.
    symbol* const name = item->name;
    if (project_close_dataspec(x, item))
        return 0;
    dataspec* now = nullptr;
    return project_itemname_is_unique(x, name->name, &now) || now != item ? 0 : 2;
}

void project_do_reload(_project* x) {
    // File name and folder are copied now, because x is freed before they are needed for loading.
    const std::string filename = project_filename(x);
    const t_pathid folder = project_getprojectfolder(x);
    // Marked as unsaved so that project_save_now below has a reason to write the file again.
    if (!path_exists(folder, filename.c_str())) // somebody has moved or deleted it
        x->unsaved = 1;
    // Nothing has been taken apart yet at this point, so the project simply stays when it has no
    // folder, belongs to a device patcher, can't be saved or has a document that the user keeps
    // open.
    if (!folder || x->devicepatcher || project_save_now(x) ||
        project_iterate_specs(x, close_document, nullptr))
        return;
    std::vector<symbol*> others; // patchers that are none of its files
    patcher_inwindow([&](_jpatcher* each, void*) {
        if (patcher_project(each) == &x->header)
            others.push_back(each->patcherid);
        return false;
    });
    for (const auto& [lower, item] : x->parts->byname)
        if (project_playsitem(item)) {
            // The item lets go of its document before the project is freed, and the count of open
            // items goes down with it. Both must change together.
            object_detach_byptr(x, std::exchange(item->document, nullptr)); // or it closes
            --x->openitemcount;
        }
    object_free(x);
    _project* const again = project_load(filename.c_str(), folder);
    // If the project couldn't be loaded again, no patcher is looked up and all stay as they are.
    for (symbol* const id : others)
        if (_jpatcher* const each = again ? jpatcher_frompatcherid(id) : nullptr)
            jpatcher_setproject(each, again);
}

// --- The first one

_project* project_create_named(const char* name, short destination) {
    // Without a destination the default folder for projects is used, made first if necessary.
    if (!destination)
        destination = project_get_defaultpath(nullptr);
    t_pathid folder = 0, patchers = 0;
    // The steps run from left to right and stop at the first failure. Something that already has
    // this name in the destination is a refusal, so an existing folder isn't filled with a new
    // project.
    if (!is_plainname(name) || !destination || path_exists(destination, name) ||
        path_createfolder(destination, name, &folder) || !folder ||
        path_createfolder(folder, "patchers", &patchers) || !patchers)
        return nullptr;
    // For "Song" this makes "Song/patchers/Song.zubpat" and, in "Song", a project file of the same
    // name. The equal names are what project_load insists on.
    const std::string patcher = std::string(name) + ".zubpat",
                      file = std::string(name) + PROJECT_SUFFIX;
    if (!project_write_newpatcher(patcher.c_str(), patchers))
        return nullptr;
    _dictionary *const d = dictionary_new(), *const contents = dictionary_new(),
                       *const items = dictionary_new(), *const item = dictionary_new();
    dictionary_appendstring(d, "name"_sym, name);
    dictionary_appendlong(d, "version"_sym, 1);
    dictionary_appendlong(d, "readonly"_sym, 0);
    dictionary_appendstring(item, "kind"_sym, "patcher");
    dictionary_appendlong(item, "local"_sym, 1);
    dictionary_appendlong(item, "toplevel"_sym, 1);
    dictionary_appenddictionary(items, gensym(patcher.c_str()), item);
    dictionary_appenddictionary(contents, "patchers"_sym, items);
    dictionary_appenddictionary(d, "contents"_sym, contents);
    // The file must be on disk before project_load, which opens the project by file name and
    // folder.
    const long failed = dictionary_write(d, file.c_str(), folder);
    object_free(d);
    return failed ? nullptr : project_load(file.c_str(), folder);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
