// Neutral answers of the file services that are still to come: nothing is found, nothing is loaded.
// Whoever builds one deletes its row.
#include "zub/symbol.h"

#include <cstdio>

extern "C" {
__attribute__((weak)) long nametab_filename(char* filename, symbol* name) {
    snprintf(filename, 512, "%s", name->name);
    return 0;
}
__attribute__((weak)) long nametab_objectname(const char* filename, symbol** name) {
    *name = gensym(filename);
    return 0;
}
__attribute__((weak)) void typelist_make(uint32_t*, long, short* count) {
    *count = 0;
}
__attribute__((weak)) short locatefile_extended(char*, short*, uint32_t*, const uint32_t*, short) {
    return -1;
}
__attribute__((weak)) void fileformat_stripsuffix(char*, const uint32_t*, short) {
}
__attribute__((weak)) long external_load(const char*, short, symbol*) {
    return -1;
}
__attribute__((weak)) void obfile_init() {
}
__attribute__((weak)) void nametab_makealiases(symbol*) {
}
__attribute__((weak)) void* newload(symbol*, long, atom*) {
    return nullptr;
}
}
