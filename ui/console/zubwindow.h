// The lines of the console, and the window that shows them.
#pragma once

extern "C" {
void zubwindow_attach(void* view); // which hears of new lines
void zubwindow_detach(void* view);
void zubwindow_showoutput(void* x);        // only this object's lines, in its patcher's console
void zubwindowcontroller_showstandalone(); // in a window of its own
void* zubwindowcontroller_drawer();        // a new view, for a sidebar; or null
void zubwindowcontroller_clearall();       // any thread
void zubwindow_shutdown();
}
