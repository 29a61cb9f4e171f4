#include "patcher/startupclasses.h"

extern "C" {
void qd_initclass() {
}
}
