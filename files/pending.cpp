// Neutral answers of the file services that are still to come: nothing is found, nothing is loaded.
// Whoever builds one deletes its row.
#include "files/preferencefolder.h"
#include "zub/loader.h"

#define WEAK __attribute__((weak))

extern "C" {
WEAK void* loader_loadkdev(const char*, short) {
    return nullptr;
}
WEAK long textpreferences_default(const char*, long) {
    return -1;
}
WEAK void obfile_init() {
}
}
