#include "packages/dependencies.h"

extern "C" {
long dependencylist_buildcollective(void*, void*, long) {
    return -1;
}
void resolveconflicts_show(void*) {
}
}
