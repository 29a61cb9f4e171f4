// Patcher files as people and later versions may write them: boxes of every class that there is and
// of some that there aren't, patchers in patchers, entries that nobody knows, odd numbers and
// texts.
#pragma once

#include <nlohmann/json.hpp>

#include <cstdint>
#include <random>
#include <string>
#include <vector>

using json_value = nlohmann::ordered_json;

class PatcherGenerator {
public:
    explicit PatcherGenerator(uint32_t seed);

    // A patcher without cords. Everything in it belongs into the next file, too.
    json_value patcher(int depth = 0);

    // Cords between ports that its boxes really have: `saved` is what came of it.
    void add_cords(json_value& patcher, const json_value& saved);

private:
    json_value box(int depth);
    json_value object_box(int depth);
    json_value missing_box();
    json_value known_box();
    json_value cord(const json_value& boxes);
    void add_unknown(json_value& record);
    void add_looks(json_value& box);
    void add_ports(json_value& box);
    json_value value(int depth);
    json_value number();
    std::string text();
    std::string words(); // of which an object box reads the same atoms again

    bool once_in(unsigned n) { return random() % n == 0; }
    template <class List> auto& any_of(List& list) { return list[random() % std::size(list)]; }

    std::mt19937 random;
    std::vector<std::string> boxclasses, objectclasses;
    int names = 0;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
