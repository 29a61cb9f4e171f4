// The entry of the audio engine, which start-up loads as a bundle: it brings the classes and binds
// the names by which the program finds them.
#include "../boxes/classes.h"
#include "engine.h"
#include "patcherbus.h"
#include "pluginscan.h"
#include "reader.h"
#include "zub/quit.h"
#include "zub/symbol.h"

static void finish(void*) {
    pluginscan_stop();
    engine().end();
    reader_stop();
}

extern "C" __attribute__((visibility("default"))) void z_sysinit(long) {
    static bool done = false;
    if (done)
        return;
    done = true;
    engine_initclass();
    patcherbus_initclasses();
    engine_init();
    gensym("dsp")->thing = engine().object();
    gensym("##mixerengineinstance##")->thing = engine().object();
    static const signal_functions functions = {graph_addsignal, graph_make, graph_run, graph_drop};
    gensym("##signal##")->thing = (void*)&functions;
    cycle_initclass();
    dac_initclass();
    snapshot_initclass();
    sfplay_initclass();
    playlist_initclass();
    vst_initclass();
    engine_definepreferences();
    pluginscan_init();
    quittask_install((method)finish, nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
