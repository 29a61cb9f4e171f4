// MIDI drivers and their ports.
#pragma once

extern "C" {
void sysmidi_initclass();
void sysmidi_ui_initclass();
void sysmidi_createinstance();
void sysmidi_initdrivers();
void sysmidi_setup(); // shows the window with ports and devices
}
