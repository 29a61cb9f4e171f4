#include "kernel/upcalls.h"
#include "objects/builtin.h"
#include "zub/symbol.h"

// Classes that are still to come are null here, and left out.
#define X(name) __attribute__((weak)) void name();
extern "C" {
BUILTIN_CLASSES(X)
BUILTIN_MIDI_CLASSES(X)
BUILTIN_PATCHER_CLASSES(X)
#undef X

// Constructors of old box names.
void* real_new(double value);
void* unpack_new(symbol* name, long argc, atom* argv);
void* swap_new(symbol* name, long argc, atom* argv);
void* fswap_new(symbol* name, long argc, atom* argv);
void* select_new(symbol* name, long argc, atom* argv);
void* stripnote_new();
void* opened_new(symbol* type, symbol* file);
void* qpicture_new(symbol* name, long argc, atom* argv);
void* tabfromhandle(char** numbers, long count);
}

void objects_init() {
#define X(name)                                                                                    \
    if (name)                                                                                      \
        g_upcalls.name = name;
    BUILTIN_CLASSES(X)
    BUILTIN_MIDI_CLASSES(X)
    BUILTIN_PATCHER_CLASSES(X)
#undef X
    g_upcalls.real_new = real_new;
    g_upcalls.unpack_new = unpack_new;
    g_upcalls.swap_new = swap_new;
    g_upcalls.fswap_new = fswap_new;
    g_upcalls.select_new = select_new;
    g_upcalls.stripnote_new = stripnote_new;
    g_upcalls.opened_new = opened_new;
    g_upcalls.qpicture_new = qpicture_new;
    g_upcalls.tabfromhandle = tabfromhandle;
    g_upcalls.loadbang_clearqueue = loadbang_clearqueue;
    g_upcalls.loadbang_dequeue = loadbang_dequeue;
    g_upcalls.loadbang_patcher = loadbang_patcher;
    g_upcalls.opened_load = opened_load;
}
