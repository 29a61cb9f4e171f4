// The colours of the host application, in which patchers can run as devices.
#pragma once

#include "zub/geometry.h"

extern "C" {
long rondo_default_color_count();
_jrgba* rondo_default_color_rgba(_jrgba* color, long index); // its present value; answers `color`
}
