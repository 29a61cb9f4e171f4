// Functions of earlier generations, which old plug-ins still name. They do what is left of them to
// do, or say that they don't any more: call none of them in new code.
#pragma once

#include "zub/clock.h"

#ifdef __cplusplus
extern "C" {
#endif

// These say so in the console.
void plug_setloopfun(method function);
void CopyFromGWorld(void);
void* GWorldFromPict(void* picture);
void drawstr(const char* text);
void post_displayrecent(void);
long textpreferences_default(void); // -1
void* ed_new(void);
void ed_settext(void* editor, char** text, long size);
void ed_vis(void* editor);
void assist_string(short id, long kind, long index, short inlet, short outlet, char* text);
long inisr_set(long on);
long isr_set(long on);
void wind_setcursor(short kind);

// These answer 0 or what stands beside them.
long rescopy(short type, short id); // -1
long clock_getextfmt(void);
long lockout_set(long on);
long errorcount_get(void);
void post_getpos(short* row, short* column);

// These are old names of other functions.
void clock_xdelay(struct clock* x, long milliseconds);
void clock_xset(struct clock* x, long time);
void clock_xunset(struct clock* x);
void movecursor(int32_t position);           // x in its upper half, y in the lower one
short path_makefromsymbol(symbol* pathname); // its folder, or 0; framework only
void wind_clean(void* window);               // its patcher counts as saved; framework only

void noloadbangdisable_set(long on); // Command and Shift can't keep loadbangs quiet
long noloadbangdisable_get(void);
void crosshatch(atom* ten); // "#0" to "#9", the places of a patcher's arguments

// Options for audio and MIDI, as a program that hosts this one hands them over.
void plug_setoptions(int64_t audio, int64_t midi, void* extra);
void plug_getoptions(int64_t* audio, int64_t* midi, void** extra);
void qdv_idle(void); // runs the main queue once

// These do nothing.
void qdv_init(void);
void* tabfromhandle(char** numbers, long count); // null
void notify_free(void* x);
void inspector_open(void* x);
void wind_noworrymove(void* window); // framework only
void sched_suspend(void);
void sched_resume(void);
void plug_init(void);
void plug_free(void);
void errorcount_set(long count);
void collective_load(void); // framework only
void appbuilder_register(void);
void appbuilder_keyword(void);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
