#include "ui/pending.h"

#define WEAK __attribute__((weak))

extern "C" {
WEAK void sysmenu_update() {
}
WEAK void jmenu_cleartargetwind(void*) {
}
WEAK void interface_menubar_process(long) {
}
}
