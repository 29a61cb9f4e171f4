// The font panel, which changes the fonts of what is selected.
#pragma once

extern "C" {
void fontpanel_refresh();
void fontpanel_shutdown();
}
