// Collectives: patchers and all that they need in one file.
#include "packages/collective.h"

extern "C" {
void xpcoll_init() {
}
void xpcoll_reference(void*) {
}
void xpcoll_dereference(void*) {
}
long xpcoll_unfreezedevice(void*, void*, void*) {
    return -1;
}
long xpcoll_beginwrite(const char*, short, void**) {
    return -1;
}
void xpcoll_endwrite(void*) {
}
}
