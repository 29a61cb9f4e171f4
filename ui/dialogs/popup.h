// Bubbles with a short text at an object's box.
#pragma once

extern "C" {
void* popup_new();
void popup_show(void* popup, void* x, const char* text); // any thread
void popup_free(void* popup);
}
