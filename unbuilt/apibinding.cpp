#include "apibinding/machoglue.h"

extern "C" {
void machoglue_init() {
}
void machoglue_close() {
}
}
