#include "ui/dialogs/fontpanel.h"

extern "C" {
void fontpanel_refresh() {
}
void fontpanel_shutdown() {
}
}
