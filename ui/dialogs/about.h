// The About window.
#pragma once

extern "C" void sysabout_show(long on);
