// Tracing: outlets record their messages for the debugger and for watchpoints.
#pragma once

extern "C" {
void trace_enable(long on); // overdrive is off meanwhile
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
