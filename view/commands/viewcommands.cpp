/*
 * Runs named commands on a patcher view and answers whether they can run now. Each table row pairs
 * a name with a run and an enabled function. patcherview_addcommands registers the names with one
 * shared pair, run_command and is_enabled, which look the row up again by name. run_command tries
 * the view's owner, then the view beside a sidebar tool, then the table, and calls enabled before
 * run, so run functions lean on what their enabled function has checked. Steps that end typing or
 * open a dialog can destroy the view, so a Busy made beforehand is asked whether it is still
 * there.
 */
#include "view/commands/viewcommands.h"

#include "graphics/readabletext.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/defaults/templates.h"
#include "patcher/names/description.h"
#include "patcher/patcher.h"
#include "patcher/plugdevice.h"
#include "patcher/saving/patcherproject.h"
#include "ui/dialogs/ModalEditorWindow.h"
#include "ui/dialogs/fontpanel.h"
#include "ui/dialogs/jucefontpanel.h"
#include "ui/windows/jclue.h"
#include "ui/windows/ownercommands.h"
#include "view/bubbles/PointerHints.h"
#include "view/canvas/PatcherComponent.h"
#include "view/canvas/objectclue.h"
#include "view/patcherview.h"
#include "view/tellboxes.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/menu.h"
#include "zub/post.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <unordered_map>

// --- Documents

template <symbol_text message> static void tell_window(_patcherview* x, const ViewCommand&, long) {
    if (x->holder)
        object_method(x->holder, operator""_sym<message>());
}

// The program's own windows are none.
static bool is_document(_patcherview* x) {
    // A patcher counts as a document unless it both forbids editing and has an owner; noedit alone
    // doesn't rule it out.
    return !x->patcher->noedit || !object_attr_getobj(x, "owner"_sym);
}

static long can_save(_patcherview* x, const ViewCommand&) {
    return x->holder && is_document(x);
}

// What was typed belongs to the patcher before it is written. False when the view is gone.
static bool end_typing(_patcherview* x) {
    // Made before the edit is ended, so that it can still tell afterwards whether the view
    // outlived it.
    const Busy busy(x);
    x->canvas->forgetTypedKeys();
    x->canvas->endEdit();
    return busy.there();
}

static void build_collective(_patcherview* x, const ViewCommand&, long) {
    if (!end_typing(x))
        return;
    atom what;
    atom_setsym(&what, "build"_sym);
    // Goes to the top patcher, so the command builds the whole even when the view shows a patcher
    // nested within it.
    object_method_typed(jpatcher_get_toppatcher(x->patcher), "dependency"_sym, 1, &what, nullptr);
}

static long has_file(_patcherview* x, const ViewCommand&) {
    // A null or empty path counts as having no file, which disables the commands that need one.
    const symbol* const path = object_attr_getsym(x, "filepath"_sym);
    return x->holder && path && *path->name;
}

// Asks for a text in a window over the patcher. Empty when it was cancelled; the view may be gone.
static juce::String ask_for_text(_patcherview* x, const juce::String& before, const char* title) {
    ModalEditorWindow window(x->canvas, before, juce::String::fromUTF8(str_tr(title)), false);
    // Trimming makes a name of nothing but spaces come back empty, so callers treat it just like a
    // cancelled dialog.
    return window.runModalLoop() ? window.getEditorText().trim() : juce::String();
}

static void save_as_template(_patcherview* x, const ViewCommand&, long) {
    if (!end_typing(x))
        return;
    // The Busy in end_typing ended with that call, so the dialogs below need one of their own.
    const Busy busy(x);
    const juce::String name =
        ask_for_text(x, readable_text(jpatcher_get_name(x->patcher)->name), "Save as Template");
    symbol* const file = gensym(name.toRawUTF8());
    // The view is checked twice because both the name dialog and templates_mayreplace come before
    // x->patcher is read. The order matters: an empty name must stop here before anything is asked
    // or saved.
    if (busy.there() && name.isNotEmpty() && templates_mayreplace(file) && busy.there())
        templates_savepatcher(x->patcher, file, 0);
}

static long can_save_copy(_patcherview* x, const ViewCommand&) {
    return x->canvas && is_document(x);
}

static void export_image(_patcherview* x, const ViewCommand&, long) {
    patcherview_doexportimage(x, nullptr, 0, nullptr);
}

static long has_boxes(_patcherview* x, const ViewCommand& command) {
    return can_save_copy(x, command) && jpatcher_get_firstobject(x->patcher);
}

// --- What is seen

static void fill_screen(_patcherview* x, const ViewCommand&, long on) {
    if (x->holder)
        object_method(x->holder, "fullscreen"_sym, on);
}

