// The categories in which the browser shows objects.
#pragma once

#include "zub/base.h"

extern "C" {
void objdata_addobjecttocategory(symbol* name, symbol* category);
void objdata_setcategorybadge(symbol* category, symbol* badge);
}
