#include "patcher/startupclasses.h"

extern "C" {
void jdrag_initclass() {
}
void draglist_initclass() {
}
}
