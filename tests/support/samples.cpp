/*
 * Sums up samples as text that tests can compare: at most eight values spread over them, then
 * their level.
 */
#include "tests/support/samples.h"

#include <cmath>
#include <cstdio>

std::string sound_of(const std::vector<double>& samples) {
    char text[20];
    std::string all;
    const auto tell = [&](double value) {
        // Adding zero turns -0 into 0, so -0.00001 gives "0.0000" without a sign.
        snprintf(text, sizeof text, "%.4f ", std::round(value * 1e4) / 1e4 + 0.);
        all += text;
    };
    double squares = 0;
    for (size_t i = 0; i < samples.size(); ++i) {
        squares += samples[i] * samples[i];
        // 100 samples give steps of 13: 0, 13 and so on to 91.
        if (i % (samples.size() / 8 + 1) == 0)
            tell(samples[i]);
    }
    all += "level ";
    tell(std::sqrt(squares / (double)samples.size()));
    all.pop_back();
    return all;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
