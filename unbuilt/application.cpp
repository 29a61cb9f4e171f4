#include "app/menucommands.h"
#include "app/options.h"

extern "C" {
char g_zub_nolbdisable = 0;
void zub_refreshall() {
}
void zub_set_maxdeferredpaintrects(long) {
}
void zub_set_enablefontfallback(long) {
}
}