static long can_fill_screen(_patcherview* x, const ViewCommand&) {
    // The check mark is set on every query, also without a window, where it becomes 0.
    jmenu_command_setstate("fullscreen"_sym,
                           x->holder && object_attr_getchar(x->holder, "fullscreen"_sym));
    return x->holder != nullptr;
}

// The next step in a direction, or the present one at the end.
static double next_zoom(_patcherview* x, int direction) {
    long count = 0;
    const long* steps = nullptr;
    patcherview_get_zoomtable(x, &count, &steps);
    // Rounding to whole percent lets the factor be compared with the table's steps; 0.29 * 100 can
    // come out just below 29 and would otherwise miss its own step.
    const long now = std::lround(x->zoomfactor * 100);
    const long* const end = steps + count;
    // Both searches need ascending steps. With steps 50, 75, 100, 150 and a zoom of 110, both find
    // 150: zooming in takes it, zooming out takes the one before, 100. At exactly 100, upper_bound
    // skips to 150 while lower_bound stays on 100, so zooming out gives 75.
    const long* const next =
        direction > 0 ? std::upper_bound(steps, end, now) : std::lower_bound(steps, end, now);
    if (direction > 0)
        return next == end ? x->zoomfactor : (double)*next / 100;
    // At the first step there is nothing before it, and next[-1] would read outside the table.
    // Returning the factor unchanged is also what lets can_zoom see that the end is reached.
    return next == steps ? x->zoomfactor : (double)next[-1] / 100;
}

template <int direction> static void zoom(_patcherview* x, const ViewCommand&, long) {
    // Direction 0 stands for the reset, which goes to a factor of 1 without consulting the table.
    patcherview_set_zoomfactor(x, direction ? next_zoom(x, direction) : 1);
}

template <int direction> static long can_zoom(_patcherview* x, const ViewCommand&) {
    // The exact comparison of doubles works because next_zoom hands back the very same value when
    // there is no further step.
    return x->zoomfactor != (direction ? next_zoom(x, direction) : 1);
}

static void toggle_grid(_patcherview* x, const ViewCommand&, long) {
    object_attr_setchar(x, "gridvisible"_sym, !x->gridvisible); // the magnifier hears it
    // Arrives at patcherview_commandupdate, which has the menus refreshed so that the check mark
    // follows the new state.
    object_method(x, "commandupdate"_sym);
}

static void toggle_object_snap(_patcherview* x, const ViewCommand&, long) {
    x->objectsnap = !x->objectsnap;
}

static long can_snap_to_objects(_patcherview* x, const ViewCommand&) {
    // Set before the lock is looked at, so the mark stays right while the command is disabled.
    jmenu_command_setstate("snaptoobjects"_sym, x->objectsnap);
    return !x->locked;
}

static long can_show_grid(_patcherview* x, const ViewCommand&) {
    jmenu_command_setstate("grid"_sym, x->gridvisible);
    return !x->locked;
}

static void show_fonts(_patcherview* x, const ViewCommand&, long) {
    fontpanel_showfor(x);
}

static void hide_fonts(_patcherview*, const ViewCommand&, long) {
    jucefontpanel_show(0);
}

static long can_edit(_patcherview* x, const ViewCommand&) {
    return x->canvas && !x->locked;
}

static long has_fonts(_patcherview*, const ViewCommand&) {
    return jucefontpanel_isvisible();
}

// --- Other patchers

template <symbol_text message> static void tell_patcher(_patcherview* x, const ViewCommand&, long) {
    object_method(x->patcher, operator""_sym<message>());
}

static long has_parent(_patcherview* x, const ViewCommand&) {
    return jpatcher_getparentpatcher(x->patcher) != nullptr;
}

// A patcher that lies in a box and comes from a file of its own: the one in the selected box, else
// the shown one or the nearest around it. Or null.
static _jpatcher* from_file(_patcherview* x) {
    const auto* const selected = x->canvas ? &x->canvas->getBoxSelection() : nullptr;
    // Just a single selected box can name the patcher. With none or several selected, or a box
    // whose patcher has no path, the search falls back to what the view shows.
    if (selected && selected->getNumSelected() == 1) {
        void* const held = jbox_get_object((_jbox*)selected->getSelectedItem(0)->getObject());
        if (jpatcher_is_patcher(held) && ((_jpatcher*)held)->path)
            return (_jpatcher*)held;
    }
    return patcherview_shownobject(x);
}

static void edit_in_place(_patcherview* x, const ViewCommand&, long) {
    _jpatcher* const holder = from_file(x);
    // True when the patcher lies directly in the one shown, as when it was found through the
    // selected box. One that the view already shows, or that surrounds it, has another parent and
    // gets no "vis" below.
    const bool inside = holder && jpatcher_getparentpatcher(holder) == x->patcher;
    if (holder)
        object_method(holder, "allowmod"_sym);
    if (inside)
        object_method(holder, "vis"_sym);
}

