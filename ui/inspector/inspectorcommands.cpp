// The commands that the inspector answers while it has the focus.

#include "browser/reference/refpages.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxpath.h"
#include "patcher/editing/clipboard.h"
#include "ui/inspector/inspectorcontroller_record.h"
#include "ui/inspector/inspectorpatcher.h"
#include "ui/inspector/inspectorqueries.h"
#include "ui/inspector/tools.h"
#include "ui/windows/ownercommands.h"
#include "view/patcherview.h"
#include "view/tellboxes.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/menu.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/translation.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <utility>

namespace {
// One row per command. run_command calls run only after enabled has said yes, so run may use shown
// or row without a null test just where its enabled rules null out. Several of the enabled
// functions also set the check mark or the label of the menu item, so they do more than answer and
// have to be called even for a command that turns out to be disabled.
struct command {
    const char* name;
    void (*run)(inspectorcontroller* x, jinspector* shown, attreditor* row);
    bool (*enabled)(inspectorcontroller* x, jinspector* shown, attreditor* row);
};
} // namespace

static bool is_there(inspectorcontroller*, jinspector* shown, attreditor*) {
    return shown != nullptr;
}

static bool always(inspectorcontroller*, jinspector*, attreditor*) {
    return true;
}

static void nothing(inspectorcontroller*, jinspector*, attreditor*) {
}

// Without a row nothing counts as frozen, so callers need no test of their own.
static bool any_frozen(const attreditor* row) {
    return row && objectlist_attr_anyfrozen(row->list, row->name);
}

// The check mark is set before the answer is known, so that it is right for a disabled item and
// goes away when no row is selected.
static bool can_freeze(inspectorcontroller*, jinspector*, attreditor* row) {
    jmenu_command_setstate("freeze"_sym, any_frozen(row));
    return row && attreditor_canset(row) && !attreditor_mark(row, "nofreeze"_sym);
}

static void show_header(inspectorcontroller*, jinspector* shown, attreditor*) {
    // The new state comes from the table itself and not from the global. A height of 0 means that
    // the header is hidden, so the global becomes true and the header gets inspector_headerheight;
    // with any other height the global becomes false and the height 0.
    g_inspector_showcolumnheader = jdataview_getcolumnheaderheight(shown->table) == 0;
    jdataview_setcolumnheaderheight(shown->table,
                                    g_inspector_showcolumnheader ? inspector_headerheight : 0);
    preferences_setlong("inspector_showcolumnheader", g_inspector_showcolumnheader);
}

static bool can_showheader(inspectorcontroller*, jinspector* shown, attreditor*) {
    jmenu_command_setstate("showheader"_sym,
                           shown && jdataview_getcolumnheaderheight(shown->table) != 0);
    return shown != nullptr;
}

static void show_attrs(inspectorcontroller*, jinspector* shown, attreditor*) {
    // The toggle has to come first, because the preference is written from the global as it is
    // afterwards.
    inspector_toggleattrs(shown);
    preferences_setlong("inspector_showattrs", g_inspector_showattrs);
}

static bool can_showattrs(inspectorcontroller*, jinspector* shown, attreditor*) {
    jmenu_command_setstate("showattrs"_sym, inspector_showsattrs(shown));
    return shown != nullptr;
}

// The command name is a template argument, so each name gives a plain function that fits into the
// table. The message goes to the tracked view, which has the undo history, and not to the
// inspector.
template <symbol_text name>
static void tell_tracked(inspectorcontroller* x, jinspector*, attreditor*) {
    atom result;
    if (x->tracked)
        object_method_typed(x->tracked, operator""_sym<name>(), 0, nullptr, &result);
}

template <symbol_text name>
static bool can_tracked(inspectorcontroller* x, jinspector*, attreditor*) {
    return x->tracked && object_commandenabled(x->tracked, operator""_sym<name>());
}

static bool is_text_selected(const jinspector* shown, long forpaste) {
    return shown && jdataview_iscelltextselected(shown->table, forpaste);
}

// Without a text it is the whole setting that is copied or pasted.
static void name_command(symbol* name, bool oftext) {
    // A command without a label keeps the text that it has. For one labelled "Copy" the text
    // becomes "Copy" if oftext is set and "Copy Attribute" if not, with the pattern passed through
    // translation.
    symbol* const label = jcommand_getlabel(name);
    if (!label)
        return;
    char text[256];
    snprintf(text, sizeof text, format_tr("%s Attribute"), label->name);
    jmenu_command_settext(name, oftext ? label : gensym(text));
}

static void copy(inspectorcontroller*, jinspector* shown, attreditor*) {
    jinspector_copy(shown);
}

// It is a template because copy and copyattribute share the test while each has its own label to
// update. The label speaks of an attribute only if there is a row and no text is selected in its
// cell; without a row it falls back to the plain one.
template <symbol_text name>
static bool can_copy(inspectorcontroller*, jinspector* shown, attreditor* row) {
    name_command(operator""_sym<name>(), !row || is_text_selected(shown, 0));
    return row != nullptr;
}

