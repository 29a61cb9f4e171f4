/*
 * Fills the table of upcalls with what works before a subsystem has put in its own functions. Most
 * lookups here answer with their own argument or report that nothing was found. Posting is the
 * exception: errors still reach error_dispatch, under the name that postrow_refname finds for
 * their object.
 */
#include "kernel/upcalls.h"

#include "kernel/messaging/post.h"
#include "zub/bus.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <cstring>

// Asks the object's own postname method first and falls back on its class name when that is
// missing or leaves the name empty. A jpatcher is shown as patcher.
symbol* postrow_refname(void* x) {
    if (!x || object_isnogood(x))
        return ps_;
    symbol* name = nullptr;
    if (method postname = zgetfn(x, common_sym(postname)))
        postname(x, &name);
    if (!name || name == ps_)
        name = object_classname(x);
    return name == common_sym(jpatcher) ? common_sym(patcher) : name;
}

// Trims line ends in the caller's text, whatever the kind, before an error is passed on.
static void poststring_without_console(void* x, long kind, long, char* text) {
    size_t length = strlen(text);
    while (length && (text[length - 1] == '\r' || text[length - 1] == '\n'))
        text[--length] = 0;
    const symbol* const owner = postrow_refname(x);
    const char* const name = owner ? owner->name : ""; // null before there are symbols
    if (kind == POST_KIND_ERROR)
        error_dispatch(x, name, text);
}

static void post_obtrusive_error(void*, void* owner, const char* text, void*) {
    // The text goes in as an argument, so that a percent sign in it isn't read as a format.
    object_error(owner, "%s", text);
}

// Entries that aren't named here keep the neutral() of their declaration, so a new member without
// one must be added here or it would be null. C++ wants the names in the order of the struct.
kernel_upcalls g_upcalls = {
    .gensym_tr = [](const char* text) { return gensym(text); },
    .str_tr = [](const char* text) { return text; },
    .localize_lookupstring =
        [](symbol*, symbol* element, const char** text) {
            *text = element->name;
            // The cast gives the lambda the result type long, without which it wouldn't fit the
            // entry.
            return long(KERR_GENERIC);
        },
    .poststring = poststring_without_console,
    .jbox_get_object = [](void* box) { return box; },
    .jbox_get_varname = [](void*) { return gensym(""); },
    .jpatcher_get_toppatcher = [](void* patcher) { return patcher; },
    .jpatcher_error_obtrusive_owner = post_obtrusive_error,
    .jpatcher_get_obtrusiveerror = [](void*, long, void**, void**, void**, void**, void**, void**,
                                      void**) { return -1; },
    .sysmidi_rcvpacket = [](midipacketheader*, midipacketbuffer*) { return -1L; },
    .event_locatefile_collectiveload = [](char*, short*, uint32_t*, const uint32_t*,
                                          short) { return 1L; },
    .xpcoll_filesearch = [](const char*, short, short*, uint32_t*, const uint32_t*, short,
                            long*) { return -1L; },
    .xpcoll_gettype = [](const char*, short, const uint32_t*, short, fileinfo*) { return -1L; },
    .xpcoll_extload = [](const char*, symbol*, short) { return -1L; },
    .packages_suspend_startup = [] { return -1L; },
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
