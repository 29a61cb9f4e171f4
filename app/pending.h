// What the application asks of subsystems that are still to come, with neutral answers. Whoever
// builds one deletes its row here and in pending.cpp.
#pragma once

#include "zub/base.h"

extern "C" {
void jmenu_startup();
void fontpanel_refresh();
void jwind_notifyprocessactive(long active);
void zub_cef_shutdown(long flag);
long dropload(const char* name, short path);
}
