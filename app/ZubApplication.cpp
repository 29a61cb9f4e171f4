/*
 * Takes the program from JUCE's first question through start-up to shut-down, and turns what the
 * desktop, the shell and signals ask for into calls of the kernel. File names from the command
 * line, from desktop requests and from other instances go through processCommandLine, which hands
 * them to dropload. Signals and desktop requests arrive on file descriptors that the event loop
 * watches, so their work runs on the main thread. startupBegun, set in initialise, tells shutdown
 * whether there is a kernel to take down.
 */
#include "app/ZubApplication.h"

#include "app/applicationobject.h"
#include "app/lostdisplay.h"
#include "app/startup.h"
#include "files/loading/openers.h"
#include "files/loading/startupfiles.h"
#include "files/loading/translated.h"
#include "patcher/functions.h"
#include "patcher/saving/recovery.h"
#include "platform/desktop.h"
#include "platform/openrequests.h"
#include "system/remote/server.h"
#include "ui/console/zubwindow.h"
#include "ui/menus/textfocus.h"
#include "ui/userinterface.h"
#include "web/cweb.h"
#include "zub/attr.h"
#include "zub/jpatcher.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/preferences.h"
#include "zub/quit.h"
#include "zub/symbol.h"
#include "zub/sysprocess.h"
#include "zub/typedmess.h"
#include "zub/window.h"

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>
#include <utility>

namespace {

// The point is relative to the component: (50, 40) in a parent is (20, 30) in a child at (30, 10).
// Children are tried from the last, which is in front, to the first, and the component itself only
// when none of them gave a match.
juce::Component* findIn(juce::Component* component, juce::Point<int> point,
                        const std::function<bool(juce::Component*)>& predicate) {
    if (!component->isVisible() || !component->getLocalBounds().contains(point))
        return nullptr;
    for (int i = component->getNumChildComponents(); --i >= 0;) {
        juce::Component* child = component->getChildComponent(i);
        if (juce::Component* found = findIn(child, point - child->getPosition(), predicate))
            return found;
    }
    return predicate(component) ? component : nullptr;
}

int s_signals[2]; // a pipe from the handler to the event loop

// Whoever ends the program from outside gets everything saved, too. Only the event loop can do
// that: a signal may come in the middle of anything.
void quitOnSignals() {
    // Non-blocking, so that a full pipe makes the handler's write fail instead of hanging the
    // program. Without a pipe the signals keep the action they had.
    if (pipe2(s_signals, O_CLOEXEC | O_NONBLOCK) != 0)
        return;
    juce::LinuxEventLoop::registerFdCallback(s_signals[0], [](int pipe) {
        char signal;
        if (read(pipe, &signal, 1) == 1)
            text_finish(jwind_gettopwindow(), [] { juce::JUCEApplicationBase::quit(); });
    });
    struct sigaction action {};
    action.sa_handler = [](int) {
        // The interrupted code may stand between a failed call and its look at errno, which the
        // write could overwrite.
        const int before = errno;
        (void)!write(s_signals[1], "", 1);
        errno = before;
    };
    // System calls that a signal interrupts are resumed where possible, instead of failing with
    // EINTR in code that doesn't expect it.
    action.sa_flags = SA_RESTART;
    for (int number : {SIGINT, SIGTERM, SIGHUP})
        sigaction(number, &action, nullptr);
}

int s_requests = -1; // files that the user opens in the desktop

void warnOfMissing(const juce::String& file) {
    if (!juce::File(file).exists())
        ouchstring("%s", translated("%s isn't there.", file.toStdString()).c_str());
}

// The console may be closed, and nobody started the program to see what it writes there.
void openRequested(const juce::String& file) {
    // Both counts are taken before opening. If the damaged files go from 0 to 1 while the windows
    // stay at 3, the user is warned; if the windows go to 4, something did open and no warning
    // comes.
    const long damaged = loader_damagedfiles(), windows = jwind_getcount();
    ZubApplication::processCommandLine({file});
    if (loader_damagedfiles() != damaged && jwind_getcount() == windows)
        warn_unopened(juce::File(file).getFileName().toRawUTF8(), true);
    warnOfMissing(file);
}

void hearRequests() {
    s_requests = openrequests_listen();
    if (s_requests < 0)
        return;
    juce::LinuxEventLoop::registerFdCallback(s_requests, [](int socket) {
        juce::StringArray files;
        for (const std::string& file : openrequests_take(socket))
            files.add(juce::String::fromUTF8(file.c_str()));
        // Not here: opening a file may ask the user, and the next request comes meanwhile.
        juce::MessageManager::callAsync([files] {
            // The list is captured by value, since the socket callback has returned by the time
            // this runs.
            for (const juce::String& each : files)
                openRequested(each);
            // Comes after the files, so the program is brought to the front once for the whole
            // request.
            sysprocess_activate(sysprocess_getcurrentid());
        });
    });
}

// The callback goes before the descriptor is closed, or the loop would go on watching a number
// that the system may give to another file. The exchange leaves -1, so a second call unregisters
// nothing.
void stopHearingRequests() {
    if (s_requests >= 0)
        juce::LinuxEventLoop::unregisterFdCallback(s_requests);
    openrequests_close(std::exchange(s_requests, -1));
}

} // namespace

