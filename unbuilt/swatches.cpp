#include "ui/colour/swatches.h"

extern "C" {
void swatches_shutdown() {
}
}
