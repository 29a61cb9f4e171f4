// Names that find a box from the top patcher on.
#pragma once

#include "zub/base.h"

struct _jbox;
struct _dictionary;

extern "C" {
symbol* jbox_get_boxpath(_jbox* box);                            // never null
void jbox_append_boxview_attributes(_jbox* box, _dictionary* d); // of a patcher shown in the box
}
