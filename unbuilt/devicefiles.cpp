// Loading device files.
#include "zub/loader.h"

extern "C" {
void* loader_loadkdev(const char*, short) {
    return nullptr;
}
}
