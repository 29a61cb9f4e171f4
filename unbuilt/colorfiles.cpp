// Files of colours, and the menu of palettes.
#include "ui/colour/coloreditor.h"

extern "C" {
void coloreditor_listcolorfiles(void*, void*) {
}
}
