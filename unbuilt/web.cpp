#include "web/cweb.h"

extern "C" {
long cweb_getremotedebuggingport() {
    return 0;
}
void cweb_setremotedebuggingport(long) {
}
long cweb_getproxyurlfromfile(char*, long) {
    return 0;
}
long zub_cef_shutdown(long) {
    return -1;
}
}
