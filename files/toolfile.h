// Files that are read byte by byte, and the object class "obfile".
#pragma once

#include "zub/base.h"

struct toolfile;

extern "C" {
uint64_t toolfile_length(toolfile* file);
long toolfile_fread(toolfile* file, void* bytes, long count);
void obfile_init();
}
