/*
 * Runs the program's life as tables of named steps: one for the kernel, two for the rest, one for
 * the end. A single loop goes through a table from top to bottom and tells a hook, if there is
 * one, before each step. Results of steps are dropped, so the order of the rows is the contract: a
 * row may count on what the rows above it did, and none can stop the run by returning an error.
 * Steps take nothing from their caller; what outlives them here, such as the audio bundle and the
 * plug options, is in static variables.
 */
#include "app/startup.h"

#include "apibinding/binding.h"
#include "app/applicationobject.h"
#include "app/displayanswers.h"
#include "app/interfacefolder.h"
#include "app/quit.h"
#include "app/settings/preferences.h"
#include "app/settings/translation.h"
#include "app/typedkeys.h"
#include "app/zubobject.h"
#include "browser/reference/refpages.h"
#include "browser/windows/documentation/unibrowser.h"
#include "files/loading/startupfiles.h"
#include "files/loading/xmlfile.h"
#include "files/paths/fileref.h"
#include "files/searchpath/pathmirror.h"
#include "files/searchpath/searchpath.h"
#include "files/userfolders/dialogfolders.h"
#include "files/userfolders/fontmap.h"
#include "files/userfolders/preferencefolder.h"
#include "kernel/checks.h"
#include "kernel/codecs/charset.h"
#include "kernel/codecs/fontinfo.h"
#include "kernel/codecs/json.h"
#include "kernel/codecs/signedtext.h"
#include "kernel/codecs/xmltree.h"
#include "kernel/containers/dictobj.h"
#include "kernel/messaging/debugger.h"
#include "kernel/object/classic.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/quittasks.h"
#include "kernel/upcalls.h"
#include "objects/builtin.h"
#include "objects/midi/sysmidi.h"
#include "objects/sketchimage.h"
#include "objects/zubpcre.h"
#include "packages/collective.h"
#include "packages/packages.h"
#include "packages/project.h"
#include "parameters/parameters.h"
#include "patcher/defaults/defaults.h"
#include "patcher/defaults/prototypes.h"
#include "patcher/editing/userhistory.h"
#include "platform/bundle.h"
#include "platform/desktop.h"
#include "platform/userlanguage.h"
#include "ui/colour/swatches.h"
#include "ui/console/zubwindow.h"
#include "ui/dialogs/about.h"
#include "ui/dialogs/filepreferences.h"
#include "ui/dialogs/fontpanel.h"
#include "ui/menus/jmenu.h"
#include "ui/userinterface.h"
#include "zub/class.h"
#include "zub/database.h"
#include "zub/eventcontext.h"
#include "zub/fileformat.h"
#include "zub/globalsymbol.h"
#include "zub/inlet.h"
#include "zub/itm.h"
#include "zub/jgraphics.h"
#include "zub/jpatcher.h"
#include "zub/loader.h"
#include "zub/nametab.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/symbol.h"
#include "zub/sysinfo.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/timerthread.h"
#include "zub/typedmess.h"
#include "zub/window.h"

#include <chrono>
#include <clocale>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <span>
#include <unistd.h>

void (*g_startup_step)(const char* name);

// Written and read together by plug_setoptions and plug_getoptions. The early table sets them to
// 1, 1 and null.
static int64_t g_plug_audiooptions, g_plug_midioptions;
static void* g_plug_extraoptions;
// Null until ad_load finds the engine, and null again after ad_release.
static bundle* s_zubaudio_bundle; // the audio engine's

