/*
 * Runs the commands of menus and keys, and keeps the menus in step with the window in front.
 * interface_processkey picks a window and checks that the command is enabled there;
 * interface_process then gives it to the focused text, to jmenu_process, or to a callback that
 * waits until typing has ended. Before a menu opens, interface_setmenus_forwindow switches whole
 * groups of commands by their target and then calls the menu's own update. zub_updatecommand
 * answers for the application's commands, and reads s_menuowner, which is set only during that
 * update. While s_editoverride is on, only text commands run.
 */
#include "app/menustate.h"

#include "app/commands.h"
#include "app/ignoredcommand.h"
#include "app/pastefrom.h"
#include "app/settings/preferences.h"
#include "browser/lessons/tour.h"
#include "browser/reference/refpages.h"
#include "browser/search/filedatabase.h"
#include "browser/windows/filebrowser/categoryowner.h"
#include "kernel/messaging/debugger.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/editing/clipboard.h"
#include "patcher/patcher.h"
#include "platform/desktop.h"
#include "ui/menus/enumeration.h"
#include "ui/menus/jmenu.h"
#include "ui/menus/textfocus.h"
#include "ui/menus/windowitem.h"
#include "ui/userinterface.h"
#include "ui/viewers/wiretap.h"
#include "ui/windows/ZubTopLevelWindow.h"
#include "ui/windows/jwind.h"
#include "ui/windows/jwind_record.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/hashtab.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/preferences.h"
#include "zub/sysmem.h"
#include "zub/timerthread.h"
#include "zub/typedmess.h"
#include "zub/window.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

static bool s_editoverride;
static void* s_menuowner;                               // while its menus are refreshed
static auto& s_withheld = *new std::set<const symbol*>; // by a tour, now or before

void interface_editmenuoverride_enable(long on) {
    s_editoverride = on != 0;
    // This undoes set_default_menus, which disables the "zub" group only while the override is on.
    if (!on) // what the application refuses now is disabled when a menu opens
        jmenu_command_enableall_fortarget("zub"_sym, 1);
}

// A missing object and a missing method both count as no.
static bool answers(void* x, symbol* question) {
    const method ask = x ? zgetfn(x, question) : nullptr;
    return ask && ask(x);
}

// --- Running commands

namespace {
// Where somebody writes on the canvas of a window.
struct Writing {
    symbol *patcher = nullptr, *box = nullptr;
    int caret = 0;

    // Keeps ids and not pointers, since patcher and box may be gone when the command has run. If
    // nobody writes in a box of a patcher view, box stays null, and goOn and select do nothing.
    explicit Writing(void* window) {
        void* const view = jwind_owner(window);
        const auto* const editor =
            dynamic_cast<juce::TextEditor*>(juce::Component::getCurrentlyFocusedComponent());
        if (!editor || !view || object_classname(view) != "patcherview"_sym)
            return;
        if (_jbox* const edited = ((_patcherview*)view)->editbox) {
            patcher = ((_patcherview*)view)->patcher->patcherid;
            box = edited->id;
            caret = editor->getCaretPosition();
        }
    }
    void goOn(void* window) const {
        if (void* const edited = find(window)) {
            // Editing has to begin first: the caret position is for the editor that this opens.
            object_method(jwind_owner(window), "begineditbox"_sym, edited);
            object_method(jwind_owner(window), "seteditboxcaretposition"_sym, (long)caret);
        }
    }
    // The command is for this box then, and not for those that were selected before.
    void select(void* window) const {
        _jbox* const edited = find(window);
        auto* const view = edited ? (_patcherview*)jwind_owner(window) : nullptr;
        // If the box is selected already, the selection stays, so a command for several selected
        // boxes still reaches them all. A locked view is left alone.
        if (!view || view->locked || jbox_is_selected_in_view(edited, view))
            return;
        atom one;
        atom_setobj(&one, edited);
        // Lines are deselected as well, or the command would also act on those selected earlier.
        object_attr_setvalueof(view, "selectedlines"_sym, 0, nullptr);
        object_attr_setvalueof(view, "selectedboxes"_sym, 1, &one);
    }

private:
    _jbox* find(void* window) const {
        // Tested in this order because each step needs the one before: a box was noted, the window
        // is still open, and only then may its view be asked for.
        void* const view = box && jwind_isopen(window) ? jwind_owner(window) : nullptr;
        auto* const there = (_jpatcher*)(view ? jpatcher_frompatcherid(patcher) : nullptr);
        // The id alone isn't enough: the view must still show that patcher, as its window may have
        // got another one meanwhile.
        return there && patcherview_get_patcher(view) == there ? jpatcher_getboxfromid(there, box)
                                                               : nullptr;
    }
};
} // namespace

