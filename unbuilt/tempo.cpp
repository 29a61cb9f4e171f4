/*
 * An empty initialiser with C linkage: calling it registers nothing.
 */
#include "system/transport.h"

extern "C" {
void itm_initclass() {
}
}
