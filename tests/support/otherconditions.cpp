// Under the sanitizers all tests run once more: there they meet other conditions, which must change
// nothing. What the environment says already stays as it is.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)

#include <cstdlib>

[[gnu::constructor]] static void set_conditions() {
    setenv("TZ", "NPT-5:45", 0);
    setenv("ZUB_TEST_ZOOM", "2", 0);      // of patchers in which tests move something
    setenv("ZUB_TEST_OTHERRATE", "1", 0); // see tests/audio/engine.h
}

#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