// Whoever saves while typing can go on typing.
static void end_typing_and_run(const _jcommand* command, long id, void* window) {
    // Must be made before text_finish, which ends the very edit whose box and caret are read here.
    const Writing writing(window);
    const bool saves = command->name == "windsave"_sym;
    // Everything is captured by value, because the callback may run after this function has
    // returned. kept isn't used in the body: it is held so that its object lives as long as the
    // callback.
    text_finish(window, [=, kept = std::make_shared<KeptIds>()] {
        // A window that closed meanwhile takes its command with it. A null window passes, for
        // commands that need none.
        if (window && !jwind_isopen(window))
            return;
        if (!saves)
            writing.select(window);
        jmenu_process(id, window);
        if (saves)
            writing.goOn(window);
        // The update in interface_process may have come before this callback ran, so the menus are
        // updated again.
        sysmenu_update();
    });
}

// These change what is seen, not the document.
static bool leaves_typing_alone(symbol* command) {
    symbol* const commands[] = {"zoomin"_sym, "zoomout"_sym, "zoomreset"_sym, "showfontpanel"_sym};
    return std::find(std::begin(commands), std::end(commands), command) != std::end(commands);
}

long interface_process(long id, void* window) {
    const _jcommand* const command = jcommand_fromid(id);
    if (!command || (s_editoverride && !is_textcommand(command->name)))
        return KERR_GENERIC;
    // Stays KERR_NONE for text commands and for those put off until typing ends. Only a command
    // that runs at once reports the result of jmenu_process.
    long result = KERR_NONE;
    // Without a focused text even text commands take the first way, so "copy" then goes to its
    // ordinary target. With one, "copy" goes to the text, "zoomin" runs at once, and "windsave"
    // waits for the end of typing.
    if (!text_hasfocus() || leaves_typing_alone(command->name))
        result = jmenu_process(id, window);
    else if (is_textcommand(command->name))
        text_perform(command->name);
    else
        end_typing_and_run(command, id, window);
    sysmenu_update();
    return result;
}

static bool is_enabled(_jcommand* command, void* window) {
    // Under the override the text is asked even when none has the focus, because no other receiver
    // is left.
    if (is_textcommand(command->name) && (s_editoverride || text_hasfocus()))
        return text_isenabled(command->name);
    if (s_editoverride)
        return false;
    const bool windows = command->target == "window"_sym, owners = command->target == "owner"_sym;
    if ((windows || owners) && !window)
        return false;
    // Answered before the tour is asked, so a tour can't keep a window from closing.
    if (command->name == "close"_sym)
        return answers(window, "canclose"_sym);
    if (tour_withholds(jwind_owner(window), command->name))
        return false;
    // -1 means that nobody decided. A window's command then counts as enabled, another one if at
    // least one of its menu items was left enabled.
    const long answer = jcommand_getenable(command, jwind_owner(window));
    if (answer != -1)
        return answer != 0;
    return windows || std::any_of(command->items->begin(), command->items->end(),
                                  [](const t_jmenuitem* item) { return item->enabled != 0; });
}

