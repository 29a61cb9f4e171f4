// Commands of the menus whose function is still to come. They are disabled.
#pragma once

#include "zub/base.h"

#include <span>

std::span<const char* const> waiting_commands();
bool command_waits(const symbol* name);
