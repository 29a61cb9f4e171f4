// What the application asks of subsystems that are still to come, with neutral answers. Whoever
// builds one deletes its row here and in pending.cpp.
#pragma once

#include "zub/outlet.h"

extern "C" {
// The definitions in pending.cpp are weak, so a subsystem that brings an ordinary one replaces it
// without a clash at link time. Its signature has to match the one here, since names with C
// linkage carry no types that the linker could compare.
void fontpanel_refresh();
void zub_cef_shutdown(long flag);

void zubworkspace_notifymightquit(void* workspace);
void zubworkspace_notifywillquit(void* workspace);
void zubworkspace_notifyquitcancelled(void* workspace);
void packages_settranslation(symbol* name, short path);
void zubdb_setdroponquit(long drop);
// The neutral answer is 0 whatever has been set. Code that compares a port with it before setting,
// as the preferences do, therefore sees any other port as a change.
long cweb_getremotedebuggingport();
void cweb_setremotedebuggingport(long port);
long cweb_getproxyurlfromfile(char* url, long size); // 0 when there is one
// No size is passed: callers give a buffer of PATH_NAME_SIZE, with a string already in it because
// the neutral version writes nothing. devices is 0 for the folder of projects and 1 for that of
// devices.
void project_getdefaultpotentialpath(char* pathname, long devices);
void project_setdefaultpotentialpath(char* pathname, long devices);
symbol* templates_getdefaultname(symbol* key);
// The name comes first and the key second. Both have the same type, so the compiler doesn't notice
// when they are swapped.
void templates_setdefaultname(symbol* name, symbol* key);
// The neutral version sets both results, a count of 0 and a null array, so callers needn't
// initialize them.
void templates_getfilenames(long* count, symbol*** names); // a new array, or none
}

// Steps of start-up and shut-down.
#define PENDING_STEPS(X)                                                                           \
    X(machoglue_init)                                                                              \
    X(sketch_image_init)                                                                           \
    X(object_refpage_init)                                                                         \
    X(xmltree_init)                                                                                \
    X(parameter_init)                                                                              \
    X(dictobj_initclass)                                                                           \
    X(project_init)                                                                                \
    X(filepreferences_initclass)                                                                   \
    X(remotezubpathsync_initclass)                                                                 \
    X(xpcoll_init)                                                                                 \
    X(fontinfo_init)                                                                               \
    X(zubpcre_init)                                                                                \
    X(syscrypto_init)                                                                              \
    X(itm_initclass)                                                                               \
    X(sysmidi_initclass)                                                                           \
    X(sysmidi_ui_initclass)                                                                        \
    X(sysmidi_createinstance)                                                                      \
    X(sysmidi_initdrivers)                                                                         \
    X(packages_startup)                                                                            \
    X(db_init)                                                                                     \
    X(prototype_init5)                                                                             \
    X(bitwrap_init)                                                                                \
    X(object_refpage_free)                                                                         \
    X(project_shutdown)                                                                            \
    X(unibrowser_communicator_shutdown)                                                            \
    X(swatches_shutdown)                                                                           \
    X(fontpanel_shutdown)                                                                          \
    X(userhistory_save)                                                                            \
    X(zubwindow_shutdown)                                                                          \
    X(bitwrap_quit)                                                                                \
    X(machoglue_close)

// The same list makes the declarations here and the weak bodies in pending.cpp, so deleting a row
// takes away both. A step in the list has no argument and no result; others need lines of their
// own in both files.
#define X(step) void step();
extern "C" {
// Expanded within C linkage, as in pending.cpp; otherwise the declarations and the bodies would
// name different functions.
PENDING_STEPS(X)
}
#undef X
