#include "patcher/startupclasses.h"

extern "C" {
void obc_initclass() {
}
void jpluginwrapper_initclass() {
}
}
