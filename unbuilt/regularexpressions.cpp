/*
 * An empty initialiser with C linkage: calling it sets nothing up.
 */
#include "objects/zubpcre.h"

extern "C" {
void zubpcre_init() {
}
}
