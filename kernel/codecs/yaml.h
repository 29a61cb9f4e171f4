#pragma once

#include "zub/yaml.h"

extern "C" void dictionary_yaml_init(); // main thread

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
