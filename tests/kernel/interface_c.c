// Plug-ins may be written in C: the whole interface must compile as C11.
#include "zub.h"
