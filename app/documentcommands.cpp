// Messages to the application that open, show and close documents by name, and answer lists of
// them.
#include "app/commands.h"
#include "files/loading/openers.h"
#include "files/loading/openingloops.h"
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "patcher/defaults/folders.h"
#include "ui/console/reveal.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/filedialog.h"
#include "zub/fileformat.h"
#include "zub/jpatcher.h"
#include "zub/legacy.h"
#include "zub/loader.h"
#include "zub/nametab.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>
#include <unordered_map>
#include <vector>

// --- Documents that were opened under a name

// The name is bound to the document, or, for one that was opened in front, stands in the second
// table only.
static std::unordered_map<void*, symbol*> s_bound;
// From name to document. Several names may lead to the same document, as openfilefront accepts one
// that is already open.
static std::unordered_map<symbol*, void*> s_infront;

// Makes x hear of the document's end: zub_notify gets "free" from it and calls forget. Without
// this the tables would keep pointers to freed documents.
static void watch(void* x, void* document) {
    object_attach_byptr_register(x, document, "nobox"_sym);
}

// What the file became, in front. Null when it isn't to bear the name. Without a folder the file is
// searched for.
static void* open_as(const symbol* name, const atom* atoms, bool* wasopen) {
    // The third atom is what put_off took from Opening::files() when the message came. The object
    // must outlive the loading below, so it is made first and lasts until the return.
    const Opening opening(atom_getsym(atoms + 2));
    *wasopen = false;
    // Applies to both messages, though openfilefront doesn't bind the name. After openfile a name
    // stays in use until closefile, or until its document is freed.
    if (name->thing) {
        error("openfile: %s: symbol in use", name->name);
        return nullptr;
    }
    char file[PATH_NAME_SIZE];
    strncpy_zero(file, atom_getsym(atoms)->name, sizeof file);
    auto folder = (t_pathid)atom_getlong(atoms + 1);
    uint32_t type = 0;
    const uint32_t types[] = {filetype("zubb"), filetype("TEXT"), filetype("JSON"),
                              filetype("mPrj"), filetype("mZip"), filetype("mLsn"),
                              filetype("mPak"), filetype("zb@c")};
    // With a folder given, the name is taken as it stands and type stays 0, which is why the type
    // is then asked of the file itself.
    if (!folder &&
        !locate_document(atom_getsym(atoms)->name, types, std::size(types), file, &folder, &type)) {
        error("openfile: %s: file not found", file);
        return nullptr;
    }
    if (!type)
        path_getzubfiletype(file, folder, &type);
    // The order of the table matters: the first three types are loaded here, and the five from
    // index 3 on go to dropload. Those yield no document that could bear the name, so the result
    // is null though the file was handed on.
    if (std::find(types + 3, std::end(types), type) != std::end(types)) {
        dropload(file, folder);
        return nullptr;
    }
    // A file that is already being opened is left alone; otherwise a patcher that sends this
    // message while it loads could open itself without end.
    if (Opening::has(file, folder))
        return nullptr;
    // Must be asked before anything is opened, as afterwards the new document could be found too.
    // Only if the project gives back this same document does it count as open already.
    void* const before = loader_findtoplevelwindow(file, folder);
    void* document = g_open_inproject(file, folder); // where each is open once
    *wasopen = document && document == before;
    if (!document)
        document = fileload(file, folder);
    if (!document)
        return nullptr;
    // Bringing the document to the front can end with it freed. The watch then tests false, and
    // the caller gets null and not a dangling pointer.
    const ObjectWatch there(document); // something in it may not want to be seen
    object_method(document, "front"_sym);
    return there ? document : nullptr;
}

static void do_openfile(void* x, symbol* name, long, atom* atoms) {
    bool wasopen;
    void* const document = open_as(name, atoms, &wasopen);
    // A document that was open before stays unbound: closefile would mark it clean and free it,
    // and changes made in it would be lost.
    if (!document || wasopen) // "closefile" doesn't ask
        return;
    name->thing = document;
    s_bound[document] = name;
    watch(x, document);
}

