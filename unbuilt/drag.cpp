#include "patcher/startupclasses.h"

extern "C" {
void draglist_initclass() {
}
}
