// dac~: what comes in is heard. The arguments are the device's channels, a signal inlet each; 1 and
// 0 switch the sound on and off.
#include "../engine/graph.h"
#include "../engine/patcherbus.h"
#include "classes.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/eventcontext.h"
#include "zub/holdshared.h"
#include "zub/jbox.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/qelem.h"

#include <cstdio>

namespace {

struct dac {
    object ob;
    signalnode* signal;
    bool held; // an edit makes it anew: its patcher, which begins, switches nothing
};

zubclass* s_class;

// What plays already is everybody's: a patcher that opens doesn't switch it off. On only if a
// "loadbang" in it says so, not because a control was left on: all other patchers would sound, too.
void dac_int(dac* x, long on) {
    if (shared_isheld(&x->held) ||
        (eventcontext_isloading() && (!on || eventcontext_get()->variant != EVENTVARIANT_LOADBANG)))
        return;
    atom a{};
    atom_setlong(&a, on);
    defer(
        x,
        (method) + [](dac* self, symbol*, long,
                      atom* value) { patcherbus_switch(self, atom_getlong(value)); },
        nullptr, 1, &a);
}

void dac_holdshared(dac* x, long held) {
    x->held = held != 0;
}

void dac_assist(dac* x, void*, long, long index, char* text) {
    char line[64];
    snprintf(line, sizeof line, "%sChannel %d (signal)", index ? "" : "1 and 0 Switch Audio, ",
             x->signal->sound->speakers[index] + 1);
    give_assistance(text, line);
}

void* dac_new(symbol*, long argc, atom* argv) {
    auto* const x = (dac*)object_alloc(s_class);
    if (!x)
        return nullptr;
    auto sound = std::make_shared<Sound>();
    const long count = attr_args_offset((short)argc, argv);
    for (long i = 0; i < count && i < most_channels; ++i) {
        const long channel = atom_getlong(argv + i);
        if (channel >= 1 && channel <= most_channels)
            sound->speakers.push_back((int)channel - 1);
        else
            object_error(x, "there is no channel %ld", channel);
    }
    if (sound->speakers.empty())
        sound->speakers = {0, 1};
    x->signal = graph_make(x, (long)sound->speakers.size(), 0);
    graph_run(x->signal, std::move(sound));
    attr_args_process(x, (short)argc, argv);
    return x;
}

void dac_free(dac* x) {
    graph_drop(x->signal);
}

} // namespace

void dac_initclass() {
    zubclass* const c =
        class_new("dac~", (method)dac_new, (method)dac_free, sizeof(dac), nullptr, ATYPE_GIMME, 0);
    class_addmethod(c, (method)dac_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)dac_holdshared, "holdshared", ATYPE_CANT, 0);
    class_addmethod(c, (method)dac_assist, "assist", ATYPE_CANT, 0);
    graph_addsignal(c);
    class_register(gensym("box"), c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
