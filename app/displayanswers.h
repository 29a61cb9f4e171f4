// Answers to what the lower layers ask of the display.
#pragma once

void desktop_init();
void desktopkeys_init();
void desktopclipboard_init();
void desktopdialogs_init();
