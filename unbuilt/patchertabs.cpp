/*
 * Makes no tabs. Creation gives null, and a state that is set is dropped: after setting 1, reading
 * it back still gives 0.
 */
#include "patcher/patchertabs.h"

extern "C" {
void patchertabimpl_initclass() {
}
void* patchertabimpl_new(void*, long) {
    return nullptr;
}
void patchertabimpl_setshowontab(void*, long) {
}
long patchertabimpl_getshowontab(void*) {
    return 0;
}
void patchertabimpl_addtab(void*, void*) {
}
void patchertabimpl_updatename(void*) {
}
void jpatcher_set_showrootpatcherontab(void*, long) {
}
}
