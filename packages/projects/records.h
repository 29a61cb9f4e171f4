// What the sources of projects share: the records, and small helpers.
#pragma once

#include "files/paths/filestamp.h"
#include "files/paths/listedfolder.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/owned.h"
#include "packages/project.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/filewatcher.h"
#include "zub/geometry.h"
#include "zub/hashtab.h"
#include "zub/linklist.h"
#include "zub/path.h"
#include "zub/qelem.h"

#include <ctime>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

struct foldernotice;

struct catref {
    symbol* name;
    _hashtab* includes; // kinds; null: all but those of the other categories
    _hashtab* excludes;
};

extern _linklist* project_catrefs; // in the order in which they are shown

// A folder with files of a project, watched once for all of them.
struct itemfolder {
    object header;
    _project* project;
    t_pathid path;
    filewatcher* watcher;
    timespec looked; // files that changed later are news
    long items;
};

struct dataspec {
    symbol* name;     // of the file, with its suffix
    const char* kind; // a symbol's text, which stays
    bool toplevel;    // opens with the project
    bool isexplicit;  // stands in the project file; else only others need it
    bool local;       // lies inside the project
    bool missing;
    bool localchanged; // found inside instead of outside, or the other way round
    bool consolidating;
    bool unlocked;        // until its document is open again, as the next one
    _rect windowplace;    // of its window
    bool marked;          // depends on what is selected
    _hashtab* dependents; // names of the items that need this one, or null
    object* document;     // while it is open
    itemfolder* folder;   // where its file was found, or null
    t_pathid found;       // where its file was when the item was made
    t_pathid path;        // where it has to be; 0: anywhere
    _dictionary* place;   // that folder as saved, which may be away for a while; or null
    int16_t category;     // the place of its category
    void* patcher;        // of an item without a file
    symbol* lowername;
};

struct searchpathentry {
    _project* project;
    symbol* pathname; // "<none>" for a placeholder
    t_pathid path;    // 0 while there is no such folder
    bool recursive;
    bool enabled;
    bool self; // the project's own folder
    bool includeincollective;
    symbol* label;
    _dictionary* properties; // as saved, while the folder is missing; or null

    // What goes into collectives does so with its subfolders, as the window shows.
    bool hassubfolders() const { return recursive || includeincollective; }
};

struct implicititem {
    catref* category;
    symbol* name;
};

// What a project keeps in C++.
struct projectparts {
    std::unordered_multimap<const symbol*, dataspec*> byname; // lower-case names
    std::unordered_map<t_pathid, itemfolder*> folders;
    std::vector<t_pathid> listedfolders; // in the file database, in the order of adding
    std::vector<symbol*> unread;         // patchers whose needs are still to be looked up
    // By patcher: what only patchers need. Made anew when it isn't known.
    std::unordered_map<const symbol*, std::vector<implicititem>> implicit;
    bool implicitknown = false;
    // Files that can't come, as another one has the name: those that patchers need, and those that
    // somebody has just added.
    std::set<std::string> namesakes, refused;
    // By their path names: files outside that come under free names, as others have theirs, and the
    // patchers that need them.
    std::map<std::string, symbol*> apart;
    std::set<std::string> words; // how patchers name files with their folders
    // By their paths on disk: patchers name these with their folders, and others have their names.
    std::set<std::string> placed;
    // Files outside that it has copies of, by their path names, and the names of those: with their
    // places below the project's folder, as "/other/day/index.html", when others have their names.
    std::map<std::string, std::string> copied;
    // Those that hold the same as a file of the project, until they count as copied, too.
    std::map<std::string, std::string> same;
    // Searched folders that hold no files yet, by their paths on disk: the index watches only those
    // that do. Null where the system grants no watch.
    std::unordered_map<std::string, foldernotice*> emptyfolders;
    struct clock* emptychanged = nullptr;
    // The project's file as it was read or written last.
    FileStamp stamp;
    Owned<_dictionary> written;
    Owned<_dictionary> givenup; // what the user didn't want to keep as it couldn't be written
    symbol* told = nullptr;     // the patcher whose window says that it can't be, and the text
    std::string warning;
};

