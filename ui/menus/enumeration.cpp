/*
 * Fills menus with entries that are worked out while the program runs, from folders, callbacks or
 * an object that is sent a message. jmenu_command_invalidate removes a command's old entries and
 * has jmenu_enumerate ask the command's receiver for new ones; the receiver gets the menu and the
 * command and adds to them, for instance with jmenu_addenum or from a folder. Listed files can be
 * kept in a hash table by the ids of their entries, to be read back when one is chosen. A change
 * in a watched folder starts the round again. enumeration_initclasses must have run before objects
 * are made here.
 */
#include "ui/menus/enumeration.h"

#include "files/types/filetype.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/fileformat.h"
#include "zub/filewatcher.h"
#include "zub/format.h"
#include "zub/hashtab.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/stringutil.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <string>
#include <utility>

static zubclass *s_jenum_class, *s_watcher_class, *s_proxy_class;

// --- Asking for the entries

// The menu inside this one that takes the list of a command, empty.
static t_jmenu* make_submenu(t_jmenu* menu, _jcommand* command) {
    // The id joins menu and command, so one command in two menus has two submenus: menu "file" and
    // command "recent" give "file_recent_submenu".
    symbol* const id =
        gensym((std::string(menu->id->name) + "_" + command->name->name + "_submenu").c_str());
    // An item left by an earlier call is used again, so the list keeps its place in the menu
    // instead of moving to the end.
    const auto found =
        std::find_if(menu->items->begin(), menu->items->end(), [=](t_jmenuitem* item) {
            return item->command == command && item->kind == ITEM_COMMAND &&
                   item->flags & ITEM_HOLDER;
        });
    t_jmenuitem* holder = found == menu->items->end() ? nullptr : *found;
    // Detached before the old submenu is freed, or the item would go on pointing to it.
    if (holder)
        jmenuitem_setsubmenu(holder, nullptr);
    jmenu_free(jmenu_lookup(id));
    // MENU_GENERATED makes jmenu_enumerate pass over this menu: it is filled here and has no lists
    // of its own to ask for.
    t_jmenu* const made = jmenu_new(id, command->label, nullptr, nullptr, nullptr, nullptr, nullptr,
                                    nullptr, command->navkey, MENU_GENERATED, 0, nullptr);
    if (holder) {
        jmenuitem_setsubmenu(holder, made);
    } else {
        // Appended as a submenu first and turned into ITEM_COMMAND afterwards. The search above
        // wants this kind together with ITEM_HOLDER; without both, the next call would append a
        // second item.
        holder = jmenuitem_new(ITEM_SUBMENU, command, made);
        jmenu_appenditem(menu, holder, command->label->name);
        holder->kind = ITEM_COMMAND;
        holder->flags |= ITEM_HOLDER;
    }
    return made;
}

// Asks in this order: the owner of the receiver, if it has a method for the message, then the
// receiver itself. The receiver is whatever the enumtarget symbol is bound to at this moment, so a
// binding must be in place before the call.
static void ask_for_entries(t_jmenu* menu, _jcommand* command) {
    void* const receiver = command->enumtarget->thing;
    void* const owner = receiver ? object_attr_getobj(receiver, "owner"_sym) : nullptr;
    if (const method fill = owner ? zgetfn(owner, command->enummessage) : nullptr) {
        fill(owner, menu, command);
    } else if (receiver) {
        object_method(receiver, command->enummessage, menu, command);
    } else {
        jmenu_clearenums(menu, command);
        t_jmenuitem* item = nullptr;
        jmenu_addenum2(menu, command, "standin", &item);
        if (item)
            item->flags |= ITEM_HOLDER;
    }
}

// The place of a command's list in a menu: the end, when it is new.
static size_t place_of(t_jmenu* menu, _jcommand* command) {
    std::vector<ListPlace>& lists = *menu->lists;
    const auto found = std::find_if(lists.begin(), lists.end(),
                                    [=](const ListPlace& each) { return each.command == command; });
    // Taken before push_back, which may invalidate the iterator. For a new list the distance to
    // the end is already its coming index: with two lists, 2.
    const auto place = (size_t)(found - lists.begin());
    if (found == lists.end())
        lists.push_back({command, (int64_t)menu->items->size()});
    return place;
}

