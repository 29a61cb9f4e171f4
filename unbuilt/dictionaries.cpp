#include "kernel/containers/dictobj.h"
#include "patcher/startupclasses.h"

extern "C" {
void dictobj_initclass() {
}
_dictionary* dictobj_findregistered_retain(symbol*) {
    return nullptr;
}
long dictobj_release(_dictionary*) {
    return 0;
}
_dictionary* dictobj_register(_dictionary*, symbol**) {
    return nullptr;
}
long dictobj_unregister(_dictionary*) {
    return 0;
}
void dictionaryview_initclass() {
}
}
