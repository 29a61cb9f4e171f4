// "colorselector": the colour panel's contents as a box.
#pragma once

extern "C" void colorselector_initclass();
