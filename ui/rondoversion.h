// The version of the host application, which says it when it shows a device.
#pragma once

extern "C" {
long rondo_major_version(long* major); // 0, or -1 outside the host
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
