// Projects: folders whose files belong together.
#include "packages/project.h"
#include "patcher/startupclasses.h"

extern "C" {
void project_init() {
}
void project_shutdown() {
}
// Opens nothing and gives null for any name.
void* project_open_patcher(void*, const char*, long) {
    return nullptr;
}
// Null, and the pointer passed in isn't written either.
void* event_getproject(void**) {
    return nullptr;
}
// The buffer isn't even terminated, so a caller must put a string there before reading it.
void project_getdefaultpotentialpath(char*, long) {
}
void project_setdefaultpotentialpath(char*, long) {
}
void projectview_initclass() {
}
void projectsave_initclass() {
}
}
