/*
 * Takes typed text and drops it, so saving has nothing to write.
 */
#include "patcher/editing/userhistory.h"
#include "zub/objectcollection.h"

extern "C" {
void userhistory_add(symbol*, symbol*, symbol*, symbol*) {
}
void userhistory_save() {
}
void objectcollection_addtext(symbol*, symbol*, symbol*, const char*) {
}
}
