// Calls what has to happen each millisecond while there is sound, on a thread of its own.
#pragma once

// Main thread.
void pulse_start();
void pulse_stop();
void pulse_end(); // no thread is left

// Objects that have something to tell look here whether it is time. Their function runs on the
// pulse's thread, or on the main thread after "render", and may only set clocks. Removing waits for
// a call that is running.
void pulse_add(void* x, void (*look)(void* x));
void pulse_remove(void* x);
void pulse_look(); // calls them
