// Commands of the menus that do nothing yet.
#include "app/waitingcommands.h"

#include <algorithm>
#include <cstring>

// Whoever builds a function deletes its row.
std::span<const char* const> waiting_commands() {
    static constexpr const char* names[] = {
        "showmatrixprobe",
    };
    return names;
}

bool command_waits(const symbol* name) {
    const auto names = waiting_commands();
    return std::any_of(names.begin(), names.end(),
                       [=](const char* each) { return !strcmp(each, name->name); });
}
