// The editing controller, which every patcher has: what users and scripts change goes through it.
// Main thread.
#pragma once

#include "zub/base.h"

struct _dictionary;

#ifdef __cplusplus
extern "C" {
#endif

long jpatchercontroller_topserialnumber(void* controller); // of the last edit
void jpatchercontroller_undo_or_redo_to_position(void* controller, double position);
void jpatchercontroller_restoreundofromdictionary(void* controller, struct _dictionary* undo);
void jpatchercontroller_notifyloadfinished(void* controller);
void jpatchercontroller_setdefaults(void* controller, long count, atom* boxes, long keepstyle);

#ifdef __cplusplus
}
#endif
