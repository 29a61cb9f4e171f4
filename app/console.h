// The console, as long as it has no window: its lines go to the system log.
#pragma once

extern "C" void console_init();
