// The menu of a toolbar that chooses where an export patcher goes.
#pragma once

extern "C" void krevtargetmenu_initclass();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
