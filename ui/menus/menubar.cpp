// "menubar": takes the place of the program's menus by those that a patcher describes. The
// description is a few messages to "#X", saved with the box.
//
// One menubar is shown at a time: the next one takes the place of the last, and the program's own
// bar comes back when the shown one lets go.
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "objects/object_class.h"
#include "patcher/editedmark.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/startupclasses.h"
#include "system/mainthread.h"
#include "ui/dialogs/jdialog.h"
#include "ui/menus/ZubMenuModel.h"
#include "ui/menus/interfacefile.h"
#include "ui/menus/jmenubar.h"
#include "ui/windows/jwind.h"
#include "zub/atomtext.h"
#include "zub/dictionary.h"
#include "zub/evaluate.h"
#include "zub/jbox.h"
#include "zub/obex.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <sstream>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

int8_t g_zub_nostatusitem;

namespace {

// The number of a menu is also that of its outlet, counted from 1. The first four stand for menus
// of the program, so a menubar with six outlets has two menus of its own, 5 and 6.
constexpr long APPLICATION = 1, FILE_MENU = 2, EDIT_MENU = 3, WINDOW_MENU = 4, first_own = 5,
               most_menus = 64;

// One line of the script. An item stays in its menu's list whether or not it is on the screen; the
// command that shows it is made anew at each showing.
struct Item {
    long number; // that is sent
    std::string text;
    char shortcut; // or 0
    bool enabled;
    bool temporary; // shown once, and not saved
    bool pending;   // that once is still to come
};

// The id is a name and not a pointer. The Application and Window menus have none, and an own menu
// has none until its title arrives; items of a menu without an id are neither shown nor saved.
struct Menu {
    std::string title;
    symbol* id = nullptr; // of the menu that shows it; null: none does
    std::vector<Item> items;
    std::vector<_jcommand*> commands; // of the items that are shown
};

struct Script {
    std::string about = "About Zub";
    long open = 0, newitem = 0, saveas = 0; // what is sent in place of these; 0: nothing is
    bool close = true;
    std::vector<Menu> menus; // the first is number 1
};

struct Choice {
    long menu, number;
};

// The outlets are made once and outlive the script, which is replaced as a whole when a new text
// is read.
struct State {
    long argument = 0; // a second one, only kept
    Script script;
    std::vector<outlet*> outlets;             // one for each menu
    std::unordered_map<long, Choice> choices; // by the id of the menu's item
    jmenubar* bar = nullptr;                  // while it is shown
    bool reading = false;                     // a script
    const _jbox* typed = nullptr;             // in whose dialog somebody types one
};

struct menubar {
    object header;
    State* state;
};

zubclass* s_class;
object* s_receiver;     // of what is chosen
menubar* s_shown;       // or null
// It is the program's bar, and stays the same while one menubar takes over from another, until the
// last one stops.
void* s_applicationbar; // while one is shown

// Counted by the outlets and not by the script, so that a fresh, still empty script can be sized
// by it.
long count_of(const menubar* x) {
    return (long)x->state->outlets.size();
}

// The number isn't checked here: callers must pass 1 to count_of.
Menu& menu_of(const menubar* x, long number) {
    return x->state->script.menus[(size_t)number - 1];
}

// Looks the menu up by name at each call, so no pointer is left behind when a menu is freed.
// Callers must expect null.
t_jmenu* native_of(const Menu& menu) {
    return menu.id ? jmenu_lookup(menu.id) : nullptr;
}

bool is_own(const menubar* x, long number) {
    return number >= first_own && number <= count_of(x);
}

// --- The script's texts

std::string text_of(long argc, const atom* argv) {
    char* text = nullptr;
    long size = 0;
    // A result other than 0 means failure, which gives an empty text.
    if (atom_gettext(argc, argv, &size, &text, ATOM_GETTEXT_SYM_NO_QUOTE))
        return {};
    std::string result(text);
    // The text was allocated for the caller, so it is released once the string has its copy.
    sysmem_freeptr(text);
    return result;
}

// "(Quit/Q" can't be chosen, and has a key.
Item parse_item(long number, std::string text) {
    // For "(Quit/Q" the bracket clears the enabled mark and is cut off, then "/Q" becomes the
    // shortcut Q, and "Quit" is left as the text.
    Item item{number, {}, 0, !text.starts_with('('), false, false};
    if (!item.enabled)
        text.erase(0, 1);
    // The size test leaves at least one character of text, so "/Q" alone is a text and no
    // shortcut. The bounds keep blanks, control characters and bytes beyond ASCII from becoming
    // keys.
    if (text.size() > 2 && text[text.size() - 2] == '/' && text.back() > ' ' && text.back() < 127) {
        item.shortcut = text.back();
        text.resize(text.size() - 2);
    }
    item.text = std::move(text);
    return item;
}

// The reverse of parse_item: a disabled "Quit" with the key Q becomes "(Quit/Q" again. What is
// saved, edited or carried to another box goes through here.
std::string written(const Item& item) {
    std::string text = (item.enabled ? "" : "(") + item.text;
    if (item.shortcut)
        text += {'/', item.shortcut};
    return text;
}

// Word by word, as one would write it.
void add_text(std::vector<atom>& atoms, const std::string& text) {
    // Remembers where the text begins, so that the words can be taken back if it must be stored
    // whole.
    const size_t before = atoms.size();
    // "Save As" gives two symbols. In "a  b" the second blank makes a word of no length, so the
    // "a" is dropped again and the whole text becomes one symbol. Running up to and including the
    // size also finds a blank at the end.
    for (size_t from = 0, end; from <= text.size(); from = end + 1) {
        end = std::min(text.find(' ', from), text.size());
        if (end == from) { // blanks that would be lost
            atoms.resize(before);
            atoms.push_back(symbol_value(gensym(text.c_str())));
            return;
        }
        atoms.push_back(symbol_value(gensym(text.substr(from, end - from).c_str())));
    }
}

// With the selector "item", the numbers 5 and 2 and the text "Open File" this adds the message "#X
// item 5 2 Open File".
void write_line(binbuf* messages, const char* selector, std::initializer_list<long> numbers,
                const std::string* text = nullptr) {
    std::vector<atom> atoms = {symbol_value("#X"_sym), symbol_value(gensym(selector))};
    for (long each : numbers)
        atoms.push_back(long_value(each));
    if (text)
        add_text(atoms, *text);
    binbuf_insert(messages, nullptr, (long)atoms.size(), atoms.data());
}

// Writes the messages in an order in which they can be read back: "about" opens the reading, a
// title comes before the items of its menu, which would be refused without it, and "end" closes
// the reading.
void write_script(const menubar* x, binbuf* messages) {
    const Script& script = x->state->script;
    write_line(messages, "about", {}, &script.about);
    const std::pair<const char*, long> replaced[] = {
        {"open", script.open}, {"newitem", script.newitem}, {"saveas", script.saveas}};
    for (const auto& [selector, number] : replaced)
        if (number)
            write_line(messages, selector, {number});
    if (script.close)
        write_line(messages, "closeitem", {});
    for (long i = 1; i <= count_of(x); ++i) {
        const Menu& menu = menu_of(x, i);
        const bool own = i >= first_own;
        if (own && menu.id)
            write_line(messages, "menutitle", {i}, &menu.title);
        for (const Item& item : menu.items) {
            const std::string text = written(item);
            // Items added by "append" are left out of the file, and so is what was added to a menu
            // without a title.
            if (item.temporary || !menu.id)
                continue;
            // Items of own menus name their menu; for the File and Edit menus the selector says it
            // already.
            if (own)
                write_line(messages, "item", {i, item.number}, &text);
            else
                write_line(messages, i == FILE_MENU ? "file" : "edit", {item.number}, &text);
        }
    }
    write_line(messages, "end", {});
}

void menubar_save(menubar* x, binbuf* messages) {
    // This line makes the object again, and the new object binds "#X" to itself, so the script's
    // lines that follow reach it. The count is that of the outlets, after clamping.
    atom made[] = {symbol_value("#N"_sym), symbol_value("menubar"_sym), long_value(count_of(x)),
                   long_value(x->state->argument)};
    binbuf_insert(messages, nullptr, std::size(made), made);
    write_script(x, messages);
}

// --- Showing the menus

void show_item(menubar* x, long number, const Item& item) {
    Menu& menu = menu_of(x, number);
    // The shortcut as a text of one character; without one the text is empty.
    const char key[] = {item.shortcut, 0};
    // The command gets a unique name, so that it can't be mistaken for another one. Its target is
    // the symbol "menubar", to which the receiver is bound.
    _jcommand* const command =
        jcommand_new(symbol_unique(), gensym(item.text.c_str()), "menubar"_sym, nullptr, nullptr,
                     nullptr, nullptr, gensym(key), 0, 0, nullptr, nullptr, nullptr, nullptr,
                     nullptr, nullptr, 0, nullptr);
    menu.commands.push_back(command);
    t_jmenuitem* const shown = jmenu_add(native_of(menu), command);
    jmenuitem_enable(shown, item.enabled);
    // A choice comes back as the id of the menu's item. This entry turns it into the outlet and
    // the number to send.
    x->state->choices[shown->id] = {number, item.number};
}

void hide_items(Menu& menu) {
    // The list is emptied before the commands are freed, so a second call finds nothing to do.
    for (_jcommand* const command : std::exchange(menu.commands, {})) {
        // The entries are removed from the menu first, since they point to the command that is
        // freed next.
        if (t_jmenu* const native = native_of(menu))
            jmenu_clearcommands(native, command);
        object_free(command);
    }
}

// The keys belong to the bar, which is a new one.
void set_shortcuts(const t_jmenu* menu) {
    for (t_jmenuitem* const item : *menu->items)
        if (item->kind == ITEM_COMMAND)
            jmenuitem_setshortcut(item);
        else if (item->submenu)
            set_shortcuts(item->submenu);
}

// Hides or shows the console's entry in the Window menu. The menu is shared with the program's own
// bar, so clear_bar must show the entry again.
void hide_console(bool on) {
    const _jcommand* const command = jcommand_lookup("zubwindow"_sym);
    const t_jmenu* const menu = jmenu_lookup("windowmenu"_sym);
    if (!command || !menu)
        return;
    for (const t_jmenuitem* const item : *menu->items)
        if (item->command == command)
            jm_entry(menu->native, item->index)->hidden = on;
}

void name_about(const std::string& text) {
    _jcommand* const command = jcommand_lookup("customabout"_sym);
    symbol* const usual = jcommand_getlabel("about"_sym);
    if (!command)
        return;
    // An empty text falls back on the label of the program's own "about" command, if there is one.
    command->label = text.empty() && usual ? usual : gensym(text.c_str());
    jmenu_command_settext(command->name, command->label);
}

// Expects that the old bar was cleared. It fills the File, Edit and own menus with items, then
// lists them in a new bar, the program's Window and Help menus after the own ones.
void build(menubar* x) {
    State& state = *x->state;
    sysmenu_getbar(); // a new one, as there is none: shortcuts and menus go there
    name_about(state.script.about);
    jmenu_command_enable("close"_sym, state.script.close);
    // The items get new ids at each showing, so those of the last one are forgotten.
    state.choices.clear();
    for (long i = 1; i <= count_of(x); ++i) {
        Menu& menu = menu_of(x, i);
        // Null for the Application and Window menus, and for own menus that have no title yet.
        const t_jmenu* const native = native_of(menu);
        if (!native)
            continue;
        set_shortcuts(native);
        // An item appended while the menubar was hidden has its pending mark set: the first
        // showing takes the mark and shows it, the next one passes it over.
        for (Item& item : menu.items)
            if (!item.temporary || std::exchange(item.pending, false))
                show_item(x, i, item);
    }
    // Without this part of the interface file the items are made, but no bar object is; clear_bar
    // copes with that, as jmenubar_free accepts null.
    _dictionary* const description = dictionary_in(jmenu_interface_getdictionary(), "menubar"_sym);
    if (!description)
        return;
    state.bar = jmenubar_fromdictionary(description, nullptr, "menus_menubar");
    // Menus without a title come out as null here, which jmenubar_addmenu skips.
    for (long i = first_own; i <= count_of(x); ++i)
        jmenubar_addmenu(state.bar, native_of(menu_of(x, i)), 0);
    hide_console(g_zub_nostatusitem);
    for (symbol* const last : {"windowmenu"_sym, "customhelpmenu"_sym})
        if (t_jmenu* const menu = jmenu_lookup(last)) {
            set_shortcuts(menu);
            jmenubar_addmenu(state.bar, menu, 0);
        }
}

// Takes the shown menus away and leaves no bar.
void clear_bar() {
    // Needs a menubar that is shown. Clearing the pointer first makes menubar_notify ignore
    // whatever arrives while the menus are taken apart.
    menubar* const x = std::exchange(s_shown, nullptr);
    object_detach_byptr(x, s_receiver);
    for (Menu& menu : x->state->script.menus)
        hide_items(menu);
    hide_console(false);
    jmenubar_free(std::exchange(x->state->bar, nullptr));
    // The bar is fetched before the clearing, because sysmenu_getbar would make a new one
    // afterwards.
    void* const shown = sysmenu_getbar();
    sysmenu_clearbar();
    sysmenu_destroybar(shown);
}

void menubar_insertmenus(menubar* x) {
    if (s_shown == x)
        return;
    // If A is shown and B takes over, A's bar is destroyed and the saved one is left alone. If
    // none is shown, the present bar is the program's and is saved. Saving in both cases would
    // lose the program's bar.
    if (s_shown)
        clear_bar();
    else
        s_applicationbar = sysmenu_getbar();
    sysmenu_clearbar();
    build(x);
    sysmenu_setbar(sysmenu_getbar());
    s_shown = x;
    object_attach_byptr(x, s_receiver);
}

// Does nothing unless this menubar is the shown one, so freeing or switching off a hidden one
// leaves another's menus in place.
void menubar_stop(menubar* x) {
    if (s_shown != x)
        return;
    clear_bar();
    // The saved bar is handed back and forgotten; the next showing saves it anew.
    sysmenu_setbar(std::exchange(s_applicationbar, nullptr));
}

void show_or_stop(menubar* x, symbol*, long, atom* on) {
    if (on->value.as_long)
        menubar_insertmenus(x);
    else
        menubar_stop(x);
}

void menubar_int(menubar* x, long on) {
    atom value = long_value(on);
    // Numbers may arrive on another thread, so the change of menus is deferred to the main one.
    // Any number but 0 shows the menus.
    defer(x, (method)show_or_stop, nullptr, 1, &value);
}

// --- What is chosen

void send_number(menubar* x, long menu, long number) {
    // Menu 5 sends through outlets[4].
    outlet_int(x->state->outlets[(size_t)menu - 1], number);
}

// Asks the program or a window's owner to do the usual thing. Without a receiver, as when no
// window is in front, nothing happens.
void tell(void* receiver, symbol* message) {
    atom result; // commands of windows have one
    if (receiver)
        object_method_typed(receiver, message, 0, nullptr, &result);
}

void menubar_stoplater(menubar* x, symbol*, long, atom*) {
    menubar_stop(x);
}

// Turns what the receiver reports into a number from an outlet. Commands that the script replaces
// send their number; the others are passed on to the program or to the owner of the window they
// run for.
void menubar_notify(menubar* x, symbol*, symbol* message, void* sender, void* data) {
    if (sender != s_receiver || x != s_shown)
        return;
    const Script& script = x->state->script;
    void* const zub = "zub"_sym->thing;
    if (message == "itemchosen"_sym) {
        // An id that isn't in the table belongs to no item of this showing and is ignored.
        if (const auto found = x->state->choices.find((long)data); found != x->state->choices.end())
            send_number(x, found->second.menu, found->second.number);
    } else if (message == "customabout"_sym) {
        send_number(x, APPLICATION, 1);
    } else if (message == "customnew"_sym) {
        script.newitem ? send_number(x, FILE_MENU, script.newitem) : tell(zub, "newjpatcher"_sym);
    } else if (message == "customopen"_sym) {
        script.open ? send_number(x, FILE_MENU, script.open) : tell(zub, "jopen"_sym);
    } else if (message == "customsave"_sym) {
        // Save uses the number before that of Save As: with "saveas 5", Save sends 4 and Save As
        // sends 5.
        script.saveas ? send_number(x, FILE_MENU, script.saveas - 1)
                      : tell(jwind_owner(jmenu_gettargetwind()), "windsave"_sym);
    } else if (message == "customsaveas"_sym) {
        script.saveas ? send_number(x, FILE_MENU, script.saveas)
                      : tell(jwind_owner(jmenu_gettargetwind()), "windsaveas"_sym);
    } else if (message == "windowmenuindex"_sym) {
        send_number(x, WINDOW_MENU, (long)data);
    } else if (message == "backtozub"_sym) {
        // Put off, because stopping takes down the bar that this choice came from.
        defer_low(x, (method)menubar_stoplater, nullptr, 0, nullptr);
    }
}

// The receiver hears commands of the interface by their names. Anything else is a chosen item.

void receiver_anything(object* x, symbol*, long argc, atom* argv) {
    // The id travels as an integer in the pointer argument, and menubar_notify turns it back; it
    // is not an address.
    if (argc > 0)
        object_notify(x, "itemchosen"_sym, (void*)long_of(*argv));
}

void receiver_named(object* x, symbol* selector, long argc, atom* argv) {
    if (argc > 0)
        object_notify(x, selector, (void*)long_of(*argv));
}

// --- Reading a script. Menus belong to the main thread.

bool has_arguments(menubar* x, const symbol* selector, long argc, const atom* argv, long least) {
    // Of what goes to any menu, one of the two numbers will do.
    if (argc >= least && (is_number(argv[0]) || (least > 2 && is_number(argv[1]))))
        return true;
    object_error(x, "%s: bad or missing arguments", selector->name);
    return false;
}

// Guards the messages that make up a script: outside a reading they are refused with an error, and
// inside one their arguments are checked.
bool is_readable(menubar* x, const symbol* selector, long argc, const atom* argv, long least) {
    if (x->state->reading)
        return has_arguments(x, selector, argc, argv, least);
    object_error(x, "%s: not reading a script", selector->name);
    return false;
}

void menubar_about(menubar* x, symbol* selector, long argc, atom* argv) {
    if (!argc) {
        object_error(x, "%s: bad or missing arguments", selector->name);
        return;
    }
    // This message opens the reading. Titles and items are accepted from here until "end".
    x->state->reading = true;
    x->state->script.about = text_of(argc, argv);
}

void menubar_menutitle(menubar* x, symbol* selector, long argc, atom* argv) {
    if (!is_readable(x, selector, argc, argv, 2))
        return;
    const long number = long_of(*argv);
    // With six outlets the numbers 5 and 6 pass. Both bounds must be checked before menu_of, which
    // indexes the list without a check.
    if (number < first_own) {
        object_error(x, "menutitle: index must be >= 5 (was %ld)", number);
        return;
    }
    if (number > count_of(x)) {
        object_error(x, "menutitle: index must be <= %ld (was %ld)", count_of(x), number);
        return;
    }
    Menu& menu = menu_of(x, number);
    menu.title = text_of(argc - 1, argv + 1);
    symbol* const title = gensym(menu.title.c_str());
    // A menu that has a title already is renamed, in the menu and in its native counterpart, and
    // keeps its items.
    if (t_jmenu* const native = native_of(menu)) {
        native->label = native->native->title = title;
        return;
    }
    // The unique id is what native_of looks up from now on, and its presence marks the menu as
    // titled.
    menu.id = symbol_unique();
    jmenu_new(menu.id, title, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0, 0, 0,
              nullptr);
}

// From "2 Open File/O" it takes the number 2, the text "Open File" and the key O. The caller must
// have checked that the menu exists.
void add_item(menubar* x, long menu, long argc, const atom* argv) {
    menu_of(x, menu).items.push_back(parse_item(long_of(*argv), text_of(argc - 1, argv + 1)));
}

void menubar_item(menubar* x, symbol* selector, long argc, atom* argv) {
    if (!is_readable(x, selector, argc, argv, 3))
        return;
    // The first number names the menu and is cut off before the rest goes on: "5 2 Open" adds item
    // 2 to menu 5.
    const long menu = long_of(*argv);
    if (!is_own(x, menu))
        object_error(x, "item: %ld illegal as item number", menu);
    else if (!menu_of(x, menu).id)
        object_error(x, "item: menu %ld not initialized with menutitle message", menu);
    else
        add_item(x, menu, argc - 1, argv + 1);
}

// The menu is fixed by the message's name, so two arguments are enough: the item's number and its
// text.
template <long menu> void menubar_add(menubar* x, symbol* selector, long argc, atom* argv) {
    if (is_readable(x, selector, argc, argv, 2))
        add_item(x, menu, argc, argv);
}

// What the patcher's file holds differs now. While that is read, the box is still empty.
void tell_change(menubar* x, symbol*, long, atom*) {
    void* box = nullptr;
    if (!object_obex_lookup(x, "#B"_sym, &box) && box && jbox_get_object((_jbox*)box) == x)
        object_method(box, "contentschanged"_sym);
}

// One function for the three numbers, told apart by the member pointer. Sending "open 3" twice
// reports a change the first time only.
template <long Script::*number> void menubar_replace(menubar* x, long sent) {
    if (std::exchange(x->state->script.*number, sent) != sent)
        defer(x, (method)tell_change, nullptr, 0, nullptr);
}

void menubar_closeitem(menubar* x) {
    x->state->script.close = true;
}

void menubar_end(menubar* x) {
    // Lets go of "#X" only while it still means this object, as another one may have taken it
    // since.
    if ("#X"_sym->thing == &x->header)
        "#X"_sym->thing = nullptr;
    // An "end" without a reading doesn't count as a change.
    if (std::exchange(x->state->reading, false))
        defer(x, (method)tell_change, nullptr, 0, nullptr);
}

// --- Changing the menus

void menubar_doappend(menubar* x, symbol* selector, long argc, atom* argv) {
    if (!has_arguments(x, selector, argc, argv, 3))
        return;
    const long menu = long_of(*argv);
    if (!is_own(x, menu)) {
        object_error(x, "append: %d illegal as item number", (int)menu);
        return;
    }
    add_item(x, menu, argc - 1, argv + 1);
    Item& item = menu_of(x, menu).items.back();
    // "append" adds an item for one showing, "appendpermanent" one that is saved with the script
    // and therefore changes the patcher's file.
    item.temporary = selector == "append"_sym;
    if (!item.temporary)
        tell_change(x, nullptr, 0, nullptr);
    // While the menus are shown the item appears at once, so there is no later showing to wait
    // for.
    item.pending = item.temporary && s_shown != x;
    const t_jmenu* const native = native_of(menu_of(x, menu));
    // While hidden, or if the menu has no title, the item is just kept in the list, and build
    // takes it from there.
    if (s_shown != x || !native)
        return;
    show_item(x, menu, item);
    jm_getzubmenubarmodel()->menuHasChanged(native->native);
}

// Here 1 stands for the File menu and 2 for the Edit menu. The patcher's own menus have the same
// numbers as everywhere.
template <void (*change)(t_jmenu*, long, long)>
void menubar_changeitem(menubar* x, symbol*, long argc, atom* argv) {
    if (argc < 3)
        return;
    const long menu = long_of(argv[0]);
    // So 1 becomes 2, 2 becomes 3, and 5 stays 5.
    const long number = menu == 1 ? FILE_MENU : menu == 2 ? EDIT_MENU : menu;
    // Other numbers are dropped without an error. The test also keeps menu_of within the list.
    if (number != FILE_MENU && number != EDIT_MENU && !is_own(x, number))
        return;
    if (t_jmenu* const native = native_of(menu_of(x, number)))
        change(native, long_of(argv[1]), long_of(argv[2]));
    if (s_shown == x)
        sysmenu_update();
}

void menubar_markitem(menubar* x) {
    object_post(x, "markitem no longer supported");
}

// --- Going on in another box: what is shown stays, also what was added for once

void menubar_appendprogress(menubar* x, _dictionary* d) {
    // Saves what the script's text leaves out: whether the menus are shown, and the items that
    // were added for once. Three atoms stand for an item, such as 5, 2 and "Open/O", the form in
    // which menubar_takeprogress hands them to menubar_doappend.
    const bool shown = s_shown == x;
    std::vector<atom> added;
    for (long i = first_own; i <= count_of(x); ++i)
        for (const Item& item : menu_of(x, i).items)
            if (item.temporary && (shown || item.pending))
                added.insert(added.end(), {long_value(i), long_value(item.number),
                                           symbol_value(gensym(written(item).c_str()))});
    if (shown)
        dictionary_appendlong(d, "shown"_sym, 1);
    if (!added.empty())
        dictionary_appendatoms(d, "added"_sym, (long)added.size(), added.data());
}

void menubar_takeprogress(menubar* x, _dictionary* d) {
    // The menus are shown before the items are added, so these appear at once instead of waiting
    // for the next showing.
    if (dictionary_hasentry(d, "shown"_sym))
        menubar_insertmenus(x);
    long count = 0;
    atom* added = nullptr;
    // A result of 0 means that the entry was found. Atoms left over after the last full group of
    // three are ignored.
    if (!dictionary_getatoms(d, "added"_sym, &count, &added))
        for (long i = 0; i + 3 <= count; i += 3)
            menubar_doappend(x, "append"_sym, 3, added + i);
}

// --- Life

void menubar_init(menubar* x) {
    // Puts the script back to its defaults. An earlier script's menus must have been freed before,
    // since their ids are lost here.
    Script& script = x->state->script = {};
    script.menus.resize((size_t)count_of(x));
    menu_of(x, APPLICATION).title = "Application";
    // These two ids name menus of the program, which the script's items are added to. The
    // Application and Window menus are listed for their titles and outlets.
    menu_of(x, FILE_MENU) = {"File", "customfilemenu"_sym, {}, {}};
    menu_of(x, EDIT_MENU) = {"Edit", "customeditmenu"_sym, {}, {}};
    menu_of(x, WINDOW_MENU).title = "Window";
}

void free_menus(menubar* x) {
    // Stopping comes first: it takes the items out of menus that are freed below.
    menubar_stop(x);
    // Starts at the own menus, as the File and Edit menus belong to the program and must stay.
    for (long i = first_own; i <= count_of(x); ++i)
        jmenu_free(native_of(menu_of(x, i)));
}

void* menubar_new(long count, long argument) {
    auto* const x = (menubar*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->state = new State;
    x->state->argument = argument;
    // A count of 0 gives 4 outlets and 100 gives 64. The lower bound matters: menubar_init fills
    // the first four menus without looking at the count.
    x->state->outlets.resize((size_t)std::clamp(count, 4L, most_menus));
    // Made from the last to the first, because a new outlet is placed to the left of those made
    // before it.
    for (size_t i = x->state->outlets.size(); i-- > 0;)
        x->state->outlets[i] = intout(x);
    menubar_init(x);
    "#X"_sym->thing = &x->header;
    return x;
}

// Taking the box out of the state makes a second call harmless, so both the dialog's end and
// menubar_free can call it.
void end_typing(menubar* x) {
    if (const _jbox* const box = std::exchange(x->state->typed, nullptr))
        parts_hold(box, false);
}

// The state goes last, since the two steps before it still use it.
void menubar_free(menubar* x) {
    end_typing(x);
    free_menus(x);
    delete x->state;
}

// Gives the script in the form in which the editor shows it and lines_of splits it, by writing the
// messages into a temporary binbuf.
std::string script_text(const menubar* x) {
    binbuf* const messages = binbuf_new();
    sysmem_handle text = sysmem_newhandle(0);
    long size = 0;
    write_script(x, messages);
    binbuf_totext(messages, text, &size);
    const std::string result(*text, (size_t)size);
    sysmem_freehandle(text);
    object_free(messages);
    return result;
}

// Replaces the whole script while the box stays as it is: what isn't in the text is set aside, the
// old menus are freed, the text is evaluated as messages to "#X", and what was set aside is put
// back.
void read_script(menubar* x, const std::string& text) {
    const Owned<_dictionary> progress(new_record());
    // Must come before free_menus, which stops the menubar and so would lose the fact that it was
    // shown.
    menubar_appendprogress(x, progress.get());
    free_menus(x);
    menubar_init(x);
    x->state->reading = true; // also without a line that says what it is about
    binbuf* const messages = binbuf_new();
    char* from = (char*)text.data();
    binbuf_text(messages, &from, (long)text.size());
    // The text is run as messages, which might free this object. The watch tells, and then nothing
    // of it may be touched.
    const ObjectWatch lives(x);
    "#X"_sym->thing = &x->header;
    binbuf_eval(messages, 0, nullptr, nullptr);
    object_free(messages);
    if (!lives)
        return;
    // Ends the reading also if the typed text has no "end" line; after one that did, this changes
    // nothing.
    menubar_end(x);
    menubar_takeprogress(x, progress.get());
}

std::vector<std::string> lines_of(const std::string& text) {
    std::vector<std::string> all;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line, '\r');) // as binbufs end them
        all.push_back(line);
    return all;
}