// Adds entries without removing old ones; that is left to the caller or the receiver. A list in a
// submenu has a menu to itself and needs no place among other entries, so it returns before the
// place is looked up.
void jmenu_enumerate(t_jmenu* menu, _jcommand* command) {
    if (!menu || menu->flags & MENU_GENERATED)
        return;
    if (command->flags & COMMAND_SUBMENU) {
        ask_for_entries(make_submenu(menu, command), command);
        return;
    }
    menu->filledlist = (int64_t)place_of(menu, command);
    // Set while the receiver adds its entries, so they can go where this list begins even when
    // other items follow it. The -1 afterwards ends this; left out, later items would be taken for
    // part of the list.
    menu->insertat = (*menu->lists)[(size_t)menu->filledlist].begin;
    ask_for_entries(menu, command);
    menu->insertat = -1;
}

void jmenu_invalidate(t_jmenu* menu, void* target) {
    if (jmenu_updatesinhibited() || !menu)
        return;
    // The names are gathered before anything is refilled, since refilling changes the items and
    // lists that are walked here. A command with ten entries is remembered once. Names are kept
    // instead of pointers, so each command is looked up again when its turn comes.
    std::vector<symbol*> names;
    const auto remember = [&names](const _jcommand* command) {
        if (command && *command->enummessage->name &&
            std::find(names.begin(), names.end(), command->name) == names.end())
            names.push_back(command->name);
    };
    for (const t_jmenuitem* const item : *menu->items)
        remember(item->command);
    for (const ListPlace& place : *menu->lists) // also those that are empty now
        remember(place.command);
    for (symbol* const name : names)
        jmenu_command_invalidate(name, menu, target);
}

// Refills one command's list in the given menu, or in each menu that lists it when the menu is
// null. Does nothing for an unknown command, one without enummenus, or while updates are
// inhibited.
void jmenu_command_invalidate(symbol* name, t_jmenu* menu, void* target) {
    main_thread_only();
    _jcommand* const command = jcommand_lookup(name);
    if (!command || !command->enummenus || jmenu_updatesinhibited())
        return;
    symbol* const owner = "owner"_sym;
    // A command that asks "owner" finds the target through that symbol, so it is bound for the
    // length of this call. The earlier binding is put back at the end, which also keeps nested
    // calls right.
    const bool binds = target && command->enumtarget == owner;
    void* const before = binds ? std::exchange(owner->thing, target) : nullptr;
    jmenu_clearenums(menu, command);
    // A null menu means a walk over a copy of enummenus: receivers run arbitrary code in between,
    // and the walk must hold if they change the set.
    if (menu)
        jmenu_enumerate(menu, command);
    else
        for (t_jmenu* const each : std::vector<t_jmenu*>(*command->enummenus))
            jmenu_enumerate(each, command);
    if (binds)
        owner->thing = before;
}

// --- Entries

void jmenu_clearenums(t_jmenu* menu, _jcommand* command) {
    if (!command)
        return;
    // Without a menu the entries are cleared wherever the command is referenced, again over a
    // copy, as clearing may change the references.
    if (menu)
        jmenu_clearcommands(menu, command);
    else
        for (t_jmenu* const each : std::vector<t_jmenu*>(*command->references))
            jmenu_clearcommands(each, command);
}

// Gives the id of the new entry, or 0 when none was made. If menu or command is null, *result is
// left as it was, so callers should set it to null beforehand, as ask_for_entries does.
long jmenu_addenum3(t_jmenu* menu, _jcommand* command, const char* text, t_jmenuitem** result,
                    long enabled) {
    if (!menu || !command)
        return 0;
    t_jmenuitem* const item = jmenuitem_new(ITEM_COMMAND, command, nullptr);
    if (result)
        *result = item;
    if (!item)
        return 0;
    // Many entries can share one command; its shortcut would otherwise stand beside each of them.
    item->shortcut = {};
    item->enabled = enabled != 0;
    jmenu_appenditem(menu, item, text);
    return item->id;
}

long jmenu_addenum2(t_jmenu* menu, _jcommand* command, const char* text, t_jmenuitem** item) {
    return jmenu_addenum3(menu, command, text, item, 1);
}

long jmenu_addenum(t_jmenu* menu, _jcommand* command, const char* text) {
    return jmenu_addenum3(menu, command, text, nullptr, 1);
}

// --- Folders

symbol* folder_menu_name(const char* folder, const char* suffix, short parent) {
    return gensym(
        (std::string("enumeratepath_") + folder + "_" + suffix + "_" + std::to_string(parent))
            .c_str());
}

jenum* jenum_new(uint32_t type, const char* name, short folder, int64_t data) {
    auto* const x = (jenum*)object_alloc(s_jenum_class);
    if (!x)
        return nullptr;
    x->type = type;
    x->name = gensym(name);
    x->folder = folder;
    x->data = data;
    return x;
}