// A plug-in's window can only close.
static bool has_itself(void* window, _jcommand* command) {
    // A command with any other target, such as "zub", gives false. interface_processkey then runs
    // it with the front document, which makes no difference to its receiver.
    const bool own = command->target == "owner"_sym || command->target == "window"_sym;
    return (command->name == "close"_sym || (own && jwind_owner(window))) &&
           is_enabled(command, window);
}

static bool is_floating(void* window) {
    return object_attr_getchar(window, "floating"_sym);
}

// Documents may float, too. Views that belong to tools have an owner.
static bool is_document(void* window) {
    if (!jwind_isopen(window))
        return false;
    // A window that doesn't float is a document whatever it shows, so the owner is looked up only
    // for floating ones.
    void* const view = is_floating(window) ? jwind_owner(window) : nullptr;
    return !is_floating(window) || (view && object_classname(view) == "patcherview"_sym &&
                                    !object_attr_getobj(view, "owner"_sym));
}

// The one in front, behind those that float above all others.
static void* front_document() {
    // Two passes from front to back: the first takes windows that don't float, the second those
    // that do. The result is null if no document is open.
    for (const bool floating : {false, true})
        for (void* each = frontmost_window(); each; each = jwind_getnext(each))
            if (is_document(each) && is_floating(each) == floating)
                return each;
    return nullptr;
}

// Windows of plug-ins and those of tools that float leave what they can't do to the document behind
// them, but none that can't be closed closes another one.
long interface_processkey(long id, void* window) {
    _jcommand* const command = jcommand_fromid(id);
    // For a plug-in's window that refuses to close, "close" keeps that window, is_enabled says no,
    // and the document behind stays open. "windsave" in the same place moves on to the front
    // document.
    if (command && window && !is_document(window) && !has_itself(window, command) &&
        !(command->name == "close"_sym && jwind_isopen(window)))
        window = front_document();
    return command && is_enabled(command, window) ? interface_process(id, window)
                                                  : (long)KERR_GENERIC;
}

// --- Which commands there are

static bool acts(zubclass* c, symbol* name) {
    // A message decides alone: one bound to ignore_command counts as no answer even if there is an
    // attribute of that name. Attributes count because switches are set through them.
    const messlist* const message = class_fastmess(c, name);
    return message ? message->function != (method)ignore_command
                   : class_attr_get(c, name) != nullptr;
}

// The classes whose instances own windows, and run the commands of menus and toolbars.
static const std::vector<zubclass*>& owner_classes() {
    static std::vector<zubclass*> owners;
    static long seen = 0;
    _hashtab* const all = class_namespace_fromsym("nobox"_sym);
    const long size = all ? hashtab_getsize(all) : 0;
    // The number of classes tells whether the list is stale, so it is built again only after one
    // was added or removed. The reference that callers get shows the new contents then.
    if (size == seen)
        return owners;
    seen = size;
    owners.clear();
    long count = 0;
    symbol** names = nullptr;
    class_namespace_getclassnames("nobox"_sym, &count, &names);
    for (long i = 0; i < count; ++i)
        if (zubclass* const c = class_findbyname("nobox"_sym, names[i]);
            c && class_fastmess(c, "updatecommand"_sym))
            owners.push_back(c);
    // The array of names belongs to the caller. The symbols in it don't, and stay.
    sysmem_freeptr(names);
    return owners;
}

// There may be no documentation that they could open.
static bool opens_documentation(const symbol* name) {
    constexpr const char* names[] = {
        "showunibrowser", "reference", "docintro",    "docnew",   "docrondo",
        "shortcuts",      "zubindex",  "keycommands", "kwtindex", "vblindex",
    };
    return std::any_of(std::begin(names), std::end(names),
                       [=](const char* each) { return !strcmp(each, name->name); });
}

static bool lacks_pages(const symbol* name) {
    return opens_documentation(name) && !object_refpage_isavailable(nullptr);
}

