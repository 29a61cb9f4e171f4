// Which documents are being opened right now, by each other's loadbangs: one of them that is asked
// for again is open already, or there would be windows without end. Main thread.
#pragma once

#include "zub/base.h"

#include <string>

bool is_loading(const char* name, short path); // this patcher file; of any folder when that is 0

class Opening {
public:
    Opening(const char* name, short path); // this file, too
    explicit Opening(symbol* files);       // those that had put off what is done now
    ~Opening();
    Opening(const Opening&) = delete;

    static bool has(const char* name, short path);
    static symbol* files(); // for what is put off; never null

private:
    const std::string before;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