enum { PROJECT_WINDOWMOVED = 2 };

struct _project {
    object header;
    symbol* name;
    t_pathid path;
    uint64_t creationdate, modificationdate; // local seconds since 1904
    _linklist* searchpaths;
    pathcache_fast* pathcache;
    void* projectview;   // the box with the tree
    _dictionary* items;  // by category: dictionaries from name to dataspec
    void* projectwindow; // its patcher
    char preferlocal;
    char autoorganize, autoorganizesaved;
    char hideprojectwindow;
    char showdependencies;
    char autolocalize;
    long openitemcount;
    filewatcher* folderwatchers[6];
    char noautoopen, quiet; // see the flags
    void* searchpatheditor;
    double viewrect[4];
    void *detailsbox, *dividerbox;
    char detailsvisible;
    symbol* selectioncache; // a name
    qelem *updateqelem, *saveqelem, *needsqelem;
    void* devicepatcher;
    t_pathid devicevol;
    long kdevtype;
    symbol* browsertext;
    char nodatabase;
    t_pathid pluginvol;
    char readonly;
    char freeing;
    long devpathtype;
    symbol* devpath;
    t_pathid devpathid;
    long sortmode;
    long windowflags;
    char viewmode;
    void* attachedwindow;
    char unreadable; // its file exists, but couldn't be read: it is never written over
    char busy;       // files are on the move: nothing is saved, and no watcher starts
    char unsaved;    // PROJECT_WINDOWMOVED: nobody has changed anything else
    char loading;    // what changes comes from its file
    char lingers;    // only until patchers close that are none of its files
    projectparts* parts;
};

// What "add", "modified" and "delete" bring.
struct itemrecord {
    const char* name;
    t_pathid path; // 0: not found
};
itemrecord project_dataspec_topath(_project* x, dataspec* item, char* name);

inline dataspec* item_at(_dictionary* items, symbol* name) {
    long value = 0;
    return items && name && dictionary_hasentry(items, name) &&
                   !dictionary_getlong(items, name, &value)
               ? (dataspec*)value
               : nullptr;
}

dataspec* only_toplevel(_project* x);                  // null when there are several, or none
symbol* lower_name(const char* name);                  // ASCII letters only
std::string conformed(const char* text);               // with composed letters
std::string conformed_at(_dictionary* d, symbol* key); // as conformed
symbol* kind_of_file(const char* name, t_pathid folder);
std::string full_pathname(t_pathid folder);  // empty when it is gone
std::string date_suffix(const char* format); // of year, month, day, hour, minute, second: now

// Work on behalf of a project: files are then looked for in it first.
class InProject {
public:
    explicit InProject(_project* x);
    ~InProject();
    InProject(const InProject&) = delete;
};

void project_categories_init();
void project_categories_free();
void project_free_open();

// --- Files that nobody may lose

// These never replace anything: where the name is taken, another one is found. They answer the name
// that it has now, empty when nothing was moved or copied.
std::string move_keeping(const diskfolder& from, const char* name, const diskfolder& to,
                         const char* newname = nullptr);
std::string copy_keeping(const diskfolder& from, const char* name, const diskfolder& to,
                         const char* newname = nullptr);
bool copy_over(const diskfolder& from, const char* name, const diskfolder& to,
               const char* newname = nullptr); // the old file goes, on purpose
// All that a folder holds; true when that worked.
bool merge_keeping(const diskfolder& from, const diskfolder& to);
bool same_content(const diskfolder& a, const char* name_a, const diskfolder& b, const char* name_b);
// Whether another folder has the same file once more. One file under two names is no copy.
bool is_copy(const diskfolder& folder, const char* name, const diskfolder& other);
bool remove_emptyfolder(const diskfolder& folder); // false when it holds anything at all
// Where a copy goes: into the folder of its category. A page gets one of its own in there when what
// it shows would meet other files of the same names, or, with `apart`, another page of its name.
t_pathid project_targetfor(_project* x, catref* category, const diskfolder& from, const char* name,
                           bool apart = false);
// In these letters, also a broken link.
bool exists_exactly(const diskfolder& folder, const char* name);
bool is_link(const diskfolder& folder, const char* name);
bool project_file_changed_since(t_pathid folder, const char* name, const timespec& since);

