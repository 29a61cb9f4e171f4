#include "objects/startupclasses.h"

extern "C" {
void menubar_initclass() {
}
}
