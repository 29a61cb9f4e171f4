// The calendar.
#include "browser/calendar.h"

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
// Drops the event; none of the four arguments is read or kept.
void calendar_addevent(const char*, const char*, symbol*, symbol*) {
}
// Returns 0 and writes neither output, so both keep what the caller put there.
long calendar_search(const char*, symbol*, long, datetime*, symbol**) {
    return 0;
}
}
