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
WEAK long path_frompathname(const char*, short*, char*) {
    return -1;
}
WEAK long path_topathname(short, const char*, char*) {
    return -1;
}
WEAK short path_getsupportpath() {
    return 0;
}
WEAK long path_nameconform(const char*, char*, long, long) {
    return -1;
}
WEAK long dropload(const char*, short) {
    return 0;
}
}
