// Objects that play what was recorded, at their own pace.
#pragma once

#include "zub/base.h"

extern "C" {
void* midiseq_new(symbol* name, long count, atom* atoms);
}
