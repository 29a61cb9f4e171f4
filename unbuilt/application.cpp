/*
 * Defines one global flag, which starts out as 0.
 */
#include "zub/loader.h"

extern "C" {
char g_zub_nolbdisable = 0;
}
