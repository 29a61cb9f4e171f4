// Neutral answers of the modules that the object system starts or asks and that are still to come,
// so that the kernel runs without them. Whoever builds one deletes its row.

#include "kernel/filecalls.h"

#define WEAK __attribute__((weak))

extern "C" {
// Files.
WEAK uint64_t toolfile_length(toolfile*) {
    return 0;
}
WEAK long toolfile_fread(toolfile*, void*, long) {
    return 0;
}

// The old binary form of message buffers.
WEAK int16_t g_zub_file_error = 0;
WEAK toolfile* bf_chktype(const char*, short, long*) {
    return nullptr;
}
WEAK long bf_newformat(const char*, short, long*) {
    return 1;
}
WEAK void* bf_fastload(const char*, short, long, long, const atom*) {
    return nullptr;
}
WEAK long bf_openfromtoolfile(toolfile*, long) {
    return 1;
}
WEAK long bf_getatom(atom*) {
    return -1;
}
WEAK void bf_closeread() {
}
WEAK long bf_opentowrite(const char*, short, long) {
    return 1;
}
WEAK void bf_putatom(const atom*) {
}
WEAK long bf_closewrite() {
    return -1;
}
}
