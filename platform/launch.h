// Other programs: opening files, folders and web addresses with them. No shell reads their names,
// as it would run what they contain.
//
// Main thread.
#pragma once

#include <optional>
#include <string>
#include <sys/types.h>
#include <vector>

// Starts a program of the search path and doesn't wait for it. 0 or the system's error number.
int launch_program(const std::vector<std::string>& arguments, pid_t* started = nullptr);
// The same from any thread. The caller asks for the child once it has ended.
int spawn_program(const std::vector<std::string>& arguments, pid_t* child);
bool launch_finds(const std::string& program); // along that search path

// With the program that the user chose for it. `what` is a web address or an absolute path.
int launch_default(const std::string& what);
pid_t launch_latest(); // the program that was started last, by any of these but spawn_program
// What that program ended with, once it has: 0 when all went well.
std::optional<int> launch_result(pid_t program);

extern "C" {
// The class "workspace": "revealinfinder" (folder, name) selects a file in the file manager, or at
// least opens its folder there, "open" (folder, name, program) opens the file. Names and program
// are texts and may be empty.
void workspace_initclass();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
