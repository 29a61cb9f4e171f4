// Boxes that show how tables and trees are used: "jdatatest", "fcb" and "jdatatreetest".
#pragma once

void fcb_initclass();
void jdatatreetest_initclass();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
