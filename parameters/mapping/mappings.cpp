// Mapping files, and the box "mappings", which reads and writes them and switches learning on.
#include "files/types/filetype.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/patcheraround.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/mapping/parameter_map.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/filedialog.h"
#include "zub/fileformat.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/objectfiles.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/stringutil.h"
#include "zub/typedmess.h"

#include <cstring>
#include <string>
#include <string_view>

// --- Files

static constexpr uint32_t s_filetype = filetype("mMap");

// The patcher may go while a dialog is open.
template <class Ask> static bool chosen(_parameter_map* x, Ask ask) {
    // The table is watched while the dialog runs, because the dialog lets other events in.
    eventcontext_watch(x);
    const short cancelled = ask();
    // Unwatching stands first so that it also happens after a cancelled dialog. The result is true
    // only if the table still exists and a file was chosen; after false, callers must not touch
    // the table.
    return eventcontext_unwatch() && !cancelled;
}

// Returns false if the name leads to no usable place, and the caller then asks with a dialog.
static bool find_place(void* patcher, const char* name, t_pathid* folder, char* filename) {
    newfile_forobject(patcher, name, filename, folder);
    if (!*filename || *filename == '/') // a folder's, or in one that isn't there
        return false;
    // The name is first tried as it is, since a folder's name with an ending would look like a new
    // file. "a" becomes "a.zubmap", "a.zubmap" stays, and "a.txt" becomes "a.txt.zubmap".
    if (!std::string_view(name).ends_with(".zubmap")) // "read" finds it without
        newfile_forobject(patcher, (std::string(name) + ".zubmap").c_str(), filename, folder);
    return true;
}

// With a name it writes without asking, and without one, or with one that can't be used, it opens
// a dialog.
void parameter_map_dosavemappings(_parameter_map* x, const char* name) {
    char filename[PATH_NAME_SIZE] = "";
    t_pathid folder = 0;
    uint32_t type = s_filetype;
    if (!x)
        return;
    if (!name || !find_place(x->patcher, name, &folder, filename)) {
        // The failed search may have left something in filename, so it is replaced by a
        // suggestion.
        strncpy_zero(filename, "Untitled.zubmap", sizeof(filename));
        if (!chosen(
                x, [&] { return saveasdialog_extended(filename, &folder, &type, &s_filetype, 1); }))
            return;
    }
    _dictionary* const d = dictionary_new();
    if (!d)
        return;
    // From here on there is no dialog, so the table can't go in between.
    parameter_map_appendtodictionary(x->patcher, d);
    if (!dictionary_hasentry(d, "parameter_map"_sym)) // so that reading it removes all, too
        dictionary_appenddictionary(d, "parameter_map"_sym, dictionary_new());
    // Zero means written. The dictionary is freed below in either case.
    if (const int code = dictionary_write(d, filename, folder))
        object_error(nullptr, "can't write mappings to \"%s\": error %d", filename, code);
    object_free(d);
}

// A name that is found is read without asking; otherwise a dialog is opened. Nothing changes if
// the table is missing, the dialog is cancelled or the file can't be read.
void parameter_map_doloadmappings(_parameter_map* x, const char* name) {
    char filename[PATH_NAME_SIZE] = "";
    t_pathid folder = 0;
    uint32_t type = 0;
    if (name)
        strncpy_zero(filename, name, sizeof(filename));
    // locatefile_forobject returns 0 when it has found the file, which skips the dialog. x is
    // tested first because both the search and the dialog use it.
    if (!x ||
        ((!name || locatefile_forobject(x->patcher, filename, &folder, &type, &s_filetype, 1)) &&
         !chosen(x, [&] { return open_dialog(filename, &folder, &type, &s_filetype, 1); })))
        return;
    _dictionary* d = nullptr;
    if (dictionary_read(filename, folder, &d) || !d)
        return; // which has told why
    // A nonzero result means that the file was a dictionary, but one without mappings.
    if (parameter_map_dofromdictionary(x, d))
        object_error(nullptr, "can't load \"%s\": it has no mappings", filename);
    object_free(d);
}

// --- The box

