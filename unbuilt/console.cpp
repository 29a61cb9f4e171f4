/*
 * Gives the console's functions empty bodies. Nothing is attached, shown or cleared, so the calls
 * have no effect in whatever order they come.
 */
#include "patcher/startupclasses.h"
#include "ui/console/reveal.h"
#include "ui/console/zubwindow.h"

extern "C" {
void zubwindow_attach(void*) {
}
void zubwindow_detach(void*) {
}
void zubwindow_showoutput(void*) {
}
void zubwindowcontroller_showstandalone() {
}
void zubwindow_shutdown() {
}
void zubwindow_initclass() {
}
// The array and the text aren't read.
void object_show(long, void**, const char*) {
}
void object_show_ifvisible(long, void**, const char*) {
}
void zubwindowcontroller_clearall() {
}
}
