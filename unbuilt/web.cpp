// Web pages in boxes and windows.
#include "patcher/startupclasses.h"
#include "web/chromium/cweb.h"

extern "C" {
// Stays 0 even after the setter below, which drops its port.
long cweb_getremotedebuggingport() {
    return 0;
}
void cweb_setremotedebuggingport(long) {
}
// The buffer is not written, so only the result may be used.
long cweb_getproxyurlfromfile(char*, long) {
    return 0;
}
long zub_cef_shutdown(long) {
    return -1;
}
void cweb_initclass(const char*) {
}
void zubcefbrowser_initclass() {
}
}
