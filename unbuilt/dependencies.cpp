#include "patcher/startupclasses.h"

extern "C" {
void dependencylist_initclass() {
}
void dependency_initclass() {
}
}
