/*
 * Knows no fonts: a name is null, a number is -1, and a size is only converted, 12 to 12.0.
 */
#include "kernel/codecs/fontinfo.h"

extern "C" {
void fontinfo_init() {
}
symbol* fontinfo_getname(long) {
    return nullptr;
}
long fontinfo_getnumber(symbol*) {
    return -1;
}
double fontinfo_getsize(long size) {
    return double(size);
}
}
