// The toolbars of a patcher's window by their names.
#pragma once

#include "zub/base.h"

extern "C" {
long jtoolbar_lookup_flags(symbol* id, long* flags); // 0 when there is none
}