// Carries the request to a deferred call. The name travels as the selector, and open_as reads the
// atoms by position: file, folder, files being opened. The last is taken now, because the load
// that sent the message may be over when the deferred call runs.
static void put_off(void* x, method open, symbol* name, symbol* file, long folder) {
    atom atoms[3];
    atom_setsym(atoms, file);
    atom_setlong(atoms + 1, folder);
    atom_setsym(atoms + 2, Opening::files());
    defer(x, open, name, 3, atoms);
}

static void zub_openfile(void* x, symbol* name, symbol* file, long folder) {
    put_off(x, (method)do_openfile, name, file, folder);
}

static void do_openfilefront(void* x, symbol* name, long, atom* atoms) {
    // A known name only shows its document again; the file and folder in the message aren't looked
    // at.
    if (const auto found = s_infront.find(name); found != s_infront.end()) {
        object_method(found->second, "vis"_sym);
        return;
    }
    bool wasopen;
    // That the document was open already doesn't matter here: the name isn't bound to it, so
    // closefile can't reach it by this name.
    void* const document = open_as(name, atoms, &wasopen);
    if (!document)
        return;
    atom value;
    atom_setsym(&value, name);
    // A document opened earlier under another name has the attribute already and only gets the new
    // value. Both names stay in the table.
    if (object_attr_get(document, "openfrontname"_sym))
        object_attr_setsym(document, "openfrontname"_sym, name);
    else
        object_addattr_atoms(document, "openfrontname", "symbol"_sym, ATTR_FLAG_USER_NOSET, 1,
                             &value);
    s_infront[name] = document;
    watch(x, document);
}

static void zub_openfilefront(void* x, symbol* name, symbol* file, long folder) {
    put_off(x, (method)do_openfilefront, name, file, folder);
}

static void do_closefile(void*, symbol* name, long, atom*) {
    // The symbol may be bound to an object of any kind, so it has to prove to be a patcher before
    // it is freed. A patcher that was bound by other means than openfile is closed as well.
    void* const patcher = name->thing;
    if (!patcher || !ispatcher(patcher)) {
        error("closefile: no patcher associated with %s", name->name);
        return;
    }
    object_method(patcher, "clean"_sym); // it doesn't ask
    // Both ends of the binding go now, though the patcher is freed later. A new openfile can thus
    // bind the name in between, and when the old patcher's "free" arrives, forget finds no entry
    // for it and leaves the new binding alone.
    s_bound.erase(patcher);
    name->thing = nullptr; // for the next one
    // The message may come from one of its boxes, which must still be there when it has passed.
    defer_low(patcher, (method)object_free, nullptr, 0, nullptr);
}

static void zub_closefile(void* x, symbol* name) {
    defer(x, (method)do_closefile, name, 0, nullptr);
}

static void forget(void* document) {
    if (const auto bound = s_bound.find(document); bound != s_bound.end()) {
        // The symbol may have been bound to something else since, and that binding must stay.
        if (bound->second->thing == document)
            bound->second->thing = nullptr;
        s_bound.erase(bound);
    }
    // Searched by value, as one document may stand under several names.
    std::erase_if(s_infront, [=](const auto& each) { return each.second == document; });
}

// True only for a dictionary whose "progress" is 0 or more. Null data, another class, a missing
// key and a negative number all mean that no scan is going on.
static bool scans(void* data) {
    long progress = -1;
    return data && object_classname(data) == "dictionary"_sym &&
           !dictionary_getlong((_dictionary*)data, "progress"_sym, &progress) && progress >= 0;
}

// Serves two kinds of sender: documents that watch registered, whose end clears the tables, and
// the plug-in scan, whose state is mirrored in the "vstscan" attribute. A "free" from an object in
// neither table changes nothing.
static void zub_notify(void* x, symbol*, symbol* message, void* sender, void* data) {
    if (message == "free"_sym)
        forget(sender);
    else if (message == "scanstatus"_sym || message == "scanstatus_complete"_sym)
        object_attr_setsym(x, "vstscan"_sym, scans(data) ? "inscan"_sym : ""_sym);
}

// --- Showing where things are

