// Switches that the object "zub" sets.
#pragma once

extern "C" {
extern char g_zub_nolbdisable; // held keys don't keep loadbangs back
}
