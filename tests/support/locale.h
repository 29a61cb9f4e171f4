// A user's language that writes 0.5 as 0,5. What we read and write must not change with it.
#pragma once

class DecimalComma {
public:
    DecimalComma(); // throws when the machine can't make such a locale
    ~DecimalComma();
    DecimalComma(const DecimalComma&) = delete;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
