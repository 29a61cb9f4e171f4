// Messages to the application that look into the kernel, and those that are retired.
#include "app/commands.h"
#include "app/ignoredcommand.h"
#include "kernel/codecs/fontinfo.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/symobject.h"
#include "zub/timerthread.h"

std::span<const command> kernel_commands() {
    // None of these goes through on_mainthread: each function is called directly, on whichever
    // thread the message is sent. The cast hides the signatures, so the types in a row have to
    // match the parameters of its function, such as a number and a symbol for fontinfo_add.
    static const command rows[] = {
        {"takedump", (method)sched_takedump, {}},
        {"printthreads", (method)sched_printthreads, {}},
        {"printqueue", (method)sched_printqueue, {}},
        {"setcontext", (method)utils_setcontext, {ATYPE_LONG}},
        {"oblist", (method)finder_symaddclass, {ATYPE_SYM, ATYPE_SYM, ATYPE_DEFSYM}},
        {"findertest", (method)finder_test, {}},
        {"within_freeobject", (method)within_freeobject, {}},
        {"fontinfo", (method)fontinfo_add, {ATYPE_LONG, ATYPE_SYM}},
    };
    // The span only points to the rows, which is why they are static. Its length is taken from the
    // array.
    return rows;
}

// One function for all messages that do nothing, so that whoever goes through the tables can tell
// them by its address. The table in helpcommands.cpp uses it in the same way, so a separate empty
// function for a new row would not be recognised.
void ignore_command(void*) {
}

// Old patchers and start-up files send these, with arguments that are still checked.
std::span<const command> ignored_commands() {
// Takes any number of types, since the commas between them would otherwise count as further
// arguments of the macro. IGNORED("int", ATYPE_LONG) becomes a row with the list {ATYPE_LONG}, and
// IGNORED("v2") one with an empty list.
#define IGNORED(selector, ...)                                                                     \
    {                                                                                              \
        selector, (method)ignore_command, {                                                        \
            __VA_ARGS__                                                                            \
        }                                                                                          \
    }
    // A row keeps its selector known to the application; without it, an old file would send a
    // message that nobody has. ATYPE_GIMME takes whatever arguments come, while the rows with
    // other types describe exactly what the old message had, such as four numbers for a window's
    // size.
    static const command rows[] = {
        IGNORED("v2"),
        IGNORED("start"),
        IGNORED("enabledspstatus"),
        IGNORED("fontinfomake"),
        IGNORED("fontinfomakecode"),
        IGNORED("db.reset"),
        IGNORED("userdb.reset"),
        IGNORED("userdb.purge"),
        IGNORED("int", ATYPE_LONG),
        IGNORED("write", ATYPE_LONG),
        IGNORED("granularity", ATYPE_LONG),
        IGNORED("modifiers", ATYPE_LONG),
        IGNORED("portenforce", ATYPE_LONG),
        IGNORED("setfloatzubwindow", ATYPE_LONG),
        IGNORED("enablepathcache", ATYPE_LONG),
        IGNORED("disablecfmobjects", ATYPE_LONG),
        IGNORED("lowprioritycollectives", ATYPE_LONG),
        IGNORED("showstylemap", ATYPE_LONG),
        IGNORED("sortpatcherdictonsave", ATYPE_LONG),
        IGNORED("userprefcfminstall", ATYPE_LONG),
        IGNORED("enablefontfallback", ATYPE_LONG),
        IGNORED("db.enable", ATYPE_LONG),
        IGNORED("setdefaultscrollbarwidth", ATYPE_LONG),
        IGNORED("stop", ATYPE_DEFLONG),
        IGNORED("setzubwindowsize", ATYPE_LONG, ATYPE_LONG, ATYPE_LONG, ATYPE_LONG),
        IGNORED("setfinderwindowsize", ATYPE_LONG, ATYPE_LONG, ATYPE_LONG, ATYPE_LONG),
        IGNORED("setcollwindowsize", ATYPE_LONG, ATYPE_LONG, ATYPE_LONG, ATYPE_LONG),
        IGNORED("importfontscale", ATYPE_FLOAT),
        IGNORED("getfloatzubwindow", ATYPE_SYM),
        IGNORED("updatepath", ATYPE_SYM),
        IGNORED("exportobjects", ATYPE_DEFSYM),
        IGNORED("setencrypt", ATYPE_SYM, ATYPE_DEFSYM),
        IGNORED("buildcollective", ATYPE_SYM, ATYPE_DEFSYM),
        IGNORED("zub", ATYPE_GIMME),
        IGNORED("vbl", ATYPE_GIMME),
        IGNORED("dsp", ATYPE_GIMME),
        IGNORED("newfilebrowser", ATYPE_GIMME),
        IGNORED("packagebrowser", ATYPE_GIMME),
        IGNORED("showdebugger", ATYPE_GIMME),
        IGNORED("showmatrixprobe", ATYPE_GIMME),
        IGNORED("refgen", ATYPE_GIMME),
        IGNORED("ref_generate", ATYPE_GIMME),
        IGNORED("db.filter", ATYPE_GIMME),
        IGNORED("db.flushorphans", ATYPE_GIMME),
        IGNORED("db.object_addinternal", ATYPE_GIMME),
        IGNORED("db.addvirtual", ATYPE_GIMME),
        IGNORED("db.object_typed", ATYPE_GIMME),
        IGNORED("db.addobjectmetadata", ATYPE_GIMME),
        IGNORED("db.addmetadata", ATYPE_GIMME),
        IGNORED("db.updatemetadata", ATYPE_GIMME),
        IGNORED("db.exportmetadata", ATYPE_GIMME),
        IGNORED("db.importmetadata", ATYPE_GIMME),
        IGNORED("db.log", ATYPE_GIMME),
        IGNORED("db.dump", ATYPE_GIMME),
        IGNORED("db.search", ATYPE_GIMME),
        IGNORED("defaultgen", ATYPE_GIMME),
        IGNORED("newobj_border", ATYPE_GIMME),
    };
#undef IGNORED
    // The macro has done its work and is undefined above, so its name can be used again further
    // down. The rows it made are static and outlast the call.
    return rows;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
