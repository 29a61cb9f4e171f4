#include "platform/sysprocess.h"

#include "platform/desktop.h"

#include <unistd.h>

long sysprocess_getcurrentid() {
    return getpid();
}

long sysprocess_activate(long pid) {
    return pid > 0 ? g_desktop.activateprocess(pid) : -1;
}
