/*
 * An empty initialiser with C linkage: calling it sets nothing up.
 */
#include "kernel/codecs/xmltree.h"

extern "C" {
void xmltree_init() {
}
}
