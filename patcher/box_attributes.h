// The common attributes of boxes, for jbox_initclass.
#pragma once

#include "zub/base.h"

void jbox_addattributes(zubclass* c, long flags);