namespace {
// The box holds no mappings itself. They are in the table of the patcher around it, so several
// boxes in one patcher work on the same ones.
struct mappings {
    // Has to be first, as the box is passed around as a pointer to its object.
    object ob;
    void* obex;
    void* patcher;
    symbol* file;
};
} // namespace

static zubclass* s_class;

static _parameter_map* table_of(const mappings* x) {
    return parameter_map_frompatcher(x->patcher, 1);
}

// Null makes reading and writing open a dialog, so "read" without a name asks for the file.
static const char* name_in(symbol* name) {
    return name && name != ps_ ? name->name : nullptr;
}

static void do_read(mappings* x, symbol* name) {
    parameter_map_doloadmappings(table_of(x), name_in(name));
}

static void do_write(mappings* x, symbol* name) {
    parameter_map_dosavemappings(table_of(x), name_in(name));
}

// The work is deferred because it opens dialogs and changes the table, which messages from another
// thread must not do directly.
static void read_file(mappings* x, symbol* name) {
    defer(x, (method)do_read, name, 0, nullptr);
}

static void write_file(mappings* x, symbol* name) {
    defer(x, (method)do_write, name, 0, nullptr);
}

// The type is the name of the message itself, "midi" or "key", which is why one method serves
// both.
static void do_learn(mappings* x, symbol* type, long, atom* on) {
    parameter_map_enablemapping(table_of(x), type, atom_getlong(on));
}

static void learn(mappings* x, symbol* type, long count, atom* atoms) {
    // The argument has to be a number, zero for off; without one, or with a symbol, the message is
    // ignored.
    if (count > 0 && atoms->type != ATYPE_SYM)
        defer(x, (method)do_learn, type, 1, atoms);
}

static void do_open(mappings* x) {
    void* const window = parameter_map_showwindow(table_of(x));
    // There may be no window, and a window may have no view; then nothing is shown.
    void* const view = window ? object_method(window, "getpatcherview"_sym) : nullptr;
    if (view)
        object_method(view, "vis"_sym);
}

static void open_window(mappings* x) {
    defer(x, (method)do_open, nullptr, 0, nullptr);
}

static long set_file(mappings* x, void*, long count, atom* atoms) {
    // Without a value the name is empty, and then nothing is read and the present mappings stay.
    symbol* const name = count > 0 ? atom_getsym(atoms) : ps_;
    if (name != ps_) // once the boxes are there whose parameters it names
        defer_low(x, (method)do_read, name, 0, nullptr);
    return KERR_NONE;
}

// Files have been moved. What was read stays, with all that was learned since.
static void keep_mappings(mappings*) {
}

static void* mappings_new(symbol*, long count, atom* atoms) {
    auto* const x = (mappings*)object_alloc(s_class);
    if (!x)
        return nullptr;
    // Both fields are set before the arguments are processed, since a file among those calls
    // set_file.
    x->patcher = patcher_around(x);
    x->file = ps_;
    attr_args_process(x, (short)count, atoms);
    return x;
}

void mappings_initclass() {
    zubclass* const c = class_new("mappings", (method)mappings_new, nullptr, sizeof(mappings),
                                  nullptr, ATYPE_GIMME, 0);
    // Tells the class where in the struct its obex pointer lies.
    class_obexoffset_set(c, offsetof(mappings, obex));
    class_addmethod(c, (method)learn, "midi", ATYPE_GIMME, 0);
    class_addmethod(c, (method)learn, "key", ATYPE_GIMME, 0);
    class_addmethod(c, (method)open_window, "open", 0);
    class_addmethod(c, (method)do_open, "dblclick", ATYPE_CANT, 0);
    // Without an argument, ATYPE_DEFSYM passes an empty symbol, which leads to the dialog.
    class_addmethod(c, (method)read_file, "read", ATYPE_DEFSYM, 0);
    class_addmethod(c, (method)write_file, "write", ATYPE_DEFSYM, 0);
    class_addmethod(c, (method)keep_mappings, "updatepath", ATYPE_CANT, 0);
    class_addrow(c, {.name = "file",
                     .type = "symbol",
                     .offset = offsetof(mappings, file),
                     .set = set_file,
                     .category = "Value",
                     .label = "Mappings File",
                     .style = "file",
                     .marks = "save",
                     .standard = ""});
    class_register("box"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
