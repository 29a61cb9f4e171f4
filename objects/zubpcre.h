// Regular expressions as a service for all objects.
#pragma once

extern "C" {
void zubpcre_init();
}
