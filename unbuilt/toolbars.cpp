#include "patcher/startupclasses.h"
#include "ui/toolbars/jtoolbar.h"

extern "C" {
long jtoolbar_lookup_flags(symbol*, long*) {
    return 0;
}
void toolbarmeterslider_initclass() {
}
void toolbarsearchbar_initclass() {
}
void toolbartitle_initclass() {
}
void viewzoommenu_initclass() {
}
void toolbartransport_initclass() {
}
}