namespace {

// The function must not be null, as the loop calls it unchecked. The name is only for the hook.
struct step {
    const char* name;
    void (*run)();
};
// Makes the text of a call its name and wraps the call in a lambda without captures, which
// converts to a plain function pointer. It may therefore use globals and constants, but no local
// variables. The variadic form lets calls with commas through: plug_setoptions(1, 1, nullptr) is
// one step under just that name.
#define STEP(...)                                                                                  \
    {                                                                                              \
#__VA_ARGS__, [] { (void)(__VA_ARGS__); }                                                  \
    }

void run(std::span<const step> steps) {
    for (const step& each : steps) {
        // Looked up anew for each step, so a hook set or cleared by one step counts from the next
        // one on.
        if (g_startup_step)
            g_startup_step(each.name);
        each.run();
    }
}

// "step" and the milliseconds since the time in ZUB_STARTED (in microseconds since 1970).
void log_step(const char* name) {
    // Read once, at the first call. The variable has to exist, since atof must not get a null
    // pointer; zub_early_startup installs this function only when it does.
    static const double started = atof(getenv("ZUB_STARTED"));
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    // Both sides are brought to milliseconds. With ZUB_STARTED at 5000000 and the clock at 5012.5
    // ms, this prints 12.50.
    cpost("step %.2f %s\n", std::chrono::duration<double, std::milli>(now).count() - started / 1000,
          name);
}

// The scheduler and the qelem queue get the application's functions for waking the main loop. This
// is the first step of all, so later steps find them in place.
void install_wakeups() {
    sched_set_triggerschedpollmethod(zubapplication_triggerschedpoll);
    sched_set_triggerscheddequeuemethod(zubapplication_triggerscheddequeue);
    sysqelem_set_triggersysqelemdequeuemethod(zubapplication_triggersysqelemdequeue);
}

// Numbers are written the same for every user. The user's own locale goes out of the environment,
// too: the windows set the process's locale from there again and again.
void set_locale() {
    // Has to stay ahead of the next line, which takes LANG out of the environment.
    userlanguage_read();
    unsetenv("LANG");
    // setlocale gives null for a locale that is not installed, and then the second one is tried.
    // If both fail, the process's locale and LC_ALL stay as they were.
    for (const char* locale : {"en_US.UTF-8", "C.UTF-8"})
        if (setlocale(LC_ALL, locale)) {
            // LC_ALL outranks LANG and the single LC_ variables, so a later setlocale from the
            // environment ends at the same locale.
            setenv("LC_ALL", locale, 1);
            return;
        }
}

// What one writes with the compose key is in a large file. The display's library reads it at each
// start, unless it may keep what it found there.
void keep_composed_characters() {
    // Each call needs the result of the one before: the settings folder, the Cache folder in it,
    // then its path as text. They return 0 on success, so the first failure ends the chain and
    // leaves the variable unset. A value that the user has set is kept.
    t_pathid settings = 0, cache = 0;
    char place[PATH_NAME_SIZE];
    if (!getenv("XCOMPOSECACHE") && !preferences_path(nullptr, 1, &settings) &&
        !preferences_subpath("Cache", settings, 1, &cache) &&
        !path_toabsolutesystempath(cache, "", place))
        setenv("XCOMPOSECACHE", place, 1);
}

// The context stays open when zub_early_startup returns. It is zub_startup that ends it, on both
// of its ways out.
void begin_startup() {
    eventcontext_begin(EVENTCONTEXT_STARTUP, EVENTVARIANT_NONE, nullptr, nullptr);
}

// --- The audio engine

void ad_load() {
    const std::string engine = bundle_frameworks(bundle_main()) + "/ZubAudioAPI.framework";
    if (!std::filesystem::exists(engine))
        return; // it comes separately: without it, all but sound works
    // Kept in the static variable even if the engine turns out to have no init function; only
    // ad_release clears it.
    s_zubaudio_bundle = bundle_get(engine);
    if (!s_zubaudio_bundle) {
        post("unable to create bundle for audio lib!");
        return;
    }
    bundle_load(s_zubaudio_bundle);
    // The lookup gives an untyped address. The cast must match the engine's own signature, one
    // long and no result, as the compiler can't check it.
    if (void* const init = bundle_function(s_zubaudio_bundle, "z_sysinit"))
        ((void (*)(long))init)(0);
    else
        post("unable to get init function from audio lib!");
}

// Only forgets the pointer; nothing is unloaded here.
void ad_release() {
    s_zubaudio_bundle = nullptr;
}

// --- When all is there

// There has to be a window: it has the menus. The console says why nothing opened.
void open_standalone(void*, symbol*, long, atom*) {
    // This may open windows for waiting files, so the count is taken after it. The console is
    // shown only if there is still none.
    single_checkappforfiles();
    if (jwind_getcount())
        return;
    // Read before the console is shown and written back after it, so that showing it here leaves
    // the preference as it was.
    const long before = preferences_getchar("zubatstartup"); // which is the editor's
    zubwindowcontroller_showstandalone();
    preferences_setchar("zubatstartup", before);
}

void show_clue() {
    if (preferences_getlong("cluewindow_startup"))
        object_method("zub"_sym->thing, "showclue"_sym);
}

// For the desktop's log. Who starts the program in a terminal wants to read what patchers print.
void log_language() {
    // A terminal on standard error means that someone is watching, and the line is left out.
    if (isatty(STDERR_FILENO))
        return;
    // Both start as null, so that a text which is not delivered prints as empty. The texts belong
    // to the caller, who frees them below.
    char *code = nullptr, *name = nullptr;
    translation_getpreferredlanguage(&code, &name);
    cpost("code: %s, name %s\n", code ? code : "", name ? name : "");
    sysmem_freeptr(code);
    sysmem_freeptr(name);
}

} // namespace

