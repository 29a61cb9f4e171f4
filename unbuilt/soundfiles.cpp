#include "zub/soundfile.h"

extern "C" {
long sndfile_info(const char*, t_pathid, uint32_t, t_soundfileinfo*) {
    return -1;
}
}
