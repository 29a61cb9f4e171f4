/*
 * Two empty initialisers with C linkage: calling them registers nothing.
 */
#include "patcher/startupclasses.h"

extern "C" {
void toolbarmeterslider_initclass() {
}
void toolbartransport_initclass() {
}
}
