// Collectives: patchers and all that they need in one file.
#include "packages/collective.h"

extern "C" {
void xpcoll_init() {
}
void xpcoll_close() {
}
void xpcoll_setdebug(long) {
}
xpcoll* xpcoll_open(const char*, t_pathid, uint32_t, long, long, atom*) {
    return nullptr;
}
xpcoll* xpcoll_opensysfile(const char*, uint32_t, sysfile*, long, long, atom*) {
    return nullptr;
}
xpcoll* xpcoll_fromnameddata(sysmem_handle, long, const char*) {
    return nullptr;
}
void xpcoll_load(xpcoll*, long, atom*) {
}
void xpcoll_setclientcallback(xpcoll*, void*, method) {
}
void xpcoll_reference(xpcoll*) {
}
void xpcoll_dereference(xpcoll*) {
}
xpcoll* xpcoll_fromvolid(t_pathid) {
    return nullptr;
}
xpcoll* xpcoll_fromname(symbol*) {
    return nullptr;
}
long xpcoll_voltoname(t_pathid, char*) {
    return -1;
}
long xpcoll_sourcetype(const char*, t_pathid) {
    return 0;
}
t_pathid xpcoll_getvol(xpcoll*) {
    return 0;
}
t_pathid xpcoll_getpath(xpcoll*) {
    return 0;
}
t_pathid xpcoll_gettemppath_forinstance(xpcoll*) {
    return 0;
}
_linklist* xpcoll_getentries(xpcoll*) {
    return nullptr;
}
xpcentry* xpcoll_getnamedentry(xpcoll*, symbol*) {
    return nullptr;
}
xpcentry* xpcoll_gettypenamedentry(xpcoll*, symbol*, uint32_t) {
    return nullptr;
}
void xpcoll_getmatchingentries(xpcoll*, symbol*, xpcentry***, long*) {
}
void xpcoll_renameentry(xpcoll*, symbol*, symbol*) {
}
long xpcoll_getentryflags(xpcoll*, symbol*) {
    return 0;
}
void xpcoll_setentryflags(xpcoll*, symbol*, long) {
}
long xpcoll_haslowpriority(xpcoll*) {
    return 0;
}
long xpcoll_openentry(xpcoll*, xpcentry*, sysfile**) {
    return -1;
}
long xpcoll_filesearch(const char*, t_pathid, t_pathid*, uint32_t*, const uint32_t*, short, long*) {
    return -1;
}
long xpcoll_gettype(const char*, t_pathid, const uint32_t*, short, fileinfo*) {
    return -1;
}
long xpcoll_openfile(const char*, t_pathid, sysfile**, long) {
    return -1;
}
long event_locatefile_collectiveload(char*, t_pathid*, uint32_t*, const uint32_t*, short) {
    return 1;
}
long xpcoll_extload(const char*, symbol*, t_pathid) {
    return -1;
}
long xpcoll_beginwrite(const char*, t_pathid, xpcoll**) {
    return -1;
}
long xpcoll_beginwritetofilehandle(const char*, t_pathid, sysfile*, xpcoll**) {
    return -1;
}
xpcentry* xpcoll_addhandle(xpcoll*, sysmem_handle, const char*, uint32_t, uint32_t, long, long,
                           uint32_t) {
    return nullptr;
}
xpcentry* xpcoll_addfilehandle(xpcoll*, const char*, sysfile*, uint32_t, uint32_t, long) {
    return nullptr;
}
long xpcoll_endwrite(xpcoll*) {
    return -1;
}
long xpcoll_unzipfolder(xpcoll*, const char*, t_pathid) {
    return 0;
}
long xpcoll_writemachoextern(xpcoll*, xpcentry*, const char*, const char*, t_pathid, long) {
    return -1;
}
long xpcoll_copymachoextern(xpcoll*, xpcentry*, t_pathid) {
    return -1;
}
long xpcentry_ismachosubfile(xpcentry*) {
    return 0;
}
long xpcoll_unfreezedevice(xpcoll*, void*, void*) {
    return -1;
}
}
