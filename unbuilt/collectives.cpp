// A frozen device's way into the folder of its project.
#include "packages/collective.h"

extern "C" {
long xpcoll_unfreezedevice(xpcoll*, void*, void*) {
    return -1;
}
}