// Tells whether anyone could ever act on the command, not whether it can run now, which is the
// question of is_enabled. The target decides who is looked at: classes that own windows, the
// window class, or the application object.
long interface_isanswered(const _jcommand* command) {
    symbol* const name = command->name;
    if ((name == "sidebarreference"_sym || name == "attr_ref"_sym) &&
        !object_refpage_isavailable(nullptr))
        return 0;
    if (command->target == "owner"_sym) {
        // Pages of the sidebar that have a class of their own.
        for (const auto& [page, shown] : {std::pair("sidebarreference"_sym, "refbarwindow"_sym),
                                          {"sidebarsearch"_sym, "sidebarsearch"_sym}})
            if (name == page && !class_getifloaded("nobox"_sym, shown))
                return 0;
        if (categoryowner_isregistered(name) && zubdb_getstate() < 0) // it could find nothing
            return 0;
        // One class that acts is enough, even if none of its windows is open.
        const auto& owners = owner_classes();
        return std::any_of(owners.begin(), owners.end(),
                           [=](zubclass* each) { return acts(each, name); });
    }
    if (command->target == "window"_sym) {
        zubclass* const windows = class_findbyname("nobox"_sym, "jwind"_sym);
        return windows && acts(windows, name);
    }
    if (command->target != "zub"_sym)
        return 1; // whoever bound the name knows
    // Null as long as no object is bound to the target's name. That is tested first, since
    // object_class needs an object.
    void* const receiver = command->target->thing;
    return receiver && !lacks_pages(name) && acts(object_class(receiver), name);
}

// --- Menus that are about to open

static void enable_textcommands() {
    for (symbol* const name : textcommands()) {
        if (_jcommand* const command = jcommand_lookup(name))
            jmenu_command_settext(name, command->label); // not that of the patcher's last edit
        jmenu_command_enable(name, text_isenabled(name));
    }
}

static void set_default_menus() {
    jmenu_command_enableall_fortarget("owner"_sym, 0);
    jmenu_command_enableall_fortarget("window"_sym, 0);
    if (!s_editoverride)
        return;
    // The whole group goes off before the text commands come on, or those among them with this
    // target would be disabled again.
    jmenu_command_enableall_fortarget("zub"_sym, 0);
    for (symbol* const name : textcommands())
        jmenu_command_enable(name, 1);
}

void interface_setmenus_forwindow(void* window, _jm* native) {
    // No update method is called under the override, since an owner could enable its commands
    // again.
    if (s_editoverride)
        return set_default_menus();
    // A target set for the menus goes before the window that the caller names.
    if (void* const target = jmenu_gettargetwind())
        window = target;
    auto* const menu = native ? (t_jmenu*)sysmenu_getreference(native, reference_jmenu) : nullptr;
    // A native menu that has no counterpart here is left alone. With no native menu at all, the
    // groups are still set, but nothing is updated.
    if (native && !menu)
        return;
    void* owner = nullptr;
    // The group comes first, and "close" and "selectwindow" are corrected one by one below. In the
    // other order the group would overwrite them.
    if (window && object_classname(window) == "jwind"_sym)
        jmenu_command_enableall_fortarget("window"_sym, 1);
    else
        set_default_menus();
    if (window) {
        owner = jwind_owner(window);
        jmenu_command_enable("close"_sym, answers(window, "canclose"_sym));
        jmenu_command_enable("selectwindow"_sym, window != jwind_gettopwindow());
    }
    if (menu) {
        s_menuowner = owner;
        if (const method update = zgetfn(menu, "update"_sym))
            update(menu, owner);
        // Cleared at once, so that a later question to zub_updatecommand isn't answered for an
        // owner that may be gone.
        s_menuowner = nullptr;
        if (menu->id == "windowmenu"_sym || menu->id == "windowsubmenu"_sym)
            jmenu_command_invalidate("window"_sym, nullptr, nullptr);
    }
    // Comes after the update, so that the answers of the focused text replace those of the owner
    // for the same commands.
    if (text_hasfocus())
        enable_textcommands();
    jmenu_command_setstate("showmatrixprobe"_sym,
                           "__vbl_matrix_probe_receive"_sym->thing != nullptr);
}

