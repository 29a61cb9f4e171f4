// What commands of the menus open.
#include "browser/tour.h"
#include "ui/dialogs/about.h"
#include "ui/editors/jed.h"
#include "view/magnifier.h"

extern "C" {
void zub_showtour(void*, symbol*) {
}
void sysabout_show(long) {
}
void* jed_new(void*, long) {
    return nullptr;
}
void* jed_open() {
    return nullptr;
}
void magnifier_toggle() {
}
}
