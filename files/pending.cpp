// Neutral answers of the file services that are still to come: nothing is found, nothing is loaded.
// Whoever builds one deletes its row.
#include "files/extras.h"
#include "files/fileref.h"
#include "files/preferencefolder.h"
#include "files/searchpath.h"
#include "kernel/upcalls.h"
#include "zub/class.h"
#include "zub/loader.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/symbol.h"

#include <cstdio>

#define WEAK __attribute__((weak))

extern "C" {
// The search path.
WEAK pathlink* s_pathlist_search = nullptr;
WEAK pathlink* s_pathlist_startup = nullptr;
WEAK pathlink* s_pathlist_help = nullptr;
WEAK pathlink* s_pathlist_default = nullptr;
WEAK void path_getplugpaths() {
}
WEAK void path_buildresources() {
}
WEAK void path_getapppaths() {
}
WEAK void path_build(pathlink**, t_pathid, long) {
}
WEAK void path_addpath(t_pathid, long, long) {
}
WEAK void path_removepath(t_pathid) {
}
WEAK void path_setdefault(t_pathid, long) {
}
WEAK void path_restoredefault(t_pathid) {
}
WEAK t_pathid path_getdefault() {
    return 0;
}

// Finding files, and their types.
WEAK short locatefile_extended_flags(char*, short*, uint32_t*, const uint32_t*, short, long) {
    return -1;
}
WEAK long path_getsearchpath_forcontext(long* count, t_pathid** ids) {
    *ids = nullptr;
    return *count = 0;
}
WEAK long path_sysnameinpath(const char*, t_pathid*) {
    return -1;
}
WEAK long nameinpath(const char*, t_pathid*) {
    return -1;
}
WEAK long fileformat_filetype(const char*, t_pathid, uint32_t*, const uint32_t*, short, long) {
    return 0;
}
WEAK long fileformat_filetype_foldertest(const char*, t_pathid, uint32_t*, const uint32_t*, short,
                                         long, long) {
    return 0;
}
WEAK uint32_t fileformat_suffixtotype(const char*) {
    return 0;
}

// Loading.
WEAK void* primload(const char*, t_pathid) {
    return nullptr;
}
WEAK long loader_setdisablesetoldreadatom(long) {
    return 0;
}
WEAK long textpreferences_default(const char*, long) {
    return -1;
}
WEAK void* onecopy_fileload(const char*, t_pathid) {
    return nullptr;
}
WEAK long nametab_filename(char* filename, symbol* name) {
    snprintf(filename, 512, "%s", name->name);
    return 0;
}
WEAK long nametab_objectname(const char* filename, symbol** name) {
    *name = gensym(filename);
    return 0;
}
WEAK void typelist_make(uint32_t*, long, short* count) {
    *count = 0;
}
WEAK short locatefile_extended(char*, short*, uint32_t*, const uint32_t*, short) {
    return -1;
}
WEAK void fileformat_stripsuffix(char*, const uint32_t*, short) {
}
WEAK long external_load(const char*, short, symbol*) {
    return -1;
}
WEAK void obfile_init() {
}
WEAK void nametab_makealiases(symbol*) {
}
WEAK void nametab_add(symbol*, symbol*, symbol*, symbol*) {
}
WEAK long nametab_helpname(char* helpname, symbol*) {
    return *helpname = 0;
}
WEAK long nametab_objectcount(const char*) {
    return 1;
}
WEAK void loader_startrecursecheck() {
}
WEAK long dropload(const char*, short) {
    return 0;
}
// Without files: an object of a class that is there.
WEAK void* newload(symbol* name, long count, atom* atoms) {
    if (zubclass* const c = class_getifloaded_casefree(gensym("box"), name))
        return object_new_typed(gensym("box"), c->name, count, atoms);
    object_error(gensym("#B")->thing, "%s: %s", name->name, g_upcalls.str_tr("No such object"));
    return nullptr;
}
WEAK void* fileload(const char*, short) {
    return nullptr;
}
WEAK void* nameload_unique(const char*, long, atom*, long, long) {
    return nullptr;
}
}
