// Files are named by a name and a path identifier, a number that stands for their folder.
//
// An identifier below 0 is a folder, which keeps its number as long as the program runs. Above 0 is
// the volume of an open collective. 0 is "none" as a result, but the default folder as an argument:
// there a name may also be a full path name. Never pass a failure on.
//
// Path names begin with a volume ("Root:/music/verse.zubpat"), with "/", or with the name of a
// known folder ("Desktop:/verse.zubpat"). Buffers hold PATH_NAME_SIZE bytes for path names, and
// FILE_NAME_SIZE for file names. A path of the operating system may hold characters that separate
// path names: convert it with path_toabsolutesystempath and path_fromabsolutesystempath.
//
// Results are 0, or an error code that is mostly -1, unless a comment says otherwise. Any thread
// for files, folders and names; the search path and finding files belong to the main thread.
#pragma once

#include "zub/sysfile.h"

#ifdef __cplusplus
extern "C" {
#endif

enum { PATH_NAME_SIZE = 2048, FILE_NAME_SIZE = 512 };

typedef int16_t t_pathid;
typedef struct _atomarray _atomarray;
typedef struct folderplace folderplace; // where a folder is; never freed
typedef struct pathobject pathobject;   // a folder
typedef struct fileref fileref;
typedef struct folderstate folderstate;

// A file or folder on disk: plain data. It stays valid when the folder moves.
typedef struct fsref {
    folderplace* folder;
    symbol* name; // as it stands on disk; null for the folder itself
} fsref;

enum { FILEINFO_ALIAS = 1, FILEINFO_FOLDER = 2, FILEINFO_PACKAGE = 4 };

typedef struct fileinfo {
    uint32_t type; // four characters, the first one on top: 'TEXT'
    uint32_t creator;
    uint32_t flags;
} fileinfo;

// --- Identifiers

// Bits of what this edition of the program manages.
enum {
    EDITION_PRODUCT_FOLDERS = 1, // makes the user's product folders, saves search-path slots
    EDITION_SEARCH_APPLICATION = 2,
    EDITION_SUPPORT_FOLDER = 4,
    EDITION_HOST = 8, // runs inside another program's bundle
    EDITION_PLUGIN_HOST = 0x10,
};
extern uint32_t g_zub_target_flags;

void path_init(void); // once, early at start-up
long path_allocate_internal(long size, long lock);
pathobject* path_indexlookup(t_pathid id); // null when there is no such folder

t_pathid path_getapppath(void);
t_pathid path_getsupportpath(void);
long path_getname(t_pathid id, char* name, t_pathid* parent);
long path_getpath(t_pathid id, const char* name, t_pathid* folder);
long path_getpath_pack(t_pathid id, const char* name, t_pathid* folder, long ignored);
// `folder` may be null.
long path_createfolder(t_pathid id, const char* name, t_pathid* folder);
long path_createnewfolder(t_pathid id, const char* name, t_pathid* folder); // empties an old one
long path_docreatefolder(t_pathid id, const char* name, t_pathid* folder, long empty);
long path_exists(t_pathid id, const char* name); // 1 or 0
long path_getmoddate(t_pathid id, uint64_t* seconds);
t_pathid path_fromfsref(const fsref* ref);
long path_tofsref(t_pathid id, const char* name, fsref* ref);
long path_inpath(t_pathid id, t_pathid ancestor); // 1 when it is that folder or lies below it
long path_collpathnamefrompath(t_pathid volume, t_pathid* id, char* name);
long path_fileisresource(const char* name, t_pathid id);

// --- Reading folders

// Entries come in the order of their names, without regard to case. Null when there is no folder.
enum { OPENFOLDER_PACKAGES_AS_FOLDERS = 1, OPENFOLDER_KEEP_ALIASES = 4 };
folderstate* path_openfolder(t_pathid id);
folderstate* path_openfolder_flags(t_pathid id, long flags);
enum { NEXTFILE_PACKAGES_AS_FOLDERS = 1, NEXTFILE_LOOK_INSIDE = 2 };
long path_foldernextfile(folderstate* state, uint32_t* type, char* name, long flags); // 0: the end
long path_foldernextfileref(folderstate* state, fileref** ref);                       // 0: the end
void path_closefolder(folderstate* state);
long path_namesfolder(t_pathid id, const char* name, long packages); // 1 or 0
long path_folder_is_essentially_empty(t_pathid id);                  // 1 or 0

// --- Path names

enum {
    PATH_STYLE_SLASH = 1,
    PATH_STYLE_COLON = 2,
    PATH_STYLE_NATIVE = 3,
    PATH_STYLE_BACKSLASH = 4
};
enum {
    PATH_TYPE_IGNORE = 0, // only the separators change
    PATH_TYPE_ABSOLUTE = 1,
    PATH_TYPE_RELATIVE = 2, // to the application's folder
    PATH_TYPE_BOOT = 3,     // begins with a separator
    PATH_TYPE_VX9 = 4,
    PATH_TYPE_PATH = 5, // as PATH_TYPE_BOOT
    PATH_TYPE_DESKTOP = 6,
    PATH_TYPE_TILDE = 7,
    PATH_TYPE_TEMPFOLDER = 8,
    PATH_TYPE_USERZUB = 9,
    PATH_TYPE_DATABASE = 10,
    PATH_TYPE_PLUGIN = 11,
};
// -1 and an empty text for a name that has no such form.
long path_nameconform(const char* source, char* destination, long style, long type);

long path_topotentialname(t_pathid id, const char* name, char* pathname, long mustexist);
long path_topathname(t_pathid id, const char* name, char* pathname);
// A folder gives its own identifier and an empty name.
long path_frompathname(const char* pathname, t_pathid* id, char* name);
long path_frompotentialpathname(const char* pathname, t_pathid* id, char* name);
// A whole name under which the same is found after a folder on its way was renamed, while the
// program ran. Others stay as they are.
symbol* path_followed(symbol* pathname);
// UTF-16 texts; free a new one with sysmem_freeptr.
long path_topotentialunicodename(t_pathid id, const char* name, uint16_t** text, long* length);
long path_fromunicodepathname(const uint16_t* text, t_pathid* id, char* name, long mustexist);
long path_toabsolutesystempath(t_pathid id, const char* name, char* systempath);
long path_fromabsolutesystempath(const char* systempath, char* pathname);
long FSRefMakePathFormC(const fsref* ref, char* systempath, long size);
long pathname_fromfsref(t_pathid* id, char* name, const fsref* ref); // framework only

long path_getstyle(const char* name);     // -1 for a name without separators
char path_getseparator(const char* name); // 0 for none
void path_finalseparator(char* name, long style);
long path_namehasseparators(const char* name, short* flag);
long path_nameisrelative(const char* name, short* kind);
void path_namefrompathname(const char* pathname, char* name);
void path_splitnames(const char* pathname, char* folder, char* name);
void path_lastname(const char* pathname, char* name);
void path_concat(char* pathname, const char* folder, const char* name, char separator);
void path_normalize(char* pathname, char separator);
long path_tourl(const char* pathname, char* url);
void path_sanitizeplugname(const char* name, char* sanitized);
void path_desanitizeplugname(const char* name, char* plain);

// --- Known folders: an identifier, or 0 when there is none

const char* path_userzubfoldername(void);
t_pathid path_userdocfolder(void);
t_pathid path_userzubfolder(void);
t_pathid path_dozubfolder(t_pathid parent, long mustexist);
t_pathid path_userzubfolder_zub7(long mustexist);
long path_userzubfolder_zub7_haspackages(void); // 1 or 0
t_pathid path_systemzubfolder(void);
t_pathid path_appsupport_vx9folder(void);
t_pathid path_appsupport_zubfolder(void);
t_pathid path_examplesfolder(void);
t_pathid path_tempfolder(void);
t_pathid path_userfolder(void);
t_pathid path_desktopfolder(void);
t_pathid path_resourcespath(void);
long path_isapplicationfolder(t_pathid id); // these give 1 or 0
long path_isknownlocation(t_pathid id);
long path_inprojectfolder(t_pathid id);
long path_inprojectfolder_test(t_pathid id);
void path_copyexamples(void);
long path_qdv_apppath(pathobject* folder);
long path_qdv_getapppath(char* pathname);
long path_qdv_appl_iszub(const char* pathname); // 1 or 0
long path_getpluginlibpath(t_pathid* id);

// --- Files. Dates are seconds since 1904-01-01 00:00 UTC.

long path_opensysfile(const char* name, t_pathid id, sysfile** file, long permission);
// An existing file keeps its content: whoever writes cuts the file behind the new text.
long path_createsysfile(const char* name, t_pathid id, uint32_t type, sysfile** file);
// Only collectives have resources: the first fails for other folders, the two after it always.
long path_openressysfile(const char* name, t_pathid id, sysfile** file, long permission);
long path_createressysfile(const char* name, t_pathid id, uint32_t type, sysfile** file);
long path_openresfile(const char* name, t_pathid id, short* reference, long permission);
long path_infoforopensysfile(sysfile** file, char* name, t_pathid* id);

long path_deletefile(const char* name, t_pathid id);
long path_renamefile(const char* name, t_pathid id, const char* newname);
long path_copyfile(t_pathid fromid, const char* name, t_pathid toid, const char* newname);
long path_movefile(t_pathid fromid, const char* name, t_pathid toid, const char* newname);
long path_getfilemoddate(const char* name, t_pathid id, uint64_t* seconds);
long path_setfilemoddate(const char* name, t_pathid id, uint64_t seconds);
long path_getfilecreationdate(const char* name, t_pathid id, uint64_t* seconds);
long path_getfilesize(const char* name, t_pathid id, uint64_t* size);
// Any of the results may be null.
long path_getfiledatesandsize(const char* name, t_pathid id, uint64_t* created, uint64_t* modified,
                              uint64_t* accessed, uint64_t* size);
long path_setfileinfo(const char* name, t_pathid id, const fileinfo* info);
void path_setexistingfile(const char* name, t_pathid id); // the next new file takes its dates
// The target keeps its old content when this fails.
long path_overwritefile(const char* source, t_pathid id, const char* target, uint32_t type);
void path_setpermanent(void); // does nothing

// `newid` may be null.
long path_copyfolder(t_pathid fromid, t_pathid toid, const char* name, long subfolders,
                     t_pathid* newid);
long path_mergefolder(t_pathid fromid, t_pathid toid, const char* name, long subfolders,
                      t_pathid* newid);
long path_do_copyfolder(t_pathid fromid, t_pathid toid, const char* name, long subfolders,
                        t_pathid* newid, long merge, _atomarray* excludes);
long path_deletefolder(t_pathid id, const char* name); // 1 when there is none

long path_tempfilename(const char* suffix, char* name, t_pathid* id);
long path_copytotempfile(const char* name, t_pathid id, t_pathid* tempid, char* tempname);
void path_deletetempfiles(void);

// --- The search path

typedef struct pathlink {
    t_pathid id;
    t_pathid root;
    int16_t temp;
    struct pathlink* next;
    t_pathid parent;
    int16_t subfolders;
} pathlink;

void path_build(pathlink** list, t_pathid id, long subfolders);
long pathlink_append(pathlink** list, pathlink* node, pathlink** existing); // 1 when it is new
void path_removefromlist(pathlink** list, t_pathid root);
void path_remove(pathlink** list, t_pathid id, long children);
void path_settemp(pathlink** list, t_pathid id, long children, long mark);
long path_addsearchpath(t_pathid id, t_pathid parent); // framework only
void path_addnamed(long type, const char* pathname, long subfolders, long ignored);
void path_removenamed(long ignored, const char* pathname);
void path_removepath(t_pathid id);
void path_addpath(t_pathid id, long subfolders, long slot);
long path_getnext(pathlink* list, t_pathid* id); // -1 at the end
long path_listcount(pathlink* list);             // framework only
void path_printlist(pathlink* list);
sysmem_handle path_tobuffer(pathlink* list);
void path_printnamed(const char* name);
long path_folder_filtered_by_name(const char* name); // 1 or 0
long path_folder_filtered(t_pathid id);              // 1 or 0
void path_addtoskiplist(const char* name);
long path_checkskiplist(const char* name); // 1 or 0

void path_setdefault(t_pathid id, long subfolders);
void path_restoredefault(t_pathid id);
t_pathid path_getdefault(void);

void path_setprefstring(long type, long slot, const char* pathname, long flags, const char* label,
                        long save);
long path_getprefstring(long type, long slot, symbol** pathname);
void path_getpreflabel(long type, long slot, symbol** label);
void path_getprefflags(long type, long slot, long* flags);
long path_getprefsize(long type);
void path_saveprefpaths(void);
void path_initprefs(void);

// --- Finding files. `name` holds PATH_NAME_SIZE bytes and may change; no types accept any file.

enum {
    LOCATE_NO_COLLECTIVES = 1,
    LOCATE_NO_PROJECT = 2,
    LOCATE_NO_DEFAULT = 8,
};
extern char g_collective_exclusive; // only collectives and a standalone's resources are searched
// Also looks through every folder of the search path for what its index doesn't know.
extern char g_zub_use_slow_but_complete_searching;

short locatefile_extended(char* name, t_pathid* id, uint32_t* type, const uint32_t* types,
                          short count);
short locatefile_extended_flags(char* name, t_pathid* id, uint32_t* type, const uint32_t* types,
                                short count, long flags);
short locatefile_extended_flags_internal(char* name, t_pathid* id, uint32_t* type,
                                         const uint32_t* types, short count, long flags);
void locatefile_conformname(char* name);
short locatefile(char* name, t_pathid* id, short* binary);
short locateanyfile(const char* name, char* found, t_pathid* id);
short locatefiletype(char* name, t_pathid* id, uint32_t type, uint32_t creator);
short locatefile_pathlist(pathlink* list, char* name, t_pathid* id, uint32_t* type,
                          const uint32_t* types, short count); // framework only
short locatefilelist(char* name, t_pathid* id, uint32_t* type, const uint32_t* types, short count);
long path_findfile(char* name, t_pathid id, t_pathid* resolved, uint32_t* type,
                   const uint32_t* types, uint32_t creator, short count, long follow);
long path_searchfilelist(pathlink* list, char* name, t_pathid* id, uint32_t* type,
                         const uint32_t* types, uint32_t creator, short count, long follow);
long path_searchpathname(char* name, t_pathid* id, uint32_t* type, const uint32_t* types,
                         uint32_t creator, short count);
long path_resolvefile(char* name, t_pathid id, t_pathid* resolved);
long path_resolvefile_pack(char* name, t_pathid id, t_pathid* resolved, long packages);
long path_extendedfileinfo(const char* name, t_pathid id, fileinfo* info, const uint32_t* types,
                           short count, long sniff);
long path_fileinfo(const char* name, t_pathid id, fileinfo* info);
long path_getzubfiletype(const char* name, t_pathid id, uint32_t* type);
long getfiletype(const char* name, t_pathid id, uint32_t* type);
long nameinpath(const char* name, t_pathid* id);
long path_nameinpath(const char* name, t_pathid root, t_pathid* id);
long path_sysnameinpath(const char* name, t_pathid* id);
long path_absolutepath(symbol** pathname, symbol* name, const uint32_t* types, short count);
t_pathid updatepath_pathhaschanged(const char* name, t_pathid oldid);
long path_getsearchpath_forcontext(long* count, t_pathid** ids); // returns the count

// --- The index of all files along the search path

typedef struct pathcache_fast pathcache_fast;
typedef struct folder_entry folder_entry;
typedef struct file_entry file_entry;

pathcache_fast* pathcache_fast_new(long size);
void pathcache_fast_setfolderchangedcallback(pathcache_fast* cache, method changed, void* data);
long pathcache_fast_addfolder(pathcache_fast* cache, t_pathid id);
file_entry* pathcache_fast_addfileinfolder(pathcache_fast* cache, folder_entry* folder,
                                           const char* name, t_pathid id, uint32_t type,
                                           fileref* ref);
long pathcache_fast_addfile(pathcache_fast* cache, const char* name, t_pathid id, uint32_t type);
void pathcache_fast_removefolder(pathcache_fast* cache, t_pathid id);
long pathcache_fast_removefileinfolder(pathcache_fast* cache, const char* name, t_pathid id);
long pathcache_fast_removefile(pathcache_fast* cache, const char* name);
long pathcache_fast_locatefile(pathcache_fast* cache, char* name, t_pathid* id, uint32_t* type,
                               const uint32_t* types, short count);
long pathcache_fast_locate_entry(pathcache_fast* cache, char* name, t_pathid* id, uint32_t* type,
                                 const uint32_t* types, short count, file_entry** entry);
long pathcache_fast_containsfolder(pathcache_fast* cache, t_pathid id); // 1 or 0
void pathcache_fast_dump(pathcache_fast* cache);

void path_buildcache(void);
pathcache_fast* path_getcache(void);
long path_insearchpath(t_pathid id); // 1 or 0
void path_dumppathcache(void);
long path_addfile(const char* pathname);
long path_doaddfile(const char* pathname, long user);
long path_removefile(const char* pathname);
long path_doremovefile(const char* pathname, long user);
long path_addfiles(_atomarray* pathnames); // the number of files added
long path_removefiles(_atomarray* pathnames);
long path_addfolders(_atomarray* pathnames); // the number of folders added

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
