/*
 * Knows no parameters: objects and hubs are null, a colour query returns -1 without writing the
 * colour, and saving or restoring a map leaves the dictionary as it was.
 */
#include "parameters/parameters.h"

#include "parameters/mapping.h"
#include "patcher/startupclasses.h"

extern "C" {
// Writes nothing through its pointers, so the caller's initial values remain.
void object_parameter_getcontextmenuitems(void*, long*, void*, void*, void*) {
}
void object_parameter_contextaction(void*, long) {
}
long object_parameter_color_get(void*, symbol*, _jrgba*) {
    return -1;
}
void parameter_init() {
}
void* object_parameter_get_param_object(void*, symbol*) {
    return nullptr;
}
void* parameter_get_hub_for_patcher(void*, long) {
    return nullptr;
}
// Returns 0 although no colour is registered.
long class_parameter_register_default_color_flags(zubclass*, symbol*, symbol*, long) {
    return 0;
}
void parameter_map_fromdictionary_direct(void*, _dictionary*, long) {
}
void parameter_map_appendtodictionary(void*, _dictionary*) {
}
void parameter_map_init() {
}
}
