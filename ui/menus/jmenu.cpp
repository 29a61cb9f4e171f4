// Menus and their items: how they are built, refreshed and run.
#include "ui/menus/jmenu.h"

#include "app/menustate.h"
#include "kernel/object/symbol_literal.h"
#include "ui/menus/ZubMenuModel.h"
#include "ui/menus/enumeration.h"
#include "ui/menus/jmenubar.h"
#include "ui/toolbars/jtoolbar.h"
#include "ui/windows/jwind.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/desktop.h"
#include "zub/eventcontext.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstddef>
#include <deque>
#include <unordered_map>
#include <utility>

// Builds menus from items and commands, keeps each list of items in step with the entries of its
// native menu, and sends the message of a chosen command to its receiver. Names given to jmenu_new
// pass through add_named to jmenu_appenditem, which gives an item its parent, index and entry in
// the id table. A chosen id goes back through jcommand_fromid to jmenuitem_process, while
// jmenu_update asks the receivers which commands are enabled. The target window and the chain of
// open popups are shared by running and refreshing, and jmenu_init has to come first.
static zubclass *s_menu_class, *s_item_class;
// One item stands for the separators in all menus that jmenu_addseparator fills. It can therefore
// have no parent or index, and taking a separator out must not free it.
static t_jmenuitem* s_separator;

static bool s_inhibited;
static void* s_targetwindow;
// The owner of the popup's window. While it is set, jmenu_update asks it instead of the target it
// is given.
static void* s_popuptarget;

// The menu handles events until it is closed: its window may go meanwhile.
struct Popup {
    // Set to null by jmenu_cleartargetwind when the window goes, which jmenu_popup notices after
    // the menu has closed.
    void* window;
    Popup* outer;
};
static Popup* s_popups;

static auto& menus_by_name() {
    static auto& table = *new std::unordered_map<symbol*, t_jmenu*>;
    return table;
}

static auto& items_by_id() {
    static auto& table = *new std::unordered_map<long, t_jmenuitem*>;
    return table;
}

t_jmenu* jmenu_lookup(symbol* id) {
    const auto found = menus_by_name().find(id);
    return found == menus_by_name().end() ? nullptr : found->second;
}

symbol* jmenu_getlabel(symbol* id) {
    const t_jmenu* const menu = jmenu_lookup(id);
    return menu ? menu->label : nullptr;
}

t_jmenuitem* jmenuitem_fromid(long id) {
    const auto found = items_by_id().find(id);
    return found == items_by_id().end() ? nullptr : found->second;
}

// --- Ids. They have to stay below 16384, or view/boxes/PostCircularMenu.cpp can't number the
// entries of lists by them. Lists are made anew all the time, so ids that were given back are used
// again, the oldest first.

static std::deque<long>& free_ids() {
    static auto& ids = *new std::deque<long>;
    return ids;
}

// How many KeptIds are alive. Above 0, ids given back wait in kept_ids, so that a new item can't
// get the id of an entry still on show.
static int s_keeping;

static std::deque<long>& kept_ids() {
    static auto& ids = *new std::deque<long>;
    return ids;
}

KeptIds::KeptIds() {
    ++s_keeping;
}

// Only the last one alive releases the ids: with two nested popups the inner one brings the count
// from 2 to 1 and returns. The waiting ids then join the end of the queue in the order they came
// back.
KeptIds::~KeptIds() {
    if (--s_keeping)
        return;
    free_ids().insert(free_ids().end(), kept_ids().begin(), kept_ids().end());
    kept_ids().clear();
}

static long new_id(const _jcommand* command) {
    if (const long fixed = jmenu_jucecommandid(command->name->name))
        return fixed;
    // Counts up before use, so the first id is 4353, and grows only while no id is free. If 4354
    // and then 4353 were given back, the next item gets 4354.
    static long last = 4352;
    if (free_ids().empty())
        return ++last;
    const long id = free_ids().front();
    free_ids().pop_front();
    return id;
}

