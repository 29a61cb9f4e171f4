// Plug-ins that get the system's functions from a framework beside them.
#include "apibinding/machoglue.h"

extern "C" {
void machoglue_init() {
}
void machoglue_close() {
}
}
