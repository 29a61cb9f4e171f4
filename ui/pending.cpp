/*
 * Provides empty weak functions, which a normal definition replaces when linking.
 */
#include "ui/pending.h"

#define WEAK __attribute__((weak))

extern "C" {
WEAK void jclue_writetext(long, const char*, const char*) {
}
WEAK void jclue_clear() {
}
}
