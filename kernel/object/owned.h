// Objects that are freed with whoever holds them.
#pragma once

#include "zub/object.h"

#include <memory>

struct FreeObject {
    void operator()(void* x) const { object_free(x); }
};

template <class T> using Owned = std::unique_ptr<T, FreeObject>;

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
