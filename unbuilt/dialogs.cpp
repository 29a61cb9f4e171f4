/*
 * Makes no popup: creation gives null, and showing or freeing ignores its arguments.
 */
#include "ui/dialogs/popup.h"

extern "C" {
void* popup_new() {
    return nullptr;
}
void popup_show(void*, void*, const char*) {
}
void popup_free(void*) {
}
}
