// The browser window, where documentation, packages and files are shown.
#pragma once

extern "C" {
void zub_showbrowserwindow(const char* location); // "" for its start page
void zub_showpackagebrowser(const char* package); // null or "" for all of them
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
