// The method of messages to the application that do nothing. The menus leave them out.
#pragma once

void ignore_command(void*);
