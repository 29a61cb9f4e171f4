// The messages of the object "zub" are rows that stand beside what they do: each source gives its
// own, and zubobject.cpp puts them together.
#pragma once

#include "kernel/object/messagerow.h"
#include "system/mainthread.h"

#include <cstdint>
#include <span>

using command = messagerow; // its first argument is the object "zub"

std::span<const command> scheduler_commands(); // time, quitting and redraws
std::span<const command> document_commands();  // by name
std::span<const command> desktop_commands();   // the mouse, the menu bar and the web
std::span<const command> support_commands();   // what whoever helps a user wants to know
void zub_initsupportinfo();                    // which others find by the name "#zub:supportinfo"
std::span<const command> file_commands();      // file types, names and the search path
std::span<const command> kernel_commands();    // looks into the kernel
std::span<const command> menu_commands();      // documents, windows and switches
std::span<const command> menustate_commands(); // what the menus offer
std::span<const command> pastefrom_commands(); // lists of snippets
std::span<const command> key_commands();       // single keys
std::span<const command> documentation_commands();
std::span<const command> appearance_commands(); // colours and themes
std::span<const command> option_commands();     // switches that others read, and jargon
std::span<const command> diagnostic_commands(); // for those who look for faults
std::span<const command> audio_commands();
std::span<const command> remote_commands();  // other programs, and questions about the system
std::span<const command> device_commands();  // device files
std::span<const command> ignored_commands(); // retired ones: they do nothing, and post nothing

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
