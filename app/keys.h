// The global event notifier, and hooks for debuggers.
#pragma once

#include "zub/keys.h"

extern "C" {
long global_eventnotifier_init(); // 1 when it stands
}