static long can_edit_in_place(_patcherview* x, const ViewCommand&) {
    const _jpatcher* const holder = from_file(x);
    // Once editedabstraction is set the command is disabled, so "allowmod" isn't offered a second
    // time.
    return holder && !holder->editedabstraction;
}

static void open_original(_patcherview* x, const ViewCommand&, long) {
    if (_jpatcher* const holder = from_file(x))
        object_method(holder, "openoriginal"_sym);
}

static long has_original(_patcherview* x, const ViewCommand&) {
    return from_file(x) != nullptr;
}

void patcherview_openhelp(_patcherview* x, _jbox* box) {
    char name[DESCRIPTION_SIZE], shownname[DESCRIPTION_SIZE];
    // One size is passed for both buffers, so they have to stay equally long.
    jbox_get_helpname_for_namespace(box, "box"_sym, name, shownname, sizeof(name));
    // Zero means that the help was opened; everything below is the fallback for a box without it.
    if (!openhelp(name))
        return;
    char *title = nullptr, *text = nullptr;
    // jclue_getmessage returns zero when it found the message, and text is read in that case
    // alone. A bogus box without such a message is treated like an ordinary one.
    const bool unknown =
        box->bogus && !jclue_getmessage("jpatcher"_sym, "broken"_sym, &title, &text);
    const juce::String clue = unknown ? readable_text(text) : object_clue(box);
    // A known box with an empty digest has nothing to show in a hint, so its object is asked to
    // open help by itself. Otherwise the clue appears at the box.
    if (!unknown && object_digest(box).isEmpty())
        object_openhelp(jbox_get_object(box));
    else
        PointerHints::getInstance().explain(*x->canvas->boxComponentFromBox(box), clue);
}

static void open_help(_patcherview* x, const ViewCommand&, long) {
    // Relies on can_help having made sure of a canvas and exactly one selected box; neither is
    // tested here.
    patcherview_openhelp(x, (_jbox*)x->canvas->getBoxSelection().getSelectedItem(0)->getObject());
}

static long can_help(_patcherview* x, const ViewCommand&) {
    return x->canvas && x->canvas->getBoxSelection().getNumSelected() == 1;
}

static void resolve_conflicts(_patcherview* x, const ViewCommand&, long) {
    object_method(jpatcher_get_toppatcher(x->patcher), "resolveconflicts"_sym);
}

static long is_frozen_device(_patcherview* x, const ViewCommand&) {
    auto* const top = (_jpatcher*)jpatcher_get_toppatcher(x->patcher);
    return top && patcher_collective(top) && jpatcher_holdskdev(top);
}

// --- The class

static const ViewCommand s_commands[] = {
    {"windsave", tell_window<"save">, can_save},
    {"windsaveas", tell_window<"saveas">, can_save},
    {"savecoll", build_collective, can_save_copy},
    {"saveastemplate", save_as_template, can_save_copy},
    {"exportimage", export_image, has_boxes},
    {"showinfinder", tell_window<"showinfinder">, has_file},
    {"openexternaleditor", tell_window<"openexternaleditor">, has_file},
    {"fullscreen", fill_screen, can_fill_screen},
    {"zoomin", zoom<1>, can_zoom<1>},
    {"zoomout", zoom<-1>, can_zoom<-1>},
    {"zoomreset", zoom<0>, can_zoom<0>},
    {"grid", toggle_grid, can_show_grid},
    {"snaptoobjects", toggle_object_snap, can_snap_to_objects},
    {"showfontpanel", show_fonts, can_edit},
    {"hidefontpanel", hide_fonts, has_fonts},
    {"allowmod", edit_in_place, can_edit_in_place},
    {"openoriginal", open_original, has_original},
    {"help", open_help, can_help},
    {"openparent", tell_patcher<"openparent">, has_parent},
    {"resolveconflicts", resolve_conflicts, is_frozen_device},
};

static const ViewCommand& find_command(const symbol* name) {
    // Built once, on the first call. Symbols are unique per text, so their pointers serve as keys.
    // If two lists hold the same name, the row from the later list wins.
    static const auto by_name = [] {
        std::unordered_map<const symbol*, const ViewCommand*> table;
        for (const std::span<const ViewCommand> rows :
             {std::span<const ViewCommand>(s_commands), lock_commands(), edit_commands(),
              sidebar_commands(), find_commands(), mapping_commands()})
            for (const ViewCommand& each : rows)
                table[gensym(each.name)] = &each;
        return table;
    }();
    // Throws for an unknown name, so the lists above must cover every name that
    // patcherview_addcommands registers with run_command and is_enabled. A new list has to be
    // added in both places.
    return *by_name.at(name);
}

