// For tests that load patchers: a small class "jpatcher" that makes an object of each line in the
// array "boxes" of its dictionary, as in {"patcher": {"boxes": ["inner 1 2"]}}.
#pragma once

#include "tests/files/support/search.h"

#include <functional>

class PatcherFilesTest : public SearchTest {
public:
    // Runs when a patcher was made, before its boxes are.
    static std::function<void(const std::string& name)> react;

protected:
    void SetUp() override;
    void TearDown() override;

    // What happened since the last call: "+name(arguments)" for a patcher that was made,
    // "filename", "setclass", "vis" and "front" for what it heard, "loadbang name" and so on.
    static std::string happened();

    void write_patcher(const std::string& name, std::initializer_list<const char*> boxes = {});
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
