/*
 * Empty bodies for start, shutdown and the list of colour files: arguments are ignored.
 */
#include "ui/colour/swatches.h"

#include "patcher/startupclasses.h"
#include "ui/colour/coloreditor.h"

extern "C" {
void swatches_shutdown() {
}
void colorpanel_initclass() {
}
void colorwell_initclass() {
}
void svgcolor_initclass() {
}
void palettepopup_initclass() {
}
void coloreditor_listcolorfiles(void*, void*) {
}
}
