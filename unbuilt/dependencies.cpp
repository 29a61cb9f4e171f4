// The list of files that a patcher needs.
#include "packages/dependencies.h"

#include "patcher/startupclasses.h"

extern "C" {
void dependencylist_initclass() {
}
void dependency_initclass() {
}
void* dependencylist_new(void*) {
    return nullptr;
}
void dependencylist_refresh(void*) {
}
long dependencylist_getsize(void*) {
    return 0;
}
void* dependencylist_getindex(void*, long) {
    return nullptr;
}
long dependencylist_buildcollective(void*, void*, long) {
    return -1;
}
void resolveconflicts_show(void*) {
}
}
