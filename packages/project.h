// Projects: folders in which a piece grows. A project sorts its files by kind, and the patchers in
// it find them wherever they lie.
//
// A project lives in the folder that has its name and holds its file; the project of a device lives
// in the device's patcher. Folders are path identifiers: 0 is "none", never the default folder.
// Main thread.
#pragma once

#include "zub/base.h"

struct _dictionary;
struct _jpatcher;
struct _linklist;
struct _project;
struct catref;          // one of the six categories that files are sorted into
struct dataspec;        // a file of a project
struct searchpathentry; // a folder that a project searches

// Flags of a new project. A quiet one only finds files for its patchers: it sends no messages and
// sorts nothing before somebody opens it, too.
enum { PROJECT_NOAUTOOPEN = 1, PROJECT_NODATABASE = 2, PROJECT_QUIET = 4 };
constexpr const char* PROJECT_SUFFIX = ".zubproj";
constexpr short PROJECT_INPATCHER = 0x7fff; // in place of a folder: it has no file of its own

extern "C" {
void project_init();
void project_shutdown();

// --- Opening and ending

// A project that is open already comes to the front. Null when it can't be opened.
_project* project_load(const char* filename, short folder);
_project* project_new(symbol* name, short folder, long flags);
void project_free(_project* x);
long project_unload(_project* x); // out of the list of open projects
long projects_may_close();        // before all windows do; 0 when the user cancels
long project_initload(_project* x);
void project_do_reload(_project* x);
_project* project_unpack(const char* archive, short folder); // opens it; or null
// A copy in a folder of its own below `destination`, 0 for where projects go. Null when the name is
// taken or no plain name, or when the copy failed.
_project* project_clone(_project* x, const char* name, short destination);
// Asks for a name, then makes a project with an empty patcher and opens it. Or null.
_project* project_create();
_project* project_create_named(const char* name, short destination);

void* event_getproject(void** patcher); // of the current work; patcher may be null

// --- Devices

long project_is_device(_project* x);
long project_is_frozendevice(_project* x, void** collective);
_project* project_newfrompatcherdictionary(void* patcher, _dictionary* d);
_project* project_newfromdevicepatcher(const char* name, void* patcher);
void project_setowner(_project* x, void* patcher);
void project_embed_in_existing_patcher(_project* x, void* patcher);
void project_updateprojectpath(_project* x);
long project_do_exportkdev(_project* x);
long project_exportkdev_enable(_project* x);
long project_spec_hasfilepatcher(_project* x, dataspec* item);
void* project_spec_getfilepatcher(_project* x, dataspec* item); // the caller frees it
long project_freezedevice_and_ziptofile(_project* x, const char* innername, short folder,
                                        const char* archive);
// The device as a collective, in that handle.
long project_buildtohandle(_project* x, char** bytes);

// --- Folders

long project_has_path(_project* x);
short project_getprojectfolder(_project* x);
void project_getprojectfoldername(_project* x, char* name); // PATH_NAME_SIZE bytes
short project_get_defaultpath(_project* x);                 // made when missing
short project_setdefaultpath(short folder, long isdevice);
void project_setdefaultpotentialpath(char* pathname, long isdevice);
void project_getdefaultpotentialpath(char* pathname, long isdevice);
short project_getdefaultpotentialvol(long isdevice);
void project_clean_defaultpath(long isdevice);
void project_set_devpathtype(_project* x, long type);
void project_set_devpath(_project* x, const char* text, long rebuild);
short project_get_devpath(_project* x);
short project_getpathforcategory(_project* x, catref* category); // made when missing
long project_folderinproject(void* ignored, const char* name);
long project_path_contains_project(short folder);

// --- Categories

long project_getnumcategories(_project* x);
catref* project_getcategoryreference(_project* x, long index); // null past the end
long project_category_accepts_file(catref* category, symbol* kind);
catref* project_find_cat(symbol* kind); // the first that accepts it, or null
long project_find_catname(catref* category, const char* name);
long project_resolve_catname(void* ignored, const char* name, catref** category);
_dictionary* project_category_to_dict(_project* x, catref* category);
void project_setup_itemdict(_project* x);

// --- Items

dataspec* project_init_dataspec(void* ignored, const char* name, const char* kind, long isexplicit,
                                long local, long toplevel, short path);
dataspec* project_create_dataspec(_project* x, const char* name, const char* kind, long isexplicit,
                                  long local, long toplevel, short path);
dataspec* project_create_dataspec_forfile(_project* x, const char* name, short path,
                                          long isexplicit, long local, long toplevel,
                                          long fixedpath);
dataspec* project_create_dataspec_forjpatcher(_project* x, void* patcher);
long project_add_dataspec(_project* x, dataspec* item);
// Unless forced, its open document closes first, and the item stays when the user cancels that
// (-1).
long project_delete_dataspec(_project* x, dataspec* item, long force);
void project_free_dataspec(_project* x, dataspec* item);
// fn(project, item, category, data): 1 removes and frees the item, 2 stops the walk. It may remove
// others, too.
typedef long (*project_itemfunction)(_project* x, dataspec* item, catref* category, void* data);
long project_iterate_specs(_project* x, project_itemfunction fn, void* data);
dataspec* project_spec_from_cat_item_impl(_project* x, catref* category, const char* name,
                                          long caseinsensitive);
long project_itemname_is_unique(_project* x, const char* name, dataspec** item); // 0 with the item
long project_locate_dataspec(_project* x, dataspec* item, char* name, short* path, long* local);
void project_watch_dataspec(_project* x, dataspec* item);
void project_watch_dataspec_forfile(_project* x, dataspec* item, short path);
long project_open_dataspec(_project* x, dataspec* item);
long project_open_dataspec_vis(_project* x, dataspec* item, long show);
void* project_open_patcher(_project* x, const char* name, long show); // or null
void* project_open_ownfile(const char* name, short path); // in the project that has it; or null
long project_spec_ispatcher(dataspec* item);
long project_reorderitem(_project* x, _dictionary* items, symbol* name, long index);

long project_add_file(_project* x, const char* name, short folder, symbol* before, dataspec** item);
long project_addfolder(_project* x, short folder);
void project_add_existingfile(_project* x);
void project_do_add_newfile(_project* x, catref* category);

// --- The project file

_dictionary* project_serialize(_project* x); // the caller's; or null
long project_deserialize(_project* x, _dictionary* d);
_dictionary* project_serialize_contents(_project* x, long leavetoplevel);
long project_deserialize_contents(_project* x, _dictionary* contents);
_dictionary* project_serialize_searchpath(_project* x);
long project_deserialize_searchpath(_project* x, _dictionary* searchpath);
char* project_dictionary_getconformedstring(_dictionary* d, symbol* key); // free: sysmem_freeptr
void project_changed(_project* x);                                        // saves it soon
long project_save_now(_project* x); // 0 also when there is nothing to save
void project_openactions_read(_project* x);

// --- Search path and finding files

long project_searchpath_doadd(_project* x, const char* pathname, long recursive, long index,
                              long enabled, long includeincollective, symbol* label,
                              _dictionary* properties);
long project_searchpath_validate(void* ignored, const char* pathname, short* path, uint32_t* type);
void project_searchpath_addself(_project* x);
void project_searchpath_removeself(_project* x);
void project_searchpaths_free(_project* x);
void project_pathcache_rebuild(_project* x);
void project_pathcache_free(_project* x);
long project_doresolvefile(_project* x, const char* name, short* path, long collectives);
long project_docontainsfile(_project* x, char* name, short* path, const uint32_t* types,
                            short count, dataspec** item, long collectives);
long project_resolvefile_extended(_project* x, char* name, short* path, const uint32_t* types,
                                  short count);
// `local`: where the file is wanted (0: outside the project), then where it was found. Or null.
long project_locatefile_flags(_project* x, char* name, short* path, uint32_t* type,
                              const uint32_t* types, short count, long* local, long flags);
long project_object_locatefile(void* x, char* name, short* path, uint32_t* type,
                               const uint32_t* types, short count, long flags);
long project_locatefile_defaultsearchpath(char* name, short* path, uint32_t* type,
                                          const uint32_t* types, short count);
long project_path_resolvefile_recursive(const char* name, short folder, short* path);

// --- Order in the folder

long project_organize_setup(_project* x, long force);
long project_organize(_project* x, long force); // 1 when something moved
long project_consolidate(_project* x, long consolidate, long snapshot);
void project_filewatchers_start(_project* x);
void project_filewatchers_stop(_project* x);
void project_filewatchers_free(_project* x);

void projectview_initclass();
void projectsave_initclass();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
