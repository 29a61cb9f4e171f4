// What a collective or an application has to bring along: objects report the files that they use.
#pragma once

extern "C" {
void fileusage_addfile(void* collector, long flags, const char* name, short path);
}