const juce::String ZubApplication::getApplicationName() {
    const auto* name = static_cast<const char*>(gensym("__#appname#__")->thing);
    return name == nullptr ? "Zub" : juce::String::fromUTF8(name);
}

const juce::String ZubApplication::getApplicationVersion() {
    return ZUB_VERSION;
}

// By answering true, JUCE doesn't pass the command line on to a running instance. The kernel's
// early start-up comes before the Desktop object is made.
bool ZubApplication::moreThanOneInstanceAllowed() {
    zub_early_startup();
    juce::Desktop::getInstance();
    return true;
}

void ZubApplication::initialise(const juce::String&) {
    if (juce::Desktop::getInstance().getDisplays().displays.isEmpty()) {
        cpost("Zub: unable to open a window: there is no display. Is DISPLAY set?\n");
        setApplicationReturnValue(1);
        quit();
        return;
    }
    // Set up before the long part of start-up: a signal that comes meanwhile waits in the pipe
    // until an event loop reads it.
    quitOnSignals();
    lostdisplay_watch();
    const juce::StringArray arguments = getCommandLineParameterArray();
    juce::Desktop::getInstance().addFocusChangeListener(this);
    const juce::String joined = arguments.joinIntoString(" ");
    // Set before the call, so that shutdown also cleans up after a start-up that failed halfway.
    startupBegun = true;
    if (zub_startup() != 0) {
        quit();
        return;
    }
    zubapplication_init();
    interface_takecolors(); // while there are no windows
    zubserver_setcommandline(joined.toRawUTF8());
    if (single_check()) { // its collective opens once the queues run: the rest is for the editor
        rescue_begin();
        processCommandLine(arguments);
        return;
    }
    hearRequests();
    // The tour opens without the console, documents in front of it.
    if (!filesOfCommandLine(arguments).isEmpty() || !preferences_getlong("startuptour"))
        zubwindow_mayshow();
    else
        preferences_setchar("zubatstartup", 0); // from now on it opens only when asked to
    // Windows that are open by now are in the count, so a later difference means that a file, a
    // rescued patcher or the tour has opened one.
    const long damaged = loader_damagedfiles(), tools = jwind_getcount();
    rescue_begin();
    processCommandLine(arguments);
    juce::MessageManager::callAsync([files = filesOfCommandLine(arguments)] {
        for (const juce::String& each : files)
            warnOfMissing(each);
    });
    if (jwind_getcount() != tools)
        return;
    // Without new damage the attempts follow in order, each only if no window came before: rescued
    // patchers, if no files were named, then the tour, then a new patcher. With damage and tools
    // at 0 the program ends with 1; with tools at 1 it stays, with that window.
    if (loader_damagedfiles() == damaged) { // there has to be a window: it has the menus
        if (filesOfCommandLine(arguments).isEmpty())
            rescue_reopen();
        if (jwind_getcount() != tools)
            return;
        object_method_typed(gensym("zub")->thing, gensym("startuptour"), 0, nullptr, nullptr);
        if (jwind_getcount() == tools)
            jpatcher_newdefault();
    } else if (tools == 0) { // an empty patcher would look like all that is left
        setApplicationReturnValue(1);
        quit();
    }
}

