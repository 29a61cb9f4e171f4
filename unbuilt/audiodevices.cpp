/*
 * Defines a class initialiser that registers nothing and returns at once.
 */
#include "patcher/startupclasses.h"

extern "C" {
void obc_initclass() {
}
}
