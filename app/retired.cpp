/*
 * Keeps functions callable that the program no longer carries out, so that code which still links
 * against them finds them. Some report that they are gone, some do nothing or return a fixed
 * value, and a few pass the call to its present counterpart or still do a small task. Those that
 * return a pointer return null, so callers must allow for that.
 */
#include "zub/retired.h"

#include "zub/atom.h"
#include "zub/desktop.h"
#include "zub/loader.h"
#include "zub/post.h"
#include "zub/symbol.h"

#include <iterator>
#include <string>

extern "C" {
void plug_setloopfun(method) {
    bug("plug_setloopfun: no longer supported in zub 5.");
}
void CopyFromGWorld() {
    bug("CopyFromGWorld: no longer supported");
}
void* GWorldFromPict(void*) {
    bug("GWorldFromPict: no longer supported");
    return nullptr;
}
void drawstr(const char*) {
    bug("drawstr: no longer supported");
}
void post_displayrecent() {
    bug("post_displayrecent: deprecated and no longer supported");
}
void* ed_new() {
    error("ed_new: no longer supported");
    return nullptr;
}
void ed_settext(void*, char**, long) {
    error("ed_settext: no longer supported");
}
void ed_vis(void*) {
    error("ed_vis: no longer supported");
}
void assist_string(short, long, long, short, short, char*) {
    error("assist_string: function no longer supported");
}
long inisr_set(long) {
    post("inisr_set: not supported!");
    return 0;
}
long isr_set(long) {
    post("isr_set: not supported!");
    return 0;
}
void wind_setcursor(short kind) {
    static const char* const names[] = {"arrow",  "wait",  "edit",     "hand",    "cross",
                                        "pencil", "blank", "fourgrow", "twogrow", "diaggrow"};
    // Kinds count from 1: 4 takes names[3] and reports "handcursor: not supported". Numbers
    // outside 1 to 10 are ignored without a report.
    if (kind >= 1 && kind <= (short)std::size(names))
        bug("%scursor: not supported", names[kind - 1]);
}

long rescopy(short, short) {
    return -1;
}
long clock_getextfmt() {
    return 0;
}
long lockout_set(long) {
    return 0;
}
long errorcount_get() {
    return 0;
}
void post_getpos(short* row, short* column) {
    *row = *column = 0;
}

void clock_xdelay(struct clock* x, long milliseconds) {
    clock_delay(x, milliseconds);
}
void clock_xset(struct clock* x, long time) {
    clock_set(x, time);
}
void clock_xunset(struct clock* x) {
    clock_unset(x);
}
// One coordinate sits in the upper 16 bits, the other in the lower. The cast brings back the sign
// of the lower one: 0x0064FFF6 gives 100 and -10.
void movecursor(int32_t position) {
    jmouse_setposition_global(position >> 16, (int16_t)position);
}

void noloadbangdisable_set(long on) {
    g_zub_nolbdisable = on != 0;
}
long noloadbangdisable_get() {
    return g_zub_nolbdisable;
}
// The array must have room for ten atoms, which become the symbols #0 to #9.
void crosshatch(atom* ten) {
    for (int i = 0; i < 10; ++i)
        atom_setsym(ten + i, gensym(("#" + std::to_string(i)).c_str()));
}

void notify_free(void*) {
}
void inspector_open(void*) {
}
void wind_noworrymove(void*) {
}
void sched_suspend() {
}
void sched_resume() {
}
void plug_init() {
}
void plug_free() {
}
void errorcount_set(long) {
}
void collective_load() {
}
void appbuilder_register() {
}
void appbuilder_keyword() {
}
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
