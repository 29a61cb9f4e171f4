#include "objects/midi/sysmidi.h"

extern "C" {
void sysmidi_initclass() {
}
void sysmidi_ui_initclass() {
}
void sysmidi_createinstance() {
}
void sysmidi_initdrivers() {
}
void sysmidi_setup() {
}
}
