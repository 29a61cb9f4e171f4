/*
 * Shows a numbered list of search folders in a tool window and carries out the commands on it, for
 * the application or for an owner object. The commands take the selected rows from the table in
 * viewer, change the slots through the pathslot_ functions and end, where they changed something,
 * in update, which renews both the rows and the states of the commands. patcher and viewer are
 * null while no window is open. The object outlives its window, and filepreferences_doshow then
 * builds another. The application has one such object, made at the first
 * filepreferences_showsearchpath and freed when the program quits.
 */
#include "ui/dialogs/filepreferences.h"

#include "files/searchpath/pathslots.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/symbol_literal.h"
#include "ui/dialogs/fpviewer.h"
#include "ui/following.h"
#include "ui/windows/ownercommands.h"
#include "ui/windows/toolwindow.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/preferences.h"
#include "zub/quit.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <functional>
#include <vector>

struct filepreferences {
    object ob;
    void* obex;
    object* patcher;  // null while there is no window
    fpviewer* viewer; // in it
    object* owner;    // whose folders they are; null: the application's
    symbol* title;
    // Read once, by make_patcher, so a change shows only in the next window that is built.
    int8_t showincludeincollective;
};

static zubclass* s_class;
static filepreferences* s_searchpath; // the application's

// make_patcher has attached this object to the patcher. When that is freed, viewer must be
// forgotten too, as the box lived in it: selected_slots and update would otherwise use freed
// memory. Listeners get "wclose" after both are null, so one that calls back finds the window
// closed.
static void filepreferences_notify(filepreferences* x, symbol*, symbol* message, void* sender,
                                   void*) {
    if (message != "free"_sym || sender != x->patcher)
        return;
    x->patcher = nullptr;
    x->viewer = nullptr;
    object_notify(x, "wclose"_sym, nullptr);
}

// --- Commands

static std::vector<long> selected_slots(const filepreferences* x) {
    std::vector<long> slots;
    // The row ids are the slot numbers, in a block that ends with null and that the caller frees.
    // Slots count from 1, so none of them can end the list early. Without a window the result is
    // empty.
    void** const rows = x->viewer ? jdataview_getselectedrows(x->viewer->table) : nullptr;
    for (void** row = rows; row && *row; ++row)
        slots.push_back((long)*row);
    if (rows)
        sysmem_freeptr(rows);
    return slots;
}

static void update(filepreferences* x) {
    if (x->viewer)
        fpviewer_update(x->viewer);
    object_method(x, "refreshcommands"_sym);
}

static void addpath(filepreferences* x) {
    long slot = pathslot_getprefsize(x->owner) + 1;
    // The application's list can end just before read-only places, which the user may not fill.
    // With a size of 2, and 3 and 4 read-only, the new folder goes to 5.
    while (!x->owner && pathslot_isreadonly(nullptr, slot))
        ++slot;
    pathslot_addslot(x->owner, slot, nullptr, PATHSLOT_SUBFOLDERS, nullptr, 0);
    update(x);
}

// Later slots move up, so the last goes first.
static void removepath(filepreferences* x) {
    std::vector<long> slots = selected_slots(x);
    std::sort(slots.begin(), slots.end(), std::greater<>());
    for (const long slot : slots) {
        if (pathslot_isreadonly(x->owner, slot))
            continue;
        if (x->owner) {
            pathslot_removeslot(x->owner, slot);
            continue;
        }
        const bool last = slot == pathslot_getprefsize(nullptr);
        pathslot_setpath(nullptr, slot, "<none>"_sym);
        if (last) {
            pathslot_setflags(nullptr, slot, 0);
            pathslot_setname(nullptr, slot, "<none>"_sym);
        }
    }
    if (!x->owner)
        path_saveprefpaths();
    update(x);
}

static void listpaths(filepreferences* x) {
    const sysmem_handle text = pathslot_listpaths(x->owner);
    if (!text)
        return;
    if (void* const editor = object_new("nobox"_sym, "jed"_sym, nullptr, 0L)) {
        // The text stays ours and is freed below, whether or not there is an editor to show it.
        object_method(editor, "settext"_sym, *text, "utf-8"_sym);
        object_attr_setsym(editor, "title"_sym, gensym(str_tr("Path List")));
    }
    sysmem_freehandle(text);
}

static void revealinfinder(filepreferences* x) {
    void* const workspace = object_new("nobox"_sym, "workspace"_sym);
    for (const long slot : selected_slots(x)) {
        symbol* const path = pathslot_getpath(x->owner, slot);
        t_pathid folder = 0;
        char name[PATH_NAME_SIZE];
        // path_frompathname gives 0 when it could split the path into a folder and a name, the two
        // things that the workspace is asked with. Empty slots and paths that don't resolve are
        // skipped, and the rest of the selection still gets its turn.
        if (workspace && path != "<none>"_sym && !path_frompathname(path->name, &folder, name))
            object_method(workspace, "revealinfinder"_sym, (long)folder, name);
    }
    object_free(workspace);
}

static long can_add(filepreferences*, symbol*) {
    return 1;
}

// The first selected row alone decides. removepath tests every slot again and passes over the
// read-only ones.
static long can_remove(filepreferences* x, symbol*) {
    const std::vector<long> slots = selected_slots(x);
    return !slots.empty() && !pathslot_isreadonly(x->owner, slots.front());
}

