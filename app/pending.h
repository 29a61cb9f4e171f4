// What the application asks of subsystems that are still to come, with neutral answers. Whoever
// builds one deletes its row here and in pending.cpp.
#pragma once

#include "zub/outlet.h"

extern "C" {
void jmenu_startup();
void fontpanel_refresh();
void jwind_notifyprocessactive(long active);
void zub_cef_shutdown(long flag);

void* zubworkspace_getglobal();
void zubworkspace_notifymightquit(void* workspace);
void zubworkspace_notifywillquit(void* workspace);
void zubworkspace_notifyquitcancelled(void* workspace);
void packages_settranslation(symbol* name, short path);
void zubdb_setdroponquit(long drop);
long cweb_getremotedebuggingport();
void cweb_setremotedebuggingport(long port);
long cweb_getproxyurlfromfile(char* url, long size); // 0 when there is one
void project_getdefaultpotentialpath(char* pathname, long devices);
void project_setdefaultpotentialpath(char* pathname, long devices);
symbol* templates_getdefaultname(symbol* key);
void templates_setdefaultname(symbol* name, symbol* key);
void templates_getfilenames(long* count, symbol*** names); // a new array, or none
void jwind_refreshscrollbarmode();
void zub_overdrive(void* attribute, long on);
void zub_relaunchzub();
}