namespace {

// One walk through a folder and those inside it. add reads a folder and hands each thing in it to
// add_file or add_folder, and add_folder calls add again for the inner one.
struct FolderList {
    _jcommand* command;
    long options;
    jmenu_filter filter, folderfilter;
    std::vector<uint32_t> types;
    _hashtab* files;
    const char* suffix;
    bool database;          // it knows the files: only folders are listed
    std::vector<short> way; // the folders being listed: a link may lead back to one

    void add_file(t_jmenu* menu, short folder, uint32_t type, const char* name) {
        // An empty type list lets files of each type through. A filter that returns nonzero leaves
        // the file out.
        const short count = (short)types.size();
        if ((count && !typelist_included(type, types.data(), count)) ||
            (filter && filter(type, name, folder)))
            return;
        // Four bytes more than a name needs: the copy ends within FILE_NAME_SIZE, which leaves
        // room for the three dots.
        char text[FILE_NAME_SIZE + 4];
        strncpy_zero(text, name, FILE_NAME_SIZE);
        if (options & ENUMERATE_NOSUFFIX)
            fileformat_stripsuffixnosub(text, nullptr, 0, 1);
        if (options & ENUMERATE_DOTS)
            strcat(text, "...");
        // The id itself, cast to a pointer, is the key in the table; it must not be used as a
        // symbol. The jenum keeps the full file name, even where the text lost its suffix or
        // gained dots.
        const long id = jmenu_addenum(menu, command, text);
        if (files && id)
            hashtab_store(files, (symbol*)id, jenum_new(type, name, folder, 0));
    }

    void add_folder(t_jmenu* menu, short parent, const char* name) {
        if (folderfilter && folderfilter(filetype("fold"), name, parent))
            return;
        symbol* const id = folder_menu_name(name, suffix, parent);
        // A menu from an earlier listing may still have this id, so it is freed before the new one
        // is made.
        jmenu_free(jmenu_lookup(id));
        t_jmenu* const inner =
            jmenu_new(id, gensym(name), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0,
                      MENU_GENERATED | MENU_FOLDER, 0, nullptr);
        // A folder that can't be resolved is not entered. Its menu then stays empty and is freed
        // below, as is that of a folder in which nothing passed the filters.
        t_pathid folder = 0;
        if (!path_getpath(parent, name, &folder) && folder)
            add(inner, folder);
        if (inner->items->empty())
            jmenu_free(inner);
        else
            jmenu_appenditem(menu, jmenuitem_new(ITEM_SUBMENU, command, inner), name);
    }

    void add(t_jmenu* menu, short folder) {
        // Ends loops made by links: with 3 and 7 on the way, a link in 7 back to 3 is not
        // followed. Folders already left are off the way, so one that is reached by two branches
        // is listed in both.
        if (std::find(way.begin(), way.end(), folder) != way.end())
            return;
        folderstate* const state = path_openfolder(folder);
        if (!state)
            return;
        // Pushed once the folder is open and popped at the end, so a folder that fails to open
        // leaves the way as it was.
        way.push_back(folder);
        // A list that follows a folder follows those inside it.
        if (jcommand_iswatchingpath(command, way.front()) &&
            !jcommand_iswatchingpath(command, folder))
            jcommand_watchpath(command, folder, 0);
        uint32_t type = 0;
        char name[FILE_NAME_SIZE];
        while (path_foldernextfile(state, &type, name, 0)) {
            // Names that begin with a dot are skipped, which also keeps out "." and "..".
            if (*name == '.')
                continue;
            if (type != filetype("fold")) {
                if (!database)
                    add_file(menu, folder, type, name);
            } else if (options & ENUMERATE_SUBFOLDERS) {
                add_folder(menu, folder, name);
            }
        }
        way.pop_back();
        path_closefolder(state);
    }
};

} // namespace

long jmenu_enumerate_path_ext(t_jmenu* menu, _jcommand* command, short folder, long options,
                              jmenu_filter filter, jmenu_filter folderfilter, long filekinds,
                              _hashtab* files, long database, const char* suffix) {
    FolderList list{command,       options, filter, folderfilter, {}, files, suffix ? suffix : "",
                    database != 0, {}};
    if (filekinds) {
        // typelist_make writes into the array, so it gets full size first and is then cut to the
        // count. With no filekinds the list stays empty and add_file takes each type.
        list.types.resize(TYPELIST_MOST);
        short count = 0;
        typelist_make(list.types.data(), filekinds, &count);
        list.types.resize((size_t)count);
    }
    list.add(menu, folder);
    return 0;
}

