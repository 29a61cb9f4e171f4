#include "zub/patcherview.h"

#include "view/patcherview.h"

extern "C" {
void patcherview_seteventcontextparam(void*, void*) {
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
