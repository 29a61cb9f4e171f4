/*
 * Empty initialisers, and a constructor that gives null whatever its arguments.
 */
#include "objects/sequencer.h"

#include "objects/startupclasses.h"

extern "C" {
void follow_initclass() {
}
void midiseq_initclass() {
}
void* midiseq_new(symbol*, long, atom*) {
    return nullptr;
}
}
