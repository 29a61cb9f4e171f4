// Devices: patchers that a host application runs. Their files are read in "zub/devicefile.h".
#pragma once

#include "zub/base.h"

extern "C" {
// Opens a device file as a document. Null after a line in the console.
void* device_open(const char* name, short path);
}
