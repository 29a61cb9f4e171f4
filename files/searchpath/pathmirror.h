// The search path of a program that is controlled from another one.
#pragma once

extern "C" {
void remotezubpathsync_initclass();
}