// Messages have added lines while somebody typed: they go before the end of what was typed.
std::string with_added(const std::string& typed, const std::string& before,
                       const std::string& now) {
    // If the script was A, B and is now A, B, C, the added line is C, whatever was typed
    // meanwhile. A matched line is struck out, so a second line equal to one known line counts as
    // added.
    std::vector<std::string> known = lines_of(before);
    std::string added;
    for (const std::string& line : lines_of(now))
        if (const auto same = std::ranges::find(known, line); same != known.end())
            known.erase(same);
        else
            added += line + "\r";
    // Without an "end" in the typed text rfind finds nothing, and the minimum places the added
    // lines after all of it.
    const size_t end = std::min(typed.rfind("#X end"), typed.size());
    return typed.substr(0, end) + added + typed.substr(end);
}

void menubar_dblclick(menubar* x) {
    void* box = nullptr;
    object_obex_lookup(x, "#B"_sym, &box);
    // The text as it was before the dialog serves twice: to see whether anything was typed, and to
    // find the lines that messages added in the meantime.
    const std::string before = script_text(x);
    char* typed = nullptr;
    const ObjectWatch lives(x);
    // A second double-click while the dialog is open does nothing.
    if (!box || x->state->typed)
        return;
    x->state->typed = (_jbox*)box;
    parts_hold((_jbox*)box, true);
    const bool cancelled =
        jdialog_boxeditorwindow((_jbox*)box, nullptr, "menubar script", before.c_str(), 1, &typed);
    // The object can be freed while the dialog is open; menubar_free has then ended the typing
    // itself.
    if (lives)
        end_typing(x);
    if (cancelled)
        return;
    const std::string after = typed ? typed : "";
    sysmem_freeptr(typed);
    // An unchanged text isn't read again, so the menus aren't rebuilt for nothing.
    if (!lives || after == before)
        return;
    jbox_storedbyhand((_jbox*)box);
    read_script(x, with_added(after, before, script_text(x)));
}

