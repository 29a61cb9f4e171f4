/*
 * Defines an initialiser with an empty body, so no class comes of it.
 */
#include "patcher/startupclasses.h"

extern "C" {
void jinspector_initclass() {
}
}
