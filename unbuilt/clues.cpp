/*
 * Looks up and writes no clues: the lookup returns 0 and leaves both of its output pointers as
 * they were.
 */
#include "ui/windows/jclue.h"

extern "C" {
long jclue_getmessage(symbol*, symbol*, char**, char**) {
    return 0;
}
void jclue_writetext(long, const char*, const char*) {
}
void jclue_writemessage(const char*, const char*) {
}
void jclue_clear() {
}
void jclue_show() {
}
}
