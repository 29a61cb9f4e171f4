// Two objects through which scripts follow parameters by name, without holding on to any.
//
// "paramlistener" (patcher, long name) tells its clients "modified" when the value changes, and
// answers "getvalue" (count, atoms), "setvalue" and "setvalue_silent".
//
// "paraminfoprovider" (patcher) tells "modified" when parameters come or go. It answers "getnames"
// (count, atoms), "getinfo" (name, dictionary, box) and "getchanges" (what was added and removed
// since the last time). The caller frees atoms with sysmem_freeptr.
//
// Main thread.
#pragma once

extern "C" {
void parameter_jsutils_init();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
