// For functions that plug-ins call with null where something should be: nothing may end the
// program.
//
//     struct Ordinary { // what the other arguments are
//         template <class T> T value();
//         template <class Result> void take(Result result);
//     } ordinary;
//     without_object(time_stop, ordinary);
#pragma once

#include <cstddef>
#include <type_traits>
#include <utility>

template <class Ordinary, class Result, class... Args>
void call_without(size_t missing, Result (*function)(Args...), Ordinary& ordinary) {
    [&]<size_t... I>(std::index_sequence<I...>) {
        const auto call = [&] {
            return function((I == missing ? Args{} : ordinary.template value<Args>())...);
        };
        if constexpr (std::is_void_v<Result>)
            call();
        else
            ordinary.take(call());
    }
    (std::index_sequence_for<Args...>());
}

// Null as its first argument.
template <class Ordinary, class Result, class... Args>
void without_object(Result (*function)(Args...), Ordinary& ordinary) {
    call_without(0, function, ordinary);
}

// Once for each pointer that it takes, with null there.
template <class Ordinary, class Result, class... Args>
void without_each(Result (*function)(Args...), Ordinary& ordinary) {
    constexpr bool pointers[] = {std::is_pointer_v<Args>...};
    for (size_t i = 0; i < sizeof...(Args); ++i)
        if (pointers[i])
            call_without(i, function, ordinary);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
