/*
 * Starts a helper that is given this process's number, then asks the program to quit; the helper
 * can be called off while it waits.
 */
#include "platform/relaunch.h"

#include "platform/bundle.h"
#include "platform/launch.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <csignal>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>

static pid_t s_helper; // 0: none waits

void relaunch_calloff() {
    const pid_t helper = std::exchange(s_helper, 0);
    siginfo_t ended{};
    // WNOWAIT leaves the ended child uncollected, and si_pid stays 0 while it runs. The signal
    // thus can't reach a stranger that got the same number.
    if (helper && !waitid(P_PID, (id_t)helper, &ended, WEXITED | WNOHANG | WNOWAIT) &&
        !ended.si_pid)
        kill(helper, SIGTERM);
}

long cocoa_utils_relaunchzub() {
    bundle* const program = bundle_main();
    relaunch_calloff(); // two would open it twice
    if (launch_program({bundle_resources(program) + "/relaunch", bundle_folder(program),
                        std::to_string(getpid())},
                       &s_helper))
        return -1;
    if (void* const zub = gensym("zub")->thing)
        object_method_typed(zub, gensym("quit"), 0, nullptr, nullptr);
    return 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
