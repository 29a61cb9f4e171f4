// Packages: folders of patchers, objects and texts that are installed together.
#include "packages/packages.h"

extern "C" {
void packages_startup() {
}
void packages_settranslation(symbol*, short) {
}
symbol* class_getproperty(zubclass*, symbol*) {
    return nullptr;
}
}
