// Sound files: what their headers say, and objects that read, write and play them. Main thread.
#pragma once

#include "zub/path.h"

#ifdef __cplusplus
extern "C" {
#endif

// How samples are stored.
enum {
    SOUNDFORMAT_INTEGER = 0x4e4f4e45,  // 'NONE'
    SOUNDFORMAT_UNSIGNED = 0x554e534e, // 'UNSN', WAVE files of 8 bits
    SOUNDFORMAT_FLOAT32 = 0x464c3332,  // 'FL32'
    SOUNDFORMAT_FLOAT64 = 0x464c3634,  // 'FL64'
    SOUNDFORMAT_ULAW = 0x554c4157,     // 'ULAW'
    SOUNDFORMAT_ALAW = 0x414c4157,     // 'ALAW'
    SOUNDFORMAT_UNKNOWN = 0x3f3f3f3f,  // '????'
};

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

ZUB_STATIC_ASSERT(offsetof(t_soundfileinfo, format) == 28);
ZUB_STATIC_ASSERT(offsetof(t_soundfileinfo, channels) == 168);
ZUB_STATIC_ASSERT(offsetof(t_soundfileinfo, instrument) == 184);
ZUB_STATIC_ASSERT(offsetof(t_soundfileinfo, dataoffset) == 208);
ZUB_STATIC_ASSERT(sizeof(t_soundfileinfo) == 216);

// Type 0: as the name and the content say. 0 or an error. AIFF, AU and WAVE files. Only AIFF files
// fill or clear the two chunks: clear the record first.
long sndfile_info(const char* name, t_pathid path, uint32_t type, t_soundfileinfo* info);
long soundfile_info(const char* name, t_pathid path, uint32_t type, t_soundfileinfo* info);

// The header of a new file, for that many bytes of samples to follow: 'AIFF', 'ULAW' (AU) or
// 'WAVE'. -1, and nothing written, for other types and for numbers that no file can have.
long sndfile_writeheader(sysfile* file, uint32_t type, int64_t datasize, long channels,
                         long bytespersample, long samplerate, uint32_t format);

// Objects of the class "jsoundfile" (name space "nobox", no arguments) read, write and play a file.
// All messages are calls with C arguments:
//
//     "open" (long path, const char* name, long channels, long frames)
//         channels to play (-1: all), frames that its buffer holds (0: it won't play);
//         0 or an error
//     "readfloats" (float* samples, long firstframe, long frames, long channels)
//     "writefloats" (const float* samples, long frames, long channels, long bits, long floats)
//         0 or -1
//     "getsr", "getlength", "getchannelcount" ()
//     "preparetoplay" (long frames, double* rate)
//     "playsamples" (long channels, long frames, double** samples)
//     "start", "stop", "pause", "resume" ()
//     "skipto" (long frame)
//         of the file; it goes on from there
//     "loop" (long on)
//     "speed" (double* speed)
//     "getposition" (double* position)
//         from 0 to 1
//     "setcallback" (void* receiver, void (*function)(void* receiver))
//         called when the file has ended

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
