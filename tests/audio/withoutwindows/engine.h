// The audio engine without anything that shows windows. The program that looks into audio plug-ins
// is a script of the test.
#pragma once

#include "tests/patcher/support/textbox.h"
#include "tests/support/folder.h"

#include <atomic>
#include <string>

class EngineWithoutWindows : public CordTest, public TestFolder {
protected:
    void SetUp() override;
    void TearDown() override;
    virtual void prepare() {} // before the engine is loaded, once in a process

    // Called with "list" and the folder of what is known, or with "scan", that folder and a
    // plug-in.
    static void write_scanner(const std::string& script);

    static void* dsp();
    _jbox* add(const std::string& text) const;
    static void* object_of(_jbox* box) { return jbox_get_object(box); }
    static void turn();
    // For other threads and processes.
    template <class Ready> static bool wait(Ready ready) {
        for (int i = 0; i < 20000 && !ready(); ++i)
            turn();
        return ready();
    }

    _jpatcher* p = nullptr;

public:
    inline static std::atomic<bool> pluginsareknown{true};
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
