// Files of colours, and the menu of palettes.
#include "patcher/startupclasses.h"
#include "ui/colour/coloreditor.h"

extern "C" {
void palettepopup_initclass() {
}
void coloreditor_listcolorfiles(void*, void*) {
}
}
