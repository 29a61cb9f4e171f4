#include "objects/midi/sysmidi.h"
#include "patcher/startupclasses.h"

extern "C" {
void sysmidi_ui_initclass() {
}
void jmidifile_initclass() {
}
void sysmidi_setup() {
}
}
