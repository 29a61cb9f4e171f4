// For tests that need the object "zub" and the preferences of a user who starts for the first time.
// Alerts are answered by the test.
#pragma once

#include "tests/support/folder.h"

#include <string>

class ApplicationTest : public FolderTest {
protected:
    void SetUp() override;
    void TearDown() override;

    // In the folder of preferences.
    void write_settings(const std::string& name, const std::string& text) const;
    std::string read_settings(const std::string& name) const; // "(none)" when there is no file

    void clear_settings() const;

    // Chooses the button with this text; empty: cancels.
    void answer(const std::string& button);
    std::string asked(); // since the last call: "message|explanation|button|button"

private:
    std::filesystem::path settings;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
