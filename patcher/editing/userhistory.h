// What the user has typed into boxes, for each class of boxes.
#pragma once

#include "zub/base.h"

extern "C" {
void userhistory_add(symbol* boxclass, symbol* text, symbol* kind, symbol* othertext);
void userhistory_save();
}
