#include "ui/dialogs/fontpanel.h"

extern "C" {
void fontpanel_refresh() {
}
void fontpanel_shutdown() {
}
void* fontpanel_getinstance() {
    return nullptr;
}
_dictionary* fontpanel_getrecent(long) {
    return nullptr;
}
_dictionary* fontpanel_getfavorites() {
    return nullptr;
}
void fontpanel_addfavorite(symbol*) {
}
}
