// What commands of the menus open.
#include "view/magnifier.h"

extern "C" {
void magnifier_toggle() {
}
}
