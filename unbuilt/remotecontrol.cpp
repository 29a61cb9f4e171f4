// Other processes that drive this one.
#include "patcher/startupclasses.h"
#include "system/remotepaths.h"

extern "C" {
void remotezubpathsync_initclass() {
}
void jipcwrapper_initclass() {
}
}
