// The menu bar and the commands in it.
#pragma once

#include "zub/base.h"

extern "C" {
void jmenu_startup();
void jmenu_cleartargetwind(void* window);                                 // which is going away
void jmenu_command_invalidate(symbol* command, void* menu, void* target); // its items are made anew
long jmenu_command_setstate(const char* name, long state);
long jmenu_command_enable(const char* name, long on);
symbol* jcommand_getlabel(symbol* command); // null when there is none, as the next one
symbol* jmenu_getlabel(symbol* menu);
void sysmenu_update();                     // the menus follow the active window
void interface_menubar_process(long item); // after the window's own part of a menu item
void interface_init();
}
