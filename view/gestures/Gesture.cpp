// The part of all gestures: the kernel knows that the user is at work.
#include "view/gestures/Gesture.h"

#include "zub/eventcontext.h"

Gesture::Gesture(PatcherComponent& patcherComponent) : canvas(&patcherComponent) {
    usergesture_begin(USERGESTURE_MOUSE);
}

Gesture::~Gesture() {
    usergesture_end();
}
