/*
 * Three empty initialisers: calling them, in whatever order, registers nothing.
 */
#include "patcher/startupclasses.h"

extern "C" {
void snapshotwindow_initclass() {
}
void toolbarautosavesnapshot_initclass() {
}
void toolbarsnapshotmenu_initclass() {
}
}
