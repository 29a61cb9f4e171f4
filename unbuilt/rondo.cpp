// The window of the host for devices.
#include "patcher/startupclasses.h"

extern "C" {
void rondowind_initclass() {
}
}
