/*
 * Defines an initialiser that adds no class under any name.
 */
#include "patcher/startupclasses.h"

extern "C" {
void jpopupholder_initclass() {
}
}
