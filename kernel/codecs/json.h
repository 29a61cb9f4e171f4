// Start-up of the JSON classes. Making the first reader or writer does it, too.
#pragma once

#include "zub/json.h"

extern "C" {
void jsonreader_initclass();
void jsonwriter_initclass();
}
