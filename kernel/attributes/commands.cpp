// Commands: messages that a class publishes by name, with enablers.

#include "kernel/object/class.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/hashtab.h"
#include "zub/symbol.h"

// The symbol is made at the first call and kept, so no gensym runs during static initialization.
static symbol* s_commandtab() {
    static symbol* name = gensym("commandtab");
    return name;
}

static symbol* s_enablertab() {
    static symbol* name = gensym("enablertab");
    return name;
}

static _hashtab* table_of(zubclass* c, symbol* kind) {
    _hashtab* table = class_extra_table(c, kind, 0);
    hashtab_readonly(table, 1);
    return table;
}

// With no class or no table nothing is looked up: the result is KERR_GENERIC and *function becomes
// null. Callers take a nonzero result as "not published".
static long find(void* x, symbol* kind, symbol* name, method* function) {
    void *table = nullptr, *found = nullptr;
    if (zubclass* c = object_class(x))
        table = class_extra_lookup(c, kind);
    long result = table ? hashtab_lookup((_hashtab*)table, name, &found) : (long)KERR_GENERIC;
    if (function)
        *function = (method)found;
    return result;
}

long class_addcommand(zubclass* c, method command, method enabler, method handler,
                      const char* name) {
    if (!c || !name)
        return KERR_INVALID_PTR;
    _hashtab* commands = table_of(c, s_commandtab());
    _hashtab* enablers = table_of(c, s_enablertab());
    if (!commands || !enablers)
        return KERR_OUT_OF_MEMORY;
    // A handler, when given, answers the ordinary message, while the command table still gets the
    // command itself. So the message and object_handlecommand can reach different functions.
    class_addmethod(c, handler ? handler : command, name, ATYPE_GIMMEBACK, 0);
    hashtab_storeflags(commands, gensym(name), (void*)command, KFLAG_DATA);
    // A command without an enabler leaves no entry here, so object_commandenabled answers 0 for
    // it.
    if (enabler)
        hashtab_storeflags(enablers, gensym(name), (void*)enabler, KFLAG_DATA);
    return KERR_NONE;
}

long object_getcommand(void* x, symbol* name, method* command) {
    return find(x, s_commandtab(), name, command);
}

long object_getenabler(void* x, symbol* name, method* enabler) {
    return find(x, s_enablertab(), name, enabler);
}

// 0 means either that there is no enabler or that the enabler itself said 0; object_getenabler
// tells the two apart.
long object_commandenabled(void* x, symbol* name) {
    method enabler;
    return object_getenabler(x, name, &enabler) ? 0 : (long)enabler(x, name);
}

// An unknown command also gives 0 and leaves *result untouched.
long object_handlecommand(void* x, symbol* name, long count, atom* atoms, atom* result) {
    method command;
    return object_getcommand(x, name, &command) ? 0 : (long)command(x, name, count, atoms, result);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
