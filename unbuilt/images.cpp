// Pixel images as objects.
#include "objects/sketchimage.h"

extern "C" {
void sketch_image_init() {
}
void bitwrap_init() {
}
void bitwrap_quit() {
}
}