static void zub_updatemenu(void* x, _jm* native) {
    if (auto* const menu = (t_jmenu*)sysmenu_getreference(native, reference_jmenu))
        pastefrom_refresh(menu->id);
    if (!g_zub_inside_titleset)
        interface_setmenus_forwindow(interface_gettopwindow(), native);
}

static void zub_refreshmenu(void*, symbol* command) {
    jmenu_command_invalidate(command, nullptr, nullptr);
}

// --- The state of the application's own commands

// Switches are attributes of the application: their check marks follow.
static void check_by_attribute(void* x, symbol* command) {
    // Most commands aren't switches, and without an attribute of the same name their mark is left
    // alone.
    if (!object_attr_get(x, command))
        return;
    long count = 0;
    atom* values = nullptr;
    if (!object_attr_getvalueof(x, command, &count, &values) && count > 0 &&
        values->type == ATYPE_LONG)
        jmenu_command_setstate(command, atom_getlong(values));
    // The array that object_attr_getvalueof made is released here, whether or not its value could
    // be used.
    sysmem_freeptr(values);
}

// 0 disables the command, -1 leaves its items as they are, and other values enable it. Branches
// that don't return go on to the end, where the check mark is set.
static long zub_updatecommand(void* x, symbol* command) {
    if (lacks_pages(command))
        return 0;
    if (tour_withholds(s_menuowner, command)) {
        s_withheld.insert(command);
        return 0;
    }
    if (command == "openrecent"_sym || command == "openrecentproject"_sym ||
        command == "subwindow"_sym || command == "subwindow2"_sym) {
        jmenu_command_invalidate(command, nullptr, nullptr);
    } else if (command == "tracestep"_sym || command == "tracecontinue"_sym ||
               command == "traceabort"_sym) {
        return msg_debug_canstep();
    } else if (command == "tracepause"_sym) {
        return msg_debug_canpause();
    } else if (command == "traceenable"_sym) { // the debugger ends it, too
        jmenu_command_setstate(command, g_msg_debug_tracing != 0);
    } else if (command == "overdrive"_sym && g_zub_savepreempt >= 0) {
        // The mark is set here because the return skips the common end: a locked switch still
        // shows its value.
        check_by_attribute(x, command);
        return 0; // whatever has locked it needs it as it is
    } else if (command == "removeallwiretaps"_sym) {
        return wiretap_count() > 0;
    } else if (command == "stopscheduler"_sym) {
        return !sched_isstopped() && !preferences_getlong("disableschedstop");
    } else if (command == "resume"_sym) {
        return sched_isstopped();
    } else if (command == "reference"_sym) {
        void* const window = interface_gettopwindow();
        const method enable = window ? zgetfn(window, "reference_enable"_sym) : nullptr;
        // If there is no window, or it has no such method, nothing speaks against the command and
        // it is enabled.
        return enable ? (long)enable(window, command) : 1;
    } else if (command == "newproj"_sym) {
        return 1;
    } else if (command == "newfromclipboard"_sym) {
        // The result is the set of matching kinds and not just 1. Any one of the three is enough.
        return jclipboard_datatypes() & (CLIPBOARD_TEXT | CLIPBOARD_BINBUF | CLIPBOARD_DICTIONARY);
    } else if (const messlist* const message = object_mess(x, command);
               message ? message->function == (method)ignore_command
                       : !object_attr_get(x, command)) {
        return 0;
    }
    check_by_attribute(x, command);
    // The 0 returned during the tour disabled the items, and -1 would leave them so. The command
    // stays in the set, and from then on gets 1 here.
    return s_withheld.contains(command) ? 1 : -1; // the tour left its items disabled
}

// --- The list of windows

