/*
 * Answers -1 whatever it is given, and stores nothing.
 */
#include "files/preferencefolder.h"

extern "C" {
long textpreferences_default(const char*, long) {
    return -1;
}
}
