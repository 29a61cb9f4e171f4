// Files of colours.
#pragma once

extern "C" void coloreditor_listcolorfiles(void* menu, void* command); // for a menu of them
