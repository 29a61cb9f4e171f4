#include "app/startup.h"

#include "app/zubapplication.h"
#include "files/fontmap.h"
#include "kernel/codecs/charset.h"
#include "kernel/messaging/debugger.h"
#include "zub/class.h"
#include "zub/eventcontext.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/timerthread.h"

#include <csignal>

void zub_early_startup() {
    signal(SIGPIPE, SIG_IGN); // a peer that hangs up must not end the program
    sched_set_triggerschedpollmethod(zubapplication_triggerschedpoll);
    sched_set_triggerscheddequeuemethod(zubapplication_triggerscheddequeue);
    sysqelem_set_triggersysqelemdequeuemethod(zubapplication_triggersysqelemdequeue);
    systhread_init();
    mess_init();
    utils_init();
    obex_init();
    defer_init();
    path_init();
    fontmap_init();
    eventcontext_begin(EVENTCONTEXT_STARTUP, EVENTVARIANT_NONE, nullptr, nullptr);
}

long zub_startup() {
    zub_initclass();
    sched_init();
    sched_ui_init();
    sched_start();
    eventreporter_init();
    eventcontext_end();
    return 0;
}

void zub_shutdown() {
    obex_shutdown();
    sched_close();
    path_deletetempfiles();
    cpost("Zub is quitting\n");
}
