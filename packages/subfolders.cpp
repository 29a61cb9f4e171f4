// The folders of one name in all packages.
#include "packages/packages.h"
#include "zub/linklist.h"
#include "zub/path.h"

#include <cstring>

// The list gets one entry at most: a negative extra is itself the folder, a positive one asks for
// the support folder or looks up the name, and zero adds nothing.
_linklist* packages_createsubpathlist(const char* name, long extra) {
    _linklist* const folders = linklist_new();
    linklist_flags(folders, KFLAG_DATA);
    t_pathid own = 0;
    if (extra < 0)
        own = (t_pathid)extra;
    else if (extra && !strcmp(name, "."))
        own = path_getsupportpath();
    else if (extra && path_sysnameinpath(name, &own))
        own = 0;
    if (own)
        linklist_append(folders, (void*)(intptr_t)own);
    return folders;
}
