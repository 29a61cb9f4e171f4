// What the interface asks of windows that are still to come, with neutral answers. Whoever builds one
// deletes its row here and in pending.cpp.
#pragma once

extern "C" {
// The clue window. Kinds: 0 the program's own text, 1 a user's, -1 as the last one.
void jclue_writetext(long kind, const char* headline, const char* text);
void jclue_clear();
}
