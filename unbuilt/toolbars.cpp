#include "ui/toolbars/jtoolbar.h"

extern "C" {
long jtoolbar_lookup_flags(symbol*, long*) {
    return 0;
}
}