// Of the newest item besides this one, or 0.
static long other_id(const t_jmenuitem* item) {
    const std::vector<t_jmenuitem*>& items = *item->command->items;
    const auto other = std::find_if(items.rbegin(), items.rend(), [=](const t_jmenuitem* each) {
        return each != item && each->id && each->parent;
    });
    return other == items.rend() ? 0 : (*other)->id;
}

static void give_back(const t_jmenuitem* item) {
    // Items of a command with a fixed id share it, and the table leads to the one placed last. An
    // older one that goes leaves the tables as they are.
    if (!item->id || jmenuitem_fromid(item->id) != item)
        return;
    items_by_id().erase(item->id);
    // Another placed item with the same id takes over the entry. The id is then still in use, so
    // its shortcut and its command must not be forgotten.
    if (item->command)
        for (t_jmenuitem* const other : *item->command->items)
            if (other != item && other->id == item->id && other->parent) { // a fixed one
                items_by_id()[item->id] = other;
                return;
            }
    if (item->shortcut.kind)
        jm_forgetcommand(item->id);
    jcommand_forgetid(item->id);
    // The command must not keep an id that may soon belong to another command's item.
    if (item->command && item->command->id == item->id)
        item->command->id = other_id(item);
    // The counter starts above 4352, so numbers up to there did not come from it and are not
    // handed out again.
    if (item->id > 4352)
        (s_keeping ? kept_ids() : free_ids()).push_back(item->id);
}

// --- Items

t_jmenuitem* jmenuitem_new(long kind, _jcommand* command, t_jmenu* submenu) {
    auto* const x = (t_jmenuitem*)object_alloc(s_item_class);
    if (!x)
        return nullptr;
    x->kind = kind;
    x->enabled = 1;
    x->command = command;
    // The command knows the item from here on, before any menu holds it; that is why walks over
    // command->items test the parent. A submenu item gets no id, and its command only serves as
    // enabler.
    if (command) {
        command->items->push_back(x);
        if (kind == ITEM_COMMAND) {
            x->id = new_id(command);
            x->shortcut = command->shortcut;
        }
    }
    jmenuitem_setsubmenu(x, submenu);
    return x;
}

void jmenuitem_setsubmenu(t_jmenuitem* item, t_jmenu* submenu) {
    if (item->submenu == submenu)
        return;
    if (item->submenu)
        object_detach_byptr(item, item->submenu);
    item->submenu = submenu;
    // Attached so that the item hears when the submenu is freed and jmenuitem_notify can clear the
    // pointer.
    if (submenu)
        object_attach_byptr_register(item, submenu, "nobox"_sym);
    if (item->parent)
        jm_assignsubmenu(item->parent->native, item->index, submenu ? submenu->native : nullptr);
}

static void jmenuitem_notify(t_jmenuitem* x, symbol*, symbol* message, void* sender, void*) {
    if (message == "free"_sym && sender == x->submenu)
        x->submenu = nullptr;
}

static void jmenuitem_free(t_jmenuitem* x) {
    give_back(x);
    if (x->command)
        std::erase(*x->command->items, x);
    // The native entry is found by index, so the index has to be right when an item is freed.
    if (x->parent)
        jm_deleteitem(x->parent->native, x->index);
}

const char* jmenuitem_text(const t_jmenuitem* item) {
    const _jm* const entry =
        item && item->parent ? jm_entry(item->parent->native, item->index) : nullptr;
    return entry ? entry->title->name : "";
}

void jmenuitem_enable(t_jmenuitem* item, long on) {
    // Kept on the item too, so that one disabled before it is placed comes up disabled in
    // jmenu_appenditem.
    item->enabled = on != 0;
    if (item->parent)
        jm_setitem(item->parent->native, item->index, on);
}

void jmenuitem_setshortcut(t_jmenuitem* item) {
    const MenuShortcut& s = item->shortcut;
    if (s.kind && item->parent)
        sysmenu_setshortcut(item->parent->native, item->id, item->index, s.kind, s.key, s.modifiers,
                            s.function);
}

