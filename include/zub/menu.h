// Commands, the menus that show them, and plain menus. Names are those of the interface file.
//
// Main thread. Calls by name give -1 when there is no such command.
#pragma once

#include "zub/base.h"

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

struct _hashtab;
struct _jm;
struct _jcommand;
struct t_jmenu;
struct t_jmenuitem;

void jmenu_init(void);

// --- Commands

struct _jcommand* jcommand_lookup(symbol* name); // or null
symbol* jcommand_getlabel(symbol* name);         // or null
long jmenu_command_enable(symbol* name, long on);
long jmenu_command_enableall_fortarget(symbol* target, long on);
long jmenu_command_settext(symbol* name, symbol* text); // until the menu is refreshed
long jmenu_command_setstate(symbol* name, long state);  // its check mark
long jmenu_command_getstate(symbol* name, long* state);
long jmenu_command_invert(symbol* name, long on); // shows its other label
long jmenu_command_setid(symbol* name, long id);
// Runs a command for a window, which may be null.
long jmenu_process(long id, void* window);

// --- Menus

struct t_jmenu* jmenu_lookup(symbol* id); // or null
symbol* jmenu_getlabel(symbol* id);       // or null
// The atoms name commands, menus and separators ("-"). A later menu of the same id takes its place.
struct t_jmenu* jmenu_new(symbol* id, symbol* label, symbol* enabler, symbol* icon,
                          symbol* downicon, symbol* caption, symbol* downcaption,
                          symbol* defaultcommand, long navkey, long flags, long count, atom* atoms);
struct t_jmenuitem* jmenu_addsubmenu(struct t_jmenu* menu, struct t_jmenu* submenu,
                                     struct _jcommand* enabler);
void jmenu_addseparator(struct t_jmenu* menu);
void jmenu_appenditem(struct t_jmenu* menu, struct t_jmenuitem* item, const char* text);
// Asks which commands are enabled now.
void jmenu_update(struct t_jmenu* menu, void* target);

// Reads commands, menus and toolbars.
long jmenu_interface_fromfile(const char* name, short folder);

// --- Lists. A command with a list asks its owner for the entries: a method that removes the old
// ones and adds the new ones. Choosing one sends the command with text, id and data of the entry.

void jmenu_clearenums(struct t_jmenu* menu, struct _jcommand* command);
long jmenu_addenum(struct t_jmenu* menu, struct _jcommand* command, const char* text); // its id
long jmenu_addenum2(struct t_jmenu* menu, struct _jcommand* command, const char* text,
                    struct t_jmenuitem** item);
long jmenu_addenum3(struct t_jmenu* menu, struct _jcommand* command, const char* text,
                    struct t_jmenuitem** item, long enabled);
// Asks anew. A null menu stands for all that show the list.
void jmenu_command_invalidate(symbol* name, struct t_jmenu* menu, void* target);

enum {
    ENUMERATE_SUBFOLDERS = 1,
    ENUMERATE_NOSUFFIX = 2,
    ENUMERATE_DOTS = 4, // "..." behind each name
    ENUMERATE_APPEND = 8,
};

// Answers other than 0 to leave a file out. Folders come as 'fold'.
typedef long (*jmenu_filter)(uint32_t type, const char* name, short folder);

// The files of a folder. The table, which may be null, gets a record of each under its entry's id.
void jmenu_enumerate_path(struct t_jmenu* menu, struct _jcommand* command, short folder,
                          long options, jmenu_filter filter, long filekinds, struct _hashtab* files,
                          const char* suffix);
long jmenu_enumerate_path_ext(struct t_jmenu* menu, struct _jcommand* command, short folder,
                              long options, jmenu_filter filter, jmenu_filter folderfilter,
                              long filekinds, struct _hashtab* files, long database,
                              const char* suffix);
long jmenu_enumerate_getfile(struct _hashtab* files, long id, uint32_t* type, char* name,
                             short* folder, long* data);
long jmenu_enumerate_getfilebyname(struct _hashtab* files, const char* name, uint32_t* type,
                                   char* filename, short* folder, long* data);

// Called with 0, 1, 2... until it answers 0. The text has room for 2048 bytes.
typedef long (*jmenu_datacallback)(long index, void* argument, char* text, void** data);
void jmenu_enumerate_data(struct t_jmenu* menu, struct _jcommand* command, void* unused,
                          jmenu_datacallback callback, void* argument, struct _hashtab* data);

// Shows names in a popup menu and answers the index of the chosen one, or -1. "-" separates, and a
// name that begins with "(" can't be chosen.
long jmenu_proxy_popup(long count, symbol** names, void* x, long screenx, long screeny);

// --- Plain menus. Items count from 1.

struct _jm* sysmenu_new(long unused, const char* title);
void sysmenu_dispose(struct _jm* menu);
void sysmenu_appenditem(struct _jm* menu, const char* text);
void sysmenu_appendrawitem(struct _jm* menu, const char* text);
void sysmenu_appendseparator(struct _jm* menu);
void sysmenu_processitemtext(struct _jm* menu, long item, const char* text);
long sysmenu_itemcount(struct _jm* menu);
void sysmenu_deleteallitems(struct _jm* menu);
void sysmenu_deleteitem(struct _jm* menu, long item);
void sysmenu_setitem(struct _jm* menu, long item, long enabled);
void sysmenu_checkitem(struct _jm* menu, long item, long checked);
void sysmenu_getcheck(struct _jm* menu, long item, long* checked);
void sysmenu_setheader(struct _jm* menu, long item, long header);
void sysmenu_settext(struct _jm* menu, long item, const char* text);
void sysmenu_gettext(struct _jm* menu, long item, char* text);
void sysmenu_gettitle(struct _jm* menu, char* title);
long sysmenu_getid(struct _jm* item);
void sysmenu_assignsubmenu(struct _jm* menu, long item, struct _jm* submenu);
void sysmenu_cmdid_set(struct _jm* menu, long item, long id);
void sysmenu_cmdid_seticonindex(long id, long index); // does nothing
void sysmenu_setreference(struct _jm* menu, uint32_t kind, void* x);
void* sysmenu_getreference(struct _jm* menu, uint32_t kind); // framework only
// Kinds: 1 a character with the command key, 2 a function key; others do nothing.
void sysmenu_setshortcut(struct _jm* menu, long id, long item, long kind, long key, long modifiers,
                         long function);
long sysmenu_cmdid_popup(struct _jm* menu, long x, long y, long item); // the chosen id, or 0
void sysmenu_setcmd(void);    // does nothing; framework only
void sysmenu_copyitems(void); // does nothing
long sysmenu_gethelp(void);   // -1: there is no Help menu

// The menu bar. A model replaces all menus of the application; null leaves none.
void sysmenu_init(void);
void sysmenu_shutdown(void);
void sysmenu_update(void); // the state of commands has changed
void sysmenu_insert(struct _jm* menu, long position);
void sysmenu_insertsubmenu(struct _jm* menu, long position); // does nothing
void* sysmenu_getbar(void);
void sysmenu_setbar(void* model);
void sysmenu_clearbar(void);
void sysmenu_destroybar(void* model);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
