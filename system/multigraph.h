// Work in the order of what depends on what.
#pragma once

extern "C" {
void multigraph_init();
}