static bool can_cut(inspectorcontroller*, jinspector* shown, attreditor* row) {
    return row && is_text_selected(shown, 0);
}

static void cut(inspectorcontroller*, jinspector* shown, attreditor*) {
    jdataview_cellcut(shown->table);
}

static void paste(inspectorcontroller*, jinspector* shown, attreditor*) {
    jinspector_paste(shown);
}

static bool can_paste(inspectorcontroller*, jinspector* shown, attreditor* row) {
    // A copied attribute can be pasted into any selected row, with or without a text selection.
    // Plain text needs a cell whose text can take a paste, which is what the 1 asks for. The label
    // follows the same choice, so it names the attribute whenever both kinds are on the clipboard.
    const bool attribute = clipboard_hasdatatype(nullptr, CLIPBOARD_ATTRIBUTES) != 0;
    name_command("paste"_sym, !row || !attribute);
    return row && (attribute ||
                   (clipboard_hasdatatype(nullptr, CLIPBOARD_TEXT) && is_text_selected(shown, 1)));
}

// Gives the page name without its ending, or an empty string if there is no row, no first object
// or no box for it. The buffer starts out empty for that reason, and can_showreference relies on
// it to disable the command.
static std::string refpage_of(const inspectorcontroller* x, const attreditor* row) {
    char name[2048] = "";
    if (x->patchermode)
        return "patcher";
    void* const first = row ? attreditor_first(row) : nullptr;
    _jbox* const box = first ? jpatcher_getjboxfromobj(nullptr, first) : nullptr;
    // The namespace is that of the patcher around the box, and "box" stands in if the patcher
    // names none.
    symbol* const space = box ? object_attr_getsym(box->patcher, "classnamespace"_sym) : nullptr;
    if (box)
        object_getrefpagefilename_ext(jbox_get_object(box), space ? space : "box"_sym, name);
    return name;
}

static void show_reference(inspectorcontroller* x, jinspector*, attreditor* row) {
    atom place[3], result;
    // In patcher mode this gives "patcher.zubref.xml". The row's name goes along as the third
    // atom, so that the page can open at that attribute; can_showreference has made sure that
    // there is a row.
    atom_setsym(place, gensym((refpage_of(x, row) + ".zubref.xml").c_str()));
    atom_setsym(place + 1, "reference"_sym);
    atom_setsym(place + 2, row->name);
    object_method_typed("zub"_sym->thing, "showdoc"_sym, 3, place, &result);
}

static bool can_showreference(inspectorcontroller* x, jinspector*, attreditor* row) {
    return row && "##zidozozev_docs##"_sym->thing && !refpage_of(x, row).empty();
}

static void toggle_patcher(inspectorcontroller* x, jinspector*, attreditor*) {
    // The choice is kept both here and in the global. The work that follows from it is left to the
    // qelem, so it runs after this command has returned, and once even if several toggles come in
    // quick succession.
    x->showpatcher = g_inspector_showpatcher = !x->showpatcher;
    qelem_set(x->checker);
}

static bool can_togglepatcher(inspectorcontroller* x, jinspector*, attreditor*) {
    // The command is on at all times; the enabled call serves to bring the check mark up to date.
    jmenu_command_setstate("sidebarpatcherinspector"_sym, x->showpatcher);
    return true;
}

static bool has_focus(inspectorcontroller* x, jinspector*, attreditor*) {
    // The answer travels in the state of the menu item and not in the return value, which is true
    // whether or not the view has the focus.
    jmenu_command_setstate("titleenabler"_sym,
                           x->window.view && object_method(x->window.view, "hasfocus"_sym));
    return true;
}

// A control for the setting, above its box. The box stays selected, and so inspected.
static void make_control(inspectorcontroller* x, jinspector*, attreditor* row) {
    _jbox* const box = jpatcher_getjboxfromobj(nullptr, attreditor_first(row));
    if (!box || !x->tracked)
        return;
    const Busy busy(x->tracked);
    // The patcher and the id are fetched before the new object is made, so that the lookup
    // afterwards needs neither the box nor the view.
    _jpatcher* const patcher = x->tracked->patcher;
    symbol* const id = box->id;
    jbox_quickref_makeobject(box, x->tracked, 0, row->name);
    atom again;
    // If the view has gone in the meantime the atom holds null, and so it does if the id is no
    // longer found. The test below therefore also guards the use of x->tracked.
    atom_setobj(&again, busy.there() ? jpatcher_getboxfromid(patcher, id) : nullptr);
    if (again.value.as_obj)
        object_attr_setvalueof(x->tracked, "selectedboxes"_sym, 1, &again);
}

