// For tests that look at calendars.
#pragma once

// As runs_on_display, but the test begins at noon of 15 January 2026, in UTC and with the dates of
// no language.
bool runs_on_fixedday();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
