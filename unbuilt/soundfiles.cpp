/*
 * Reads and writes no sound files: the functions with a result give -1 and leave the caller's info
 * structure unfilled.
 */
#include "patcher/startupclasses.h"
#include "zub/soundfile.h"

extern "C" {
void jsoundfile_initclass() {
}
long sndfile_info(const char*, t_pathid, uint32_t, t_soundfileinfo*) {
    return -1;
}
long soundfile_info(const char*, t_pathid, uint32_t, t_soundfileinfo*) {
    return -1;
}
long sndfile_writeheader(sysfile*, uint32_t, int64_t, long, long, long, uint32_t) {
    return -1;
}
}
