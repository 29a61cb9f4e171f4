/*
 * Defines an initialiser that registers no class when it is called.
 */
#include "patcher/startupclasses.h"

extern "C" {
void dictionaryview_initclass() {
}
}
