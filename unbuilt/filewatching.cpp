/*
 * Watches no files: a new client is null, and starting, stopping or notifying ignores the pointer,
 * so that null can be passed on.
 */
#include "patcher/filewatching.h"

extern "C" {
void filewatchermanager_initclass() {
}
void filewatcherclient_initclass() {
}
void* filewatcherclient_new(void*, long, const char*) {
    return nullptr;
}
void filewatcherclient_start(void*) {
}
void filewatcherclient_stop(void*) {
}
void filewatcherclient_notifyothers(void*) {
}
}