// --- Folders of projects on disk

// Folders in a project whose files stay in them.
class leftfolders {
public:
    explicit leftfolders(_project* x);
    bool has(const char* name, const listedfolder& folder) const;

private:
    std::vector<std::string> searched; // by themselves
};
bool project_setaside(const char* name); // a folder of files that were taken out of the project

// Files in a folder that would be lost elsewhere: to links that lead to them, to pages that show
// them, or among others of their names.
class linkedfiles {
public:
    explicit linkedfiles(const diskfolder& around) : around(around) {}
    bool has(const diskfolder& folder, const char* name);
    // Whether several folders in there have a file of this name.
    bool share(const std::string& name);

private:
    void look(); // not before somebody asks
    void add(const listedfolder& folder, bool counts);

    const diskfolder around;
    bool looked = false;
    std::set<std::string> targets;
    std::unordered_map<std::string, int> names;
};

// A folder and those below it that projects search, each once, as far as `visit` answers true.
void project_each_folder(const diskfolder& folder,
                         const std::function<bool(const listedfolder&)>& visit);
// Whether an entry of such a folder is a file that users see. Links to folders are folders.
bool project_isfile(const folderentry& entry, t_pathid folder);

extern const char* const CONSOLIDATING_FOLDER;
bool project_may_move(const char* name);
// Patchers that were opened without the project are saved where it has moved their files.
void project_follow_files(_project* x);
// Documents and the patchers that they show belong to the same files at their new places.
void project_follow_items(_project* x);
// Patchers that name the original in full get the project's copy from now on, whatever becomes of
// that.
void project_note_copy(_project* x, const std::string& original, const std::string& name);
// The copy in place of what was asked for with its folder. False: there is none.
bool project_find_copy(_project* x, const std::string& original, char* name, short* path);
// The same for a name that leads there from the folder in which the patcher was.
bool project_find_namedcopy(_project* x, const std::string& word, char* name, short* path);
// Whether some patcher names the original in a way that means no other one.
bool project_tells_apart(_project* x, const std::string& original);
// An original with other contents than its copy stands for itself again in the current project.
void project_filechosen(const char* pathname, long towrite);
// So do all that hold the same as their copies. The names of the other copies.
std::vector<std::string> project_return_copies(_project* x);
// In the project, or that of the patcher: the names of copies by those of their originals.
std::map<std::string, std::string> project_copies(void* projectorpatcher);
_dictionary* project_serialize_copies(_project* x); // or null
void project_deserialize_copies(_project* x, _dictionary* d);
// For others: with all that it needs, and without what was removed from it.
long project_pack(_project* x, const char* clonename, t_pathid folder, const char* archive);
_project* project_clone_forothers(_project* x, const char* name, t_pathid destination);
// Asks about edits that aren't on disk yet. False when the user cancels.
bool project_save_edits(_project* x);
// An item of its own, for a file where it lies. Null when it can't be one.
dataspec* project_add_item(_project* x, const char* name, t_pathid folder);
// Whether the names differ in their letters only and the item's own file is there, too: "A.txt" is
// another one than "a.txt".
bool project_item_istwin(const dataspec* item, const char* name);
// In a dialog, below the message: the console may be closed.
void project_tell(const char* message, const std::string& names);
// The program's own files in the folders of open projects join them soon, or now.
void project_take_savedfiles();
void project_watch_savedfiles(long open); // as long as there are open projects
void project_each_open(const std::function<void(_project*)>& visit);

// The folder of a device, which may be still to come; 0 when it can't be made. Once it has got its
// files, the project has to hear of it.
t_pathid project_makefolder(_project* x);
void project_folderfilled(_project* x);

// --- Items and entries

