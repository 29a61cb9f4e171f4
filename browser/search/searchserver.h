// What the search sidebar asks.
#pragma once

extern "C" {
void unibrowser_communicator_shutdown();
}
