// Parameters: the values of objects that hosts, files and controllers set by name.
#pragma once

#include "zub/base.h"

struct _dictionary;

extern "C" {
void parameter_init();
void* parameter_get_hub_for_patcher(void* patcher, long create);
void* object_parameter_get_param_object(void* patcher, symbol* name); // or null
long class_parameter_register_default_color_flags(zubclass* c, symbol* attribute, symbol* hostcolor,
                                                  long flags);
}
