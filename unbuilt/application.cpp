#include "app/menucommands.h"
#include "app/options.h"

extern "C" {
char g_zub_nolbdisable = 0;
void zub_refreshall() {
}
}
