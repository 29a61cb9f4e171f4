// What is kept from one run of the program to the next: the open patchers.
#pragma once

#include "zub/base.h"

struct _dictionary;

extern "C" {
void* zubworkspace_getglobal();
long zubworkspace_inside_restore(void* workspace); // while patchers of the last run are opened
long zubworkspace_addclient(void* workspace, void* x);
void zubworkspace_removeclient(void* workspace, void* x);
long zubworkspace_getdata(void* workspace, symbol* key,
                          _dictionary** data); // stays the workspace's
void zubworkspace_removedata(void* workspace, symbol* key);
void zubworkspace_notifymightquit(void* workspace);
void zubworkspace_notifywillquit(void* workspace);
void zubworkspace_notifyquitcancelled(void* workspace);
}
