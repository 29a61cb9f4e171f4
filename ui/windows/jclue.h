// The clue window, which explains what is under the mouse.
// The outputs stay as they are when there is no such item.
#pragma once

#include "zub/base.h"

extern "C" {
long jclue_getmessage(symbol* c, symbol* item, char** headline, char** text);
}
