#include "parameters/mapping.h"

#include "patcher/startupclasses.h"

extern "C" {
long parameter_map_global_midievent(const _midi_eventnotification*) {
    return -1;
}
void parameter_map_fromdictionary_direct(void*, _dictionary*, long) {
}
void parameter_map_appendtodictionary(void*, _dictionary*) {
}
void parameter_map_initpatcher(void*) {
}
void parameter_map_valueof_set(void*, symbol*) {
}
void parameter_map_init() {
}
}
