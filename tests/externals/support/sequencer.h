// Stands for the kernel's MIDI sequencer, for machines that have none: the functions of ALSA's
// library that would talk to it are answered here. As in the kernel, events cross subscriptions
// only, and who listens to the system's announcements hears of every port that comes and goes.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace sequencer {

int add_client(const std::string& name);
int add_port(int client, const std::string& name, bool sends, bool receives);
void remove_client(int client); // a device is unplugged

void play(int client, int port, const std::vector<uint8_t>& message); // to who is subscribed

// What devices and programs got since the last call: "Synth: 144 60 100".
std::string received();

} // namespace sequencer

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
