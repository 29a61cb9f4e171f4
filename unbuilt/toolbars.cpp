#include "patcher/startupclasses.h"

extern "C" {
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
