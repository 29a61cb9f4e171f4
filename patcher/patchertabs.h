// The patchers that a window shows as tabs. Main thread.
#pragma once

extern "C" {
void patchertabimpl_initclass();
void* patchertabimpl_new(void* patcher, long mode);
void patchertabimpl_setshowontab(void* tab, long mode);
long patchertabimpl_getshowontab(void* tab);
void patchertabimpl_addtab(void* tab, void* host);
void patchertabimpl_updatename(void* tab);
void jpatcher_set_showrootpatcherontab(void* host, long on);
}
