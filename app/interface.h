// What the program's interface is made from: the folder "interfaces" with its colours.
#pragma once

extern "C" void interface_init();
