/*
 * Keeps one node.script object running in a hidden patcher and talks with it by messages. The
 * start message carries the port; when the script prints that it listens, the handler wired to its
 * outlets answers with a fresh token, the folders to search and the recent files, and then
 * publishes the port through an attribute. Later calls send the recent files again, and the
 * folders if they differ from those sent last. Both classes have to be registered before the
 * server is first asked for, and a null script pointer makes starting and telling do nothing.
 */
#include "browser/search/searchserver.h"

#include "app/settings/translation.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/defaults/folders.h"
#include "patcher/saving/patcherfile.h"
#include "ui/following.h"
#include "ui/windows/toolwindow.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/inlet.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/quit.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cstddef>
#include <sys/random.h>

namespace {

constexpr long usual_port = 8080;

// Hears what the script prints.
struct searchserverhandler {
    object header;
    sidebarsearchserver* server; // null in a patcher of a user
    object* second;              // the proxy of its right inlet
};

zubclass *s_class, *s_handlerclass;
sidebarsearchserver* s_only;

// --- Lines of the script's input

void tell(sidebarsearchserver* x, symbol* selector, std::initializer_list<const char*> texts) {
    std::vector<atom> atoms;
    for (const char* text : texts)
        atom_setsym(&atoms.emplace_back(), gensym(text));
    object_method_typed(x->script, selector, (long)atoms.size(), atoms.data(), nullptr);
}

using searchfolders = std::vector<std::pair<std::string, std::string>>;

// Zero from path_toabsolutesystempath means success, so a folder that is 0 or can't be resolved is
// left out without an error.
void add_folder(searchfolders& all, const char* kind, t_pathid folder) {
    char path[PATH_NAME_SIZE];
    if (folder && !path_toabsolutesystempath(folder, "", path))
        all.emplace_back(kind, path);
}

// The folder with all that the user keeps. The first snippet, for one, makes it.
void add_documents(searchfolders& all) {
    char path[PATH_NAME_SIZE];
    const t_pathid around = path_userdocfolder();
    if (around && !path_toabsolutesystempath(around, path_userzubfoldername(), path))
        all.emplace_back("documents", path);
}

searchfolders folders_to_search() {
    searchfolders all;
    t_pathid folder = 0;
    // The file serves to find the folder that holds it; the folder is what gets listed.
    if (!translation_getinterfacepath("obj-qlookup.json", &folder))
        add_folder(all, "interfaces", folder);
    for (const t_pathid each : package_folders("interfaces", 0))
        add_folder(all, "interfaces", each);
    add_folder(all, "examples", path_examplesfolder());
    for (const t_pathid each : package_folders("lessons", 1))
        add_folder(all, "lessons", each);
    // Folders of either name are told to the script under the one kind "snippets".
    for (const char* name : {"clippings", "snippets"})
        for (const t_pathid each : package_folders(name, 1))
            add_folder(all, "snippets", each);
    add_documents(all);
    return all;
}

// Unless it knows them.
void tell_folders(sidebarsearchserver* x) {
    // The comparison covers order as well as content, so a folder that came, went or changed
    // places makes the whole list go out again after "nofolders". The stored copy has to match
    // what the script was told, since the next call compares with it.
    searchfolders now = folders_to_search();
    if (now == *x->folders)
        return;
    tell(x, "nofolders"_sym, {});
    for (const auto& [kind, path] : now)
        tell(x, "folder"_sym, {kind.c_str(), path.c_str()});
    *x->folders = std::move(now);
}

// Whoever knows it may search. 128 bits, new for each start.
std::string make_token() {
    unsigned char bytes[16];
    if (getrandom(bytes, sizeof bytes, 0) != sizeof bytes)
        return {};
    std::string token = "t"; // no number, whatever follows
    for (const unsigned char each : bytes) {
        // Room for two hex digits and the closing zero. With %02x a byte of 10 gives "0a", so 16
        // bytes make a token of 33 characters whatever their values.
        char digits[3];
        snprintf(digits, sizeof digits, "%02x", each);
        token += digits;
    }
    return token;
}

// --- The handler

void handler_anything(searchserverhandler* x, symbol* selector, long count, atom* atoms) {
    sidebarsearchserver* const server = x->server;
    if (!server || selector != "port"_sym || count < 1 || atoms->type != ATYPE_LONG)
        return;
    *server->token = make_token();
    tell(server, "token"_sym, {server->token->c_str()});
    // Forgetting the old list makes tell_folders see a difference after a restart, even when the
    // folders are the same as before.
    server->folders->clear(); // it has only begun
    // Has to be 1 before the next call, which sends the folders only then.
    server->status = 1;
    sidebarsearchserver_tellfiles(server);
    // Comes last, so that whoever listens to the attribute hears of the port when the token is in
    // place and the script has been sent its folders and files.
    object_attr_setlong(server, "port"_sym, atom_getlong(atoms));
}

void handler_dumpin(searchserverhandler*, symbol*, long, atom*) {
}

void* handler_new() {
    auto* const x = (searchserverhandler*)object_alloc(s_handlerclass);
    if (!x)
        return nullptr;
    x->second = (object*)proxy_new(x, 1, nullptr);
    // Leads whatever reaches the right inlet to the method that does nothing, so a "port" arriving
    // there isn't mistaken for a printed line.
    object_method(x->second, "anythingmap"_sym, "dumpin"_sym);
    return x;
}

void handler_free(searchserverhandler* x) {
    object_free(x->second);
}

// --- The server

object* add_object(sidebarsearchserver* x, const char* text, _jbox** box) {
    // The dictionary is needed just while the box is made. The caller gets the box for wiring and
    // the object inside it for messages; both are null when the box can't be made.
    _dictionary* const d = dictionary_fromboxtext(text);
    *box = d ? newobject_fromdictionary(x->patcher, d) : nullptr;
    object_free(d);
    return *box ? (object*)jbox_get_object(*box) : nullptr;
}

// When the program ends, its patchers may go first.
void server_notify(sidebarsearchserver* x, symbol*, symbol* message, void* sender, void*) {
    if (message != "free"_sym || sender != x->patcher)
        return;
    // Lets go of the dying patcher. The script object lives inside it, so that pointer has to go
    // too; start and tellfiles then return at once.
    object_follow(x, x->patcher, nullptr);
    x->script = nullptr;
    x->status = 0;
}

void server_free(sidebarsearchserver* x) {
    s_only = nullptr;
    // Cleared before the patcher is freed, because the script object is destroyed along with it.
    x->script = nullptr;
    object_freefollowed(x, x->patcher);
    delete x->token;
    delete x->folders;
}

void free_only() {
    if (s_only)
        object_free(s_only);
}

void* server_new() {
    auto* const x = (sidebarsearchserver*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->port = usual_port;
    x->token = new std::string;
    x->folders = new searchfolders;
    object_follow(x, x->patcher, toolwindow_newpatcher({0, 0, 300, 200}, "", ""));
    if (!x->patcher) {
        object_free(x);
        return nullptr;
    }
    _jbox *scriptbox = nullptr, *handlerbox = nullptr;
    x->script = add_object(x, "node.script vx9search.server.js", &scriptbox);
    object* const handler = add_object(x, "searchserverhandler", &handlerbox);
    // The class name is checked before the cast: a box may hold some other object, and writing the
    // server pointer into that would damage its memory. Without the handler the server still
    // exists, but its status stays 0.
    if (x->script && handler && object_classname(handler) == "searchserverhandler"_sym) {
        ((searchserverhandler*)handler)->server = x;
        // Outlet 0, with the printed lines, goes to the left inlet and outlet 1 to the right one.
        for (const long port : {0, 1})
            jpatcher_connectobj((_jpatcher*)x->patcher, scriptbox, port, handlerbox, port, nullptr,
                                0, 0);
    }
    return x;
}

} // namespace

sidebarsearchserver* sidebarsearchserver_get() {
    if (s_only)
        return s_only;
    // When this fails, s_only stays null and the next call tries again.
    s_only = (sidebarsearchserver*)object_new("nobox"_sym, "sidebarsearchserver"_sym);
    if (s_only)
        quittask_install((method)free_only, nullptr);
    return s_only;
}

void sidebarsearchserver_tellfiles(sidebarsearchserver* x) {
    if (!x->script)
        return;
    if (x->status) // else it will ask for them
        tell_folders(x);
    long count = 0;
    atom* pathnames = nullptr;
    // The array is handed over to this function, hence the sysmem_freeptr below.
    recent_getlist(&count, &pathnames);
    std::vector<atom> paths;
    for (long i = 0; i < count; ++i) {
        char name[FILE_NAME_SIZE], path[PATH_NAME_SIZE];
        t_pathid folder = 0;
        // Both calls return 0 on success. Entries that can't be resolved are skipped, so the
        // message may hold fewer paths than the list.
        if (!path_frompathname(atom_getsym(pathnames + i)->name, &folder, name) &&
            !path_toabsolutesystempath(folder, name, path))
            atom_setsym(&paths.emplace_back(), gensym(path));
    }
    sysmem_freeptr(pathnames);
    object_method_typed(x->script, "recent"_sym, (long)paths.size(), paths.data(), nullptr);
}

void sidebarsearchserver_start(sidebarsearchserver* x) {
    // Without its class the box holds a placeholder.
    if (!x->script || !zgetfn(x->script, "script"_sym) ||
        object_attr_getlong(x->script, "running"_sym))
        return;
    x->status = 0;
    atom message[5];
    atom_setsym(message, "start"_sym);
    atom_setsym(message + 1, ps_); // the file database: there is none
    atom_setlong(message + 2, x->port);
    atom_setsym(message + 3, "--from-zub"_sym);
    atom_setsym(message + 4, ps_);
    object_attr_setlong(x->script, "autostart"_sym, 1);
    // These are the four arguments of the start message, without the word "start" before them.
    object_attr_setvalueof(x->script, "args"_sym, 4, message + 1);
    object_method_typed(x->script, "script"_sym, 5, message, nullptr);
}

void sidebarsearchserver_initclass() {
    if (s_class)
        return;
    zubclass* const server =
        class_new("sidebarsearchserver", (method)server_new, (method)server_free,
                  sizeof(sidebarsearchserver), nullptr, ATYPE_NOTHING);
    class_addmethod(server, (method)server_notify, "notify", ATYPE_CANT, 0);
    class_addattr(server, attr_offset_new("port", "long"_sym, 0, nullptr, nullptr,
                                          offsetof(sidebarsearchserver, port)));
    class_addattr(server, attr_offset_new("status", "long"_sym, 0, nullptr, nullptr,
                                          offsetof(sidebarsearchserver, status)));
    // "nobox" is where sidebarsearchserver_get looks the class up. The handler goes under "box"
    // instead, because add_object makes it from a box text.
    class_register("nobox"_sym, server);
    s_class = server;

    zubclass* const handler =
        class_new("searchserverhandler", (method)handler_new, (method)handler_free,
                  sizeof(searchserverhandler), nullptr, ATYPE_NOTHING);
    class_addmethod(handler, (method)handler_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(handler, (method)handler_dumpin, "dumpin", ATYPE_GIMME, 0);
    class_register("box"_sym, handler);
    s_handlerclass = handler;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