// Places count from 1: a menu of three items answers to 1, 2 and 3, and gives null for 0 or 4.
static t_jmenuitem* item_at(const t_jmenu* menu, long index) {
    return index >= 1 && index <= (long)menu->items->size() ? (*menu->items)[index - 1] : nullptr;
}

void jmenu_checkitem(t_jmenu* menu, long index, long on) {
    jm_checkitem(menu->native, index, on);
}

void jmenu_enableitem(t_jmenu* menu, long index, long on) {
    t_jmenuitem* const item = item_at(menu, index);
    if (item && item->kind != ITEM_SEPARATOR)
        jmenuitem_enable(item, on);
}

// --- Building

void jmenu_reference(std::vector<t_jmenu*>& menus, t_jmenu* menu) {
    // A menu that shows a command twice is listed once, so jcommand_enable doesn't go through it
    // twice.
    if (std::find(menus.begin(), menus.end(), menu) == menus.end())
        menus.push_back(menu);
}

static void renumber(t_jmenu* menu, size_t from) {
    // The shared separator is skipped, as it stands at different places in different menus.
    for (size_t i = from; i < menu->items->size(); ++i)
        if (t_jmenuitem* const item = (*menu->items)[i]; item != s_separator)
            item->index = (int16_t)(i + 1);
}

void jmenu_appenditem(t_jmenu* menu, t_jmenuitem* item, const char* text) {
    if (!menu || !item)
        return;
    const bool separates = item->kind == ITEM_SEPARATOR || (text && !strcmp(text, "-"));
    if (separates)
        jm_appendseparator(menu->native);
    else
        jm_appenditem(menu->native, text);
    menu->items->push_back(item);
    size_t place = menu->items->size() - 1;
    // Item and native entry were both added at the end and must move alike, or indexes would point
    // to the wrong entry. With five items and insertat 2, the new one goes from place 5 to 2 and
    // the old 2 to 4 become 3 to 5.
    if (menu->insertat >= 0 && (size_t)menu->insertat < place) {
        place = (size_t)menu->insertat;
        std::rotate(menu->items->begin() + (long)place, menu->items->end() - 1, menu->items->end());
        std::vector<_jm*>& entries = *menu->native->items;
        std::rotate(entries.begin() + (long)place, entries.end() - 1, entries.end());
    }
    // The next item goes behind this one, which keeps a list in order. Lists after the one being
    // filled move along: with filledlist 0 and lists beginning at 2 and 6, the second now begins
    // at 7.
    if (menu->insertat >= 0) {
        ++menu->insertat;
        for (size_t i = (size_t)menu->filledlist + 1; i < menu->lists->size(); ++i)
            ++(*menu->lists)[i].begin;
    }
    renumber(menu, place);
    if (item->kind == ITEM_SEPARATOR)
        return;
    // Set only once the index is right, since code that finds a parent goes straight to the native
    // entry at that index.
    item->parent = menu;
    if (item->submenu)
        jm_assignsubmenu(menu->native, item->index, item->submenu->native);
    if (item->kind == ITEM_COMMAND) {
        jm_setcmdid(menu->native, item->index, item->id);
        // For a fixed id this replaces the item placed earlier; give_back finds that one again if
        // this one goes.
        items_by_id()[item->id] = item;
        if (_jcommand* const command = item->command) {
            jcommand_setid(command, item->id);
            jmenuitem_setshortcut(item);
            jm_checkitem(menu->native, item->index, command->state);
            jm_setheader(menu->native, item->index, command->flags & COMMAND_HEADER);
            // The navkey is shown, in upper case, only where no shortcut is.
            if (command->navkey && !item->shortcut.kind) {
                const char key[] = {(char)toupper((int)command->navkey), 0};
                jm_entry(menu->native, item->index)->hint = gensym(key);
            }
        }
    }
    if (!item->enabled)
        jm_setitem(menu->native, item->index, 0);
}

