/*
 * Has no workspace to give: the global one is null, clients are not remembered, and the notices
 * about quitting reach nobody.
 */
#include "packages/workspace.h"

extern "C" {
void* zubworkspace_getglobal() {
    return nullptr;
}
long zubworkspace_inside_restore(void*) {
    return 0;
}
long zubworkspace_addclient(void*, void*) {
    return 0;
}
void zubworkspace_removeclient(void*, void*) {
}
// The dictionary pointer is not written, so a caller must test for -1 first.
long zubworkspace_getdata(void*, symbol*, _dictionary**) {
    return -1;
}
void zubworkspace_removedata(void*, symbol*) {
}
void zubworkspace_notifymightquit(void*) {
}
void zubworkspace_notifywillquit(void*) {
}
void zubworkspace_notifyquitcancelled(void*) {
}
}
