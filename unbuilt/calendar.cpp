// The calendar.
#include "patcher/startupclasses.h"

extern "C" {
void toolbarcalendar_initclass() {
}
void calendargrid_initclass() {
}
void calendar_init() {
}
void calendarstream_initclass() {
}
}
