// How the values of a source, from 0 to 1, become values of the parameter.
#include "parameters/hub.h"
#include "parameters/mapping/parameter_map.h"
#include "parameters/parameters.h"

#include <algorithm>
#include <cmath>

static double within01(double x) {
    return x > 0 ? std::min(x, 1.) : 0; // 0 for what is no number
}

double parameter_map_default_mapping(const _parameter_mapinfo* m, double value) {
    double x = within01(value);
    if (m->steps > 0) // a single step: on or off
        x = m->steps == 1 ? x > 0 : std::round(x * (double)m->steps) / (double)m->steps;
    if (x != 0 && m->exponent != 1)
        x = within01(std::pow(x, m->exponent));
    return m->min + (m->max - m->min) * x;
}

// --- What the parameter has

namespace {
struct present {
    param_apiinfo info = {};
    double real = 0;

    bool read(const _parameter_mapinfo* m) {
        double normalised;
        return !parameter_api_getinfo(m->patcher, m->dstname, &info) && info.owner &&
               !object_parameter_value_set(info.owner, PARAMETER_READ, &normalised, &real, 0);
    }
    bool whole() const { return info.type != PARAMETER_TYPE_FLOAT; }

    // Whether the parameter has what this value would make of it, rounded and stepped. Owners may
    // keep less than all digits.
    bool comesfrom(const _parameter_mapinfo* m, double value) const {
        const auto* const p =
            (const param_object*)object_parameter_get_param_object(m->patcher, m->dstname);
        if (!p)
            return false;
        double given = parameter_map_default_mapping(m, value);
        given = param_object_linear2real(
            p, param_object_clip_and_step(p, param_object_real2linear(p, given)));
        if (whole())
            given = std::round(given);
        return std::fabs(given - real) <= 1e-6 * std::fabs(info.max - info.min) + 0x1p-23;
    }
};
} // namespace

// Where the source would have to stand for this value.
static double position_of(const _parameter_mapinfo* m, double real) {
    if (m->max == m->min)
        return 0;
    const double x = within01((real - m->min) / (m->max - m->min));
    return m->exponent == 1 ? x : within01(std::pow(x, 1 / m->exponent));
}

// --- Presses

static long toggle(const _parameter_mapinfo* m, double now, double* out) {
    *out = std::fabs(now - m->min) < std::fabs(now - m->max) ? m->max : m->min;
    return KERR_NONE;
}

static long cycle(const _parameter_mapinfo* m, double now, double* out) {
    const double way = m->max < m->min ? -1 : 1;
    const double next = now + way;
    *out = m->max == m->min ? now : (next - m->max) * way > 0 ? m->min : next;
    return KERR_NONE;
}

long parameter_map_default_trigger(const _parameter_mapinfo* m, double value, double* out) {
    const bool pressed = value > 0;
    if (m->trigger == TRIGGER_MOMENTARY) {
        *out = pressed ? m->max : m->min;
        return KERR_NONE;
    }
    present p;
    if (!pressed || !p.read(m))
        return KERR_GENERIC;
    switch (m->trigger) {
    case TRIGGER_CYCLE:
        return (p.whole() ? cycle : toggle)(m, p.real, out);
    case TRIGGER_RETRIGGER:
        *out = p.real;
        return KERR_NONE;
    case TRIGGER_TOGGLE:
        return toggle(m, p.real, out);
    default:
        return KERR_GENERIC;
    }
}

// --- Relative controllers: a value says how far the knob was turned

// Up to 6 to either side of the middle; 0 for everything else.
static long turned(int mode, long raw) {
    const long middle = mode == RELATIVE_TWOSCOMPLEMENT ? (raw < 64 ? 0 : 128)
                        : mode == RELATIVE_OFFSET64     ? 64
                        : mode == RELATIVE_OFFSET16     ? 16
                                                        : raw;
    constexpr long most = 6;
    const long steps = raw - middle;
    return std::abs(steps) <= most ? steps : 0;
}

long parameter_map_apply_relative(const _parameter_mapinfo* m, long raw, double* value) {
    if (!(m->flags & MAP_VALUE) || !m->relative)
        return 0;
    const long steps = turned(m->relative, raw);
    if (!steps)
        return KERR_GENERIC;
    present p;
    if (!p.read(m))
        return 0;
    const double range = std::fabs(m->max - m->min);
    if (range == 0) {
        *value = 0;
        return 0;
    }
    double way = std::max((std::abs(steps) - 1) * 4L, 1L);
    if (range <= 20)
        way *= range > 1 ? 0.1 : 0.01;
    const double up = steps > 0 ? 1 : -1;
    const double from = position_of(m, p.real);
    *value = from + up * way / range;
    // A knob that is turned always leads to another value, also where these are far apart.
    if (m->steps > 0)
        *value = from + up * std::max(way / range, 1. / (double)m->steps);
    else if (p.whole() &&
             std::round(parameter_map_default_mapping(m, *value)) == std::round(p.real))
        *value = position_of(m, p.real + (m->max > m->min ? up : -up));
    *value = within01(*value);
    return 0;
}

// --- Pickup: a controller that stands elsewhere leaves the parameter alone until it meets it, or
// leads it there gradually

static double scaled(double value, double last, double place) {
    constexpr double nudge = 0.002;
    if (value > last && place > value)
        return place + nudge;
    if (value < last && place < value)
        return place - nudge;
    const double weight = value == last ? 0.9 : (std::fabs(value - place) * 0.1 + 0.9) * 0.9;
    return (1 - weight) * value + weight * place;
}

long parameter_map_apply_pickup(const _parameter_mapinfo* m, double* value) {
    if (m->pickup != PICKUP_ON && m->pickup != PICKUP_SCALE)
        return 0;
    present p;
    if (!p.read(m))
        return KERR_GENERIC;
    const double place = position_of(m, p.real);
    const bool known = !std::isnan(m->last);
    const double last = known ? m->last : *value;
    if ((known && p.comesfrom(m, last)) || p.comesfrom(m, *value) ||
        (last < place) != (*value < place))
        return 0;
    if (m->pickup == PICKUP_ON || !known) // the first value only tells where the source stands
        return KERR_GENERIC;
    *value = within01(scaled(*value, last, place));
    return 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
