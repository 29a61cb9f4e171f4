// The Parameters window: all parameters of a patcher, a search field, and the patcher's
// snapshot.
#include "files/userfolders/preferencefolder.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/windows/parameterstable.h"
#include "parameters/windows/windows.h"
#include "patcher/editing/stateedits.h"
#include "ui/following.h"
#include "ui/windows/ownercommands.h"
#include "ui/windows/toolwindow.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/jcolor.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/registry.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <cstdio>
#include <utility>

namespace {
// Shows the parameters of one hub in a window of its own and passes commands on to the patcher
// that owns the hub. Creation builds the window's patcher with a line and a table in it and
// attaches to these objects, to the owner and to the hub. From then on window_notify hears of
// them: the pointer to a freed object becomes null, and the end of the window's patcher frees the
// whole object later. The functions that enable commands therefore look at what is left before a
// command runs. Position and columns go to a preferences file and come back from it when the next
// window is made.
struct param_hub_window {
    object ob;
    void* obex;
    param_hub* hub;   // null once it is gone, as the next one
    _jpatcher* owner; // whose parameters they are
    object* patcher;  // the window
    object* view;
    object* ownerview; // tells when the owner has another name
    _jbox* line;       // below the toolbar
    tablebox* table;
};
} // namespace

static zubclass* s_class;
static constexpr char s_filename[] = "parameter_window.json";

// --- How the window was left

static _rect& remembered_rect() {
    // One rect for all these windows, as x, y, width and height: until something else is known, a
    // window opens at 50, 100 and is 1050 wide and 300 high.
    static _rect rect{50, 100, 1050, 300};
    return rect;
}

// Gives null when there is no folder or no file in it. Otherwise the caller owns the dictionary
// and has to free it.
static _dictionary* read_state() {
    t_pathid folder = 0;
    _dictionary* d = nullptr;
    if (preferences_path(nullptr, 0, &folder) || !path_exists(folder, s_filename))
        return nullptr;
    dictionary_read(s_filename, folder, &d);
    return d;
}

// The view may be about to close, when the window has forgotten it already.
static void savestate(param_hub_window* x, void* view) {
    // A reference, so reading the view's rect below also changes what the next window in this run
    // starts with, even if the file can't be written.
    _rect& rect = remembered_rect();
    t_pathid folder = 0;
    // Once the table has gone there are no columns to ask for, and writing would replace a good
    // state with nothing.
    if (!x->table || preferences_savefolder(s_filename, &folder))
        return;
    patcherview_get_rect(view, &rect);
    atom numbers[4];
    const double values[] = {rect.x, rect.y, rect.width, rect.height};
    for (int i = 0; i < 4; ++i)
        atom_setfloat(numbers + i, values[i]);
    _dictionary* const d = dictionary_new();
    dictionary_appendatoms(d, "rect"_sym, 4, numbers);
    // The state now belongs to d and goes with it when d is freed below.
    dictionary_appenddictionary(d, "state"_sym, parameterstable_getstate(x->table));
    dictionary_write(d, s_filename, folder);
    object_free(d);
}

static void restore_rect(_dictionary* d) {
    static bool restored;
    long count = 0;
    atom* numbers = nullptr;
    // The flag is set by the first call, whatever the file holds. Later windows in the same run
    // use the rect in memory, which savestate keeps newer than this dictionary's. An entry that
    // doesn't have exactly four numbers is ignored.
    if (std::exchange(restored, true) || dictionary_getatoms(d, "rect"_sym, &count, &numbers) ||
        count != 4)
        return;
    remembered_rect() = {atom_getfloat(numbers), atom_getfloat(numbers + 1),
                         atom_getfloat(numbers + 2), atom_getfloat(numbers + 3)};
}

// --- The patcher's snapshot. A device's parameters belong to the device.

static bool has_own_hub(const param_hub_window* x) {
    // False also when the owner has gone, so whoever gets true here may use x->owner without a
    // further test.
    return x->owner && jpatcher_get_hubholder(x->owner) == x->owner;
}

