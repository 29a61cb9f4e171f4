// A file that the user opens in the desktop opens in the program that runs already, and the menu's
// entry brings that to the front. Each running program listens on a socket of its own in the user's
// run-time folder; one that the desktop launches hands over its files and ends.
#pragma once

#include <string>
#include <vector>

// True when a running program on the same display took them. Paths are absolute. No files only
// bring it to the front.
bool openrequests_send(const std::vector<std::string>& files);
// The same, but waits for a program that is starting. False: nobody runs, and others wait for this
// one until it listens.
bool openrequests_handover(const std::vector<std::string>& files);

int openrequests_listen();                                  // a descriptor to watch, or -1
std::vector<std::string> openrequests_take(int descriptor); // doesn't wait
void openrequests_close(int descriptor);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