void detect_safemode() {
    main_thread_only();
    // All three bits have to be there: Shift and Alt alone are not enough, while a further
    // modifier does no harm. The held keys come from g_desktop, so desktop_init has to run first.
    constexpr long wanted = HELD_SHIFT | HELD_ALT | HELD_CTRL;
    if ((g_desktop.heldmodifiers() & wanted) != wanted)
        return;
    g_zub_safemode = 1;
    cpost("Zub: safemode enabled\n");
}

// The extra pointer is stored as it is; what it points to is neither copied nor freed here.
void plug_setoptions(int64_t audio, int64_t midi, void* extra) {
    main_thread_only();
    g_plug_audiooptions = audio;
    g_plug_midioptions = midi;
    g_plug_extraoptions = extra;
}

// All three pointers are written without a test, so none may be null.
void plug_getoptions(int64_t* audio, int64_t* midi, void** extra) {
    main_thread_only();
    *audio = g_plug_audiooptions;
    *midi = g_plug_midioptions;
    *extra = g_plug_extraoptions;
}

void qdv_init() {
    main_thread_only();
}

void qdv_idle() {
    sched_dequeue();
}

void zub_early_startup() {
    main_thread_only();
    signal(SIGPIPE, SIG_IGN); // a peer that hangs up must not end the program
    signal(SIGXFSZ, SIG_IGN); // nor a file that may not grow: it is a full disk to whoever writes
    // A hook that is already set, by a test for instance, is not replaced.
    if (!g_startup_step && getenv("ZUB_STARTED"))
        g_startup_step = log_step;
    fill_upcalls();
    // Comes after fill_upcalls, so that this entry holds whatever the other put there.
    g_upcalls.poststring = object_poststring;
    char version[1024] = "";
    sysabout_getversion(version);
    cpost("Zub is starting: %s\n", version);
    // Some rows depend on others: detect_safemode needs the desktop, and translation_initpaths
    // needs the search path, so it stands behind path_init and path_initprefs.
    // keep_composed_characters looks for the preference folder and follows them, too.
    static const step steps[] = {
        STEP(install_wakeups()),
        STEP(set_locale()),
        STEP(desktop_init()),
        STEP(detect_safemode()),
        STEP(path_getappfileref()),
        STEP(machoglue_init()),
        STEP(plug_setoptions(1, 1, nullptr)),
        STEP(sysinfo_acquire()),
        STEP(systhread_init()),
        STEP(mess_init()),
        STEP(utils_init()),
        STEP(defer_init()),
        STEP(obex_init()),
        STEP(sketch_image_init()),
        STEP(object_refpage_init()),
        STEP(xmltree_init()),
        STEP(xmlfile_init()),
        STEP(parameter_init()),
        STEP(dictobj_initclass()),
        STEP(project_init()),
        STEP(charset_init()),
        STEP(filepreferences_initclass()),
        STEP(jsonreader_initclass()),
        STEP(jsonwriter_initclass()),
        STEP(msg_stack_init()),
        STEP(sysinfo_getappname()),
        STEP(fileformat_init()),
        STEP(remotezubpathsync_initclass()),
        STEP(path_init()),
        STEP(get_zubversion()),
        STEP(translation_init()),
        STEP(objects_init()),
        STEP(m_obj_init()),
        STEP(global_eventnotifier_init()),
        STEP(preferences_preload()),
        STEP(eventcontext_startup()),
        STEP(begin_startup()),
        STEP(path_initprefs()),
        STEP(keep_composed_characters()),
        STEP(translation_initpaths()),
        STEP(simpleprefs_init()),
    };
    run(steps);
}

