// The classes of the JSON reader and writer. Main thread, once, after the object system.
#pragma once

#include "zub/json.h"

extern "C" {
void jsonreader_initclass();
void jsonwriter_initclass();
}
