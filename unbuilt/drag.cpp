// Lists from which things are dragged into patchers.
#include "patcher/startupclasses.h"

extern "C" {
void draglist_initclass() {
}
}