// The message is a template argument because a command's function is given nothing but the window:
// "snapshot" and "restore" each get a function. It needs an owner, which can_tell makes sure of.
template <symbol_text message> static void tell_owner(param_hub_window* x) {
    object_method_typed(x->owner, operator""_sym<message>(), 0, nullptr, nullptr);
}

template <symbol_text message> static long can_tell(param_hub_window* x, symbol*) {
    // An owner that has no method for the message leaves the command disabled.
    return has_own_hub(x) && zgetfn(x->owner, operator""_sym<message>());
}

static long can_restore(param_hub_window* x, symbol* command) {
    // can_tell comes first, so that an owner that is gone or that belongs to a device is never
    // asked.
    return can_tell<"restore">(x, command) && object_method(x->owner, "restoreenabled"_sym);
}

// The document that holds them, which what is typed here changes.
static void* document_window(const param_hub_window* x) {
    // A subpatcher is saved with the patcher at the top, so the search goes up there first and
    // then to the holder of its first view. The result is null without an owner or without such a
    // view.
    void* const view =
        x->owner ? jpatcher_get_firstview(jpatcher_get_toppatcher(x->owner)) : nullptr;
    return view ? object_method(view, "getholder"_sym) : nullptr;
}

template <symbol_text message> static void tell_document(param_hub_window* x) {
    object_method(document_window(x), operator""_sym<message>());
}

static long has_document(param_hub_window* x, symbol*) {
    return document_window(x) != nullptr;
}

static void backtodefault(param_hub_window* x) {
    object_method(x->hub, "backtodefault"_sym);
}

static long can_gobacktodefault(param_hub_window* x, symbol*) {
    return x->hub && has_own_hub(x);
}

// Within a device the answer is 0, whatever the owner's own attribute says.
static long getautosavesnapshotstate(param_hub_window* x) {
    return has_own_hub(x) ? object_attr_getlong(x->owner, "autosavesnapshot"_sym) : 0;
}

// The controller is asked first. The attribute is set directly here only if that call returns
// something other than zero.
static void setautosavesnapshotstate(param_hub_window* x, long on) {
    // A step of undo, as in the window of snapshots.
    if (has_own_hub(x) && jpatchercontroller_autosavesnapshot(x->owner, on))
        object_attr_setlong(x->owner, "autosavesnapshot"_sym, on);
}

// Parameters of subpatchers are listed, too, and each patcher has steps of its own.
static void* controller_of(const param_hub_window* x) {
    // If a parameter in a subpatcher was edited last, undo goes to that subpatcher's controller
    // and not to the owner's. With nothing edited or selected the table gives null, and the
    // owner's controller is taken.
    void* const changed = x->table ? parameterstable_patcher(x->table) : nullptr;
    auto* const patcher = changed ? (_jpatcher*)changed : x->owner;
    return patcher ? jpatcher_get_controller(patcher) : nullptr;
}

template <symbol_text command> static void step(param_hub_window* x) {
    patcherstep_run(controller_of(x), operator""_sym<command>());
}

// Asks the same controller that step would use at this moment, so the state of the menu and the
// effect of the command belong to the same patcher.
static long can_step(param_hub_window* x, symbol* command) {
    return patcherstep_isenabled(controller_of(x), command);
}

// --- What others say

static void follow_owner(param_hub_window* x) {
    // Run once when the window is made and again whenever the owner's "cansave" changes: 0
    // disables the table, anything else enables it.
    if (x->table && x->owner)
        parameterstable_setdisabled(x->table, !object_attr_getlong(x->owner, "cansave"_sym));
}

static void stretch_line(const param_hub_window* x) {
    _rect rect{};
    patcherview_get_rect(x->view, &rect);
    // Of the view's rect only the width is kept. The line stays at the top and one unit high,
    // which is why the table begins at 1.
    rect = {0, 0, rect.width, 1};
    if (x->line)
        jbox_set_rect_for_view(x->line, x->view, &rect);
}

// Needs both the owner and the window's patcher; the callers test for them.
static void set_title(const param_hub_window* x) {
    const std::string title = toolwindow_titlewithname(format_tr("Parameter Objects in %s"),
                                                       jpatcher_get_name(x->owner)->name);
    object_attr_setsym(x->patcher, "title"_sym, gensym(title.c_str()));
}

