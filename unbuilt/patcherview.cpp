#include "view/patcherview.h"

extern "C" {
long patcherview_showtab(void*) {
    return -1;
}
void patcherview_update_jpatcher_toolbars_unpinned_last_save_attr(void*) {
}
}
