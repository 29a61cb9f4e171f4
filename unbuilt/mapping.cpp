/*
 * Opens no windows: both functions that return one give null, whatever map or hub they get.
 */
#include "parameters/mapping/banks.h"
#include "parameters/mapping/parameter_map.h"

extern "C" {
void parameter_map_window_initclass() {
}
void* parameter_map_showwindow(_parameter_map*) {
    return nullptr;
}
void* param_banks_window_new(param_hub*) {
    return nullptr;
}
}
