/*
 * Gives empty or neutral bodies to functions that the application calls in other subsystems, so
 * that it links before these exist. Each body is weak: an ordinary definition elsewhere in the
 * program takes its place at link time.
 */
#include "app/pending.h"

#include "zub/symbol.h"

#define WEAK __attribute__((weak))

extern "C" {
WEAK void fontpanel_refresh() {
}
WEAK void zub_cef_shutdown(long) {
}

WEAK void zubworkspace_notifymightquit(void*) {
}
WEAK void zubworkspace_notifywillquit(void*) {
}
WEAK void zubworkspace_notifyquitcancelled(void*) {
}
WEAK void packages_settranslation(symbol*, short) {
}
WEAK void zubdb_setdroponquit(long) {
}
WEAK long cweb_getremotedebuggingport() {
    return 0;
}
WEAK void cweb_setremotedebuggingport(long) {
}
// Leaves the buffer as it is, so callers fill it with a valid string before they call.
WEAK long cweb_getproxyurlfromfile(char*, long) {
    return 0;
}
WEAK void project_getdefaultpotentialpath(char*, long) {
}
WEAK void project_setdefaultpotentialpath(char*, long) {
}
WEAK symbol* templates_getdefaultname(symbol*) {
    return gensym("");
}
WEAK void templates_setdefaultname(symbol*, symbol*) {
}
WEAK void templates_getfilenames(long* count, symbol*** names) {
    *count = 0;
    *names = nullptr;
}

#define X(step)                                                                                    \
    WEAK void step() {                                                                             \
    }
PENDING_STEPS(X)
#undef X
}