// Outlets are counted from 0 here and menus from 1: index 4 of an untitled menu gives "Menu 5 Item
// Index Chosen".
void menubar_assist(menubar* x, void*, long kind, long index, char* text) {
    if (kind == ASSIST_INLET)
        write_answer(text, "1 Enables Menus, 0 Disables Menus");
    else if (const std::string& title = menu_of(x, index + 1).title; title.empty())
        write_answer(text, "Menu %ld Item Index Chosen", index + 1);
    else
        write_answer(text, "%s Menu Item Index Chosen", title.c_str());
}

// Makes the one object that stands between the interface's commands and the menubars. Commands aim
// at the symbol "menubar", and whichever menubar is shown is attached to the object and hears what
// it reports.
void make_receiver() {
    zubclass* const c = class_new("mbreceiver", (method)object_alloc, nullptr, sizeof(object),
                                  nullptr, ATYPE_CANT, 0);
    class_addmethod(c, (method)receiver_anything, "anything", ATYPE_GIMME, 0);
    // These messages pass on their own name. A chosen item has another selector and lands in the
    // "anything" method.
    for (const char* name : {"customabout", "customnew", "customopen", "customclose",
                             "customsaveas", "customsave", "backtozub", "windowmenuindex"})
        class_addmethod(c, (method)receiver_named, name, ATYPE_GIMME, 0);
    class_register("nobox"_sym, c);
    s_receiver = (object*)object_alloc(c);
    object_register("nobox"_sym, symbol_unique(), s_receiver);
    "menubar"_sym->thing = s_receiver;
}

} // namespace

