#include "app/pending.h"

#define WEAK __attribute__((weak))

extern "C" {
WEAK void jmenu_startup() {
}
WEAK void fontpanel_refresh() {
}
WEAK void jwind_notifyprocessactive(long) {
}
WEAK void zub_cef_shutdown(long) {
}
WEAK long dropload(const char*, short) {
    return 0;
}
}
