#include "patcher/startupclasses.h"
#include "zub/soundfile.h"

extern "C" {
void jsoundfile_initclass() {
}
long sndfile_info(const char*, t_pathid, uint32_t, t_soundfileinfo*) {
    return -1;
}
}
