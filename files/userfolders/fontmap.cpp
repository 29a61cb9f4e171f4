#include "files/userfolders/fontmap.h"

#include "kernel/checks.h"

#include <algorithm>
#include <vector>

namespace {
struct mapping {
    symbol *font, *substitute;
};
} // namespace

static std::vector<mapping> s_map;

static auto find(symbol* font) {
    return std::find_if(s_map.begin(), s_map.end(),
                        [font](const mapping& each) { return each.font == font; });
}

static void add(symbol* font, symbol* substitute) {
    if (const auto known = find(font); known != s_map.end())
        known->substitute = substitute;
    else
        s_map.push_back({font, substitute});
}

void fontmap_init() {
    main_thread_only();
    s_map.clear();
}

void fontmap_add(void*, symbol* font, symbol* substitute) {
    main_thread_only();
    add(font, substitute);
}

void fontmap_addgeneric(void*, symbol* font, symbol* substitute) {
    main_thread_only();
    add(font, substitute);
}

void fontmap_addsave(void*, symbol*, symbol*) {
}

void fontmap_addsavegeneric(void*, symbol*, symbol*) {
}

symbol* fontmap_getmapping(symbol* font, long* mapped) {
    main_thread_only();
    const auto known = find(font);
    *mapped = known != s_map.end();
    return *mapped ? known->substitute : font;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
