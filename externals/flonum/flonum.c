// flonum: shows, sends and changes a number with decimals.
#include "../number/numberbox.h"

void ext_main(void* bundle) {
    numberbox_initclass("flonum", true);
}
