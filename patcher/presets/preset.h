// The preset box, which keeps the states of other objects.
#pragma once

extern "C" void* vpreset_new(long number); // as old files make it
