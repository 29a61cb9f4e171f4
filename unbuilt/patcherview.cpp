// What plug-ins ask of views: transformed boxes.
#include "zub/patcherview.h"

#include "view/patcherview.h"

extern "C" {
void patcherview_listtransforms(void*) {
}
void patcherview_transform_object(void*) {
}
void patcherview_listboxtransform(void*) {
}
}