static const command s_commands[] = {
    {"addattr",
     [](inspectorcontroller* x, jinspector* shown, attreditor*) {
         // Ending the search can lead to another inspector, so shown is compared with the present
         // one before it is used. The same test is repeated after each later step that may replace
         // it, and it stands before row->shown because the row goes with its inspector.
         inspector_endsearch(x->window, x);
         if (inspector_of(x) != shown)
             return;
         attreditor* const row = jinspector_tool_addinstance(shown);
         if (row && !row->shown) // only this tab has settings of one's own
             inspectorcontroller_showtab(x, VIEW_ALL);
         if (row && inspector_of(x) == shown && row->shown)
             jinspector_opensectionof(shown, row);
         if (row && inspector_of(x) == shown && row->shown) {
             jdataview_selectcell(shown->table, "value"_sym, row);
             jdataview_showrow(shown->table, row);
         }
     },
     is_there},
    {"removeattr",
     [](inspectorcontroller*, jinspector* shown, attreditor* row) {
         jinspector_tool_removeinstance(shown, row);
     },
     [](inspectorcontroller*, jinspector*, attreditor* row) {
         return row && attreditor_mark(row, "instanceattr"_sym) != 0;
     }},
    {"attr_reveal",
     [](inspectorcontroller* x, jinspector*, attreditor*) { objectlist_show(inspected(x)); },
     is_there},
    {"freeze",
     [](inspectorcontroller*, jinspector* shown, attreditor* row) {
         // With several objects one frozen value is enough to make this an unfreeze: if one of
         // three is frozen, any_frozen is true and 0 is passed for all of them.
         jinspector_tool_freeze(shown, row, !any_frozen(row));
     },
     can_freeze},
    {"unfreeze",
     [](inspectorcontroller*, jinspector* shown, attreditor* row) {
         jinspector_tool_freeze(shown, row, 0);
     },
     [](inspectorcontroller*, jinspector*, attreditor* row) { return any_frozen(row); }},
    {"showattrs", show_attrs, can_showattrs},
    {"showheader", show_header, can_showheader},
    {"showattrdetails", nothing, is_there},
    {"undo", tell_tracked<"undo">, can_tracked<"undo">},
    {"redo", tell_tracked<"redo">, can_tracked<"redo">},
    {"cut", cut, can_cut},
    {"copy", copy, can_copy<"copy">},
    {"copyattribute", copy, can_copy<"copyattribute">},
    {"paste", paste, can_paste},
    {"attr_ref", show_reference, can_showreference},
    {"makeselectedattr", make_control,
     [](inspectorcontroller* x, jinspector*, attreditor* row) {
         return row && !x->patchermode && x->tracked && !x->tracked->locked;
     }},
    {"sidebarpatcherinspector", toggle_patcher, can_togglepatcher},
    {"setfrozen",
     [](inspectorcontroller*, jinspector* shown, attreditor* row) {
         jinspector_tool_settofrozenvalue(shown, row);
     },
     [](inspectorcontroller*, jinspector*, attreditor* row) {
         // Unlike freeze, this needs a frozen value that differs from the current one, as there
         // would be nothing to set otherwise.
         return row && attreditor_canset(row) &&
                objectlist_attr_anyfrozen_deviating(row->list, row->name) != 0;
     }},
    {"closesidebar",
     [](inspectorcontroller* x, jinspector*, attreditor*) {
         if (x->tracked)
             object_method(x->tracked, "closesidebar"_sym);
     },
     [](inspectorcontroller* x, jinspector*, attreditor*) { return x->sidebar != 0; }},
    {"sidebarsearchbarenabler", nothing, always},
    {"titleenabler", nothing, has_focus},
};

// Names are compared as text because the table holds C strings. A name that isn't in the table
// gives its end, which the callers dereference without a test, so they must pass only names
// registered from s_commands.
static const command* find_command(const symbol* name) {
    return std::find_if(std::begin(s_commands), std::end(s_commands),
                        [=](const command& each) { return !strcmp(each.name, name->name); });
}

static long command_enabled(inspectorcontroller* x, symbol* name) {
    jinspector* const shown = inspector_of(x);
    return find_command(name)->enabled(x, shown, shown ? jinspector_getselected(shown) : nullptr);
}

static void run_command(inspectorcontroller* x, symbol* name, long, atom*, atom* result) {
    jinspector* const shown = inspector_of(x);
    // The result is 1 even if the command turns out to be disabled: it says that the message was
    // taken, not that something was done.
    if (result)
        atom_setlong(result, 1);
    // The selected row is asked for anew after the test instead of being carried over from it.
    if (command_enabled(x, name)) // shortcuts ask before, but scripts and toolbars may not
        find_command(name)->run(x, shown, shown ? jinspector_getselected(shown) : nullptr);
}

void inspectorcontroller_addcommands(zubclass* c) {
    // Each row registers the same pair of functions, which find their way back by name. A new
    // command therefore needs only a row in s_commands.
    for (const command& each : s_commands)
        class_addcommand(c, (method)run_command, (method)command_enabled, nullptr, each.name);
    inspector_addvaluecommands<inspectorcontroller>(c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
