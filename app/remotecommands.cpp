// Messages to the application that start and stop the server for other programs, answer questions
// about the system, and pass messages on. All run on the sender's thread, but for the server's.
#include "app/commands.h"
#include "browser/reference/refpages.h"
#include "kernel/object/header.h"
#include "kernel/object/symbol_literal.h"
#include "system/remote/server.h"
#include "system/remote/trace.h"
#include "zub/atom.h"
#include "zub/bus.h"
#include "zub/dictionary.h"
#include "zub/jpatcher.h"
#include "zub/legacy.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/preset.h"
#include "zub/signedtext.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

// The server.

static void zub_startzubserver(void*, symbol*, long count, atom* atoms) {
    cpost("zub_startzubserver\n");
    if (zubserver_instance())
        return;
    // Extra atoms don't count: the server is told of one argument for three atoms as well as for
    // one.
    if (zubserver* const server = zubserver_new())
        zubserver_start(server, nullptr, count ? 1 : 0, atoms);
}

static void zub_stopzubserver(void*) {
    // Freeing the server is what stops it. Without one the message does nothing.
    if (zubserver* const server = zubserver_instance())
        object_free(server);
}

static void zub_debugipc(void*, long on) {
    g_zubremote_cpost_enable = on != 0;
}

// Questions. The answer goes to the object that bears the name.

static void answer(const symbol* name, symbol* selector, long count, atom* atoms) {
    if (void* const asker = bound_object(name))
        object_method_typed(asker, selector, count, atoms, nullptr);
}

static void answer_number(const symbol* name, long number) {
    atom a;
    atom_setlong(&a, number);
    answer(name, ps_int, 1, &a);
}

static void zub_getversion(void*, symbol* name) {
    answer_number(name, zubversion());
}

static void zub_getruntime(void*, symbol* name) {
    answer_number(name, 1);
}

// Patchers ask which of two systems they run on, and know no other.
static void zub_getsystem(void*, symbol* name) {
    answer(name, "macintosh"_sym, 0, nullptr);
}

static void zub_getarch(void*, symbol* name) {
    answer(name, "x64"_sym, 0, nullptr);
}

// The attribute's name serves as the selector of the answer too: if "speed" holds 1 and 2, the
// receiver gets the message "speed 1 2". An attribute without values sends nothing.
static void zub_sendattr(void* x, symbol* name, symbol* receiver) {
    long count = 0;
    atom* values = nullptr;
    object_attr_getvalueof(x, name, &count, &values);
    if (count)
        object_method_typed(bound_object(receiver), name, count, values, nullptr);
    sysmem_freeptr(values);
}

// Messages for others.

static bool is_message(long count, const atom* atoms) {
    // Messages for others start with one atom that says where or when they apply, followed by a
    // selector. Only the selector's type is checked here, as the first atom is a number for
    // zub_runtime and a symbol for the other callers.
    return count >= 2 && atoms[1].type == ATYPE_SYM;
}

// Needs atoms that passed is_message, or the count could turn negative. For "target set 5" the
// count is 3, so "set" is sent with one argument, the 5 at atoms + 2.
static void send_rest(void* receiver, long count, atom* atoms) {
    object_method_typed(receiver, atoms[1].value.as_sym, count - 2, atoms + 2, nullptr);
}

// Passes the message on to the application itself if it names the system that zub_getsystem
// answers, and drops it for another name.
static void zub_system(void* x, symbol*, long count, atom* atoms) {
    if (is_message(count, atoms) && atoms->type == ATYPE_SYM &&
        atoms->value.as_sym == "macintosh"_sym)
        send_rest(x, count, atoms);
}

// zub_getruntime answers 1, so a message marked with a nonzero integer goes on to the application
// and one marked 0 is dropped. A float doesn't count, not even 1.0.
static void zub_runtime(void* x, symbol*, long count, atom* atoms) {
    if (is_message(count, atoms) && atoms->type == ATYPE_LONG && atoms->value.as_long)
        send_rest(x, count, atoms);
}

static void zub_sendtonamed(void*, symbol*, long count, atom* atoms) {
    if (!is_message(count, atoms) || atoms->type != ATYPE_SYM)
        return;
    if (void* const receiver = bound_object(atoms->value.as_sym))
        send_rest(receiver, count, atoms);
}

