// Parameters: the values of objects that hosts, files and controllers set by name.
#pragma once

#include "zub/geometry.h"

struct _dictionary;

extern "C" {
void parameter_init();
void* parameter_get_hub_for_patcher(void* patcher, long create);
void* object_parameter_get_param_object(void* patcher, symbol* name); // or null
long class_parameter_register_default_color_flags(zubclass* c, symbol* attribute, symbol* hostcolor,
                                                  long flags);

// The items that a device adds to the menu of a box, and the choice from them.
void object_parameter_getcontextmenuitems(void* x, long* count, void* items, void* shortcuts,
                                          void* checked);
void object_parameter_contextaction(void* x, long action);
long object_parameter_color_get(void* ignored, symbol* name, _jrgba* color); // 0 when it is known
}
