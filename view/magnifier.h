// The magnifier, which shows what is under the mouse larger.
#pragma once

extern "C" void magnifier_toggle();
