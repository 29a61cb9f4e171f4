// Collectives: one file that holds patchers and all they need.
#pragma once

extern "C" {
void xpcoll_init();
void xpcoll_reference(void* collective);
void xpcoll_dereference(void* collective);
long xpcoll_unfreezedevice(void* collective, void* patcher, void* project);
// A new file. -1 when it can't be made; else the caller ends the writing and frees the collective.
long xpcoll_beginwrite(const char* name, short path, void** collective);
void xpcoll_endwrite(void* collective);
}
