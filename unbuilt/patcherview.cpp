#include "zub/patcherview.h"

#include "view/patcherview.h"

extern "C" {
long patcherview_showtab(void*) {
    return -1;
}
void patcherview_update_jpatcher_toolbars_unpinned_last_save_attr(void*) {
}
void patcherview_gettoolbaritemscreenboundsandbar(void*, symbol*, _rect*, long*) {
}
void patcherview_seteventcontextparam(void*, void*) {
}
void patcherview_tabmenu(void*, symbol*, void*, void**) {
}
void patcherview_tabmenu_result(void*, symbol*, void*, long) {
}
void patcherview_hideslideouts(void*) {
}
void patcherview_unlockunpinnedtoolbar(void*, long) {
}
void patcherview_setsearchbartext(void*, const char*) {
}
void patcherview_setfindtext(void*, const char*) {
}
void patcherview_setfindresult1text(void*, const char*) {
}
void patcherview_setfindresult2text(void*, const char*) {
}
void patcherview_setfindenablement(void*, long) {
}
void patcherview_setfindflags(void*, long) {
}
void patcherview_listtransforms(void*) {
}
void patcherview_transform_object(void*) {
}
void patcherview_listboxtransform(void*) {
}
}
