/*
 * Defines an initialiser that returns without registering a class.
 */
#include "patcher/startupclasses.h"

extern "C" {
void jmidifile_initclass() {
}
}
