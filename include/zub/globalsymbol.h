// Objects that find each other by a name which the user gives. There is one holder for each name
// and class; whoever refers to it is notified when an object is bound, unbound or changes.
//
// Notifications go out inside the holders' lock: a client's "notify" must not wait for another
// thread that binds or refers.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

void globalsymbol_initclass(void);

// Returns the object that is bound to the name now, or null.
void* globalsymbol_reference(void* client, const char* name, const char* classname);
void globalsymbol_dereference(void* client, const char* name, const char* classname);
long globalsymbol_bind(void* x, const char* name);
void globalsymbol_unbind(void* x, const char* name);
void globalsymbol_notify(void* x, const char* name, symbol* message, void* data);
symbol* globalsymbol_getname(void* holder);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
