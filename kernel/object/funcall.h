// The calls behind ob_funcall, for the dispatcher, which knows the types of the atoms already.
#pragma once

#include "zub/funcall.h"

// One function for every mixture of up to four atoms. The index has a one above as many bits as
// there are atoms, and in these bits which of them are floats.
using funcall_caller = void* (*)(method function, void* target, const atom* atoms);
extern const funcall_caller ob_funcall_callers[32];

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
