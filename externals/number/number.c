// number: shows, sends and changes a whole number.
#include "numberbox.h"

void ext_main(void* bundle) {
    numberbox_initclass("number", false);
}