t_jmenuitem* jmenu_add(t_jmenu* menu, _jcommand* command) {
    if (!*command->enummessage->name)
        jmenu_reference(*command->references, menu);
    // Such a command stands for a whole list, so there is no single item to return and callers
    // have to expect null.
    if (command->enummenus) {
        jmenu_reference(*command->enummenus, menu);
        jmenu_enumerate(menu, command);
        return nullptr;
    }
    t_jmenuitem* const item = jmenuitem_new(ITEM_COMMAND, command, nullptr);
    // Without a default given to jmenu_new, the first command added as a single item becomes it.
    if (!*menu->defaultcommand->name)
        menu->defaultcommand = command->name;
    jmenu_appenditem(menu, item, command->label->name);
    return item;
}

t_jmenuitem* jmenu_addsubmenu(t_jmenu* menu, t_jmenu* submenu, _jcommand* enabler) {
    t_jmenuitem* const item = jmenuitem_new(ITEM_SUBMENU, enabler, submenu);
    // Recorded so that jcommand_enable on the enabler also reaches this submenu item.
    if (enabler)
        jmenu_reference(*enabler->references, menu);
    jmenu_appenditem(menu, item, submenu->label->name);
    return item;
}

void jmenu_addseparator(t_jmenu* menu) {
    jmenu_appenditem(menu, s_separator, "-");
}

// A command wins over a menu of the same name. Submenus have to exist before the menu that names
// them, or the name is reported and left out.
static void add_named(t_jmenu* menu, symbol* name) {
    if (name == "-"_sym)
        jmenu_addseparator(menu);
    else if (_jcommand* const command = jcommand_lookup(name))
        jmenu_add(menu, command);
    else if (t_jmenu* const submenu = jmenu_lookup(name))
        jmenu_addsubmenu(menu, submenu, jcommand_lookup(submenu->enabler));
    else
        error("jmenu: %s: reference to undefined command or submenu", name->name);
}

t_jmenu* jmenu_new(symbol* id, symbol* label, symbol* enabler, symbol* icon, symbol* downicon,
                   symbol* caption, symbol* downcaption, symbol* defaultcommand, long navkey,
                   long flags, long count, atom* atoms) {
    auto* const x = (t_jmenu*)object_alloc(s_menu_class);
    if (!x)
        return nullptr;
    const auto text = [](symbol* given) { return given ? given : ""_sym; };
    x->id = text(id);
    x->label = text(label);
    x->enabler = text(enabler);
    x->icon = icon;
    x->downicon = downicon;
    x->caption = caption;
    x->downcaption = downcaption;
    x->defaultcommand = text(defaultcommand);
    x->navkey = navkey;
    x->flags = flags;
    // Below 0, new items stay at the end.
    x->insertat = -1;
    x->items = new std::vector<t_jmenuitem*>;
    x->lists = new std::vector<ListPlace>;
    // Has to exist before the names are added, as each of them makes a native entry.
    x->native = jm_new(0, x->label->name);
    jm_setreference(x->native, reference_jmenu, x);
    menus_by_name()[x->id] = x;
    for (const atom* each = atoms; each != atoms + count; ++each)
        if (each->type == ATYPE_SYM)
            add_named(x, each->value.as_sym);
    return x;
}

// --- Taking apart

// And frees it.
static void remove_item(t_jmenu* menu, t_jmenuitem* item) {
    const auto place = std::find(menu->items->begin(), menu->items->end(), item);
    if (place == menu->items->end())
        return;
    const size_t index = (size_t)(place - menu->items->begin());
    menu->items->erase(place);
    // Only places behind the removed one move: with insertat 4, removing place 2 makes it 3, while
    // removing place 4 leaves it at 4.
    if (menu->insertat > (int64_t)index)
        --menu->insertat;
    for (ListPlace& list : *menu->lists)
        if (list.begin > (int64_t)index)
            --list.begin;
    if (item == s_separator)
        jm_deleteitem(menu->native, (long)index + 1);
    else
        object_free(item); // with its native entry
    renumber(menu, index);
}

