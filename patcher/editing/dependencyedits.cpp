/*
 * Answers every call with the same error and reads no argument, so even null will do.
 */
#include "patcher/editing/dependencyedits.h"

long jpatchercontroller_adddependency(void*, symbol*, uint32_t) {
    return KERR_GENERIC;
}

long jpatchercontroller_removedependencyat(void*, long) {
    return KERR_GENERIC;
}

long jpatchercontroller_cleardependencies(void*) {
    return KERR_GENERIC;
}
