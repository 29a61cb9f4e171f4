#include "platform/relaunch.h"

#include "platform/bundle.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <csignal>
#include <spawn.h>
#include <string>
#include <unistd.h>

long cocoa_utils_relaunchzub() {
    bundle* const program = bundle_main();
    std::string helper = bundle_resources(program) + "/relaunch";
    std::string folder = bundle_folder(program), process = std::to_string(getpid());
    char* const arguments[] = {helper.data(), folder.data(), process.data(), nullptr};
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    sigset_t usual; // we ignore this one, the new program must not start so
    sigemptyset(&usual);
    sigaddset(&usual, SIGPIPE);
    posix_spawnattr_setsigdefault(&attributes, &usual);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGDEF);
    pid_t child;
    const int failed =
        posix_spawn(&child, helper.c_str(), nullptr, &attributes, arguments, environ);
    posix_spawnattr_destroy(&attributes);
    if (failed)
        return -1;
    if (void* const zub = gensym("zub")->thing)
        object_method_typed(zub, gensym("quit"), 0, nullptr, nullptr);
    return 0;
}
