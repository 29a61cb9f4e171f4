// The index of files along the search path, beyond what path.h declares.
#pragma once

#include "zub/path.h"

extern "C" {
// Reads a folder again. Its files keep their place among files of the same name.
long pathcache_rereadfolder(pathcache_fast* cache, t_pathid id);

extern char g_zub_enablepathcache;
}
