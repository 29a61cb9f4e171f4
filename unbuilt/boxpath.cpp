#include "patcher/boxes/boxpath.h"

#include "zub/symbol.h"

extern "C" {
symbol* jbox_get_boxpath(_jbox*) {
    return gensym("");
}
void jbox_append_boxview_attributes(_jbox*, _dictionary*) {
}
}
