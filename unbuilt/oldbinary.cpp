/*
 * Reads and writes no old binary files. Functions that return a pointer give null, and the others
 * report a nonzero number.
 */
#include "kernel/text/oldbinary.h"

extern "C" {
// None of the functions below sets this, not even those that return nonzero.
int16_t g_zub_file_error = 0;
toolfile* bf_chktype(const char*, short, long*) {
    return nullptr;
}
long bf_newformat(const char*, short, long*) {
    return 1;
}
void* bf_fastload(const char*, short, long, long, const atom*) {
    return nullptr;
}
long bf_openfromtoolfile(toolfile*, long) {
    return 1;
}
// The atom stays unwritten, so the result must be checked before it is read.
long bf_getatom(atom*) {
    return -1;
}
void bf_closeread() {
}
long bf_opentowrite(const char*, short, long) {
    return 1;
}
void bf_putatom(const atom*) {
}
long bf_closewrite() {
    return -1;
}
}
