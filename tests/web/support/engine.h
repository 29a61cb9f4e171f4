// Pages of the program that the test belongs to: tests of what holds for both are built into those
// of each.
#pragma once

#ifdef WEBKITVIEWER
#include "web/webkit/ZubWeb.h"
#else
#include "web/chromium/ChromiumEngine.h"
#endif

#include <csignal>
#include <filesystem>

class PageEngine {
public:
    explicit PageEngine([[maybe_unused]] const std::filesystem::path& profile) {
        signal(SIGPIPE, SIG_IGN); // as the program does
#ifdef WEBKITVIEWER
        webkit_setviewer(WEBKITVIEWER);
#else
        std::filesystem::create_directories(profile);
        chromium::EngineSettings settings;
        settings.windowed = "/usr/lib/chromium/chromium";
        settings.headless = "/usr/lib/chromium/chromium-headless-shell";
        settings.profile = [profile] { return profile.string(); };
        chromium::set_engine(std::make_unique<chromium::ChromiumEngine>(settings));
#endif
    }
    ~PageEngine() {
#ifndef WEBKITVIEWER
        chromium::set_engine(nullptr);
#endif
    }
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
