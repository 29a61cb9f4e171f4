// The calls of the file layer that the kernel makes. Names are given with the path identifier of
// their folder; 0 is the default folder, and then a full path name will do, too. Results are 0 or an
// error code.
#pragma once

#include "zub/sysmem.h"

extern "C" {
typedef struct sysfile sysfile;
typedef struct toolfile toolfile;

long path_opensysfile(const char* name, short path, sysfile** file, long permission);
long path_createsysfile(const char* name, short path, uint32_t type, sysfile** file);
long path_overwritefile(const char* source, short path, const char* name, uint32_t type);
long path_deletefile(const char* name, short path);
short path_getdefault();

long sysfile_readtohandle(sysfile* file, sysmem_handle* text); // the whole file, in a new handle
// As UTF-8 with the given line breaks. 0 for `max` reads everything.
long sysfile_readtextfile(sysfile* file, sysmem_handle text, uint64_t max, long linebreaks);
long sysfile_writetextfile(sysfile* file, sysmem_handle text, long linebreaks);
long sysfile_close(sysfile* file);

uint64_t toolfile_length(toolfile* file);
long toolfile_fread(toolfile* file, void* bytes, long count);

// The old binary form of message buffers.
extern int16_t g_zub_file_error;
toolfile* bf_chktype(const char* name, short path, long* newform);
long bf_openfromtoolfile(toolfile* file, long binary);
long bf_getatom(atom* out); // -1 at the end
void bf_closeread();
long bf_opentowrite(const char* name, short path, long binary);
void bf_putatom(const atom* value);
long bf_closewrite();
}
