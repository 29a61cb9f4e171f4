/*
 * Reports 0 colours, yet a lookup with any index resets the caller's colour and returns that same
 * pointer, which must not be null.
 */
#include "parameters/hostcolors.h"

extern "C" {
long rondo_default_color_count() {
    return 0;
}
_jrgba* rondo_default_color_rgba(_jrgba* color, long) {
    *color = {};
    return color;
}
}
