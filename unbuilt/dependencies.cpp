// The list of files that a patcher needs.
#include "packages/dependencies.h"

extern "C" {
long dependencylist_buildcollective(void*, void*, long) {
    return -1;
}
void resolveconflicts_show(void*) {
}
}