// A tool in the sidebar answers its own commands, and so does the box with the keys in it. All
// others go to the patcher beside it. Null: the view answers by itself.
static _patcherview* answers_instead(_patcherview* x, symbol* name) {
    method owners;
    // object_getcommand returns zero when the command exists, here and in the functions below,
    // hence the negation.
    const bool own = x->owner && !object_getcommand(x->owner, name, &owners);
    return own || patcherview_boxanswers(x, name) ? nullptr : patcherview_besidetool(x);
}

static void run_command(_patcherview* x, symbol* name, long count, atom* atoms, atom* result) {
    const Busy busy(x);
    method owners;
    if (x->owner && !object_getcommand(x->owner, name, &owners)) { // it said whether it can
        owners(x->owner, name, count, atoms, result);
        return;
    }
    // The view beside goes through all the steps again, so its own owner also gets the first
    // chance.
    if (_patcherview* const beside = answers_instead(x, name))
        return run_command(beside, name, count, atoms, result);
    const ViewCommand& command = find_command(name);
    // What the mouse is doing comes first, but one may zoom meanwhile.
    if (x->canvas && x->canvas->isEditingWithMouse() && strncmp(name->name, "zoom", 4) != 0) {
        // A cord being drawn is dropped to make way for the command. If the mouse is still editing
        // after that, or the view is gone, the command is given up and result stays untouched.
        x->canvas->dropCordInHand();
        if (!busy.there() || x->canvas->isEditingWithMouse())
            return;
    }
    // Picks the atom that holds the value. An entry such as ("Arial", 5, data) makes this 1, so
    // the id 5 is read; a switch that sends a lone 1 leaves it 0 and that atom is read. With no
    // atoms the value is 0.
    const bool fromlist = count > 1 && atoms->type == ATYPE_SYM; // text, id and data of an entry
    // Shortcuts ask before, but scripts and toolbars may not.
    if (x->patcher && command.enabled(x, command))
        command.run(x, command, count > 0 ? atom_getlong(atoms + fromlist) : 0);
    // Set to 1 even when enabled refused. From here on x isn't used, as the command may have
    // closed the view.
    if (result)
        atom_setlong(result, 1);
}

static long is_enabled(_patcherview* x, symbol* name) {
    const ViewCommand& command = find_command(name);
    return x->patcher && command.enabled(x, command);
}

// What its project does for a patcher; null for what the view does itself.
static object* project_for(_patcherview* x, symbol* name) {
    method command;
    // A command that the view has itself never goes to the project, so the project isn't even
    // looked up.
    if (!x->patcher || !object_getcommand(x, name, &command))
        return nullptr;
    auto* const project = (object*)object_method(x->patcher, "getproject"_sym);
    return project && !object_getcommand(project, name, &command) ? project : nullptr;
}

static long patcherview_updatecommand(_patcherview* x, symbol* name, long* handled) {
    // Redirects just as run_command does, so that the state shown in a menu belongs to the view
    // that would carry the command out.
    if (_patcherview* const beside = answers_instead(x, name))
        x = beside;
    long answered = 0;
    const long enabled = commandenabled_withowner(x, x->owner, name, &answered);
    // The project is asked only if neither the view nor its owner answered; its reply then
    // replaces theirs.
    object* const project = answered ? nullptr : project_for(x, name);
    if (handled)
        *handled = answered || project;
    return project ? object_commandenabled(project, name) : enabled;
}

static void patcherview_commandupdate(_patcherview*) {
    sysmenu_update();
}

// A command that only others know: the owner, or the window.
static void patcherview_anything(_patcherview* x, symbol* name, long count, atom* atoms) {
    // The first in this order that has the message gets it, and the others never hear of it. The
    // list is worked out before the loop starts, so the project is looked up even when the owner
    // answers. Its reply is dropped.
    for (object* const other : {x->owner, project_for(x, name), x->holder})
        if (other && object_mess(other, name)) {
            atom result;
            object_method_typed(other, name, count, atoms, &result);
            return;
        }
    object_error(x, "doesn't understand \"%s\"", name->name);
}

void patcherview_addcommands(zubclass* c) {
    for (const std::span<const ViewCommand> rows :
         {std::span<const ViewCommand>(s_commands), lock_commands(), edit_commands(),
          sidebar_commands(), find_commands(), mapping_commands()})
        for (const ViewCommand& each : rows)
            class_addcommand(c, (method)run_command, (method)is_enabled, nullptr, each.name);
    patcherview_addaudiocommands(c);
    class_addmethod(c, (method)patcherview_updatecommand, "updatecommand", ATYPE_CANT, 0);
    class_addmethod(c, (method)patcherview_commandupdate, "commandupdate", ATYPE_CANT, 0);
    class_addmethod(c, (method)patcherview_insertobj, "insertobj", ATYPE_CANT, 0);
    class_addmethod(c, (method)patcherview_insertincenter, "insertincenter", ATYPE_SYM, 0);
    class_addmethod(c, (method)patcherview_anything, "anything", ATYPE_GIMME, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
