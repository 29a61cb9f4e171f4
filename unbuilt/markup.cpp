/*
 * Defines an initialiser that does no work and keeps no state.
 */
#include "patcher/startupclasses.h"

extern "C" {
void markup_initclass() {
}
}
