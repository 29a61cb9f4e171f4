// What the menus ask of the application.
#pragma once

#include <cstdint>

extern "C" {
extern int8_t g_zub_nostatusitem; // custom menu bars leave out the console
void zub_relaunchzub();
void zub_refreshall(); // sends "refresh" to every window
// Records the messages that leave outlets. Overdrive is off meanwhile.
void trace_enable(long on);
void zub_cancelwelcome(); // does nothing: nobody is welcomed
}
