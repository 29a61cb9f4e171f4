// The method of messages to the application that do nothing. The menus leave them out.
#pragma once

void ignore_command(void*);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
