/*
 * Returns -1 for any symbol and writes neither colour, so callers need their own fallback.
 */
#include "view/themecolor.h"

extern "C" {
long jcolor_getcolor(symbol*, _jrgba*, _jrgba*) {
    return -1;
}
}
