/*
 * Defines an initialiser that sets up no class and no state.
 */
#include "patcher/startupclasses.h"

extern "C" {
void clipboard_initclass() {
}
}
