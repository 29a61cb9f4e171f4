// The "menubar" object, which changes the program's menus.
#include "objects/startupclasses.h"

extern "C" {
void menubar_initclass() {
}
}
