/*
 * Lists the snippet and patcher files that can be pasted into each kind of patcher, and turns a
 * chosen menu item back into its file. Opening a context menu invalidates the matching command
 * unless its list is marked current. The listing methods then fill the menu and, beside it, a
 * table of files for that command. A chosen item is looked up in this table, so it can be found
 * only after its command has been listed.
 */
#include "app/pastefrom.h"

#include "app/commands.h"
#include "browser/snippets.h"
#include "files/types/filetype.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/defaults/folders.h"
#include "ui/menus/enumeration.h"
#include "zub/dictionary.h"
#include "zub/hashtab.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/translation.h"

#include <cstring>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

// --- Which files a kind of patcher can take

static symbol* snippet_type(const char* name, short folder) {
    _dictionary* file = nullptr;
    symbol* type = nullptr;
    // The type stands in the file under patcher, snippetinfo, type. This parses the whole file, so
    // the filters below look at the name or the file type first.
    if (!dictionary_read(name, folder, &file))
        dictionary_getsym(dictionary_in(dictionary_in(file, "patcher"_sym), "snippetinfo"_sym),
                          "type"_sym, &type);
    object_free(file);
    return type ? type : ""_sym;
}

static long skip_for_boxes(uint32_t, const char* name, short folder) {
    // Filters return nonzero to leave a file out. Patchers are taken here by name alone; a snippet
    // is opened, and left out if it names a type.
    if (strstr(name, ".zubpat"))
        return 0;
    return !strstr(name, ".zubsnip") || *snippet_type(name, folder)->name;
}

static bool is_snippet(const char* name, short folder, symbol* type) {
    return strstr(name, ".zubsnip") && snippet_type(name, folder) == type;
}

static long skip_for_audio(uint32_t type, const char* name, short folder) {
    // Takes a file of the right type without opening it; others must be snippets marked fexoaudio.
    return type != filetype("fDSP") && !is_snippet(name, folder, "fexoaudio"_sym);
}

static long skip_for_video(uint32_t type, const char* name, short folder) {
    return type != filetype("fVBL") && !is_snippet(name, folder, "fexovurble"_sym);
}

namespace {
// The name is also the ending of two others: for box, the menu patchercontextmenu_box and the
// command pastefrom_box.
struct SnippetKind {
    const char* name;
    jmenu_filter skip;
    bool current = false; // the context menu lists what there is
};
} // namespace

// The order matters: zub_listclippings<1> uses the second row.
static SnippetKind s_kinds[] = {
    {"box", skip_for_boxes}, {"dsp.fexo", skip_for_audio}, {"vbl.fexo", skip_for_video}};

// --- The lists

static auto& files_by_command() {
    // Allocated and never freed, so no destructor takes the tables away while the program exits.
    static auto& tables = *new std::unordered_map<_jcommand*, _hashtab*>;
    return tables;
}

static std::string title_of(t_pathid folder) {
    if (folder == path_userzubfolder())
        return str_tr("User Snippets");
    if (folder == path_getsupportpath())
        return "Vx9";
    char name[FILE_NAME_SIZE] = "";
    t_pathid parent = 0;
    path_getname(folder, name, &parent);
    return name;
}

