// What the header of a sound file says. Main thread.
#pragma once

#include "zub/path.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct t_soundfileinfo {
    int32_t samplerate;
    int64_t datasize;
    int64_t bytespersample;
    uint32_t filetype;
    uint32_t format; // of the samples, four characters
    int32_t unused;
    char name[128];
    int32_t bigendian;
    int32_t channels;
    int64_t frames;
    void* instrument; // AIFF chunks, which the caller frees with sysmem_freeptr; or null
    void* markers;
    int64_t bytesperframe;
    int64_t dataoffset;
} t_soundfileinfo;

// Type 0: as the name and the content say. 0 or an error.
long sndfile_info(const char* name, t_pathid path, uint32_t type, t_soundfileinfo* info);

#ifdef __cplusplus
}
#endif
