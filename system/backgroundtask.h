// The number of the event contexts in which background tasks run.
#pragma once

#include "zub/backgroundtask.h"

constexpr int EVENTCONTEXT_BACKGROUND = 14; // the context's object is the request's

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
