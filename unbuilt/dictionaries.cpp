#include "kernel/containers/dictobj.h"

extern "C" {
void dictobj_initclass() {
}
_dictionary* dictobj_findregistered_retain(symbol*) {
    return nullptr;
}
long dictobj_release(_dictionary*) {
    return 0;
}
}
