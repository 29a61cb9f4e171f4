// The patchers that new ones begin as.
#pragma once

#include "zub/base.h"

struct t_jmenu;
struct _jcommand;

extern "C" {
void templates_enumerate(t_jmenu* menu, _jcommand* command);
void* templates_loaddefault(symbol* key); // a patcher, or null
void templates_applyattributes(void* patcher, symbol** name);
symbol* templates_getdefaultname(symbol* key); // never null
void templates_setdefaultname(symbol* name, symbol* key);
void templates_getfilenames(long* count, symbol*** names); // a new array, or none
}
