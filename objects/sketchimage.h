// Pixel images as objects, and their change of size.
#pragma once

extern "C" {
void sketch_image_init();
void bitwrap_init();
void bitwrap_quit();
}