// A document that was opened in front, then names of its boxes.
static std::vector<void*> named_boxes(long count, const atom* atoms) {
    constexpr size_t most = 256;
    std::vector<void*> boxes;
    // Fewer than two atoms, a first atom that isn't a symbol and an unknown name all give end(),
    // so the loop is skipped and the result is empty. Later atoms that aren't symbols or name no
    // box are passed over: "main slider 3 dial" asks "main" for "slider" and "dial".
    const auto found = count > 1 && atoms->type == ATYPE_SYM ? s_infront.find(atoms->value.as_sym)
                                                             : s_infront.end();
    for (long i = 1; found != s_infront.end() && i < count && boxes.size() < most; ++i)
        if (atoms[i].type == ATYPE_SYM)
            if (void* const box = jpatcher_getnamedbox(found->second, atoms[i].value.as_sym))
                boxes.push_back(box);
    return boxes;
}

template <auto show> static void do_tinge(void*, symbol*, long count, atom* atoms) {
    std::vector<void*> boxes = named_boxes(count, atoms);
    if (!boxes.empty())
        show((long)boxes.size(), boxes.data(), nullptr);
}

static void show_in_file_manager(t_pathid folder, const char* name) {
    // The workspace object exists just for this one message and is freed at once.
    if (void* const workspace = object_new("nobox"_sym, "workspace"_sym)) {
        object_method(workspace, "revealinfinder"_sym, (long)folder, name);
        object_free(workspace);
    }
}

static void zub_reveal(void* x, symbol* file) {
    char name[PATH_NAME_SIZE], pathname[PATH_NAME_SIZE], found[FILE_NAME_SIZE];
    strncpy_zero(name, file->name, sizeof name);
    t_pathid folder = 0;
    uint32_t type = 0;
    // Each step returns nonzero on failure and the first failure ends the chain. The detour
    // through a full path splits the result anew, so that a name with folders in it, such as
    // "sub/a.txt", becomes the innermost folder and a bare file name.
    if (locatefile_extended(name, &folder, &type, nullptr, 0) ||
        path_toabsolutesystempath(folder, name, pathname) ||
        path_frompathname(pathname, &folder, found))
        object_warn(x, "Could not locate file at path %s", file->name);
    else
        show_in_file_manager(folder, found);
}

static void zub_reveal_resources(void*, symbol*, long, atom*) {
    char name[FILE_NAME_SIZE] = "";
    t_pathid parent = 0;
    // The support folder is itself the item to show, so it is split into its parent and its own
    // name.
    path_getname(path_getsupportpath(), name, &parent);
    if (*name)
        show_in_file_manager(parent, name);
}

// --- Answers

// One message for each file, with its whole name as the selector.
template <auto getlist> static void zub_sendlist(void*, symbol* receiver) {
    long count = 0;
    atom* files = nullptr;
    getlist(&count, &files);
    // The receiver is looked up again at each turn, because a message may unbind it or free what
    // it was bound to. The rest of the list is then dropped, but the array is still freed.
    for (long i = 0; i < count && receiver->thing; ++i)
        object_method_typed(receiver->thing, atom_getsym(files + i), 0, nullptr, nullptr);
    sysmem_freeptr(files);
}

// From a document that a newer version may have written. It is loaded in any case.
static void* zub_checkpatcherversion(void*, long major, long, long) {
    const long version = zubversion();
    // Each part takes four bits: 0x912 gives 9, 1 and 2. Only the first is compared, so a document
    // from 9.5 opened in 9.1.2 brings no message.
    const long own[] = {version >> 8 & 15, version >> 4 & 15, version & 15};
    if (own[0] < major) {
        post("You are opening a patcher or device created with Zub %ld in an older", major);
        post("version of the software (%ld.%ld.%ld). It's possible that everything", own[0], own[1],
             own[2]);
        post("will work just fine, but please be aware that some functionality");
        post("may not be backward-compatible. The newest version of the software");
        post("comes from where you got this one.");
    }
    return nullptr;
}

// --- Patchers become snippets

static void convert_file(const char* name, t_pathid from, t_pathid to) {
    char converted[FILE_NAME_SIZE];
    strncpy_zero(converted, name, sizeof converted);
    const uint32_t json = filetype("JSON");
    fileformat_stripsuffix(converted, &json, 1);
    const std::string snippet = std::string(converted) + ".zubsnip";
    // The length is tested before the copy, and a name of exactly FILE_NAME_SIZE is refused, as
    // there must be room for the closing zero.
    if (snippet.size() >= FILE_NAME_SIZE || path_copyfile(from, name, to, snippet.c_str()))
        return error("can't copy \"%s\" to the snippets", name);
    // The copy is loaded and saved over itself; the user's original is only read. If the copy
    // won't load, it stays in the folder as it is.
    void* const patcher = jpatcher_load(snippet.c_str(), to, 0, nullptr);
    if (!patcher)
        return;
    object_method(patcher, "vis"_sym);
    jpatcher_saveto(patcher, jpatcher_get_firstview(patcher), snippet.c_str(), to, 0);
    // Marked clean first, so that freeing it raises no question about changes.
    object_method(patcher, "clean"_sym);
    object_free(patcher);
}

