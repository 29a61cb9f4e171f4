// "snapshotwindow": the snapshots of the object that is selected in a patcher, or of the patcher
// itself, in a page of its sidebar or a window of their own. A patcher with one box.
//
// Made with the object whose snapshots are shown first, and the view that has the sidebar. Both may
// be null.

#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/patcheraround.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/valueatoms.h"
#include "parameters/parameters.h"
#include "patcher/editing/stateedits.h"
#include "patcher/snapshots/snapshotlist.h"
#include "patcher/startupclasses.h"
#include "ui/following.h"
#include "ui/snapshots/snapshotlistview.h"
#include "ui/windows/ownercommands.h"
#include "ui/windows/toolwindow.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jcolor.h"
#include "zub/jpatchercontroller.h"
#include "zub/menu.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/qelem.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <cstddef>
#include <cstdio>

namespace {

// One sidebar page or window. The patcher, view, tracked view, application, shown object and
// parameters are followed: their notices arrive in notify, and hear_end clears the pointer when
// one of them goes. The list is a box in the patcher and goes with it, so its pointer is cleared
// along with the patcher. A null host decides much: such a window keeps the object it was made
// with, while a sidebar page goes after the selection in the tracked view.
struct snapshotwindow {
    object header;
    void* obex;
    object* patcher; // its own, as the next two
    object* view;
    snapshotlistview* list;
    object* host;    // null: a window of its own
    object* holder;  // the window around the host
    object* tracked; // the view whose selection decides what is shown
    object* application;
    object* shown;      // the object with the snapshots, or null
    object* parameters; // of the shown patcher, whose snapshots keep them, or null
    qelem* kept;        // set when these are others: an element for all that go at once
    char dragging;
};

zubclass* s_class;
bool s_showpatcher = true; // with nothing selected. For all windows

// --- Watching others

// A window of its own stays with its object.
void* patcher_of(const snapshotwindow* x) {
    // A sidebar page, or a window that has lost its object, goes by the tracked view. That is null
    // for a window of its own, which then has no patcher and so no undo.
    if (x->host || !x->shown)
        return x->tracked ? patcherview_get_patcher(x->tracked) : nullptr;
    return jpatcher_is_patcher(x->shown) ? x->shown : patcher_around(x->shown);
}

object* controller_of(const snapshotwindow* x) {
    void* const patcher = patcher_of(x);
    return patcher ? (object*)jpatcher_get_controller(patcher) : nullptr;
}

// To be called when something that the enabling functions below look at has changed.
void refreshcommands(snapshotwindow* x) {
    if (void* const view = x->patcher ? jpatcher_get_firstview(x->patcher) : nullptr)
        object_method(view, "commandupdate"_sym);
}

// --- The object whose snapshots are shown

void set_title(snapshotwindow* x) {
    // hear_end comes here through show, perhaps after the patcher has gone.
    if (!x->patcher)
        return;
    char name[512] = "";
    if (x->shown && object_classname(x->shown) == "jpatcher"_sym)
        strncpy_zero(name, "patcher", sizeof(name));
    else if (x->shown && zgetfn(x->shown, "helpname"_sym))
        object_method(x->shown, "helpname"_sym, name);
    // Both for objects without a "helpname" method and for those that leave the name empty. A
    // class "abc" gives "abc snapshots", before translation.
    if (x->shown && !*name)
        strncpy_zero(name, object_classname(x->shown)->name, sizeof(name));
    char title[1024];
    if (x->shown)
        snprintf(title, sizeof(title), format_tr("%s snapshots"), name);
    else
        strncpy_zero(title, str_tr("snapshots"), sizeof(title));
    object_attr_setsym(x->patcher, "title"_sym, gensym(title));
}

// The one way to change what is shown. The pointer is changed first, because the title and the
// commands read it. Calling it with the object that is shown already is fine and refreshes
// everything.
void show(snapshotwindow* x, object* next) {
    object_follow(x, x->shown, next);
    // Parameters matter only for a patcher. For another object this becomes null, and notify then
    // hears no parameter changes.
    object_follow(x, x->parameters,
                  next && jpatcher_is_patcher(next)
                      ? parameter_get_hub_for_patcher(jpatcher_get_hubholder(next), 1)
                      : nullptr);
    if (x->list)
        object_attr_setobj(x->list, "refobject"_sym, next);
    set_title(x);
    object_notify(x, "updateautosavesnapshotstate"_sym, nullptr);
    refreshcommands(x);
}

// The list says what isn't kept, and offers a new one while something is.
void show_kept(snapshotwindow* x) {
    // The object is the same as before; setting it again makes the list update its rows and leaves
    // a name that is being typed.
    if (x->list)
        object_attr_setobj(x->list, "refobject"_sym, x->shown);
    refreshcommands(x);
}

void resize(snapshotwindow* x) {
    _rect rect;
    // A result other than zero means that there is no rectangle to use.
    if (!x->view || !x->list || patcherview_get_rect(x->view, &rect))
        return;
    // The rectangle says where the view lies, but the list is placed within it, so it starts at
    // the view's own corner.
    rect.x = rect.y = 0;
    jbox_set_rect_for_view(x->list, x->view, &rect);
}

// The object of the one selected box, if it can have snapshots. "any" is also true for two boxes
// or an unsuitable one, so the caller can tell "nothing selected" from "nothing to show".
object* selected_object(snapshotwindow* x, bool* any) {
    long count = 0;
    atom* boxes = nullptr;
    object_attr_getvalueof(x->tracked, "selectedboxes"_sym, &count, &boxes);
    *any = count > 0;
    auto* const box = count == 1 ? atom_getobj(boxes) : nullptr;
    // The first atom has been read by now; the array was handed over by the attribute and is freed
    // here in all cases.
    sysmem_freeptr(boxes);
    auto* const one = box ? (object*)jbox_get_object(box) : nullptr;
    return one && object_method(one, "cansnapshot"_sym) ? one : nullptr;
}

const char* why_empty(bool selected) {
    if (!selected)
        return str_tr("Select an object to see its snapshots.");
    // The hint helps only while an empty selection brings up the patcher.
    return s_showpatcher ? str_tr("The selection has no snapshots. Click an empty place to see "
                                  "those of the patcher.")
                         : str_tr("The selection has no snapshots.");
}

// Decides anew what is shown, after a change of selection, tab, visibility or list. A hidden view
// skips this and catches up when its "visible" attribute changes.
void check_selection(snapshotwindow* x) {
    if (!x->view || !object_attr_getchar(x->view, "visible"_sym))
        return;
    bool any = false;
    // A window of its own keeps its object. A sidebar page with two boxes selected gets null here
    // and keeps it, since "any" is true; with none selected the next step may choose the patcher.
    object* next = !x->host ? x->shown : x->tracked ? selected_object(x, &any) : nullptr;
    if (x->host && !any) {
        void* const patcher = patcher_of(x);
        next = s_showpatcher && patcher && zgetfn(patcher, "cansnapshot"_sym) ? (object*)patcher
                                                                              : nullptr;
    }
    // Updating the rows would disturb the typing. If another object comes, this doesn't hold and
    // the list drops the edit itself.
    if (next == x->shown && x->list && x->list->rowtoedit != -1)
        return; // a name is being typed
    // Set before show, which updates the list that displays it.
    if (x->list)
        x->list->whyempty = why_empty(any);
    show(x, next);
    resize(x);
}

void follow_window(snapshotwindow* x, object* window) {
    // Only a sidebar page follows tabs, and only those in the window around its host.
    if (!window || !x->host || window != x->holder)
        return;
    void* const front = object_method(window, "getassoc"_sym);
    // Its own view came to the front, which says nothing about the tab beside it.
    if (front == x->view)
        return;
    void* view = nullptr;
    object_method(x->host, "currenttabpatcherview"_sym, &view);
    if (view == x->tracked)
        return;
    // The new view has to be in place first, as check_selection reads the selection from it.
    object_follow(x, x->tracked, view);
    check_selection(x);
}

// --- Commands

long selected(const snapshotwindow* x) {
    // A row of 0 or more thus also proves that there are an object and a list. The commands below
    // rely on that and don't check again.
    return x->shown && x->list ? object_attr_getlong(x->list, "selectedsnapshot"_sym) : -1;
}

long ask(const snapshotwindow* x, symbol* message, long value = 0) {
    return x->shown ? (long)object_method(x->shown, message, value) : 0;
}

// The object must not be null. The atoms live until the end of the caller's statement, so the
// receiver can read them during the call.
void send(const snapshotwindow* x, symbol* message, std::initializer_list<atom> atoms) {
    object_method_typed(x->shown, message, (long)atoms.size(), (atom*)atoms.begin(), nullptr);
}

void restore(snapshotwindow* x) {
    if (const long row = selected(x); row >= 0)
        send(x, "restore"_sym, {long_value(row)});
}

void take(snapshotwindow* x) {
    const long row = selected(x);
    if (row < 0)
        return;
    // Lasts to the end of the function, so both steps belong to one edit.
    const SnapshotEdit editing(x->shown);
    object_method(x->shown, "setcurrentsnapshot"_sym, row); // the object is as this one says then
    send(x, "snapshot"_sym, {long_value(row)});
}

// Only marks the row; the list does the rest.
void rename_selected(snapshotwindow* x) {
    if (const long row = selected(x); row >= 0)
        object_attr_setlong(x->list, "rowtoedit"_sym, row);
}

// Whoever adds one goes on with its name.
void add(snapshotwindow* x) {
    if (!x->shown || !x->list)
        return;
    auto* const name =
        (symbol*)object_method(x->shown, "proposename"_sym, x->list->lastselectedrow);
    {
        const SnapshotEdit editing(x->shown);
        // The count serves as the index: with snapshots 0 to 2 the new one becomes 3, at the end.
        send(x, "addsnapshot"_sym,
             {long_value(ask(x, "getnumsnapshots"_sym)), {ATYPE_SYM, {.as_sym = name}}});
    }
    // Adding sends notices that may have changed what is shown, so both are checked again. The
    // edit has ended by now, and the object says which snapshot is current.
    if (x->shown && x->list)
        object_attr_setlong(x->list, "selectedsnapshot"_sym, ask(x, "getcurrentsnapshot"_sym));
    // Reads the selection back from the list. Without a view nothing is selected, and no name is
    // edited.
    rename_selected(x);
}

void delete_selected(snapshotwindow* x) {
    const long row = selected(x);
    if (row < 0)
        return;
    const SnapshotEdit editing(x->shown);
    send(x, "deletesnapshot"_sym, {long_value(row)});
}

void export_selected(snapshotwindow* x) {
    if (const long row = selected(x); row >= 0)
        send(x, "exportsnapshot"_sym, {long_value(row)});
}

void export_all(snapshotwindow* x) {
    if (x->shown)
        object_method(x->shown, "exportallsnapshots"_sym);
}

void import(snapshotwindow* x) {
    if (!x->shown)
        return;
    const SnapshotEdit editing(x->shown);
    object_method(x->shown, "importsnapshots"_sym);
}

// The sidebar belongs to the tracked view, so the command goes there.
void close_sidebar(snapshotwindow* x) {
    if (x->tracked)
        object_handlecommand(x->tracked, "closesidebar"_sym, 0, nullptr, nullptr);
}

void toggle_patcher(snapshotwindow* x) {
    s_showpatcher = !s_showpatcher;
    check_selection(x);
}

// The controller can't be null here, as run_command asks can_undo first.
void undo(snapshotwindow* x) {
    jpatchercontroller_undo(controller_of(x));
}

void redo(snapshotwindow* x) {
    jpatchercontroller_redo(controller_of(x));
}

// For commands that are in the table for the sake of their enabling function.
void nothing(snapshotwindow*) {
}

long always(snapshotwindow*, symbol*) {
    return 1;
}

long has_selection(snapshotwindow* x, symbol*) {
    return selected(x) >= 0;
}

// This enables adding. Taking the selected snapshot again asks for a selection instead.
long can_take(snapshotwindow* x, symbol*) {
    return x->list && ask(x, "cansnapshot"_sym);
}

// The object itself exports them, if it has a method for that.
long can_export_all(snapshotwindow* x, symbol* name) {
    // The command has the same name as the object's method, so it can be looked up directly.
    // Without an object the count is 0, and the lookup is not reached.
    return x->list && ask(x, "getnumsnapshots"_sym) > 0 && zgetfn(x->shown, name);
}

long can_import(snapshotwindow* x, symbol* name) {
    return x->shown && zgetfn(x->shown, name);
}

long has_object(snapshotwindow* x, symbol*) {
    return x->shown != nullptr;
}

long can_title(snapshotwindow* x, symbol* name) {
    jmenu_command_setstate(name, x->view && object_method(x->view, "hasfocus"_sym));
    return 1;
}

long can_toggle_patcher(snapshotwindow*, symbol* name) {
    jmenu_command_setstate(name, s_showpatcher);
    return 1;
}

// Only these edits are undone from here.
long can_undo(snapshotwindow* x, symbol*) {
    void* const controller = controller_of(x);
    // If the latest edit in the patcher is of another category, undo is off, even when a snapshot
    // edit lies below it.
    return controller && jpatchercontroller_canundo(controller) &&
           jpatchercontroller_topundocategory(controller) == "snapshotlist"_sym;
}

long can_redo(snapshotwindow* x, symbol*) {
    void* const controller = controller_of(x);
    return controller && jpatchercontroller_canredo(controller) &&
           jpatchercontroller_topredocategory(controller) == "snapshotlist"_sym;
}

struct command {
    const char* name;
    void (*run)(snapshotwindow*);
    long (*enabled)(snapshotwindow*, symbol*);
};

// Used both to register the commands and to run them, so a new one needs just a row here. The
// names that snapshotlistview forwards must stay the same in both files.
constexpr command s_commands[] = {
    {"closesidebar", close_sidebar, always},
    {"titleenabler", nothing, can_title},
    {"sidebarpatchersnapshots", toggle_patcher, can_toggle_patcher},
    {"snapshotwindowrestore", restore, has_selection},
    {"snapshotwindowsnapshot", take, has_selection},
    {"snapshotwindowaddsnapshot", add, can_take},
    {"snapshotwindoweditsnapshot", rename_selected, has_selection},
    {"snapshotwindowdeletesnapshot", delete_selected, has_selection},
    {"exportallsnapshots", export_all, can_export_all},
    {"exportsnapshot", export_selected, has_selection},
    {"importsnapshots", import, can_import},
    {"autosavesnapshotenabler", nothing, has_object},
    {"undo", undo, can_undo},
    {"redo", redo, can_redo},
};

// The list sends commands without asking whether they are enabled, so that is checked here.
// Symbols with the same text are the same pointer. The result is 1 even when nothing ran.
void run_command(snapshotwindow* x, symbol* name, long, atom*, atom* result) {
    for (const command& each : s_commands)
        if (name == gensym(each.name) && each.enabled(x, name))
            each.run(x);
    if (result)
        atom_setlong(result, 1);
}

// Hides a single command, the patcher switch, while an object other than a patcher is shown.
long toolbarcommandvisible(snapshotwindow* x, symbol* name) {
    return name != "sidebarpatchersnapshots"_sym || !x->shown ||
           object_classname(x->shown) == "jpatcher"_sym;
}

// --- Whether the object takes snapshots when it is saved

long getautosavesnapshotstate(snapshotwindow* x) {
    return x->shown ? object_attr_getlong(x->shown, "autosavesnapshot"_sym) : 0;
}

void setautosavesnapshotstate(snapshotwindow* x, long on) {
    // The attribute is set only if the controller agrees. Its change then comes back through
    // hear_change, which tells those who watch this window.
    if (x->shown && jpatchercontroller_autosavesnapshot(x->shown, on))
        object_attr_setlong(x->shown, "autosavesnapshot"_sym, on);
}

// --- Its own patcher

void* makepatcherview(snapshotwindow* x, long embedded) {
    // The earlier view is freed before the next is made, so there is one at a time. This is also a
    // message, and may be called again later.
    object_freefollowed(x, x->view);
    object* const view = toolwindow_newview(x->patcher, x, embedded != 0);
    object_follow(x, x->view, view);
    return view;
}

bool make_patcher(snapshotwindow* x) {
    constexpr _rect place{600, 100, 250, 600};
    object_follow(x, x->patcher, toolwindow_newpatcher(place, "snapshots", "snapshots"));
    if (!x->patcher)
        return false;
    jcolor_linkcolor(x->patcher, "inspector_background"_sym, "locked_bgcolor"_sym);
    // The rectangle is only a start; resize fits the list to the view once there is one.
    x->list = (snapshotlistview*)newobject_sprintf(
        x->patcher, "@zubclass snapshotlistview @patching_rect %.2f %.2f %.2f %.2f", place.x,
        place.y, place.width, place.height);
    if (x->list)
        object_attr_setobj(x->list, "owner"_sym, x);
    return x->list;
}

// --- Life

void* snapshotwindow_new(object* shown, object* host) {
    auto* const x = (snapshotwindow*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->host = host;
    // Made before the patcher, because a failure there leads to snapshotwindow_free, which frees
    // it.
    x->kept = qelem_new(x, (method)show_kept);
    if (!make_patcher(x)) {
        object_free(x);
        return nullptr;
    }
    // The object is set before the view exists, so the list's component finds it when it is made.
    show(x, shown);
    makepatcherview(x, host != nullptr);
    if (host) {
        // follow_window compares the active window with this one.
        object_method(host, "getholder"_sym, &x->holder);
        object_method(host, "setdocwindowview"_sym, x->view);
        void* view = nullptr;
        object_method(host, "currenttabpatcherview"_sym, &view);
        object_follow(x, x->tracked, view);
    } else {
        object_method(x->patcher, "vis"_sym);
    }
    object_follow(x, x->application, "zub"_sym->thing);
    resize(x);
    return x;
}

void snapshotwindow_free(snapshotwindow* x) {
    // First, so that a waiting show_kept can't run while the rest is taken apart.
    qelem_free(x->kept);
    // Let go before the patcher is freed. Otherwise the end of a sidebar's view would reach
    // hear_end and ask for a second free.
    for (object** const place : {&x->application, &x->shown, &x->parameters, &x->tracked, &x->view})
        object_follow(x, *place, nullptr);
    object_freefollowed(x, x->patcher);
}

// Whoever tells that it goes is still at it.
void leave(snapshotwindow* x) {
    // Commands that come before the delayed free find no list and do nothing with it.
    x->list = nullptr;
    defer_low(x, (method)object_free, nullptr, 0, nullptr);
}

void hear_end(snapshotwindow* x, void* sender) {
    // Worked out before the pointers are cleared, since the comparison would fail afterwards. In a
    // sidebar the end of the view is enough; a window of its own goes with its patcher.
    const bool last = sender == x->patcher || (sender == x->view && x->host);
    if (sender == x->patcher)
        x->list = nullptr;
    object_forget(sender, {&x->patcher, &x->view, &x->tracked, &x->application, &x->parameters});
    if (x->shown == sender) {
        // Cleared by hand, so that show doesn't try to stop following an object that is just
        // going.
        x->shown = nullptr;
        show(x, nullptr);
    }
    if (last)
        leave(x);
}

// Changes of selection are skipped during a drag; notify looks once when it ends.
void hear_change(snapshotwindow* x, void* sender, symbol* attribute) {
    if (sender == x->application && attribute == "activewindow"_sym)
        follow_window(x, (object*)object_attr_getobj(x->application, attribute));
    else if (sender == x->view && attribute == "rect"_sym)
        resize(x);
    else if ((sender == x->view && attribute == "visible"_sym) ||
             (sender == x->tracked && attribute == "selectedboxes"_sym && !x->dragging) ||
             (sender == x->shown && attribute == "snapshotvalid"_sym))
        check_selection(x);
    else if (sender == x->shown &&
             (attribute == "autosavesnapshot"_sym || attribute == "autosave"_sym))
        object_notify(x, "updateautosavesnapshotstate"_sym, nullptr);
}

void notify(snapshotwindow* x, symbol*, symbol* message, void* sender, void* data) {
    if (message == "free"_sym) {
        hear_end(x, sender);
    } else if (message == "attr_modified"_sym && data) {
        hear_change(x, sender, (symbol*)object_method(data, "getname"_sym));
    } else if (sender == x->tracked && message == "startdrag"_sym) {
        x->dragging = 1;
    } else if (sender == x->tracked && message == "enddrag"_sym) {
        x->dragging = 0;
        check_selection(x);
    } else if (sender == x->shown && message == "snapshotlistchanged"_sym) {
        check_selection(x);
    } else if (sender == x->parameters && x->list &&
               (message == "param_add"_sym || message == "param_remove"_sym ||
                message == "param_modify"_sym)) { // also when its box goes
        // Deleting a patcher's boxes can remove many parameters at once. Setting the element again
        // before it runs adds no further call, so the list is refreshed once.
        qelem_set(x->kept);
    }
}

} // namespace

void snapshotwindow_initclass() {
    // The list's class has to exist before a window is made, as make_patcher creates the box by
    // its class name.
    snapshotlistview_initclass();
    zubclass* const c =
        class_new("snapshotwindow", (method)snapshotwindow_new, (method)snapshotwindow_free,
                  sizeof(snapshotwindow), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(snapshotwindow, obex));
    class_addrow(c, {.name = "patcherview",
                     .type = "object",
                     .flags = ATTR_FLAG_NOSET,
                     .offset = offsetof(snapshotwindow, view)});
    for (const command& each : s_commands)
        class_addcommand(c, (method)run_command, (method)each.enabled, nullptr, each.name);
    // "doubleclicked" and "deleteselectedsnapshot" arrive here from the list and bypass
    // run_command. Their functions do nothing without a selected row, so no enabling check is
    // needed.
    const messagerow messages[] = {
        {"getautosavesnapshotstate", (method)getautosavesnapshotstate},
        {"setautosavesnapshotstate", (method)setautosavesnapshotstate},
        {"toolbarcommandvisible", (method)toolbarcommandvisible},
        {"updatecommand", (method)owner_updatecommand},
        {"refreshcommands", (method)refreshcommands},
        {"doubleclicked", (method)restore},
        {"deleteselectedsnapshot", (method)delete_selected},
        {"makepatcherview", (method)makepatcherview},
        {"notify", (method)notify},
    };
    class_addmessages(c, messages);
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
