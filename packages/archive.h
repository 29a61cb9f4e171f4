// Zip archives: packages, packed projects, and what collectives hold. Also as the class "zubzlib",
// which takes the same names as messages: "unzip", "getfilelist", "getfiledata", "zip", "zipext",
// "zubzip" and "unzubzip".
//
// Path names are whole ones, of any form. Results are 0 or an error code. Any thread, but the
// class.
#pragma once

#include "zub/path.h"

#include <functional>

extern "C" {
void zubzlib_initclass();

// Unpacks all into a folder, which is made when it is missing. Nothing is written outside of it:
// an archive that tries is refused whole. When this fails, part of it may be there, so unpack into
// an empty folder and move what you expect from there.
long archive_unzip(const char* archive, const char* folder);

// A new array of strings, or null: the names of all entries, those of folders ending in "/". Many
// archives have no entries for folders.
_atomarray* archive_getfilelist(const char* archive);

// One entry in new memory (sysmem_freeptr), with a zero byte behind it.
long archive_getfiledata(const char* archive, const char* entry, char** bytes, long* size);

// Packs a file or a folder, which stands on top of the archive itself. An older archive of that
// name stays until the new one is whole.
long archive_zip(const char* item, const char* archive);

// Unpacks a packed project beside the others in `folder`, under a name that is free there. Answers
// where its project file is: `pathname` holds PATH_NAME_SIZE bytes, `path` is the file's folder.
long archive_unzubzip(const char* archive, const char* folder, char* pathname, t_pathid* path);
}

// archive_zip that tells how far it is, from 0 to 1, and stops when the answer is false.
using PackingProgress = std::function<bool(double)>;
long archive_pack(const char* item, const char* archive, const PackingProgress& going);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