std::string project_filename(_project* x);
// As project_doresolvefile. The name becomes that on disk, which may differ in its letters.
long project_resolvefile(_project* x, char* name, short* path, long collectives);
t_pathid project_saved_place(_project* x, _dictionary* place); // 0: no such folder now
bool project_endquiet(_project* x); // as if it were read now; false when it isn't quiet
void project_remove_items(_project* x);
void project_rename_dataspec(_project* x, dataspec* item, const char* name);
// What its file is, which nobody knows of one that is missing.
void project_take_kind(_project* x, dataspec* item, t_pathid folder);
void project_unwatch_dataspec(_project* x, dataspec* item);
void project_moveitem_last(_dictionary* items, symbol* name);
void project_itfn_updatepathids(_project* x); // all items, and patchers that are open
void project_check_missing(_project* x);      // files may have come or gone
std::vector<searchpathentry*> project_searchpath_entries(_project* x);
void project_emptyfolder_changed(_project* x); // a while ago: files may have come into one
void project_searchpath_remove(_project* x, searchpathentry* entry);
void project_deserialize_searchpath_impl(_project* x, _dictionary* d);
bool project_write_newpatcher(const char* name, t_pathid folder);

// --- Documents

// Others only need it, and it lies elsewhere.
inline bool is_own(const dataspec* item) {
    return item->isexplicit || item->local;
}
void project_take_patcher(_project* x, void* patcher); // it was opened for the project
void project_patcher_left(_project* x);                // one that belonged to it
void project_take_opened(_project* x, dataspec* item); // its patcher, when that is open already
// As above, also one that others only need: its file is about to be copied into the project, and
// it follows like the patchers that use it.
void project_take_original(_project* x, dataspec* item);
// Somebody saved an item's document as another file. That becomes an item, too, or else (-1) the
// document leaves the project.
long project_document_saved(_project* x, void* document, const char* name, long folder);
// Whether its document is a patcher, which may be played: commands that move or read its file leave
// it open.
bool project_playsitem(const dataspec* item);
std::string project_playedfile(const dataspec* item); // by its path on disk
// Asks whether to save edits of such documents, for all or for one. False when the user cancels.
bool project_save_played(_project* x, const dataspec* only = nullptr);
// Closes its document, if one is open. False when it stays, as the user wants, or when the item
// went while the user was asked.
bool project_close_dataspec(_project* x, dataspec* item);
void project_release_document(_project* x, dataspec* item); // it stays open, with another file
void project_close_document(_project* x, dataspec* item);   // as the item goes
void project_document_closed(_project* x);                  // the last may end the project
void project_document_gone(_project* x, void* document);

// What patchers need: looked up soon, for one or for all (null).
bool project_isopen(const void* x); // by its address only: anything may be asked
void project_find_dependencies(_project* x, symbol* name);
void project_read_needs(_project* x, long milliseconds); // 0: all that is left
void project_ask_objects(_project* x); // loads all patchers: also files that no text names in full
void project_read_ownneeds(_project* x); // of a device: those of its patcher, as it is now
// Not what ships with the program, nor plug-ins that refuse to be taken along.
bool project_brings(symbol* file, t_pathid folder);
void project_forget_dependent(_project* x, symbol* name);
void project_add_needed(_project* x, const char* name, t_pathid folder, symbol* dependent);
void project_set_showdependencies(_project* x, long on);

// --- Life

void project_notify(_project* x, symbol* sendername, symbol* message, void* sender, void* data);
void project_filechanged(_project* x, const char* name, long path);
void project_free_later(_project* x); // unless something of it is open then
// Its settings are saved, or the user gives them up. False when it has to stay open, or has gone.
bool project_may_close(_project* x);
void* project_plugdevice(_project* x);
symbol* project_devicename(void* patcher);
long project_setfilewantsglobal(_project* x, symbol* name, long global);
long project_filewantsglobal(_project* x, symbol* name);
void project_savecoll(_project* x); // asks where
long project_build_collective(_project* x, const char* name, t_pathid folder,
                              std::string* problem = nullptr);

// --- The window

void project_view_update(_project* x); // soon
void project_view_updatenow(_project* x);
void project_take_viewrect(_project* x);
void project_placebeside(_project* x, void* patcher); // beside the project's window
void project_forget_window(_project* x);

// In packages/windows.
void project_vis(_project* x); // makes the window when there is none
void project_unvis(_project* x);
void project_resized(_project* x);
void project_show_searchpaths(_project* x);
void project_duplicate(_project* x); // asks for a name in the window

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
