#include "ui/windows/jclue.h"

extern "C" {
long jclue_getmessage(symbol*, symbol*, char**, char**) {
    return 0;
}
}
