#include "patcher/startupclasses.h"
#include "ui/colour/coloreditor.h"

extern "C" {
void palettepopup_initclass() {
}
void coloreditor_listcolorfiles(void*, void*) {
}
}
