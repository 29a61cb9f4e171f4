// Audio plug-ins. An object of the class "jpluginwrapper" (name space "nobox") holds one. It is
// made from the format, a symbol ("VST3"); the plug-in's name, a C text; the path identifier of its
// folder; the owner; its full path, a C text that may be empty; and its unique id or 0.
//
// Main thread, but for "perform" and "perform64", which one audio thread calls. All messages are
// calls with C arguments. Those that take doubles go through a pointer of the exact type.
//
// | message | arguments |
// |---|---|
// | "prepare" | `long` rate, `long` most frames, `long` doubles?: before the first block |
// | "flush" | none: it hears of parameters that were set while no blocks come |
// | "canperform64" | answers whether "perform64" works |
// | "getparameter" | `long`, `double*` |
// | "getparameterindex" | `symbol*`: answers the number, or -1 |
// | "setprogram" | `long` |
// | "openeditor", "closeeditor" | `long` 0, `long` x, `long` y; none |
// | "savepresetfile" | `const char*` name, `long` path, `long` bank?: answers 0, or an error |
// | "loadpresetfile" | `const char*` name, `long` path, `long` bank? |
// | "getpresetblobbase64" | `long` bank?, `uint64_t*` length, `char**`: to be freed |
// | "setpresetblobbase64" | `long` bank?, `const char*` |
//
// Attributes: "numinputs", "numoutputs", "parametercount" and others.
#pragma once

#include "zub/itm.h"
#include "zub/lockfreequeue.h"

#ifdef __cplusplus
extern "C" {
#endif

// The path of the folder that holds the lists of known plug-ins, for a buffer of PATH_NAME_SIZE
// bytes. The folder is made when it is missing. 0 or an error code. Main thread.
long audioplugin_folder(char* systempath);

// Whether another process has looked into a plug-in, and said what is in it or that it can't be
// loaded. With others, making the object waits for that. Main thread.
long audioplugin_isknown(const char* systempath, int64_t uniqueid);

// Both work in place. The queues hold items of 4 bytes: a MIDI message of up to three, and 0.
typedef void (*audioplugin_perform)(void* x, float** channels, long count, long frames,
                                    lockfreequeue* midiin, lockfreequeue* midiout);
typedef void (*audioplugin_perform64)(void* x, double** channels, long count, long frames,
                                      lockfreequeue* midiin, lockfreequeue* midiout);
typedef void (*audioplugin_setparameter)(void* x, long index, double value); // 0 to 1

// The owner may answer "getbox" with the box that it plays for: the editor's window stays above
// that of its patcher.
//
// What the owner is told. "parameterchanged", "processorchanged" (no arguments) and "edited" (none:
// the user changed something by hand, which wants to be saved) come on any thread, "timeupdate" on
// the audio thread.
typedef void (*audioplugin_parameterchanged)(void* owner, int32_t index, float value);
// Gives a record that stays until the block ends, or leaves the null that is there. In it, `units`
// counts quarter notes since the bar began, and `flags` says what holds.
typedef void (*audioplugin_timeupdate)(void* owner, itm_syncrecord** record);

enum {
    AUDIOPLUGIN_POSITION = 0x2,
    AUDIOPLUGIN_TIMESIGNATURE = 0x4,
    AUDIOPLUGIN_TEMPO = 0x8,
    AUDIOPLUGIN_PLAYING = 0x10,
};

ZUB_STATIC_ASSERT(offsetof(itm_syncrecord, quarters) == 24);
ZUB_STATIC_ASSERT(offsetof(itm_syncrecord, numerator) == 32);
ZUB_STATIC_ASSERT(offsetof(itm_syncrecord, denominator) == 40);
ZUB_STATIC_ASSERT(offsetof(itm_syncrecord, units) == 72);
ZUB_STATIC_ASSERT(offsetof(itm_syncrecord, flags) == 96);
ZUB_STATIC_ASSERT(offsetof(itm_syncrecord, tempo) == 120);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
