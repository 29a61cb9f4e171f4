#include "patcher/boxgroups.h"

extern "C" {
void jboxgroup_attach_patcherview(void*) {
}
void jboxgroup_appendtodictionary(void*, _dictionary*) {
}
void jboxgroup_restorefromdictionary(void*, _dictionary*) {
}
}
