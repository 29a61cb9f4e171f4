// Packages: folders that bring objects, patchers, media and translations.
#pragma once

#include "zub/base.h"

extern "C" {
void packages_startup();
void packages_settranslation(symbol* name, short path);
// A new list of identifiers: the folders of that name in the packages ("." for the packages
// themselves). First comes `extra` when it identifies a folder, which a negative number does; for 1
// it is the program's own.
struct _linklist* packages_createsubpathlist(const char* name, long extra);
symbol* class_getproperty(zubclass* c, symbol* name); // of the bundle that brought the class
}
