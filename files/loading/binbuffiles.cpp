// How message buffers are read from files and written to them.
#include "files/loading/oldbinary.h"
#include "files/paths/replacetext.h"
#include "files/types/filetype.h"
#include "kernel/text/binbuf.h"
#include "system/diskfile.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/sysfile.h"
#include "zub/sysmem.h"

#include <algorithm>

// Every old binary file tells its form in its fourth byte, and this one can't be read any more. The
// file is read whole all the same, so that a damaged one is reported as such.
static long binbuf_oldread(const char* name, toolfile* file) {
    const long length = toolfile_length(file);
    // At least one byte, so that an empty file doesn't ask for a handle of size 0.
    if (sysmem_handle bytes = sysmem_newhandle(std::max(length, 1L))) {
        const bool whole = toolfile_fread(file, *bytes, length) == length;
        sysmem_freehandle(bytes);
        error(whole ? "%s: can't read old format files" : "%s: error reading file", name);
    } else {
        error("%s: can't load, out of memory", name);
    }
    freeobject(file);
    return 1;
}

// Answers 0 on success, -1 for a bad magic number and 1 for other failures. Until
// bf_openfromtoolfile succeeds the file has to be freed here; afterwards bf_closeread ends the
// reading.
static long read_binary(binbuf* x, const char* name, short path) {
    long newform;
    toolfile* file = bf_chktype(name, path, &newform);
    if (!file)
        return 1;
    if (!newform)
        return binbuf_oldread(name, file);
    if (bf_openfromtoolfile(file, 1)) {
        freeobject(file);
        error("%s: bad magic number", name);
        return -1;
    }
    // Cleared first, because an error left from an earlier run would end the loop before its first
    // atom.
    s_binbuf_error = 0;
    sysmem_resizehandle(x->storage, 4096);
    for (atom next; !s_binbuf_error && !bf_getatom(&next);)
        binbuf_insq(x, 1, &next, 1, 1);
    bf_closeread();
    if (!s_binbuf_error)
        return 0;
    // Callers get either all atoms or none, never the part before the error.
    binbuf_clear(x);
    return 1;
}

// The old contents are gone even if loading fails. The text form answers 0 or -1, the binary one
// what read_binary says.
long binbuf_read(binbuf* x, const char* name, short path, long binary) {
    binbuf_clear(x);
    if (binary)
        return read_binary(x, name, path);

    sysfile* file = nullptr;
    long code = path_opensysfile(name, path, &file, 1);
    sysmem_handle text = nullptr;
    if (!code) {
        code = sysfile_readtohandle(file, &text);
        // Closed whether or not reading worked; code is looked at afterwards.
        sysfile_close(file);
    }
    if (code) {
        error("%s: can't load, error %d", name, int(code));
        return -1;
    }
    const long result = binbuf_text(x, text, sysmem_handlesize(text));
    sysmem_freehandle(text);
    if (result)
        error("%s: can't load, out of memory", name);
    return result ? -1 : 0;
}

static long write_binary(binbuf* x, const char* name, short path) {
    if (bf_opentowrite(name, path, 1)) // which says why
        return 1;
    // binbuf_getatom moves both positions along, so they must start at 0 and be left alone between
    // calls.
    long type_position = 0, value_position = 0;
    for (atom next; !binbuf_getatom(x, &type_position, &value_position, &next);)
        bf_putatom(&next);
    // The results of the single atoms aren't looked at; success is judged here, once for the whole
    // file.
    if (!bf_closewrite())
        return 0;
    error("%s: error %d writing file", name, g_zub_file_error);
    return 1;
}

long binbuf_writefiletype(binbuf* x, const char* name, short path, long binary) {
    if (binary)
        return write_binary(x, name, path);

    // The text is complete before the disk is touched, so running out of memory leaves an existing
    // file as it was.
    sysmem_handle text = sysmem_newhandle(1);
    long size = 0;
    // Cut to its exact size, because replace_textfile is given no length and has only the handle
    // to go by.
    if (!text || binbuf_totext(x, text, &size) || sysmem_resizehandle(text, size)) {
        if (text)
            sysmem_freehandle(text);
        error("%s: out of memory before writing file", name);
        return 1;
    }
    constexpr uint32_t type = filetype("TEXT");
    constexpr long native_linebreaks = 1;
    bool created;
    const long code = replace_textfile(name, path, type, text, native_linebreaks, &created);
    sysmem_freehandle(text);
    if (!code)
        return 0;
    // A failure after the file was created is reported as error 1, any other with its own code.
    error("%s: error %d creating file%s", name, created ? 1 : int(code), disk_reason(code));
    return 1;
}

long binbuf_write(binbuf* x, const char* name, short path, long binary) {
    return binbuf_writefiletype(x, name, path, binary);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
