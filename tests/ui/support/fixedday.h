// For tests that look at calendars.
#pragma once

// As runs_on_display, but the test begins at noon of 15 January 2026, in UTC and with the dates of
// no language. Or at another second since 1970.
bool runs_on_fixedday(long start = 1768478400);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
