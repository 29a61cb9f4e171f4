#include "files/toolfile.h"

#include "objects/startupclasses.h"

extern "C" {
uint64_t toolfile_length(toolfile*) {
    return 0;
}
long toolfile_fread(toolfile*, void*, long) {
    return 0;
}
void obfile_init() {
}
void toolfile_initclass() {
}
}
