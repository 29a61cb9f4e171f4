// Long tasks on threads of their own, and graphs of what depends on what.
#include "system/backgroundtask.h"
#include "system/multigraph.h"

extern "C" {
void backgroundtask_terminate() {
}
void multigraph_init() {
}
}
