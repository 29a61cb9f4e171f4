// Files that objects ask for by name.
#pragma once

#include "zub/attr.h"
#include "zub/eventcontext.h"
#include "zub/jpatcher.h"
#include "zub/notice.h"
#include "zub/obex.h"
#include "zub/outlet.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/stringutil.h"
#include "zub/symbol.h"
#include "zub/sysfile.h"
#include "zub/sysmem.h"
#include "zub/translation.h"

#include <stdbool.h>
#include <stdio.h>
#include <string.h>

#ifdef __cplusplus
extern "C" {
#endif

// The document that an object or a patcher lies in; null when it lies in none.
static inline void* objectfiles_document(void* x) {
    return x && jpatcher_is_patcher(x) ? jpatcher_get_toppatcher(x) : object_top_patcher(x);
}

// As locatefile_extended, where the project is that of the document, if there is one, and not that
// of another one which has sent it a message. Main thread.
short locatefile_fordocument(void* document, char* name, t_pathid* folder, uint32_t* type,
                             const uint32_t* types, short count);

// As locatefile_extended, but always where the patcher of `x` finds its files. Without it nobody
// knows whose project counts when the message came from a key or a menu. Main thread.
static inline short locatefile_forobject(void* x, char* name, t_pathid* folder, uint32_t* type,
                                         const uint32_t* types, short count) {
    eventcontext_watch(x);
    const short missing =
        locatefile_fordocument(objectfiles_document(x), name, folder, type, types, count);
    eventcontext_unwatch();
    return missing;
}

// Where the patchers of an open collective write, which itself stays as it is: a folder of its name
// in the user's, and of its own. 0: it can't be made, or there is none and `make` is 0. Main
// thread.
t_pathid collective_ownfolder(t_pathid volume, long make);

// Where the project of the document keeps the file that its patchers read by this name, which
// becomes that on disk, also in place of one outside that was collected. Not 0: it keeps none. Main
// thread.
short locatefile_inproject(void* document, char* name, t_pathid* folder);

// The same for a document without a file, whose first file gets along what that names of it. 0: it
// can't be made, or there is none and `make` is 0. Main thread.
t_pathid untitled_ownfolder(void* document, long make);

static inline bool objectfiles_inproject(void* x, const char* name, char* found, t_pathid* folder) {
    strncpy_zero(found, name, PATH_NAME_SIZE);
    eventcontext_watch(x);
    const short missing = locatefile_inproject(objectfiles_document(x), found, folder);
    eventcontext_unwatch();
    return !missing;
}

// Where `x`, an object or a patcher, writes a file of this name: over the one that its project has,
// or where a path name says, or else beside the file of its patcher, or in a
// folder of its own within the user's when that has none yet or comes out of a collective.
// locatefile_forobject finds it there. `found` has room for a path name. Main thread.
static inline void newfile_forobject(void* x, const char* name, char* found, t_pathid* folder) {
    char whole[PATH_NAME_SIZE];
    short relative;
    if (path_namehasseparators(name, NULL) && !path_nameisrelative(name, &relative) &&
        !path_frompotentialpathname(name, folder, found)) {
        t_pathid own = 0;
        if (objectfiles_inproject(x, name, whole, &own)) {
            strncpy_zero(found, whole, PATH_NAME_SIZE);
            *folder = own;
        }
        return;
    }
    void* top = objectfiles_document(x);
    t_pathid own = top ? (t_pathid)object_attr_getlong(top, gensym("vol")) : (t_pathid)0;
    if (own > 0) {
        own = collective_ownfolder(own, 1);
    } else if (top) {
        if (objectfiles_inproject(x, name, found, folder))
            return;
        if (!own)
            own = untitled_ownfolder(top, 1);
    }
    if (own >= 0) {
        t_pathid documents = top ? path_userdocfolder() : (t_pathid)0;
        if (!documents || path_createfolder(documents, path_userzubfoldername(), &own))
            own = path_getdefault();
    }
    if (strchr(name, '/') && !path_topathname(own, "", whole)) { // in a folder there
        strncat_zero(whole, "/", sizeof whole);
        strncat_zero(whole, name, sizeof whole);
        if (!path_frompotentialpathname(whole, folder, found))
            return;
    }
    *folder = own;
    strncpy_zero(found, name, PATH_NAME_SIZE);
}

// Where the user has chosen a place in a dialog, nothing was written. Not everybody sees the
// console.
static inline void objectfiles_tellunsaved(void* x, const char* name) {
    object_error_obtrusive(x, format_tr("%s can't be saved%s."), name, "");
}

// Tells texts apart, but not their line ends. Never 0.
static inline uint32_t objectfiles_sumoftext(const char* text, long length) {
    uint32_t sum = 2166136261;
    length -= length && !text[length - 1]; // files don't get that
    for (long i = 0; i < length; ++i)
        sum = (sum ^ (uint8_t)(text[i] == '\r' ? '\n' : text[i])) * 16777619;
    return sum ? sum : 1;
}

// Whether somebody has changed a file since: also after it was copied to another machine. 0 when
// there is none.
static inline uint32_t objectfiles_sum(const char* name, t_pathid folder) {
    sysmem_handle text = NULL;
    long size = 0;
    if (!path_exists(folder, name) || readtohandle(name, folder, &text, &size))
        return 0;
    const uint32_t sum = objectfiles_sumoftext(*text, size);
    sysmem_freehandle(text);
    return sum;
}

// The file stays as it is, and so does what the object holds.
static inline void objectfiles_tellnewer(void* x, const char* name) {
    object_error_obtrusive(x, "%s has changed since. \"read\" takes it, \"write\" replaces it.",
                           name);
}

// An object has just written it; whether one has, and nobody since. Main thread.
void objectfiles_waswritten(const char* name, t_pathid folder);
long objectfiles_isours(const char* name, t_pathid folder);

// A message can't wait for an answer to whether a newer file may go. So what that holds stays in
// one beside it, until the next time. False: it can't, and nothing may be written.
static inline bool objectfiles_keepnewer(void* x, const char* name, t_pathid folder) {
    char kept[PATH_NAME_SIZE];
    const char* suffix = strrchr(name, '.');
    long length = suffix ? suffix - name : (long)strlen(name);
    const char* mark = "replaced";
    for (int i = 0; i < 2; ++i) {
        snprintf(kept, sizeof kept, "%.*s (%s)%s", (int)length, name, mark, suffix ? suffix : "");
        if (!objectfiles_isours(name, folder) || !path_exists(folder, kept))
            break;
        mark = "replaced 2"; // the first one may be somebody's work, which no object wrote
    }
    if (path_copyfile(folder, name, folder, kept)) {
        object_error((object*)x, "%s wasn't written: others have changed it", name);
        return false;
    }
    object_post((object*)x, "%s: what others have changed there is kept in %s", name, kept);
    return true;
}

void* onecopy_fileload(const char* name, t_pathid id); // an open document again, or a new one

// The folder of a file of the interface, in the user's language if there is one. 0 or an error
// code.
long translation_getinterfacepath(const char* name, t_pathid* id);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
