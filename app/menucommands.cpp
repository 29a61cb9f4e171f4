// What the menus ask of the application.
#include "app/menucommands.h"

#include "platform/relaunch.h"

void zub_relaunchzub() {
    cocoa_utils_relaunchzub();
}
