// The colours that the user keeps.
#pragma once

extern "C" {
void swatches_shutdown();
}