static long collect(void*, std::vector<windowitem*>* items, void* window) {
    if (object_attr_getchar(window, "listwindow"_sym) && object_attr_getchar(window, "visible"_sym))
        if (windowitem* const item = windowitem_new(window, nullptr))
            items->push_back(item);
    return 0;
}

static void zub_listwindows(void*, t_jmenu* menu, _jcommand* command) {
    jmenu_clearenums(menu, command);
    std::vector<windowitem*> items;
    windowlist_traverse((method)collect, &items);
    // Stable, so windows with equal titles keep the order in which they were found.
    std::stable_sort(items.begin(), items.end(), [](const windowitem* a, const windowitem* b) {
        return windowitem_comparetitles(a, b) < 0;
    });
    void* const front = interface_gettopwindow();
    std::vector<windowtitle> windows;
    char title[2048], place[2048];
    for (const windowitem* const each : items) {
        windowitem_makemenutitle(each, title);
        *place = 0;
        if (void* const owner = jwind_owner(each->window))
            windowitem_makeplace((_jpatcher*)object_attr_getobj(owner, "patcher"_sym), place);
        windows.push_back({title, place});
    }
    // All titles are made in one call, as each may depend on the others. The result must have one
    // title for each window, in the same order, because the loop below pairs them by index.
    const std::vector<std::string> titles = windowlist_titles(windows);
    for (size_t i = 0; i < items.size(); ++i) {
        windowitem* const each = items[i];
        t_jmenuitem* item = nullptr;
        jmenu_addenum2(menu, command, titles[i].c_str(), &item);
        if (item) {
            // The window's address is kept as a number, which zub_window turns back into a
            // pointer. Nothing here keeps the window alive.
            item->data = (int64_t)each->window;
            jmenu_checkitem(menu, item->index, each->window == front);
        }
        // The items were made by collect and end here. The windows they describe aren't touched.
        object_free(each);
    }
}

void interface_menubar_process(long id) {
    // The bar gets the item's index within its menu, not the id. An unknown id, or no object bound
    // to "menubar", ends the call silently.
    const t_jmenuitem* const item = jmenuitem_fromid(id);
    void* const bar = "menubar"_sym->thing;
    if (!item || !bar)
        return;
    atom index;
    atom_setlong(&index, item->index);
    object_method_typed(bar, "windowmenuindex"_sym, 1, &index, nullptr);
}

// The window may have closed since the list was made.
static void zub_window(void*, symbol*, long count, atom* atoms) {
    if (count < 2)
        return;
    const long id = atom_getlong(atoms + 1);
    const t_jmenuitem* const item = jmenuitem_fromid(id);
    void* const window = item ? (void*)item->data : nullptr;
    // The stored pointer may be stale, so jwind_isopen must approve it before any message is sent.
    if (window && jwind_isopen(window)) {
        if (g_desktop.heldmodifiers() & HELD_ALT)
            object_method(window, "movetomainscreen"_sym);
        object_method(window, "bringtofront"_sym);
    }
    // Sent even if the window has gone, since whoever replaced the menus follows the choice, not
    // the window.
    interface_menubar_process(id);
}

std::span<const command> menustate_commands() {
    // The three window commands share one method, because each entry carries its own window.
    // "updatecommand" is also the message by which owner_classes recognizes classes that own
    // windows.
    static const command rows[] = {
        {"updatemenu", (method)zub_updatemenu, {ATYPE_CANT}},
        {"refreshmenu", (method)on_mainthread<zub_refreshmenu>, {ATYPE_SYM}},
        {"updatecommand", (method)zub_updatecommand, {ATYPE_CANT}},
        {"listwindows", (method)zub_listwindows, {ATYPE_CANT}},
        {"window", (method)on_mainthread<zub_window>, {ATYPE_GIMMEBACK}},
        {"subwindow", (method)on_mainthread<zub_window>, {ATYPE_GIMMEBACK}},
        {"subwindow2", (method)on_mainthread<zub_window>, {ATYPE_GIMMEBACK}},
    };
    return rows;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