static void remove_allitems(t_jmenu* menu) {
    // From the back, so the items that remain keep their index and need no renumbering.
    while (!menu->items->empty()) {
        t_jmenuitem* const item = menu->items->back();
        menu->items->pop_back();
        if (item == s_separator)
            jm_deleteitem(menu->native, (long)menu->items->size() + 1);
        else if (t_jmenu* const inner = item->submenu; inner && inner->flags & MENU_GENERATED) {
            // A generated submenu goes with its item, and the pointer to it was taken before the
            // item is freed. Other submenus are only referred to and stay alive.
            object_free(item);
            object_free(inner);
        } else {
            object_free(item);
        }
    }
}

static void jmenu_freemenu(t_jmenu* x) {
    jm_setreference(x->native, 0, nullptr);
    // A newer menu may have taken over the id, and its entry must stay.
    if (jmenu_lookup(x->id) == x)
        menus_by_name().erase(x->id);
    jcommand_forgetmenu(x);
    // Before the native menu is deleted, because each item still removes its entry from it.
    remove_allitems(x);
    jm_delete(x->native);
    delete x->items;
    delete x->lists;
}

void jmenu_free(t_jmenu* menu) {
    if (menu)
        object_free(menu);
}

void jmenu_clearcommands(t_jmenu* menu, _jcommand* command) {
    // Goes backwards, since remove_item shifts only the places behind, which have been looked at
    // already.
    for (size_t i = menu->items->size(); i-- > 0;) {
        t_jmenuitem* const item = (*menu->items)[i];
        if (item->command != command)
            continue;
        t_jmenu* const inner = item->submenu;
        const bool isholder = item->kind == ITEM_COMMAND && item->flags & ITEM_HOLDER;
        // A holder with this flag keeps its place in the menu and only loses its submenu.
        if (isholder && command->flags & COMMAND_SUBMENU)
            jmenuitem_setsubmenu(item, nullptr); // filled anew
        else
            remove_item(menu, item);
        if (inner && inner->flags & MENU_GENERATED)
            jmenu_free(inner);
    }
    std::erase(*command->references, menu);
}

// --- Running

void jmenu_inhibitupdates(long on) {
    // A flag, not a count: a single call with 0 ends it, however often it was set. Meanwhile
    // jmenu_update does nothing and jmenu_command_setstate refuses.
    s_inhibited = on != 0;
}

long jmenu_updatesinhibited() {
    return s_inhibited;
}

void* jmenu_gettargetwind() {
    return s_targetwindow;
}

void jmenu_cleartargetwind(void* window) {
    if (s_targetwindow == window)
        s_targetwindow = s_popuptarget = nullptr;
    // Popups can be nested, and more than one may belong to this window.
    for (Popup* popup = s_popups; popup; popup = popup->outer)
        if (popup->window == window)
            popup->window = nullptr;
}

// Apart from "window" and "owner", the target is a symbol and the receiver is whatever its thing
// points to, null if nothing. Without a window, "owner" is looked up that way too.
static void* receiver_of(const _jcommand* command, void* window) {
    if (command->target == "window"_sym)
        return window;
    if (command->target == "owner"_sym && window)
        return jwind_owner(window);
    return command->target->thing;
}

