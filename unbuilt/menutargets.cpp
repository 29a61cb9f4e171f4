// What commands of the menus open.
#include "browser/tour.h"
#include "ui/editors/jed.h"
#include "view/magnifier.h"

extern "C" {
void zub_showtour(void*, symbol*) {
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
