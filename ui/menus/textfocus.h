// Menus and shortcuts while the user types into a text field. Cut, Copy, Paste, Undo, Redo and
// Select All are the text's then, and any other command ends the typing first.
#pragma once

#include "zub/base.h"

bool text_hasfocus();
bool is_textcommand(symbol* command);
bool text_isenabled(symbol* command); // while a text has the focus
void text_perform(symbol* command);
