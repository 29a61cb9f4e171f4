// Whoever has a text edited: answers as the test wants, and writes down what it hears.
#pragma once

#include "zub/base.h"

#include <string>

struct textowner {
    object ob;
    void* obex;
    char dirty;
    symbol* syntax; // null: it has no opinion
    char errorstatus[64];
    short okclose;     // its answer; -1: as it was
    long saves;        // takes the text itself
    symbol* takesover; // this command
    std::string* heard;
};

textowner* textowner_new();
std::string heard_by(textowner* x); // since the last call, one message a line

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
