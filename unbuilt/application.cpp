#include "app/menucommands.h"
#include "zub/loader.h"

extern "C" {
char g_zub_nolbdisable = 0;
void zub_set_maxdeferredpaintrects(long) {
}
void zub_set_enablefontfallback(long) {
}
}
