#include "packages/project.h"

extern "C" {
void project_init() {
}
void project_shutdown() {
}
void* event_getproject(void**) {
    return nullptr;
}
void project_getdefaultpotentialpath(char*, long) {
}
void project_setdefaultpotentialpath(char*, long) {
}
}
