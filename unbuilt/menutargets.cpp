// What commands of the menus open.
#include "browser/lessons/tour.h"
#include "view/magnifier.h"

extern "C" {
void zub_showtour(void*, symbol*) {
}
void magnifier_toggle() {
}
}
