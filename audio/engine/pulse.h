// Does for the audio thread what that may not, on a thread of its own while there is sound. It
// sleeps until it is woken up, but looks for devices that stand still.
#pragma once

// Main thread.
void pulse_start();
void pulse_stop();
void pulse_end(); // waits until no thread is left

// Any thread, the audio thread too: something was left to look at.
void pulse_wake();

// Objects that have something to tell look here whether it is time. Their function runs on the
// pulse's thread, or on the main thread after "render", and may only set clocks. Removing waits for
// a call that is running.
void pulse_add(void* x, void (*look)(void* x));
void pulse_remove(void* x);
void pulse_look(); // calls them

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