static void list_snippets(const SnippetKind& kind, t_jmenu* menu, _jcommand* command) {
    jmenu_clearenums(menu, command);
    // A reference to the map's slot, null the first time. The old table goes together with the
    // items just cleared, and the new one lands in the same slot, where pastefrom_getfile looks.
    _hashtab*& files = files_by_command()[command];
    object_free(files);
    files = hashtab_new(0);

    std::vector<t_pathid> folders = package_folders("clippings", 1);
    if (const t_pathid own = snippet_getuserfolder())
        folders.push_back(own);
    else if (const t_pathid home = path_userzubfolder();
             home && !jcommand_iswatchingpath(command, home))
        jcommand_watchpath(command, home, 0); // until the first snippet is saved there
    const std::vector<t_pathid> snippets = package_folders("snippets", 0);
    folders.insert(folders.end(), snippets.begin(), snippets.end());
    // Listing happens again and again, so folders already watched are passed over.
    for (const t_pathid folder : folders)
        if (!jcommand_iswatchingpath(command, folder))
            jcommand_watchpath(command, folder, 0);

    // Folders with the same parent share a submenu. If a package has both clippings and snippets,
    // the second folder finds the first one's submenu here and appends to it.
    std::unordered_map<symbol*, t_jmenu*> made;
    for (const t_pathid folder : folders) {
        char name[FILE_NAME_SIZE] = "";
        t_pathid parent = 0;
        path_getname(folder, name, &parent);
        const std::string title = title_of(parent);
        symbol* const id = folder_menu_name(title.c_str(), command->name->name, parent);
        t_jmenu*& inner = made[id];
        if (!inner)
            inner = jmenu_new(id, gensym(title.c_str()), nullptr, nullptr, nullptr, nullptr,
                              nullptr, nullptr, 0, MENU_GENERATED | MENU_FOLDER, 0, nullptr);
        // Puts a submenu into the menu just once, with its first items. If the first folder gives
        // 0 items and the second 3, it is added after the second; a third folder finds it filled
        // and adds nothing.
        const bool isnew = inner->items->empty();
        jmenu_enumerate_path(inner, command, folder,
                             ENUMERATE_SUBFOLDERS | ENUMERATE_NOSUFFIX | ENUMERATE_APPEND,
                             kind.skip, 0, files, command->name->name);
        if (isnew && !inner->items->empty())
            jmenu_appenditem(menu, jmenuitem_new(ITEM_SUBMENU, command, inner), title.c_str());
    }
    // Submenus without items were never put into the menu, so nothing else would free them.
    for (const auto& [id, inner] : made)
        if (inner->items->empty())
            jmenu_free(inner);
}

template <int kind> static void zub_listclippings(void*, t_jmenu* menu, _jcommand* command) {
    list_snippets(s_kinds[kind], menu, command);
}

void pastefrom_refresh(symbol* menu) {
    constexpr std::string_view prefix = "patchercontextmenu_";
    const std::string_view name = menu->name;
    if (!name.starts_with(prefix))
        return;
    for (SnippetKind& kind : s_kinds)
        if (name.substr(prefix.size()) == kind.name && !kind.current) {
            // Stays set until zub_dbupdated, so opening the same menu again doesn't scan the
            // folders anew.
            kind.current = true;
            jmenu_command_invalidate(gensym((std::string("pastefrom_") + kind.name).c_str()),
                                     nullptr, "zub"_sym->thing);
        }
}

static void zub_dbupdated(void*) {
    // Only marks the lists as old; each is invalidated when its context menu is next refreshed.
    for (SnippetKind& kind : s_kinds)
        kind.current = false;
}

static void zub_updateclippings(void* x) {
    zub_dbupdated(x);
    // This command isn't one of the kinds above, so no context menu would invalidate it.
    jmenu_command_invalidate("pastefrom"_sym, nullptr, "zub"_sym->thing);
}

long pastefrom_getfile(long item, uint32_t* type, char* name, short* folder) {
    const auto found = files_by_command().find(jcommand_fromid(item));
    // The test for a missing table must come first, since the lookup reads found->second. Using
    // find also avoids adding an empty slot for an unknown command.
    return found == files_by_command().end() ||
                   jmenu_enumerate_getfile(found->second, item, type, name, folder, nullptr)
               ? KERR_GENERIC
               : KERR_NONE;
}

std::span<const command> pastefrom_commands() {
    // The number in each listing method is its row in s_kinds, and the names must agree: dsp.fexo
    // is 1.
    static const command rows[] = {
        {"listclippings_box", (method)zub_listclippings<0>, {ATYPE_CANT}},
        {"listclippings_dsp.fexo", (method)zub_listclippings<1>, {ATYPE_CANT}},
        {"listclippings_vbl.fexo", (method)zub_listclippings<2>, {ATYPE_CANT}},
        {"dbupdated", (method)zub_dbupdated, {ATYPE_CANT}},
        {"updateclippings", (method)on_mainthread<zub_updateclippings>, {}},
    };
    return rows;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
