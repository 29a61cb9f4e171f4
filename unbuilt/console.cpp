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
}
