#include "app/quit.h"
#include "app/typedkeys.h"
#include "kernel/messaging/debugger.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/quittasks.h"
#include "platform/bundle.h"
#include "platform/relaunch.h"
#include "tests/app/support/application.h"
#include "tests/support/receiver.h"
#include "tests/support/scheduler.h"
#include "ui/userinterface.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <fstream>
#include <sys/wait.h>
#include <unistd.h>

namespace {

std::string s_ran;
void task(const char* name) {
    s_ran += name;
}
void installing(const char* name) {
    s_ran += name;
    quittask_install((method)task, (void*)"new ");
}

using Quitting = ApplicationTest;
using Alerts = ApplicationTest;

// The class of windows, which are asked all at once.
long s_refuse;
long s_asked;
long closeall(void*) {
    ++s_asked;
    // A nested quit that did start would ask the windows again and push s_asked past 1.
    wind_quit(); // does nothing: a quit is running
    return s_refuse;
}

} // namespace

TEST_F(Quitting, RunsTasksNewestFirstAndThoseInstalledMeanwhile) {
    s_ran.clear();
    for (const char* name : {"a ", "b ", "c "})
        quittask_install((method)task, (void*)name);
    quittask_install((method)installing, (void*)"d ");
    quittask_install((method)task, (void*)"e ");
    // Takes out just the newest entry for this function: e goes, while a, b and c stay.
    quittask_remove((method)task); // e
    // Function and argument must both match, so this removes nothing.
    quittask_remove2((method)task, (void*)"no such");
    // Newest first, d runs and installs "new ", which is now the newest and so runs before c, b
    // and a.
    quittask_exec();
    EXPECT_EQ(s_ran, "d new c b a ");
    // Tasks are used up by running, so a second pass adds nothing to the string.
    quittask_exec();
    EXPECT_EQ(s_ran, "d new c b a ");
}

TEST_F(Quitting, IsCalledOffWhenAWindowRefuses) {
    jwind_initclass();
    zubclass* const windows = class_findbyname("nobox"_sym, "jwind"_sym);
    const method usual = class_method(windows, "closeall"_sym);
    // This changes the class for the whole process, hence the saved method is put back at the end.
    class_replacemethod(windows, (method)closeall, "closeall", ATYPE_CANT, 0);
    symbol* const name = "zubapplication"_sym;
    void* const before = name->thing;
    receiver* const application = receiver_new("application");
    object_addmethod(
        application, (method) + [](void*, long all) { s_ran += all ? "quit" : "?"; }, "quit",
        ATYPE_CANT, 0);
    name->thing = application;
    s_ran.clear();
    void* const zub = "zub"_sym->thing;

    g_msg_debug_intraceloop = 1;
    wind_quit();
    g_msg_debug_intraceloop = 0;
    EXPECT_EQ(asked(), "Quitting is not possible now|Before you can quit, you need to finish "
                       "debugging|OK");
    // The debugging check comes before the windows are asked.
    EXPECT_EQ(s_asked, 0);

    // A nonzero answer from closeall calls the quit off: "quit" is not sent and the quitting
    // attribute reads 0, so the next attempt can start afresh.
    s_refuse = -1;
    wind_quit();
    EXPECT_EQ(s_asked, 1);
    EXPECT_EQ(s_ran, "");
    EXPECT_EQ(object_attr_getlong(zub, "quitting"_sym), 0);

    s_refuse = 0;
    wind_quit();
    EXPECT_EQ(s_ran, "quit");
    name->thing = before;
    object_free(application);
    class_replacemethod(windows, usual, "closeall", ATYPE_CANT, 0);
}

// A clock may change a setting or quit while the main thread waits for it.
TEST_F(Quitting, AsksOnTheMainThread) {
    answer("Cancel");
    elsewhere([] { zub_askrelaunch("Restart Zub to change it"); });
    EXPECT_EQ(asked(), "");
    sched_dequeue();
    EXPECT_EQ(asked(), "Restart Zub?|Restart Zub to change it|OK|Cancel");

    g_msg_debug_intraceloop = 1; // it refuses
    elsewhere([] { object_method_typed("zub"_sym->thing, "quitnow"_sym, 0, nullptr, nullptr); });
    EXPECT_EQ(asked(), "");
    sched_dequeue();
    EXPECT_EQ(asked().substr(0, 28), "Quitting is not possible now");
    g_msg_debug_intraceloop = 0;
}

// Else the program would open again at some later end.
TEST_F(Quitting, CalledOffEndsWhatWaitsForIt) {
    const std::filesystem::path started = folder / "started";
    const std::string helper = "Program/Contents/Resources/relaunch";
    // exec keeps the shell's process id, so the number written is that of the sleep, which
    // outlasts the test unless something ends it.
    write(helper, "#!/bin/sh\necho $$ > '" + started.string() + "'\nexec sleep 60\n");
    std::filesystem::permissions(folder / helper, std::filesystem::perms::owner_all);
    g_msg_debug_intraceloop = 1; // quitting is refused
    g_mainbundle = bundle_get(folder / "Program");
    const long failed = cocoa_utils_relaunchzub();
    g_mainbundle = nullptr;
    pid_t process = 0;
    // Waits up to 5 seconds (500 times 10 ms); a missing or still empty file leaves process at 0.
    for (int i = 0; i < 500 && !failed && !process; ++i) {
        usleep(10000);
        std::ifstream(started) >> process;
    }
    for (int i = 0; i < 3; ++i) // it waits behind the messages that are being sent
        sched_dequeue();
    g_msg_debug_intraceloop = 0;
    // Must stop here on 0, since waitpid(0) would wait for any child in the process group.
    ASSERT_GT(process, 0);
    EXPECT_EQ(asked().substr(0, 28), "Quitting is not possible now");
    int status = 0;
    EXPECT_EQ(waitpid(process, &status, 0), process);
    // Death by signal shows that the helper was ended, not that its sleep ran out.
    EXPECT_TRUE(WIFSIGNALED(status));
}

TEST_F(Alerts, AnswerByButton) {
    const struct {
        const char* button;
        long question, save;
    } cases[] = {
        {"Yes", 1, 0}, {"No", 3, 0}, {"Cancel", 2, 3}, {"Save", 0, 1}, {"Don't Save", 0, 2}};
    for (const auto& each : cases) {
        answer(each.button);
        EXPECT_EQ(advise("Go %d%%?", 5), each.question) << each.button;
        EXPECT_EQ(wind_advise(nullptr, "Save?"), each.save) << each.button;
    }
    asked();
    EXPECT_EQ(advise_explain(nullptr, "x", "OK", nullptr, nullptr), 0);
    EXPECT_EQ(asked(), "");
}

TEST_F(Alerts, ShowOneWarningOfOtherThreadsAtATime) {
    elsewhere([] {
        // The text is formatted once, so the %s that arrives inside the argument stays as it is.
        ouchstring("100%% %s", "%s full");
        ouchstring("second");
    });
    EXPECT_EQ(asked(), "");
    sched_dequeue();
    EXPECT_EQ(asked(), "100% %s full||OK");
    // The temporary string is gone before the alert is shown, so the text has to be copied at the
    // call; 300 characters are cut to 255.
    elsewhere([] { ouchstring("%s", std::string(300, 'x').c_str()); });
    sched_dequeue();
    EXPECT_EQ(asked(), std::string(255, 'x') + "||OK");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
