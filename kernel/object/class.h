// What the kernel alone uses of classes, and the names and entries that the object system makes
// when it starts.
#pragma once

#include "kernel/object/header.h"
#include "zub/class.h"
#include "zub/hashtab.h"

#include <cstdarg>

extern "C" {
// From name space to the table of its classes. Null until obex_init.
extern _hashtab* _class_namespace;

extern bool g_obex_started; // objects can be made

extern symbol* ps_hash_S;
extern symbol* ps_object_clone;
extern symbol* ps_stdargs;
extern symbol* ps_fresh_hash_B;
extern symbol* ps_willfree;

// Entries that answer for every class.
extern messlist g_mess_nonmethod;       // method_false
extern messlist g_mess_attr_getdump;    // a message that reads an attribute
extern messlist g_mess_attr_setvalueof; // a message that writes one

// Enters the class in a name space as it is. KERR_DUPLICATE when the name is taken.
long class_doregister(symbol* name_space, zubclass* c);

// As class_findbyname_casefree, for boxes of files, which say what class they have: a patcher of
// that name is never in the way, as it may be for names that people type.
zubclass* class_findofbox(symbol* name_space, symbol* name);

// The table under a key of the class's extra data, made when it is missing.
_hashtab* class_extra_table(zubclass* c, symbol* key, long slots);

// The "sendbox" method of boxes: passes the message in its arguments on to the object's box.
long object_sendbox(void* x, symbol* selector, long count, atom* atoms);
}

// Reads argument types into an entry, up to the 0 that ends them or as many as fit. Returns how
// many.
int read_types(messlist& entry, va_list& types);
void check_types(const messlist& entry); // in tests: a list without its 0 goes on with anything

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
