// folder: sends the names of the files in a folder, sorted, as a menu takes them: "clear", then
// "append" with each name.
//
// A bang sends them again. Any other message is the path of a new folder.
#include "../places.h"

// Looks up a folder by name and sends what a menu needs to list its files. Messages only hand
// their work to the main thread, where the path is changed and the folder is read, so neither
// happens in the middle of the other on another thread. A new path is listed at once, while a path
// from the box's argument or from an edit waits for a bang.
typedef struct folder {
    object ob;
    outlet* out;
    symbol* path; // main thread
} folder;

static zubclass* folder_class;

static void folder_send(folder* x, symbol* selector, long argc, atom* argv) {
    t_pathid id;
    // Looked up at each send, so a folder that appears later is found by the next bang. When it
    // isn't found nothing is sent, not even "clear", and the menu keeps its names.
    if (!places_findfolder(x, x->path->name, &id)) {
        // An empty path means that no folder was chosen, which is no error.
        if (*x->path->name)
            object_error(x, "can't find the folder %s", x->path->name);
        return;
    }
    outlet_send sends;
    outlet_sends_begin(&sends, x->out);
    outlet_anything(x->out, gensym("clear"), 0, NULL);
    folderstate* state = path_openfolder(id);
    uint32_t type;
    char name[FILE_NAME_SIZE];
    // What comes out may free the object, so sends.from is checked before x->out is used again. If
    // the folder can't be opened, state is null and "clear" alone has gone out.
    while (state && sends.from && path_foldernextfile(state, &type, name, 0)) {
        atom file;
        atom_setsym(&file, gensym(name));
        if (type != PLACES_FOLDER)
            outlet_anything(x->out, gensym("append"), 1, &file);
    }
    // Reached also when the loop stops early; from here on only local variables are used, not x.
    if (state)
        path_closefolder(state);
    outlet_sends_end(&sends);
}

static void folder_bang(folder* x) {
    defer(x, (method)folder_send, NULL, 0, NULL);
}

static void folder_dosymbol(folder* x, symbol* path, long argc, atom* argv) {
    x->path = path;
    folder_send(x, NULL, 0, NULL);
}

static void folder_symbol(folder* x, symbol* path) {
    defer(x, (method)folder_dosymbol, path, 0, NULL);
}

static void folder_anything(folder* x, symbol* path, long argc, atom* argv) {
    // The first word is the path; what follows it is ignored.
    folder_symbol(x, path);
}

// An edit makes it anew elsewhere: it keeps its folder.
static void folder_appendprogress(folder* x, _dictionary* d) {
    dictionary_appendsym(d, gensym("path"), x->path);
}

static void folder_takeprogress(folder* x, _dictionary* d) {
    dictionary_getsym(d, gensym("path"), &x->path);
}

static void folder_fileusage(folder* x, void* collector) {
    t_pathid id;
    if (places_findfolder(x, x->path->name, &id))
        fileusage_addfolder(collector, id, 0);
}

static void folder_assist(folder* x, void* box, long kind, long index, char* text) {
    strncpy_zero(text,
                 kind == ASSIST_INLET ? "Bang Sends Names, Path Sets Folder"
                                      : "Names of Files, for a Menu",
                 512);
}

static void* folder_new(symbol* selector, long argc, atom* argv) {
    folder* x = object_alloc(folder_class);
    if (!x)
        return NULL;
    x->out = outlet_new(x, NULL);
    // Never null, because the other methods read path->name without a check.
    x->path = gensym("");
    // Only arguments before the first "@" count as the path; without one it stays empty.
    atom_arg_getsym(&x->path, 0, attr_args_offset((short)argc, argv), argv);
    attr_args_process(x, (short)argc, argv);
    return x;
}

void ext_main(void* bundle) {
    // No free method of its own: the path is a symbol, which the object doesn't own.
    zubclass* c =
        class_new("folder", (method)folder_new, NULL, sizeof(folder), NULL, ATYPE_GIMME, 0);
    class_addmethod(c, (method)folder_bang, "bang", 0);
    class_addmethod(c, (method)folder_symbol, "symbol", ATYPE_SYM, 0);
    class_addmethod(c, (method)folder_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)folder_appendprogress, "appendprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)folder_takeprogress, "takeprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)folder_fileusage, "fileusage", ATYPE_CANT, 0);
    class_addmethod(c, (method)folder_assist, "assist", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    folder_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
