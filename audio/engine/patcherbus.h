// What each patcher sends to the device: its gain, its mute and whether it sounds at all; and the
// objects by which toolbars see and set that. Main thread.
#pragma once

#include "program.h"
#include "zub/base.h"

#include <memory>
#include <vector>

void patcherbus_initclasses();
std::shared_ptr<Bus> patcherbus_of(void* x); // of the patcher around an object; null: none (yet)
std::vector<std::shared_ptr<Bus>> patcherbus_all();
void patcherbus_setpower(bool on); // patchers with their own switch go off with it, but not on
bool patcherbus_getpower();
void patcherbus_switch(void* x, bool on); // the patcher around x alone, or with all others
bool patcherbus_isanyon();
void patcherbus_tellmissing(); // there is a device now, or none any more
void patcherbus_silence();     // nothing plays any more

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
