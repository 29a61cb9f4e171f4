// Commands of the menus about documents and windows.
#include "app/menucommands.h"

#include "app/commands.h"
#include "app/interface.h"
#include "app/menustate.h"
#include "app/windoworder.h"
#include "files/extras.h"
#include "kernel/object/symbol_literal.h"
#include "platform/relaunch.h"
#include "ui/menus/jmenu.h"
#include "zub/atom.h"
#include "zub/eventcontext.h"
#include "zub/jpatcher.h"
#include "zub/legacy.h"
#include "zub/loader.h"
#include "zub/nametab.h"
#include "zub/timerthread.h"
#include "zub/typedmess.h"
#include "zub/window.h"

void zub_relaunchzub() {
    cocoa_utils_relaunchzub();
}

void zub_cancelwelcome() {
}

void zub_refreshall() {
    for (long i = jwind_getcount(); i-- > 0;)
        if (void* const window = jwind_getat(i))
            object_method_typed(window, "refresh"_sym, 0, nullptr, nullptr);
}

// --- Documents

static void zub_newpatcher(void*, symbol*, long, atom*) {
    jpatcher_newdefault();
}

// What a document does while it loads isn't done by the command that opened it.
template <class Function> static void without_context(Function function) {
    eventcontext* const context = eventcontext_get();
    eventcontext_set(nullptr);
    function();
    eventcontext_set(context);
}

static void zub_open(void*, symbol*, long, atom*) {
    without_context([] { menuload(); });
}

// --- Windows

// The command's id, if there is one, goes to whoever replaced the menus.
template <void (*function)()> static void zub_forwindows(void*, symbol*, long count, atom* atoms) {
    function();
    if (count > 0)
        interface_menubar_process(atom_getlong(atoms));
}

static void close_all() {
    jwind_closeall(nullptr);
}

static void bring_all_to_front() {
    void* const top = jwind_gettopwindow();
    for (long i = jwind_getcount(); i-- > 0;)
        if (void* const window = jwind_getat(i); window && window != top)
            object_method(window, "bringtofront"_sym);
    if (top)
        object_method(top, "bringtofront"_sym);
}

// --- Switches

static void zub_snaptogrid(void*, long on) {
    if (g_zub_snaptogrid == on)
        return;
    g_zub_snaptogrid = on;
    jmenu_command_setstate("snaptogrid"_sym, on);
    patcher_eachdo(
        (method) + [](void* patcher, void*) { object_method(patcher, "snaptogrid_notify"_sym); },
        nullptr);
}

static void zub_stopscheduler(void*, symbol*, long, atom*) {
    sched_stop();
}

static void zub_resume(void*, symbol*, long, atom*) {
    sched_restart();
}

static int8_t s_optionsdirty;

static void zub_optionsdirty(void*) {
    s_optionsdirty = 1;
}

std::span<const command> menu_commands() {
    static const command rows[] = {
        {"newpatcher", (method)zub_newpatcher, {ATYPE_GIMME}},
        {"newjpatcher", (method)zub_newpatcher, {ATYPE_GIMME}},
        {"open", (method)zub_open, {ATYPE_GIMME}},
        {"jopen", (method)zub_open, {ATYPE_GIMME}},
        {"closeall", (method)zub_forwindows<close_all>, {ATYPE_GIMME}},
        {"minimizeall", (method)zub_forwindows<cocoa_utils_miniaturizeall>, {ATYPE_GIMME}},
        {"bringalltofront", (method)zub_forwindows<bring_all_to_front>, {ATYPE_GIMME}},
        {"snaptogrid", (method)zub_snaptogrid, {ATYPE_LONG}},
        {"stopscheduler", (method)zub_stopscheduler, {ATYPE_GIMME}},
        {"resume", (method)zub_resume, {ATYPE_GIMME}},
        {"optionsdirty", (method)zub_optionsdirty, {}},
        {"relaunchzub", (method)zub_relaunchzub, {}},
    };
    return rows;
}
