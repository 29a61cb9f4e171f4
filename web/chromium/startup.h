// How the engine is found, started and ended. What the rest of the program asks of it stands in
// web/cweb.h.
//
// Main thread.
#pragma once

#include "web/chromium/cweb.h"

extern "C" {
bool zub_cef_isavailable(); // looks for its program, once
// Gets it ready: its process starts with the first page. 0, or -1 when it isn't available.
long zub_cef_startup();
void zubcefbrowser_initclass();
}
