// Prototypes: what boxes of a class can be made as.
#pragma once

extern "C" {
void prototype_init5();
}
