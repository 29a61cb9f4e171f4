#include "ui/menus/jmenu.h"

extern "C" {
void jmenu_startup() {
}
void jmenu_cleartargetwind(void*) {
}
void jmenu_command_invalidate(symbol*, void*, void*) {
}
long jmenu_command_setstate(const char*, long) {
    return -1;
}
long jmenu_command_enable(const char*, long) {
    return -1;
}
symbol* jcommand_getlabel(symbol*) {
    return nullptr;
}
symbol* jmenu_getlabel(symbol*) {
    return nullptr;
}
void sysmenu_update() {
}
void interface_menubar_process(long) {
}
}
