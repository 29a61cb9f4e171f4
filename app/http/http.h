// Classes for plug-ins that reach the network without the framework's help.
#pragma once

void ipcwrapper_initclass();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