static void window_notify(param_hub_window* x, symbol*, symbol* message, void* sender, void* data) {
    if (message == "free"_sym) {
        object_detach_byptr(x, sender);
        // Compared before the loop, which sets x->patcher to null if that is the sender.
        const bool ends = sender == x->patcher;
        // Any of these that kept its address would be used after its end, by the commands or by
        // window_free.
        for (object** kept : {&x->patcher, &x->view, &x->ownerview, (object**)&x->line,
                              (object**)&x->table, (object**)&x->owner, (object**)&x->hub})
            if (*kept == sender)
                *kept = nullptr;
        // Put off because the patcher is still in the middle of being freed and this method still
        // runs on x. By then x->patcher is null, so window_free doesn't free it a second time.
        if (ends)
            defer_low(x, (method)object_free, nullptr, 0, nullptr);
    } else if (message == "visibilitychanged"_sym && x->view) { // of a column
        savestate(x, x->view);
    } else if (message == "attr_modified"_sym && data) {
        // The data is the attribute that changed, and its name is compared together with the
        // sender: "rect" counts from the window's view, "title" from the owner's view.
        const auto* const name = (symbol*)object_method(data, "getname"_sym);
        if (sender == x->view && name == "rect"_sym)
            stretch_line(x);
        else if (sender == x->ownerview && name == "title"_sym && x->owner && x->patcher)
            set_title(x);
        else if (sender == x->owner && name == "autosave"_sym) // under whichever of its names
            object_notify(x, "updateautosavesnapshotstate"_sym, nullptr);
        else if (sender == x->owner && name == "cansave"_sym)
            follow_owner(x);
    }
}

static void performsearch(param_hub_window* x, const char* text) {
    // No text counts as empty text, which shows all rows again.
    if (x->table)
        parameterstable_search(x->table, text ? text : "");
}

// --- Life

static void hear(param_hub_window* x, void* other) {
    // Null is passed over, so a caller may hand in what might not exist. What is attached here has
    // to be detached in window_free, unless it was freed earlier.
    if (other)
        object_attach_byptr_register(x, other, "nobox"_sym);
}

// Returns false if no view came about. What was made up to then stays in x, and the caller frees
// it by freeing x.
static bool make_patcher(param_hub_window* x) {
    _dictionary* const saved = read_state();
    if (saved)
        restore_rect(saved);
    const _rect rect = remembered_rect();
    x->patcher = toolwindow_newpatcher(rect, "", "parameterwindow");
    if (x->patcher)
        set_title(x);
    if (x->patcher)
        x->line =
            toolwindow_newbox(x->patcher, "rondo.line", {0, 0, rect.width, 1}, dictionary_new());
    // Takes what the line leaves: in a window 300 high the table starts at 1 and is 299 high.
    x->table = x->patcher ? toolwindow_addtable(x->patcher, "param_hub_windata",
                                                {0, 1, rect.width, rect.height - 1})
                          : nullptr;
    if (x->line) {
        jcolor_linkcolor(x->line, "toolbar_disabled_active"_sym, "linecolor"_sym);
        hear(x, x->line);
    }
    if (x->table) {
        hear(x, x->patcher);
        hear(x, x->table);
        object_attr_setobj(x->table, "owner"_sym, x);
        // The view is looked up only after the window has been made visible by this.
        object_method(x->patcher, "vis"_sym);
        // Tested again, because the patcher has been heard since just above: if it ended while
        // being shown, window_notify has set the pointer to null.
        x->view = x->patcher ? (object*)jpatcher_get_firstview(x->patcher) : nullptr;
    }
    void* state = nullptr;
    // The state lies inside the saved dictionary, so it has to be applied before that is freed.
    if (x->view && saved && !dictionary_getdictionary(saved, "state"_sym, &state))
        parameterstable_setstate(x->table, (_dictionary*)state);
    if (saved)
        object_free(saved);
    if (!x->view)
        return false;
    hear(x, x->view);
    object_attr_setobj(x->view, "owner"_sym, x);
    return true;
}