static long can_list(filepreferences* x, symbol*) {
    // listpaths needs the "jed" class for its editor, so the command is off where that is missing.
    return pathslot_getprefsize(x->owner) > 0 && class_findbyname("nobox"_sym, "jed"_sym);
}

static long can_reveal(filepreferences* x, symbol*) {
    return !selected_slots(x).empty();
}

// fpviewer sends this too, through its owner, when rows are selected or unselected, because
// can_remove and can_reveal depend on the selection.
static void refreshcommands(filepreferences* x) {
    if (void* const view = x->patcher ? jpatcher_get_firstview(x->patcher) : nullptr)
        object_method(view, "commandupdate"_sym);
}

// --- The window

static void make_patcher(filepreferences* x) {
    constexpr double width = 585, height = 380;
    x->patcher =
        toolwindow_newpatcher({200, 100, width, height}, x->title->name, "filepreferenceswindow");
    if (!x->patcher)
        return;
    // Attached before the viewer is made, so the patcher's end is noticed even when there is no
    // viewer.
    object_attach_byptr_register(x, x->patcher, "nobox"_sym);
    // The class has to exist before the patcher is asked for such a box. Later calls return at
    // once.
    fpviewer_initclass();
    x->viewer = (fpviewer*)newobject_sprintf(
        x->patcher,
        "@zubclass fpviewer @patching_rect 0. 0. %.6f %.6f @fontname \"%s\" @fontsize 14. "
        "@rowheight 22.",
        width, height, preferences_getsystemfontname()->name);
    if (!x->viewer) {
        post("could not make fpviewer");
        return;
    }
    // Two different owners: the viewer reports its selection to this object, while the slots
    // belong to x->owner. The rows are added later, by the update in filepreferences_doshow.
    object_attr_setobj(x->viewer, "owner"_sym, x);
    fpviewer_build(x->viewer, x->owner, x->showincludeincollective != 0);
}

void filepreferences_doshow(void* object) {
    auto* const x = (filepreferences*)object;
    if (!x->patcher)
        make_patcher(x);
    if (!x->patcher)
        return;
    object_method(x->patcher, "vis"_sym);
    // Read again, because filepreferences_notify clears the field if the patcher is freed during
    // "vis".
    if (void* const view = x->patcher ? jpatcher_get_firstview(x->patcher) : nullptr)
        object_attr_setobj(view, "owner"_sym, x);
    update(x);
}

// --- Life

static void* filepreferences_new(object* owner) {
    auto* const x = (filepreferences*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->owner = owner;
    x->title = gensym(str_tr("File Preferences"));
    return x;
}

static void filepreferences_free(filepreferences* x) {
    if (s_searchpath == x)
        s_searchpath = nullptr;
    // Cleared first, so that nothing reaches for the viewer while the patcher that holds it goes.
    x->viewer = nullptr;
    object_freefollowed(x, x->patcher);
}

void filepreferences_initclass() {
    zubclass* const c =
        class_new("filepreferences", (method)filepreferences_new, (method)filepreferences_free,
                  sizeof(filepreferences), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(filepreferences, obex));
    class_addmethod(c, (method)filepreferences_notify, "notify", ATYPE_CANT, 0);
    class_addmethod(c, (method)owner_updatecommand, "updatecommand", ATYPE_CANT, 0);
    class_addmethod(c, (method)refreshcommands, "refreshcommands", ATYPE_CANT, 0);
    const attributerow rows[] = {
        {.name = "owner",
         .type = "object",
         .flags = ATTR_FLAG_USER_NOSET,
         .offset = offsetof(filepreferences, owner)},
        {.name = "title", .type = "symbol", .offset = offsetof(filepreferences, title)},
        {.name = "showincludeincollective",
         .type = "char",
         .flags = ATTR_FLAG_USER_NOSET,
         .offset = offsetof(filepreferences, showincludeincollective)},
    };
    class_addrows(c, rows);
    class_addcommand(c, (method)toolwindow_command<filepreferences, addpath>, (method)can_add,
                     nullptr, "addpath");
    class_addcommand(c, (method)toolwindow_command<filepreferences, removepath>, (method)can_remove,
                     nullptr, "removepath");
    class_addcommand(c, (method)toolwindow_command<filepreferences, listpaths>, (method)can_list,
                     nullptr, "listpaths");
    class_addcommand(c, (method)toolwindow_command<filepreferences, revealinfinder>,
                     (method)can_reveal, nullptr, "revealinfinder");
    class_register("nobox"_sym, c);
    s_class = c;
}

// filepreferences_free sets s_searchpath to null, so nothing is left to do here if the object went
// earlier.
static void free_searchpath() {
    if (s_searchpath)
        object_free(s_searchpath);
}

void filepreferences_showsearchpath() {
    if (!s_searchpath) {
        // The null is the owner. In the pathslot_ calls it stands for the application, and
        // removepath saves the preferences only then.
        s_searchpath = (filepreferences*)object_new("nobox"_sym, "filepreferences"_sym, nullptr);
        if (!s_searchpath)
            return;
        quittask_install((method)free_searchpath, nullptr);
    }
    filepreferences_doshow(s_searchpath);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
