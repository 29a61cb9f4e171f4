// What each patcher sends to the device: its gain, its mute and whether it sounds at all; and the
// objects by which toolbars see and set that. Main thread.
#pragma once

#include "program.h"
#include "zub/base.h"

#include <memory>
#include <vector>

void mixer_initclasses();
std::shared_ptr<Bus> mixer_busof(void* x); // of the patcher around an object; null: none (yet)
std::vector<std::shared_ptr<Bus>> mixer_buses();
void mixer_setpower(bool on); // those that are switched alone only go off with all others
bool mixer_getpower();
void mixer_switchpatcher(void* x, bool on); // as the patcher around x is switched
bool mixer_isanyon();
void mixer_silence(); // nothing plays any more

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
