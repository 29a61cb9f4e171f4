// Collectives: one file that holds patchers and all they need.
#pragma once

extern "C" {
void xpcoll_init();
void xpcoll_reference(void* collective);
void xpcoll_dereference(void* collective);
long xpcoll_unfreezedevice(void* collective, void* patcher, void* project);
}
