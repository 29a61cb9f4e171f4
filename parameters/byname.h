// The box "param.api", which sends what is known about a parameter. Its functions stand in
// parameters.h.
#pragma once

extern "C" {
void parameter_api_init();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
