// Shared by the registry's sources: names on one side, clients and subscriptions on the other.
#pragma once

#include "kernel/attributes/registry.h"
#include "kernel/containers/wordlock.h"

#include <mutex>

// Recursive. Guards every table of the registry, the registration fields of extensions and the
// lists of servers. Nothing but trace lines calls other code while it is held.
inline recursive_wordlock g_registry_mutex;

struct RegistryLock : std::unique_lock<recursive_wordlock> {
    RegistryLock() : unique_lock(g_registry_mutex) {}
};

reg_object* registry_entry(symbol* name_space, symbol* name);

// Ends the registration; notifications under way keep the entry. The registry is locked.
void registry_discard(reg_object* entry);

// The name that a symbol given by a caller stands for: itself, or the name inside "obj:...". Null
// when it can't name anything in the name space.
symbol* registry_plainname(symbol* name_space, symbol* name);

void subscriptions_init();
// Attaches the clients that wait for the name, and tells them.
void serve_subscriptions(symbol* name_space, symbol* name, void* x);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
