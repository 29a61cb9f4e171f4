#include "ui/dialogs/fontpanel.h"
#include "ui/dialogs/popup.h"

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
void* popup_new() {
    return nullptr;
}
void popup_show(void*, void*, const char*) {
}
void popup_free(void*) {
}
}