long zub_startup() {
    main_thread_only();
    // Files in "init" are loaded before the audio engine and the packages start, those in
    // "extensions" after. For both, the application's own come before those of packages. The
    // scheduler is set up near the top but starts only near the end, when the extensions are in.
    static const step steps[] = {
        STEP(path_copyexamples()),
        STEP(path_tempfolder()),
        STEP(xpcoll_init()),
        STEP(fontinfo_init()),
        STEP(fontmap_init()),
        STEP(zubpcre_init()),
        STEP(sched_init()),
        STEP(sched_ui_init()),
        STEP(fileutils_init()),
        STEP(boxcolor_init()),
        STEP(jpatcher_api_init()),
        STEP(preferences_startup()),
        STEP(syscrypto_init()),
        STEP(onecopy_init()),
        STEP(key_initclass()),
        STEP(keyup_initclass()),
        STEP(itm_initclass()),
        STEP(startup_load("init")),
        STEP(startup_load_from_packages("init")),
        STEP(sysmidi_initclass()),
        STEP(sysmidi_ui_initclass()),
        STEP(sysmidi_createinstance()),
        STEP(sysmidi_initdrivers()),
        STEP(ad_load()),
        STEP(path_buildcache()),
        STEP(proxy_initclass()),
        STEP(packages_startup()),
        STEP(startup_load("extensions")),
        STEP(db_init()),
        STEP(interface_init()),
        STEP(startup_load_from_packages("extensions")),
        STEP(defaults_startup()),
        STEP(sched_start()),
        STEP(prototype_init5()),
        STEP(internals_initclass()),
        STEP(globalsymbol_initclass()),
    };
    // Read across, then down: the clue window comes first, the default path last. These steps are
    // left out when single_check answers yes.
    static const step last_steps[] = {
        STEP(show_clue()),        STEP(avauthchecker_init()),
        STEP(log_language()),     STEP(eventreporter_init()),
        STEP(eventcontext_end()), STEP(path_setdefault(path_getapppath(), 0)),
    };
    run(steps);
    // The window check is deferred, so it runs from the queue after this function has returned and
    // sees what single_open has opened by then. The event context is ended by hand, because the
    // row that does it is in the table skipped here.
    if (single_check()) {
        single_open();
        defer_low("zub"_sym->thing, (method)open_standalone, nullptr, 0, nullptr);
        eventcontext_end();
        return 0;
    }
    run(last_steps);
    return 0;
}

void zub_startup_phase2() {
    main_thread_only();
    dropload_markready();
}

// Preferences, paths, recent files and history are saved before the scheduler closes, and
// temporary windows and files go after it. Quit tasks run while simple preferences and threads are
// still up. The loop is the one used at start-up, so a hook hears of these steps as well.
void zub_shutdown() {
    main_thread_only();
    // What is saved here still uses objects, so the first step takes no classes away.
    static const step steps[] = {
        STEP(obex_shutdown()),
        STEP(object_refpage_free()),
        STEP(project_shutdown()),
        STEP(unibrowser_communicator_shutdown()),
        STEP(preferences_shutdown()),
        STEP(defaults_shutdown()),
        STEP(swatches_shutdown()),
        STEP(fontpanel_shutdown()),
        STEP(fileutils_saveprefs()),
        STEP(path_saveprefpaths()),
        STEP(recent_save()),
        STEP(userhistory_save()),
        STEP(sched_close()),
        STEP(jwind_close_temporaries()),
        STEP(path_deletetempfiles()),
        STEP(quittask_exec()),
        STEP(simpleprefs_shutdown()), // quit tasks store there, too
        STEP(systhread_shutdown()),
        STEP(zubwindow_shutdown()),
        STEP(patcherview_uninitjuce()),
        STEP(fileformat_shutdown()),
        STEP(ad_release()),
    };
    run(steps);
    cpost("Zub is quitting\n");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
