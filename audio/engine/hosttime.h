// The position of the global transport for plug-ins. Asking the transport may wait for clocks that
// run, so `pulse` does that before each block, and the audio thread reckons on from there.
#pragma once

#include "zub/itm.h"

void hosttime_refresh(); // pulse
bool hosttime_isRead();  // since this was last asked
// False while there is no transport. Audio thread; `now` is the scheduler's time of the block.
bool hosttime_read(itm_syncrecord& record, double now);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
