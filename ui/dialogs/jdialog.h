// Dialogs that wait for the user.
#pragma once

extern "C" {
long jdialog_showtext(const char* prompt, const char* text, long flags,
                      const char** typed); // null when cancelled
}
