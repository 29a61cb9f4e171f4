#include "system/remotepaths.h"

extern "C" {
void remotezubpathsync_initclass() {
}
}
