// The commands of menus, shortcuts and toolbars that a view answers, and when it does.
#pragma once

#include "zub/base.h"

void patcherview_addcommands(zubclass* c);
