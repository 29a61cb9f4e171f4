// The class by which plug-ins exchange messages with another program on this machine.
#pragma once

void ipcwrapper_initclass();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
