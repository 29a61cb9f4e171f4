/*
 * Acts like an empty file: no length, and reads deliver nothing.
 */
#include "files/toolfile.h"

extern "C" {
uint64_t toolfile_length(toolfile*) {
    return 0;
}
long toolfile_fread(toolfile*, void*, long) {
    return 0;
}
void obfile_init() {
}
}
