// What a patcher needs: lists of its files, and the window that settles which of two files of one
// name is meant. Main thread.
#pragma once

#include "zub/base.h"

extern "C" {
void* dependencylist_new(void* patcher); // filled; objects of the class "dependency"
void dependencylist_refresh(void* list);
long dependencylist_getsize(void* list);
void* dependencylist_getindex(void* list, long index); // or null
// Into a collective that is being written.
long dependencylist_buildcollective(void* list, void* collective, long flags);

void resolveconflicts_show(void* patcher);
}
