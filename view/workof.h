// What runs until this goes was started at a box: files that are looked up meanwhile are those of
// its patcher's project.
#pragma once

#include "zub/eventcontext.h"

class WorkOf {
public:
    explicit WorkOf(void* box) { eventcontext_watch(box); }
    ~WorkOf() { eventcontext_unwatch(); }
    WorkOf(const WorkOf&) = delete;
    WorkOf& operator=(const WorkOf&) = delete;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
