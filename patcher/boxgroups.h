// Groups of boxes that are selected and moved together. Main thread.
#pragma once

struct _dictionary;

extern "C" {
void jboxgroup_attach_patcherview(void* view);
void jboxgroup_appendtodictionary(void* patcher, _dictionary* d);
void jboxgroup_restorefromdictionary(void* patcher, _dictionary* d);
}
