// What a collective or an application has to bring along: objects report the files that they use.
//
// The collector calls an object's "fileusage" with a buffer. Each report adds a message to it for
// the collector, which then evaluates the buffer as "#CX". Main thread.
#pragma once

#include "zub/base.h"

#include <stdint.h>

struct binbuf;

extern "C" {
// With folder 0 the file is looked for along the search path.
void fileusage_addfile(void* collector, long flags, const char* name, short path);
void fileusage_addfiletype(void* collector, long flags, const char* name, short path,
                           uint32_t type);
// As the collector will find it.
void fileusage_addfilename(void* collector, long flags, const char* name);
void fileusage_addpathname(void* collector, long flags, const char* pathname);
void fileusage_addfolder(void* collector, short path, long flags);
void fileusage_copyfolder(void* collector, const char* name, long flags);
void fileusage_makefolder(void* collector, const char* name);
}
