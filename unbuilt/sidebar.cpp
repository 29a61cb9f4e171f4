#include "patcher/startupclasses.h"

extern "C" {
void drawercontroller_initclass() {
}
void closebutton_initclass() {
}
void caption_initclass() {
}
}
