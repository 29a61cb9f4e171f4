// Guided tours.
#pragma once

#include "zub/base.h"

extern "C" void zub_showtour(void* zub, symbol* name);
