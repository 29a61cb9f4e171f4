// The list of files that a patcher needs is its own: edits of it through the controller change
// nothing, leave no step of undo, and answer -1.
#pragma once

#include "zub/base.h"

extern "C" {
long jpatchercontroller_adddependency(void* controller, symbol* name, uint32_t type);
long jpatchercontroller_removedependencyat(void* controller, long index);
long jpatchercontroller_cleardependencies(void* controller);
}