void jmenu_enumerate_path(t_jmenu* menu, _jcommand* command, short folder, long options,
                          jmenu_filter filter, long filekinds, _hashtab* files,
                          const char* suffix) {
    // To list several folders under one command, pass ENUMERATE_APPEND for those after the first,
    // or each call removes what the one before it added.
    if (!(options & ENUMERATE_APPEND))
        jmenu_clearenums(menu, command);
    jmenu_enumerate_path_ext(menu, command, folder, options, filter, nullptr, filekinds, files, 0,
                             suffix);
}

// name must have room for FILE_NAME_SIZE bytes; data may be null.
static void give(const jenum* x, uint32_t* type, char* name, short* folder, long* data) {
    *type = x->type;
    strncpy_zero(name, x->name->name, FILE_NAME_SIZE);
    *folder = x->folder;
    if (data)
        *data = x->data;
}

long jmenu_enumerate_getfile(_hashtab* files, long id, uint32_t* type, char* name, short* folder,
                             long* data) {
    void* found = nullptr;
    // The same cast as in add_file. If the id isn't in the table, the lookup's result is returned
    // and the caller's variables stay unchanged.
    const long result = hashtab_lookup(files, (symbol*)id, &found);
    if (!result && found)
        give((const jenum*)found, type, name, folder, data);
    return result;
}

// Entries may have lost their suffix, so names are compared with and without it.
static void* has_name(void* x, void* name) {
    const char* const file = ((const jenum*)x)->name->name;
    char text[FILE_NAME_SIZE];
    strncpy_zero(text, file, sizeof text);
    fileformat_stripsuffixnosub(text, nullptr, 0, 1);
    // Not an address: nonzero tells hashtab_findfirst that this is the one. A file "kick.wav"
    // answers to "kick.wav" and to "kick".
    return (void*)(long)(!strcmp(file, (char*)name) || !strcmp(text, (char*)name));
}

long jmenu_enumerate_getfilebyname(_hashtab* files, const char* name, uint32_t* type,
                                   char* filename, short* folder, long* data) {
    void* found = nullptr;
    hashtab_findfirst(files, &found, (method)has_name, (void*)name);
    if (!found)
        return KERR_GENERIC;
    give((const jenum*)found, type, filename, folder, data);
    return KERR_NONE;
}

void jmenu_enumerate_data(t_jmenu* menu, _jcommand* command, void*, jmenu_datacallback callback,
                          void* argument, _hashtab* table) {
    jmenu_clearenums(menu, command);
    char text[2048] = "";
    void* data = nullptr;
    // The callback is called with 0, 1, 2 and so on until it returns zero. Text and data are
    // emptied after each round, so a call that sets neither doesn't repeat the entry before. Its
    // text must fit the 2048 bytes above.
    for (long i = 0; callback(i, argument, text, &data); ++i) {
        const long id = jmenu_addenum(menu, command, text);
        // The callback's own pointer is stored, marked with KFLAG_DATA, where add_file stores
        // objects.
        if (table && data)
            hashtab_storeflags(table, (symbol*)id, data, KFLAG_DATA);
        data = nullptr;
        *text = 0;
    }
}

// --- Watching folders

namespace {
// Ties a folder to the command that lists it. It is an object so that the file watcher can send it
// "filechanged"; ob comes first, which lets the command keep it as a plain object pointer.
struct PathWatcher {
    object ob;
    _jcommand* command;
    int64_t folder;
    int64_t data;
    filewatcher* watcher;
};
} // namespace

static void watcher_filechanged(PathWatcher* x, const char*, short) {
    // No menu is named, so the list is refilled in each menu that has it, whatever file changed.
    jmenu_command_invalidate(x->command->name, nullptr, nullptr);
}

static void watcher_free(PathWatcher* x) {
    if (x->watcher)
        object_free(x->watcher);
}

long jcommand_iswatchingpath(_jcommand* command, short folder) {
    return command && command->watchers &&
           std::any_of(command->watchers->begin(), command->watchers->end(),
                       [=](object* x) { return ((PathWatcher*)x)->folder == folder; });
}

// Doesn't check whether the folder is watched already; FolderList::add asks
// jcommand_iswatchingpath first. The command keeps the watcher in a vector that is made with the
// first one.
void jcommand_watchpath(_jcommand* command, short folder, long data) {
    auto* const x = command ? (PathWatcher*)object_alloc(s_watcher_class) : nullptr;
    if (!x)
        return;
    x->command = command;
    x->folder = folder;
    x->data = data;
    x->watcher = filewatcher_new(x, folder, nullptr);
    if (x->watcher)
        filewatcher_start(x->watcher);
    if (!command->watchers)
        command->watchers = new std::vector<object*>;
    command->watchers->push_back(&x->ob);
}

