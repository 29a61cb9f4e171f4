/*
 * Animates no cords: progress is a constant 1, even before any start, and a wiggle returns 0.
 */
#include "patcher/cords/cordanimation.h"

extern "C" {
long jpatchline_wiggle(_jpatchline*, double) {
    return 0;
}
void jpatchline_cancelanimations(_jpatchline*) {
}
void jpatchlineanimator_start(double) {
}
double jpatchlineanimator_progress() {
    return 1;
}
}
