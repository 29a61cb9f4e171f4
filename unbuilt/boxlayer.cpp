/*
 * Defines an initialiser with no effect; it may run at any point.
 */
#include "patcher/startupclasses.h"

extern "C" {
void boxlayer_initclass() {
}
}
