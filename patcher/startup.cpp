/*
 * Connects the patcher code with the rest of the program in two separate steps. One tells the
 * application object about the suffix of JSON files. The other fills the global table g_upcalls,
 * through which the kernel reaches patcher functions without naming them itself. Functions whose
 * types fit are entered as they are; the others are wrapped in lambdas without captures, which
 * turn into plain function pointers.
 */
#include "patcher/startup.h"

#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/boxes/objectbox.h"
#include "patcher/boxes/passage.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/defaults/defaults.h"
#include "patcher/loadbangs.h"
#include "patcher/startupclasses.h"
#include "patcher/views/obtrusiveerrors.h"
#include "zub/atom.h"
#include "zub/debughooks.h"
#include "zub/jbox.h"
#include "zub/jgraphics.h"
#include "zub/jpatcher.h"
#include "zub/quit.h"
#include "zub/style.h"
#include "zub/typedmess.h"

void jpatcher_registerfileformats() {
    atom format[2];
    atom_setsym(format, ".json"_sym);
    atom_setsym(format + 1, "JSON"_sym);
    // The application is found through the object bound to its symbol. If none is bound yet,
    // nothing is registered and nothing is reported.
    if (void* application = "zub"_sym->thing)
        object_method_typed(application, "fileformat"_sym, 2, format, nullptr);
}

void patcher_fillupcalls() {
    g_upcalls.jbox_get_object = jbox_get_object;
    // Turns a null name into ps_, so callers from the kernel needn't test for null.
    g_upcalls.jbox_get_varname = [](void* box) {
        symbol* name = jbox_get_varname(box);
        return name ? name : ps_;
    };
    // The wrapper is needed for the types alone: a function that takes or returns a patcher
    // doesn't convert to one with void pointers.
    g_upcalls.jpatcher_get_toppatcher = [](void* x) -> void* { return jpatcher_get_toppatcher(x); };
    g_upcalls.jpatcher_get_firstview = [](void* x) -> void* { return jpatcher_get_firstview(x); };
    g_upcalls.jpatcher_get_outletsdisabled = jpatcher_get_outletsdisabled;
    g_upcalls.jpatcher_set_outletsdisabled = [](void* x, char disabled) {
        return (int)jpatcher_set_outletsdisabled(x, disabled);
    };
    // The kernel's form is shorter. The last four arguments, which it can't give, are null.
    g_upcalls.jpatcher_error_obtrusive_owner = [](void* x, void* owner, const char* text,
                                                  void* listener) {
        jpatcher_error_obtrusive_owner(x, owner, text, listener, nullptr, nullptr, nullptr,
                                       nullptr);
    };
    // The results are written straight into the caller's pointers, cast to their real types.
    g_upcalls.jpatcher_get_obtrusiveerror = [](void* x, long index, void** object, void** text,
                                               void** owner, void** param, void** linktext,
                                               void** hyperlink, void** dontshowid) {
        return (int)jpatcher_get_obtrusiveerror(x, index, object, (const char**)text, owner, param,
                                                (const char**)linktext, (const char**)hyperlink,
                                                (symbol**)dontshowid);
    };
    // The names differ here: the kernel's question about a patcher is answered by the passage
    // code.
    g_upcalls.patcher_goingon = passage_contents;
    g_upcalls.patcher_lostfile = passage_lostfile;
    g_upcalls.loadbang_clearqueue = loadbang_clearqueue;
    g_upcalls.loadbang_dequeue = loadbang_dequeue;
    g_upcalls.loadbang_patcher = loadbang_patcher;
    g_upcalls.attribute_isstyleattr = attribute_isstyleattr;
    g_upcalls.class_buildprototype = class_buildprototype;
    g_upcalls.class_cloneprototype = class_cloneprototype;
    g_upcalls.dictionary_copyunique_defaults = dictionary_copyunique_defaults;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