// --- Popup menus of names

namespace {
// Receiver for one popup. names points into a vector of jmenu_proxy_popup and is good only until
// that returns; chosen is an index into it, or -1.
struct MenuProxy {
    object ob;
    int64_t count;
    symbol** names;
    int64_t chosen;
};
} // namespace

static void proxy_enumerate(MenuProxy* x, t_jmenu* menu, _jcommand* command) {
    for (symbol** name = x->names; name != x->names + x->count; ++name) {
        const char* const text = (*name)->name;
        // A lone "-" becomes a separator. A leading "(" disables the entry and is not shown:
        // "(Paste" appears as a disabled "Paste".
        if (!strcmp(text, "-"))
            jmenu_addseparator(menu);
        else
            jmenu_addenum3(menu, command, text + (*text == '('), nullptr, *text != '(');
    }
}

static void proxy_invoke(MenuProxy* x, symbol*, long count, atom* atoms) {
    const symbol* const text = count > 0 ? atom_getsym(atoms) : nullptr;
    // Symbols are compared as pointers, since equal texts share one symbol. Separators count too:
    // in "Cut", "-", "Paste" the last is 2. Of equal names the first is reported.
    for (int64_t i = 0; i < x->count; ++i)
        if (x->names[i] == text) {
            x->chosen = i;
            return;
        }
}

// Shows the names as a popup and returns the index of the chosen one. Gives -1 if nothing was
// chosen or if x has no window to show it in.
long jmenu_proxy_popup(long count, symbol** names, void* x, long screenx, long screeny) {
    void* const window = x && zgetfn(x, "getwind"_sym) ? object_method(x, "getwind"_sym) : nullptr;
    auto* const proxy = window ? (MenuProxy*)object_alloc(s_proxy_class) : nullptr;
    if (!proxy)
        return -1;
    std::vector<symbol*> kept(names, names + count);
    proxy->count = count;
    proxy->names = kept.data();
    proxy->chosen = -1;

    symbol* const name = "__jmenu_proxy__"_sym;
    // The command has this symbol as both target and enumtarget, so while the proxy is bound to
    // it, "enumerate" and "invoke" arrive there.
    void* const before = std::exchange(name->thing, proxy);
    _jcommand* command = jcommand_lookup("invoke"_sym);
    // Made by the first popup and found by name in later ones; it refers to the symbol and not to
    // a proxy, so it can outlive each of them.
    if (!command)
        command = jcommand_new("invoke"_sym, "Inv"_sym, name, name, "enumerate"_sym, nullptr,
                               nullptr, nullptr, 0, 0, nullptr, nullptr, nullptr, nullptr, nullptr,
                               nullptr, 0, nullptr);
    t_jmenu* const menu = jmenu_new("proxypop"_sym, "proxypop"_sym, nullptr, nullptr, nullptr,
                                    nullptr, nullptr, nullptr, 0, 0, 0, nullptr);
    jmenu_add(menu, command);
    jmenu_popup(menu, window, screenx, screeny, nullptr);
    // Read straight after the popup, so the choice must have been delivered by the time
    // jmenu_popup returns.
    const long chosen = proxy->chosen;
    jmenu_free(menu);
    // Unbound before the proxy is freed, so that the symbol never points to a dead object.
    name->thing = before;
    object_free(proxy);
    return chosen;
}

// --- Classes

void enumeration_initclasses() {
    s_watcher_class = class_new("jmenu_pathwatcher", nullptr, (method)watcher_free,
                                sizeof(PathWatcher), nullptr, ATYPE_CANT, 0);
    class_addmethod(s_watcher_class, (method)watcher_filechanged, "filechanged", ATYPE_CANT, 0);

    s_jenum_class =
        class_new("jenum", (method)jenum_new, nullptr, sizeof(jenum), nullptr, ATYPE_CANT, 0);
    class_register("nobox"_sym, s_jenum_class);

    s_proxy_class = class_new("menu_proxy", nullptr, nullptr, sizeof(MenuProxy), nullptr, 0);
    class_addmethod(s_proxy_class, (method)proxy_enumerate, "enumerate", ATYPE_CANT, 0);
    // ATYPE_GIMME delivers the arguments as a count and atoms, which proxy_invoke expects; the
    // ATYPE_CANT methods get plain C arguments.
    class_addmethod(s_proxy_class, (method)proxy_invoke, "invoke", ATYPE_GIMME, 0);
    class_register("nobox"_sym, s_proxy_class);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
