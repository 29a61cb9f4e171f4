#include "ui/dialogs/fontpanel.h"
#include "ui/dialogs/jdialog.h"
#include "ui/dialogs/popup.h"

extern "C" {
long jdialog_showtext(const char*, const char*, long, const char**) {
    return 0;
}
void fontpanel_refresh() {
}
void fontpanel_shutdown() {
}
void* popup_new() {
    return nullptr;
}
void popup_show(void*, void*, const char*) {
}
void popup_free(void*) {
}
}