// The order counts: edits are rescued while the patchers still exist, the application object is
// freed while the kernel stands, and zub_shutdown comes last. Without a display initialise
// returned early, and the steps under startupBegun are skipped.
void ZubApplication::shutdown() {
    stopHearingRequests();
    if (void* const zub = gensym("zub")->thing) // also when no window was asked
        object_attr_setchar(zub, gensym("quitting"), 1);
    if (startupBegun) {
        rescue_edits(); // whoever quits by the menu was asked about them
        rescue_quitting(1);
        patcher_freeall(2000);
        rescue_end();
    }
    zub_cef_shutdown(1);
    juce::Desktop::getInstance().removeFocusChangeListener(this);
    // Null when start-up failed before zubapplication_init. Freeing it also clears the pointer and
    // deletes the pump.
    if (s_the_app != nullptr)
        freeobject(s_the_app);
    g_desktop.handoverclipboard();
    if (startupBegun)
        zub_shutdown();
}

void ZubApplication::anotherInstanceStarted(const juce::String& commandLine) {
    juce::StringArray arguments;
    arguments.addTokens(commandLine, true);
    // Tokens keep their quotes, which hold names with spaces together: "a b" c gives two tokens,
    // and the first becomes a b here.
    for (juce::String& each : arguments)
        each = each.unquoted();
    processCommandLine(arguments);
}

// Goes through the kernel's own quit message, unlike the signal path, which quits JUCE directly.
// Nothing happens if no object is bound to "zub".
void ZubApplication::systemRequestedQuit() {
    text_finish(jwind_gettopwindow(), [] {
        if (void* zub = gensym("zub")->thing)
            object_method_typed(zub, gensym("quit"), 0, nullptr, nullptr);
    });
}

juce::StringArray ZubApplication::filesOfCommandLine(const juce::StringArray& arguments) {
    juce::StringArray files;
    for (const juce::String& argument : arguments) {
        long number;
        // The number itself isn't used, only that one follows: qdv_12 ends the list, while qdv_x
        // counts as a file name. From the arguments one, -v, two, /sms, three come the files one
        // and two.
        if (argument == "/sms" || std::sscanf(argument.toRawUTF8(), "qdv_%ld", &number) == 1)
            break; // what follows is for the remote-control server
        if (argument.isNotEmpty() && !argument.startsWithChar('-'))
            files.add(
                juce::File::getCurrentWorkingDirectory().getChildFile(argument).getFullPathName());
    }
    return files;
}

void ZubApplication::processCommandLine(const juce::StringArray& arguments) {
    for (const juce::String& file : filesOfCommandLine(arguments)) {
        short path = 0;
        char pathname[PATH_NAME_SIZE], name[FILE_NAME_SIZE];
        // The second conversion needs the pathname that the first one writes, so it runs only
        // after success. A file that fails is reported and the next one is still tried.
        if (path_fromabsolutesystempath(file.toRawUTF8(), pathname) != 0 ||
            path_frompathname(pathname, &path, name) != 0)
            cpost("Zub: unable to open %s\n", file.toRawUTF8());
        else
            dropload(name, path);
    }
}

void ZubApplication::globalFocusChanged(juce::Component*) {
    const bool inFront = juce::Process::isForegroundProcess();
    // Focus also moves within the program. Only a change between front and background gets past:
    // in front with inBackground false, the two differ and nothing is done.
    if (inFront != inBackground)
        return;
    inBackground = !inFront;
    if (inBackground)
        jwind_close_temporaries();
    jwind_notifyprocessactive(inFront);
}

juce::Component*
ZubApplication::findAcceptableComponentAt(juce::Point<int> screenPoint,
                                          const std::function<bool(juce::Component*)>& predicate) {
    // Windows are tried from the front. The first that contains the point decides, even if the
    // predicate accepts nothing in it: windows behind it aren't asked.
    juce::Desktop& desktop = juce::Desktop::getInstance();
    for (int i = desktop.getNumComponents(); --i >= 0;) {
        juce::Component* component = desktop.getComponent(i);
        const juce::Point<int> point = component->getLocalPoint(nullptr, screenPoint);
        if (component->contains(point))
            return findIn(component, point, predicate);
    }
    return nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
