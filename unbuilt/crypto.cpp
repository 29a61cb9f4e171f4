/*
 * Defines an initialisation that prepares nothing and returns at once.
 */
#include "kernel/codecs/syscrypto.h"

extern "C" {
void syscrypto_init() {
}
}
