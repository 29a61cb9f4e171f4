// What shows the messages in a cord: the probe under the mouse, and watchpoints.
#pragma once

#include "patcher/cords/jpatchline.h"

extern "C" {
void jpatchline_endprobe(_jpatchline* line);
void jpatchline_addwiretap(_jpatchline* line, long id, long flags);
void jpatchline_removewiretap(_jpatchline* line);
long wiretap_count(); // of all watchpoints
}
