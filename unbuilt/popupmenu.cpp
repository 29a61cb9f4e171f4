// Popup menus that draw their own items, or open beside a box.
#include "zub/popupmenu.h"

extern "C" {
void jpopupmenu_addownerdrawitem(t_jpopupmenu*, int, void*) {
}
void jpopupmenu_default_options(struct jpopupmenu_options*) {
}
int jpopupmenu_popup_nearbox_with_options(t_jpopupmenu*, void*, void*, int,
                                          const struct jpopupmenu_options*) {
    return 0;
}
}
