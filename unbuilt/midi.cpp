#include "objects/midi/standardinput.h"
#include "objects/midi/sysmidi.h"
#include "objects/startupclasses.h"
#include "patcher/startupclasses.h"

extern "C" {
void sysmidi_ui_initclass() {
}
void jmidifile_initclass() {
}
void bendin_initclass() {
}
void bendout_initclass() {
}
void ctlin_initclass() {
}
void ctlout_initclass() {
}
void midiformat_initclass() {
}
void midiin_initclass() {
}
void notein_initclass() {
}
void noteout_initclass() {
}
void midiout_initclass() {
}
void midiparse_initclass() {
}
void pgmin_initclass() {
}
void pgmout_initclass() {
}
void polyin_initclass() {
}
void polyout_initclass() {
}
void rtin_initclass() {
}
void sysexin_initclass() {
}
void touchin_initclass() {
}
void touchout_initclass() {
}
void midicommon_ui_initclasses() {
}
void stdin_sendinput(scheduler*, midiparse*, _midiportinfo*, const uint8_t*) {
}
void stdin_handlemapping(midiparse*, _midiportinfo*, const uint8_t*) {
}
void sysmidi_setup() {
}
}
