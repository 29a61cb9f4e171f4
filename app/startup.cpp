#include "app/startup.h"

#include "app/desktop.h"
#include "app/keys.h"
#include "app/preferences.h"
#include "app/quit.h"
#include "app/translation.h"
#include "app/zubapplication.h"
#include "files/fontmap.h"
#include "files/startupfiles.h"
#include "kernel/codecs/charset.h"
#include "kernel/messaging/debugger.h"
#include "platform/userlanguage.h"
#include "zub/class.h"
#include "zub/eventcontext.h"
#include "zub/fileformat.h"
#include "zub/jgraphics.h"
#include "zub/jpatcher.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/timerthread.h"

#include <csignal>

void zub_early_startup() {
    fill_upcalls();
    desktop_init();
    userlanguage_read();
    signal(SIGPIPE, SIG_IGN); // a peer that hangs up must not end the program
    sched_set_triggerschedpollmethod(zubapplication_triggerschedpoll);
    sched_set_triggerscheddequeuemethod(zubapplication_triggerscheddequeue);
    sysqelem_set_triggersysqelemdequeuemethod(zubapplication_triggersysqelemdequeue);
    systhread_init();
    mess_init();
    utils_init();
    obex_init();
    defer_init();
    fileformat_init();
    path_init();
    get_zubversion();
    translation_init();
    zub_initclass();
    global_eventnotifier_init();
    preferences_preload();
    eventcontext_begin(EVENTCONTEXT_STARTUP, EVENTVARIANT_NONE, nullptr, nullptr);
    path_initprefs();
    translation_initpaths();
    simpleprefs_init();
}

long zub_startup() {
    fontmap_init();
    sched_init();
    sched_ui_init();
    boxcolor_init();
    jpatcher_api_init();
    preferences_startup();
    onecopy_init();
    startup_load("init"); // before the path cache exists: these find no plug-ins by name
    startup_load_from_packages("init");
    path_buildcache();
    startup_load("extensions");
    startup_load_from_packages("extensions");
    sched_start();
    eventreporter_init();
    eventcontext_end();
    path_setdefault(path_getapppath(), 0);
    return 0;
}

void zub_shutdown() {
    obex_shutdown();
    preferences_shutdown();
    simpleprefs_shutdown();
    sched_close();
    path_deletetempfiles();
    quittask_exec();
    cpost("Zub is quitting\n");
}