// The item and all that is read from it may be gone once the message is sent.
static long jmenuitem_process(_jcommand* command, t_jmenuitem* item, long id, void* window) {
    void* const receiver = receiver_of(command, window);
    if (!receiver)
        return KERR_GENERIC;
    // Read before the message is sent, while the item is still there. Without an item the text is
    // empty.
    symbol* const text = gensym(jmenuitem_text(item));
    s_targetwindow = window;
    atom arguments[3], result; // some answer only when they can say whether they did it
    // Sends the opposite of the mark on show: a checked item sends 0. Without an item there is no
    // mark to read, and the command is sent like the others below.
    if (command->flags & COMMAND_TOGGLE && item) {
        long checked = 0;
        jm_getcheck(item->parent ? item->parent->native : nullptr, item->index, &checked);
        atom_setlong(arguments, !checked);
        object_method_typed(receiver, command->name, 1, arguments, &result);
        void* const zub = "zub"_sym->thing;
        if (!(command->flags & COMMAND_SILENT) && zub)
            object_method_typed(zub, "optionsdirty"_sym, 0, nullptr, nullptr);
    } else if (!*command->enummessage->name) {
        // The item shows the inverse label, so choosing it has to undo.
        const bool inverse = *command->inversemessage->name && text == command->inverselabel;
        atom_setlong(arguments, id);
        object_method_typed(receiver, inverse ? command->inversemessage : command->name, 1,
                            arguments, &result);
    } else {
        atom_setsym(arguments, text);
        atom_setlong(arguments + 1, id);
        atom_setlong(arguments + 2, item ? item->data : 0);
        object_method_typed(receiver, command->name, 3, arguments, &result);
    }
    s_targetwindow = nullptr;
    return KERR_NONE;
}

long jmenu_command_process(_jcommand* command, long id, void* window) {
    t_jmenuitem* const item = jmenuitem_fromid(id);
    // The id may lead to another command's item or to none; the command then runs without an item.
    const bool isown = item && item->command == command;
    eventcontext_begin(EVENTCONTEXT_UI, EVENTVARIANT_COMMAND, nullptr, window);
    const long result = jmenuitem_process(command, isown ? item : nullptr, id, window);
    eventcontext_end();
    return result;
}

long jmenu_process(long id, void* window) {
    _jcommand* const command = jcommand_fromid(id);
    return command ? jmenu_command_process(command, id, window) : (long)KERR_GENERIC;
}

long jmenu_processitem(t_jmenu* menu, long index, void* window) {
    t_jmenuitem* const item = item_at(menu, index);
    if (!item || !item->command || item->kind == ITEM_SEPARATOR)
        return KERR_GENERIC;
    eventcontext_begin(EVENTCONTEXT_UI, EVENTVARIANT_COMMAND, nullptr, window);
    // Chosen by its place, so the receiver gets 0 as the id.
    const long result = jmenuitem_process(item->command, item, 0, window);
    eventcontext_end();
    return result;
}

long jmenu_popup(t_jmenu* menu, void* window, long x, long y, symbol*) {
    // Lives until the chosen command has run, so the id can't pass to a new item in between.
    const KeptIds kept;
    Popup popup{window, s_popups};
    s_popups = &popup;
    if (window) {
        s_targetwindow = window;
        s_popuptarget = jwind_owner(window);
    }
    const long id = sysmenu_cmdid_popup(menu->native, x, y, 0);
    s_popups = popup.outer;
    s_targetwindow = s_popuptarget = nullptr;
    // Id 0 means nothing was chosen. If the window went while the menu was open, popup.window is
    // null and differs from window, so nothing is sent; a popup opened without a window has null
    // on both sides and still runs.
    if (id && popup.window == window)
        jmenu_process(id, window);
    return 0;
}

// --- Refreshing

namespace {

// Looks for a receiver's answer once, not for each of its commands.
class Enablers {
public:
    explicit Enablers(void* commandOwner) : owner(commandOwner) {}

