// Projects: folders of patchers and other files that belong together.
#pragma once

extern "C" {
void project_init();
void project_shutdown();
void* project_open_patcher(void* project, const char* name, long show); // or null
void* event_getproject(void** patcher); // of the current work; patcher may be null
void project_getdefaultpotentialpath(char* pathname, long devices);
void project_setdefaultpotentialpath(char* pathname, long devices);
}
