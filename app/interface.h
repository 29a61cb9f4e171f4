// What the program's interface is made from: the folder "interfaces" with its commands, menus,
// toolbars and colours.
#pragma once

extern "C" {
void interface_init();
extern long g_zub_snaptogrid;
}
