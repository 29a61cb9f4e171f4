// Reference pages and the hints that come from them.
#include "patcher/startupclasses.h"

extern "C" {
void refbarwindow_initclass() {
}
void refbar_initclass() {
}
void helpover_initclass() {
}
}