extern "C" void menubar_initclass() {
    // Both arguments may be left out: the number of menus, and a second number that is saved again
    // as it was.
    zubclass* const c = class_new("menubar", (method)menubar_new, (method)menubar_free,
                                  sizeof(menubar), nullptr, ATYPE_DEFLONG, ATYPE_DEFLONG, 0);
    // Messages that touch menus are wrapped to run on the main thread. The one that just posts a
    // line needs no wrapper.
    const struct {
        const char* name;
        method function;
    } lists[] = {
        {"about", (method)on_mainthread<menubar_about>},
        {"apple", (method)on_mainthread<menubar_about>},
        {"menutitle", (method)on_mainthread<menubar_menutitle>},
        {"item", (method)on_mainthread<menubar_item>},
        {"file", (method)on_mainthread<menubar_add<FILE_MENU>>},
        {"edit", (method)on_mainthread<menubar_add<EDIT_MENU>>},
        {"append", (method)on_mainthread<menubar_doappend>},
        {"appendpermanent", (method)on_mainthread<menubar_doappend>},
        {"checkitem", (method)on_mainthread<menubar_changeitem<jmenu_checkitem>>},
        {"enableitem", (method)on_mainthread<menubar_changeitem<jmenu_enableitem>>},
        {"markitem", (method)menubar_markitem},
    };
    for (const auto& each : lists)
        class_addmethod(c, each.function, each.name, ATYPE_GIMME, 0);
    class_addmethod(c, (method)menubar_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)menubar_replace<&Script::open>, "open", ATYPE_LONG, 0);
    class_addmethod(c, (method)menubar_replace<&Script::newitem>, "newitem", ATYPE_LONG, 0);
    class_addmethod(c, (method)menubar_replace<&Script::saveas>, "saveas", ATYPE_LONG, 0);
    class_addmethod(c, (method)menubar_closeitem, "closeitem", 0);
    class_addmethod(c, (method)menubar_end, "end", 0);
    class_addmethod(c, (method)menubar_stop, "stop", ATYPE_CANT, 0);
    class_addmethod(c, (method)menubar_save, "save", ATYPE_CANT, 0);
    class_addmethod(c, (method)menubar_appendprogress, "appendprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)menubar_takeprogress, "takeprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)menubar_dblclick, "dblclick", ATYPE_CANT, 0);
    class_addmethod(c, (method)menubar_notify, "notify", ATYPE_CANT, 0);
    class_addmethod(c, (method)menubar_assist, "assist", ATYPE_CANT, 0);
    s_class = c;
    class_register("box"_sym, c);
    // The receiver is made along with the class, so it exists before a menubar can attach to it.
    make_receiver();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
