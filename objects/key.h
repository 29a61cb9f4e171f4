#pragma once

// Whether a "key" in the patcher's document hears the keys that are pressed. Those of others hear
// them too, but leave them to the window in front. Main thread.
bool key_islistening(void* patcher);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
