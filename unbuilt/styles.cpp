// Styles: sets of colours and fonts that boxes share.
#include "zub/jgraphics.h"
#include "zub/style.h"

extern "C" {
long jgraphics_attr_setrgb_alias(void*, void*, long, atom*) {
    return 0;
}
t_jpopupmenu* style_getmenu(void*, symbol*, long, long*, long*) {
    return nullptr;
}
symbol* style_handlemenu(void*, long, symbol**) {
    return nullptr;
}
long object_style_setfillattribute(void*, symbol*, long, atom*) {
    return 0;
}
void class_attr_style_alias(zubclass*, const char*, const char*) {
}
}
