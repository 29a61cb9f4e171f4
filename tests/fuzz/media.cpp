// Files of sounds and notes.
#include "objects/midi/jmidifile.h"
#include "tests/fuzz/readers.h"
#include "zub/object.h"
#include "zub/soundfile.h"
#include "zub/sysmem.h"

void fuzz_soundheader(std::string_view given) {
    t_soundfileinfo info{};
    sndfile_info("given", given_file(given), 0, &info);
    sysmem_freeptr(info.instrument);
    sysmem_freeptr(info.markers);
}

void fuzz_midifile(std::string_view given) {
    const short folder = given_file(given);
    jmidifile* const x = jmidifile_new();
    if (!jmidifile_read(x, "given", folder)) {
        const long count = jmidifile_getnumevents(x);
        _midifile_event event;
        for (long i = 0; i < count; ++i)
            must(!jmidifile_getevent(x, i, &event) && event.size > 0, "events have bytes");
        jmidifile_setinitialdelay(x, 10);
        jmidifile_delayevents(x, 5);
        jmidifile_scaleevents(x, 0.5);
        // Notes that begin again before they end get another end when they are read.
        if (!jmidifile_write(x, "written", folder, (long)given.size() % 2))
            must(!jmidifile_read(x, "written", folder), "what is written can be read");
    }
    object_free(x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
