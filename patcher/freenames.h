// What is remembered of scripting names: the search for a free one goes on where it stopped the last
// time, and scripts needn't look up again which box has a name.
#pragma once

#include <cstdint>

// A name may be free again, or another box's, or a patcher is gone.
void jpatcher_namesfreed();
uint64_t jpatcher_countnamesfreed(); // how often that was so: while it stays, boxes keep their names
