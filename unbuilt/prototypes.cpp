/*
 * Defines an initialisation that loads and registers nothing.
 */
#include "patcher/defaults/prototypes.h"

extern "C" {
void prototype_init5() {
}
}
