// The list of files that a patcher needs.
#include "packages/dependencies.h"

extern "C" {
void resolveconflicts_show(void*) {
}
}
