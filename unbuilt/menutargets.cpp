// What commands of the menus open.
#include "browser/lessons/tour.h"

extern "C" {
void zub_showtour(void*, symbol*) {
}
}
