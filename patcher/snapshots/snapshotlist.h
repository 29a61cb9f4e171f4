// The snapshots of an object: its states that are kept under names. Main thread.
#pragma once

struct _dictionary;

extern "C" {
void jpatcher_init_snapshotlist(void* patcher, _dictionary* d); // d may be null
void jpatcher_free_snapshotlist(void* patcher);
long snapshotlist_initial_restore(void* list); // once after loading; not 0 when it restored
void snapshotlist_deleteallsnapshots(void* list);
void snapshotlist_devalidate_snapshot(void* list);
}
