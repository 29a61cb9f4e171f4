// Lessons and guided tours.
#include "browser/lessons.h"

#include "patcher/startupclasses.h"

extern "C" {
void lesson_initclass() {
}
void lessonwindow_initclass() {
}
void lessonbrowser_initclass() {
}
void tourguide_initclass() {
}
// Gathers no lessons, and doesn't depend on the initialisers above having run.
void lessonbrowser_harvestlessons() {
}
}
