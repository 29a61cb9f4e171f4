// Packages: folders that bring objects, patchers, media and translations.
#pragma once

#include "zub/base.h"

extern "C" {
void packages_startup();
void packages_settranslation(symbol* name, short path);
symbol* class_getproperty(zubclass* c, symbol* name); // of the bundle that brought the class
}
