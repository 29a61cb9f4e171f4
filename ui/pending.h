// What windows ask of menus and projects, which are still to come, with neutral answers. Whoever
// builds one deletes its row here and in pending.cpp.
#pragma once

extern "C" {
void sysmenu_update();                      // the menus follow the active window
void jmenu_cleartargetwind(void* window);   // which is going away
void interface_menubar_process(long index); // after the window's own part of a menu item
}
