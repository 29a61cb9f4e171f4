#include "view/patcherview.h"

extern "C" {
void patcherview_update_jpatcher_toolbars_unpinned_last_save_attr(void*) {
}
}
