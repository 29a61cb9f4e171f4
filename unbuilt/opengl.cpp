/*
 * Defines an initialiser that touches no graphics state and registers nothing.
 */
#include "patcher/startupclasses.h"

extern "C" {
void jglbox_initclass() {
}
}
