#include "system/backgroundtask.h"
#include "system/multigraph.h"

extern "C" {
void backgroundtask_terminate() {
}
void multigraph_init() {
}
}
