// Regular expressions as a service for all objects.
//
//     void* expression = object_new("nobox"_sym, "zubpcre"_sym, "([0-9]+) *(Hz|kHz)");
//     _atomarray* matches;
//     if (!object_method(expression, "execute"_sym, "440 Hz", &matches))
//         object_free(matches);
//     object_free(expression);
//
// The array has the text of each match and, when groups took part, an array of their texts behind
// it: here "440 Hz", then 440 and "Hz". What reads as a number is one.
//
// An optional second text makes replacements: "%1" stands for the first group, "%%" for "%". Then
// "execute" takes the address of a _string for the text in which every match is replaced.
//
// "execute" answers 0, or a negative number when nothing matches or a search takes too long; both
// places are null then. Any thread, but each object on one at a time.
#pragma once

extern "C" {
void zubpcre_init();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
