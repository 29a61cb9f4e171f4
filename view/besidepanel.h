// Panels that lie beside a window and find things for one of its views. Whoever shows them, says
// which there are.
#pragma once

#include "zub/base.h"

extern "C" {
// The panel of a view, or null. It closes when it is freed; "shrink" only makes room for what is
// dragged out of it.
extern object* (*panel_beside)(void* view);
}
