// Commands and the menus that show them. A command says which message goes to whom when it is
// chosen, how its entry is labelled and which shortcut it has. A menu is an ordered list of
// commands, submenus and separators; it writes its entries into a native menu.
//
// Both come from the interface file (interfacefile.h) and stay until the program ends. Entries of
// lists (enumeration.h) come and go; an id that was given back names another entry later.
#pragma once

#include "ui/menus/nativemenu.h"
#include "zub/menu.h"

#include <vector>

struct t_jmenu;
struct t_jmenuitem;

struct MenuShortcut {
    int64_t key;
    int16_t kind; // 0 none, 1 a character with the command key, 2 a function key
    int16_t function;
    int16_t modifiers; // 1 shift, 2 alt, 4 control
    int16_t glyph;     // 23: the delete key
};

enum : int64_t {
    COMMAND_TOGGLE = 1,
    COMMAND_SILENT = 2, // a toggle that doesn't change the options
    COMMAND_SUBMENU = 8,
    COMMAND_ON = 16,
    COMMAND_ADDSITEMS = 32, // who lists its entries adds them to the popup menu of a box
    COMMAND_HIDECAPTION = 64,
    COMMAND_GLOW = 128,
    COMMAND_HEADER = 512,
    COMMAND_REPAINT = 16384,
};

struct _jcommand {
    object ob;
    void* obex;
    symbol *name, *label, *target;
    symbol *inversemessage, *inverselabel;
    symbol *enummessage, *enumtarget; // an empty message: no list
    symbol *icon, *downicon, *downcaption, *caption;
    symbol *cluename, *color;
    int64_t flags;
    MenuShortcut shortcut;
    int64_t state;
    int64_t navkey;
    int64_t id;                        // of the newest item
    std::vector<t_jmenuitem*>* items;  // all of them, in whatever menus
    std::vector<t_jmenu*>* references; // that show it, or a submenu that it enables
    std::vector<t_jmenu*>* enummenus;  // that hold its list; null: it has none
    std::vector<object*>* watchers;    // of folders; null until there is one
};

enum : int64_t {
    MENU_GENERATED = 1, // holds the list of a command
    MENU_FOLDER = 2,
    MENU_RUNS_DEFAULT = 4, // its toolbar button runs the default command
    MENU_NO_HOLD = 8,      // a press on the button doesn't open it
};

// Where the list of a command belongs among the other items, also while it is empty.
struct ListPlace {
    _jcommand* command;
    int64_t begin;
};

struct t_jmenu {
    object ob;
    void* obex;
    symbol *id, *label, *enabler;
    symbol *icon, *downicon, *downcaption, *caption;
    symbol* defaultcommand;
    int64_t navkey;
    std::vector<t_jmenuitem*>* items; // entry n of the native menu is at n - 1
    int64_t flags;
    std::vector<ListPlace>* lists; // in the order of their places
    int64_t filledlist;            // the one that is being filled...
    int64_t insertat;              // ...and where; -1: none is, and new items come last
    _jm* native;
};

enum { ITEM_COMMAND = 1, ITEM_SUBMENU, ITEM_SEPARATOR };

struct t_jmenuitem {
    object ob;
    void* obex;
    int64_t kind;
    t_jmenu* parent;
    t_jmenu* submenu;
    _jcommand* command;
    int64_t id;
    int64_t enabled;
    MenuShortcut shortcut;
    int16_t index;
    int16_t textchanged;
    int8_t flags; // 1: holds a generated submenu, or stands in for an empty list
    int64_t data; // goes with the choice
};

constexpr int8_t ITEM_HOLDER = 1;

extern "C" {
_jcommand* jcommand_new(symbol* name, symbol* label, symbol* target, symbol* enumtarget,
                        symbol* enummessage, symbol* inversemessage, symbol* inverselabel,
                        symbol* shortcut, long flags, long navkey, symbol* icon, symbol* downicon,
                        symbol* caption, symbol* downcaption, symbol* cluename, symbol* color,
                        long count, atom* attributes);
_jcommand* jcommand_fromid(long id);
void jcommand_setshortcut(_jcommand* command, const char* text);
long jcommand_enable(_jcommand* command, long on);
long jcommand_getenable(_jcommand* command, void* target); // -1: nobody answers
void jcommand_showclue(_jcommand* command, const char* headline);

void jmenu_startup(); // the application runs: its windows show the menus
void jmenu_free(t_jmenu* menu);
t_jmenuitem* jmenuitem_fromid(long id);
t_jmenuitem* jmenu_add(t_jmenu* menu, _jcommand* command); // null for a list
void jmenu_clearcommands(t_jmenu* menu, _jcommand* command);

// Runs what was chosen. The window may be null.
long jmenu_command_process(_jcommand* command, long id, void* window);
long jmenu_processitem(t_jmenu* menu, long index, void* window);
// Shows the menu at a point of the screen and runs what is chosen. The command names the item that
// belongs under the mouse; it isn't used.
long jmenu_popup(t_jmenu* menu, void* window, long x, long y, symbol* command);

// While on, menus and check marks stay as they are: a choice is on its way.
void jmenu_inhibitupdates(long on);
long jmenu_updatesinhibited();

void* jmenu_gettargetwind(); // for which a command or popup menu runs, or null
void jmenu_cleartargetwind(void* window);

void jmenu_checkitem(t_jmenu* menu, long index, long on);
void jmenu_enableitem(t_jmenu* menu, long index, long on);
void jmenuitem_enable(t_jmenuitem* item, long on);
void jmenuitem_setshortcut(t_jmenuitem* item);
void jmenu_showcmdclue(long id); // 0: none
}

const char* jmenuitem_text(const t_jmenuitem* item); // as the native menu shows it

// While one lives, ids that are given back name no other entry: a menu on the screen, or a choice
// that is on its way, still has them.
class KeptIds {
public:
    KeptIds();
    ~KeptIds();
    KeptIds(const KeptIds&) = delete;
};

void jcommand_initclass();
void jcommand_each(void (*visit)(const _jcommand* command));
void jcommand_setid(_jcommand* command, long id); // finds the command by it
void jcommand_forgetid(long id);
void jcommand_forgetmenu(t_jmenu* menu); // which is going away

// For the lists of commands.
t_jmenuitem* jmenuitem_new(long kind, _jcommand* command, t_jmenu* submenu);
void jmenuitem_setsubmenu(t_jmenuitem* item, t_jmenu* submenu);
void jmenu_reference(std::vector<t_jmenu*>& menus, t_jmenu* menu); // once

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
