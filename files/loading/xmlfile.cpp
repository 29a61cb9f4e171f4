/*
 * Adds reading and writing of files to the xmltree_document class. Both messages take a file name
 * as their first argument or else ask with a dialog, then pass name and folder to a helper.
 * Reading fetches the whole file, empties the tree and parses the text into it; writing turns the
 * tree into text and replaces the file's content.
 */
#include "files/loading/xmlfile.h"

#include "files/paths/pathfiles.h"
#include "files/types/filetype.h"
#include "kernel/codecs/xmltext.h"
#include "kernel/object/symbol_literal.h"
#include "system/diskfile.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/eventcontext.h"
#include "zub/filedialog.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/stringutil.h"
#include "zub/sysfile.h"
#include "zub/sysmem.h"

#include <string>

static constexpr uint32_t type_text = filetype("TEXT");

// Makes the document when there is none yet.
static long xmltree_document_readfile(const char* name, short path, xmltree_document** result) {
    sysfile* file = nullptr;
    if (path_opensysfile(name, path, &file, SYSFILE_READ))
        return KERR_GENERIC;
    if (!*result)
        *result = (xmltree_document*)object_new(common_sym(nobox), gensym("xmltree_document"));
    sysmem_handle text = nullptr;
    // When no document could be made, this counts as a failed read, so that the file is still
    // closed before the error return.
    const long unread = *result ? sysfile_readtohandle(file, &text) : (long)KERR_GENERIC;
    sysfile_close(file);
    if (unread || !text) {
        error("xmltree_document: could not allocate buffer for reading file");
        return KERR_GENERIC;
    }
    xmltree_document* const x = *result;
    x->filename = gensym(name);
    x->path = path;
    char pathname[PATH_NAME_SIZE];
    // Without a full path the parser is given the bare name.
    if (path_topathname(path, name, pathname))
        strncpy_zero(pathname, name, sizeof pathname);
    // The old tree goes only once the new text is in memory: a file that can't be opened or read
    // leaves the document as it was. A parse that fails comes after this, when the old children
    // are gone.
    xmltree_node_removeallchildren(&x->node);
    const long code = xmltree_document_parse(x, *text, (long)sysmem_handlesize(text), pathname);
    sysmem_freehandle(text);
    return code;
}

long xmltree_document_read(xmltree_document* x, symbol*, long argc, atom* argv) {
    if (!x)
        return KERR_GENERIC;
    char name[PATH_NAME_SIZE] = "";
    t_pathid path = 0;
    uint32_t type = 0;
    if (argc > 0 && argv[0].type == ATYPE_SYM) {
        strncpy_zero(name, argv[0].value.as_sym->name, sizeof name);
        if (locatefile_extended(name, &path, &type, nullptr, 0))
            return KERR_GENERIC;
    } else {
        eventcontext_watch(x);
        const short cancelled = open_dialog(name, &path, &type, nullptr, 0);
        // Unwatch stands first in the test so that it also runs after a cancelled dialog and ends
        // the watch begun above. When it gives 0, x isn't touched again.
        if (!eventcontext_unwatch() || cancelled)
            return KERR_GENERIC;
    }
    return xmltree_document_readfile(name, path, &x);
}

static long xmltree_document_writefile(xmltree_document* x, const char* name, short path) {
    const std::string text = xmltree_document_text(x);
    // Set once the callback runs. It tells a write that failed from a file that never opened, and
    // so picks the message below.
    bool created = false;
    const long code = path_replacecontent(name, path, type_text, [&](int file) -> long {
        created = true;
        size_t done = 0;
        return disk_write(file, text.data(), text.size(), 0, &done);
    });
    if (code) {
        if (created)
            error("xmltree_document_write: could not write file %s%s", name, disk_reason(code));
        else
            error("xmltree_document_write: could not open file %s", name);
        return KERR_GENERIC;
    }
    // Changed only after a successful write, so a failed one leaves the document with its former
    // file.
    x->filename = gensym(name);
    x->path = path;
    return 0;
}

long xmltree_document_write(xmltree_document* x, symbol*, long argc, atom* argv) {
    if (!x)
        return KERR_GENERIC;
    char name[PATH_NAME_SIZE] = "untitled.xml";
    t_pathid path = 0;
    if (argc > 0 && argv[0].type == ATYPE_SYM) {
        strncpy_zero(name, argv[0].value.as_sym->name, sizeof name);
    } else {
        uint32_t type = type_text;
        eventcontext_watch(x);
        const short cancelled = saveasdialog_extended(name, &path, &type, &type, 1);
        // A cancelled save counts as success and returns 0, whereas a cancelled read returns
        // KERR_GENERIC.
        if (!eventcontext_unwatch() || cancelled)
            return 0;
    }
    return xmltree_document_writefile(x, name, path);
}

void xmlfile_init() {
    // The class is looked up, not made, so it has to be registered before this runs.
    zubclass* const c = class_findbyname("nobox"_sym, "xmltree_document"_sym);
    class_addmethod(c, (method)xmltree_document_read, "read", ATYPE_GIMME, 0);
    class_addmethod(c, (method)xmltree_document_write, "write", ATYPE_GIMME, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
