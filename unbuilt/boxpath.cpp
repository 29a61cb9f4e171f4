/*
 * Gives the same symbol for any box, without looking at the box.
 */
#include "patcher/boxes/boxpath.h"

#include "zub/symbol.h"

extern "C" {
symbol* jbox_get_boxpath(_jbox*) {
    return gensym("");
}
}