    long ask(const _jcommand* command) {
        return ask(command->target == ownerName ? owner : command->target->thing, command->name);
    }
    long ask(void* receiver, symbol* command) {
        // Commands of one receiver mostly stand together, so remembering the last one saves the
        // search. Both members start as null, which fits a null receiver.
        if (receiver != last) {
            last = receiver;
            update = receiver ? zgetfn(receiver, updateName) : nullptr;
        }
        long handled = 0;
        // -1 means nobody could be asked: there is no receiver, or it has no "updatecommand"
        // method.
        return update ? (long)update(receiver, command, &handled) : -1;
    }
    void* getOwner() const { return owner; }
    bool isOwners(const _jcommand* command) const {
        return command && command->target == ownerName && owner;
    }

private:
    symbol* const ownerName = "owner"_sym;
    symbol* const updateName = "updatecommand"_sym;
    void* const owner;
    void* last = nullptr;
    method update = nullptr;
};

void update_command(t_jmenuitem* item, Enablers& enablers) {
    // The label goes back before the receiver is asked, so that a text it sets while answering is
    // not overwritten.
    if (std::exchange(item->textchanged, 0))
        jm_settext(item->parent->native, item->index, item->command->label->name);
    const long enabled = enablers.ask(item->command);
    // Compared as on or off, so an answer of 2 for an enabled item changes nothing. With -1 the
    // item stays as it is.
    if (enabled != -1 && (enabled != 0) != (item->enabled != 0))
        jmenuitem_enable(item, enabled);
}

void update_menu(t_jmenu* menu, Enablers& enablers);

void update_submenu(t_jmenuitem* item, Enablers& enablers) {
    t_jmenu* const inner = item->submenu;
    // The owner decides first by the item's own command. Otherwise a submenu without an enabler is
    // refreshed item by item, and one with an enabler of the owner's is switched as a whole
    // without looking inside.
    if (enablers.isOwners(item->command))
        jmenuitem_enable(item, enablers.ask(enablers.getOwner(), item->command->name));
    else if (inner && !*inner->enabler->name)
        update_menu(inner, enablers);
    else if (inner && enablers.isOwners(jcommand_lookup(inner->enabler)))
        jmenuitem_enable(item, enablers.ask(enablers.getOwner(), inner->enabler));
}

// Who answers may make a list anew: items are taken by their place.
void update_menu(t_jmenu* menu, Enablers& enablers) {
    for (size_t i = 0; i < menu->items->size(); ++i) {
        t_jmenuitem* const item = (*menu->items)[i];
        // Commands in a generated menu are not asked about one by one.
        if (item->kind == ITEM_COMMAND && item->command && !(menu->flags & MENU_GENERATED))
            update_command(item, enablers);
        else if (item->kind == ITEM_SUBMENU)
            update_submenu(item, enablers);
    }
}

} // namespace

long jcommand_getenable(_jcommand* command, void* target) {
    return Enablers(target).ask(command);
}

void jmenu_update(t_jmenu* menu, void* target) {
    if (s_inhibited || !menu)
        return;
    Enablers enablers(s_popuptarget ? s_popuptarget : target);
    update_menu(menu, enablers);
}

// --- The classes

static void jmenu_initclass() {
    zubclass* const c = class_new("menu", (method)jmenu_new, (method)jmenu_freemenu,
                                  sizeof(t_jmenu), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(t_jmenu, obex));
    class_addmethod(c, (method)jmenu_update, "update", ATYPE_CANT, 0);
    class_addmethod(c, (method)jmenu_addenum, "addenum", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    s_menu_class = c;
}

static void jmenuitem_initclass() {
    zubclass* const c = class_new("jmenuitem", (method)jmenuitem_new, (method)jmenuitem_free,
                                  sizeof(t_jmenuitem), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(t_jmenuitem, obex));
    // Without this, an item would keep pointing to a submenu that was freed.
    class_addmethod(c, (method)jmenuitem_notify, "notify", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    s_item_class = c;
    // Made here because jmenuitem_new allocates from s_item_class, set just above.
    s_separator = jmenuitem_new(ITEM_SEPARATOR, nullptr, nullptr);
}

void jmenu_init() {
    // A second call does nothing, so the classes and the shared separator are made once.
    if (s_menu_class)
        return;
    jcommand_initclass();
    jmenuitem_initclass();
    jmenu_initclass();
    jmenubar_initclass();
    jtoolbar_initclasses();
    enumeration_initclasses();
    jm_initclass();
    jcontrol_initclasses();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
