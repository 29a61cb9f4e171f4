#include "patcher/startupclasses.h"

extern "C" {
void jsoundfile_initclass() {
}
}
