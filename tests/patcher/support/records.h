// What tests see of a patcher: its boxes, its cords and its file.
#pragma once

#include "patcher/cords/jpatchline.h"
#include "tests/support/atoms.h"
#include "zub/dictionary.h"
#include "zub/jpatcher.h"

#include <string>

std::string boxes_of(const _jpatcher* p); // ids, from the bottom of the stack: "obj-1 obj-2"
std::string cords_of(const _jpatcher* p); // the oldest first: "obj-1:0-obj-2:0, ..."

// The JSON text of {"patcher": ...}, and the part of the record under a key, all in one line.
std::string saved(void* patcher);
std::string saved_box(_jbox* box, const char* key = nullptr);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