static void* param_hub_window_new(param_hub* hub) {
    auto* const x = hub->data->owner ? (param_hub_window*)object_alloc(s_class) : nullptr;
    if (!x)
        return nullptr;
    // Both are set before make_patcher, which takes the title from the owner's name.
    x->hub = hub;
    x->owner = hub->data->owner;
    hear(x, x->owner);
    hear(x, hub);
    if (!make_patcher(x)) {
        object_free(x);
        return nullptr;
    }
    follow_owner(x);
    // From now on window_notify hears when the owner's title changes, and writes the window's
    // title anew.
    object_follow(x, x->ownerview, jpatcher_get_firstview(x->owner));
    parameterstable_follow(x->table, hub);
    // The table inside the tablebox is heard as well. No field of x points to it, so window_free
    // detaches from it separately.
    hear(x, x->table->table);
    return x;
}

static void window_free(param_hub_window* x) {
    // Goes first, as the inner table can be reached only through x->table, which the next
    // statement clears.
    if (x->table)
        object_detach_byptr(x, x->table->table);
    // The whole list is built before the first detach, so all these fields are already null when
    // one of the others could call back.
    for (object* heard :
         {(object*)std::exchange(x->owner, nullptr), (object*)std::exchange(x->hub, nullptr),
          std::exchange(x->view, nullptr), std::exchange(x->ownerview, nullptr),
          (object*)std::exchange(x->line, nullptr), (object*)std::exchange(x->table, nullptr)})
        if (heard)
            object_detach_byptr(x, heard);
    // Last, when nothing is heard any more. The pointer is null if the window closed by itself.
    object_freefollowed(x, x->patcher);
}

void param_hub_window_init() {
    // A second call must not register the class again. s_class is set at the very end, when the
    // class is complete.
    if (s_class)
        return;
    parameterstable_initclass();
    zubclass* const c =
        class_new("param_hub_window", (method)param_hub_window_new, (method)window_free,
                  sizeof(param_hub_window), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(param_hub_window, obex));
    const messagerow messages[] = {
        {"notify", (method)window_notify},
        {"getviewer", (method)table_of<param_hub_window>},
        {"getpatcherview", (method)view_of<param_hub_window>},
        {"updatecommand", (method)owner_updatecommand},
        {"performsearch", (method)performsearch},
        {"getautosavesnapshotstate", (method)getautosavesnapshotstate},
        {"setautosavesnapshotstate", (method)setautosavesnapshotstate},
        {"savestate", (method)savestate},
    };
    class_addmessages(c, messages);
    using window = param_hub_window;
    // Each command has a function that runs it and one that enables it. can_step is handed the
    // command's symbol and so serves undo and redo alike, while the functions that run get the
    // window alone and carry the name as a template argument. The last two entries run nothing and
    // are enabled at all times.
    const struct {
        const char* name;
        method run, enabled;
    } commands[] = {
        {"snapshotpatcher", (method)toolwindow_command<window, tell_owner<"snapshot">>,
         (method)can_tell<"snapshot">},
        {"restorepatchersnapshot", (method)toolwindow_command<window, tell_owner<"restore">>,
         (method)can_restore},
        {"backtodefault", (method)toolwindow_command<window, backtodefault>,
         (method)can_gobacktodefault},
        {"windsave", (method)toolwindow_command<window, tell_document<"save">>,
         (method)has_document},
        {"windsaveas", (method)toolwindow_command<window, tell_document<"saveas">>,
         (method)has_document},
        {"undo", (method)toolwindow_command<window, step<"undo">>, (method)can_step},
        {"redo", (method)toolwindow_command<window, step<"redo">>, (method)can_step},
        {"sidebarsearchbarenabler", (method)toolwindow_nothing, (method)toolwindow_always},
        {"autosavesnapshotenabler", (method)toolwindow_nothing, (method)toolwindow_always},
    };
    for (const auto& each : commands)
        class_addcommand(c, each.run, each.enabled, nullptr, each.name);
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
