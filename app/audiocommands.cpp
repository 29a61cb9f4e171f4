// Messages to the application that the audio engine answers.
#include "app/commands.h"
#include "kernel/object/symbol_literal.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

// A first audio object loads the engine where start-up didn't.
static void zub_dspstatus(void*, symbol*, long, atom*) {
    void* const first =
        "dsp"_sym->thing ? nullptr : object_new_typed("box"_sym, "cycle~"_sym, 0, nullptr);
    if (void* const dsp = "dsp"_sym->thing)
        object_method_typed(dsp, "status"_sym, 0, nullptr, nullptr);
    object_free(first);
}

// How far the search for audio plug-ins is.
static void* zub_vstscan_getprogress(void*) {
    auto* const percent = (void* (*)(long)) "##setplugpath_vstscan_percent##"_sym->thing;
    return percent ? percent(0) : (void*)-1;
}

static void* zub_vstscan_gettooltip(void*) {
    auto* const text = (void* (*)(long)) "##setplugpath_vstscan_progressmsg##"_sym->thing;
    return text ? text(0) : nullptr;
}

std::span<const command> audio_commands() {
    static const command rows[] = {
        {"dspstatus", (method)on_mainthread<zub_dspstatus>, {ATYPE_GIMME}},
        {"vstscan_getprogress", (method)zub_vstscan_getprogress, {ATYPE_CANT}},
        {"vstscan_gettooltip", (method)zub_vstscan_gettooltip, {ATYPE_CANT}},
    };
    return rows;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
