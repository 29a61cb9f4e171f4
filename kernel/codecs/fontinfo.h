// The numbers by which old files name fonts.
#pragma once

#include "zub/base.h"

extern "C" {
void fontinfo_init();
symbol* fontinfo_getname(long number);
long fontinfo_getnumber(symbol* name); // -1: it has none
double fontinfo_getsize(long size);
}
