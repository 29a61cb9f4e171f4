/*
 * Defines an initialiser whose call leaves the program as it was.
 */
#include "patcher/startupclasses.h"

extern "C" {
void jed_initclass() {
}
}
