// The windows that show the parameters and the banks of a hub. Each belongs to its hub, which frees
// it, and answers "getpatcherview".
#pragma once

#include "parameters/hub.h"

extern "C" {
void param_hub_window_init();
void* param_hub_window_new(param_hub* hub); // null when it can't be made
void param_banks_window_initclass();
void* param_banks_window_new(param_hub* hub);
}
