// Names that find a box from the top patcher on, and what a box has inside.
#pragma once

#include "zub/base.h"

struct _jbox;
struct _dictionary;

extern "C" {
symbol* jbox_get_boxpath(_jbox* box); // never null
long jbox_containsbpatcher(_jbox* box);
void jbox_append_boxview_attributes(_jbox* box, _dictionary* d); // of a patcher shown in the box
}
