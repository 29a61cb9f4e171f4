/*
 * Answers 0 to both questions for any pointer, null included.
 */
#include "patcher/plugdevice.h"

extern "C" {
long jpatcher_is_in_rondo(void*) {
    return 0;
}
long jpatcher_is_in_zubtilde(void*) {
    return 0;
}
}
