/*
 * An empty initialiser with C linkage: calling it registers nothing.
 */
#include "patcher/startupclasses.h"

extern "C" {
void rectbar_initclass() {
}
}
