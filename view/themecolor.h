// Colours of the interface by name, with the one to use while no theme has it.
#pragma once

#include "zub/jcolor.h"

inline _jrgba theme_color(symbol* name, _jrgba standard) {
    jcolor_getcolor(name, &standard, nullptr);
    return standard;
}
