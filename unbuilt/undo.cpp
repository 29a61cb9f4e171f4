/*
 * Answers -1 to saving an attribute and ignores new defaults.
 */
#include "zub/jpatchercontroller.h"

extern "C" {
long jpatchercontroller_saveattr(void*, long, long, const atom*, symbol*) {
    return -1;
}
void jpatchercontroller_setdefaults(void*, long, atom*, long) {
}
}
