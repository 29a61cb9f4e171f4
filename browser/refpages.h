// The reference pages of classes.
#pragma once

extern "C" {
void object_refpage_init();
void object_refpage_free();
}
