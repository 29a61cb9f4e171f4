// What a patcher takes along: its objects report the files that they use. Each report adds a
// message to the collector, a buffer that is then evaluated with "#CX" bound to who gathers the
// files.
#include "kernel/object/symbol_literal.h"
#include "packages/packages.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/binbuf.h"
#include "zub/fileformat.h"
#include "zub/fileusage.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/retiredimages.h"
#include "zub/stringutil.h"

#include <string>

// Keeps the last part of the name only, since the path number beside it already tells the folder.
static symbol* last_name(const char* name) {
    char last[PATH_NAME_SIZE];
    path_lastname(name, last);
    return gensym(last);
}

// Returns the name to report and may change `path`. A path that is given stays, and the last part
// of the name is enough. With path 0 the file is searched for and `path` receives the folder where
// it was found, so callers must read `path` after this call, not before.
static symbol* fileusage_preparefilename(const char* name, short& path) {
    if (path)
        return last_name(name);
    char found[PATH_NAME_SIZE];
    // The search works on a copy, so `name` is still whole when nothing is found.
    strncpy_zero(found, name, sizeof(found));
    uint32_t type = 0;
    // A nonzero answer means not found. The file is then reported under the name as it came, with
    // path 0, instead of being dropped.
    if (locatefile_extended(found, &path, &type, nullptr, 0)) {
        path = 0;
        return gensym(name);
    }
    return gensym(found);
}

void fileusage_addfile(void* collector, long flags, const char* name, short path) {
    symbol* const file = fileusage_preparefilename(name, path);
    // Each letter of the format stands for one argument behind it, s for a symbol and l for an
    // integer, so the two have to be changed together.
    binbuf_vinsert((binbuf*)collector, "sslsl", "#CX"_sym, "addfile"_sym, (int)flags, file,
                   (int)path);
}

void fileusage_addfiletype(void* collector, long flags, const char* name, short path,
                           uint32_t type) {
    // `typesymbol` starts as ps_, so the message has a symbol even where the conversion sets none.
    symbol *const file = fileusage_preparefilename(name, path), *typesymbol = ps_;
    fileformat_filetypetosym(type, &typesymbol);
    binbuf_vinsert((binbuf*)collector, "sslsls", "#CX"_sym, "addfiletype"_sym, (int)flags, file,
                   (int)path, typesymbol);
}

void fileusage_addfilename(void* collector, long flags, const char* name) {
    binbuf_vinsert((binbuf*)collector, "ssls", "#CX"_sym, "addfilename"_sym, (int)flags,
                   gensym(name));
}

void fileusage_addpathname(void* collector, long flags, const char* pathname) {
    binbuf_vinsert((binbuf*)collector, "ssls", "#CX"_sym, "addpathname"_sym, (int)flags,
                   gensym(pathname));
}

void fileusage_addfolder(void* collector, short path, long flags) {
    // The path comes before the flags here, the other way round than in "addfile".
    binbuf_vinsert((binbuf*)collector, "ssll", "#CX"_sym, "addfolder"_sym, (int)path, (int)flags);
}

void fileusage_copyfolder(void* collector, const char* name, long flags) {
    binbuf_vinsert((binbuf*)collector, "sssl", "#CX"_sym, "copyfolder"_sym, gensym(name),
                   (int)flags);
}

void fileusage_makefolder(void* collector, const char* name) {
    binbuf_vinsert((binbuf*)collector, "sss", "#CX"_sym, "makefolder"_sym, gensym(name));
}

void fileusage_addpackage(void* collector, const char* name, _atomarray* subfolders) {
    if (!packages_getpackagepath(name)) {
        error("unable to locate package '%s', could not add to standalone", name);
        return;
    }
    // Joins the package and its subfolders with "_": "tools" with "media" and "help" gives
    // "tools_media_help". An array without members gives "tools", but null leaves the name out, so
    // the two cases stay apart.
    std::string folders = subfolders ? name : "";
    for (long i = 0; subfolders && i < subfolders->ac; ++i)
        folders += std::string("_") + atom_getsym(subfolders->av + i)->name;
    binbuf_vinsert((binbuf*)collector, "ssss", "#CX"_sym, "addpackage"_sym, gensym(name),
                   gensym(folders.c_str()));
}

// --- Calls of an older image interface, for plug-ins that still have them

static void retired(const char* name) {
    // The name has to be passed in, because __func__ would be "retired" in here and not the
    // function that was called.
    bug("%s: unsupported in this version", name);
}

long qtimage_open() {
    retired(__func__);
    return -1;
}
long qtimage_getrect() {
    retired(__func__);
    return -1;
}
void* qti_extra_new() {
    retired(__func__);
    return nullptr;
}
void qti_extra_free() {
    retired(__func__);
}
long qti_extra_matrix_get() {
    retired(__func__);
    return -1;
}
long qti_extra_matrix_set() {
    retired(__func__);
    return -1;
}
long qti_extra_pixelformat_get() {
    retired(__func__);
    return -1;
}
long qti_extra_pixelformat_set() {
    retired(__func__);
    return -1;
}
long qti_extra_rect_get() {
    retired(__func__);
    return -1;
}
long qti_extra_rect_set() {
    retired(__func__);
    return -1;
}
long qti_extra_scalemode_get() {
    retired(__func__);
    return -1;
}
long qti_extra_scalemode_set() {
    retired(__func__);
    return -1;
}
long qti_extra_time_get() {
    retired(__func__);
    return -1;
}
long qti_extra_time_set() {
    retired(__func__);
    return -1;
}
// This call and its setter answer 0, where the other retired calls with a number as result answer
// -1.
long qti_extra_flags_get() {
    retired(__func__);
    return 0;
}
long qti_extra_flags_set() {
    retired(__func__);
    return 0;
}
long handle2tempfile() {
    retired(__func__);
    return -1;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
