#include "patcher/startupclasses.h"

extern "C" {
void rondowind_initclass() {
}
}
