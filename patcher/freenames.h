// The search for a free scripting name goes on where it stopped the last time.
#pragma once

// A name may be free again, or a patcher is gone.
void jpatcher_namesfreed();
