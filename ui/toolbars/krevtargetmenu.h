// The menu of a toolbar that chooses where an export patcher goes.
#pragma once

extern "C" void krevtargetmenu_initclass();