// `around` holds the folders above this one: a link may lead back to them.
static void convert_folder(t_pathid from, t_pathid to, std::vector<t_pathid>& around) {
    // The list holds the path down to here and not all folders seen: a link to a folder above is
    // skipped, while a folder reachable from two places side by side is converted twice. Each push
    // needs the pop at the end, or later siblings would be taken for ancestors.
    around.push_back(from);
    each_entry(from, [&](const char* name, uint32_t type, t_pathid inner) {
        t_pathid made = 0;
        if (type == filetype("JSON"))
            convert_file(name, from, to);
        else if (inner && std::find(around.begin(), around.end(), inner) == around.end() &&
                 !path_createfolder(to, name, &made))
            convert_folder(inner, made, around);
    });
    around.pop_back();
}

static void do_zubpat_to_zubsnip(void*, symbol*, long, atom*) {
    t_pathid from = 0, to = 0;
    // Nonzero means that no folder was chosen. Nothing has been created at this point.
    if (getfolder(&from))
        return;
    const t_pathid desktop = path_desktopfolder();
    std::string name = "Converted Snippets";
    // Tries the plain name, then numbers from 1. If "Converted Snippets" and "Converted Snippets
    // 1" exist, the result ends in 2.
    for (int i = 1; path_exists(desktop, name.c_str()); ++i)
        name = "Converted Snippets " + std::to_string(i);
    if (path_createfolder(desktop, name.c_str(), &to))
        return error("can't make the folder \"%s\"", name.c_str());
    std::vector<t_pathid> around{to}; // it may lie in the folder that was chosen
    convert_folder(from, to, around);
}

// Adding and removing differ only in the function that is called, whose result is dropped.
template <long (*change)(const char*)> static void zub_searchpathfile(void*, symbol* file) {
    change(file->name);
}

std::span<const command> document_commands() {
    // openfile, openfilefront and closefile aren't wrapped in on_mainthread because they defer
    // themselves; put_off has to see the files being opened at the moment the message comes.
    static const command rows[] = {
        {"openfile", (method)zub_openfile, {ATYPE_SYM, ATYPE_SYM, ATYPE_DEFLONG}},
        {"openfilefront", (method)zub_openfilefront, {ATYPE_SYM, ATYPE_SYM, ATYPE_DEFLONG}},
        {"closefile", (method)zub_closefile, {ATYPE_SYM}},
        {"notify", (method)zub_notify, {ATYPE_CANT}},
        {"tinge", (method)on_mainthread<do_tinge<object_show_ifvisible>>, {ATYPE_GIMME}},
        {"showtinge", (method)on_mainthread<do_tinge<object_show>>, {ATYPE_GIMME}},
        {"reveal", (method)on_mainthread<zub_reveal>, {ATYPE_SYM}},
        {"reveal_resources", (method)on_mainthread<zub_reveal_resources>, {ATYPE_GIMME}},
        {"sendrecentlist", (method)on_mainthread<zub_sendlist<recent_getlist>>, {ATYPE_SYM}},
        {"sendrecentprojectlist",
         (method)on_mainthread<zub_sendlist<recent_project_getlist>>,
         {ATYPE_SYM}},
        {"checkpatcherversion", (method)zub_checkpatcherversion, {ATYPE_CANT}},
        {"zubpat_to_zubsnip", (method)on_mainthread<do_zubpat_to_zubsnip>, {ATYPE_GIMME}},
        {"addfiletosearchpath",
         (method)on_mainthread<zub_searchpathfile<path_addfile>>,
         {ATYPE_SYM}},
        {"removefilefromsearchpath",
         (method)on_mainthread<zub_searchpathfile<path_removefile>>,
         {ATYPE_SYM}},
    };
    return rows;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
