/*
 * Defines neutral functions as weak symbols, so the linker takes an ordinary definition of the
 * same name where there is one. Otherwise keys read as up and lookups return null.
 */
#include "objects/pending.h"

#include "zub/keys.h"

#define WEAK __attribute__((weak))

extern "C" {
WEAK char g_zub_nolbdisable = 0;
WEAK long CmdKeyDown() {
    return 0;
}
WEAK long ShiftKeyDown() {
    return 0;
}
WEAK void* popup_new() {
    return nullptr;
}
WEAK void popup_show(void*, void*, const char*) {
}
WEAK void popup_free(void*) {
}
WEAK void zubwindowcontroller_showstandalone() {
}
WEAK void zubwindow_showoutput(void*) {
}
WEAK _dictionary* dictobj_findregistered_retain(symbol*) {
    return nullptr;
}
WEAK long dictobj_release(_dictionary*) {
    return 0;
}
}
