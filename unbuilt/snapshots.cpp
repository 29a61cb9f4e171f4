#include "patcher/snapshots/snapshotlist.h"

extern "C" {
void jpatcher_init_snapshotlist(void*, _dictionary*) {
}
void jpatcher_free_snapshotlist(void*) {
}
long snapshotlist_initial_restore(void*) {
    return 0;
}
void snapshotlist_deleteallsnapshots(void*) {
}
void snapshotlist_devalidate_snapshot(void*) {
}
}
