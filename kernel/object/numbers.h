// How numbers of one kind become the other.
#pragma once

#include <cstdint>

// Toward zero. What has no long, NaN included, becomes the smallest one.
inline int64_t double_to_long(double value) {
    return value >= -0x1p63 && value < 0x1p63 ? (int64_t)value : INT64_MIN;
}
