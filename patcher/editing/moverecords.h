#pragma once

struct _dictionary;

// All boxes and cords of a record, such as what was copied.
void move_records(_dictionary* d, double dx, double dy);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
