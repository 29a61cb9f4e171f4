// The clue window, which explains what is under the mouse.
#pragma once

#include "zub/base.h"

extern "C" {
// The outputs stay as they are when there is no such item.
long jclue_getmessage(symbol* c, symbol* item, char** headline, char** text);
// Kinds: 0 the program's own text, 1 a user's, -1 as the last one.
void jclue_writetext(long kind, const char* headline, const char* text);
// A stored clue, by its class and item. Nothing changes when there is none.
void jclue_writemessage(const char* classname, const char* itemname);
void jclue_clear();
void jclue_show();
}
