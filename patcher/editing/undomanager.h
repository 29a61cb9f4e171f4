// Messages that are recorded and sent again.
#pragma once

#include "zub/base.h"

extern "C" {
void* invocation_new(void* receiver, symbol* message, long count, atom* atoms);
}