// Unlike zub_sendtonamed, this looks the name up with "through" and hands selector and arguments
// to through_scheduler_sendit, not to a typed method call.
static void zub_handleremotesend(void*, symbol*, long count, atom* atoms) {
    if (!is_message(count, atoms) || atoms->type != ATYPE_SYM)
        return;
    if (void* const bus = bound_object(atoms->value.as_sym, "through"_sym))
        through_scheduler_sendit((through*)bus, nullptr, nullptr, 0, atoms[1].value.as_sym,
                                 count - 2, atoms + 2);
}

static long zub_dictionarytosignedtext(void*, const char* key, _dictionary* d, sysmem_handle text) {
    return jcrypto_dictionarytosignedtext(key, d, text);
}

static long zub_signedtexttodictionary(void*, const char* key, const char* text, long length,
                                       _dictionary** d) {
    return jcrypto_signedtexttodictionary(key, text, length, d);
}

static void zub_openrefbar(void*, symbol* name) {
    if (*name->name)
        openrefbar(name);
}

// No name, or that of no folder: none.
template <void (*set)(t_pathid)> static void zub_setrefgenpath(void*, symbol* name) {
    t_pathid folder = 0;
    char file[FILE_NAME_SIZE] = "";
    // path_frompathname returns 0 on success and puts what follows the folder into file. A rest
    // means that the path named a file, so 0 is set although folder may have been filled.
    const bool found = *name->name && !path_frompathname(name->name, &folder, file) && !*file;
    set(found ? folder : 0);
}

static void zub_invalidaterefcache(void*) {
    object_refpage_invalidate_cache();
}

const char* zub_getpattr_separator() {
    return "::";
}

// The casts to method hide the real signatures, so the types in a row must match the parameters
// after the object. Rows with ATYPE_CANT exchange C values, such as pointers, that a message can't
// carry. on_mainthread wraps the server's two rows, the three reference folders and the reference
// cache; the rest are called as they stand. The rows are static because the span that is returned
// only points at them.
std::span<const command> remote_commands() {
    static const command rows[] = {
        {"startzubserver", (method)on_mainthread<zub_startzubserver>, {ATYPE_GIMME}},
        {"stopzubserver", (method)on_mainthread<zub_stopzubserver>, {}},
        {"debugipc", (method)zub_debugipc, {ATYPE_LONG}},
        {"getversion", (method)zub_getversion, {ATYPE_SYM}},
        {"getruntime", (method)zub_getruntime, {ATYPE_SYM}},
        {"getsystem", (method)zub_getsystem, {ATYPE_SYM}},
        {"getarch", (method)zub_getarch, {ATYPE_SYM}},
        {"sendattr", (method)zub_sendattr, {ATYPE_SYM, ATYPE_SYM}},
        {"system", (method)zub_system, {ATYPE_GIMME}},
        {"runtime", (method)zub_runtime, {ATYPE_GIMME}},
        {"sendtonamed", (method)zub_sendtonamed, {ATYPE_GIMME}},
        {"handleremotesend", (method)zub_handleremotesend, {ATYPE_GIMME}},
        {"openrefbar", (method)zub_openrefbar, {ATYPE_DEFSYM}},
        {"setrefgensourcepath",
         (method)on_mainthread<zub_setrefgenpath<object_refpage_setsourcepath>>,
         {ATYPE_DEFSYM}},
        {"setrefgendestinationpath",
         (method)on_mainthread<zub_setrefgenpath<object_refpage_setdestinationpath>>,
         {ATYPE_DEFSYM}},
        {"setrefgentestpath",
         (method)on_mainthread<zub_setrefgenpath<object_refpage_settestpath>>,
         {ATYPE_DEFSYM}},
        {"invalidaterefcache", (method)on_mainthread<zub_invalidaterefcache>, {}},
        {"getpattr_separator", (method)zub_getpattr_separator, {ATYPE_CANT}},
        {"dictionarytosignedtext", (method)zub_dictionarytosignedtext, {ATYPE_CANT}},
        {"signedtexttodictionary", (method)zub_signedtexttodictionary, {ATYPE_CANT}},
    };
    return rows;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
